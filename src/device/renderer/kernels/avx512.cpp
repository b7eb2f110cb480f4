// Builds the shared pixel loops for 64-byte registers as avx512Loops.
#define VX_LOOPS avx512Loops
#define VX_REGISTER 64
#include "device/renderer/kernels/loops.h"
