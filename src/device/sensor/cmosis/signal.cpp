// Gains, black level, test images and column noise of a CMOSIS camera, its switches and its own device
// features.
#include "core/commands.h"
#include "device/sensor/cmosis/cmosis.h"

namespace sensor {

using namespace cmosis;

namespace {

// The gain counts in percent of its range: 0 gives a factor of 1, 50 gives 2.5 and 100 gives 4.
double MasterFactor(int gain) { return 1 + 3.0 * gain / 100; }
double ColorFactor(int gain) { return 1 + 2.75 * gain / 100; }

// The steepness of the ramp that the analog-to-digital converters use. It follows the sensor's clock: at each
// of the MHz listed it falls by one.
uint32_t RampOf(double mhz, uint8_t depth)
{
    // Each entry is a sensor clock from which the ramp is one step flatter, so both lists have to
    // stay in MHz of SensorClock(), not of the pixel clock.
    constexpr double tenBits[] = {19, 22, 26, 29, 33, 35, 38, 42, 45, 48};
    constexpr double twelveBits[] = {15, 20, 22.5, 25, 27.5, 30, 32.5, 35, 37.5, 40};
    // A clock that equals an entry counts as past it. With 10 bits and 40 MHz the first seven
    // entries are passed, which gives 59 - 7 = 52.
    const auto passed = std::ranges::count_if(depth == VX_BIT_DEPTH_10 ? tenBits : twelveBits,
                                              [=](double from) { return mhz >= from; });
    return static_cast<uint32_t>((depth == VX_BIT_DEPTH_10 ? 59 : 60) - passed);
}

} // namespace

// ---- Gains and black level

Amplification CmosisSensor::AmplificationAt(int gain) const
{
    // These are factors in hundredths. The extra 0.5 rounds the colour factor to the nearest whole
    // number: gain 50 is 2.375, so 137.5 + 100.5 gives 238.
    return {static_cast<uint32_t>(3 * gain + 100), static_cast<uint32_t>(2.75 * gain + 100.5)};
}

void CmosisSensor::WriteGains()
{
    // The board gets finished products, as the master gain is multiplied into each colour. Master
    // 50 and red 20 give 2.5 * 1.55 = 3.875. A monochrome camera gets the master factor three
    // times, whatever its colour gains say.
    const auto factor = [this, all = MasterFactor(state.gains.master)](int gain) {
        return IsColor() ? all * ColorFactor(gain) : all;
    };
    // The comparison is between gains, not factors, so a change of the master gain alone also
    // sends all three factors again.
    SendIfChanged(boardGains, state.gains, [&](const Gains &next) {
        board.SetColorGains(factor(next.red), factor(next.green), factor(next.blue));
    });
}

void CmosisSensor::AppendSignal(RegisterBatch &batch) const
{
    const bool twelveBits = state.depth == VX_BIT_DEPTH_12, boost = Is(Prop::GainBoost);
    int level = state.blackLevel;
    // The automatic level makes up for what the chip shows in the dark with this depth and boost.
    // A dark level of 90 raises the setting by 10, one of 110 lowers it by 10.
    if (state.automaticBlackLevel && model.blackLevelKinds.switches)
        level += 100 - row->darkLevels[twelveBits][boost];
    // A step of the setting is four steps of a 12-bit value. With 12 bits a negative level lowers
    // the word below its neutral value, with 10 bits it counts as 0. The mask keeps the 14 bits
    // that are written.
    const int word = twelveBits ? noLevelIn12Bits + 4 * level : noLevelIn10Bits + std::max(level, 0);
    batch.Write(blackLevel, static_cast<uint32_t>(word) & 0x3FFF, 2);
    // GainStage shifts the ramp by -10 to 4 steps. The ramp depends on depth and clock, so it has
    // to be written again when either of them changes.
    batch.Write(adcRamp, static_cast<uint32_t>(RampOf(SensorClock(), state.depth) + state[Prop::GainStage]));
    batch.Put(options, boost * gainBoost | Is(Prop::CaptureOption) * captureOption);
}

// ---- Test images. The board makes all of them.

TestImage CmosisSensor::TestImageByBoard() const
{
    if (IsOnOlderNetwork() || !OwnTestImage().image) return {};
    // The cast comes before the remainder, so a start below the phase wraps round properly: -4
    // becomes 1020, because 1024 divides the range of the unsigned type.
    return {state.test.image, static_cast<uint32_t>(Windows()[0].first - row->testPhase) % 1024};
}

void CmosisSensor::WriteTestImage()
{
    constexpr uint16_t pattern = 131; // a configuration register
    constexpr std::pair<uint32_t, uint32_t> codes[] = {{0, 0},
                                                       {VX_TEST_IMAGE_WHITE, 1},
                                                       {VX_TEST_IMAGE_BLACK, 49},
                                                       {VX_TEST_IMAGE_HORIZONTAL_RAMP, 65},
                                                       {VX_TEST_IMAGE_VERTICAL_RAMP, 17},
                                                       {VX_TEST_IMAGE_CHESSBOARD, 289}};
    // TestImageByBoard returns nothing for just these older network cameras, so a camera gets its
    // image by one way or the other.
    if (!IsOnOlderNetwork()) return;
    // Image 0 is in the table too, so switching the test image off writes code 0. An image without
    // an entry leaves the register as it is.
    for (const auto &[image, code] : codes)
        if (image == OwnTestImage().image) board.Driver().WriteConfigRegister(pattern, code);
}

// ---- The noise of the columns

bool CmosisSensor::HasFactoryTable() const
{
    // The second factory table counts on each kind of camera, the first one only on USB.
    return FlagsOf(board.Driver(), noise::Table::SecondOfFactory) ||
           (board.Facts().IsUsb() && FlagsOf(board.Driver(), noise::Table::FirstOfFactory));
}

// The table is read again each time that the correction is switched on.
void CmosisSensor::WriteNoiseCorrection()
{
    if (!CorrectsNoise()) return;
    // Dropping the entries here is what makes the next switching on read the table again.
    if (!Is(Prop::NoiseCorrection)) {
        correction.SwitchOff();
        return noiseEntries.reset();
    }
    if (!noiseEntries) noiseEntries = noise::FactoryEntries(board.Driver(), board.Facts().IsUsb());
    correction.SwitchOn(*noiseEntries);
}

// A new table is in force at once. Without one the correction ends.
void CmosisSensor::UpdateNoiseTable()
{
    if (!Is(Prop::NoiseCorrection)) return;
    const bool stays = HasFactoryTable();
    // The entries are replaced here because WriteNoiseCorrection keeps those it already holds.
    if (stays) noiseEntries = noise::FactoryEntries(board.Driver(), board.Facts().IsUsb());
    SetProp(Prop::NoiseCorrection, stays);
}

// ---- Switches

std::optional<PropRange> CmosisSensor::RangeOf(Prop prop) const
{
    const double minDepth = HasSlowClocksOnly() ? VX_BIT_DEPTH_12 : VX_BIT_DEPTH_10;
    if (prop == Prop::GainBoost || prop == Prop::CaptureOption) return PropRange();
    if (prop == Prop::GainStage) return PropRange{-10, 4}; // steps of the ramp
    // Where the noise can't be corrected, this falls through to the empty range at the end.
    if (prop == Prop::NoiseCorrection && CorrectsNoise()) return PropRange();
    if (prop == Prop::BitDepth) return PropRange{0, VX_BIT_DEPTH_12, minDepth, minDepth, Frames::RestartLive};
    if (prop == Prop::DualRatio) return PropRange{1, 100, 1, 100, Frames::RestartLive};
    return {};
}

void CmosisSensor::OnPropSet(Prop prop)
{
    if (prop != Prop::DualRatio || !HasDualExposure()) return;
    // The OR has its two low bits clear only if both numbers are multiples of 4. Top 8 and height
    // 6 give 14, which is refused.
    Require((onChip.area.top | onChip.area.Height()) % 4 == 0, error::notSupported);
    if (!state.areas.active) return;
    for (const auto &[first, lines] : Windows()) Require(lines % 4 == 0, error::notSupported);
}

uint32_t CmosisSensor::Features() const
{
    return VX_FEATURE_SUPPORTS_BIT_DEPTH | VX_FEATURE_SUPPORTS_TEMPERATURE |
           (CorrectsNoise() && HasFactoryTable() ? VX_FEATURE_SUPPORTS_FPN_CORRECTION : 0);
}

void CmosisSensor::Command(Group group, uint32_t number, std::span<std::byte> record)
{
    if (group != Group::Feature) return Sensor::Command(group, number, record);
    if (noise::RunTableCommand(board.Driver(), number, record)) {
        // Reading a table changes nothing. After the other table commands the correction may hold
        // old entries or have lost its table.
        if (number != VX_FEATURE_READ_FPN_TABLE) UpdateNoiseTable();
        return;
    }
    using Cmosis = CmosisSensor &;
    using Word = uint32_t;
    static constexpr CommandOf<Cmosis> features[] = {
        Row(VX_FEATURE_HAS_FPN_CORRECTION,
            [](Cmosis s) { return Word(s.CorrectsNoise() && s.HasFactoryTable()); }),
        Row(VX_FEATURE_GET_FPN_CORRECTION, [](Cmosis s) { return Word(s.correction.IsOn()); }),
        Row(VX_FEATURE_SET_FPN_CORRECTION,
            [](Cmosis s, Word on) {
                // A wrong value is reported before missing support.
                Require(on <= 1);
                Require(s.CorrectsNoise(), error::notSupported);
                s.SetProp(Prop::NoiseCorrection, on);
            }),
        Row(VX_FEATURE_GET_RAW_TEMPERATURE, [](Cmosis s) { return s.chip.Read(temperature, 2); }),
    };
    RunCommand(features, {}, *this, number, record);
}

} // namespace sensor
