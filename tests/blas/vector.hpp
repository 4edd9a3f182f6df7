#pragma once

// Vectors as callers pass them: any increment, poison in everything that is not an element, which
// has to stay.

#include "tests/support/arrays.hpp"
#include "tests/support/wide.hpp"

namespace qel::test {

// Element i is the i-th that a routine takes; a negative increment stores it from the far end.
template <class T>
class Vector {
 public:
  using Place = std::source_location;
  Vector(int64_t n, int64_t inc, Place made = Place::current())
      : n(n), inc(inc), all_(n > 0 ? before + 1 + (n - 1) * std::abs(inc) : before), made_(made) {}
  Vector(int64_t n, int64_t inc, Random& random, Place made = Place::current())
      : Vector(n, inc, made) {
    for (int64_t i = 0; i < n; ++i) (*this)[i] = random.value<T>();
  }
  Vector(const Vector&) = default;
  Vector& operator=(const Vector& other) {
    expect_guards(gaps_intact(), made_);
    n = other.n, inc = other.inc, all_ = other.all_, made_ = other.made_;
    return *this;
  }
  ~Vector() { expect_guards(gaps_intact(), made_); }

  T* data() { return all_.data() + before; }  // what the caller passes
  const T* data() const { return const_cast<Vector*>(this)->data(); }
  T& operator[](int64_t i) { return data()[inc < 0 ? (i + 1 - n) * inc : i * inc]; }
  const T& operator[](int64_t i) const { return const_cast<Vector&>(*this)[i]; }
  bool operator==(const Vector& other) const { return all_ == other.all_; }

  bool gaps_intact() const {
    for (int64_t i = 0; i < all_.size(); ++i)
      if ((i < before || (inc && (i - before) % inc)) && !same_bits(all_[i], poison<T>()))
        return false;
    return true;
  }

  int64_t n, inc;

 private:
  static constexpr int64_t before = 3;
  Array<T> all_;
  Place made_;
};

}  // namespace qel::test
