/*
 * Runs the AVX2 routines on compressed vectors, which are values with 1-based indices into a full
 * vector, and compares them with sums in wider arithmetic. The typed test chains its calls on one
 * y: a gather saves the named elements, an update changes them, a scatter of the saved values
 * restores them and a zeroing gather clears them. The other tests pin down repeated indices, zero
 * factors and the order of summation.
 */
#include <algorithm>
#include <numeric>

#include "kernel_api/level1.hpp"
#include "tests/support/arrays.hpp"
#include "tests/support/call.hpp"
#include "tests/support/wide.hpp"

namespace qel::test {
namespace {

QEL_ROUTINE(axpyi, qel_blas_avx2_, axpyi)
QEL_ROUTINE(gthr, qel_blas_avx2_, gthr)
QEL_ROUTINE(gthrz, qel_blas_avx2_, gthrz)
QEL_ROUTINE(sctr, qel_blas_avx2_, sctr)

QEL_REAL_ROUTINE(real_doti, qel_blas_avx2_, doti)
QEL_REAL_ROUTINE(roti, qel_blas_avx2_, roti)
QEL_COMPLEX_ROUTINE(dotui, qel_blas_avx2_, dotui)
QEL_COMPLEX_ROUTINE(dotci, qel_blas_avx2_, dotci)

template <class T>
T doti(int64_t nz, const T* x, const int64_t* indx, const T* y, bool conjugated) {
  if constexpr (Complex<T>) {
    T result;
    (conjugated ? dotci<T> : dotui<T>)(&result, nz, x, indx, y);
    return result;
  } else {
    return real_doti<T>(nz, x, indx, y);
  }
}

template <class T>
class Compressed : public testing::Test {};
TYPED_TEST_SUITE(Compressed, Precisions);

TYPED_TEST(Compressed, vectors_meet_the_elements_that_their_indices_name) {
  using T = TypeParam;
  Random random;
  for (int64_t nz : {-1, 0, 1, 3, 4, 7, 8, 15, 16, 17, 35}) {
    const int64_t n = std::max<int64_t>(2 * nz, 1);
    Array<T> x(nz, random), y(n), gathered(nz);
    Array<int64_t> at(nz);
    std::vector<int64_t> all(n);
    std::iota(all.begin(), all.end(), 1);
    for (int64_t i = 0; i < nz; ++i) {
      // Swapping with a place at or after i keeps all a permutation of 1 to n, so no index repeats
      // and each named element has one expected value.
      std::swap(all[i], all[random.integer(i, n - 1)]);
      at[i] = all[i];
      y[at[i] - 1] = random.value<T>();  // the others stay poison
    }
    for (bool conjugated : {false, true}) {
      Wide<T> want{};
      for (int64_t i = 0; i < nz; ++i)
        want += wide(conjugated ? conj(x[i]) : x[i]) * wide(y[at[i] - 1]);
      EXPECT_LE(distance(doti<T>(nz, x.data(), at.data(), y.data(), conjugated), want, 2 + nz), 2);
    }
    const auto old = y;
    gthr<T>(nz, y.data(), gathered.data(), at.data());
    EXPECT_TRUE(y == old);
    const T alpha = random.value<T>();
    axpyi<T>(nz, alpha, x.data(), at.data(), y.data());
    for (int64_t i = 0; i < nz; ++i)
      EXPECT_LE(distance(y[at[i] - 1], wide(alpha) * wide(x[i]) + wide(gathered[i]), 2), 2);
    // These values were gathered before the update, so y must equal old again, poisoned elements
    // included.
    sctr<T>(nz, gathered.data(), at.data(), y.data());
    EXPECT_TRUE(y == old);
    Array<T> taken(nz);
    gthrz<T>(nz, y.data(), taken.data(), at.data());
    EXPECT_TRUE(taken == gathered);
    for (int64_t i = 0; i < nz; ++i) EXPECT_TRUE(same_bits(y[at[i] - 1], T{}));
  }
}

TYPED_TEST(Compressed, vectors_may_name_an_element_twice_and_zero_skips) {
  using T = TypeParam;
  const int64_t at[] = {1, 1};
  const T one{1}, zero{}, x[] = {T{2}, T{3}}, nan = poison<T>();
  T y = one, taken[2];
  // One element takes both terms: 1 + 2 + 3 = 6. The gather then takes 6 and, on its second visit,
  // the zero it has just left; the scatter ends with its last value, 3.
  axpyi<T>(2, one, x, at, &y);
  EXPECT_TRUE(y == T{6});
  gthrz<T>(2, &y, taken, at);
  EXPECT_TRUE(taken[0] == T{6} && taken[1] == zero);
  sctr<T>(2, x, at, &y);
  EXPECT_TRUE(y == T{3});
  // Zero times this NaN is NaN, so y keeps its 3 only if the term is not added.
  axpyi<T>(1, zero, &nan, at, &y);
  EXPECT_TRUE(y == T{3});
}

template <class T>
void expect_turned_pairs() {
  const int64_t at[] = {3, 1};
  T x[] = {2, 5}, y[] = {7, -1, 4}, c = 2, s = 1;
  roti<T>(2, x, at, y, c, s);
  EXPECT_TRUE(x[0] == 8 && x[1] == 17 && y[0] == 9 && y[1] == -1 && y[2] == 6);
  // With c = 1 and s = -0.0 the pairs must be left alone, since -0.0 * NAN would turn y[2] into a
  // NaN.
  c = 1, s = -0.0, x[0] = NAN;
  roti<T>(2, x, at, y, c, s);
  EXPECT_EQ(y[2], 6);
}
TEST(CompressedRotation, turns_the_pairs) {
  expect_turned_pairs<float>();
  expect_turned_pairs<double>();
}

// Up to 15 terms go one by one; with 16 the 1 has a lane of its own.
TEST(CompressedOrder, is_kept) {
  int64_t at[17];
  std::iota(at, at + 17, 1);
  for (int64_t nz : {15, 16, 17}) {
    double x[17] = {}, y[17];
    // 2^53 + 1 rounds back to 2^53, so adding in index order gives 0. In lanes, elements 0 and 8
    // cancel each other and leave the 1.
    x[0] = 0x1p53, x[1] = 1, x[8] = -0x1p53;
    std::fill_n(y, 17, 1);
    EXPECT_EQ(real_doti<double>(nz, x, at, y), nz > 15);
  }
}

}  // namespace
}  // namespace qel::test
