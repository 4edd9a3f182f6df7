/*
 * Tests applying plane and modified rotations to vectors, and the routines that set them up.
 * Applying is checked against the formula for a pair of elements, through one helper that takes
 * the call and the expected result as functions. Set-up is checked by what its results must do:
 * clear the second element, keep the length, and stay accurate where squares overflow or vanish.
 * Tables of exact cases add the flags and the values that random inputs do not show.
 */
#include <array>

#include "kernel_api/level1.hpp"
#include "tests/blas/vector.hpp"

namespace qel::test {
namespace {

// Applies a rotation to vectors of all shapes and expects x and y to become what `want` says.
template <class T, class Rotate, class Want>
void expect_rotation(Rotate rotate, Want want) {
  Random random;
  // For n of -1 and 0 no element is compared; the call just has to return.
  for (int64_t n : {-1, 0, 1, 2, 3, 5, 8, 9, 17, 40, 100})
    for (const auto& [incx, incy] : {std::pair<int64_t, int64_t>{1, 1}, {1, -1}, {-2, 3}}) {
      Vector<T> x(n, incx, random), y(n, incy, random);
      // The rotation works in place, and both new elements depend on both old ones, so the
      // originals are kept.
      const auto old_x = x, old_y = y;
      rotate(&n, x.data(), &incx, y.data(), &incy);
      for (int64_t i = 0; i < n; ++i) {
        const auto [new_x, new_y] = want(wide(old_x[i]), wide(old_y[i]));
        ASSERT_LE(distance(x[i], new_x, 2), 2) << n << ' ' << incx << ' ' << incy << " at " << i;
        ASSERT_LE(distance(y[i], new_y, 2), 2) << n << ' ' << incx << ' ' << incy << " at " << i;
      }
    }
}

// The cosine is real in all precisions, while the sine has its own type S: real for csrot and
// zdrot, complex for crot and zrot.
template <class T, class S>
using Rot = void(const int64_t*, T*, const int64_t*, T*, const int64_t*, const Real<T>*, const S*);

template <class T, class S>
void expect_plane_rotation(Rot<T, S>* rot) {
  const Real<T> c = 0.6f;
  const S s = Random(7).value<S>();
  // The second row of the rotation is (-conj(s), c), and for a real sine conj changes nothing.
  // Applying is linear, so c and s need not satisfy c * c + s * s = 1 here.
  const Wide<T> cosine = c, sine = wide(s), back = -wide(conj(s));
  expect_rotation<T>([&](auto... vectors) { rot(vectors..., &c, &s); },
                     [&](Wide<T> x, Wide<T> y) {
                       return std::pair(cosine * x + sine * y, cosine * y + back * x);
                     });
}
TEST(Rotations, turn_pairs_of_elements) {
  expect_plane_rotation(qel_blas_avx2_xsrot);
  expect_plane_rotation(qel_blas_avx2_xdrot);
  expect_plane_rotation(qel_blas_avx2_xcsrot);
  expect_plane_rotation(qel_blas_avx2_xzdrot);
  expect_plane_rotation(qel_blas_avx2_xcrot);
  expect_plane_rotation(qel_blas_avx2_xzrot);
}

template <class T>
void expect_modified_rotations(void (*rotm)(const int64_t*, T*, const int64_t*, T*, const int64_t*,
                                            const ModifiedRotation<T>*)) {
  // Stands in the entries that a flag implies; a kernel that reads one of them turns the results
  // into NaN.
  constexpr T unread = std::numeric_limits<T>::quiet_NaN();
  const T a = 0.5, b = -0.25, c = 0.75, d = 0.125;
  // given lists the flag, then the matrix by columns: h11, h21, h12, h22. With flag -1 it means x'
  // = 0.5 x + 0.75 y and y' = -0.25 x + 0.125 y. Flag -2 is the identity, other negative flags
  // take the whole matrix, 0 implies ones on the diagonal, and 1 implies h12 = 1 and h21 = -1. A
  // NaN as flag counts like 1.
  const struct {
    ModifiedRotation<T> given;
    T h11, h12, h21, h22;
  } cases[] = {{{-2, unread, unread, unread, unread}, 1, 0, 0, 1},
               {{-1, a, b, c, d}, a, c, b, d},
               {{-0.5, a, b, c, d}, a, c, b, d},
               {{0, unread, b, c, unread}, 1, c, b, 1},
               {{1, a, unread, unread, d}, a, 1, -1, d},
               {{unread, a, unread, unread, d}, a, 1, -1, d}};
  for (const auto& h : cases)
    expect_rotation<T>([&](auto... vectors) { rotm(vectors..., &h.given); },
                       [&](long double x, long double y) {
                         return std::pair(h.h11 * x + h.h12 * y, h.h21 * x + h.h22 * y);
                       });
}
TEST(ModifiedRotations, take_their_form_from_the_flag) {
  expect_modified_rotations(qel_blas_avx2_xsrotm);
  expect_modified_rotations(qel_blas_avx2_xdrotm);
}

// c and s turn (a, b) into (r, 0) and keep lengths, also where squares and sums leave the range.
template <class T>
void expect_set_up(void (*rotg)(T*, T*, Real<T>*, T*)) {
  Random random;
  // Scales reach from 2^-1023 to 2^1023 for double, one power less for complex, whose modulus can
  // exceed its parts.
  const int range = std::numeric_limits<Real<T>>::max_exponent - (Complex<T> ? 2 : 1);
  for (int trial = 0; trial < 3000; ++trial) {
    const auto scale = [&] {
      return T{std::ldexp(Real<T>(1), random.integer(0, 1) ? 0 : random.integer(-range, range))};
    };
    // Odd trials give both elements the same scale, so that neither drowns the other; even ones
    // draw a second scale, and one element may then be negligible.
    const T scale_a = scale(), scale_b = trial % 2 ? scale_a : scale();
    const T a = mul(scale_a, random.value<T>()), b = mul(scale_b, random.value<T>());
    T r = a, z = b, s;
    Real<T> c;
    rotg(&r, &z, &c, &s);
    const Wide<T> cosine = c, sine = wide(s), back = wide(conj(s));
    // Errors are measured against the length of (a, b), because r and the cleared element may come
    // from terms that nearly cancel.
    const long double size = std::sqrt(std::norm(wide(a)) + std::norm(wide(b)));
    ASSERT_NEAR(std::norm(cosine) + std::norm(sine), 1, 8 * epsilon<T>) << "trial " << trial;
    ASSERT_LE(distance(r, cosine * wide(a) + sine * wide(b), size), 8) << "trial " << trial;
    ASSERT_LE(std::abs(cosine * wide(b) - back * wide(a)), 8 * epsilon<T> * size)
        << "trial " << trial;
  }
}
TEST(RotationSetUp, is_right_in_the_whole_range) {
  expect_set_up(qel_blas_avx2_srotg);
  expect_set_up(qel_blas_avx2_drotg);
  expect_set_up(qel_blas_avx2_crotg);
  expect_set_up(qel_blas_avx2_zrotg);
}

TEST(RotationSetUp, leaves_what_rebuilds_the_rotation) {
  const double root = std::sqrt(2.0), tiny = std::numeric_limits<double>::denorm_min();
  // z is s where a is larger in size, as in (4, -3), and 1 / c otherwise, as in (-3, 4); a zero c
  // gives 1. r takes the sign of the larger element. For the smallest denormals r rounds back to
  // tiny, yet c and s must still be 1 / root, so they cannot be taken from the rounded r.
  const struct {
    double a, b, r, z, c, s;
  } cases[] = {{0, 0, 0, 0, 1, 0},
               {0, 5, 5, 1, 0, 1},
               {3, 0, 3, 0, 1, 0},
               {-3, 4, 5, 1 / -0.6, -0.6, 0.8},
               {4, -3, 5, -0.6, 0.8, -0.6},
               {1e308, 1e308, root * 1e308, root, 1 / root, 1 / root},
               {tiny, tiny, tiny, root, 1 / root, 1 / root}};
  for (const auto& want : cases) {
    double r = want.a, z = want.b, c, s;
    qel_blas_avx2_drotg(&r, &z, &c, &s);
    EXPECT_DOUBLE_EQ(r, want.r);
    EXPECT_DOUBLE_EQ(z, want.z);
    EXPECT_DOUBLE_EQ(c, want.c);
    EXPECT_DOUBLE_EQ(s, want.s);
  }
  // With a zero first element the rotation just swaps: c is 0, s is 1, and b itself becomes r, its
  // phase included.
  ComplexDouble a{}, b{1, 2}, s;
  double c;
  qel_blas_avx2_zrotg(&a, &b, &c, &s);
  EXPECT_TRUE(c == 0 && s == (ComplexDouble{1, 0}) && a == b);
}

template <class T>
void expect_modified_set_up(void (*rotmg)(T*, T*, T*, const T*, ModifiedRotation<T>*)) {
  Random random;
  for (int trial = 0; trial < 3000; ++trial) {
    const auto weight = [&] {
      return std::ldexp(std::abs(random.value<T>()), random.integer(-60, 60));
    };
    const T d1 = weight(), d2 = weight(), x1 = random.value<T>(), y1 = random.value<T>();
    T new_d1 = d1, new_d2 = d2, x = x1;
    ModifiedRotation<T> h{};
    rotmg(&new_d1, &new_d2, &x, &y1, &h);
    // Entries implied by the flag are not written by the routine; they are filled in here so that
    // the checks can use the full matrix.
    if (h.flag == 0) h.h11 = h.h22 = 1;
    if (h.flag == 1) h.h12 = 1, h.h21 = -1;
    const long double size = std::abs((long double)h.h21 * x1) + std::abs((long double)h.h22 * y1);
    ASSERT_LE(distance<T>(h.h21 * x1 + h.h22 * y1, 0, size), 50) << "trial " << trial;
    // The weighted length d1 * x1^2 + d2 * y1^2 must survive in the first element alone, now that
    // the second is cleared.
    const long double length = d1 * (long double)x1 * x1 + d2 * (long double)y1 * y1;
    ASSERT_NEAR(new_d1 * (long double)x * x / length, 1, 200 * epsilon<T>) << "trial " << trial;
    // The inputs spread over powers from -60 to 60, but the weights come back rescaled. The lower
    // bound is 15/16 of 2^-24, so a weight of exactly 2^-24 passes.
    for (T d : {new_d1, new_d2}) ASSERT_TRUE(d > 0x0.fp-24 && d < 0x1p24) << d;
  }
  // Nearly cancelling terms: rounding decides the signs, and the call has to end all the same.
  for (int trial = 0; trial < 100000; ++trial) {
    // d2 is chosen so that d1 * x1^2 + d2 * y1^2 is zero but for a few roundings.
    T d1 = std::abs(random.value<T>()), x1 = random.value<T>(), y1 = random.value<T>();
    T d2 =
        -d1 * x1 / y1 * x1 / y1 * (1 + random.integer(-3, 3) * std::numeric_limits<T>::epsilon());
    ModifiedRotation<T> h;
    rotmg(&d1, &d2, &x1, &y1, &h);
    ASSERT_GE(d1, 0);
  }
}
TEST(ModifiedRotationSetUp, clears_the_second_element_and_keeps_the_weights_in_range) {
  expect_modified_set_up(qel_blas_avx2_srotmg);
  expect_modified_set_up(qel_blas_avx2_drotmg);
}

TEST(ModifiedRotationSetUp, writes_what_the_flag_names) {
  const auto set_up = [](double d1, double d2, double x1, double y1) {
    // Fields the routine leaves alone still show 9 in the result.
    ModifiedRotation<double> h{9, 9, 9, 9, 9};
    qel_blas_avx2_drotmg(&d1, &d2, &x1, &y1, &h);
    return std::array{h.flag, h.h11, h.h21, h.h12, h.h22, d1, d2, x1};
  };
  using Result = std::array<double, 8>;
  // Here h21 = -1 / 2 and h12 = 1 / 2, so the divisor is 1 + 0.25 = 1.25: both weights become 1 /
  // 1.25 = 0.8 and x1 becomes 2 * 1.25 = 2.5. In the next case y1 outweighs x1, and the flag turns
  // to 1. A zero d2 asks for no rotation, and the negative weights clear everything.
  EXPECT_EQ(set_up(1, 1, 2, 1), (Result{0, 9, -0.5, 0.5, 9, 0.8, 0.8, 2.5}));
  EXPECT_EQ(set_up(1, 1, 1, 2), (Result{1, 0.5, 9, 9, 0.5, 0.8, 0.8, 2.5}));
  EXPECT_EQ(set_up(1, 0, 1, 2), (Result{-2, 9, 9, 9, 9, 1, 0, 1}));
  EXPECT_EQ(set_up(-1, 1, 1, 2), (Result{-1, 0, 0, 0, 0, 0, 0, 0}));
  EXPECT_EQ(set_up(1, -1, 1, 2), (Result{-1, 0, 0, 0, 0, 0, 0, 0}));
  set_up(1.5e308, -1.2e308, 1, 1);  // ends
}

}  // namespace
}  // namespace qel::test
