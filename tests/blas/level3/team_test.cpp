// How threads share the work of one call.

#include "blas/level3/kept/team.hpp"

#include <gtest/gtest.h>

namespace qel::test {
namespace {

// Walks the shares in thread order: each must begin where the last one ended, hold about a
// threads-th of the triangle and together cover n columns. A thread number outside the team gets
// nothing.
TEST(PartitionTriangle, shares_join_and_are_about_equal) {
  for (const Uplo uplo : {Uplo::upper, Uplo::lower})
    for (int64_t n : {0, 1, 5, 100, 3001})
      for (int64_t threads : {1, 2, 3, 8}) {
        int64_t end = 0;
        for (int64_t thread = 0; thread < threads; ++thread) {
          const auto [first, count] = partition_triangle(thread, threads, n, uplo);
          EXPECT_EQ(first, end);
          end = first + count;
          const auto below = [](int64_t columns) { return columns * (columns + 1) / 2; };
          // An upper column j holds j + 1 elements, a lower one n - j. For n = 5, lower, columns 0
          // and 1 hold below(5) - below(3) = 15 - 6 = 9, which is 5 + 4.
          const int64_t area =
              uplo == Uplo::upper ? below(end) - below(first) : below(n - first) - below(n - end);
          EXPECT_NEAR(area, below(n) / threads, 2 * n) << n << ' ' << threads << ' ' << thread;
        }
        EXPECT_EQ(end, n);
        EXPECT_EQ(partition_triangle(threads, threads, n, uplo).count, 0);
        EXPECT_EQ(partition_triangle(-1, threads, n, uplo).count, 0);
      }
}

}  // namespace
}  // namespace qel::test
