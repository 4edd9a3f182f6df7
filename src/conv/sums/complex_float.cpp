#include "conv/sums.hpp"

namespace qel::conv {
QEL_CONV_SUMS(ComplexFloat)
}  // namespace qel::conv
