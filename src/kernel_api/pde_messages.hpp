#pragma once

// Prints a message of the Poisson solvers by its code, which is no status, with values from the
// caller's arrays, or appends it to the log file where the switch for messages of its kind is not
// positive. Elements of arrays are counted from 0 (_c) or from 1 (_f). The last two arguments are
// not read.

#include "kernel_api/function.hpp"

#define QEL_PDE_PRINTER(name, T)                                                            \
  QEL_KERNEL_FUNCTION(void, name, const int64_t* code, const int64_t* ints, const T* reals, \
                      const char* text, int64_t length)
QEL_PDE_PRINTER(qel_pdepl_avx2_s_pl_print_diagnostics_c, float)
QEL_PDE_PRINTER(qel_pdepl_avx2_s_pl_print_diagnostics_f, float)
QEL_PDE_PRINTER(qel_pdepl_avx2_d_pl_print_diagnostics_c, double)
QEL_PDE_PRINTER(qel_pdepl_avx2_d_pl_print_diagnostics_f, double)
