#pragma once

// x := op(A) * x for a triangular matrix.

#include "blas/level2/column_sums.hpp"
#include "blas/level2/diagonal.hpp"
#include "blas/level2/gemv.hpp"

namespace qel {

namespace detail {

// What depends on the increment of x, beside the triangle and the diagonal: only orders of
// additions.
struct TriangleKind {
  bool upper, transposed, unit_diagonal, unit_stride;
};

// An element of the product within a group of columns: the diagonal a[0] * x[0] and further terms,
// the nearest first, four in all at the most.
template <std::floating_point T>
[[gnu::always_inline]] inline T sum_of_triangle(TriangleKind kind, int terms, const T* a,
                                                const T* x) {
  const auto product = [&](int k) { return x[k] * a[k]; };
  const bool plain_upper = !kind.transposed && kind.upper && kind.unit_stride;
  if (kind.unit_diagonal) {
    const bool fuse = !kind.transposed && (terms < 4 || plain_upper);
    T sum = x[0];
#pragma GCC unroll 4
    for (int k = 1; k < terms; ++k) sum = fuse ? fma(x[k], a[k], sum) : sum + product(k);
    return sum;
  }
  if (terms == 1) return product(0);
  if (terms == 4 && plain_upper) return fma(x[1], a[1], product(2)) + fma(x[0], a[0], product(3));
  const T nearest = fma(x[0], a[0], product(1));
  if (terms == 4) return nearest + (product(2) + product(3));
  if (terms == 2) return nearest;
  return kind.transposed ? nearest + product(2) : fma(x[2], a[2], nearest);
}
template <Complex T>
[[gnu::always_inline]] inline T sum_of_triangle(TriangleKind kind, int terms, const T* a,
                                                const T* x) {
  const T diagonal = kind.unit_diagonal ? x[0] : mul(a[0], x[0]);
  const bool diagonal_last =
      terms == 4 && !kind.transposed &&
      (kind.upper ? kind.unit_diagonal : !kind.unit_diagonal || !kind.unit_stride);
  T sum = diagonal_last ? mul(a[1], x[1]) : diagonal;
#pragma GCC unroll 4
  for (int k = diagonal_last ? 2 : 1; k < terms; ++k) sum += mul(a[k], x[k]);
  return diagonal_last ? sum + diagonal : sum;
}

// How the rows beside a group of columns are summed.
template <class T, int C>
constexpr SumPlan rows_of_group() {
  constexpr int width = Vec<T>::lanes;
  if (Complex<T>) return C == 1 ? SumPlan{} : plan({.lanes = width});
  if constexpr (!Complex<T>)
    if (C == 1) return ColumnSums<T>::strided;
  return plan({.lanes = width, .fused = fused}, Rest(std::same_as<T, double>));
}

template <int C, bool conjugated, class T>
void multiply_group(TriangleKind kind, int64_t n, int64_t first, const T* a, int64_t lda, T* x) {
  const bool ascending = kind.upper != kind.transposed;
  const ColumnGroup<C, T> group(ascending, first, a, lda);
  T old[C], sums[C];
  for (int k = 0; k < C; ++k) old[k] = x[group.at[k]];
  // In steps that the compiler knows, else the elements meet in memory.
  unrolled<C>([&]<int k>(Constant<k>) {
    T element[C] = {};
#pragma GCC unroll 4
    for (int i = k; i < C; ++i)
      if (i > k || !kind.unit_diagonal) {
        element[i - k] = kind.transposed ? group(i, k) : group(k, i);
        if (conjugated) element[i - k] = conj(element[i - k]);
      }
    sums[k] = sum_of_triangle(kind, C - k, element, old + k);
  });

  const auto [begin, rows] =
      Beside(kind.upper ? Uplo::upper : Uplo::lower, n, std::min(group.at[0], group.at[C - 1]), C);
  if (kind.transposed) {
    lane_sums<rows_of_group<T, C>()>(rows, sums, [&, begin = begin]<class V>(int64_t i, int k) {
      return factors<vector_leads, conjugated, V>(group.column[k], x, begin + i);
    });
  } else {
    in_rows(x, begin, begin + rows, [&]<class V>(int64_t i) {
      const auto element = [&](int k) { return load_factor<V>(group.column[k] + i); };
      const auto factor = [&](int k) { return splat<V>(old[k]); };
      V sum = load<V>(x + i);
      if constexpr (!Complex<T> && C == 4) {
        constexpr int width = lanes<V>;
        if (width < 4 || !kind.unit_stride) {  // rows taken singly
          sum = fma(factor(0), element(0), fma(factor(2), element(2), sum)) +
                fma(factor(1), element(1), factor(3) * element(3));
          return store(x + i, sum);
        }
      }
      EACH(k, C) sum = add_product<true>(sum, element(k), factor(k));
      store(x + i, sum);
    });
  }
  for (int k = 0; k < C; ++k) x[group.at[k]] = sums[k];
}

// Groups of four columns; those that are left over are the first of an upper and the last of a
// lower triangle.
template <bool conjugated, class T>
void multiply_diagonal_block(TriangleKind kind, int64_t n, const T* a, int64_t lda, T* x) {
  const bool ascending = kind.upper != kind.transposed;
  const int64_t left = n % 4;
  for (int64_t done = 0; done < n;) {
    const int64_t first = ascending ? done : n - 1 - done;
    const bool alone = kind.transposed ? done >= n - left : done < left;
    if (alone || (!Complex<T> && kind.transposed && !kind.unit_stride))
      multiply_group<1, conjugated>(kind, n, first, a, lda, x), done += 1;
    else
      multiply_group<4, conjugated>(kind, n, first, a, lda, x), done += 4;
  }
}

}  // namespace detail

// k of the n elements that the triangle reaches: the first ones for a plain upper and a transposed
// lower triangle, else the last. x holds them; `source` has all n as they were, and may be x itself
// when k = n. Both are logical elements 0. `a` begins with the rows (transposed: columns) of the k.
template <class T>
void trmv_part(Uplo uplo, Op op, Diag diag, int64_t n, const T* a, int64_t lda, T* x, int64_t incx,
               int64_t k, const T* source, int64_t inc_source) {
  constexpr int block = std::same_as<T, double> || std::same_as<T, ComplexFloat> ? 64 : 32;
  const bool plain = op == Op::none, upper = uplo == Uplo::upper, from_top = upper == plain;
  const int64_t others = n - k, own = from_top ? 0 : others;
  // A rectangle at (i, j) of `a` adds to x from `to` on what it makes of the source.
  const auto add = [&](int64_t i, int64_t j, int64_t rows, int64_t columns, int64_t to) {
    const int64_t in = plain ? columns : rows, out = plain ? rows : columns;
    gemv(op, rows, columns, T{1}, a + i + j * lda, lda,
         passed(source + (plain ? j : i) * inc_source, in, inc_source), inc_source, T{1},
         passed(x + to * incx, out, incx), incx);
  };
  const detail::TriangleKind kind{upper, !plain, diag == Diag::unit, incx == 1};
  const int64_t row = plain ? 0 : own, column = plain ? own : 0;  // where the triangle begins

  along_diagonal(from_top, k, block, [&](int64_t s, int64_t size) {
    const Beside beside(uplo, k, s, size);
    const auto add_rectangle = [&] {
      if (beside.rows > 0)
        add(row + beside.begin, column + s, beside.rows, size, plain ? beside.begin : s);
    };
    if (plain) add_rectangle();
    on_contiguous<block>(size, x + s * incx, incx, [&](T* piece) {
      const auto multiply = op == Op::conjugate_transpose
                                ? detail::multiply_diagonal_block<Complex<T>, T>
                                : detail::multiply_diagonal_block<false, T>;
      multiply(kind, size, a + row + s + (column + s) * lda, lda, piece);
    });
    if (!plain) add_rectangle();
  });

  const int64_t rest = from_top ? k : 0;
  if (others > 0) {
    if (plain)
      add(0, rest, k, others, 0);
    else
      add(rest, 0, others, k, 0);
  }
}

template <class T>
void trmv(Uplo uplo, Op op, Diag diag, int64_t n, const T* a, int64_t lda, T* x, int64_t incx) {
  if (n <= 0) return;
  x = start(x, n, incx);
  trmv_part(uplo, op, diag, n, a, lda, x, incx, n, x, incx);
}

}  // namespace qel
