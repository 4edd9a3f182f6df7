#pragma once

// The threads of the core library.

#include <cstdint>

namespace qel::threads {

// Refers to what is called with a number: that has to live as long. Unlike std::function it never
// needs memory.
class Task {
 public:
  template <class Work>
  Task(const Work& work)
      : work_(&work),
        call_([](const void* work, int64_t i) { (*static_cast<const Work*>(work))(i); }) {}
  void operator()(int64_t i) const { call_(work_, i); }

 private:
  const void* work_;
  void (*call_)(const void* work, int64_t i);
};

// How many threads one operation may use, and how many now, as others want their share.
int64_t count();
int64_t count_now();

// task(i) once for every i below n, on up to count_now() threads. Within a task of another call
// they run one after another. Callers take note of each other here, even for a single task, so what
// is too little to share goes without.
void run(int64_t n, const Task& task);

// The same with all n at once, so that they may wait for each other, whatever the number of
// processors and wherever the call comes from. False: so many threads cannot be had, and nothing
// ran.
[[nodiscard]] bool run_together(int64_t n, const Task& task);

}  // namespace qel::threads
