// The switches of an IMX sensor, and the device features that only this family has.
#include "core/commands.h"
#include "device/sensor/imx/imx.h"
#include <cmath>
#include <limits>

namespace sensor {

using namespace imx;

namespace {

// Bits of VX_FEATURE_GET_SUPPORTED.
constexpr uint32_t hasGainStage = 0x400, hasBitDepth = 0x1000, hasMoreClocks = 0x40000;

uint32_t Percent(double stage) { return static_cast<uint32_t>(std::lround((stage - 1) * 100)); }

} // namespace

uint32_t ImxSensor::Features() const
{
    const BoardFacts &facts = board.Facts();
    uint32_t word = row.features & ~row.missing;
    if (row.overhead.extended && facts.IsNetwork()) word |= hasMoreClocks;
    if (facts.IsUsb() && !facts.fullRateLink) word &= ~row.missingOnSlowLink;
    if (facts.Kind().smallLogic) word &= ~row.missingOnSmallLogic;
    return word;
}

std::optional<PropRange> ImxSensor::RangeOf(Prop prop) const
{
    constexpr PropRange atStandstill{.frames = Frames::Stop};
    if (prop == Prop::GlobalShutter && !map.globalReset.empty()) return atStandstill;
    if (prop == Prop::LongExposure && !state.partial) return atStandstill;
    if (prop == Prop::LongExposureRate)
        return PropRange{.max = std::numeric_limits<double>::max(), .step = 0};
    if (prop == Prop::GainBoost) return PropRange();
    if (prop == Prop::BitDepth && (Features() & hasBitDepth))
        return PropRange{2, 4, 2, double(row.standardDepth), Frames::End};
    if (prop == Prop::MoreClocks && (Features() & hasMoreClocks)) return PropRange{.frames = Frames::End};
    return {};
}

void ImxSensor::CheckExclusions() const
{
    const bool partial = bool(state.partial);
    const bool optionClashes = row.exclusiveOption && state.captureOption && (partial || state.areas.active);
    const bool mirrorClashes = partial && OwnMirror() && !row.partialMirrored;
    Require(!optionClashes && !mirrorClashes && !(partial && (state.levelTrigger || state.shutterMode)),
            error::notSupported);
}

void ImxSensor::SetGainStage(uint32_t percent)
{
    Require(percent <= row.mostGainStage);
    Adjust(state.gainStage, 1 + percent / 100.0);
}

void ImxSensor::SetLevelTrigger(uint32_t on)
{
    Require(on <= 1);
    Require(!on || state.levelTrigger || !IsSoftwareTriggered(), error::notSupported);
    Change(state.levelTrigger, on);
}

void ImxSensor::SetShutterMode(uint32_t mode)
{
    const BoardFacts &facts = board.Facts();
    Require(map.lateTrigger && (facts.Kind().largeLogic || facts.persistentMemory),
            error::notSupportedByCamera);
    Require(board.TriggerMode() == VX_TRIGGER_OFF && !state.partial, error::notSupported);
    Change(state.shutterMode, mode);
}

// Either way the frame rate stays what it is.
void ImxSensor::FixFrame(bool on)
{
    if (on == (state.fixedFrame != 0)) return;
    const auto change = [&] {
        state.fixedFrame = on ? timing.period : 0;
        ChooseFrameRate(state.frameRate);
    };
    Reprogram(change, Frames::GoOn);
}

void ImxSensor::Command(Group group, uint32_t number, std::span<std::byte> record)
{
    if (group != Group::Feature) return Sensor::Command(group, number, record);
    const bool ofGainStage = number >= VX_FEATURE_GET_GAIN_STAGE_RANGE && number <= VX_FEATURE_SET_GAIN_STAGE;
    Require(!ofGainStage || (Features() & hasGainStage), error::notSupported);
    using Imx = ImxSensor &;
    using Word = uint32_t;
    static constexpr CommandOf<Imx> features[] = {
        ::Row(VX_FEATURE_GET_GAIN_STAGE_RANGE,
              [](Imx s) {
                  return VxIntegerRange{0, s.row.mostGainStage, 1};
              }),
        ::Row(VX_FEATURE_GET_GAIN_STAGE_DEFAULT, [](Imx s) { return Percent(s.StandardGainStage()); }),
        ::Row(VX_FEATURE_GET_GAIN_STAGE, [](Imx s) { return Percent(s.state.gainStage); }),
        ::Row(VX_FEATURE_SET_GAIN_STAGE, [](Imx s, Word percent) { s.SetGainStage(percent); }),
        ::Row(VX_FEATURE_GET_CAPTURE_OPTION_SUPPORTED, [](Imx) { return captureOptionFlag; }),
        ::Row(VX_FEATURE_GET_CAPTURE_OPTION_DEFAULT, [](Imx) { return Word(0); }),
        ::Row(VX_FEATURE_GET_CAPTURE_OPTION, [](Imx s) { return s.state.captureOption * captureOptionFlag; }),
        ::Row(VX_FEATURE_SET_CAPTURE_OPTION,
              [](Imx s, Word option) { s.Change(s.state.captureOption, option == captureOptionFlag); }),
        ::Row(VX_FEATURE_GET_LEVEL_TRIGGER_DEFAULT, [](Imx) { return Word(0); }),
        ::Row(VX_FEATURE_GET_LEVEL_TRIGGER, [](Imx s) { return Word(s.state.levelTrigger); }),
        ::Row(VX_FEATURE_SET_LEVEL_TRIGGER, [](Imx s, Word on) { s.SetLevelTrigger(on); }),
        ::Row(VX_FEATURE_GET_SHUTTER_OPTION, [](Imx s) { return s.state.shutterMode; }),
        ::Row(VX_FEATURE_SET_SHUTTER_OPTION, [](Imx s, Word mode) { s.SetShutterMode(mode); }),
        ::Row(VX_FEATURE_GET_FIXED_FRAME, [](Imx s) { return Word(s.state.fixedFrame != 0); }),
        ::Row(VX_FEATURE_SET_FIXED_FRAME, [](Imx s, Word on) { s.FixFrame(on != 0); }),
    };
    RunCommand(features, {}, *this, number, record.data(), static_cast<uint32_t>(record.size()));
}

} // namespace sensor
