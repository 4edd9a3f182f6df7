#pragma once

// Lines of reals of one odd prime length, lying between each other in memory: two or three at a
// time.

#include "dft/line/complex_lanes.hpp"
#include "dft/line/prime_sums.hpp"
#include "dft/line/roots.hpp"
#include "simd/columns.hpp"
#include "simd/parts.hpp"

namespace qel::dft {

template <class C>
class RealPrimeLines {
  using R = Real<C>;
  using V = Vec<C>;
  using W = Vec<R>;
  static constexpr int L = W::lanes;

 public:
  // q lines of m reals, of which `roots` has a multiple.
  Status make(int64_t q, int64_t m, const Roots<C>& roots, Memory& memory) {
    q_ = q, m_ = m, half_ = m / 2;
    pitch_ = 1 + round_up(half_, L), side_ = round_up(q, L);
    return sums_.make(half_, memory, [&](int64_t i, int64_t k) {
      return conj(roots((i + 1) * (k + 1) % m * (roots.n / m)));
    });
  }
  int64_t pitch() const { return pitch_; }  // between spectra
  size_t work_bytes() const { return whole_lines(half_ * 2 * side_ * sizeof(R)); }

  // Element j of line r is in[j * q + r].
  [[gnu::flatten]] void forward(const R* in, C* spectra, R* work) const {
    for (int64_t r = 0; r < q_; r += L) fold(in + r, q_ - r, spectra + r * pitch_, work + r);
    each_block(
        [&](auto lines, int64_t r) { transform<lines>(in + r, work + r, spectra + r * pitch_); });
  }
  [[gnu::flatten]] void backward(const C* spectra, R* out) const {
    each_block([&](auto lines, int64_t r) { transform<lines>(spectra + r * pitch_, out + r); });
    for (int64_t r = 0; r < q_; ++r) out[r] = first_element(spectra + r * pitch_);
  }

 private:
  template <class Take>
  void each_block(const Take& take) const {
    int64_t r = 0;
    for (; r + 3 <= q_ && r + 4 != q_; r += 3) take(Constant<3>{}, r);
    for (; r < q_; r += 2) take(Constant<2>{}, r);
  }

  // Of some lines side by side: their first frequencies, and sums and differences of the elements
  // that meet the same cosines and sines.
  void fold(const R* in, int64_t lines, C* spectra, R* sums) const {
    const auto mask = detail::first_lanes<R, L>(lines);
    const int64_t q = q_, side = side_, half = half_;
    const R* last = in + q * m_;
    W total = load_masked<W>(in, mask);
    for (int64_t j = 0; j < half; ++j, sums += 2 * side) {
      const W a = load_masked<W>(in += q, mask), b = load_masked<W>(last -= q, mask);
      store(sums, a + b), store(sums + side, b - a);
      total += a + b;
    }
    EACH(l, L)
      if (l < lines) spectra[l * pitch_] = {total[l], 0};
  }
  template <int lines>
  void transform(const R* in, const R* sums, C* out) const {
    const auto write = [=, this](int v, auto x) {
      C* const to = out + 1 + sums_.first_of(v);
      EACH(i, lines) store_pair(to + i * pitch_, Parts<W>{x.of[i], x.of[lines + i]});
    };
    sums_.template add_up<lines>(in, {sums, sums + side_, 2 * side_}, write);
  }
  template <int lines>
  void transform(const C* in, R* out) const {
    const R none[lines] = {};
    const auto write = [=, this](int v, auto x) {
      W low[lines], high[lines];
      EACH(i, lines) {
        const W first = splat<W>(in[i * pitch_].re);
        const W a = x.of[i] - x.of[lines + i], b = x.of[i] + x.of[lines + i];
        low[i] = a + a + first, high[i] = b + b + first;  // factors of 2 would need a register
      }
      const int64_t at = (1 + sums_.first_of(v)) * q_;
      scatter(low, out + at, q_), scatter(high, out + q_ * m_ - at, -q_);
    };
    sums_.template add_up<lines>(none, {&in[1].re, &in[1].im, 2, 2 * pitch_}, write);
  }
  // Neighbouring lines go together.
  template <int lines>
  static void scatter(const W (&x)[lines], R* out, int64_t step) {
    EACH(half, 2) {
      const V pairs = join_lanes<V>(Parts<W>{x[0], x[1]}, half);
      R* const to = out + half * V::lanes * step;
      if constexpr (V::lanes == 2)
        store(to, half_of<0>(pairs)), store(to + step, half_of<1>(pairs));
      else
        store_row(to, step, pairs);
    }
    if constexpr (lines == 3)
      EACH(l, L) out[element_of_pair<W>(l) * step + 2] = x[2][l];
  }
  R first_element(const C* in) const {
    V sum = {};
    int64_t k = 1;
    for (; k + V::lanes <= half_ + 1; k += V::lanes) sum += load<V>(in + k);
    R total = 0;
    for (; k <= half_; ++k) total += in[k].re;
    EACH(l, V::lanes) total += sum[l].re;
    return in[0].re + 2 * total;
  }

  int64_t q_, m_, half_;  // half_: frequencies of a line beside the first
  int64_t pitch_, side_;  // between spectra, and between rows of lines
  PrimeSums<R> sums_;
};

}  // namespace qel::dft
