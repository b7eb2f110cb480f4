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

    // Line y of the picture, wherever the frame has it.
    uint8_t *Line(int y) const { return pixels + static_cast<size_t>(order.At(y, height)) * pitch; }
};

struct Spot { // a place in a frame, with the lines in the picture's order
    int y, x;
    auto operator<=>(const Spot &) const = default;
};

class Corrector {
public:
    static constexpr int minSensitivity = 1, maxSensitivity = 5;

    // What to do with a frame. Without "find", the pixels that were found before are replaced. After a change
    // of the size they are looked for in any case.
    struct Task {
        int sensitivity = 3;
        uint32_t gainPercent = 100; // the sensor's gain, with which noise grows
        bool find = false;
        bool clusters = false, findClusters = false; // pixels that touch others get further passes
        bool parallel = false;
    };

    virtual ~Corrector() = default;

    // True: pixels or clusters were looked for. A frame that can't be corrected stays as it is.
    virtual bool Correct(const Samples &frame, const Task &task) = 0;

    const std::vector<Spot> &Found() const { return found; }
    const std::vector<Spot> &Clusters() const { return clusters; } // some stand there more than once

protected:
    std::vector<Spot> found, clusters;
};

} // namespace hotpixels
