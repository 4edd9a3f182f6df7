#pragma once

// One line of q * p elements with a large prime p: every q-th element belongs to one of q lines,
// and what these have at a frequency is transformed once more.

#include "dft/line/columns.hpp"
#include "dft/line/cyclic_line.hpp"

namespace qel::dft {

template <class C>
class SplitLine {
  static constexpr int64_t L = Vec<C>::lanes;

 public:
  // p, or 0 if others serve the length or are faster.
  static int64_t prime(int64_t n) {
    constexpr int64_t least = sizeof(C) == 16 ? 61 : 89;
    const int64_t p = largest_factor(n);
    return p >= least && p < n && CyclicLine<Line<C>>::serves(p) && split<C>(n / p).count ? p : 0;
  }

  Status make(const Roots<C>& roots, Memory& memory) {
    p_ = prime(roots.n), q_ = roots.n / p_;
    C* const factors = memory.take<C>(roots.n);
    if (!factors) return no_memory;
    for (int64_t r = 0; r < q_; ++r)
      for (int64_t k = 0; k < p_; ++k) factors[r * p_ + k] = roots(r * k);
    factors_ = factors;
    if (const Status status = columns_.make(split<C>(q_), roots, memory, false)) return status;
    const Roots<C> roots_of_line(p_);
    return roots_of_line.usable() ? line_.make(roots_of_line, memory) : no_memory;
  }
  size_t work_bytes() const {
    return std::max(line_.work_bytes(), whole_lines(columns_.work() * sizeof(C))) +
           whole_lines(q_ * pitch() * sizeof(C));
  }

  void run(Dir dir, const C* in, C* out, Real<C> scale, C* work) const {
    C* const lines = work;
    C* const rest = work + round_up(q_ * pitch(), 8);
    for (int64_t r = 0; r < q_; ++r) {
      C* const line = lines + r * pitch();
      line_.run(dir, in + r, q_, line, scale, rest);
      if (r) multiply(dir, p_, factors_ + r * p_, line, line);
    }
    columns_.run(dir, p_ / L, lines, pitch(), out, p_, 1, rest);
    columns_.run(dir, 1, lines + p_ - L, pitch(), out + p_ - L, p_, 1, rest);  // some twice
  }

 private:
  int64_t pitch() const { return round_up(p_, 8); }

  int64_t p_, q_;
  const C* factors_;  // exp(-2 pi i r k / n)
  CyclicLine<Line<C>> line_;
  Columns<C> columns_;
};

}  // namespace qel::dft
