// A step of symmetric Gauss-Seidel with one triangle of a symmetric matrix. A sweep by rows gathers
// what it needs, one by columns hands on what it finds. Half of the products that the second sweep
// asks for are at hand from the first one.

#include "core_api/memory.hpp"
#include "kernel_api/sparse_smoothers.hpp"
#include "sparse/orders.hpp"

using namespace qel;
using namespace qel::sparse;

namespace qel::sparse {
namespace {

// In double precision complex products are rounded part by part before they leave a sum, and half
// fused where they join one.
template <class T>
T subtract_product(T sum, T a, T x) {
  if constexpr (std::same_as<T, ComplexDouble>)
    return sum - rounded_product(a, x);
  else
    return add_product<true>(sum, -a, x);
}
template <class T>
T add_half(T sum, T a, T x) {
  if constexpr (std::same_as<T, ComplexDouble>)
    return {fma(a.re, x.re, sum.re) - rounded(a.im * x.im),
            fma(a.im, x.re, rounded(a.re * x.im)) + sum.im};
  else
    return add_product<true>(sum, a, x);
}

template <class T, class Int>
struct Triangle {
  Csr<T, Int> rows;
  int64_t base;
  bool lower;

  // take(value, column) for the entries of row i beside the diagonal. Gives the last one on the
  // diagonal, or null.
  template <bool backwards = false, class Take>
  const T* visit(int64_t i, const Take& take) const {
    const Row<T, Int> row = rows[i];
    const Int own = i + base;
    const spblas::Side<Int> counts(!lower, own, false);
    const T* diagonal = nullptr;
    for (int64_t k = 0; k < row.count; ++k) {
      const int64_t p = backwards ? row.count - 1 - k : k;
      const Int c = row.column[p];
      if (counts(c))
        take(row.value[p], c - base);
      else if (c == own)
        diagonal = row.value + p;
    }
    return diagonal;
  }
};

// Here and below nothing of x is written before all of the diagonal has been seen. False: a row has
// none.
template <class T, class Int>
[[gnu::flatten]] bool smooth_lower(const Triangle<T, Int>& a, int64_t n, T alpha, const T* b, T* x,
                                   T* w, T* diagonal) {
  for (int64_t i = 0; i < n; ++i) {
    const T old = is_zero(alpha) ? T{} : mul(alpha, x[i]);
    const T* const own = a.visit(i, [&](T value, int64_t c) { w[c] = add_half(w[c], value, old); });
    if (!own) return false;
    diagonal[i] = *own;
  }
  for (int64_t i = 0; i < n; ++i) {
    T left = b[i] - w[i], sum{};
    a.visit(i, [&](T value, int64_t c) {
      left = subtract_product(left, value, x[c]);
      sum = add_term<true>(sum, Joining<T>{x[c], value});
    });
    store_whole(x + i, quotient(left, diagonal[i]));
    w[i] = b[i] - sum;
  }
  for (int64_t i = n; --i >= 0;) {
    const T found = quotient(w[i], diagonal[i]);
    store_whole(x + i, found);
    a.visit(i, [&](T value, int64_t c) { w[c] = subtract_product(w[c], value, found); });
  }
  return true;
}

template <class T, class Int>
[[gnu::flatten]] bool smooth_upper(const Triangle<T, Int>& a, int64_t n, T alpha, const T* b, T* x,
                                   T* w, T* diagonal) {
  for (int64_t i = 0; i < n; ++i) {
    T sum{};
    const T* const own = a.visit(i, [&](T value, int64_t c) { sum = add_half(sum, value, x[c]); });
    if (!own) return false;
    diagonal[i] = *own;
    const T old = is_zero(alpha) ? T{} : mul(alpha, sum), found = quotient(b[i] - old - w[i], *own);
    a.visit(i, [&](T value, int64_t c) { w[c] = add_half(w[c], value, found); });
  }
  for (int64_t i = n; --i >= 0;) {
    T sum{};  // the unknown found last comes last
    a.template visit<true>(i, [&](T value, int64_t c) { sum = add_half(sum, value, x[c]); });
    store_whole(x + i, quotient(b[i] - w[i] - sum, diagonal[i]));
  }
  return true;
}

// y := A * x. Real products of a row reach y as a sum.
template <class T, class Int>
[[gnu::flatten]] void multiply(const Triangle<T, Int>& a, int64_t n, const T* diagonal, const T* x,
                               T* y) {
  std::fill_n(y, n, T{});
  for (int64_t i = 0; i < n; ++i) {
    T sum = Complex<T> ? y[i] : T{};
    a.visit(i, [&](T value, int64_t c) {
      sum = add_half(sum, value, x[c]);
      y[c] = add_half(y[c], value, x[i]);
    });
    y[i] = add_half(Complex<T> ? sum : y[i] + sum, diagonal[i], x[i]);
  }
}

template <class T, class Int>
int32_t smooth(QEL_SPARSE_SYMGS_MV_DEF(T, Int)) {
  if (n < 1) return 0;
  const core::Work<T> work(2 * int64_t{n}, 64);
  if (!work.data) return int32_t(SparseStatus::no_memory);
  T *const w = work.data, *const diagonal = w + n;
  std::fill_n(w, n, T{});
  const Triangle<T, Int> a{
      {values, columns, begin, end, &base}, base, descriptor->fill == SparseFill::lower};
  if (!(a.lower ? smooth_lower<T, Int> : smooth_upper<T, Int>)(a, n, alpha, b, x, w, diagonal))
    return int32_t(SparseStatus::invalid_value);
  if (y) multiply(a, n, diagonal, x, y);
  return 0;
}

}  // namespace
}  // namespace qel::sparse

#define KERNELS(w, Int, p, T)                                                                      \
  QEL_EXPORT int32_t qel_sparse_##p##_csr__g_n_symgs_def_##w##_avx2(                               \
      QEL_SPARSE_SYMGS_DEF(T, Int)) {                                                              \
    return smooth<T, Int>(n, base, values, begin, end, columns, alpha, b, x, nullptr, descriptor); \
  }                                                                                                \
  QEL_EXPORT int32_t qel_sparse_##p##_csr__g_n_symgs_mv_def_##w##_avx2(                            \
      QEL_SPARSE_SYMGS_MV_DEF(T, Int)) {                                                           \
    return smooth(n, base, values, begin, end, columns, alpha, b, x, y, descriptor);               \
  }
QEL_SPARSE_SDCZ(KERNELS)
