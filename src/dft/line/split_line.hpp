#pragma once

// One line as a matrix of a few columns whose length has a large prime factor: transforms down the
// columns, which become rows, and down the columns of these.

#include "dft/line/medium_line.hpp"
#include "dft/line/prime_lines.hpp"
#include "dft/line/short_line.hpp"
#include "trans/copy.hpp"

namespace qel::dft {

template <class C>
class SplitLine {
  static constexpr int64_t L = Vec<C>::lanes;

 public:
  // The best number of columns, or 0 if others serve the length or are faster.
  static int64_t columns(int64_t n) {
    const int64_t p = largest_factor(n), rest = n / p;
    const auto joins = [](int64_t r) { return find_stage<C, Mode::joined>(Dir::forward, r); };
    if (p < 17 || p == n) return 0;
    if (joins(rest)) return rest;  // 1.25 times as fast as a MediumLine
    if (MediumLine<C>::rows(n)) return 0;
    int64_t columns = std::min(rest, largest_radix);
    while (columns > 1 && (rest % columns || !joins(columns))) --columns;
    return columns > 1 ? columns : 0;
  }

  Status make(int64_t columns, const Roots<C>& roots, Memory& memory) {
    n_ = roots.n / columns, columns_ = columns;
    for (const Dir dir : {Dir::forward, Dir::backward})
      join_[(int)dir] = find_stage<C, Mode::joined>(dir, columns);
    factors_ = make_crossed_factors(columns, L, roots, memory);
    if (!factors_) return no_memory;
    if (!PrimeLines<C>::serves(n_)) return make_line(n_, memory, &line_.emplace());
    const Roots<C> roots_of_column(n_);
    return roots_of_column.usable() ? prime_.make(roots_of_column, memory) : no_memory;
  }
  size_t work_bytes() const { return line_work() + whole_lines(columns_ * pitch() * sizeof(C)); }

  void run(Dir dir, const C* in, C* out, Real<C> scale, C* work) const {
    C* const rows = work + line_work() / sizeof(C);
    if (line_) {
      trans::transpose<C>({size_t(n_), size_t(columns_)}, trans::Keep{}, {in, size_t(columns_), 1},
                          {rows, size_t(pitch()), 1});
      for (C* row = rows; row < rows + columns_ * pitch(); row += pitch())
        line_->row(dir, row, row, 1, work);
    } else {
      prime_.run(dir, columns_, in, columns_, rows, pitch());
    }
    const int64_t full = n_ / L, last = n_ - L;
    const Stage<C> join = join_[(int)dir];
    join(1, full, rows, {pitch(), 0}, out, {n_, 0}, factors_);
    if (n_ % L)  // the last ones overlap
      join(1, 1, rows + last, {pitch(), 0}, out + last, {n_, 0}, factors_ + full * L * columns_);
    if (scale != 1) scale_elements(n_ * columns_, out, 1, scale);
  }

 private:
  int64_t pitch() const { return round_up(n_, 8); }
  size_t line_work() const { return line_ ? line_->row_bytes() : 0; }

  int64_t n_, columns_;  // n: of a column
  PrimeLines<C> prime_;
  std::optional<Line<C>> line_;  // where that does not serve
  Stage<C> join_[2];
  const C* factors_;
};

}  // namespace qel::dft
