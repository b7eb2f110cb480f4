// Manual white balance: by the temperature of the light.
#include "api/sensor.h"
#include "device/autocontrol/colortemperature.h"
#include "device/sensor/registerfile.h"

namespace {

using namespace api;
using autocontrol::ColorTemperature;

ColorTemperature Now(CDevice &camera) { return camera.automatics.GetSettings().temperature; }

uint32_t MinKelvin(CDevice &camera, uint32_t rgbModel)
{
    return GetMinKelvin(autocontrol::ColorGains::Of(camera.Sensor().Chip()), rgbModel);
}

void SetKelvin(CDevice &camera, uint32_t kelvin)
{
    const uint32_t rgbModel = Now(camera).rgbModel;
    Require(kelvin >= MinKelvin(camera, rgbModel) && kelvin <= ColorTemperature::highest);
    camera.automatics.SetColorTemperature({kelvin, rgbModel});
}

void SetRgbModel(CDevice &camera, uint32_t rgbModel)
{
    Require(ColorTemperature::IsRgbModel(rgbModel), error::notSupported);
    camera.automatics.SetColorTemperature(
        {std::max(Now(camera).kelvin, MinKelvin(camera, rgbModel)), rgbModel});
}

template <uint32_t value> uint32_t Constant(CDevice &) { return value; }

// Only camera modules have presets.
sensor::Module &ModuleOf(CDevice &camera)
{
    Require(camera.Sensor().GetModule(), error::notSupported);
    return *camera.Sensor().GetModule();
}

bool IsForPresets(uint32_t command)
{
    return command == VX_COLOR_TEMPERATURE_SET_PRESET_BY_NAME ||
           (command >= VX_COLOR_TEMPERATURE_SET_PRESET && command <= VX_COLOR_TEMPERATURE_GET_PRESET_DEFAULT);
}

void SetPreset(CDevice &camera, uint32_t preset)
{
    sensor::Module &module = ModuleOf(camera);
    camera.Sensor().EditModule([&](auto &next) {
        next.preset = preset;
        module.offers.Check(next);
        module.DropLoadedRegisters();
    });
}

uint32_t GetPreset(CDevice &camera)
{
    ModuleOf(camera);
    return camera.Sensor().Chip().Current().module.preset;
}

void LoadRegisters(CDevice &camera, const char16_t *path)
{
    Require(path);
    sensor::Module &module = ModuleOf(camera);
    AwakeSensor(camera);
    module.LoadRegisters(sensor::ReadRegisterFile(path));
}

constexpr Command commands[] = {
    Row<SetKelvin>(VX_COLOR_TEMPERATURE_SET),
    Row<SetRgbModel>(VX_COLOR_TEMPERATURE_SET_MODEL),
    Row<Constant<ColorTemperature::rgbModels>>(VX_COLOR_TEMPERATURE_GET_MODEL_SUPPORTED),
    Row(VX_COLOR_TEMPERATURE_GET, [](CDevice &camera) { return Now(camera).kelvin; }),
    Row(VX_COLOR_TEMPERATURE_GET_MODEL, [](CDevice &camera) { return Now(camera).rgbModel; }),
    Row(VX_COLOR_TEMPERATURE_GET_MIN,
        [](CDevice &camera) { return MinKelvin(camera, Now(camera).rgbModel); }),
    Row<Constant<ColorTemperature::highest>>(VX_COLOR_TEMPERATURE_GET_MAX),
    Row<Constant<ColorTemperature::step>>(VX_COLOR_TEMPERATURE_GET_STEP),
    Row<Constant<ColorTemperature().kelvin>>(VX_COLOR_TEMPERATURE_GET_DEFAULT),
    Row<Constant<ColorTemperature().rgbModel>>(VX_COLOR_TEMPERATURE_GET_MODEL_DEFAULT),
    Row<SetPreset>(VX_COLOR_TEMPERATURE_SET_PRESET),
    Row<GetPreset>(VX_COLOR_TEMPERATURE_GET_PRESET),
    Row(VX_COLOR_TEMPERATURE_GET_PRESET_SUPPORTED,
        [](CDevice &camera) { return ModuleOf(camera).offers.presets; }),
    Row(VX_COLOR_TEMPERATURE_GET_PRESET_DEFAULT,
        [](CDevice &camera) { return ModuleOf(camera).offers.standard.preset; }),
};

} // namespace

int vx_ColorTemperature(uint32_t handle, uint32_t command, void *parameter, uint32_t size)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        const sensor::Module *const module = camera.Sensor().GetModule();
        Require(module && IsForPresets(command) ? module->offers.presets != 0
                                                : camera.Sensor().Chip().HasColorGains(),
                error::notSupported);
        if (command == VX_COLOR_TEMPERATURE_SET_PRESET_BY_NAME)
            return LoadRegisters(camera, static_cast<const char16_t *>(parameter));
        if (HasCommand(commands, command)) // unknown commands do nothing, and succeed
            RunCommand(commands, {.null = error::nullPointer, .sizeFirst = true}, camera, command, parameter,
                       size);
    });
}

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
