/*
 * Instantiates the lookup of single-precision stages for Mode::plain.
 */
#include "dft/line/kernels/table.hpp"

namespace qel::dft {
template Stage<ComplexFloat> find_stage<ComplexFloat, Mode::plain>(Dir, int64_t);
}
