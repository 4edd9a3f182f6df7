#include "conv/sums.hpp"

namespace qel::conv {
QEL_CONV_SUMS(float)
}  // namespace qel::conv
