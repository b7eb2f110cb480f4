// Builds the shared pixel loops for 16-byte registers as portableLoops.
#define VX_LOOPS portableLoops
#define VX_REGISTER 16
#include "device/renderer/kernels/loops.h"
