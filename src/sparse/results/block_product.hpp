#pragma once

// Z := X * Y or Z += X * Y for small square blocks in any storage.

#include "base/complex.hpp"

namespace qel::sparse {

enum class Pass { all, values, dense };  // what is written: a sparse result or a dense one

// How the products of an element of X * Y come to Z.
enum class Order {
  total,       // by ascending column; their sum is added
  pairs,       // (p0 + p2) + (p1 + p3), products rounded; their sum is added
  one_by_one,  // each product goes onto Z at once
};
template <class T>
constexpr Order order_of(Pass pass, int64_t size, bool x_by_columns, bool y_by_columns) {
  if (pass == Pass::dense) return Order::total;
  if (size == 4 && (!x_by_columns || y_by_columns)) return Order::pairs;
  if (Complex<T>) return Order::total;
  return size == 3 || (size == 2 && pass == Pass::values) ? Order::one_by_one : Order::total;
}

// The function for a size and its storage, chosen once for a call.
template <class T>
struct BlockProduct {
  // Whether the blocks of x, y and z are stored by columns. Then z is the transposed product of the
  // transposed factors, so z always goes by lines.
  BlockProduct(Pass pass, int64_t size, bool x, bool y, bool z);
  void operator()(const T* x, const T* y, T* z, bool first) const {
    swapped ? multiply(*this, y, x, z, first) : multiply(*this, x, y, z, first);
  }

  int64_t size, line, term, ld;  // s(l, k) = s[l * line + k * term]; lines of z are ld apart
  T alpha{1};                    // of the product, if it is `scaled`
  bool swapped, scaled = false;
  void (*multiply)(const BlockProduct&, const T* s, const T* v, T* z, bool first);
};

}  // namespace qel::sparse
