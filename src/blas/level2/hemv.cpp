// y := alpha * A * x + beta * y for a Hermitian matrix of which one triangle is stored. hemv()
// states the order of additions, add_symmetric_block() adds some columns in it.

#include "blas/level2/gemv.hpp"
#include "blas/level2/symmetric_block.hpp"
#include "kernel_api/level2.hpp"

namespace qel {
namespace {

// Evaluated at compile time: hemv() passes the result as a template argument. The additions run in
// the order of detail::add_hermitian_columns() in hemv.hpp.
template <Complex T>
constexpr SymmetricOrder hermitian(Uplo uplo, int columns, bool adjacent) {
  constexpr int width = Vec<T>::lanes;
  const bool alone = columns == 1, upper = uplo == Uplo::upper;
  SymmetricOrder order{.uplo = uplo,
                       .columns = columns,
                       .leads = vector_leads,
                       .rows = alone      ? "+0"
                               : adjacent ? "+0123"
                                          : "+3210",
                       .alpha_leads_sum = true};
  // Strided vectors keep the default plan. With four lanes, a single column gets a step of 8, a
  // block of four a step of 4.
  if (adjacent) order.sums = plan({.lanes = width, .step = alone ? 2 * width : width});
  if (alone) {
    if (!upper) order.before = {"+D"};
    order.after = {upper ? "+DC" : "+C"};
  } else if (upper) {
    // Column c of an upper block has c elements above its diagonal, so the first seed is empty,
    // which gives zero.
    order.seeds = {"", "a", "ab", "abc"};
    // Only row 0 depends on the vectors: beside adjacent ones its diagonal product comes after the
    // products 1 to 3, as diagonal_last has it in hemv.hpp.
    order.after = {adjacent ? "+123DC" : "+D123C", "+D23C", "+D3C", "+DC"};
  } else {
    order.seeds = {"bcd", "cd", "d", ""};
    order.before = {"+D", "+0D", "+01D", "+012D"};
    order.after = {"+C", "+C", "+C", "+C"};
  }
  return order;
}

// An increment of 0: no row may be read before the one above it is written.
template <class T>
struct SingleElement : Strided<T> {};

template <Complex T>
void hemv(Uplo uplo, int64_t n, T alpha, const T* a, int64_t lda, const T* x, int64_t incx, T beta,
          T* y, int64_t incy) {
  if (is_zero(alpha) && is_one(beta)) return;
  // Comes first, because the blocks only add to y.
  apply_beta(n, beta, y, incy);
  if (is_zero(alpha)) return;
  const auto add_all = [&](auto x, auto y) {
    const auto add = [&]<Uplo uplo>(Constant<uplo>) {
      constexpr bool adjacent = std::is_pointer_v<decltype(y)>;
      const FullTriangle<const T> triangle{a, n, lda, uplo};
      int64_t j = 0;
      // For n = 10 the blocks start at 0 and 4, and columns 8 and 9 go singly.
      for (; n - j >= 4; j += 4)
        add_symmetric_block<hermitian<T>(uplo, 4, adjacent)>(triangle, j, alpha, x, y);
      for (; j < n; ++j)
        add_symmetric_block<hermitian<T>(uplo, 1, adjacent)>(triangle, j, alpha, x, y);
    };
    uplo == Uplo::upper ? add(Constant<Uplo::upper>{}) : add(Constant<Uplo::lower>{});
  };
  // With incy 0 all rows are y[0]. SingleElement is no pointer, so the strided orders apply even
  // if incx is 1.
  incy ? with_vectors(n, x, incx, n, y, incy, add_all)
       : add_all(strided(x, n, incx), SingleElement<T>{{y, 0}});
}

}  // namespace
}  // namespace qel

// hemv() has no test of n itself; for n <= 0 nothing else is dereferenced.
#define HEMV(p, T)                                                                        \
  QEL_EXPORT void qel_blas_avx2_##p##hemv(                                                \
      const char* uplo, const int64_t* n, const T* alpha, const T* a, const int64_t* lda, \
      const T* x, const int64_t* incx, const T* beta, T* y, const int64_t* incy) {        \
    if (*n > 0)                                                                           \
      qel::hemv(qel::decode_uplo(*uplo), *n, *alpha, a, *lda, x, *incx, *beta, y, *incy); \
  }
QEL_FOR_CZ(HEMV)
