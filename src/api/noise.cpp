// The noise of a sensor's columns.
#include "api/sensor.h"
#include "device/features/noisetables.h"
#include "device/noisecalibration.h"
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

} // namespace

int vx_CalibrateFPN(uint32_t handle, uint32_t command, void *parameter, uint32_t size)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        auto *word = static_cast<uint32_t *>(size == sizeof(uint32_t) ? parameter : nullptr);
        switch (command) {
        case VX_NOISE_CALIBRATE:
            Awake(camera);
            return CalibrateColumnNoise(camera, word && *word == VX_NOISE_FORCED);
        case VX_NOISE_HAS_TABLE:
            Require(word || size != sizeof *word);
            if (word) *word = camera.Sensor().HasNoiseTable();
            return;
        case VX_NOISE_CLEAR:
            return Clear(camera);
        }
        Fail(error::invalidParameter);
    });
}
