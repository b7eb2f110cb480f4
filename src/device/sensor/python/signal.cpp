// Gains, black level and test images of a PYTHON sensor.
#include "device/sensor/python/python.h"
#include <algorithm>

namespace sensor {

using namespace python;

namespace {

double MasterFactor(int gain) { return gain < 50 ? 1 + gain / 50.0 : gain / 25.0; }
double ColorFactor(int gain)
{
    return gain < 50 ? 1 + gain / 50.0 : gain < 80 ? 2 + (gain - 50) / 30.0 : 3 + (gain - 80) / 20.0;
}

} // namespace

// ---- Gains and black level

std::optional<double> PythonSensor::ColorGainByBoard(int gain) const { return ColorFactor(gain); }

Amplification PythonSensor::AmplificationAt(int gain) const
{
    return {Percent(MasterFactor(gain)), Percent(ColorFactor(gain))};
}

// A factor besides the gains. Unless an application sets it, it makes up for the light that pixels lose
// during long exposures.
double PythonSensor::GainStage() const
{
    if (state[Prop::GainStage] >= 0) return 1 + state[Prop::GainStage] * 0.01;
    const double loss = Is(Prop::LongExposure) ? 0 : std::max(state.exposure - 100, 0.0) / 900 * 0.25;
    return ((weakBoard ? 1.22 : 1) + loss) * series.gainStage;
}

// Two analog stages take as much of the gain as they can, a digital stage takes the rest.
void PythonSensor::AppendSignal(RegisterBatch &batch) const
{
    constexpr double highStage = 1.98;
    constexpr int stepCodes[] = {0x1E0, 0xE0, 0x60, 0xA0, 0x20, 0xC0, 0x40};
    const double wanted = MasterFactor(state.gains.master) * (Is(Prop::GainBoost) ? 2 : 1) *
                          (Is(Prop::LongExposure) ? 1.25 : 1) * GainStage();
    const double gain = state.hdr.on && series.kind == Series::small ? 1 : wanted;
    const bool high = gain >= highStage;
    const double first = high ? highStage : 1;
    const auto step = std::ranges::upper_bound(series.gainSteps, gain / first) - 1;
    const int firstCode = Clock().shortRows ? (high ? 4 : 1) : high ? 1 : 3;
    batch.Put(analogGain,
              stepCodes[step - series.gainSteps.begin()] | firstCode | (IsTriggered() ? 0 : 0x2000));
    batch.Put(digitalGain, static_cast<int>(gain / (first * *step) * 128));

    // With the automatic, the black level is what the chip aims at; without it, an offset with a sign.
    const bool automatic = state.automaticBlackLevel;
    const bool wide = HasOption(wideBlackLevel);
    const int max = automatic ? (wide ? 0x100 : 0x7F) : wide ? 0x3FF : 0x1FF;
    const int level = static_cast<int>(max * state.blackLevel / 255.0 + 0.5);
    const int offset = level > 0xFF ? std::min(level - 0x100, 0x1FF) << blackOffset
                                    : (0xFF - level) << blackOffset | negativeOffset;
    batch.Put(blackTarget, automatic ? std::min(level, 0xFF) : 0, 0xFF);
    batch.Put(blackCalibration, automatic ? findsBlackLevel : offset, 0x7FF);
}

// ---- Test images

std::pair<uint32_t, uint32_t> PythonSensor::TestImageRange(uint32_t image) const
{
    return {0, image == VX_TEST_IMAGE_GRAY ? 1023 : 0};
}

void PythonSensor::CheckTestImage() const
{
    const auto [image, value] = OwnTestImage();
    if (series.kind == Series::tiny) return;
    Require(value == 0 || image == VX_TEST_IMAGE_GRAY || !image);
}

void PythonSensor::AppendTestImage(RegisterBatch &batch) const
{
    const auto [image, value] = OwnTestImage();
    const uint32_t on =
        image & (VX_TEST_IMAGE_WHITE | VX_TEST_IMAGE_BLACK | VX_TEST_IMAGE_GRAY | VX_TEST_IMAGE_VERTICAL_BARS)
            ? 9
            : 0;
    const uint32_t level = image == VX_TEST_IMAGE_WHITE ? 1023 : image == VX_TEST_IMAGE_GRAY ? value : 0;
    if (series.kind == Series::tiny) {
        const bool tests = image == VX_TEST_IMAGE_COLUMN_TEST && value != 0;
        batch.Write(220, tests ? 0x3366 : image == VX_TEST_IMAGE_COLUMN_TEST ? 0x3B39 : 0x3B2A);
        if (tests) batch.Write(464, value != 1 ? 1 : state.clockMHz <= 40 ? 4 : 6, 1, 0xF);
        batch.Put(general, tests << 6, 0x40);
        batch.Write(209, tests ? 20000 : 4);
        return batch.Write(testPattern, on | level << testLevel);
    }

    // A level for each channel. The bars are columns whose levels rise from one channel to the next.
    const uint32_t rise = series.kind == Series::large ? 0x91 : 324;
    const auto levelOf = [&, image = image](uint32_t channel) {
        return image != VX_TEST_IMAGE_VERTICAL_BARS ? level
               : channel + 1 == series.channels     ? 1023
                                                    : channel * rise;
    };
    uint32_t highBits = 0;
    batch.Write(testPattern, on);
    for (uint32_t channel = 0; channel < series.channels; channel += 2) {
        const uint32_t even = levelOf(channel), odd = levelOf(channel + 1);
        batch.Write(testLowBits + channel / 2, (odd & 0xFF) << 8 | (even & 0xFF));
        highBits |= (odd >> 8 << 2 | even >> 8) << 2 * channel;
    }
    batch.Write(testHighBits, highBits);
}

} // namespace sensor
