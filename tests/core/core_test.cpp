// What the kernels rely on in the core library.

#include "tests/support/core.hpp"

#include <gtest/gtest.h>
#include <sched.h>
#include <sys/resource.h>
#include <sys/wait.h>

#include <atomic>
#include <fstream>
#include <thread>
#include <vector>

#include "core_api/jit.hpp"
#include "core_api/memory.hpp"
#include "core_api/mode.hpp"
#include "core_api/sync.hpp"
#include "core_api/threads.hpp"
#include "kernel_api/dft.hpp"

namespace qel::test {
namespace {

TEST(Memory, is_aligned_or_refused) {
  const int64_t before = qel_core_live_blocks();
  const struct {
    size_t bytes, alignment;
    bool granted;
  } cases[] = {{0, 64, false},
               {1, 32, true},
               {100, 4096, true},
               {100, 4 << 20, true},
#ifndef __SANITIZE_ADDRESS__  // which ends the process
               {~size_t{0} - 500, 64, false},
#endif
               {~size_t{0} - 5, 64, false}};
  for (const auto& c : cases) {
    void* block = qel_serv_allocate(c.bytes, c.alignment);
    EXPECT_EQ(block != nullptr, c.granted) << c.bytes;
    EXPECT_EQ(reinterpret_cast<uintptr_t>(block) % c.alignment, 0u);
    qel_serv_deallocate(block);
  }
  EXPECT_EQ(qel_core_live_blocks(), before);
}

#ifndef __SANITIZE_ADDRESS__  // which never gives an address twice
// Large blocks are kept for the next call, up to a limit, and given back when memory runs out.
TEST(Memory, keeps_no_more_than_it_should) {
  constexpr size_t size = 40 << 20;
  const auto mapped = [] {
    size_t pages = 0;
    std::ifstream("/proc/self/statm") >> pages;
    return pages * 4096;
  };
  const size_t before = mapped();
  void* blocks[4];
  for (void*& block : blocks) block = qel_serv_allocate(&block == blocks ? 2 * size : size, 64);
  for (void* block : blocks) qel_serv_deallocate(block);
  const size_t kept = mapped() - before;
  EXPECT_LE(kept, size_t{64} << 20);

  rlimit unlimited;
  getrlimit(RLIMIT_AS, &unlimited);
  const rlimit tight{before + size + size / 2, unlimited.rlim_max};
  setrlimit(RLIMIT_AS, &tight);
  void* const block = qel_serv_allocate(size + size / 4, 64);
  void* const too_large = qel_serv_allocate(size, 64);
  setrlimit(RLIMIT_AS, &unlimited);
  EXPECT_TRUE(block);
  EXPECT_FALSE(too_large);
  qel_serv_deallocate(block);
}
#endif

TEST(Memory, refuses_the_nth_allocation_on_request) {
  const auto granted = [] {
    std::string pattern;
    for (int i = 0; i < 4; ++i) {
      void* block = qel_serv_malloc(8, 64);
      pattern += block ? '+' : '-';
      qel_serv_free(block);
    }
    return pattern;
  };
  EXPECT_EQ((RefuseAllocation(2), granted()), "+-++");
  EXPECT_EQ((RefuseAllocation(3, true), granted()), "++--");
  EXPECT_EQ(granted(), "++++");
  EXPECT_NE(warnings_of([] {
              EXPECT_EQ(qel_serv_check_ptr_and_warn(nullptr, "DGEMM"), 1);
            }).find("DGEMM"),
            std::string::npos);
}

// Whether the work succeeds in the child of a fork, within ten seconds.
template <class Work>
bool in_child(Work work) {
  const pid_t child = fork();
  if (!child) {
    alarm(10);
    _exit(work() ? 0 : 1);
  }
  int status = -1;
  waitpid(child, &status, 0);
  return status == 0;
}

// So that all of them have to be there.
int32_t wait_for_all(int64_t, int64_t n, void* arrived) {
  auto& count = *static_cast<std::atomic<int64_t>*>(arrived);
  for (++count; count < n;) std::this_thread::yield();
  return 0;
}
bool run_together() {
  std::atomic<int64_t> arrived = 0;
  return qel_serv_run_threads(4, wait_for_all, &arrived) == 0;
}

// The other threads of the parent are not there, even if one of them was busy with a lock.
TEST(Child, computes_like_its_parent) {
  EXPECT_TRUE(run_together());
#ifndef __SANITIZE_ADDRESS__  // whose own lock a child may find held
  const std::jthread busy([](std::stop_token stop) {
    while (!stop.stop_requested()) qel_serv_deallocate(qel_serv_allocate(1 << 20, 64));
  });
#endif
  for (int i = 0; i < 30; ++i)
    ASSERT_TRUE(in_child([] {
      void* const block = qel_serv_allocate(1 << 20, 64);
      qel_serv_deallocate(block);
      return block && run_together();
    }));
}

#ifndef __SANITIZE_ADDRESS__
// Where another thread of the parent is about to find its way from library to library.
TEST(Child, comes_while_others_call_for_the_first_time) {
  const auto call = [] {
    char version[8];
    return qel_dft_avx2_dfti_get_version_string(version, sizeof version) == 0;
  };
  for (int i = 0; i < 100; ++i)
    ASSERT_TRUE(in_child([&] {
      std::atomic<bool> begins = false;
      std::jthread other([&] { begins = true, call(); });
      while (!begins) continue;
      for (int wait = 0; wait < 20 * i; ++wait) __builtin_ia32_pause();
      return in_child(call);
    }));
}
#endif

TEST(Child, uses_the_processors_that_it_may) {
  EXPECT_GE(qel_serv_max_threads(), 1);
  EXPECT_TRUE(in_child([] {
    cpu_set_t one;
    CPU_ZERO(&one);
    CPU_SET(sched_getcpu(), &one);
    return sched_setaffinity(0, sizeof one, &one) == 0 && qel_serv_max_threads() == 1;
  }));
}

// Within a call that is at work, too: a solver keeps the number for later ones.
TEST(Solver, may_use_all_threads) {
  const WithThreads threads(7);
  const auto worker = [](int64_t, int64_t, void*) {
    int64_t count = 0, status = 5;
    qel_pdepl_pl_get_max_thread(&count, &status);
    EXPECT_EQ(count, 7);
    return static_cast<int32_t>(status);
  };
  EXPECT_EQ(qel_serv_run_threads(1, worker, nullptr), 0);
}

TEST(Mode, answers_both_queries_from_one_word) {
  const struct {
    int32_t mode, normal, strict;
  } cases[] = {{core::normal, 1, 0}, {core::reproducible, 0, 0}, {core::strict, 0, 1}};
  for (const auto& c : cases) {
    const WithMode mode(c.mode);
    EXPECT_EQ(qel_serv_cbwr_get(1) == 1, c.normal == 1);
    EXPECT_EQ(qel_serv_cbwr_get(-1) >> 16 & 1, c.strict);
  }
}

TEST(Lock, lets_one_thread_in) {
  int32_t word = 0;
  int64_t count = 0;
  std::vector<std::jthread> threads;
  for (int t = 0; t < 8; ++t)
    threads.emplace_back([&] {
      for (int i = 0; i < 10000; ++i) {
        core::qel_serv_lock(&word);
        ++count;
        core::qel_serv_unlock(&word);
      }
    });
  threads.clear();
  EXPECT_EQ(count, 80000);
}

// The entry sees the exchanged problem for row-major calls; only a and b are left for it to
// exchange.
TEST(GeneratedKernel, keeps_the_call_for_its_entry) {
  const double alpha = 2, beta = 3;
  JitGemmHandle<double>* handle;
  const auto entry = [](JitGemmHandle<double>*, const double*, const double*, double*) {};
  for (const char layout : {'C', 'R'}) {
    ASSERT_EQ(qel_blas_jit_dgemm_generate_internal(&handle, layout, 'N', 'T', 5, 6, 7, &alpha, 10,
                                                   11, &beta, 12, 1, entry),
              0);
    const bool row = layout == 'R';
    EXPECT_EQ(handle->tag, 202u);
    EXPECT_EQ(handle->m, row ? 6 : 5);
    EXPECT_EQ(handle->lda, row ? 11 : 10);
    EXPECT_EQ(handle->transa, row ? 'T' : 'N');
    EXPECT_EQ(handle->ldc, 12);
    handle->routines->destroy(handle, 1);
  }
  const RefuseAllocation refuse(1);
  EXPECT_EQ(qel_blas_jit_dgemm_generate_internal(&handle, 'C', 'N', 'T', 5, 6, 7, &alpha, 10, 11,
                                                 &beta, 12, 1, entry),
            2);
  EXPECT_EQ(handle, nullptr);
}

}  // namespace
}  // namespace qel::test
