// The switches of an IMX sensor, and the device features that only this family has.
#include "core/commands.h"
#include "device/sensor/imx/imx.h"
#include <cmath>
#include <limits>

namespace sensor {

using namespace imx;

namespace {

constexpr uint32_t optionRegister = 1;

double PercentAbove1(double stage) { return std::round((stage - 1) * 100); }

} // namespace

uint32_t ImxSensor::Features() const { return row.tenBits ? VX_FEATURE_SUPPORTS_BIT_DEPTH : 0; }

std::optional<PropRange> ImxSensor::RangeOf(Prop prop) const
{
    constexpr PropRange whileStopped{.frames = Frames::Stop};
    if (prop == Prop::GlobalShutter && !generation.globalReset.empty()) return whileStopped;
    if (prop == Prop::LongExposure) return whileStopped;
    if (prop == Prop::LongExposureRate)
        return PropRange{.max = std::numeric_limits<double>::max(), .step = 0};
    if (prop == Prop::GainBoost || prop == Prop::FixedFrameLength) return PropRange();
    if (prop == Prop::CaptureOption || prop == Prop::LevelTrigger) return whileStopped;
    if (prop == Prop::GainStage && row.maxGainStage)
        return PropRange{0, double(row.maxGainStage), 1, PercentAbove1(StandardGainStage())};
    const BoardFacts &facts = board.Facts();
    if (prop == Prop::ShutterOption && generation.lateTrigger &&
        (facts.Kind().largeLogic || facts.persistentMemory))
        return PropRange{.max = UINT32_MAX, .frames = Frames::Stop};
    if (prop == Prop::BitDepth && row.tenBits)
        return PropRange{VX_BIT_DEPTH_10, VX_BIT_DEPTH_12, 2, double(row.standardDepth), Frames::RestartLive};
    if (prop == Prop::ExtendedClocks && HasExtendedClocks()) return PropRange{.frames = Frames::RestartLive};
    return {};
}

void ImxSensor::CheckExclusions() const
{
    const bool partial = bool(state.partial);
    const bool optionClashes =
        row.exclusiveOption && Is(Prop::CaptureOption) && (partial || state.areas.active);
    const bool mirrorClashes = partial && OwnMirror();
    Require(!optionClashes && !mirrorClashes &&
                !(partial && (Is(Prop::LevelTrigger) || Is(Prop::ShutterOption))),
            error::notSupported);
    Require(!partial || !Is(Prop::LongExposure), error::notSupportedByCamera);
    const auto [image, value] = OwnTestImage();
    Require(!value || TestImageRange(image).second);
}

void ImxSensor::OnPropSet(Prop prop)
{
    if (prop == Prop::LongExposure && Has(Prop::GainStage))
        state[Prop::GainStage] = PercentAbove1(StandardGainStage());
    if (prop == Prop::LevelTrigger) Require(!Is(prop) || !IsSoftwareTriggered(), error::notSupported);
    if (prop == Prop::FixedFrameLength) ChooseFrameRate(state.frameRate); // which stays as it is
}

void ImxSensor::SetShutterOption(uint32_t option)
{
    Require(Has(Prop::ShutterOption), error::notSupportedByCamera);
    Require(board.TriggerMode() == VX_TRIGGER_OFF && !state.partial, error::notSupported);
    Change(state[Prop::ShutterOption], option);
}

uint32_t ImxSensor::ReadChipRegister(uint32_t address)
{
    Require(address <= UINT16_MAX);
    if (address == optionRegister) return state.options;
    return generation.wiring.Read(board.Driver(), address);
}

// Writes past the cache, so that the value stays until the setting that owns the register changes. The option
// 0x80 only asks the chip to start again, which it does for any option.
void ImxSensor::WriteChipRegister(uint32_t address, uint32_t value)
{
    Require(address <= UINT16_MAX);
    if (address == optionRegister)
        return Reprogram([&] {
            state.options = value & 0x7F;
            ChooseFrameRate(state.frameRate); // which stays as it is
        });
    generation.wiring.Write(board.Driver(), address, value);
}

void ImxSensor::Command(Group group, uint32_t number, std::span<std::byte> record)
{
    if (group != Group::Feature) return Sensor::Command(group, number, record);
    using Imx = ImxSensor &;
    using Word = uint32_t;
    static constexpr CommandOf<Imx> features[] = {
        Row(VX_FEATURE_GET_SHUTTER_OPTION, [](Imx s) { return Word(s.state[Prop::ShutterOption]); }),
        Row(VX_FEATURE_SET_SHUTTER_OPTION, [](Imx s, Word option) { s.SetShutterOption(option); }),
        Row(VX_FEATURE_GET_FRAME_LENGTH_FIXED, [](Imx s) { return Word(s.Is(Prop::FixedFrameLength)); }),
        Row(VX_FEATURE_SET_FRAME_LENGTH_FIXED,
            [](Imx s, Word on) { s.SetProp(Prop::FixedFrameLength, on != 0); }),
    };
    RunCommand(features, {}, *this, number, record);
}

} // namespace sensor
