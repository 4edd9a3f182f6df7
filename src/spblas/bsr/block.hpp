#pragma once

// Small dense blocks times vectors and dense matrices. Some lines of the result stay in registers
// over all blocks of a row. The order of additions is part of every result: blocks as they come,
// the columns of a block ascending, and alpha where `Term` puts it.

#include <algorithm>

#include "base/dispatch.hpp"
#include "simd/transpose.hpp"
#include "spblas/dense.hpp"
#include "spblas/rows.hpp"

namespace qel::spblas {

// How an element a of a block and x of the dense operand join y.
enum class Term {
  element,             // add_scaled(y, x, scaled(a, alpha)): beside several dense columns
  element_beside_one,  // add_scaled(y, scaled(a, alpha), x)
  operand,             // add_scaled(y, a, scaled(x, alpha))
  operand_rounded,     // the same, real products rounded first
  mirrored_element,    // y + mul(x, scaled(a, alpha)); real: y + a * x * alpha, each step rounded
  mirrored_operand,    // y + mul(a, scaled(x, alpha)); real: the same
  total                // alpha multiplies the sum over a block's row
};
constexpr bool has_totals(int size) { return size >= 2 && size <= 6; }
constexpr Term term(bool several, int size, bool by_columns) {
  if (several) return Term::element;
  if (has_totals(size)) return Term::total;
  return by_columns ? Term::operand : Term::element_beside_one;
}
constexpr Term mirrored_term(bool several, int size, bool by_columns) {
  if (several || has_totals(size)) return term(several, size, by_columns);
  return by_columns ? Term::mirrored_element : Term::mirrored_operand;
}

// Block sizes up to this one are template arguments, as Constant.
inline constexpr int largest_constant = 8;
template <class Work>
inline void with_size(int64_t size, const Work& work) {
  qel::with_size<1, largest_constant>(size, work);
}

// A block as it is stored. Its lines are contiguous; whether they are rows, its user knows.
template <class T, class Size>
struct Block {
  const T* at;
  Size size;
  bool conjugated;
};

// Fetches what lies `ahead` bytes behind a block, into the second cache. A page ahead, the address
// of the next page is known before a load asks for it.
inline constexpr int64_t page = 4096;
template <class T, class Size>
[[gnu::always_inline]] inline void fetch_ahead(const Block<T, Size>& block, int64_t ahead = page) {
  constexpr int64_t line = 64;
  for (int64_t i = 0; i < block.size * block.size * int64_t(sizeof(T)); i += line)
    __builtin_prefetch(reinterpret_cast<const char*>(block.at) + ahead + i, 0, 2);
}

// Conjugation as a run-time value: a sign that is flipped or not.
template <class V>
[[gnu::always_inline]] inline V conj_if(bool conjugated, V a) {
  using T = typename V::Element;
  if constexpr (Complex<T>) {
    typedef qel::detail::IntOf<T> Ints __attribute__((vector_size(sizeof(V))));
    const V sign = splat<V>(T{0, conjugated ? -Real<T>{0} : Real<T>{0}});
    return {(typename V::Native)((Ints)a.v ^ (Ints)sign.v)};
  }
  return a;
}

// Calls work(r) for every `step`-th row of a block. With a constant size these are constants too,
// which the tiles need to stay in registers.
template <int step, class Size, class Work>
[[gnu::always_inline]] inline void for_rows_of(Size size, const Work& work) {
  constexpr int count = (constant_size<Size> + step - 1) / step;
  if constexpr (count != 0)
    [&]<int... i>(std::integer_sequence<int, i...>) __attribute__((always_inline)) {
      (work(Constant<i * step>{}), ...);
    }
  (std::make_integer_sequence<int, count>{});
  else for (int64_t r = 0; r < size; r += step) work(r);
}

// ---- dense operands by rows: registers lie along their rows ----

// alpha * a for some columns of `lines` rows of a block, or of its transpose if its lines are
// columns: a vector multiplies several elements, and each product then serves all dense columns.
template <bool lines_are_rows, int lines, class T, class Size>
struct ScaledRows {
  static constexpr int size = constant_size<Size>, depth = size ? size : largest_constant;
  static constexpr int rows = size ? std::min(lines, size) : lines;
  static constexpr int count = size && !lines_are_rows ? size * size : rows * depth;
  T products[count + 32 / sizeof(T)];

  // The stored rows that are read begin early enough to stay within the block.
  static constexpr int64_t first(int64_t r) { return std::min<int64_t>(r, size - rows); }

  [[gnu::always_inline]] void read(const Block<T, Size>& a, int64_t r, int64_t k, int64_t columns,
                                   T alpha) {
    if constexpr (size != 0) {
      using V = Vec<T>;
      const V factor = splat<V>(alpha);
      const T* const from = a.at + (lines_are_rows ? first(r) * size : 0);
      const auto scale = [&](int i, V elements) __attribute__((always_inline)) {
        store(products + i, scaled(conj_if(a.conjugated, elements), factor));
      };
#pragma GCC unroll 16
      for (int i = 0; i + V::lanes <= count; i += V::lanes) scale(i, load<V>(from + i));
      if constexpr (count < V::lanes)
        scale(0, load_partial<V>(from, count));
      else if constexpr (count % V::lanes != 0)
        scale(count - V::lanes, load<V>(from + count - V::lanes));
    } else {
      for (int64_t l = 0; l < std::min<int64_t>(lines, a.size - r); ++l)
        for (int64_t i = k; i < k + columns; ++i) {
          const T e = a.at[lines_are_rows ? (r + l) * a.size + i : i * a.size + r + l];
          products[l * depth + i - k] = scaled(a.conjugated ? conj(e) : e, alpha);
        }
    }
  }
  [[gnu::always_inline]] T operator()(int64_t r, int l, int i) const {
    if constexpr (size == 0) return products[l * depth + i];
    return products[lines_are_rows ? (r - first(r) + l) * size + i : i * size + r + l];
  }
};

// Calls work(registers, j, columns in the last register) for strips of n dense columns.
template <int lanes, class Work>
[[gnu::always_inline]] inline void for_strips(int64_t n, const Work& work) {
  constexpr Constant<lanes> whole{};
  int64_t j = 0;
  for (; j + 4 * lanes <= n; j += 4 * lanes) work(Constant<4>{}, j, whole);
  if (j + 2 * lanes <= n) work(Constant<2>{}, j, whole), j += 2 * lanes;
  for (; j < n; j += lanes) work(Constant<1>{}, j, std::min<int64_t>(lanes, n - j));
}

// sum += alpha * rows r to r + lines of a block * x, which begins at the strip's first column.
template <bool lines_are_rows, int lines, int regs, class V, class T, class Size, class Start,
          class Last>
[[gnu::always_inline]] inline void add_to_rows(const Block<T, Size>& a, Start r, T alpha,
                                               const Dense<const T>& x, Last last,
                                               V (&sum)[lines][regs]) {
  const Size size = a.size;
  ScaledRows<lines_are_rows, lines, T, Size> products;
  for (int64_t k = 0; k < size; k += products.depth) {
    const int64_t columns = std::min<int64_t>(products.depth, size - k);
    products.read(a, r, k, columns, alpha);
    EACH(i, columns) {
      V row[regs];
      EACH(g, regs) row[g] = load_count<V>(x.at + (k + i) * x.row + g * V::lanes, last);
      EACH(l, lines)
        if (r + l < size)
          EACH(g, regs) sum[l][g] = add_scaled(sum[l][g], row[g], splat<V>(products(r, l, i)));
    }
  }
}

// y += alpha * (sum of blocks * their rows of x) for one row of blocks and n columns. each(add)
// calls add(block, x) for all that count.
template <bool lines_are_rows, class T, class Size, class Each>
[[gnu::always_inline]] inline void multiply_rows(Size size, int64_t n, T alpha, const Each& each,
                                                 const Dense<T>& y) {
  using V = Vec<T>;
  const auto strip = [&](auto width, int64_t j, auto last) __attribute__((always_inline)) {
    constexpr int regs = width, lines = 8 / regs;
    const auto tile = [&](auto r) __attribute__((always_inline)) {
      V sum[lines][regs] = {};
      const auto at = [&](int l, int g) { return &y(r + l, j + g * V::lanes); };
      EACH(l, lines)
        EACH(g, regs)
          if (r + l < size) sum[l][g] = load_count<V>(at(l, g), last);
      each([&](const Block<T, Size>& a, const Dense<const T>& x) __attribute__((always_inline)) {
        add_to_rows<lines_are_rows>(a, r, alpha, x.from(0, j), last, sum);
      });
      EACH(l, lines)
        EACH(g, regs)
          if (r + l < size) store_partial(at(l, g), sum[l][g], last);
    };
    for_rows_of<lines>(size, tile);
  };
  for_strips<V::lanes>(n, strip);
}

// ---- dense operands by columns, and single vectors: registers lie along the rows of a block ----

// The rows of a block that are in registers together: all of them, or a strip.
template <class T, class Size>
struct Strip {
  static constexpr int size = constant_size<Size>, whole = 32 / sizeof(T);
  static constexpr int lanes = [] {
    int n = std::max<int>(2, 16 / sizeof(T));
    while (n < whole && (size == 0 || n < size)) n *= 2;
    return n;
  }();
  static constexpr int regs = size ? (size + lanes - 1) / lanes : 2, rows = regs * lanes;
  using V = Vec<T, lanes>;
};

// `count` rows of adjacent columns of y, zeros behind them.
template <class T, int N, int lines, int regs>
[[gnu::always_inline]] inline void load_rows(const T* y, int64_t column, int64_t count,
                                             Vec<T, N> (&to)[lines][regs]) {
  EACH(l, lines)
    EACH(g, regs)
      to[l][g] = count > g * N ? load_count<Vec<T, N>>(y + l * column + g * N, count - g * N)
                               : Vec<T, N>{};
}
template <class T, int N, int lines, int regs>
[[gnu::always_inline]] inline void store_rows(T* y, int64_t column, int64_t count,
                                              const Vec<T, N> (&from)[lines][regs]) {
  EACH(l, lines)
    EACH(g, regs)
      if (count > g * N) store_partial(y + l * column + g * N, from[l][g], count - g * N);
}

// `columns` columns of a block from (r, k) on, `rows` elements each.
template <bool lines_are_columns, class V, class T, class Size>
[[gnu::always_inline]] inline void load_columns(const Block<T, Size>& a, int64_t r, int64_t rows,
                                                int64_t k, int64_t columns, V (&to)[V::lanes]) {
  constexpr int L = V::lanes;
  EACH(i, L)
    if constexpr (lines_are_columns) {
      to[i] = i < columns ? load_count<V>(a.at + (k + i) * a.size + r, rows) : V{};
    } else {
      to[i] = i < rows ? load_count<V>(a.at + (r + i) * a.size + k, columns) : V{};
    }
  if constexpr (!lines_are_columns) transpose(to);
  EACH(i, L) to[i] = conj_if(a.conjugated, to[i]);
}

// Calls take(k, column) for the columns of a block, with `regs` registers of rows from r on. They
// ascend, but `second_first` begins with the second one.
template <bool lines_are_columns, bool second_first, int regs, class V, class T, class Size,
          class Start, class Take>
[[gnu::always_inline]] inline void for_columns_of(const Block<T, Size>& a, Start r,
                                                  const Take& take) {
  constexpr int L = V::lanes;
  const Size size = a.size;
  const auto group = [&](int64_t k, int64_t columns) __attribute__((always_inline)) {
    V w[regs][L];
    EACH(g, regs) load_columns<lines_are_columns>(a, r + g * L, size - r - g * L, k, columns, w[g]);
    EACH(n, L) {
      const int i = second_first && k == 0 && n < 2 && columns > 1 ? 1 - n : n;
      if (i >= columns) continue;
      V column[regs];
      EACH(g, regs) column[g] = w[g][i];
      take(k + i, column);
    }
  };
  if constexpr (constant_size<Size> != 0) {
    for_rows_of<L>(
        size, [&](auto k) __attribute__((always_inline)) { group(k, std::min<int>(L, size - k)); });
  } else {
    int64_t k = 0;
    for (; k + L <= size; k += L) group(k, L);
    if (k < size) group(k, size - k);
  }
}

// total = rows of a block times x, for `lines` columns. x leads, in blocks of 6 the element.
template <bool lines_are_columns, bool fused, int lines, int regs, class V, class T, class Size,
          class Start>
[[gnu::always_inline]] inline void multiply_block(const Block<T, Size>& a, Start r,
                                                  const Dense<const T>& x,
                                                  V (&total)[lines][regs]) {
  constexpr bool element_leads = constant_size<Size> == 6;
  bool first = true;
  const auto add = [&](int64_t k, const V(&column)[regs]) __attribute__((always_inline)) {
    EACH(l, lines) {
      const V other = splat<V>(x(k, l));
      EACH(g, regs) {
        const V lead = element_leads ? column[g] : other,
                second = element_leads ? other : column[g];
        total[l][g] = first ? mul(lead, second) : add_product<fused>(total[l][g], lead, second);
      }
    }
    first = false;
  };
  for_columns_of<lines_are_columns, fused && !Complex<T>, regs, V>(a, r, add);
}

template <Term term, class V>
[[gnu::always_inline]] inline V add_term(V y, V a, V x, V alpha) {
  constexpr bool complex = Complex<typename V::Element>;
  if constexpr (term == Term::element) return add_scaled(y, x, scaled(a, alpha));
  if constexpr (term == Term::element_beside_one) return add_scaled(y, scaled(a, alpha), x);
  if constexpr (term == Term::operand) return add_scaled(y, a, scaled(x, alpha));
  if constexpr (term == Term::operand_rounded) return add_product<false>(y, a, scaled(x, alpha));
  if constexpr (!complex)
    return y + a * x * alpha;
  else if constexpr (term == Term::mirrored_element)
    return y + mul(x, scaled(a, alpha));
  else
    return y + mul(a, scaled(x, alpha));
}

// y += alpha * rows of a block * x, for `lines` columns.
template <Term term, bool lines_are_columns, int lines, int regs, class V, class T, class Size,
          class Start>
[[gnu::always_inline]] inline void add_block(const Block<T, Size>& a, Start r,
                                             const Dense<const T>& x, V alpha,
                                             V (&y)[lines][regs]) {
  if constexpr (term == Term::total) {
    V total[lines][regs];
    multiply_block<lines_are_columns, true>(a, r, x, total);
    EACH(l, lines)
      EACH(g, regs) {
        const V sum = add_scaled(y[l][g], total[l][g], alpha);
        y[l][g] = sum;  // the result itself, assigned at once, crashes GCC 12
      }
  } else {
    const auto add = [&](int64_t k, const V(&column)[regs]) __attribute__((always_inline)) {
#pragma GCC unroll 4
      for (int l = 0; l < lines; ++l) {
        const V other = splat<V>(x(k, l));
        EACH(g, regs) y[l][g] = add_term<term>(y[l][g], column[g], other, alpha);
      }
    };
    for_columns_of<lines_are_columns, false, regs, V>(a, r, add);
  }
}

}  // namespace qel::spblas
