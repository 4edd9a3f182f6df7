#pragma once

#include "core_api/function.hpp"

// Memory comes from the core library, aligned as asked, with contents undefined. Null means
// refused, and every caller goes on without it. Releasing null is allowed.
QEL_CORE_FUNCTION(void*, qel_serv_allocate, size_t bytes, size_t alignment)
QEL_CORE_FUNCTION(void, qel_serv_deallocate, void* block)
QEL_CORE_FUNCTION(void*, qel_serv_malloc, size_t bytes, size_t alignment)
QEL_CORE_FUNCTION(void, qel_serv_free, void* block)

// 0 when the pointer is usable; else one warning that names the routine, and 1.
QEL_CORE_FUNCTION(int32_t, qel_serv_check_ptr_and_warn, const void* pointer, const char* routine)

namespace qel::core {

// Whether a block was had; warns in the routine's name if not.
inline bool usable(const void* block, const char* routine) {
  return block || !qel_serv_check_ptr_and_warn(block, routine);
}

// Work memory for n elements until the end of the scope, none for n < 1. A refusal has been warned
// of in the routine's name if one is given.
template <class T>
struct Work {
  Work(int64_t count, size_t alignment, const char* routine = nullptr)
      : n(count),
        data(n > 0 ? static_cast<T*>(qel_serv_allocate(n * sizeof(T), alignment)) : nullptr) {
    if (refused() && routine) qel_serv_check_ptr_and_warn(data, routine);
  }
  ~Work() {
    if (data) qel_serv_deallocate(data);
  }
  Work(const Work&) = delete;
  bool refused() const { return n > 0 && !data; }
  const int64_t n;
  T* const data;
};

}  // namespace qel::core
