// The strategies that look for the sharpest position, on curves of sharpness.
#include "device/focus/search.h"
#include <algorithm>
#include <functional>
#include <gtest/gtest.h>

namespace {

using focus::Search;
using focus::State;
using enum focus::Strategy;
using Curve = std::function<int32_t(uint32_t)>;
using Places = std::vector<uint32_t>;

// The sharpness is height at the peak and half of it width positions away: Hill(500) gives 1e9 at
// 500 and 5e8 at 350 and 650. The default height fits int32_t, which ends at about 2.1e9.
Curve Hill(double peak, double width = 150, double height = 1e9)
{
    return [=](uint32_t position) {
        // peak is a double, so the difference is simply negative below the peak; in unsigned
        // arithmetic it would wrap.
        const double away = (position - peak) / width;
        return static_cast<int32_t>(height / (1 + away * away));
    };
}
Curve Even(int32_t value)
{
    return [=](uint32_t) { return value; };
}

// Plays the lens for one strategy: it stands at the place last asked for and feeds back the
// sharpness there. search must stay declared before position, whose first value comes from
// search->Start().
struct Lens {
    Lens(focus::Strategy strategy, const Search::Range &range)
        : range(range), search(Search::Make(strategy, range)), position(search->Start())
    {
    }

    State Step(const Curve &curve)
    {
        // Noted before the update, so asked has the places measured, while position is already the
        // next one.
        asked.push_back(position);
        const Search::Answer answer = search->Update(curve(position));
        position = answer.position;
        EXPECT_TRUE(position >= range.min && position <= range.max) << position;
        return answer.state;
    }
    State Run(const Curve &curve)
    {
        asked.clear();
        State state;
        // Goes on from the present position without a new Start(). The limit of 2000 values lets a
        // search that doesn't end fail its test instead of hanging it.
        do state = Step(curve);
        while (state != State::Found && state != State::GivenUp && asked.size() < 2000);
        return state;
    }

    Search::Range range;
    std::unique_ptr<Search> search;
    uint32_t position;
    Places asked;
};

TEST(Search, FindsThePeakWhereverItIs)
{
    // A scan in steps of 8 over 1000 positions takes 126 values, and the peak is at most half a
    // step, 4, from one of them.
    const struct {
        focus::Strategy strategy;
        size_t maxValues;
        double error;
    } cases[] = {{GoldenRatio, 13, 8}, {HillClimbing, 34, 4}, {Global, 34, 4},
                 {ScanUp, 126, 4},     {ScanDown, 126, 4},    {ScanByRules, 126, 40}};
    // The second min is beyond int32_t, but min + 1000 still fits uint32_t, so signed 32-bit
    // arithmetic would show here.
    for (const auto &[strategy, maxValues, error] : cases)
        for (const uint32_t min : {0U, 4'000'000'000U})
            for (uint32_t peak = min; peak <= min + 1000; peak += 25) {
                SCOPED_TRACE(testing::Message() << int(strategy) << " " << peak);
                Lens lens(strategy, {min + 77, min, min + 1000, 8});
                ASSERT_EQ(lens.Run(Hill(peak)), State::Found);
                ASSERT_NEAR(lens.position, peak, error);
                ASSERT_LE(lens.asked.size(), maxValues);
            }
}

TEST(Search, AsksForThesePlaces)
{
    const Curve plateau = [](uint32_t position) { return position >= 300 && position <= 500 ? 9 : 1; };
    const Curve slope = [](uint32_t position) { return position < 100 ? 1000 - int(position) : 10; };
    // Up to 1000 the climb takes steps of 100, turns after the falling values at 400 and 500, then
    // takes steps of 20 from 200 and of 4 from 280. The golden ratio on a flat curve closes in
    // around its first place, 618. The upward scan to 20 shortens its last step to 4.
    const struct {
        focus::Strategy strategy;
        uint32_t max;
        Curve curve;
        Places first;
        // Where a case leaves error out, the end must be met exactly. The plateau case allows 100
        // around 400, which is just the plateau from 300 to 500.
        uint32_t end, error = 0;
    } cases[] = {
        {GoldenRatio, 1000, Even(5), {618, 382, 763, 527, 672, 582, 637, 603, 624, 611, 619, 614}, 618},
        {ScanUp, 20, Hill(20), {0, 8, 16, 20}, 20},
        {ScanDown, 20, Even(5), {20, 12, 4, 0}, 20},
        {ScanByRules, 300, slope, {0, 8, 16, 24, 32, 40, 48, 56, 96, 136, 216, 296, 300}, 0},
        {HillClimbing,
         1000,
         Hill(300),
         {0, 100, 200, 300, 400, 500, 200, 220, 240, 260, 280, 300, 320, 340, 280, 284},
         300},
        {HillClimbing,
         1000,
         plateau,
         {0, 100, 200, 300, 400, 500, 600, 700, 800, 900, 1000, 300, 330},
         400,
         100},
        {Global, 1000, Hill(300), {0, 100, 200, 300, 400, 500, 600, 700, 800, 900, 1000, 200, 220}, 300},
    };
    for (const auto &[strategy, max, curve, first, end, error] : cases) {
        Lens lens(strategy, {0, 0, max, 8});
        EXPECT_EQ(lens.Run(curve), State::Found);
        // Only the listed beginning is compared. A run shorter than the list is filled up with
        // zeros.
        lens.asked.resize(first.size());
        EXPECT_EQ(lens.asked, first);
        EXPECT_NEAR(lens.position, end, error) << int(strategy);
    }
}

TEST(Search, GivesUpAndGoesHome)
{
    // The scan would need 12501 values for its whole range and stops after 1026, although it is
    // past the peak at 500 by then.
    const struct {
        focus::Strategy strategy;
        uint32_t max;
        Curve curve;
        size_t values;
    } cases[] = {{GoldenRatio, 1'000'000, Hill(500), 22},
                 {HillClimbing, 1000, Even(5), 302},
                 {Global, 1000, Even(0), 302},
                 {ScanUp, 100'000, Hill(500), 1026}};
    for (const auto &[strategy, max, curve, values] : cases) {
        Lens lens(strategy, {77, 0, max, 8});
        EXPECT_EQ(lens.Run(curve), State::GivenUp);
        EXPECT_EQ(lens.asked.size(), values);
        EXPECT_EQ(lens.position, 77U);
    }
}

TEST(Search, StaysWithinNarrowRanges)
{
    // Width 0 leaves a single position. Found and GivenUp are both accepted: the search has to
    // end, and Step checks the limits on the way.
    for (const auto strategy : {GoldenRatio, HillClimbing, Global, ScanUp, ScanDown, ScanByRules})
        for (const uint32_t width : {0, 5, 40})
            for (const uint32_t step : {0, 8})
                EXPECT_NE(Lens(strategy, {500, 500, 500 + width, step}).Run(Even(5)), State::Searching);
}

TEST(Search, ContinuousReachesThePeakAndFollowsIt)
{
    for (const uint32_t min : {0, 100'000})
        for (const uint32_t home : {0, 1000}) {
            Lens lens(Continuous, {min + home, min, min + 1000});
            // The same lens meets both peaks, so the second search begins where the first peak was
            // held.
            for (const uint32_t peak : {min + 600, min + 250}) {
                const Curve curve = Hill(peak);
                double nearest = 0, mean = 0;
                for (int i = 0; i < 40; i++) {
                    lens.Step(curve);
                    nearest = std::max<double>(nearest, curve(lens.position));
                }
                for (int i = 0; i < 200; i++) {
                    ASSERT_EQ(lens.Step(curve), State::Searching);
                    mean += curve(lens.position) / 200.0;
                }
                // With the width of 150, 0.98 of the peak value is reached within 21 positions of
                // it, and 0.95 within 34.
                EXPECT_GT(nearest, 0.98 * curve(peak)) << home << " " << peak;
                EXPECT_GT(mean, 0.95 * curve(peak)) << home << " " << peak;
            }
        }
}

TEST(Search, TriggeredRestsUntilTheSceneChangesOrItIsAsked)
{
    Lens lens(Triggered, {0, 0, 255});
    for (const double peak : {150, 60}) {
        const Curve curve = Hill(peak, 5, 1e6); // three positions beside the peak, a quarter is lost
        // The old rest may last for ten values at most. Without this loop Run could return at once
        // with the Found of the previous curve.
        for (int i = 0; lens.Step(curve) == State::Found; i++) ASSERT_LT(i, 10);
        ASSERT_EQ(lens.Run(curve), State::Found);
        EXPECT_LE(lens.asked.size(), 60U);
        EXPECT_NEAR(lens.position, peak, 1);
        for (int i = 0; i < 50; i++) ASSERT_EQ(lens.Step(curve), State::Found);
    }
    const uint32_t rest = lens.position;
    lens.search->Trigger();
    // After the request the first answer is still Found and only the second is Searching.
    EXPECT_EQ(lens.Step(Hill(60, 40, 1e6)), State::Found);
    EXPECT_EQ(lens.Step(Even(0)), State::Searching);
    EXPECT_EQ(lens.position, rest) << "in the dark it waits";
}

} // namespace
