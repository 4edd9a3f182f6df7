#pragma once

// What lines of an odd prime length are made of. Elements as far from the beginning as from the end
// are a pair: their sums meet cosines, their differences sines. Each lane has a frequency, and as
// many vectors of these and lines go together as the registers hold. Frequencies are in the lanes
// as store_pair() writes them in order.

#include <algorithm>

#include "dft/line/line.hpp"
#include "dft/line/small.hpp"
#include "simd/parts.hpp"

namespace qel::dft {

template <class R>
struct PrimeSums {
  using V = Vec<R>;
  static constexpr int L = V::lanes;

  // Of neighbouring lines of reals; complex ones are two each.
  struct Pairs {
    const R *sums, *differences;
    int64_t step, line_step = 1;
  };
  // For a vector of frequencies: those of all lines with cosines, then those with sines.
  template <int lines>
  struct Sums {
    V of[2 * lines];
  };

  // root(i, k) has the cosine and the sine that pair i meets at frequency k, both from 0 on.
  template <class Root>
  Status make(int n, Memory& memory, const Root& root) {
    this->n = n;
    R* to = memory.take<R>(n * 2 * width());
    if (!to) return no_memory;
    roots = to;
    for (int i = 0; i < n; ++i, to += width())
      for (int v = 0; v < vectors(); ++v)
        for (int l = 0; l < L; ++l, ++to) {
          const auto value = root(i, first_of(v) + element_of_pair<V>(l));
          to[0] = value.re, to[width()] = value.im;
        }
    return ok;
  }

  int vectors() const { return static_cast<unsigned>(n + L - 1) / L; }
  int width() const { return vectors() * L; }
  int first_of(int v) const { return std::min(v * L, n - L); }  // the last two may overlap

  // write(v, sums) gets what vector v of the frequencies has, `first` included.
  template <int lines, class Write>
  void add_up(const R* first, const Pairs& pairs, const Write& write) const {
    constexpr int most = lines > 3 ? most_sums / lines : most_sums / 2 / lines;
    for (int left = vectors(), begin = 0; left > 0;) {
      const int count = left <= most ? left : std::min((left + 1) / 2, most);
      repeat<most>([&](auto c) {
        if (c + 1 == count) add_up<lines, c + 1>(first, pairs, begin, write);
      });
      begin += count, left -= count;
    }
  }

  int n;           // pairs, and frequencies beside the first
  const R* roots;  // for each pair the cosines of all frequencies, then the sines

 private:
  static constexpr int most_sums = 12;  // in registers, beside what they share

  template <int lines, int count, class Write>
  void add_up(const R* first, const Pairs& pairs, int begin, const Write& write) const {
    V cosines[count][lines], sines[count][lines] = {};
    EACH(v, count)
      EACH(l, lines) cosines[v][l] = splat<V>(first[l]);
    const R *root = roots + begin * L, *a = pairs.sums, *b = pairs.differences;
    const int64_t row = width(), step = pairs.step, line_step = pairs.line_step;
    if constexpr (2 * count * lines <= most_sums) {
      const auto add_pair = [&](int i) {
        add(root, a + i * step, line_step, cosines), root += row;
        add(root, b + i * step, line_step, sines), root += row;
      };
      if (__builtin_constant_p(n)) {  // then without a loop
        EACH(i, n) add_pair(i);
      } else {
        for (int i = 0; i < n; ++i) add_pair(i);
      }
    } else {
      const R* next = root + row;
      for (int i = 0; i < n; ++i, root += 2 * row) add(root, a + i * step, line_step, cosines);
      for (int i = 0; i < n; ++i, next += 2 * row) add(next, b + i * step, line_step, sines);
    }
    EACH(v, count) {
      Sums<lines> sums;
      EACH(l, lines) sums.of[l] = cosines[v][l], sums.of[lines + l] = sines[v][l];
      write(begin + v, sums);
    }
  }
  // In registers stay the elements, or the roots if these are fewer: the others come one by one.
  template <int lines, int count>
  static void add(const R* root, const R* x, int64_t line_step, V (&sums)[count][lines]) {
    if constexpr (lines <= 3) {
      V each[lines];
      EACH(l, lines) each[l] = splat<V>(x[l * line_step]);
      EACH(v, count) {
        const V factor = load_once(root + v * L, lines);
        EACH(l, lines) sums[v][l] = fma(factor, each[l], sums[v][l]);
      }
    } else {
      V factor[count];
      EACH(v, count) factor[v] = load_once(root + v * L, lines);
      EACH(l, lines) {
        const V each = splat<V>(x[l * line_step]);
        EACH(v, count) sums[v][l] = fma(factor[v], each, sums[v][l]);
      }
    }
  }
  static V load_once(const R* root, int lines) {
    V x = load<V>(root);
    if (lines > 1) asm("" : "+x"(x.v));  // or each product loads it anew
    return x;
  }
};

}  // namespace qel::dft
