#include "conv/sums.hpp"

namespace qel::conv {
QEL_CONV_SUMS(double)
}  // namespace qel::conv
