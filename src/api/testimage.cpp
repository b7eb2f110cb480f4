// Test images, of the sensor or the board.
#include "api/sensor.h"
#include <tuple>

using namespace api;

int vx_SetSensorTestImage(uint32_t handle, uint32_t image, uint32_t value)
{
    return Call(__func__, handle,
                [=](CDevice &camera) { AwakeSensor(camera).SetSensorTestImage(image, value); });
}

int vx_GetSupportedTestImages(uint32_t handle, uint32_t *images)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        CheckPointer(images);
        *images = camera.Sensor().GetSupportedTestImages();
    });
}

int vx_GetTestImageValueRange(uint32_t handle, uint32_t image, uint32_t *min, uint32_t *max)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        CheckPointer(min);
        CheckPointer(max);
        std::tie(*min, *max) = camera.Sensor().GetTestImageValueRange(image);
    });
}

int vx_SetTestImage(uint32_t handle, uint32_t value)
{
    return Call(__func__, handle, [=](CDevice &) {
        LogValue(static_cast<int>(value));
        Fail(error::noMemoryBoard);
    });
}
