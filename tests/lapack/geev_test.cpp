/*
 * Runs the small real eigenvalue routine through Solution, whose constructor makes the call and
 * keeps the outputs, and checks what comes back. expect_eigenvectors puts values and vectors of
 * both sides into their defining equations, so it needs no known answer. expect_values compares
 * with eigenvalues known from how the matrix was built. The remaining tests cover blocks of very
 * different scale, input that is not finite, and the workspace length with its error code.
 */
#include <algorithm>
#include <cmath>
#include <complex>
#include <functional>
#include <vector>

#include "kernel_api/eigen.hpp"
#include "tests/support/arrays.hpp"
#include "tests/support/call.hpp"
#include "tests/support/core.hpp"

namespace qel::test {
namespace {

constexpr double eps = std::numeric_limits<double>::epsilon();
using Exact = std::complex<long double>;

// One call with its results. n is declared first because the sizes of the other members are
// computed from it, and info starts at a value that no test expects, so a call that fails to set
// it is noticed.
struct Solution {
  int64_t n, info = 99;
  Array<double> wr, wi, work;
  Matrix<double> vl, vr;

  // Workspace is 4n with vectors on either side and 3n without. A side that is not wanted gets a
  // matrix without rows. The leading dimensions n + 1 and n + 2, next to the n + 3 of matrix(),
  // differ so that a mix-up would show.
  Solution(const Matrix<double>& given, char left, char right)
      : n(given.rows),
        wr(n),
        wi(n),
        work((left == 'V' || right == 'V' ? 4 : 3) * n),
        vl(left == 'V' ? n : 0, n, n + 1),
        vr(right == 'V' ? n : 0, n, n + 2) {
    // The routine gets a copy to work in, as the tests still need the given matrix for their
    // equations.
    Matrix<double> a = given;
    call(qel_lapack_ps_avx2_dgeev_small, left, right, n, a.data(), a.ld, wr.data(), wi.data(),
         vl.data(), vl.ld, vr.data(), vr.ld, work.data(), work.size(), &info);
  }
  Exact value(int64_t j) const { return {wr[j], wi[j]}; }
  // Eigenvector j from columns that hold the parts of a pair side by side.
  std::vector<Exact> vector(const Matrix<double>& v, int64_t j) const {
    // A pair shares two columns, real part first, and the value with positive imaginary part comes
    // first. With values 4i and -4i in places 0 and 1, vector 0 is v0 + i * v1 and vector 1 is v0
    // - i * v1. For a real value the column after it is not read, which for the last one would lie
    // outside the matrix.
    const int64_t first = wi[j] < 0 ? j - 1 : j;
    std::vector<Exact> x(n);
    for (int64_t i = 0; i < n; ++i)
      x[i] = {v(i, first), wi[j] == 0 ? 0 : wi[j] < 0 ? -v(i, first + 1) : v(i, first + 1)};
    return x;
  }
};

// Checks both sides against a, whose sizes count as `size` (by eigenvalue where parts of a live on
// their own scale).
void expect_eigenvectors(const Matrix<double>& a, const Solution& s,
                         const std::function<long double(Exact)>& size) {
  ASSERT_EQ(s.info, 0);
  for (int64_t j = 0; j < s.n; ++j) {
    if (s.wi[j] > 0) {
      // Equality is exact: both halves of a pair must carry the same bits apart from the sign. A
      // positive imaginary part in the last place would make j + 1 run past the end.
      EXPECT_EQ(s.value(j), std::conj(s.value(j + 1)));
    }
    const std::vector<Exact> left = s.vector(s.vl, j), right = s.vector(s.vr, j);
    long double error = 0, left_norm = 0, right_norm = 0, left_largest = 0, right_largest = 0;
    for (int64_t i = 0; i < s.n; ++i) {
      // Residuals of A * x = value * x and of y^H * A = value * y^H, one component at a time. The
      // left vector is conjugated, the eigenvalue is not.
      Exact by_row = -s.value(j) * right[i], by_column = -s.value(j) * std::conj(left[i]);
      for (int64_t k = 0; k < s.n; ++k) {
        by_row += static_cast<long double>(a(i, k)) * right[k];
        by_column += static_cast<long double>(a(k, i)) * std::conj(left[k]);
      }
      error = std::max({error, std::abs(by_row), std::abs(by_column)});
      left_norm += std::norm(left[i]), right_norm += std::norm(right[i]);
      left_largest = std::max(left_largest, std::abs(left[i]));
      right_largest = std::max(right_largest, std::abs(right[i]));
    }
    EXPECT_LT(error / size(s.value(j)), 10 * s.n * eps) << j << " of " << s.n;
    // These are sums of squares, so the tolerance applies to the squared length.
    EXPECT_NEAR(left_norm, 1, 10 * s.n * eps);
    EXPECT_NEAR(right_norm, 1, 10 * s.n * eps);
    // The largest element of a complex vector is real.
    const auto is_real = [](long double largest) {
      // Several elements may be equally large up to rounding, and the routine may have picked any
      // of them to make real. One with an imaginary part of exactly zero and nearly the largest
      // size is enough.
      return [=](Exact x) { return x.imag() == 0 && std::abs(x) > largest * (1 - 4 * eps); };
    };
    EXPECT_TRUE(std::any_of(left.begin(), left.end(), is_real(left_largest)));
    EXPECT_TRUE(std::any_of(right.begin(), right.end(), is_real(right_largest)));
  }
}

// Frobenius norm. The squares of elements near 1e200 or 1e-200 leave the range of double, hence
// the sum in long double.
long double norm(const Matrix<double>& a) {
  long double sum = 0;
  for (int64_t j = 0; j < a.cols; ++j)
    for (int64_t i = 0; i < a.rows; ++i) sum += static_cast<long double>(a(i, j)) * a(i, j);
  return std::sqrt(sum);
}

Matrix<double> matrix(int64_t n, const std::function<double(int64_t, int64_t)>& element) {
  Matrix<double> a(n, n, n + 3);
  a.fill(element);
  return a;
}

TEST(Geev, eigenvectors_of_both_sides_satisfy_their_equations) {
  Random random;
  const std::function<double(int64_t, int64_t)> kinds[] = {
      [&](int64_t, int64_t) { return random.value<double>(); },
      [&](int64_t i, int64_t j) { return random.value<double>() * std::pow(10.0, j - i); },
      [&](int64_t i, int64_t j) {
        // For n up to 7 the keys (i * 5 + 3) % 7 are all different: 3, 1, 6, 4, 2, 0, 5. Rows and
        // columns sorted by key make the matrix upper triangular, so a permutation alone uncovers
        // the eigenvalues.
        return (i * 5 + 3) % 7 > (j * 5 + 3) % 7 ? 0 : random.value<double>();
      },
      // Nothing but an eigenvalue in a column.
      [&](int64_t i, int64_t j) { return j == 1 && i != 1 ? 0 : random.value<double>(); },
      [](int64_t i, int64_t j) { return i == j + 1 ? 1e-9
                                        : j > i    ? 1
                                                   : 2 * (i == j); },
      // Equal eigenvalues, real ones, pairs and pairs that are nearly real: vectors grow beyond all
      // numbers unless scaled.
      [](int64_t i, int64_t j) { return j >= i ? 2 : 0; },
      [](int64_t i, int64_t j) { return i / 2 == j / 2 ? j - i : j > i; },
      [](int64_t i, int64_t j) { return i / 2 == j / 2 && i != j ? 1e-17 * (j - i) : j >= i; },
      [&](int64_t i, int64_t j) {
        return std::abs(i - j) < 2 ? random.value<double>() * 1e200 : 0;
      },
      [&](int64_t, int64_t) { return random.value<double>() * 1e-200; },
      [](int64_t, int64_t) { return 0; }};
  for (int64_t n : {1, 2, 3, 4, 5, 6, 7, 13, 40})
    for (const auto& kind : kinds) {
      const Matrix<double> a = matrix(n, kind);
      const Solution s(a, 'V', 'V');
      SCOPED_TRACE(&kind - kinds);
      const long double size = norm(a);
      // The zero matrix has norm 0 and would turn the quotient into 0 / 0, so its size counts as
      // 1.
      expect_eigenvectors(a, s, [=](Exact) { return size ? size : 1; });
    }
}

// Each known eigenvalue has one that was found within the tolerance, every one of those used once.
void expect_values(const Solution& s, std::vector<Exact> known, long double tolerance) {
  ASSERT_EQ(s.info, 0);
  for (int64_t j = 0; j < s.n; ++j) {
    // Taking the nearest value and erasing it keeps a value found twice from matching the same
    // known one twice. known must hold at least n values, or the search would end on an empty
    // list.
    const auto nearest = std::min_element(known.begin(), known.end(), [&](Exact a, Exact b) {
      return std::abs(a - s.value(j)) < std::abs(b - s.value(j));
    });
    EXPECT_LT(std::abs(*nearest - s.value(j)), tolerance) << s.value(j);
    known.erase(nearest);
  }
}

TEST(Geev, eigenvalues_known_by_construction_are_found_with_and_without_vectors) {
  for (const char vectors : {'N', 'V'}) {
    // Roots of unity: no shift from within the matrix gets the iteration going.
    for (int64_t n : {2, 3, 4, 5, 8, 12}) {
      // A cyclic shift, whose eigenvalues are the n-th roots of unity. The case after this loop is
      // [1 1; 2^-54 1] with eigenvalues 1 +- sqrt(2^-54) = 1 +- 2^-27: dropping the tiny element
      // as negligible beside the ones would give 1 twice.
      const Matrix<double> a = matrix(n, [=](int64_t i, int64_t j) { return i == (j + 1) % n; });
      std::vector<Exact> roots;
      for (int64_t k = 0; k < n; ++k) roots.push_back(std::polar(1.0L, 2 * M_PIl * k / n));
      expect_values(Solution(a, vectors, 'N'), roots, 20 * eps);
    }
    // A large element above the diagonal makes a tiny one below it count.
    expect_values(
        Solution(matrix(2, [](int64_t i, int64_t j) { return i > j ? 0x1p-54 : 1; }), vectors, 'N'),
        {1 + 0x1p-27L, 1 - 0x1p-27L}, 2 * eps);
    // Quasi-triangular, hidden by integer steps of elimination.
    const int64_t n = 9;
    // Rows 3 and 4 hold the block [4 1; -16 4], whose eigenvalues are 4 +- sqrt(-16) = 4 +- 4i.
    // The rest of the diagonal gives 1, 2, 3, 6, 7, 8 and 9.
    Matrix<double> a = matrix(n, [](int64_t i, int64_t j) {
      if (i == 4 && j == 3) return -16;
      return i == j ? (i == 4 ? 4 : static_cast<int>(i + 1)) : j == i + 1;
    });
    for (int64_t k = 1; k < n; ++k) {
      const int64_t other = k * 4 % n;
      // Adding row k to another row and then subtracting that other column from column k is a
      // similarity, which keeps the eigenvalues. With other == k, as for 3 and 6, it would double
      // the row and clear the column instead.
      if (other == k) continue;
      for (int64_t j = 0; j < n; ++j) a(other, j) += a(k, j);
      for (int64_t i = 0; i < n; ++i) a(i, k) -= a(i, other);
    }
    expect_values(Solution(a, 'N', vectors), {1, 2, 3, {4, 4}, {4, -4}, 6, 7, 8, 9}, 1e-10);
  }
}

TEST(Geev, a_tiny_block_keeps_its_relative_accuracy) {
  Random random;
  for (int trial = 0; trial < 50; ++trial) {
    const int64_t n = 8;
    const Matrix<double> a = matrix(n, [&](int64_t i, int64_t j) {
      // Two separate blocks, the second about 1e-170 times the first. Its residuals are measured
      // against 4e-170, so an error that is small only beside the first block fails.
      return (i < 4) != (j < 4) ? 0 : random.value<double>() * (i < 4 ? 1 : 1e-170);
    });
    expect_eigenvectors(a, Solution(a, 'V', 'V'),
                        [](Exact value) { return std::abs(value) < 1e-100L ? 4e-170L : 4; });
  }
}

TEST(Geev, a_matrix_that_is_not_finite_is_reported) {
  for (const double odd : {std::nan(""), HUGE_VAL}) {
    const Matrix<double> a =
        matrix(5, [=](int64_t i, int64_t j) { return i == 1 && j == 3 ? odd : i + j + 1; });
    const std::string warning = warnings_of([&] {
      const Solution s(a, 'N', 'V');
      // info is the order of the matrix here, and no eigenvalue may look valid.
      EXPECT_EQ(s.info, 5);
      for (int64_t j = 0; j < 5; ++j) EXPECT_TRUE(std::isnan(s.wr[j]) && std::isnan(s.wi[j]));
    });
    EXPECT_NE(warning.find("DGEBAL"), std::string::npos);
  }
}

TEST(Geev, the_size_of_the_workspace_is_answered_and_checked) {
  const struct {
    // An lwork of -1 asks for the length. Lower case counts as well, and 'x' is no error but means
    // no vectors: 15 instead of 20. A length that is too short gives -13, for the thirteenth
    // argument, and still answers the size. With n = 0 and no query, work keeps its 7.
    char left, right;
    int64_t n, lwork, info;
    double size;
  } cases[] = {{'N', 'v', 5, -1, 0, 20},   {'N', 'x', 5, -1, 0, 15},   {'N', 'N', 0, -1, 0, 0},
               {'V', 'N', 5, 19, -13, 20}, {'N', 'N', 5, -2, -13, 15}, {'V', 'V', 0, 0, 0, 7}};
  double* const none = nullptr;
  for (const auto& c : cases) {
    double work = 7;
    int64_t info = 9;
    const std::string warning = warnings_of([&] {
      call(qel_lapack_ps_avx2_dgeev_small, c.left, c.right, c.n, none, 5, none, none, none, 5, none,
           5, &work, c.lwork, &info);
    });
    EXPECT_EQ(info, c.info);
    EXPECT_EQ(work, c.size);
    EXPECT_EQ(warning.find("DGEEV") != std::string::npos, c.info != 0);
  }
}

}  // namespace
}  // namespace qel::test
