#define VX_CONVERT ConvertPortable
#define VX_REGISTER 16
#include "device/renderer/kernels/loops.h"
