/*
 * Instantiates the lookup of single-precision stages for Mode::crossed.
 */
#include "dft/line/kernels/table.hpp"

namespace qel::dft {
template Stage<ComplexFloat> find_stage<ComplexFloat, Mode::crossed>(Dir, int64_t);
}
