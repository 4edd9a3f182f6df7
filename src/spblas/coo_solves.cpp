// Triangular solves with a coordinate matrix, in place, and division by its diagonal.
// Exports call solve_columns(), which sorts the entries by rows for solve_rows(), or
// divide_columns().

#include "core_api/memory.hpp"
#include "spblas/entries.hpp"

namespace qel::spblas {
namespace {

// Divides by one value. Complex quotients are x * conj(d) / |d|^2 in double precision: `c` divides,
// `z` multiplies by an inverse, with x and d scaled by a power of two so that all stays in range.
template <class T>
struct Divisor {
  T value;
  template <class V>
  V operator()(V x) const {
    return x / splat<V>(value);
  }
};
template <Complex T>
struct Divisor<T> {
  double re, im, square, inverse, scale = 1;
  Divisor(T value) : re(value.re), im(value.im) {
    // Only double precision needs scaling: squares of float values, even the largest near 1e77,
    // fit easily into a double.
    if constexpr (std::same_as<T, ComplexDouble>) {
      constexpr int64_t exponent = 0x7ff0000000000000, least = 0x0010000000000000;
      const int64_t size = __builtin_bit_cast(int64_t, std::max(std::abs(re), std::abs(im)));
      // The scale is a power of two whose exponent offsets that of the larger part, bringing it to
      // between 0.25 and 0.5. For d = 8 + 6i it is 1/32, giving 0.25 + 0.1875i. The lower bound
      // keeps the scale a normal number when d is huge.
      scale = __builtin_bit_cast(double, std::max(0x7fc0000000000000 - (size & exponent), least));
      re *= scale, im *= scale;
    }
    square = rounded(re * re) + rounded(im * im);
    inverse = 1 / square;
  }
  template <int N>
  Vec<ComplexDouble, N> operator()(Vec<ComplexDouble, N> x) const {
    using V = Vec<ComplexDouble, N>;
    // For x = 1 + 2i and d = 3 + 4i the two products are (3, 6) and (8, -4), which add up to x *
    // conj(d) = 11 + 2i; over the square 25 that is 0.44 + 0.08i.
    const V plus = splat<V>(ComplexDouble{re, re}), turned = splat<V>(ComplexDouble{im, -im});
    // x takes the same scale as d, so it cancels out: the product and the square both carry it
    // twice.
    if constexpr (std::same_as<T, ComplexDouble>) x.v *= scale;
    const V product{x.v * plus.v + swap_parts(x).v * turned.v};
    return {std::same_as<T, ComplexFloat> ? product.v / square : product.v * inverse};
  }
  template <int N>
  Vec<ComplexFloat, N> operator()(Vec<ComplexFloat, N> x) const {
    return in_double(x, *this);
  }
};

// A row's entries beside the diagonal, to be taken one after the other: in storage order for a
// lower triangle, from the last to the first for an upper one.
template <class T, class Int>
struct SortedRow {
  const T* value;
  const Int* column;
  // `i` is an index into the whole arrays, not into the row, and `step` is 1 or -1.
  int64_t count, i, step;
  T diagonal;
  // Returns the current index and then moves on. Nothing checks the end, so the caller must stop
  // after `count` calls.
  int64_t next() { return std::exchange(i, i + step); }
};

// The triangle as rows, with the last diagonal entry of each.
template <class T, class Int>
struct SortedRows {
  core::Work<T> value, diagonal;
  core::Work<Int> column, start;
  bool upper;
  SortedRows(const TriangleRule& t, const Coo<T, Int>& a)
      : value(a.count, 128),
        diagonal(t.m, 128),
        column(a.count, 128),
        start(t.m + 1, 128),
        upper(t.upper) {
    // A failed allocation leaves the object false and its buffers untouched; solve_columns() then
    // takes the way without memory.
    if (!*this) return;
    // A row with no stored diagonal entry thus divides by zero instead of by whatever the memory
    // held.
    std::fill_n(diagonal.data, t.m, T{});
    const OneTriangle beside{upper, true};
    sort_into_groups(
        t.m, 0, start.data,
        [&](const auto& take) {
          for (int64_t i = 0; i < a.count; ++i) {
            const Int r = a.row[i], c = a.column[i];
            // Entries of the other triangle are dropped, and a repeated diagonal entry replaces
            // the one before it. The unsigned comparison rejects rows on both sides of the range
            // at once: with base 1, row 0 gives -1, which turns into a huge number.
            if (beside(r)(c))
              take(r - t.base, i);
            else if (r == c && !t.unit && uint64_t(r - t.base) < uint64_t(t.m))
              diagonal.data[r - t.base] = a.value[i];
          }
        },
        [&](int64_t to, int64_t i) { value.data[to] = a.value[i], column.data[to] = a.column[i]; });
  }
  explicit operator bool() const {
    return value.data && diagonal.data && column.data && start.data;
  }
  SortedRow<T, Int> operator[](int64_t r) const {
    const int64_t from = start.data[r], to = start.data[r + 1];
    // With start = {0, 2, 3}, row 0 has the entries 0 and 1: an upper triangle begins at 1 and
    // steps down, a lower one begins at 0 and steps up.
    return {value.data,     column.data,     to - from, upper ? to - 1 : from,
            upper ? -1 : 1, diagonal.data[r]};
  }
};

// The same without memory: each row looks for its entries among all of them.
template <class T, class Int>
struct ScatteredRow : SortedRow<T, Int> {
  const Int* row;
  Int own;
  Side<Int> beside;
  // Hides the inherited next() and skips entries that do not belong to the row. The loop ends only
  // at a match, so asking for more than `count` entries would run off the list.
  int64_t next() {
    for (;;)
      if (const int64_t i = SortedRow<T, Int>::next(); row[i] == own && beside(this->column[i]))
        return i;
  }
};
template <class T, class Int>
struct ScatteredRows {
  TriangleRule t;
  Coo<T, Int> a;
  // Every call scans the whole list, so a solve costs about m times the number of entries for each
  // panel.
  ScatteredRow<T, Int> operator[](int64_t r) const {
    const Int own = r + t.base;
    const Side<Int> beside(t.upper, own, false);
    SortedRow<T, Int> found{a.value, a.column, 0, t.upper ? a.count - 1 : 0, t.upper ? -1 : 1, T{}};
    for (int64_t i = 0; i < a.count; ++i) {
      if (a.row[i] != own) continue;
      found.count += beside(a.column[i]);
      // The last diagonal entry wins, just as in SortedRows, so that the result does not depend on
      // which of the two is used.
      if (a.column[i] == own) found.diagonal = a.value[i];
    }
    return {found, a.row, own, beside};
  }
};

// x(r) := (x(r) - sum) / diagonal. Whole groups of four entries go to four sums in turn.
template <int count, class Rows, class X>
[[gnu::noinline, gnu::flatten]] void solve_rows(const TriangleRule& t, const Rows& rows, X x) {
  using Part = typename X::Part;
  using V = Held<Part>;
  for (int64_t k = 0; k < t.m; ++k) {
    // Each row needs the unknowns solved before it, so an upper triangle runs from the last row
    // up: for m = 3 the order is 2, 1, 0.
    const int64_t r = t.upper ? t.m - 1 - k : k;
    auto row = rows[r];
    V sums[4][count] = {};
    const auto add = [&](auto fused, V* sum) {
      // The entry is taken once and used for all columns of the panel; calling next() per column
      // would skip entries.
      const int64_t i = row.next();
      const V stored = everywhere<Part>(row.value + i),
              value = t.conjugated ? conj(stored) : stored;
      EACH(p, count) sum[p] = add_product<fused>(sum[p], held<Part>(x.at(row.column[i], p)), value);
    };
    // With 7 entries the first four go to one sum each, fused; the sums are then joined into the
    // first, and the other three are added there unfused. Another order would change the rounding.
    int64_t left = row.count;
    for (; left >= 4; left -= 4)
      EACH(g, 4) add(std::true_type{}, sums[g]);
    EACH(p, count) sums[0][p] = ((sums[0][p] + sums[1][p]) + sums[2][p]) + sums[3][p];
    for (; left > 0; --left) add(std::false_type{}, sums[0]);
    // A unit diagonal ignores any stored value. The one also keeps Divisor from working with the
    // zero that an empty diagonal leaves.
    if (t.unit) row.diagonal = {1};
    const Divisor divided{t.conjugated ? conj(row.diagonal) : row.diagonal};
    EACH(p, count) {
      auto* const target = x.at(r + t.base, p);
      const V rest = held<Part>(target) - sums[0][p];
      put<Part>(target, t.unit ? rest : divided(rest));
    }
  }
}

template <bool by_columns, class T, class Int>
[[gnu::noinline]] void solve_columns(const TriangleRule& t, const Coo<T, Int>& a, Range columns,
                                     Operand<T> b) {
  if (t.m < 1 || columns.end <= columns.begin) return;
  // Sorting is done once and serves all panels.
  const SortedRows<T, Int> sorted(t, a);
  b = b.counted_from(t.base, by_columns);
  // The solve works in place, so b is both operands. The entry range {0, 1} is a dummy that gives
  // one pass per panel, since the rows must be solved in order over the full triangle.
  for_panels<by_columns, 4, false>({0, 1}, columns, b, b, [&](auto count, Range, auto, auto x) {
    if (sorted)
      solve_rows<count>(t, sorted, x);
    else
      solve_rows<count>(t, ScatteredRows<T, Int>{t, a}, x);
  });
}

// Every diagonal entry divides in its turn.
template <bool by_columns, class T, class Int>
[[gnu::noinline]] void divide_columns(int base, bool conjugated, const Coo<T, Int>& a,
                                      Range columns, Operand<T> b) {
  b = b.counted_from(base, by_columns);
  for_panels<by_columns, 4, false>({0, 1}, columns, b, b, [&](auto count, Range, auto, auto x) {
    using Part = typename decltype(x)::Part;
    constexpr int parts = count;
    for (int64_t i = 0; i < a.count; ++i) {
      // Rows without a stored diagonal entry keep their values.
      if (a.row[i] != a.column[i]) continue;
      // Unlike in the triangular solve, repeated entries all count: 2 and 4 stored for one row
      // turn 8 into 1.
      const Divisor divided{conjugated ? conj(a.value[i]) : a.value[i]};
      EACH(p, parts) put<Part>(x.at(a.row[i], p), divided(held<Part>(x.at(a.row[i], p))));
    }
  });
}

}  // namespace
}  // namespace qel::spblas

// A vector is passed as column 0 of a matrix, so its leading dimension is never needed and may be
// 0.
#define SVOUT(name, build, Int, p, T)                                                      \
  QEL_EXPORT void build##p##coo##name##__svout_seq(QEL_COO_SVOUT_SEQ(T, Int)) {            \
    constexpr auto v = qel::spblas::variant(#name);                                        \
    qel::spblas::solve_columns<true, T, Int>(qel::spblas::triangle_rule(v, *m),            \
                                             {val, rowind, colind, *nnz}, {0, 1}, {x, 0}); \
  }
// Columns count from one with both ends included. Each call sorts the entries anew for its own
// columns.
#define SMOUT(name, build, Int, p, T)                                                          \
  QEL_EXPORT void build##p##coo##name##__smout_par(QEL_COO_SMOUT_PAR(T, Int)) {                \
    constexpr auto v = qel::spblas::variant(#name);                                            \
    qel::spblas::solve_columns<v.by_columns, T, Int>(qel::spblas::triangle_rule(v, *m),        \
                                                     {val, rowind, colind, *nnz},              \
                                                     {int64_t{*first} - 1, *last}, {b, *ldb}); \
  }
// m is not needed, since the loop runs over the entries and not over the rows.
#define SVOUT_DIAGONAL(name, build, Int, p, T)                                              \
  QEL_EXPORT void build##p##coo##name##__svout_seq(QEL_COO_SVOUT_SEQ(T, Int)) {             \
    constexpr auto v = qel::spblas::variant(#name);                                         \
    (void)m;                                                                                \
    qel::spblas::divide_columns<true, T, Int>(v.base, qel::is_conjugated(v.op),             \
                                              {val, rowind, colind, *nnz}, {0, 1}, {x, 0}); \
  }
#define SMOUT_DIAGONAL(name, build, Int, p, T)                                                  \
  QEL_EXPORT void build##p##coo##name##__smout_par(QEL_COO_SMOUT_PAR(T, Int)) {                 \
    constexpr auto v = qel::spblas::variant(#name);                                             \
    (void)m;                                                                                    \
    qel::spblas::divide_columns<v.by_columns, T, Int>(v.base, qel::is_conjugated(v.op),         \
                                                      {val, rowind, colind, *nnz},              \
                                                      {int64_t{*first} - 1, *last}, {b, *ldb}); \
  }
#define ALL(...)                                      \
  QEL_SPBLAS_TRIANGLES(SVOUT, nt, __VA_ARGS__)        \
  QEL_SPBLAS_TRIANGLES(SMOUT, nt, __VA_ARGS__)        \
  QEL_SPBLAS_TRIANGLES(SMOUT, st, __VA_ARGS__)        \
  QEL_SPBLAS_BASES(SVOUT_DIAGONAL, nd_n, __VA_ARGS__) \
  QEL_SPBLAS_BASES(SMOUT_DIAGONAL, nd_n, __VA_ARGS__)
// The st solves for many columns are in ALL, but those for one vector are only here, so moving a
// line between the lists changes which symbols the real types export.
#define COMPLEX(...)                                  \
  QEL_SPBLAS_TRIANGLES(SVOUT, st, __VA_ARGS__)        \
  QEL_SPBLAS_BASES(SVOUT_DIAGONAL, sd_n, __VA_ARGS__) \
  QEL_SPBLAS_BASES(SMOUT_DIAGONAL, sd_n, __VA_ARGS__)
QEL_SPBLAS_SDCZ(ALL)
QEL_SPBLAS_CZ(COMPLEX)
