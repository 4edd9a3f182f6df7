#pragma once

#include "dft/line/columns.hpp"

namespace qel::dft {

// Apart, so that lines without a scale do not notice.
template <class T>
[[gnu::noinline]] void scale_elements(int64_t n, T* x, int64_t step, Real<T> by) {
  for (int64_t k = 0; k < n; ++k)
    if constexpr (Complex<T>)
      x[k * step] = {by * x[k * step].re, by * x[k * step].im};
    else
      x[k * step] *= by;
}

struct MatrixSize {
  int rows, columns;
};

// A line that one function transforms as a whole, of many lengths up to `longest`.
template <class C>
class ShortLine {
 public:
  static constexpr int64_t longest = 1024;  // for which run_copy() has a place
  static bool serves(int64_t n) { return find<Dir::forward>(n).dense; }

  Status make(const Roots<C>& roots, Memory& memory) {
    n_ = roots.n, kernels_[0] = find<Dir::forward>(n_), kernels_[1] = find<Dir::backward>(n_);
    const int64_t columns = n_ / rows(), lanes = kernels_[0].lanes;
    C* next = memory.take<C>((columns + lanes - 1) / lanes * rows() * 2 * lanes);
    if (!next) return no_memory;
    factors_ = next;
    for (int64_t j = 0; j < columns; j += lanes)
      for (int64_t k = 0; k < rows(); ++k, next += 2 * lanes)
        for (int64_t l = 0; l < lanes; ++l) {
          const C root = roots((std::min(j, columns - lanes) + l) * k);
          next[l] = {root.re, root.re}, next[lanes + l] = {-root.im, root.im};
        }
    return ok;
  }

  Radices radices() const { return {2, {rows(), n_ / rows()}}; }
  bool has_columns() const {  // of the same radices
    const auto has_stage = [](int64_t r) { return find_stage<C, Mode::plain>(Dir::forward, r); };
    return has_stage(rows()) && has_stage(n_ / rows());
  }

  void run(Dir dir, const C* in, C* out, Real<C> scale) const {
    kernels_[(int)dir].dense(in, 1, out, 1, factors_);
    if (scale != 1) scale_elements(n_, out, 1, scale);
  }
  // The same with any distance between elements.
  void run(Dir dir, const C* in, int64_t is, C* out, int64_t os, Real<C> scale) const {
    if (is_crowded(is) || is_crowded(os)) return run_copy(dir, in, is, out, os, scale);
    kernels_[(int)dir].stepping(in, is, out, os, factors_);
    if (scale != 1) scale_elements(n_, out, os, scale);
  }

 private:
  // Whether what is taken at once lies in too few sets of a cache.
  bool is_crowded(int64_t step) const { return crowded(rows(), n_ / rows() * step * sizeof(C)); }
  [[gnu::noinline]] void run_copy(Dir dir, const C* in, int64_t is, C* out, int64_t os,
                                  Real<C> scale) const {
    alignas(64) C copy[longest];
    for (int64_t j = 0; j < n_; ++j) copy[j] = in[j * is];
    run(dir, copy, copy, scale);
    for (int64_t k = 0; k < n_; ++k) out[k * os] = copy[k];
  }

  using Whole = void (*)(const C* in, int64_t is, C* out, int64_t os, const C* factors);
  struct Kernel {
    int64_t rows, lanes;  // of the matrix, and how many of its columns are taken at once
    Whole dense, stepping;
  };
  template <Dir dir>
  static Kernel find(int64_t n);
  friend struct ShortLines;
  int64_t rows() const { return kernels_[0].rows; }

  int64_t n_;
  Kernel kernels_[2];  // forward and backward
  const C* factors_;
};

}  // namespace qel::dft
