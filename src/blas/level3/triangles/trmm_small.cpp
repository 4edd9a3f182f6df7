#include "blas/level3/triangles/trmm_small.hpp"

#include <algorithm>
#include <array>

#include "base/export.hpp"
#include "blas/scale.hpp"
#include "simd/columns.hpp"

namespace qel {
namespace {

constexpr int max_order = largest_small_triangle;

// A line is a row of B on the right side and a column on the left. Both are multiplied from the
// left by one triangle M: op(A), or its transpose on the right side. `plain` is a unit diagonal
// without alpha, where the old element stands for its own term.
struct Shape {
  int order;
  bool lower, plain;
  Side side;
};

// The terms of a new element are added in ascending order, the first as a rounded product, the
// others by fmas; a plain one starts from the old element. On the left side some rows differ:
struct RowOrder {
  unsigned separate;  // bit p: term p is a rounded product that is then added
  bool exchanged;     // the first two terms change places
  bool old_last;      // the old element is added at the end
};

// A word for each row of a triangle, the last ones left out if nothing differs. Its digits are the
// separate terms, x means exchanged, o old_last, and - none of it.
struct RowOrders {
  bool lower, plain;
  int order;
  const char* rows;
};
template <class T>
constexpr RowOrders row_orders[] = {
    {false, false, 7, "3 x3 3 - - x"},
    {false, false, 8, "3 x3 3 - - x"},
    {false, false, 9, "3 x3 3 - 7 x7 7"},
    {false, false, 10, "3 x3 3 - 7 x7 7"},
    {false, true, 9, "45 45 45 45 8 8 78 8"},
    {false, true, 10, "45 45 45 45 - 9 9 89 9"},
    {true, false, 9, "- - - - 1 2 3"},
    {true, false, 10, "- - - - 1 2 3"},
    {true, true, 4, "- o o"},
    {true, true, 5, "- o 1o 2o 3o"},
    {true, true, 6, "- - - o o"},
    {true, true, 7, "- - - o 1o 2o 3o"},
    {true, true, 8, "- - - - o 1o 2o 3o"},
    {true, true, 9, "- - - - - o 1o 2o 3o"},
    {true, true, 10, "- - - - - o 1o 2o 3o"},
};
template <>
constexpr RowOrders row_orders<float>[] = {
    {false, false, 6, "3 3 3"},
    {false, false, 7, "3 3 3"},
    {false, false, 8, "37 37 37 7 7 x7 7"},
    {false, false, 9, "37 37 37 7 7 x7 7"},
    {false, false, 10, "37 37 37 7 7 x7 7"},
    {false, true, 9, "45 45 45 5"},
    {false, true, 10, "45 45 45 5"},
    {true, false, 6, "- - - 1 2 3"},
    {true, false, 7, "- - 1 12 23 3 4"},
    {true, false, 8, "- 1 2 x3 4 15 26 37"},
    {true, false, 9, "- 1 2 3 4 15 26 37"},
    {true, false, 10, "- 1 2 3 4 15 26 37"},
    {true, true, 4, "- o o"},
    {true, true, 5, "- o 1o 2o 3o"},
    {true, true, 6, "- - o 1o 2o 3o"},
    {true, true, 7, "- - o 1o 2o 3o"},
    {true, true, 8, "- - o 1o 2o 3o o o"},
    {true, true, 9, "- o 1o 2o 3o 4o 15o 26o 37o"},
    {true, true, 10, "- o 1o 2o 3o 4o 15o 26o 37o"},
};

template <class T>
constexpr RowOrder row_order(Shape s, int row) {
  RowOrder found{};
  for (const RowOrders& orders : row_orders<T>) {
    if (s.side == Side::right || orders.order != s.order || orders.lower != s.lower ||
        orders.plain != s.plain)
      continue;
    for (const char* c = orders.rows; *c && row >= 0; ++c) {
      if (*c == ' ') --row;
      if (row != 0) continue;
      if ('0' <= *c && *c <= '9') found.separate |= 1u << (*c - '0');
      found.exchanged |= *c == 'x', found.old_last |= *c == 'o';
    }
  }
  return found;
}

// Row `row` of M times the line x; V holds one element of several lines.
template <RowOrder order, Shape s, class T, class V>
[[gnu::always_inline]] inline V new_element(int row, const T* m, const V* x) {
  const int first = s.lower ? 0 : row + s.plain, end = s.lower ? row + !s.plain : s.order;
  const bool from_old = s.plain && !order.old_last;
  V sum = x[row];
#pragma GCC unroll 10
  for (int term = first; term < end; ++term) {
    const int p = order.exchanged && term < first + 2 ? 2 * first + 1 - term : term;
    const V factor = splat<V>(m[p]);
    if (term == first && !from_old)
      sum = factor * x[p];
    else if (order.separate >> p & 1)
      sum = sum + factor * x[p];
    else
      sum = fma(factor, x[p], sum);
  }
  return order.old_last ? sum + x[row] : sum;
}

// Order 3 on the left side, plain and lower: the first of every four columns, and all after the
// last whole four, add the old element last.
template <class V>
inline auto lead_columns(int64_t column, int64_t columns) {
  typename V::Native lead;
  for (int i = 0; i < V::lanes; ++i)
    lead[i] = (column + i) % 4 == 0 || column + i >= columns / 4 * 4;
  return lead != 0;
}

// A new element replaces the old one when no other row needs that any more.
template <Shape s, int step, class T, class V>
[[gnu::always_inline]] inline void replace_element(const T (&m)[max_order][max_order], V* x,
                                                   int64_t line, int64_t lines) {
  constexpr int row = s.lower ? s.order - 1 - step : step;
  const V sum = new_element<row_order<T>(s, row), s>(row, m[row], x);
  if constexpr (s.side == Side::left && s.order == 3 && s.lower && s.plain && row > 0)
    x[row] = select(lead_columns<V>(line, lines),
                    new_element<RowOrder{0, false, true}, s>(row, m[row], x), sum);
  else
    x[row] = sum;
}

template <Shape s, class T, int... step>
[[gnu::always_inline]] inline void multiply_lines(std::integer_sequence<int, step...>,
                                                  const T (&m)[max_order][max_order], T* b,
                                                  int64_t ldb, int count, int64_t line,
                                                  int64_t lines) {
  using V = Vec<T>;
  V x[s.order];
  if constexpr (s.side == Side::left)
    load_columns(s.order, b, ldb, count, x);
  else
    ((x[step] = load<V>(b + step * ldb)), ...);
  (replace_element<s, step>(m, x, line, lines), ...);
  if constexpr (s.side == Side::left)
    store_columns(s.order, b, ldb, count, x);
  else
    (store(b + step * ldb, x[step]), ...);
}

// The `count` lines at b, of which the first has the number `line` of all. On the right side there
// are whole vectors of them.
template <class T, Shape s>
void sweep(const T (&m)[max_order][max_order], T* b, int64_t ldb, int64_t count, int64_t line,
           int64_t lines) {
  constexpr std::make_integer_sequence<int, s.order> steps;
  constexpr int64_t lanes = Vec<T>::lanes;
  for (int64_t i = 0; i < count; i += lanes)
    multiply_lines<s>(steps, m, b + i * (s.side == Side::right ? 1 : ldb), ldb,
                      std::min(lanes, count - i), line + i, lines);
}

template <class T>
using Sweep = void (*)(const T (&)[max_order][max_order], T*, int64_t, int64_t, int64_t, int64_t);

template <class T, bool lower, bool plain, Side side>
constexpr auto sweeps = []<int... i>(std::integer_sequence<int, i...>) {
  return std::array<Sweep<T>, max_order>{sweep<T, Shape{i + 1, lower, plain, side}>...};
}
(std::make_integer_sequence<int, max_order>{});

template <class T, Side side>
Sweep<T> find_sweep(int64_t order, bool lower, bool plain) {
  if (lower) return (plain ? sweeps<T, true, true, side> : sweeps<T, true, false, side>)[order - 1];
  return (plain ? sweeps<T, false, true, side> : sweeps<T, false, false, side>)[order - 1];
}

// The last rows of B, fewer than a vector of them, in an array that is filled up with copies of the
// last one.
template <class T, class Multiply>
void multiply_last_rows(int64_t order, int64_t rows, T* b, int64_t ldb, const Multiply& multiply) {
  using V = Vec<T>;
  T all[max_order * V::lanes];
  for (int64_t p = 0; p < order; ++p)
    store(all + p * V::lanes, load_repeated<V>(b + p * ldb, rows));
  multiply(all);
  for (int64_t p = 0; p < order; ++p) store_partial(b + p * ldb, load<V>(all + p * V::lanes), rows);
}

}  // namespace

template <class T>
void trmm_small(const TriangularCall<T>& x) {
  const auto [side, op, diag, m, n, alpha, factors, b, ldb] = x;
  const auto [a, order, lda, uplo] = factors;
  if (m < 1 || n < 1) return;
  if (is_zero(alpha)) return scale(m, n, alpha, b, ldb);
  const bool left = side == Side::left, unit = diag == Diag::unit;
  if (order > max_order) return;

  // M is lower, and its element (i, j) stored at (j, i).
  const bool lower = ((uplo == Uplo::lower) != is_transposed(op)) == left,
             across = is_transposed(op) == left;
  T triangle[max_order][max_order];
  for (int64_t i = 0; i < order; ++i)
    for (int64_t j = lower ? 0 : i; j < (lower ? i + 1 : order); ++j)
      triangle[i][j] = unit && i == j ? alpha : alpha * (across ? a[j + i * lda] : a[i + j * lda]);

  const bool plain = unit && is_one(alpha);
  const Sweep<T> sweep = left ? find_sweep<T, Side::left>(order, lower, plain)
                              : find_sweep<T, Side::right>(order, lower, plain);
  constexpr int64_t lanes = Vec<T>::lanes;
  const int64_t lines = left ? n : m, whole = left ? lines : lines / lanes * lanes;
  sweep(triangle, b, ldb, whole, 0, lines);
  if (whole < lines)
    multiply_last_rows(order, lines - whole, b + whole, ldb,
                       [&](T* all) { sweep(triangle, all, lanes, lanes, whole, lines); });
}

#define INSTANTIATE(p, T) template void trmm_small(const TriangularCall<T>&);
QEL_FOR_SD(INSTANTIATE)
#undef INSTANTIATE

}  // namespace qel
