/*
 * Puts the symmetric and Hermitian routines that work without packing behind the argument lists
 * that the shared checks call. Three adapters gather loose arguments into the record that a
 * routine takes, and the tests hand them to check_product, check_rank_2k and check_rank_k with a
 * range of sizes and scalars. The checks do the comparing; what is decided here is which cases
 * they see.
 */
#include "blas/level3/unpacked/unpacked.hpp"
#include "tests/blas/level3/symmetric.hpp"

namespace qel::test {
namespace {

// The routines in the form that the checks call.
template <class T, bool hermitian>
constexpr auto symm = [](const auto&... all) { symm_unpacked<T, hermitian>({all...}); };
template <class T, bool hermitian>
constexpr auto rank_2k = [](Uplo uplo, Op op, int64_t n, int64_t k, T alpha, const T* a,
                            int64_t lda, const T* b, int64_t ldb, ScalarOf<T, hermitian> beta, T* c,
                            int64_t ldc) {
  // The caller names one op, for the first factor. That of the second follows from whether the
  // first is transposed and from the kind of the update.
  const Op other = right_op<hermitian>(is_transposed(op));
  rank2k_unpacked<T, hermitian>(uplo, {op, other, n, n, k, alpha, a, lda, b, ldb, T{beta}, c, ldc});
};
template <class T>
constexpr auto rank_k = [](Uplo uplo, Op op, int64_t n, int64_t k, Real<T> alpha, const T* a,
                           int64_t lda, Real<T> beta, T* c, int64_t ldc) {
  // A rank-k update is the product of A with its own conjugate transpose, so the record below
  // names a and lda twice, and only the ops differ.
  const Op other = right_op<true>(is_transposed(op));
  herk_unpacked<T>(uplo, {op, other, n, n, k, T{alpha}, a, lda, a, lda, T{beta}, c, ldc});
};

template <class T>
class UnpackedSymmetric : public testing::Test {};
TYPED_TEST_SUITE(UnpackedSymmetric, Precisions);

TYPED_TEST(UnpackedSymmetric, products_read_one_triangle) {
  using T = TypeParam;
  Random random;
  // The flag is a template argument of the lambda because the types of the scalars and the routine
  // called depend on it.
  symmetric_and_hermitian<T>([&]<bool hermitian>() {
    // The triangle has order m on the left and n on the right, so both lists of sizes serve as
    // orders.
    for (const Side side : {Side::left, Side::right})
      for (const Uplo uplo : {Uplo::upper, Uplo::lower})
        for (const int64_t m : {1, 3, 5, 10, 37})
          for (const int64_t n : {1, 4, 9})
            for (const T beta : {T{}, T{1}, random.value<T>()})
              check_product<hermitian>(side, uplo, m, n, beta, random, symm<T, hermitian>);
  });
}

TYPED_TEST(UnpackedSymmetric, rank_2k_updates_one_triangle) {
  using T = TypeParam;
  Random random;
  // A Hermitian update takes a real beta, since a complex one would not keep the diagonal real.
  symmetric_and_hermitian<T>([&]<bool hermitian>() {
    using Beta = std::conditional_t<hermitian, Real<T>, T>;
    for (const Uplo uplo : {Uplo::upper, Uplo::lower})
      for (const Op op : {Op::none, Op::transpose})
        for (const int64_t n : {1, 2, 11})
          for (const int64_t k : {0, 3, 37})
            for (const Beta beta : {Beta{}, Beta{1}, random.value<Beta>()})
              if (k > 0 || !is_one(beta))  // else nothing is written, not even a real diagonal
                check_rank_2k<hermitian, T>(uplo, op, n, k, beta, random, rank_2k<T, hermitian>);
  });
}

template <class T>
class UnpackedHermitian : public testing::Test {};
TYPED_TEST_SUITE(UnpackedHermitian, ComplexPrecisions);

TYPED_TEST(UnpackedHermitian, rank_k_updates_one_triangle) {
  using T = TypeParam;
  Random random;
  // Here k starts at 1, so there is something to add even with a beta of one, and no case has to
  // be left out.
  for (const Uplo uplo : {Uplo::upper, Uplo::lower})
    for (const Op op : {Op::none, Op::conjugate_transpose})
      for (const int64_t n : {1, 2, 11})
        for (const int64_t k : {1, 3, 37})
          for (const Real<T> beta : {Real<T>{0}, Real<T>{1}, random.value<Real<T>>()})
            check_rank_k<true, T>(uplo, op, n, k, beta, random, rank_k<T>);
}

}  // namespace
}  // namespace qel::test
