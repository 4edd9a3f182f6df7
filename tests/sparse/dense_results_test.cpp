// The kernels behind sparse products with a dense result, and behind sums. Elements are small
// integers, so every result is exact; NaN stands in all that must not be read.

#include "kernel_api/sparse_products.hpp"
#include "tests/sparse/blocks.hpp"

namespace qel::test {
namespace {

// Only the width of the indices is a type parameter. The tests go through the value types
// themselves, in a lambda handed to for_all_precisions, so a failing ASSERT leaves that lambda and
// not the whole test.
template <class Width>
class DenseResults : public testing::Test {};
TYPED_TEST_SUITE(DenseResults, Widths);

// One call handles one row of blocks of x and adds alpha times its product with y to the matching
// rows of C. Kernels for C by rows also scale the old C by beta. Those for C by columns take no
// beta, so there the old elements must come through once and not twice.
TYPED_TEST(DenseResults, of_two_factors) {
  using Int = TypeParam;
  for_all_precisions([]<class T>(T) {
    // Size 0 selects the csr kernels, which know no blocks, and the other sizes select the bsr
    // kernels. Blocks of size 1 are therefore tested apart from plain elements, though both have
    // the same shape.
    for (const Int size : {0, 1, 2, 3, 4, 5, 8, 9})
      for (const int storage : {0, 1, 2, 3})
        for (const bool by_columns : {false, true})
          for (const bool with_alpha : {false, true}) {
            // Bit 0 of storage puts the blocks of x by columns, bit 1 those of y: storage 2 is x
            // by rows and y by columns.
            const bool blocks = size > 0, a_columns = storage & 1, b_columns = storage & 2;
            // Without blocks there is no order inside them to vary, so only storage 0 remains.
            if (!blocks && (a_columns || b_columns)) continue;
            // The block kernels take alpha in any case, so a run without it would have no kernel
            // of its own.
            if (blocks && !with_alpha) continue;
            // Indices count from one exactly when the blocks of x are by columns, which covers
            // both bases without another loop. Size 0 still needs b = 1, so that areas and the
            // dimensions of C come out as for single elements.
            const Int b = std::max<Int>(size, 1), area = b * b, base = a_columns;
            Random random;
            const auto x = some_rows<T, Int>(6, 5, b, base, a_columns, random);
            const auto y = some_rows<T, Int>(5, 7, b, base, b_columns, random);
            const auto want = x.dense() * y.dense();
            const T alpha = with_alpha ? T{3} : T{1}, beta{2};
            Lines<T> c(6 * b, 7 * b, by_columns);
            // The old value depends on the place, so a kernel that scales or adds to the wrong
            // element shows up.
            for (int64_t i = 0; i < 6 * b; ++i)
              for (int64_t j = 0; j < 7 * b; ++j) c(i, j) = T{Real<T>(i + j)};
            const Int ld = c.lines.ld, n = 7 * b;
            for (Int r = 0; r < 6; ++r) {
              // Stored columns are used as they stand, so C begins `base` columns earlier.
              T* const row = &c(r * b, 0) - base * b * (by_columns ? ld : 1);
              // The row of x is passed by pointers to its first entry, with the base taken off
              // here. The arrays of y are moved back by the base instead, since the kernel looks
              // them up with stored indices: with base 1, column 1 of x reads yi[1], which is
              // start[0].
              const Int from = x.start[r] - base, count = x.start[r + 1] - x.start[r];
              const Int* const column = x.column.data() + from;
              const T* const value = x.value.data() + from * area;
              const T* const yv = y.value.data() - base * area;
              const Int *const yi = y.start.data() - base, *const yj = y.column.data() - base;
              // Size 0 with alpha and C by rows gives csr_ng_n_spmmd_alf_c_ker. Block names have
              // no alf_, as they do not come in two kinds.
              const std::string name = (blocks ? "bsr_ng_n_spmmd_" : "csr_ng_n_spmmd_") +
                                       std::string(!blocks && with_alpha ? "alf_" : "") +
                                       (by_columns ? "f_ker" : "c_ker");
              using N = Names<T, Int>;
              // The signature must fit the name just built, because find casts to the type given
              // here. Kernels by columns get ld but neither n, base nor beta. The block kernel by
              // rows takes ld last, and the csr kernels by rows take none.
              if (by_columns && blocks)
                N::template find<int32_t(QEL_BSR_SPMMD_F(T, Int))>(name)(
                    count, column, value, yv, yi, yi + 1, yj, row, ld, alpha, a_columns, b_columns,
                    b);
              else if (blocks)
                N::template find<int32_t(QEL_BSR_SPMMD_C(T, Int))>(name)(
                    count, column, value, n, base, yv, yi, yi + 1, yj, row, beta, alpha, a_columns,
                    b_columns, b, ld);
              else if (by_columns && with_alpha)
                N::template find<int32_t(QEL_SPMMD_F(T, Int), T)>(name)(
                    count, column, value, yv, yi, yi + 1, yj, row, ld, alpha);
              else if (by_columns)
                N::template find<int32_t(QEL_SPMMD_F(T, Int))>(name)(count, column, value, yv, yi,
                                                                     yi + 1, yj, row, ld);
              else if (with_alpha)
                N::template find<int32_t(QEL_SPMMD_C(T, Int), T)>(name)(
                    count, column, value, n, base, yv, yi, yi + 1, yj, row, beta, alpha);
              else
                N::template find<int32_t(QEL_SPMMD_C(T, Int))>(name)(count, column, value, n, base,
                                                                     yv, yi, yi + 1, yj, row, beta);
            }
            // At i = 2, j = 3 the old element is 5, so 10 is expected besides the product if C is
            // by rows, and 5 if it is by columns.
            for (int64_t i = 0; i < 6 * b; ++i)
              for (int64_t j = 0; j < 7 * b; ++j)
                ASSERT_TRUE(c(i, j) ==
                            mul(alpha, want(i, j)) + T{Real<T>((i + j) * (by_columns ? 1 : 2))})
                    << size << storage << by_columns << with_alpha << ": " << i << ' ' << j;
          }
  });
}

// Two families are compared with dense products: the first gets A and a ready transpose T and
// makes A * T, the second gets A alone and makes A' * A. Both are checked as upper triangles.
TYPED_TEST(DenseResults, of_a_matrix_and_its_transpose) {
  using Int = TypeParam;
  for_all_precisions([]<class T>(T) {
    for (const bool by_columns : {false, true})
      for (const Int base : {0, 1})
        for (const T alpha : {T{1}, T{3}})
          for (const T beta : {T{}, T{2}}) {
            Random random;
            const Int k = base ? 70 : 7;
            const auto a = some_rows<T, Int>(11, k, 1, base, false, random, k - 7);
            // T counts from the other base than A, so a kernel that used one base for both would
            // go astray.
            const auto t = transposed(a, Int(1 - base));
            const std::string end =
                std::string(is_one(alpha) ? "" : "alf_") + (by_columns ? "f_ker" : "c_ker");
            using N = Names<T, Int>;
            // Two calls share the 11 rows of the result, as pieces of a parallel run would. Rows 4
            // to 10 must come out right although rows 0 to 3 were done by another call.
            const Int parts[][2] = {{0, 4}, {4, 11}};
            Lines<T> c = upper(11, by_columns, beta), d = upper(k, by_columns, beta);
            for (const auto& [first, last] : parts) {
              // There is one counter for each of the k rows of T, and each part starts from zeros.
              // The second part thus begins at row 4 without the counts that the first part left.
              Array<Int> passed(k, 0);
              // With alpha one the kernel has no alpha argument. Otherwise alpha comes just before
              // beta, and the name has alf_.
              if (is_one(alpha))
                N::template find<void(QEL_SYRKD_N(T, Int), T, T*, Int)>("csr__g_n_syrkd_" + end)(
                    first, last, 11, MATRIX(a), MATRIX(t), passed.data(), beta, c.lines.data(),
                    c.lines.ld);
              else
                N::template find<void(QEL_SYRKD_N(T, Int), T, T, T*, Int)>("csr__g_n_syrkd_" + end)(
                    first, last, 11, MATRIX(a), MATRIX(t), passed.data(), alpha, beta,
                    c.lines.data(), c.lines.ld);
            }
            // T is used as it is given, so nothing is conjugated in this expectation. The kernel
            // below sees only A and has to conjugate by itself.
            expect_upper(c, a.dense() * turned(a.dense()), alpha, beta, "A * T " + end);
            // All rows go into one call here: a row of A contributes to elements all over the
            // result, so rows of A do not divide it.
            if (is_one(alpha))
              N::template find<void(QEL_SYRKD_T(T, Int), T, T*, Int)>("csr__g_t_syrkd_" + end)(
                  0, 11, k, MATRIX(a), beta, d.lines.data(), d.lines.ld);
            else
              N::template find<void(QEL_SYRKD_T(T, Int), T, T, T*, Int)>("csr__g_t_syrkd_" + end)(
                  0, 11, k, MATRIX(a), alpha, beta, d.lines.data(), d.lines.ld);
            expect_upper(d, turned(conjugated(a.dense())) * a.dense(), alpha, beta,
                         "A' * A " + end);
          }
  });
}

// The result is alpha * A * B * A' + beta * C, where B is given by its upper triangle alone.
TYPED_TEST(DenseResults, of_a_matrix_from_both_sides) {
  using Int = TypeParam;
  for_all_precisions([]<class T>(T) {
    for (const bool by_columns : {false, true})
      for (const Int base : {0, 1})
        for (const T beta : {T{}, T{2}}) {
          constexpr Int k = 13;
          Random random;
          const auto a = some_rows<T, Int>(11, k, 1, base, false, random);
          Lines<T> b(k, k, by_columns), c = upper(11, by_columns, beta);
          Dense<T> whole{k, k};
          for (int64_t i = 0; i < k; ++i)
            for (int64_t j = i; j < k; ++j) {
              b(i, j) = small<T>(random);
              // The lower half mirrors the upper one, conjugated. On the diagonal both assignments
              // hit the same element and the second wins, so it stays as stored, imaginary part
              // included.
              whole(j, i) = conj(b(i, j)), whole(i, j) = b(i, j);
            }
          const T alpha{2};
          const Int parts[][2] = {{0, 4}, {4, 11}};
          for (const auto& [first, last] : parts) {
            // Work space for the kernel, as long as a row of A * B, and made anew for each part.
            Array<T> row(k);
            Names<T, Int>::template find<void(QEL_SYPRD(T, Int))>(
                by_columns ? "csr__g_n_syprd_f_ker" : "csr__g_n_syprd_c_ker")(
                first, last, 11, k, MATRIX(a), b.lines.data(), b.lines.ld, alpha, beta,
                c.lines.data(), c.lines.ld, row.data());
          }
          expect_upper(c, a.dense() * whole * turned(conjugated(a.dense())), alpha, beta, "syprd");
        }
  });
}

// Rows that ascend are merged, others find their columns by a marker.
TYPED_TEST(DenseResults, and_sums_of_rows) {
  using Int = TypeParam;
  for_all_precisions([]<class T>(T) {
    for (const Int size : {1, 2, 3, 5})
      for (const int storage : {0, 1, 2, 3, 4, 5, 6, 7})
        for (const bool sorted : {false, true}) {
          // Three bits give the order inside the blocks of a, b and c: storage 5 has a and c by
          // columns and b by rows.
          const bool a_columns = storage & 1, b_columns = storage & 2, c_columns = storage & 4;
          Random random;
          auto a = some_rows<T, Int>(9, 8, size, 1, a_columns, random);
          auto b = some_rows<T, Int>(9, 8, size, 0, b_columns, random);
          // The outer call also restores the bases, 1 for a and 0 for b, on which the offsets and
          // the kernel calls below rely.
          if (sorted)  // those of a transpose do
            a = transposed(transposed(a, Int{0}), Int{1}),
            b = transposed(transposed(b, Int{0}), Int{0});
          const T alpha{3};
          const Dense<T> x = a.dense(), y = b.dense();
          const int64_t area = size * size;
          // One entry for each column of blocks. All nine rows share it, so a call that did not
          // put back its zeros would mislead the next one.
          Array<Int> marker(8, 0);
          for (Int r = 0; r < 9; ++r) {
            const int64_t i = a.start[r] - a.base, j = b.start[r];
            // The kernels are not told how much room c has, so the columns of the union are
            // counted first. Adding 1 takes a column of b to the base of a: with columns 1, 3 in a
            // and 2, 5 in b, 2 becomes 3 and is found, 5 becomes 6 and is new, and the count is 3.
            Int count = a.start[r + 1] - a.start[r];
            for (Int p = b.start[r]; p < b.start[r + 1]; ++p)
              count += std::count(&a.column[0] + i, &a.column[0] + (a.start[r + 1] - a.base),
                                  b.column[p] + 1) == 0;
            Rows<T, Int> c{1, 8, size, 1, c_columns, Array<Int>(2, 0)};
            // The count has to be in place before make_room, which takes no argument and can size
            // the arrays only by what c holds.
            c.start[1] = count;
            c.make_room();
            if (sorted)
              Names<T, Int>::template find<void(QEL_ADD_SORTED(T, Int))>("add_sorted_ker")(
                  size, 8, 1, 0, 1, a_columns, b_columns, c_columns, &a.start[r], &a.start[r + 1],
                  a.column.data() + i, a.value.data() + i * area, &b.start[r], &b.start[r + 1],
                  b.column.data() + j, b.value.data() + j * area, c.column.data(), c.value.data(),
                  alpha);
            else
              Names<T, Int>::template find<void(QEL_ADD_UNSORTED(T, Int))>("add_unsorted_ker")(
                  size, 8, 1, 0, 1, a_columns, b_columns, c_columns, &a.start[r], &a.start[r + 1],
                  a.column.data() + i, a.value.data() + i * area, &b.start[r], &b.start[r + 1],
                  b.column.data() + j, b.value.data() + j * area, c.column.data(), c.value.data(),
                  alpha, marker.data());
            // Alpha belongs to a alone; b is added as it is.
            const Dense<T> row = c.dense();
            for (int64_t l = 0; l < size; ++l)
              for (int64_t m = 0; m < 8 * size; ++m)
                ASSERT_TRUE(row(l, m) == mul(alpha, x(r * size + l, m)) + y(r * size + l, m))
                    << size << ' ' << storage << sorted;
          }
          EXPECT_TRUE(marker == Array<Int>(8, 0));
        }
  });
}

}  // namespace
}  // namespace qel::test
