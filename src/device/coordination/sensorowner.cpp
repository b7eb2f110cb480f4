// What a camera does for its sensor layer: each request goes to the part that it concerns.
#include "device/device.h"
#include "device/facts.h"
#include "device/unopened/netconfig.h"

namespace {

// Lets the sensor layer reach capture, display, engine and the other parts without knowing
// CDevice. Most methods hand the request on; those with logic of their own are SetPicture,
// OnSensorChanged and a few that filter or convert values.
class SensorOwner final : public sensor::Owner {
public:
    SensorOwner(CDevice &camera, const sensor::BoardFacts &facts)
        : Owner(camera.driver, facts), camera(camera), capture(camera.capture)
    {
    }

    uint32_t ColorMode() const override { return capture.GetColorMode(); }
    uint32_t Converter() const override { return capture.GetConverter(); }
    formats::PixelType PixelType() const override { return capture.GetPixelType(); }
    uint32_t TriggerMode() const override { return capture.GetTriggerMode(); }
    uint32_t ChosenTriggerMode() const override { return capture.GetChosenTrigger().mode; }
    bool TakesPlainTriggers() const override
    {
        // Plain means one frame for each trigger and no debouncing of the input.
        return capture.GetFramesPerTrigger() == 1 && capture.triggerInput.GetDebounceMode() == 0;
    }
    bool IsCapturing() const override { return capture.IsCaptureRunning(); }
    FlashSetting GetFlash() const override
    {
        const FlashOutput::Settings flash = capture.flash.GetSettings();
        return {flash.Function(), flash.times.duration};
    }
    std::optional<uint32_t> HotPixelThresholds() const override
    {
        const HotPixels::Settings now = camera.hotPixels.GetSettings();
        // Gives a threshold only if the sensor itself is to correct hot pixels. An empty result
        // means that it has nothing to do, which a threshold of 0 couldn't express.
        return now.mode & VX_HOTPIXEL_BY_SENSOR ? std::optional(now.threshold) : std::nullopt;
    }

    void SetSensorFlags(uint32_t mask, bool on) override { capture.SetSensorFlags(mask, on); }
    void ResendConfiguration() override { capture.ResendConfiguration(); }
    void SetGlobalShutterFlag(bool on) override { capture.SetGlobalShutterFlag(on); }
    void SetTiming(double exposureMs, double framesPerSecond) override
    {
        capture.SetTiming(exposureMs, framesPerSecond);
    }
    void SetMinTimeout(uint32_t ms) override { capture.SetMinTimeout(ms); }
    void SetTriggerTimes(const sensor::TriggerTimes &times) override
    {
        capture.SetTriggerTimes(times.lead, times.readout);
    }
    void EndTriggerDelay() override
    {
        // Leaves capture alone if there is no delay to end.
        if (capture.GetTriggerDelay()) capture.SetTriggerDelay(0);
    }
    void SetFlashForGlobalShutter(bool on) override { capture.SetFlashForGlobalShutter(on); }
    void SetFlash(const sensor::Flash &flash) override
    {
        capture.flash.SetTimes({flash.delay, flash.duration}, flash.offset);
    }
    void SetMirror(uint32_t effects) override { capture.SetMirror(effects); }
    void SetPicture(const sensor::PictureGeometry &picture) override;

    uint32_t ReadLogic(uint32_t area, uint32_t address) override
    {
        // The leading colons are needed: inside the class the plain name finds this method, which
        // hides the free function. WriteLogic below does the same.
        return ::ReadLogic(camera.GetDeviceId(), area, address);
    }
    void WriteLogic(uint32_t area, uint32_t address, uint32_t value) override
    {
        ::WriteLogic(camera.GetDeviceId(), area, address, value);
    }

    void OnSensorChanged(sensor::Frames frames, bool restarted) override
    {
        // Tells a picture that has only moved from other changes; automatics and lens are both
        // told which it is.
        const bool moves = frames == sensor::Frames::Move;
        // Comes first, so that the automatics already have the conditions of the new picture when
        // they hear of the change.
        camera.UpdateConditions();
        camera.automatics.OnSensorChanged(restarted, moves);
        // Cameras without a lens board have no `lens`.
        if (camera.lens) camera.lens->OnImageAreaChanged(camera.Sensor().GetPicture().area, moves);
        camera.sequencer.OnSensorChanged();
    }
    void SetOrigin(const sensor::Origin &origin) override
    {
        // Frames still on their way were taken with the earlier origin, so the largest number of
        // them goes along.
        camera.hotPixels.SetOrigin(origin, capture.MaxFramesInFlight());
    }
    void SetGainFactor(uint32_t percent) override { camera.hotPixels.SetGainFactor(percent); }

    void AskSharpness(const Rect &part, uint32_t wait, std::function<void(int32_t)> take) override
    {
        camera.sharpnessProbe.Measure(part, std::chrono::milliseconds(wait), std::move(take));
    }
    void OnFocusEnded() override { camera.RaiseMessage(VX_MESSAGE_FOCUS_ENDED); }
    void Post(uint32_t wait, std::function<void()> task) override
    {
        // The queue takes a point in time, so the wait in milliseconds is counted from this call.
        camera.tasks.Post(std::move(task), oslib::Clock::now() + std::chrono::milliseconds(wait));
    }

    void ResumeOrThrow(bool blockedByCaller) override { capture.RestartIfWanted(blockedByCaller); }

private:
    void SuspendCapture() override { capture.SuspendCapture(); }
    // Being noexcept, this and UnblockCapture must not let an error out: an exception that escaped
    // would end the program.
    void ResumeCapture() noexcept override { capture.ResumeCapture(); }
    void BlockCapture() override { capture.BlockCapture(); }
    void UnblockCapture() noexcept override { capture.UnblockCapture(); }
    void SetSoftwareColorGains(double red, double green, double blue) override
    {
        camera.engine.SetSoftwareColorGains(red, green, blue);
    }

    CDevice &camera;
    // The same object as camera.capture, kept for short access. Both references require the device
    // to outlive this owner.
    CCaptureEngine &capture;
};

void SensorOwner::SetPicture(const sensor::PictureGeometry &picture)
{
    // The display may refuse the size by throwing. Asking it first means that capture then still
    // has its former picture.
    camera.display.CheckSize({picture.area.Width(), picture.area.Height()});
    capture.SetPicture(picture);
}

} // namespace

std::unique_ptr<sensor::Owner> CDevice::MakeSensorOwner()
{
    // The board's facts are read here, once for each owner, so the driver has to be ready for it.
    return std::make_unique<SensorOwner>(*this, ReadBoardFacts(driver, status));
}
