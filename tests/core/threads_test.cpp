// The core library shows none of these names, so the test has a copy of its own.
#include "core/threads.cpp"

#include <gtest/gtest.h>

#include <barrier>

namespace qel::test {
namespace {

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

}  // namespace
}  // namespace qel::test
