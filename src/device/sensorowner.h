// What a camera does for its sensor layer: each wish goes to the part that it concerns.
#pragma once
#include "device/autocontrol/autocontrol.h"
#include "device/capture/engine.h"
#include "device/closed/netconfig.h"
#include "device/focus/probe.h"
#include "device/hotpixels/hotpixels.h"
#include "device/onboard/sequencer.h"
#include "device/sensor/base.h"

// Most calls pass straight to the capture engine, the renderer, the automatics, the hot pixels or
// the sequencer. These are held by reference and must outlive this object. The only state of its
// own is the count of nested live pauses and whether the outermost one has to start live capture
// again. The functions deviceId, onFocusEnded and checkArea are called without a test, so they
// must be set before the sensor layer needs them; onArea may stay empty.
class SensorOwner final : public sensor::Owner {
public:
    SensorOwner(CDriver &driver, const sensor::BoardFacts &facts, CCaptureEngine &capture,
                renderer::CEngine &engine, autocontrol::AutoControl &automatics, HotPixels &hotPixels,
                sequencer::Sequencer &sequencer, TaskThread &tasks)
        : Owner(driver, facts), capture(capture), engine(engine), automatics(automatics),
          hotPixels(hotPixels), sequencer(sequencer), tasks(tasks)
    {
    }

    uint32_t ColorMode() const override { return capture.GetColorMode(); }
    uint32_t Converter() const override { return capture.GetConverter(); }
    formats::PixelType PixelType() const override { return capture.GetPixelType(); }
    uint32_t TriggerMode() const override { return capture.GetTriggerMode(); }
    // Plain means one frame for each trigger and debounce mode 0; either setting alone is enough
    // to say no.
    bool TakesPlainTriggers() const override
    {
        return capture.GetFramesPerTrigger() == 1 && capture.triggerInput.GetDebounceMode() == 0;
    }
    bool IsCapturing() const override { return capture.IsCaptureRunning(); }
    Strobe GetStrobe() const override
    {
        const FlashOutput::Settings flash = capture.flash.GetSettings();
        return {flash.Function(), flash.times.duration};
    }
    // Gives the threshold only while the mode has the bit VX_HOTPIXEL_BY_SENSOR; otherwise there
    // is no value, which differs from a threshold of 0.
    std::optional<uint32_t> HotPixelThresholds() const override
    {
        const HotPixels::Settings now = hotPixels.GetSettings();
        return now.mode & VX_HOTPIXEL_BY_SENSOR ? std::optional(now.threshold) : std::nullopt;
    }

    void SetSensorFlags(uint32_t mask, bool on) override { capture.SetSensorFlags(mask, on); }
    void ResendConfiguration() override { capture.ResendConfiguration(); }
    void SetGlobalShutterFlag(bool on) override { capture.SetGlobalShutterFlag(on); }
    void SetTiming(double exposureMs, double framesPerSecond) override
    {
        capture.SetTiming(exposureMs, framesPerSecond);
    }
    void SetLeastTimeout(uint32_t ms) override { capture.SetLeastTimeout(ms); }
    void SetTriggerTimes(const sensor::TriggerTimes &times) override
    {
        capture.SetTriggerTimes(times.lead, times.readout);
    }
    void EndTriggerDelay() override
    {
        // A delay that is already 0 is not set again.
        if (capture.GetTriggerDelay()) capture.SetTriggerDelay(0);
    }
    uint32_t ReadLogic(uint32_t area, uint32_t address) override
    {
        // The leading colons are needed, as this member hides the free function of the same name.
        // The id is asked for at each call, so a changed one takes effect at once.
        return ::ReadLogic(deviceId(), area, address);
    }
    void WriteLogic(uint32_t area, uint32_t address, uint32_t value) override
    {
        ::WriteLogic(deviceId(), area, address, value);
    }
    void SetFlashForGlobalShutter(bool on) override { capture.SetFlashForGlobalShutter(on); }
    void SetFlash(const sensor::Flash &flash) override
    {
        capture.flash.SetTimes({flash.delay, flash.duration}, flash.offset);
    }
    void OnSensorChanged(bool anew) override
    {
        automatics.FollowSensor(anew);
        sequencer.Follow();
    }
    void SetMirror(uint32_t effects) override { capture.SetMirror(effects); }
    void SetPicture(const sensor::Picture &picture) override
    {
        // This comes first because it may refuse the area by throwing; the capture engine then
        // still has the old picture.
        checkArea(picture.area);
        capture.SetPicture(picture.area, picture.sent,
                           {.binning = picture.binning.bits,
                            .boardBinning = picture.boardBinning.bits,
                            .boardSubsampling = picture.boardSubsampling.bits,
                            .sensorBinning = picture.sensorBinning.bits,
                            .sensorSubsampling = picture.sensorSubsampling.bits,
                            .mirror = picture.mirror},
                           picture.padding, picture.place);
        capture.SetLineOrder(picture.order);
        // Called last, so that a listener who asks the capture engine finds the new picture and
        // line order there.
        if (onArea) onArea(picture.area);
    }
    void SetOrigin(const sensor::Origin &origin) override
    {
        // The origin goes along with the most frames that may still be on their way at this
        // moment.
        hotPixels.SetOrigin(origin, capture.MostFramesOnTheirWay());
    }
    void SetGainFactor(uint32_t percent) override { hotPixels.SetGainFactor(percent); }
    void LetFramesGoOn(bool inLivePause) override
    {
        // Only the outermost pause that stopped live capture is ended early here. In a nested
        // pause, outside a pause, or when nothing has to start again, stalled frames are merely
        // resumed.
        if (!inLivePause || pauses > 1 || !restart) return capture.ResumeStalled();
        capture.GoOnLive();
        // Keeps RestartLive from continuing a second time. StopLive gives pauses 1 and restart
        // true, this call goes on live and clears restart, and RestartLive then only counts down
        // to 0.
        restart = false;
    }
    void AskSharpness(const Rect &part, uint32_t wait, std::function<void(int32_t)> take) override
    {
        probe.Order(part, std::chrono::milliseconds(wait), std::move(take));
    }
    void TellFocusEnded() override { onFocusEnded(); }
    void Post(uint32_t wait, std::function<void()> task) override
    {
        // The wait counts from this call, as it is turned into a point in time here.
        tasks.Post(std::move(task), oslib::Clock::now() + std::chrono::milliseconds(wait));
    }

    focus::Probe probe;
    std::function<uint32_t()> deviceId;
    std::function<void()> onFocusEnded;
    std::function<void(const Rect &)> checkArea; // may refuse it
    std::function<void(const Rect &)> onArea; // hears of the image's area, also when that is the same again

private:
    void SuspendCapture() override { capture.SuspendCapture(); }
    // Being noexcept, it must not let an exception out, which would end the process. The same
    // holds for RestartLive.
    void ResumeCapture() noexcept override { capture.ResumeCapture(); }
    void SetSoftwareColorGains(double red, double green, double blue) override
    {
        engine.SetSoftwareColorGains(red, green, blue);
    }

    void StopLive() override
    {
        // Only the outermost pause stops the capture and notes whether it has to start again; an
        // inner one would find it stopped and overwrite the answer. The count rises afterwards, so
        // if stopping throws, no pause is left open.
        if (pauses == 0) restart = capture.StopForChange();
        pauses++;
    }
    void RestartLive() noexcept override
    {
        // Each call must match one StopLive. After two stops the first call leaves 1 and does
        // nothing more; the second reaches 0 and continues if restart is still set.
        if (--pauses == 0 && restart) capture.ContinueLive();
    }

    CCaptureEngine &capture;
    renderer::CEngine &engine;
    autocontrol::AutoControl &automatics;
    HotPixels &hotPixels;
    sequencer::Sequencer &sequencer;
    TaskThread &tasks;
    // Depth of nested StopLive calls; 0 means that no pause is open.
    int pauses = 0;
    // Whether the end of the outermost pause must continue live capture. LetFramesGoOn clears it
    // when it has done so already.
    bool restart = false;
};
