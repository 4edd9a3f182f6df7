#pragma once

// C := alpha * A * B + beta * C for a range of block rows of A, B and C dense.

#include "kernel_api/sparse_mm.hpp"
#include "sparse/orders.hpp"
#include "spblas/bsr/block.hpp"

namespace qel::sparse {
using namespace spblas;

template <class T, class Int>
struct BlockMatrix {
  const T* value;
  const Int *column, *start;
  int64_t base, size;
  bool by_columns;

  // Calls add(block, its rows of x) for the blocks of row i.
  template <class Size, class Add>
  [[gnu::always_inline]] void visit(int64_t i, Size b, const Dense<const T>& x,
                                    const Add& add) const {
    for (int64_t p = start[i] - base; p < start[i + 1] - base; ++p)
      add(Block<T, Size>{value + p * b * b, b, false}, x.from((column[p] - base) * b, 0));
  }
};
template <class T>
struct Ends {  // of a row: alpha and beta
  T alpha, beta;
  bool clear;  // beta is zero
};

// beta * c + sum, where c is not read if beta is zero.
template <class V, class T>
[[gnu::always_inline]] inline void join(T* c, V sum, int64_t count, const Ends<T>& ends) {
  store_partial(c, ends.clear ? sum : add_fused(sum, splat<V>(ends.beta), load_count<V>(c, count)),
                count);
}

// ---- dense operands by rows: alpha times the total of each block's row joins the result ----

// Some lines of C from row r of a block on, in `regs` registers each, the last one with `last`
// columns.
template <bool contiguous, int lines, int regs, class T, class Size, class Start, class Last>
struct RowTile {
  using V = Vec<T>;
  Size b;
  Start r;
  int64_t j;  // the first column
  Last last;
  V sum[lines][regs] = {};

  [[gnu::always_inline]] void add(const Block<T, Size>& a, const Dense<const T>& x, V alpha) {
    V total[lines][regs] = {};
    if constexpr (constant_size<Size> == 2) {  // begins with the second column
      add_column(total, a, x, 1, true), add_column(total, a, x, 0, false);
    } else {
      add_column(total, a, x, 0, true);
      for_rows_of<1>(
          b, [&](auto k) __attribute__((always_inline)) {
            if (k > 0) add_column(total, a, x, k, false);
          });
    }
    for_each([&](int l, int g) __attribute__((always_inline)) {
      sum[l][g] = add_half_fused(sum[l][g], total[l][g], alpha);
    });
  }
  [[gnu::always_inline]] void store(const Dense<T>& y, const Ends<T>& ends) const {
    for_each([&](int l, int g) __attribute__((always_inline)) {
      join(y.at + (r + l) * y.row + j + g * V::lanes, sum[l][g], last, ends);
    });
  }

 private:
  // Column k of a block with row k of its part of B.
  [[gnu::always_inline]] void add_column(V (&total)[lines][regs], const Block<T, Size>& a,
                                         const Dense<const T>& x, int64_t k, bool first) const {
    V w[regs];
    EACH(g, regs) w[g] = load_count<V>(x.at + k * x.row + j + g * V::lanes, last);
    EACH(l, lines) {
      if (r + l >= b) break;
      const V e = splat<V>(a.at[contiguous ? (r + l) * b + k : k * b + r + l]);
      EACH(g, regs) total[l][g] = first ? mul(e, w[g]) : add_half_fused(total[l][g], e, w[g]);
    }
  }
  template <class Work>
  [[gnu::always_inline]] void for_each(const Work& work) const {
    EACH(l, lines)
      EACH(g, regs)
        if (r + l < b) work(l, g);
  }
};

template <bool contiguous, class T, class Size, class Each>
[[gnu::always_inline]] inline void multiply_by_rows(Size b, int64_t n, const Ends<T>& ends,
                                                    const Each& each, const Dense<T>& y) {
  constexpr int L = Vec<T>::lanes;
  const Vec<T> alpha = splat<Vec<T>>(ends.alpha);
  const auto strip = [&](auto width, int64_t j, auto last) __attribute__((always_inline)) {
    constexpr int regs = width, whole = constant_size<Size> ? constant_size<Size> : 8,
                  lines = std::min(whole, 8 / regs);
    for_rows_of<lines>(
        b, [&](auto r) __attribute__((always_inline)) {
          RowTile<contiguous, lines, regs, T, Size, decltype(r), decltype(last)> tile{b, r, j,
                                                                                      last};
          each([&](const Block<T, Size>& a, const Dense<const T>& x)
                   __attribute__((always_inline)) { tile.add(a, x, alpha); });
          tile.store(y, ends);
        });
  };
  int64_t j = 0;
  for (; j + 2 * L <= n; j += 2 * L) strip(Constant<2>{}, j, Constant<L>{});
  for (; j < n; j += L) strip(Constant<1>{}, j, std::min<int64_t>(L, n - j));
}

// ---- dense operands by columns ----

// Some columns of C from j on, a register of rows of each from row r of a block on.
template <bool contiguous, int lines, class T, class Size, class Start>
struct ColumnTile {
  static constexpr int size = constant_size<Size>, L = Strip<T, Size>::lanes;
  // Real blocks of 2 and 3 by columns: alpha multiplies the total of a row of A.
  static constexpr bool row_totals = !Complex<T> && contiguous && (size == 2 || size == 3);
  static constexpr bool begins_with_c = !Complex<T> && contiguous && !row_totals;
  // Few columns would wait for each other's sums: there a block's sum comes first.
  static constexpr bool at_once = (Complex<T> || row_totals) && lines >= 4;
  using V = Vec<T, L>;

  Size b;
  Start r;
  int64_t j;
  const Dense<T>& y;
  const Ends<T>& ends;
  V alpha = splat<V>(ends.alpha), beta = splat<V>(ends.beta);
  int64_t rows = std::min<int64_t>(L, b - r);
  V sum[lines] = {};

  [[gnu::always_inline]] void begin() {
    if constexpr (begins_with_c)
      EACH(l, lines)
        if (!ends.clear) sum[l] = beta * load_count<V>(at(l), rows);
  }
  [[gnu::always_inline]] void add(const Block<T, Size>& a, const Dense<const T>& x) {
    V total[lines] = {};
    for (int64_t k = 0; k < b; k += L) {
      const int64_t terms = std::min<int64_t>(L, b - k);
      V w[L];
      load_columns<contiguous>(a, r, rows, k, terms, w);
      EACH(i0, L) {
        if (i0 >= terms) break;
        const V element = Complex<T> ? mul(alpha, w[i0]) : w[i0];
        EACH(l, lines) {
          // In every four columns of C the last two begin with a block's second column.
          const int i = row_totals && size == 2 && l % 4 >= 2 ? 1 - i0 : i0;
          const V e = splat<V>(x.at[k + i + (j + l) * x.column]);
          V& to = at_once ? sum[l] : total[l];
          to = Complex<T> ? add_fused(to, element, e) : add_fused(to, w[i], e);
        }
      }
    }
    if constexpr (!at_once)
      EACH(l, lines)
        sum[l] = Complex<T> || row_totals ? sum[l] + total[l] : add_fused(sum[l], alpha, total[l]);
  }
  [[gnu::always_inline]] void store() const {
    EACH(l, lines)
      if constexpr (row_totals)
        store_partial(
            at(l),
            ends.clear ? alpha * sum[l] : fma(alpha, sum[l], beta * load_count<V>(at(l), rows)),
            rows);
      else if constexpr (begins_with_c)
        store_partial(at(l), sum[l], rows);
      else
        join(at(l), sum[l], rows, ends);
  }

 private:
  [[gnu::always_inline]] T* at(int l) const { return y.at + r + (j + l) * y.column; }
};

template <bool contiguous, class T, class Size, class Each>
[[gnu::always_inline]] inline void multiply_by_columns(Size b, int64_t n, const Ends<T>& ends,
                                                       const Each& each, const Dense<T>& y) {
  const auto strip = [&](auto columns, int64_t j) __attribute__((always_inline)) {
    for_rows_of<Strip<T, Size>::lanes>(
        b, [&](auto r) __attribute__((always_inline)) {
          ColumnTile<contiguous, columns, T, Size, decltype(r)> tile{b, r, j, y, ends};
          tile.begin();
          each([&](const Block<T, Size>& a, const Dense<const T>& x)
                   __attribute__((always_inline)) { tile.add(a, x); });
          tile.store();
        });
  };
  int64_t j = 0;
  if constexpr (ColumnTile<contiguous, 8, T, Size, int64_t>::at_once)
    for (; j + 8 <= n; j += 8) strip(Constant<8>{}, j);
  for (; j + 4 <= n; j += 4) strip(Constant<4>{}, j);
  with_constant<1, 3>(n - j, [&](auto rest) { strip(rest, j); });
}

// What a call asks for: rows of blocks from `first` to `last`, n dense columns.
template <class T>
struct DenseUpdate {
  int64_t first, last, n;
  Ends<T> ends;
  const T* x;
  int64_t ldx;
  T* y;
  int64_t ldy;
};

template <bool contiguous, bool by_columns, class T, class Int, class Size>
[[gnu::always_inline]] inline void multiply_blocks(const BlockMatrix<T, Int>& a, Size b,
                                                   const DenseUpdate<T>& update) {
  const auto [first, last, n, ends, x_at, ldx, y_at, ldy] = update;
  const Dense<const T> x{x_at, by_columns ? 1 : ldx, by_columns ? ldx : 1};
  const Dense<T> y{y_at, by_columns ? 1 : ldy, by_columns ? ldy : 1};
  for (int64_t i = first; i < last; ++i) {
    const auto each = [&](const auto& add) __attribute__((always_inline)) {
      a.visit(i, b, x, add);
    };
    if constexpr (by_columns)
      multiply_by_columns<contiguous>(b, n, ends, each, y.from(i * b, 0));
    else
      multiply_by_rows<!contiguous>(b, n, ends, each, y.from(i * b, 0));
  }
}

template <class T, class Int>
void multiply_blocks(const BlockMatrix<T, Int>& a, bool by_columns, const DenseUpdate<T>& update) {
  if (update.n < 1 || a.size < 1) return;
  const auto run = [&](auto b) {
    if (by_columns)
      a.by_columns ? multiply_blocks<true, true>(a, b, update)
                   : multiply_blocks<false, true>(a, b, update);
    else
      a.by_columns ? multiply_blocks<true, false>(a, b, update)
                   : multiply_blocks<false, false>(a, b, update);
  };
  if (a.size == 8) return run(Constant<8>{});
  if (a.size > 4 || a.size == 1) return run(a.size);
  with_constant<2, 4>(a.size, run);
}
}  // namespace qel::sparse

#define BSR_MM(w, Int, p, T)                                                                   \
  QEL_EXPORT int32_t qel_sparse_##p##_bsr_ng_n_mm_rows_##w##_avx2(QEL_SPARSE_BSR_MM(T, Int)) { \
    qel::sparse::multiply_blocks<T, Int>(                                                      \
        {values, column, begin, base, size, by_columns != 0}, dense_by_columns != 0,           \
        {first, last, n, {alpha, beta, qel::is_zero(beta)}, b, ldb, c, ldc});                  \
    return 0;                                                                                  \
  }
