/*
 * Searches the sensor's pixel clocks by running live capture at each candidate and watching the
 * camera's counters. If asked, KeepsUp first cuts off the clocks at which frames pile up in the
 * camera's buffers. LosesAtMost then looks for lost frames, in short trials with wide strides and
 * then in long ones clock by clock. FindFastestClock wraps the search in an exclusive run and
 * passes on only the clock found. Each trial changes clock and frame rate and leaves capture
 * running, so the next one stops it first.
 */
#include "device/coordination/fastestclock.h"
#include "device/device.h"
#include "oslib/time.h"
#include <algorithm>

namespace {

constexpr uint32_t glance = 20, quickTime = 3000; // ms, between two looks at the counters; of a rough trial

void WaitForGlance(CDevice &camera)
{
    camera.capture.ThrowIfInterrupted();
    oslib::Sleep(glance);
}

void SetFastest(CSensorBase &sensor, uint32_t mhz)
{
    sensor.SetPixelClock(mhz);
    // The shortest frame time depends on the clock, so it is read after the clock is set.
    sensor.SetFrameRate(1 / sensor.Chip().FrameTimes().min);
}

// Starts live capture, as fast as a clock allows. False: no frame comes.
bool Start(CDevice &camera, uint32_t mhz)
{
    camera.capture.ThrowIfInterrupted();
    camera.capture.StopCapture();
    SetFastest(camera.Sensor(), mhz);
    // Slow cameras get longer: at 50 frames per second this is 300 + 4 = 304, at 2 it is 400.
    const auto wait = static_cast<uint32_t>(quickTime / 10 + 200 / camera.Sensor().GetFrameRate());
    const KEM_RETURN_CODE code = CodeOf([&] { camera.capture.CaptureVideo(wait); });
    // Only a timeout speaks against the clock. Other errors end the whole search.
    Require(code == error::none || code == error::timeout, code);
    return code == error::none;
}

bool LosesAtMost(CDevice &camera, uint32_t mhz, uint32_t time, uint32_t allowed)
{
    camera.capture.StopCapture();
    // The counters run on from earlier trials, so only the difference from here counts. Capture is
    // stopped first, so that the previous clock adds nothing to it.
    const VxCaptureErrors before = camera.capture.GetCaptureStatus();
    if (!Start(camera, mhz)) return false;
    for (uint32_t passed = 0; passed < time; passed += glance) {
        WaitForGlance(camera);
        const VxCaptureErrors now = camera.capture.GetCaptureStatus();
        const auto since = [&](size_t kind) { return now.by_class[kind] - before.by_class[kind]; };
        // One timeout is enough to fail, whatever number of lost transfers is allowed.
        if (since(VX_LOST_TIMEOUT) || since(VX_LOST_TRANSFER) > allowed) return false;
    }
    return true;
}

// Whether frames leave the camera as fast as it makes them. True of a camera that counts no buffers.
bool KeepsUp(CDevice &camera, uint32_t mhz, uint32_t time)
{
    constexpr uint32_t second = 1000, manyBuffers = 10, allowedFailures = 1, allowedErrors = 1;
    if (!Start(camera, mhz)) return false;
    uint32_t failures = 0, errors = 0, errorSamples = 0;
    uint64_t seen = 0;
    // One failure is forgiven; the second ends the trial.
    for (uint32_t passed = glance; passed <= time && failures <= allowedFailures; passed += glance) {
        WaitForGlance(camera);
        const FrameFacts frame = camera.images.Find(camera.images.GetProgress().last).value_or(Image()).frame;
        const uint64_t buffers = frame.buffers, used = frame.buffersUsed;
        if (buffers == 0) return true;
        // Judges a frame once, though several looks may find it. Full buffers are a failure, and
        // with ten or more so is a use above a quarter: of 16, 4 pass and 5 fail.
        if (std::exchange(seen, frame.frameNumber) != frame.frameNumber)
            failures += used == buffers || (buffers >= manyBuffers && 4 * used > buffers);
        if (passed % second) continue;

        const uint32_t counted = CCameraList::Instance().ReadInformation(camera.GetDeviceId()).error_counter;
        errors += counted;
        errorSamples += counted != 0;
        failures += counted > 2 * allowedErrors;
        // Stops early after three quarters of the time if only about an eighth of the buffers is
        // in use, at most 2 of 16.
        if (passed >= time / 4 * 3 && buffers >= manyBuffers && used <= (buffers + 4) / 8) break;
    }
    // The average over the seconds that had errors, rounded: 3 errors in 2 such seconds give (3 +
    // 1) / 2 = 2, one failure more.
    failures += errorSamples && (errors + errorSamples / 2) / errorSamples > allowedErrors;
    return failures <= allowedFailures;
}

uint32_t Search(CDevice &camera, const ClockSearch &search)
{
    const sensor::Clocks offered = camera.Sensor().Chip().PixelClocks();
    std::vector<uint32_t> clocks = offered.List();
    std::erase_if(clocks, [&](uint32_t mhz) { return mhz > offered.max; });
    Require(!clocks.empty(), error::unspecified);

    if (search.byBuffers) {
        const auto keepsUp = [&](uint32_t mhz) {
            return KeepsUp(camera, mhz, std::max(search.measuringTime, 6000u));
        };
        // The highest clock is tried first, as nothing need be cut if it keeps up. Otherwise the
        // others are halved again and again, which relies on an ascending list where clocks that
        // keep up come before those that don't.
        if (!keepsUp(clocks.back()))
            clocks.erase(std::partition_point(clocks.begin(), clocks.end() - 1, keepsUp), clocks.end());
        Require(!clocks.empty(), error::unspecified);
    }

    // Down in strides until a short trial goes well, then thoroughly from just below the last that failed.
    constexpr size_t stride = 5;
    // With 20 clocks, failures at 19 and 14 and success at 9 make the thorough search start at 13.
    // If 19 succeeds at once, it starts at 19.
    size_t i = clocks.size() - 1;
    while (i >= stride && !LosesAtMost(camera, clocks[i], quickTime, 1)) i -= stride;
    i = std::min(i + stride - 1, clocks.size() - 1);
    while (i > 0 && !LosesAtMost(camera, clocks[i], search.measuringTime, 0)) i--;
    // Index 0 is reached when the clocks tried above it have failed, and is taken without a long
    // trial.
    return clocks[i];
}

} // namespace

FastestClock FindFastestClock(CDevice &camera, const ClockSearch &search)
{
    CSensorBase &sensor = camera.Sensor();
    FastestClock found{};
    camera.RunExclusively([&](CDevice::Settings &next) {
        camera.capture.cameraImages.Apply({}); // what stays in the camera loses nothing on its way
        if (search.testImage) Require(Attempt([&] { sensor.SetSensorTestImage(1, 0); }), error::notSupported);
        const auto [width, height] = sensor.GetAoiLimits().max;
        if (search.wholeSensor && !sensor.GetAoiList().active) sensor.SetAoi(RectOf(0, 0, width, height));
        const uint32_t mhz = Search(camera, search);
        camera.capture.StopCapture();
        // Set once more, because the last trial may have run at another clock than the one chosen.
        sensor.SetPixelClock(mhz);
        found = {sensor.Chip().PixelClock(), 1 / sensor.Chip().FrameTimes().min};
        next.sensor.clockMHz = found.mhz;
    });
    return found;
}
