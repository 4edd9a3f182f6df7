#pragma once

// One line whose length is a large prime. With its indices as powers of a generator, all elements
// but the first meet the roots in a cyclic convolution. Where its own length has small factors
// only, lines of that length do it; others have a PaddedLine, unless they are too long for one.

#include <optional>

#include "dft/line/convolution.hpp"
#include "dft/line/padded_line.hpp"

namespace qel::dft {

template <class L>  // Line or RealLine, whose elements are complex or real
class CyclicLine;

template <class C, template <class> class L>
class CyclicLine<L<C>> {
  static constexpr bool is_real = std::same_as<L<C>, RealLine<C>>;
  using R = Real<C>;
  using V = Vec<C>;
  using T = std::conditional_t<is_real, R, C>;

 public:
  static bool serves(int64_t n) {
    constexpr int64_t shortest = 17, longest = 1 << 24;  // beyond, none was measured
    if (n < shortest || n > longest || !is_prime(n)) return false;
    // For other complex lines, a Chirp is 1.15 times as fast.
    return is_real || is_smooth(n - 1) || PaddedLine<T>::serves(n);
  }

  Status make(const Roots<C>& roots, Memory& memory) {
    if (is_padded(roots.n)) return padded_.emplace().make(roots, memory);
    n_ = roots.n, half_ = n_ / 2;
    m_ = is_smooth(n_ - 1) ? n_ - 1 : 2 * good_length(n_ - 1, 16);
    int32_t* const power = memory.take<int32_t>(n_);
    C* const kernel = memory.take<C>(values());
    if (!power || !kernel) return no_memory;
    list_powers(n_, n_, power);
    power_ = power, kernel_ = kernel;

    if (const Status status = make_line(m_, memory, &line_)) return status;
    const core::Work<char> work(line_.row_bytes(), 64);
    if (work.refused()) return no_memory;
    T* const z = reinterpret_cast<T*>(kernel);
    std::fill_n(z, m_, T{});
    for (int64_t i = 0; i < n_ - 1; ++i) {
      const C root = roots(power[n_ - 1 - i]);
      if constexpr (is_real)
        z[i] = root.re - root.im;
      else
        z[i] = root;
      if (i) z[m_ - (n_ - 1 - i)] = z[i];
    }
    transform(kernel, R{1} / m_, work.data);
    return ok;
  }
  size_t work_bytes() const {
    if (padded_) return padded_->work_bytes();
    return line_.row_bytes() + whole_lines(values() * sizeof(C));
  }

  [[gnu::noinline]] void run(Dir dir, const C* in, C* out, R scale, void* work) const {
    if (padded_) return padded_->run(dir, in, out, scale, work);
    C* const z = elements(work);
    for (int64_t i0 = 0; i0 < n_ - 1; i0 += V::lanes) {
      const int64_t i = std::min(i0, n_ - 1 - V::lanes);  // some twice
      store(z + i, gathered<V>([=, this](int l) { return in + power_[i + l]; }));
    }
    const C all = convolve(in[0], z, scale, work);
    for (int64_t i = 0; i < n_ - 1; ++i) {
      const int64_t at = power_[n_ - 1 - i];
      out[dir == Dir::forward ? at : n_ - at] = z[i];
    }
    out[0] = all;
  }

  // Reals meet cosines plus sines, both ways. The real parts of a spectrum are half the sum of the
  // results at k and -k, the imaginary ones half their difference.
  [[gnu::noinline]] void forward(const R* in, C* out, R scale, void* work) const {
    if (padded_) return padded_->forward(in, out, scale, work);
    R* const z = elements(work);
    for (int64_t i = 0; i < n_ - 1; ++i) z[i] = in[power_[i]];
    const R all = convolve(in[0], z, scale, work);
    for (int64_t i = 0; i < half_; ++i) {
      const int64_t at = power_[n_ - 1 - i];
      const R re = (z[i] + z[half_ + i]) / 2, im = (z[half_ + i] - z[i]) / 2;
      out[std::min(at, n_ - at)] = {re, at <= half_ ? im : -im};
    }
    out[0] = {all, 0};
  }
  [[gnu::noinline]] void backward(const C* in, R* out, R scale, void* work) const {
    if (padded_) return padded_->backward(in, out, scale, work);
    R* const z = elements(work);
    for (int64_t i = 0; i < half_; ++i) {
      const int64_t at = power_[i];
      const C x = in[std::min(at, n_ - at)];
      const R im = at <= half_ ? x.im : -x.im;
      z[i] = x.re - im, z[half_ + i] = x.re + im;
    }
    const R all = convolve(in[0].re, z, scale, work);
    for (int64_t i = 0; i < n_ - 1; ++i) out[power_[n_ - 1 - i]] = z[i];
    out[0] = all;
  }

 private:
  // Whether transforms of m are faster than a PaddedLine: 1.2 times with factors up to 7, .75 times
  // from 17 on. With 11 and 13 it depends: some floats would take 1.4 times as long.
  static bool is_smooth(int64_t m) {
    return largest_factor(is_real ? m / 2 : m) <= (sizeof(C) == 16 ? 13 : 7);
  }
  // Whether a PaddedLine is faster: for real floats always, 1.15 times.
  static bool is_padded(int64_t n) {
    return PaddedLine<T>::serves(n) && (std::same_as<T, float> || !is_smooth(n - 1));
  }
  int64_t values() const { return is_real ? m_ / 2 + 1 : m_; }  // of a spectrum
  T* elements(void* work) const {
    return reinterpret_cast<T*>(static_cast<char*>(work) + line_.row_bytes());
  }
  void transform(C* z, R scale, void* work) const {
    if constexpr (is_real)
      line_.forward_row(reinterpret_cast<const R*>(z), z, scale, work);
    else
      line_.row(Dir::forward, z, z, scale, work);
  }

  // From elements in the order of powers to results in the opposite order. Returns the sum of all.
  T convolve(T first, T* z, R scale, void* work) const {
    std::fill(z + n_ - 1, z + m_, T{});
    C* const spectrum = reinterpret_cast<C*>(z);
    transform(spectrum, 1, work);
    T all = first;
    all += z[0];
    multiply(Dir::forward, values(), kernel_, spectrum, spectrum);
    z[0] += first;
    if constexpr (is_real)
      line_.backward_row(spectrum, z, scale, work), all *= scale;
    else
      line_.row(Dir::backward, z, z, scale, work), all = {all.re * scale, all.im * scale};
    return all;
  }

  std::optional<PaddedLine<T>> padded_;
  int64_t n_, half_, m_;
  const int32_t* power_;  // of the generator, modulo n
  const C* kernel_;
  L<C> line_;
};

}  // namespace qel::dft
