#pragma once

// Memory that catches a kernel which goes too far: arrays that end at an unmapped page, and
// matrices whose gaps are watched.

#include <gtest/gtest.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cstring>
#include <limits>
#include <random>
#include <source_location>
#include <utility>

#include "base/complex.hpp"

namespace qel::test {

// What typed tests run for.
using Precisions = testing::Types<float, double, ComplexFloat, ComplexDouble>;
using RealPrecisions = testing::Types<float, double>;
using ComplexPrecisions = testing::Types<ComplexFloat, ComplexDouble>;

// What must not be read: it spoils every result it gets into.
template <class T>
T poison() {
  if constexpr (std::is_integral_v<T>) {
    return std::numeric_limits<T>::max() - 12;
  } else {
    constexpr auto nan = std::numeric_limits<Real<T>>::quiet_NaN();
    if constexpr (Complex<T>)
      return {nan, nan};
    else
      return nan;
  }
}

template <class T>
bool same_bits(const T& a, const T& b) {
  return std::memcmp(&a, &b, sizeof(T)) == 0;
}

// The same numbers on every run, from -1 to 1 in each part, whatever the standard library.
class Random {
 public:
  explicit Random(uint64_t seed = 1) : engine_(seed) {}
  template <class T>
  T value() {
    if constexpr (Complex<T>) {
      const auto re = value<Real<T>>();
      return {re, value<Real<T>>()};
    } else {
      using Limits = std::numeric_limits<T>;
      return T(int64_t(engine_()) >> (64 - Limits::digits)) * Limits::epsilon();
    }
  }
  int64_t integer(int64_t low, int64_t high) {
    return std::uniform_int_distribution<int64_t>(low, high)(engine_);
  }
  // All elements of an array or a matrix.
  template <template <class> class Elements, class T>
  void fill(Elements<T>& a) {
    a.fill([this](auto...) { return value<T>(); });
  }

 private:
  std::mt19937_64 engine_;
};

// n elements, poisoned at first; the page behind the last one is unmapped.
template <class T>
class Array {
 public:
  explicit Array(int64_t n = 0, T value = poison<T>()) : size_(n > 0 ? n : 0) {
    const size_t page = sysconf(_SC_PAGESIZE), bytes = size_ * sizeof(T);
    mapped_ = (bytes + page - 1) / page * page + page;
    base_ = static_cast<char*>(
        mmap(nullptr, mapped_, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
    mprotect(base_ + mapped_ - page, page, PROT_NONE);
    data_ = reinterpret_cast<T*>(base_ + mapped_ - page - bytes);
    if (!same_bits(value, T{})) std::fill_n(data_, size_, value);  // new pages are zero
  }
  Array(int64_t n, Random& random) : Array(n) { random.fill(*this); }
  Array(const Array& other) : Array(other.size_) {
    if (size_) std::memcpy((void*)data_, other.data_, size_ * sizeof(T));
  }
  Array& operator=(Array other) {
    std::swap(size_, other.size_);
    std::swap(mapped_, other.mapped_);
    std::swap(base_, other.base_);
    std::swap(data_, other.data_);
    return *this;
  }
  ~Array() { munmap(base_, mapped_); }

  template <class Element>
  void fill(Element element) {
    for (int64_t i = 0; i < size_; ++i) data_[i] = element(i);
  }
  T* data() { return data_; }
  const T* data() const { return data_; }
  int64_t size() const { return size_; }
  T& operator[](int64_t i) { return data_[i]; }
  const T& operator[](int64_t i) const { return data_[i]; }
  T* begin() { return data_; }
  T* end() { return data_ + size_; }
  bool operator==(const Array& other) const {
    return size_ == other.size_ && (!size_ || !std::memcmp(data_, other.data_, size_ * sizeof(T)));
  }

 private:
  int64_t size_;
  size_t mapped_;
  char* base_;
  T* data_;
};

// Fails the running test if a guarded array, made at that place, was written beside its elements.
inline void expect_guards(bool intact, const std::source_location& made) {
  if (!intact)
    ADD_FAILURE_AT(made.file_name(), made.line()) << "something was written beside the elements";
}

// Column-major rows x cols elements with a leading dimension; the last element ends the array. What
// lies between the columns has to be as it was made until the end, or the test fails.
template <class T>
class Matrix {
 public:
  using Place = std::source_location;
  Matrix(int64_t rows, int64_t cols, int64_t ld, Place made = Place::current())
      : rows(rows),
        cols(cols),
        ld(ld),
        all(rows > 0 && cols > 0 ? (cols - 1) * ld + rows : 0),
        made_(made) {}
  Matrix(int64_t rows, int64_t cols, int64_t ld, T value, Place made = Place::current())
      : Matrix(rows, cols, ld, made) {
    fill([=](auto...) { return value; });
  }
  Matrix(int64_t rows, int64_t cols, int64_t ld, Random& random, Place made = Place::current())
      : Matrix(rows, cols, ld, made) {
    random.fill(*this);
  }
  Matrix(const Matrix&) = default;
  Matrix& operator=(const Matrix& other) {
    expect_guards(gaps_intact(), made_);
    rows = other.rows, cols = other.cols, ld = other.ld, all = other.all, made_ = other.made_;
    return *this;
  }
  ~Matrix() { expect_guards(gaps_intact(), made_); }

  // Sets element (i, j) to element(i, j), column by column.
  template <class Element>
  void fill(Element element) {
    for (int64_t j = 0; j < cols; ++j)
      for (int64_t i = 0; i < rows; ++i) (*this)(i, j) = element(i, j);
  }
  T* data() { return all.data(); }
  const T* data() const { return all.data(); }
  T& operator()(int64_t i, int64_t j) { return all[i + j * ld]; }
  const T& operator()(int64_t i, int64_t j) const { return all[i + j * ld]; }
  bool gaps_intact() const {
    for (int64_t begin = rows; 0 < begin && begin < all.size(); begin += ld)
      for (int64_t i = begin; i < begin + ld - rows; ++i)
        if (!same_bits(all[i], poison<T>())) return false;
    return true;
  }

  int64_t rows, cols, ld;
  Array<T> all;

 private:
  Place made_;
};

}  // namespace qel::test
