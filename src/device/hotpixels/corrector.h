// What finds the pixels that stand out from all their neighbours, and replaces them: the library's own way
// (adaptive.h), or that of the SDK (outside.h). It serves one thread at a time.
#pragma once
#include "formats/formats.h"
#include "formats/lineorder.h"
#include <compare>
#include <vector>

namespace hotpixels {

// A raw frame, which is changed where it lies.
struct Samples {
    uint8_t *pixels;
    size_t pitch; // bytes
    int width, height;
    int bits;   // 8, 10 or 12; more than 8 lie in 16
    bool bayer; // red in even rows and columns
    formats::LineOrder order = {};
    formats::PixelType type = {}; // a substitute may begin with another colour

    uint8_t *Line(int y) const
    {
        return pixels + static_cast<size_t>(order.At(y, height)) * pitch;
    } // of the picture
};

struct Spot { // in a frame, with its lines in order
    int y, x;
    auto operator<=>(const Spot &) const = default;
};

class Corrector {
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

    virtual ~Corrector() = default;

    // True: it has looked for pixels or clusters. A frame that it can't correct stays as it is.
    virtual bool Correct(const Samples &frame, const Task &task) = 0;

    const std::vector<Spot> &Found() const { return found; }
    const std::vector<Spot> &Clusters() const { return clusters; } // some more than once

protected:
    std::vector<Spot> found, clusters;
};

} // namespace hotpixels
