// Symmetric Gauss-Seidel with one triangle of a symmetric matrix, whose rows may be in any order.

#include "sparse/shared/gauss_seidel.hpp"

#include "core_api/memory.hpp"
#include "kernel_api/sparse_smoothers.hpp"
#include "sparse/shared/diagonal.hpp"

using namespace qel;
using namespace qel::sparse;

namespace qel::sparse {
namespace {

// False when a row has no diagonal. The last one counts.
template <class Int>
bool find_places(int64_t n, const Crossings<Int>& rows, Int* at) {
  for (int64_t i = 0; i < n; ++i) {
    const Crossing c = rows[i];
    at[i] = c.diagonal == Crossing::stored ? rows.from(i) + c.left : ~rows.find_last(i);
    if (c.diagonal != Crossing::stored && at[i] >= 0) return false;
  }
  return true;
}

// Nothing of x is written before all of the diagonal has been seen.
template <class T, class Int>
int32_t smooth(const T* values, const Crossings<Int>& rows, bool lower, int64_t n, T alpha,
               const T* b, T* x, T* y) {
  if (n < 1) return 0;
  const core::Work<T> sums(n, 64);
  const core::Work<Int> at(n, 64);
  if (!sums.data || !at.data) return int32_t(SparseStatus::no_memory);
  if (!find_places(n, rows, at.data)) return int32_t(SparseStatus::invalid_value);
  const StoredRows<T, Int, false> a{values,   rows.column, rows.begin,
                                    rows.end, at.data,     Int(rows.base)};
  smooth(a, lower, n, alpha, b, x, y, sums.data);
  return 0;
}

}  // namespace
}  // namespace qel::sparse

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
