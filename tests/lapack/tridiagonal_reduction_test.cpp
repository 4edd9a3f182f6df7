/*
 * Checks the kernels that work on a panel of a symmetric or Hermitian matrix: its product with a
 * vector, and its updates with two vectors or two matrices. Panel draws the stored elements and
 * leaves NaN elsewhere, for_panels runs a test over many shapes, and each result is held against
 * sums in wide arithmetic. The kernels run on copies at several offsets in memory, which must
 * agree bit for bit, so that the comparison with the sums is needed for the first copy alone.
 */
#include "kernel_api/tridiagonal_reduction.hpp"

#include <algorithm>
#include <cfenv>
#include <vector>

#include "core_api/mode.hpp"
#include "tests/support/arrays.hpp"
#include "tests/support/call.hpp"
#include "tests/support/core.hpp"
#include "tests/support/wide.hpp"

namespace qel::test {
namespace {

QEL_TWIN_ROUTINE(multiply, qel_lapack_ps_avx2_, symv_nb, qel_lapack_ps_avx2_, hemv_nb)
QEL_TWIN_ROUTINE(rank_2, qel_lapack_ps_avx2_, syr2_nb, qel_lapack_ps_avx2_, her2_nb)
QEL_TWIN_ROUTINE(rank_2k, qel_lapack_ps_avx2_, syr2k_nb, qel_lapack_ps_avx2_, her2k_nb)

// The stored part of a panel. Everything else in the array is NaN and has to stay so, and so are
// the imaginary parts of the diagonal, which are not read.
template <class T>
struct Panel {
  // The last column ends with the matrix and has no padding behind it, hence (n - 1) * ld + n
  // elements and not n * ld.
  Panel(char uplo, int64_t n, int64_t width, int64_t ld, Random& random)
      : upper(uplo == 'U'), n(n), width(width), ld(ld), a((n - 1) * ld + n) {
    for (int64_t j = 0; j < n; ++j)
      for (int64_t i = 0; i < n; ++i)
        if (stored(i, j)) {
          a[i + j * ld] = random.value<T>();
          if constexpr (Complex<T>)
            if (i == j) a[i + j * ld].im = poison<Real<T>>();
        }
  }
  // An upper panel is the last width columns down to the diagonal, a lower one the first width
  // columns from the diagonal on. For n = 5 and width = 2 that is columns 3 and 4 with rows 0 to
  // j, or columns 0 and 1 with rows j to 4.
  bool stored(int64_t i, int64_t j) const {
    return upper ? i <= j && j >= n - width : i >= j && j < width;
  }
  // Reads the panel as a full matrix: stored elements as they are, their mirror images conjugated,
  // and 0 where neither is stored. On the diagonal only the real part is taken, since the
  // imaginary part is NaN.
  Wide<T> operator()(int64_t i, int64_t j) const {
    if (i == j && stored(i, j)) {
      if constexpr (Complex<T>)
        return a[i + j * ld].re;
      else
        return a[i + j * ld];
    }
    if (stored(i, j)) return wide(a[i + j * ld]);
    return stored(j, i) ? conjugate<T>(wide(a[j + i * ld])) : Wide<T>{};
  }
  bool upper;
  int64_t n, width, ld;
  Array<T> a;
};

// The same contents that many elements before the end of its memory.
template <class T>
Array<T> moved(const Array<T>& a, int64_t offset) {
  Array<T> copy(a.size() + offset);
  std::copy_n(a.data(), a.size(), copy.data());
  return copy;
}
// Compares bytes up to the shorter length, so the elements that moved adds at the end do not
// count, and a NaN equals itself as long as its bits are unchanged.
template <class T>
bool same_start(const Array<T>& a, const Array<T>& b) {
  return !std::memcmp(a.data(), b.data(), std::min(a.size(), b.size()) * sizeof(T));
}

template <class T>
class Reduction : public testing::Test {
 protected:
  template <class Work>
  void for_panels(Work work) {
    // Orders 1 to 20 are taken as they are, and 21 stands for 67. Widths go up in steps of 1 +
    // order / 10, so order 67 has widths 1, 8, 15 and so on to 64. Odd widths get 3 rows of
    // padding.
    for (int64_t n = 1; n <= 21; ++n)
      for (int64_t width = 1, order = n == 21 ? 67 : n; width <= order; width += 1 + order / 10)
        for (char uplo : {'U', 'L'}) {
          SCOPED_TRACE(testing::Message() << uplo << ' ' << order << ' ' << width);
          work(uplo, Panel<T>(uplo, order, width, order + width % 2 * 3, random));
          if (testing::Test::HasFailure()) return;
        }
  }
  Array<T> vector(int64_t n) { return {n, random}; }
  Random random;
};
TYPED_TEST_SUITE(Reduction, Precisions);

TYPED_TEST(Reduction, multiplies_by_the_panel) {
  using T = TypeParam;
  const T alpha = this->random.template value<T>(), betas[] = {T{}, T{1}, alpha};
  this->for_panels([&](char uplo, const Panel<T>& a) {
    const Array<T> x = this->vector(a.n);
    for (const T beta : betas)
      for (const int32_t mode : {core::normal, core::reproducible}) {
        const WithMode with_mode(mode);
        // With beta zero y starts as NaN, which would show in the result if the kernel read it.
        const Array<T> old = is_zero(beta) ? Array<T>(a.n) : this->vector(a.n);
        Array<T> first = old;
        for (int64_t offset = 0; offset < 4; ++offset) {
          // The three arrays move at different paces: a by 0, 1, 2, 3, x by 0, 0, 1, 1 and y by 0,
          // 1, 0, 1 elements.
          const Array<T> a_moved = moved(a.a, offset), x_moved = moved(x, offset / 2);
          Array<T> y = moved(old, offset % 2);
          multiply<T>(uplo, a.n, a.width, alpha, a_moved.data(), a.ld, x_moved.data(), nullptr,
                      beta, y.data());
          if (offset == 0) first = y;
          EXPECT_TRUE(same_start(y, first)) << offset;
        }
        for (int64_t i = 0; i < a.n; ++i) {
          Sum<T> sum(beta, old[i]);
          for (int64_t j = 0; j < a.n; ++j) sum.add(wide(alpha) * a(i, j) * wide(x[j]));
          EXPECT_LE(distance(first[i], sum), 8) << i;
        }
      }
  });
}

// Runs an update at several places in memory and compares with what add(i, j, sum) adds to the
// elements.
template <class T, class Update, class Add>
void check_update(const Panel<T>& panel, Update update, Add add) {
  Array<T> first = panel.a;
  update(first.data(), 0);
  for (int64_t offset = 1; offset < 4; ++offset) {
    Array<T> a = moved(panel.a, offset % 2);
    update(a.data(), offset);
    EXPECT_TRUE(same_start(a, first)) << offset;
  }
  // The rows run to ld to cover the padding, and the second condition stops the last column where
  // the array ends.
  for (int64_t j = 0; j < panel.n; ++j)
    for (int64_t i = 0; i < panel.ld && i + j * panel.ld < first.size(); ++i) {
      const T got = first[i + j * panel.ld];
      if (i >= panel.n || !panel.stored(i, j)) {
        EXPECT_TRUE(same_bits(got, poison<T>())) << i << ',' << j;
        continue;
      }
      Sum<T> want;
      want.add(panel(i, j));
      add(i, j, want);
      EXPECT_LE(distance(got, want), 8) << i << ',' << j;
      if constexpr (Complex<T>) {
        // The imaginary part of the diagonal was NaN before the update, and has to be written as
        // +0, not merely left unread.
        EXPECT_TRUE(i != j || same_bits(got.im, Real<T>{0}));
      }
    }
}

TYPED_TEST(Reduction, updates_the_panel_with_two_vectors) {
  using T = TypeParam;
  const T alpha = this->random.template value<T>();
  this->for_panels([&](char uplo, const Panel<T>& panel) {
    const Array<T> x = this->vector(panel.n), y = this->vector(panel.n);
    const auto update = [&](T* a, int64_t offset) {
      const Array<T> x_moved = moved(x, offset / 2), y_moved = moved(y, offset);
      rank_2<T>(uplo, panel.n, panel.width, alpha, x_moved.data(), nullptr, y_moved.data(), nullptr,
                a, panel.ld);
    };
    check_update(panel, update, [&](int64_t i, int64_t j, Sum<T>& sum) {
      sum.add(wide(alpha) * wide(x[i]) * conjugate<T>(wide(y[j])));
      sum.add(conjugate<T>(wide(alpha)) * wide(y[i]) * conjugate<T>(wide(x[j])));
    });
  });
}

TYPED_TEST(Reduction, updates_the_panel_with_two_matrices) {
  using T = TypeParam;
  this->for_panels([&](char uplo, const Panel<T>& panel) {
    // The order 67 gets 32 more columns than the small ones: width 8 gives 1 + 8 + 32 = 41. The
    // two leading dimensions differ, so that mixing them up would show.
    const int64_t k = 1 + panel.width % 9 + panel.n / 40 * 32, lda = panel.n + 1, ldb = panel.n;
    const Array<T> a = this->vector((k - 1) * lda + panel.n),
                   b = this->vector((k - 1) * ldb + panel.n);
    const auto update = [&](T* c, int64_t offset) {
      const Array<T> a_moved = moved(a, offset / 2), b_moved = moved(b, offset);
      // The null pointers take the places of the operation, alpha and beta. The expected result is
      // c - a * b^H - b * a^H.
      rank_2k<T>(uplo, nullptr, panel.n, k, panel.width, nullptr, a_moved.data(), lda,
                 b_moved.data(), ldb, nullptr, c, panel.ld);
    };
    check_update(panel, update, [&](int64_t i, int64_t j, Sum<T>& sum) {
      for (int64_t l = 0; l < k; ++l) {
        sum.add(-wide(a[i + l * lda]) * conjugate<T>(wide(b[j + l * ldb])));
        sum.add(-wide(b[i + l * ldb]) * conjugate<T>(wide(a[j + l * lda])));
      }
    });
  });
}

TEST(PanelUpdate, raises_no_exception_of_its_own) {
  for (int64_t n = 1; n <= 17; ++n) {
    Array<double> a(n), b(n), c(n * n);
    std::fill_n(a.data(), n, 1);
    std::fill_n(b.data(), n, 1);
    std::fill_n(c.data(), n * n, 0);
    // Each element needs only infinity times 1 and sums of infinities of the same sign, none of
    // which is invalid. A flag can only come from extra work, such as infinity times a zero that
    // fills up a vector.
    a[n - 1] = std::numeric_limits<double>::infinity();
    std::feclearexcept(FE_ALL_EXCEPT);
    rank_2k<double>('L', nullptr, n, 1, n, nullptr, a.data(), n, b.data(), n, nullptr, c.data(), n);
    EXPECT_FALSE(std::fetestexcept(FE_INVALID)) << n;
  }
}

// Sizes below 1 end a call before it reads anything else; a panel is no wider than its matrix.
TYPED_TEST(Reduction, sizes_out_of_range) {
  using T = TypeParam;
  T* const none = nullptr;
  for (auto [n, width] : {std::pair{0, 1}, {-1, 1}, {1, 0}, {1, -5}}) {
    multiply<T>('U', n, width, T{1}, none, 1, none, 1, T{}, none);
    rank_2<T>('U', n, width, T{1}, none, 1, none, 1, none, 1);
    rank_2k<T>('U', 'N', n, 1, width, T{1}, none, 1, none, 1, T{1}, none, 1);
  }
  rank_2k<T>('U', 'N', 1, 0, 1, T{1}, none, 1, none, 1, T{1}, none, 1);
  for (char uplo : {'u', 'l'}) {
    // Width 7 has to act like 3. With all ones the product gives 1 + 1 + 1 = 3; then rank_2 adds 1
    // + 1 to the stored elements, making them 3, and rank_2k subtracts 2, so that every element is
    // 1 again.
    Array<T> a(9, T{1}), x(3, T{1}), y(3);
    multiply<T>(uplo, 3, 7, T{1}, a.data(), 3, x.data(), 1, T{}, y.data());
    EXPECT_TRUE(y[2] == T{3});
    rank_2<T>(uplo, 3, 7, T{1}, x.data(), 1, x.data(), 1, a.data(), 3);
    rank_2k<T>(uplo, 'N', 3, 1, 7, T{1}, x.data(), 3, x.data(), 3, T{1}, a.data(), 3);
    for (const T& element : a) EXPECT_TRUE(element == T{1});
  }
}

}  // namespace
}  // namespace qel::test
