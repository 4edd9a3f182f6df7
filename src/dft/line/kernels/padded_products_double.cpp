/*
 * Instantiates PaddedProduct in double precision, with its default number of parts.
 */
#include "dft/line/kernels/padded_products.hpp"

namespace qel::dft {
template class PaddedProduct<ComplexDouble>;
}  // namespace qel::dft
