// What an e2v sensor makes of the light: gains, black level, the logarithmic response, test images.
#include "device/sensor/e2v/e2v.h"

namespace sensor {

using namespace e2v;

namespace {

// A gain is made of a coarse stage and a finer one, which amplifies further in 64ths.
struct Stage {
    int coarse;
    // Runs from 0 to 63 for gains of 0 to 100; the whole gain is coarse * (1 + fine / 64).
    double fine;
};

// Takes 0 to 100. Each span of the finer stage ends just short of the next coarse one, so the gain
// has no jumps: 32 gives 1 * (1 + 63/64) = 1.98 and 33 gives 2; 99 gives 3.98 and 100 gives 4.
Stage MasterStage(int gain)
{
    if (gain < 33) return {1, gain * 63 / 32.0};
    if (gain < 66) return {2, (gain - 33) * 31 / 32.0};
    return gain < 100 ? Stage{3, (gain - 66) * 21 / 33.0} : Stage{4, 0};
}

// Has two coarse stages; the second begins at 34, and 100 ends it at 2 * (1 + 63/64), about 3.97.
Stage ColorStage(int gain)
{
    return gain <= 33 ? Stage{1, gain * 63 / 33.0} : Stage{2, (gain - 34) * 63 / 66.0};
}

// Puts the coarse stage above the six bits of the finer one. A gain of 0 gives 0x80 and 100 gives
// 0xFF, so a code fills one byte and two of them share a register.
int ColorCode(int gain)
{
    const auto [coarse, fine] = ColorStage(gain);
    return (coarse + 1) << 6 | static_cast<int>(fine);
}

} // namespace

Amplification E2vSensor::AmplificationAt(int gain) const
{
    // In percent, cut to whole numbers: a gain of 50 is 251 for the master stage and 247 for a
    // colour.
    const auto percent = [](Stage stage) {
        return static_cast<uint32_t>((stage.fine / 64 + 1) * 100 * stage.coarse);
    };
    return {percent(MasterStage(gain)), percent(ColorStage(gain))};
}

uint32_t E2vSensor::GainCode(int gain) const
{
    // For each stage a code, and one with the gain boost.
    constexpr uint32_t steps[][2] = {{0, 2}, {2, 4}, {3, 5}, {4, 7}};
    if (IsLogManual()) return row->log.gains[static_cast<size_t>(state[Prop::LogGain])].code;
    // A test image drops the master gain to 0, as AppendSignal replaces the colour gains with
    // default ones.
    Stage stage = MasterStage(OwnTestImage().image ? 0 : gain);
    // From this clock on the fourth coarse stage is not used; 3 * (1 + 30/64), about 4.4, takes
    // its place.
    if (stage.coarse == 4 && state.clockMHz >= row->weakerFromClock) stage = {3, 30};
    // A gain of 50 is coarse stage 2 with 16 64ths: 0x210, or 0x410 with the boost.
    return steps[stage.coarse - 1][Is(Prop::GainBoost)] << 8 | static_cast<uint32_t>(stage.fine);
}

uint8_t E2vSensor::StandardBlackLevel() const
{
    const auto &levels = row->blackLevels;
    return Is(Prop::LineScan) ? levels.lineScan : IsShutterGlobal() ? levels.global : levels.rolling;
}

void E2vSensor::AddLogMode(E2vGroup &group) const
{
    const E2vModel::LogGain gain = IsLogManual() ? row->log.gains[static_cast<size_t>(state[Prop::LogGain])]
                                                 : E2vModel::LogGain{IsInfrared(), 0};
    // Bits are only added here, so what the group already holds in both registers stays.
    group[logBias] |= gain.bias << 7;
    group[logTiming] |= gain.timing;
}

void E2vSensor::AppendSignal(RegisterBatch &batch) const
{
    const auto &log = row->log;
    // LogMode is the index into this list, so the order must follow the values of that setting.
    const uint32_t responses[] = {log.factory, 0, static_cast<uint32_t>(state[Prop::LogValue] + log.offset),
                                  log.byExposure(state.exposure, IsShutterGlobal())};
    const uint32_t image = OwnTestImage().image;
    const uint32_t pattern = image == VX_TEST_IMAGE_SENSOR_1   ? 2
                             : image == VX_TEST_IMAGE_SENSOR_2 ? 1
                             : image == VX_TEST_IMAGE_SENSOR_3 ? 3
                                                               : 0;
    const bool scans = Is(Prop::LineScan), upDown = state.mirror & VX_MIRROR_UP_DOWN,
               leftRight = state.mirror & VX_MIRROR_LEFT_RIGHT;
    // In a line scan the automatic black level stays off, whatever its setting says.
    batch.Write(readoutMode, 0x3800 | IsColor() << seesColors |
                                 (state.automaticBlackLevel && !scans) << findsBlackLevel |
                                 scans << scansLine | leftRight << mirrorsColumns | upDown << mirrorsRows |
                                 pattern << testPattern |
                                 responses[static_cast<size_t>(state[Prop::LogMode])] << logResponse);
    if (!IsTwin()) batch.Write(blackOffsets, row->blackOffsets(*this, state.blackLevel));
    if (!IsColor()) return;
    const Gains gains = image ? Gains() : state.gains;
    batch.Put(blueAndRedGain, ColorCode(gains.blue) << 8 | ColorCode(gains.red));
    // Multiplying by 0x101 puts the same code into both bytes: 0x80 becomes 0x8080.
    batch.Put(greenGains, ColorCode(gains.green) * 0x101);
}

// Starts again what a new test image disturbs: the automatic black level, and the link of two sensors.
void E2vSensor::WriteTestImage()
{
    constexpr uint32_t automatic = 1 << findsBlackLevel;
    SendIfChanged(sent.testImage, OwnTestImage().image, [this](uint32_t image) {
        if (row->restartsBlackLevel && image != VX_TEST_IMAGE_WHITE) {
            const uint32_t mode = chip.Read(readoutMode);
            // Flips the bit of the automatic black level and puts it back, so the register ends
            // with the value that was read.
            const Register pulse[] = {{readoutMode, mode ^ automatic}, {readoutMode, mode}};
            chip.Write(pulse);
        }
        if (IsTwin() && IsPowered()) RestartTwins();
    });
}

} // namespace sensor
