#pragma once

#include "dft/line/line.hpp"
#include "kernel_api/dft.hpp"

namespace qel::dft {

// Has a committed dense line computed where it lies, with little work memory. Prime lengths stay as
// they are.
template <class C>
Status avoid_workspace(DftDescriptor* descriptor);

}  // namespace qel::dft
