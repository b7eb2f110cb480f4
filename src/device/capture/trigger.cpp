// What starts a frame, and how long the driver waits for one.
#include "device/capture/engine.h"
#include "vexo.h"
#include <algorithm>
#include <chrono>

using namespace CapEng;
using devicedriver::CaptureConfiguration;

namespace {

// The application's trigger modes, and the driver's codes for them.
struct TriggerRow {
    uint32_t mode, code;
};
constexpr TriggerRow triggers[] = {
    {VX_TRIGGER_OFF, 0x000},       {VX_TRIGGER_FALLING, 0x20B},      {VX_TRIGGER_RISING, 0x10B},
    {VX_TRIGGER_SOFTWARE, 0x007},  {VX_TRIGGER_FALLING_SYNC, 0x211}, {VX_TRIGGER_RISING_SYNC, 0x111},
    {VX_TRIGGER_WHILE_LOW, 0x209}, {VX_TRIGGER_WHILE_HIGH, 0x109},
};

constexpr uint32_t globalShutterFlag = 0x10000;

// Frames for as long as the input is active: their number is not limited then.
constexpr bool FollowsLevel(uint32_t code) { return code == 0x109 || code == 0x209; }

} // namespace

void CCaptureEngine::SetTriggerMode(uint32_t mode)
{
    const auto row = std::ranges::find(triggers, mode & VX_TRIGGER_KIND, &TriggerRow::mode);
    Require(row != std::end(triggers));
    Require(!(row->mode & ~facts.triggerModes), error::notSupported);
    control.Configure([&](CaptureConfiguration &next) {
        next.trigger = (next.trigger & ~triggerCodeMask) | row->code;
        if (!facts.framesPerTrigger) return;
        if (FollowsLevel(row->code)) {
            if (!framesPerTriggerSet) next.framesPerTrigger = 0;
            framesPerTriggerSet = true;
        } else if (next.framesPerTrigger == 0) {
            next.framesPerTrigger = 1;
            framesPerTriggerSet = false;
        }
    });
    liveWithTrigger = row->mode != VX_TRIGGER_OFF && ((mode & VX_TRIGGER_LIVE) || FollowsLevel(row->code));
}

uint32_t CCaptureEngine::GetTriggerMode() const
{
    const auto row = std::ranges::find(triggers, control.TriggerCode(), &TriggerRow::code);
    return liveWithTrigger ? row->mode | VX_TRIGGER_LIVE : row->mode;
}

uint32_t CCaptureEngine::LeastFramesPerTrigger() const { return FollowsLevel(control.TriggerCode()) ? 0 : 1; }

void CCaptureEngine::WriteTrigger(const Settings &next)
{
    const auto setCount = [this](std::optional<uint32_t> count) {
        control.Configure([=](CaptureConfiguration &wanted) { wanted.framesPerTrigger = count.value_or(1); });
        framesPerTriggerSet = count.has_value();
    };
    const uint32_t delay = next.triggerDelay;
    Require(delay == 0 || (delay >= shortestDelay && delay <= longestDelay));
    control.Configure([=](CaptureConfiguration &wanted) { wanted.triggerDelay = delay; });
    setCount({});
    SetTriggerMode(next.triggerMode); // brings its own count
    if (const auto count = next.framesPerTrigger) {
        Require(facts.framesPerTrigger, error::notSupported);
        Require(*count >= LeastFramesPerTrigger() && *count <= mostFramesPerTrigger);
        setCount(count);
    }
}

void CCaptureEngine::SetFramesPerTrigger(uint32_t count)
{
    Settings next = GetSettings();
    next.framesPerTrigger = count;
    Apply(next);
}

void CCaptureEngine::SetTriggerDelay(uint32_t delay)
{
    Settings next = GetSettings();
    next.triggerDelay = delay;
    Apply(next);
}

void CCaptureEngine::SetFlashForGlobalShutter(bool on)
{
    control.Configure([=](CaptureConfiguration &next) { next.io.mode = (next.io.mode & ~0xFu) | on; });
}

void CCaptureEngine::SetGlobalShutterFlag(bool on)
{
    control.Suspend();
    control.Configure([=](CaptureConfiguration &next) {
        next.trigger = on ? next.trigger | globalShutterFlag : next.trigger & ~globalShutterFlag;
    });
    control.Resume();
}

void CCaptureEngine::SetTriggerTimes(uint32_t lead, uint32_t readout)
{
    constexpr uint32_t longestLead = 0x3FFF;
    control.Configure([=](CaptureConfiguration &next) { next.timingWord = readout; });
    if (lead) lead = std::clamp(lead, shortestDelay, longestLead);
    if (lead == control.Configuration().prescaler) return;
    control.Suspend();
    control.Configure([=](CaptureConfiguration &next) { next.prescaler = lead; });
    control.Resume();
}

// A trigger is only sent while the thread waits for frames: one that comes earlier would be lost.
void CCaptureEngine::ForceTrigger()
{
    Packet packet(0x0A);
    if (answersTriggers) {
        driver.Ask(packet, 4, 5, 3);
        Require(packet.Get(4) != 0, error::unspecified);
        return;
    }
    Require(frames.WaitUntilResting(std::chrono::milliseconds(100)), error::unspecified);
    driver.Send(packet, 2);
}

void CCaptureEngine::SetTiming(double exposureMs, double framesPerSecond)
{
    rules.exposure = exposureMs;
    if (framesPerSecond > 0) rules.frameTime = 1000 / framesPerSecond;
    UpdateTimeouts(noWait);
}

void CCaptureEngine::SetUserTimeout(uint32_t milliseconds)
{
    Settings next = GetSettings();
    next.userTimeout = milliseconds;
    Apply(next);
}

void CCaptureEngine::UpdateTimeouts(uint32_t wait)
{
    const CaptureConfiguration now = control.Configuration();
    const uint32_t code = now.trigger & triggerCodeMask;
    uint32_t driverWait = 0;
    if (initialized && IsExternalTrigger(code) && !rules.user)
        driver.Control(devicedriver::Request::TriggerWait, driverWait);
    control.SetTimeouts(ComputeTimeouts(rules, code, now.triggerDelay, wait, driverWait));
}
