// Finds the pixels that stand out from all their neighbours, and replaces them. It serves one thread at a
// time.
#pragma once
#include "device/renderer/levels.h"
#include "device/renderer/strips.h"
#include "formats/lineorder.h"
#include <compare>

namespace hotpixels {

// A raw frame, which is changed where it lies.
struct Samples {
    uint8_t *pixels;
    size_t pitch; // bytes
    int width, height;
    int bits;   // 8, 10 or 12; more than 8 lie in 16
    bool bayer; // red in even rows and columns
    formats::LineOrder order = {};

    uint8_t *Line(int y) const
    {
        return pixels + static_cast<size_t>(order.At(y, height)) * pitch;
    } // of the picture
};

struct Spot { // in a frame, with its lines in order
    int y, x;
    auto operator<=>(const Spot &) const = default;
};

class Adaptive {
public:
    static constexpr int leastSensitive = 1, mostSensitive = 5;

    // What a frame gets. Pixels that are not looked for are those found before; after a change of the size
    // they are looked for in any case.
    struct Task {
        int sensitivity = 3;
        uint32_t gainPercent = 100; // noise grows with it
        bool find = false;
        bool clusters = false, findClusters = false; // pixels that touch others get further passes
        bool parallel = false;
    };

    explicit Adaptive(const renderer::Level &level = renderer::CurrentLevel()) : loops(*level.loops) {}

    // True: it has looked for pixels or clusters.
    bool Correct(const Samples &frame, const Task &task);

    const std::vector<Spot> &Found() const { return found; }       // by row, then column
    const std::vector<Spot> &Clusters() const { return clusters; } // some more than once

private:
    template <class Sample> bool CorrectAs(const Samples &frame, const Task &task);
    void Find(const Samples &frame, const Task &task, std::vector<Spot> &spots);
    void FindClusters(const Samples &frame, const Task &task);

    const renderer::Loops &loops;
    int width = 0, height = 0; // of the frames that the lists are of
    bool bayer = false, clustersKnown = false;
    std::vector<Spot> found, clusters;

    // Room that is kept from frame to frame.
    renderer::Strips strips;
    std::vector<std::vector<Spot>> ofStrips;
    std::vector<Spot> remaining;
    std::vector<uint16_t> values;
};

} // namespace hotpixels
