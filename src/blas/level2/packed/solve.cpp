// Solves op(A) * x = b for a triangular matrix in packed storage, in place.

#include "base/divided.hpp"
#include "blas/level2/packed/triangular.hpp"
#include "kernel_api/level2_band.hpp"

namespace qel {
namespace {

// The products are taken away: x stands for -x in the orders below.
template <class T>
struct Solution {
  static constexpr bool single = std::same_as<T, float>;

  // Row 2 of a lower block is "+10": b2 + a1 * -x1 + a0 * -x0, then divided by the diagonal in
  // solve(). An order may name only unknowns solved before its own: smaller numbers in a lower
  // block, larger ones in an upper.
  static constexpr ColumnOrder columns(PackedCase c) {
    const Order leading = "+0123", trailing = "+20|31";
    ColumnOrder order{.columns = 4,
                      .rows = c.adjacent ? leading : trailing,
                      .last_rows = trailing,
                      .block = {"+", "+0", "+10", "+210"}};
    if (c.upper)
      order.block = {c.adjacent ? "+321" : "+213", c.adjacent ? "+32" : "+23", "+3", "+"};
    // The diagonal is not a term, it only divides, so a unit triangle can share the table.
    order.unit_block = order.block;
    return order;
  }
  static constexpr ColumnOrder last_column = {
      .columns = 1, .rows = "+0", .block = {"+"}, .unit_block = {"+"}};

  // Here entry c is column c and the digits are rows. An upper block is solved from column 0 on, a
  // lower one from column 3 back, so the entry solved first is a bare +.
  static constexpr DotOrder dots(PackedCase c) {
    constexpr int width = Vec<T>::lanes;
    return {.columns = 4,
            .sums = plan({.lanes = width, .fused = fused},
                         single && c.adjacent && c.upper ? Rest::separate : Rest::fused),
            .block = c.upper ? Block{"+", "+0", "+01", "+012"} : Block{"+321", "+32", "+3", "+"},
            .down = !c.upper};
  }
  static constexpr DotOrder last_dot(PackedCase c) {
    return {.columns = 1,
            .sums = single && !c.adjacent && !c.upper
                        ? plan({.accumulators = 2, .lanes = 1}, Rest::fused)
                        : SumPlan{},
            .down = !c.upper};
  }
};

template <>
struct Solution<ComplexFloat> {
  // Where the numbers agree with the real orders, letters instead of digits change which factor
  // leads in the complex product.
  static constexpr ColumnOrder columns(PackedCase c) {
    ColumnOrder order{.columns = 4,
                      .rows = c.adjacent ? "+abcd" : "+0123",
                      .last_rows = "+0123",
                      .block = {"+", "+0", "+10", "+cba"}};
    if (c.upper)
      order.block = {c.adjacent ? "+dcb" : "+cbd", c.adjacent ? "+32" : "+23", "+3", "+"};
    order.unit_block = order.block;
    return order;
  }
  static constexpr ColumnOrder last_column = Solution<float>::last_column;

  static constexpr DotOrder dots(PackedCase c) {
    DotOrder order{.columns = 4,
                   .sums = plan({.lanes = 4}),
                   .leads = {!(c.upper && c.adjacent && c.conjugated), c.upper && !c.conjugated},
                   .down = !c.upper};
    if (c.conjugated) {
      order.block = c.upper ? Block{"+", "+0", "+01", "+012"} : Block{"+321", "+32", "+3", "+"};
      order.unit_block = order.block;
    } else {
      // The unit table differs in one column for each triangle: column 2 of an upper block, column
      // 1 of a lower one. There x leads in the second product.
      order.block = c.upper ? Block{"+", "+a", "+01", "+012"} : Block{"+321", "+32", "+d", "+"};
      order.unit_block =
          c.upper ? Block{"+", "+a", "+0b", "+012"} : Block{"+321", "+3c", "+d", "+"};
    }
    return order;
  }
  static constexpr DotOrder last_dot(PackedCase c) {
    return {.columns = 1, .leads = vector_leads, .down = !c.upper};
  }
};

template <>
struct Solution<ComplexDouble> {
  static constexpr ColumnOrder columns(PackedCase c) {
    // Strided vectors go one column at a time, and tpsv() takes that width from the order.
    if (!c.adjacent) return last_column;
    // A unit diagonal changes the order of the products in rows 2 and 3 of a lower block; an upper
    // block has one table for both.
    const Block lower = {"+", "+0", "+10", "+210"}, lower_unit = {"+", "+0", "+01", "+021"},
                back = {"+321", "+32", "+3", "+"};
    return {.columns = 4,
            .rows = "+0123",
            .block = c.upper ? back : lower,
            .unit_block = c.upper ? back : lower_unit};
  }
  static constexpr ColumnOrder last_column = Solution<float>::last_column;

  static constexpr DotOrder dots(PackedCase c) {
    // The leads depend on the unit diagonal, so solve_transposed() has to know it at compile time.
    return {.columns = 4,
            .sums = plan({.lanes = 2}),
            .leads = {!(c.upper && c.conjugated), c.upper && !c.conjugated && !c.unit},
            .block = c.upper ? Block{"+", "+0", "+01", "+012"} : Block{"+321", "+32", "+3", "+"},
            .down = !c.upper};
  }
  static constexpr DotOrder last_dot(PackedCase c) {
    return {.columns = 1, .leads = vector_leads, .down = !c.upper && !c.unit};
  }
};

// The columns from j on, which are then taken away from the rows outside their block.
template <bool upper, ColumnOrder order, class T, class X>
[[gnu::flatten]] void solve(const PackedTriangle<const T>& a, bool unit, int64_t j, X x) {
  constexpr int count = order.columns;
  PackedBlock<count, T, X> block(a, j, x);
  unrolled<count>([&]<int step>(Constant<step>) {
    // An upper block is solved upwards: with four columns, step 0 is row 3.
    constexpr int r = upper ? count - 1 - step : step;
    // block.t[r] is the right-hand side until row r is solved and minus the solution afterwards.
    // The orders rely on both meanings.
    const Terms terms{[&](int k) { return block.column[k][j + r]; },
                      [&](int k) { return block.t[k]; }, block.t[r]};
    T solved = unit ? ordered_sum<order.unit_block[r]>(terms) : ordered_sum<order.block[r]>(terms);
    // Skipped for a unit diagonal, whose stored elements are not read.
    if (!unit) solved = divided(solved, block.column[r][j + r]);
    x[j + r] = solved;
    // The sign turns the additions of the later rows and of update_rows() into subtractions.
    block.t[r] = -solved;
  });
  // Has to follow the loop, since it needs all of block.t negated and solved. In product.cpp the
  // same call can come first, because the factors are known there.
  block.template update_rows<order>();
}

template <bool upper, DotOrder order, bool conjugated, class T, class X>
[[gnu::flatten]] void solve_transposed(const PackedTriangle<const T>& a, bool unit, int64_t j,
                                       X x) {
  constexpr int count = order.columns;
  PackedBlock<count, T, X> block(a, j, x);
  // The sums start from the right-hand sides. They are kept apart from block.t, whose entries
  // become minus the solutions one by one while later columns still need their sums.
  T sums[count];
  std::copy_n(block.t, count, sums);
  block.template add_dots<order, conjugated, true>(sums);
  unrolled<count>([&]<int step>(Constant<step>) {
    // Column c needs the unknowns on its own side of the diagonal: those before it in an upper
    // block, those after it in a lower one.
    constexpr int c = upper ? step : count - 1 - step;
    const auto element = [&](int k) {
      const T stored = block.column[c][j + k];
      return conjugated ? conj(stored) : stored;
    };
    const Terms terms{element, [&](int k) { return block.t[k]; }, sums[c]};
    T solved = unit ? ordered_sum<order.unit_block[c]>(terms) : ordered_sum<order.block[c]>(terms);
    // element() conjugates the divisor together with the rest of the column.
    if (!unit) solved = divided(solved, element(c));
    x[j + c] = solved;
    block.t[c] = -solved;
  });
}

// In double precision beside a strided vector, one unknown at a time: two neighbouring rows share a
// lane, and the row next to the diagonal comes apart when it has no partner.
template <bool upper, bool conjugated>
[[gnu::flatten]] void solve_strided(const PackedTriangle<const ComplexDouble>& a, bool unit,
                                    int64_t j, Strided<ComplexDouble> x) {
  using T = ComplexDouble;
  const T* column = a(j).at;
  // The rows outside the diagonal are walked from the farthest towards it. A lower triangle with
  // a.n = 6 and j = 2 gives far = 5, count = 3 and way = -1, that is rows 5, 4 and 3.
  const int64_t far = upper ? 0 : a.n - 1, count = upper ? j : a.n - 1 - j, way = upper ? 1 : -1;
  const Strided<const T> elements{column + far, way};
  const Strided<T> solved{&x[far], way * x.inc};
  T sum = lane_sum<plan({.lanes = 2, .step = 8})>(count / 2 * 2, x[j], [&]<class V>(int64_t i) {
    constexpr int64_t gap = lanes<V>;
    // For two lanes the starts 0, 2, 4, 6 become 0, 1, 4, 5, and the second lane lies two elements
    // further on. One lane thus sums the elements 0, 1, 4, 5, the other 2, 3, 6, 7.
    if (gap == 2) i = i / 4 * 4 + i % 4 / 2;
    Factors<V> f = factors<Leads{true, !conjugated}, conjugated, V>(
        Strided<const T>{&elements[i], gap * way}, Strided<T>{&solved[i], gap * solved.inc}, 0);
    // One factor is negated, so the sum that starts at x[j] loses the products.
    f.lead = -f.lead;
    return f;
  });
  // With count = 3 the sum above covers elements 0 and 1; element 2, next to the diagonal, is
  // taken away here.
  if (count % 2) {
    const auto f = factors<vector_leads, conjugated, T>(elements, solved, count - 1);
    sum = sum - mul(f.lead, f.other);
  }
  if (!unit) sum = divided(sum, conjugated ? conj(column[j]) : column[j]);
  x[j] = sum;
}

template <bool upper, bool conjugated, class T, class X>
[[gnu::flatten]] void solve_transposed(const PackedTriangle<const T>& a, bool unit, X x) {
  constexpr bool adjacent = std::is_pointer_v<X>;
  if constexpr (!adjacent && std::same_as<T, ComplexDouble>) {
    in_blocks<1>(a.n, upper, true,
                 [&](auto, int64_t j) { solve_strided<upper, conjugated>(a, unit, j, x); });
  } else {
    // The flag becomes a constant because dots() and last_dot() may choose by it.
    const auto solve = [&]<bool unit_diagonal>(Constant<unit_diagonal>) {
      constexpr DotOrder block = Solution<T>::dots({upper, adjacent, conjugated, unit_diagonal}),
                         last = Solution<T>::last_dot({upper, adjacent, conjugated, unit_diagonal});
      in_blocks<4>(a.n, upper, true, [&]<bool alone>(Constant<alone>, int64_t j) {
        solve_transposed<upper, (alone ? last : block), conjugated>(a, unit, j, x);
      });
    };
    if (unit)
      solve(Constant<true>{});
    else
      solve(Constant<false>{});
  }
}

template <bool upper, class T, class X>
void tpsv(Op op, const PackedTriangle<const T>& a, bool unit, X x) {
  if (op == Op::none) {
    constexpr ColumnOrder block = Solution<T>::columns({upper, std::is_pointer_v<X>}),
                          last = Solution<T>::last_column;
    // The last unknown of an upper triangle depends on no other, so the blocks start from the end;
    // a lower triangle starts from column 0. Transposition reverses both.
    in_blocks<block.columns>(a.n, !upper, false, [&]<bool alone>(Constant<alone>, int64_t j) {
      solve<upper, (alone ? last : block)>(a, unit, j, x);
    });
  } else if (Complex<T> && op != Op::transpose) {
    solve_transposed<upper, Complex<T>>(a, unit, x);
  } else {
    solve_transposed<upper, false>(a, unit, x);
  }
}

}  // namespace
}  // namespace qel

#define TPSV(p, T) QEL_PACKED_TRIANGLE(p, T, tpsv)
QEL_FOR_SDCZ(TPSV)
