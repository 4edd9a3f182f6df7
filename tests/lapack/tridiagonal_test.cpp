#include "kernel_api/tridiagonal.hpp"

#include <vector>

#include "core_api/verbose.hpp"
#include "tests/support/arrays.hpp"
#include "tests/support/call.hpp"
#include "tests/support/memory.hpp"
#include "tests/support/wide.hpp"

namespace qel::test {
namespace {

template <class T>
struct Exports;
#define EXPORTS(p, T)                                            \
  template <>                                                    \
  struct Exports<T> {                                            \
    static constexpr auto dttrfb = qel_lapack_ps_avx2_##p##dttrfb; \
    static constexpr auto dtsvb = qel_lapack_ps_avx2_##p##dtsvb;   \
    static constexpr auto dttrsb = qel_lapack_ps_avx2_x##p##dttrsb; \
  };
QEL_FOR_SDCZ(EXPORTS)

template <class T>
Wide<T> conjugate(Wide<T> x) {
  if constexpr (Complex<T>)
    return std::conj(x);
  else
    return x;
}

// A matrix in full and wide; what lies outside the diagonals is 0.
template <class T>
struct Dense {
  explicit Dense(int64_t n) : n(n), all(n * n) {}
  Wide<T>& operator()(int64_t i, int64_t j) { return all[i + j * n]; }
  Wide<T> at(char op, int64_t i, int64_t j) const {
    const Wide<T> x = op == 'N' ? all[i + j * n] : all[j + i * n];
    return op == 'C' ? conjugate<T>(x) : x;
  }
  int64_t n;
  std::vector<Wide<T>> all;
};

// The largest |op(A) * x - b| over all rows, in units of the last place of what went into the row.
template <class T>
long double residual(const Dense<T>& a, char op, const Matrix<T>& x, const Matrix<T>& b) {
  long double largest = 0;
  for (int64_t j = 0; j < x.cols; ++j)
    for (int64_t i = 0; i < a.n; ++i) {
      Wide<T> sum = -wide(b(i, j));
      long double size = std::abs(sum);
      for (int64_t k = std::max<int64_t>(i - 2, 0); k < std::min(i + 3, a.n); ++k) {
        const Wide<T> term = a.at(op, i, k) * wide(x(k, j));
        sum += term;
        size += std::abs(term);
      }
      const long double gap = std::abs(sum) / (size * epsilon<T>);
      if (!(gap <= largest)) largest = gap;
    }
  return largest;
}

// Diagonals that the plain elimination is safe with.
template <class T>
struct Diagonals {
  Diagonals(int64_t n, Random& random) : n(n), dl(n - 1), d(n), du(n - 1) {
    for (auto* a : {&dl, &d, &du}) random.fill(*a);
    for (T& x : d) x = x + T{4};
  }
  Dense<T> dense() const {
    Dense<T> a(n);
    for (int64_t i = 0; i < n; ++i) {
      a(i, i) = wide(d[i]);
      if (i + 1 < n) a(i + 1, i) = wide(dl[i]), a(i, i + 1) = wide(du[i]);
    }
    return a;
  }
  int64_t n;
  Array<T> dl, d, du;
};

template <class T>
Matrix<T> sides(int64_t n, int64_t columns, Random& random) {
  Matrix<T> b(n, columns, n + 3);
  random.fill(b);
  return b;
}

template <class T>
class Tridiagonal : public testing::Test {
 protected:
  // Calls work with a new right-hand side for every order and number of columns.
  template <class Work>
  void for_systems(Work work) {
    for (int64_t n : {1, 2, 3, 4, 5, 6, 7, 8, 9, 100})
      for (int64_t columns : {1, 2, 3, 4, 5, 8, 9, 17}) {
        SCOPED_TRACE(testing::Message() << n << " rows, " << columns << " columns");
        work(sides<T>(n, columns, random));
      }
  }
  Random random;
};
using Precisions = testing::Types<float, double, ComplexFloat, ComplexDouble>;
TYPED_TEST_SUITE(Tridiagonal, Precisions);

TYPED_TEST(Tridiagonal, factors_from_both_ends_solve_systems) {
  using T = TypeParam;
  this->for_systems([&](const Matrix<T>& b) {
    Diagonals<T> a(b.rows, this->random);
    const Dense<T> dense = a.dense();
    const Diagonals<T> given = a;
    int64_t info = 7;
    call(Exports<T>::dttrfb, a.n, a.dl.data(), a.d.data(), a.du.data(), &info);
    EXPECT_EQ(info, 0);
    for (char op : {'N', 'T', 'C'}) {
      // The transposed operations want the multipliers behind the pivots.
      const bool exchanged = op != 'N';
      Matrix<T> x = b;
      info = 7;
      call(Exports<T>::dttrsb, op, a.n, b.cols, (exchanged ? a.du : a.dl).data(), a.d.data(),
           (exchanged ? a.dl : a.du).data(), x.data(), x.ld, &info);
      EXPECT_EQ(info, 0);
      EXPECT_LE(residual(dense, op, x, b), 8) << op;
      EXPECT_TRUE(x.gaps_intact());
    }
    Diagonals<T> again = given;
    Matrix<T> x = b;
    call(Exports<T>::dtsvb, a.n, b.cols, again.dl.data(), again.d.data(), again.du.data(), x.data(),
         x.ld, &info);
    EXPECT_EQ(info, 0);
    EXPECT_LE(residual(dense, 'N', x, b), 8);
    EXPECT_TRUE(x.gaps_intact());
    EXPECT_TRUE(again.du == given.du);
    if (!std::same_as<T, ComplexDouble>) {  // whose last bits depend on the number of columns
      EXPECT_TRUE(again.d == a.d);
      EXPECT_TRUE(again.dl == a.dl);
    }
  });
}

}  // namespace
}  // namespace qel::test
