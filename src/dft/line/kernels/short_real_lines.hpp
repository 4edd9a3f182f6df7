/*
 * Transforms short lines of reals to frequencies 0 to n / 2, and back. find compares a length with
 * primes, which run as one function without factors, and with matrices, for which
 * ShortRealLines::set stores a run of RealMatrix. Forward, run goes through to_spectrum, the roots
 * and put_columns into a local matrix, and from there through put_elements to the output.
 * Backward, it goes through get_elements, get_columns, the conjugate roots and from_spectrum. Both
 * directions use one layout of factors, which depends on the rows and lanes in the Kernel.
 */
#pragma once

// Short lines of reals as matrices: the columns are reals, of whose spectra one half is enough.
// Multiplied by roots, these are rows of a second matrix, whose columns are complex lines. The way
// back is the same turned round. Each direction and precision has a file of its own, as they take
// the compiler long.

#include "dft/line/complex_lanes.hpp"
#include "dft/line/real_small.hpp"
#include "dft/line/short_real_line.hpp"

namespace qel::dft {

// ---- elements k, k + 1, ... of all n: those beyond the middle are conjugates of others ----

template <int n, class V, class C>
V get_elements(const C* x, int k) {
  // With n = 20 and four lanes, k = 5 is a plain load of 5 to 8, and k = 15 loads 2 to 5 for the
  // conjugates of 5, 4, 3 and 2. k = 10 goes lane by lane: the middle one is real, and 11, 12 and
  // 13 are the conjugates of 9, 8 and 7.
  constexpr int L = V::lanes;
  if (k > 0 && 2 * (k + L - 1) < n) return load<V>(x + k);
  if (2 * k > n && k + L <= n) {
    if constexpr (L == 2) return conj(gathered<V>([=](int l) { return x + n - k - l; }));
    return conj(reversed(load<V>(x + n - k - L + 1)));
  }
  V sign;  // zero for what stands beside real values
  EACH(l, L) {
    // A register may reach past the last element: with 3 rows, 6 columns and four lanes, the one
    // from k = 15 ends at 18, which wraps to 0.
    const int at = (unsigned(k) + l) % n;
    sign.v[2 * l] = 1, sign.v[2 * l + 1] = is_real(at, n) ? 0 : 2 * at < n ? 1 : -1;
  }
  const V each = gathered<V>([&](int l) {
    const int at = (unsigned(k) + l) % n;
    return x + std::min(at, n - at);
  });
  // What stands beside a real value is replaced before the product, since NaN or infinity times
  // zero would be NaN.
  return multiply_parts(sign, select(sign.v != 0, each, V{}));
}
// The first `count` lanes.
template <int n, class V, class C>
void put_elements(C* x, int k, int count, V value) {
  // Results above the middle go to n - at as conjugates, so nothing is written beyond n / 2. There
  // is no wrap as in get_elements: k + count must not exceed n.
  constexpr int L = V::lanes;
  if (count >= L && k > 0 && 2 * (k + L - 1) < n) return store(x + k, value);
  if (count >= L && 2 * k > n) return store(x + n - k - L + 1, reversed(conj(value)));
  EACH(l, L) {
    const int at = k + l;
    if (l >= count) continue;
    if (is_real(at, n))
      x[at] = {value[l].re, 0};
    else
      x[std::min(at, n - at)] = 2 * at < n ? value[l] : conj(value[l]);
  }
}

// ---- between the two matrices ----

// The parts of what one or two registers have.
template <class W, class V>
Parts<W> part_lanes(const V* x) {
  // Two registers give their lanes in the order 0 2 1 3 in double precision and 0 1 4 5 2 3 6 7 in
  // single, as these shuffles work within 128-bit halves. lane_of has to name the same order, or
  // columns would be mixed up.
  if constexpr (W::lanes == V::lanes)
    return {part_of<0>(x[0]), part_of<1>(x[0])};
  else if constexpr (V::lanes == 2)
    return {{_mm256_unpacklo_pd(x[0].v, x[1].v)}, {_mm256_unpackhi_pd(x[0].v, x[1].v)}};
  else
    return {{_mm256_shuffle_ps(x[0].v, x[1].v, 0x88)}, {_mm256_shuffle_ps(x[0].v, x[1].v, 0xdd)}};
}

// V holds complex values, W reals with one column in each lane, and W has the lanes of one or two
// V. There must be at least W::lanes columns, as the last group of them starts that far from the
// end and overlaps the one before.
template <class V, class W, MatrixSize m>
struct RealMatrix {
  using C = typename V::Element;
  using R = Real<C>;
  static constexpr int n = m.rows * m.columns, L = V::lanes, halves = W::lanes / L;
  // Frequencies of a column, and what they take in whole registers.
  static constexpr int kept = m.rows / 2 + 1, pitch = (kept + L - 1) / L * L;

  // Frequencies of some columns, to or from rows of the second matrix.
  static void put_columns(const Parts<W>* x, C* mid) {
    repeat<pitch / L * halves>([&](auto i) {
      constexpr int k = i / halves * L, half = i % halves;
      V square[L];
      // Places beyond the last frequency repeat it, so that the second pass loads values that are
      // set; put_elements drops what comes of them.
      EACH(l, L) square[l] = join_lanes<V>(x[std::min(k + l, kept - 1)], half);
      transpose(square);
      EACH(l, L) store(mid + lane_of<V, W>(half, l) * pitch + k, square[l]);
    });
  }
  static void get_columns(const C* mid, Parts<W>* x) {
    repeat<pitch / L>([&](auto i) {
      constexpr int k = i * L;
      V square[halves][L];
      EACH(half, halves) {
        EACH(l, L) square[half][l] = load<V>(mid + lane_of<V, W>(half, l) * pitch + k);
        transpose(square[half]);
      }
      // The second pass has also filled the places beyond the kept frequencies, for which x has no
      // room.
      EACH(l, L)
        if (k + l < kept) {
          V both[halves];
          EACH(half, halves) both[half] = square[half][l];
          x[k + l] = part_lanes<W>(both);
        }
    });
  }

  [[gnu::flatten]] static void run(const R* in, C* out, const R* factors) {
    alignas(32) C mid[m.columns * pitch];
    for (int j = 0; j < m.columns; j += W::lanes) {
      const int column = std::min(j, m.columns - W::lanes);
      Parts<W> x[kept];
      // Part 2k is the real part of frequency k, and part 2k + 1 the imaginary one.
      to_spectrum<m.rows, W>([&](int i) { return load<W>(in + i * m.columns + column); },
                             [&](int i, W part) { (i % 2 ? x[i / 2].im : x[i / 2].re) = part; });
#pragma GCC unroll 32
      // Frequency 0 has the root 1 and, unlike in the complex lines, no room in the table: a group
      // of columns takes 2 * (kept - 1) * W::lanes reals.
      for (int k = 1; k < kept; ++k, factors += 2 * W::lanes) {
        const W c = load<W>(factors), s = load<W>(factors + W::lanes);
        const auto [re, im] = x[k];
        x[k] = {fnma(s, im, c * re), fma(c, im, s * re)};
      }
      put_columns(x, mid + column * pitch);
    }
    repeat<pitch / L>([&](int group) {
      const int k = group * L;
      // Column k gives the frequencies k + i * rows. With {3, 7}, k = 0 gives 0, 3 .. 18 and k = 1
      // gives 1, 4 .. 19, of which 13, 16 and 19 are stored as 8, 5 and 2. So 0 to 10 are
      // complete, and some are written twice.
      dft<m.columns, V>([&](int i) { return load<V>(mid + i * pitch + k); },
                        [&](int i, V x) { put_elements<n>(out, k + i * m.rows, kept - k, x); });
    });
  }

  // The spectrum is read completely before the first real is written, as the last columns are
  // finished from mid alone.
  [[gnu::flatten]] static void run(const C* in, R* out, const R* factors) {
    alignas(32) C mid[m.columns * pitch];
    repeat<pitch / L>([&](int group) {
      const int k = group * L;
      dft<m.columns, V>(
          [&](int i) { return get_elements<n, V>(in, k + i * m.rows); },
          [&](int i, V x) { store(mid + place<Dir::backward, m.columns>(i) * pitch + k, x); });
    });
    for (int j = 0; j < m.columns; j += W::lanes) {
      const int column = std::min(j, m.columns - W::lanes);
      Parts<W> x[kept];
      get_columns(mid + column * pitch, x);
#pragma GCC unroll 32
      for (int k = 1; k < kept; ++k, factors += 2 * W::lanes) {
        const W c = load<W>(factors), s = load<W>(factors + W::lanes);
        const auto [re, im] = x[k];
        // Times c - i s, where the way forward multiplies by c + i s, so the same factors serve
        // both.
        x[k] = {fma(s, im, c * re), fnma(s, re, c * im)};
      }
      from_spectrum<m.rows, W>([&](int i) { return i % 2 ? x[i / 2].im : x[i / 2].re; },
                               [&](int i, W value) { store(out + i * m.columns + column, value); });
    }
  }
};

// ---- lengths ----

// The fastest for each length, and those that differ in single and double precision.
inline constexpr MatrixSize real_matrices[] = {
    {3, 6},   {5, 4},   {3, 7},   {6, 4},   {5, 5},   {3, 9},   {7, 4},   {3, 10},  {8, 4},
    {3, 11},  {5, 7},   {3, 12},  {3, 13},  {5, 8},   {6, 7},   {11, 4},  {3, 15},  {6, 8},
    {7, 7},   {5, 10},  {13, 4},  {6, 9},   {5, 11},  {7, 8},   {7, 9},   {8, 8},   {5, 13},
    {6, 11},  {7, 10},  {6, 12},  {5, 15},  {7, 11},  {6, 13},  {10, 8},  {9, 9},   {7, 12},
    {11, 8},  {6, 15},  {7, 13},  {12, 8},  {7, 14},  {9, 11},  {5, 20},  {13, 8},  {7, 15},
    {10, 11}, {14, 8},  {9, 13},  {15, 8},  {11, 11}, {5, 25},  {6, 21},  {16, 8},  {13, 10},
    {9, 15},  {7, 20},  {13, 11}, {7, 21},  {10, 15}, {7, 22},  {10, 16}, {11, 15}, {7, 24},
    {7, 25},  {11, 16}, {15, 12}, {9, 21},  {12, 16}, {14, 14}, {10, 20}, {15, 14}, {12, 18},
    {11, 20}, {14, 16}, {15, 15}, {15, 16}, {10, 25}, {12, 21}, {16, 16}, {13, 12}, {6, 27},
    {13, 13}, {13, 14}, {13, 15}, {11, 18}, {13, 16}, {7, 33},  {13, 18}, {11, 22}, {9, 27},
    {7, 35},  {13, 21}, {11, 25}, {11, 27}, {15, 21}, {13, 25}, {7, 49},  {13, 27}, {11, 33},
    {11, 35}, {15, 27}, {11, 39}, {9, 49},  {13, 35}, {13, 39}, {13, 32}};
// The first row is for single precision, the second for double. Entries not given are zero, and
// find skips them.
inline constexpr MatrixSize other_real_matrices[2][9] = {
    {{6, 10}, {6, 18}, {6, 22}, {6, 24}, {6, 17}, {6, 19}, {6, 23}, {7, 19}, {7, 23}},
    {{15, 4}, {9, 12}, {11, 12}, {12, 12}}};

// Primes that have no matrix, by themselves or twice.
inline constexpr int side_by_side_primes[] = {11, 13, 17, 19, 23, 29, 31};

struct ShortRealLines {
  template <class C, MatrixSize m, class Kernel>
  static void set(Kernel& kernel) {
    static_assert(m.rows * m.columns <= ShortRealLine<C>::longest);
    using V = Vec<C>;
    // Twice the lanes need as many columns: where V has 4 lanes, 6 columns stay with 4 and 10
    // columns take 8.
    constexpr int lanes = m.columns < 2 * V::lanes ? V::lanes : 2 * V::lanes;
    // run is overloaded, and the function type in Kernel picks the direction.
    kernel = {m.rows, lanes, RealMatrix<V, Vec<Real<C>, lanes>, m>::run};
  }
  template <class C, int prime, bool is_twice, class Kernel>
  static void set(Kernel& kernel) {
    // No roots are needed here, so the function ignores its factors, and rows and lanes are 1.
    kernel = {1, 1, [](auto* in, auto* out, const Real<C>*) {
                if constexpr (is_twice)
                  two_side_by_side<prime>(in, out);
                else
                  side_by_side<prime>(in, out);
              }};
  }
};

// A length that matches nothing gets a value-initialized Kernel.
template <class C>
template <class In, class Out>
auto ShortRealLine<C>::find(int64_t n) -> Kernel<In, Out> {
  Kernel<In, Out> found{};
  const auto look_at = [&](auto matrix) {
    constexpr MatrixSize m = matrix;
    // Decided at compile time, so that no RealMatrix with zero rows is instantiated.
    if constexpr (m.rows > 0)
      if (m.rows * m.columns == n) ShortRealLines::set<C, m>(found);
  };
  repeat<std::size(side_by_side_primes)>([&](auto i) {
    constexpr int prime = side_by_side_primes[i];
    if constexpr (prime > 16)  // or Tiny has it
      if (n == prime) ShortRealLines::set<C, prime, false>(found);
    if (n == 2 * prime) ShortRealLines::set<C, prime, true>(found);
  });
  repeat<std::size(real_matrices)>([&](auto i) { look_at(Constant<real_matrices[i]>{}); });
  repeat<std::size(other_real_matrices[0])>(
      [&](auto i) { look_at(Constant<other_real_matrices[sizeof(C) == 16][i]>{}); });
  return found;
}

}  // namespace qel::dft
