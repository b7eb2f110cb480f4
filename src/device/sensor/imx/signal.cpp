// Gains, black level and test images of an IMX sensor, and its numbered features.
#include "device/sensor/imx/imx.h"
#include <algorithm>
#include <cmath>
#include <cstring>

namespace sensor {

using namespace imx;

namespace {

double Interpolate(std::span<const GainPoint> curve, int gain)
{
    for (size_t i = 1; i < curve.size(); i++) {
        const auto &[low, lowFactor] = curve[i - 1];
        const auto &[high, highFactor] = curve[i];
        if (gain <= high) return std::lerp(lowFactor, highFactor, double(gain - low) / (high - low));
    }
    return curve.back().factor;
}

} // namespace

// ---- Gains and black level

double ImxSensor::MasterFactor(int gain) const
{
    constexpr GainPoint curve[] = {{0, 1}, {25, 2}, {50, 4}, {75, 10}, {100, 24}};
    return row.mostGain > 0 ? std::pow(row.mostGain, gain / 100.0) : Interpolate(curve, gain);
}

double ImxSensor::ColorFactor(int gain) const
{
    return row.mostGain > 0 ? std::pow(5, gain / 100.0) : Interpolate(row.colorGains, gain);
}

std::array<uint32_t, 4> ImxSensor::GainFactors(int gain) const
{
    const auto percent = [](double factor) { return static_cast<uint32_t>(factor * 100 + 0.5); };
    const uint32_t color = IsColor() ? percent(ColorFactor(gain)) : 100;
    return {percent(MasterFactor(gain)), color, color, color};
}

void ImxSensor::SetGains(const Gains &gains)
{
    if (IsColor())
        board.SetColorGains(ColorFactor(gains.red), ColorFactor(gains.green), ColorFactor(gains.blue));
    Adjust(state.gain, MasterFactor(gains.master));
}

void ImxSensor::SetBlackLevel(bool, uint8_t offset) { Adjust(state.blackLevel, offset); }

// The chip amplifies in steps of decibels: first its analog part, then, where there is one, the digital part.
void ImxSensor::WriteSignal(RegisterBatch &batch) const
{
    constexpr double mostAnalog = 29.8, boost = 4;
    const auto code = [](double factor, int step) {
        return static_cast<uint32_t>(200 * std::log10(factor) / step);
    };
    const double gain =
        state.gain * state.gainStage * (state.gainBoost && !map.gainBoost.address ? boost : 1);
    const double analog = map.digitalGain ? std::min(gain, mostAnalog) : gain;
    batch.Write(map.gain, code(analog, map.gainStep), map.gainRegisters);
    if (map.digitalGain) batch.Write(map.digitalGain, code(gain / analog, 1), 2);
    const int blackest = state.clock.depth == 2 ? 127 : 511;
    const double blackLevel = state.test.image ? 0 : blackest * state.blackLevel / 255.0;
    batch.Write(map.blackLevel, static_cast<uint32_t>(blackLevel + 0.5), 2);
}

// ---- Test images

namespace {

// Those with a level (and wedges that fall from it), and those with the place of a line.
constexpr uint32_t white = 0x1, black = 0x2, bars = 0x4, wedge = 0x2000, grey = 0x20000, columns = 0x80000,
                   rows = 0x80000000, line = 0x100000, column = 0x200000;
constexpr bool HasLevel(uint32_t image) { return image & (grey | columns | rows); }

} // namespace

std::pair<uint32_t, uint32_t> ImxSensor::TestImageRange(uint32_t image) const
{
    const uint32_t levels = state.clock.depth == 2 ? 1024 : 4096;
    const uint32_t most = image == grey      ? levels
                          : image == columns ? levels / 2
                          : image == rows    ? levels / 2
                          : image == wedge   ? 2
                          : image == line    ? aoi.Height()
                          : image == column  ? aoi.Width()
                                             : 1;
    return {0, most - 1};
}

void ImxSensor::SetTestImage(uint32_t image, uint32_t value)
{
    Require((image & ~model.testImages) == 0);
    Change(state.test, {image, value});
}

void ImxSensor::WriteTestImage()
{
    const TestRegisters &at = map.test;
    const uint32_t levels = state.clock.depth == 2 ? 1024 : 4096, most = levels - 2, value = state.test.value;
    const auto level = static_cast<uint32_t>(double(value) / levels * most + 1.5);
    int pattern = 0;                     // of the chip
    std::array<uint32_t, 4> values = {}; // two levels, column, line
    // clang-format off
    switch (state.test.image) {
    case white: pattern = 3; values = {most, most}; break;
    case black: pattern = 3; values = {1, 1}; break;
    case bars: pattern = 2; break;
    case wedge: pattern = value ? 7 : 6; break;
    case grey: pattern = 3; values = {level, level}; break;
    case columns: pattern = 3; values = {level, most - level + 1}; break;
    case rows: pattern = 1; values = {level, most - level + 1}; break;
    case line: pattern = 5; values = {most, 1, 0, map.window.top + 10 + value}; break;
    case column: pattern = 4; values = {most, 1, map.window.left + value}; break;
    }
    // clang-format on
    const bool on = pattern != 0, wholeArea = pattern != 4 && pattern != 5;
    const uint32_t mode = on | wholeArea << 1 | (at.normal && on) << 2 | (on ? at.patterns[pattern - 1] : 0);
    chip.Write(at.mode, mode, at.normal ? 0xFF : 0xFB);
    if (at.normal) chip.SetBits(at.normal, 1, !on);
    for (size_t i = 0; i < values.size(); i++) {
        chip.Write(at.values[i].address, values[i] & 0xFF);
        chip.Write(at.values[i].address + 1, values[i] >> 8, at.values[i].highMask);
    }
}

// ---- Switches

bool ImxSensor::Has(Prop prop) const
{
    if (prop == Prop::GlobalShutter) return !map.globalReset.empty();
    if (prop == Prop::LongExposure) return !state.merged.mode;
    return prop == Prop::LongExposureRate || prop == Prop::GainBoost;
}

void ImxSensor::Set(Prop prop, double value)
{
    const bool on = value != 0;
    if (prop == Prop::GainBoost) Adjust(state.gainBoost, on);
    if (prop == Prop::LongExposureRate) Adjust(state.longExposureRate, value);
    if (prop == Prop::GlobalShutter) Change(state.globalReset, on);
    if (prop == Prop::LongExposure && on != state.longExposure)
        Reprogram([&] {
            state.longExposure = on;
            state.gainStage = StandardGainStage();
        });
}

void ImxSensor::SetDepth(uint32_t depth)
{
    Require(depth == 2 || depth == 4);
    if (depth == state.depth) return;
    Reprogram([&] {
        state.depth = static_cast<uint8_t>(depth);
        if (HasLevel(state.test.image))
            state.test.value = depth == 2 ? state.test.value / 4 : state.test.value * 4;
    });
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
    Require(map.lateTrigger && (facts.type == 0x60 || facts.persistentMemory), error::notSupportedByCamera);
    Require(board.TriggerMode() == 0 && !state.merged.mode, error::notSupported);
    Change(state.shutterMode, mode);
}

// ---- Features

uint32_t ImxSensor::Features() const
{
    constexpr uint32_t extendedClocks = 0x40000;
    const BoardFacts &facts = board.Facts();
    uint32_t word = row.features & ~row.missing;
    if (row.overhead.extended && (facts.highClock || facts.IsNetwork())) word |= extendedClocks;
    if (facts.IsUsb() && !facts.fullRateLink) word &= ~row.missingOnSlowLink;
    if (facts.type == 0x62) word &= ~row.missingOnType62;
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
