#include "kernel_api/lapack_auxiliary.hpp"
#include "tests/support/arrays.hpp"
#include "tests/support/call.hpp"
#include "tests/support/wide.hpp"

namespace qel::test {
namespace {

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

}  // namespace
}  // namespace qel::test
