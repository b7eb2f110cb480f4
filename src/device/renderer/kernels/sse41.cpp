// Builds the loops as sse41Loops; both macros must precede the include.
#define VX_LOOPS sse41Loops
#define VX_REGISTER 16
#include "device/renderer/kernels/loops.h"
