/*
 * Holds two process-wide settings, the mode and the VNNI form, in atomics, so threads may read and
 * change them without a lock.
 */
#include "core_api/mode.hpp"

#include <atomic>

#include "core/control.hpp"

static std::atomic<int32_t> mode_word{qel::core::normal};

QEL_EXPORT int32_t qel_serv_cbwr_get(int32_t query) {
  const int32_t word = mode_word.load(std::memory_order_relaxed);
  return query == 1 ? word == qel::core::normal : word;
}
QEL_EXPORT void qel_core_set_mode(int32_t mode) { mode_word = mode; }

namespace {

enum Vnni : int32_t { none, avx, avx512 };

bool runs(int32_t form) {
  if (form == avx) return __builtin_cpu_supports("avxvnni");
  return form == avx512 && __builtin_cpu_supports("avx512vnni") &&
         __builtin_cpu_supports("avx512vl");
}
std::atomic<int32_t> vnni{runs(avx) ? avx : runs(avx512) ? avx512 : none};

}  // namespace

QEL_EXPORT int32_t qel_serv_cpuhasavxvnni() { return vnni.load(std::memory_order_relaxed); }
QEL_EXPORT int32_t qel_core_set_vnni(int32_t form) {
  // A form that the processor cannot run becomes none. The form held before is returned, so that a
  // caller can restore it.
  return vnni.exchange(runs(form) ? form : none);
}
