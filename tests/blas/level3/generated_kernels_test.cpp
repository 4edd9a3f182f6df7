/*
 * Makes small gemm kernels at run time, runs them and compares their results with those of other
 * ways to the same product. The first tests own a handle from its creation to its destruction. The
 * later ones use an entry point that keeps its kernels in a hash table, whose buckets are linked
 * lists. Kernels stay there between tests, so the last test, which fills the cache, has to run
 * after those that expect new ones. The core library's source is included so that its locks can be
 * called beside those of the kernel library.
 */
#include <array>
#include <vector>

#include "core/threads.cpp"  // the core library shows none of its names
#include "core_api/jit.hpp"
#include "kernel_api/jit.hpp"
#include "kernel_api/level3.hpp"
#include "tests/blas/level3/product.hpp"
#include "tests/support/call.hpp"
#include "tests/support/core.hpp"

namespace qel::test {
namespace {

QEL_ROUTINE(create, qel_blas_avx2_qel_jit_create_, gemm)
QEL_ROUTINE(create_in, qel_blas_avx2_jit_create_x, gemm)
QEL_ROUTINE(get, qel_blas_avx2_qel_jit_get_, gemm_ptr)
QEL_ROUTINE(cached, qel_blas_avx2_qel_, gemm_jit)
QEL_ROUTINE(gemm, qel_blas_avx2_x, gemm)

template <class T>
class GeneratedKernel : public testing::Test {};
TYPED_TEST_SUITE(GeneratedKernel, Precisions);

// A row-major matrix is the transpose of a column-major one.
template <class T>
Matrix<T> transposed(const Matrix<T>& x) {
  Matrix<T> y(x.cols, x.rows, x.cols);
  for (int64_t j = 0; j < x.cols; ++j)
    for (int64_t i = 0; i < x.rows; ++i) y(j, i) = x(i, j);
  return y;
}

TYPED_TEST(GeneratedKernel, computes_its_product_in_both_layouts) {
  using T = TypeParam;
  Random random;
  for (const auto& [m, n, k] : {std::array<int64_t, 3>{5, 7, 3}, {4, 1, 4}, {6, 1, 3}, {1, 1, 1}})
    for (const char* trans : {"NN", "TN", "NT", "CN"})
      for (const bool is_plain : {true, false}) {
        const T alpha = is_plain ? T{1} : random.value<T>(), beta = is_plain ? T{} : T{2};
        const Operand<T> a(trans[0], m, k, random), b(trans[1], k, n, random);
        Matrix<T> c(m, n, m);
        if (!is_plain) random.fill(c);
        const Matrix<T> before = c;

        // Each handle is used once and destroyed, so every creation needs a call of this. A failed
        // assertion leaves only the lambda, and the test goes on.
        const auto expect = [&](JitGemmHandle<T>* handle, const T* pa, const T* pb, T* pc) {
          ASSERT_NE(handle, nullptr);
          get<T>(handle)(handle, pa, pb, pc);
          EXPECT_EQ(qel_blas_avx2_qel_jit_destroy(handle), 0);
        };
        const auto compare = [&] {
          for (int64_t j = 0; j < n; ++j)
            for (int64_t i = 0; i < m; ++i) expect_product(a, b, k, alpha, beta, before, c, i, j);
        };

        JitGemmHandle<T>* handle = nullptr;
        EXPECT_EQ(
            create<T>(&handle, trans[0], trans[1], m, n, k, alpha, a.ld(), b.ld(), beta, c.ld), 0);
        expect(handle, a.data(), b.data(), c.data());
        compare();

        // The stored arrays are turned around, not op(A) or op(B), so the transposition letters
        // keep their meaning.
        const Matrix<T> ra = transposed(a.stored), rb = transposed(b.stored);
        // create has no argument for the layout. The first letter carries it instead, with O, U
        // and V as the row-major forms of N, T and C, while the second letter stays as it is.
        const char row_major = trans[0] == 'N' ? 'O' : trans[0] == 'T' ? 'U' : 'V';
        for (const bool apart : {false, true}) {
          // Each round starts from the old C again, since the kernel may add to it. The result is
          // turned back into c, which compare reads.
          Matrix<T> rc = transposed(before);
          if (apart)
            create_in<T>(&handle, 'r', trans[0], trans[1], m, n, k, alpha, ra.ld, rb.ld, beta,
                         rc.ld);
          else
            create<T>(&handle, row_major, trans[1], m, n, k, alpha, ra.ld, rb.ld, beta, rc.ld);
          expect(handle, ra.data(), rb.data(), rc.data());
          c = transposed(rc);
          compare();
        }
      }
}

TEST(GeneratedKernels, are_destroyed_once_and_only_if_they_are_some) {
  const int64_t before = qel_core_live_blocks();
  JitGemmHandle<double>* handle;
  call(qel_blas_avx2_qel_jit_create_dgemm, &handle, 'N', 'N', 2, 2, 2, 1.0, 2, 2, 0.0, 2);
  const uint32_t tag = handle->tag;
  // destroy recognizes a handle by its tag. With another one it returns 2 and leaves the handle
  // intact, so the true tag can be put back and the handle destroyed properly.
  for (const uint32_t other : {200u, 205u}) {
    handle->tag = other;
    EXPECT_EQ(qel_blas_avx2_qel_jit_destroy(handle), 2);
  }
  handle->tag = tag;
  EXPECT_EQ(qel_blas_avx2_qel_jit_destroy(handle), 0);
  // A null handle is accepted as nothing to do, and asking for its kernel yields null.
  EXPECT_EQ(qel_blas_avx2_qel_jit_destroy(nullptr), 0);
  EXPECT_EQ(qel_blas_avx2_qel_jit_get_dgemm_ptr(nullptr), nullptr);
  EXPECT_EQ(qel_core_live_blocks(), before);

  const RefuseAllocation refuse(1);
  EXPECT_EQ(call(qel_blas_avx2_qel_jit_create_dgemm, &handle, 'N', 'N', 2, 2, 2, 1.0, 2, 2, 0.0, 2),
            2);
}

// ---- the cache; kernels stay in it, so each test has sizes of its own ----

// One product through the cache and beside it.
template <class T>
void expect_cached(char transa, int64_t m, int64_t n, int64_t k, T alpha, T beta) {
  Random random;
  // Clearing this bit turns a small letter into its capital, 'n' into 'N', while the calls below
  // still get the letter as given.
  const Operand<T> a(transa & ~0x20, m, k, random), b('N', k, n, random);
  Matrix<T> got(m, n, m), want = got;
  random.fill(got);
  want = got;
  for (const auto& [entry, c] : {std::pair{cached<T>, &got}, {gemm<T>, &want}})
    entry(transa, 'N', m, n, k, alpha, a.data(), a.ld(), b.data(), b.ld(), beta, c->data(), m);
  EXPECT_TRUE(got.all == want.all) << m << ' ' << n << ' ' << k;
}

TYPED_TEST(GeneratedKernel, is_cached_for_equal_problems) {
  using T = TypeParam;
  // Counts the kernels added by some work as a difference, because earlier tests have left theirs
  // in the cache.
  const auto made_by = [](auto work) {
    const int64_t before = qel__blas_get_total_jits();
    work();
    return qel__blas_get_total_jits() - before;
  };
  const auto run = [&](char transa, int64_t m, T alpha, T beta) {
    return made_by([&] { expect_cached(transa, m, 3, 5, alpha, beta); });
  };
  EXPECT_EQ(run('N', 4, T{2}, T{}), 1);
  // Neither the case of a letter nor the sign of a zero beta makes a new problem.
  EXPECT_EQ(run('n', 4, T{2}, -T{}), 0);
  EXPECT_EQ(run('T', 4, T{2}, T{}), 1);
  EXPECT_EQ(run('N', 4, T{2}, T{1}), 1);
  EXPECT_EQ(run('N', 4, T{3}, T{1}), 1);
  // A NaN is not even equal to itself, so a kernel kept for it could not be found again by
  // comparing. The product is computed without one.
  EXPECT_EQ(run('N', 4, poison<T>(), T{1}), 0);
  for (const int64_t refused : {1, 2}) {  // the handle, the entry
    const std::string warnings = warnings_of([&] {
      const int64_t before = qel_core_live_blocks();
      const RefuseAllocation refuse(refused);
      EXPECT_EQ(run('N', 6, T{1}, T{}), 0);
      // If the entry is refused, the handle made before it must be released again.
      EXPECT_EQ(qel_core_live_blocks(), before);
    });
    EXPECT_EQ(warnings.find("GEMM") != std::string::npos, refused == 2);
  }
  // The failed attempts left no trace in the cache, so the same problem now gets its kernel.
  EXPECT_EQ(run('N', 6, T{1}, T{}), 1);
}

// Both libraries count buckets alike: (h + h / 2048) % 4096, where h = 256 * k + 16 * n + m.
TEST(Cache, keeps_an_entry_in_the_bucket_of_its_problem) {
  expect_cached('T', 9, 3, 40, 2.0, 0.5);
  JitCacheEntry* entry;
  // For these sizes h = 256 * 40 + 16 * 3 + 9 = 10297. Adding 10297 / 2048 = 5 gives 10302, and
  // the remainder by 4096 is 2110.
  qel__blas_read_with_lock_jit_hashtable(&entry, 2110);
  ASSERT_TRUE(entry);
  EXPECT_EQ(entry->key, (1u << 24) + (2 << 14) + 2110);
  // Both operands are stored with 40 rows and a leading dimension three larger, whereas C is
  // packed tightly.
  EXPECT_EQ((std::array{entry->m, entry->n, entry->k, entry->lda, entry->ldb, entry->ldc}),
            (std::array<int64_t, 6>{9, 3, 40, 43, 43, 9}));
}

TEST(Cache, serves_many_threads_at_once) {
  const int64_t before = qel__blas_get_total_jits();
  constexpr int64_t problems = 24;
  ASSERT_TRUE(threads::run_together(8, [](int64_t thread) {
    for (int64_t round = 0; round < 40 * problems; ++round) {
      // All threads begin with the same problem and so compete to make its kernel. They then drift
      // apart: thread 1 gains one problem on thread 0 every 24 rounds.
      const int64_t i = (round + thread * round / problems) % problems;
      // Equal sums of 16 * n and m share a bucket.
      if (i % 2)
        expect_cached(i % 4 > 1 ? 'T' : 'N', 17 + i / 4 % 2 * 16, 9 - i / 4 % 2, 2, 1.0, i / 8.0);
      else
        expect_cached(i % 4 > 1 ? 'T' : 'N', 7, 3 + i / 4, 2, 1.0f, 0.0f);
    }
  }));
  // Two threads that miss the same kernel at once must still add only one.
  EXPECT_EQ(qel__blas_get_total_jits() - before, problems);
}

// Both libraries have these names, and either may unlock what the other has locked.
TEST(Cache, is_changed_by_one_thread_at_a_time) {
  constexpr int64_t bucket = 4095, callers = 4, each = 10000;
  JitCacheEntry* before;
  qel__blas_read_with_lock_jit_hashtable(&before, bucket);
  // These entries belong to the test but get linked into the real table, so they must be out of it
  // again before the vector is destroyed.
  std::vector<JitCacheEntry> entries(callers * each);
  int64_t count = 0;
  ASSERT_TRUE(threads::run_together(callers, [&](int64_t thread) {
    for (int64_t i = thread * each; i < (thread + 1) * each; ++i) {
      qel__blas_write_lock_jit_hashtable(bucket);
      qel__blas_read_no_lock_jit_hashtable(&entries[i].next, bucket);
      qel__blas_write_jit_hashtable(&entries[i], bucket);
      // The key is set after the entry has become the first of its list, while the lock is still
      // held. A reader let in too early could find it unset.
      entries[i].key = 1;
      i % 2 ? qel__blas_write_unlock_jit_hashtable(bucket)
            : core::qel__blas_write_unlock_jit_hashtable(bucket);

      JitCacheEntry* first;
      qel__blas_read_lock_jit_hashtable(bucket);
      qel__blas_read_no_lock_jit_hashtable(&first, bucket);
      EXPECT_EQ(first->key, 1u);
      i % 2 ? qel__blas_read_unlock_jit_hashtable(bucket)
            : core::qel__blas_read_unlock_jit_hashtable(bucket);

      qel__blas_lock_total_jits();
      // This is an ordinary variable, so only the lock keeps increments from getting lost.
      ++count;
      i % 2 ? qel__blas_unlock_total_jits() : core::qel__blas_unlock_total_jits();
    }
  }));
  EXPECT_EQ(count, callers * each);
  JitCacheEntry* entry;
  core::qel__blas_read_with_lock_jit_hashtable(&entry, bucket);
  // Walks back over all 40000 entries. If two writers had overlapped, an entry would be missing
  // and the old head would come too early.
  for (; count > 0 && entry != before; --count) entry = entry->next;
  EXPECT_EQ(count, 0);
  EXPECT_EQ(entry, before);
  // Restores the old list while the entries still exist.
  qel__blas_write_jit_hashtable(before, bucket);
}

TEST(Cache, takes_no_more_than_4096_kernels) {
  // Every alpha is a problem of its own, and together they exceed the limit. Products that no
  // longer get a kernel must still be right, which expect_cached checks.
  for (int64_t i = 0; i < 4200; ++i) expect_cached('N', 1, 2, 1, 1.0 + i, 0.0);
  EXPECT_EQ(qel__blas_get_total_jits(), 4096);
}

}  // namespace
}  // namespace qel::test
