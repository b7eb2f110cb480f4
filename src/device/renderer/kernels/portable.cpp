#define VX_CONVERT ConvertPortable
#define VX_REGISTER 0
#include "device/renderer/kernels/loops.h"
