/*
 * Instantiates the lookup of double-precision stages for Mode::joined.
 */
#include "dft/line/kernels/table.hpp"

namespace qel::dft {
template Stage<ComplexDouble> find_stage<ComplexDouble, Mode::joined>(Dir, int64_t);
}
