// Lists of hot pixels, and where their pixels lie in a frame.
#pragma once
#include "device/sensor/origin.h"
#include <tuple>

namespace hotpixels {

// A pixel of the sensor, as applications, files and cameras store it. Lists are sorted by row, then column.
struct Pixel {
    uint16_t x, y;
    bool operator==(const Pixel &) const = default;
    auto operator<=>(const Pixel &other) const { return std::tie(y, x) <=> std::tie(other.y, other.x); }
};
static_assert(sizeof(Pixel) == 4);
using List = std::vector<Pixel>;

// A pixel of a frame becomes the mean of two others in its row. At a border both are the same pixel.
struct Repair {
    Pixel at;
    int8_t left, right; // steps to the two others
};

// The repairs for those listed pixels that the frames show.
std::vector<Repair> RepairsOf(const List &list, const sensor::Origin &origin);
// The list as a camera's board wants it: places are mirrored and reduced as in the frame, but counted from
// the corner of the sensor.
List ListForBoard(const List &list, const sensor::Origin &origin);

} // namespace hotpixels
