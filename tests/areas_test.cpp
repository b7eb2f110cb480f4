// The rules for several areas and for partial readout, with the numbers of sensors that work differently.
#include "core/errors.h"
#include "device/sensor/areagrid.h"
#include "device/sensor/partialreadout.h"
#include <array>
#include <gtest/gtest.h>
#include <random>

using namespace sensor;

namespace {

TEST(AreaRules, TakeWhatTheyProposeAndNoMoreStripsThanTheChipHas)
{
    constexpr AreaRules grid{4, {1600, 1200}, {2, 2}, {4, 2}, {4, 2}, {16, 4}};
    constexpr AreaRules wholeLines{8, {2048, 1088}, {1, 8}, {2048, 2}, {4, 2}, {16, 2}};
    for (const auto &[rules, image] : {std::pair(grid, Size{640, 480}), {wholeLines, {2048, 432}}}) {
        std::vector<AoiEntry> entries = rules.Propose();
        ASSERT_EQ(entries.size(), rules.capacity);
        EXPECT_EQ(rules.Check(entries), image);

        // The entry ends at 1516 and 1004, inside {1600, 1200} as well as {2048, 1088}, so it
        // isn't refused for lying outside.
        entries[2] = {1500, 1000, 16, 4, VX_AOI_IN_USE}; // in a column of its own
        EXPECT_FALSE(rules.Check(entries));
        EXPECT_TRUE(entries[2].status & VX_AOI_MISPLACED);
        // The mark belongs to the entry that is out of place; its neighbour must stay unmarked.
        EXPECT_EQ(entries[1].status & VX_AOI_MISPLACED, 0u);
    }
}

// Whatever is accepted, both places lie on the sensor, one after the other.
TEST(PartialReadoutRules, KeepBothPlacesOnTheSensor)
{
    constexpr int height = 64;
    for (const auto &[min, step, color] :
         {std::tuple(2, 2, false), {4, 2, true}, {2, 2, true}, {1, 1, false}}) {
        const PartialReadoutRules rules{PartialReadoutRules::allModes, height, 48, min, step, color, true};
        PartialReadout readout = rules.SetMode({}, PartialReadout::freeRunning);
        constexpr std::array setters{&PartialReadoutRules::SetLines, &PartialReadoutRules::SetFirst,
                                     &PartialReadoutRules::SetSecond};
        std::minstd_rand random;
        int withSecond = 0;
        for (int i = 0; i < 2000; i++) {
            // The values run from -2 to 65, so some lie beyond either end of the 64 lines.
            const int value = static_cast<int>(random() % (height + 4)) - 2;
            // A refused value leaves readout as the last accepted one, so the next setter builds
            // on it and the states wander far from the first.
            if (!Attempt([&] { readout = (rules.*setters[random() % 3])(readout, value); })) continue;
            ASSERT_TRUE(rules.Fits(readout)) << min << " " << i;
            withSecond += readout.second != 0;
        }
        // Without this the test would also pass if no second place were ever accepted.
        EXPECT_GT(withSecond, 0);
    }
}

} // namespace
