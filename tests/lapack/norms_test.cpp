/*
 * Compares the norm kernels with sums made from the definition. For general, symmetric and
 * Hermitian matrices and for extreme values the reference is norm, which works in long double on
 * the sizes of the elements, and a few units of error are allowed. The last test asks for equality
 * instead: PartialSums and sum_in_stages repeat the additions in the order and precision expected
 * of the kernels, so a change of grouping in a kernel can fail there while the other tests still
 * pass.
 */
#include <functional>

#include "kernel_api/lapack_auxiliary.hpp"
#include "tests/support/arrays.hpp"
#include "tests/support/call.hpp"
#include "tests/support/wide.hpp"

namespace qel::test {
namespace {

QEL_ROUTINE(lange, qel_lapack_ps_avx2_x, lange)
QEL_ROUTINE(lansy, qel_lapack_ps_avx2_x, lansy)
QEL_TWIN_ROUTINE(lanhe, qel_lapack_ps_avx2_x, lansy, qel_lapack_ps_avx2_x, lanhe)

template <class T>
class Norms : public testing::Test {};
TYPED_TEST_SUITE(Norms, Precisions);

// By the definition, from the sizes of all elements. Comparisons with NaN are false: it stays.
long double norm(char letter, int64_t m, int64_t n,
                 const std::function<long double(int64_t, int64_t)>& size) {
  // Keeps a NaN from either side: larger(2, NaN) takes b because 2 >= NaN is false, larger(NaN, 2)
  // keeps a through isnan.
  const auto larger = [](long double a, long double b) { return a >= b || std::isnan(a) ? a : b; };
  long double most = 0, squares = 0;
  // A negative row count would turn into a huge unsigned size.
  std::vector<long double> rows(std::max<int64_t>(m, 0));
  for (int64_t j = 0; j < n; ++j) {
    long double column = 0;
    for (int64_t i = 0; i < m; ++i) {
      const long double a = size(i, j);
      column += a, rows[i] += a, squares += a * a;
      if (letter == 'M') most = larger(most, a);
    }
    if (letter == 'O') most = larger(most, column);
  }
  if (letter == 'I')
    for (long double row : rows) most = larger(most, row);
  // Needs a long double with more range than R: the square of 2^1018, a size the extreme elements
  // reach in double, is about 2^2036.
  return letter == 'F' ? std::sqrt(squares) : most;
}

// First the letter passed, then the norm it has to mean; X stands for a letter without a meaning,
// for which 0 is expected.
const std::pair<char, char> letters[] = {{'M', 'M'}, {'m', 'M'}, {'O', 'O'}, {'1', 'O'},
                                         {'o', 'O'}, {'I', 'I'}, {'i', 'I'}, {'F', 'F'},
                                         {'e', 'F'}, {'X', 'X'}};

TYPED_TEST(Norms, of_general_matrices) {
  using T = TypeParam;
  using R = Real<T>;
  Random random;
  constexpr int64_t shapes[][2] = {{0, 0}, {0, 3}, {3, 0},  {-2, 3}, {3, -2},  {1, 1},
                                   {3, 5}, {7, 9}, {33, 6}, {70, 3}, {140, 2}, {200, 5}};
  for (const auto& [m, n] : shapes) {
    Matrix<T> a(m, n, m + 3, random);
    for (const auto& [letter, meaning] : letters) {
      // Row sums alone get a workspace, so the other norms have to manage without one.
      Array<R> work(meaning == 'I' ? m : 0);
      const R got = lange<T>(letter, m, n, a.data(), a.ld, work.data());
      const long double want = meaning == 'X' ? 0 : norm(meaning, m, n, [&](int64_t i, int64_t j) {
        return std::abs(wide(a(i, j)));
      });
      EXPECT_LE(distance(got, want, want), 4) << letter << m << 'x' << n;
    }
  }
}

TYPED_TEST(Norms, of_symmetric_matrices) {
  using T = TypeParam;
  using R = Real<T>;
  Random random;
  for (int64_t n : {-1, 0, 1, 2, 5, 17, 40, 75})
    for (char uplo : {'U', 'u', 'L', 'x'})
      for (bool hermitian : {false, true}) {
        if (hermitian && !Complex<T>) continue;
        const bool upper = uplo == 'U' || uplo == 'u';
        // Filled with poison; the loop below sets one triangle, so reading the other one spoils
        // the result. The imaginary parts on a Hermitian diagonal are poisoned as well, since they
        // must not count.
        Matrix<T> a(n, n, n + 3);
        for (int64_t j = 0; j < n; ++j)
          for (int64_t i = upper ? 0 : j; i < (upper ? j + 1 : n); ++i) a(i, j) = random.value<T>();
        if constexpr (Complex<T>)
          for (int64_t j = 0; hermitian && j < n; ++j) a(j, j).im = poison<R>();
        const auto size = [&](int64_t i, int64_t j) -> long double {
          if constexpr (Complex<T>)
            if (hermitian && i == j) return std::abs(a(i, j).re);
          // The full matrix, mirrored from the stored triangle: with an upper one, (2, 0) is read
          // from a(0, 2).
          return std::abs(wide((i < j) == upper ? a(i, j) : a(j, i)));
        };
        for (const auto& [letter, meaning] : letters) {
          Array<R> work(meaning == 'I' || meaning == 'O' ? n : 0);
          const R got =
              (hermitian ? lanhe<T> : lansy<T>)(letter, uplo, n, a.data(), a.ld, work.data());
          const long double want = meaning == 'X' ? 0 : norm(meaning, n, n, size);
          EXPECT_LE(distance(got, want, want), 8) << letter << uplo << n << hermitian;
          // With an upper triangle work ends up with the sums over the full columns, and these are
          // compared too. For M and F it is empty.
          for (int64_t i = 0; upper && i < work.size(); ++i) {
            const long double row = norm('O', n, 1, [&](int64_t k, int64_t) { return size(k, i); });
            EXPECT_LE(distance(work[i], row, row), 8);
          }
        }
      }
}

// Not a number anywhere is not lost, infinity alone is infinite, and no square leaves the range.
TYPED_TEST(Norms, of_extreme_elements) {
  using T = TypeParam;
  using R = Real<T>;
  using Limits = std::numeric_limits<R>;
  const R nan = Limits::quiet_NaN(), infinity = Limits::infinity();
  // In double the squares of large and small would be about 2^2036 and 2^-2032, beyond the range
  // at both ends; tiny is subnormal itself. At most four elements are not zero, so plain sums of
  // large stay finite.
  const R large = Limits::max() / 64, small = Limits::min() * 64,
          tiny = Limits::denorm_min() * 4096;
  for (int64_t n : {1, 3, 45})
    for (int64_t row : {int64_t{0}, n / 2, n - 1})
      for (int64_t column : {int64_t{0}, n / 2, n - 1})
        for (const auto& [value, other] : {std::pair<R, R>{nan, 1},
                                           {nan, infinity},
                                           {infinity, 1},
                                           {infinity, infinity},
                                           {large, 0},
                                           {large, large},
                                           {small, 0},
                                           {small, small},
                                           {tiny, tiny}}) {
          Matrix<T> a(n, n, n, T{});
          // Set on both sides of the diagonal, so that lange and lansy can share one matrix and
          // one expected value.
          a(row, column) = a(column, row) = T{value};
          if constexpr (Complex<T>) a(row, column).im = a(column, row).im = value;
          // The second value goes to the two far corners unless the first one is there already;
          // for n = 1 just the first remains.
          a(n - 1, 0) = a(0, n - 1) = a(0, n - 1) == T{} ? T{other} : a(0, n - 1);
          for (char letter : {'M', 'O', 'I', 'F'}) {
            Array<R> work(n);
            const long double want =
                norm(letter, n, n, [&](int64_t i, int64_t j) { return std::abs(wide(a(i, j))); });
            const auto expect_close = [&](R got) {
              // A subnormal result has no more than its last place.
              EXPECT_TRUE(distance(got, want, want) <= 4 ||
                          std::abs(got - want) <= Limits::denorm_min())
                  << letter << n << ' ' << row << ',' << column << ' ' << value << ' ' << other
                  << ": " << got;
            };
            expect_close(lange<T>(letter, n, n, a.data(), n, work.data()));
            for (char uplo : {'U', 'L'})
              expect_close(lansy<T>(letter, uplo, n, a.data(), n, work.data()));
          }
        }
}

// ---- the order of sums ----

// Partial sums that take terms in turn: `count` vectors of so many lanes.
template <class R>
struct PartialSums {
  size_t count, lanes;
  // Its size comes from count and lanes, which therefore have to be declared before it.
  std::vector<R> sums = std::vector<R>(count * lanes);

  void take(const std::vector<R>& terms, size_t begin, size_t end) {
    for (size_t i = begin; i < end; ++i) sums[(i - begin) % (count * lanes)] += terms[i];
  }
  void add_neighbours() {
    // Halves the number of vectors until one is left, so count has to be a power of two. With four
    // lanes k = 5 adds sums[9] and sums[13]; writing in place works because no later k reads
    // sums[k]. As count ends at 1, a later take fills a single vector.
    for (; count > 1; count /= 2)
      for (size_t k = 0; k < count / 2 * lanes; ++k) {
        const size_t first = k / lanes * 2 * lanes + k % lanes;
        sums[k] = sums[first] + sums[first + lanes];
      }
  }
  R add_halves() {
    // Four lanes end as (s0 + s2) + (s1 + s3).
    for (; lanes > 1; lanes /= 2)
      for (size_t k = 0; k < lanes / 2; ++k) sums[k] += sums[k + lanes / 2];
    return sums[0];
  }
};

// Each stage takes whole rounds of terms and ends with one number, from which the next one starts.
struct Round {
  size_t accumulators, terms;
};
template <class R>
R sum_in_stages(const std::vector<R>& terms, R sum, std::initializer_list<Round> stages) {
  size_t i = 0;
  for (const auto& [accumulators, round] : stages) {
    // With 45 terms and rounds of 32 and 4, the first stage takes terms 0 to 31, the second 32 to
    // 43, and the last term is added alone.
    const size_t end = terms.size() - (terms.size() - i) % round;
    if (i == end) continue;
    PartialSums<R> partial{accumulators, 32 / sizeof(R)};
    // The sum so far enters lane 0 of the first vector, so it takes part in that lane's rounding.
    partial.sums[0] = sum;
    partial.take(terms, i, end);
    partial.add_neighbours();
    sum = partial.add_halves();
    i = end;
  }
  for (; i < terms.size(); ++i) sum += terms[i];
  return sum;
}

// |a|: of single complex elements in double, to be rounded or not.
template <class T>
auto size_of(T a) {
  if constexpr (Complex<T>)
    return std::sqrt(double{a.re} * a.re + double{a.im} * a.im);
  else
    return std::abs(a);
}

// Matrices with one column of elements that are not zero.
TYPED_TEST(Norms, add_in_a_stated_order) {
  using T = TypeParam;
  using R = Real<T>;
  Random random;
  constexpr size_t lanes = 32 / sizeof(R);
  constexpr bool is_z = std::same_as<T, ComplexDouble>;
  for (size_t n = 1; n < 150; ++n) {
    std::vector<T> column(n);
    std::vector<R> sizes;
    for (T& x : column) {
      x = random.value<T>();
      sizes.push_back(size_of(x));
    }
    R want = 0;
    if (is_z) {
      want = sum_in_stages<R>(sizes, 0, {{8, 32}, {1, 4}});
    } else {
      PartialSums<R> partial{Complex<T> ? 4u : 8u, lanes};
      const size_t whole = n - n % partial.sums.size(), vectors = n - n % lanes;
      partial.take(sizes, 0, whole);
      partial.add_neighbours();
      partial.take(sizes, whole, vectors);
      // For complex float the size is still a double here, so it is rounded together with the sum
      // and not before.
      for (size_t i = vectors; i < n; ++i) want = want + size_of(column[i]);
      want = partial.add_halves() + want;
    }
    EXPECT_EQ(lange<T>('O', n, 1, column.data(), n, nullptr), want) << n;

    // What is beside the diagonal element, which comes first in a lower triangle and last in an
    // upper one.
    const auto sum = [](const std::vector<R>& terms, R start) {
      return is_z ? sum_in_stages<R>(terms, start, {{1, 4}})
                  : sum_in_stages<R>(terms, start, {{2, 16}, {1, lanes}});
    };
    // The other columns are zero. By symmetry column i of the full matrix then holds one element
    // of this column, which cannot exceed its sum, so the norm is the sum wanted.
    std::vector<T> lower(n * n), upper(n * n);
    std::copy(column.begin(), column.end(), lower.begin());
    std::copy(column.begin(), column.end(), upper.end() - n);
    std::vector<R> work(n);
    // The diagonal element is where the sum starts; in the upper triangle it is added at the end,
    // unrounded.
    EXPECT_EQ(lansy<T>('O', 'L', n, lower.data(), n, work.data()),
              sum({sizes.begin() + 1, sizes.end()}, sizes[0]))
        << n;
    want = sum({sizes.begin(), sizes.end() - 1}, 0) + size_of(column[n - 1]);
    EXPECT_EQ(lansy<T>('O', 'U', n, upper.data(), n, work.data()), want) << n;

    // Rows: single complex sizes are rounded first where they fill a vector.
    std::vector<T> two_columns = column;
    for (size_t i = 0; i < n; ++i) two_columns.push_back(random.value<T>());
    lange<T>('I', n, 2, two_columns.data(), n, work.data());
    for (size_t i = 0; i < n; ++i) {
      const auto size = size_of(two_columns[n + i]);
      // In complex float, with eight lanes and n = 10, rows 0 to 7 add a rounded size and rows 8
      // and 9 the one in double.
      want = sizes[i] + (i < n - n % lanes ? R(size) : size);
      EXPECT_EQ(work[i], want) << n << ' ' << i;
    }
  }
}

}  // namespace
}  // namespace qel::test
