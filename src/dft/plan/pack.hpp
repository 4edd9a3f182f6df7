#pragma once

// Half a spectrum of real data as real numbers only.

#include "dft/plan/settings.hpp"

namespace qel::dft {

// The cells of value k on a line of n; -1 for none. The imaginary parts of value 0 and, for even n,
// of value n / 2 are zero, and only one format has cells for them.
struct Cells {
  int64_t re, im;
};
constexpr Cells cells(uint32_t format, int64_t n, int64_t k) {
  const bool ccs = format == DFT_CCS, perm = format == DFT_PERM && n % 2 == 0;
  if (k == 0) return {0, ccs ? 1 : -1};
  if (2 * k == n) return {ccs ? n : perm ? 1 : n - 1, ccs ? n + 1 : -1};
  const int64_t re = 2 * k - (ccs || perm ? 0 : 1);
  return {re, re + 1};
}

// How many cells a line of n has, but for a zero at the end.
constexpr int64_t cells(uint32_t format, int64_t n) {
  return format == DFT_CCS && n > 1 ? n + 1 : n;
}

// Whether a line in place is followed by a zero when it is reals again.
inline bool leaves_zero(const DftConfig& c) { return c.packed_format == DFT_CCS && is_in_place(c); }

// One transform of n1 or n1 by n2 reals: its values are dense, its cells have steps of their own.
//
// With two dimensions the columns of value 0 and n1 / 2 are spectra of real data themselves, and
// are packed along the second one.
template <class C>
struct Packed {
  using R = Real<C>;
  uint32_t format;
  int64_t n1, n2, step1, step2;

  int64_t row() const { return n1 / 2 + 1; }

  // visit(value, its two cells): all values between 0 and n1 / 2, as they lie.
  template <class Value, class Cell, class Visit>
  void for_pairs(Value* values, Cell* packed, Visit visit) const {
    packed += cells(format, n1, 1).re * step1;
    for (int64_t j = 0; j < n2; ++j)
      for (int64_t k = 1; 2 * k < n1; ++k) {
        Cell* const pair = packed + 2 * (k - 1) * step1 + j * step2;
        visit(values[j * row() + k], pair[0], pair[step1]);
      }
  }
  // visit(value, its cells along the first dimension): those whose columns are of real data
  template <class Visit>
  void for_real_columns(Visit visit) const {
    visit(0, cells(format, n1, 0));
    if (n1 % 2 == 0) visit(n1 / 2, cells(format, n1, n1 / 2));
  }
  bool is_real(int64_t j) const { return j == 0 || 2 * j == n2; }

  void pack(const C* values, R* out) const {
    for_pairs(values, out, [](const C& x, R& re, R& im) { re = x.re, im = x.im; });
    for_real_columns([&](int64_t k, Cells at) {
      if (at.im >= 0)
        for (int64_t j = 0; j < n2; ++j) out[at.im * step1 + j * step2] = 0;
      R* const column = out + at.re * step1;
      for (int64_t j = 0; 2 * j <= n2; ++j) {
        const C x = values[j * row() + k];
        const Cells along = cells(format, n2, j);
        column[along.re * step2] = x.re;
        if (along.im >= 0 && n2 > 1) column[along.im * step2] = is_real(j) ? 0 : x.im;
      }
    });
  }

  void unpack(const R* in, C* values) const {
    for_pairs(values, in, [](C& x, const R& re, const R& im) { x = {re, im}; });
    for_real_columns([&](int64_t k, Cells at) {
      const R* const column = in + at.re * step1;
      for (int64_t j = 0; 2 * j <= n2; ++j) {
        const Cells along = cells(format, n2, j);
        const C x = {column[along.re * step2], is_real(j) ? 0 : column[along.im * step2]};
        values[j * row() + k] = x;
        if (!is_real(j)) values[(n2 - j) * row() + k] = conj(x);
      }
    });
  }
};

}  // namespace qel::dft
