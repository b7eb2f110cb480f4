// White balance by hand.
#include "api/sensor.h"

using namespace api;

int vx_GetWhiteBalanceMultipliers(uint32_t handle, double *red, double *green, double *blue)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        const auto [r, g, b] = camera.engine.GetSettings().whiteBalance;
        if (red) *red = r;
        if (green) *green = g;
        if (blue) *blue = b;
    });
}

int vx_SetWhiteBalance(uint32_t handle, int32_t)
{
    return Call(__func__, handle, [](CDevice &) { Fail(error::unspecified); });
}

int vx_SetWhiteBalanceMultipliers(uint32_t handle, double, double, double)
{
    return Call(__func__, handle, [](CDevice &) { Fail(error::unspecified); });
}
