#pragma once

// Lengths with a large prime factor: a convolution with exp(pi i j^2 / n), of a length with small
// ones only.

#include "dft/line/medium_line.hpp"

namespace qel::dft {

template <class C>
class Chirp {
  using V = Vec<C>;

  // out = factor * in, or conj(factor) * in
  static void multiply(Dir dir, int64_t n, const C* factors, const C* in, C* out) {
    const auto some = [=](auto load, auto store, int64_t j) {
      const V w = load(factors + j), x = load(in + j);
      store(out + j,
            dir == Dir::forward ? product<Dir::forward>(w, x) : product<Dir::backward>(w, x));
    };
    int64_t j = 0;
    for (; j + V::lanes <= n; j += V::lanes)
      some([](const C* p) { return load<V>(p); }, [](C* p, V x) { store(p, x); }, j);
    if (const int64_t left = n - j)
      some([=](const C* p) { return load_partial<V>(p, left); },
           [=](C* p, V x) { store_partial(p, x, left); }, j);
  }

 public:
  Status make(int64_t n, Memory& memory) {
    n_ = n, m_ = good_length(2 * n - 1, V::lanes * V::lanes);
    const Roots<C> circle(2 * n);
    C* const chirp = memory.take<C>(n);
    C* const kernel = memory.take<C>(m_);
    if (!circle.usable() || !chirp || !kernel) return no_memory;
    if (const Status status = make_line(m_, memory, &line_)) return status;
    line_work_ = line_.row_bytes() / sizeof(C);
    const core::Work<C> work(line_work_ + 1, 64);
    if (!work.data) return no_memory;
    std::fill_n(kernel, m_, C{});
    for (int64_t j = 0, square = 0; j < n; ++j) {  // square: j^2 modulo 2 n
      chirp[j] = circle(square);
      kernel[j] = kernel[j ? m_ - j : 0] = conj(chirp[j]);
      square = (square + 2 * j + 1) % (2 * n);
    }
    line_.row(Dir::forward, kernel, kernel, Real<C>{1} / m_, work.data);
    chirp_ = chirp, kernel_ = kernel;
    return ok;
  }
  int64_t work() const { return m_ + line_work_; }

  void run(Dir dir, const C* in, C* out, Real<C> scale, C* work) const {
    C* const z = work + line_work_;
    multiply(dir, n_, chirp_, in, z);
    std::fill(z + n_, z + m_, C{});
    line_.row(Dir::forward, z, z, 1, work);
    multiply(dir, m_, kernel_, z, z);
    line_.row(Dir::backward, z, z, scale, work);
    multiply(dir, n_, chirp_, z, out);
  }

 private:
  int64_t n_, m_, line_work_;
  Line<C> line_;  // of m
  const C *chirp_, *kernel_;
};

}  // namespace qel::dft
