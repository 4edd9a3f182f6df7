#pragma once

// Matrices of small dense blocks in compressed rows.

#include "spblas/bsr/block.hpp"

namespace qel::spblas {

// Integers of either width: one test for a block is cheaper than a second copy of the tiles.
struct Indices {
  const void* at;
  bool wide;
  template <class Int>
  Indices(const Int* p) : at(p), wide(sizeof(Int) == 8) {}
  int64_t operator[](int64_t i) const {
    return wide ? static_cast<const int64_t*>(at)[i] : static_cast<const int32_t*>(at)[i];
  }
};

// Rows may leave gaps. Positions and columns of blocks are stored from an origin on; here they
// count from 0.
template <class T>
struct Bsr {
  const T* value;
  Indices columns, begins, ends;
  int64_t first_position, first_column;

  int64_t begin(int64_t row) const { return begins[row] - first_position; }
  int64_t end(int64_t row) const { return ends[row] - first_position; }
  int64_t column(int64_t position) const { return columns[position] - first_column; }
  template <class Size>
  Block<T, Size> block(int64_t position, Size size, bool conjugated = false) const {
    return {value + position * size * size, size, conjugated};
  }
};

// The arrays as callers hand them over. What they hold is read only once sizes are tested.
template <class T, class Int>
struct BsrArrays {
  const T* value;
  const Int *column, *begin, *end;
  Bsr<T> with_columns_from(int64_t first) const {
    return {value, column, begin, end, *begin, first};
  }
};
// One-based arrays go with dense operands by columns, zero-based ones with rows. `shift` is taken
// from columns that count from 0, and added to those that count from 1.
constexpr int64_t first_column(bool one_based, int64_t shift) {
  return one_based ? 1 - shift : shift;
}

// The first block of row i on the diagonal, or null.
template <class T>
inline const T* find_diagonal(const Bsr<T>& a, int64_t i, int64_t b) {
  for (int64_t p = a.begin(i), end = a.end(i); p < end; ++p)
    if (a.column(p) == i) return a.block(p, b).at;
  return nullptr;
}

// What a call makes of the stored blocks.
struct BlockUse {
  bool all = true, lower = false;  // every block counts, or the diagonal ones and those of one side
  MainDiagonal diagonal = MainDiagonal::stored;
  bool own = true, mirrored = false;  // places where they act
  bool conj_own = false, conj_mirrored = false, conj_diagonal = false;
  bool negated = false;  // the mirrored ones
};

constexpr BlockUse block_use(Shape shape, int64_t op, int64_t fill, int64_t diag) {
  using enum Shape;
  const bool lower = fill == 1;
  const auto counted = diag != 0 ? MainDiagonal::stored : MainDiagonal::none;
  switch (shape) {
    case general:
      return {.own = op == 1, .mirrored = op != 1, .conj_mirrored = op != 0};
    case triangular:
      return {false, lower, diag == 1 ? MainDiagonal::stored : MainDiagonal::unit, op == 1,
              op != 1};
    case symmetric:
      return {false, lower, counted, true, true, op == 2, op == 2, op == 2};
    case hermitian:
      return {false, lower, counted, true, true, op != 0, op != 1, op == 2};
    case antisymmetric:
      return {false, lower, MainDiagonal::none, true, true, false, false, false, true};
    case diagonal:
      break;
  }
  return {};
}

// ---- diagonal blocks, element by element ----

// What the diagonal blocks of a matrix stand for. What does not count is left out, not added as a
// zero, which could meet an infinity.
template <class T>
struct DiagonalBlock {
  const BlockUse& use;
  const T* at;
  int64_t size;
  bool by_columns;

  T stored(int64_t r, int64_t c, bool conjugated) const {
    const T e = at[by_columns ? c * size + r : r * size + c];
    return conjugated ? conj(e) : e;
  }
  // Calls take(element (r, c)) if there is one.
  template <class Take>
  void element(int64_t r, int64_t c, const Take& take) const {
    if (r == c) {
      if (use.diagonal == MainDiagonal::stored) take(stored(r, r, use.conj_diagonal));
    } else if (use.lower == (c < r)) {
      if (use.own) take(stored(r, c, use.conj_own));
    } else if (use.mirrored) {
      const T e = stored(c, r, use.conj_mirrored);
      take(use.negated ? -e : e);
    }
  }
  bool is_triangle() const { return use.own != use.mirrored; }
  bool has_ones() const { return use.diagonal == MainDiagonal::unit; }
};

// Several columns: the terms of a row ascend, but a diagonal that completes a triangle comes last
// where the triangle's lines end with it.
template <class T>
[[gnu::noinline]] void add_diagonal_block(const DiagonalBlock<T>& a, int64_t n, T alpha,
                                          const Dense<const T>& x, const Dense<T>& y) {
  const bool diagonal_last = !a.is_triangle() && a.use.lower == a.by_columns;
  const auto add = [&](int64_t r, int64_t c, T factor) {
    for (int64_t j = 0; j < n; ++j) y(r, j) = add_scaled(y(r, j), x(c, j), factor);
  };
  for (int64_t r = 0; r < a.size; ++r) {
    const auto take = [&](int64_t c) {
      a.element(r, c, [&](T element) { add(r, c, scaled(element, alpha)); });
    };
    for (int64_t c = 0; c < a.size; ++c)
      if (c != r || !diagonal_last) take(c);
    if (diagonal_last) take(r);
    if (a.has_ones()) add(r, r, alpha);
  }
}

// One column, blocks with totals: the diagonal, then the others.
template <class T>
[[gnu::noinline]] void add_diagonal_totals(const DiagonalBlock<T>& a, T alpha, const T* x, T* y) {
  for (int64_t r = 0; r < a.size; ++r) {
    T sum = a.has_ones() ? x[r] : T{};
    const auto take = [&](int64_t c) {
      a.element(r, c, [&](T element) { sum = add_product<true>(sum, x[c], element); });
    };
    take(r);
    for (int64_t c = 0; c < a.size; ++c)
      if (c != r) take(c);
    y[r] = add_scaled(y[r], sum, alpha);
  }
}

// start + sum of (alpha * element) * x. Real terms that fill no round are rounded at every step,
// (alpha * x) * element or (element * x) * alpha.
template <SumPlan order, bool x_first, class T>
inline T scaled_sum(int64_t n, T start, const T* a, bool conjugated, const T* x, T alpha) {
  return lane_sum<order>(n, start, [&]<class V>(int64_t i) {
    const V e = load<V>(a + i), v = load<V>(x + i), factor = splat<V>(alpha);
    if constexpr (Complex<T>)
      return Factors<V>{v, scaled(conjugated ? conj(e) : e, factor)};
    else if constexpr (lanes<V> != 1)
      return Factors<V>{e * factor, v};
    else
      return x_first ? Factors<V>{v * factor, e} : Factors<V>{v * e, factor};
  });
}

// One column, other sizes: line by line as stored. Elements that act along the line are a sum by
// themselves, those that act across it go onto their rows one by one.
template <class T>
[[gnu::noinline]] void add_diagonal_lines(const DiagonalBlock<T>& a, T alpha, const T* x, T* y) {
  const BlockUse& use = a.use;
  const bool triangle = a.is_triangle(), stored = use.diagonal == MainDiagonal::stored;
  const bool along = a.by_columns ? use.mirrored : use.own,
             across = a.by_columns ? use.own : use.mirrored;
  const bool conj_along = a.by_columns ? use.conj_mirrored : use.conj_own,
             conj_across = a.by_columns ? use.conj_own : use.conj_mirrored;
  const T minus = use.negated ? -alpha : alpha;
  for (int64_t l = 0; l < a.size; ++l) {
    const T* const line = a.at + l * a.size;
    const bool before = use.lower != a.by_columns, with_diagonal = triangle && stored;
    const int64_t from = before ? 0 : l + !with_diagonal, to = before ? l + with_diagonal : a.size;
    if (across) {
      const T factor = scaled(x[l], a.by_columns ? alpha : minus);
      for (int64_t i = from; i < to; ++i)
        y[i] = add_scaled(y[i], conj_across ? conj(line[i]) : line[i], factor);
    }
    if (along && from < to) {
      const T factor = a.by_columns ? minus : alpha;
      if (triangle)
        y[l] = scaled_sum<mirrored_sum<T>, false>(to - from, y[l], line + from, conj_along,
                                                  x + from, factor);
      else if (use.negated && a.by_columns)
        for (int64_t i = from; i < to; ++i)
          y[l] = add_product<true>(y[l], x[i], scaled(line[i], factor));
      else
        y[l] += scaled_sum<line_sum<T>, true>(to - from, T{}, line + from, conj_along, x + from,
                                              factor);
    }
    if (!triangle && stored)
      y[l] = add_product<true>(y[l], x[l], scaled(a.stored(l, l, use.conj_diagonal), alpha));
  }
  if (a.has_ones())
    for (int64_t r = 0; r < a.size; ++r) y[r] = add_scaled(y[r], x[r], alpha);
}

// ---- products ----

// One dense column, several, or several that are each rounded as one.
enum class Width { one, several, each };

// Calls work(width, j) for the dense columns, four at a time where there are several.
template <bool several, class Work>
[[gnu::always_inline]] inline void for_columns(int64_t n, const Work& work) {
  int64_t j = 0;
  if constexpr (several)
    for (; j + 4 <= n; j += 4) work(Constant<4>{}, j);
  for (; j < n; ++j) work(Constant<1>{}, j);
}

// y += alpha * op(A) * x.
template <Width columns, bool by_columns, class T, class Size>
struct BlockProduct {
  static constexpr int size = constant_size<Size>;
  static constexpr bool several = columns == Width::several;
  // Mirrored blocks by columns are sums in lanes, once there are enough rows for a round.
  static constexpr bool in_lanes = by_columns && !several && !has_totals(size) &&
                                   (size == 0 || size >= (std::same_as<T, double> ? 4 : 8));
  const BlockUse& use;
  const Bsr<T>& a;
  Size b;
  int64_t n;
  T alpha;
  Dense<const T> x;
  Dense<T> y;

  // Row i of blocks for the rows `to` of y: each(add) calls add(block, rows of x).
  template <Term term, bool own, class Each>
  [[gnu::always_inline]] void add_blocks(T factor, const Dense<T>& to, const Each& each) const {
    if constexpr (several && !by_columns) {
      multiply_rows<own, T, Size>(b, n, factor, each, to);
    } else {
      using S = Strip<T, Size>;
      const auto strip = [&](auto width, int64_t j) __attribute__((always_inline)) {
        constexpr int lines = width;
        const auto tile = [&](auto r) __attribute__((always_inline)) {
          typename S::V sum[lines][S::regs];
          load_rows(&to(r, j), to.column, b - r, sum);
          each([&](const Block<T, Size>& block, const Dense<const T>& from)
                   __attribute__((always_inline)) {
                     add_block<term, own == by_columns>(block, r, from.from(0, j),
                                                        splat<typename S::V>(factor), sum);
                   });
          store_rows(&to(r, j), to.column, b - r, sum);
        };
        for_rows_of<S::rows>(b, tile);
      };
      for_columns<columns != Width::one>(n, strip);
    }
  }

  // The blocks at positions begin to end that count go onto their own row.
  void gather(int64_t i, int64_t begin, int64_t end, const Side<int64_t>& side) const {
    const auto each = [&](const auto& add) __attribute__((always_inline)) {
      for (int64_t p = begin; p < end; ++p) {
        const int64_t c = a.column(p);
        const auto block = a.block(p, b, use.conj_own);
        fetch_ahead(block);
        if (use.all || side(c)) add(block, x.from(c * b, 0));
      }
    };
    add_blocks<term(several, size, by_columns), true>(alpha, y.from(i * b, 0), each);
  }

  // The block goes, transposed, onto the rows of its column.
  void scatter(int64_t i, int64_t p) const {
    const auto block = a.block(p, b, use.conj_mirrored);
    const Dense<const T> from = x.from(i * b, 0);
    const Dense<T> to = y.from(a.column(p) * b, 0);
    const T factor = use.negated ? -alpha : alpha;
    if constexpr (in_lanes) {
      for (int64_t j = 0; j < n; ++j)
        for (int64_t c = 0; c < b; ++c)
          to(c, j) = scaled_sum<mirrored_sum<T>, false>(b, to(c, j), block.at + c * b,
                                                        block.conjugated, &from(0, j), factor);
    } else {
      add_blocks<mirrored_term(several, size, by_columns), false>(
          factor, to, [&](const auto& add) __attribute__((always_inline)) { add(block, from); });
    }
  }

  void add_diagonal(int64_t i, int64_t p) const {
    const DiagonalBlock<T> block{use, a.block(p, b).at, b, by_columns};
    const Dense<const T> from = x.from(i * b, 0);
    const Dense<T> to = y.from(i * b, 0);
    if constexpr (several)
      add_diagonal_block(block, n, alpha, from, to);
    else if constexpr (has_totals(size))
      add_diagonal_totals(block, alpha, from.at, to.at);
    else
      add_diagonal_lines(block, alpha, from.at, to.at);
  }

  [[gnu::noinline, gnu::noclone]] void operator()(int64_t first, int64_t last) const {
    for (int64_t i = first; i < last; ++i) {
      const int64_t begin = a.begin(i), end = a.end(i);
      const Side<int64_t> side(!use.lower, i, false);
      // A diagonal block comes in its turn, between those before and behind it.
      for (int64_t p = begin, q = use.all ? end : begin; q <= end; ++q) {
        if (q < end && a.column(q) != i) continue;
        if (use.own && p < q) gather(i, p, q, side);
        if (q < end) add_diagonal(i, q);
        p = q + 1;
      }
      if (use.mirrored)
        for (int64_t p = begin; p < end; ++p)
          if (use.all || side(a.column(p))) scatter(i, p);
    }
  }
};

}  // namespace qel::spblas
