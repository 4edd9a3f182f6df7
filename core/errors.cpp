/*
 * Reports the position of a wrong argument on stderr, then returns to the caller.
 */
#include "core_api/errors.hpp"

#include <cstdio>

// At most length characters of name are read, so it needs no final zero.
QEL_EXPORT void qel_serv_xerbla(const char* name, const int64_t* position, int64_t length) {
  std::fprintf(stderr, "qel: %.*s: argument %lld is wrong\n", static_cast<int>(length), name,
               static_cast<long long>(*position));
}
