// TRMM and TRSM through their exports, and their blocked loops with blocks of few tiles.

#include "blas/level3/blocked_call.hpp"
#include "core_api/memory.hpp"
#include "kernel_api/level3.hpp"
#include "tests/blas/level3/triangular.hpp"
#include "tests/support/memory.hpp"

namespace qel::test {
namespace {

struct Letters {
  explicit Letters(const Options& o)
      : side(o.side == Side::left ? 'l' : 'R'),
        uplo(o.uplo == Uplo::upper ? 'U' : 'l'),
        trans("NtC"[int(o.op)]),
        diag(o.diag == Diag::unit ? 'u' : 'N') {}
  char side, uplo, trans, diag;
};

#define ENTRIES(p, T)                                                                             \
  void trmm(Side side, Uplo uplo, Op op, Diag diag, int64_t m, int64_t n, T alpha, const T* a,    \
            int64_t lda, T* b, int64_t ldb) {                                                     \
    const Letters o({side, uplo, op, diag});                                                      \
    qel_blas_avx2_x##p##trmm(&o.side, &o.uplo, &o.trans, &o.diag, &m, &n, &alpha, a, &lda, b,     \
                             &ldb);                                                               \
  }                                                                                               \
  void trsm(Side side, Uplo uplo, Op op, Diag diag, int64_t m, int64_t n, T alpha, const T* a,    \
            int64_t lda, T* b, int64_t ldb) {                                                     \
    const Letters o({side, uplo, op, diag});                                                      \
    qel_blas_avx2_x##p##trsm(&o.side, &o.uplo, &o.trans, &o.diag, &m, &n, &alpha, a, &lda, b,     \
                             &ldb);                                                               \
  }
QEL_FOR_SDCZ(ENTRIES)

template <class T>
void call_trmm(Side side, Uplo uplo, Op op, Diag diag, int64_t m, int64_t n, T alpha, const T* a,
               int64_t lda, T* b, int64_t ldb) {
  trmm(side, uplo, op, diag, m, n, alpha, a, lda, b, ldb);
}
template <class T>
void call_trsm(Side side, Uplo uplo, Op op, Diag diag, int64_t m, int64_t n, T alpha, const T* a,
               int64_t lda, T* b, int64_t ldb) {
  trsm(side, uplo, op, diag, m, n, alpha, a, lda, b, ldb);
}

template <class T>
class TriangularOperations : public testing::Test {};
using Precisions = testing::Types<float, double, ComplexFloat, ComplexDouble>;
TYPED_TEST_SUITE(TriangularOperations, Precisions);

TYPED_TEST(TriangularOperations, multiply_and_solve_for_all_options) {
  using T = TypeParam;
  Random random;
  with_all_options([&](const Options& o) {
    for (const auto& [order, lines] :
         {std::pair{1, 1}, {7, 5}, {11, 3}, {13, 25}, {37, 1}, {50, 9}, {91, 11}}) {
      const T alpha = order % 3 ? random.value<T>() : T{1};
      check_multiply<T>(o, order, lines, alpha, call_trmm<T>, random);
      check_solve<T>(o, order, lines, alpha, call_trsm<T>, random);
    }
  });
}

// Beyond the blocks along the triangle and across it.
TYPED_TEST(TriangularOperations, of_large_sizes) {
  using T = TypeParam;
  Random random;
  for (const Side side : {Side::left, Side::right})
    for (const Uplo uplo : {Uplo::upper, Uplo::lower}) {
      const Options o{side, uplo, Op::none, Diag::non_unit};
      check_multiply<T>(o, 277, 5, T{1}, call_trmm<T>, random);
      check_solve<T>(o, 277, 5, T{1}, call_trsm<T>, random);
      check_multiply<T>(o, 50, 405, T{1}, call_trmm<T>, random);
      check_solve<T>(o, 50, 405, T{1}, call_trsm<T>, random);
    }
}

// ---- the blocked loops with blocks of few tiles ----

template <class T, Operation operation>
void run_in_blocks(Side side, Uplo uplo, Op op, Diag diag, int64_t m, int64_t n, T alpha,
                   const T* a, int64_t lda, T* b, int64_t ldb) {
  const int64_t order = side == Side::left ? m : n;
  BlockedCall<T> call({.alpha = alpha,
                       .beta = T{1},
                       .side = code(side),
                       .uplo = code(uplo),
                       .diag = code(diag),
                       .transa = code(op),
                       .op = operation},
                      describe(a, order, order, lda, op, triangle_flag(uplo) | diagonal_flag(diag)),
                      describe(b, m, n, ldb), {});
  gemm_bufs bufs;
  initialize_buffers<T>(&call.a, &call.b, &call.info.blocking, &bufs);
  bufs.mb = tile_rows<T> * (1 + m % 4);
  bufs.nb = tile_columns<T> * (1 + n % 5);
  bufs.kb = side == Side::left ? tile_rows<T> * (1 + n % 3) : tile_columns<T> * (1 + m % 6);
  call.info.driver(&call.op, &call.a, &call.b, &call.c, &bufs, &call.info);
}

TYPED_TEST(TriangularOperations, cross_the_borders_of_small_blocks) {
  using T = TypeParam;
  Random random;
  for (const int32_t mode : {1, 0x10002}) {
    const WithMode with(mode);
    with_all_options([&](const Options& o) {
      for (int turn = 0; turn < 12; ++turn) {
        const int64_t order = random.integer(1, 75), lines = random.integer(1, 40);
        check_multiply<T>(o, order, lines, T{1}, run_in_blocks<T, Operation::trmm>, random);
        check_solve<T>(o, order, lines, T{1}, run_in_blocks<T, Operation::trsm>, random);
      }
    });
  }
}

}  // namespace
}  // namespace qel::test
