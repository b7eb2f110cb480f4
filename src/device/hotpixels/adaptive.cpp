#include "device/hotpixels/adaptive.h"
#include <array>
#include <cstdlib>

namespace hotpixels {
namespace {

// What counts as noise at each sensitivity, in 8-bit samples without gain: a variance for each step of the
// signal, and a deviation in the dark.
constexpr struct {
    uint64_t ofSignal, dark;
} noises[Adaptive::maxSensitivity] = {{20, 6}, {6, 5}, {3, 4}, {2, 3}, {1, 2}};

renderer::OutlierJob JobOf(const Samples &frame, const Adaptive::Task &task)
{
    using Job = renderer::OutlierJob;
    const auto [ofSignal, dark] = noises[task.sensitivity - Adaptive::minSensitivity];
    const uint64_t gain = std::min<uint32_t>(task.gainPercent, 1 << 24); // far from any overflow
    const int extra = frame.bits - 8;
    const uint64_t slope = ofSignal * gain / 100 << extra,
                   offset = dark * dark * gain * gain / 10000 << 2 * extra;
    return {.width = frame.width,
            .wide = extra > 0,
            .bayer = frame.bayer,
            .slope = static_cast<uint32_t>(std::min<uint64_t>(slope, Job::maxSlope)),
            .offset = static_cast<uint32_t>(std::min<uint64_t>(offset, Job::maxOffset))};
}

// From a pixel to the next ones of its colour: along rows and columns, and along the diagonals.
struct Reach {
    int straight, slanted;
    Reach(const Samples &frame, Spot spot)
        : straight(frame.bayer ? 2 : 1), slanted((spot.x ^ spot.y) & 1 ? 1 : straight)
    {
    }
};

template <class Sample> Sample *At(const Samples &frame, Spot spot)
{
    return reinterpret_cast<Sample *>(frame.Line(spot.y)) + spot.x;
}

// A pixel's two neighbours in each direction.
struct Neighbours {
    struct Pair {
        int first, second;
    } horizontal, vertical, diagonal, antiDiagonal;
};

template <class Sample> Neighbours NeighboursOf(const Samples &frame, Spot spot)
{
    const auto [far, near] = Reach(frame, spot);
    const auto pair = [&](int down, int right) {
        return Neighbours::Pair{*At<Sample>(frame, {spot.y - down, spot.x - right}),
                                *At<Sample>(frame, {spot.y + down, spot.x + right})};
    };
    return {pair(0, far), pair(far, 0), pair(near, near), pair(-near, near)};
}

// The pair whose measure is nearest to 0; of equal ones the first.
Neighbours::Pair Smoothest(std::initializer_list<Neighbours::Pair> pairs, const auto &measure)
{
    return std::ranges::min(pairs, {}, [&](Neighbours::Pair pair) { return std::abs(measure(pair)); });
}

// The new value of a single pixel: the mean of the two opposite neighbours that the old value fits best.
template <class Sample> Sample ForSingle(const Samples &frame, Spot spot)
{
    const int own = *At<Sample>(frame, spot);
    const Neighbours to = NeighboursOf<Sample>(frame, spot);
    const auto bend = [=](Neighbours::Pair pair) { return 2 * own - pair.first - pair.second; };
    const auto pair = Smoothest({to.diagonal, to.vertical, to.antiDiagonal, to.horizontal}, bend);
    return static_cast<Sample>(own - bend(pair) / 2);
}

// The new value of a pixel in a cluster, whose old value counts for nothing: the mean of the two opposite
// neighbours that are most alike.
template <class Sample> Sample ForCluster(const Samples &frame, Spot spot)
{
    const Neighbours to = NeighboursOf<Sample>(frame, spot);
    const auto half = [](Neighbours::Pair pair) { return (pair.second - pair.first) / 2; };
    const auto pair = Smoothest({to.vertical, to.diagonal, to.horizontal, to.antiDiagonal}, half);
    return static_cast<Sample>(pair.first + half(pair));
}

} // namespace

bool Adaptive::Correct(const Samples &frame, const Task &task)
{
    return frame.bits > 8 ? CorrectAs<uint16_t>(frame, task) : CorrectAs<uint8_t>(frame, task);
}

template <class Sample> bool Adaptive::CorrectAs(const Samples &frame, const Task &task)
{
    const bool another = frame.width != width || frame.height != height || frame.bayer != bayer;
    if (another) {
        found.clear();
        clusters.clear();
        clustersKnown = false;
        width = frame.width, height = frame.height, bayer = frame.bayer;
    }
    const bool find = task.find || another,
               findClusters = task.clusters && (task.findClusters || !clustersKnown);

    if (find) Find(frame, task, found);
    // All new values are made from old ones, before any is written.
    values.resize(found.size());
    for (size_t i = 0; i < found.size(); i++) values[i] = ForSingle<Sample>(frame, found[i]);
    for (size_t i = 0; i < found.size(); i++) *At<Sample>(frame, found[i]) = static_cast<Sample>(values[i]);

    if (findClusters) FindClusters(frame, task);
    const int passes = !task.clusters ? 0 : frame.bayer ? 3 : 2;
    for (int pass = 0; pass < passes; pass++)
        for (const Spot spot : clusters) *At<Sample>(frame, spot) = ForCluster<Sample>(frame, spot);
    return find || findClusters;
}

void Adaptive::Find(const Samples &frame, const Task &task, std::vector<Spot> &spots)
{
    const renderer::OutlierJob job = JobOf(frame, task);
    const int border = frame.bayer ? 2 : 1;
    strips.Cut(frame.width, frame.height, task.parallel);
    ofStrips.resize(strips.Count());
    strips.ForEach(frame.width * sizeof(int), [&](const renderer::Strip &strip) {
        std::vector<Spot> &own = ofStrips[strip.top / renderer::Strip::lines];
        own.clear();
        int *const columns = reinterpret_cast<int *>(strip.room);
        for (int y = std::max(strip.top, border); y < std::min(strip.bottom, frame.height - border); y++) {
            const uint8_t *lines[5] = {};
            for (int down = -border; down <= border; down++) lines[2 + down] = frame.Line(y + down);
            const int count = loops.findOutliers(job, lines, y, columns);
            for (int i = 0; i < count; i++) own.push_back({y, columns[i]});
        }
    });
    spots.clear();
    for (const std::vector<Spot> &own : ofStrips) spots.insert(spots.end(), own.begin(), own.end());
}

// Clusters are the pixels that still stand out in the corrected frame, and the found pixels that they touch.
void Adaptive::FindClusters(const Samples &frame, const Task &task)
{
    Find(frame, task, remaining);
    clusters.clear();
    clustersKnown = true;
    constexpr size_t foundForEach = 10, allowance = 500;
    // So many remaining pixels must be noise or detail of the scene.
    if (foundForEach * remaining.size() >= found.size() + allowance) return;

    for (const Spot spot : remaining) {
        const auto [far, near] = Reach(frame, spot);
        std::array<Spot, 8> around{{{-far, 0},
                                    {-near, -near},
                                    {-near, near},
                                    {0, -far},
                                    {0, far},
                                    {near, -near},
                                    {near, near},
                                    {far, 0}}};
        std::ranges::sort(around);
        const size_t before = clusters.size();
        for (const Spot step : around)
            if (const Spot other{spot.y + step.y, spot.x + step.x}; std::ranges::binary_search(found, other))
                clusters.push_back(other);
        if (clusters.size() > before) clusters.push_back(spot);
    }
}

} // namespace hotpixels
