// The loops that decide on brightness and white balance, fed with numbers.
#include "device/autocontrol/brightness.h"
#include "device/autocontrol/whitebalance.h"
#include <algorithm>
#include <cmath>
#include <gtest/gtest.h>
#include <numeric>

using namespace autocontrol;

namespace {

TEST(Regulator, WeighsItsHistoryAndCalmsAnOscillation)
{
    // The reference 128 is twice the measured 64, and the step asked for is then the whole third
    // argument, 1000.
    EXPECT_EQ(CAutoRegulator::GetProportionalDelta(128, 64, 1000), 1000);
    CAutoRegulator regulator;
    EXPECT_EQ(regulator.Step(1001, 0.5), 650);
    EXPECT_EQ(regulator.Step(1001, 0.5), 600);

    // Without its history the regulator begins anew: 65 of 100 is the same share as 650 of 1001 in
    // the first step above.
    regulator.Reset();
    const auto swing = [&](int64_t delta) { return regulator.Step(delta, 0.5); };
    EXPECT_EQ(swing(100), 65);
    EXPECT_EQ(swing(-100), -70);
    EXPECT_EQ(swing(100), 75);
    EXPECT_EQ(swing(-300), -62); // not -200
}

TEST(ColorTemperature, BlackBodiesHaveTheirPublishedColors)
{
    const struct {
        // The ratios of red and blue to green are listed for 3000 K and 6500 K; white is the
        // temperature at which a model sees equal red, green and blue.
        uint32_t model;
        double red3000, blue3000, red6500, blue6500;
        int white;
    } cases[] = {{1, 1.311, 0.703, 0.936, 1.168, 5001},
                 {2, 1.401, 0.597, 1.027, 1.023, 6502},
                 {4, 1.251, 0.680, 0.927, 1.041, 5454},
                 {8, 1.241, 0.671, 0.967, 1.210, 5001},
                 {16, 1.302, 0.620, 1.020, 1.022, 6502}};
    for (const auto &c : cases) {
        SCOPED_TRACE(c.model);
        // Only ratios to green are compared, so the scale of the colors that KelvinToRgb gives
        // doesn't matter.
        const Rgb warm = KelvinToRgb({3000, c.model}), cold = KelvinToRgb({6500, c.model});
        EXPECT_NEAR(warm[0] / warm[1], c.red3000, 0.001);
        EXPECT_NEAR(warm[2] / warm[1], c.blue3000, 0.001);
        EXPECT_NEAR(cold[0] / cold[1], c.red6500, 0.001);
        EXPECT_NEAR(cold[2] / cold[1], c.blue6500, 0.001);
        EXPECT_NEAR(RgbToKelvin({80, 80, 80}, c.model), c.white, 1);
        // The way back has to find the temperature again, within 10 K.
        EXPECT_NEAR(RgbToKelvin(warm, c.model), 3000, 10);
    }
    EXPECT_EQ(RgbToKelvin({1, 1, 255}, 1), 10000U); // bluer and redder than all
    EXPECT_EQ(RgbToKelvin({255, 1, 1}, 1), 0U);
}

// A sensor's correction with much saturation.
constexpr renderer::Matrix strong = {1.9, -0.7, -0.2, -0.5, 2.1, -0.6, -0.2, -1.6, 2.8};

// A grey wall before a sensor that sees red and blue weaker than green.
struct WhiteBalance : ::testing::Test {
    // With 3 percent for each gain, the standard gains give red a factor of 136 and blue one of
    // 118. Means() divides by them, so under a light of {1, 1, 1} exactly these gains make the
    // wall grey.
    WhiteBalance()
    {
        SetGainStep(3);
        colors.standard = {0, 12, 0, 6};
    }
    // Gives each color the same linear table: at 3 percent gain 12 is 136, at 20 percent gain 10
    // is 300. A larger step makes one gain count for more, so the loop can hit grey less exactly.
    void SetGainStep(int percent)
    {
        for (GainTable &table : colors.tables)
            for (size_t gain = 0; gain <= GainTable::max; gain++)
                table.factors[gain] = 100 + percent * int(gain);
    }
    // Stands in for the camera: the means a picture would have with the present light, level and
    // dials. A level of 60 under a red light of 1.3 gives red 78 at the standard gain 12, but 78 *
    // 100 / 136 = 57 at gain 0.
    Rgb Means() const
    {
        Rgb seen, means;
        // The sensor's limit of 255 comes before the correction. Beyond it a higher gain changes
        // nothing, which is how the tests make burnt out pictures.
        for (size_t c = 0; c < 3; c++)
            seen[c] = std::min(255.0, level * light[c] / light[1] * colors.Factor(c, dials.gains) /
                                          colors.Factor(c, colors.standard));
        // Row c of the matrix mixes the three colors. Negative entries can push a sum below 0,
        // hence the second clamp, which may leave nothing of a color.
        for (size_t c = 0; c < 3; c++)
            means[c] =
                std::clamp(std::inner_product(seen.begin(), seen.end(), &correction[3 * c], 0.0), 0.0, 255.0);
        return means;
    }
    // The distance between the strongest and the weakest color; 0 is grey.
    double Tint() const { return std::ranges::max(Means()) - std::ranges::min(Means()); }
    void Begin() { dials = control.Begin(settings, colors, dials); }
    // Each step shows the control a picture taken with the dials it chose last, which closes the
    // loop. The dials are stored before done is looked at, so the last adjustment counts too.
    bool Run(int steps) // true: it has ended by itself
    {
        while (steps--) {
            const auto adjustment =
                control.Regulate(settings, colors, dials, Means(), {.correction = correction});
            dials = adjustment.dials;
            if (adjustment.done) return true;
        }
        return false;
    }

    ColorGains colors;
    CAutoWBCtrl control;
    CAutoWBCtrl::Settings settings;
    CAutoWBCtrl::Dials dials;
    Rgb light{1, 1, 1};
    // The mean of green at its standard gain, before the correction.
    double level = 60;
    renderer::Matrix correction = renderer::identity;
};

TEST_F(WhiteBalance, BothTypesTakeOutTheTintStayThereAndEndOnce)
{
    for (const auto type : {CAutoWBCtrl::byGains, CAutoWBCtrl::byTemperature})
        for (const uint32_t kelvin : {2500, 3000, 4000, 5000, 9000})
            for (const sensor::Gains start : {sensor::Gains{7, 0, 0, 0}, {7, 90, 8, 0}, {7, 0, 60, 100}}) {
                SCOPED_TRACE(testing::Message() << type << ", " << kelvin << " K, red " << start.red);
                settings = {.type = type};
                light = KelvinToRgb({kelvin, 1});
                dials = {start, {}};
                Begin();
                // Without once the regulation has to go on, however well the picture fits.
                EXPECT_FALSE(Run(type == CAutoWBCtrl::byGains ? 40 : 18)); // 200 and 90 frames
                EXPECT_LT(Tint(), type == CAutoWBCtrl::byGains ? 3 : 5);
                const auto settled = dials;
                Run(40);
                EXPECT_EQ(dials, settled);
                EXPECT_EQ(dials.gains.master, 7);
                const int min = std::min({dials.gains.red, dials.gains.green, dials.gains.blue});
                // Raising all three colors alike only brightens the picture, so by gains the
                // lowest of them has to end at 0. By temperature this isn't asked for.
                EXPECT_TRUE(min == 0 || type == CAutoWBCtrl::byTemperature) << min;
                // The dials change under a running control, without a new Begin(), and it has to
                // go on from there.
                dials.gains = {7, 60, 0, 30}; // set manually
                Run(40);
                EXPECT_LT(Tint(), 5);
                settings.once = true;
                EXPECT_TRUE(Run(12));
            }
}

TEST_F(WhiteBalance, KeepsOffsetsAndRanges)
{
    settings = {.type = CAutoWBCtrl::byGains, .offsetRed = 20, .gainMin = 5};
    Begin();
    Run(60);
    // With an offset the goal isn't grey: red has to rest 20 levels above green.
    EXPECT_NEAR(Means()[0] - Means()[1], 20, 3);
    EXPECT_EQ(dials.gains.green, 5);

    // Red at gain 15 has a factor of 145 and reaches only 60 * 145 / 136 = 64, below green's 69 at
    // gain 5. The offset of 20 is out of reach, yet with once the run has to end, at the limit.
    settings.gainMax = 15;
    dials = control.FitToRange(settings, dials);
    settings.once = true;
    EXPECT_TRUE(Run(60));
    EXPECT_EQ(dials.gains.red, 15);

    settings = {};
    Begin();
    // Both lights lie at or beyond the ends of the range: 19000 K has to stop near 10000, and 2000
    // K at the lowest temperature these gain tables allow, if that is higher.
    for (const uint32_t kelvin : {19000, 2000}) {
        light = KelvinToRgb({kelvin, 1});
        Run(30);
        EXPECT_NEAR(dials.temperature.kelvin, std::clamp(kelvin, GetMinKelvin(colors, 1), 10000u), 100);
    }
}

TEST_F(WhiteBalance, DarkAndBurntOutPicturesChangeNothing)
{
    // At level 2 there is hardly a signal, and at 2000 every color is cut to 255 and looks grey.
    // The offset of 20 asks for a change in both, so dials that stay show that the picture was
    // passed over.
    for (const auto type : {CAutoWBCtrl::byGains, CAutoWBCtrl::byTemperature})
        for (const double brightness : {2, 2000}) {
            settings = {.type = type, .once = true, .offsetRed = 20};
            dials = {{0, 30, 0, 30}, {3000, 1}};
            level = brightness;
            Begin();
            // Taken after Begin(), which may itself change the dials.
            const auto before = dials;
            // A picture that was passed over must not count as success either, so once doesn't end
            // the run.
            EXPECT_FALSE(Run(20));
            EXPECT_EQ(dials, before);
            // With fullRange the same dark picture does count, and the dials have to move.
            settings.fullRange = true;
            level = 2;
            Run(20);
            EXPECT_NE(dials, before);
        }
}

TEST_F(WhiteBalance, BeginsWhereAMatrixHasLeftNothingOfAColor)
{
    for (const auto type : {CAutoWBCtrl::byGains, CAutoWBCtrl::byTemperature}) {
        settings = {.type = type};
        dials = {};
        Begin();
        const auto before = dials;
        // The means are fixed and don't answer to the dials. A blue of 0 tells no ratio to the
        // other colors: the strong matrix makes {100, 120, 60} into -20 - 192 + 168 = -44, cut to
        // 0. The blue gain has to rise all the same.
        for (int i = 0; i < 3; i++)
            dials = control.Regulate(settings, colors, dials, {170, 200, 0}, {.correction = strong}).dials;
        EXPECT_GT(dials.gains.blue, before.gains.blue);
    }
}

TEST_F(WhiteBalance, TakesOutTheTintBeforeAnyCorrection)
{
    // Each tint is the limit after 160 steps. Where the three rows are equal or zero, the picture
    // is grey with any gains; there the test is that the dials come to rest.
    constexpr struct {
        renderer::Matrix correction;
        double tint;
    } cases[] = {
        {strong, 6},
        {{0.299, 0.587, 0.114, 0.299, 0.587, 0.114, 0.299, 0.587, 0.114}, 0.1}, // no saturation
        {{0.31, 0.58, 0.11, 0.29, 0.6, 0.11, 0.29, 0.58, 0.13}, 3},             // hardly any
        {{1, 0, 0, 0.299, 0.587, 0.114, 0.299, 0.587, 0.114}, 3},               // only of red
        {{0, 0, 1, 0, 1, 0, 1, 0, 0}, 3},
        {{0, 0, 0, 0, 0, 0, 0, 0, 0}, 0.1},
    };
    for (const auto &c : cases)
        for (double red = 0.6; red < 1.7; red *= 1.04) {
            SCOPED_TRACE(testing::Message() << "case " << &c - cases << ", red " << red);
            settings = {.type = CAutoWBCtrl::byGains};
            correction = c.correction;
            light = {red, 1, 1 / red};
            dials = {};
            Begin();
            Run(160);
            EXPECT_LT(Tint(), c.tint);
            const auto settled = dials;
            Run(40);
            EXPECT_EQ(dials, settled);
        }
}

// One step of a gain may change a corrected picture by more than the hysteresis.
TEST_F(WhiteBalance, EndsSoonIfNoGainFitsExactly)
{
    settings = {.type = CAutoWBCtrl::byGains, .once = true};
    correction = strong;
    // Near grey at level 60 one more red gain adds 60 * 3 / 136 = 1.3 to the sensor's red. The
    // matrix turns this into 2.5 more red and 0.7 less green, so the tint moves by 3.2; at 150 it
    // moves by 7.9.
    for (level = 60; level <= 150; level += 30)
        for (double red = 0.6; red < 1.7; red *= 1.04) {
            SCOPED_TRACE(testing::Message() << "level " << level << ", red " << red);
            light = {red, 1, 1 / red};
            dials = {};
            Begin();
            EXPECT_TRUE(Run(45));
        }
}

// While the exposure still changes, wrong gains may show less of a tint than the right ones do later: in the
// dark, and where the picture is burnt out.
TEST_F(WhiteBalance, ForgetsPicturesFromBeforeTheGainsArrived)
{
    SetGainStep(20);
    settings.type = CAutoWBCtrl::byGains;
    correction = strong;
    for (double red = 0.6; red < 1.7; red *= 1.04)
        for (const double first : {4, 300, 400, 600})
            for (const int steps : {3, 6, 9, 15}) {
                SCOPED_TRACE(testing::Message() << red << ", " << first << ", " << steps);
                light = {red, 1, 1 / red};
                dials = {{0, 10, 0, 10}, {}};
                Begin();
                for (int i = 0; i < steps; i++) {
                    // The level nears 120 by equal ratios, one step each: from 600 in 3 steps it
                    // is 600, 351 and 205, and then 120.
                    level = first * std::pow(120 / first, double(i) / steps);
                    Run(1);
                }
                level = 120;
                Run(30);
                // The tint is checked after every step, so a late return to gains that only looked
                // right at another exposure is noticed.
                for (int step = 0; step < 90; step++) {
                    Run(1);
                    EXPECT_LT(Tint(), 25) << step;
                }
            }
}

// As the exposure comes down, parts of the picture are no longer burnt out, and more of the tint shows.
TEST_F(WhiteBalance, FollowsATintThatShowsLittleByLittle)
{
    SetGainStep(6);
    settings.type = CAutoWBCtrl::byGains;
    colors.standard = {};
    correction = strong;
    // A picture of four parts, each cut at 255 by itself and then averaged. The gamma lifts a
    // value of 60 to 132. It leaves level changed, so the tests' steps go through take() and not
    // Run().
    const auto take = [this](double brightness) { // with a gamma of 2.2
        Rgb means{};
        for (const double part : {0.2, 0.5, 1.0, 2.3}) {
            level = brightness * part;
            for (size_t c = 0; c < 3; c++) means[c] += 255 * std::pow(Means()[c] / 255, 1 / 2.2) / 4;
        }
        return means;
    };
    for (double red = 0.6; red < 1.7; red *= 1.04) {
        SCOPED_TRACE(red);
        light = {red, 1, 1 / red};
        dials = {};
        Begin();
        for (int step = 0; step < 100; step++) {
            // Green starts at 160, 400, 800 and 1840 in the four parts, so three of them are burnt
            // out. After ten steps down to 60 none is, for green at gain 0.
            const Rgb means = take(step < 10 ? 800 * std::pow(60 / 800.0, step / 10.0) : 60);
            dials = control.Regulate(settings, colors, dials, means, {.correction = correction}).dials;
        }
        // For a range, minmax gives copies of the values, so they outlive the temporary that
        // take() returns.
        const auto [min, max] = std::ranges::minmax(take(60));
        EXPECT_LT(max - min, 8);
    }
}

TEST_F(WhiteBalance, ComesDownFromABurntOutColor)
{
    SetGainStep(8);
    settings.type = CAutoWBCtrl::byGains;
    colors.standard = {};
    correction = strong;
    level = 180;
    for (double red = 0.6; red < 1.7; red *= 1.04) {
        SCOPED_TRACE(red);
        light = {red, 1, 1 / red};
        // Blue gain 100 has a factor of 900, far beyond 255 under each of these lights. Under a
        // neutral light blue stays at 255 down to gain 6 and first shows less, 252, at gain 5.
        // Until then the picture can't tell how far there is to go.
        dials = {{0, 0, 0, 100}, {}};
        Begin();
        Run(100);
        EXPECT_LT(Tint(), 30); // two gains show more than one step
    }
}

TEST_F(WhiteBalance, FindsBackFromDarkAndBurntOutPictures)
{
    for (const auto type : {CAutoWBCtrl::byGains, CAutoWBCtrl::byTemperature})
        for (const double brightness : {150, 245}) { // with the right gains the second is all white
            SCOPED_TRACE(testing::Message() << type << ", " << brightness);
            settings = {.type = type};
            light = KelvinToRgb({9000, 1});
            dials = {};
            level = brightness;
            Begin();
            Run(5);
            // A single black picture in the middle of the regulation must not keep it from finding
            // grey afterwards.
            level = 0;
            Run(1);
            level = brightness;
            Run(80);
            EXPECT_LT(Tint(), 12);
            settings.once = true;
            EXPECT_TRUE(Run(12));
        }
}

// 50 percent every 12 gains.
GainTable CoarseGains()
{
    GainTable table;
    // The division comes first and drops the rest: gains 0 to 11 give 100, 12 to 23 give 150. Most
    // single steps of a gain therefore change nothing in the picture.
    for (size_t gain = 0; gain <= GainTable::max; gain++) table.factors[gain] = 100 + int(gain) / 12 * 50;
    return table;
}

// Of a dark picture whole means are too coarse: one level more is some 300 K.
TEST_F(WhiteBalance, ByTemperatureRestsInTheDarkToo)
{
    for (level = 6; level < 12; level++)
        for (double red = 0.4; red < 2.5; red *= 1.04) {
            SCOPED_TRACE(testing::Message() << "level " << level << ", red " << red);
            light = {red, 1, 1 / std::sqrt(red)};
            dials = {};
            Begin();
            CAutoWBCtrl::Dials settled;
            for (int step = 0; step < 200; step++) {
                // The dials after 160 steps must be those after 200.
                if (step == 160) settled = dials;
                Rgb means = Means();
                // Run() would pass on fractions; here the means are whole numbers, as the comment
                // above supposes.
                for (double &mean : means) mean = std::floor(mean);
                dials = control.Regulate(settings, colors, dials, means).dials;
            }
            EXPECT_EQ(dials, settled);
        }
}

TEST_F(WhiteBalance, RestsUnderEveryLight)
{
    level = 150;
    for (const bool coarse : {false, true}) {
        // The standard gains become 0 as well, so the wall now looks grey with equal factors.
        if (coarse) colors = {{CoarseGains(), CoarseGains(), CoarseGains()}, {}};
        for (const auto type : {CAutoWBCtrl::byGains, CAutoWBCtrl::byTemperature})
            for (double red = 0.4; red < 2.5; red *= 1.04) {
                SCOPED_TRACE(testing::Message() << type << ", red " << red << ", coarse " << coarse);
                settings = {.type = type};
                light = {red, 1, 1 / std::sqrt(red)};
                dials = {};
                Begin();
                Run(160);
                const auto settled = dials;
                Run(40);
                EXPECT_EQ(dials, settled);
                settings.once = true;
                EXPECT_TRUE(Run(12));
            }
    }
}

TEST_F(WhiteBalance, FollowsALampThatChangesOftenAndByLittle)
{
    settings.type = CAutoWBCtrl::byGains;
    level = 150;
    Begin();
    for (int change = 0; change <= 13; change++) {
        // Red goes up and down by 4.5 percent, about two gains of 3 / 136 each. If the picture was
        // grey before, this shows as 150 * 0.045 = 6.75 levels, more than the limit below.
        light[0] = change % 2 ? 1.045 : 1;
        Run(60);
        EXPECT_LT(Tint(), 4) << change;
    }
}

TEST(Brightness, OfANegativePictureFallsWithMoreLight)
{
    const CAutoContrastCtrl::Settings settings{.exposure = true, .reference = 100};
    const CAutoContrastCtrl::Dials dials{1, 30, 0, {0.1, 30, 0.1}, {0.03, 1, 0.0001}, CoarseGains()};
    for (const int measured : {60, 140}) {
        CAutoContrastCtrl control;
        control.Begin(settings);
        const auto adjustment = control.Regulate(settings, dials, measured, {.negative = true});
        // A measured 60 is too dark for the reference 100, but a negative gets brighter with less
        // light, so the exposure has to fall; at 140 it must not. value() throws if no exposure is
        // proposed.
        EXPECT_EQ(adjustment.exposure.value() < dials.exposure, measured < settings.reference);
        EXPECT_EQ(control.GetStatus().measured, measured);
        // The error keeps its plain sign for a negative picture: 40 at 60, -40 at 140.
        EXPECT_EQ(control.GetStatus().error, settings.reference - measured);
    }
}

// The picture has parts that turn white, and its mean is cut to a whole number.
TEST(Brightness, RestsAtTheNearestValueUnderEveryLight)
{
    // At a light of 1 the parts are 10 to 250 and the mean is 90. At 2 the brightest is cut from
    // 500 to 255, and the mean is 139 instead of 180, so it doesn't grow in proportion to the
    // light.
    const auto mean = [](double light) {
        double sum = 0;
        for (const double part : {0.1, 0.3, 0.5, 0.8, 1.2, 2.5}) sum += std::min(255.0, 100 * light * part);
        return int(sum / 6);
    };
    const GainTable table = CoarseGains();
    for (const bool byGain : {false, true})
        for (double light = 0.4; light < 40; light *= 1.02) {
            SCOPED_TRACE(testing::Message() << "light " << light << ", by gain " << byGain);
            const CAutoContrastCtrl::Settings settings{.exposure = !byGain, .gain = byGain};
            CAutoContrastCtrl control;
            control.Begin(settings);
            CAutoContrastCtrl::Dials dials{1, 30, 0, {0.1, 30, 0.1}, {0.03, 1, 0.0001}, table};
            const auto error = [&](double exposure, int gain) {
                return std::abs(settings.reference - mean(light * exposure * table[gain] / 100));
            };
            int moves = 0;
            for (int step = 0; step < 100; step++) {
                const auto adjustment =
                    control.Regulate(settings, dials, mean(light * dials.exposure * table[dials.gain] / 100));
                // Only the last 40 steps count; until then the loop may still search.
                moves += step >= 60 && (adjustment.exposure || adjustment.gain);
                // The exposure is cut to tenths, as a camera with steps of 0.1 would do. The 0.001
                // keeps a product of 2.9999 from losing a whole step.
                dials.exposure = std::floor(adjustment.exposure.value_or(dials.exposure) * 10 + 0.001) / 10;
                dials.gain = adjustment.gain.value_or(dials.gain);
            }
            EXPECT_EQ(moves, 0);
            EXPECT_EQ(control.GetStatus().state, State::Settled);
            // Neither neighbor may be closer to the reference by more than 3 levels. At the lowest
            // exposure the way down is cut to 0.1 and compares the value with itself.
            for (const int way : {-1, 1}) {
                const double exposure = byGain ? dials.exposure : std::max(dials.exposure + 0.1 * way, 0.1);
                const int gain = byGain ? table.Move(dials.gain, way, 0, GainTable::max) : dials.gain;
                EXPECT_GE(error(exposure, gain) + 3, error(dials.exposure, dials.gain));
            }
        }
}

} // namespace
