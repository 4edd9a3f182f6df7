#pragma once

#include "dft/line/columns.hpp"

namespace qel::dft {

// A line that one function transforms as a whole, of some lengths up to 1024.
template <class C>
class ShortLine {
 public:
  static bool serves(int64_t n) { return find(n).run[0]; }

  Status make(const Roots<C>& roots, Memory& memory) {
    n_ = roots.n, kernel_ = find(n_);
    factors_ = make_crossed_factors(kernel_.rows, kernel_.lanes, roots, memory);
    return factors_ ? ok : no_memory;
  }
  void run(Dir dir, const C* in, C* out, Real<C> scale) const {
    if (scale == 1) return kernel_.run[(int)dir](in, out, factors_);
    run_scaled(dir, in, out, scale);
  }

 private:
  [[gnu::noinline]] void run_scaled(Dir dir, const C* in, C* out, Real<C> scale) const {
    run(dir, in, out, 1);
    copy_rows(1, n_ / Vec<C>::lanes, out, 0, out, 0, scale);
  }

  struct Kernel {
    int64_t rows, lanes;  // of the matrix, and how many of its columns are taken at once
    void (*run[2])(const C* in, C* out, const C* factors);
  };
  template <class V, int R1, int R2>
  static constexpr Kernel kernel();
  static Kernel find(int64_t n);

  int64_t n_;
  Kernel kernel_;
  const C* factors_;
};

}  // namespace qel::dft
