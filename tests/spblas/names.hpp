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

// How the names of the classic kernels begin.
template <class Int>
std::string build() {
  return sizeof(Int) == 4 ? "qel_spblas_lp64_avx2_" : "qel_spblas_avx2_";
}

using Widths = testing::Types<int64_t, int32_t>;

template <class Check>
void for_all_precisions(Check check) {
  check(float{});
  check(double{});
  check(ComplexFloat{});
  check(ComplexDouble{});
}

template <class T>
struct Entry {
  int64_t row, column;
  T value;
};

// A classic kernel. The letters of its name say what it does.
struct KernelName {
  std::string letters;  // operation, matrix, triangle, diagonal
  int base;
  bool by_columns = base == 1;  // as in all products with one vector

  char op() const { return letters[0]; }
  char shape() const { return letters[1]; }
  bool is_one_of(const std::string& shapes) const { return shapes.find(shape()) < shapes.size(); }
  bool transposed() const { return is_one_of("gt") && (op() == 't' || op() == 'c'); }
  bool conjugated() const { return op() == 'c' || op() == 's' || (shape() == 'h' && op() == 't'); }
  template <class T, class Int>
  std::string export_name(const std::string& storage, const std::string& work) const {
    return build<Int>() + letter<T> + storage + char('0' + base) + letters +
           (by_columns ? "f__" : "c__") + work;
  }

  // Whether an entry is part of the matrix.
  bool counts(int64_t row, int64_t column) const {
    if (shape() == 'g') return true;
    if (row == column) return shape() != 'a' && letters[3] == 'n';
    return shape() != 'd' && (letters[2] == 'u') == (column > row);
  }
  // Calls add(i, j, value) for all elements of op(A), where A has m rows.
  template <class T, class Add>
  void elements(int64_t m, const std::vector<Entry<T>>& entries, Add add) const {
    for (const auto& [r, c, stored] : entries) {
      if (!counts(r, c)) continue;
      const T value = conjugated() ? conj(stored) : stored;
      transposed() ? add(c, r, value) : add(r, c, value);
      if (is_one_of("sha") && r != c)
        add(c, r, shape() == 'h' ? conj(value) : shape() == 'a' ? -value : value);
    }
    if (letters[3] == 'u')
      for (int64_t r = 0; r < m; ++r) add(r, r, T{1});
  }
};

// The column of an entry that is not part of the matrix: far outside, on its side of the diagonal.
inline int64_t far(int64_t row, int64_t column) {
  constexpr int64_t away = 1 << 30;
  return column == row ? column : column < row ? -away : away;
}

// The letters of all products.
template <class T>
std::vector<std::string> product_letters() {
  std::vector<std::string> all{"ng__", "tg__", "nal_", "nau_", "nd_n", "nd_u"};
  std::vector<std::string> triangles{"nt", "tt", "ns"};
  if (Complex<T>) {
    all.insert(all.end(), {"sg__", "cg__", "cal_", "cau_", "cd_n"});
    triangles.insert(triangles.end(), {"st", "ct", "cs", "nh", "th"});
  }
  for (const auto& kind : triangles)
    for (const char* triangle : {"ln", "lu", "un", "uu"}) all.push_back(kind + triangle);
  return all;
}

// The letters of all solves.
template <class T>
std::vector<std::string> solve_letters() {
  std::vector<std::string> all{"nd_n"};
  if (Complex<T>) all.push_back("cd_n");
  for (const auto& letters : product_letters<T>())
    if (letters[1] == 't') all.push_back(letters);
  return all;
}

// A matrix in compressed rows, with room for a mistake between them.
template <class T, class Int>
struct Stored {
  Array<T> val;
  Array<Int> indx, begin, end;
  std::vector<Entry<T>> entries;

  Stored(int64_t m, int base, int64_t origin, const std::vector<Entry<T>>& given, int64_t gap)
      : val(given.size() + (m - 1) * gap), indx(val.size()), begin(m), end(m), entries(given) {
    int64_t at = 0;
    for (int64_t r = 0; r < m; ++r, at += gap) {
      begin[r] = at + origin;
      for (const Entry<T>& e : entries)
        if (e.row == r) val[at] = e.value, indx[at++] = e.column + base;
      end[r] = at + origin;
    }
  }
};

}  // namespace qel::test
