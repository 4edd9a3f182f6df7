/*
 * Instantiates PaddedProduct in single precision, with its default number of parts and with two.
 */
#include "dft/line/kernels/padded_products.hpp"

namespace qel::dft {
template class PaddedProduct<ComplexFloat>;
template class PaddedProduct<ComplexFloat, 2>;
}  // namespace qel::dft
