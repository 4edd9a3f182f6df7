#pragma once

// y += alpha * op(A) * x for matrices of small dense blocks: one vector or a dense matrix. Each
// precision and layout has a file of its own, as the tiles take the compiler long.
//
// Exports call multiply_dense() or multiply_symmetric(), which decode what the blocks are used for;
// BlockProduct of bsr.hpp goes through them, and block.hpp has the tiles. General matrices with one
// vector have a loop of their own, multiply_in_strips().

#include "spblas/bsr/bsr.hpp"

namespace qel::spblas {
template <Width columns, bool by_columns, class T>
void multiply(const BlockUse& use, const Bsr<T>& a, int64_t first, int64_t last, int64_t b,
              int64_t n, T alpha, const Dense<const T>& x, const Dense<T>& y) {
  if (b < 1 || n < 1) return;
  with_size(b, [&](auto size) {
    BlockProduct<columns, by_columns, T, decltype(size)>{use, a, size, n, alpha, x, y}(first, last);
  });
}

// C += alpha * D * B, D being the diagonals of the diagonal blocks or, for any other code, ones.
template <class T>
[[gnu::noinline]] void multiply_diagonal(bool stored, const Bsr<T>& a, int64_t m, int64_t b,
                                         int64_t n, T alpha, const Dense<const T>& x,
                                         const Dense<T>& y) {
  const auto add = [&](int64_t r, auto term) {
    for (int64_t j = 0; j < n; ++j) y(r, j) = term(y(r, j), x(r, j));
  };
  if (!stored) {
    for (int64_t r = 0; r < m * b; ++r)
      add(r, [&](T old, T factor) { return add_scaled(old, factor, alpha); });
    return;
  }
  for (int64_t i = 0; i < m; ++i)
    for (int64_t p = a.begin(i), end = a.end(i); p < end; ++p)
      for (int64_t r = 0; r < b && a.column(p) == i; ++r) {
        const T d = scaled(a.block(p, b).at[r * (b + 1)], alpha);
        add(i * b + r, [&](T old, T factor) {
          return n == 1 ? add_product<true>(old, factor, d) : add_scaled(old, factor, d);
        });
      }
}

// C += alpha * A * B for a matrix given by a triangle, where rows of C share memory. Tiles would
// bring back what one row had before another one changed it, so every term goes there by itself, in
// the order of the elements; the diagonal ends its line.
template <bool by_columns, class T>
[[gnu::noinline]] void multiply_in_turn(const BlockUse& use, const Bsr<T>& a, int64_t m, int64_t b,
                                        int64_t n, T alpha, const Dense<const T>& x,
                                        const Dense<T>& y) {
  const T minus = use.negated ? -alpha : alpha;
  const auto add = [&](int64_t r, int64_t c, int64_t j, T element, bool conjugated, T factor) {
    y(r, j) = add_scaled(y(r, j), x(c, j), scaled(conjugated ? conj(element) : element, factor));
  };
  // The term of the element at (r, c), and that of its mirror.
  const auto add_own = [&](int64_t r, int64_t c, int64_t j, T element) {
    add(r, c, j, element, r == c ? use.conj_diagonal : use.conj_own, alpha);
  };
  const auto add_mirror = [&](int64_t r, int64_t c, int64_t j, T element) {
    add(c, r, j, element, use.conj_mirrored, minus);
  };
  for (int64_t i = 0; i < m; ++i)
    for (int64_t p = a.begin(i), end = a.end(i); p < end; ++p) {
      const int64_t column = a.column(p);
      const auto visit = [&](const auto& take) {  // take(row, column, dense column, element)
        for (int64_t line = 0; line < b; ++line)
          for (int64_t k = 0; k < b; ++k) {
            const int64_t place = column == i ? (line + 1 + k) % b : k;
            const int64_t r = i * b + (by_columns ? place : line),
                          c = column * b + (by_columns ? line : place);
            if (r == c ? use.diagonal == MainDiagonal::stored : use.lower == (c < r))
              for (int64_t j = 0; j < n; ++j) take(r, c, j, a.block(p, b).at[line * b + place]);
          }
      };
      if (column != i) {
        visit(add_own);
        visit(add_mirror);
      } else {
        visit([&](int64_t r, int64_t c, int64_t j, T element) {
          add_own(r, c, j, element);
          if (r != c) add_mirror(r, c, j, element);
        });
      }
    }
}

struct Codes {
  int64_t op, fill, diag;
};

// A call with dense operands. Which of the arguments are read depends on the kind of matrix.
template <class T, class Int>
struct ProductCall {
  const Int *m, *n, *size;
  const T* alpha;
  BsrArrays<T, Int> a;
  const T* b;
  const Int* ldb;
  T* c;
  const Int *ldc, *shift;
};

// One-based triangular, anti-symmetric and diagonal products handle one dense column; one column is
// a contiguous vector, but not in one-based general products.
template <bool by_columns, class T, class Int>
void multiply_dense(Shape shape, Codes codes, const ProductCall<T, Int>& call) {
  using enum Shape;
  const bool general_by_columns = by_columns && shape == general;
  const bool has_op = shape == general || shape == symmetric || shape == hermitian;
  if (has_op && (codes.op < 0 || codes.op > 2)) {
    if (!general_by_columns) return;
    codes.op = 2;
  }
  const int64_t m = *call.m, size = *call.size;
  if (m < 1 || size < 1) return;
  const int64_t columns = by_columns && (shape == triangular || !has_op) ? 1 : *call.n;
  if (columns < 1) return;
  const bool vector = columns == 1 && !general_by_columns;
  const auto dense = [=](auto* at, const Int* ld) {
    const int64_t step = vector ? 1 : *ld;
    return Dense<std::remove_pointer_t<decltype(at)>>{at, by_columns ? 1 : step,
                                                      by_columns ? step : 1};
  };
  const Dense<const T> x = dense(call.b, call.ldb);
  const Dense<T> y = dense(call.c, call.ldc);
  const Bsr<T> a = call.a.with_columns_from(first_column(by_columns, *call.shift));
  if (shape == diagonal)
    return multiply_diagonal(codes.diag == 1, a, m, size, columns, *call.alpha, x, y);
  const BlockUse use = block_use(shape, codes.op, codes.fill, codes.diag);
  if (use.own && use.mirrored && columns > 1 &&
      std::abs(int64_t{*call.ldc}) < (by_columns ? m * size : columns))
    return multiply_in_turn<by_columns>(use, a, m, size, columns, *call.alpha, x, y);
  const auto run = columns == 1         ? multiply<Width::one, by_columns, T>
                   : general_by_columns ? multiply<Width::each, by_columns, T>
                                        : multiply<Width::several, by_columns, T>;
  run(use, a, 0, m, size, columns, *call.alpha, x, y);
}

// y += alpha * A * x for block rows first to last, from 0, of a symmetric matrix. Upper products
// take x and y from the first row on.
template <bool by_columns, bool upper, class T>
void multiply_symmetric(const Bsr<T>& a, int64_t first, int64_t last, int64_t size, T alpha,
                        const T* x, T* y) {
  const int64_t skipped = upper ? first * size : 0;
  multiply<Width::one, by_columns>(block_use(Shape::symmetric, 0, !upper, 1), a, first, last, size,
                                   1, alpha, Dense<const T>{x - skipped, 1, 1},
                                   Dense<T>{y - skipped, 1, 1});
}

// y := beta * y + alpha * A * x for block rows first to last, from 0.
template <bool by_columns, class T, class Size>
[[gnu::noinline, gnu::noclone]] void multiply_in_strips(const Bsr<T>& a, int64_t first,
                                                        int64_t last, Size b, T alpha, const T* x,
                                                        T beta, T* y) {
  using S = Strip<T, Size>;
  using V = typename S::V;
  constexpr bool totals = has_totals(constant_size<Size>);
  constexpr bool fused = !by_columns || !std::same_as<T, double>;
  const V factor = splat<V>(alpha), old = splat<V>(beta);
  const bool overwrite = is_zero(beta);
  const auto strip = [&](int64_t i, auto r) __attribute__((always_inline)) {
    T* const to = y + i * b + r;
    V was[1][S::regs] = {}, sum[1][S::regs] = {};
    if (!overwrite) load_rows(to, 0, b - r, was);
    if (!totals && !overwrite)
      EACH(g, S::regs) sum[0][g] = scaled(was[0][g], old);
    for (int64_t p = a.begin(i), end = a.end(i); p < end; ++p) {
      const auto block = a.block(p, b);
      const Dense<const T> from{x + a.column(p) * b, 1, 1};
      fetch_ahead(block);
      if constexpr (totals) {
        V total[1][S::regs];
        multiply_block<by_columns, fused>(block, r, from, total);
        EACH(g, S::regs) sum[0][g] = sum[0][g] + total[0][g];
      } else {
        add_block<fused ? term(false, constant_size<Size>, by_columns) : Term::operand_rounded,
                  by_columns>(block, r, from, factor, sum);
      }
    }
    if constexpr (totals)
      EACH(g, S::regs) {
        const V product = scaled(sum[0][g], factor);
        sum[0][g] = overwrite ? product
                    : fused   ? add_scaled(product, was[0][g], old)
                              : add_product<false>(product, was[0][g], old);
      }
    store_rows(to, 0, b - r, sum);
  };
  for (int64_t i = first; i < last; ++i)
    for_rows_of<S::rows>(
        b, [&](auto r) __attribute__((always_inline)) { strip(i, r); });
}
template <bool by_columns, class T>
void multiply_general(const Bsr<T>& a, int64_t first, int64_t last, int64_t size, T alpha,
                      const T* x, T beta, T* y) {
  with_size(size,
            [&](auto b) { multiply_in_strips<by_columns>(a, first, last, b, alpha, x, beta, y); });
}

}  // namespace qel::spblas

#define QEL_BSR_GENERAL(name, build, Int, p, T)                                                    \
  QEL_EXPORT void build##p##bsr##name##__gemvout_par(QEL_BSR_GEMVOUT_PAR(T, Int)) {                \
    constexpr auto v = qel::spblas::variant(#name);                                                \
    if (*last < *first || *lb < 1) return;                                                         \
    const qel::spblas::BsrArrays<T, Int> a{val, col, ptrb, ptre};                                  \
    qel::spblas::multiply_general<v.by_columns, T>(a.with_columns_from(v.base), *first - 1, *last, \
                                                   *lb, *alpha, x, *beta, y);                      \
  }
#define QEL_BSR_SYMMETRIC(name, build, Int, p, T)                               \
  QEL_EXPORT void build##p##bsr##name##__mvout_par(QEL_BSR_MVOUT_PAR(T, Int)) { \
    constexpr auto v = qel::spblas::variant(#name);                             \
    if (*last < *first) return;                                                 \
    const qel::spblas::BsrArrays<T, Int> a{val, col, ptrb, ptre};               \
    qel::spblas::multiply_symmetric<v.by_columns, v.upper, T>(                  \
        a.with_columns_from(v.base), *first - 1, *last, *lb, *alpha, x, y);     \
  }
// A kind of matrix takes one of the codes, which has the name of its member, or all three.
#define QEL_BSRMM_BY_CODE(name, shape, code, by_columns, T, Int)           \
  QEL_EXPORT void name(const Int* code, QEL_BSRMM(T, Int)) {               \
    qel::spblas::multiply_dense<by_columns, T, Int>(                       \
        qel::spblas::Shape::shape, {.code = *code},                        \
        {m, n, lb, alpha, {val, col, ptrb, ptre}, b, ldb, c, ldc, shift}); \
  }
#define QEL_BSRMM_BY_CODES(name, shape, by_columns, T, Int)                                  \
  QEL_EXPORT void name(const Int* op, const Int* fill, const Int* diag, QEL_BSRMM(T, Int)) { \
    qel::spblas::multiply_dense<by_columns, T, Int>(                                         \
        qel::spblas::Shape::shape, {*op, *fill, *diag},                                      \
        {m, n, lb, alpha, {val, col, ptrb, ptre}, b, ldb, c, ldc, shift});                   \
  }

// Zero-based arrays go with blocks and dense matrices by rows, one-based ones with columns.
#define QEL_BSR_BY_ROWS(build, Int, p, T)                                              \
  QEL_BSR_GENERAL(0ng__c, build, Int, p, T)                                            \
  QEL_BSR_SYMMETRIC(0nslnc, build, Int, p, T)                                          \
  QEL_BSR_SYMMETRIC(0nsunc, build, Int, p, T)                                          \
  QEL_BSRMM_BY_CODE(build##cspblas_##p##bsrmmgen, general, op, false, T, Int)          \
  QEL_BSRMM_BY_CODE(build##cspblas_##p##bsrmmskew, antisymmetric, fill, false, T, Int) \
  QEL_BSRMM_BY_CODE(build##cspblas_##p##bsrmmdiag, diagonal, diag, false, T, Int)      \
  QEL_BSRMM_BY_CODES(build##cspblas_##p##bsrmmsym, symmetric, false, T, Int)           \
  QEL_BSRMM_BY_CODES(build##cspblas_##p##bsrmmtr, triangular, false, T, Int)
#define QEL_BSR_BY_COLUMNS(build, Int, p, T)                                \
  QEL_BSR_GENERAL(1ng__f, build, Int, p, T)                                 \
  QEL_BSR_SYMMETRIC(1nslnf, build, Int, p, T)                               \
  QEL_BSR_SYMMETRIC(1nsunf, build, Int, p, T)                               \
  QEL_BSRMM_BY_CODE(build##p##bsrmmgen, general, op, true, T, Int)          \
  QEL_BSRMM_BY_CODE(build##p##bsrmmskew, antisymmetric, fill, true, T, Int) \
  QEL_BSRMM_BY_CODE(build##p##bsrmmdiag, diagonal, diag, true, T, Int)      \
  QEL_BSRMM_BY_CODES(build##p##bsrmmsym, symmetric, true, T, Int)           \
  QEL_BSRMM_BY_CODES(build##p##bsrmmtr, triangular, true, T, Int)
#define QEL_BSR_COMPLEX_BY_ROWS(build, Int, p, T) \
  QEL_BSR_BY_ROWS(build, Int, p, T)               \
  QEL_BSRMM_BY_CODES(build##cspblas_##p##bsrmmher, hermitian, false, T, Int)
#define QEL_BSR_COMPLEX_BY_COLUMNS(build, Int, p, T) \
  QEL_BSR_BY_COLUMNS(build, Int, p, T)               \
  QEL_BSRMM_BY_CODES(build##p##bsrmmher, hermitian, true, T, Int)
