/*
 * Transforms q * m reals as q interleaved lines of m. Forward, `lines_` finds half a spectrum of
 * each line, and `merge` turns these by roots and combines the q values at a frequency; backward,
 * `part` takes them apart first and `lines_` then gives the reals. `make` must succeed before
 * either, since it builds the roots and picks the methods compiled for q.
 */
#pragma once

// One line of q * m reals with an odd q and a large prime m: every q-th element belongs to one of q
// lines, and what these have at a frequency is transformed once more.

#include "dft/line/half_spectrum.hpp"
#include "dft/line/real_prime_lines.hpp"
#include "dft/line/short_line.hpp"
#include "dft/line/stage.hpp"

namespace qel::dft {

template <class C>
class RealSplitLine {
  using R = Real<C>;
  using V = Vec<C>;
  using Factors = std::integer_sequence<int, 3, 5, 7, 9, 11, 13, 15, 17, 19, 21, 23>;

 public:
  // q, or 0 for lengths that others serve. These would take them 1.6 times as long.
  static int factor(int64_t n) {
    // For n = 417 = 3 * 139, the limit of 137 for elements of 16 bytes gives 0, and the limit of
    // 173 gives 3.
    constexpr int64_t shortest = 17, longest = sizeof(C) == 16 ? 137 : 173;  // lines
    const int64_t m = largest_factor(n);
    return m >= shortest && m <= longest && has_factor(n / m, Factors{}) ? n / m : 0;
  }

  Status make(const Roots<C>& roots, Memory& memory) {
    // Divides by the result of factor(), so the length must be one for which that is not 0;
    // RealLine::make asks beforehand.
    q_ = factor(roots.n), m_ = roots.n / q_, half_ = m_ / 2;
    find_factor(Factors{});
    C* const turns = memory.take<C>(q_ * (half_ + 1));
    if (!turns) return no_memory;
    turns_ = turns;
    for (int64_t r = 0; r < q_; ++r)
      for (int64_t k = 0; k <= half_; ++k) turns[r * (half_ + 1) + k] = roots(r * k);
    return lines_.make(q_, m_, roots, memory);
  }
  size_t work_bytes() const { return spectra_bytes() + lines_.work_bytes(); }

  [[gnu::noinline]] void forward(const R* in, C* out, R scale, void* work) const {
    C* const spectra = static_cast<C*>(work);
    // The sums of `lines_` lie behind the spectra, in the order in which work_bytes() adds them.
    // The backward direction needs no such sums.
    lines_.forward(in, spectra, &spectra[spectra_bytes() / sizeof(C)].re);
    (this->*merge_)(spectra, out);
    if (scale != 1) scale_elements(q_ * m_ / 2 + 1, out, 1, scale);
  }
  [[gnu::noinline]] void backward(const C* in, R* out, R scale, void* work) const {
    C* const spectra = static_cast<C*>(work);
    (this->*part_)(in, spectra);
    lines_.backward(spectra, out);
    if (scale != 1) scale_elements(q_ * m_, out, 1, scale);
  }

 private:
  size_t spectra_bytes() const { return whole_lines(q_ * lines_.pitch() * sizeof(C)); }

  template <int... factors>
  static bool has_factor(int64_t q, std::integer_sequence<int, factors...>) {
    return ((q == factors) || ...);
  }
  template <int... factors>
  void find_factor(std::integer_sequence<int, factors...>) {
    // The factor equal to q_ sets both pointers. They have no value before, so q_ must be in the
    // list, which factor() checks.
    const auto look_at = [this]<int q>(Constant<q>) {
      if (q == q_) merge_ = &RealSplitLine::merge<q>, part_ = &RealSplitLine::part<q>;
    };
    (look_at(Constant<factors>{}), ...);
  }

  template <int q>
  [[gnu::flatten]] void merge(const C* spectra, C* out) const {
    const int64_t m = m_, pitch = lines_.pitch(), step = half_ + 1;
    each_vector<V>(half_, [=, turns = turns_](int64_t k) {
      merge_lines<q, V>(m, k, out, [=](int r) {
        const V x = load<V>(spectra + r * pitch + k);
        return r ? mul(load<V>(turns + r * step + k), x) : x;
      });
    });
    // Frequency 0 goes separately and without turns, as its root is 1 in each line.
    merge_first<q, V>(m, out, [=](int r) { return spectra[r * pitch]; });
  }
  template <int q>
  [[gnu::flatten]] void part(const C* in, C* spectra) const {
    const int64_t m = m_, pitch = lines_.pitch(), step = half_ + 1;
    each_vector<V>(half_, [=, turns = turns_](int64_t k) {
      part_lines<q, V>(m, k, in, [=](int r, V x) {
        // The backward product uses the conjugates of the same table, which undoes the turn made
        // in `merge`.
        if (r) x = product<Dir::backward>(load<V>(turns + r * step + k), x);
        store(spectra + r * pitch + k, x);
      });
    });
    part_first<q, V>(m, in, [=](int r, C x) { spectra[r * pitch] = x; });
  }

  int64_t q_, m_, half_;
  void (RealSplitLine::*merge_)(const C* spectra, C* out) const;
  void (RealSplitLine::*part_)(const C* in, C* spectra) const;
  const C* turns_;  // by line and frequency
  RealPrimeLines<C> lines_;
};

}  // namespace qel::dft
