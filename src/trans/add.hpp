#pragma once

// C = first + second, each a scaled matrix that is read as it lies, transposed, conjugated or both.

#include <algorithm>

#include "trans/copy.hpp"

namespace qel::trans {

template <class T>
struct Term {
  Op op;
  T factor;
  const T* x;
  size_t ld;
};

// factor * x or factor * conj(x) as two products by parts: direct * x + crossed * (x with exchanged
// parts).
template <class T>
struct Factor {
  T direct, crossed{};
  Factor(T factor, bool conjugated) : direct(factor) {
    if constexpr (Complex<T>) {
      const auto [re, im] = factor;
      direct = {re, conjugated ? -re : re};
      crossed = {conjugated ? im : -im, im};
    }
  }
  template <class V>
  V times(V x) const {
    if constexpr (Complex<T>)
      return fma(splat<V>(direct), x, multiply_parts(splat<V>(crossed), swap_parts(x)));
    else
      return splat<V>(direct) * x;
  }
  template <class V>
  V times(V x, V sum) const {
    if constexpr (Complex<T>) sum = fma(splat<V>(crossed), swap_parts(x), sum);
    return fma(splat<V>(direct), x, sum);
  }
};

// Fetches what a line of a block to come needs of a term, or as many elements of a transposed one.
// It must be inline: the compiler drops calls that only fetch.
template <class T>
[[gnu::always_inline]] inline void fetch_line(const Term<T>& term, size_t i, size_t k, Lines block,
                                              size_t line) {
  constexpr size_t step = cache_line / sizeof(T);
  const auto fetch = [&](size_t first, size_t last, size_t begin, size_t length)
      __attribute__((always_inline)) {
    for (size_t at = first; at < last; ++at)
      for (size_t element = step - 1; element < length; element += step)
        __builtin_prefetch(term.x + at * term.ld + begin + element, 0, 2);
  };
  const size_t share = block.length / block.count;
  if (is_transposed(term.op))
    fetch(k + line * share, k + (line + 1) * share, i, block.count);
  else
    fetch(i + line, i + line + 1, k, block.length);
}

// Real results are fma(second factor, second element, first product rounded). C may be an operand
// that is not transposed and has its leading dimension.
template <class T>
void add(Lines shape, Term<T> first, Term<T> second, T* c, size_t ldc) {
  constexpr size_t height = std::min<size_t>(32, 256 / sizeof(T)), width = 512 / sizeof(T);
  auto [m, n] = shape;
  const Factor<T> alpha(first.factor, is_conjugated(first.op));
  const Factor<T> beta(second.factor, is_conjugated(second.op));
  const bool blocked = is_transposed(first.op) || is_transposed(second.op);
  if (!blocked && first.ld == n && second.ld == n && ldc == n) n *= m, m = 1;  // one long line
  // Then blocks go down as many lines of C as have their pages at hand, and each fetches the next.
  const bool far = blocked && m * n * sizeof(T) >= 4 * cached_result;
  const size_t in_turn = far ? 4096 / sizeof(T) : height;
  const bool streamed = m * n * sizeof(T) > cached_result && n * sizeof(T) >= 1024 &&
                        is_aligned(c) && c != first.x && c != second.x;
  // Blocks begin with a cache line of C.
  const size_t head = blocked && streamed ? until_line(c) : 0;
  alignas(cache_line) T buffers[2][height * width];

  // A block of a term as lines of the result.
  const auto lines = [](const Term<T>& term, size_t i, size_t k, Lines block, T* buffer) {
    if (!is_transposed(term.op)) return Operand<const T>{term.x + i * term.ld + k, term.ld, 1};
    transpose(Lines{block.length, block.count}, Keep{},
              Operand<const T>{term.x + k * term.ld + i, term.ld, 1}, Operand<T>{buffer, width, 1});
    return Operand<const T>{buffer, width, 1};
  };
  const auto add_block = [&](size_t i, size_t k, Lines block) {
    const auto x = lines(first, i, k, block, buffers[0]);
    const auto y = lines(second, i, k, block, buffers[1]);
    for (size_t line = 0; line < block.count; ++line) {
      if (far) {
        fetch_line(first, i + height, k, Lines{height, width}, line);
        fetch_line(second, i + height, k, Lines{height, width}, line);
      }
      const auto value = [=, x = &x(line, 0), y = &y(line, 0)](auto v, size_t at) {
        using V = decltype(v);
        return beta.times(load<V>(y + at), alpha.times(load<V>(x + at)));
      };
      T* const out = c + (i + line) * ldc + k;
      streamed ? write_line<true>(block.length, out, value)
               : write_line<false>(block.length, out, value);
    }
  };
  for (size_t begin = 0; begin < m; begin += in_turn)
    for (size_t k = 0, next; k < n; k = next) {
      next = std::min(n, !blocked ? n : k == 0 && head ? head : k + width);
      for (size_t i = begin; i < std::min(m, begin + in_turn); i += height)
        add_block(i, k, Lines{std::min(height, m - i), next - k});
    }
  if (streamed) _mm_sfence();
}

}  // namespace qel::trans
