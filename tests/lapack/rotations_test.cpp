/*
 * Holds plane rotations to exact results, with no tolerance. Plain loops apply each rotation with
 * a chosen product fused, because c * x + s * y rounds differently depending on which product goes
 * through fma, and the routine's output must equal theirs. For sequences over the rows of a matrix
 * the choice depends on precision, pivot, direction and the column's place; for pairs of vectors
 * the order of the factors depends on strides and length.
 */
#include <functional>

#include "kernel_api/lapack_auxiliary.hpp"
#include "tests/blas/vector.hpp"
#include "tests/support/call.hpp"

namespace qel::test {
namespace {

// How the new X and the new Y are rounded: 1 fuses the product with the cosine, 2 that with the
// sine, 3 none.
template <class R>
void rotate(const char* forms, R c, R s, R& x, R& y) {
  // The new y needs x from before the rotation, and x is overwritten first.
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
  // Each string gives the form for x, then for y: "23" fuses s * y in x and nothing in y.
  const char* forms[4];
};
// Has no general definition, so a precision without a SEQUENCES line fails to link.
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
class Rotations : public testing::Test {};
TYPED_TEST_SUITE(Rotations, Precisions);

TYPED_TEST(Rotations, of_rows_one_after_another) {
  using T = TypeParam;
  using R = Real<T>;
  Random random;
  // A multiple of four in each precision, so n % 4 below counts the leftover columns whether or
  // not blocks come first.
  constexpr int64_t block = 128 / sizeof(T);
  for (const auto& sequence : sequences<T>())
    for (int64_t m : {-1, 0, 1, 2, 3, 4, 5, 9, 18})
      for (int64_t n : {int64_t{0}, int64_t{1}, int64_t{2}, int64_t{3}, int64_t{4}, block - 1,
                        block, block + 7, 2 * block + 2}) {
        Matrix<T> a(m, n, m + 3, random);
        const Array<R> c(m - 1, random), s(m - 1, random);
        Matrix<T> want = a;
        for (int64_t j = 0; j < n; ++j) {
          // With double and n = 23, left is 3: columns 0 to 15 form a block, 16 to 19 a group of
          // four, 20 and 21 the pair, and 22 is the last.
          const int64_t left = n % 4, column = j - (n - left);
          const int pass = j < n / block * block   ? 0
                           : column < 0            ? 1
                           : column < left / 2 * 2 ? 2
                                                   : 3;
          for (int64_t i = 0; i < m - 1; ++i) {
            // Rotations share rows, so their order changes the result. For m = 4, backward takes k
            // = 2, 1, 0.
            const int64_t k = sequence.direction == 'f' ? i : m - 2 - i;
            const int64_t first = sequence.pivot == 't' ? 0 : k;
            const int64_t second = sequence.pivot == 'b' ? m - 1 : k + 1;
            R* const x = reinterpret_cast<R*>(&want(first, j));
            R* const y = reinterpret_cast<R*>(&want(second, j));
            // c and s are real, so real and imaginary parts turn independently.
            for (size_t part = 0; part < sizeof(T) / sizeof(R); ++part)
              rotate(sequence.forms[pass], c[k], s[k], x[part], y[part]);
          }
        }
        sequence.apply(&m, &n, c.data(), s.data(), a.data(), &a.ld);
        EXPECT_TRUE(a.all == want.all) << sequence.pivot << sequence.direction << m << 'x' << n;
      }
}

QEL_ROUTINE(lartv, qel_lapack_ps_avx2_, lartv)

TYPED_TEST(Rotations, of_pairs) {
  using T = TypeParam;
  using R = Real<T>;
  Random random;
  constexpr int64_t strides[][3] = {{1, 1, 1}, {1, 1, 2}, {2, 1, 1}, {1, 3, 1}, {3, 2, 2}};
  for (const auto& [incx, incy, incc] : strides)
    for (int64_t n = -1; n < 19; ++n) {
      Vector<T> x(n, incx, random), y(n, incy, random), new_x = x, new_y = y;
      const Vector<T> s(n, incc, random);
      const Vector<R> c(n, incc, random);
      const bool adjacent = incx == 1 && incy == 1 && incc == 1;
      for (int64_t i = 0; i < n; ++i) {
        T &a = new_x[i], &b = new_y[i];
        const T sine = s[i];
        const bool odd_last = std::same_as<T, ComplexFloat> && i + 1 == n && n % 2;
        // Both products use the old a and b, before either is overwritten. The order of the
        // factors goes by the strides, and for from_x also by whether this is the unpaired last
        // ComplexFloat, such as i = 4 of n = 5.
        const T from_y = adjacent ? mul(sine, b) : mul(b, sine);
        const T from_x = adjacent && odd_last ? mul(conj(sine), a) : mul(a, conj(sine));
        const R cosine = c[i];
        if constexpr (Complex<T>) {
          a = {fma(cosine, a.re, from_y.re), fma(cosine, a.im, from_y.im)};
          b = {fma(cosine, b.re, -from_x.re), fma(cosine, b.im, -from_x.im)};
        } else {
          a = fma(cosine, a, from_y), b = fma(cosine, b, -from_x);
        }
      }
      lartv<T>(n, x.data(), incx, y.data(), incy, c.data(), s.data(), incc);
      EXPECT_TRUE(x == new_x && y == new_y) << n << ' ' << incx << incy << incc;
    }
}

}  // namespace
}  // namespace qel::test
