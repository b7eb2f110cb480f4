// Builds the shared pixel loops for 32-byte registers as avx2Loops.
#define VX_LOOPS avx2Loops
#define VX_REGISTER 32
#include "device/renderer/kernels/loops.h"
