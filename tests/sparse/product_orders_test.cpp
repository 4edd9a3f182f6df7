// How the kernels behind sparse products round. Each result is worked out beside the test, on
// numbers that round.

#include "kernel_api/sparse_products.hpp"
#include "tests/sparse/blocks.hpp"
#include "tests/sparse/joined.hpp"

namespace qel::test {
namespace {

template <class Width>
class ProductOrders : public testing::Test {};
TYPED_TEST_SUITE(ProductOrders, Widths);

// ---- how a term joins a sum ----

template <class T>
T finished(T sum, T a, T b) {
  // The product is complete before it joins the sum, so the addition has a rounding of its own,
  // where a fused multiply-add would round once for both.
  return sum + mul(a, b);
}
template <class T>
T apart(T sum, T a, T b) {  // every product of parts is rounded
  // Each partial product is rounded by itself. Fusing one of them with the addition would leave it
  // unrounded and could change the last bits.
  if constexpr (Complex<T>)
    return sum + T{rounded(a.re * b.re) - rounded(a.im * b.im),
                   rounded(a.re * b.im) + rounded(a.im * b.re)};
  else
    return sum + rounded(a * b);
}
template <class T>
constexpr bool single = std::same_as<T, ComplexFloat>;

// A row of three entries times a column of three, in each kernel for elements.
TYPED_TEST(ProductOrders, of_single_elements) {
  using Int = TypeParam;
  for_all_precisions([]<class T>(T) {
    using N = Names<T, Int>;
    Random random;
    // The one row of A has columns 0, 1 and 2, and each row of B has a single entry in column 0.
    // So the result is one number, the sum of a[k] * b[k] for k from 0 to 2, in that order.
    const Int start[] = {0, 3}, index[] = {0, 1, 2}, rows[] = {0, 1, 2, 3}, none[] = {0, 0, 0};
    const Int c_start[] = {0, 1};
    for (int repeat = 0; repeat < 20; ++repeat) {
      const Array<T> a(3, random), b(3, random);
      const T alpha = random.value<T>(), old = random.value<T>();
      const auto sum = [&](T from, auto term) {
        for (int k = 0; k < 3; ++k) from = term(from, a[k], b[k]);
        return from;
      };
      const auto expect = [](T got, T want, const char* kernel) {
        EXPECT_TRUE(got == want) << N::in(kernel);
      };
      T c{};
      Int column;
      for (const Int branch_free : {0, 1}) {
        Int marker[] = {-1, -1, -1};
        N::template find<void(QEL_SPMM_ROW(T, Int))>("csr__g_n_spmm_notr_row")(
            0, branch_free, 0, 1, marker, start, start + 1, a.data(), index, rows, rows + 1, none,
            b.data(), 0, 0, c_start, &c, &column);
        // The branch-free road fuses real products with the sum, the other rounds them first.
        // Complex doubles round alike on both.
        expect(c,
               branch_free ? sum(T{}, Complex<T> ? finished<T> : fused<T>)
                           : sum(T{}, std::same_as<T, ComplexDouble> ? finished<T> : apart<T>),
               "spmm");
      }
      // This kernel takes the transpose as a matrix of its own, so b need not hold the values of
      // a.
      Int marker[] = {-1, -1, -1}, passed[] = {0, 0, 0};
      N::template find<void(QEL_SYRK_ROW(T, Int))>("csr__g_n_syrk_notr_row")(
          marker, passed, 0, 1, 0, a.data(), index, start, start + 1, 0, b.data(), none, rows,
          rows + 1, 0, &c, &column, c_start);
      expect(c, sum(T{}, std::same_as<T, ComplexDouble> ? finished<T> : apart<T>), "syrk");

      // Dense results: single entries in the rows of B, which are the last of an odd number.
      c = old;
      N::template find<int32_t(QEL_SPMMD_F(T, Int))>("csr_ng_n_spmmd_f_ker")(
          3, index, a.data(), b.data(), rows, rows + 1, none, &c, 1);
      expect(c, sum(old, Complex<T> ? finished<T> : fused<T>), "spmmd");
      c = old;
      Int again[] = {0, 0, 0};
      N::template find<void(QEL_SYRKD_N(T, Int), T, T*, Int)>("csr__g_n_syrkd_f_ker")(
          0, 1, 1, 0, a.data(), index, start, start + 1, 0, b.data(), none, rows, rows + 1, again,
          T{1}, &c, 1);
      // Complex numbers are fused here too, unlike in spmmd.
      expect(c, sum(old, fused<T>), "syrkd");

      // Sums of a sorted row fuse the product with alpha, others round it first.
      const Int one[] = {0, 1};
      N::template find<void(QEL_ADD_SORTED(T, Int))>("add_sorted_ker")(
          1, 1, 0, 0, 0, 0, 0, 0, one, one + 1, none, a.data(), one, one + 1, none, b.data(),
          &column, &c, alpha);
      expect(c, fused(b[0], alpha, a[0]), "add_sorted");
      Int place = 0;
      N::template find<void(QEL_ADD_UNSORTED(T, Int))>("add_unsorted_ker")(
          1, 1, 0, 0, 0, 0, 0, 0, one, one + 1, none, a.data(), one, one + 1, none, b.data(),
          &column, &c, alpha, &place);
      expect(c, scaled(a[0], alpha) + b[0], "add_unsorted");
    }
  });
}

// A' * A is computed in double precision, and rounded as each term joins C.
TYPED_TEST(ProductOrders, of_outer_products) {
  using Int = TypeParam;
  for_all_precisions([]<class T>(T) {
    Random random;
    // Three rows with one entry each, all in column 0, make A' * A a single number that is added
    // to old.
    const Int start[] = {0, 1, 2, 3}, none[] = {0, 0, 0};
    const Array<T> a(3, random);
    const T old = random.value<T>();
    T c = old, want = old;
    Names<T, Int>::template find<void(QEL_SYRKD_T(T, Int), T, T*, Int)>("csr__g_t_syrkd_f_ker")(
        0, 3, 1, 0, a.data(), none, start, start + 1, T{1}, &c, 1);
    // The square of a float is exact in double, so a real float is rounded when the double sum is
    // formed and again when it is stored in want. For complex floats only the real part moves:
    // conj(x) * x has no imaginary part, and want.im stays that of old.
    for (const T& x : std::vector<T>(a.data(), a.data() + 3))
      if constexpr (!Complex<T>)
        want = std::fma(double(x), double(x), double(want));
      else if constexpr (single<T>)
        want.re = want.re + std::fma(double(x.re), double(x.re), double(x.im) * x.im);
      else
        want = finished(want, conj(x), x);
    EXPECT_TRUE(c == want);
  });
}

// In a dense row of complex numbers, imaginary parts of entries that come in pairs are fused.
TYPED_TEST(ProductOrders, of_pairs_in_dense_rows) {
  using Int = TypeParam;
  const auto check = []<class T>(T) {
    Random random;
    const Array<T> a(1, random), b(3, random), old(3, random);
    Array<T> c = old;
    const Int start[] = {0, 3}, index[] = {0, 1, 2};
    Names<T, Int>::template find<int32_t(QEL_SPMMD_F(T, Int))>("csr_ng_n_spmmd_f_ker")(
        1, index, a.data(), b.data(), start, start + 1, index, c.data(), 1);
    // Entries 0 and 1 of the row form a pair and entry 2 is left over. Real parts round alike in
    // both cases.
    for (int j = 0; j < 3; ++j) {
      const T plain = finished(old[j], a[0], b[j]);
      EXPECT_EQ(c[j].re, plain.re);
      EXPECT_EQ(c[j].im, j < 2 ? fused(old[j], a[0], b[j]).im : plain.im);
    }
  };
  check(ComplexFloat{});
  check(ComplexDouble{});
}

// A row w of A * B meets nine entries v of another row of A, conjugated.
template <class T>
T conjugated_dot(const T* v, const T* w) {
  // Entries i and i + 4 share a lane, so lane 1 holds entries 1 and 5. The lanes are joined as (0
  // + 2) + (1 + 3), and entry 8 comes after that.
  const auto lanes = [&](auto add) {  // two rounds of four lanes, then the last entry
    T lane[4] = {};
    for (int i = 0; i < 8; ++i) lane[i % 4] = add(lane[i % 4], v[i], w[i]);
    return add((lane[0] + lane[2]) + (lane[1] + lane[3]), v[8], w[8]);
  };
  const auto p = [&](int i) { return rounded(mul(v[i], w[i])); };
  if constexpr (Complex<T>) {
    // This adds conj(x) * y. The two products of the real part join the sum one after the other,
    // while those of the imaginary part are fused with each other first.
    return lanes([](T sum, T x, T y) {
      return T{(sum.re + rounded(x.re * y.re)) + rounded(x.im * y.im),
               sum.im + std::fma(x.re, y.im, -rounded(x.im * y.re))};
    });
  } else if constexpr (std::same_as<T, float>) {
    // For floats entry i meets entry i + 4 before anything else, so the order is 0 + 4, then 2 + 6
    // onto that.
    const auto half = [&](int i) { return p(i) + p(i + 4); };
    return ((half(0) + half(2)) + (half(1) + half(3))) + p(8);
  } else {
    // Doubles fold each four entries by themselves, then add the two halves; only the ninth
    // product is fused.
    const auto four = [&](int i) { return (p(i) + p(i + 2)) + (p(i + 1) + p(i + 3)); };
    return std::fma(v[8], w[8], four(0) + four(4));
  }
}
TYPED_TEST(ProductOrders, of_products_from_both_sides) {
  using Int = TypeParam;
  for_all_precisions([]<class T>(T) {
    Random random;
    for (int repeat = 0; repeat < 20; ++repeat) {
      // Row 0 of A picks row 0 of B.
      Array<T> a(10, random), row(9);
      const Array<T> b(81, random);
      a[0] = T{1};
      // Row 0 has a single entry, the 1 set above, and row 1 has nine. Element (0, 1) of the
      // result is then row 0 of B against row 1 of A, with no rounding before it.
      const Int start[] = {0, 1, 10}, index[] = {0, 0, 1, 2, 3, 4, 5, 6, 7, 8};
      T c[4];
      Names<T, Int>::template find<void(QEL_SYPRD(T, Int))>("csr__g_n_syprd_c_ker")(
          0, 1, 2, 9, 0, a.data(), index, start, start + 1, b.data(), 9, T{1}, T{}, c, 2,
          row.data());
      EXPECT_TRUE(c[1] == conjugated_dot(a.data() + 1, b.data())) << letter<T>;
    }
  });
}

// ---- blocks ----

enum class Way { total, pairs, one_by_one };
// With total the sum over a block is made before it joins the result. With pairs it is too, but
// terms 0 and 2 and terms 1 and 3 meet first. With one_by_one each term joins the result by
// itself. Real blocks of size 2 go one by one only in the pass over values, and size 4 in the
// layouts crr falls back to total.
template <class T>
Way way(int64_t size, bool values, const std::string& layouts) {
  if (size == 4 && layouts != "crr") return Way::pairs;
  return !Complex<T> && (size == 3 || (size == 2 && values)) ? Way::one_by_one : Way::total;
}

// Two blocks of A times two of B, on one block of C. B leads.
TYPED_TEST(ProductOrders, of_blocks) {
  using Int = TypeParam;
  for_all_precisions([]<class T>(T) {
    for (const std::string layouts : {"rrr", "ccc", "crr", "rcr"})
      for (const Int size : {1, 2, 3, 4, 5, 8, 9})
        for (const bool values : {false, true}) {
          Random random;
          const int64_t area = size * size;
          const Array<T> a(2 * area, random), b(2 * area, random);
          Array<T> c(area);
          // A has two blocks in its row and B one block in each of two rows, so both products fall
          // on the one block of the result.
          const Int start[] = {0, 2}, index[] = {0, 1}, rows[] = {0, 1, 2}, none[] = {0, 0};
          const Int c_start[] = {0, 1};
          Int marker[] = {-1}, column = 0;
          Names<T, Int>::template find<void(QEL_SPMM_ROW(T, Int), Int)>(
              "bsr__g_n_spmm_notr_row_" + layouts + (values ? "_values" : ""))(
              0, 0, 0, 1, marker, start, start + 1, a.data(), index, rows, rows + 1, none, b.data(),
              0, 0, c_start, c.data(), &column, size);
          // With size 3, element (1, 2) is at 2 * 3 + 1 = 7 by columns and at 1 * 3 + 2 = 5 by
          // rows.
          const auto offset = [&](int letter, int64_t i, int64_t j) {
            return layouts[letter] == 'c' ? j * size + i : i * size + j;
          };
          for (int64_t i = 0; i < size; ++i)
            for (int64_t j = 0; j < size; ++j) {
              T want{};
              for (int block = 0; block < 2; ++block) {
                const auto x = [&](int64_t k) { return a[block * area + offset(0, i, k)]; };
                const auto y = [&](int64_t k) { return b[block * area + offset(1, k, j)]; };
                const Way order = way<T>(size, values, layouts);
                // Only the second block can go onto the result: the first starts a sum of its own.
                const bool onto = block && order == Way::one_by_one;
                // Larger blocks begin with zero, which shows in complex products.
                T sum =
                    onto || size > 4 ? half_fused(onto ? want : T{}, y(0), x(0)) : mul(y(0), x(0));
                if (order == Way::pairs)
                  sum = (sum + mul(y(2), x(2))) + (mul(y(1), x(1)) + mul(y(3), x(3)));
                else
                  for (int64_t k = 1; k < size; ++k) sum = half_fused(sum, y(k), x(k));
                // A sum that went onto the result has want in it already; adding it again would
                // count the first block twice.
                want = block && !onto ? want + sum : sum;
              }
              ASSERT_TRUE(c[offset(2, i, j)] == want)
                  << layouts << size << values << ' ' << i << ' ' << j;
            }
        }
  });
}

}  // namespace
}  // namespace qel::test
