// What only camera modules do by themselves. Each module knows its own commands; every other camera reports
// that it has none.
#include "api/sensor.h"

namespace {

using namespace api;
using sensor::Group;

// The name has to come from the exported function: __func__ taken here would give "Pass" for all
// of them.
int Pass(const char *name, Group group, uint32_t handle, uint32_t command, void *parameter, uint32_t size)
{
    // The qualification is needed, as the local Pass hides the one in api. Command, parameter and
    // size go on unexamined, so whatever checks they need are left to the receiver.
    return Call(name, handle, [=](CDevice &camera) { api::Pass(camera, group, command, parameter, size); });
}

} // namespace

// clang-format off
int vx_Zoom(uint32_t handle, uint32_t command, void *parameter, uint32_t size)               { return Pass(__func__, Group::Zoom, handle, command, parameter, size); }
// These exports differ only in their group. A new one must name its own group, since the command
// number alone is passed on beside it and nothing here compares the two.
int vx_Sharpness(uint32_t handle, uint32_t command, void *parameter, uint32_t size)          { return Pass(__func__, Group::Sharpness, handle, command, parameter, size); }
int vx_Saturation(uint32_t handle, uint32_t command, void *parameter, uint32_t size)         { return Pass(__func__, Group::Saturation, handle, command, parameter, size); }
int vx_ScenePreset(uint32_t handle, uint32_t command, void *parameter, uint32_t size)        { return Pass(__func__, Group::ScenePreset, handle, command, parameter, size); }
int vx_FaceDetection(uint32_t handle, uint32_t command, void *parameter, uint32_t size)      { return Pass(__func__, Group::FaceDetection, handle, command, parameter, size); }
int vx_ImageStabilization(uint32_t handle, uint32_t command, void *parameter, uint32_t size) { return Pass(__func__, Group::ImageStabilization, handle, command, parameter, size); }
// clang-format on
