#include "conv/sums.hpp"

namespace qel::conv {
QEL_CONV_SUMS(ComplexDouble)
}  // namespace qel::conv
