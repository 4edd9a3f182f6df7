#pragma once

// The loops of all triangular solves, in place. Rows are taken in the order in which they need each
// other: `rows` counts in that order.

#include "base/divided.hpp"
#include "spblas/products.hpp"

namespace qel::spblas {

// ---- sums ----

// How many of n entries the stages of a plan take.
constexpr int64_t in_lanes(const SumPlan& plan, int64_t n) {
  int64_t taken = 0;
  for (const Stage& stage : plan.stages)
    if (stage.step > 0) taken = n - (n - taken) % (stage.open ? stage.lanes : stage.step);
  return taken;
}

// sums[p] += value * x(column, p) for the entries from, from + step, ... before `to`.
template <bool fused, bool value_leads, bool conjugated, int count, class T, class Int, class Panel>
[[gnu::always_inline]] inline void add_terms(const Row<T, Int>& row, int64_t from, int64_t to,
                                             int64_t step, Panel x,
                                             typename Panel::Part (&sums)[count]) {
  using Part = typename Panel::Part;
  for (int64_t i = from; i < to; i += step) {
    const Part value = splat<Part>(conjugated ? conj(row.value[i]) : row.value[i]);
    EACH(p, count) {
      const Part other = load<Part>(x.at(row.column[i], p));
      sums[p] = value_leads ? add_product<fused>(sums[p], value, other)
                            : add_product<fused>(sums[p], other, value);
    }
  }
}

// sums[p] = the row times column p of x. A plain value leads in lanes; a conjugated one never does.
// Not inline, or the sums of short rows end up in memory too; zeros one by one, for the compiler
// would clear an array with a string instruction.
template <SumPlan order, bool conjugated, int count, class T, class Int>
[[gnu::noinline]] void sum_in_lanes(const Row<T, Int>& row, SeparateColumns<T> x,
                                    T (&sums)[count]) {
  const int64_t taken = in_lanes(order, row.count);
  T total[count] = {};
  lane_sums<order>(taken, total, [&]<class V>(int64_t i, int p) {
    const V value = load<V>(row.value + i), other = gather<V>(x.at(0, p), row.column + i);
    return conjugated ? Factors<V>{other, conj(value)} : Factors<V>{value, other};
  });
  add_terms<false, false, conjugated>(row, taken, row.count, 1, x, total);
  EACH(p, count) sums[p] = total[p];
}

// The same where columns lie side by side. Each lane of the plan is a sum of its own here: entries
// first, first + stride, ... of a stage, and all sums are added by halves.
template <int partial, int first, int stride, class Add, class V, int count>
[[gnu::always_inline]] inline void add_partial(const Add& add, V (&sums)[count]) {
  if constexpr (stride == partial) {
    add(first, sums);
  } else {
    V odd[count];
    EACH(p, count) odd[p] = V{};
    add_partial<partial, first, 2 * stride>(add, sums);
    add_partial<partial, first + stride, 2 * stride>(add, odd);
    EACH(p, count) sums[p] = sums[p] + odd[p];
  }
}
template <SumPlan order, bool conjugated, int count, class V, class T, class Int>
[[gnu::noinline]] void sum_in_lanes(const Row<T, Int>& row, AdjacentColumns<V, T> x,
                                    V (&sums)[count]) {
  V total[count];
  EACH(p, count) total[p] = V{};
  int64_t i = 0;
  const auto take = [&](auto constant) __attribute__((always_inline)) {
    constexpr Stage stage = constant;
    if constexpr (stage.step > 0) {
      if (row.count - i < stage.step) return;
      const int64_t from = i, to = row.count - (row.count - i) % stage.step;
      constexpr int partial = stage.accumulators * stage.lanes;
      add_partial<partial, 0, 1>(
          [&](int first, V(&sum)[count]) __attribute__((always_inline)) {
            add_terms<stage.fused != 0, !conjugated, conjugated>(row, from + first, to, partial, x,
                                                                 sum);
          },
          total);
      i = to;
    }
  };
  take(Constant<order.stages[0]>{});
  take(Constant<order.stages[1]>{});
  add_terms<false, false, conjugated>(row, i, row.count, 1, x, total);
  EACH(p, count) sums[p] = total[p];
}

// ---- quotients ----

// x / d; in double precision by one reciprocal in a wider format.
template <class T>
inline T quotient(T x, T d) {
  if constexpr (std::same_as<T, ComplexDouble>) {
    const long double re = d.re, im = d.im, inverse = 1 / (re * re + im * im);
    return {double((x.re * re + x.im * im) * inverse), double((x.im * re - x.re * im) * inverse)};
  } else {
    return divided(x, d);
  }
}
template <std::floating_point T, int N>
inline Vec<T, N> quotient(Vec<T, N> x, T d) {
  return x / splat<Vec<T, N>>(d);
}
template <int N>
inline Vec<ComplexDouble, N> quotient(Vec<ComplexDouble, N> x, ComplexDouble d) {
  for (int i = 0; i < N; ++i) {
    const ComplexDouble one = quotient(x[i], d);
    x.v[2 * i] = one.re, x.v[2 * i + 1] = one.im;
  }
  return x;
}
template <int N>
inline Vec<ComplexFloat, N> quotient(Vec<ComplexFloat, N> x, ComplexFloat d) {
  using V = Vec<ComplexDouble, 2>;
  const double re = d.re, im = d.im;
  return in_double(x, [=](V wide) {  // where every product is exact
    return V{mul(wide, splat<V>(ComplexDouble{re, -im})).v / (re * re + im * im)};
  });
}

// ---- solves ----

// A row beside its diagonal on the stored side, and the diagonal, 0 where none is stored. The
// search starts in the other triangle: where only one is stored, it ends at once.
template <class T, class Int>
struct Half {
  Row<T, Int> beside;
  T diagonal;
};
template <class T, class Int>
inline Half<T, Int> half(Row<T, Int> row, Int own, bool upper) {
  const Side<Int> other(!upper, own, false);
  T diagonal{};
  const auto drop = [&] {
    if (upper) ++row.value, ++row.column;
    --row.count;
  };
  const auto next = [&] { return upper ? 0 : row.count - 1; };
  while (row.count > 0 && other(row.column[next()])) drop();
  if (row.count > 0 && row.column[next()] == own) diagonal = row.value[next()], drop();
  return {row, diagonal};
}

// One vector goes x(r) := (x(r) - sum) / diagonal, row after row. The last term of a sum mostly
// holds what was just solved, which stays in a register: from memory it would come later.

// Entries join the sum in turn up to the diagonal.
template <bool conjugated, class T, class Int, class Panel, class Fetch>
[[gnu::noinline]] void solve_lower(Csr<T, Int> a, TriangleRule t, Panel x, Fetch fetch) {
  using Part = typename Panel::Part;
  constexpr bool value_leads = std::same_as<Real<T>, float> || !conjugated;
  const T* const value = a.value - *a.origin;
  const Int* const columns = a.column - *a.origin;
  Part solved{};
  for (int64_t r = 0; r < t.m; ++r) {
    const Int own = r + t.base;
    const int64_t end = a.end[r];
    int64_t i = a.begin[r];
    fetch(Row<T, Int>{value + i, columns + i, end - i});
    Part sum{};
    const auto add = [&](Part other) {
      const Part factor = splat<Part>(conjugated ? conj(value[i]) : value[i]);
      sum = value_leads ? add_product<true>(sum, factor, other)
                        : add_product<true>(sum, other, factor);
    };
#pragma GCC unroll 4  // rolled up, its end is hard to predict, depending on the address
    for (; i < end; ++i) {
      const Int column = columns[i];
      if (column >= own - 1) [[unlikely]] {
        if (column >= own) break;
        add(solved);
      } else {
        add(load<Part>(x.at(column, 0)));
      }
    }
    const T diagonal = i < end && columns[i] == own ? value[i] : T{};
    solved = load<Part>(x.at(own, 0)) - sum;
    if (!t.unit) solved = quotient(solved, conjugated ? conj(diagonal) : diagonal);
    store(x.at(own, 0), solved);
  }
}

// Short sums begin with the last entry, long ones go in lanes.
template <SumPlan order, bool conjugated, class T, class Int, class Panel, class Fetch>
[[gnu::noinline, gnu::flatten]] void solve_upper(Csr<T, Int> a, TriangleRule t, Panel x,
                                                 Fetch fetch) {
  using Part = typename Panel::Part;
  Part solved{};
  for (int64_t r = t.m - 1; r >= 0; --r) {
    const Int own = r + t.base;
    const Row<T, Int> row = a[r];
    fetch(row);
    const auto [beside, diagonal] = half(row, own, true);
    Part sum{};
    if (beside.count >= lanes_from<T>(Columns::one, order)) {
      sum = splat<Part>(row_sum<order, conjugated>(beside, x.at(0, 0)));
    } else {
      const auto add = [&](int64_t i, Part other) {
        const T value = beside.value[i];
        sum = add_product<false>(sum, other, splat<Part>(conjugated ? conj(value) : value));
      };
      for (int64_t i = beside.count - 1; i > 0; --i) {
        add(i, load<Part>(x.at(beside.column[i], 0)));
        asm volatile("");  // or the compiler forms the products in a vector, which would wait
      }
      if (beside.count > 0 && beside.column[0] == own + 1) {
        add(0, solved);
        asm volatile("");  // a jump: a choice between two values would wait for both
      } else if (beside.count > 0) {
        add(0, load<Part>(x.at(beside.column[0], 0)));
      }
    }
    solved = load<Part>(x.at(own, 0)) - sum;
    if (!t.unit) solved = quotient(solved, conjugated ? conj(diagonal) : diagonal);
    store(x.at(own, 0), solved);
  }
}

// sums[p] = a row of a triangle beside its diagonal, times column p of x. Returns the diagonal.
template <bool conjugated, int count, class T, class Int, class Panel>
[[gnu::always_inline]] inline T sum_lower(const Row<T, Int>& row, Int own, Panel x,
                                          typename Panel::Part (&sums)[count]) {
  constexpr bool value_leads = std::same_as<Real<T>, float> || !conjugated;
  int64_t i = 0;
  for (; i < row.count && row.column[i] < own; ++i)
    add_terms<true, value_leads, conjugated>(row, i, i + 1, 1, x, sums);
  return i < row.count && row.column[i] == own ? row.value[i] : T{};
}
template <SumPlan order, Columns columns, bool conjugated, int count, class T, class Int,
          class Panel>
[[gnu::always_inline]] inline T sum_upper(const Row<T, Int>& row, Int own, Panel x,
                                          typename Panel::Part (&sums)[count]) {
  const auto [beside, diagonal] = half(row, own, true);
  if (beside.count >= lanes_from<T>(columns, order)) {
    typename Panel::Part total[count];
    sum_in_lanes<order, conjugated>(beside, x, total);
    EACH(p, count) sums[p] = total[p];
  } else {
    add_terms<false, false, conjugated>(beside, 0, beside.count, 1, x, sums);
  }
  return diagonal;
}

// Many columns multiply by 1 / diagonal, formed once for a row.
template <SumPlan order, Columns columns, bool conjugated, int count, class T, class Int,
          class Panel>
[[gnu::noinline]] void solve_by_rows(Range rows, Csr<T, Int> a, TriangleRule t, Panel x) {
  using Part = typename Panel::Part;
  for (int64_t k = rows.begin; k < rows.end; ++k) {
    const int64_t r = t.upper ? t.m - 1 - k : k;
    const Int own = r + t.base;
    Part sums[count] = {};
    const T diagonal = t.upper ? sum_upper<order, columns, conjugated>(a[r], own, x, sums)
                               : sum_lower<conjugated>(a[r], own, x, sums);
    const Part inverse =
        t.unit ? Part{} : splat<Part>(quotient(T{1}, conjugated ? conj(diagonal) : diagonal));
    EACH(p, count) {
      const Part rest = load<Part>(x.at(own, p)) - sums[p];
      store(x.at(own, p), t.unit ? rest : scaled(rest, inverse));
    }
  }
}

// y(column) += value * factor for n entries of a row, from either end. In `c` the value leads in
// fours, else the factor; in `z` always the value.
template <bool fours, int count, class T, class Int, class Panel>
[[gnu::always_inline]] inline void update_rows(const T* value, const Int* column, int64_t n,
                                               bool from_end, bool conjugated,
                                               const typename Panel::Part (&factor)[count],
                                               Panel y) {
  using Part = typename Panel::Part;
  constexpr bool value_leads = fours || std::same_as<Real<T>, double>;
  const int64_t step = from_end ? -1 : 1;
  if (from_end) value += n - 1, column += n - 1;
  if constexpr (Complex<T> && std::same_as<Part, T>) {  // the products of a register at once
    using V = Vec<T>;
    constexpr int together = V::lanes;
    const int64_t back = from_end ? together - 1 : 0;
    for (; n >= together; n -= together, value += together * step, column += together * step) {
      const V stored = load<V>(value - back), element = conjugated ? conj(stored) : stored;
      EACH(p, count) {
        const V other = splat<V>(factor[p]),
                product = value_leads ? mul(element, other) : mul(other, element);
        EACH(i, together) {
          T& target = *y.at(column[i - back], p);
          target = target + product[i];
        }
      }
    }
  }
  for (; n > 0; --n, value += step, column += step) {
    const Part element = splat<Part>(conjugated ? conj(*value) : *value);
    const int64_t row = *column;
    EACH(p, count) {
      T* const target = y.at(row, p);
      store(target, value_leads ? add_product<true>(load<Part>(target), element, factor[p])
                                : add_product<true>(load<Part>(target), factor[p], element));
    }
  }
}

// x(r) /= diagonal, and its multiples leave the rows that come later.
//
// One real vector: where the row that comes next is among them, what is left of it stays in a
// register.
template <bool upper, class T, class Int, class Fetch>
[[gnu::noinline]] void solve_vector_by_columns(Range rows, Csr<T, Int> a, TriangleRule t, T* x,
                                               Fetch fetch) {
  constexpr int step = upper ? 1 : -1;
  T next{};
  bool known = false;
  for (int64_t k = rows.begin; k < rows.end; ++k) {
    const int64_t r = upper ? k : t.m - 1 - k;
    const Int own = r + t.base;
    const Row<T, Int> row = a[r];
    fetch(row);
    const auto [beside, diagonal] = half(row, own, upper);
    T solved = known ? next : x[own];
    if (!t.unit) solved /= diagonal;
    x[own] = solved;
    const T* value = upper ? beside.value : beside.value + beside.count - 1;
    const Int* column = upper ? beside.column : beside.column + beside.count - 1;
    int64_t count = beside.count;
    known = k + 1 < rows.end && count > 0 && *column == own + step &&
            (count == 1 || column[step] != own + step);
    if (known) {
      next = fma(-solved, *value, x[own + step]);
      --count, value += step, column += step;
    }
#pragma GCC unroll 4
    for (; count > 0; --count, value += step, column += step)
      x[*column] = fma(-solved, *value, x[*column]);
  }
}

template <int count, class T, class Int, class Panel>
[[gnu::noinline]] void solve_by_columns(Range rows, Csr<T, Int> a, TriangleRule t, Fours fours,
                                        Panel x) {
  using Part = typename Panel::Part;
  if constexpr (count == 1 && std::same_as<Panel, SeparateColumns<T>> && !Complex<T>)
    return with_fetch(a, 0, t.m, !t.upper, [&](auto fetch) {
      t.upper ? solve_vector_by_columns<true>(rows, a, t, x.first, fetch)
              : solve_vector_by_columns<false>(rows, a, t, x.first, fetch);
    });
  const FetchPages fetch(a, 0, t.m, !t.upper);
  for (int64_t k = rows.begin; k < rows.end; ++k) {
    const int64_t r = t.upper ? k : t.m - 1 - k;
    const Int own = r + t.base;
    const Row<T, Int> row = a[r];
    if constexpr (count == 1) fetch(row);
    auto [beside, stored] = half(row, own, t.upper);
    const T diagonal = t.conjugated ? conj(stored) : stored;
    Part factor[count];
    EACH(p, count) {
      Part solved = load<Part>(x.at(own, p));
      if (!t.unit) store(x.at(own, p), solved = quotient(solved, diagonal));
      factor[p] = -solved;
    }
    if constexpr (std::same_as<T, ComplexFloat>) {
      if (fours.on) {
        const int64_t rest = beside.count % 4, whole = beside.count - rest,
                      from = fours.from_end ? rest : 0;
        update_rows<true>(beside.value + from, beside.column + from, whole, !t.upper, t.conjugated,
                          factor, x);
        beside.count = rest;
        if (!fours.from_end) beside.value += whole, beside.column += whole;
      }
    }
    update_rows<false>(beside.value, beside.column, beside.count, !t.upper, t.conjugated, factor,
                       x);
  }
}

// x(r) := (alpha / diagonal) * x(r)
template <int count, class T, class Int, class Panel>
[[gnu::noinline]] void solve_diagonal(Range rows, Csr<T, Int> a, TriangleRule t, T alpha, Panel x) {
  using Part = typename Panel::Part;
  for (int64_t r = rows.begin; r < rows.end; ++r) {
    const T stored = half(a[r], Int(r + t.base), true).diagonal;
    const Part factor = splat<Part>(quotient(alpha, t.conjugated ? conj(stored) : stored));
    EACH(p, count) store(x.at(r + t.base, p), mul(load<Part>(x.at(r + t.base, p)), factor));
  }
}

}  // namespace qel::spblas
