#include "core_api/mode.hpp"

#include <atomic>

#include "core/control.hpp"

static std::atomic<int32_t> mode_word{qel::core::normal};

QEL_EXPORT int32_t qel_serv_cbwr_get(int32_t query) {
  const int32_t word = mode_word.load(std::memory_order_relaxed);
  return query == 1 ? word == qel::core::normal : word;
}
QEL_EXPORT void qel_core_set_mode(int32_t mode) { mode_word = mode; }
