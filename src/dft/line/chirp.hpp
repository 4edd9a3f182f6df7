#pragma once

// Lengths with a large prime factor: a convolution with exp(pi i j^2 / n). Zeros up to twice a
// length with small factors only keep its ends apart. Half of the elements and of the results being
// of no use, all transforms have that length itself: one for the even frequencies, and one for the
// odd ones, for which the elements are turned before and after.

#include "dft/line/convolution.hpp"
#include "dft/line/roots.hpp"

namespace qel::dft {

template <class C>
class Chirp {
 public:
  Status make(int64_t n, Memory& memory) {
    n_ = n, m_ = good_length(n, 16);
    const Roots<C> circle(2 * n), turns(2 * m_);
    C* const chirp = memory.take<C>(3 * n);
    C* const kernel = memory.take<C>(2 * m_);
    if (!circle.usable() || !turns.usable() || !chirp || !kernel) return no_memory;
    if (const Status status = make_line(m_, memory, &line_)) return status;
    line_work_ = line_.row_bytes() / sizeof(C);
    const core::Work<C> work(line_work_, 64);
    if (work.refused()) return no_memory;
    for (int64_t j = 0, square = 0; j < n; ++j) {  // square: j^2 modulo 2 n
      chirp[j] = circle(square);
      chirp[n + j] = mul(chirp[j], turns(j));
      chirp[2 * n + j] = mul(chirp[j], conj(turns(j)));
      square = (square + 2 * j + 1) % (2 * n);
    }
    for (int64_t j = 0; j < m_; ++j) {  // of 2 m elements, this one and the one m later
      const C a = j < n ? conj(chirp[j]) : C{}, b = m_ - j < n ? conj(chirp[m_ - j]) : C{};
      kernel[j] = a + b, kernel[m_ + j] = mul(a - b, turns(j));
    }
    for (C* const half : {kernel, kernel + m_})
      line_.row(Dir::forward, half, half, Real<C>{.5} / m_, work.data);
    chirp_ = chirp, kernel_ = kernel;
    return ok;
  }
  int64_t work() const { return 2 * m_ + line_work_; }

  void run(Dir dir, const C* in, C* out, Real<C> scale, C* work) const {
    const Dir back = dir == Dir::forward ? Dir::backward : Dir::forward;
    C* const z = work + line_work_;
    for (const int odd : {0, 1}) {
      C* const half = z + odd * m_;
      multiply(dir, n_, chirp_ + odd * n_, in, half);
      std::fill(half + n_, half + m_, C{});
      line_.row(dir, half, half, 1, work);
      multiply(dir, m_, kernel_ + odd * m_, half, half);
      line_.row(back, half, half, scale, work);
    }
    multiply(dir, n_, chirp_, z, out);
    multiply<true>(dir, n_, chirp_ + 2 * n_, z + m_, out);
  }

 private:
  int64_t n_, m_, line_work_;
  Line<C> line_;    // of m
  const C* chirp_;  // as it is, turned, and turned back
  const C* kernel_;
};

}  // namespace qel::dft
