// C := alpha * A * B + beta * C for a range of rows of A in compressed rows, B and C dense.

#include "kernel_api/sparse_mm.hpp"
#include "sparse/orders.hpp"
#include "spblas/products.hpp"

namespace qel::sparse {
namespace {
using namespace spblas;

// Dense operands by rows. Real sums begin from 0 and meet alpha and C at the end; complex ones
// begin with beta * C, and alpha is in the elements of A. A single complex column would wait for
// each of its fused steps: there products are finished first.
template <int count, class T, class Int, class X, class Y>
[[gnu::noinline]] void multiply_by_rows(Range rows, const Csr<T, Int>& a, T alpha, X x, Y y,
                                        T beta) {
  using Part = typename X::Part;
  const bool overwrite = is_zero(beta);
  for (int64_t r = rows.begin; r < rows.end; ++r) {
    const Row<T, Int> row = a[r];
    const auto old = [&](int p) { return mul(splat<Part>(beta), load<Part>(y.at(r, p))); };
    Part sums[count];
    EACH(p, count) sums[p] = Complex<T> && !overwrite ? old(p) : Part{};
    for (int64_t i = 0; i < row.count; ++i) {
      const Part element = splat<Part>(Complex<T> ? scaled(row.value[i], alpha) : row.value[i]);
      EACH(p, count) {
        const Part other = load<Part>(x.at(row.column[i], p));
        sums[p] = Complex<T> && lanes<Part> == 1 ? add_product<true>(sums[p], element, other)
                                                 : add_fused(sums[p], element, other);
      }
    }
    EACH(p, count) {
      if constexpr (!Complex<T>)
        sums[p] =
            overwrite ? splat<Part>(alpha) * sums[p] : fma(splat<Part>(alpha), sums[p], old(p));
      store(y.at(r, p), sums[p]);
    }
  }
}

template <bool by_columns, class T, class Int>
void multiply_dense(Range rows, int64_t n, T alpha, const Csr<T, Int>& a, const T* b, int64_t ldb,
                    T beta, T* c, int64_t ldc) {
  for_panels<by_columns, by_columns ? 4 : 8, !Complex<T>>(
      rows, Range{0, n}, {b, ldb}, Operand<T>{c, ldc}, [&](auto count, Range some, auto x, auto y) {
        if constexpr (by_columns)
          gather_rows<false, count>(some, a, alpha, x, y, beta);
        else
          multiply_by_rows<count>(some, a, alpha, x, y, beta);
      });
}
}  // namespace
}  // namespace qel::sparse

// Positions count from `base`, not from that of the first row.
#define CSR_MM(w, Int, p, T, layout, by_columns, ends, skip)                                     \
  QEL_EXPORT int32_t qel_sparse_##p##_csr_ng_n_mm_##layout##_ker_##w##_avx2(                     \
      QEL_SPARSE_CSR_MM(T, Int)) {                                                               \
    qel::sparse::multiply_dense<by_columns, T, Int>({first, last}, n, alpha,                     \
                                                    {values, column, begin, ends, &base},        \
                                                    b - int64_t{skip} * ldb, ldb, beta, c, ldc); \
    return 0;                                                                                    \
  }
#define BOTH_LAYOUTS(...)                        \
  CSR_MM(__VA_ARGS__, c, false, begin + 1, base) \
  CSR_MM(__VA_ARGS__, f, true, end, 0)
QEL_SPARSE_SDCZ(BOTH_LAYOUTS)
