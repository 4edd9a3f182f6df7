/*
 * Checks a GEMM that packs op(A) once under a handle and reuses it for later products, driven by a
 * phase argument: create, pack, any number of computes, then destroy. Problem holds the operands,
 * forwards each phase through its call operators, and compares C with plain GEMM. A compute
 * returns 0 when the packed form served it and 1 when it did not, and C must be right in both
 * cases. The later tests repack while other threads compute, and share one handle between teams.
 */
#include "kernel_api/packed_a.hpp"

#include <atomic>
#include <thread>
#include <vector>

#include "kernel_api/level3.hpp"
#include "tests/support/arrays.hpp"
#include "tests/support/call.hpp"
#include "tests/support/core.hpp"

namespace qel::test {
namespace {

using Phase = GemmInternalPhase;

QEL_ROUTINE(gemm, qel_blas_avx2_x, gemm)
QEL_ROUTINE(gemm_internal, qel_blas_avx2_x, gemm_internal)
QEL_ROUTINE(gemm_internal_team, qel_blas_avx2_x, gemm_internal_team)

// alpha * op(A) and B, with the products that plain GEMM gives.
template <class T>
struct Problem {
  char trans;
  int64_t m, n, k, lda;
  T alpha{2}, beta;
  Random random;
  Matrix<T> a, b, before;
  Problem(char trans, int64_t m, int64_t n, int64_t k, T beta)
      : trans(trans),
        m(m),
        n(n),
        k(k),
        lda((trans == 'N' ? m : k) + 2),
        beta(beta),
        a(trans == 'N' ? m : k, trans == 'N' ? k : m, lda, random),
        b(k, n, k, random),
        before(m, n, m, random) {}
  // Row i of op(A) is a stored row for 'N' and a stored column otherwise, hence the step of lda.
  const T* row(int64_t i) const { return a.data() + (trans == 'N' ? i : i * lda); }

  int64_t operator()(Phase phase, void** handle, int64_t first, int64_t rows, Matrix<T>& c) const {
    return gemm_internal<T>(trans, 'N', rows, n, k, alpha, row(first), lda, b.data(), k, beta,
                            c.data() + first, m, phase, handle);
  }
  int64_t operator()(Phase phase, void** handle, int64_t first, int64_t rows, Matrix<T>& c,
                     int64_t team, int64_t teams, int64_t thread, int64_t threads,
                     TeamBarrier* barrier) const {
    return gemm_internal_team<T>(trans, 'N', rows, n, k, alpha, row(first), lda, b.data(), k, beta,
                                 c.data() + first, m, phase, handle, team, teams, team, teams,
                                 thread, threads, barrier);
  }

  void expect_product(const Matrix<T>& c, int64_t first, int64_t rows) const {
    Matrix<T> want = before;
    gemm<T>(trans, 'N', m, n, k, alpha, a.data(), lda, b.data(), k, beta, want.data(), m);
    for (int64_t j = 0; j < n; ++j)
      for (int64_t i = 0; i < m; ++i) {
        const bool inside = first <= i && i < first + rows;
        const T gap = c(i, j) - (inside ? want : before)(i, j);
        // Rows outside the block must equal their old values exactly. Inside, the allowance grows
        // with the number of terms: for doubles and k = 50 it is 400 epsilon, about 9e-14.
        const auto limit = inside ? 8 * k * std::numeric_limits<Real<T>>::epsilon() : 0;
        if constexpr (Complex<T>)
          ASSERT_LE(std::hypot(gap.re, gap.im), limit) << i << ',' << j << " of " << first;
        else
          ASSERT_LE(std::abs(gap), limit) << i << ',' << j << " of " << first;
      }
  }
};

template <class T>
class PackedA : public testing::Test {};
TYPED_TEST_SUITE(PackedA, Precisions);

TYPED_TEST(PackedA, serves_the_blocks_of_rows_that_are_whole_panels) {
  using T = TypeParam;
  for (const char trans : {'N', 'C'}) {
    const Problem<T> x(trans, 67, 101, 50, trans == 'N' ? T{} : T{3});
    Matrix<T> c = x.before;
    void* handle;
    ASSERT_EQ(x(Phase::create, &handle, 0, 67, c), 0);
    EXPECT_EQ(x(Phase::compute, &handle, 0, 67, c), 1);  // nothing packed yet
    x.expect_product(c, 0, 67);
    ASSERT_EQ(x(Phase::pack, &handle, 0, 67, c), 0);
    // 24 rows for floats, 12 for doubles and single complex, 6 for double complex.
    const int64_t tile = 96 / sizeof(T);
    // A block is served if it starts at a multiple of tile and ends at another or at the last row.
    // One that starts at row 1, or stops after 5 rows, returns 1.
    struct {
      int64_t first, rows;
      int status;
    } const blocks[] = {{0, 67, 0},   {0, tile, 0}, {tile, 67 - tile, 0}, {tile, tile, 0},
                        {1, tile, 1}, {0, 5, 1},    {tile, 5, 1}};
    for (const auto [first, rows, status] : blocks) {
      c = x.before;
      EXPECT_EQ(x(Phase::compute, &handle, first, rows, c), status) << first << '+' << rows;
      x.expect_product(c, first, rows);
    }
    // Invalidating drops the packed form but keeps the handle, so the next compute returns 1 and
    // the handle can still be destroyed.
    EXPECT_EQ(x(Phase::invalidate, &handle, 0, 67, c), 0);
    c = x.before;
    EXPECT_EQ(x(Phase::compute, &handle, 0, 67, c), 1);
    x.expect_product(c, 0, 67);
    EXPECT_EQ(x(Phase::destroy, &handle, 0, 67, c), 0);
    EXPECT_EQ(x(Phase::destroy, &handle, 0, 67, c), 1);
    EXPECT_EQ(qel_core_live_blocks(), 0);
  }
}

TEST(PackedA, refuses_more_than_it_was_made_for_and_gets_by_without_memory) {
  const Problem<double> small('N', 20, 5, 10, 1), large('N', 40, 5, 10, 1);
  Matrix<double> c = small.before, d = large.before;
  // Starts out non-null, so the test can see that a failed create clears it.
  void* handle = &c;
  {
    const RefuseAllocation second(2);
    EXPECT_EQ(small(Phase::create, &handle, 0, 20, c), 1);
    EXPECT_EQ(handle, nullptr);
  }
  ASSERT_EQ(small(Phase::create, &handle, 0, 20, c), 0);
  // A handle made for 20 rows refuses 40 and stays usable, as the next pack shows.
  EXPECT_EQ(large(Phase::pack, &handle, 0, 40, d), 1);
  ASSERT_EQ(small(Phase::pack, &handle, 0, 20, c), 0);
  {
    // When memory is refused, compute reports 1 but must still deliver the product.
    const RefuseAllocation first(1);
    EXPECT_EQ(small(Phase::compute, &handle, 0, 20, c), 1);
    small.expect_product(c, 0, 20);
  }
  EXPECT_EQ(small(static_cast<Phase>(5), &handle, 0, 20, c), 1);
  small(Phase::destroy, &handle, 0, 20, c);
  EXPECT_EQ(small(Phase::compute, nullptr, 0, 0, c), 1);
}

TEST(PackedA, may_be_packed_again_while_others_compute) {
  const Problem<double> x('T', 50, 20, 30, 0), other('T', 50, 20, 29, 0);
  Matrix<double> c = x.before;
  void* handle;
  ASSERT_EQ(x(Phase::create, &handle, 0, 50, c), 0);
  std::vector<std::thread> threads;
  std::atomic<int> busy = 3;
  for (int t = 0; t < 3; ++t)
    threads.emplace_back([&] {
      for (int i = 0; i < 300; ++i) {
        Matrix<double> mine = x.before;
        // The status is ignored, because it depends on what the main thread last did to the
        // handle; the product must be right either way.
        x(Phase::compute, &handle, 0, 50, mine);
        x.expect_product(mine, 0, 50);
      }
      --busy;
    });
  // Alternates between problems of 30 and 29 terms, with an invalidation at every third step,
  // until the workers finish. A failed assertion returns only from expect_product, so each worker
  // still lowers busy and this loop ends.
  for (int i = 0; busy > 0; ++i)
    (i % 2 ? x : other)(i % 3 ? Phase::pack : Phase::invalidate, &handle, 0, 50, c);
  for (std::thread& thread : threads) thread.join();
  // Only after the joins, since the workers use the handle until then.
  x(Phase::destroy, &handle, 0, 50, c);
}

TYPED_TEST(PackedA, is_shared_by_the_threads_of_a_team) {
  using T = TypeParam;
  const int64_t teams = 2;
  for (const int64_t threads : {1, 3, 4})
    for (const int64_t m : {2, 61}) {
      const Problem<T> x('N', m, 210, 12, T{3});
      Matrix<T> c[teams] = {x.before, x.before};
      TeamBarrier barriers[teams] = {};
      void* handle = nullptr;
      ASSERT_EQ(x(Phase::create, &handle, 0, m, c[0], 0, teams, 0, threads, barriers), 0);
      // The second team's create on the same handle succeeds too, and the single destroy below is
      // enough for both.
      EXPECT_EQ(x(Phase::create, &handle, 0, m, c[0], 1, teams, 0, threads, barriers), 0);
      std::vector<std::thread> all;
      for (int64_t team = 0; team < teams; ++team)
        for (int64_t thread = 0; thread < threads; ++thread)
          all.emplace_back([&, team, thread] {
            const auto phase = [&](Phase phase) {
              return x(phase, &handle, 0, m, c[team], team, teams, thread, threads,
                       &barriers[team]);
            };
            // Only team 1 packs, so its computes return 0 and those of team 0 return 1, which is
            // what !team says. Each thread takes part in both phases through the barrier of its
            // own team.
            if (team) {  // the other one has to do without
              EXPECT_EQ(phase(Phase::pack), 0);
            }
            EXPECT_EQ(phase(Phase::compute), !team);
          });
      for (std::thread& thread : all) thread.join();
      for (const Matrix<T>& result : c) x.expect_product(result, 0, m);
      // Equal counts mean that no thread is still held at the barrier.
      EXPECT_EQ(barriers[1].arrived, barriers[1].released);
      EXPECT_EQ(x(Phase::query, &handle, 0, m, c[0], 0, teams, 1, threads, barriers), 0);
      EXPECT_EQ(x(Phase::destroy, &handle, 0, m, c[0], 0, teams, 0, threads, barriers), 0);
      EXPECT_EQ(qel_core_live_blocks(), 0);
    }
}

}  // namespace
}  // namespace qel::test
