// SYMM, HEMM and the rank-k and rank-2k updates through their exports.

#include "kernel_api/level3.hpp"
#include "tests/blas/level3/symmetric.hpp"
#include "tests/support/call.hpp"
#include "tests/support/memory.hpp"

namespace qel::test {
namespace {

char letter(Uplo uplo) { return uplo == Uplo::upper ? 'u' : 'L'; }
char letter(Side side) { return side == Side::left ? 'L' : 'r'; }
template <bool hermitian>
char letter(Op op) {
  return op == Op::none ? 'N' : hermitian ? 'c' : 'T';
}

template <class T, bool hermitian>
struct Exports;
#define EXPORTS(T, hermitian, symmetric_product, rank_k, rank_2k, direct_rank_k)  \
  template <>                                                                     \
  struct Exports<T, hermitian> {                                                  \
    static constexpr auto symm = symmetric_product;                               \
    static constexpr auto syrk = rank_k;                                          \
    static constexpr auto syr2k = rank_2k;                                        \
    static constexpr auto syrk_pst = direct_rank_k;                               \
  };
#define SYMMETRIC(p, T)                                                                        \
  EXPORTS(T, false, qel_blas_avx2_x##p##symm, qel_blas_avx2_x##p##syrk, qel_blas_avx2_x##p##syr2k, \
          qel_blas_avx2_##p##syrk_pst)
#define HERMITIAN(p, T)                                                                       \
  EXPORTS(T, true, qel_blas_avx2_x##p##hemm, qel_blas_avx2_x##p##herk, qel_blas_avx2_x##p##her2k, \
          qel_blas_avx2_##p##herk_pst)
QEL_FOR_SDCZ(SYMMETRIC)
QEL_FOR_CZ(HERMITIAN)

// The exports in the form that the checks call.
template <class T, bool hermitian>
constexpr auto symm = [](Side side, Uplo uplo, const auto&... rest) {
  call(Exports<T, hermitian>::symm, letter(side), letter(uplo), rest...);
};
template <class T, bool hermitian>
constexpr auto syr2k = [](Uplo uplo, Op op, const auto&... rest) {
  call(Exports<T, hermitian>::syr2k, letter(uplo), letter<hermitian>(op), rest...);
};
template <class T, bool hermitian>
constexpr auto syrk = [](Uplo uplo, Op op, const auto&... rest) {
  call(Exports<T, hermitian>::syrk, letter(uplo), letter<hermitian>(op), rest...);
};
template <class T, bool hermitian>
constexpr auto syrk_direct = [](Uplo uplo, Op op, const auto&... rest) {
  call(Exports<T, hermitian>::syrk_pst, letter(uplo), letter<hermitian>(op), rest...);
};

template <class T>
class SymmetricOperations : public testing::Test {};
using Precisions = testing::Types<float, double, ComplexFloat, ComplexDouble>;
TYPED_TEST_SUITE(SymmetricOperations, Precisions);

TYPED_TEST(SymmetricOperations, multiply) {
  using T = TypeParam;
  Random random;
  symmetric_and_hermitian<T>([&]<bool hermitian>() {
    for (const int32_t mode : {1, 0x10002}) {
      const WithMode with(mode);
      for (const Side side : {Side::left, Side::right})
        for (const Uplo uplo : {Uplo::upper, Uplo::lower})
          for (const auto& [m, n] : {std::pair{1, 1}, {7, 5}, {11, 13}, {50, 3}, {3, 50}})
            for (const T beta : {T{}, T{1}, random.value<T>()})
              check_product<hermitian>(side, uplo, m, n, beta, random, symm<T, hermitian>);
    }
    for (const Uplo uplo : {Uplo::upper, Uplo::lower}) {  // beyond the blocks
      check_product<hermitian>(Side::left, uplo, 261, 5, T{}, random, symm<T, hermitian>);
      check_product<hermitian>(Side::right, uplo, 5, 421, T{}, random, symm<T, hermitian>);
    }
  });
}

template <bool hermitian, class T, class Check>
void with_updates(Random& random, Check check) {
  using Beta = std::conditional_t<hermitian, Real<T>, T>;
  for (const Uplo uplo : {Uplo::upper, Uplo::lower})
    for (const Op op : {Op::none, hermitian ? Op::conjugate_transpose : Op::transpose})
      for (const auto& [n, k] : {std::pair{1, 1}, {4, 11}, {7, 0}, {13, 9}, {67, 73}, {129, 3},
                                 {30, 300}, {403, 2}})
        for (const Beta beta : {Beta{}, Beta{1}, random.value<Beta>()})
          if (k > 0 || !is_one(beta)) check(uplo, op, n, k, beta);
}

TYPED_TEST(SymmetricOperations, update_one_triangle) {
  using T = TypeParam;
  Random random;
  symmetric_and_hermitian<T>([&]<bool hermitian>() {
    with_updates<hermitian, T>(random, [&](Uplo uplo, Op op, int64_t n, int64_t k, auto beta) {
      check_rank_k<hermitian, T>(uplo, op, n, k, beta, random, syrk<T, hermitian>);
      check_rank_k<hermitian, T>(uplo, op, n, k, beta, random, syrk_direct<T, hermitian>);
      check_rank_2k<hermitian, T>(uplo, op, n, k, beta, random, syr2k<T, hermitian>);
    });
  });
}

}  // namespace
}  // namespace qel::test
