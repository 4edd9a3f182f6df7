#pragma once

// What the tests of all sparse families share: exports looked up by name, and stored matrices.

#include <dlfcn.h>

#include <string>
#include <vector>

#include "tests/support/arrays.hpp"

namespace qel::test {

template <class T>
constexpr char letter = sizeof(T) == 4    ? 's'
                        : sizeof(T) == 16 ? 'z'
                        : Complex<T>      ? 'c'
                                          : 'd';

template <class Function>
Function* find(const std::string& name) {
  // Both by path: sanitizers hide the program's search path from dlopen.
  static void* const core = dlopen(QEL_LIBRARY_DIR "/libqel_core.so.2", RTLD_NOW);
  static void* const kernels = dlopen(QEL_LIBRARY_DIR "/libqel_avx2.so.2", RTLD_NOW);
  void* const found = core && kernels ? dlsym(kernels, name.c_str()) : nullptr;
  if (!found) ADD_FAILURE() << name << " is not exported";
  return reinterpret_cast<Function*>(found);
}

// A matrix in compressed rows, with room for a mistake between them.
template <class T, class Int>
struct Stored {
  Array<T> val;
  Array<Int> indx, begin, end;
  struct Entry {
    int64_t row, column;
    T value;
  };
  std::vector<Entry> entries;

  Stored(int64_t m, int base, int64_t origin, const std::vector<Entry>& given, int64_t gap)
      : val(given.size() + (m - 1) * gap), indx(val.size()), begin(m), end(m), entries(given) {
    int64_t at = 0;
    for (int64_t r = 0; r < m; ++r, at += gap) {
      begin[r] = at + origin;
      for (const Entry& e : entries)
        if (e.row == r) val[at] = e.value, indx[at++] = e.column + base;
      end[r] = at + origin;
    }
  }
};

}  // namespace qel::test
