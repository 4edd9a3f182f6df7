#pragma once

// The threads of one call.

#include <algorithm>
#include <atomic>

#include "core_api/sync.hpp"

namespace qel::dft {

class Barrier {
 public:
  explicit Barrier(int32_t members) : members_(members) {}
  void wait() {
    const int32_t round = round_.load(std::memory_order_relaxed);
    if (arrived_.fetch_add(1, std::memory_order_acq_rel) == members_ - 1) {
      arrived_.store(0, std::memory_order_relaxed);
      round_.store(round + 1);  // in the one order of all: see qel_serv_unlock
      return round_.notify_all();
    }
    core::await_change(round_, round);
  }

 private:
  const int32_t members_;
  std::atomic<int32_t> arrived_{0}, round_{0};
};

struct Range {
  int64_t begin, end;
};

struct Member {
  int64_t index, count;
  Barrier* barrier;

  // This member's part of `count` things, which go in whole units.
  Range share(int64_t things, int64_t unit) const {
    const int64_t units = (things + unit - 1) / unit;
    return {units * index / count * unit, std::min(units * (index + 1) / count * unit, things)};
  }
};

}  // namespace qel::dft
