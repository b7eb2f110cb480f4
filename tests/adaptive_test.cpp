// The adaptive correction of hot pixels against its rules written plainly, and the defects of simulated
// cameras.
#include "core/bytes.h"
#include "device/hotpixels/adaptive.h"
#include "devicedriver/simulation/camera.h"
#include <gtest/gtest.h>
#include <random>

using namespace hotpixels;

namespace {

// The reference for Adaptive: Correct() finds spots that stand out in all four directions, sets
// each to the mean of two neighbours, then repairs what still stands out together with found spots
// beside it. The samples lie line by line from the top without padding; only Compare() uses the
// order, to place them in a frame.
struct Plain {
    int width, height, bits;
    bool bayer;
    std::vector<int> samples;
    formats::LineOrder order = {}; // of the frame that is compared with it

    enum { horizontal, vertical, diagonal, antiDiagonal };
    int &At(Spot p) { return samples[p.y * width + p.x]; }
    Spot Beside(Spot p, int direction, int side) const
    {
        constexpr Spot ways[] = {{0, 1}, {1, 0}, {1, 1}, {-1, 1}};
        // With a Bayer pattern a neighbour must have the same colour. That is two samples away
        // along lines and columns, but one away diagonally where x + y is odd: {3, 4} has {4, 5}
        // beside it, {2, 4} has {4, 6}.
        const int far = side * (bayer && (direction < diagonal || (p.x + p.y) % 2 == 0) ? 2 : 1);
        return {p.y + far * ways[direction].y, p.x + far * ways[direction].x};
    }
    int Bend(Spot p, int way) { return 2 * At(p) - At(Beside(p, way, -1)) - At(Beside(p, way, 1)); }
    int Half(Spot p, int way) { return (At(Beside(p, way, 1)) - At(Beside(p, way, -1))) / 2; }

    std::vector<Spot> Find() // at sensitivity 2 and a gain of 150 %
    {
        std::vector<Spot> spots;
        // The margin of one sample, or of two with a Bayer pattern, keeps Beside() within the
        // frame.
        for (int y = 1 + bayer; y < height - 1 - bayer; y++)
            for (int x = 1 + bayer; x < width - 1 - bayer; x++) {
                // It is compared with a square: two more bits make samples 4 times and both sides
                // 16 times as large, so the depth does not change the result. At 8 bits a sample
                // of 200 has the limit 9 * 200 + 56 = 1856; between two of 10 it bends by 380,
                // whose square is 144400.
                const int limit = At({y, x}) * (9 << (bits - 8)) + (56 << 2 * (bits - 8));
                int votes = 0;
                for (int way = 0; way < 4; way++)
                    if (const int d = Bend({y, x}, way); d * d > limit) votes += d > 0 ? 1 : -1;
                // A line or an edge bends little along itself and lacks that vote, so it is left
                // alone.
                if (std::abs(votes) == 4) spots.push_back({y, x});
            }
        return spots;
    }

    std::vector<Spot> found = {}, clusters = {};
    void Correct()
    {
        // Neighbours are read from this copy, so that no correction depends on those before it.
        Plain before = *this;
        for (const Spot p : found = Find()) {
            int best = before.Bend(p, diagonal);
            // Bends of equal size may differ in sign and give different results. The first in this
            // order is kept, so the order is part of the rule.
            for (const int way : {vertical, antiDiagonal, horizontal})
                if (std::abs(before.Bend(p, way)) < std::abs(best)) best = before.Bend(p, way);
            // This is the mean of the two neighbours: 200 between 10 and 10 becomes 200 - 380 / 2
            // = 10.
            At(p) -= best / 2;
        }
        const std::vector<Spot> remaining = Find();
        // With 1000 spots found, 149 remaining ones are still treated as clusters, 150 are not.
        if (10 * remaining.size() >= found.size() + 500) return;
        for (const Spot p : remaining) {
            const size_t count = clusters.size();
            // A found spot beside two remaining ones is listed twice. Compare() checks the list as
            // it is, with its order and repeats.
            for (const Spot q : found)
                for (int i = 0; i < 8; i++)
                    if (q == Beside(p, i / 2, i % 2 ? 1 : -1)) clusters.push_back(q);
            if (clusters.size() > count) clusters.push_back(p);
        }
        // These passes work in place, so each repair builds on the ones before it.
        for (int pass = 0; pass < 2 + bayer; pass++)
            for (const Spot p : clusters) {
                int best = vertical;
                for (const int way : {diagonal, horizontal, antiDiagonal})
                    if (std::abs(Half(p, way)) < std::abs(Half(p, best))) best = way;
                // The spot's own value does not count here: 10 and 13 at its sides give 10 + 3 / 2
                // = 11.
                At(p) = At(Beside(p, best, -1)) + Half(p, best);
            }
    }
};

template <class Sample> size_t Compare(Plain plain, int oneIn)
{
    const auto line = [&](int y) { return plain.order.At(y, plain.height); };
    std::mt19937 random(plain.width + plain.bits);
    const int pitch = plain.width + 3, full = 1 << plain.bits;
    std::vector<Sample> frame(pitch * plain.height);
    for (int i = 0; i < plain.width * plain.height; i++) {
        // At 8 bits the ground is 85 to 88. With oneIn = 1 no ground is left and each sample is
        // random.
        plain.samples.push_back(random() % oneIn ? full / 3 + random() % 4 : random() % full);
        frame[line(i / plain.width) * pitch + i % plain.width] = static_cast<Sample>(plain.samples.back());
    }
    plain.Correct();
    for (const renderer::InstructionSet &set : renderer::InstructionSets()) {
        SCOPED_TRACE(testing::Message()
                     << set.name << ' ' << plain.width << ' ' << plain.bits << plain.bayer);
        Adaptive adaptive(set);
        for (const bool first : {true, false}) { // the second frame has the lists of the first
            std::vector<Sample> own = frame;
            const Samples samples{reinterpret_cast<uint8_t *>(own.data()),
                                  pitch * sizeof(Sample),
                                  plain.width,
                                  plain.height,
                                  plain.bits,
                                  plain.bayer,
                                  plain.order};
            // Sensitivity and gain must be those that Find() has built in. The result tells
            // whether a search was made: the second call gets the same frame afresh and has to
            // correct it from the kept lists.
            EXPECT_EQ(
                adaptive.Correct(samples,
                                 {.sensitivity = 2, .gainPercent = 150, .clusters = true, .parallel = true}),
                first);
            EXPECT_TRUE(adaptive.Found() == plain.found);
            EXPECT_TRUE(adaptive.Clusters() == plain.clusters);
            int wrong = 0;
            for (int y = 0; y < plain.height; y++)
                for (int x = 0; x < plain.width; x++) wrong += own[line(y) * pitch + x] != plain.At({y, x});
            EXPECT_EQ(wrong, 0);
        }
    }
    return plain.clusters.size();
}

TEST(AdaptiveHotPixels, FollowThePlainRulesWithEveryInstructionSet)
{
    for (const bool bayer : {false, true})
        for (const int bits : {8, 10, 12}) {
            const auto compare = bits == 8 ? Compare<uint8_t> : Compare<uint16_t>;
            EXPECT_GT(compare({301, 37, bits, bayer, {}}, 40), 0u);
            EXPECT_EQ(compare({120, 40, bits, bayer, {}}, 1), 0u); // too many for clusters
            EXPECT_GT(compare({301, 37, bits, bayer, {}, {.group = 4, .halves = true, .reversed = true}}, 40),
                      0u);
            // Hardly any spot is far enough from the border: without a Bayer pattern size 2 has
            // none and size 3 has one, with it size 4 has none and size 5 has one.
            for (const int size : {2, 3, 4, 5}) compare({size, size, bits, bayer, {}}, 2);
        }
}

TEST(ThreadsAdaptiveHotPixels, FindTheSameInStrips) { Compare<uint8_t>({512, 260, 8, true, {}}, 500); }

TEST(AdaptiveHotPixels, KeepTheirPixelsUntilAskedOrTheSizeChanges)
{
    Adaptive adaptive;
    const auto correct = [&](int size, Spot hot, Adaptive::Task task) {
        std::vector<uint8_t> frame(size * size, 10);
        frame[hot.y * size + hot.x] = 200;
        adaptive.Correct({frame.data(), size_t(size), size, size, 8, false}, task);
        return frame[hot.y * size + hot.x];
    };
    EXPECT_EQ(correct(20, {18, 18}, {}), 10);
    // The list still holds only {18, 18}, so this hot pixel stays.
    EXPECT_EQ(correct(20, {17, 9}, {}), 200);
    EXPECT_EQ(correct(20, {17, 9}, {.find = true}), 10);
    EXPECT_EQ(correct(8, {3, 3}, {}), 10);
    EXPECT_EQ(adaptive.Found().size(), 1u);
    // Cut to 32 bits, the square of 65536 would be 0 and the gain would not raise the limit.
    EXPECT_EQ(correct(8, {3, 3}, {.gainPercent = 1 << 16, .find = true}), 200); // its square has 33 bits
}

TEST(SimulatedDefects, ShowUntilTheBoardHasTheirList)
{
    using namespace devicedriver;
    simulation::CameraSettings settings;
    settings.picture = simulation::CameraSettings::Picture::Flat;
    settings.level = 77;
    settings.hotPixels = 100;
    simulation::Camera camera(settings);
    const auto picture = MakePicture(camera, {752, 480, 0, 0, 752, 8, 1, 1});
    std::vector<uint8_t> frame(752 * 480);
    const auto count = [&](uint8_t level) {
        picture->Draw(frame.data(), 0);
        return std::ranges::count(frame, level);
    };
    EXPECT_FALSE(picture->IsStill());
    EXPECT_EQ(count(255), 90);
    EXPECT_EQ(count(0), 10);

    uint16_t list[1 + 2 * 50];
    ASSERT_EQ(camera.AccessMemory({0, 0, memoryMap.hotPixels.area, memoryMap.hotPixels.offset + 3, 0},
                                  std::as_writable_bytes(std::span(list)), false),
              status::success);
    ASSERT_EQ(list[0], 50);
    HotPixelChunk chunk{.command = HotPixelChunk::storeAndUse, .total = 100, .count = 100};
    // The count comes first in the list, then pairs whose two numbers stand the other way round
    // than in the chunk.
    for (int i = 0; i < 50; i++) chunk.pixels[i] = {list[2 + 2 * i], list[1 + 2 * i]};
    const auto write = [&](const auto &record, uint32_t operation) {
        return camera.WriteAbility(record.ability, BytesOf(record), operation);
    };
    ASSERT_EQ(write(chunk, AbilityHeader::apply), status::success);
    EXPECT_EQ(count(77), 752 * 480 - 50);
    chunk.count = chunk.total = 202;
    EXPECT_EQ(write(chunk, AbilityHeader::apply), status::invalidParameter);
    // The default record turns the correction off, so all 100 defects show again.
    ASSERT_EQ(write(HotPixelSwitch(), HotPixelSwitch::operation), status::success);
    EXPECT_EQ(count(77), 752 * 480 - 100);
}

} // namespace
