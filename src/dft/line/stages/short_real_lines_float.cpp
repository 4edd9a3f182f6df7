/*
 * Emits the code of ShortRealLine for ComplexFloat from the included templates.
 */
#include "dft/line/stages/short_real_lines.hpp"

namespace qel::dft {
template class ShortRealLine<ComplexFloat>;
}  // namespace qel::dft
