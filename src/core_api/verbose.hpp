#pragma once

#include "core_api/function.hpp"

// Routines that report their calls do so while this word is 1.
QEL_CORE_FUNCTION(int32_t*, qel_serv_verbose_mode)
QEL_CORE_FUNCTION(double, qel_serv_dsecnd)
// One line about a call that took so many seconds. `kind` is 0.
QEL_CORE_FUNCTION(void, qel_serv_print_verbose_info, int32_t kind, const char* text, double seconds)
// The version of the libraries, at most `size` characters with the zero at its end.
QEL_CORE_FUNCTION(void, qel_serv_get_version_string_c, char* text, int32_t size)
