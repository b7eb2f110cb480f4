// Gains, black level and test images of the Aptina 1590.
#include "device/sensor/aptina/aptina.h"
#include "oslib/perprocess.h"
#include <algorithm>
#include <cmath>

namespace sensor {

using namespace aptina;

namespace {

// The word of a gain register: two analog stages, and a digital one in 64ths.
struct Gain {
    // The two analog stages take whole steps, while code counts 64ths, so that 64 leaves the
    // signal as it is.
    int coarse, fine, code;

    // The masks keep three bits of the coarse stage and four of the fine one. The code takes
    // everything above, without a mask.
    static Gain Of(int word)
    {
        return {word >> coarseStage & 7, word >> fineStage & 15, word >> digitalStage};
    }
    uint16_t Word() const
    {
        return static_cast<uint16_t>(code << digitalStage | fine << fineStage | coarse << coarseStage);
    }
    // Each coarse step doubles the gain, and the fine stage adds up to 32/17. Coarse 1, fine 0 and
    // code 64 give exactly 1; coarse 2, fine 8 and code 64 give 1 / 0.75 * 4 / 2 = 2.67.
    double Factor() const { return 1 / (1 - fine / 32.0) * (1 << coarse) / 2 * (code / 64.0); }
    std::pair<int, int> Analog() const { return {coarse, fine}; }
};

using GainSteps = std::array<uint16_t, 101>;

constexpr GainSteps lvdsSteps = {
    0x2001, 0x2009, 0x2021, 0x2031, 0x2041, 0x2051, 0x2061, 0x2071, 0x2079, 0x2002, 0x200A, 0x2012, 0x201A,
    0x2022, 0x202A, 0x2032, 0x203A, 0x2042, 0x204A, 0x2052, 0x2152, 0x20DA, 0x2062, 0x206A, 0x2072, 0x207A,
    0x20FA, 0x21FA, 0x2003, 0x200B, 0x2013, 0x201B, 0x2023, 0x202B, 0x2033, 0x203B, 0x2043, 0x204B, 0x2053,
    0x205B, 0x2063, 0x2163, 0x206B, 0x20EB, 0x21EB, 0x2073, 0x20F3, 0x2173, 0x21F3, 0x207B, 0x20FB, 0x217B,
    0x21FB, 0x2004, 0x2004, 0x2084, 0x2084, 0x2304, 0x2304, 0x2484, 0x2484, 0x2604, 0x2604, 0x2784, 0x2784,
    0x2904, 0x2904, 0x2A84, 0x2A84, 0x2C04, 0x2C04, 0x2D84, 0x2D84, 0x2F04, 0x2F04, 0x3084, 0x3084, 0x3204,
    0x3204, 0x3384, 0x3384, 0x3504, 0x3504, 0x3684, 0x3684, 0x3804, 0x3804, 0x3984, 0x3984, 0x3B04, 0x3B04,
    0x3C84, 0x3C84, 0x3E04, 0x3E04, 0x4004, 0x4004, 0x4004, 0x4004, 0x4004, 0x4004};

// The words for gains of 1 to 10 in 100 even steps, chosen so that the analog part never falls from step to
// step.
GainSteps MipiSteps()
{
    // Sorted by factor, so that lower_bound can search it. Of several words with the same factor,
    // emplace keeps the first, which is the one with the smallest digital code, as that loop is
    // the outermost.
    std::map<double, Gain> all;
    for (int code = 64; code <= 92; code++)
        for (int fine = 0; fine < 16; fine++)
            for (int coarse = 1; coarse <= 3; coarse++)
                if (const Gain gain{coarse, fine, code}; gain.Factor() <= 10)
                    all.emplace(gain.Factor(), gain);
    GainSteps steps;
    // The smallest entry is the gain of 1, with coarse 1, fine 0 and code 64.
    Gain last = all.begin()->second;
    for (int step = 0; uint16_t & word : steps) {
        // Step 50 looks for 50 * 0.09 + 1 = 5.5. The search takes the first gain from there on
        // whose analog pair, compared by coarse and then by fine, isn't below the last one.
        const auto next =
            std::find_if(all.lower_bound(step++ * 9.0 / 100 + 1), all.end(),
                         [&](const auto &gain) { return gain.second.Analog() >= last.Analog(); });
        // If no such gain is left, the step repeats the word before it.
        if (next != all.end()) last = next->second;
        word = last.Word();
    }
    return steps;
}

// Test images in which one colour gets the value, and the others keep theirs.
constexpr uint32_t oneColor = VX_TEST_IMAGE_RED | VX_TEST_IMAGE_GREEN | VX_TEST_IMAGE_BLUE;

// Runs from 1 at setting 0 to 4 at setting 100.
double ColorFactor(int gain) { return 1 + 0.03 * gain; }

} // namespace

uint16_t AptinaSensor::GainWord(int gain) const
{
    const GainSteps &mipiSteps = oslib::Once([] { return new const GainSteps(MipiSteps()); });
    return (mipi ? mipiSteps : lvdsSteps)[std::clamp(gain, 0, 100)];
}

std::optional<double> AptinaSensor::ColorGainByBoard(int gain) const
{
    // With a value, the board has to apply this factor, and AppendSignal then writes no colour
    // gains. Without one, the sensor amplifies the colours itself.
    return state.colorsByBoard ? std::optional(ColorFactor(gain)) : std::nullopt;
}

Amplification AptinaSensor::AmplificationAt(int gain) const
{
    // The master part is worked out from the register word, so it tells the gain of the chosen
    // step and not the ideal one.
    return {Percent(Gain::Of(GainWord(gain)).Factor()), Percent(ColorFactor(gain))};
}

std::pair<uint32_t, uint32_t> AptinaSensor::TestImageRange(uint32_t image) const
{
    return {0, image & oneColor ? 4095 : 0};
}

void AptinaSensor::DeriveTestColor()
{
    const auto [image, value] = std::pair(state.test.image, static_cast<uint16_t>(state.test.value));
    // White and black set all three colours, a single colour only its own, so a red image after
    // black leaves green and blue at 0.
    if (image & (VX_TEST_IMAGE_WHITE | VX_TEST_IMAGE_BLACK))
        state.testColor.fill(image == VX_TEST_IMAGE_WHITE ? 0xFFFF : 0);
    if (image & oneColor)
        state.testColor[image == VX_TEST_IMAGE_RED ? 0 : image == VX_TEST_IMAGE_GREEN ? 1 : 2] = value;
}

void AptinaSensor::AppendSignal(RegisterBatch &batch) const
{
    const Gain master = Gain::Of(GainWord(state.gains.master));
    const auto putColor = [&](uint16_t address, int gain) {
        constexpr long maxCode = 511;
        // The colours share the master's analog stages and differ only in the digital code. Master
        // code 64 with colour gain 50 gives 64 * 2.5 = 160; code 128 with gain 100 would give 512
        // and is cut to 511.
        const auto code = static_cast<int>(std::min(std::lround(master.code * ColorFactor(gain)), maxCode));
        batch.Put(address, Gain{master.coarse, master.fine, code}.Word());
    };
    // Has to come before the single colours, as it sets their registers too and would wipe out
    // their values.
    batch.Put(at::allGains, master.Word());
    if (!state.colorsByBoard) {
        putColor(at::redGain, state.gains.red);
        putColor(at::green1Gain, state.gains.green);
        putColor(at::green2Gain, state.gains.green);
        putColor(at::blueGain, state.gains.blue);
    } else if (!mipi) { // the analog stages are tuned to the range of the gain
        // These thresholds are true factors, not settings from 0 to 100. A factor of 10 counts as
        // high, but takes the middle value of stageTuning2, whose top one starts at 16.
        const bool high = master.Factor() >= 8;
        const Register tuning[] = {{0x3EC8, 0x0074},
                                   {at::stageTuning1, high ? 0x7586u : 0x7386u},
                                   {0x3ED2, 0x449D},
                                   {0x3ED8, 0x60A0},
                                   {0x3EDC, 0x01C9},
                                   {0x3EE0, 0x1558},
                                   {at::stageTuning2, master.Factor() >= 16 ? 0x1919u
                                                      : high                ? 0x1E1Eu
                                                                            : 0x0F04u},
                                   {at::stageTuning3, high ? 0x0708u : 0x0C0Cu}};
        std::ranges::copy(tuning, std::back_inserter(batch.registers));
    }
    batch.Put(at::blackLevel, 2 * state.blackLevel);

    const uint32_t image = OwnTestImage().image;
    // An image that isn't made of bars gets pattern 1, which shows the colours written below; 0
    // switches the pattern off.
    batch.Put(at::testPattern, image == VX_TEST_IMAGE_FADING_BARS  ? 3
                               : image == VX_TEST_IMAGE_COLOR_BARS ? 2
                                                                   : image != 0);
    batch.Put(at::testRed, state.testColor[0]);
    batch.Put(at::testGreen1, state.testColor[1]);
    batch.Put(at::testGreen2, state.testColor[1]);
    batch.Put(at::testBlue, state.testColor[2]);
}

} // namespace sensor
