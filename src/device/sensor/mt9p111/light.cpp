// Brightness and colours, set manually or by the chip's automatics.
#include "device/sensor/mt9p111/mt9p111.h"

namespace sensor::mt9p111 {
namespace {

constexpr double minGainCode = 76, gainStep = 4.32;
// A gain of 50 becomes 292. The fraction is cut off, which ReachedGain makes up for by rounding.
int GainCode(int gain) { return static_cast<int>(gain * gainStep + minGainCode); }

// The chip's ratios for an offset of 0. They fall as the application's offsets rise.
constexpr int redWithout = 143, blueWithout = 128;

} // namespace

Amplification Mt9p111::AmplificationAt(int gain) const
{
    // In hundredths: a gain of 0 gives 100, and 50 gives 256. The curve rises up to a gain of
    // about 104, so more gain never gives less light within 0 to 100.
    return {static_cast<uint32_t>((0.04125 * gain - 0.000198 * gain * gain + 1) * 100)};
}

// ---- The automatics

uint32_t Mt9p111::Supported() const
{
    return VX_AUTO_SENSOR_SUPPORTS_EXPOSURE_AND_GAIN | VX_AUTO_SENSOR_SUPPORTS_WHITE_BALANCE |
           VX_AUTO_SENSOR_SUPPORTS_REFERENCE | VX_AUTO_SENSOR_SUPPORTS_BACKLIGHT_COMPENSATION;
}

void Mt9p111::Switch(Function function, bool on)
{
    // Exposure and gain can only be switched together. Asking for one of them gives another error
    // than asking for an unknown function.
    Require(function != autoGain && function != autoExposure, error::notSupported);
    Require(function == autoBoth, error::notSupportedByCamera);
    const auto change = [&] {
        // When the automatics stop, what they have reached becomes the manual setting, so the
        // picture keeps its brightness. This has to come before `running` changes, as Exposure
        // asks the chip only while it regulates.
        if (Regulates() && !on && IsPowered()) {
            state.exposure = Exposure();
            state.gains.master = ReachedGain();
            state.module.digitalGain = static_cast<int>(ReadUncached(digitalGain));
        }
        state.automatics.running = on ? function : 0U;
    };
    Reprogram(change, Frames::KeepRunning);
}

double Mt9p111::Get(Value value)
{
    const AutomaticSettings &now = state.automatics;
    if (value == Value::LongestExposure) {
        const Range range = Exposures();
        // A limit of 0 means none, and the answer is then the longest exposure possible at
        // present.
        return now.longestExposure > 0 ? std::clamp(now.longestExposure, range.min, range.max) : range.max;
    }
    Require(value == Value::Reference || value == Value::HighestGain, error::notSupported);
    return value == Value::Reference ? now.reference : now.highestGain;
}

void Mt9p111::Set(Value value, double to)
{
    AutomaticSettings &now = state.automatics;
    // Kept as given, even if it is out of range at present. Get limits it when asked.
    if (value == Value::LongestExposure) return Adjust(now.longestExposure, to);
    Require(value == Value::Reference || value == Value::HighestGain, error::notSupported);
    Require(to >= 0 && to <= (value == Value::Reference ? 255 : 100));
    // Both fields have the same type, so the choice yields the field itself and Adjust can change
    // it. Fractions are cut off.
    Adjust(value == Value::Reference ? now.reference : now.highestGain, static_cast<int>(to));
}

double Mt9p111::Exposure()
{
    // The chip reports lines, which the present timing turns into ms. Without power or automatics,
    // the exposure that was set is the answer.
    return Regulates() && IsPowered() ? Timing().Exposure(static_cast<int>(ReadUncached(reportedShutter)))
                                      : state.exposure;
}

int Mt9p111::ReachedGain()
{
    if (!IsPowered()) return state.gains.master;
    // The reverse of GainCode: 292 gives 50 again. Codes below minGainCode would give a negative
    // gain, so the result is limited.
    return std::clamp(static_cast<int>((ReadUncached(analogGain) - minGainCode) / gainStep + 0.5), 0, 100);
}

ModuleSettings::Balance Mt9p111::ReachedBalance()
{
    if (!state.module.balancesItself || !IsPowered()) return state.module.balance;
    const auto offset = [this](int without, uint16_t address, Scale scale) -> double {
        // The reverse of what ManualList writes: a red ratio of 133 is an offset of 10. Limited to
        // the scale, so that applications can set what they have read.
        return std::clamp(without - static_cast<int>(ReadUncached(address, 1)), scale.min, scale.max);
    };
    return {offset(redWithout, redRatio, offers.balance[0]),
            offset(blueWithout, blueRatio, offers.balance[1])};
}

// The automatics count the exposure in lines. So that the picture keeps its brightness, their exposure is
// noted in ms before lines get another length, and told to them in new lines afterwards.
void Mt9p111::NoteRegulatedExposure()
{
    // Without the length of a line, the count can't be turned into ms.
    if (regulated.line == 0) return;
    const auto lines = static_cast<int>(ReadUncached(regulatedShutter));
    // The exposure is only worked out anew if the automatics have changed the count. Otherwise the
    // exact ms are kept, so that rounding to whole lines doesn't add up over several changes.
    if (std::exchange(regulated.lines, lines) != lines) regulated.exposure = lines * regulated.line;
}

// Has to run once the new timing is in force, and NoteRegulatedExposure before that.
void Mt9p111::CarryRegulatedExposure()
{
    const double line = Timing().line;
    if (!Regulates()) {
        // In manual mode the set exposure is noted, so that the automatics can start from it
        // later.
        regulated = {.exposure = state.exposure};
    } else if (regulated.line != line) {
        regulated.line = line;
        // An exposure of 10 ms with lines of 0.05 ms gives 200. At least one line is needed, and
        // the register holds 16 bits.
        regulated.lines = static_cast<int>(std::clamp(regulated.exposure / line + 0.5, 1.0, 65535.0));
        WriteUncached(regulatedShutter, regulated.lines);
        WriteUncached(shutterNow, regulated.lines);
    }
}

// The processor has a variable for each of its states. All have to say the same.
List Mt9p111::ModeList() const
{
    List list;
    list.Word(regulating, Regulates(), 1);
    for (const uint32_t address : exposureModes) list.Put(address, Regulates() ? 2 : 0);
    // Manual is 1 here, but 0 in the variables for the exposure.
    for (const uint32_t address : balanceModes) list.Put(address, state.module.balancesItself ? 2 : 1);
    return list;
}

List Mt9p111::LimitList() const
{
    List list;
    // In manual mode the limits have no effect, so the registers are left as they are.
    if (!Regulates()) return list;
    list.Word(highestGain, GainCode(state.automatics.highestGain));
    list.Word(longestShutter, Timing().ShutterFor(state.automatics.longestExposure));
    return list;
}

// ---- Manual

List Mt9p111::ManualList() const
{
    const ModuleSettings &now = state.module;
    List list;
    // Exposure and balance are tested apart, as one can be manual while the chip regulates the
    // other. Values that the chip regulates are left out, or they would overwrite what it has
    // found.
    if (!Regulates()) {
        const int lines = Timing().ShutterFor(state.exposure);
        list.Word(reportedShutter, lines);
        list.Word(shutterNow, lines);
        list.Word(analogGain, GainCode(state.gains.master));
        list.Word(digitalGain, now.digitalGain);
    }
    if (!now.balancesItself)
        list.Bytes(redRatio, {redWithout - int(now.balance[0]), blueWithout - int(now.balance[1])});
    return list;
}

List Mt9p111::ToneList() const
{
    // Indexed from the least sharpness on, so the module's scale may have eleven steps at most.
    constexpr int sharpness[] = {0, 1, 2, 3, 4, 5, 6, 7, 9, 10, 11};
    const ModuleSettings &now = state.module;
    List list;
    // Applications may set 0 to 255 and read that back, but the chip gets 16 to 240.
    list.Put(reference, std::clamp(state.automatics.reference, 16, 240));
    list.Put(0xA401, now.backlight << 3, 0x08);
    // The level is scaled first, then put into both bytes: 100 gives 25, written as 0x1919.
    list.Word(blackLevel, state.blackLevel * 65 / 255 * 0x0101);
    for (const uint32_t address : {balanceSaturation, saturation})
        list.Put(address, now.saturation - offers.saturation.min);
    list.Put(sharpening, sharpness[now.sharpness - offers.sharpness.min]);
    list.Word(0xBCBA, now.noiseReduction ? 9 : 0);
    return list;
}

List Mt9p111::StageList() const
{
    List list;
    // The mask limits the write to bit 7, as WriteShading switches bit 3 of the same register.
    list.Word(stages, Is(Prop::HardwareGamma) << 7, 0x80);
    return list;
}

List Mt9p111::EffectList() const
{
    // Indexed by the effect, so lastEffect may be 4 at most. A new effect needs a code here.
    constexpr int codes[] = {0, 2, 1, 3, 0}, sepia = 0xE617;
    const uint32_t effect = state.module.effect;
    // Other effects write a width of 0, which takes the lines of an earlier choice away.
    const int lines = effect == VX_EFFECT_CROSSHAIRS ? 3 : 0; // their width
    List list;
    list.Words(0x31EC, {lines, lines});
    list.Word(effectMode, codes[effect]);
    if (effect == VX_EFFECT_SEPIA) list.Word(sepiaTint, sepia);
    return list;
}

// ---- The shading of the lens

void Mt9p111::WriteShading(const List &list)
{
    constexpr uint32_t on = 0x08;
    // The stage is off while its values change and comes on again only when all are written. The
    // list goes straight to the wiring, so `registers` doesn't learn of these values.
    registers.WriteWord(stages, 0, on);
    wiring.Write(board.Driver(), list);
    registers.WriteWord(stages, on, on);
}

void Mt9p111::ApplyPreset()
{
    const uint32_t preset = state.module.preset;
    if (shading == preset) return;
    List list;
    // The preset must have one bit, whose place selects the column: 0x04 takes values[2].
    for (const auto &[address, values] : lensShading) list.Word(address, values[std::countr_zero(preset)]);
    // Cleared during the write. If that fails, the next call writes the whole preset again instead
    // of taking it as done.
    shading = 0;
    WriteShading(list);
    shading = preset;
}

// The loaded registers stay until a preset is chosen, or the chip starts again.
void Mt9p111::LoadRegisters(std::span<const Register> words)
{
    List list;
    for (const Register &write : words) list.Word(write.address, static_cast<int>(write.value));
    // Lasts until the end of the method, so it covers the undoing too.
    const Board::Pause pause(board);
    ChangeOrUndo([&] { WriteShading(list); },
                 [this] {
                     // `shading` still names the preset here, so ApplyPreset alone would return
                     // without writing.
                     DropLoadedRegisters();
                     ApplyPreset();
                 });
}

} // namespace sensor::mt9p111
