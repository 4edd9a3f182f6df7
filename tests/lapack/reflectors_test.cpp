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
