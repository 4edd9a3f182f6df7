/*
 * Applies elementary reflectors with the kernels and repeats the work element by element. Some
 * tests go by the definition in a wider type and allow a few units of error; the others rebuild
 * the sums with the expected grouping, fused steps and operand order and ask for equal results.
 * Covered are two or three columns at once, one reflector from the left or the right, and two
 * overlapping ones in a single sweep, where the place of the leading 1 holds tau.
 */
#include "kernel_api/lapack_auxiliary.hpp"
#include "tests/support/arrays.hpp"
#include "tests/support/call.hpp"
#include "tests/support/wide.hpp"

namespace qel::test {
namespace {

QEL_ROUTINE(rot2, qel_lapack_ps_avx2_, rot2)
QEL_ROUTINE(rot3, qel_lapack_ps_avx2_, rot3)

template <class T>
class Reflectors : public testing::Test {};
TYPED_TEST_SUITE(Reflectors, Precisions);

TYPED_TEST(Reflectors, of_two_and_three_columns) {
  using T = TypeParam;
  Random random;
  constexpr int64_t width = 32 / sizeof(T);
  const T tau = random.value<T>(), u[] = {T{1}, random.value<T>(), random.value<T>()};
  // Up to three whole vectors and one element; orders of -1 and 0 must change nothing.
  for (int64_t n = -1; n < 3 * width + 2; ++n)
    for (int order : {2, 3}) {
      // The third column exists for order 2 as well, where it has to come back as it was.
      Array<T> x[3] = {Array<T>(n), Array<T>(n), Array<T>(n)};
      for (auto& column : x) random.fill(column);
      Array<T> want[3] = {x[0], x[1], x[2]};
      for (int64_t i = 0; i < n; ++i) {
        T sum = x[0][i];
        if constexpr (Complex<T>) {
          for (int k = 1; k < order; ++k) sum += scaled(x[k][i], u[k]);
          const T t = scaled(sum, tau);
          want[0][i] = x[0][i] - t;
          for (int k = 1; k < order; ++k) want[k][i] = x[k][i] - scaled(t, conj(u[k]));
        } else {
          for (int k = 1; k < order; ++k) sum = fma(u[k], x[k][i], sum);
          const T t = tau * sum;
          // Whole vectors fuse the update of the first column, what is left rounds the product
          // first. With four lanes and n = 10 that is i < 8 against 8 and 9.
          want[0][i] = i < n / width * width ? fma(-tau, sum, x[0][i]) : x[0][i] - t;
          for (int k = 1; k < order; ++k) want[k][i] = fma(-u[k], t, x[k][i]);
        }
      }
      const int64_t* const unread = nullptr;
      if (order == 2)
        rot2<T>(n, x[0].data(), unread, x[1].data(), unread, tau, u[1]);
      else
        rot3<T>(n, x[0].data(), unread, x[1].data(), unread, x[2].data(), unread, tau, u[1], u[2]);
      for (int k = 0; k < 3; ++k) EXPECT_TRUE(x[k] == want[k]) << order << ' ' << n << ' ' << k;
    }
}

// ---- one reflector, from the left or the right ----

template <class T>
constexpr auto larfx = qel_lapack_ps_avx2_dlarfx;
template <>
constexpr auto larfx<ComplexFloat> = qel_lapack_ps_avx2_clarfx;

// Orders that need no work array.
template <class T>
constexpr int64_t largest(bool left) {
  // Up to these orders expect_reflection gives an empty work array and expect_bits_of a null one,
  // so raising a number demands a kernel that needs no workspace there.
  return Complex<T> ? (left ? 10 : 2) : (left ? 8 : 10);
}

template <class T>
void expect_reflection() {
  Random random;
  for (char side : {'L', 'l', 'R', 'x'})
    for (int64_t order = 1; order < 14; ++order)
      for (int64_t count : {-1, 0, 1, 2, 3, 4, 7, 18}) {
        const bool left = side == 'L' || side == 'l';
        const int64_t m = left ? order : count, n = left ? count : order;
        const T tau = random.value<T>();
        Array<T> v(order, random), work(order > largest<T>(left) ? count : 0);
        Matrix<T> c(m, n, std::max<int64_t>(m, 0) + 2, random);
        const Matrix<T> before = c;
        call(larfx<T>, side, m, n, v.data(), tau, c.data(), c.ld, work.data());
        for (int64_t i = 0; i < count; ++i) {  // each column, or each row
          const auto x = [&](const Matrix<T>& a, int64_t l) { return left ? a(l, i) : a(i, l); };
          // From the left x becomes x - tau * v * (conj(v)' * x), from the right x - tau * (x * v)
          // * conj(v)', so the conjugate moves from the sum to the update.
          Wide<T> sum = 0;
          for (int64_t l = 0; l < order; ++l)
            sum += (left ? conjugate<T>(wide(v[l])) : wide(v[l])) * wide(x(before, l));
          for (int64_t l = 0; l < order; ++l) {
            const Wide<T> y = left ? wide(v[l]) : conjugate<T>(wide(v[l]));
            EXPECT_LE(distance(x(c, l), wide(x(before, l)) - wide(tau) * sum * y, order), 6)
                << side << m << 'x' << n;
          }
        }
      }
  // Nothing is done for a tau of zero, whatever else is passed.
  T untouched{7};
  // A negative zero must count as zero too; v and work are null, so the return has to come before
  // they are read.
  call(larfx<T>, 'L', 1, 1, nullptr, -T{}, &untouched, 1, nullptr);
  EXPECT_TRUE(untouched == T{7});
}
TEST(Reflectors, from_both_sides) {
  expect_reflection<double>();
  expect_reflection<ComplexFloat>();
}

// Each column or row, x, against what reference(left, i, v, tau, x) makes of it. Vectors have zeros
// up to ten elements.
template <class T, class Reference>
void expect_bits_of(const Reference& reference) {
  Random random;
  // Four that can go as a group and three that are left over, so that both ways of summing occur.
  const int64_t count = 7;
  for (bool left : {true, false})
    for (int64_t order = 1; order <= largest<T>(left); ++order) {
      const int64_t m = left ? order : count, n = left ? count : order;
      const T tau = random.value<T>();
      // Ten elements for whatever order, because the reference for real numbers evaluates the sums
      // of all orders before it picks one.
      std::vector<T> v(10), x(10);
      for (int64_t l = 0; l < order; ++l) v[l] = random.value<T>();
      Matrix<T> c(m, n, m, random);
      Matrix<T> want = c;
      for (int64_t i = 0; i < count; ++i) {
        const auto element = [&](int64_t l) -> T& { return left ? want(l, i) : want(i, l); };
        for (int64_t l = 0; l < order; ++l) x[l] = element(l);
        reference(left, order, i, v.data(), tau, x.data());
        for (int64_t l = 0; l < order; ++l) element(l) = x[l];
      }
      call(larfx<T>, left ? 'L' : 'R', m, n, v.data(), tau, c.data(), m, nullptr);
      EXPECT_TRUE(c.all == want.all) << left << order;
    }
}

// p(l) is a rounded product, f(l, x) is fused onto x. Groups of four differ from single ones.
TEST(Reflectors, sum_real_products_in_a_stated_order) {
  expect_bits_of<double>([](bool, int64_t order, int64_t i, const double* v, double tau,
                            double* x) {
    const auto p = [=](int l) { return v[l - 1] * x[l - 1]; };
    const auto f = [=](int l, double sum) { return fma(v[l - 1], x[l - 1], sum); };
    // Entry order - 2 is the one used, for orders 2 to 10. Order 4 reads from the inside: v2 * x2
    // is rounded, then products 1, 3 and 4 are fused on in turn.
    const double in_fours[] = {
        f(1, p(2)),
        f(3, f(1, p(2))),
        f(4, f(3, f(1, p(2)))),
        f(5, f(4, f(3, f(1, p(2))))),
        f(6, f(5, f(4, f(3, f(1, p(2)))))),
        (f(4, p(6)) + f(5, p(7))) + f(1, f(2, p(3))),
        (f(5, p(7)) + f(6, p(8))) + (f(1, p(3)) + f(2, p(4))),
        f(2, f(1, p(4)) + f(3, p(5))) + (f(6, p(8)) + f(7, p(9))),
        ((f(7, p(9)) + f(8, p(10))) + (f(3, p(5)) + f(4, p(6)))) + f(1, p(2))};
    // Past the first four the grouping differs: order 4 is here (v3 * x3 with product 2 fused on)
    // + (v4 * x4 with product 1 fused on).
    const double single[] = {f(1, p(2)),
                             f(3, f(1, p(2))),
                             f(2, p(3)) + f(1, p(4)),
                             f(5, f(4, f(3, f(1, p(2))))),
                             f(2, f(3, p(5))) + f(1, f(4, p(6))),
                             (f(7, p(5)) + f(6, p(4))) + f(3, f(1, p(2))),
                             (f(8, p(6)) + f(7, p(5))) + (f(4, p(1)) + f(3, p(2))),
                             f(2, f(5, p(3)) + f(4, p(1))) + (f(9, p(7)) + f(8, p(6))),
                             ((f(10, p(8)) + f(9, p(7))) + (f(6, p(4)) + f(5, p(3)))) + f(1, p(2))};
    if (order == 1) {
      x[0] *= fma(-v[0], v[0] * tau, 1.0);
    } else {
      const double sum = (i < 4 ? in_fours : single)[order - 2];
      // v * tau is rounded before it meets the sum; tau * sum first could give other last bits.
      for (int64_t l = 0; l < order; ++l) x[l] = fma(-(v[l] * tau), sum, x[l]);
    }
  });
}

TEST(Reflectors, lead_complex_products_as_stated) {
  using T = ComplexFloat;
  expect_bits_of<T>([](bool left, int64_t order, int64_t i, const T* v, T tau, T* x) {
    if (order == 1) {
      const T factor = T{1} - mul(conj(v[0]), mul(v[0], tau));
      x[0] = left && i == 6 ? mul(x[0], factor) : mul(factor, x[0]);
      return;
    }
    T sum = mul(left ? conj(v[0]) : v[0], x[0]);
    for (int64_t l = 1; l < order; ++l) sum += mul(left ? conj(v[l]) : v[l], x[l]);
    for (int64_t l = 0; l < order; ++l) {
      // The order of the factors is fixed as well: from the right, tau comes second for the
      // leading element and first for the rest.
      const T t = left ? mul(tau, v[l]) : l == 0 ? mul(conj(v[0]), tau) : mul(tau, conj(v[l]));
      x[l] = x[l] - mul(t, sum);
    }
  });
}

// ---- two reflectors in one sweep ----

template <class T>
constexpr auto apply_2hv = qel_lapack_ps_avx2_dapply_2hv;
template <>
constexpr auto apply_2hv<ComplexDouble> = qel_lapack_ps_avx2_zapply_2hv;

// One column for each reflector: tau, then what follows the one.
template <class T>
Matrix<T> reflector_pair(int64_t n, Random& random) {
  return {n, 2, n + 3, random};
}

template <class T>
void expect_two_reflections() {
  Random random;
  for (int64_t n : {2, 3, 4, 5, 6, 7, 11, 66, 67, 140})
    for (int64_t m : {-1, 0, 1, 5, 13, 45}) {
      const Matrix<T> v = reflector_pair<T>(n, random);
      // One column more than a reflector is long: the first acts on columns 1 to n, the second on
      // 0 to n - 1.
      Matrix<T> a(m, n + 1, m + 2, random);
      const Matrix<T> before = a;
      call(apply_2hv<T>, a.data(), v.data(), n, m, a.ld, v.ld);
      for (int64_t i = 0; i < m; ++i) {
        std::vector<Wide<T>> row(n + 1);
        long double size = 0;
        for (int64_t k = 0; k <= n; ++k) row[k] = wide(before(i, k));
        for (int which : {0, 1}) {  // row := row * (I - conj(tau) * y * conj(y)')
          Wide<T>* const x = row.data() + 1 - which;
          const auto y = [&](int64_t k) { return k == 0 ? Wide<T>(1) : wide(v(k, which)); };
          Wide<T> sum = 0;
          for (int64_t k = 0; k < n; ++k) sum += x[k] * y(k);
          for (int64_t k = 0; k < n; ++k) {
            x[k] -= conjugate<T>(wide(v(0, which))) * sum * conjugate<T>(y(k));
            // The largest intermediate value sets the scale of the error, as the second reflector
            // may cancel what the first made large.
            size = std::max(size, std::abs(x[k]));
          }
        }
        for (int64_t k = 0; k <= n; ++k)
          EXPECT_LE(distance(a(i, k), row[k], size), 30) << m << 'x' << n << ' ' << i << ',' << k;
      }
    }
  T untouched{7};
  for (int64_t n : {-1, 0, 1}) call(apply_2hv<T>, &untouched, nullptr, n, 1, 1, 1);
  EXPECT_TRUE(untouched == T{7});
}
TEST(ReflectorPairs, act_one_after_the_other) {
  expect_two_reflections<double>();
  expect_two_reflections<ComplexDouble>();
}

// The last row of five is alone, the others are in registers.
TEST(ReflectorPairs, sum_and_update_in_a_stated_order) {
  Random random;
  for (int64_t n : {2, 5, 6, 17, 66, 67}) {
    const Matrix<double> v = reflector_pair<double>(n, random);
    // p(1) and q(0) would fall on the elements that hold tau; the value meant there is 1, which
    // the code below writes out.
    const auto p = [&](int64_t k) { return v(k - 1, 0); };  // what column k meets
    const auto q = [&](int64_t k) { return v(k, 1); };
    const auto sum_of_four = [](auto term) { return (term(0) + term(2)) + (term(1) + term(3)); };
    // Columns from 2 on that fill groups of four: n = 17 gives 12, columns 2 to 13, and leaves 14
    // to 16.
    const int64_t whole = (n - 2) / 4 * 4;
    double d = sum_of_four([&](int64_t lane) {
      double sum = 0;
      for (int64_t k = 2 + lane; k < 2 + whole; k += 4) sum += p(k) * q(k);
      return sum;
    });
    // Column 1 meets the leading 1 of the first reflector, so its product is q(1) alone. d ends up
    // as the product of both reflectors over the columns they share.
    d += q(1);
    for (int64_t k = 2 + whole; k < n; ++k) d += p(k) * q(k);

    const int64_t m = 5;
    Matrix<double> a(m, n + 1, m, random);
    Matrix<double> want = a;
    for (int64_t i = 0; i < m; ++i) {
      const auto x = [&](int64_t k) -> double& { return want(i, k); };
      double s1 = x(1), s2 = fma(x(1), q(1), x(0));
      const bool alone = i == 4;
      for (int64_t k = 2; alone && k < 2 + whole; k += 4) {
        s1 += sum_of_four([&](int64_t lane) { return x(k + lane) * p(k + lane); });
        s2 += sum_of_four([&](int64_t lane) { return x(k + lane) * q(k + lane); });
      }
      const int64_t rest = alone ? n - 2 - whole : n - 2;
      for (int64_t r = 0; r < rest; ++r) {
        // The single row takes the leftover columns from the back, for n = 17 in the order 16, 15,
        // 14; the other rows go upwards from 2.
        const int64_t k = alone ? n - 1 - r : 2 + r;
        s1 = fma(x(k), p(k), s1), s2 = fma(x(k), q(k), s2);
      }
      s1 = fma(p(n), x(n), s1);
      // s2 is summed from the row before the first update. That update would add w1 * d to it, so
      // w2 = -tau2 * (s2 + w1 * d), which lets both reflectors be applied in a single pass.
      const double w1 = -(v(0, 0) * s1), w2 = fma(w1, -(v(0, 1) * d), -(v(0, 1) * s2));
      x(0) += w2;
      x(1) = fma(w2, q(1), x(1) + w1);
      // Past 66 the single row adds both products before x, while the others fuse them onto x one
      // by one; the orders 66 and 67 lie on either side.
      for (int64_t k = 2; k < n; ++k)
        x(k) =
            alone && n > 66 ? fma(w2, q(k), w1 * p(k)) + x(k) : fma(w2, q(k), fma(w1, p(k), x(k)));
      x(n) = fma(w1, p(n), x(n));
    }
    call(apply_2hv<double>, a.data(), v.data(), n, m, a.ld, v.ld);
    EXPECT_TRUE(a.all == want.all) << n;
  }
}

}  // namespace
}  // namespace qel::test
