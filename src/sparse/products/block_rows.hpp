#pragma once

// Matrices of small dense blocks times one vector, a range of block rows at a time. Blocks are read
// along the lines in which they are stored, and the order of additions follows from that:
//
// - lines across the sums (blocks by columns, or transposed blocks by rows): a register holds sums,
//   and each line times an element of x goes onto them, in ascending order;
// - lines along a sum (the others): the products of a line are added lane by lane.

#include <limits>

#include "sparse/orders.hpp"
#include "sparse/products/update.hpp"
#include "sparse/widened.hpp"
#include "spblas/bsr/bsr.hpp"

namespace qel::sparse {

using spblas::Block, spblas::Bsr, spblas::conj_if, spblas::for_rows_of, spblas::Strip;

// Lanes of a register are added in this order: first those that lie gap[0] apart, then gap[1],
// gap[2].
struct Gaps {
  int gap[3];
};
inline constexpr Gaps halves = {4, 2, 1};
template <class T>
inline constexpr Gaps whole_row = std::same_as<T, float> ? Gaps{2, 1, 4} : Gaps{1, 2, 4};

// Lane i of the result: the lanes of w[i], added up.
template <Gaps order, class V>
[[gnu::always_inline]] inline V add_lanes(V (&w)[V::lanes]) {
  transpose(w);
  int added = 0;
#pragma GCC unroll 3
  for (int gap : order.gap) {
    if (gap >= V::lanes) continue;
    added |= gap;
    EACH(i, V::lanes)
      if ((i & added) == 0) w[i] = w[i] + w[i + gap];
  }
  return w[0];
}

// sum[l][g] += line r + l of a block times x, lane by lane; g counts the registers of a line. An
// element leads where terms are fused; else x does, which is faster.
template <bool fused, int lines, int regs, class V, class T, class Size, class Start>
[[gnu::always_inline]] inline void add_lines(const Block<T, Size>& a, Start r, const T* x,
                                             V (&sum)[lines][regs]) {
  constexpr int L = V::lanes, width = regs * L;
  const Size b = a.size;
  const auto add_part = [&](auto k, auto down, auto across) __attribute__((always_inline)) {
    V w[regs];
    EACH(g, regs) w[g] = conj_if(a.conjugated, load_count<V>(x + k + g * L, across - g * L));
    EACH(l, lines)
      if (l < down)
        EACH(g, regs) {
          const V e = load_count<V>(a.at + (r + l) * b + k + g * L, across - g * L);
          sum[l][g] = fused ? add_product<true>(sum[l][g], e, w[g])
                            : add_product<false>(sum[l][g], w[g], e);
        }
  };
  const auto add = [&](auto k) __attribute__((always_inline)) {
    if constexpr (constant_size<Size> == 0)  // most of a large block needs no tests
      if (r + lines <= b && k + width <= b)
        return add_part(k, Constant<lines>{}, Constant<width>{});
    add_part(k, b - r, b - k);
  };
  for_rows_of<width>(b, add);
}

// How the products of a block join the sums of its rows.
enum class Joins {
  at_once,
  total,   // added up from +0 first
  chained  // the same, by add_half_fused() with the element in the lead
};

// sum += a block times x, for the rows of op(A) from r on. Instead of each element of a conjugated
// block, x and the sum are conjugated, which gives the same bits.
template <bool across, Joins joins, int regs, class V, class T, class Size, class Start>
[[gnu::always_inline]] inline void add_block(const Block<T, Size>& a, Start r, const T* x,
                                             V (&sum)[regs]) {
  constexpr int L = V::lanes, n = constant_size<Size>;
  constexpr bool turned = !across && (n == 2 || n == 3) && regs == 1;  // small ones: faster
  const Size b = a.size;
  if constexpr (across || turned) {
    V total[regs] = {}, column[L];
    if constexpr (turned)
      spblas::load_columns<false>(Block<T, Size>{a.at, b, false}, r, b, 0, b, column);
    if constexpr (joins == Joins::at_once)
      EACH(g, regs) total[g] = conj_if(a.conjugated, sum[g]);
    const auto add = [&](auto k) __attribute__((always_inline)) {
      const V s = conj_if(a.conjugated, splat<V>(x[k]));
      EACH(g, regs) {
        const V e = turned ? column[k] : load_count<V>(a.at + k * b + r + g * L, b - r - g * L);
        const V next = joins == Joins::chained ? add_half_fused(total[g], e, s)
                                               : add_product<true>(total[g], s, e);
        total[g] = next;  // the result itself, assigned at once, crashes GCC 12
      }
    };
    for_rows_of<1>(b, add);
    EACH(g, regs) {
      const V all = conj_if(a.conjugated, total[g]);
      sum[g] = joins == Joins::at_once ? all : sum[g] + all;
    }
  } else {
    EACH(g, regs) {
      if (r + g * L >= b) continue;
      V line[L][1] = {}, w[L];
      add_lines<false>(a, r + g * L, x, line);
      EACH(l, L) w[l] = line[l][0];
      const V all = conj_if(a.conjugated, add_lanes<halves>(w));
      sum[g] = sum[g] + all;
    }
  }
}

// alpha * sum + beta * old. Real terms: the last one is fused.
template <bool alpha_last, class V>
inline V combined(V sum, V alpha, V old, V beta) {
  return alpha_last ? add_product<true>(mul(beta, old), alpha, sum)
                    : add_product<true>(mul(alpha, sum), beta, old);
}

// ---- general matrices: every block counts ----

// Not by `= {}`: the compiler would use a string instruction, which takes longer than a block.
template <class V, int lines, int regs>
[[gnu::always_inline]] inline void clear(V (&sum)[lines][regs]) {
  EACH(i, lines * regs) sum[i / regs][i % regs] = V{};
}

// Lines that are added together: as many as 16 registers hold.
template <class V, int n>
inline constexpr int line_rows = [] {
  constexpr int L = V::lanes, registers = (n + L - 1) / L;
  return n ? std::min(registers * L, std::max(L, 16 / registers / L * L)) : 8;
}();

// Row r of the result from the sums of its lines: their registers pairwise, then the lanes.
template <class T, int regs, class V>
[[gnu::always_inline]] inline V add_up(V (*line)[regs]) {
  V w[V::lanes];
  EACH(l, V::lanes) {
#pragma GCC unroll 2
    for (int gap = 1; gap < regs; gap *= 2)
#pragma GCC unroll 4
      for (int g = 0; g + gap < regs; g += 2 * gap) line[l][g] = line[l][g] + line[l][g + gap];
    w[l] = line[l][0];
  }
  return add_lanes<whole_row<T>>(w);
}

// Lines along a sum keep their lanes through the whole row.
template <bool by_columns, class T, class Size>
[[gnu::noinline]] void multiply_general(const Bsr<T>& a, Size b, const Update<T>& update) {
  const auto [first, last, alpha, x, beta, y] = update;
  using S = Strip<T, Size>;
  using V = typename S::V;
  constexpr int L = V::lanes, regs = constant_size<Size> ? S::regs : 1;
  constexpr int rows = by_columns ? S::rows : line_rows<V, constant_size<Size>>;
  const V factor = splat<V>(alpha), old = splat<V>(beta);
  const bool overwrite = is_zero(beta);
  const auto strip = [&](int64_t i, auto r) __attribute__((always_inline)) {
    const int64_t begin = a.begin(i), end = a.end(i);
    V sum[rows / L] = {}, line[rows][regs];
    clear(line);
    for (int64_t p = begin; p < end; ++p) {
      const T* const from = x + a.column(p) * b;
      const auto block = a.block(p, b);
      if (r == 0) fetch_ahead(block);
      if constexpr (by_columns)
        add_block<true, Joins::chained>(block, r, from, sum);
      else
        add_lines<true>(block, r, from, line);
    }
    T* const to = y + i * b + r;
    EACH(s, rows / L) {
      const int64_t count = b - r - s * L;
      if (count <= 0) continue;
      if constexpr (!by_columns) sum[s] = add_up<T>(line + s * L);
      V result = mul(factor, sum[s]);
      if (!overwrite) {
        const V was = load_count<V>(to + s * L, count);
        result = begin < end ? combined<true>(sum[s], factor, was, old) : mul(old, was);
      } else if (begin >= end) {
        result = V{};
      }
      store_partial(to + s * L, result, count);
    }
  };
  for (int64_t i = first; i < last; ++i)
    for_rows_of<rows>(
        b, [&](auto r) __attribute__((always_inline)) { strip(i, r); });
}

// ---- the others ----

// What counts of a diagonal block.
enum class Diagonal {
  ignored,
  strict,  // what its sides say, without the diagonal
  stored,  // the same and the diagonal
  whole    // everything, as of any other block
};
struct BlockUse {
  bool lower, upper;  // sides whose blocks count
  Diagonal diagonal;
  bool identity;       // ones on the diagonal, also where its block is not stored
  bool own, mirrored;  // places where blocks act
  bool conj_own, conj_mirrored, conj_diagonal;
  bool adds;       // op(A) * x onto y, without alpha and beta
  bool optimised;  // not a default kernel
};

// The columns whose blocks are taken whole. An integer more or less decides about the diagonal.
struct Sides {
  int64_t flip, limit;
  Sides(const BlockUse& u, int64_t row) {
    const bool whole = u.diagonal == Diagonal::whole;
    if (u.lower == u.upper) {
      flip = u.lower ? 0 : row, limit = u.lower ? std::numeric_limits<int64_t>::max() : whole;
    } else {
      flip = u.upper ? -1 : 0, limit = (row ^ flip) + whole;
    }
  }
  bool operator()(int64_t column) const { return (column ^ flip) < limit; }
};

// y := beta * y + alpha * op(A) * x, or y += op(A) * x, as `use` says.
template <bool by_columns, class T, class Size>
struct BlockRows {
  using S = Strip<T, Size>;
  using V = typename S::V;
  static constexpr int L = V::lanes, regs = S::regs, size = constant_size<Size>;
  static constexpr bool small = size == 2 || size == 3;
  static constexpr Joins crossing = small && SinglePrecision<T> ? Joins::total : Joins::at_once;
  const BlockUse use;
  const Bsr<T> a;
  Size b;
  T alpha;
  const T* x;
  T beta;
  T* y;

  // sum += the part of a diagonal block that counts, its ones included, for the rows from r on.
  // Terms ascend; those behind the diagonal of a mirrored triangle are a sum of their own, but not
  // in single precision if something would be conjugated.
  template <class Start>
  [[gnu::noinline]] void add_diagonal_block(const T* block, Start r, const T* from, T* sum) const {
    const bool apart = use.own && use.mirrored && !Complex<T> &&
                       (std::same_as<T, double> || !(use.conj_own || use.conj_mirrored));
    const int64_t down = by_columns ? 1 : b, right = by_columns ? b : 1;
    const auto row = [&](auto i) {
      // Columns from `begin` to `end`, of the stored triangle or of its mirror.
      const auto add = [&](auto fused, T s, int64_t begin, int64_t end, bool stored) {
        if (!(stored ? use.own : use.mirrored)) return s;
        const bool conjugated = stored ? use.conj_own : use.conj_mirrored;
        const T* const line = block + i * (stored ? down : right);
        const int64_t step = stored ? right : down;
        for (int64_t j = begin; j < end; ++j) {
          const T e = line[j * step];
          s = add_product<fused>(s, conjugated ? conj(e) : e, from[j]);
        }
        return s;
      };
      T s = add(Constant<true>{}, sum[i - r], 0, i, use.lower);
      if (use.identity) s = s + from[i];
      if (use.diagonal == Diagonal::stored) {
        const T e = block[i * (b + 1)];
        s = add_product<true>(s, use.conj_diagonal ? conj(e) : e, from[i]);
      }
      if (!apart)
        s = add(Constant<true>{}, s, i + 1, b, use.upper);
      else if (i + 1 < b)
        s = s + add(Constant<false>{}, T{}, i + 1, b, use.upper);
      sum[i - r] = s;
    };
    if constexpr (size != 0)
      for_rows_of<1>(b, row);
    else
      for (int64_t i = r; i < std::min<int64_t>(b, r + S::rows); ++i) row(i);
  }

  // The rows from r on of block row i.
  template <class Start>
  [[gnu::always_inline]] void gather(int64_t i, Start r, const Sides& side, int64_t apart) const {
    // Of several diagonal blocks in a row only the first counts.
    const bool first_only = !use.optimised && !use.lower && !use.upper;
    bool ones = use.identity, reached = false;
    // In a row without blocks alpha plays no part in optimised kernels, but for sizes 2 and 3, nor
    // where the diagonal blocks alone count.
    const bool scales = use.optimised ? small : !first_only;
    T* const to = y + i * b + r;
    V sum[1][regs] = {};
    if (use.adds) spblas::load_rows(to, 0, b - r, sum);
    for (int64_t p = a.begin(i), end = a.end(i); p < end; ++p) {
      const int64_t c = a.column(p);
      const auto block = a.block(p, b, use.conj_own);
      if (r == 0) fetch_ahead(block);
      const bool own = use.own && side(c);
      reached |= own || c == apart;
      if (c == apart) {
        T part[S::rows];
        spblas::store_rows(part, 0, S::rows, sum);
        if (use.diagonal != Diagonal::ignored) add_diagonal_block(block.at, r, x + i * b, part);
        spblas::load_rows(part, 0, S::rows, sum);
        ones &= use.diagonal == Diagonal::ignored;
      } else if (own) {
        add_block<by_columns, Joins::total>(block, r, x + c * b, sum[0]);
      }
      if (first_only && (own || c == apart)) break;
    }
    // Calls may share a y that they add to if their blocks reach different rows.
    if (use.adds && !reached && !ones) return;
    EACH(g, regs) {
      const int64_t count = b - r - g * L;
      if (count <= 0) continue;
      V s = sum[0][g];
      if (ones) s = s + load_count<V>(x + i * b + r + g * L, count);
      if (!use.adds) s = finished(s, scales || reached, to + g * L, count);
      store_partial(to + g * L, s, count);
    }
  }
  [[gnu::always_inline]] V finished(V sum, bool scales, const T* to, int64_t count) const {
    const V factor = splat<V>(alpha), old = splat<V>(beta);
    const bool overwrite = is_zero(beta);
    const V was = overwrite ? V{} : load_count<V>(to, count);
    if (!scales) return overwrite ? V{} : mul(old, was);
    return overwrite ? mul(factor, sum) : combined<false>(sum, factor, was, old);
  }

  [[gnu::noinline]] void operator()(int64_t first, int64_t last) const {
    const bool gathers = use.own || use.diagonal != Diagonal::whole || use.identity;
    for (int64_t i = first; i < last; ++i) {
      const Sides side(use, i);
      const int64_t apart = use.diagonal == Diagonal::whole ? -1 : i;
      if (gathers)
        for_rows_of<S::rows>(
            b, [&](auto r) __attribute__((always_inline)) { gather(i, r, side, apart); });
      for (int64_t p = a.begin(i), end = a.end(i); use.mirrored && p < end; ++p) {
        const int64_t c = a.column(p);
        const auto block = a.block(p, b, use.conj_mirrored);
        if (!gathers) fetch_ahead(block);
        if (c == apart || !side(c)) continue;
        T* const to = y + c * b;
        for_rows_of<S::rows>(
            b, [&](auto r) __attribute__((always_inline)) {
              V sum[1][regs];
              spblas::load_rows(to + r, 0, b - r, sum);
              add_block<!by_columns, crossing>(block, r, x + i * b, sum[0]);
              spblas::store_rows(to + r, 0, b - r, sum);
            });
      }
    }
  }
};

}  // namespace qel::sparse
