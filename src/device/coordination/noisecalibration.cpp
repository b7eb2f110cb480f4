/*
 * Measures the column noise once for each clock that the sensor's calibration names, then stores
 * the results together. RawFrames supplies the measurement with raw pictures and lets it set the
 * exposure. The work runs exclusively, from default settings and without hardware gain, so that
 * the user's settings don't colour the result.
 */
#include "device/coordination/noisecalibration.h"
#include "device/device.h"
#include "device/onboard/noisetables.h"
#include "device/parameters/parameters.h"
#include "device/sensor/noisecalibration.h"

namespace {

class RawFrames final : public noise::FrameSource {
public:
    RawFrames(CDevice &camera, int bits) : camera(camera), bits(bits)
    {
        // SetMode refuses while capture runs or the sensor is in standby, so capture has to be
        // stopped before an object is made.
        camera.colors.SetMode(bits == 8 ? VX_CM_SENSOR_RAW8 : VX_CM_SENSOR_RAW10);
    }

    noise::Frame Take() override
    {
        constexpr int attempts = 10;
        const auto freeze = [this] { camera.capture.FreezeVideo(VX_WAIT); };
        KEM_RETURN_CODE code = CodeOf(freeze);
        // Allows ten attempts in all: after the tenth failure `failed` is 10, and the last error
        // is thrown. An interruption ends the repeats sooner.
        for (int failed = 1; code != error::none; failed++, code = CodeOf(freeze)) {
            camera.capture.ThrowIfInterrupted();
            Require(failed < attempts, code);
        }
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
        camera.capture.StopCapture();
        // Clocks above 400 MHz are measured with 8 bits; 400 itself still gets 10.
        RawFrames frames(camera, mhz > fastestOfTenBits ? 8 : 10);
        // The number of finished passes is also the index of the one to come.
        calibration.Prepare(passes.size());
        passes.push_back(noise::MeasureColumns(frames, brightExposure));
    }
    // Reached only if no pass has thrown, so an incomplete set isn't stored.
    calibration.Store(passes, forced);
}

} // namespace

void CalibrateColumnNoise(CDevice &camera, bool forced)
{
    sensor::NoiseCalibration *calibration = camera.Sensor().GetNoiseCalibration();
    Require(calibration && camera.Sensor().IsAutomaticBlackLevel() && !camera.sequencer.IsInUse(),
            error::notSupported);
    // A table that was stored by force is replaced only by force. If no flags can be read, they
    // count as 0 and the calibration may go on.
    Require(forced || !(noise::FlagsOf(camera.driver, noise::Table::Measured).value_or(0) & noise::forced),
            error::notSupported);

    camera.RunExclusively([&](CDevice::Settings &next) {
        Calibrate(camera, *calibration, forced);
        // Makes the defaults the settings that remain after the run, in place of the earlier ones.
        next = camera.DefaultSettings();
    });
}
