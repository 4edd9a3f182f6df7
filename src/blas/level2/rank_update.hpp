#pragma once

// Updates of rank 1 and 2: each column of the matrix takes multiples of one or two vectors over its
// rows. A zero alpha leaves the matrix alone. The routines are flat: what they are made of is far
// cheaper than a call.

#include <array>

#include "blas/level1/axpy.hpp"
#include "blas/rows.hpp"

namespace qel {

// The elements of a vector for some rows of a matrix, side by side.
template <class T>
struct RowVector {
  const T* first;
  int64_t row;
  const T* at(int64_t i) const { return first + (i - row); }
};

// work(rows, x) for all rows at once if the elements of both vectors lie side by side, else for
// copies of some at a time.
template <class T, size_t count, class Work>
inline void for_adjacent_rows(int64_t n, const std::array<Strided<const T>, count>& x,
                              const Work& work) {
  std::array<RowVector<T>, count> adjacent;
  if (std::ranges::all_of(x, [](const auto& v) { return v.inc == 1; })) {
    for (size_t v = 0; v < count; ++v) adjacent[v] = {x[v].first, 0};
    return work(Range{0, n}, adjacent);
  }
  constexpr int64_t block = 512;
  T copies[count][block];
  for (int64_t row = 0; row < n; row += block) {
    const Range rows{row, std::min(row + block, n)};
    for (size_t v = 0; v < count; ++v) {
      for (int64_t i = row; i < rows.end; ++i) copies[v][i - row] = x[v][i];
      adjacent[v] = {copies[v], row};
    }
    work(rows, adjacent);
  }
}

// A column, the rows of it that take multiples of the vectors, and a factor for each vector.
template <class T, size_t count>
struct Target {
  T* a;
  Range rows;
  std::array<T, count> factors;
  Target in(Range some) const { return {a, overlap(rows, some), factors}; }
};

template <class V, class T, size_t count>
inline std::array<V, count> splat_all(const std::array<T, count>& a) {
  std::array<V, count> result;
  for (size_t i = 0; i < count; ++i) result[i] = splat<V>(a[i]);
  return result;
}

// a := add(a, factors, x) for the elements of the target.
template <class T, size_t count, class Add>
inline void update_column(const Target<T, count>& target, const Add& add,
                          const std::array<RowVector<T>, count>& x) {
  const auto [a, rows, factors] = target;
  if (rows.begin >= rows.end) return;
  const auto update = [=]<class V>(V& a, std::same_as<V> auto... x) {
    a = add(a, splat_all<V>(factors), std::array{x...});
  };
  std::apply(
      [&](auto... v) {
        map(rows.size(), update, Strided<T>{a + rows.begin, 1},
            Strided<const T>{v.at(rows.begin), 1}...);
      },
      x);
}

// Long columns are updated eight at a time: one alone does not keep the memory busy.
template <class T, size_t count>
using Group = std::array<Target<T, count>, 8>;
template <class T>
inline constexpr int64_t long_column = 2048 / sizeof(T);

// The rows that a group has in common, in full registers from a boundary of the first column on;
// none if they are few.
template <class T, size_t count>
inline Range common_rows(const Group<T, count>& group) {
  constexpr int64_t width = Vec<T>::lanes;
  Range common = group[0].rows;
  for (const auto& target : group) common = overlap(common, target.rows);
  if (common.size() < long_column<T>) return {0, 0};
  const T* first = group[0].a + common.begin;
  common.begin += -(reinterpret_cast<uintptr_t>(first) / sizeof(T)) % width;
  common.end -= common.size() % width;
  return common;
}

template <class T, size_t count, class Add>
inline void update_side_by_side(Range rows, const Group<T, count>& group, const Add& add,
                                const std::array<RowVector<T>, count>& x) {
  using V = Vec<T>;
  std::array<V, count> factors[group.size()], elements;
  for (size_t c = 0; c < group.size(); ++c) factors[c] = splat_all<V>(group[c].factors);
  for (int64_t i = rows.begin; i < rows.end; i += V::lanes) {
    for (size_t v = 0; v < count; ++v) elements[v] = load<V>(x[v].at(i));
#pragma GCC unroll 8
    for (size_t c = 0; c < group.size(); ++c) {
      T* const a = group[c].a + i;
      store(a, add(load<V>(a), factors[c], elements));
    }
  }
}

// Updates what target(j) says of the columns within the given rows. Flat, since the functions that
// it is given are far cheaper than their calls.
template <class T, size_t count, class Find, class Add>
inline void update_columns(Range rows, Range columns, const Find& target, const Add& add,
                           const std::array<RowVector<T>, count>& x) {
  int64_t j = columns.begin;
  if (rows.size() >= long_column<T>)
    for (Group<T, count> group; columns.end - j >= int64_t(group.size()); j += group.size()) {
      for (size_t c = 0; c < group.size(); ++c) group[c] = target(j + c).in(rows);
      const Range common = common_rows(group);
      update_side_by_side(common, group, add, x);
      for (const auto& each : group) {
        update_column(each.in({0, common.begin}), add, x);
        update_column(each.in({common.end, rows.end}), add, x);
      }
    }
  for (; j < columns.end; ++j) update_column(target(j).in(rows), add, x);
}

// Each vector in turn; the products of complex elements go onto a part by part.
inline constexpr auto add_in_turn = []<class V, size_t count>(V a,
                                                              const std::array<V, count>& factors,
                                                              const std::array<V, count>& x) {
  for (size_t v = 0; v < count; ++v) a = chained(a, factors[v], x[v]);
  return a;
};

// Adds multiples of x to columns of a general or Hermitian matrix. The products of complex elements
// are complete before they are added if x had to be copied.
template <class T, class Find>
inline void add_multiples(int64_t m, Strided<const T> x, Range columns, const Find& target) {
  const auto add_complete = [](auto a, const auto& factors, const auto& x) {
    return a + scaled(x[0], factors[0]);
  };
  for_adjacent_rows(m, std::array{x}, [&](Range rows, const auto& x_rows) {
    if (Complex<T> && x.inc != 1)
      update_columns(rows, columns, target, add_complete, x_rows);
    else
      update_columns(rows, columns, target, add_in_turn, x_rows);
  });
}

// Whether the multiples of a vector by t are left out, as axpy does it: double precision adds those
// by zero, and with them infinities; so do complex updates beside a strided vector.
template <class T>
constexpr bool is_left_out(T t, int64_t inc) {
  return !std::same_as<T, double> && (!Complex<T> || inc == 1) && is_zero(t);
}

// A := alpha * x * y' + A, with y or its conjugate. A zero in y leaves its column alone in all
// precisions but double.
template <class T>
[[gnu::flatten]] void ger(int64_t m, int64_t n, T alpha, const T* x, int64_t incx, const T* y,
                          int64_t incy, T* a, int64_t lda, bool conjugated = false) {
  if (is_zero(alpha)) return;
  const auto ys = strided(y, n, incy);
  add_multiples(m, strided(x, m, incx), {0, n}, [=](int64_t j) {
    const T t = conjugated ? scaled(alpha, conj(ys[j])) : mul(ys[j], alpha);
    const bool skipped = (!std::same_as<T, double> && is_zero(ys[j])) || is_left_out(t, incx);
    return Target<T, 1>{a + j * lda, {0, skipped ? 0 : m}, {t}};
  });
}

// ---- triangles: column(j) gives the stored rows of column j, n is their order ----

// A := alpha * x * x' + A in some columns. A zero in x leaves its column alone, or adds the
// multiples by zero.
template <std::floating_point T, class Triangle>
[[gnu::flatten]] void syr(const Triangle& column, Range columns, int64_t n, T alpha, const T* x,
                          int64_t incx, bool skip_zeros = true) {
  if (is_zero(alpha)) return;
  const auto xs = strided(x, n, incx);
  add_multiples(n, xs, columns, [=](int64_t j) {
    const auto [a, begin, end] = column(j);
    const bool skipped = skip_zeros && is_zero(xs[j]);
    return Target<T, 1>{a, {begin, skipped ? begin : end}, {alpha * xs[j]}};
  });
}

// A := alpha * x * y' + alpha * y * x' + A in some columns. An element takes the term of x first,
// but in whole groups of rows that of y: with adjacent vectors registers full of the rows that the
// two columns of a pair share, with copied ones eight rows of any column.
template <std::floating_point T, class Triangle>
[[gnu::flatten]] void syr2(const Triangle& column, Range columns, int64_t n, T alpha, const T* x,
                           int64_t incx, const T* y, int64_t incy) {
  if (is_zero(alpha)) return;
  const auto xs = strided(x, n, incx), ys = strided(y, n, incy);
  const auto is_updated = [=](int64_t j) {
    return j < columns.end && !(is_zero(xs[j]) && is_zero(ys[j]));
  };
  const auto y_first = [=](int64_t j) -> Range {
    const auto [a, begin, end] = column(j);
    if (!is_updated(j)) return {begin, begin};
    if (incx != 1 || incy != 1) return {begin, end - (end - begin) % 8};
    const int64_t partner = columns.begin + ((j - columns.begin) ^ 1);
    if (!is_updated(partner)) return {begin, begin};
    const auto other = column(partner);
    const Range shared = overlap({begin, end}, {other.begin, other.end});
    return {shared.begin, shared.end - shared.size() % Vec<T>::lanes};
  };
  for_adjacent_rows(n, std::array{xs, ys}, [&](Range rows, const auto& x_y) {
    const std::array y_x{x_y[1], x_y[0]};
    const auto group_of = [=](int64_t j) {
      return Target<T, 2>{column(j).at, y_first(j), {alpha * xs[j], alpha * ys[j]}};
    };
    const bool is_long = rows.size() >= long_column<T>;
    if (is_long) update_columns(rows, columns, group_of, add_in_turn, y_x);
    for (int64_t j = columns.begin; j < columns.end; ++j) {
      if (!is_updated(j)) continue;
      const auto [a, begin, end] = column(j);
      const Target<T, 2> group = group_of(j);
      if (!is_long) update_column(group.in(rows), add_in_turn, y_x);
      const Target<T, 2> rest{a, rows, {group.factors[1], group.factors[0]}};
      update_column(rest.in({begin, group.rows.begin}), add_in_turn, x_y);
      update_column(rest.in({group.rows.end, end}), add_in_turn, x_y);
    }
  });
}

// The stored rows of column j but for the diagonal.
template <class T>
constexpr Range off_diagonal(const Column<T>& column, int64_t j) {
  return column.begin < j ? Range{column.begin, j} : Range{j + 1, column.end};
}

// A := alpha * x * conj(x)' + A. The diagonal is left without imaginary parts, also beside a zero
// in x, which leaves the rest of its column alone.
template <Complex T, class Triangle>
[[gnu::flatten]] void her(const Triangle& column, int64_t n, Real<T> alpha, const T* x,
                          int64_t incx) {
  if (is_zero(alpha)) return;
  const auto xs = strided(x, n, incx);
  const auto target = [=](int64_t j) {
    const T t{alpha * xs[j].re, alpha * -xs[j].im};
    const bool skipped = is_zero(xs[j]) || is_left_out(t, incx);
    return Target<T, 1>{column(j).at, skipped ? Range{} : off_diagonal(column(j), j), {t}};
  };
  for (int64_t j = 0; j < n; ++j) {
    const auto [a, rows, t] = target(j);
    a[j] = {is_zero(xs[j]) ? a[j].re : a[j].re + mul(xs[j], t[0]).re, 0};
  }
  add_multiples(n, xs, {0, n}, target);
}

// A := alpha * x * conj(y)' + conj(alpha) * y * conj(x)' + A, with the diagonal as in her. The two
// products are summed first if the vectors had to be copied.
template <Complex T, class Triangle>
[[gnu::flatten]] void her2(const Triangle& column, int64_t n, T alpha, const T* x, int64_t incx,
                           const T* y, int64_t incy) {
  if (is_zero(alpha)) return;
  const auto xs = strided(x, n, incx), ys = strided(y, n, incy);
  const auto is_updated = [=](int64_t j) { return !(is_zero(xs[j]) && is_zero(ys[j])); };
  const auto target = [=](int64_t j) {
    return Target<T, 2>{column(j).at,
                        is_updated(j) ? off_diagonal(column(j), j) : Range{},
                        {scaled(alpha, conj(ys[j])), conj(mul(xs[j], alpha))}};
  };
  for (int64_t j = 0; j < n; ++j) {
    const auto [a, rows, t] = target(j);
    const Real<T> re = a[j].re;
    a[j] = {is_updated(j) ? re + mul(xs[j], t[0]).re + mul(ys[j], t[1]).re : re, 0};
  }
  const auto add_one_by_one = [](auto a, const auto& t, const auto& x) {
    return a + scaled(x[0], t[0]) + scaled(x[1], t[1]);
  };
  const auto add_sum = [](auto a, const auto& t, const auto& x) {
    return a + (scaled(x[0], t[0]) + scaled(x[1], t[1]));
  };
  for_adjacent_rows(n, std::array{xs, ys}, [&](Range rows, const auto& x_y) {
    if (incx == 1 && incy == 1)
      update_columns(rows, {0, n}, target, add_one_by_one, x_y);
    else
      update_columns(rows, {0, n}, target, add_sum, x_y);
  });
}

}  // namespace qel
