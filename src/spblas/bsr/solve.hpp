#pragma once

// Solves with a triangle of a matrix of small dense blocks, and the division by its diagonal.
// Exports call solve(), where Sweep goes through the block rows, or divide_by_diagonal().

#include "base/divided.hpp"
#include "spblas/bsr/bsr.hpp"

namespace qel::spblas {

// y := b less the sum of blocks times their parts of a vector, for one row of blocks. each(take)
// calls take(block, part) for all that count, once for every strip of rows; begin(b) is what the
// elements of b begin with.
template <bool lines_are_columns, class T, class Size, class Begin, class Each>
[[gnu::always_inline]] inline void subtract_blocks(Size size, const T* b, T* y, const Begin& begin,
                                                   const Each& each) {
  using S = Strip<T, Size>;
  const auto strip = [&](auto r) __attribute__((always_inline)) {
    typename S::V sum[1][S::regs] = {}, total[1][S::regs] = {}, old[1][S::regs];
    each([&](const Block<T, Size>& block, const T* x) __attribute__((always_inline)) {
      multiply_block<lines_are_columns, true>(block, r, Dense<const T>{x, 1, 1}, total);
      EACH(g, S::regs) sum[0][g] = sum[0][g] + total[0][g];
    });
    load_rows(b + r, 0, size - r, old);
    EACH(g, S::regs) sum[0][g] = begin(old[0][g]) - sum[0][g];
    store_rows(y + r, 0, size - r, sum);
  };
  for_rows_of<S::rows>(size, strip);
}

// Solves with a triangle of a block: each unknown is multiplied by its reciprocal, if there are
// any, and leaves those behind it.
template <bool upper, class T, class Size>
[[gnu::always_inline]] inline void substitute(const Block<T, Size>& a, bool by_columns,
                                              const T* reciprocals, T* x) {
  constexpr int constant = constant_size<Size>;
  constexpr bool x_leads = std::same_as<T, ComplexDouble>;
  const int64_t size = a.size, down = by_columns ? 1 : size, across = by_columns ? size : 1;
  if constexpr (constant != 0 && constant <= largest_constant) {  // the next row waits for this one
    T left[constant];
    EACH(i, constant) left[i] = x[i];
    EACH(i, constant) {
      const int k = upper ? constant - 1 - i : i, first = upper ? 0 : k + 1;
      if (reciprocals) left[k] = mul(left[k], reciprocals[k]);
#pragma GCC unroll 8
      for (int j = first; j < (upper ? k : constant); ++j) {
        const T element = a.at[j * down + k * across];
        left[j] = x_leads ? add_product<true>(left[j], -left[k], element)
                          : add_product<true>(left[j], element, -left[k]);
      }
    }
    EACH(i, constant) x[i] = left[i];
    return;
  }
  for (int64_t i = 0; i < size; ++i) {
    const int64_t k = upper ? size - 1 - i : i, first = upper ? 0 : k + 1;
    if (reciprocals) x[k] = mul(x[k], reciprocals[k]);
    map(
        upper ? k : size - first,
        [found = -x[k]]<class V>(V& y, const V& element) {
          y = x_leads ? add_product<true>(y, splat<V>(found), element)
                      : add_product<true>(y, element, splat<V>(found));
        },
        Strided<T>{x + first, 1}, Strided<const T>{a.at + first * down + k * across, down});
  }
}

// x := x / element r of a diagonal block. One that is not stored counts as 0.
template <class T>
void divide(const T* diagonal, int64_t b, int64_t r, int64_t n, T* x) {
  const T d = diagonal ? diagonal[r * (b + 1)] : T{};
  for (int64_t j = 0; j < n; ++j) x[j] = divided(x[j], d);
}

// Arrays by block columns (BSC) are the rows of the transpose. With them a sweep takes each unknown
// that it has found off the later ones, where with rows (BSR) it gathers what it needs.
template <class T>
struct Sweep {
  const Bsr<T>& a;
  int64_t b;
  bool by_rows, by_columns;  // the blocks; the elements of each
  bool lower, divides;
  int64_t n, step;  // columns of x, and from row to row
  T* x;
  // In the backward sweep: take unknowns in the order in which they were found.
  bool newest_last = !lower && (by_rows ? n == 1 : by_columns);
  bool x_leads = by_rows      ? std::same_as<T, ComplexDouble>
                 : by_columns ? std::same_as<T, ComplexDouble> && n != 1
                              : true;

  T* row(int64_t r) const { return x + r * step; }
  T element(const T* block, int64_t r, int64_t c) const {
    return block[by_columns ? c * b + r : r * b + c];
  }
  // to -= element * from
  void subtract(T element, const T* from, T* to) const {
    for (int64_t j = 0; j < n; ++j)
      to[j] = x_leads ? add_product<true>(to[j], from[j], -element)
                      : add_product<true>(to[j], -element, from[j]);
  }
  // Calls take(p) for the blocks of row i that lie on one side of the diagonal.
  template <class Take>
  [[gnu::always_inline]] void for_side(int64_t i, bool before, bool backwards,
                                       const Take& take) const {
    const int64_t begin = a.begin(i), end = a.end(i);
    const Side<int64_t> side(!before, i, false);
    for (int64_t k = begin; k < end; ++k) {
      const int64_t p = backwards ? begin + end - 1 - k : k;
      if (side(a.column(p))) take(p);
    }
  }

  // Row i of blocks -= the others of its triangle times what is solved.
  template <bool columns, class Size>
  [[gnu::noinline, gnu::noclone]] void gather(int64_t i, Size size) const {
    if (!columns && n != 1) {
      const auto each = [&](const auto& add) __attribute__((always_inline)) {
        // The next row lies before this one in the backward sweep.
        const int64_t next = lower ? 0 : 2 * (a.begin(i) - a.end(i));
        for_side(
            i, lower, false, [&](int64_t p) __attribute__((always_inline)) {
              fetch_ahead(a.block(p + next, size), lower ? page : 0);
              add(a.block(p, size), Dense<const T>{row(a.column(p) * size), step, 1});
            });
      };
      return multiply_rows<true, T, Size>(size, n, T{-1}, each, Dense<T>{row(i * size), step, 1});
    }
    const auto as_it_is = [](auto b) { return b; };
    T* const own = row(i * size);
    subtract_blocks<columns, T>(
        size, own, own, as_it_is, [&](const auto& take) __attribute__((always_inline)) {
          for_side(
              i, lower, !lower, [&](int64_t p) __attribute__((always_inline)) {
                const auto block = a.block(p, size);
                fetch_ahead(block, lower ? page : -page);
                take(block, x + a.column(p) * size);
              });
        });
  }

  // One right-hand side: the unknowns of the block stay in registers.
  template <bool down, int size>
  void solve_in_registers(const T* diagonal, T* x) const {
    T own[size];
#pragma GCC unroll 8
    for (int r = 0; r < size; ++r) own[r] = x[r];
#pragma GCC unroll 8
    for (int k = 0; k < size; ++k) {
      const int r = down ? k : size - 1 - k, from = down ? 0 : r + 1, to = down ? r : size;
#pragma GCC unroll 8
      for (int c = from; c < to; ++c) {
        const int s = newest_last ? from + to - 1 - c : c;
        const T e = -element(diagonal, r, s);
        own[r] =
            x_leads ? add_product<true>(own[r], own[s], e) : add_product<true>(own[r], e, own[s]);
      }
      if (divides) own[r] = divided(own[r], diagonal[r * (size + 1)]);
    }
#pragma GCC unroll 8
    for (int r = 0; r < size; ++r) x[r] = own[r];
  }
  void solve_diagonal(int64_t i, const T* diagonal) const {
    if (n == 1 && diagonal && b <= 4)
      return with_constant<1, 4>(b, [&](auto size) {
        lower ? solve_in_registers<true, size>(diagonal, row(i * b))
              : solve_in_registers<false, size>(diagonal, row(i * b));
      });
    for (int64_t k = 0; k < b; ++k) {
      const int64_t r = lower ? k : b - 1 - k, from = lower ? 0 : r + 1, to = lower ? r : b;
      for (int64_t c = from; diagonal && c < to; ++c) {
        const int64_t s = newest_last ? from + to - 1 - c : c;
        subtract(element(diagonal, r, s), row(i * b + s), row(i * b + r));
      }
      if (divides) divide(diagonal, b, r, n, row(i * b + r));
    }
  }

  void scatter(int64_t i) const {
    for_side(i, !lower, !lower, [&](int64_t p) {
      const T* const block = a.block(p, b).at;
      for (int64_t k = 0; k < b; ++k) {
        const int64_t c = newest_last ? b - 1 - k : k;
        for (int64_t r = 0; r < b; ++r)
          subtract(element(block, r, c), row(i * b + c), row(a.column(p) * b + r));
      }
    });
  }

  void operator()(int64_t m) const {
    for (int64_t k = 0; k < m; ++k) {
      const int64_t i = lower ? k : m - 1 - k;
      if (by_rows)
        with_size(b,
                  [&](auto size) { by_columns ? gather<true>(i, size) : gather<false>(i, size); });
      else if (a.begin(i) >= a.end(i))
        continue;  // an empty column is passed over
      solve_diagonal(i, find_diagonal(a, i, b));
      if (!by_rows) scatter(i);
    }
  }
};

// A call for n right-hand sides, which become the results. One of them needs no ldx.
template <class T, class Int>
struct SolveCall {
  const Int *m, *n, *size;
  BsrArrays<T, Int> a;
  T* x;
  const Int *ldx, *shift;
};

// One-based arrays go with right-hand sides by columns, each of which is solved by itself.
template <bool by_rows, bool one_based, class T, class Int>
void solve(const Int* lower, const Int* nonunit, const SolveCall<T, Int>& call) {
  const int64_t m = *call.m, n = *call.n, size = *call.size;
  if (m < 1 || size < 1 || n < 1) return;
  const Bsr<T> a = call.a.with_columns_from(first_column(one_based, *call.shift));
  const int64_t ldx = n == 1 ? 1 : *call.ldx;
  const auto sweep = [&](int64_t columns, int64_t step, T* x) {
    Sweep<T>{
        a, size, by_rows, by_rows == one_based, *lower != 0, *nonunit != 0, columns, step, x}(m);
  };
  if (!one_based) return sweep(n, ldx, call.x);
  for (int64_t j = 0; j < n; ++j) sweep(1, 1, call.x + j * ldx);
}

template <bool one_based, class T, class Int>
void divide_by_diagonal(const SolveCall<T, Int>& call) {
  const int64_t m = *call.m, size = *call.size;
  if (m < 1 || *call.n == 0 || size < 1) return;
  const Bsr<T> a = call.a.with_columns_from(first_column(one_based, *call.shift));
  const int64_t columns = one_based ? 1 : *call.n, step = columns == 1 ? 1 : *call.ldx;
  for (int64_t i = 0; i < m; ++i) {
    const T* const diagonal = find_diagonal(a, i, size);
    for (int64_t r = 0; r < size; ++r)
      divide(diagonal, size, r, columns, call.x + (i * size + r) * step);
  }
}

}  // namespace qel::spblas

#define QEL_BSR_GAUSS(name, by_rows, one_based, T, Int)                     \
  QEL_EXPORT void name(QEL_BSR_SOLVE(T, Int)) {                             \
    qel::spblas::solve<by_rows, one_based, T, Int>(                         \
        lower, nonunit, {m, n, lb, {val, col, ptrb, ptre}, x, ldx, shift}); \
  }
#define QEL_BSR_INVDIAG(name, one_based, T, Int)            \
  QEL_EXPORT void name(QEL_BSR_DIVIDE(T, Int)) {            \
    qel::spblas::divide_by_diagonal<one_based, T, Int>(     \
        {m, n, lb, {val, col, ptrb, ptre}, x, ldx, shift}); \
  }
#define QEL_BSR_SOLVES(build, Int, p, T)                           \
  QEL_BSR_GAUSS(build##p##bsr_gauss, true, true, T, Int)           \
  QEL_BSR_GAUSS(build##p##bsr_cspblas_gauss, true, false, T, Int)  \
  QEL_BSR_GAUSS(build##p##bsc_gauss, false, true, T, Int)          \
  QEL_BSR_GAUSS(build##p##bsc_cspblas_gauss, false, false, T, Int) \
  QEL_BSR_INVDIAG(build##p##bsr_invdiag, true, T, Int)             \
  QEL_BSR_INVDIAG(build##p##bsr_cspblas_invdiag, false, T, Int)
