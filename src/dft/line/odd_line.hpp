#pragma once

// One line of an odd number of reals, n = p * m. Every p-th element belongs to one of p lines; two
// neighbours of them travel as the parts of a complex line, the last one with zeros.

#include "dft/line/half_spectrum.hpp"
#include "dft/line/roots.hpp"
#include "dft/line/stage.hpp"
#include "dft/line/tiny.hpp"

namespace qel::dft {

template <class C>
class OddLine {
  using R = Real<C>;
  using V = Vec<C>;

 public:
  // p, or 0 for lengths that others serve. The least factor would take 1.2 times as long.
  static int factor(int64_t n) {
    for (const int p : {7, 9, 5, 3})  // with 9 before 7, some take 1.3 times as long
      if (n % 2 && n % p == 0 && n > longest_tiny) return p;
    return 0;
  }

  Status make(const Roots<C>& roots, Memory& memory) {
    p_ = factor(roots.n), m_ = roots.n / p_, half_ = m_ / 2;
    C* const turns = memory.take<C>(p_ * (half_ + 1));
    if (!turns) return no_memory;
    for (int r = 0; r < p_; ++r)
      for (int64_t k = 0; k <= half_; ++k) {
        const C root = roots(r * k);
        turns[r * (half_ + 1) + k] =
            r % 2 ? C{root.im / 2, -root.re / 2} : C{root.re / 2, root.im / 2};
      }
    turns_ = turns;
    return make_line(m_, memory, &line_);
  }
  size_t work_bytes() const { return lines() * pitch() * sizeof(C) + line_.row_bytes(); }

  [[gnu::noinline]] void forward(const R* in, C* out, R scale, C* work) const {
    for (int s = 0; s < lines(); ++s) {
      C* const z = work + s * pitch();
      const bool last = s == lines() - 1;
      for (int64_t t = 0; t < m_; ++t) {
        const R* const from = in + p_ * t + 2 * s;
        z[t] = {from[0], last ? 0 : from[1]};
      }
      line_.row(Dir::forward, z, z, scale, work + lines() * pitch());
    }
    with_factor([&](auto p) { merge<p>(work, out); });
  }
  [[gnu::noinline]] void backward(const C* in, R* out, R scale, C* work) const {
    with_factor([&](auto p) { part<p>(in, work); });
    for (int s = 0; s < lines(); ++s) {
      C* const z = work + s * pitch();
      line_.row(Dir::backward, z, z, 2 * scale, work + lines() * pitch());
      const bool last = s == lines() - 1;
      for (int64_t t = 0; t < m_; ++t) {
        R* const to = out + p_ * t + 2 * s;
        to[0] = z[t].re;
        if (!last) to[1] = z[t].im;
      }
    }
  }

 private:
  int lines() const { return p_ / 2 + 1; }
  int64_t pitch() const { return round_up(m_, 8); }
  template <class Work>
  void with_factor(const Work& work) const {
    p_ == 3   ? work(Constant<3>{})
    : p_ == 5 ? work(Constant<5>{})
    : p_ == 7 ? work(Constant<7>{})
              : work(Constant<9>{});
  }

  V turn(int r, int64_t k) const { return load<V>(turns_ + r * (half_ + 1) + k); }

  // The parts of a complex line z have the frequencies (z[k] + conj(z[m - k])) / 2 and
  // (z[k] - conj(z[m - k])) / 2i.
  template <int p>
  [[gnu::flatten]] void merge(const C* z, C* out) const {
    each_vector<V>(half_, [&](int64_t k) {
      V x[p + 1];
      EACH(s, p / 2 + 1) {
        const C* const line = z + s * pitch();
        const V a = load<V>(line + k), b = load_mirrored<V>(line + m_, k);
        x[2 * s] = mul(turn(2 * s, k), a + b);
        if (2 * s + 1 < p) x[2 * s + 1] = mul(turn(2 * s + 1, k), a - b);
      }
      merge_lines<p, V>(m_, k, out, [&](int r) { return x[r]; });
    });
    merge_first<p, V>(m_, out, [&](int r) {
      const C ends = z[r / 2 * pitch()];
      return C{r % 2 ? ends.im : ends.re, 0};
    });
  }
  // And back, to half of the lines' frequencies.
  template <int p>
  [[gnu::flatten]] void part(const C* in, C* z) const {
    each_vector<V>(half_, [&](int64_t k) {
      V x[p + 1] = {};
      part_lines<p, V>(m_, k, in,
                       [&](int r, V y) { x[r] = product<Dir::backward>(turn(r, k), y); });
      EACH(s, p / 2 + 1) {
        C* const line = z + s * pitch();
        store(line + k, x[2 * s] + x[2 * s + 1]);
        store_mirrored(line + m_, k, x[2 * s] - x[2 * s + 1]);
      }
    });
    R ends[p + 1] = {};
    part_first<p, V>(m_, in, [&](int r, C y) { ends[r] = y.re / 2; });
    EACH(s, p / 2 + 1) z[s * pitch()] = {ends[2 * s], ends[2 * s + 1]};
  }

  int p_;
  int64_t m_, half_;
  const C* turns_;  // by line and frequency: half a root, times -i for odd lines
  Line<C> line_;
};

}  // namespace qel::dft
