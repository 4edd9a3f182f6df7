#pragma once

// Forward substitution by blocks of unknowns, each finished in registers: the triangular solves,
// and the panels of the factorisations beside a finished diagonal block.

#include "blas/compact/tile.hpp"

namespace qel::compact {

// An unknown waits for the division of the one before, so tiles take few of them and many systems.
template <class E, class Rule>
inline constexpr int solve_rows_most = is_large<E, Rule> ? 2 : terms<Rule>;
template <class E, class Rule>
inline constexpr int solve_cols_most = is_large<E, Rule> ? 6
                                       : is_scalar<E>    ? 1
                                                         : 4;

// Triangular systems of the same shape in each of some groups: b(u, s) is unknown u of system s,
// a(u, k) its factor for the source k.
template <class E>
struct Systems {
  int64_t groups, count;
  View<E> a, b;
};

// What unknown i of some in registers takes from those before it, when its other sources are
// subtracted.
template <int H, int W, class E, class Rule>
[[gnu::always_inline]] inline void finish_row(int i, E (&t)[H][W], int64_t group,
                                              const View<E>& triangle, const Rule& rule) {
  const auto factor = [&](int q) { return triangle(i, q, group); };
  EACH(j, W)
    if constexpr (terms < Rule >> 1) {
      t[i][j] = rule.subtract(t[i][j], i, factor, [&](int q) { return t[q][j]; });
    } else {
      EACH(q, i) t[i][j] = rule(t[i][j], factor(q), t[q][j]);
    }
  rule.finish(t[i], i, group);
}

// Solves for the H unknowns from `first` on. The rule is a step that subtracts x * y, and has the
// last word on an unknown whose sources are subtracted: finish(t, i, group), with i counted from
// `first`. Inlined into the loops around it, a tile would run out of registers.
template <int H, class Rule, class E, class Start = AsStored>
[[gnu::noinline]] void solve_rows(const Systems<E>& systems, int64_t first, const Rule& rule,
                                  const Start& start = {}) {
  const auto& [groups, count, a, b] = systems;
  const View<E> triangle = a.from(first, first);
  const auto finish = [&](auto& t, int64_t group) {
    EACH(i, H) finish_row(i, t, group, triangle, rule);
  };
  in_runs<solve_cols_most<E, Rule>>(count, [&](auto w, int64_t s) {
    tile<H, w>(groups, b.from(first, s), a.from(first, 0), b.from(0, s), first, rule, start,
               finish);
  });
}

// The same for any number of unknowns beside a finished block.
template <class Rule, class E>
void solve_panel(const Systems<E>& systems, int64_t first, int64_t count, const Rule& rule) {
  if (systems.count < 1) return;
  in_blocks<solve_rows_most<E, Rule>>(
      count, [&](auto h, int64_t i) { solve_rows<h>(systems, first + i, rule.from(i)); });
}

}  // namespace qel::compact
