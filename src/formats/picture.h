// What a picture is: which pixels of the sensor, and how and where they are reduced. The sensor's layer works
// it out, and capture goes by it.
#pragma once
#include "core/geometry.h"
#include "formats/lineorder.h"
#include <bit>
#include <cstdint>

namespace formats {

struct Size {
    int width = 0, height = 0;
    bool operator==(const Size &) const = default;
};

// A binning or subsampling mode as applications give it: one bit for a factor in a direction.
struct ModeWord {
    static constexpr uint32_t vertical = 0x1555, horizontal = 0x2AAA;
    uint32_t bits = 0;

    static ModeWord Of(int factorX, int factorY);
    int FactorX() const { return Factor((bits & horizontal) >> 1); } // 1: not reduced
    int FactorY() const { return Factor(bits & vertical); }
    bool HasOneFactorEach() const // at most: two factors in one direction are no mode
    {
        return std::popcount(bits & vertical) <= 1 && std::popcount(bits & horizontal) <= 1;
    }
    bool operator==(const ModeWord &) const = default;

private:
    static int Factor(uint32_t bit);
};

// By how much binning and subsampling together reduce an image.
inline Size FactorsOf(ModeWord binning, ModeWord subsampling)
{
    return {binning.FactorX() * subsampling.FactorX(), binning.FactorY() * subsampling.FactorY()};
}

// The pixels from which an area of the reduced image is made.
inline Rect Unreduced(const Rect &area, Size by)
{
    return RectOf(area.left * by.width, area.top * by.height, area.Width() * by.width,
                  area.Height() * by.height);
}

struct PictureGeometry {
    Rect area;        // in pixels of the image, as applications count
    Place place = {}; // in the image memory
    Rect sent;        // the area in pixels of the image that the sensor sends to the board
    ModeWord boardBinning = {}, boardSubsampling = {};   // what the board does of binning and subsampling
    ModeWord sensorBinning = {}, sensorSubsampling = {}; // what the sensor does of them
    // As they are set, whether sensor, board or conversion does them.
    ModeWord binning = {};
    uint32_t mirror = 0; // VX_MIRROR_...
    LineOrder order = {};
    LinePadding padding = {}; // the camera's extra columns come on top
    bool operator==(const PictureGeometry &) const = default;
};

} // namespace formats
