#pragma once

// Compact storage holds a batch of small matrices in groups of `width`: the same element of all
// matrices of a group lies side by side, in a slot. A register takes a run of lanes of a slot,
// every lane is a matrix of its own, and dense code for single numbers serves them all.

#include <algorithm>

#include "base/dispatch.hpp"
#include "simd/vec.hpp"

namespace qel::compact {

// Matrices in a group; 0 for an unknown format.
template <class T>
int64_t width(int32_t format) {
  return format >= 181 && format <= 183 ? int64_t{16} / sizeof(Real<T>) << (format - 181) : 0;
}

// Complex lanes: real and imaginary parts stand in registers of their own. Copies are written out,
// for the compiler's own go through memory in smaller pieces, which the next load has to wait for.
template <class V>
struct Split {
  V re, im;
  Split() = default;
  Split(V re, V im) : re(re), im(im) {}
  Split(const Split& x) : re(x.re), im(x.im) {}
  Split& operator=(const Split& x) {
    re = x.re, im = x.im;
    return *this;
  }
};
template <class T, int N>
using Lanes = std::conditional_t<Complex<T>, Split<Pack<Real<T>, N>>, Pack<Real<T>, N>>;

namespace detail {
template <class E>
struct PartsOf {
  using Part = E;
  using Real = E;
  static constexpr int parts = 1;
};
template <class T, int N>
struct PartsOf<Vec<T, N>> {
  using Part = Vec<T, N>;
  using Real = T;
  static constexpr int parts = 1;
};
template <class V>
struct PartsOf<Split<V>> {
  using Part = V;
  using Real = typename PartsOf<V>::Real;
  static constexpr int parts = 2;
};
}  // namespace detail

template <class E>
using RealIn = typename detail::PartsOf<E>::Real;
template <class E>
using Part = typename detail::PartsOf<E>::Part;
template <class E>
inline constexpr bool is_split = detail::PartsOf<E>::parts == 2;

// The same matrix of several groups, `next` apart, one run of lanes of each. `part` leads from the
// real to the imaginary lanes. Steps may be negative; they count bytes, which leaves the scale of
// an address for small multiples of them.
template <class E>
struct View {
  char* p;
  std::ptrdiff_t row, col, part, next;

  // From steps in reals.
  static View of(RealIn<E>* first, int64_t row, int64_t col, int64_t part, int64_t next) {
    constexpr int64_t size = sizeof(RealIn<E>);
    return {reinterpret_cast<char*>(first), row * size, col * size, part * size, next * size};
  }
  E operator()(int64_t i, int64_t j, int64_t group = 0) const {
    const char* at = p + i * row + j * col + group * next;
    if constexpr (is_split<E>)
      return {load<Part<E>>(at), load<Part<E>>(at + part)};
    else
      return load<E>(at);
  }
  void set(int64_t i, int64_t j, E x, int64_t group = 0) const {
    char* at = p + i * row + j * col + group * next;
    if constexpr (is_split<E>)
      store(at, x.re), store(at + part, x.im);
    else
      store(at, x);
  }
  View from(int64_t i, int64_t j) const { return {p + i * row + j * col, row, col, part, next}; }
  View from_group(int64_t group) const { return {p + group * next, row, col, part, next}; }
  View turned() const { return {p, col, row, part, next}; }
  View spaced(int64_t rows, int64_t cols) const { return {p, row * rows, col * cols, part, next}; }
  // Rows or columns in the opposite order, for n of them.
  View rows_back(int64_t n) const { return from(n - 1, 0).spaced(-1, 1); }
  View cols_back(int64_t n) const { return from(0, n - 1).spaced(1, -1); }
};

// Elements of their own for n groups, in rows of `cols`.
template <class E, int rows, int cols, int groups>
struct Scratch {
  static constexpr int size = sizeof(E) / sizeof(RealIn<E>);
  View<E> view() { return View<E>::of(values, cols * size, size, size / 2, rows * cols * size); }
  alignas(32) RealIn<E> values[groups * rows * cols * size];
};

// A batch: `lines` of ld slots per group, one line after the other.
template <class T>
struct Batch {
  Real<T>* p;
  int64_t ld, lines, width;

  // Elements of a line are neighbours in a column.
  template <class E>
  View<E> view(int64_t group, int64_t lane) const {
    const int64_t slot = width * detail::PartsOf<E>::parts, next = lines * ld * slot;
    return View<E>::of(p + group * next + lane, slot, ld * slot, width, next);
  }
  int64_t bytes() const { return lines * ld * width * sizeof(T); }
};
// What is only read comes through the same views.
template <class T>
Batch<T> read_only(const Real<T>* p, int64_t ld, int64_t lines, int64_t width) {
  return {const_cast<Real<T>*>(p), ld, lines, width};
}

// Work on a small matrix is over before its addresses are known: loops over groups stand innermost,
// over as many as the first cache holds and no more than this.
inline constexpr int most_groups = 16;

// Calls work(lanes, group, lane, count) for runs of lanes that a register takes, `lanes` being an
// element type; widths below a register's take half of one, or single numbers if there are any.
// `bytes` are those of a group of all operands.
template <class T, bool singles = true, class Work>
void for_each_run(int64_t width, int64_t groups, int64_t bytes, const Work& work) {
  constexpr int whole = 32 / sizeof(Real<T>);
  const int64_t block =
      std::clamp<int64_t>((24 << 10) / std::max<int64_t>(bytes, 1), 1, most_groups);
  const auto run = [&](auto lanes) {
    for (int64_t group = 0; group < groups; group += block)
      for (int64_t lane = 0; lane < width; lane += lanes)
        work(Lanes<T, decltype(lanes)::value>{}, group, lane, std::min(block, groups - group));
  };
  if (width >= whole) return run(Constant<whole>{});
  if (width > 1) return run(Constant<whole / 2>{});
  if constexpr (singles) run(Constant<1>{});
}

}  // namespace qel::compact
