// The core library shows none of these names, so the test has a copy of its own.
#include "core/threads.cpp"

#include <gtest/gtest.h>

#include <array>
#include <barrier>

#include "tests/support/refusal.hpp"

namespace qel::test {
namespace {

// Plain counters are enough because each index belongs to one call and run returns after the last;
// with n = 0 nothing may be called.
TEST(Threads, run_every_task_once) {
  for (int32_t count : {0, 1, 3, 20}) {
    qel_core_set_threads(count);
    for (int64_t n : {0, 1, 2, 7, 1000}) {
      std::vector<int> calls(n);
      threads::run(n, [&](int64_t i) { ++calls[i]; });
      EXPECT_EQ(calls, std::vector<int>(n, 1)) << n << " by " << count;
    }
  }
  qel_core_set_threads(0);
}

// Teams that wait for each other finish only when all of their members run, here within every
// member of another team and from several callers.
TEST(Threads, run_together_wherever_they_are_called) {
  std::atomic<int> passed{0};
  const auto team = [&](int64_t n, const threads::Task& task) {
    // The first wait would hang if members ran one after another. The second keeps them all
    // occupied until the inner teams are done. The gate lies on this stack, so no member may
    // outlive the call.
    std::barrier gate(n);
    EXPECT_TRUE(threads::run_together(n, [&](int64_t i) {
      gate.arrive_and_wait();
      task(i);
      gate.arrive_and_wait();
    }));
  };
  team(11,
       [&](int64_t) { team(3, [&](int64_t) { threads::run(5, [&](int64_t) { ++passed; }); }); });
  EXPECT_EQ(passed, 11 * 3 * 5);
}

TEST(Threads, are_shared_among_calls) {
  const auto expect_for_another = [](int32_t n) {
    std::thread([=] { EXPECT_EQ(qel_serv_max_threads(), n); }).join();
  };
  qel_core_set_threads(1000);
  expect_for_another(1000);
  for (const int64_t members : {1, 3})
    EXPECT_TRUE(threads::run_together(members, [&](int64_t i) {
      // A fresh thread asks while the team is still at work: two callers share 1000, so 500 are
      // left for it, whatever the team's size.
      if (i == 0) expect_for_another(500);
    }));
  expect_for_another(1000);
  qel_core_set_threads(0);
}

TEST(Threads, go_where_the_process_may_whoever_calls_first) {
  cpu_set_t all;
  sched_getaffinity(getpid(), sizeof all, &all);
  // On Linux a new thread inherits the affinity of its creator, so threads made for this bound
  // caller would stay on one processor unless the library widens their set.
  std::thread([] {
    cpu_set_t one;
    CPU_ZERO(&one);
    CPU_SET(sched_getcpu(), &one);
    sched_setaffinity(0, sizeof one, &one);
    EXPECT_TRUE(threads::run_together(50, [](int64_t) {}));
  }).join();
  std::atomic<int> bound{0};
  EXPECT_TRUE(threads::run_together(50, [&](int64_t) {
    cpu_set_t own;
    sched_getaffinity(0, sizeof own, &own);
    bound += !CPU_EQUAL(&own, &all);
  }));
  EXPECT_EQ(bound, 0);
}

// Whether halves of the smallest number are flushed to zero is the caller's choice, and all hear of
// an exception.
TEST(Threads, compute_as_their_caller_does) {
  const auto compute = [](unsigned mode) {
    _mm_setcsr(mode);
    std::atomic<int> zeros{0};
    EXPECT_TRUE(threads::run_together(20, [&](int64_t i) {
      // Volatile keeps the divisions at run time. Half of the smallest normal number is subnormal:
      // flushed, it counts in all 20 members, otherwise in none.
      volatile double x = std::numeric_limits<double>::min(), zero = 0;
      x = x / 2;
      zeros += x == 0;
      if (i == 13) x = zero / zero;
    }));
    EXPECT_TRUE(_mm_getcsr() & _MM_EXCEPT_INVALID);
    return zeros.load();
  };
  // Old exception flags are cleared, so that the invalid one can only come from member 13.
  const unsigned usual = _mm_getcsr() & ~(_MM_EXCEPT_MASK | _MM_FLUSH_ZERO_MASK);
  std::thread([&] { EXPECT_EQ(compute(usual | _MM_FLUSH_ZERO_ON), 20); }).join();
  EXPECT_EQ(compute(usual), 0);
}

#ifndef __SANITIZE_ADDRESS__
TEST(Threads, need_no_memory_but_for_new_ones) {
  qel_core_set_threads(1000);
  std::atomic<int> calls{0};
  // The array makes the closure larger than small-object storage usually is, so a copy into a
  // type-erased function would ask for memory.
  const auto task = [&, more_than_two_pointers = std::array<int64_t, 4>()](int64_t) { ++calls; };
  refuses_memory = true;
  threads::run(1000, task);
  const bool together = threads::run_together(1000, task);
  refuses_memory = false;
  EXPECT_FALSE(together);
  // Exactly 1000 also shows that the refused team ran none of its members.
  EXPECT_EQ(calls, 1000);
  qel_core_set_threads(0);
}

TEST(Threads, share_the_work_when_there_are_no_more) {
  // This team leaves threads behind that can help once no new ones can be made.
  EXPECT_TRUE(threads::run_together(3, [](int64_t) {}));
  qel_core_set_threads(1000);
  std::atomic<int> helped{0};
  const auto caller = std::this_thread::get_id();
  refuses_memory = true;
  threads::run(1000, [&](int64_t) {
    helped += std::this_thread::get_id() != caller;
    // The pause gives a helper time to take a task before the caller has done them all.
    usleep(100);
  });
  refuses_memory = false;
  EXPECT_GT(helped, 0);
  qel_core_set_threads(0);
}
#endif

}  // namespace
}  // namespace qel::test
