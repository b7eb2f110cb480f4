// Lists of hot pixels, and where their pixels lie in a frame.
#pragma once
#include "device/sensor/origin.h"
#include <tuple>

namespace hotpixels {

// As applications, files and cameras keep it. Lists are sorted by row, then column.
struct Pixel {
    uint16_t x, y;
    bool operator==(const Pixel &) const = default;
    auto operator<=>(const Pixel &other) const { return std::tie(y, x) <=> std::tie(other.y, other.x); }
};
static_assert(sizeof(Pixel) == 4);
using List = std::vector<Pixel>;

// A pixel of a frame becomes the mean of two in its row. At a border both are the same.
struct Repair {
    Pixel at;
    int8_t left, right; // from there
};

// For the listed pixels of the sensor that the frames show.
std::vector<Repair> RepairsOf(const List &list, const sensor::Origin &origin);
// As a camera's board wants them: mirrored and reduced, but counted from the corner of the sensor.
List ListForBoard(const List &list, const sensor::Origin &origin);

} // namespace hotpixels
