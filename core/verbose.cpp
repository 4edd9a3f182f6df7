/*
 * Serves timing and tracing: a mode word that callers change through its address, readings of a
 * steady clock and lines on stderr.
 */
#include "core_api/verbose.hpp"

#include <chrono>
#include <cstdio>

QEL_EXPORT int32_t* qel_serv_verbose_mode() {
  static int32_t word = 0;
  return &word;
}

QEL_EXPORT double qel_serv_dsecnd() {
  using namespace std::chrono;
  return duration<double>(steady_clock::now().time_since_epoch()).count();
}

QEL_EXPORT void qel_serv_print_verbose_info(int32_t, const char* text, double seconds) {
  // 0.0015 seconds print as 1500.00us.
  std::fprintf(stderr, "qel: %s %.2fus\n", text, seconds * 1e6);
}

QEL_EXPORT void qel_serv_get_version_string_c(char* text, int32_t size) {
  std::snprintf(text, size, "qel 2.2");
}
