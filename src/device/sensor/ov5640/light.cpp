// Brightness and colours, set manually or by the chip's automatics.
#include "device/sensor/ov5640/ov5640.h"
#include <cmath>

namespace sensor::ov5640 {
namespace {

// Turns the settings for brightness and colours into register codes, and reads back what the chip
// has reached by itself. The Append methods add to a batch that Write in ov5640.cpp sends. Whether
// the chip regulates decides both ways: exposure and gain are written only when it doesn't, and
// the exposure is read from it only when it does. All reading needs power; without it the stored
// settings are returned. CodeFor and Rescaled convert between the scales of user and chip.
constexpr Scale percent{0, 100}, gainCodes{16, 126}, balanceCodes{16, 4095};

// The same place on another scale.
double Rescaled(double value, Scale from, Scale to)
{
    // Values outside the first scale end at the edge of the second.
    return std::lerp(to.min, to.max, std::clamp((value - from.min) / (from.max - from.min), 0.0, 1.0));
}
// Adding 0.5 rounds to the nearest code: a gain of 50 percent lies at 16 + 0.5 * 110 = 71, and
// code 71 reads back as 50.
uint32_t CodeFor(double value, Scale from, Scale to) { return uint32_t(Rescaled(value, from, to) + 0.5); }

} // namespace

uint32_t Ov5640::Supported() const
{
    constexpr uint32_t colors = 0x38; // the chip regulates red, green and blue
    return VX_AUTO_SENSOR_SUPPORTS_EXPOSURE_AND_GAIN | VX_AUTO_SENSOR_SUPPORTS_WHITE_BALANCE |
           VX_AUTO_SENSOR_SUPPORTS_REFERENCE | colors;
}

void Ov5640::Switch(Function function, bool on)
{
    Require(function == autoBoth, error::notSupported);
    const auto change = [&] {
        // This must come before the automatics are marked as off, as Exposure() would otherwise
        // return the old setting. The picture thus keeps the brightness that the chip has reached.
        if (Regulates() && !on) state.exposure = Exposure(), state.gains.master = ReachedGain();
        state.automatics.running = on ? function : 0U;
    };
    Reprogram(change, Frames::KeepRunning);
}

int &Ov5640::ValueOf(Value value)
{
    // Get and Set both pass through here, so other values are refused for either.
    Require(value == Value::Reference || value == Value::HighestGain, error::notSupported);
    return value == Value::Reference ? state.automatics.reference : state.automatics.highestGain;
}

void Ov5640::Set(Value value, double to)
{
    const double max = value == Value::Reference ? 255 : percent.max;
    Adjust(ValueOf(value), static_cast<int>(std::clamp(to, 0.0, max)));
}

double Ov5640::Exposure()
{
    if (!Regulates() || !IsPowered()) return state.exposure;
    // The register counts sixteenths of a line. The shift drops the fraction: 0x001230 gives
    // 0x123, which is 291 lines.
    return Timing().Exposure(static_cast<int>(registers.Read(shutter, 3) >> 4 & 0xFFFF));
}

int Ov5640::ReachedGain()
{
    if (!IsPowered()) return state.gains.master;
    return static_cast<int>(CodeFor(registers.Read(gain, 2) & 0x3FF, gainCodes, percent));
}

ModuleSettings::Balance Ov5640::ReachedBalance()
{
    if (!state.module.balancesItself || !IsPowered()) return state.module.balance;
    return {Rescaled(registers.Read(redGain, 2) & 0xFFF, balanceCodes, offers.balance[0]),
            Rescaled(registers.Read(blueGain, 2) & 0xFFF, balanceCodes, offers.balance[1])};
}

void Ov5640::AppendBrightness(RegisterBatch &batch) const
{
    // The automatics begin to regulate when the brightness leaves the wider band around the reference, and
    // end when it is inside the narrower one.
    constexpr std::pair<uint32_t, int> bands[] = {
        {upperLevel, 2}, {lowerLevel, -2}, {upperStart, 5}, {lowerStart, -5}};
    // A reference of 55 gives level 40, with a narrow band from 38 to 42 and a wide one from 35 to
    // 45. At 15 or less the level is 0, and the lower edges are held at 0 instead of turning
    // negative.
    const int level = std::clamp(state.automatics.reference, 15, 255) - 15;
    for (const auto &[address, edge] : bands) batch.Put(address, std::max(level + edge, 0));
    batch.Write(highestGain, CodeFor(state.automatics.highestGain, percent, gainCodes), 2, 0x3FF);
    batch.Put(manualExposure, Regulates() ? 0 : 3, 3);
    // While the chip regulates, it changes these registers itself, and writing them would disturb
    // it.
    if (!Regulates()) {
        batch.Write(shutter, uint32_t(Timing().ShutterFor(state.exposure)) << 4, 3);
        batch.Write(gain, CodeFor(state.gains.master, percent, gainCodes), 2);
    }
    batch.Put(blackLevel, state.blackLevel);
    batch.Put(processing, Is(Prop::HardwareGamma) ? 0x20 : 0, 0x20);
    const uint32_t test = OwnTestImage().image;
    batch.Put(testPattern, test == VX_TEST_IMAGE_BLACK         ? 0x83
                           : test == VX_TEST_IMAGE_COLOR_BARS  ? 0x80
                           : test == VX_TEST_IMAGE_MOVING_BARS ? 0xCC
                                                               : 0);
}

void Ov5640::AppendColors(RegisterBatch &batch) const
{
    const ModuleSettings &now = state.module;
    batch.Put(manualBalance, !now.balancesItself, 1);
    if (!now.balancesItself) {
        batch.Write(redGain, CodeFor(now.balance[0], offers.balance[0], balanceCodes), 2);
        // Green stays fixed, so that red and blue alone set the balance.
        batch.Write(greenGain, 0x400, 2);
        batch.Write(blueGain, CodeFor(now.balance[1], offers.balance[1], balanceCodes), 2);
    }
    // A preset is a single bit whose place is the index: preset 4 takes the third value.
    for (const auto &[address, values] : lensCorrection)
        batch.Put(address, values[std::countr_zero(now.preset)]);
    batch.Put(sharpening, sharpnessCodes[now.sharpness - offers.sharpness.min]);
    for (const uint32_t address : {quantizer1, quantizer2})
        batch.Put(address, jpegCodes[now.jpegQuality - offers.jpegQuality.min], 0x7F);

    // For sepia the two registers of the saturation hold its colour.
    constexpr uint8_t effects[] = {0, fixedColor, greyOnly, negative};
    // Shifts -100 to 155 onto 0 to 255, so that it fills one byte. A saturation of 0 becomes 100,
    // and the word 0x6464 holds it for both registers.
    const auto saturation = static_cast<uint32_t>(now.saturation - offers.saturation.min);
    batch.Put(effectControl, effects[now.effect], 0x78);
    batch.Write(saturationLevels, now.effect == VX_EFFECT_SEPIA ? 0x40A0 : saturation << 8 | saturation, 2);
}

} // namespace sensor::ov5640
