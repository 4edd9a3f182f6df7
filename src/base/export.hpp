#pragma once

#include "base/types.hpp"

// An export has C linkage and a name of its own; the exports.txt of its folder lists it.
#define QEL_EXPORT extern "C" __attribute__((visibility("default")))

// Stamp a macro M(letter, type) for each precision.
#define QEL_FOR_SD(M) M(s, float) M(d, double)
#define QEL_FOR_CZ(M) M(c, ComplexFloat) M(z, ComplexDouble)
#define QEL_FOR_SDCZ(M) QEL_FOR_SD(M) QEL_FOR_CZ(M)
