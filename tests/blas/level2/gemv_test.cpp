/*
 * Checks matrix-vector kernels against products summed term by term, and pins down the order in
 * which they add. The typed tests draw a matrix and vectors, form the expected sums from the old
 * contents of y, call the kernel and let expect_close compare, with an error bound that grows with
 * the number of terms. Others look at exact bits, floating-point exceptions, operands that must
 * stay unread and refused allocations. The probes at the end let huge values cancel to show which
 * rows share a running sum.
 */
#include <cfenv>

#include "base/options.hpp"
#include "kernel_api/level2.hpp"
#include "tests/blas/level2/support.hpp"
#include "tests/support/core.hpp"

namespace qel::test {
namespace {

// Precisions of the matrix and of the vectors.
template <class Element, class Vectors>
struct Case {
  using A = Element;
  using T = Vectors;
};
template <class Types>
constexpr auto gemv = nullptr;
#define GEMV(p, A, T) \
  template <>         \
  constexpr auto gemv<Case<A, T>> = qel_blas_avx2_##p##gemv;
GEMV(xs, float, float)
GEMV(xd, double, double)
GEMV(xc, ComplexFloat, ComplexFloat)
GEMV(xz, ComplexDouble, ComplexDouble)
GEMV(sc, float, ComplexFloat)
GEMV(dz, double, ComplexDouble)

template <class T>
class Gemv : public testing::Test {};
using Cases = testing::Types<Case<float, float>, Case<double, double>,
                             Case<ComplexFloat, ComplexFloat>, Case<ComplexDouble, ComplexDouble>,
                             Case<float, ComplexFloat>, Case<double, ComplexDouble>>;
TYPED_TEST_SUITE(Gemv, Cases);

template <class Types, class T>
void compare(char trans, int64_t m, int64_t n, int64_t incx, int64_t incy, T alpha, T beta) {
  Random random(m + n);
  const Op op = decode_op(trans, Op::conjugate_transpose);
  const bool plain = op == Op::none;
  Matrix<typename Types::A> a(m, n, m + 3, random);
  // op(A) has x.n columns and y.n rows, so the lengths swap for a transposed product. Without a
  // generator y holds poison, which the kernel has to overwrite and not scale when beta is zero.
  Vector<T> x(plain ? n : m, incx, random), y(plain ? m : n, incy);
  if (!is_zero(beta)) y = Vector<T>(y.n, incy, random);

  std::vector<Sum<T>> want(y.n);
  // The sums need the old y, so they come before the call that overwrites it. For a transposed
  // product row i of op(A) is column i of a, and conjugation applies to the matrix element alone,
  // not to alpha or x.
  for (int64_t i = 0; i < y.n; ++i) {
    want[i] = Sum<T>(beta, y[i]);
    for (int64_t k = 0; k < x.n; ++k)
      want[i].add(wide(alpha) * wide(plain ? a(i, k) : a(k, i), is_conjugated(op)) * wide(x[k]));
  }
  call(gemv<Types>, trans, m, n, alpha, a.data(), a.ld, x.data(), incx, beta, y.data(), incy);
  expect_close(y, want, x.n,
               std::string{trans} + ' ' + std::to_string(m) + 'x' + std::to_string(n) +
                   " incx=" + std::to_string(incx) + " incy=" + std::to_string(incy));
}

TYPED_TEST(Gemv, multiplies_in_every_shape_and_stride) {
  using T = typename TypeParam::T;
  Random random;
  const T alpha = random.value<T>(), beta = random.value<T>();
  const struct {
    int64_t m, n;
  } shapes[] = {{1, 1}, {3, 2},   {4, 5},    {9, 7},   {33, 6},   {100, 3},  {7, 130},
                {8, 9}, {13, 20}, {100, 60}, {513, 5}, {1001, 3}, {1000, 70}};
  const struct { int64_t x, y; } strides[] = {{1, 1}, {2, 1}, {1, 3}, {-1, 1}, {1, -1}, {-3, -2}};
  for (auto [m, n] : shapes)
    for (const auto& [incx, incy] : strides)
      for (char trans : {'N', 't', 'X'}) {
        compare<TypeParam>(trans, m, n, incx, incy, alpha, beta);
        compare<TypeParam>(trans, m, n, incx, incy, T{1}, T{0});
      }
}

TYPED_TEST(Gemv, adds_one_column_after_the_other) {
  using T = typename TypeParam::T;
  // For the mixed pairs of precisions the body is empty and the test passes at once.
  if constexpr (std::same_as<T, typename TypeParam::A>) {
    constexpr int64_t n = 21, one = 1;
    Random random;
    const T alpha = random.value<T>(), keep{1};
    // One call with 21 columns has to round exactly as 21 calls with one column each. Adding two
    // columns to each other before they meet y would in general change the last bits.
    for (int64_t m : {1, 5, 8, 9, 13, 16, 23, 64}) {
      const Matrix<T> a(m, n, m, random);
      const Vector<T> x(n, 1, random);
      Vector<T> y(m, 1, random), by_columns = y;
      call(gemv<TypeParam>, 'N', m, n, alpha, a.data(), m, x.data(), one, keep, y.data(), one);
      for (int64_t j = 0; j < n; ++j)
        call(gemv<TypeParam>, 'N', m, one, alpha, a.data() + j * m, m, x.data() + j, one, keep,
             by_columns.data(), one);
      for (int64_t i = 0; i < m; ++i)
        ASSERT_TRUE(same_bits(y[i], by_columns[i])) << "row " << i << " of " << m;
    }
  }
}

TEST(GemvMixed, goes_on_without_memory) {
  for (int refused : {1, 2})
    for (char trans : {'N', 'T'}) {
      // With allocations refused the product must still be right, and a warning has to name the
      // routine.
      const std::string warnings = warnings_of(RefuseAllocation(refused), [&] {
        compare<Case<double, ComplexDouble>>(trans, 33, 13, 1, 1, ComplexDouble{2, 1}, {1, 3});
      });
      EXPECT_NE(warnings.find("DZGEMV"), std::string::npos);
      const RefuseAllocation refuse(refused);
      compare<Case<float, ComplexFloat>>(trans, 33, 15, 2, -1, ComplexFloat{2, 1}, {1, 3});
    }
  EXPECT_EQ(qel_core_live_blocks(), 0);
}

TYPED_TEST(Gemv, reads_only_what_the_scalars_ask_for) {
  using T = typename TypeParam::T;
  const typename TypeParam::A* const no_matrix = nullptr;
  const T* const no_vector = nullptr;
  for (int64_t inc : {1, -2}) {
    Vector<T> y(11, inc);
    const Vector<T> poisoned = y;
    // Without columns y keeps its contents, even though beta is zero.
    call(gemv<TypeParam>, 'N', 11, 0, T{2}, no_matrix, 11, no_vector, 1, T{0}, y.data(), inc);
    call(gemv<TypeParam>, 'N', 11, 3, T{0}, no_matrix, 11, no_vector, 1, T{1}, y.data(), inc);
    EXPECT_TRUE(y == poisoned);
    // Negative zeros count as zeros: y is overwritten without regard to its poison, and with
    // positive zeros, as the bits show.
    call(gemv<TypeParam>, 'N', 11, 3, -T{0}, no_matrix, 11, no_vector, 1, -T{0}, y.data(), inc);
    for (int64_t i = 0; i < 11; ++i) EXPECT_TRUE(same_bits(y[i], T{}));
  }
}

QEL_TWIN_ROUTINE(gem2v, qel_blas_avx2_, gem2vu, qel_blas_avx2_, gem2vc)

template <class T>
class Gem2v : public testing::Test {};
TYPED_TEST_SUITE(Gem2v, Precisions);

// One call forms beta y1 + alpha A x1 and beta y2 + alpha A^H x2. So x1 and y2 have n elements, x2
// and y1 have m.
TYPED_TEST(Gem2v, forms_both_products) {
  using T = TypeParam;
  const struct { int64_t m, n; } shapes[] = {{1, 1}, {3, 7}, {8, 4}, {13, 6}, {70, 5}, {5, 200}};
  const int64_t strides[][4] = {{1, 1, 1, 1}, {1, 1, 1, -1}, {-2, 3, 2, 1}};
  Random random;
  for (auto [m, n] : shapes)
    for (const auto& [incx1, incx2, incy1, incy2] : strides)
      for (T beta : {T{0}, random.value<T>()}) {
        Matrix<T> a(m, n, m + 1, random);
        const T alpha = random.value<T>();
        Vector<T> x1(n, incx1, random), x2(m, incx2, random), y1(m, incy1), y2(n, incy2);
        if (!is_zero(beta)) y1 = Vector<T>(m, incy1, random), y2 = Vector<T>(n, incy2, random);
        std::vector<Sum<T>> want1(m), want2(n);
        for (int64_t i = 0; i < m; ++i) want1[i] = Sum<T>(beta, y1[i]);
        for (int64_t j = 0; j < n; ++j) want2[j] = Sum<T>(beta, y2[j]);
        for (int64_t j = 0; j < n; ++j)
          for (int64_t i = 0; i < m; ++i) {
            want1[i].add(wide(alpha) * wide(a(i, j)) * wide(x1[j]));
            want2[j].add(wide(alpha) * wide(conj(a(i, j))) * wide(x2[i]));
          }
        gem2v<T>(m, n, alpha, a.data(), a.ld, x1.data(), incx1, x2.data(), incx2, beta, y1.data(),
                 incy1, y2.data(), incy2);
        const std::string what = std::to_string(m) + 'x' + std::to_string(n);
        expect_close(y1, want1, n, what + ", first");
        expect_close(y2, want2, m, what + ", second");
      }
}

TYPED_TEST(Gem2v, adds_up_in_a_single_element) {
  using T = TypeParam;
  const int64_t m = 8, n = 3;
  const std::vector<T> ones(m * n, T{1});
  T y1{}, y2[n] = {};
  // The increment of zero sends all 8 rows to y1, each with 3 products of ones, 24 together.
  // Loading y1 for several rows at once and storing them one over the other would lose all but
  // one. Each element of y2 gets 8.
  gem2v<T>(m, n, T{1}, ones.data(), m, ones.data(), 1, ones.data(), 1, T{1}, &y1, 0, y2, 1);
  EXPECT_TRUE(y1 == T{m * n});
  for (const T y : y2) EXPECT_TRUE(y == T{m});
}

template <class T>
void expect_no_exception(int64_t m) {
  const int64_t n = 5;
  const Matrix<T> a(m, n, m, T{1});
  // A row adds up five infinities, which raises nothing. A lane behind the last row that
  // multiplied a zero by infinity would set FE_INVALID.
  const std::vector<T> infinite(n, std::numeric_limits<T>::infinity()), ones(m, 1);
  std::vector<T> y1(m), y2(n);
  // Cleared right before the call, so that only the kernel can have set the flag.
  std::feclearexcept(FE_INVALID);
  gem2v<T>(m, n, T{1}, a.data(), m, infinite.data(), 1, ones.data(), 1, T{1}, y1.data(), 1,
           y2.data(), 1);
  EXPECT_FALSE(std::fetestexcept(FE_INVALID)) << m;
}
// One to nine rows leave every remainder that registers of eight floats or four doubles can have.
TEST(Gem2vLanes, behind_the_last_row_raise_no_exception) {
  for (int64_t m = 1; m < 10; ++m) expect_no_exception<float>(m), expect_no_exception<double>(m);
}

// 2^60 at one row and -2^60 at another cancel; a 1 that was added to either of them before is lost.
// What is left tells which rows were added up together.
template <class T>
struct Probe {
  int64_t m, incx, incy, big, one, minus_big;
  Real<T> left;
};
template <class T>
void probe(const Probe<T>& p) {
  Matrix<T> a(p.m, 1, p.m, T{});
  a(p.big, 0) = T{0x1p60}, a(p.minus_big, 0) = T{-0x1p60}, a(p.one, 0) = T{1};
  Vector<T> x(p.m, p.incx), y(1, p.incy);
  // With x all ones, alpha 1 and beta 0, y[0] is the plain sum of the column.
  for (int64_t i = 0; i < p.m; ++i) x[i] = T{1};
  call(gemv<Case<T, T>>, 'T', p.m, 1, T{1}, a.data(), p.m, x.data(), p.incx, T{0}, y.data(),
       p.incy);
  EXPECT_EQ(wide(y[0]), wide(T{p.left})) << p.m << ' ' << p.incx << ' ' << p.incy << ": " << p.big
                                         << ',' << p.one << ',' << p.minus_big;
}

TEST(GemvOrder, a_transposed_product_adds_lane_by_lane) {
  // Row 8 shares a sum with row 0: 2^60 + 1 rounds to 2^60, and row 16 takes it to 0. Row 1 is in
  // another sum, so rows 0 and 16 cancel first and the 1 remains.
  const Probe<float> singles[] = {{17, 1, 1, 0, 8, 16, 0}, {17, 1, 1, 0, 1, 16, 1}};
  const Probe<double> doubles[] = {
      {13, 1, 1, 0, 4, 8, 0},
      {13, 1, 1, 0, 1, 12, 1},
      {513, 1, 2, 0, 1, 512, 1},
      {513, 2, 1, 0, 1, 512, 0},  // a block of 512 rows, then one row
  };
  // Rows 0 and 4 share a sum and rows 0 and 1 do not. Still the 1 is lost when -2^60 waits in row
  // 32 of 36, because the sums are joined before it.
  const Probe<ComplexFloat> complex_singles[] = {
      {36, 1, 1, 0, 1, 8, 1},
      {36, 1, 1, 0, 1, 32, 0},
      {36, 1, 1, 0, 4, 8, 0},
      {1001, 1, 2, 0, 1, 1000, 0},
  };
  // With incy 1, rows 0 and 2 are kept apart while 0 and 4 go together. With incy 2, row 4 cancels
  // row 0 before the 1 of row 1 joins, but row 8 comes too late.
  const Probe<ComplexDouble> complex_doubles[] = {
      {12, 1, 1, 0, 2, 8, 1},
      {12, 1, 1, 0, 4, 8, 0},
      {12, 1, 2, 0, 1, 8, 0},
      {12, 1, 2, 0, 1, 4, 1},
  };
  for (const auto& p : singles) probe(p);
  for (const auto& p : doubles) probe(p);
  for (const auto& p : complex_singles) probe(p);
  for (const auto& p : complex_doubles) probe(p);
}

}  // namespace
}  // namespace qel::test
