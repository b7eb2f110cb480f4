// The switches of an IMX sensor, and its numbered features.
#include "device/sensor/imx/imx.h"
#include <algorithm>
#include <cmath>
#include <cstring>

namespace sensor {

using namespace imx;

// ---- Switches

std::optional<PropRange> ImxSensor::RangeOf(Prop prop) const
{
    constexpr PropRange atStandstill{.frames = Frames::Stop};
    if (prop == Prop::GlobalShutter && !map.globalReset.empty()) return atStandstill;
    if (prop == Prop::LongExposure && !state.merged.mode) return atStandstill;
    if (prop == Prop::LongExposureRate)
        return PropRange{.max = std::numeric_limits<double>::max(), .step = 0};
    if (prop == Prop::GainBoost) return PropRange();
    return {};
}

// Changes how the board takes the frames: a second way of its own, and triggers by level.
void ImxSensor::SetCaptureOption(uint32_t flag, bool on)
{
    const uint32_t next = on ? state.captureOptions | flag : state.captureOptions & ~flag;
    const bool excluded = row.exclusiveOption && flag == 2 && (state.merged.mode || state.areasActive);
    Require(next == state.captureOptions || !excluded, error::notSupported);
    Change(state.captureOptions, next);
}

void ImxSensor::SetShutterMode(uint32_t mode)
{
    const BoardFacts &facts = board.Facts();
    Require(map.lateTrigger && (facts.Kind().largeLogic || facts.persistentMemory),
            error::notSupportedByCamera);
    Require(board.TriggerMode() == 0 && !state.merged.mode, error::notSupported);
    Change(state.shutterMode, mode);
}

// ---- Features

uint32_t ImxSensor::Features() const
{
    constexpr uint32_t extendedClocks = 0x40000;
    const BoardFacts &facts = board.Facts();
    uint32_t word = row.features & ~row.missing;
    if (row.overhead.extended && facts.IsNetwork()) word |= extendedClocks;
    if (facts.IsUsb() && !facts.fullRateLink) word &= ~row.missingOnSlowLink;
    if (facts.Kind().smallLogic) word &= ~row.missingOnSmallLogic;
    return word;
}

namespace {

uint32_t Take(std::span<const std::byte> record, uint32_t most = UINT32_MAX)
{
    uint32_t value;
    Require(record.size() == sizeof value);
    std::memcpy(&value, record.data(), sizeof value);
    Require(value <= most);
    return value;
}

void Answer(std::span<std::byte> record, std::span<const uint32_t> words)
{
    Require(record.size() == words.size_bytes());
    std::ranges::copy(std::as_bytes(words), record.begin());
}
void Answer(std::span<std::byte> record, uint32_t value) { Answer(record, std::span(&value, 1)); }

uint32_t Percent(double stage) { return static_cast<uint32_t>(std::lround((stage - 1) * 100)); }

} // namespace

void ImxSensor::Command(Group group, uint32_t number, std::span<std::byte> record)
{
    if (group != Group::Feature) return Sensor::Command(group, number, record);
    const auto among = [number](uint32_t first, uint32_t last) { return number >= first && number <= last; };
    const uint32_t needed = among(32, 35) ? 0x400 : among(41, 44) ? 0x1000 : among(68, 70) ? 0x40000 : 0;
    Require((Features() & needed) == needed, error::notSupported);
    const MergedFrames &merged = state.merged;
    // clang-format off
    switch (number) {
    case 1: return Answer(record, Features());
    case 22: case 25: case 36: case 60: case 68: case 84: return Answer(record, 0); // defaults

    // Images of several frames: their mode, the place of the first area, the lines, the place of the second.
    case 23: return Answer(record, merged.mode);
    case 24: return SetMergedMode(Take(record));
    case 26: return Answer(record, FirstAreaRange());
    case 27: return Answer(record, merged.first);
    case 28: return SetFirstArea(Take(record));
    case 55: return Answer(record, MergedFrames().lines);
    case 56: return Answer(record, static_cast<uint32_t>(MergedLineCounts().size()));
    case 57: return Answer(record, MergedLineCounts());
    case 58: return Answer(record, merged.lines);
    case 59: return SetMergedLines(Take(record));
    case 61: return Answer(record, SecondAreaRange());
    case 62: return Answer(record, merged.second);
    case 63: return SetSecondArea(Take(record));
    case 85: return Answer(record, MergedModes());

    // A further stage of gain, in percent above 1.
    case 32: return Answer(record, std::array{0u, uint32_t(row.mostGainStage), 1u});
    case 33: return Answer(record, Percent(StandardGainStage()));
    case 34: return Answer(record, Percent(state.gainStage));
    case 35: return Adjust(state.gainStage, 1 + Take(record, row.mostGainStage) / 100.0);

    // Options of the board: a second way of taking frames (2), triggers by level (4).
    case 37: return Answer(record, state.captureOptions & 2);
    case 38: return SetCaptureOption(2, Take(record) == 2);
    case 81: return Answer(record, 2);
    case 82: return SetCaptureOption(4, Take(record, 1));
    case 83: return Answer(record, (state.captureOptions & 4) != 0);

    // Depth of the samples: 2 10 bits, 4 12 bits.
    case 41: return Answer(record, 2 | 4);
    case 42: return Answer(record, row.standardDepth);
    case 43: return Answer(record, state.clock.depth);
    case 44: return SetDepth(Take(record));

    // Extended pixel clocks.
    case 69: return Answer(record, state.extendedClocks);
    case 70: return Change(state.extendedClocks, Take(record, 1));

    case 113: return Answer(record, state.shutterMode);
    case 114: return SetShutterMode(Take(record));

    // A frame that keeps its length.
    case 115: return Answer(record, state.fixedFrame);
    case 116: state.fixedFrame = Take(record) != 0; return;
    default: Fail(error::notSupported);
    }
    // clang-format on
}

} // namespace sensor
