#pragma once

// Memory that catches a kernel which goes too far: arrays that end at an unmapped page, and
// matrices whose gaps are watched.

#include <sys/mman.h>
#include <unistd.h>

#include <cstring>
#include <limits>
#include <random>
#include <utility>

#include "base/complex.hpp"

namespace qel::test {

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
    for (int64_t i = 0; i < size_; ++i) data_[i] = value;
  }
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

// Column-major rows x cols elements with a leading dimension; the last element ends the array.
template <class T>
class Matrix {
 public:
  Matrix(int64_t rows, int64_t cols, int64_t ld)
      : rows(rows), cols(cols), ld(ld), all(rows > 0 && cols > 0 ? (cols - 1) * ld + rows : 0) {}
  T* data() { return all.data(); }
  const T* data() const { return all.data(); }
  T& operator()(int64_t i, int64_t j) { return all[i + j * ld]; }
  const T& operator()(int64_t i, int64_t j) const { return all[i + j * ld]; }

  // Whether everything between the columns is as it was made.
  bool gaps_intact() const {
    for (int64_t i = 0; i < all.size(); ++i)
      if (i % ld >= rows && !same_bits(all[i], poison<T>())) return false;
    return true;
  }

  int64_t rows, cols, ld;
  Array<T> all;
};

// The same numbers on every run, from -1 to 1 in each part.
class Random {
 public:
  explicit Random(uint64_t seed = 1) : engine_(seed) {}
  template <class T>
  T value() {
    if constexpr (Complex<T>) {
      const auto re = value<Real<T>>();
      return {re, value<Real<T>>()};
    } else {
      return std::uniform_real_distribution<T>(-1, 1)(engine_);
    }
  }
  int64_t integer(int64_t low, int64_t high) {
    return std::uniform_int_distribution<int64_t>(low, high)(engine_);
  }
  template <class T>
  void fill(Array<T>& a) {
    for (T& x : a) x = value<T>();
  }
  template <class T>
  void fill(Matrix<T>& a) {
    for (int64_t j = 0; j < a.cols; ++j)
      for (int64_t i = 0; i < a.rows; ++i) a(i, j) = value<T>();
  }

 private:
  std::mt19937_64 engine_;
};

}  // namespace qel::test
