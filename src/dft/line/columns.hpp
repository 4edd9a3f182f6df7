#pragma once

// Adjacent lines of one length that is a product of radices.

#include <cmath>

#include "dft/line/roots.hpp"
#include "dft/line/stage.hpp"

namespace qel::dft {

struct Radices {
  static constexpr int most = 8;
  int count;  // 0: there are none
  int64_t at[most];
};

// The fewest stages, then the least radices; larger ones come first.
template <class C>
Radices split(int64_t n) {
  Radices found{};
  const auto fill = [&](const auto& self, int64_t rest, int64_t last, int stages) -> bool {
    const int64_t even = std::ceil(std::pow(rest, 1. / stages) - 1e-9);
    for (int64_t r = stages == 1 ? rest : even; r <= std::min(rest, last); ++r)
      if (rest % r == 0 && find_stage<C, Mode::plain>(Dir::forward, r) &&
          (stages == 1 || self(self, rest / r, r, stages - 1))) {
        found.at[found.count - stages] = r;
        return true;
      }
    return false;
  };
  while (found.count < Radices::most)
    if (fill(fill, n, largest_radix, ++found.count)) return found;
  return {};
}

// exp(-2 pi i j k / n) for the columns j, in groups of `lanes`, and for all k < n1 within a group.
// The last group overlaps the one before if `lanes` does not divide the number of columns.
template <class C>
const C* make_crossed_factors(int64_t n1, int64_t lanes, const Roots<C>& roots, Memory& memory) {
  const int64_t n2 = roots.n / n1, groups = (n2 + lanes - 1) / lanes;
  C* const factors = memory.take<C>(groups * lanes * n1);
  if (C* next = factors)
    for (int64_t g = 0; g < groups; ++g)
      for (int64_t k = 0; k < n1; ++k)
        for (int64_t l = 0; l < lanes; ++l)
          *next++ = roots((std::min(g * lanes, n2 - lanes) + l) * k);
  return factors;
}

// Whether rows that are `bytes` apart fall into too few sets of a cache.
inline bool crowded(int64_t rows, int64_t bytes) {
  const int64_t apart = std::min<int64_t>(bytes & -bytes, 4096);
  return apart > 64 && rows * apart > 12 * 4096;
}

// Whether rows of two sides do.
template <class C>
bool meet(int64_t rows, int64_t is, int64_t os) {
  return crowded(rows + rows / 2, (is | os) * sizeof(C));
}

template <class C>
void copy_rows(int64_t n, int64_t vectors, const C* in, int64_t is, C* out, int64_t os,
               Real<C> scale = 1) {
  using V = Vec<C>;
  const V factor = splat_parts<V>(scale);
  const auto copy = [&](int64_t v) {
    store(out + v * V::lanes, multiply_parts(factor, load<V>(in + v * V::lanes)));
  };
  for (int64_t i = 0; i < n; ++i, in += is, out += os) {
    int64_t v = 0;
    for (; v + 8 <= vectors; v += 8)
      EACH(u, 8) copy(v + u);
    for (; v < vectors; ++v) copy(v);
  }
}

// Work memory for some lines side by side, as many as do well in the second cache. Its rows lie
// half a cache line further apart than they are long, so that they spread over the sets of the
// first.
template <class C>
struct Block {
  explicit Block(int64_t n = 1)
      : lines((n <= 1024 ? 512 : 256) / sizeof(C)),
        pitch(lines + 32 / sizeof(C)),
        size(whole_lines(n * pitch * sizeof(C)) / sizeof(C)) {}
  int64_t lines, pitch, size;  // in elements
};

template <class C>
class Columns {
  static constexpr int64_t L = Vec<C>::lanes, pair = 2;  // vectors that the stages take at once

 public:
  // `roots` belong to a multiple of the length. Whoever knows that no rows will crowd does without
  // the block.
  Status make(const Radices& radices, const Roots<C>& roots, Memory& memory,
              bool has_block = true) {
    n = 1, count_ = radices.count;
    for (int s = 0; s < count_; ++s) n *= radices.at[s];
    block_ = Block<C>(n);
    if (!has_block) block_.size = 0;
    work_ = block_.size;
    int64_t length = n;
    for (int s = 0; s < count_; ++s) {
      const int64_t r = radices.at[s];
      const bool last = s == count_ - 1;
      Step& step = steps_[s];
      step = {r, length / r, work_};
      work_ += ((last ? n : length) + r) * pair * L;
      for (const Dir dir : {Dir::forward, Dir::backward})
        step.run[(int)dir] =
            last ? find_stage<C, Mode::plain>(dir, r) : find_stage<C, Mode::turned>(dir, r);
      if (last) break;
      C* factor = memory.take<C>(length);
      if (!factor) return no_memory;
      step.factors = factor;
      for (int64_t j = 0; j < step.rest; ++j)
        for (int64_t k = 1; k < r; ++k) *factor++ = roots(j * k * (roots.n / length));
      length = step.rest;
    }
    for (const Dir dir : {Dir::forward, Dir::backward})
      crossed_[(int)dir] = find_stage<C, Mode::crossed>(dir, radices.at[0]);
    return ok;
  }

  // In place with is == os.
  void run(Dir dir, int64_t vectors, const C* in, int64_t is, C* out, int64_t os, Real<C> scale,
           C* work) const {
    const bool gather = block_.size && (crowded(n, is * sizeof(C)) || crowds_legs(steps_[0], is));
    const bool scatter =
        block_.size && (crowded(n, os * sizeof(C)) || crowds_legs(steps_[count_ - 1], os) ||
                        (in != out && meet<C>(n, is, os)));
    const int64_t chunk = gather || scatter || scale != 1 ? block_.lines / L : vectors;
    for (int64_t v = 0; v < vectors; v += chunk, in += chunk * L, out += chunk * L) {
      const int64_t now = std::min(chunk, vectors - v);
      if (gather) copy_rows(n, now, in, is, work, block_.pitch);
      C* const to = scatter ? work : out;
      const int64_t ts = scatter ? block_.pitch : os;
      transform(dir, now, gather ? work : in, gather ? block_.pitch : is, to, ts, work);
      if (scatter || scale != 1) copy_rows(n, now, to, ts, out, os, scale);
    }
  }

  // One vector of lines, whose rows follow each other where the block would be.
  void run_in_work(Dir dir, Real<C> scale, C* work) const {
    transform(dir, 1, work, L, work, L, work);
    if (scale != 1) copy_rows(n, 1, work, L, work, L, scale);
  }

  // Result k of column c, times its factor, becomes element k of a row: out[c * os + k]. The
  // factors of a vector of columns stand together, for each k.
  void run_crossed(Dir dir, int64_t vectors, const C* in, int64_t is, C* out, int64_t os,
                   const C* factors, C* work) const {
    const bool gather = block_.size && crowded(n, is * sizeof(C));
    const int64_t chunk = gather ? block_.lines / L : vectors;
    for (int64_t v = 0; v < vectors; v += chunk) {
      const int64_t now = std::min(chunk, vectors - v);
      const C* const from = gather ? work : in + v * L;
      const int64_t fs = gather ? block_.pitch : is;
      if (gather) copy_rows(n, now, in + v * L, is, work, block_.pitch);
      cross(dir, now, from, fs, out + v * L * os, os, factors + v * L * n, work);
    }
  }

  int64_t n;
  int64_t work() const { return work_; }  // in elements

 private:
  struct Step {
    int64_t radix, rest;  // rest: product of the later radices
    int64_t tile;         // where in the work memory its results go
    Stage<C> run[2];
    const C* factors;
  };

  // Whether the rows that a butterfly reads or writes do, though all together spread well.
  bool crowds_legs(const Step& s, int64_t step) const {
    return crowded(s.radix, n / s.radix * step * sizeof(C));
  }
  void transform(Dir dir, int64_t vectors, const C* in, int64_t is, C* out, int64_t os,
                 C* work) const {
    if (count_ == 1) return steps_[0].run[(int)dir](1, vectors, in, {is, 0}, out, {os, 0}, nullptr);
    for (int64_t v = 0; v < vectors; v += pair)
      stages(0, dir, std::min(pair, vectors - v), in + v * L, is, out + v * L, os, work);
  }

  // Stage s leaves blocks of `rest` rows, one row further apart than that; each is a shorter
  // transform, whose results go to every radix-th row.
  void stages(int s, Dir dir, int64_t vectors, const C* in, int64_t is, C* out, int64_t os,
              C* work) const {
    const auto& [radix, rest, at, run, factors] = steps_[s];
    const int64_t row = vectors * L, block = (rest + 1) * row;
    C* const tile = work + at;
    run[(int)dir](rest, vectors, in, {rest * is, is}, tile, {block, row}, factors);
    if (s + 2 == count_)
      steps_[s + 1].run[(int)dir](radix, vectors, tile, {row, block}, out, {radix * os, os},
                                  nullptr);
    else
      for (int64_t k = 0; k < radix; ++k)
        stages(s + 1, dir, vectors, tile + k * block, row, out + k * os, radix * os, work);
  }

  void cross(Dir dir, int64_t vectors, const C* in, int64_t is, C* out, int64_t os,
             const C* factors, C* work) const {
    if (count_ == 1) return crossed_[(int)dir](1, vectors, in, {is, 0}, out, {0, os}, factors);
    C* const tile = work + steps_[count_ - 1].tile;
    for (int64_t v = 0; v < vectors; v += pair) {
      const int64_t now = std::min(pair, vectors - v);
      stages(0, dir, now, in + v * L, is, tile, now * L, work);
      for (int64_t u = 0; u < now; ++u)
        (dir == Dir::forward ? cross_rows<Dir::forward>
                             : cross_rows<Dir::backward>)(n, tile + u * L, now * L,
                                                          out + (v + u) * L * os, os,
                                                          factors + (v + u) * L * n);
    }
  }

  template <Dir dir>
  static void cross_rows(int64_t n, const C* in, int64_t is, C* out, int64_t os, const C* factors) {
    for (int64_t k0 = 0; k0 < n; k0 += L) {
      const int64_t k = std::min(k0, n - L);
      Vec<C> x[L];
      EACH(i, L)
        x[i] = product<dir>(load<Vec<C>>(factors + (k + i) * L), load<Vec<C>>(in + (k + i) * is));
      transpose(x);
      EACH(i, L) store(out + i * os + k, x[i]);
    }
  }

  Block<C> block_;  // at the beginning of the work memory
  int64_t work_;
  int count_;
  Step steps_[Radices::most];
  Stage<C> crossed_[2];
};

}  // namespace qel::dft
