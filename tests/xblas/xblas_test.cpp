// With integers below 2^100 the extra precision is exact, so its results need no tolerance: the old
// y cancels the product as far as its type can hold it, and what is left must be exactly what the
// type loses.

#include "kernel_api/xblas.hpp"

#include <functional>

#include "tests/support/arrays.hpp"
#include "tests/support/core.hpp"

namespace qel::test {
namespace {

// The order matters: check treats symv and every family after it as storing one triangle.
enum Family { gemv, gbmv, symv, hemv };

// Scalars are held by value because FAMILY passes their addresses. The arrays belong to the
// caller, and copies of a Call share the same y.
template <class T>
struct Call {
  int32_t code;  // operation or triangle
  int64_t m, n, kl, ku;
  T alpha;
  const T* a;
  int64_t lda;
  const T *x, *tail;  // without a tail, the routine for one vector
  int64_t incx;
  T beta;
  T* y;
  int64_t incy;
  int32_t prec;
};

// Expects a Call named c in scope. The variadic arguments open the list with what differs between
// the families: the code, the sizes and the band widths.
#define FAMILY(p, T, name, ...)                                                                  \
  if (c.tail)                                                                                    \
    qel_xblas_avx2_blas_##p##name##2_x(__VA_ARGS__, &c.alpha, c.a, &c.lda, c.x, c.tail, &c.incx, \
                                       &c.beta, c.y, &c.incy, &c.prec);                          \
  else                                                                                           \
    qel_xblas_avx2_blas_##p##name##_x(__VA_ARGS__, &c.alpha, c.a, &c.lda, c.x, &c.incx, &c.beta, \
                                      c.y, &c.incy, &c.prec);
#define RUN(p, T)                                           \
  void run(Family family, const Call<T>& c) {               \
    if (family == gemv) {                                   \
      FAMILY(p, T, gemv, &c.code, &c.m, &c.n)               \
    }                                                       \
    if (family == gbmv) {                                   \
      FAMILY(p, T, gbmv, &c.code, &c.m, &c.n, &c.kl, &c.ku) \
    }                                                       \
    if (family == symv) {                                   \
      FAMILY(p, T, symv, &c.code, &c.n)                     \
    }                                                       \
    RUN_HEMV_##p(T)                                         \
  }
// For real types nothing is generated, so run with hemv returns without a call and y keeps its old
// value.
#define RUN_HEMV_s(T)
#define RUN_HEMV_d(T)
#define RUN_HEMV_c(T)                 \
  if (family == hemv) {               \
    FAMILY(c, T, hemv, &c.code, &c.n) \
  }
#define RUN_HEMV_z(T)                 \
  if (family == hemv) {               \
    FAMILY(z, T, hemv, &c.code, &c.n) \
  }
QEL_FOR_SDCZ(RUN)

using Int = __int128;
// Bounds for the widest case: parts reach 2^42 and head plus tail 2^43, so a complex product stays
// within 2^86. Seventy terms stay below 2^93, and alpha 3-2i keeps the sum below 2^96, well inside
// 128 bits.
struct Exact {
  Int re = 0, im = 0;
};
Exact operator+(Exact a, Exact b) { return {a.re + b.re, a.im + b.im}; }
Exact operator*(Exact a, Exact b) { return {a.re * b.re - a.im * b.im, a.re * b.im + a.im * b.re}; }

// A stored number is the head of a sum, rounded once more for floats.
template <class T>
T rounded(Exact a) {
  // Going through double can change a float: 2^60 + 2^36 + 1 lies just above a float midpoint, but
  // double drops the 1 and the tie then falls to 2^60 instead of 2^60 + 2^37.
  if constexpr (Complex<T>)
    return {Real<T>(double(a.re)), Real<T>(double(a.im))};
  else
    return T(double(a.re));
}
template <class T>
Exact exact(T a) {
  // The conversion truncates and is undefined for a NaN, so pass whole numbers only.
  if constexpr (Complex<T>)
    return {Int(a.re), Int(a.im)};
  else
    return {Int(a), 0};
}

template <class T>
T integer(Random& random) {
  // Each part is exact in its type: a float gets at most 2^24 times a power of two, a double at
  // most 2^41. Their products need more bits than the type has.
  const auto part = [&]() -> Real<T> {
    if constexpr (std::is_same_v<Real<T>, float>)
      return random.integer(-(1 << 24), 1 << 24) * float(1 << random.integer(0, 18));
    else
      return random.integer(-(int64_t{1} << 41), int64_t{1} << 41);
  };
  if constexpr (Complex<T>) {
    const auto re = part();
    return {re, part()};
  } else {
    return part();
  }
}

template <class T>
struct Strided {
  Strided(int64_t n, int64_t inc) : n(n), inc(inc), all(n ? (n - 1) * std::abs(inc) + 1 : 0) {}
  // With a negative stride element 0 sits at the far end: for n = 3 and inc = -2 the elements 0,
  // 1, 2 are at 4, 2, 0.
  T& operator[](int64_t i) { return all[inc > 0 ? i * inc : (i + 1 - n) * inc]; }
  int64_t n, inc;
  Array<T> all;
};

template <class T>
class ExtraPrecision : public testing::Test {
 protected:
  Random random;
  // Both add up over all check calls of one test: results compared, and those where ordinary
  // precision gave another value.
  int64_t outputs = 0, lost = 0;

  // Builds the stored matrix together with a dense exact copy, computes the expected remainder
  // from the copy, then runs the routine in both precisions. For symv and hemv, m must equal n.
  void check(Family family, int32_t code, bool two, int64_t m, int64_t n, int64_t kl, int64_t ku,
             int64_t incx, int64_t incy) {
    const bool triangle = family >= symv, band = family == gbmv, turned = !triangle && code != 111;
    const int64_t rows = band ? kl + ku + 1 : m;
    Matrix<T> a(rows, n, rows + 2);
    std::vector<Exact> full(m * n);
    for (int64_t j = 0; j < n; ++j)
      for (int64_t i = 0; i < m; ++i) {
        // Skipped places stay zero in full when outside the band; in a triangle the mirrored write
        // below fills them.
        if (band ? (i > j + kl || j > i + ku) : triangle && (code == 121 ? i > j : i < j)) continue;
        // Band storage puts the diagonal in row ku: with ku = 2, element (0, 2) goes to row 0 and
        // (1, 1) to row 2.
        T& stored = a(band ? ku + i - j : i, j);
        stored = integer<T>(random);
        Exact value = exact(stored);
        // The value was taken before the poison goes in, since a NaN cannot become an integer. A
        // routine that reads this part spoils its result.
        if constexpr (Complex<T>)
          if (family == hemv && i == j) stored.im = poison<Real<T>>(), value.im = 0;
        full[i + j * m] = value;
        if (triangle) full[j + i * m] = {value.re, family == hemv ? -value.im : value.im};
        if (i == j) full[i + j * m] = value;
      }
    const int64_t terms = turned ? m : n, results = turned ? n : m;
    Strided<T> x(terms, incx), tail(terms, incx), y(results, incy), plain(results, incy);
    for (int64_t i = 0; i < terms; ++i) x[i] = integer<T>(random), tail[i] = integer<T>(random);
    T alpha{3};
    if constexpr (Complex<T>) alpha.im = -2;
    std::vector<Exact> left(results);
    for (int64_t i = 0; i < results; ++i) {
      Exact sum;
      for (int64_t j = 0; j < terms; ++j) {
        Exact element = turned ? full[j + i * m] : full[i + j * m];
        if (code == 113) element.im = -element.im;
        sum = sum + element * (two ? exact(x[j]) + exact(tail[j]) : exact(x[j]));
      }
      sum = sum * exact(alpha);
      // With beta 1 the routine must return sum + y. For a double sum of 2^53 + 1, y is -2^53 and
      // 1 is left, which a sum rounded to double cannot show.
      y[i] = plain[i] = -rounded<T>(sum);
      left[i] = sum + exact(y[i]);
    }
    const auto call = [&](Strided<T>& to, int32_t prec) {
      run(family, {code, m, n, kl, ku, alpha, a.data(), a.ld, x.all.data(),
                   two ? tail.all.data() : nullptr, incx, T{1}, to.all.data(), incy, prec});
    };
    call(y, 214);
    call(plain, 211);
    for (int64_t i = 0; i < results; ++i) {
      // A failed assertion leaves only this check; the caller goes on with the next shape.
      ASSERT_EQ(y[i] == rounded<T>(left[i]), true)
          << "family " << family << " code " << code << " two " << two << ' ' << m << 'x' << n
          << " at " << i;
      ++outputs;
      lost += !(plain[i] == y[i]);
    }
    // Places between the strided results must keep their poison, compared by bits because a NaN
    // never equals itself.
    for (int64_t i = 0; i < y.all.size(); ++i)
      if (i % std::abs(incy)) {
        ASSERT_TRUE(same_bits(y.all[i], poison<T>()));
      }
  }
};
TYPED_TEST_SUITE(ExtraPrecision, Precisions);

TYPED_TEST(ExtraPrecision, returns_exactly_what_the_type_loses) {
  for (const int64_t n : {1, 2, 5, 9, 31, 33, 70})
    for (const bool two : {false, true}) {
      for (const int32_t trans : {111, 112, 113})
        for (const int64_t m : {1, 4, 35}) {
          this->check(gemv, trans, two, m, n, 0, 0, two ? 2 : -1, two ? -3 : 1);
          // The widths are clipped because kl must stay below m and ku below n: width 40 with m =
          // 4 and n = 9 gives kl = 3 and ku = 8.
          for (const int64_t width : {0, 1, 40})
            this->check(gbmv, trans, two, m, n, std::min(width, m - 1), std::min(width / 2, n - 1),
                        1, -2);
        }
      for (const int32_t uplo : {121, 122}) {
        this->check(symv, uplo, two, n, n, 0, 0, -2, 1);
        if (Complex<TypeParam>) this->check(hemv, uplo, two, n, n, 0, 0, 1, -1);
      }
    }
  // The ordinary precision must not do as well, or the code is not obeyed.
  EXPECT_GT(this->lost, this->outputs / 2);
}

// Multiplies a matrix of one row by x. For gbmv pass a single element: band storage would look for
// element j at j * n + n - 1 - j, beyond a longer vector's end.
double one_row(Family family, int32_t prec, std::vector<double> a, std::vector<double> x,
               double alpha = 1, double beta = 0, double y = 0) {
  const int64_t n = a.size();
  run(family, {111, 1, n, 0, n - 1, alpha, a.data(), family == gbmv ? n : 1, x.data(), nullptr, 1,
               beta, &y, 1, prec});
  return y;
}

TEST(ExtraPrecisionRounding, follows_the_order_of_the_steps) {
  const double big = 0x1p53, nan = poison<double>();
  // In double, 2^53 + 1 ties back to 2^53, twice, so nothing is left after the last term.
  EXPECT_EQ(one_row(gemv, 211, {big, 1, 1, -big}, {1, 1, 1, 1}), 0);
  EXPECT_EQ(one_row(gemv, 214, {big, 1, 1, -big}, {1, 1, 1, 1}), 2);
  // The exact sum is -2^-53 + 2^-74 + 2^-80 + 2^-106, which fits one double. The rounding errors
  // of the first two products, 2^-53 and 2^-106, must both survive the cancellation.
  EXPECT_EQ(one_row(gemv, 214, {0x1.00000002p+0, 0x1.0000004p-48, -0x1.0000040200011p+0},
                    {0x1.000004p+0, 0x1.00000001p+0, 1}),
            -0x1.ffffefbffffffp-54);
  // Splitting 1.5e300 with the usual factor 2^27 + 1 would pass the largest double.
  EXPECT_DOUBLE_EQ(one_row(gemv, 214, {1.5e300}, {1e-300}), 1.5);  // no step overflows
  // A zero beta spares y in some forms and meets it in others.
  EXPECT_EQ(one_row(gemv, 211, {1}, {1}, 2, 0, nan), 2);
  EXPECT_TRUE(std::isnan(one_row(gbmv, 211, {1}, {1}, 1, 0, nan)));
  // So does a zero alpha with the matrix.
  EXPECT_EQ(one_row(gemv, 214, {nan}, {1}, 0, 3, 2), 6);
  EXPECT_TRUE(std::isnan(one_row(gbmv, 214, {nan}, {1}, 0, 3, 2)));
  const auto symmetric = [&](double alpha) {
    const double a = 1, x = 1;
    double y = nan;
    run(symv, {121, 1, 1, 0, 0, alpha, &a, 1, &x, nullptr, 1, 0, &y, 1, 211});
    return y;
  };
  // For symv alpha decides too: at 1 a zero beta leaves y unread, at 2 the NaN is multiplied by
  // zero and stays.
  EXPECT_EQ(symmetric(1), 1);
  EXPECT_TRUE(std::isnan(symmetric(2)));
  // Two vectors: scaled each for itself here, added first there.
  const double a = 1, head = 1, tail = 0x1p-53;
  double general = 0, triangle = 0;
  run(gemv, {111, 1, 1, 0, 0, 3, &a, 1, &head, &tail, 1, 0, &general, 1, 211});
  run(symv, {121, 1, 1, 0, 0, 3, &a, 1, &head, &tail, 1, 0, &triangle, 1, 211});
  // 3 * 2^-53 is three quarters of the spacing at 3, so adding it rounds up. Added first, 1 +
  // 2^-53 ties back to 1 and the tail is gone.
  EXPECT_EQ(general, 3 + 0x1p-51);
  EXPECT_EQ(triangle, 3);
}

TEST(ExtraPrecisionRounding, the_matrix_leads_but_in_a_band) {
  const double t = 1 + 0x1p-30;
  const ComplexDouble a{t, t}, x{t, -t};
  const auto imaginary = [&](Family family) {
    ComplexDouble y{};
    run(family, {111, 1, 1, 0, 0, {1, 0}, &a, 1, &x, nullptr, 1, {0, 0}, &y, 1, 211});
    return y.im;
  };
  // The exact imaginary part is -t*t + t*t = 0. A fused step keeps one product exact while the
  // other loses its 2^-60, so the sign tells which was rounded: a.im * x.re here, a.re * x.im in
  // the band.
  EXPECT_EQ(imaginary(gemv), -0x1p-60);
  EXPECT_EQ(imaginary(gbmv), 0x1p-60);
}

// An infinity in one part of x stays there, since a Hermitian diagonal has no imaginary part.
TEST(ExtraPrecisionRounding, a_real_diagonal_keeps_the_parts_apart) {
  const ComplexDouble a{2, poison<double>()}, x{std::numeric_limits<double>::infinity(), 1};
  ComplexDouble y{};
  run(hemv, {121, 1, 1, 0, 0, {1, 0}, &a, 1, &x, nullptr, 1, {0, 0}, &y, 1, 211});
  // A full complex product would add 0 * infinity, a NaN, to 2 * 1.
  EXPECT_EQ(y.im, 2);
}

TEST(ExtraPrecisionArguments, are_reported_and_leave_y) {
  const double a[9] = {}, x[3] = {};
  double y = 5;
  // Valid as it stands, and it would set y to 0, so a spoiled call that still computes is noticed.
  const Call<double> good{111, 1, 1, 0, 0, 1, a, 1, x, nullptr, 1, 0, &y, 1, 214};
  const struct {
    Family family;
    // Counts one more than the place in the call above: m is passed second to gemv and reported as
    // 3.
    int position;
    std::function<void(Call<double>&)> spoil;
  } cases[] = {
      {gemv, 3, [](auto& c) { c.m = -1; }},     {gemv, 4, [](auto& c) { c.n = 0; }},
      {gemv, 7, [](auto& c) { c.lda = 0; }},    {gemv, 9, [](auto& c) { c.incx = 0; }},
      {gemv, 12, [](auto& c) { c.incy = 0; }},  {gemv, 13, [](auto& c) { c.prec = 210; }},
      {gbmv, 2, [](auto& c) { c.code = 114; }}, {gbmv, 5, [](auto& c) { c.kl = 1; }},
      {gbmv, 6, [](auto& c) { c.ku = 1; }},     {gbmv, 14, [](auto& c) { c.incy = 0; }},
      {symv, 6, [](auto& c) { c.lda = 0; }},    {symv, 11, [](auto& c) { c.incy = 0; }},
  };
  for (const auto& c : cases) {
    Call<double> call = good;
    c.spoil(call);
    const std::string report = warnings_of([&] { run(c.family, call); });
    // The trailing space keeps a position from matching the start of a longer number.
    EXPECT_NE(report.find("argument " + std::to_string(c.position) + " "), std::string::npos)
        << c.family << ", " << c.position << ": " << report;
    EXPECT_EQ(y, 5);
  }
}

}  // namespace
}  // namespace qel::test
