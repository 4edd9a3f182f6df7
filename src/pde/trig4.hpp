#pragma once

// The cosine transform of the fourth kind, which is its own way back:
// 2 sum f[j] cos(pi (2j + 1) (2k + 1) / 4n), 0 <= j, k < n.

#include <cmath>
#include <numbers>

#include "dft/line/small.hpp"
#include "pde/harmonics.hpp"

namespace qel::pde {

template <class T>
class Cosine4 {
  using C = typename Harmonics<T>::C;

 public:
  dft::Status make(int64_t n, dft::Memory& memory) {
    n_ = n;
    if (n % 2) return harmonics_.make(n, memory);
    C* const turns = memory.take<C>(n / 2);
    if (!turns) return dft::no_memory;
    for (int64_t j = 0; j < n / 2; ++j)
      turns[j] = {T(dft::cosine(8 * j + 1, 16 * n)), T(-dft::sine(8 * j + 1, 16 * n))};
    turns_ = turns;
    return make_line(n / 2, memory, &half_);
  }
  size_t work_bytes() const {
    return n_ % 2 ? harmonics_.work_bytes() : values_bytes() + half_.work_bytes;
  }

  template <class In, class Out>
  void run(void* work, const In& in, const Out& out) const {
    n_ % 2 ? odd(work, in, out) : even(work, in, out);
  }

 private:
  size_t values_bytes() const { return whole_lines(n_ * sizeof(T)); }

  // Two values make a complex one, and half as many of those are transformed.
  template <class In, class Out>
  void even(void* work, const In& in, const Out& out) const {
    C* const z = static_cast<C*>(work);
    const C* const turns = turns_;
    const int64_t half = n_ / 2;
#pragma GCC ivdep  // all values are taken before results are written
    for (int64_t j = 0; j < half; ++j) z[j] = mul(turns[j], C{in(2 * j), in(2 * (half - j) - 1)});
    half_.row(dft::Dir::forward, z, z, 1, static_cast<char*>(work) + values_bytes());
#pragma GCC ivdep
    for (int64_t k = 0; k < half; ++k) {
      const C y = mul(turns[k], z[k]);
      out(2 * k, 2 * y.re), out(2 * (half - k) - 1, -2 * y.im);
    }
  }

  // 4i + 1 takes the part of 2j + 1, or of its negative. The cosine of an eighth of the product of
  // two such numbers is a wave of length n at their places, but for signs.
  template <class In, class Out>
  void odd(void* work, const In& in, const Out& out) const {
    T* const x = static_cast<T*>(work);
    const int64_t n = n_, half = n / 2;
    const auto index = [](int64_t i) { return i < 0 ? -2 * i - 1 : 2 * i; };
    for (int64_t i = -half, place = 3 % n; i <= half; ++i) {
      x[place] = i % 2 ? -in(index(i)) : in(index(i));
      place += 4 % n;
      if (place >= n) place -= n;
    }
    harmonics_.analyse(x);

    // Wave m gives the results whose 4i + 1 is 8m or -8m modulo n.
    const T root = std::numbers::sqrt2_v<T>, c = n % 8 == 1 || n % 8 == 7 ? root : -root,
            s = n % 8 < 4 ? root : -root;
    const auto give = [&](int64_t i, T value) { out(index(i), i % 2 ? -value : value); };
    int64_t up = n % 4 == 1 ? (n - 1) / 4 : -(n + 1) / 4, down = up;
    give(up, c * x[0]);
    for (int64_t m = 1; m <= half; ++m) {
      up += 2, down -= 2;
      if (up > half) up -= n;
      if (down < -half) down += n;
      const Wave<T> w = harmonics_.wave(x, m);
      give(up, c * w.cosine - s * w.sine), give(down, c * w.cosine + s * w.sine);
    }
  }

  int64_t n_;
  const C* turns_;
  dft::Line<C> half_;
  Harmonics<T> harmonics_;
};

}  // namespace qel::pde
