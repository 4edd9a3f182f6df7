/*
 * Emits the code of ShortLine for ComplexFloat from the included templates.
 */
#include "dft/line/stages/short_lines.hpp"

namespace qel::dft {
template class ShortLine<ComplexFloat>;
}  // namespace qel::dft
