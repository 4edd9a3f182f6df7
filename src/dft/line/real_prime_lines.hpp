#pragma once

// Some lines of reals whose length is a prime, lying between each other in memory. Their
// frequencies are sums of all elements with cosines and sines: of two or three lines at once, with
// a lane to each frequency.

#include "dft/line/complex_lanes.hpp"
#include "dft/line/line.hpp"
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
    vectors_ = (half_ + L - 1) / L, pitch_ = 1 + vectors_ * L, side_ = round_up(q, L);
    R* table = memory.take<R>(half_ * vectors_ * 2 * L);
    if (!table) return no_memory;
    table_ = table;
    for (int64_t j = 1; j <= half_; ++j)
      for (int64_t v = 0; v < vectors_; ++v, table += 2 * L)
        for (int l = 0; l < L; ++l) {
          const C root = roots(j * (1 + v * L + place_of(l)) % m * (roots.n / m));
          table[l] = root.re, table[L + l] = -root.im;
        }
    return ok;
  }
  int64_t pitch() const { return pitch_; }  // between spectra
  size_t work_bytes() const { return whole_lines(half_ * 2 * side_ * sizeof(R)); }

  // Element j of line r is in[j * q + r].
  void forward(const R* in, C* spectra, R* work) const {
    for (int64_t r = 0; r < q_; r += L) fold(in + r, q_ - r, spectra + r * pitch_, work + r);
    each_block([&](auto lines, auto vectors, int64_t r, int64_t v) {
      transform<lines, vectors>(in + r, work + r, v, spectra + r * pitch_);
    });
  }
  void backward(const C* spectra, R* out) const {
    each_block([&](auto lines, auto vectors, int64_t r, int64_t v) {
      transform<lines, vectors>(spectra + r * pitch_, v, out + r);
    });
    for (int64_t r = 0; r < q_; ++r) out[r] = first_element(spectra + r * pitch_);
  }

 private:
  // Of a lane's element among those of a register, as store_pair and join_lanes deal them out.
  static constexpr int place_of(int lane) {
    constexpr int half = L / 2, pair = L / 4;
    return lane / half * pair + lane % half / pair * half + lane % pair;
  }

  // As many sums at once as the registers hold beside what they share.
  template <class Take>
  void each_block(const Take& take) const {
    const auto along = [&](auto lines, auto most, int64_t r) {
      for (int64_t v = 0; v < vectors_; v += most)
        repeat<most>([&](auto i) {
          if (std::min<int64_t>(vectors_ - v, most) == i + 1) take(lines, Constant<i + 1>{}, r, v);
        });
    };
    int64_t r = 0;
    for (; r + 3 <= q_ && r + 4 != q_; r += 3) along(Constant<3>{}, Constant<2>{}, r);
    for (; r < q_; r += 2) along(Constant<2>{}, Constant<3>{}, r);
  }

  template <int lines, int vectors>
  struct Sums {
    W re[lines][vectors], im[lines][vectors];

    // One more element of each line, for frequencies that have these cosines and sines.
    void add(const R* table, const R* x, int64_t step, const R* y) {
      add(re, table, x, step), add(im, table + L, y, step);
    }
    static void add(W (&sum)[lines][vectors], const R* table, const R* x, int64_t step) {
      W each[lines];
      EACH(i, lines) each[i] = splat<W>(x[i * step]);
      EACH(v, vectors) {
        W factor = load<W>(table + v * 2 * L);
        asm("" : "+x"(factor.v));  // in a register: else each product loads it anew
        EACH(i, lines) sum[i][v] = fma(factor, each[i], sum[i][v]);
      }
    }
  };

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
  template <int lines, int vectors>
  void transform(const R* in, const R* sums, int64_t v0, C* out) const {
    Sums<lines, vectors> x = {};
    EACH(i, lines)
      EACH(v, vectors) x.re[i][v] = splat<W>(in[i]);
    const R* table = table_ + v0 * 2 * L;
    const int64_t row = vectors_ * 2 * L, side = side_, half = half_, pitch = pitch_;
    for (int64_t j = 0; j < half; ++j, table += row, sums += 2 * side)
      x.add(table, sums, 1, sums + side);
    EACH(i, lines)
      EACH(v, vectors)
        store_pair(out + i * pitch + 1 + (v0 + v) * L, Parts<W>{x.re[i][v], x.im[i][v]});
  }
  template <int lines, int vectors>
  void transform(const C* in, int64_t v0, R* out) const {
    Sums<lines, vectors> x = {};
    const R* table = table_ + v0 * 2 * L;
    const int64_t row = vectors_ * 2 * L, half = half_, pitch = pitch_, q = q_, last = q * m_;
    for (int64_t k = 1; k <= half; ++k, table += row) x.add(table, &in[k].re, 2 * pitch, &in[k].im);
    EACH(v, vectors) {
      W low[lines], high[lines];
      EACH(i, lines) {
        const W first = splat<W>(in[i * pitch].re), a = x.re[i][v], b = x.im[i][v];
        low[i] = fma(splat<W>(R{2}), a - b, first), high[i] = fma(splat<W>(R{2}), a + b, first);
      }
      const int64_t at = (1 + (v0 + v) * L) * q;
      scatter(low, out + at, q), scatter(high, out + last - at, -q);
    }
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
      EACH(l, L) out[place_of(l) * step + 2] = x[2][l];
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

  int64_t q_, m_, half_;            // half_: frequencies of a line beside the first
  int64_t vectors_, pitch_, side_;  // for these, between spectra, and between rows of lines
  const R* table_;  // for each element and vector of frequencies its cosines, then its sines
};

}  // namespace qel::dft
