#include "core_api/processor.hpp"

QEL_EXPORT int32_t qel_serv_cpu_detect() { return 5; }  // the level this library is built for
