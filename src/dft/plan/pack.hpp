#pragma once

// Half a spectrum of real data as real numbers only.

#include "kernel_api/dft.hpp"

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

// One transform of n1 or n1 by n2 reals: its values are dense, its cells have steps of their own.
//
// With two dimensions the columns of value 0 and n1 / 2 are spectra of real data themselves, and
// are packed along the second one.
template <class C>
struct Packed {
  using R = Real<C>;
  uint32_t format;
  int64_t n1, n2, step1, step2;

  // visit(value, cells along the first dimension, whether it is a column of real data)
  template <class Visit>
  void for_columns(Visit visit) const {
    for (int64_t k = 0; k <= n1 / 2; ++k) visit(k, cells(format, n1, k), k == 0 || 2 * k == n1);
  }
  int64_t row() const { return n1 / 2 + 1; }

  void pack(const C* values, R* out) const {
    for_columns([&](int64_t k, Cells at, bool real) {
      R* const re = out + at.re * step1;
      R* const im = at.im < 0 ? nullptr : out + at.im * step1;
      for (int64_t j = 0; j < n2; ++j) {
        const C x = values[j * row() + k];
        if (im) im[j * step2] = real ? 0 : x.im;
        if (!real || n2 == 1) re[j * step2] = x.re;
      }
      if (!real || n2 == 1) return;
      for (int64_t j = 0; j <= n2 / 2; ++j) {
        const C x = values[j * row() + k];
        const Cells along = cells(format, n2, j);
        re[along.re * step2] = x.re;
        if (along.im >= 0) re[along.im * step2] = j == 0 || 2 * j == n2 ? 0 : x.im;
      }
    });
  }

  void unpack(const R* in, C* values) const {
    for_columns([&](int64_t k, Cells at, bool real) {
      const R* const re = in + at.re * step1;
      if (!real || n2 == 1) {
        for (int64_t j = 0; j < n2; ++j)
          values[j * row() + k] = {re[j * step2], real ? 0 : in[at.im * step1 + j * step2]};
        return;
      }
      for (int64_t j = 0; j <= n2 / 2; ++j) {
        const Cells along = cells(format, n2, j);
        const bool single = j == 0 || 2 * j == n2;
        const C x = {re[along.re * step2], single ? 0 : re[along.im * step2]};
        values[j * row() + k] = x;
        if (!single) values[(n2 - j) * row() + k] = {x.re, -x.im};
      }
    });
  }
};

}  // namespace qel::dft
