// The search for the fastest pixel clock, in its new form and its old one.
#include "device/coordination/fastestclock.h"
#include "api/sensor.h"
#include <algorithm>

namespace {

using namespace api;

// The refusal goes by the chip's id, which is looked up in a list that its model carries. One
// model can thus allow the search for some ids and refuse it for others.
void CheckSensor(CDevice &camera)
{
    const sensor::Sensor &chip = camera.Sensor().Chip();
    Require(std::ranges::count(chip.GetModel().withoutClockSearch, chip.Id()) == 0, error::notSupported);
}

// The time is checked first, so a bad one fails before the sensor is woken. Both bounds are
// allowed: 4000 and 20000 pass, 3999 fails.
void CheckSearch(CDevice &camera, uint32_t measuringTime)
{
    Require(measuringTime >= 4000 && measuringTime <= 20000);
    AwakeSensor(camera);
    Require(!camera.automatics.GetSettings().brightness.exposure, error::automaticExposureOn);
    Require(!camera.capture.IsTriggerModeSet(), error::triggerActive);
}

// Callers treat this differently: vx_OptimalCameraTiming fails with invalidImageSize, while
// vx_SetOptimalCameraTiming returns a number of its own.
bool IsReduced(CDevice &camera)
{
    return camera.Sensor().GetBinning().bits || camera.Sensor().GetSubsampling().bits;
}

} // namespace

int vx_OptimalCameraTiming(uint32_t handle, uint32_t mode, VxOptimalTiming *timing, uint32_t size)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        const bool clock = mode & VX_OPTIMAL_PIXEL_CLOCK, rate = mode & VX_OPTIMAL_FRAME_RATE;
        // The tests stop at the first that fails, so a null timing is never read. A target pointer
        // is needed only for a result that mode asks for.
        Require(timing && size == sizeof *timing && (clock || rate));
        Require((!clock || timing->pixel_clock) && (!rate || timing->frame_rate));
        Require(timing->command == 0, error::notSupported);
        CheckSensor(camera);
        CheckSearch(camera, timing->measuring_time);
        Require(!IsReduced(camera), error::invalidImageSize);

        const uint8_t board = camera.GetBoardType();
        // The targets are written after the search has returned, so a search that throws leaves
        // the caller's values as they were.
        const FastestClock found = FindFastestClock(
            camera, {.measuringTime = timing->measuring_time,
                     .testImage = devicedriver::InterfaceOf(board) == devicedriver::interface::usb2,
                     .byBuffers = !devicedriver::IsOnUsb(board)});
        if (clock) *timing->pixel_clock = found.mhz;
        if (rate) *timing->frame_rate = found.frameRate;
    });
}

int vx_SetOptimalCameraTiming(uint32_t handle, uint32_t mode, int32_t measuring_time, uint32_t *pixel_clock,
                              double *frame_rate)
{
    // This comes before Call, so a null pointer gives this code even if the handle is invalid,
    // too.
    if (!pixel_clock || !frame_rate) return VX_INVALID_PARAMETER;
    const int result = Call(__func__, handle, [=](CDevice &camera) -> Answer {
        constexpr int reduced = 30; // a result that only this function has
        const sensor::BoardFacts &board = camera.GetBoardFacts();
        // A negative time becomes a huge number, -1 for example 4294967295, and fails the upper
        // bound in CheckSearch.
        const auto time = static_cast<uint32_t>(measuring_time);
        CheckSensor(camera);
        Require(!camera.Sensor().GetModule() && !camera.capture.Facts().IsBehindSdk(), error::notSupported);
        Require(!board.Kind().largeLogic && mode == 0, error::notSupported);
        CheckSearch(camera, time);
        if (IsReduced(camera)) return Value(reduced);

        const FastestClock found = FindFastestClock(
            camera, {.measuringTime = time, .testImage = !board.IsNetwork(), .wholeSensor = true});
        *pixel_clock = found.mhz;
        *frame_rate = found.frameRate;
        return {};
    });
    // An unknown handle has a different code here than in vx_OptimalCameraTiming; other results
    // pass unchanged.
    return result == VX_INVALID_HANDLE ? VX_FAILURE : result;
}
