// SYMM, HEMM and the rank-k and rank-2k updates through their exports.

#include <array>
#include <cfenv>

#include "kernel_api/level3.hpp"
#include "tests/blas/level3/symmetric.hpp"
#include "tests/support/call.hpp"
#include "tests/support/core.hpp"

namespace qel::test {
namespace {

// These letters mix upper and lower case, so the exports are called with both.
char letter(Uplo uplo) { return uplo == Uplo::upper ? 'u' : 'L'; }
char letter(Side side) { return side == Side::left ? 'L' : 'r'; }
template <bool hermitian>
char letter(Op op) {
  return op == Op::none ? 'N' : hermitian ? 'c' : 'T';
}

// The macros below define this for four element types with `hermitian` false and for the complex
// ones with true; another pair does not compile.
template <class T, bool hermitian>
struct Exports;
#define EXPORTS(T, hermitian, symmetric_product, rank_k, rank_2k, direct_rank_k) \
  template <>                                                                    \
  struct Exports<T, hermitian> {                                                 \
    static constexpr auto symm = symmetric_product;                              \
    static constexpr auto syrk = rank_k;                                         \
    static constexpr auto syr2k = rank_2k;                                       \
    static constexpr auto syrk_pst = direct_rank_k;                              \
  };
#define SYMMETRIC(p, T)                                                                            \
  EXPORTS(T, false, qel_blas_avx2_x##p##symm, qel_blas_avx2_x##p##syrk, qel_blas_avx2_x##p##syr2k, \
          qel_blas_avx2_##p##syrk_pst)
#define HERMITIAN(p, T)                                                                           \
  EXPORTS(T, true, qel_blas_avx2_x##p##hemm, qel_blas_avx2_x##p##herk, qel_blas_avx2_x##p##her2k, \
          qel_blas_avx2_##p##herk_pst)
QEL_FOR_SDCZ(SYMMETRIC)
QEL_FOR_CZ(HERMITIAN)

// The exports in the form that the checks call.
template <class T, bool hermitian>
constexpr auto symm = [](Side side, Uplo uplo, const auto&... rest) {
  // The typed arguments become letters and the rest goes on unchanged, so one check serves every
  // element type and, with `syrk_direct`, both exports of the rank-k update.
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
      // The order is 10021 for float, 5021 for double and single complex, and 2521 for double
      // complex, so a column of A takes about 40000 bytes in each.
      check_product<hermitian>(Side::right, uplo, 40000 / sizeof(T) + 21, 5, T{}, random,
                               symm<T, hermitian>);
    }
  });
}

template <bool hermitian, class T, class Check>
void with_updates(Random& random, Check check) {
  using Beta = std::conditional_t<hermitian, Real<T>, T>;
  int turn = 0;
  for (const auto& [n, k] :
       {std::pair{1, 1}, {4, 11}, {7, 0}, {13, 9}, {67, 73}, {129, 3}, {30, 300}, {403, 2}})
    for (const Uplo uplo : {Uplo::upper, Uplo::lower})
      for (const Op op : {Op::none, hermitian ? Op::conjugate_transpose : Op::transpose}) {
        // There are four forms to a size and three values of beta, and 4 leaves 1 when divided by
        // 3, so a form moves on to the next value with the next size. The third size, 7 by 0, has
        // turns 8 to 11 and gets one, zero, random, one.
        const Beta beta = std::array{Beta{}, random.value<Beta>(), Beta{1}}[turn++ % 3];
        // With no terms and a beta of one there is nothing to do; for 7 by 0 this skips the first
        // and the last form.
        if (k > 0 || !is_one(beta)) check(uplo, op, n, k, beta);
      }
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

TYPED_TEST(SymmetricOperations, get_by_without_memory) {
  using T = TypeParam;
  Random random;
  // The checks run inside `warnings_of`, so the results must still be right when memory is
  // refused, and the text collected must name the routine.
  const auto expect_name = [](const std::string& warnings, const char* name) {
    EXPECT_NE(warnings.find(name), std::string::npos) << name;
  };
  symmetric_and_hermitian<T>([&]<bool hermitian>() {
    const Op op = hermitian ? Op::conjugate_transpose : Op::transpose;
    const std::conditional_t<hermitian, Real<T>, T> beta{3};
    for (const Uplo uplo : {Uplo::upper, Uplo::lower}) {
      const auto multiply = [&] {
        check_product<hermitian>(Side::left, uplo, 130, 9, T{3}, random, symm<T, hermitian>);
      };
      const auto update = [&] {
        check_rank_k<hermitian, T>(uplo, Op::none, 20, 130, beta, random, syrk<T, hermitian>);
        check_rank_k<hermitian, T>(uplo, Op::none, 20, 130, beta, random,
                                   syrk_direct<T, hermitian>);
      };
      const auto update_twice = [&] {
        check_rank_2k<hermitian, T>(uplo, op, 131, 2, beta, random, syr2k<T, hermitian>);
      };
      const auto update_few = [&] {
        check_rank_2k<hermitian, T>(uplo, op, 40, 9, beta, random, syr2k<T, hermitian>);
      };
      const bool and_after = true;
      expect_name(warnings_of(RefuseAllocation(1, and_after), multiply),
                  hermitian ? "HEMM:" : "SYMM:");
      expect_name(warnings_of(RefuseAllocation(1, and_after), update),
                  hermitian ? "HERK:" : "SYRK:");
      expect_name(warnings_of(RefuseAllocation(1, and_after), update_twice),
                  hermitian ? "HER2K:" : "SYR2K:");
      // The search minds the case of letters, and the lower-case name sets this warning apart from
      // the upper-case one expected above.
      expect_name(warnings_of(RefuseAllocation(2), update_twice), hermitian ? "her2k:" : "syr2k:");
      // Without its small work block it takes the panels, and says nothing.
      EXPECT_EQ(warnings_of(RefuseAllocation(1), update_few), "");
    }
  });
}

TYPED_TEST(SymmetricOperations, leave_c_alone_when_there_is_nothing_to_add) {
  using T = TypeParam;
  symmetric_and_hermitian<T>([]<bool hermitian>() {
    using Scalar = std::conditional_t<hermitian, Real<T>, T>;
    // C holds poison and is compared by its bits, so a new value stored there would show. The null
    // operands must not be read, neither with a zero alpha and five terms nor with no terms and an
    // alpha of 2.
    T c = poison<T>();
    for (const auto update : {Exports<T, hermitian>::syrk, Exports<T, hermitian>::syrk_pst}) {
      call(update, 'U', 'N', 1, 5, Scalar{}, nullptr, 1, Scalar{1}, &c, 1);
      call(update, 'U', 'N', 1, 0, Scalar{2}, nullptr, 1, Scalar{1}, &c, 1);
    }
    call(Exports<T, hermitian>::syr2k, 'U', 'N', 1, 5, T{}, nullptr, 1, nullptr, 1, Scalar{1}, &c,
         1);
    EXPECT_TRUE(same_bits(c, poison<T>()));
  });
}

TYPED_TEST(SymmetricOperations, only_scale_c_when_sums_are_empty) {
  using T = TypeParam;
  symmetric_and_hermitian<T>([]<bool hermitian>() {
    using Scalar = std::conditional_t<hermitian, Real<T>, T>;
    const T* const none = nullptr;
    T c{3};
    for (const auto update : {Exports<T, hermitian>::syrk, Exports<T, hermitian>::syrk_pst}) {
      // No term uses alpha here, so its poison must not reach C.
      call(update, 'U', 'N', 1, 0, poison<Scalar>(), none, 1, Scalar{2}, &c, 1);
      call(update, 'U', 'N', 1, 5, Scalar{}, none, 1, Scalar{2}, &c, 1);
    }
    call(Exports<T, hermitian>::syr2k, 'U', 'N', 1, 0, poison<T>(), none, 1, none, 1, Scalar{2}, &c,
         1);
    // Two calls for each of two exports and one more double C five times: 3 * 2^5 = 96. A scaling
    // left out or done twice would change the result.
    EXPECT_TRUE(c == T{96});
  });
}

// The last elements of a column round in their own way, whether or not a product follows.
TEST(SymmetricOperations, scaling_does_not_depend_on_the_depth) {
  const int64_t n = 13;
  Random random;
  const Array<ComplexFloat> c(n * n, random), zeros(n, ComplexFloat{});
  const ComplexFloat alpha{1}, beta = random.value<ComplexFloat>();
  Array<ComplexFloat> scaled = c, added = c;
  // Depth 0 only scales, while depth 1 also adds products of a zero vector, which change no value.
  // The two results can therefore differ only through the way the scaling is rounded.
  call(qel_blas_avx2_csyrk_pst, 'U', 'N', n, 0, alpha, zeros.data(), n, beta, scaled.data(), n);
  call(qel_blas_avx2_csyrk_pst, 'U', 'N', n, 1, alpha, zeros.data(), n, beta, added.data(), n);
  EXPECT_TRUE(scaled == added);
}

// ---- orders of additions that are promised ----

#define FOUR(p, T)                                                                          \
  void syrk_four(char uplo, char trans, int64_t k, const T* a, int64_t lda, T beta, T* c) { \
    call(qel_blas_avx2_##p##syrk_4k, uplo, trans, 4, k, T{1}, a, lda, beta, c, 4);          \
  }
// Gives one overload of `syrk_four` for float and one for double, with order 4, alpha 1 and a
// leading dimension of 4 for C.
QEL_FOR_SD(FOUR)

template <class R>
class RealOrders : public testing::Test {};
TYPED_TEST_SUITE(RealOrders, RealPrecisions);

// `large` swallows a 1 that is added to it, so the result tells which terms met first.
TYPED_TEST(RealOrders, of_order_four_go_by_the_length_of_the_sum) {
  using R = TypeParam;
  // In single precision this is 2^24. The first terms of the element checked are large, 1, -large
  // and 1. Added in turn, the first 1 is lost, the sum falls back to 0 and the last 1 counts,
  // which gives 1. A result of 0 needs both ones to be added singly to large before -large comes.
  const R large = 2 / epsilon<R>;
  // This is 8 for float and 4 for double, so the four terms that matter fit into either depth.
  const int64_t lanes = 32 / sizeof(R);
  for (const bool transposed : {false, true})
    for (const auto& [k, sum] : {std::pair{lanes, R{1}}, {lanes + 1, R{0}}}) {
      Array<R> a(4 * k, 0), c(16, 0);
      // Vector i lies along a column of A when transposed and along a row otherwise.
      const auto row = [&](int64_t i, int64_t l) -> R& {
        return transposed ? a[l + i * k] : a[i + 4 * l];
      };
      for (int64_t l = 0; l < k; ++l) row(0, l) = 1;
      row(1, 0) = large, row(1, 1) = 1, row(1, 2) = -large, row(1, 3) = 1;
      syrk_four(transposed ? 'L' : 'U', transposed ? 'T' : 'N', k, a.data(), transposed ? k : 4, 0,
                c.data());
      // Element (1, 0) of the lower triangle or (0, 1) of the upper one; both are the product of
      // vectors 0 and 1.
      EXPECT_EQ(transposed ? c[1] : c[4], sum);
    }
}

TYPED_TEST(RealOrders, of_order_four_update_one_triangle) {
  using R = TypeParam;
  Random random;
  for (const Uplo uplo : {Uplo::upper, Uplo::lower})
    for (const Op op : {Op::none, Op::transpose})
      for (const int64_t k : {0, 1, 8, 30})
        for (const R beta : {R{0}, R{1}, R{3}})
          check_rank_k<false, R>(
              uplo, op, 4, k, beta, random, [](Uplo uplo, Op op, const auto&... rest) {
                // The conditional needs one type for both precisions, hence void*; the cast below
                // gives the chosen function the type of the ordinary export.
                const auto four = std::same_as<R, double> ? (void*)qel_blas_avx2_dsyrk_4k
                                                          : (void*)qel_blas_avx2_ssyrk_4k;
                call((decltype(Exports<R, false>::syrk))four, letter(uplo), letter<false>(op),
                     rest...);
              });
}

// Nine terms take a different road on the diagonal, in single rows and in tiles; the 73rd is added
// to C by itself.
TYPED_TEST(RealOrders, of_direct_updates) {
  using R = TypeParam;
  Random random;
  const int64_t n = 8;
  for (const int64_t k : {9, 73}) {
    Matrix<R> a(k, n, k, random), c(n, n, n);
    call(Exports<R, false>::syrk_pst, 'U', 'T', n, k, R{1}, a.data(), k, R{0}, c.data(), n);
    if (k == 73) {
      Matrix<R> before(n, n, n);
      // The leading dimension stays 73 while the depth is 72, which leaves out the last row of
      // `a`; its product is then added by itself to each element.
      call(Exports<R, false>::syrk_pst, 'U', 'T', n, 72, R{1}, a.data(), k, R{0}, before.data(), n);
      for (int64_t j = 0; j < n; ++j)
        for (int64_t i = 0; i <= j; ++i) EXPECT_EQ(c(i, j), before(i, j) + a(72, i) * a(72, j));
      continue;
    }
    // Takes terms 2p and 2p + 1 as one step: the second product is rounded and the first is fused
    // to it. With nine terms p runs from 0 to 3 and covers terms 0 to 7, so term 8 is left to be
    // fused at the end.
    const auto pair = [&](int64_t i, int64_t j, int64_t p) {
      return fma(a(2 * p, i), a(2 * p, j), a(2 * p + 1, i) * a(2 * p + 1, j));
    };
    const auto in_turn = [&](int64_t i, int64_t j) {
      R sum{};
      for (int64_t p = 0; p < 4; ++p) sum = pair(i, j, p) + sum;
      return fma(a(8, i), a(8, j), sum);
    };
    // Term p goes to lane p % lanes: with 8 floats a lane holds one term, with 4 doubles lane 0
    // holds terms 0 and 4. The upper half of the lanes is added to the lower until lane 0 holds
    // the sum.
    const auto in_lanes = [&](int64_t i, int64_t j) {
      R lane[8] = {};
      const int64_t lanes = 32 / sizeof(R);
      for (int64_t p = 0; p < 8; ++p) lane[p % lanes] = fma(a(p, i), a(p, j), lane[p % lanes]);
      for (int64_t half = lanes / 2; half > 0; half /= 2)
        for (int64_t l = 0; l < half; ++l) lane[l] = lane[l] + lane[l + half];
      return fma(a(8, i), a(8, j), lane[0]);
    };
    // Pairs 0 and 2 meet first, as do 1 and 3, before the two halves are joined; `in_turn` adds
    // the same pairs one after another.
    const R four_lanes =
        fma(a(8, 7), a(8, 7), (pair(7, 7, 0) + pair(7, 7, 2)) + (pair(7, 7, 1) + pair(7, 7, 3)));
    // The three places take three roads: a diagonal element whose order depends on the precision,
    // one summed pair by pair and one summed by lanes.
    EXPECT_EQ(c(7, 7), (std::same_as<R, double> ? four_lanes : in_turn(7, 7)));
    EXPECT_EQ(c(4, 6), in_turn(4, 6));
    EXPECT_EQ(c(1, 7), in_lanes(1, 7));
  }
}

TYPED_TEST(RealOrders, a_c_that_counts_as_zero_raises_no_exception) {
  using R = TypeParam;
  const int64_t n = 5, k = 6;
  const Matrix<R> a(k, n, k, R{1});
  Matrix<R> c(n, n, n, std::numeric_limits<R>::signaling_NaN());
  // Cleared after C is built, since filling it with signalling NaNs may itself raise the flag.
  // From here on arithmetic on an old element of C would raise it, so a beta of zero has to ignore
  // them.
  std::feclearexcept(FE_INVALID);
  call(Exports<R, false>::syrk_pst, 'U', 'T', n, k, R{1}, a.data(), k, R{0}, c.data(), n);
  EXPECT_FALSE(std::fetestexcept(FE_INVALID));
}

// The direct HERK sums chunks of 48 terms. The first terms of a chunk, in whole groups, go to
// partial sums in turn; the conjugated factor leads in some of the products.
struct HermitianSum {
  char uplo, trans;
  int beside, diagonal, diagonal_group;  // partial sums; terms of a group, which is 8 elsewhere
  // If true, the conjugated factor leads within the whole groups and follows in the leftover
  // terms; if false, it is the other way round.
  bool leads_in_groups;
};
TEST(HermitianOrders, of_direct_updates) {
  using T = ComplexFloat;
  Random random;
  // A depth of 27 stays within one chunk and leaves a remainder for either size of group: 3 * 8 +
  // 3 and 16 + 11.
  const int64_t n = 3, k = 27;
  for (const auto& sum : {HermitianSum{'U', 'N', 2, 2, 8, false},
                          {'L', 'N', 2, 2, 8, false},
                          {'L', 'C', 4, 8, 8, false},
                          {'U', 'C', 8, 16, 16, true}}) {
    const bool transposed = sum.trans == 'C';
    Matrix<T> a(k, n, k), c(n, n, n);  // the vectors whose products are formed
    random.fill(a);
    Matrix<T> stored(transposed ? k : n, transposed ? n : k, transposed ? k : n);
    // The vectors are the columns of `a`; without transposition the routine takes them as rows.
    for (int64_t l = 0; l < k; ++l)
      for (int64_t i = 0; i < n; ++i) (transposed ? stored(l, i) : stored(i, l)) = a(l, i);
    call(qel_blas_avx2_cherk_pst, sum.uplo, sum.trans, n, k, 1.f, stored.data(), stored.ld, 0.f,
         c.data(), n);
    // Deals the first `grouped` terms out to the partial sums, folds the upper half of these onto
    // the lower until one is left, and adds the leftover terms to that one. With 4 parts, part 0
    // starts out with terms 0, 4, 8 and so on.
    const auto add_up = [&](int parts, int64_t grouped, const auto& term) {
      T part[16] = {};
      for (int64_t l = 0; l < grouped; ++l) part[l % parts] = part[l % parts] + term(l);
      for (int half = parts / 2; half > 0; half /= 2)
        for (int p = 0; p < half; ++p) part[p] = part[p] + part[p + half];
      for (int64_t l = grouped; l < k; ++l) part[0] = part[0] + term(l);
      return part[0];
    };
    for (int64_t j = 0; j < n; ++j)
      for (int64_t i = sum.uplo == 'U' ? 0 : j; i < (sum.uplo == 'U' ? j + 1 : n); ++i) {
        // Beside the diagonal this is 27 / 8 * 8 = 24. On it a group of 16 gives 16, so terms 16
        // to 26 are added singly.
        const int64_t grouped =
            k / (i == j ? sum.diagonal_group : 8) * (i == j ? sum.diagonal_group : 8);
        const T expected = add_up(i == j ? sum.diagonal : sum.beside, grouped, [&](int64_t l) {
          // The conjugated factor is u. The transposed form sums conj(a_i) * a_j, so u belongs to
          // i there; the other form sums a_i * conj(a_j), and u belongs to j.
          const T u = conj(a(l, transposed ? i : j)), v = a(l, transposed ? j : i);
          return (l < grouped) == sum.leads_in_groups ? mul(u, v) : mul(v, u);
        });
        EXPECT_TRUE((c(i, j) == T{expected.re, i == j ? 0 : expected.im}))
            << sum.uplo << sum.trans << i << j;
      }
  }
}

}  // namespace
}  // namespace qel::test
