// Measures the noise of a sensor's columns, from dark and bright frames of an evenly lit surface.
#pragma once
#include <cstddef>
#include <cstdint>
#include <utility>
#include <vector>

namespace noise {

// (sample - offset) * gain is what a column without noise would have shown; on a scale of 12 bits.
struct Column {
    double gain = 1, offset = 0;
};
using Columns = std::vector<Column>;

struct Frame {
    const uint8_t *pixels;
    size_t pitch;
    int width, height;
    int bits;   // more than 8 take two bytes
    bool color; // only its green samples count
};

class FrameSource {
public:
    virtual ~FrameSource() = default;
    virtual Frame Take() = 0;                                // valid until the next call
    virtual double SetExposure(double ms) = 0;               // returns the exposure that came of it
    virtual std::pair<double, double> Exposures() const = 0; // the least and the most
};

// Finds the right exposures by itself, or fails with incompatibleSetting. brightExposure: where to begin the
// search for the exposure of bright frames; afterwards, where the next pass should begin.
Columns MeasureColumns(FrameSource &source, double &brightExposure);

} // namespace noise
