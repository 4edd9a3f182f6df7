#pragma once

// The orders in which sparse kernels add up. They are part of every result, to the last bit, and
// depend on the precision, the width of the integers and the index base.

#include <algorithm>

#include "simd/lane_sum.hpp"
#include "spblas/variant.hpp"

namespace qel::spblas {

template <class Int>
inline constexpr bool wide = sizeof(Int) == 8;

// The one of these for T: float, double, ComplexFloat, ComplexDouble.
template <class T, class Order>
constexpr Order by_precision(Order s, Order d, Order c, Order z) {
  return std::same_as<T, float>          ? s
         : std::same_as<T, double>       ? d
         : std::same_as<T, ComplexFloat> ? c
                                         : z;
}

// ---- general products ----

// One vector, and many columns that are separate: a sum for each element.
template <class T, class Int>
constexpr SumPlan general_sum(bool conjugated) {
  return by_precision<T>(plan({.lanes = 8, .fused = wide<Int> ? fused : separate}),
                         wide<Int> ? plan({.lanes = 4, .fused = fused}) : plan({.lanes = 2}),
                         plan({.lanes = wide<Int> || conjugated ? 4 : 2}),
                         plan({.accumulators = wide<Int> && !conjugated ? 2 : 1, .lanes = 2}));
}
// With one vector, double precision with 32-bit integers has two orders of its own, chosen by the
// whole matrix.
inline constexpr SumPlan long_row_sum = plan({.lanes = 4, .fused = fused}, Rest::apart),
                         short_row_sum = plan({.lanes = 4, .folded = true}, Rest::backwards);

// Many columns by rows: beta * y first, then the terms x * (alpha * value).
struct RowOrder {
  bool x_leads = true;               // in complex products; else alpha * value does
  bool first = true, second = true;  // of each pair of entries: fused; else rounded, then added
};
// Some numbers of columns have an order of their own.
template <class T>
constexpr bool is_special(int64_t columns) {
  if (std::same_as<T, float>) return columns == 16;
  return std::same_as<T, ComplexFloat> && (columns == 4 || (columns % 8 == 0 && columns <= 32));
}
template <class T, class Int>
constexpr RowOrder general_row_order(bool special) {
  if (std::same_as<T, float> && special) return {.first = wide<Int>, .second = false};
  return {.x_leads = !std::same_as<T, ComplexFloat> || special};
}

// ---- triangular products ----

// One vector.
template <class T, class Int>
constexpr SumPlan triangle_sum(int base, bool unit) {
  if (std::same_as<T, double> && wide<Int> && (base == 0 || unit))
    return plan({.accumulators = 2, .lanes = 4, .step = 16}, Rest::fused);
  if (!std::same_as<T, float>) return {{}, Rest::fused};
  if (wide<Int>) return plan({.lanes = 8, .step = 32}, Rest::fused);
  if (base == 1)
    return plan({.accumulators = 2, .lanes = 8, .step = 32}, {.lanes = 8}, Rest::fused);
  return plan({.accumulators = 2, .lanes = 8, .step = 32, .open = true}, Rest::apart);
}

// How the terms of a row join beta * y with many columns, in anti-symmetric products too. By rows
// entries go to accumulators * lanes sums in turn, which are added like lanes.
template <class T, class Int>
constexpr SumPlan row_order(bool by_columns, int base, bool conjugated) {
  if (by_columns)
    return by_precision<T>(plan({.accumulators = 2, .lanes = 8, .fused = fused}),
                           plan({.accumulators = 2, .lanes = 4, .step = 16, .fused = fused}),
                           plan({.accumulators = 2, .lanes = 4}),
                           wide<Int>   ? plan({.accumulators = 2, .lanes = 2})
                           : base == 0 ? plan({.accumulators = 4, .lanes = 2, .in_turn = true})
                                       : plan({.lanes = 2, .step = 8}));
  if (wide<Int>) return Complex<T> ? SumPlan{} : plan({.lanes = 2}, Rest::fused);
  return by_precision<T>(
      SumPlan{}, plan({.accumulators = base == 0 ? 2 : 4, .lanes = 2, .step = 8, .fused = fused}),
      conjugated ? plan({.lanes = 2, .step = 4}) : SumPlan{},
      base == 0 ? plan({.accumulators = 2, .lanes = 2})
                : plan({.lanes = 2, .step = conjugated ? 4 : 8}));
}

// Transposed products with many columns.
struct ScatterOrder {
  int step;         // in `c` the value leads behind the last whole step of a row, a power of two
  bool fused_unit;  // how alpha * x of a unit diagonal is added; else it is rounded first
};
template <class T, class Int>
constexpr ScatterOrder scatter_order(const Variant& v) {
  const bool in_steps = std::same_as<T, ComplexFloat> && v.unit && (v.by_columns || !wide<Int>);
  const bool short_steps = !v.by_columns && v.base == 0 && is_conjugated(v.op);
  return {!in_steps ? 1 : short_steps ? 2 : 4, !wide<Int> && !v.by_columns};
}

// Diagonal matrices: entries in whole blocks of this length are rounded before they are added.
template <class T, class Int>
constexpr int diagonal_block(bool by_columns, int base) {
  if (Complex<T> || (wide<Int> && !by_columns)) return 0;
  if (std::same_as<T, float>) return 8;
  if (wide<Int>) return 4;
  return base == 0 ? 8 : by_columns ? 16 : 0;
}

// ---- symmetric products and upper solves ----

// Whole rows with one vector.
template <class T, class Int>
constexpr SumPlan whole_row_sum(int base) {
  if (wide<Int>)
    return by_precision<T>(plan({.accumulators = 2, .lanes = 8, .step = 32, .fused = fused},
                                {.lanes = 8, .fused = fused}),
                           plan({.accumulators = 2, .lanes = 4, .step = 16, .fused = fused}),
                           plan({.accumulators = 2, .lanes = 4, .step = 16}),
                           plan({.accumulators = 2, .lanes = 2, .step = 8}));
  return by_precision<T>(
      plan({.accumulators = 4, .lanes = 8, .fused = fused}, {.lanes = 8}),
      base == 0 ? plan({.accumulators = 2, .lanes = 4, .step = 32, .fused = fused})
                : plan({.accumulators = 4, .lanes = 2, .fused = fused}),
      plan({.accumulators = 2, .lanes = 4, .step = 16}), plan({.lanes = 2, .step = 8}));
}

enum class Columns { one, adjacent, separate };  // one vector; many by rows; many by columns

// Upper solves by rows.
template <class T, class Int>
constexpr SumPlan upper_sum(Columns columns, int base) {
  if (columns == Columns::adjacent && wide<Int>) return {};
  if (columns == Columns::adjacent)
    return by_precision<T>(
        plan({.accumulators = 2, .lanes = 8, .step = 32, .fused = fused}, {.lanes = 8}),
        plan({.lanes = 4, .step = 8, .fused = fused}), plan({.lanes = 2, .step = 8}),
        plan({.accumulators = 2, .lanes = 2, .step = 8}));
  if (columns == Columns::separate && std::same_as<T, double> && !wide<Int> && base == 1)
    return plan({.accumulators = 2, .lanes = 4, .step = 32, .fused = fused},
                {.lanes = 4, .fused = fused});
  return whole_row_sum<T, Int>(base);
}

// Runs shorter than this are added one by one, whatever the plan says.
template <class T>
constexpr int64_t lanes_from(Columns columns, const SumPlan& plan) {
  const bool always = columns == Columns::adjacent || (columns == Columns::separate && Complex<T>);
  int64_t shortest = INT64_MAX;
  for (const Stage& stage : plan.stages)
    if (stage.step > 0) shortest = std::min<int64_t>(shortest, stage.step);
  return std::max<int64_t>(always ? 0 : 16, shortest);
}

// In solves by columns in single complex precision the value leads in whole groups of four, if
// `on`; they are counted from either end of a row.
struct Fours {
  bool on, from_end;
};
template <class Int>
constexpr Fours fours(const Variant& v, bool many) {
  if (many) return {!v.upper && v.unit && (v.base == 0 || !wide<Int>), true};
  const bool from_end = !v.upper && !(v.unit && v.base == 0);
  return {is_conjugated(v.op) ? !wide<Int> && from_end : wide<Int> || from_end, from_end};
}

// ---- matrices of small blocks, one vector ----

// Mirrored blocks that are stored by columns, and lines of triangles.
template <class T>
inline constexpr SumPlan mirrored_sum =
    by_precision<T>(plan({.accumulators = 2, .lanes = 8, .fused = fused}, {.lanes = 8}),
                    plan({.accumulators = 4, .lanes = 4, .fused = fused}, {.lanes = 4}),
                    plan({.lanes = 4, .step = 8}), plan({.lanes = 2, .step = 8}));
// Lines of other diagonal blocks.
template <class T>
inline constexpr SumPlan line_sum = by_precision<T>(
    plan({.accumulators = 2, .lanes = 8, .fused = fused}, {.lanes = 8, .fused = fused}),
    plan({.accumulators = 2, .lanes = 4, .step = 16, .fused = fused}, {.lanes = 4, .fused = fused}),
    plan({.lanes = 4, .step = 8}), plan({.lanes = 2, .step = 4}));

// ---- sums of vectors ----

// What several threads made of one vector for a triangle: a row by itself adds up these parts as a
// lane sum does its terms.
template <class T>
constexpr Stage part_order(bool upper) {
  if (upper) return {.accumulators = 4, .lanes = 1, .in_turn = true};
  return by_precision<T>(Stage{.accumulators = 4, .lanes = 4}, {.accumulators = 4, .lanes = 2},
                         {.lanes = 2, .step = 8}, {.accumulators = 4, .lanes = 2, .in_turn = true});
}

}  // namespace qel::spblas
