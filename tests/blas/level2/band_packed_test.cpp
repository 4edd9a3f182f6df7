/*
 * Checks products, solves and rank updates with band and packed matrices. The accuracy tests build
 * a matrix twice, in the storage a routine reads and as a plain Dense reference, run the routine
 * and let expect_product recompute each element in wide arithmetic; solves are checked by
 * multiplying the solution back. Further tests cover early returns, infinities, floating-point
 * exceptions and the register state left behind. The BandPackedOrder tests and the bit comparisons
 * go further than accuracy: with values that expose single roundings they fix the order of
 * additions and where a multiply and an add are fused.
 */
#include <cpuid.h>
#include <immintrin.h>

#include <algorithm>
#include <cfenv>

#include "kernel_api/level2_band.hpp"
#include "tests/blas/vector.hpp"
#include "tests/support/call.hpp"

namespace qel::test {
namespace {

QEL_ROUTINE(gbmv, qel_blas_avx2_, gbmv)
QEL_ROUTINE(tbmv, qel_blas_avx2_, tbmv)
QEL_ROUTINE(tbsv, qel_blas_avx2_, tbsv)
QEL_ROUTINE(tpmv, qel_blas_avx2_, tpmv)
QEL_ROUTINE(tpsv, qel_blas_avx2_, tpsv)
QEL_TWIN_ROUTINE(band_mv, qel_blas_avx2_, sbmv, qel_blas_avx2_, hbmv)
QEL_TWIN_ROUTINE(packed_mv, qel_blas_avx2_, spmv, qel_blas_avx2_, hpmv)
QEL_TWIN_ROUTINE(rank1, qel_blas_avx2_, spr, qel_blas_avx2_, hpr)
QEL_TWIN_ROUTINE(rank2, qel_blas_avx2_, spr2, qel_blas_avx2_, hpr2)

const std::vector<int64_t> orders = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 13, 17, 21, 35, 70, 131, 601};
// Some bands are wider than the smaller matrices, so k may exceed n - 1; the surplus rows of band
// storage then hold no element of the matrix.
const std::vector<int64_t> bands = {0, 1, 2, 3, 17, 34, 83};
// Narrow bands go in blocks of rows; two bands show whether these join.
bool too_long(int64_t order, int64_t diagonals) {
  // Orders above 131 run with few band widths to save time. The general test passes kl + ku + 1,
  // so {1, 1} gives 3 and {128, 127} gives 256; the other tests pass k itself, so there only k = 3
  // remains.
  return order > 131 && diagonals != 3 && diagonals != 256;
}
const std::vector<std::pair<int64_t, int64_t>> increments = {{1, 1}, {2, 1}, {-1, -3}};

// A matrix in ordinary storage, zero where nothing is stored.
template <class T>
struct Dense {
  // m and n have to be declared before all, whose initializer uses them. Storage is by columns:
  // element (i, j) lies at i + j * m.
  int64_t m, n;
  std::vector<T> all = std::vector<T>(m * n);
  T& operator()(int64_t i, int64_t j) { return all[i + j * m]; }
  T operator()(int64_t i, int64_t j) const { return all[i + j * m]; }
  // Gives element (i, j) of op(A), so for 'T' and 'C' the indices trade places and run over n rows
  // and m columns.
  T op(char trans, int64_t i, int64_t j) const {
    return trans == 'N' ? (*this)(i, j) : trans == 'T' ? (*this)(j, i) : conj((*this)(j, i));
  }
};

// Expects y to be alpha * op(A) * x + beta * old, each element as exact as its terms allow.
template <class T>
void expect_product(const Dense<T>& a, char trans, T alpha, const Vector<T>& x, T beta,
                    const Vector<T>& old, const Vector<T>& y) {
  for (int64_t i = 0; i < y.n; ++i) {
    // The sum starts with beta * old and takes one term for each element of x, so x.n must be the
    // column count of op(A) and y.n its row count. The tolerance follows x.n: 6 for up to three
    // terms, 6 + 150 = 156 for 601.
    Sum<T> want(beta, old[i]);
    for (int64_t j = 0; j < x.n; ++j) want.add(wide(alpha) * wide(a.op(trans, i, j)) * wide(x[j]));
    ASSERT_LE(distance(y[i], want), 6 + x.n / 4) << "element " << i;
  }
}

// One triangle of a matrix of order n, stored as a band with k diagonals beside the main one, and
// packed where k reaches the corner. What must not be read is poisoned.
enum class Kind { symmetric, stored_diagonal, unit_diagonal };
template <class T>
struct Triangle {
  Dense<T> whole;
  Matrix<T> band;
  Array<T> packed;

  // The leading dimension k + 3 is two more than the k + 1 rows in use, so a routine that steps by
  // the number of rows instead reads wrong elements.
  Triangle(char uplo, Kind kind, int64_t n, int64_t k, Random& random)
      : whole{n, n}, band(k + 1, n, k + 3), packed(n * (n + 1) / 2) {
    // next counts through the packed triangle column by column. It advances in the loop header, so
    // it also moves past elements outside the band, which stay zero in whole and unset in packed.
    for (int64_t j = 0, next = 0; j < n; ++j) {
      const bool upper = uplo == 'U';
      for (int64_t i = upper ? 0 : j; i < (upper ? j + 1 : n); ++i, ++next) {
        if (std::abs(i - j) > k) continue;
        T element = random.value<T>(), stored = element;
        // Solves divide by the diagonal of a triangular matrix, so only the two triangular kinds
        // have theirs shifted by 2.
        if (i == j && kind != Kind::symmetric) element = element + T{2}, stored = element;
        // The reference holds the implied 1 while storage holds poison, so a routine that reads a
        // unit diagonal spoils its result.
        if (i == j && kind == Kind::unit_diagonal) element = T{1}, stored = poison<T>();
        // The diagonal of a Hermitian matrix is real. The reference has a zero imaginary part, and
        // the stored one is poisoned because routines have to ignore it.
        if constexpr (Complex<T>)
          if (i == j && kind == Kind::symmetric) element.im = 0, stored.im = poison<T>().im;
        whole(i, j) = element;
        // On the diagonal both assignments name the same place. The second puts element back,
        // where conj could otherwise leave a negative zero as imaginary part.
        if (kind == Kind::symmetric) whole(j, i) = conj(element), whole(i, j) = element;
        // The main diagonal is row k of an upper band and row 0 of a lower one. With k = 2,
        // element (1, 3) of an upper triangle goes to row 0 and element (3, 1) of a lower one to
        // row 2.
        band(upper ? k + i - j : i - j, j) = stored;
        packed[next] = stored;
      }
    }
  }
};

template <class T>
class BandPacked : public testing::Test {};
TYPED_TEST_SUITE(BandPacked, Precisions);

TYPED_TEST(BandPacked, general_band_times_vector) {
  using T = TypeParam;
  Random random;
  for (char trans : {'N', 'T', 'C'})
    for (const auto& [incx, incy] : increments)
      for (int64_t m : {0, 1, 2, 5, 9, 40, 75, 603})
        for (int64_t n : {0, 1, 3, 8, 41, 70, 601})
          for (const auto& [kl, ku] : {std::pair<int64_t, int64_t>{0, 0},
                                       {1, 1},
                                       {0, 3},
                                       {4, 0},
                                       {9, 8},
                                       {17, 20},
                                       {2, 100},
                                       {128, 127}}) {
            if (too_long(std::max(m, n), kl + ku + 1)) continue;
            SCOPED_TRACE(testing::Message() << trans << ' ' << m << 'x' << n << " band " << kl
                                            << ' ' << ku << " increments " << incx << ' ' << incy);
            Dense<T> whole{m, n};
            Matrix<T> band(kl + ku + 1, n, kl + ku + 2);
            // Column j holds rows j - ku to j + kl, cut off at the edges of the matrix. Row i is
            // stored at ku + i - j, which puts the main diagonal in row ku.
            for (int64_t j = 0; j < n; ++j)
              for (int64_t i = std::max<int64_t>(0, j - ku); i < std::min(m, j + kl + 1); ++i)
                whole(i, j) = band(ku + i - j, j) = random.value<T>();
            Vector<T> x(trans == 'N' ? n : m, incx, random), y(trans == 'N' ? m : n, incy, random);
            const Vector<T> old = y;
            const T alpha = random.value<T>(), beta = random.value<T>();
            gbmv<T>(trans, m, n, kl, ku, alpha, band.data(), band.ld, x.data(), incx, beta,
                    y.data(), incy);
            // If m or n is zero the routine returns without applying beta, even when y has
            // elements, as with 'N', m = 5 and n = 0. The expected y is then the old one, which a
            // beta of 1 expresses.
            expect_product(whole, trans, alpha, x, m && n ? beta : T{1}, old, y);
          }
}

TYPED_TEST(BandPacked, symmetric_matrix_times_vector) {
  using T = TypeParam;
  Random random;
  for (char uplo : {'U', 'L'})
    for (const auto& [incx, incy] : increments)
      for (int64_t n : orders)
        for (int64_t k : bands) {
          if (too_long(n, k)) continue;
          SCOPED_TRACE(testing::Message() << uplo << ' ' << n << " band " << k << " increments "
                                          << incx << ' ' << incy);
          const Triangle<T> a(uplo, Kind::symmetric, n, k, random);
          const Vector<T> x(n, incx, random), old(n, incy, random);
          const T alpha = random.value<T>(), beta = random.value<T>();
          Vector<T> y = old;
          band_mv<T>(uplo, n, k, alpha, a.band.data(), a.band.ld, x.data(), incx, beta, y.data(),
                     incy);
          expect_product(a.whole, 'N', alpha, x, beta, old, y);
          // Only a band that reaches the corner fills the whole packed triangle; with a narrower
          // one some packed elements are still poison.
          if (k < n - 1) continue;
          y = old;
          packed_mv<T>(uplo, n, alpha, a.packed.data(), x.data(), incx, beta, y.data(), incy);
          expect_product(a.whole, 'N', alpha, x, beta, old, y);
        }
}

TYPED_TEST(BandPacked, triangle_times_vector_and_back) {
  using T = TypeParam;
  Random random;
  for (char uplo : {'U', 'L'})
    for (char trans : {'N', 'T', 'C'})
      for (Kind kind : {Kind::stored_diagonal, Kind::unit_diagonal})
        for (int64_t inc : {1, 2, -1})
          for (int64_t n : orders)
            for (int64_t k : bands) {
              if (too_long(n, k)) continue;
              const char diag = kind == Kind::unit_diagonal ? 'U' : 'N';
              SCOPED_TRACE(testing::Message() << uplo << trans << diag << ' ' << n << " band " << k
                                              << " increment " << inc);
              const Triangle<T> a(uplo, kind, n, k, random);
              const Vector<T> b(n, inc, random);
              Vector<T> x = b;
              tbmv<T>(uplo, trans, diag, n, k, a.band.data(), a.band.ld, x.data(), inc);
              // The product overwrites its vector, so b keeps the input. Beta is zero here, and
              // the old vector passed along contributes nothing.
              expect_product(a.whole, trans, T{1}, b, T{}, b, x);
              if (n > 131) continue;  // a unit diagonal lets solutions grow beyond all numbers
              x = b;
              tbsv<T>(uplo, trans, diag, n, k, a.band.data(), a.band.ld, x.data(), inc);
              // A solve is checked through its residual: op(A) times the solution x has to give
              // back b. That is why x and b have changed roles since the product above.
              expect_product(a.whole, trans, T{1}, x, T{}, b, b);
              if (k < n - 1) continue;
              x = b;
              tpmv<T>(uplo, trans, diag, n, a.packed.data(), x.data(), inc);
              expect_product(a.whole, trans, T{1}, b, T{}, b, x);
              x = b;
              tpsv<T>(uplo, trans, diag, n, a.packed.data(), x.data(), inc);
              expect_product(a.whole, trans, T{1}, x, T{}, b, b);
            }
}

TYPED_TEST(BandPacked, rank_updates) {
  using T = TypeParam;
  Random random;
  for (char uplo : {'U', 'L'})
    for (const auto& [incx, incy] : increments)
      for (int64_t n : orders) {
        SCOPED_TRACE(testing::Message()
                     << uplo << ' ' << n << " increments " << incx << ' ' << incy);
        // With k = n the triangle is stored completely. The imaginary parts on a complex diagonal
        // are poison, yet the expected values are real there, so the updates must write them and
        // not add to them.
        const Triangle<T> a(uplo, Kind::symmetric, n, n, random);
        Vector<T> x(n, incx, random), y(n, incy, random);
        // Zeros in x and y let an update leave out a term or a whole column, and the packed
        // position must still move on by the full column.
        if (n > 3) x[2] = x[3] = y[3] = T{};  // column 2 gets its term with y, column 3 none
        // The rank 1 update takes a real factor even for complex elements, since a complex one
        // would make the diagonal complex. The rank 2 update takes any beta because its second
        // term uses conj(beta).
        const Real<T> alpha = random.value<Real<T>>();
        const T beta = random.value<T>();
        Array<T> once = a.packed, twice = a.packed;
        rank1<T>(uplo, n, alpha, x.data(), incx, once.data());
        rank2<T>(uplo, n, beta, x.data(), incx, y.data(), incy, twice.data());
        for (int64_t j = 0, next = 0; j < n; ++j)
          for (int64_t i = uplo == 'U' ? 0 : j; i < (uplo == 'U' ? j + 1 : n); ++i, ++next) {
            const auto old = wide(a.whole(i, j)), xy = wide(beta) * wide(x[i]) * wide(conj(y[j])),
                       yx = wide(conj(beta)) * wide(y[i]) * wide(conj(x[j]));
            EXPECT_LE(distance(once[next], old + wide(alpha) * wide(x[i]) * wide(conj(x[j])), 2),
                      4);
            EXPECT_LE(distance(twice[next], old + xy + yx, 4), 8);
          }
      }
}

// ---- what callers rely on at the edges ----

TYPED_TEST(BandPacked, beta_and_the_quick_returns) {
  using T = TypeParam;
  const T zero{}, one{1}, two{2};
  const int64_t n = 9, inc = 2;
  const Vector<T> poisoned(n, inc);
  Vector<T> y = poisoned;
  // With alpha zero and beta one, or with order zero, there is nothing to do. These calls must
  // return before they touch the null pointers, and the option '?' must not matter.
  gbmv<T>('?', n, n, 2, 2, zero, nullptr, n, nullptr, inc, one, y.data(), inc);
  band_mv<T>('?', 0, 2, one, nullptr, n, nullptr, inc, zero, y.data(), inc);
  packed_mv<T>('?', n, zero, nullptr, nullptr, inc, one, y.data(), inc);
  EXPECT_TRUE(y == poisoned);
  // A zero beta stores positive zeros and does not multiply, as the poison in y would turn a
  // product into NaN.
  packed_mv<T>('?', n, zero, nullptr, nullptr, inc, zero, y.data(), inc);
  for (int64_t i = 0; i < n; ++i) EXPECT_TRUE(same_bits(y[i], zero));
  T same = one;  // each of the nine elements
  // With an increment of zero all nine scalings fall on one element: 1 * 2^9 = 512.
  packed_mv<T>('?', n, zero, nullptr, nullptr, 0, two, &same, 0);
  EXPECT_TRUE(same == T{512});
}

TYPED_TEST(BandPacked, an_infinity_stays_an_infinity_and_in_its_rows) {
  using T = TypeParam;
  const Real<T> infinity = std::numeric_limits<Real<T>>::infinity();
  const int64_t n = 40, k = 1, at = 20;
  T element{1}, infinite{infinity};
  // Both parts of the complex element are nonzero because zero times infinity is NaN. (1 + 2i) *
  // infinity then has an infinite real and an infinite imaginary part.
  if constexpr (Complex<T>) element.im = 2, infinite.im = infinity;
  const std::vector<T> a(n * (k + 1), element);
  for (char uplo : {'U', 'L'})
    for (int64_t inc : {1, 2}) {
      std::vector<T> x(n * inc, T{1});
      x[at * inc] = T{infinity};
      tbmv<T>(uplo, 'N', 'N', n, k, a.data(), k + 1, x.data(), inc);
      // Column 20 has two elements, one on the diagonal and one beside it, so the infinity reaches
      // row 20 and row 19 of an upper or row 21 of a lower triangle.
      const int64_t beside = uplo == 'U' ? at - 1 : at + 1;
      for (int64_t i = 0; i < n; ++i)
        EXPECT_EQ(x[i * inc] == infinite, i == at || i == beside) << uplo << inc << " at " << i;
    }
}

TYPED_TEST(BandPacked, not_even_an_exception_comes_from_a_unit_diagonal) {
  using T = TypeParam;
  const int64_t n = 9;
  std::vector<T> a(n * (n + 1) / 2), x(2 * n, T{1});
  // Column j of a packed upper triangle starts at j * (j + 1) / 2 and its diagonal lies j further
  // on, at j * (j + 3) / 2: 0, 2, 5 and so on.
  for (int64_t j = 0; j < n; ++j)
    a[j * (j + 3) / 2] = T{std::numeric_limits<Real<T>>::signaling_NaN()};
  // Arithmetic on a signaling NaN raises FE_INVALID even if its result is thrown away, so the flag
  // shows what the values in x would hide. It is cleared after the setup so that only the calls
  // count.
  std::feclearexcept(FE_INVALID);
  for (char trans : {'N', 'T', 'C'})
    for (int64_t inc : {1, 2}) {
      tpmv<T>('U', trans, 'U', n, a.data(), x.data(), inc);
      tpsv<T>('U', trans, 'U', n, a.data(), x.data(), inc);
    }
  EXPECT_FALSE(std::fetestexcept(FE_INVALID));
}

TEST(BandPackedDivision, squares_of_a_complex_diagonal_do_not_overflow) {
  const auto solve = []<class T>(T d) {
    // d.re / (d.re + i * d.im) with equal parts is 1 / (1 + i) = 0.5 - 0.5i. The textbook divisor
    // re^2 + im^2 would be 2e60 in float or 2e400 in double, both beyond the range of the type.
    T x{d.re, 0}, y = x;
    tpsv<T>("U", "N", "N", 1, &d, &x, 1);
    tbsv<T>("U", "N", "N", 1, 0, &d, 1, &y, 1);
    EXPECT_TRUE(x == (T{0.5, -0.5}));
    EXPECT_TRUE(y == (T{0.5, -0.5}));
  };
  solve(ComplexFloat{1e30f, 1e30f});
  solve(ComplexDouble{1e200, 1e200});
}

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)  // not at their level
// Else callers' code for older processors takes several times as long.
TEST(BandPackedRegisters, are_handed_back_with_clean_upper_halves) {
  const auto in_use = [] {
    uint32_t parts, high;
    asm volatile("xgetbv" : "=a"(parts), "=d"(high) : "c"(1));
    return (parts & 4) != 0;
  };
  uint32_t features = 0, other;
  __get_cpuid_count(13, 1, &features, &other, &other, &other);
  // The order matters: xgetbv with 1 in ecx faults where cpuid does not announce it, so the
  // feature bit is tested first. The upper halves are then cleared, and a processor that still
  // reports them in use cannot serve for this test.
  const bool tells = features & 4 && (_mm256_zeroupper(), !in_use());
  if (!tells) GTEST_SKIP() << "this processor does not tell";
  // The largest order is 13, which needs 13 * 14 / 2 = 91 packed elements, and 2 * 13 = 26 places
  // at an increment of 2.
  const std::vector<double> a(100, 1);
  std::vector<double> x(26);
  for (char uplo : {'U', 'L'})
    for (char trans : {'N', 'T'})
      for (int64_t inc : {1, 2})
        for (int64_t n = 1; n < 14; ++n) {
          tpsv<double>(uplo, trans, 'N', n, a.data(), x.data(), inc);
          EXPECT_FALSE(in_use()) << uplo << trans << inc << ' ' << n;
        }
}
#endif

// ---- the order of additions ----

// What x or y holds after work(x, y, inc), wherever the vectors lie and however they are spread.
template <class T, class Work>
std::vector<T> result(int64_t n, int64_t inc, int64_t shift, Work work) {
  // Each call starts its own Random and draws in logical order, so logical element i gets the same
  // value in every layout. Comparing two results depends on this.
  Random random;
  const int64_t stride = std::abs(inc), size = 1 + (n - 1) * stride;
  std::vector<T> x(size + shift), y(size + shift), logical(n);
  for (auto* v : {&x, &y})
    for (int64_t i = 0; i < n; ++i)
      (*v)[shift + (inc < 0 ? n - 1 - i : i) * stride] = random.value<T>();
  work(x.data() + shift, y.data() + shift, &inc);
  for (int64_t i = 0; i < n; ++i) logical[i] = y[shift + (inc < 0 ? n - 1 - i : i) * stride];
  return logical;
}
template <class T>
bool same_bits(const std::vector<T>& a, const std::vector<T>& b) {
  // Comparing bytes makes equal NaN patterns match and tells 0 from -0, unlike ==. Both vectors
  // must have the same length, as only the size of a is used.
  return !std::memcmp(a.data(), b.data(), a.size() * sizeof(T));
}

TYPED_TEST(BandPacked, addresses_and_strides_change_no_bit) {
  using T = TypeParam;
  Random random;
  // One array serves as every kind of matrix: ld = 38 holds the 18 + 1 + 18 = 37 diagonals of gbmv
  // as well as the 38 rows of a triangular band, and 53 * 38 elements exceed the 53 * 54 / 2 of a
  // packed triangle.
  const int64_t n = 53, k = 37, half = 18, ld = k + 1;
  const T alpha = random.value<T>();
  std::vector<T> a(n * ld);
  for (T& element : a) element = random.value<T>();
  for (char letter : {'U', 'L', 'N', 'T', 'C'}) {
    SCOPED_TRACE(letter);
    const char* const option = &letter;
    const auto check = [&](auto work) {
      // Adjacent vectors must agree with each other at either address, and so must those with
      // increments 2 and -1. Whether the two groups agree is only returned, because routines may
      // add in a different order for each; the caller asserts it where it is required.
      const auto adjacent = result<T>(n, 1, 0, work), strided = result<T>(n, 2, 0, work);
      EXPECT_TRUE(same_bits(adjacent, result<T>(n, 1, 1, work)));
      EXPECT_TRUE(same_bits(strided, result<T>(n, -1, 1, work)));
      return same_bits(adjacent, strided);
    };
    const bool plain_gbmv = check([&](T* x, T* y, const int64_t* inc) {
      gbmv<T>(option, n, n, half, half, alpha, a.data(), ld, x, inc, alpha, y, inc);
    });
    check([&](T* x, T* y, const int64_t* inc) {
      band_mv<T>(option, n, k, alpha, a.data(), ld, x, inc, alpha, y, inc);
    });
    check([&](T* x, T* y, const int64_t* inc) {
      packed_mv<T>(option, n, alpha, a.data(), x, inc, alpha, y, inc);
    });
    check([&](T*, T* y, const int64_t* inc) {
      tbmv<T>(option, option, "U", n, k, a.data(), ld, y, inc);
    });
    const bool solved = check([&](T*, T* y, const int64_t* inc) {
      tbsv<T>("U", option, "U", n, k, a.data(), ld, y, inc);
    });
    const bool multiplied = check(
        [&](T*, T* y, const int64_t* inc) { tpmv<T>("L", option, "N", n, a.data(), y, inc); });
    check([&](T*, T* y, const int64_t* inc) { tpsv<T>(option, option, "U", n, a.data(), y, inc); });
    if (letter == 'N') {
      // Across strides, equal bits are required of the band solve for all types but of gbmv only
      // for real ones.
      EXPECT_TRUE(solved && (Complex<T> || plain_gbmv));
    }
    if (letter == 'T' && (std::same_as<T, double> || std::same_as<T, ComplexFloat>)) {
      EXPECT_TRUE(multiplied);
    }
  }
}

// Beyond the caches columns are taken in larger groups. A corner that is all a matrix holds must
// still give the bits that it gives alone.
template <class T>
void expect_corner_as_alone(char uplo, int64_t n) {
  SCOPED_TRACE(testing::Message() << uplo << ' ' << n);
  const bool upper = uplo == 'U';
  // For a lower triangle m follows the parity of n, so that the corner begins at an even column,
  // as it does when alone: 3601 - 303 = 3298.
  const int64_t m = upper ? 302 : 302 + n % 2, size = m * (m + 1) / 2;
  Random random;
  std::vector<T> a(n * (n + 1) / 2), x(n), y(n);
  // In packed storage the first m columns of an upper triangle are the first size elements, and
  // the last m columns of a lower one are the last size elements. Everything else in a stays zero.
  T* const corner = upper ? a.data() : a.data() + a.size() - size;
  for (int64_t i = 0; i < size; ++i) corner[i] = random.value<T>();
  for (T& element : x) element = random.value<T>();
  for (T& element : y) element = random.value<T>();
  const int64_t first = upper ? 0 : n - m;
  // The old values are copied out first because the large product overwrites y.
  std::vector<T> alone(y.begin() + first, y.begin() + first + m);
  const T alpha = random.value<T>(), beta = random.value<T>();
  packed_mv<T>(uplo, m, alpha, corner, &x[first], 1, beta, alone.data(), 1);
  packed_mv<T>(uplo, n, alpha, a.data(), x.data(), 1, beta, y.data(), 1);
  EXPECT_TRUE(std::equal(alone.begin(), alone.end(), y.begin() + first));
}
TEST(BandPackedOrder, large_packed_matrices_change_no_bit) {
  // Four successive orders give every remainder modulo 4.
  for (char uplo : {'U', 'L'})
    for (int64_t n = 3600; n < 3604; ++n) {
      expect_corner_as_alone<float>(uplo, n);
      expect_corner_as_alone<double>(uplo, n);
    }
}

// A large first term swallows what is added to it singly, but not what is summed apart.
template <class T, class Work>
void expect_sum(int64_t terms, double want, Work work) {
  // That is 2^24 for float and 2^53 for double. Since only even offsets can be represented there,
  // each want below is even.
  const auto large = 1 / std::numeric_limits<Real<T>>::epsilon() * 2;  // its neighbour is 2 away
  std::vector<T> a(terms, T{1}), x(terms, T{1}), y(terms);
  a[0] = T{static_cast<Real<T>>(large)};
  work(terms, a.data(), x.data(), y.data());
  EXPECT_EQ(wide(y[0]), Wide<T>(large + want)) << terms << " terms";
}

TEST(BandPackedOrder, sums_go_through_the_stated_lanes) {
  const int64_t one = 1, two = 2, none = 0;
  // The matrix is a single column of m elements with m - 1 diagonals below the main one, so the
  // transposed product is one dot product. inc is taken by reference and used after this call has
  // returned, so callers must pass a variable such as one or two and not a temporary.
  const auto dot = [&]<class T>(const int64_t& inc) {
    return [&](int64_t m, const T* a, const T* x, T* y) {
      const int64_t below = m - 1;
      const T alpha{1};
      gbmv<T>("T", m, one, &below, none, alpha, a, m, x, one, alpha, y, inc);
    };
  };
  expect_sum<float>(20, 16, dot.operator()<float>(one));
  expect_sum<double>(20, 18, dot.operator()<double>(one));
  expect_sum<double>(20, 16, dot.operator()<double>(two));
  expect_sum<ComplexFloat>(20, 12, dot.operator()<ComplexFloat>(one));
  expect_sum<ComplexDouble>(20, 14, dot.operator()<ComplexDouble>(one));
  // Column 0 below a zero diagonal holds the large term and seven ones, and its dot product goes
  // to y[0]. Two lanes explain the 4: the large term swallows the ones at places 2, 4 and 6, and
  // those at 1, 3, 5 and 7 are summed apart.
  expect_sum<ComplexDouble>(9, 4, [&](int64_t n, const auto* a, const auto* x, auto* y) {
    const int64_t k = n - 1;
    const ComplexDouble alpha{1}, beta{};
    std::vector<ComplexDouble> band(n * n);
    std::copy_n(a, k, &band[1]);
    band_mv<ComplexDouble>("L", n, k, alpha, band.data(), n, x, one, beta, y, one);
  });
}

// (1 + e)(1 - e) - 1 is zero if the product is rounded first, else -e * e.
TEST(BandPackedOrder, single_terms_are_fused_or_rounded_as_stated) {
  const auto first_of_block = []<class T>(T e, int64_t inc) {
    const int64_t n = 9;  // four columns from 5 on, below which row 4 is left over
    std::vector<T> a(n * (n + 1) / 2), x(2 * n);
    // Column 5 starts at 5 * 6 / 2 = 15, so these are elements (4, 5) and (5, 5). The result is (1
    // + e)(1 - e) from row 4 plus -1 from the diagonal.
    a[4 + 5 * 6 / 2] = 1 + e, x[4 * inc] = 1 - e;
    a[5 + 5 * 6 / 2] = -1, x[5 * inc] = 1;
    tpmv<T>("U", "T", "N", n, a.data(), x.data(), inc);
    return x[5 * inc];
  };
  // e^2 = 2^-26 is less than half the float spacing below 1, and d^2 = 2^-54 is exactly half the
  // double spacing and ties to even. Both rounded products are therefore 1.
  const float e = 0x1p-13f;
  const double d = 0x1p-27;
  EXPECT_EQ(first_of_block(e, 1), 0);
  EXPECT_EQ(first_of_block(e, 2), -e * e);
  EXPECT_EQ(first_of_block(d, 1), -d * d);
}

// (1 + e)(1 - e) - 1 in the imaginary part of a product, where the first factor is fused last.
TEST(BandPackedOrder, only_the_top_row_of_a_complex_column_pair_is_led_by_the_matrix) {
  using T = ComplexFloat;
  const float e = 0x1p-13f;
  const int64_t n = 4, k = 1, ld = 3, one = 1;
  const T alpha{1, 0}, zero{};
  const std::vector<T> a(n * ld, T{1 - e, -1});
  for (int64_t column : {1, 2}) {
    std::vector<T> x(n), y(n);
    // A single nonzero element of x isolates one column. Each product has the imaginary part (1 -
    // e)(1 + e) - 1, so y shows row by row which of the two multiplications was rounded first.
    x[column] = {1, 1 + e};
    gbmv<T>("N", n, n, k, k, alpha, a.data(), ld, x.data(), one, zero, y.data(), one);
    for (int64_t i = 0; i < n; ++i) EXPECT_EQ(y[i].im, i == 0 && column == 1 ? -e * e : 0) << i;
  }
}

// A row has 2^60 of its own, then takes 1 and -2^60 from the two columns before it. The 1 is lost
// unless they are a pair, of which the left one comes first.
TEST(BandPackedOrder, only_real_columns_of_a_lower_triangle_go_in_pairs) {
  const auto survives = []<class T>(T one) {
    const int64_t n = 8, k = 2;
    std::vector<T> a, x(n, one);
    // Each column holds its diagonal 2^60, then 1, then -2^60. Row i thus gets the 1 from column i
    // - 1 and -2^60 from column i - 2.
    for (int64_t j = 0; j < n; ++j) a.insert(a.end(), {T{0x1p60}, one, T{-0x1p60}});
    tbmv<T>("L", "N", "N", n, k, a.data(), k + 1, x.data(), 1);
    std::string rows;
    // The first two rows lack one of the three terms and are left out. In "101010" rows 2, 4 and 6
    // keep the 1, so columns 0 and 1, 2 and 3, 4 and 5 are the pairs.
    for (int64_t i = k; i < n; ++i) rows += x[i] == one ? '1' : '0';
    return rows;
  };
  EXPECT_EQ(survives(double{1}), "101010");
  EXPECT_EQ(survives(ComplexDouble{1}), "000000");
}

TEST(BandPackedOrder, beta_leads_whole_rounds_of_an_adjacent_y) {
  using T = ComplexFloat;
  const float e = 0x1p-13f;
  const int64_t n = 9, one = 1;
  const T alpha{}, beta{1, 1 + e};
  for (int64_t incx : {1, 2}) {
    std::vector<T> y(n, T{1 - e, -1});
    // With alpha zero the matrix and x are not needed and only beta * y is computed. Its imaginary
    // part is (1 + e)(1 - e) - 1, which comes out as 0 in the first eight elements and as -e * e
    // in the ninth.
    packed_mv<T>("U", n, alpha, nullptr, nullptr, incx, beta, y.data(), one);
    for (int64_t i = 0; i < n; ++i) EXPECT_EQ(y[i].im, i < 8 ? 0 : -e * e) << i;
  }
}

TEST(BandPackedOrder, whole_blocks_of_a_strided_update_take_y_first) {
  const int64_t n = 9, two = 2;
  const double alpha = 1, large = 0x1p53;
  std::vector<double> x(2 * n, 1), y(x), a(n * (n + 1) / 2, large);
  x[0] = 2;  // the first column gets 1 from x and 2 from y
  // Adding 2 and then 1 to 2^53 gives 2^53 + 3, a tie that rounds to 2^53 + 4. Adding 1 first is
  // lost, and the 2 then gives 2^53 + 2. Row 7 belongs to a whole block and shows the first order,
  // row 8 is left over and shows the second.
  qel_blas_avx2_dspr2("L", &n, &alpha, x.data(), &two, y.data(), &two, a.data());
  EXPECT_EQ(a[7], large + 4);
  EXPECT_EQ(a[8], large + 2);
}

}  // namespace
}  // namespace qel::test
