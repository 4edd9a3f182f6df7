#pragma once

// The threads of the core library.

#include <cstdint>
#include <functional>

namespace qel::threads {

using Task = std::function<void(int64_t)>;

// How many threads one operation may use.
int64_t count();

// task(i) once for every i below n, on up to count() threads. Within a task of another call they
// run one after another.
void run(int64_t n, const Task& task);

// The same with all n at once, so that they may wait for each other, whatever the number of
// processors and wherever the call comes from. False: so many threads cannot be had, and nothing
// ran.
[[nodiscard]] bool run_together(int64_t n, const Task& task);

}  // namespace qel::threads
