#define VX_CONVERT ConvertSse41
#define VX_REGISTER 16
#include "device/renderer/kernels/loops.h"
