// Gains, black level, test images and the depth of the samples of an IMX sensor.
#include "device/sensor/imx/imx.h"
#include <algorithm>
#include <cmath>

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
    return row.maxGain > 0 ? std::pow(row.maxGain, gain / 100.0) : Interpolate(curve, gain);
}

double ImxSensor::ColorFactor(int gain) const
{
    return row.maxGain > 0 ? std::pow(5, gain / 100.0) : Interpolate(row.colorGains, gain);
}

Amplification ImxSensor::AmplificationAt(int gain) const
{
    return {Percent(MasterFactor(gain)), Percent(ColorFactor(gain))};
}

// The chip amplifies in steps of decibels. The analog part takes as much as it can, a digital part the rest.
void ImxSensor::AppendSignal(RegisterBatch &batch) const
{
    constexpr double maxAnalog = 29.8, boost = 4;
    const auto code = [](double factor, int step) {
        return static_cast<uint32_t>(200 * std::log10(factor) / step);
    };
    const double stage = Has(Prop::GainStage) ? 1 + state[Prop::GainStage] / 100 : StandardGainStage();
    const double gain = MasterFactor(state.gains.master) * stage *
                        (Is(Prop::GainBoost) && !map.gainBoost.address ? boost : 1);
    const double analog = map.digitalGain ? std::min(gain, maxAnalog) : gain;
    batch.Write(map.gain, code(analog, map.gainStep), map.gainRegisters);
    if (map.digitalGain) batch.Write(map.digitalGain, code(gain / analog, 1), 2);
    const int blackest = state.options & wideBlackLevel         ? 4095
                         : state.clock.depth == VX_BIT_DEPTH_10 ? 127
                                                                : 511;
    const double blackLevel = OwnTestImage().image ? 0 : blackest * state.blackLevel / 255.0;
    batch.Write(map.blackLevel, static_cast<uint32_t>(blackLevel + 0.5), 2);
}

// ---- Test images

namespace {

// Whether the value of a test image is a level. Bars and chessboard have a second one, which falls as it
// rises.
constexpr bool HasLevel(uint32_t image)
{
    return image & (VX_TEST_IMAGE_GRAY | VX_TEST_IMAGE_VERTICAL_BARS | VX_TEST_IMAGE_CHESSBOARD);
}

} // namespace

std::pair<uint32_t, uint32_t> ImxSensor::TestImageRange(uint32_t image) const
{
    const uint32_t levels = state.clock.depth == VX_BIT_DEPTH_10 ? 1024 : 4096;
    switch (image) {
    case VX_TEST_IMAGE_GRAY:
        return {0, levels - 1};
    case VX_TEST_IMAGE_VERTICAL_BARS:
    case VX_TEST_IMAGE_CHESSBOARD:
        return {0, levels / 2 - 1};
    case VX_TEST_IMAGE_FADING_BARS: // the value chooses between two kinds
        return {0, 1};
    case VX_TEST_IMAGE_LINE:
        return {0, onChip.area.Height() - 1};
    case VX_TEST_IMAGE_COLUMN:
        return {0, onChip.area.Width() - 1};
    default:
        return {0, 0};
    }
}

void ImxSensor::WriteTestImage()
{
    const TestRegisters &at = map.test;
    const uint32_t levels = state.clock.depth == VX_BIT_DEPTH_10 ? 1024 : 4096, max = levels - 2,
                   value = state.test.value;
    const auto level = static_cast<uint32_t>(double(value) / levels * max + 1.5);
    int pattern = 0;                     // of the chip
    std::array<uint32_t, 4> values = {}; // two levels, column, line
    // clang-format off
    switch (OwnTestImage().image) {
    case VX_TEST_IMAGE_WHITE: pattern = 3; values = {max, max}; break;
    case VX_TEST_IMAGE_BLACK: pattern = 3; values = {1, 1}; break;
    case VX_TEST_IMAGE_HORIZONTAL_RAMP: pattern = 2; break;
    case VX_TEST_IMAGE_FADING_BARS: pattern = value ? 7 : 6; break;
    case VX_TEST_IMAGE_GRAY: pattern = 3; values = {level, level}; break;
    case VX_TEST_IMAGE_VERTICAL_BARS: pattern = 3; values = {level, max - level + 1}; break;
    case VX_TEST_IMAGE_CHESSBOARD: pattern = 1; values = {level, max - level + 1}; break;
    case VX_TEST_IMAGE_LINE: pattern = 5; values = {max, 1, 0, map.window.top + 10 + value}; break;
    case VX_TEST_IMAGE_COLUMN: pattern = 4; values = {max, 1, map.window.left + value}; break;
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

// ---- Depth of the samples

// The value of a test image is a level of the old depth, and becomes the same brightness in the new one.
void ImxSensor::DeriveDepth()
{
    const auto depth = static_cast<uint8_t>(Is(Prop::BitDepth) ? state[Prop::BitDepth] : row.standardDepth);
    if (std::exchange(state.depth, depth) != depth && HasLevel(OwnTestImage().image))
        state.test.value = depth == VX_BIT_DEPTH_10 ? state.test.value / 4 : state.test.value * 4;
}

} // namespace sensor
