#include <functional>

#include "kernel_api/lapack_auxiliary.hpp"
#include "tests/support/arrays.hpp"
#include "tests/support/call.hpp"
#include "tests/support/wide.hpp"

namespace qel::test {
namespace {

// How the new X and the new Y are rounded: 1 fuses the product with the cosine, 2 that with the
// sine, 3 none.
template <class R>
void rotate(const char* forms, R c, R s, R& x, R& y) {
  const R old = x;
  x = forms[0] == '1' ? fma(c, x, s * y) : fma(s, y, c * x);
  y = forms[1] == '1'   ? fma(c, y, -(s * old))
      : forms[1] == '2' ? fma(-s, old, c * y)
                        : c * y - s * old;
}

template <class T>
using Sequence = void (*)(const int64_t*, const int64_t*, const Real<T>*, const Real<T>*, T*,
                          const int64_t*);

// The roundings in blocks of columns, in groups of four, in a pair and in the last column.
template <class T>
struct SequenceCase {
  Sequence<T> apply;
  char pivot, direction;
  const char* forms[4];
};
template <class T>
std::vector<SequenceCase<T>> sequences();
#define SEQUENCES(p, T, vf_group, vf_pair, vf_single, vb_pair)                                  \
  template <>                                                                                   \
  std::vector<SequenceCase<T>> sequences() {                                                    \
    return {{qel_lapack_ps_avx2_##p##lasr_lvf, 'v', 'f', {"11", vf_group, vf_pair, vf_single}}, \
            {qel_lapack_ps_avx2_##p##lasr_lvb, 'v', 'b', {"11", "21", vb_pair, "21"}},          \
            {qel_lapack_ps_avx2_##p##lasr_ltf, 't', 'f', {"11", "11", "11", "11"}},             \
            {qel_lapack_ps_avx2_##p##lasr_ltb, 't', 'b', {"11", "11", "11", "11"}},             \
            {qel_lapack_ps_avx2_##p##lasr_lbf, 'b', 'f', {"11", "21", "21", "21"}},             \
            {qel_lapack_ps_avx2_##p##lasr_lbb, 'b', 'b', {"11", "21", "21", "21"}}};            \
  }
SEQUENCES(s, float, "12", "12", "12", "21")
SEQUENCES(d, double, "12", "11", "12", "11")
SEQUENCES(c, ComplexFloat, "21", "11", "23", "11")
SEQUENCES(z, ComplexDouble, "21", "11", "23", "11")

template <class T>
class Rotations : public testing::Test {
 protected:
  Random random;
};
using Precisions = testing::Types<float, double, ComplexFloat, ComplexDouble>;
TYPED_TEST_SUITE(Rotations, Precisions);

TYPED_TEST(Rotations, of_rows_one_after_another) {
  using T = TypeParam;
  using R = Real<T>;
  constexpr int64_t block = 128 / sizeof(T);
  for (const auto& sequence : sequences<T>())
    for (int64_t m : {-1, 0, 1, 2, 3, 4, 5, 9, 18})
      for (int64_t n : {int64_t{0}, int64_t{1}, int64_t{2}, int64_t{3}, int64_t{4}, block - 1,
                        block, block + 7, 2 * block + 2}) {
        Matrix<T> a(m, n, m + 3);
        Array<R> c(m - 1), s(m - 1);
        this->random.fill(a), this->random.fill(c), this->random.fill(s);
        Matrix<T> want = a;
        for (int64_t j = 0; j < n; ++j) {
          const int64_t left = n % 4, column = j - (n - left);
          const int pass = j < n / block * block   ? 0
                           : column < 0            ? 1
                           : column < left / 2 * 2 ? 2
                                                   : 3;
          for (int64_t i = 0; i < m - 1; ++i) {
            const int64_t k = sequence.direction == 'f' ? i : m - 2 - i;
            const int64_t first = sequence.pivot == 't' ? 0 : k;
            const int64_t second = sequence.pivot == 'b' ? m - 1 : k + 1;
            R* const x = reinterpret_cast<R*>(&want(first, j));
            R* const y = reinterpret_cast<R*>(&want(second, j));
            for (size_t part = 0; part < sizeof(T) / sizeof(R); ++part)
              rotate(sequence.forms[pass], c[k], s[k], x[part], y[part]);
          }
        }
        sequence.apply(&m, &n, c.data(), s.data(), a.data(), &a.ld);
        EXPECT_TRUE(a.all == want.all) << sequence.pivot << sequence.direction << m << 'x' << n;
      }
}

template <class T>
struct Pairs;
#define PAIRS(p, T)                                               \
  template <>                                                     \
  struct Pairs<T> {                                               \
    static constexpr auto rotate = qel_lapack_ps_avx2_##p##lartv; \
  };
QEL_FOR_SDCZ(PAIRS)

TYPED_TEST(Rotations, of_pairs) {
  using T = TypeParam;
  using R = Real<T>;
  constexpr int64_t strides[][3] = {{1, 1, 1}, {1, 1, 2}, {2, 1, 1}, {1, 3, 1}, {3, 2, 2}};
  for (const auto& [incx, incy, incc] : strides)
    for (int64_t n = -1; n < 19; ++n) {
      const auto length = [n](int64_t inc) { return n > 0 ? (n - 1) * inc + 1 : 0; };
      Array<T> x(length(incx)), y(length(incy)), s(length(incc));
      Array<R> c(length(incc));
      for (int64_t i = 0; i < n; ++i) {  // what lies between the elements stays poisoned
        x[i * incx] = this->random.template value<T>();
        y[i * incy] = this->random.template value<T>();
        s[i * incc] = this->random.template value<T>();
        c[i * incc] = this->random.template value<R>();
      }
      Array<T> new_x = x, new_y = y;
      const bool adjacent = incx == 1 && incy == 1 && incc == 1;
      for (int64_t i = 0; i < n; ++i) {
        T &a = new_x[i * incx], &b = new_y[i * incy];
        const T sine = s[i * incc];
        const bool odd_last = std::same_as<T, ComplexFloat> && i + 1 == n && n % 2;
        const T from_y = adjacent ? mul(sine, b) : mul(b, sine);
        const T from_x = adjacent && odd_last ? mul(conj(sine), a) : mul(a, conj(sine));
        const R cosine = c[i * incc];
        if constexpr (Complex<T>) {
          a = {fma(cosine, a.re, from_y.re), fma(cosine, a.im, from_y.im)};
          b = {fma(cosine, b.re, -from_x.re), fma(cosine, b.im, -from_x.im)};
        } else {
          a = fma(cosine, a, from_y), b = fma(cosine, b, -from_x);
        }
      }
      call(Pairs<T>::rotate, n, x.data(), incx, y.data(), incy, c.data(), s.data(), incc);
      EXPECT_TRUE(x == new_x && y == new_y) << n << ' ' << incx << incy << incc;
    }
}

}  // namespace
}  // namespace qel::test
