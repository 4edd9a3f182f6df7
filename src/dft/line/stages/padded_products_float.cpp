/*
 * Emits the code of PaddedProduct for ComplexFloat from the included templates.
 */
#include "dft/line/stages/padded_products.hpp"

namespace qel::dft {
template class PaddedProduct<ComplexFloat>;
}  // namespace qel::dft
