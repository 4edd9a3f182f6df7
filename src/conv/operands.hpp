#pragma once

// Arrays of the caller, and the one form of every task:
// z[k] = sum of u[j] * v[p + q * k + j] over the j for which both exist, in each dimension.

#include <algorithm>
#include <atomic>
#include <functional>
#include <numeric>
#include <utility>

#include "conv/sums.hpp"
#include "core_api/memory.hpp"

namespace qel::conv {

constexpr int max_dims = 7;
using Sizes = int64_t[max_dims];

enum Status : int32_t { ok = 0, no_memory = -2001, failed = -2800 };

template <class S, class T>
S convert(T x) {
  if constexpr (std::same_as<S, T>) {
    return x;
  } else if constexpr (requires { S().turned; }) {
    using R = decltype(S().u.re);
    return {{R(x.re), R(x.im)}, {R(-x.im), R(x.re)}};
  } else if constexpr (Complex<T>) {
    return {Real<S>(x.re), Real<S>(x.im)};
  } else {
    return S(x);
  }
}

// n elements with steps between them; neighbours are copied several at a time.
template <class T, class S>
void copy(int64_t n, const T* from, int64_t from_step, S* to, int64_t to_step) {
  if (from_step == 1 && to_step == 1)
    for (int64_t i = 0; i < n; ++i) to[i] = convert<S>(from[i]);
  else if (from_step == 1 && to_step == -1)
    for (int64_t i = 0; i < n; ++i) to[-i] = convert<S>(from[i]);
  else
    for (int64_t i = 0; i < n; ++i) to[i * to_step] = convert<S>(from[i * from_step]);
}

// An array of the caller, with a size and a step for each dimension.
template <class T>
struct StridedArray {
  T* at;  // element 0
  Sizes n, step;
  StridedArray(T* data, int dims, const int32_t* shape, const int32_t* stride) : at(data) {
    int64_t dense = 1;
    for (int d = 0; d < max_dims; ++d) {
      n[d] = d < dims ? shape[d] : 1;
      step[d] = d >= dims ? 0 : stride ? stride[d] : dense;
      if (!stride) dense *= n[d];
      if (step[d] < 0) at += (1 - n[d]) * step[d];
    }
  }
  // A repeated element can stand for more than memory holds: then 2^44.
  int64_t count() const {
    constexpr int64_t limit = int64_t{1} << 44;
    int64_t c = 1;
    for (const int64_t m : n) c = c > limit / m ? limit : c * m;
    return c;
  }
  void reverse() {
    for (int d = 0; d < max_dims; ++d) at += (n[d] - 1) * step[d], step[d] = -step[d];
  }
  // The elements at the lowest and the highest address.
  std::pair<const T*, const T*> ends() const {
    const T *low = at, *high = at;
    for (int d = 0; d < max_dims; ++d) (step[d] < 0 ? low : high) += (n[d] - 1) * step[d];
    return {low, high};
  }
  T* operator[](const Sizes& k) const {
    T* p = at;
    for (int d = 0; d < max_dims; ++d) p += k[d] * step[d];
    return p;
  }
};

inline int64_t rows_of(const Sizes& n) {
  return std::accumulate(n + 1, n + max_dims, int64_t{1}, std::multiplies());
}
// visit(k) for the first element of rows `from` to `end` along dimension 0
template <class Visit>
void each_row(const Sizes& n, int64_t from, int64_t end, const Visit& visit) {
  Sizes k{};
  for (int64_t d = 1, r = from; d < max_dims; r /= n[d++]) k[d] = r % n[d];
  for (; from < end; ++from) {
    visit(k);
    for (int d = 1; d < max_dims && ++k[d] == n[d]; ++d) k[d] = 0;
  }
}
template <class Visit>
void each_row(const Sizes& n, const Visit& visit) {
  each_row(n, 0, rows_of(n), visit);
}

// Rows along dimension 0 one after another; in each of them every q-th element together.
template <class S, class T>
void pack(S* to, const StridedArray<T>& a, int64_t q) {
  each_row(a.n, [&](const Sizes& k) {
    const T* from = a[k];
    for (int64_t phase = 0; phase < std::min(q, a.n[0]); ++phase) {
      const int64_t count = (a.n[0] - phase + q - 1) / q;
      copy(count, from + phase * a.step[0], q * a.step[0], to, 1);
      to += count;
    }
  });
}

template <class T>
struct Problem {
  StridedArray<const T> u, v;
  StridedArray<T> z;
  int dims;
  Sizes p, q;
  // The order of direct sums: taps that are `apart` from each other along dimension 0 are added one
  // after another, and those beside them when the dimensions up to `rank` have had their turn.
  int64_t apart;
  int rank = 1;

  Problem(bool correlation, int dims, const StridedArray<const T>& x,
          const StridedArray<const T>& y, const StridedArray<T>& z, const int32_t* start,
          const int32_t* decimation)
      : u(x), v(y), z(z), dims(dims) {
    if (!correlation) {
      if (u.count() > v.count()) std::swap(u, v);
      u.reverse();
    }
    for (int d = 0; d < max_dims; ++d) {
      p[d] = d < dims ? start[d] - (correlation ? 0 : u.n[d] - 1) : 0;
      q[d] = d < dims ? decimation[d] : 1;
    }
    if (u.count() > v.count()) exchange();
    // Short rows would leave many lanes idle. With one tap for them, the sums stay as they are.
    for (int d = 1; d < dims && u.n[0] == 1 && v.n[0] < 64 && v.n[0] <= v.n[d]; ++d)
      exchange_axes(d);
    apart = q[0];
  }
  // For direct sums, the longest axis takes the place of rows with few results. Each of its taps
  // still has its old turn, so the sums stay as they are; many taps would cost more than they gain.
  void lengthen_rows(int64_t few) {
    const int d = std::max_element(z.n, z.n + dims) - z.n;
    if (q[0] != 1 || z.n[0] > few || z.n[d] < 4 * z.n[0] || u.count() > 4096) return;
    for (int64_t* const a : {u.n, u.step, v.n, v.step, z.n, z.step, p, q})
      std::rotate(a, a + d, a + d + 1);
    apart = u.n[0], rank = d;
  }
  // Leave out what no result uses. Of the taps only whole groups along dimension 0 go, so that the
  // others keep their places in sums.
  void crop_elements() {
    for (int d = 0; d < max_dims; ++d) {
      const int64_t from = std::max<int64_t>(0, p[d]);
      v.n[d] = std::min(v.n[d], last(d) + u.n[d]) - from;
      v.at += from * v.step[d];
      p[d] -= from;
    }
  }
  void crop_taps(int64_t group) {
    for (int d = 0; d < max_dims; ++d) {
      const int64_t g = d ? 1 : group, from = std::max<int64_t>(0, -last(d)) / g * g;
      u.n[d] = std::min(u.n[d], (v.n[d] - p[d] + g - 1) / g * g) - from;
      u.at += from * u.step[d];
      p[d] += from;
    }
  }
  // A task of one dimension may come as one of several.
  void find_line() {
    int long_ones = 0, line = 0;
    for (int d = 0; d < dims; ++d)
      if (u.n[d] > 1 || v.n[d] > 1 || z.n[d] > 1) ++long_ones, line = d;
    if (long_ones > 1) return;
    dims = 1;
    exchange_axes(line);
  }
  void exchange_axes(int d) {
    for (int64_t* const a : {u.n, u.step, v.n, v.step, z.n, z.step, p, q}) std::swap(a[0], a[d]);
  }
  // The same sums with taps and elements exchanged, from the last result to the first.
  void exchange() {
    for (int d = 0; d < max_dims; ++d) p[d] = -last(d);
    std::swap(u, v);
    z.reverse();
  }
  // Whether a result may take the place of an element that the next ones need.
  bool is_in_place() const {
    const auto [low, high] = v.ends();
    const auto [first, last] = z.ends();
    return first <= high && low <= last;
  }
  // where the taps of the last result begin
  int64_t last(int d) const { return p[d] + q[d] * (z.n[d] - 1); }
};

// The transforms of a task's last execution: to make them takes longer than a short task. A call
// takes them for itself, so that others at the same time make their own.
struct Transforms {
  virtual ~Transforms() = default;
};
using KeptTransforms = std::atomic<Transforms*>;

// T as the data are, S as it is computed.
template <class S, class T>
int32_t direct(Problem<T>);
template <class S, class T>
int32_t through_fft(Problem<T>, KeptTransforms&);

}  // namespace qel::conv
