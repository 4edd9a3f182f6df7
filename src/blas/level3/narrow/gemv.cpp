// y := alpha * op(A) * x + beta * y on halves and on bfloat16, without copies. The order of
// additions is part of the results. Eight elements of y lie in the lanes of a vector, whichever way
// A is read.

#include <algorithm>

#include "base/storage.hpp"
#include "blas/level3/narrow/narrow.hpp"
#include "kernel_api/narrow_gemm.hpp"

namespace qel {
namespace {

using V = Vec<float>;

// Terms come in groups, as many as there are sums; those that are left are taken one by one.
template <int count>
V add_up(V (&sums)[count]) {
#pragma GCC unroll 3
  for (int half = count / 2; half; half /= 2)
#pragma GCC unroll 4
    for (int i = 0; i < half; ++i) sums[i] += sums[i + half];
  return sums[0];
}

// Lane i takes the sum over the lanes of a[i], the upper half onto the lower one until one is left.
// Adding between the rounds of a transposition leaves a third of its shuffles.
V add_lanes(const V (&a)[8]) {
  __m256 x[4], y[2];
#pragma GCC unroll 4
  for (int i = 0; i < 4; ++i)
    x[i] = _mm256_blend_ps(a[i].v, a[i + 4].v, 0xf0) +
           _mm256_permute2f128_ps(a[i].v, a[i + 4].v, 0x21);
#pragma GCC unroll 2
  for (int i = 0; i < 2; ++i)
    y[i] = _mm256_blend_ps(x[i], x[i + 2], 0xcc) + _mm256_shuffle_ps(x[i], x[i + 2], 0x4e);
  const __m256 others = _mm256_permute_ps(_mm256_blend_ps(y[1], y[0], 0xaa), 0xb1);
  return {(V::Native)(_mm256_blend_ps(y[0], y[1], 0xaa) + others)};
}

struct Halves {
  using Format = Half;
  using T = uint16_t;
  static constexpr int row_sums = 8;
  static constexpr bool sums_go_on = false;  // each group is added up before the next

  static V term(V a, V x, V) { return a * x; }
  template <class A, class X>
  static V finish(V sum, V y, V alpha, int64_t from, int64_t to, const A& a, const X& x) {
    for (int64_t p = to - 1; p >= from; --p) sum = fma(a(p), x(p), sum);
    return fma(alpha, sum, y);
  }
  static float get(uint16_t y) { return widen<Half>(y); }
  static uint16_t put(float y) { return to_half(y); }
};

struct Bfloats {
  using Format = Bfloat16;
  using T = float;
  static constexpr int row_sums = 4;
  static constexpr bool sums_go_on = true;

  static V term(V a, V x, V alpha) { return x * (alpha * a); }
  template <class A, class X>
  static V finish(V sum, V y, V alpha, int64_t from, int64_t to, const A& a, const X& x) {
    y += sum;
    for (int64_t p = from; p < to; ++p) y += term(a(p), x(p), alpha);
    return y;
  }
  static float get(float y) { return y; }
  static float put(float y) { return y; }
};

template <class Order>
struct NarrowProduct {
  using Format = typename Order::Format;
  const uint16_t* a;
  int64_t lda;
  const uint16_t* x;
  int64_t incx, terms;
  V alpha;

  V factor(int64_t p) const { return splat<V>(widen<Format>(x[p * incx])); }

  // ---- along the rows: y takes a column of A after the other ----

  static constexpr int group = Order::row_sums, running = Order::sums_go_on ? group : 1;
  static constexpr int64_t several = 16384 / running;  // rows whose sums stay on the stack

  // Adds whole groups of columns to the sums of the rows [i, end).
  template <int groups>
  void add_columns(int64_t p, int64_t i, int64_t end, V (*sums)[running]) const {
    V factors[groups * group];
    for (int c = 0; c < groups * group; ++c) factors[c] = factor(p + c);
    const auto add = [&](const auto& column) {
      V* const sum = *sums++;
#pragma GCC unroll 4
      for (int g = 0; g < groups * group; g += group) {
        V products[group];
#pragma GCC unroll 8
        for (int c = 0; c < group; ++c)
          products[c] = Order::term(column(p + g + c), factors[g + c], alpha);
        if constexpr (Order::sums_go_on)
#pragma GCC unroll 8
          for (int c = 0; c < group; ++c) sum[c] += products[c];
        else
          *sum += add_up(products);
      }
    };
    for (; i + 8 <= end; i += 8) add([&](int64_t q) { return Format::widen(a + i + q * lda); });
    if (i < end) add([&](int64_t q) { return column(i, q, end); });
  }

  template <class Finish>
  void rows(int64_t m, const Finish& finish) const {
    const int64_t whole = terms / group * group;
    for (int64_t i = 0; i < m; i += several) {
      const int64_t end = std::min(i + several, m);
      V sums[several / 8][running];
      std::fill_n(&sums[0][0], (end - i + 7) / 8 * running, V{});
      int64_t p = 0;
      for (; p + 16 <= whole; p += 16) add_columns<16 / group>(p, i, end, sums);
      for (; p < whole; p += group) add_columns<1>(p, i, end, sums);
      for (int64_t r = i; r < end; r += 8)
        finish(r, add_up(sums[(r - i) / 8]), whole, [&](int64_t q) { return column(r, q, end); });
    }
  }
  V column(int64_t r, int64_t p, int64_t end) const {
    return widen<Format>(a + r + p * lda, std::min<int64_t>(end - r, 8));
  }

  // ---- along the columns: eight of them at a time ----

  template <class Finish>
  void columns(int64_t n, const Finish& finish) const {
    const int64_t whole = terms / 8 * 8;
    for (int64_t j = 0; j < n; j += 8) {
      const int64_t count = std::min<int64_t>(n - j, 8);
      V sums[8] = {}, total{};
      for (int64_t p = 0; p < whole; p += 8) {
        const V factors =
            incx == 1 ? Format::widen(x + p) : widen_strided<Format>(x + p * incx, incx, 8);
        V products[8];
#pragma GCC unroll 8
        for (int c = 0; c < 8; ++c) {  // those that are missing repeat the last one
          const uint16_t* const column = a + p + (j + std::min<int64_t>(c, count - 1)) * lda;
          products[c] = Order::term(Format::widen(column), factors, alpha);
          __builtin_prefetch(column + 512);  // across the next page's boundary
        }
        if constexpr (Order::sums_go_on) {
#pragma GCC unroll 8
          for (int c = 0; c < 8; ++c) sums[c] += products[c];
        } else {
          total += add_lanes(products);
        }
      }
      if constexpr (Order::sums_go_on) total = add_lanes(sums);
      finish(j, total, whole,
             [&](int64_t p) { return widen_strided<Format>(a + p + j * lda, lda, count); });
    }
  }
};

template <class Order>
void narrow_gemv(bool transposed, int64_t m, int64_t n, float alpha, const uint16_t* a, int64_t lda,
                 const uint16_t* x, int64_t incx, float beta, typename Order::T* y, int64_t incy) {
  const int64_t results = transposed ? n : m, terms = transposed ? m : n;
  y = start(y, results, incy);
  if (beta != 1)
    for (int64_t i = 0; i < results; ++i)
      y[i * incy] = beta == 0 ? 0 : Order::put(Order::get(y[i * incy]) * beta);
  if (terms < 1 || alpha == 0) return;

  const NarrowProduct<Order> product{a, lda, start(x, terms, incx), incx, terms, splat<V>(alpha)};
  const auto finish = [&](int64_t i, V sum, int64_t whole, const auto& elements) {
    const int64_t count = std::min<int64_t>(results - i, 8);
    V before{};
    for (int64_t r = 0; r < count; ++r) before.v[r] = Order::get(y[(i + r) * incy]);
    const V after = Order::finish(sum, before, product.alpha, whole, terms, elements,
                                  [&](int64_t p) { return product.factor(p); });
    for (int64_t r = 0; r < count; ++r) y[(i + r) * incy] = Order::put(after[r]);
  };
  transposed ? product.columns(n, finish) : product.rows(m, finish);
}

}  // namespace
}  // namespace qel

#define NARROW_GEMV(name, Order)                                                                   \
  QEL_EXPORT void qel_blas_avx2_##name(                                                            \
      const char* trans, const int64_t* m, const int64_t* n, const qel::Order::T* alpha,           \
      const uint16_t* a, const int64_t* lda, const uint16_t* x, const int64_t* incx,               \
      const qel::Order::T* beta, qel::Order::T* y, const int64_t* incy) {                          \
    const bool transposed = !qel::same_letter(*trans, 'N');                                        \
    if ((transposed ? *n : *m) > 0)                                                                \
      qel::narrow_gemv<qel::Order>(transposed, *m, *n, qel::Order::get(*alpha), a, *lda, x, *incx, \
                                   qel::Order::get(*beta), y, *incy);                              \
  }
NARROW_GEMV(xhgemv, Halves)
NARROW_GEMV(xgemv_bf16bf16f32, Bfloats)
