#pragma once

// Products with one or two rows. These would leave most lanes of a tile idle, so neighbouring
// columns take their place, and B is read where it lies.

#include <algorithm>

#include "base/dispatch.hpp"
#include "simd/transpose.hpp"

namespace qel {

// op(A)(i, p) = a[p * rows + i] and op(B)(p, j) = b[p * down + j * across], where one distance is
// 1. The terms before `in_turn` go to two sums in turn; the others follow when these are joined.
// Real factors with down = 1 have two terms of each row of A side by side, then those of the next.
template <class T>
struct FlatFactors {
  int64_t k, in_turn;
  const T *a, *b;
  int64_t down, across;
  bool conjugated = false;  // op(B)
};

// The sums of a register of columns: of complex elements, one for each part of A.
template <class T, int rows>
struct FlatSums {
  using V = Vec<T>;
  using Reals = Vec<Real<T>, V::reals>;
  static constexpr int parts = V::reals / V::lanes;
  Reals sum[rows * parts];

  [[gnu::always_inline]] void add(const T* a, V x) {
    EACH(i, rows * parts) {
      Reals next = fma(splat<Reals>(reinterpret_cast<const Real<T>*>(a)[i]), Reals{x.v}, sum[i]);
      asm("" : "+x"(next.v));  // keeps each sum in a register of its own
      sum[i] = next;
    }
  }
  [[gnu::always_inline]] void add(const FlatSums& other) {
    EACH(i, rows * parts) sum[i] += other.sum[i];
  }
  // put(i, l, element) for the first `columns` columns.
  template <class Put>
  void write(int64_t columns, const Put& put) const {
    EACH(i, rows) {
      V result{sum[i * parts].v};
      if constexpr (Complex<T>) result += swap_parts(conj(V{sum[i * parts + 1].v}));
      T elements[V::lanes];
      store(elements, result);
      for (int64_t l = 0; l < std::min<int64_t>(V::lanes, columns); ++l) put(i, l, elements[l]);
    }
  }
};

// Elements of op(B), conjugated if told.
template <Complex T>
struct FlatReader {
  using V = Vec<T>;
  V signs;
  explicit FlatReader(bool conjugated) : signs(conjugated ? conj(V{}) : V{}) {}
  V operator()(V x) const {
    typedef detail::IntOf<T> Bits __attribute__((vector_size(sizeof(V))));
    return {(typename V::Native)((Bits)x.v ^ (Bits)signs.v)};
  }
};

// ---- the terms of a complex column are neighbours in memory ----

// Several registers of columns, the last one filled by what is left of `columns`.
template <int rows, int registers, class T, class Put>
[[gnu::flatten, gnu::noinline]] void multiply_flat_columns(const FlatFactors<T>& f, int64_t j,
                                                           int64_t columns, const Put& put) {
  using V = Vec<T>;
  constexpr int lanes = V::lanes;
  const FlatReader<T> read(f.conjugated);
  const T *a = f.a, *b = f.b + j * f.across;
  FlatSums<T, rows> sum[2][registers] = {};
  // Up to `lanes` terms of each column.
  const auto load_terms = [&](int r, int64_t terms, V(&x)[lanes]) __attribute__((always_inline)) {
    EACH(l, lanes) {
      x[l] = load_count<V>(b + std::min<int64_t>(r * lanes + l, columns - 1) * f.across, terms);
      asm("" : "+x"(x[l].v));  // else each shuffle loads it anew
    }
    transpose(x);
  };
  const auto join = [&] {
    EACH(r, registers) sum[0][r].add(sum[1][r]);
  };
  int64_t p = 0;
  for (; p + lanes <= f.in_turn; p += lanes, a += lanes * rows, b += lanes)
    EACH(r, registers) {
      V x[lanes];
      load_terms(r, lanes, x);
      EACH(t, lanes) sum[t % 2][r].add(a + t * rows, read(x[t]));
    }
  if (p == f.in_turn) join();
  for (; p < f.k; a += lanes * rows, b += lanes) {
    V x[registers][lanes];
    EACH(r, registers) load_terms(r, f.k - p, x[r]);
    for (int t = 0; t < lanes && p < f.k; ++t) {
      const bool second = p < f.in_turn && t % 2 == 1;
      EACH(r, registers)
        second ? sum[1][r].add(a + t * rows, read(x[r][t]))
               : sum[0][r].add(a + t * rows, read(x[r][t]));
      if (++p == f.in_turn) join();
    }
  }
  EACH(r, registers)
    sum[0][r].write(columns - r * lanes,
                    [&](int64_t i, int64_t l, T x) { put(i, j + r * lanes + l, x); });
}

// ---- complex columns are neighbours ----

// Rows of op(B) pass from end to end, as far as their sums fit the first cache.
template <int rows, class T, class Put>
[[gnu::flatten]] void multiply_flat_rows(const FlatFactors<T>& f, int64_t j, int64_t columns,
                                         const Put& put) {
  using V = Vec<T>;
  constexpr int64_t lanes = V::lanes, most = 64;
  constexpr int together = rows == 2 ? 2 : 4;  // terms
  const FlatReader<T> read(f.conjugated);
  const int64_t registers = (columns + lanes - 1) / lanes;
  FlatSums<T, rows> sum[most][2];
  std::fill_n(sum[0], 2 * registers, FlatSums<T, rows>{});
  const auto add_terms = [&]<int terms>(Constant<terms>, int64_t p) __attribute__((always_inline)) {
    const T *const a = f.a + p * rows, *const b = f.b + p * f.down + j;
    const auto add = [&](int64_t r, int64_t count) __attribute__((always_inline)) {
      FlatSums<T, rows> own[2] = {sum[r][0], sum[r][1]};
      EACH(t, terms) {
        const T* const at = b + t * f.down + r * lanes;
        const V x = count == lanes ? load<V>(at) : load_repeated<V>(at, count);
        own[t % 2].add(a + t * rows, read(x));
      }
      sum[r][0] = own[0], sum[r][1] = own[1];
    };
    for (int64_t r = 0; r < columns / lanes; ++r) add(r, lanes);
    if (columns % lanes) add(registers - 1, columns % lanes);
  };
  int64_t p = 0;
  for (; p + together <= f.in_turn; p += together) add_terms(Constant<together>{}, p);
  for (; p < f.in_turn; p += 2) add_terms(Constant<2>{}, p);
  for (int64_t r = 0; r < registers; ++r) sum[r][0].add(sum[r][1]);
  for (; p < f.k; ++p) add_terms(Constant<1>{}, p);
  for (int64_t r = 0; r < registers; ++r)
    sum[r][0].write(columns - r * lanes,
                    [&](int64_t i, int64_t l, T x) { put(i, j + r * lanes + l, x); });
}

// All columns, with as many sums as keep the processor busy and fit its registers.
template <int rows, Complex T, class Put>
void multiply_flat_columns(int64_t n, const FlatFactors<T>& f, const Put& put) {
  constexpr int64_t lanes = Vec<T>::lanes;
  constexpr int registers = 2 / rows;
  int64_t j = 0;
  for (; n - j >= registers * lanes; j += registers * lanes)
    multiply_flat_columns<rows, registers>(f, j, registers * lanes, put);
  for (; j < n; j += lanes)
    multiply_flat_columns<rows, 1>(f, j, std::min<int64_t>(lanes, n - j), put);
}

// ---- real columns ----

// Two neighbouring terms move as one complex element: their sums in turn lie side by side.
template <std::floating_point T>
using TermPair = std::conditional_t<std::same_as<T, float>, ComplexFloat, ComplexDouble>;

// Several registers of columns whose terms are neighbours; the last one reaches back when it would
// not be full.
template <int rows, int registers, class T, class Put>
[[gnu::flatten, gnu::noinline]] void multiply_flat_pairs(const FlatFactors<T>& f, int64_t j,
                                                         int64_t columns, const Put& put) {
  using Reals = Vec<T>;
  using V = Vec<TermPair<T>>;
  constexpr int lanes = V::lanes;
  const int64_t last = columns - lanes;
  const T *a = f.a, *b = f.b + j * f.across;
  Reals sum[registers][rows] = {};
  const auto add = [&](int64_t pairs) __attribute__((always_inline)) {
    const T* column = b;
    EACH(r, registers) {
      if (r == registers - 1) column = b + last * f.across;
      V x[lanes];
      EACH(l, lanes) {
        const T* const terms = column + l * f.across;
        x[l] = load_count<V>(reinterpret_cast<const TermPair<T>*>(terms), pairs);
      }
      column += lanes * f.across;
      asm("" : "+r"(column));  // else each column keeps a distance of its own in memory
      transpose(x);
      for (int t = 0; t < lanes && t < pairs; ++t)
        EACH(i, rows) {
          const V factor = splat<V>(load<TermPair<T>>(a + 2 * (t * rows + i)));
          sum[r][i] = fma(Reals{factor.v}, Reals{x[t].v}, sum[r][i]);
        }
    }
    a += 2 * pairs * rows, b += 2 * pairs;
  };
  int64_t pairs = f.in_turn / 2;
  for (; pairs >= lanes; pairs -= lanes) add(lanes);
  if (pairs > 0) add(pairs);
  EACH(r, registers) {
    const int64_t begin = r < registers - 1 ? r * lanes : last;
    EACH(i, rows) {
      T sums[2 * lanes];
      store(sums, sum[r][i]);
      for (int64_t l = r * lanes - begin; l < lanes; ++l) {
        T total = sums[2 * l] + sums[2 * l + 1];
        if (f.in_turn < f.k) total = fma(a[2 * i], b[(begin + l) * f.across], total);
        // Else g++ 12 may put two floats into a register of four, whose idle lanes raise
        // exceptions.
        if constexpr (std::same_as<T, float>) asm("" : "+x"(total));
        put(i, j + begin + l, total);
      }
    }
  }
}

// The same where the columns are neighbours: a register holds one term of each.
template <int rows, int registers, class T, class Put>
[[gnu::flatten, gnu::noinline]] void multiply_flat_lines(const FlatFactors<T>& f, int64_t j,
                                                         int64_t columns, const Put& put) {
  using V = Vec<T>;
  const int64_t last = columns - V::lanes;
  const T *a = f.a, *b = f.b + j;
  FlatSums<T, rows> sum[2][registers] = {};
  const auto add = [&](int s) __attribute__((always_inline)) {
    EACH(r, registers) sum[s][r].add(a, load<V>(b + (r < registers - 1 ? r * V::lanes : last)));
    a += rows, b += f.down;
  };
  for (int64_t p = 0; p < f.in_turn; p += 2) {
    add(0);
    add(1);
  }
  EACH(r, registers) sum[0][r].add(sum[1][r]);
  for (int64_t p = f.in_turn; p < f.k; ++p) add(0);
  EACH(r, registers) {
    const int64_t begin = r < registers - 1 ? r * V::lanes : last;
    sum[0][r].write(V::lanes, [&](int64_t i, int64_t l, T x) {
      if (begin + l >= r * V::lanes) put(i, j + begin + l, x);
    });
  }
}

// All columns, in shares that differ by a register at most. There are enough to fill one.
template <int rows, std::floating_point T, class Put>
void multiply_flat_reals(int64_t n, const FlatFactors<T>& f, const Put& put) {
  constexpr int highest = rows == 1 ? 6 : 4;
  const bool lines = f.across == 1;  // these have twice as many sums
  const int64_t lanes = lines ? Vec<T>::lanes : Vec<T>::lanes / 2,
                most = lines ? 6 / rows : highest;
  const int64_t registers = (n + lanes - 1) / lanes, shares = (registers + most - 1) / most;
  for (int64_t share = 0, j = 0, next; share < shares; ++share, j = next) {
    next = registers * (share + 1) / shares * lanes;
    const int64_t columns = std::min(next, n) - j;
    with_constant<1, highest>((next - j) / lanes, [&]<int count>(Constant<count>) {
      lines ? multiply_flat_lines<rows, count>(f, j, columns, put)
            : multiply_flat_pairs<rows, count>(f, j, columns, put);
    });
  }
}

// put(i, j, sum) for every element of the product with n columns.
template <int rows, class T, class Put>
void multiply_flat(int64_t n, const FlatFactors<T>& f, const Put& put) {
  constexpr int64_t lanes = Vec<T>::lanes;
  if constexpr (!Complex<T>)
    multiply_flat_reals<rows>(n, f, put);
  else if (f.across > 1)
    multiply_flat_columns<rows>(n, f, put);
  else
    for (int64_t j = 0; j < n; j += 64 * lanes)
      multiply_flat_rows<rows>(f, j, std::min(64 * lanes, n - j), put);
}

}  // namespace qel
