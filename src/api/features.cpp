// Device features: numbered functions of the camera's board and sensor.
#include "api/frame.h"

using namespace api;

namespace {

void SetRawCurve(CDevice &camera, uint32_t on)
{
    CurveWishes next = camera.GetToneCurve().GetSettings();
    next.rawToo = on != 0;
    camera.SetCurve(next);
}

// Those that are not the sensor's business.
constexpr Command cameraFeatures[] = {
    Row(VX_FEATURE_GET_RAW_CURVE,
        [](CDevice &camera) -> uint32_t { return camera.GetToneCurve().GetSettings().rawToo; }),
    Row<SetRawCurve>(VX_FEATURE_SET_RAW_CURVE),
};

} // namespace

int vx_DeviceFeature(uint32_t handle, uint32_t command, void *parameter, uint32_t size)
{
    // A device id in place of a handle: the setting of a camera memory, which no camera here has.
    if (handle & VX_BY_DEVICE_ID) return TranslateErrorCode(error::notSupported);
    return Call(__func__, handle, [=](CDevice &camera) {
        if (HasCommand(cameraFeatures, command))
            return RunCommand(cameraFeatures, {}, camera, command, parameter, size);
        const std::span record(static_cast<std::byte *>(parameter), parameter ? size : 0);
        const auto run = [&] { camera.Sensor().Command(sensor::Group::Feature, command, record); };
        if (command != VX_FEATURE_SET_PARTIAL_READOUT) return run();
        camera.Change([&] {
            run();
            if (const uint32_t line = camera.Sensor().Chip().Current().partial.IoLine())
                camera.capture.flash.FreeLine(line);
        });
    });
}
