#pragma once

// What the settings of a descriptor say about its data.

#include "kernel_api/dft.hpp"

namespace qel::dft {

inline bool is_single(const DftConfig& c) { return c.precision == DFT_SINGLE; }
inline bool is_in_place(const DftConfig& c) { return c.placement == DFT_IN_PLACE; }

// Complex values, or real ones with half a spectrum as complex elements or as real numbers.
inline bool is_real(const DftConfig& c) { return c.domain == DFT_REAL; }
inline bool is_separate(const DftConfig& c) {
  return !is_real(c) && c.complex_storage == DFT_SEPARATE_PARTS;
}
inline bool is_packed(const DftConfig& c) {
  return is_real(c) && c.conjugate_even_storage == DFT_PACKED_REALS;
}
inline bool has_half_spectrum(const DftConfig& c) { return is_real(c) && !is_packed(c); }

}  // namespace qel::dft
