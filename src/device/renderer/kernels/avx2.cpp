#define VX_CONVERT ConvertAvx2
#define VX_REGISTER 32
#include "device/renderer/kernels/loops.h"
