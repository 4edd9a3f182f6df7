/*
 * Compiles the lookup of turned stages by radix for complex floats.
 */
#include "dft/line/kernels/table.hpp"

namespace qel::dft {
template Stage<ComplexFloat> find_stage<ComplexFloat, Mode::turned>(Dir, int64_t);
}
