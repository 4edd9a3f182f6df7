/*
 * Emits the code of ShortRealLine for ComplexDouble from the included templates.
 */
#include "dft/line/stages/short_real_lines.hpp"

namespace qel::dft {
template class ShortRealLine<ComplexDouble>;
}  // namespace qel::dft
