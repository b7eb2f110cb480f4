/*
 * Measures the column noise of a sensor in raw frames and stores the result through the sensor's
 * NoiseCalibration. CalibrateColumnNoise notes the settings and stops capture; Calibrate then
 * resets the camera and makes one pass for each clock rate, in which RawFrames supplies the
 * pictures for MeasureColumns. The passes are stored together after the last one. Success leaves
 * the camera with its default settings, failure brings back the earlier ones, and a live picture
 * that ran before is continued.
 */
#include "device/conduct/noisecalibration.h"
#include "device/device.h"
#include "device/onboard/noisetables.h"
#include "device/parameters/parameters.h"
#include "device/sensor/noisecalibration.h"

namespace {

// Raw frames, in an image of the library's own.
class RawFrames final : public noise::FrameSource {
public:
    // Colour mode and screen are switched here and not switched back; that is left to finish at
    // the end of the calibration.
    RawFrames(CDevice &camera, int bits) : camera(camera), bits(bits)
    {
        const uint32_t colorMode = bits == 8 ? VX_CM_SENSOR_RAW8 : VX_CM_SENSOR_RAW10;
        camera.colors.SetMode(colorMode);
        camera.capture.SetScreen(colorMode);
    }

    noise::Frame Take() override
    {
        constexpr int attempts = 10;
        const auto freeze = [this] { camera.capture.FreezeVideo(VX_WAIT); };
        KEM_RETURN_CODE code = CodeOf(freeze);
        // The tenth failure in a row is passed on with its own code; any success before that ends
        // the loop.
        for (int failed = 1; code != error::none; failed++, code = CodeOf(freeze))
            Require(failed < attempts, code);
        const Image image = camera.images.Find(0).value();
        return {image.pixels, image.pitch, image.width, image.height, bits, camera.Sensor().Chip().IsColor()};
    }
    double SetExposure(double ms) override { return camera.Sensor().SetExposure(ms); }
    std::pair<double, double> Exposures() const override
    {
        const sensor::Range range = camera.Sensor().Chip().Exposures();
        return {range.min, range.max};
    }

private:
    CDevice &camera;
    const int bits;
};

void Calibrate(CDevice &camera, sensor::NoiseCalibration &calibration, bool forced)
{
    constexpr uint32_t fastestOfTenBits = 400; // MHz
    parameters::ResetToDefault(camera);
    camera.Sensor().SetHardwareGain({});
    std::vector<noise::Columns> passes;
    double brightExposure = 5; // ms
    for (const uint32_t mhz : calibration.Passes()) {
        // The colour mode can't change while capture runs, and the pass before may have left it
        // running.
        camera.capture.StopCapture();
        // 400 MHz itself still gets 10 bits, anything faster 8.
        RawFrames frames(camera, mhz > fastestOfTenBits ? 8 : 10);
        // The number of passes already measured is the index of the next: 0, then 1 and so on.
        calibration.Prepare(passes.size());
        passes.push_back(noise::MeasureColumns(frames, brightExposure));
    }
    calibration.Store(passes, forced);
}

} // namespace

void CalibrateColumnNoise(CDevice &camera, bool forced)
{
    sensor::NoiseCalibration *calibration = camera.Sensor().GetNoiseCalibration();
    Require(calibration && camera.Sensor().IsAutomaticBlackLevel(), error::notSupported);
    // Results marked as forced are replaced only by another forced run; flags that can't be read
    // count as unmarked.
    Require(forced || !(noise::FlagsOf(camera.driver, noise::Table::Measured).value_or(0) & noise::forced),
            error::notSupported);

    const bool live = camera.capture.IsLiveRunning();
    CDevice::Settings before = camera.GetSettings();
    // The saved settings get the trigger mode that capture reports, while their own is kept aside
    // to be set last.
    const uint32_t chosen = std::exchange(before.capture.triggerMode, camera.capture.GetTriggerMode());
    camera.capture.StopCapture(); // a pause would keep the trigger in force
    const auto finish = [&](const CDevice::Settings &settings) {
        camera.capture.StopCapture();
        // RawFrames had set the screen to a raw mode, so it is derived again from the display and
        // colour modes.
        camera.capture.SetScreen(
            CDisplay::ScreenColorMode(camera.display.GetMode(), camera.capture.GetColorMode()));
        camera.Apply(settings);
        if (live) camera.capture.Continue();
    };
    ChangeOrUndo([&] { Calibrate(camera, *calibration, forced); },
                 [&] {
                     finish(before);
                     camera.capture.SetTriggerMode(chosen); // waits again until the live picture has ended
                 });
    finish(camera.DefaultSettings());
}
