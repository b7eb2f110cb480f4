// The noise of a sensor's columns.
#include "api/sensor.h"
#include "device/coordination/noisecalibration.h"
#include "device/onboard/noisetables.h"
#include "device/sensor/noisecalibration.h"

using namespace api;

namespace {

void Clear(CDevice &camera)
{
    sensor::NoiseCalibration *calibration = camera.Sensor().GetNoiseCalibration();
    if (!calibration) return;
    const KEM_RETURN_CODE code = CodeOf([&] { noise::Clear(camera.driver, noise::Table::Measured); });
    calibration->Reload();
    Require(code == error::none, code);
}

void Calibrate(CDevice &camera, void *record, uint32_t size)
{
    AwakeSensor(camera);
    const auto *option = static_cast<uint32_t *>(size == sizeof(uint32_t) ? record : nullptr);
    CalibrateColumnNoise(camera, option && *option == VX_FPN_FORCED);
}

constexpr Command commands[] = {
    {VX_FPN_CALIBRATE, {.needed = false}, Calibrate},
    Row(VX_FPN_HAS_TABLE, [](CDevice &camera) -> uint32_t { return camera.Sensor().HasNoiseTable(); }),
    Row(VX_FPN_HAS_TABLE, [](CDevice &) {}), // a record of another size is passed over
    Row<Clear>(VX_FPN_CLEAR),
};

} // namespace

int vx_CalibrateFPN(uint32_t handle, uint32_t command, void *parameter, uint32_t size)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        RunCommand(commands, {.unknown = error::invalidParameter}, camera, command, parameter, size);
    });
}
