/*
 * Compiles find_tiny for lines of complex doubles on both sides.
 */
#include "dft/line/kernels/tiny_lines.hpp"

namespace qel::dft {
template Tiny<ComplexDouble, ComplexDouble> find_tiny(Dir, int64_t);
}  // namespace qel::dft
