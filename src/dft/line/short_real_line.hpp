#pragma once

#include "dft/line/short_line.hpp"
#include "simd/columns.hpp"

namespace qel::dft {

// A line of reals that one function transforms as a whole, of many lengths up to `longest`.
template <class C>
class ShortRealLine {
  using R = Real<C>;
  static constexpr int64_t longest = 512;  // for which run() has a place

 public:
  static bool serves(int64_t n) { return find<R, C>(n).run; }

  Status make(const Roots<C>& roots, Memory& memory) {
    n_ = roots.n, forward_ = find<R, C>(n_), backward_ = find<C, R>(n_);
    const auto [rows, lanes, run] = forward_;
    const int64_t columns = n_ / rows;
    const int64_t groups = (columns + lanes - 1) / lanes;
    R* next = memory.take<R>(groups * (rows / 2) * 2 * lanes);
    if (!next) return no_memory;
    factors_ = next;
    for (int64_t g = 0; g < groups; ++g)
      for (int64_t k = 1; k <= rows / 2; ++k, next += 2 * lanes)
        for (int64_t l = 0; l < lanes; ++l) {
          const C root = roots((std::min(g * lanes, columns - lanes) + l) * k);
          next[l] = root.re, next[lanes + l] = root.im;
        }
    return ok;
  }

  void run(Dir, const R* in, C* out, R scale) const {
    forward_.run(in, out, factors_);
    if (scale != 1) scale_elements(n_ / 2 + 1, out, 1, scale);
  }
  void run(Dir, const C* in, R* out, R scale) const {
    backward_.run(in, out, factors_);
    if (scale != 1) scale_elements(n_, out, 1, scale);
  }

  // The same with any distance between elements.
  void run(Dir dir, const R* in, int64_t is, C* out, int64_t os, R scale) const {
    alignas(32) C copy[longest / 2 + 1];
    R* const reals = &copy->re;
    gather(n_, in, is, reals);
    run(dir, reals, copy, scale);
    for (int64_t k = 0; 2 * k <= n_; ++k) out[k * os] = copy[k];
  }
  void run(Dir dir, const C* in, int64_t is, R* out, int64_t os, R scale) const {
    alignas(32) C copy[longest / 2 + 1];
    R* const reals = &copy->re;
    gather(n_ / 2 + 1, in, is, copy);
    run(dir, copy, reals, scale);
    for (int64_t j = 0; j < n_; ++j) out[j * os] = reals[j];
  }

 private:
  // Whole registers, as the kernels read them: those would wait for single elements.
  template <class T>
  static void gather(int64_t n, const T* from, int64_t step, T* to) {
    using V = Vec<T>;
    int64_t j = 0;
    for (; j + V::lanes <= n; j += V::lanes) store(to + j, load_row<V>(from + j * step, step));
    for (; j < n; ++j) to[j] = from[j * step];
  }

  template <class In, class Out>
  struct Kernel {
    int64_t rows, lanes;  // of the matrix, and how many of its columns are taken at once
    void (*run)(const In* in, Out* out, const R* factors);
  };
  template <class In, class Out>
  static Kernel<In, Out> find(int64_t n);
  friend struct ShortRealLines;

  int64_t n_;
  Kernel<R, C> forward_;
  Kernel<C, R> backward_;
  const R* factors_;
};

}  // namespace qel::dft
