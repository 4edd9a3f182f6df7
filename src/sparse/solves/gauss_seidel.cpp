// A step of symmetric Gauss-Seidel with one triangle of a symmetric matrix. A sweep by rows gathers
// what it needs, one by columns hands on what it finds. Half of the products that the second sweep
// asks for are at hand from the first one.

#include "core_api/memory.hpp"
#include "kernel_api/sparse_smoothers.hpp"
#include "sparse/orders.hpp"
#include "sparse/shared/diagonal.hpp"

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

// What the sweeps keep of a row.
template <class T, class Int>
struct Kept {
  T sum;
  Int place;  // of the diagonal; its complement where that does not part the row
  bool in_order() const { return place >= 0; }
  int64_t diagonal() const { return in_order() ? place : ~place; }
};

template <class T, class Int>
struct Triangle {
  const T* value;
  Crossings<Int> rows;
  bool lower;

  // False when there is no diagonal. The last one counts.
  bool find_diagonal(int64_t i, Kept<T, Int>& kept) const {
    const Crossing c = rows[i];
    if (c.diagonal == Crossing::stored) {
      kept.place = rows.from(i) + c.left;
      return true;
    }
    kept.place = ~rows.find_last(i);
    return !kept.in_order();
  }
  // take(value, column) for the entries of row i beside the diagonal.
  template <bool backwards = false, class Take>
  void visit(int64_t i, const Kept<T, Int>& kept, const Take& take) const {
    const auto take_range = [&](int64_t from, int64_t to, const auto& counts) {
      for (int64_t k = from; k < to; ++k) {
        const int64_t p = backwards ? from + to - 1 - k : k;
        if (counts(rows.column[p])) take(value[p], rows.column[p] - rows.base);
      }
    };
    if (kept.in_order())
      take_range(lower ? rows.from(i) : kept.place + 1, lower ? kept.place : rows.to(i),
                 spblas::EveryColumn{});
    else
      take_range(rows.from(i), rows.to(i), spblas::Side<Int>(!lower, i + rows.base, false));
  }
};

// Here and below nothing of x is written before all of the diagonal has been seen. False: a row has
// none.
template <class T, class Int>
[[gnu::flatten]] bool smooth_lower(const Triangle<T, Int>& a, int64_t n, T alpha, const T* b, T* x,
                                   Kept<T, Int>* w) {
  for (int64_t i = 0; i < n; ++i) {
    if (!a.find_diagonal(i, w[i])) return false;
    if (is_zero(alpha)) continue;  // x may not be set yet
    const T old = mul(alpha, x[i]);
    a.visit(i, w[i], [&](T value, int64_t c) { w[c].sum = add_half(w[c].sum, value, old); });
  }
  for (int64_t i = 0; i < n; ++i) {
    T left = b[i] - w[i].sum, sum{};
    a.visit(i, w[i], [&](T value, int64_t c) {
      left = subtract_product(left, value, x[c]);
      sum = add_term<true>(sum, Joining<T>{x[c], value});
    });
    store_whole(x + i, quotient(left, a.value[w[i].diagonal()]));
    w[i].sum = b[i] - sum;
  }
  for (int64_t i = n; --i >= 0;) {
    const T found = quotient(w[i].sum, a.value[w[i].diagonal()]);
    store_whole(x + i, found);
    a.visit(i, w[i],
            [&](T value, int64_t c) { w[c].sum = subtract_product(w[c].sum, value, found); });
  }
  return true;
}

template <class T, class Int>
[[gnu::flatten]] bool smooth_upper(const Triangle<T, Int>& a, int64_t n, T alpha, const T* b, T* x,
                                   Kept<T, Int>* w) {
  for (int64_t i = 0; i < n; ++i) {
    if (!a.find_diagonal(i, w[i])) return false;
    T sum{};
    if (!is_zero(alpha))  // else x may not be set yet
      a.visit(i, w[i], [&](T value, int64_t c) { sum = add_half(sum, value, x[c]); });
    const T found = quotient(b[i] - mul(alpha, sum) - w[i].sum, a.value[w[i].diagonal()]);
    a.visit(i, w[i], [&](T value, int64_t c) { w[c].sum = add_half(w[c].sum, value, found); });
  }
  for (int64_t i = n; --i >= 0;) {
    T sum{};  // the unknown found last comes last
    a.template visit<true>(i, w[i], [&](T value, int64_t c) { sum = add_half(sum, value, x[c]); });
    store_whole(x + i, quotient(b[i] - w[i].sum - sum, a.value[w[i].diagonal()]));
  }
  return true;
}

// y := A * x. Real products of a row reach y as a sum.
template <class T, class Int>
[[gnu::flatten]] void multiply(const Triangle<T, Int>& a, int64_t n, const Kept<T, Int>* w,
                               const T* x, T* y) {
  std::fill_n(y, n, T{});
  for (int64_t i = 0; i < n; ++i) {
    T sum = Complex<T> ? y[i] : T{};
    a.visit(i, w[i], [&](T value, int64_t c) {
      sum = add_half(sum, value, x[c]);
      y[c] = add_half(y[c], value, x[i]);
    });
    y[i] = add_half(Complex<T> ? sum : y[i] + sum, a.value[w[i].diagonal()], x[i]);
  }
}

template <class T, class Int>
int32_t smooth(const Triangle<T, Int>& a, int64_t n, T alpha, const T* b, T* x, T* y) {
  if (n < 1) return 0;
  const core::Work<Kept<T, Int>> work(n, 64);
  if (!work.data) return int32_t(SparseStatus::no_memory);
  std::fill_n(work.data, n, Kept<T, Int>{});
  if (!(a.lower ? smooth_lower<T, Int> : smooth_upper<T, Int>)(a, n, alpha, b, x, work.data))
    return int32_t(SparseStatus::invalid_value);
  if (y) multiply(a, n, work.data, x, y);
  return 0;
}

}  // namespace
}  // namespace qel::sparse

#define KERNELS(w, Int, p, T)                                                                      \
  QEL_EXPORT int32_t qel_sparse_##p##_csr__g_n_symgs_def_##w##_avx2(                               \
      QEL_SPARSE_SYMGS_DEF(T, Int)) {                                                              \
    return smooth<T, Int>(                                                                         \
        {values, {n, begin, end, columns, base}, descriptor->fill == SparseFill::lower}, n, alpha, \
        b, x, nullptr);                                                                            \
  }                                                                                                \
  QEL_EXPORT int32_t qel_sparse_##p##_csr__g_n_symgs_mv_def_##w##_avx2(                            \
      QEL_SPARSE_SYMGS_MV_DEF(T, Int)) {                                                           \
    return smooth<T, Int>(                                                                         \
        {values, {n, begin, end, columns, base}, descriptor->fill == SparseFill::lower}, n, alpha, \
        b, x, y);                                                                                  \
  }
QEL_SPARSE_SDCZ(KERNELS)
