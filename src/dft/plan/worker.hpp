#pragma once

// What one thread does of a route.

#include "dft/line/engine.hpp"
#include "dft/plan/data.hpp"
#include "dft/plan/pack.hpp"
#include "dft/plan/route.hpp"
#include "dft/plan/team.hpp"

namespace qel::dft {

template <class Data>
struct DenseOf;
template <class T>
struct DenseOf<T*> {
  using type = T;
};
template <class C>
struct DenseOf<Separate<C>> {
  using type = C;
};
// What the elements become in a dense block.
template <class Data>
using Dense = typename DenseOf<Data>::type;

// Elements of a line of n on the side that has T, while the other one has Other.
template <class T, class Other>
constexpr int64_t length_of(int64_t n) {
  return Complex<T> && !Complex<Other> ? n / 2 + 1 : n;
}

// Where spectra lie in the output: the last value of each row, and where the first one begins.
template <class C>
struct Ends {
  const C* values = nullptr;
  const Real<C>* first_row = nullptr;
};

template <class C>
struct Worker {
  using R = Real<C>;

  const Route& route;
  Dir dir;
  R scale;
  Member me;
  int split;   // that of the route; beyond its axes for a thread by itself
  char* work;  // for a line, and for blocks behind that
  C* middle;   // the work array; null when the input serves
  Ends<C> ends;

  bool is_shared(int k) const { return k >= split; }
  void sync(int k) const {
    if (is_shared(k)) me.barrier->wait();
  }
  Range range(int k) const {
    return k == split ? me.share(route.axis[k].count, 1) : Range{0, route.axis[k].count};
  }

  // ---- complex data, and real data on their way to a spectrum ----

  template <class In, class Out>
  void forward(int k, In in, Out out) const {
    const Axis& a = route.axis[k];
    if (k == route.base) {
      pass(route.pass[route.first], in, out, scale, is_shared(k));
    } else {
      const Range r = range(k);
      for (int64_t i = r.begin; i < r.end; ++i) forward(k - 1, in + i * a.in, out + i * a.out);
    }
    if (k == route.first || !a.line) return;
    sync(k);
    pass(route.pass[k], out, out, R{1}, is_shared(k));
  }

  // ---- from a spectrum to real data: the same turned round ----

  void backward(int k, C* in, R* out) const {
    const Axis& a = route.axis[k];
    if (k != route.first && a.line) {
      C* const work_array = ends.values ? reinterpret_cast<C*>(out) : middle;
      C* const to = k == route.top && work_array ? work_array : in;
      sync(k);  // others may still need what the work array has
      pass(route.pass[k], in, to, R{1}, is_shared(k));
      sync(k);
      in = to;
    }
    if (k == route.base) return pass(route.pass[route.first], in, out, scale, is_shared(k));
    const Range r = range(k);
    for (int64_t i = r.begin; i < r.end; ++i) backward(k - 1, in + i * a.in, out + i * a.out);
  }

  // ---- packed spectra: each transform has its values in `middle` for a while ----

  void packed(const Packed<C>& format, R* in, R* out) const {
    const int last = route.levels - 1;
    const bool together = split < route.levels, packs = !together || me.index == 0;
    const Range r = together ? Range{0, route.batch.count} : me.share(route.batch.count, 1);
    for (int64_t i = r.begin; i < r.end; ++i) {
      R *const from = in + i * route.batch.in, *const to = out + i * route.batch.out;
      if (dir == Dir::forward)
        forward(last, from, middle);
      else if (packs)
        format.unpack(from, middle);
      if (together) me.barrier->wait();
      if (dir == Dir::backward)
        backward(last, middle, to);
      else if (packs)
        format.pack(middle, to);
      if (together) me.barrier->wait();
    }
  }

  // ---- all lines along one axis ----

  template <class In, class Out>
  void pass(const Pass& p, In in, Out out, R by, bool is_shared) const {
    lines(p, p.depth - 1, in, out, by, is_shared ? p.shared : -1);
  }

  template <class In, class Out>
  void lines(const Pass& p, int d, In in, Out out, R by, int shared) const {
    const Axis& a = p.over[d];
    const Range r = d == shared ? me.share(a.count, p.unit) : Range{0, a.count};
    if (d > 0) {
      for (int64_t i = r.begin; i < r.end; ++i)
        lines(p, d - 1, in + i * a.in, out + i * a.out, by, shared);
      return;
    }
    if constexpr (std::is_pointer_v<In>)
      if (p.tiny)
        return p.tiny({r.end - r.begin, p.in, a.in, p.out, a.out}, in + r.begin * a.in,
                      out + r.begin * a.out, by);
    if constexpr (std::is_pointer_v<In>) {
      if (p.way == Pass::columns)
        return columns(p, r.end - r.begin, in + r.begin, p.in, out + r.begin, p.out, by);
      if (p.way == Pass::rows && p.in == 1 && p.out == 1) {
        for (int64_t i = r.begin; i < r.end; ++i) row(p, in + i * a.in, out + i * a.out, by);
        return;
      }
    }
    if constexpr (std::is_pointer_v<In>) {
      const auto& short_line = engine<In, Out>(p).short_line;
      if (p.way == Pass::rows && short_line) {
        for (int64_t i = r.begin; i < r.end; ++i)
          short_line->run(dir, in + i * a.in, p.in, out + i * a.out, p.out, by);
        return;
      }
    }
    for (int64_t i = r.begin; i < r.end; i += p.block)
      block(p, std::min(p.block, r.end - i), a, in + i * a.in, out + i * a.out, by);
  }

  // The dense lines of both sides lie in one place when their elements are alike.
  static size_t block_bytes(const Pass& p, bool is_real) {
    const size_t values = whole_lines((is_real ? p.n / 2 + 1 : p.n) * p.block * sizeof(C));
    return is_real ? values + whole_lines(p.n * p.block * sizeof(R)) : values;
  }
  template <class In, class Out>
  void block(const Pass& p, int64_t count, const Axis& a, In in, Out out, R by) const {
    if constexpr (std::is_pointer_v<In>)
      if (count == 1 && p.way != Pass::rows) return columns(p, 1, in, p.in, out, p.out, by);
    using A = Dense<In>;
    using B = Dense<Out>;
    const int64_t begin = length_of<A, B>(p.n), end = length_of<B, A>(p.n);
    const int64_t apart = p.block;
    char* const first = work + route.line_work;
    char* const second =
        std::same_as<A, B> ? first : first + whole_lines(begin * apart * sizeof(A));
    A* const before = reinterpret_cast<A*>(first);
    B* const after = reinterpret_cast<B*>(second);
    move(begin, count, View<In>{in, p.in, a.in}, View<A*>{before, apart, 1});
    if (p.way == Pass::rows)
      row(p, before, after, by);
    else
      columns(p, count, before, apart, after, apart, by);
    move(end, count, View<B*>{after, apart, 1}, View<Out>{out, p.out, a.out});
  }

  void row(const Pass& p, C* in, C* out, R by) const { line(p).row(dir, in, out, by, work); }
  void row(const Pass& p, R* in, C* out, R by) const { real(p).forward_row(in, out, by, work); }
  void row(const Pass& p, C* in, R* out, R by) const {
    if (!ends.values) return real(p).backward_row(in, out, by, work);
    C* const whole = reinterpret_cast<C*>(work + route.line_work);  // block_bytes() has room for it
    std::copy_n(in, p.n / 2, whole);
    whole[p.n / 2] = ends.values[(out - ends.first_row) / p.n];
    real(p).backward_row(whole, out, by, work);
  }
  void columns(const Pass& p, int64_t count, C* in, int64_t is, C* out, int64_t os, R by) const {
    line(p).columns(dir, count, in, is, out, os, by, work);
  }
  void columns(const Pass& p, int64_t count, R* in, int64_t is, C* out, int64_t os, R by) const {
    real(p).forward_columns(count, in, is, out, os, by, work);
  }
  void columns(const Pass& p, int64_t count, C* in, int64_t is, R* out, int64_t os, R by) const {
    real(p).backward_columns(count, in, is, out, os, by, work);
  }
  template <class In, class Out>
  static const auto& engine(const Pass& p) {
    if constexpr (std::same_as<In, Out>)
      return *line(p).engine;
    else
      return *real(p).engine;
  }
  static const Line<C>& line(const Pass& p) { return *static_cast<const Line<C>*>(p.line); }
  static const RealLine<C>& real(const Pass& p) { return *static_cast<const RealLine<C>*>(p.line); }
};

}  // namespace qel::dft
