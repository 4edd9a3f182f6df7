#pragma once

// One long line as a matrix of p rows and q columns that is transformed where the results go: down
// the columns, times exp(-2 pi i j k / n), along the rows, and turned over. Work memory does not
// grow with the line, and a small part of the roots is enough.

#include <cmath>

#include "dft/line/medium_line.hpp"
#include "dft/line/short_line.hpp"
#include "trans/in_place.hpp"

namespace qel::dft {

template <class C>
class LongLine {
  using V = Vec<C>;

 public:
  // The best number of rows for a length, 0 if it has no such matrix, or if it is so short that
  // another way is faster. That needs a line of work memory, and 1.2 times as long from 8 MiB on.
  static int64_t rows(int64_t n, bool spares_work) {
    constexpr int64_t least = 8 << 20, least_to_spare = 65536, most = 1024;
    if (spares_work ? n < least_to_spare : n * sizeof(C) < least) return 0;
    int64_t best = 0, common = 0;  // the more p and q have in common, the faster they are exchanged
    for (int64_t p = std::min<int64_t>(std::sqrt(n), most); p > common; --p)
      if (n % p == 0 && std::gcd(p, n / p) > common && split<C>(p).count && is_good_row(n / p))
        best = p, common = std::gcd(p, n / p);
    return best;
  }

  Status make(int64_t n, int64_t p, Memory& memory, bool spares_work) {
    p_ = p, q_ = n / p;
    if (const Status status = make_line(p_, memory, &column_)) return status;
    row_ = column_;
    if (q_ != p_)
      if (const Status status = make_line(q_, memory, &row_, spares_work)) return status;
    near_ = (static_cast<int64_t>(std::sqrt(q_)) / V::lanes + 1) * V::lanes;
    far_ = (q_ + near_ - 1) / near_;
    const Roots<C> roots(n);
    C* factor = memory.take<C>(p_ * (near_ + far_));
    if (!roots.usable() || !factor) return no_memory;
    factors_ = factor;
    for (int64_t k = 0; k < p_; ++k) {
      for (int64_t j = 0; j < near_; ++j) *factor++ = roots(j * k);
      for (int64_t j = 0; j < far_; ++j) *factor++ = roots(j * near_ * k);
    }
    return ok;
  }
  int64_t work() const {  // in elements
    return (std::max(column_.work_bytes, row_.work_bytes) + sizeof(C) - 1) / sizeof(C);
  }

  void run(Dir dir, const C* in, C* out, Real<C> scale, C* work) const {
    column_.columns(dir, q_, in, q_, out, q_, 1, work);
    const auto turn = dir == Dir::forward ? turn_row<Dir::forward> : turn_row<Dir::backward>;
    for (int64_t k = 0; k < p_; ++k) {
      C* const line = out + k * q_;
      const C* const factors = factors_ + k * (near_ + far_);
      turn(q_, near_, factors, factors + near_, line);
      row_.row(dir, line, line, scale, work);
    }
    trans::transpose_in_place({size_t(p_), size_t(q_)}, trans::Keep{}, out, q_, p_);
  }

 private:
  static bool is_good_row(int64_t n) { return ShortLine<C>::serves(n) || MediumLine<C>::rows(n); }

  // Factor j is near[j % count] * far[j / count].
  template <Dir dir>
  static void turn_row(int64_t n, int64_t count, const C* near, const C* far, C* line) {
    for (int64_t begin = 0; begin < n; begin += count, line += count) {
      const V to_there = splat<V>(*far++);
      const int64_t now = std::min(count, n - begin);
      int64_t j = 0;
      for (; j + V::lanes <= now; j += V::lanes)
        store(line + j, product<dir>(mul(to_there, load<V>(near + j)), load<V>(line + j)));
      if (const int64_t left = now - j)
        store_partial(
            line + j,
            product<dir>(mul(to_there, load<V>(near + j)), load_partial<V>(line + j, left)), left);
    }
  }

  int64_t p_, q_, near_, far_;
  Line<C> column_, row_;
  const C* factors_;  // for each row, those within a block and those from block to block
};

}  // namespace qel::dft
