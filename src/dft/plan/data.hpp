/*
 * Copies blocks of lines from one layout to another, where a layout is a step between elements and
 * a distance between lines. For plain pointers, `move` looks at the steps of both sides and
 * chooses a copy along the lines, a copy across them or a transposition. The overloads with
 * Separate join or split real and imaginary parts: they try whole runs through move_runs first,
 * and otherwise treat the complex side as two arrays of reals with doubled steps and move each
 * part by itself. Values are not changed on the way.
 */
#pragma once

// Where lines lie, and how they get into dense blocks and back.

#include <cstdlib>

#include "base/types.hpp"
#include "trans/copy.hpp"

namespace qel::dft {

// Complex values with their parts in arrays of their own.
template <class C>
struct Separate {
  // Both parts share one index, so adding to the pair moves it as it would a pointer, and
  // templates written for pointers take it too.
  Real<C>*re, *im;
  Separate operator+(int64_t i) const { return {re + i, im + i}; }
};

// Element j of line l is at[j * step + l * apart].
template <class Data>
struct View {
  // Steps count elements of `at`: complex values for a pointer to them, reals for Separate.
  Data at;
  int64_t step, apart;
};

// Goes along the lines or across them, where the next elements are nearer.
template <class T>
void move(int64_t n, int64_t lines, View<T*> from, View<T*> to) {
  using trans::Lines, trans::Operand;
  const auto a = [&](int64_t ld, int64_t stride) {
    return Operand<const T>{from.at, size_t(ld), size_t(stride)};
  };
  const auto b = [&](int64_t ld, int64_t stride) {
    return Operand<T>{to.at, size_t(ld), size_t(stride)};
  };
  const size_t length = n, count = lines;
  // A single line needs no distance. If elements are adjacent along the lines on one side and
  // across them on the other, it is a transposition. Otherwise the inner loop takes the direction
  // with the smaller sum of steps: with steps 2 and 3 and distances 50 and 60, 5 is below 110 and
  // it follows the lines. Steps can be negative, hence the absolute values.
  if (lines == 1)
    copy_lines(Lines{1, length}, trans::Keep{}, a(0, from.step), b(0, to.step));
  else if (from.step == 1 && to.apart == 1)
    transpose(Lines{count, length}, trans::Keep{}, a(from.apart, 1), b(to.step, 1));
  else if (from.apart == 1 && to.step == 1)
    transpose(Lines{length, count}, trans::Keep{}, a(from.step, 1), b(to.apart, 1));
  else if (std::abs(from.step) + std::abs(to.step) < std::abs(from.apart) + std::abs(to.apart))
    copy_lines(Lines{count, length}, trans::Keep{}, a(from.apart, from.step), b(to.apart, to.step));
  else
    copy_lines(Lines{length, count}, trans::Keep{}, a(from.step, from.apart), b(to.step, to.apart));
}
// Runs that are adjacent on both sides move as a whole: run(from, to, length).
template <class From, class To, class Run>
bool move_runs(int64_t n, int64_t lines, const View<From>& from, const View<To>& to, Run run) {
  // Adjacent lines give n runs of `lines` elements, dense lines give `lines` runs of n. False
  // means that nothing was moved.
  if (from.apart == 1 && to.apart == 1) {
    for (int64_t j = 0; j < n; ++j) run(from.at + j * from.step, to.at + j * to.step, lines);
    return true;
  }
  if (from.step != 1 || to.step != 1) return false;
  for (int64_t l = 0; l < lines; ++l) run(from.at + l * from.apart, to.at + l * to.apart, n);
  return true;
}

template <class C>
Separate<C> parts(C* data) {
  // Relies on a complex value being two adjacent reals, the real part first.
  auto* const re = reinterpret_cast<Real<C>*>(data);
  return {re, re + 1};
}
template <class C>
void move(int64_t n, int64_t lines, View<Separate<C>> from, View<C*> to) {
  const auto join = [](Separate<C> a, C* __restrict b, int64_t count) {
    for (int64_t i = 0; i < count; ++i) b[i] = {a.re[i], a.im[i]};
  };
  if (move_runs(n, lines, from, to, join)) return;
  const Separate<C> target = parts(to.at);
  const int64_t step = 2 * to.step, apart = 2 * to.apart;
  move<Real<C>>(n, lines, {from.at.re, from.step, from.apart}, {target.re, step, apart});
  move<Real<C>>(n, lines, {from.at.im, from.step, from.apart}, {target.im, step, apart});
}
template <class C>
void move(int64_t n, int64_t lines, View<C*> from, View<Separate<C>> to) {
  const auto part = [](const C* a, Separate<C> b, int64_t count) {
    // The pointers come inside a struct, so the promise that they do not overlap is made on local
    // copies.
    Real<C>* __restrict re = b.re, * __restrict im = b.im;
    for (int64_t i = 0; i < count; ++i) re[i] = a[i].re, im[i] = a[i].im;
  };
  if (move_runs(n, lines, from, to, part)) return;
  const Separate<C> source = parts(from.at);
  const int64_t step = 2 * from.step, apart = 2 * from.apart;
  move<Real<C>>(n, lines, {source.re, step, apart}, {to.at.re, to.step, to.apart});
  move<Real<C>>(n, lines, {source.im, step, apart}, {to.at.im, to.step, to.apart});
}

}  // namespace qel::dft
