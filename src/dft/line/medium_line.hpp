#pragma once

// One line as a matrix of n1 rows and n2 columns: transforms down the columns, whose results are
// multiplied by exp(-2 pi i j k / n) and become rows of a second matrix, then down the columns of
// that one, straight to their places.

#include "dft/line/columns.hpp"

namespace qel::dft {

template <class C>
class MediumLine {
  static constexpr int64_t L = Vec<C>::lanes;

 public:
  // The best number of rows for a length, 0 if it has no such matrix or is too short for one.
  // It takes 1.04 times as long as the fastest; without one of the terms, up to 1.5 times.
  static int64_t rows(int64_t n) {
    if (n < 16) return 0;
    const int64_t most = 10 * std::sqrt(n);
    int64_t best = 0;
    double least = std::numeric_limits<double>::infinity();
    for (int64_t n1 = L; n1 <= std::min(n / L, most); ++n1) {
      const int64_t n2 = n / n1;
      if (n % n1 || n2 > most) continue;
      const Radices first = split<C>(n1), second = split<C>(n2);
      if (!first.count || !second.count) continue;
      const double cost = stages(first) + stages(second) + (first.count > 1 ? .25 : 0) +
                          .15 * std::abs(std::log2(double(n1) / n2)) + (n1 % L ? 1 : 0) +
                          (n2 % L ? .5 : 0);
      if (cost < least) least = cost, best = n1;
    }
    return best;
  }

  Status make(int64_t n1, const Roots<C>& roots, Memory& memory) {
    n_ = roots.n, n1_ = n1, n2_ = n_ / n1;
    pitch_ = n1_ + (n1_ * sizeof(C) % 256 ? 0 : 64 / sizeof(C));
    const bool crowds = crowded(n1_, n2_ * sizeof(C));
    const bool crowds_later = crowded(n2_, pitch_ * sizeof(C)) || crowded(n2_, n1_ * sizeof(C)) ||
                              meet<C>(n2_, pitch_, n1_);
    if (const Status status = first_.make(split<C>(n1_), roots, memory, crowds)) return status;
    if (const Status status = second_.make(split<C>(n2_), roots, memory, crowds_later))
      return status;
    factors_ = make_crossed_factors(n1_, L, roots, memory);
    return factors_ ? ok : no_memory;
  }
  int64_t work() const { return matrix() + n2_ * pitch_; }

  void run(Dir dir, const C* in, C* out, Real<C> scale, C* work) const {
    // Results must not take the places of what is still to be read. Small matrices wait in work
    // memory, too, which stays in the caches: up to 1.1 times as fast beyond the first of them.
    const bool apart = in == out || n1_ % L || n_ * sizeof(C) <= 256 << 10;
    C* const mid = apart ? work + matrix() : out;
    const int64_t pitch = apart ? pitch_ : n1_;
    first_.run_crossed(dir, n2_ / L, in, n2_, mid, pitch, factors_, work);
    if (n2_ % L)
      first_.run_crossed(dir, 1, in + n2_ - L, n2_, mid + (n2_ - L) * pitch, pitch,
                         factors_ + n2_ / L * L * n1_, work);
    second_.run(dir, n1_ / L, mid, pitch, out, n1_, scale, work);
    if (n1_ % L) second_.run(dir, 1, mid + n1_ - L, pitch, out + n1_ - L, n1_, scale, work);
  }

 private:
  // How many stages of small radices take as long.
  static double stages(const Radices& radices) {
    double sum = 0;
    for (int s = 0; s < radices.count; ++s)
      sum += radices.at[s] > 32 ? 2.1 : radices.at[s] > 16 ? 1.4 : 1;
    return sum;
  }

  int64_t matrix() const { return std::max(first_.work(), second_.work()); }

  int64_t n_, n1_, n2_, pitch_;
  Columns<C> first_, second_;
  const C* factors_;
};

}  // namespace qel::dft
