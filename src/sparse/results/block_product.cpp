// Registers lie along the lines of the second factor. A result by columns is the product of the
// transposes, so what remains of the storages is whether that factor is contiguous or goes through
// transpose().

#include "sparse/results/block_product.hpp"

#include <algorithm>

#include "base/dispatch.hpp"
#include "simd/transpose.hpp"
#include "sparse/orders.hpp"

namespace qel::sparse {
namespace {

// The narrowest register that holds a line, if any does.
template <class T>
constexpr int lanes_for(int size) {
  // Doubles start at 2 lanes, so a line of 3 takes 4; floats start at 4, and lines of 5 to 8 take
  // 8. Complex doubles stay at 2 and use several registers for a longer line.
  int n = std::max<int>(2, 16 / sizeof(T));
  while (n < size && n < int(32 / sizeof(T))) n *= 2;
  return n;
}

// `terms` lines of v from k on, `regs` registers of each from column c on.
template <bool contiguous, class T, int regs, class V>
[[gnu::always_inline]] inline void read_lines(const T* v, int64_t b, int64_t k, int64_t terms,
                                              int64_t c, int64_t tail, V (*w)[regs]) {
  // Each call writes L entries of w even where `terms` is smaller, so w needs room for a whole
  // group. The counts keep the loads inside the block.
  constexpr int L = V::lanes;
  EACH(g, regs) {
    const int64_t count = g + 1 < regs ? L : tail;
    V t[L];
    EACH(i, L)
      if constexpr (contiguous)
        t[i] = i < terms ? load_count<V>(v + (k + i) * b + c + g * L, count) : V{};
      else
        t[i] = i < count ? load_count<V>(v + (c + g * L + i) * b + k, terms) : V{};
    // Before this t[i] holds a piece of column c + g * L + i, afterwards a piece of line k + i.
    if constexpr (!contiguous) transpose(t);
    EACH(i, L) w[i][g] = t[i];
  }
}
// A scaled product is added to Z whatever `onto` says, so beta has to be applied beforehand.
// Without a scale `onto` decides between adding and overwriting. Only `count` elements are stored,
// since what follows in the line may belong to the next block.
template <class T, class V>
[[gnu::always_inline]] inline void join(const BlockProduct<T>& p, T* z, V sum, int64_t count,
                                        bool onto) {
  if (p.scaled)
    sum = add_scaled(load_count<V>(z, count), sum, splat<V>(p.alpha));
  else if (onto)
    sum = load_count<V>(z, count) + sum;
  store_partial(z, sum, count);
}
// Y leads in complex products: the vector, or the single element where the factors are swapped.
template <bool swapped, class V>
[[gnu::always_inline]] inline V multiplied(V v, V s) {
  return swapped ? mul(s, v) : mul(v, s);
}
template <bool swapped, class V>
[[gnu::always_inline]] inline V added(V sum, V v, V s) {
  return swapped ? add_half_fused(sum, s, v) : add_half_fused(sum, v, s);
}

// Blocks up to 4, all of v in registers.
template <class T, int n, bool contiguous, bool swapped, Order order>
void multiply_small(const BlockProduct<T>& p, const T* s, const T* v, T* z, bool first) {
  constexpr int L = lanes_for<T>(n), regs = (n + L - 1) / L, tail = n - (regs - 1) * L;
  using V = Vec<T, L>;
  // Rounded up because read_lines fills whole groups: for n = 3 and L = 2 it writes w[0] to w[3].
  V w[round_up(n, L)][regs];
#pragma GCC unroll 4
  for (int k = 0; k < n; k += L)
    read_lines<contiguous, T, regs>(v, n, k, std::min(L, n - k), 0, tail, w + k);
  // Z is then the start of the sum, so the join below must not add it a second time.
  const bool start_with_z = order == Order::one_by_one && !first;
#pragma GCC unroll 4
  for (int l = 0; l < n; ++l) {
    T* const to = z + l * p.ld;
    V sum[regs];
    EACH(g, regs) {
      const auto x = [&](int k) { return splat<V>(s[l * p.line + k * p.term]); };
      const auto product = [&](int k) { return multiplied<swapped>(w[k][g], x(k)); };
      if constexpr (order == Order::pairs) {
        sum[g] = (product(0) + product(2)) + (product(1) + product(3));
      } else {
        sum[g] = start_with_z ? added<swapped>(load_count<V>(to + g * L, g + 1 < regs ? L : tail),
                                               w[0][g], x(0))
                              : product(0);
#pragma GCC unroll 4
        for (int k = 1; k < n; ++k) sum[g] = added<swapped>(sum[g], w[k][g], x(k));
      }
    }
    EACH(g, regs)
      join(p, to + g * L, sum[g], g + 1 < regs ? L : tail, order != Order::one_by_one && !first);
  }
}

// Larger blocks, some lines and registers at a time. Their sums begin with zero.
template <class T, int lines, int regs, bool contiguous, bool swapped, class Size>
[[gnu::always_inline]] inline void tile(const BlockProduct<T>& p, Size size, const T* s, const T* v,
                                        int64_t l0, int64_t c, T* z, bool first) {
  constexpr int L = 32 / sizeof(T);
  using V = Vec<T, L>;
  // `tail` is what the last register holds: 3 for b = 7 and two registers of 4 doubles. It must be
  // at least 1, so callers choose `regs` to suit b - c.
  const int64_t b = size, rows = std::min<int64_t>(lines, b - l0),
                tail = std::min<int64_t>(regs * L, b - c) - (regs - 1) * L;
  V sum[lines][regs] = {};
  const auto add = [&](int64_t k, const V(&w)[regs]) __attribute__((always_inline)) {
#pragma GCC unroll 8
    for (int l = 0; l < lines; ++l) {
      // Lines past the end repeat the first one of the tile. That keeps the reads inside s and the
      // loop count fixed; their sums are dropped below.
      const V x = splat<V>(s[(l0 + (l < rows ? l : 0)) * p.line + k * p.term]);
      EACH(g, regs) sum[l][g] = added<swapped>(sum[l][g], w[g], x);
    }
  };
  // A transposition yields L lines at once, so only contiguous lines can be taken singly.
  constexpr int step = contiguous ? 1 : L;
#pragma GCC unroll 8
  for (int64_t k = 0; k < b; k += step) {
    const int64_t terms = std::min<int64_t>(step, b - k);
    V w[L][regs];
    read_lines<contiguous, T, regs>(v, b, k, terms, c, tail, w);
    EACH(i, step)
      if (i < terms) add(k + i, w[i]);
  }
  EACH(l, lines) {
    if (l >= rows) break;
    EACH(g, regs)
      join(p, z + (l0 + l) * p.ld + c + g * L, sum[l][g], g + 1 < regs ? L : tail, !first);
  }
}

// A known n lets one tile span the whole line; n = 0 takes the size from p. Blocks of 8 doubles
// have regs = 2 and lines = 6, so tiles begin at l = 0 and l = 6, the second with 2 real lines.
template <class T, int n, bool contiguous, bool swapped>
void multiply_block(const BlockProduct<T>& p, const T* s, const T* v, T* z, bool first) {
  constexpr int L = 32 / sizeof(T);
  if constexpr (n != 0) {
    constexpr int regs = (n + L - 1) / L,
                  lines = std::min(n, std::max(1, (Complex<T> ? 6 : 12) / regs));
    constexpr Constant<n> b{};
#pragma GCC unroll 8
    for (int l = 0; l < n; l += lines)
      tile<T, lines, regs, contiguous, swapped>(p, b, s, v, l, 0, z, first);
  } else {
    constexpr int lines = Complex<T> ? 3 : 4;
    for (int64_t l = 0; l < p.size; l += lines) {
      int64_t c = 0;
      // Two registers are taken only if the second gets an element. For doubles, size 12 gives a
      // pair at 0 and a single one at 8, size 13 gives pairs at both.
      for (; c + L < p.size; c += 2 * L)
        tile<T, lines, 2, contiguous, swapped>(p, p.size, s, v, l, c, z, first);
      if (c < p.size) tile<T, lines, 1, contiguous, swapped>(p, p.size, s, v, l, c, z, first);
    }
  }
}

}  // namespace

template <class T>
BlockProduct<T>::BlockProduct(Pass pass, int64_t b, bool x, bool y, bool z)
    : size(b), line(b), term(1), ld(b), swapped(z) {
  // s is X, or Y transposed if z is set. Its lines are contiguous for X by rows or Y by columns;
  // otherwise the two steps change places.
  if (z ? !y : x) std::swap(line, term);
  // The function for any size is set first and replaced for sizes 1 to 8. `swapped` is here the
  // order of complex factors, not the member.
  const auto pick = [&](auto contiguous, auto swapped) {
    multiply = multiply_block<T, 0, contiguous, swapped>;
    with_constant<5, 8>(b, [&](auto n) { multiply = multiply_block<T, n, contiguous, swapped>; });
    with_constant<1, 4>(b, [&](auto n) {
      constexpr Order other = n == 4 ? Order::pairs : Order::one_by_one;
      multiply = multiply_small<T, n, contiguous, swapped, Order::total>;
      // Order::total is the only order for size 1 and for complex sizes 2 and 3, so no second
      // function is made for them.
      if constexpr (n == 4 || (n > 1 && !Complex<T>))
        if (order_of<T>(pass, n, x, y) == other)
          multiply = multiply_small<T, n, contiguous, swapped, other>;
    });
  };
  if (z && Complex<T>)  // who leads does not matter in real products
    x ? pick(Constant<true>{}, Constant<Complex<T>>{})
      : pick(Constant<false>{}, Constant<Complex<T>>{});
  else
    (z ? x : !y) ? pick(Constant<true>{}, Constant<false>{})
                 : pick(Constant<false>{}, Constant<false>{});
}

// The constructor is defined in this file and not in the header, so a further element type needs a
// line here.
template struct BlockProduct<float>;
template struct BlockProduct<double>;
template struct BlockProduct<ComplexFloat>;
template struct BlockProduct<ComplexDouble>;

}  // namespace qel::sparse
