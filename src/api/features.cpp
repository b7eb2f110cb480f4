// Device features: numbered functions of the camera's board and sensor.
#include "api/sensor.h"
#include "device/unopened/imagememoryswitch.h"

using namespace api;

namespace {

// The settings are copied, one flag is changed and the whole goes back, so the rest of the curve
// stays as it was. Any value but 0 switches the flag on.
void SetRawCurve(CDevice &camera, uint32_t on)
{
    CurveSettings next = camera.colors.Curve().GetSettings();
    next.rawToo = on != 0;
    camera.colors.SetCurve(next);
}

uint32_t GetFullRange(CDevice &camera) { return camera.automatics.GetSettings().balance.fullRange; }
void SetFullRange(CDevice &camera, uint32_t on)
{
    camera.automatics.Edit([=](auto &next) { next.balance.fullRange = on != 0; });
}

// Features of the conversion and the automatics. The sensor answers all others.
constexpr Command cameraFeatures[] = {
    Row(VX_FEATURE_GET_RAW_CURVE,
        [](CDevice &camera) -> uint32_t { return camera.colors.Curve().GetSettings().rawToo; }),
    Row<SetRawCurve>(VX_FEATURE_SET_RAW_CURVE),
    Row<GetFullRange>(VX_FEATURE_GET_FULL_RANGE_WHITE_BALANCE),
    Row<SetFullRange>(VX_FEATURE_SET_FULL_RANGE_WHITE_BALANCE),
};

using Switch = const ImageMemorySwitch &;

uint32_t GetMemoryMode(Switch memory) { return memory.Get(); }
// Only 1 switches the mode on. Any other number switches it off, even 2, unlike the setters above.
void SetMemoryMode(Switch memory, uint32_t on) { memory.Apply(on == 1); }
// This never answers 0: it returns 1 once Check has come back without throwing.
uint32_t HasMemoryMode(Switch memory)
{
    memory.Check();
    return 1;
}
uint32_t MemoryModeApplies(Switch memory) { return memory.IsApplicable(); }

// These rows take the switch and not a camera, so that one table serves open cameras and those
// named by their device id.
constexpr CommandOf<Switch> memoryCommands[] = {
    Row<GetMemoryMode>(VX_FEATURE_GET_MEMORY_MODE),
    Row<SetMemoryMode>(VX_FEATURE_SET_MEMORY_MODE),
    Row<HasMemoryMode>(VX_FEATURE_HAS_MEMORY_MODE),
    Row<MemoryModeApplies>(VX_FEATURE_GET_MEMORY_MODE_APPLIES),
};

} // namespace

int vx_DeviceFeature(uint32_t handle, uint32_t command, void *parameter, uint32_t size)
{
    const auto switchMemory = [=](const ImageMemorySwitch &memory) {
        RunCommand(memoryCommands,
                   {.unknown = error::invalidParameter, .null = error::nullPointer, .sizeFirst = true},
                   memory, command, parameter, size);
    };
    // With this flag the number is a device id and not the handle of an open camera, so it must be
    // caught before Call looks the handle up. The flag is removed to get the id.
    if (handle & VX_BY_DEVICE_ID)
        return CallLibrary([=] { switchMemory(ImageMemorySwitch(handle & ~VX_BY_DEVICE_ID)); });
    return Call(__func__, handle, [=](CDevice &camera) {
        // The camera's own table is asked first, then the one for the memory mode. What neither
        // knows goes to the sensor.
        if (HasCommand(cameraFeatures, command))
            return RunCommand(cameraFeatures, {}, camera, command, parameter, size);
        if (HasCommand(memoryCommands, command))
            return switchMemory(ImageMemorySwitch::OfOpenCamera(camera.capture.Facts().IsBehindSdk()));
        const auto run = [=, &camera] { Pass(camera, sensor::Group::Feature, command, parameter, size); };
        // Partial readout and exposure windows may take an I/O line as their input.
        const bool partial = command == VX_FEATURE_SET_PARTIAL_READOUT;
        if (!partial && command != VX_FEATURE_SET_EXPOSURE_WINDOW_MODE) return run();
        // The value is read only if there is a parameter of four bytes. Anything else counts as
        // off here and goes on to the sensor as it came.
        const bool on = parameter && size == sizeof(uint32_t) && *static_cast<uint32_t *>(parameter) != 0;
        // Only switching partial readout on conflicts with a sequencer in use; switching it off
        // stays possible.
        Require(!on || !partial || !camera.sequencer.IsInUse(), error::notSupported);
        // The sensor takes the new value first, and the uses of the lines are resolved after it
        // within the same change, so that they follow from the new state.
        camera.Change([&] {
            run();
            camera.ChangeLines(&CDevice::Settings::ResolveLineUses);
        });
    });
}
