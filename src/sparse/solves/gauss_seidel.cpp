// Symmetric Gauss-Seidel with one triangle of a symmetric matrix, whose rows may be in any order.

#include "sparse/shared/gauss_seidel.hpp"

#include "core_api/memory.hpp"
#include "kernel_api/sparse_smoothers.hpp"
#include "sparse/shared/diagonal.hpp"

using namespace qel;
using namespace qel::sparse;

namespace qel::sparse {
namespace {

// The last element on the diagonal counts.
template <class T, class Int>
struct Rows : PlacedRows<T, Int> {
  // Kept whole beside the base, which gets just the raw pointers, because find needs its lookups.
  Crossings<Int> all;
  Int* places;
  static constexpr bool in_order = false;

  // The base and find share one places array, so what find writes is what the base sees.
  Rows(const T* value, const Crossings<Int>& all, Int* places)
      : PlacedRows<T, Int>{value, all.column, all.begin, all.end, places, Int(all.base)},
        all(all),
        places(places) {}
  // Fills places[i] and tells whether row i has a usable diagonal. A stored one gives its
  // position, from(i) + left. Otherwise the complement of the result of find_last is kept:
  // position 5 becomes -6, negative and so accepted, while -1 becomes 0 and is rejected.
  bool find(int64_t i) const {
    const Crossing c = all[i];
    const bool stored = c.diagonal == Crossing::stored;
    places[i] = stored ? all.from(i) + c.left : ~all.find_last(i);
    return stored || places[i] < 0;
  }
};

template <class T, class Int>
int32_t smooth(const T* values, const Crossings<Int>& all, bool lower, int64_t n, T alpha,
               const T* b, T* x, T* y) {
  // An empty matrix succeeds before any memory is asked for.
  if (n < 1) return 0;
  const core::Work<T> sums(n, 64);
  const core::Work<Int> places(n, 64);
  if (sums.refused() || places.refused()) return int32_t(SparseStatus::no_memory);
  // The shared smoother gets the work arrays and reports false if it can't finish, which callers
  // see as invalid_value.
  const bool done =
      smooth(Rows<T, Int>(values, all, places.data), lower, n, alpha, b, x, y, sums.data);
  return done ? 0 : int32_t(SparseStatus::invalid_value);
}

}  // namespace
}  // namespace qel::sparse

// Both kernels run the same sweeps. They differ in the last argument alone, which is null where no
// product is wanted in y.
#define KERNELS(w, Int, p, T)                                                              \
  QEL_EXPORT int32_t qel_sparse_##p##_csr__g_n_symgs_def_##w##_avx2(                       \
      QEL_SPARSE_SYMGS_DEF(T, Int)) {                                                      \
    return smooth<T, Int>(values, {n, begin, end, columns, base},                          \
                          descriptor->fill == SparseFill::lower, n, alpha, b, x, nullptr); \
  }                                                                                        \
  QEL_EXPORT int32_t qel_sparse_##p##_csr__g_n_symgs_mv_def_##w##_avx2(                    \
      QEL_SPARSE_SYMGS_MV_DEF(T, Int)) {                                                   \
    return smooth<T, Int>(values, {n, begin, end, columns, base},                          \
                          descriptor->fill == SparseFill::lower, n, alpha, b, x, y);       \
  }
QEL_SPARSE_SDCZ(KERNELS)
