#pragma once

// Transforms of lines with n intervals that the DFT finds: their results are its waves, some turned
// by a part of a step.

#include "dft/line/small.hpp"
#include "pde/harmonics.hpp"

namespace qel::pde {

// exp(2 pi i k / circle), 0 <= k <= last
template <class C>
const C* make_turns(int64_t last, int64_t circle, dft::Memory& memory) {
  C* const turns = memory.take<C>(last + 1);
  for (int64_t k = 0; turns && k <= last; ++k)
    turns[k] = {Real<C>(dft::cosine(k, circle)), Real<C>(dft::sine(k, circle))};
  return turns;
}

template <class V>
class Waves {
  using T = Number<V>;
  using C = typename Harmonics<V>::C;

 public:
  dft::Status make(int64_t n, dft::Memory& memory) {
    n_ = n;
    turns_ = make_turns<C>(n / 2, 4 * n, memory);
    return turns_ ? harmonics_.make(n, memory) : dft::no_memory;
  }
  int64_t n() const { return n_; }
  size_t work_bytes() const { return harmonics_.work_bytes(); }

  // 2 sum f[j] cos(pi k (2j + 1) / 2n)
  template <class In, class Out>
  void cosine2(void* work, const In& in, const Out& out) const {
    V* const x = static_cast<V*>(work);
    for_folded([&](int64_t j, int64_t place) { x[place] = in(j); });
    harmonics_.analyse(x);
    const int64_t n = n_;
    const C* const turns = turns_;
    out(0, T(2) * x[0]);
    for (int64_t k = 1; 2 * k < n; ++k) {
      const T c = 2 * turns[k].re, s = 2 * turns[k].im;
      const Wave<V> w = harmonics_.wave(x, k);
      out(k, c * w.cosine - s * w.sine);
      out(n - k, s * w.cosine + c * w.sine);
    }
    if (n % 2 == 0) out(n / 2, 2 * turns[n / 2].re * harmonics_.wave(x, n / 2).cosine);
  }

  // f[0] + 2 sum f[k] cos(pi k (2j + 1) / 2n)
  template <class In, class Out>
  void cosine3(void* work, const In& in, const Out& out) const {
    V* const x = static_cast<V*>(work);
    const int64_t n = n_;
    const C* const turns = turns_;
    x[0] = in(0);
#pragma GCC ivdep  // `in` may write, but takes no element twice
    for (int64_t k = 1; 2 * k < n; ++k) {
      const auto [c, s] = turns[k];
      const V a = in(k), b = in(n - k);
      harmonics_.set_wave(x, k, {c * a + s * b, c * b - s * a});
    }
    if (n % 2 == 0) harmonics_.set_wave(x, n / 2, {2 * turns[n / 2].re * in(n / 2), V{}});
    harmonics_.synthesise(x);
    for_folded([&](int64_t j, int64_t place) { out(j, x[place]); });
  }

  // The DFT in real form, and its way back: cosines have their amplitudes at m, sines at n - m.
  template <class In, class Out>
  void analyse(void* work, const In& in, const Out& out) const {
    V* const x = static_cast<V*>(work);
    for (int64_t j = 0; j < n_; ++j) x[j] = in(j);
    harmonics_.analyse(x);
    out(0, x[0]);
    for (int64_t m = 1; 2 * m <= n_; ++m) {
      const Wave<V> w = harmonics_.wave(x, m);
      if (2 * m < n_) out(n_ - m, w.sine);
      out(m, w.cosine);
    }
  }
  template <class In, class Out>
  void synthesise(void* work, const In& in, const Out& out) const {
    V* const x = static_cast<V*>(work);
    x[0] = in(0);
    for (int64_t m = 1; 2 * m <= n_; ++m)
      harmonics_.set_wave(x, m, {in(m), 2 * m < n_ ? in(n_ - m) : V{}});
    harmonics_.synthesise(x);
    for (int64_t j = 0; j < n_; ++j) out(j, x[j]);
  }

 private:
  // The even places of a line from the front, then the odd ones from the back: its cosines are
  // waves in this order. op(j, place)
  template <class Op>
  void for_folded(const Op& op) const {
    const int64_t n = n_;
    for (int64_t i = 0; 2 * i < n; ++i) op(2 * i, i);
    for (int64_t i = 0; 2 * i + 1 < n; ++i) op(2 * i + 1, n - 1 - i);
  }

  int64_t n_;
  const C* turns_;
  Harmonics<V> harmonics_;
};

}  // namespace qel::pde
