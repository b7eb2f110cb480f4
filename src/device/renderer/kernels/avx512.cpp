#define VX_CONVERT ConvertAvx512
#define VX_REGISTER 64
#include "device/renderer/kernels/loops.h"
