#pragma once

#include <utility>

#include "core_api/memory.hpp"
#include "dft/line/small.hpp"

namespace qel::dft {

// exp(-2 pi i k / n) for 0 <= k < n, rounded from long double. A part of the circle is computed,
// the rest follows by symmetry. Without memory it is not `usable`.
template <class C>
class Roots {
 public:
  explicit Roots(int64_t n)
      : n(n),
        computed_(n / (n % 4 == 0   ? 8
                       : n % 2 == 0 ? 4
                                    : 2) +
                  1),
        part_(computed_, 64) {
    // Products of two roots are much faster than functions. Within an eighth of the circle, nothing
    // cancels in them.
    const int64_t group = std::min<int64_t>(n % 4 == 0 ? 32 : 1, computed_);
    long double c[32], s[32];
    for (int64_t i = 0; i < group; ++i) c[i] = cosine(i, n), s[i] = sine(i, n);
    for (int64_t k = 0; usable() && k < computed_; k += group) {
      const long double re = cosine(k, n), im = sine(k, n);
      for (int64_t i = 0; i < std::min(group, computed_ - k); ++i)
        part_.data[k + i] = {static_cast<Real<C>>(re * c[i] - im * s[i]),
                             static_cast<Real<C>>(-(re * s[i] + im * c[i]))};
    }
  }
  bool usable() const { return part_.data; }

  C operator()(int64_t k) const {
    const bool lower = 2 * k <= n;  // the half of the circle that holds exp(-i), with im < 0
    if (!lower) k = n - k;
    const bool left = n % 2 == 0 && 4 * k > n;
    if (left) k = n / 2 - k;
    const bool steep = n % 4 == 0 && 8 * k > n;
    if (steep) k = n / 4 - k;
    C root = part_.data[k];
    if (steep) root = {-root.im, -root.re};
    if (left) root.re = -root.re;
    if (!lower) root.im = -root.im;
    return root;
  }

  const int64_t n;

 private:
  int64_t computed_;
  core::Work<C> part_;
};

}  // namespace qel::dft
