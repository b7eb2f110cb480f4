// What starts a frame, and how long the driver waits for one.
#include "core/insidecall.h"
#include "device/capture/engine.h"
#include "vexo.h"
#include <algorithm>
#include <chrono>
#include <utility>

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

CCaptureEngine::Trigger TriggerOf(uint32_t mode, std::optional<uint32_t> frames)
{
    CCaptureEngine::Trigger trigger{mode & (VX_TRIGGER_KIND_MASK | VX_TRIGGER_LIVE), frames};
    // A trigger that follows the level is always live.
    if (trigger.FollowsLevel()) trigger.mode |= VX_TRIGGER_LIVE;
    if (!(mode & VX_TRIGGER_KIND_MASK)) trigger.mode = VX_TRIGGER_OFF;
    return trigger;
}

} // namespace

// ---- The trigger in force, and one that waits

bool CCaptureEngine::CanBeLive(const Trigger &next) const
{
    return next.mode == VX_TRIGGER_OFF || (next.mode & VX_TRIGGER_LIVE && facts.triggeredLive);
}

bool CCaptureEngine::MustWait(const Trigger &next) const
{
    return next.mode != trigger.mode && IsWanted() && !(changesAll && CanBeLive(next));
}

uint32_t CCaptureEngine::TriggerModeWith(const Settings &next) const
{
    const Trigger wanted = TriggerOf(next.triggerMode, next.framesPerTrigger);
    return (wanted == pendingTrigger || MustWait(wanted) ? trigger : wanted).mode;
}

void CCaptureEngine::CheckTrigger(const Trigger &next) const
{
    const uint32_t kind = next.mode & VX_TRIGGER_KIND_MASK;
    Require(std::ranges::count(triggers, kind, &TriggerRow::mode) != 0);
    Require(!(kind & ~facts.triggerModes), error::notSupported);
    Require(!next.frames || facts.framesPerTrigger, error::notSupported);
    Require(next.Frames() >= next.MinFrames() && next.Frames() <= maxFramesPerTrigger);
}

void CCaptureEngine::PutInForce(const Trigger &next)
{
    const auto row = std::ranges::find(triggers, next.mode & VX_TRIGGER_KIND_MASK, &TriggerRow::mode);
    control.Configure([&](CaptureConfiguration &wanted) {
        wanted.trigger = (wanted.trigger & ~triggerCodeMask) | row->code;
        wanted.framesPerTrigger = facts.framesPerTrigger ? next.Frames() : 1;
    });
    trigger = next;
    pendingTrigger.reset();
}

// A trigger that waits already goes on waiting, also while a camera that came back is set up.
void CCaptureEngine::WriteTrigger(const Settings &next)
{
    const uint32_t delay = next.triggerDelay;
    Require(delay == 0 || (delay >= shortestDelay && delay <= longestDelay));
    control.Configure([=](CaptureConfiguration &wanted) { wanted.triggerDelay = delay; });
    const Trigger wanted = TriggerOf(next.triggerMode, next.framesPerTrigger);
    CheckTrigger(wanted);
    if (wanted == pendingTrigger) return;
    if (MustWait(wanted))
        pendingTrigger = wanted;
    else
        PutInForce(wanted);
}

// Puts a trigger in force in driver and chip; after a failure both have the old one.
void CCaptureEngine::SwitchTrigger(Trigger next)
{
    const auto before = std::pair(trigger, pendingTrigger);
    ChangeOrUndo(
        [&] {
            PutInForce(next);
            if (onTrigger) onTrigger();
        },
        [&] {
            PutInForce(before.first);
            pendingTrigger = before.second;
            if (onTrigger) onTrigger();
        });
}

void CCaptureEngine::ChooseTrigger(const Trigger &next)
{
    CheckTrigger(next);
    if (MustWait(next))
        pendingTrigger = next;
    else
        SwitchTrigger(next);
}

void CCaptureEngine::ChangeAll(const std::function<void()> &change)
{
    const auto waiting = std::exchange(pendingTrigger, {});
    changesAll = true;
    ChangeOrUndo(change, [&] {
        changesAll = false;
        pendingTrigger = waiting;
    });
    changesAll = false;
}

void CCaptureEngine::EndSinglePictureIfDone()
{
    if (pendingTrigger && asked.capture == RequestedCapture::Single && !IsWanted())
        Attempt([this] { StopCapture(); });
}

void CCaptureEngine::SetTriggerMode(uint32_t mode)
{
    Trigger next = TriggerOf(mode, GetChosenTrigger().frames);
    if (next.frames < next.MinFrames()) next.frames.reset();
    ChooseTrigger(next);
}

void CCaptureEngine::SetFramesPerTrigger(uint32_t count) { ChooseTrigger({GetChosenTrigger().mode, count}); }

void CCaptureEngine::SetTriggerDelay(uint32_t delay)
{
    Settings next = GetSettings();
    next.triggerDelay = delay;
    Apply(next);
}

void CCaptureEngine::SetFlashForGlobalShutter(bool on)
{
    control.Configure([=](CaptureConfiguration &next) { next.io.SetGlobalShutter(on); });
}

void CCaptureEngine::SetGlobalShutterFlag(bool on)
{
    SuspendCapture();
    control.Configure([=](CaptureConfiguration &next) {
        next.trigger = on ? next.trigger | globalShutterFlag : next.trigger & ~globalShutterFlag;
    });
    ResumeCapture();
}

void CCaptureEngine::SetTriggerTimes(uint32_t lead, uint32_t readout)
{
    constexpr uint32_t longestLead = 0x3FFF;
    control.Configure([=](CaptureConfiguration &next) { next.readoutTime = readout; });
    if (lead) lead = std::clamp(lead, shortestDelay, longestLead);
    if (lead == control.Configuration().triggerLead) return;
    SuspendCapture();
    control.Configure([=](CaptureConfiguration &next) { next.triggerLead = lead; });
    ResumeCapture();
}

void CCaptureEngine::BlockTriggers(int more)
{
    {
        std::lock_guard lock(triggering);
        triggerBlockers += more;
    }
    triggersUnblocked.notify_all();
}

// Boards that don't answer lose a trigger that comes too early, so it waits until the frame thread is ready.
void CCaptureEngine::ForceTrigger()
{
    using namespace std::chrono_literals;
    Require(answersTriggers || frames.WaitUntilResting(100ms), error::unspecified);
    std::unique_lock lock(triggering);
    const auto mayCome = [this] { return !triggerBlockers && (control.IsRunning() || control.IsIdle()); };
    Require(triggersUnblocked.wait_for(lock, InsideCallback::WaitLimit().value_or(1s), mayCome),
            error::accessDenied);
    SendTrigger();
}

void CCaptureEngine::SendTrigger()
{
    const SentOnce once;
    const int count = std::max(static_cast<int>(GetFramesPerTrigger()), 1);
    frames.ExpectTriggered(count); // they may come before the answer
    ChangeOrUndo(
        [this] {
            Packet packet(Packet::ForceTrigger);
            if (!answersTriggers) return driver.Send(packet, 2);
            driver.Ask(packet, 4, 5, 3);
            Require(packet.Get(4) != 0, error::unspecified);
        },
        [&] { frames.ExpectTriggered(-count); });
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
