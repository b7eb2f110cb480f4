// What starts a frame, and how long the driver waits for one.
#include "device/capture/engine.h"
#include <algorithm>
#include <chrono>

using namespace CapEng;
using devicedriver::CaptureConfiguration;

namespace {

// The application's trigger modes, the driver's codes for them, and what the application gets to read.
struct TriggerRow {
    uint32_t mode, code, answer;
};
// clang-format off
constexpr TriggerRow triggers[] = {
    {  0, 0x000, 0},      {  1, 0x20B, 1},      {  2, 0x10B, 2},      {  8, 0x007, 8},
    { 16, 0x211, 16},     { 32, 0x111, 32},     { 64, 0x209, 0x1040}, {128, 0x109, 0x1080},
};
// clang-format on

constexpr uint32_t liveFlag = 0x1000; // of a mode: live capture is allowed with it
constexpr uint32_t globalShutterFlag = 0x10000;

constexpr bool IsSynchronous(uint32_t mode) { return mode == 16 || mode == 32; }
// Frames for as long as the input is active: their number is not limited then.
constexpr bool FollowsLevel(uint32_t code) { return code == 0x109 || code == 0x209; }

} // namespace

void CCaptureEngine::SetTriggerMode(uint32_t mode)
{
    const auto row = std::ranges::find(triggers, mode & 0xFF, &TriggerRow::mode);
    Require(row != std::end(triggers));
    Require(!IsSynchronous(row->mode) || facts.synchronousTrigger, error::notSupported);
    liveWithTrigger = (mode | row->answer) & liveFlag;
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
}

uint32_t CCaptureEngine::GetTriggerMode() const
{
    const auto row = std::ranges::find(triggers, control.TriggerCode(), &TriggerRow::code);
    return row->answer;
}

uint32_t CCaptureEngine::LeastFramesPerTrigger() const { return FollowsLevel(control.TriggerCode()) ? 0 : 1; }

void CCaptureEngine::SetFramesPerTrigger(uint32_t count)
{
    Require(facts.framesPerTrigger, error::notSupported);
    Require(count >= LeastFramesPerTrigger() && count <= mostFramesPerTrigger);
    control.Configure([=](CaptureConfiguration &next) { next.framesPerTrigger = count; });
    framesPerTriggerSet = true;
    control.SendTimeouts();
}

void CCaptureEngine::SetTriggerDelay(uint32_t delay)
{
    control.Configure([=](CaptureConfiguration &next) { next.triggerDelay = delay; });
    UpdateTimeouts(noWait);
}

void CCaptureEngine::SetGlobalShutterFlag(bool on)
{
    control.Suspend();
    control.Configure([=](CaptureConfiguration &next) {
        next.trigger = on ? next.trigger | globalShutterFlag : next.trigger & ~globalShutterFlag;
    });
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
    rules.user = milliseconds;
    UpdateTimeouts(noWait);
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
