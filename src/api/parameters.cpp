// All settings at once: the defaults, and parameter sets.
#include "device/parameters/parameters.h"
#include "api/call.h"

namespace {

using namespace api;

// The record is a name, or null; nobody looks at its size.
template <auto action> constexpr Command ByName(uint32_t number)
{
    return {number, {.needed = false}, [](CDevice &camera, void *name, uint32_t) {
                action(camera, name ? static_cast<const char16_t *>(name) : u"");
            }};
}

constexpr Command commands[] = {
    Row<parameters::LoadFromCamera>(VX_PARAMETERS_LOAD_FROM_CAMERA),
    ByName<parameters::Load>(VX_PARAMETERS_LOAD_FILE),
    Row<parameters::SaveToCamera>(VX_PARAMETERS_SAVE_TO_CAMERA),
    ByName<parameters::Save>(VX_PARAMETERS_SAVE_FILE),
    Row(VX_PARAMETERS_GET_COUNT, [](CDevice &) { return uint32_t(1); }),
    Row(VX_PARAMETERS_HAS_CAMERA_SET,
        [](CDevice &camera) { return uint32_t(parameters::HasCameraSet(camera)); }),
    Row<parameters::EraseCameraSet>(VX_PARAMETERS_ERASE_CAMERA_SET),
};

} // namespace

int vx_ResetToDefault(uint32_t handle) { return Call(__func__, handle, parameters::ResetToDefault); }

int vx_LoadParameters(uint32_t handle, const char *name)
{
    return Call(__func__, handle, [=](CDevice &camera) { parameters::Load(camera, name ? name : ""); });
}

int vx_SaveParameters(uint32_t handle, const char *name)
{
    return Call(__func__, handle, [=](CDevice &camera) { parameters::Save(camera, name ? name : ""); });
}

int vx_ParameterSet(uint32_t handle, uint32_t command, void *parameter, uint32_t size)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        constexpr Refusals refusals{
            .unknown = error::invalidParameter, .null = error::nullPointer, .sizeFirst = true};
        RunCommand(commands, refusals, camera, command, parameter, size);
    });
}
