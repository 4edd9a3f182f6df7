// x := op(A) * x for a triangular matrix in packed storage, in place. The columns go in an order in
// which no element is overwritten before its last use.

#include "blas/level2/packed/triangular.hpp"
#include "kernel_api/level2_band.hpp"

namespace qel {
namespace {

// Orders for real numbers. In columns() entry r of a block is row r and a digit is a column; in
// dots() entry c is column c and a digit is a row. The unit tables put = where the others name the
// diagonal, so a unit diagonal is never read from storage.
template <class T>
struct Product {
  static constexpr bool single = std::same_as<T, float>;

  static constexpr ColumnOrder columns(PackedCase c) {
    // The first order starts from the products and adds what the row held at the end. The second
    // gives fma(a1, x1, fma(a2, x2, held)) + fma(a0, x0, a3 * x3).
    const Order leading = "1023+", trailing = "+21|30";
    if (!c.upper)
      return {.columns = 4,
              .rows = c.adjacent ? leading : trailing,
              .block = {"0", "10", "102", "1023"},
              .unit_block = {"=", "=0", "=01", "102="}};
    if (!c.adjacent)
      return {.columns = 4,
              .rows = trailing,
              .block = {"10|2d", "213", "32", "3"},
              .unit_block = {"=bcd", "=23", "=3", "="}};
    // Row r of an upper block takes the columns r to 3 only, so row 3 is its diagonal product
    // alone.
    return {.columns = 4,
            .rows = leading,
            .last_rows = single ? trailing : leading,
            .block = {"2130", "213", "32", "3"},
            .unit_block = {"213=", "=23", "=3", "="},
            .lanes = 8};
  }
  static constexpr ColumnOrder last_column(bool) {
    return {.columns = 1, .rows = "+0", .block = {"0"}, .unit_block = {"="}};
  }

  static constexpr DotOrder dots(PackedCase c) {
    constexpr int width = Vec<T>::lanes;
    DotOrder order{.columns = 4,
                   .sums = plan({.lanes = width, .fused = fused},
                                single && c.adjacent ? Rest::separate : Rest::fused)};
    // A lower column c takes the rows c to 3, an upper one the rows 0 to c. They are seeds, so
    // they are summed before the dots over the other rows.
    if (!c.upper) {
      order.seeds = {"10|2d", "21d", "32", "3"};
      order.unit_seeds = {"=bcd", "=cd", "=d", "="};
    } else if (c.adjacent) {
      order.seeds = {"0", "01", "12a", "13|2a"};
      order.unit_seeds = {"=", "=a", "=ba", "=bca"};
    } else {
      // The last seed is fma(a3, x3, a0 * x0) + (a1 * x1 + x2 * a2), where the letter c makes the
      // product of row 2 rounded before it is added.
      order.seeds = {"0", "01", "0b2", "03|1c"};
      order.unit_seeds = {"=", "=a", "=ab", "=abc"};
    }
    return order;
  }
  static constexpr DotOrder last_dot(PackedCase) {
    return {.columns = 1, .seeds = {"0"}, .unit_seeds = {"="}};
  }
};

// The lower triangle of both complex types.
constexpr ColumnOrder complex_lower(Order rows, bool adjacent) {
  // Adjacency changes row 3 alone: in its diagonal product the matrix element leads beside
  // adjacent vectors, x beside strided ones.
  return {.columns = 4,
          .rows = rows,
          .block = {"0", "01", "012", adjacent ? "0123" : "012d"},
          .unit_block = {"=", "=0", "01=", "012="}};
}

template <>
struct Product<ComplexFloat> {
  static constexpr ColumnOrder columns(PackedCase c) {
    if (!c.upper) return complex_lower("abcd+", c.adjacent);
    // Two columns here, not four, which is why tpmv() takes the width of its blocks from the
    // order.
    if (!c.adjacent)
      return {.columns = 2, .rows = "ab+", .block = {"01", "1"}, .unit_block = {"=1", "="}};
    return {.columns = 4,
            .rows = "abcd+",
            .block = {"123a", "123", "23", "3"},
            .unit_block = {"123=", "=23", "=3", "="}};
  }
  static constexpr ColumnOrder last_column(bool upper) {
    return {.columns = 1, .rows = "+a", .block = {upper ? "0" : "a"}, .unit_block = {"="}};
  }

  static constexpr DotOrder dots(PackedCase c) {
    DotOrder order{.columns = 4, .sums = plan({.lanes = 4})};
    order.leads = {!(c.adjacent && c.conjugated), c.upper && !c.conjugated};
    if (!c.upper) {
      order.seeds = {c.conjugated && !c.adjacent ? "a123" : "abcd", "123", "23", "3"};
      order.unit_seeds = {c.conjugated && !c.adjacent ? "=123" : "=bcd", "=23", "=3", "="};
    } else if (!c.adjacent) {
      order.seeds = {"0", "01", "012", "0123"};
      order.unit_seeds = {"=", "=0", "=01", "=012"};
      order.down = true;
    } else if (c.conjugated) {
      // These orders are applied after the dots, and + marks where the dots enter. Column 2 is
      // ((a1 * x1 + a2 * x2) + dots) + x0 * a0.
      order.block = {"+a", "1+a", "12+a", "123a+"};
      order.unit_block = {"+=", "=+a", "=1+a", "=12a+"};
    } else {
      order.block = {"+a", "1+a", "12+0", "+0123"};
      order.unit_block = {"+=", "=+a", "=1+0", "=120+"};
    }
    return order;
  }
  static constexpr DotOrder last_dot(PackedCase c) {
    return {.columns = 1,
            .leads = matrix_leads,
            .seeds = {"0"},
            .unit_seeds = {"="},
            .down = c.upper && !c.adjacent};
  }
};

template <>
struct Product<ComplexDouble> {
  static constexpr ColumnOrder columns(PackedCase c) {
    if (!c.upper) return complex_lower("0123+", c.adjacent);
    // Adjacency moves only the diagonal term of row 0: last beside adjacent vectors, first beside
    // strided ones.
    return {.columns = 4,
            .rows = "0123+",
            .block = {c.adjacent ? "1230" : "0123", "123", "23", "3"},
            .unit_block = {c.adjacent ? "123=" : "=123", "=23", "=3", "="}};
  }
  static constexpr ColumnOrder last_column(bool upper) {
    return {.columns = 1, .rows = "+0", .block = {upper ? "0" : "a"}, .unit_block = {"="}};
  }

  static constexpr DotOrder dots(PackedCase c) {
    DotOrder order{.columns = 4, .sums = plan({.lanes = 2})};
    order.leads = {!(c.adjacent && c.conjugated), c.upper && !c.conjugated};
    // Conjugated lower columns use the same seeds for both kinds of vectors; without conjugation
    // column 0 differs, in which factor leads in row 1.
    if (!c.upper && c.conjugated) {
      order.seeds = {"abcd", "bcd", "cd", "d"};
      order.unit_seeds = {"=bcd", "=cd", "=d", "="};
    } else if (!c.upper) {
      order.seeds = {c.adjacent ? "abcd" : "a1cd", "123", "23", "3"};
      order.unit_seeds = {c.adjacent ? "=bcd" : "=1cd", "=23", "=3", "="};
    } else if (c.adjacent && c.conjugated) {
      order.seeds = {"a", "ba", "bca", "bcda"};
      order.unit_seeds = {"=", "=a", "=ba", "=bca"};
    } else if (c.adjacent) {
      order.seeds = {"a", "1a", "120", "1230"};
      order.unit_seeds = {"=", "=a", "=10", "=120"};
    } else if (c.conjugated) {
      order.seeds = {"a", "ab", "abc", "abcd"};
      order.unit_seeds = {"=", "=a", "=ab", "=abc"};
    } else {
      order.seeds = {"0", "01", "012", "0123"};
      order.unit_seeds = {"=", "=0", "=01", "=012"};
    }
    return order;
  }
  static constexpr DotOrder last_dot(PackedCase c) {
    return {.columns = 1,
            .leads = c.conjugated ? vector_leads : matrix_leads,
            .seeds = {c.conjugated ? "a" : "0"},
            .unit_seeds = {"="}};
  }
};

// x := A * x for the columns from j on, and what they add to the rows outside their block.
template <ColumnOrder order, class T, class X>
[[gnu::flatten]] void multiply(const PackedTriangle<const T>& a, bool unit, int64_t j, X x) {
  const PackedBlock<order.columns, T, X> block(a, j, x);
  block.template update_rows<order>();
  // The factors are read from block.t, not from x: in a lower block x[j] already holds its result
  // when row 1 still needs the old value.
  unrolled<order.columns>([&]<int r>(Constant<r>) {
    // The value for + is zero, because a row of the block is replaced, not added to. The last
    // member is the old x[j + r], which = stands for.
    const Terms terms{[&](int k) { return block.column[k][j + r]; },
                      [&](int k) { return block.t[k]; }, T{}, block.t[r]};
    x[j + r] = unit ? ordered_sum<order.unit_block[r]>(terms) : ordered_sum<order.block[r]>(terms);
  });
}

// What the elements within a block add to its sums.
template <Block orders, bool conjugated, int count, class T, class X>
void add_own_rows(const PackedBlock<count, T, X>& block, T (&sums)[count]) {
  // Called before and after add_dots(). The old sums[c] enters only through a + in the order:
  // seeds may do without, since the sums are zero then, but an order applied after the dots must
  // have one or it drops them.
  unrolled<count>([&]<int c>(Constant<c>) {
    const auto element = [&](int k) {
      const T stored = block.column[c][block.j + k];
      // The diagonal is conjugated like the other elements when an order names it.
      return conjugated ? conj(stored) : stored;
    };
    sums[c] = ordered_sum<orders[c]>(
        Terms{element, [&](int k) { return block.t[k]; }, sums[c], block.t[c]});
  });
}

template <DotOrder order, bool conjugated, class T, class X>
[[gnu::flatten]] void multiply_transposed(const PackedTriangle<const T>& a, bool unit, int64_t j,
                                          X x) {
  const PackedBlock<order.columns, T, X> block(a, j, x);
  // First the seeds, then the dots over the rows outside the block, then the orders in block. x is
  // written last, once all sums are complete.
  T sums[order.columns] = {};
  unit ? add_own_rows<order.unit_seeds, conjugated>(block, sums)
       : add_own_rows<order.seeds, conjugated>(block, sums);
  block.template add_dots<order, conjugated, false>(sums);
  unit ? add_own_rows<order.unit_block, conjugated>(block, sums)
       : add_own_rows<order.block, conjugated>(block, sums);
  EACH(c, order.columns) x[j + c] = sums[c];
}

template <bool upper, class T, class X>
void tpmv(Op op, const PackedTriangle<const T>& a, bool unit, X x) {
  constexpr bool adjacent = std::is_pointer_v<X>;
  if (op == Op::none) {
    constexpr ColumnOrder block = Product<T>::columns({upper, adjacent}),
                          last = Product<T>::last_column(upper);
    // An upper column adds to the rows above it, so the blocks go from the first column on and
    // each x[j] keeps its old value until its own turn. A lower triangle goes the other way.
    return in_blocks<block.columns>(a.n, upper, false, [&]<bool alone>(Constant<alone>, int64_t j) {
      multiply<(alone ? last : block)>(a, unit, j, x);
    });
  }
  const auto transposed = [&]<bool conjugated>(Constant<conjugated>) {
    constexpr DotOrder block = Product<T>::dots({upper, adjacent, conjugated}),
                       last = Product<T>::last_dot({upper, adjacent, conjugated});
    // The transposed product reads the rows that the plain one writes, so the direction is
    // reversed. The literal 4 has to match the columns that dots() gives for every type.
    in_blocks<4>(a.n, !upper, false, [&]<bool alone>(Constant<alone>, int64_t j) {
      multiply_transposed<(alone ? last : block), conjugated>(a, unit, j, x);
    });
  };
  // For real T both branches pass Constant<false>, so no conjugated variant is instantiated.
  if (Complex<T> && op != Op::transpose)
    transposed(Constant<Complex<T>>{});
  else
    transposed(Constant<false>{});
}

}  // namespace
}  // namespace qel

#define TPMV(p, T) QEL_PACKED_TRIANGLE(p, T, tpmv)
QEL_FOR_SDCZ(TPMV)
