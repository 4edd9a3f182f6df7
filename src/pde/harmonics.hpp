#pragma once

// What the sine and cosine transforms ask of the DFT: of n values x_j the sums with
// cos(2 pi j m / n) and with sin(2 pi j m / n), and the way back.

#include "dft/line/line.hpp"
#include "pde/group.hpp"

namespace qel::pde {

template <class V>
struct Wave {
  V cosine, sine;
};

// The values x stand at the beginning of the work memory, and the spectrum takes their place. Its
// element 0 is x[0], the sum of all; waves 0 < 2m <= n are read and written by number.
template <class T>  // float, double: one line
struct Harmonics {
  using C = std::conditional_t<sizeof(T) == 4, ComplexFloat, ComplexDouble>;

  dft::Status make(int64_t n, dft::Memory& memory) { return make_line(n, memory, &line_); }
  size_t work_bytes() const { return size() * sizeof(T) + line_.work_bytes; }

  void analyse(T* x) const { line_.forward_row(x, reinterpret_cast<C*>(x), 1, x + size()); }
  // x_j = x[0] + (-1)^j cosine(n / 2) + 2 (the sum of all other waves at j)
  void synthesise(T* x) const { line_.backward_row(reinterpret_cast<C*>(x), x, 1, x + size()); }
  static Wave<T> wave(const T* x, int64_t m) { return {x[2 * m], -x[2 * m + 1]}; }
  static void set_wave(T* x, int64_t m, Wave<T> w) { x[2 * m] = w.cosine, x[2 * m + 1] = -w.sine; }

 private:
  size_t size() const { return round_up<size_t>(line_.n + 2, 64 / sizeof(T)); }

  dft::RealLine<C> line_;
};

// Two neighbouring lines travel as one complex line: the transforms are linear. Its elements m and
// n - m together hold the waves of both.
template <class T>
struct Harmonics<Group<T>> {
  using V = Group<T>;
  using C = typename Harmonics<T>::C;

  dft::Status make(int64_t n, dft::Memory& memory) { return make_line(n, memory, &line_); }
  size_t work_bytes() const { return line_.n * sizeof(V) + line_.work_bytes; }

  void analyse(V* x) const { run(dft::Dir::forward, x); }
  void synthesise(V* x) const { run(dft::Dir::backward, x); }
  Wave<V> wave(const V* x, int64_t m) const {
    const V a = x[m], b = x[line_.n - m];
    return {T(.5) * (a + b), T(.5) * turned(a - b)};
  }
  [[gnu::always_inline]] void set_wave(V* x, int64_t m, const Wave<V>& w) const {
    const V turn = turned(w.sine);
    x[m] = w.cosine - turn, x[line_.n - m] = w.cosine + turn;
  }

 private:
  void run(dft::Dir dir, V* x) const {
    constexpr int lines = V::lines / 2;
    C* const z = reinterpret_cast<C*>(x);
    line_.columns(dir, lines, z, lines, z, lines, 1, x + line_.n);
  }
  // i * x
  static V turned(const V& x) { return {turned(x.a), turned(x.b)}; }
  static Vec<T> turned(Vec<T> x) { return {add_alternately(Vec<C>{}, swap_parts(Vec<C>{x.v})).v}; }

  dft::Line<C> line_;
};

}  // namespace qel::pde
