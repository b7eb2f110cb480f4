// Colour modes and how a raw frame becomes a picture in them.
#include "api/frame.h"

int vx_SetColorMode(uint32_t handle, int32_t mode)
{
    return api::Call(__func__, handle, [=](CDevice &camera) -> api::Answer {
        if (mode == VX_GET_COLOR_MODE) return api::Value(static_cast<int>(camera.capture.GetColorMode()));
        camera.SetColorMode(static_cast<uint32_t>(mode));
        return {};
    });
}
