/*
 * Reads and changes the flash part of the driver's I/O record. GetSettings takes that record apart
 * into mode, times and offset, and Apply checks new settings and puts them back together; SetTimes
 * and SetMode change their share and pass through it. FitTrigger goes past Apply and rewrites just
 * the function, so onChange isn't called for it. The option lives in the object instead of the
 * record.
 */
#include "device/capture/flash.h"
#include "core/errors.h"
#include <algorithm>

namespace {

constexpr uint32_t lastFunction = VX_FLASH_FREE_RUN_HIGH, lineCount = 6;

// What an output does while a frame is exposed, low or high: once for triggered frames, and once for those
// that come by themselves.
constexpr struct {
    uint32_t triggered, free;
} pairs[] = {{VX_FLASH_TRIGGERED_LOW, VX_FLASH_FREE_RUN_LOW},
             {VX_FLASH_TRIGGERED_HIGH, VX_FLASH_FREE_RUN_HIGH}};

} // namespace

FlashOutput::Settings FlashOutput::GetSettings() const
{
    const auto io = control.Configuration().io;
    const Times times{static_cast<int32_t>(io.flashDelay), io.flashDuration};
    return {ModeOf(io.FlashFunction(), io.lines), times, io.flashOffset, option};
}

void FlashOutput::Apply(const Settings &next)
{
    const auto [delay, duration] = next.times;
    const uint32_t function = next.Function(), lines = next.Lines();
    const int64_t longest = facts.longestFlash;
    Require(delay <= longest && duration <= longest && function <= lastFunction && next.option <= 1);
    Require((lines & ~facts.flashLines) == 0, error::notSupportedByCamera);
    // With a minimum of 40, a delay of -500 and an offset of 520 make 20, which is too early, so
    // both are stored as 0. A delay of -100 with an offset of 500 is kept; it wraps in the
    // unsigned field, and GetSettings casts it back.
    const bool early = int64_t(delay) + next.offset < MinDelay();
    const auto before = control.Configuration().io;
    auto io = before;
    io.SetFlashFunction(function);
    io.lines = lines;
    io.flashDelay = early ? 0 : static_cast<uint32_t>(delay);
    io.flashDuration = duration ? std::max(duration, minDuration) : 0;
    io.flashOffset = early || next.times == Times() ? 0 : next.offset;
    const auto set = [this](const devicedriver::IoRecord &record) {
        control.SetIo(record);
        if (onChange) onChange();
    };
    ChangeOrUndo([&] { set(io); }, [&] { set(before); });
    // Changes last, so that a failure above leaves the old option with the old record.
    option = next.option;
}

void FlashOutput::SetTimes(const Times &times, uint32_t offset) { Apply({GetMode(), times, offset, option}); }

void FlashOutput::SetMode(uint32_t mode)
{
    const uint32_t function = mode & VX_FLASH_FUNCTION_MASK, lines = mode / VX_FLASH_ON_LINE_1;
    Require(function <= lastFunction && lines < 1 << lineCount);
    Require(facts.flashFunctions >> function & 1, error::notSupported);
    const bool triggered = control.TriggerCode() != 0;
    for (const auto &pair : pairs) {
        Require(function != pair.free || !triggered, error::triggerActive);
        Require(function != pair.triggered || triggered, error::triggerMissing);
    }
    // One line that the camera has is enough; the others asked for are masked out below, since
    // Apply would refuse them.
    Require(lines == 0 || (lines & facts.flashLines), error::notSupportedByCamera);
    Settings next = GetSettings();
    const uint32_t kept = next.Lines(); // a line stays until it gets another use
    next.mode = ModeOf(function, kept | (lines & facts.flashLines));
    Apply(next);
}

void FlashOutput::FitTrigger()
{
    auto io = control.Configuration().io;
    const bool triggered = control.TriggerCode() != 0;
    for (const auto &pair : pairs) {
        const uint32_t fitting = triggered ? pair.triggered : pair.free;
        // Low stays low and high stays high; functions outside the pairs are left as they are.
        if (io.FlashFunction() == pair.triggered || io.FlashFunction() == pair.free)
            io.SetFlashFunction(fitting);
    }
    control.SetIo(io);
}
