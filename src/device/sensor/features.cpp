// The numbers of vx_DeviceFeature that mean the same for every sensor, because the board or the common
// settings answer them. Every other number goes to the sensor's family.
#include "core/commands.h"
#include "device/sensor/base.h"
#include <array>
#include <cstring>

using namespace sensor;

namespace {

// What one command works with. It holds references only and is built for each call of
// DeviceFeature.
struct Parts {
    CSensorBase &sensor;
    ProgrammedSensor &chip;
    const Owner &board;
};

// ---- Records that the board keeps. What they are good for only its firmware knows.

using Triple = std::array<int32_t, 3>; // 1, a number from 0 to 3, a number from 0 to 1; -1: left as it is
using I2cCommand = std::array<uint8_t, 22>; // byte 2: the device's address, shifted left by one

// The I2C command depends on USB 3; the other records depend on an ability that the board itself
// reports.
void CheckBoardHas(Parts &parts, uint32_t which)
{
    const BoardFacts &facts = parts.board.Facts();
    Require(which == ability::i2cCommand ? facts.IsUsb3() : facts.Has(which), error::notSupported);
}

// Reads from the current settings and does not ask the board. A record that was never set comes
// back as zeros, and the smaller of the two sizes limits the copy.
template <class Record, uint32_t feature> Record GetKept(Parts &parts)
{
    CheckBoardHas(parts, feature);
    Record record{};
    const auto &kept = parts.chip.Current().boardAbilities;
    if (const auto found = kept.find(feature); found != kept.end())
        std::memcpy(&record, found->second.data(), std::min(sizeof record, found->second.size()));
    return record;
}

// Stores the raw bytes in the settings under the feature's number, where GetKept finds them. An
// older record is replaced, and running frames go on.
template <class Record, uint32_t feature> void Keep(Parts &parts, Record record)
{
    CheckBoardHas(parts, feature);
    const auto bytes = BytesOf(record);
    parts.chip.Edit([&](Setup &next) { next.boardAbilities[feature].assign(bytes.begin(), bytes.end()); },
                    Frames::KeepRunning);
}

Triple GetTriple(Parts &parts)
{
    const auto [given, a, b] = GetKept<Triple, ability::triple>(parts);
    // The kept first number is a set of flags, which the caller sees as 1. It is 0 as long as
    // nothing was set.
    return {given != 0, a, b};
}

void SetTriple(Parts &parts, Triple triple)
{
    // Comes before the check of the values, so that a board without the record reports this and
    // not a bad parameter.
    CheckBoardHas(parts, ability::triple);
    const auto [enable, a, b] = triple;
    Require(enable == 1 && a >= -1 && a <= 3 && b >= -1 && b <= 1);
    // The flags say which numbers are given: 4 is always there, 2 stands for b and 1 for a. So {1,
    // 3, -1} is kept as {5, 3, -1}.
    Keep<Triple, ability::triple>(parts, {4 | (b >= 0) << 1 | (a >= 0), a, b});
}

// The same 0 that GetKept returns before a word is set.
uint32_t GetStandardWord(Parts &parts)
{
    CheckBoardHas(parts, ability::word);
    return 0;
}

// Answers 0 on other boards instead of failing, so a caller can ask before using the command.
uint32_t HasI2cCommand(Parts &parts) { return parts.board.Facts().IsUsb3(); }

void SetI2cCommand(Parts &parts, I2cCommand command)
{
    CheckBoardHas(parts, ability::i2cCommand);
    // The shift undoes the one in the record: 0x90 is the device 0x48. The sensor's own addresses
    // are refused, so the command cannot interfere with its registers.
    Require(!parts.sensor.IsOwnI2cAddress(command[2] >> 1));
    // Clears bytes 7 to 17. The cleared copy is kept, so reading the record back does not return
    // what the caller had there.
    std::fill(&command[7], &command[18], uint8_t(0));
    Keep<I2cCommand, ability::i2cCommand>(parts, command);
}

// What sensors of any family may take.
constexpr struct {
    Prop prop;
    uint32_t features;
} common[] = {
    {Prop::GlobalShutter, VX_SHUTTER_ROLLING | VX_SHUTTER_GLOBAL_RESET},
    {Prop::GainStage, VX_FEATURE_SUPPORTS_GAIN_STAGE},
    {Prop::CaptureOption, VX_FEATURE_SUPPORTS_CAPTURE_OPTION},
    {Prop::LevelTrigger, VX_FEATURE_SUPPORTS_LEVEL_TRIGGER},
    {Prop::ExtendedClocks, VX_FEATURE_SUPPORTS_EXTENDED_CLOCKS},
};

// Starts with the bits of the family and adds those that follow from the settings the chip has,
// from the board and from its firmware.
uint32_t GetSupported(Parts &parts)
{
    uint32_t word = parts.chip.Features();
    for (const auto &[prop, bits] : common)
        if (parts.chip.Has(prop)) word |= bits;
    const BoardFacts &facts = parts.board.Facts();
    Packet question(Packet::GetFirmwareFlags);
    constexpr uint8_t firmwareBit = 4;
    // A board that does not answer counts as one without the bit. The order of the && matters, as
    // the answer may be read only after the question succeeded.
    const bool byFirmware =
        Attempt([&] { parts.board.Driver().Ask(question, 14, 14); }) && (question.Get(6) & firmwareBit);
    constexpr uint32_t newerLogic = 0x2000000, announced = 0x4000000; // bits that no command belongs to
    return word | (parts.chip.GetPartialReadoutRules() ? VX_FEATURE_SUPPORTS_PARTIAL_READOUT : 0) |
           (facts.Has(ability::triple) ? VX_FEATURE_SUPPORTS_BOARD_RECORD : 0) |
           (facts.Has(ability::word) ? VX_FEATURE_SUPPORTS_BOARD_WORD : 0) |
           (facts.persistentMemory && facts.Kind().memorySwitch ? VX_FEATURE_SUPPORTS_MEMORY_MODE : 0) |
           (facts.HasNewerLogic() ? newerLogic : 0) | (byFirmware ? announced : 0);
}

// ---- The shutter

constexpr uint32_t rolling = VX_SHUTTER_ROLLING, global = VX_SHUTTER_GLOBAL,
                   switchedToGlobal = VX_SHUTTER_GLOBAL_RESET;

// A sensor with ShutterMode reports that setting directly. For the others the switch GlobalShutter
// comes first, then the fixed kind of the model.
uint32_t GetShutter(Parts &parts)
{
    if (parts.chip.Has(Prop::ShutterMode)) return static_cast<uint32_t>(parts.sensor.Get(Prop::ShutterMode));
    return parts.chip.Is(Prop::GlobalShutter)    ? switchedToGlobal
           : parts.chip.GetModel().globalShutter ? global
                                                 : rolling;
}

void SetShutter(Parts &parts, uint32_t kind)
{
    if (parts.chip.Has(Prop::ShutterMode)) return parts.chip.SetProp(Prop::ShutterMode, kind);
    // Without a switch even the kind that GetShutter reports is refused.
    Require(parts.chip.Has(Prop::GlobalShutter), error::notSupported);
    // The switch goes between rolling and global reset; a plain global shutter cannot be chosen
    // with it.
    Require(kind == rolling || kind == switchedToGlobal, error::notSupported);
    parts.sensor.Set(Prop::GlobalShutter, kind == switchedToGlobal);
}

// ---- Numbers that only some sensors have

PropRange RangeOf(Parts &parts, Prop prop)
{
    const auto range = parts.chip.RangeOf(prop);
    // A setting without a range counts as one the sensor does not have.
    Require(range.has_value(), error::notSupported);
    return *range;
}

template <Prop prop> VxIntegerRange GetRange(Parts &parts)
{
    const PropRange range = RangeOf(parts, prop);
    // The way through int64_t keeps negative limits: -1 becomes 0xFFFFFFFF, which the caller can
    // read as a signed number. A direct cast of a negative double to an unsigned type is
    // undefined.
    const auto whole = [](double value) { return static_cast<uint32_t>(static_cast<int64_t>(value)); };
    return {whole(range.min), whole(range.max), whole(range.step)};
}

template <Prop prop> int32_t GetStandard(Parts &parts)
{
    return static_cast<int32_t>(RangeOf(parts, prop).standard);
}

// Asks for the setting itself and not for its range, so it also serves settings that have none.
template <Prop prop> int32_t Get(Parts &parts)
{
    Require(parts.chip.Has(prop), error::notSupported);
    return static_cast<int32_t>(parts.sensor.Get(prop));
}

template <Prop prop> void Set(Parts &parts, int32_t value)
{
    Require(parts.chip.Has(prop), error::notSupported);
    parts.sensor.Set(prop, value);
}

uint32_t GetBitDepths(Parts &parts)
{
    const PropRange range = RangeOf(parts, Prop::BitDepth);
    // The depths are bits, so the lowest and the highest are joined. If the range starts at 0,
    // which is no depth, the step stands in for the lowest: 0 to 2 in steps of 1 gives 1 | 2 = 3.
    return static_cast<uint32_t>(std::max(range.min, range.step)) | static_cast<uint32_t>(range.max);
}

// 0, "the colour mode picks the depth", where the sensor has that choice.
uint32_t GetStandardDepth(Parts &parts)
{
    // A lowest value above 0 means that the sensor lacks that choice, so its own standard applies.
    return RangeOf(parts, Prop::BitDepth).min > 0 ? GetStandard<Prop::BitDepth>(parts) : 0;
}

// 0, the usual clocks, even where the setting ExtendedPixelClockE2V opens the camera with more.
uint32_t GetStandardClocks(Parts &parts)
{
    Require(parts.chip.Has(Prop::ExtendedClocks), error::notSupported);
    return 0;
}

// The number of the option is a trait of the model; the setting itself is just on or off.
uint32_t GetSupportedOption(Parts &parts) { return parts.chip.GetModel().quirks.captureOption; }
// The product is the model's number while the option is on, and 0 otherwise.
uint32_t GetOption(Parts &parts) { return parts.chip.Is(Prop::CaptureOption) * GetSupportedOption(parts); }
void SetOption(Parts &parts, uint32_t option)
{
    // Any number but the model's own turns the option off; it is not an error.
    parts.sensor.Set(Prop::CaptureOption, option == GetSupportedOption(parts));
}

// ---- Partial readout

using Rules = PartialReadoutRules;

// What the sensor allows. While one of the settings below is on, no mode of partial readout is possible.
Rules RulesOf(Parts &parts)
{
    // A copy, so clearing the modes below affects this answer and not the sensor's rules.
    std::optional<Rules> rules = parts.chip.GetPartialReadoutRules();
    Require(rules.has_value(), error::notSupported);
    const Setup &now = parts.chip.Current();
    if (now.binning.bits || now.subsampling.bits || now.areas.active || now.alternating ||
        parts.chip.Is(Prop::LongExposure) || !parts.board.TakesPlainTriggers())
        rules->modes = 0;
    return *rules;
}

uint32_t GetPartialModes(Parts &parts)
{
    // Checked first because RulesOf would fail here, while this question has the answer 0.
    return parts.chip.GetPartialReadoutRules() ? RulesOf(parts).modes : 0;
}

// Reads one field of the partial readout, from the default settings or from the current ones. It
// skips RulesOf, since the values can be read even while no mode is possible.
template <auto field, bool standard = false> uint32_t GetPartial(Parts &parts)
{
    Require(parts.chip.GetPartialReadoutRules().has_value(), error::notSupported);
    return static_cast<uint32_t>(
        (standard ? parts.sensor.DefaultSettings().partial : parts.chip.Current().partial).*field);
}

// Puts one question to the rules, with the current partial readout as its argument, so the answer
// can change after each SetPartial.
template <auto question> auto AskRules(Parts &parts)
{
    return (RulesOf(parts).*question)(parts.chip.Current().partial);
}

uint32_t CountLines(Parts &parts)
{
    return static_cast<uint32_t>(AskRules<&Rules::LineCounts>(parts).size());
}

void ListLines(Parts &parts, std::span<uint32_t> list)
{
    const std::vector<uint32_t> counts = AskRules<&Rules::LineCounts>(parts);
    // The list must have exactly the length that CountLines gives, so the partial readout should
    // not change between the two calls.
    Require(list.size() == counts.size());
    std::ranges::copy(counts, list.begin());
}

// The setter of the rules works out the next state from the current one and the new value; the
// rest finds out which other settings must follow, and applies all of them in a single edit.
template <auto setter, class Value = int> void SetPartial(Parts &parts, Value value)
{
    const PartialReadout now = parts.chip.Current().partial, next = (RulesOf(parts).*setter)(now, value);
    // Without a change there is no edit, and so no restart of the live image.
    if (next == now) return;
    // While the board captures, a partial readout may be ended or adjusted within its mode, but
    // not started or switched to another mode.
    Require(!next || next.mode == now.mode || !parts.board.IsCapturing(), error::captureRunning);
    // Applies when a partial readout starts from none; 0 leaves the area as it is.
    const int height = next && !now ? RulesOf(parts).startHeight : 0;
    // Also applies to a switch from one mode to another, unlike the height.
    const bool longest = next && next.mode != now.mode && RulesOf(parts).startsWithLongestExposure;
    // The rules are asked before the edit begins, and toDefaults is held by value, so changes to
    // the setup cannot affect the decision.
    const auto change = [&, toDefaults = !next && RulesOf(parts).endsWithDefaults](Setup &setup) {
        const Setup &standard = parts.sensor.DefaultSettings();
        setup.partial = toDefaults ? standard.partial : next;
        if (toDefaults) setup.area = standard.area;
        // An exposure of 0 asks for the longest one; StepsFor of the e2v sensors reads it this
        // way.
        if (longest) setup.exposure = 0;
        // Keeps the left edge and the width, and starts at the top row.
        if (height) setup.area = RectOf(setup.area.left, 0, setup.area.Width(), height);
        // The measuring windows belong to the old area, so they are reset along with it.
        if (toDefaults || height) setup.measuring = {};
    };
    parts.chip.Edit(change, Frames::RestartLive);
}

// Ties each number to its function; Row takes the parameter types from that function. A number
// missing here goes to the sensor's family, so adding a row takes it away from every family.
constexpr CommandOf<Parts &> features[] = {
    Row<GetSupported>(VX_FEATURE_GET_SUPPORTED),
    Row<SetShutter>(VX_FEATURE_SET_SHUTTER),
    Row<GetShutter>(VX_FEATURE_GET_SHUTTER),

    Row<GetPartialModes>(VX_FEATURE_GET_PARTIAL_READOUT_SUPPORTED),
    Row<GetPartial<&PartialReadout::mode, true>>(VX_FEATURE_GET_PARTIAL_READOUT_DEFAULT),
    Row<GetPartial<&PartialReadout::mode>>(VX_FEATURE_GET_PARTIAL_READOUT),
    Row<SetPartial<&Rules::SetMode, uint32_t>>(VX_FEATURE_SET_PARTIAL_READOUT),
    Row<GetPartial<&PartialReadout::first, true>>(VX_FEATURE_GET_PARTIAL_POSITION_DEFAULT),
    Row<AskRules<&Rules::FirstRange>>(VX_FEATURE_GET_PARTIAL_POSITION_RANGE),
    Row<GetPartial<&PartialReadout::first>>(VX_FEATURE_GET_PARTIAL_POSITION),
    Row<SetPartial<&Rules::SetFirst>>(VX_FEATURE_SET_PARTIAL_POSITION),
    Row<GetPartial<&PartialReadout::lines, true>>(VX_FEATURE_GET_PARTIAL_LINES_DEFAULT),
    Row<CountLines>(VX_FEATURE_GET_PARTIAL_LINES_COUNT),
    Row<ListLines>(VX_FEATURE_GET_PARTIAL_LINES_LIST),
    Row<GetPartial<&PartialReadout::lines>>(VX_FEATURE_GET_PARTIAL_LINES),
    Row<SetPartial<&Rules::SetLines>>(VX_FEATURE_SET_PARTIAL_LINES),
    Row<GetPartial<&PartialReadout::second, true>>(VX_FEATURE_GET_PARTIAL_SECOND_POSITION_DEFAULT),
    Row<AskRules<&Rules::SecondRange>>(VX_FEATURE_GET_PARTIAL_SECOND_POSITION_RANGE),
    Row<GetPartial<&PartialReadout::second>>(VX_FEATURE_GET_PARTIAL_SECOND_POSITION),
    Row<SetPartial<&Rules::SetSecond>>(VX_FEATURE_SET_PARTIAL_SECOND_POSITION),

    Row<GetBitDepths>(VX_FEATURE_GET_BIT_DEPTH_SUPPORTED),
    Row<GetStandardDepth>(VX_FEATURE_GET_BIT_DEPTH_DEFAULT),
    Row<Get<Prop::BitDepth>>(VX_FEATURE_GET_BIT_DEPTH),
    Row<Set<Prop::BitDepth>>(VX_FEATURE_SET_BIT_DEPTH),
    Row<GetStandardClocks>(VX_FEATURE_GET_EXTENDED_CLOCKS_DEFAULT),
    Row<Get<Prop::ExtendedClocks>>(VX_FEATURE_GET_EXTENDED_CLOCKS),
    Row<Set<Prop::ExtendedClocks>>(VX_FEATURE_SET_EXTENDED_CLOCKS),
    Row<GetRange<Prop::GainStage>>(VX_FEATURE_GET_GAIN_STAGE_RANGE),
    Row<GetStandard<Prop::GainStage>>(VX_FEATURE_GET_GAIN_STAGE_DEFAULT),
    Row<Get<Prop::GainStage>>(VX_FEATURE_GET_GAIN_STAGE),
    Row<Set<Prop::GainStage>>(VX_FEATURE_SET_GAIN_STAGE),

    Row<GetTriple>(VX_FEATURE_GET_BOARD_RECORD),
    Row<SetTriple>(VX_FEATURE_SET_BOARD_RECORD),
    Row<GetStandardWord>(VX_FEATURE_GET_BOARD_WORD_DEFAULT),
    Row<GetKept<uint32_t, ability::word>>(VX_FEATURE_GET_BOARD_WORD),
    Row<Keep<uint32_t, ability::word>>(VX_FEATURE_SET_BOARD_WORD),
    Row<HasI2cCommand>(VX_FEATURE_HAS_I2C_COMMAND),
    Row<GetKept<I2cCommand, ability::i2cCommand>>(VX_FEATURE_GET_I2C_COMMAND),
    Row<SetI2cCommand>(VX_FEATURE_SET_I2C_COMMAND),
};

// Kept apart from the table above so that these numbers reach the family when the sensor lacks the
// setting.
constexpr CommandOf<Parts &> captureOption[] = {
    Row<GetSupportedOption>(VX_FEATURE_GET_CAPTURE_OPTION_SUPPORTED),
    Row<GetStandard<Prop::CaptureOption>>(VX_FEATURE_GET_CAPTURE_OPTION_DEFAULT),
    Row<GetOption>(VX_FEATURE_GET_CAPTURE_OPTION),
    Row<SetOption>(VX_FEATURE_SET_CAPTURE_OPTION),
};
constexpr CommandOf<Parts &> levelTrigger[] = {
    Row<GetStandard<Prop::LevelTrigger>>(VX_FEATURE_GET_LEVEL_TRIGGER_DEFAULT),
    Row<Get<Prop::LevelTrigger>>(VX_FEATURE_GET_LEVEL_TRIGGER),
    Row<Set<Prop::LevelTrigger>>(VX_FEATURE_SET_LEVEL_TRIGGER),
};

// A family without capture option or level trigger answers these numbers itself, each with its own error
// code.
std::span<const CommandOf<Parts &>> TableFor(const Sensor &chip, uint32_t number)
{
    // Both conditions are needed. If the setting is missing, the common table is returned, which
    // does not have the number, and DeviceFeature passes it on to the family.
    if (HasCommand(captureOption, number) && chip.Has(Prop::CaptureOption)) return captureOption;
    if (HasCommand(levelTrigger, number) && chip.Has(Prop::LevelTrigger)) return levelTrigger;
    return features;
}

} // namespace

// Picks the table, lets it run the command, or hands the number and the untouched record to the
// sensor's family.
void CSensorBase::DeviceFeature(uint32_t number, std::span<std::byte> record)
{
    const auto table = TableFor(*chip, number);
    if (!HasCommand(table, number)) return chip->Command(Group::Feature, number, record);
    // The question for the supported features reports a null pointer with an error of its own; the
    // other numbers in the tables call it an invalid parameter.
    const auto null = number == VX_FEATURE_GET_SUPPORTED ? error::nullPointer : error::invalidParameter;
    RunCommand(table, {.null = null}, Parts{*this, *chip, owner}, number, record);
}
