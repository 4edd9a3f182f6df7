#pragma once

#include <cmath>
#include <utility>

#include "core_api/memory.hpp"
#include "dft/line/small.hpp"

namespace qel::dft {

// exp(-2 pi i k / n) for 0 <= k < n, rounded from long double. An eighth of the circle is computed,
// the rest follows by symmetry: of a circle whose number of roots is a multiple of 4 and of n.
// Without memory it is not `usable`.
template <class C>
class Roots {
 public:
  explicit Roots(int64_t n)
      : n(n),
        step_(n % 4 == 0   ? 1
              : n % 2 == 0 ? 2
                           : 4),
        part_(step_ * n / 8 + 1, 64) {
    // Products of two roots are much faster than functions. Within an eighth of the circle, nothing
    // cancels in them. Groups of about the square root of all need the fewest functions.
    const int64_t all = step_ * n, computed = all / 8 + 1;
    const int64_t group = std::min<int64_t>(32, std::sqrt(computed) + 1);
    long double c[32], s[32];
    for (int64_t i = 0; i < group; ++i) c[i] = cosine(i, all), s[i] = sine(i, all);
    for (int64_t k = 0; usable() && k < computed; k += group) {
      const long double re = cosine(k, all), im = sine(k, all);
      for (int64_t i = 0; i < std::min(group, computed - k); ++i)
        part_.data[k + i] = {static_cast<Real<C>>(re * c[i] - im * s[i]),
                             static_cast<Real<C>>(-(re * s[i] + im * c[i]))};
    }
  }
  bool usable() const { return !part_.refused(); }

  C operator()(int64_t k) const {
    const int64_t all = step_ * n;
    k *= step_;
    const bool lower = 2 * k <= all;  // the half of the circle that holds exp(-i), with im < 0
    if (!lower) k = all - k;
    const bool left = 4 * k > all;
    if (left) k = all / 2 - k;
    const bool steep = 8 * k > all;
    if (steep) k = all / 4 - k;
    C root = part_.data[k];
    if (steep) root = {-root.im, -root.re};
    if (left) root.re = -root.re;
    if (!lower) root.im = -root.im;
    return root;
  }

  const int64_t n;

 private:
  const int64_t step_;
  core::Work<C> part_;
};

}  // namespace qel::dft
