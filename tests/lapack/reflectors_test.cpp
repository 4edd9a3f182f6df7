#include "kernel_api/lapack_auxiliary.hpp"
#include "tests/support/arrays.hpp"
#include "tests/support/call.hpp"
#include "tests/support/wide.hpp"

namespace qel::test {
namespace {

long double conjugate(long double x) { return x; }
std::complex<long double> conjugate(std::complex<long double> x) { return std::conj(x); }

template <class T>
struct Exports;
#define EXPORTS(p, T)                                          \
  template <>                                                  \
  struct Exports<T> {                                          \
    static constexpr auto rot2 = qel_lapack_ps_avx2_##p##rot2; \
    static constexpr auto rot3 = qel_lapack_ps_avx2_##p##rot3; \
  };
QEL_FOR_SDCZ(EXPORTS)

template <class T>
class Reflectors : public testing::Test {
 protected:
  Random random;
};
using Precisions = testing::Types<float, double, ComplexFloat, ComplexDouble>;
TYPED_TEST_SUITE(Reflectors, Precisions);

// The scalar leads a single complex product, the element a double one.
template <class T>
T product(T factor, T element) {
  if constexpr (std::same_as<T, ComplexFloat>) return mul(factor, element);
  return mul(element, factor);
}

TYPED_TEST(Reflectors, of_two_and_three_columns) {
  using T = TypeParam;
  constexpr int64_t width = 32 / sizeof(T);
  const T tau = this->random.template value<T>(),
          u[] = {T{1}, this->random.template value<T>(), this->random.template value<T>()};
  for (int64_t n = -1; n < 3 * width + 2; ++n)
    for (int order : {2, 3}) {
      Array<T> x[3] = {Array<T>(n), Array<T>(n), Array<T>(n)};
      for (auto& column : x) this->random.fill(column);
      Array<T> want[3] = {x[0], x[1], x[2]};
      for (int64_t i = 0; i < n; ++i) {
        T sum = x[0][i];
        if constexpr (Complex<T>) {
          for (int k = 1; k < order; ++k) sum += product(u[k], x[k][i]);
          const T t = product(tau, sum);
          want[0][i] = x[0][i] - t;
          for (int k = 1; k < order; ++k) want[k][i] = x[k][i] - product(conj(u[k]), t);
        } else {
          for (int k = 1; k < order; ++k) sum = fma(u[k], x[k][i], sum);
          const T t = tau * sum;
          want[0][i] = i < n / width * width ? fma(-tau, sum, x[0][i]) : x[0][i] - t;
          for (int k = 1; k < order; ++k) want[k][i] = fma(-u[k], t, x[k][i]);
        }
      }
      const int64_t* const unread = nullptr;
      if (order == 2)
        call(Exports<T>::rot2, n, x[0].data(), unread, x[1].data(), unread, tau, u[1]);
      else
        call(Exports<T>::rot3, n, x[0].data(), unread, x[1].data(), unread, x[2].data(), unread,
             tau, u[1], u[2]);
      for (int k = 0; k < 3; ++k) EXPECT_TRUE(x[k] == want[k]) << order << ' ' << n << ' ' << k;
    }
}

// ---- one reflector, from the left or the right ----

template <class T>
struct Apply;
template <>
struct Apply<double> {
  static constexpr auto reflector = qel_lapack_ps_avx2_dlarfx;
  static constexpr int64_t largest[] = {8, 10};  // orders that need no work array, by side
};
template <>
struct Apply<ComplexFloat> {
  static constexpr auto reflector = qel_lapack_ps_avx2_clarfx;
  static constexpr int64_t largest[] = {10, 2};
};

template <class T>
void expect_reflection() {
  Random random;
  for (char side : {'L', 'l', 'R', 'x'})
    for (int64_t order = 1; order < 14; ++order)
      for (int64_t count : {-1, 0, 1, 2, 3, 4, 7, 18}) {
        const bool left = side == 'L' || side == 'l';
        const int64_t m = left ? order : count, n = left ? count : order;
        const T tau = random.value<T>();
        Array<T> v(order), work(order > Apply<T>::largest[!left] ? count : 0);
        random.fill(v);
        Matrix<T> c(m, n, std::max<int64_t>(m, 0) + 2);
        random.fill(c);
        const Matrix<T> before = c;
        call(Apply<T>::reflector, side, m, n, v.data(), tau, c.data(), c.ld, work.data());
        EXPECT_TRUE(c.gaps_intact());
        for (int64_t i = 0; i < count; ++i) {  // each column, or each row
          const auto x = [&](const Matrix<T>& a, int64_t l) { return left ? a(l, i) : a(i, l); };
          Wide<T> sum = 0;
          for (int64_t l = 0; l < order; ++l)
            sum += (left ? conjugate(wide(v[l])) : wide(v[l])) * wide(x(before, l));
          for (int64_t l = 0; l < order; ++l) {
            const Wide<T> y = left ? wide(v[l]) : conjugate(wide(v[l]));
            EXPECT_LE(distance(x(c, l), wide(x(before, l)) - wide(tau) * sum * y, order), 6)
                << side << m << 'x' << n;
          }
        }
      }
  // Nothing is done for a tau of zero, whatever else is passed.
  T untouched{7};
  call(Apply<T>::reflector, 'L', 1, 1, static_cast<const T*>(nullptr), -T{}, &untouched, 1,
       nullptr);
  EXPECT_TRUE(untouched == T{7});
}
TEST(Reflectors, from_both_sides) {
  expect_reflection<double>();
  expect_reflection<ComplexFloat>();
}

// The sums of a real reflector's products: p(l) is a rounded one, f(l, x) is fused onto x. Groups
// of four columns or rows differ from single ones.
template <class P, class F>
double promised_sum(int order, bool alone, P p, F f) {
  switch (alone ? -order : order) {
    case 2:
    case -2:
      return f(1, p(2));
    case 3:
    case -3:
      return f(3, f(1, p(2)));
    case 4:
      return f(4, f(3, f(1, p(2))));
    case 5:
    case -5:
      return f(5, f(4, f(3, f(1, p(2)))));
    case 6:
      return f(6, f(5, f(4, f(3, f(1, p(2))))));
    case 7:
      return (f(4, p(6)) + f(5, p(7))) + f(1, f(2, p(3)));
    case 8:
      return (f(5, p(7)) + f(6, p(8))) + (f(1, p(3)) + f(2, p(4)));
    case 9:
      return f(2, f(1, p(4)) + f(3, p(5))) + (f(6, p(8)) + f(7, p(9)));
    case 10:
      return ((f(7, p(9)) + f(8, p(10))) + (f(3, p(5)) + f(4, p(6)))) + f(1, p(2));
    case -4:
      return f(2, p(3)) + f(1, p(4));
    case -6:
      return f(2, f(3, p(5))) + f(1, f(4, p(6)));
    case -7:
      return (f(7, p(5)) + f(6, p(4))) + f(3, f(1, p(2)));
    case -8:
      return (f(8, p(6)) + f(7, p(5))) + (f(4, p(1)) + f(3, p(2)));
    case -9:
      return f(2, f(5, p(3)) + f(4, p(1))) + (f(9, p(7)) + f(8, p(6)));
    case -10:
      return ((f(10, p(8)) + f(9, p(7))) + (f(6, p(4)) + f(5, p(3)))) + f(1, p(2));
  }
  return 0;
}

TEST(Reflectors, sum_real_products_in_a_stated_order) {
  Random random;
  const int64_t count = 7;
  for (bool left : {true, false})
    for (int64_t order = 1; order <= Apply<double>::largest[!left]; ++order) {
      const int64_t m = left ? order : count, n = left ? count : order;
      const double tau = random.value<double>();
      Array<double> v(order);
      random.fill(v);
      Matrix<double> c(m, n, m);
      random.fill(c);
      Matrix<double> want = c;
      for (int64_t i = 0; i < count; ++i) {
        const auto x = [&](int64_t l) -> double& { return left ? want(l - 1, i) : want(i, l - 1); };
        const double sum = promised_sum(
            order, i >= 4, [&](int l) { return v[l - 1] * x(l); },
            [&](int l, double sum) { return fma(v[l - 1], x(l), sum); });
        if (order == 1) x(1) *= fma(-v[0], v[0] * tau, 1.0);
        for (int64_t l = 1; order > 1 && l <= order; ++l) x(l) = fma(-(v[l - 1] * tau), sum, x(l));
      }
      call(Apply<double>::reflector, left ? 'L' : 'R', m, n, v.data(), tau, c.data(), m, nullptr);
      EXPECT_TRUE(c.all == want.all) << left << order;
    }
}

// p leads the product.
ComplexFloat led(ComplexFloat p, ComplexFloat q) {
  return {fma(p.re, q.re, -(p.im * q.im)), fma(p.re, q.im, p.im * q.re)};
}

TEST(Reflectors, lead_complex_products_as_stated) {
  using T = ComplexFloat;
  Random random;
  const int64_t count = 7;
  for (bool left : {true, false})
    for (int64_t order = 1; order <= Apply<T>::largest[!left]; ++order) {
      const int64_t m = left ? order : count, n = left ? count : order;
      const T tau = random.value<T>();
      Array<T> v(order);
      random.fill(v);
      Matrix<T> c(m, n, m);
      random.fill(c);
      Matrix<T> want = c;
      const T factor = T{1} - led(conj(v[0]), led(v[0], tau));
      for (int64_t i = 0; i < count; ++i) {
        const auto x = [&](int64_t l) -> T& { return left ? want(l, i) : want(i, l); };
        if (order == 1) {
          x(0) = left && i == 6 ? led(x(0), factor) : led(factor, x(0));
          continue;
        }
        T sum{};
        for (int64_t l = 0; l < order; ++l) {
          const T term = led(left ? conj(v[l]) : v[l], x(l));
          sum = l == 0 ? term : sum + term;
        }
        for (int64_t l = 0; l < order; ++l) {
          const T t = left ? led(tau, v[l]) : l == 0 ? led(conj(v[0]), tau) : led(tau, conj(v[l]));
          x(l) = x(l) - led(t, sum);
        }
      }
      call(Apply<T>::reflector, left ? 'L' : 'R', m, n, v.data(), tau, c.data(), m, nullptr);
      EXPECT_TRUE(c.all == want.all) << left << order;
    }
}

// ---- two reflectors in one sweep ----

template <class T>
struct Pairwise;
template <>
struct Pairwise<double> {
  static constexpr auto apply = qel_lapack_ps_avx2_dapply_2hv;
};
template <>
struct Pairwise<ComplexDouble> {
  static constexpr auto apply = qel_lapack_ps_avx2_zapply_2hv;
};

// One column for each reflector: tau, then what follows the one.
template <class T>
Matrix<T> reflector_pair(int64_t n, Random& random) {
  Matrix<T> v(n, 2, n + 3);
  random.fill(v);
  return v;
}

template <class T>
void expect_two_reflections() {
  Random random;
  for (int64_t n : {2, 3, 4, 5, 6, 7, 11, 66, 67, 140})
    for (int64_t m : {-1, 0, 1, 5, 13, 45}) {
      const Matrix<T> v = reflector_pair<T>(n, random);
      Matrix<T> a(m, n + 1, m + 2);
      random.fill(a);
      const Matrix<T> before = a;
      call(Pairwise<T>::apply, a.data(), v.data(), n, m, a.ld, v.ld);
      EXPECT_TRUE(a.gaps_intact());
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
            x[k] -= conjugate(wide(v(0, which))) * sum * conjugate(y(k));
            size = std::max(size, std::abs(x[k]));
          }
        }
        for (int64_t k = 0; k <= n; ++k)
          EXPECT_LE(distance(a(i, k), row[k], size), 20) << m << 'x' << n << ' ' << i << ',' << k;
      }
    }
  T untouched{7};
  for (int64_t n : {-1, 0, 1})
    call(Pairwise<T>::apply, &untouched, static_cast<const T*>(nullptr), n, 1, 1, 1);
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
    const auto p = [&](int64_t k) { return v(k - 1, 0); };  // what column k meets
    const auto q = [&](int64_t k) { return v(k, 1); };
    const auto sum_of_four = [](auto term) { return (term(0) + term(2)) + (term(1) + term(3)); };
    const int64_t whole = (n - 2) / 4 * 4;
    double d = sum_of_four([&](int64_t lane) {
      double sum = 0;
      for (int64_t k = 2 + lane; k < 2 + whole; k += 4) sum += p(k) * q(k);
      return sum;
    });
    d += q(1);
    for (int64_t k = 2 + whole; k < n; ++k) d += p(k) * q(k);

    const int64_t m = 5;
    Matrix<double> a(m, n + 1, m);
    random.fill(a);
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
        const int64_t k = alone ? n - 1 - r : 2 + r;
        s1 = fma(x(k), p(k), s1), s2 = fma(x(k), q(k), s2);
      }
      s1 = fma(p(n), x(n), s1);
      const double w1 = -(v(0, 0) * s1), w2 = fma(w1, -(v(0, 1) * d), -(v(0, 1) * s2));
      x(0) += w2;
      x(1) = fma(w2, q(1), x(1) + w1);
      for (int64_t k = 2; k < n; ++k)
        x(k) =
            alone && n > 66 ? fma(w2, q(k), w1 * p(k)) + x(k) : fma(w2, q(k), fma(w1, p(k), x(k)));
      x(n) = fma(w1, p(n), x(n));
    }
    call(Pairwise<double>::apply, a.data(), v.data(), n, m, a.ld, v.ld);
    EXPECT_TRUE(a.all == want.all) << n;
  }
}

}  // namespace
}  // namespace qel::test
