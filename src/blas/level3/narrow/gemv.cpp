// y := alpha * op(A) * x + beta * y on halves and on bfloat16, without copies. The order of
// additions is part of the results. Eight elements of y lie in the lanes of a vector, whichever way
// A is read, and eight columns of A are read side by side.

#include <algorithm>

#include "base/storage.hpp"
#include "blas/level3/narrow/narrow.hpp"
#include "kernel_api/narrow_gemm.hpp"

namespace qel {
namespace {

using V = Vec<float>;

// The upper half onto the lower one until one is left.
template <int count>
V add_up(V (&sums)[count]) {
#pragma GCC unroll 2
  for (int half = count / 2; half; half /= 2)
    EACH(i, half) sums[i] += sums[i + half];
  return sums[0];
}

// Lane i takes the sum over the lanes of a[i], in the same order. Adding between the rounds of a
// transposition leaves a third of its shuffles.
V add_lanes(const V (&a)[8]) {
  __m256 x[4], y[2];
  EACH(i, 4)
    x[i] = _mm256_blend_ps(a[i].v, a[i + 4].v, 0xf0) +
           _mm256_permute2f128_ps(a[i].v, a[i + 4].v, 0x21);
  EACH(i, 2) y[i] = _mm256_blend_ps(x[i], x[i + 2], 0xcc) + _mm256_shuffle_ps(x[i], x[i + 2], 0x4e);
  const __m256 others = _mm256_permute_ps(_mm256_blend_ps(y[1], y[0], 0xaa), 0xb1);
  return {(V::Native)(_mm256_blend_ps(y[0], y[1], 0xaa) + others)};
}

// Terms come in groups. Each goes to one of `running` sums in turn; those of the last group, if it
// is not whole, are taken one by one.
struct Halves {
  using Format = Half;
  using Result = Half;
  static constexpr int group = 8, running = 1;  // a group is added up before it goes to the sum

  static V term(V a, V x, V) { return a * x; }
  static V add(V sum, const V (&terms)[8]) {
    V pairs[4];  // by fma, as conversions keep the ports of additions busy
    EACH(i, 4) pairs[i] = fma(splat<V>(1.f), terms[i], terms[i + 4]);
    return sum + add_up(pairs);
  }
  template <class A, class X>
  static V finish(V sum, V y, V alpha, int64_t from, int64_t to, const A& a, const X& x) {
    for (int64_t p = to - 1; p >= from; --p) sum = fma(a(p), x(p), sum);
    return fma(alpha, sum, y);
  }
};

struct Bfloats {
  using Format = Bfloat16;
  using Result = Single;
  static constexpr int group = 4, running = 4;

  static V term(V a, V x, V alpha) { return x * (alpha * a); }
  template <int depth>
  static V add(V sum, const V (&terms)[depth]) {
#pragma GCC unroll 8
    for (const V& term : terms) sum += term;
    return sum;
  }
  template <class A, class X>
  static V finish(V sum, V y, V alpha, int64_t from, int64_t to, const A& a, const X& x) {
    y += sum;
    for (int64_t p = from; p < to; ++p) y += term(a(p), x(p), alpha);
    return y;
  }
};

// Calls tile(r, ahead) for each 32 rows of some columns and returns where they end. What is read
// next lies `ahead` elements further: down the columns, or next(i) elements away in the i-th
// columns after them.
template <class Next, class Tile>
[[gnu::always_inline]] inline int64_t by_tiles(int64_t rows, const Next& next, const Tile& tile) {
  constexpr int64_t distance = 768;
  int64_t r = 0;
  const auto run = [&](int64_t end, int64_t ahead) {
    for (; r + 32 <= end; r += 32) tile(r, ahead);
  };
  if (rows >= 4 * distance) {
    run(rows - distance, distance);
    run(rows, next(1) - r);
  } else if (rows >= 32) {
    run(rows, next(1 + 2 * distance / rows));
  }
  return r;
}

template <class Order>
struct NarrowProduct {
  using Format = typename Order::Format;
  const uint16_t* a;
  int64_t lda;
  const uint16_t* x;
  int64_t incx, terms;
  V alpha;

  V factor(int64_t p) const { return widen_all<Format>(x[p * incx]); }

  // ---- along the rows ----

  static constexpr int running = Order::running;
  static constexpr int64_t several = 16384 / running;  // rows whose sums stay on the stack

  // Adds the terms of `depth` columns, from p on and `running` apart, to a sum for each of the rows
  // [i, end). When eight does not divide them, the last sums are those of the last eight rows.
  // Inlined, it would have too few registers.
  template <int depth>
  [[gnu::noinline]] void add_columns(int64_t p, int64_t i, int64_t end, V* sum) const {
    V factors[depth];
    EACH(c, depth) factors[c] = factor(p + c * running);
    const uint16_t* const first = a + i + p * lda;
    const int64_t rows = end - i, step = running * lda;
    const auto add = [&](const auto& column) {
      V terms[depth];
      EACH(c, depth) terms[c] = Order::term(column(c), factors[c], alpha);
      *sum = Order::add(p < running ? V{} : *sum, terms);
      ++sum;
    };
    const auto add_eight = [&](int64_t r) {
      add([&](int c) { return Format::widen(first + r + c * step); });
    };
    const auto next = [&](int64_t i) {
      const int64_t q = p % running + i;
      const int64_t to = p - p % running + q / running * running * depth + q % running;
      return to < terms ? (to - p) * lda : 0;
    };
    int64_t r = by_tiles(rows, next, [&](int64_t r, int64_t ahead) {
      EACH(c, depth) __builtin_prefetch(first + r + ahead + c * step);
#pragma GCC unroll 1
      for (int s = 0; s < 32; s += 8) add_eight(r + s);
    });
    for (; r + 8 <= rows; r += 8) add_eight(r);
    if (r < rows && end >= 8)
      add_eight(rows - 8);
    else if (r < rows)
      add([&](int c) { return widen<Format>(first + c * step, rows); });
  }

  template <class Finish>
  void rows(int64_t m, const Finish& finish) const {
    const int64_t whole = terms / Order::group * Order::group;
    const int64_t parts = (m + several - 1) / several,
                  height = (m + 8 * parts - 1) / (8 * parts) * 8;
    for (int64_t i = 0; i < m; i += height) {
      const int64_t end = std::min(i + height, m);
      V sums[running][several / 8];
      int64_t p = 0;
      const auto add = [&]<int depth>(Constant<depth>) {
        for (; p + depth * running <= whole; p += depth * running)
          for (int q = 0; q < running; ++q) add_columns<depth>(p + q, i, end, sums[q]);
      };
      add(Constant<8>{});
      if constexpr (running > 1) {
        add(Constant<4>{});
        add(Constant<2>{});
        add(Constant<1>{});
      }
      for (int64_t r = i; r < end; r += 8) {
        V all[running];
        for (int q = 0; q < running; ++q) all[q] = whole ? sums[q][(r - i) / 8] : V{};
        const int64_t count = std::min<int64_t>(end - r, 8);
        const V sum = add_up(all);
        finish(r, end < 8 ? sum : last_lanes(sum, count), whole,
               [&](int64_t q) { return widen<Format>(a + r + q * lda, count); });
      }
    }
  }
  static V last_lanes(V x, int64_t count) {
    const __m256i lanes = _mm256_setr_epi32(0, 1, 2, 3, 4, 5, 6, 7);
    const __m256i from = _mm256_add_epi32(lanes, _mm256_set1_epi32(8 - count));
    return {(V::Native)_mm256_permutevar8x32_ps(x.v, _mm256_min_epi32(from, _mm256_set1_epi32(7)))};
  }

  // ---- along the columns ----

  static constexpr int64_t several_factors = 32768;  // that are copied when they lie apart

  template <class Finish>
  [[gnu::noinline]] void columns(int64_t n, const Finish& finish) const {
    uint16_t adjacent[several_factors];
    const bool copied = incx != 1 && terms <= several_factors;
    for (int64_t p = 0; copied && p < terms; ++p) adjacent[p] = x[p * incx];
    const uint16_t* const of_x = copied ? adjacent : x;
    const int64_t step = copied ? 1 : incx, whole = terms / 8 * 8;
    for (int64_t j = 0; j < n; j += 8) {
      const int64_t count = std::min<int64_t>(n - j, 8);
      const uint16_t* const first = a + j * lda;
      // Those that are missing repeat the last one.
      const auto column = [&](int c) { return first + std::min<int64_t>(c, count - 1) * lda; };
      V sums[8] = {}, total{};
      const auto add_eight = [&](int64_t p) {
        const V factors = widen<Format>(of_x + p * step, 8, step);
        V terms[8];
        EACH(c, 8) terms[c] = Order::term(Format::widen(column(c) + p), factors, alpha);
        if constexpr (running > 1) {
          EACH(c, 8) sums[c] += terms[c];
        } else {
          total += add_lanes(terms);
        }
      };
      const auto next = [&](int64_t i) { return std::min(i, (n - j - 1) / 8) * 8 * lda; };
      int64_t p = by_tiles(whole, next, [&](int64_t p, int64_t ahead) {
        EACH(c, 8) __builtin_prefetch(column(c) + p + ahead);
#pragma GCC unroll 1
        for (int s = 0; s < 32; s += 8) add_eight(p + s);
      });
      for (; p < whole; p += 8) add_eight(p);
      if constexpr (running > 1) total = add_lanes(sums);
      finish(j, total, whole, [&](int64_t p) { return widen<Format>(first + p, count, lda); });
    }
  }
};

template <class Order, class T>
void narrow_gemv(bool transposed, int64_t m, int64_t n, float alpha, const uint16_t* a, int64_t lda,
                 const uint16_t* x, int64_t incx, float beta, T* y, int64_t incy) {
  using Result = typename Order::Result;
  const int64_t results = transposed ? n : m, terms = transposed ? m : n;
  y = start(y, results, incy);
  // Replaces up to eight elements, from i on, by what work makes of beta times them.
  const auto update = [&](int64_t i, const auto& work) {
    const int64_t count = std::min<int64_t>(results - i, 8);
    V before{};
    if (beta != 0) before = widen<Result>(y + i * incy, count, incy);
    if (beta != 0 && beta != 1) {
      T rounded[8];
      Result::narrow(before * splat<V>(beta), rounded);
      before = Result::widen(rounded);
    }
    narrow<Result>(work(before), y + i * incy, count, incy);
  };
  if (terms < 1 || alpha == 0) {
    for (int64_t i = 0; i < results && beta != 1; i += 8) update(i, [](V y) { return y; });
    return;
  }
  const NarrowProduct<Order> product{a, lda, start(x, terms, incx), incx, terms, splat<V>(alpha)};
  const auto factor = [&](int64_t p) { return product.factor(p); };
  const auto finish = [&](int64_t i, V sum, int64_t whole, const auto& elements) {
    update(i, [&](V y) {
      return Order::finish(sum, y, product.alpha, whole, terms, elements, factor);
    });
  };
  transposed ? product.columns(n, finish) : product.rows(m, finish);
}

}  // namespace
}  // namespace qel

#define NARROW_GEMV(name, Order, T)                                                           \
  QEL_EXPORT void qel_blas_avx2_##name(const char* trans, const int64_t* m, const int64_t* n, \
                                       const T* alpha, const uint16_t* a, const int64_t* lda, \
                                       const uint16_t* x, const int64_t* incx, const T* beta, \
                                       T* y, const int64_t* incy) {                           \
    using namespace qel;                                                                      \
    const bool transposed = !same_letter(*trans, 'N');                                        \
    if ((transposed ? *n : *m) > 0)                                                           \
      narrow_gemv<Order>(transposed, *m, *n, widen<Order::Result>(*alpha), a, *lda, x, *incx, \
                         widen<Order::Result>(*beta), y, *incy);                              \
  }
NARROW_GEMV(xhgemv, Halves, uint16_t)
NARROW_GEMV(xgemv_bf16bf16f32, Bfloats, float)
