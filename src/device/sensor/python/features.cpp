// The switches of a PYTHON sensor, the device features that only this family has, and its registers for
// service tools.
#include "core/commands.h"
#include "device/sensor/python/python.h"
#include "oslib/files.h"
#include "oslib/user.h"
#include <sstream>

namespace sensor {

using namespace python;

namespace {

// Numbers of registers that the chip doesn't have. Service tools reach settings of the library by them.
constexpr uint32_t optionRegister = 0x1001, rowLengthRegister = 0x1002, dumpRegister = 0x1099;
constexpr uint32_t registerCount = 512;

} // namespace

uint32_t PythonSensor::Features() const
{
    return state.automaticBlackLevel ? VX_FEATURE_SUPPORTS_FPN_CORRECTION : 0;
}

std::optional<PropRange> PythonSensor::RangeOf(Prop prop) const
{
    constexpr PropRange whileStopped{.frames = Frames::Stop};
    if (prop == Prop::LongExposure) return whileStopped;
    if (prop == Prop::CaptureOption || prop == Prop::LevelTrigger) return whileStopped;
    if (prop == Prop::GainBoost && HasOption(offersBoost)) return PropRange();
    if (prop == Prop::GainStage) return PropRange{.min = -1, .max = 30, .standard = -1};
    if (prop == Prop::ExtendedClocks && offersExtendedClocks) return whileStopped;
    if (prop == Prop::NoiseCorrection) return PropRange{.standard = 1, .frames = Frames::Stop};
    return {};
}

void PythonSensor::OnPropSet(Prop prop)
{
    if (prop == Prop::ExtendedClocks)
        Require(state.clockMHz <= PixelClocks().max || !board.IsCapturing(), error::unspecified);
}

// Fails for settings that exclude each other. The correction of the noise needs the automatic black level, as
// the noise was measured with it.
void PythonSensor::CheckExclusions() const
{
    const bool optionClashes = Is(Prop::CaptureOption) && (state.partial || state.areas.active);
    const bool kneesClash = state.hdr.on && (state.partial || Clock().shortRows);
    const bool blackClashes = !state.automaticBlackLevel && CorrectsNoise();
    Require(!optionClashes && !kneesClash && !blackClashes && !(onChip.binning.bits && Clock().shortRows),
            error::notSupported);
    Require(!state.partial || !Is(Prop::LongExposure), error::notSupportedByCamera);
    CheckTestImage();
}

void PythonSensor::CheckNoiseTable()
{
    Require(state.automaticBlackLevel && HasNoiseTable(), error::notSupported);
}

void PythonSensor::Command(Group group, uint32_t number, std::span<std::byte> record)
{
    if (group != Group::Feature) return Sensor::Command(group, number, record);
    using Python = PythonSensor &;
    using Word = uint32_t;
    static constexpr auto hasTable = [](Python s) { return Word(s.HasNoiseTable()); };
    static constexpr CommandOf<Python> features[] = {
        Row(VX_FEATURE_HAS_FPN_CORRECTION, hasTable),
        Row(VX_FEATURE_HAS_FPN_TABLE, hasTable),
        Row(VX_FEATURE_GET_FPN_CORRECTION, [](Python s) { return Word(s.correction.IsOn()); }),
        Row(VX_FEATURE_SET_FPN_CORRECTION,
            [](Python s, Word on) {
                Require(s.state.automaticBlackLevel, error::notSupported);
                Require(on <= 1);
                Require(!on || !s.noiseTable.empty(), error::notSupported);
                s.Change(s.state[Prop::NoiseCorrection], on);
            }),
        Row(VX_FEATURE_RESET_FPN_CORRECTION,
            [](Python s) {
                s.CheckNoiseTable();
                s.Change(s.state[Prop::NoiseCorrection], 1);
                return Word(1);
            }),
        Row(VX_FEATURE_GET_FPN_TABLE_IN_USE,
            [](Python s) {
                s.CheckNoiseTable();
                return Word(!(noise::FlagsOf(s.board.Driver(), noise::Table::Measured).value_or(0) &
                              noise::disabled));
            }),
        Row(VX_FEATURE_SET_FPN_TABLE_IN_USE,
            [](Python s, Word on) {
                s.CheckNoiseTable();
                noise::SetDisabled(s.board.Driver(), !on);
                s.Reload();
            }),
    };
    RunCommand(features, {}, *this, number, record);
}

// ---- Registers

uint32_t PythonSensor::ReadChipRegister(uint32_t address)
{
    if (address == optionRegister) return state.options;
    if (address == rowLengthRegister) return static_cast<uint32_t>(Timing().rowLength);
    if (address == dumpRegister) return 0;
    Require(address < registerCount);
    return wiring.Read(board.Driver(), address);
}

// The chip's own registers are written past the cache, so that a value stays until the setting that owns it
// changes.
void PythonSensor::WriteChipRegister(uint32_t address, uint32_t value)
{
    if (address == optionRegister)
        return Reprogram([&] {
            if ((state.options ^ value) & eightBitLink) state.clockMHz = 240;
            state.options = static_cast<uint8_t>(value);
            if (!HasOption(offersBoost)) state[Prop::GainBoost] = 0;
        });
    if (address == rowLengthRegister) {
        Require(value >= 2 && value / 2 <= UINT16_MAX);
        return Change(state.rowLength, value);
    }
    if (address == dumpRegister && value == 1) return DumpRegisters();
    Require(address < registerCount);
    wiring.Write(board.Driver(), address, value);
}

void PythonSensor::DumpRegisters()
{
    // The file goes into the current folder, where a program with more rights than its user must not write.
    Require(!oslib::HasMoreRightsThanUser(), error::accessDenied);
    std::ostringstream text;
    text.imbue(std::locale::classic());
    text << "Registermap Dump\n\nRegister | Value \n" << std::hex;
    for (uint32_t address = 0; address < registerCount; address++)
        text << address << "  | " << ReadChipRegister(address) << "\n";
    Require(oslib::ReplaceFile("RegisterMap.txt", text.view()), error::unhandledException);
}

} // namespace sensor
