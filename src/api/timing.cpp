// Pixel clock and frame rate.
#include "api/sensor.h"
#include <algorithm>

namespace {

using namespace api;
using sensor::Clocks;

std::vector<uint32_t> ListClocks(CDevice &camera) { return camera.Sensor().Chip().PixelClocks().List(); }

VxIntegerRange GetRange(CDevice &camera)
{
    const Clocks clocks = camera.Sensor().Chip().PixelClocks();
    return {clocks.min, clocks.max, clocks.step};
}

uint32_t CountClocks(CDevice &camera) { return static_cast<uint32_t>(ListClocks(camera).size()); }
void CopyClocks(CDevice &camera, std::span<uint32_t> clocks)
{
    const auto list = ListClocks(camera);
    Require(clocks.size() == list.size());
    std::ranges::copy(list, clocks.begin());
}
uint32_t GetDefault(CDevice &camera) { return camera.Sensor().Chip().PixelClocks().standard; }
uint32_t Get(CDevice &camera) { return camera.Sensor().Chip().PixelClock(); }
void Set(CDevice &camera, uint32_t mhz) { AwakeSensor(camera).SetPixelClock(mhz); }

constexpr Command commands[] = {
    Row<CountClocks>(VX_PIXEL_CLOCK_GET_COUNT),
    Row<CopyClocks>(VX_PIXEL_CLOCK_GET_LIST),
    Row<GetRange>(VX_PIXEL_CLOCK_GET_RANGE),
    Row<GetDefault>(VX_PIXEL_CLOCK_GET_DEFAULT),
    Row<Get>(VX_PIXEL_CLOCK_GET),
    Row<Set>(VX_PIXEL_CLOCK_SET),
};

} // namespace

int vx_PixelClock(uint32_t handle, uint32_t command, void *parameter, uint32_t size)
{
    return Call(__func__, handle,
                [=](CDevice &camera) { RunCommand(commands, {}, camera, command, parameter, size); });
}

int vx_SetPixelClock(uint32_t handle, uint32_t value)
{
    return Call(__func__, handle, [=](CDevice &camera) -> Answer {
        LogValue(static_cast<int>(value));
        const sensor::Sensor &chip = camera.Sensor().Chip();
        if (value == VX_QUERY) return Value(static_cast<int>(chip.PixelClock()));
        if (value == VX_PIXEL_CLOCK_QUERY_DEFAULT)
            return Value(static_cast<int>(chip.PixelClocks().standard));
        if (value == VX_PIXEL_CLOCK_QUERY_STEP) return Value(static_cast<int>(chip.PixelClocks().step));
        AwakeSensor(camera).SetPixelClock(value);
        return {};
    });
}

int vx_GetPixelClockRange(uint32_t handle, uint32_t *min, uint32_t *max)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        const Clocks clocks = camera.Sensor().Chip().PixelClocks();
        if (min) *min = clocks.min;
        if (max) *max = clocks.max;
    });
}

int vx_SetFrameRate(uint32_t handle, double framesPerSecond, double *result)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        CSensorBase &sensor = camera.Sensor();
        const double rate = sensor.GetFrameRate();
        const bool current = framesPerSecond == double{VX_QUERY};
        if (current || framesPerSecond == double{VX_FRAME_RATE_QUERY_DEFAULT}) {
            CheckPointer(result, error::unspecified);
            *result = current ? rate : sensor.Chip().DefaultFrameRate();
            return;
        }
        AwakeSensor(camera);
        Require(framesPerSecond > 0);
        const KEM_RETURN_CODE code = CodeOf([&] {
            if (framesPerSecond != rate) sensor.SetFrameRate(framesPerSecond);
        });
        if (result) *result = sensor.GetFrameRate(); // in force, even after a failure
        CheckApplied(camera, code);
    });
}

int vx_GetFrameTimeRange(uint32_t handle, double *min, double *max, double *step)
{
    return Call(__func__, handle,
                [=](CDevice &camera) { ReturnRange(camera.Sensor().Chip().FrameTimes(), min, max, step); });
}

int vx_GetDuration(uint32_t camera, uint32_t mode, uint32_t *duration)
{
    return CallLibrary([=] {
        CheckPointer(duration);
        constexpr uint32_t ofCamera = 4, only = 25000;
        Require(mode == 1 || mode == 2 || mode == ofCamera);
        if (mode == ofCamera) {
            const CameraSelector selector(camera);
            const auto cameras = CCameraList::Instance().Read();
            const auto found =
                std::ranges::find_if(cameras, [&](const auto &c) { return selector.Takes(c); });
            Require(found != cameras.end(), error::noCamera);
            Require(devicedriver::KindOfBoard(found->boardType).reportsDuration, error::notSupportedByCamera);
        }
        *duration = only;
    });
}
