#include "dft/line/kernels/short_lines.hpp"

namespace qel::dft {
template auto ShortLine<ComplexFloat>::find<Dir::forward>(int64_t) -> Kernel;
}  // namespace qel::dft
