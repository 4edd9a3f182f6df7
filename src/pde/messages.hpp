#pragma once

#include "kernel_api/pde_messages.hpp"
#include "kernel_api/trig.hpp"

namespace qel::pde {

// What routines answer.
enum Status : int64_t {
  ok = 0,
  warned = 1,
  no_table = -2,
  wrong = -100,
  no_transform = -1000,
  out_of_order = -10000,
  running = -99999
};

// Reports to the user what happened, on the screen or in the log file, or not at all, as the
// switches in `ints` ask. T is float or double.
template <class T>
void report_problem(int64_t code, const int64_t* ints, const T* reals);
template <class T>
void report_transform(int64_t code, const TrigParams& params, const T* reals,
                      const char* text = "");

}  // namespace qel::pde
