#include "device/capture/flash.h"
#include "core/errors.h"
#include <algorithm>

namespace {

constexpr uint32_t lastFunction = 6, lineCount = 6;

// What an output does while a frame is exposed, low or high: once for triggered frames, and once for those
// that come by themselves.
constexpr struct {
    uint32_t triggered, free;
} pairs[] = {{1, 5}, {2, 6}};

uint32_t FunctionOf(const devicedriver::IoRecord &io) { return io.mode >> 16 & 0xF; }
void SetFunction(devicedriver::IoRecord &io, uint32_t function)
{
    io.mode = (io.mode & 0xFFFF) | function << 16;
}

} // namespace

FlashOutput::Times FlashOutput::GetTimes() const
{
    const auto io = control.Configuration().io;
    return {static_cast<int32_t>(io.flashDelay), io.flashDuration};
}

void FlashOutput::SetTimes(const Times &times, uint32_t offset)
{
    const int64_t longest = facts.longestFlash;
    Require(times.delay <= longest && times.duration <= longest);
    const bool off = times.delay == 0 && times.duration == 0;
    const bool early = int64_t(times.delay) + offset < LeastDelay();
    auto io = control.Configuration().io;
    io.flashDelay = early ? 0 : static_cast<uint32_t>(times.delay);
    io.flashDuration = times.duration ? std::max(times.duration, shortest) : 0;
    io.flashOffset = early || off ? 0 : offset;
    control.SetIo(io);
}

uint32_t FlashOutput::GetMode() const
{
    const auto io = control.Configuration().io;
    return FunctionOf(io) | io.lines << 4;
}

void FlashOutput::SetMode(uint32_t mode)
{
    const uint32_t function = mode & 0xF, lines = mode >> 4;
    Require(function <= lastFunction && lines < 1 << lineCount);
    const bool triggered = control.TriggerCode() != 0;
    for (const auto &pair : pairs) {
        Require(function != pair.free || !triggered, error::triggerActive);
        Require(function != pair.triggered || triggered, error::triggerMissing);
    }
    Require(lines == 0 || (lines & facts.flashLines), error::notSupportedByCamera);
    auto io = control.Configuration().io;
    SetFunction(io, function);
    io.lines |= lines & facts.flashLines; // a line stays until it gets another use
    control.SetIo(io);
}

void FlashOutput::FreeLine(uint32_t line)
{
    auto io = control.Configuration().io;
    io.lines &= ~(1u << (line - 1));
    control.SetIo(io);
}

void FlashOutput::FitTrigger()
{
    auto io = control.Configuration().io;
    const bool triggered = control.TriggerCode() != 0;
    for (const auto &pair : pairs) {
        const uint32_t fitting = triggered ? pair.triggered : pair.free;
        if (FunctionOf(io) == pair.triggered || FunctionOf(io) == pair.free) SetFunction(io, fitting);
    }
    control.SetIo(io);
}
