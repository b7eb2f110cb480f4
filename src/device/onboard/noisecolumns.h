// What a calibration finds out about the columns of a sensor, from dark and bright frames of an evenly lit
// surface.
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
    virtual Frame Take() = 0;                                // it lasts until the next one
    virtual double SetExposure(double ms) = 0;               // gives what came of it
    virtual std::pair<double, double> Exposures() const = 0; // the least and the most
};

// Finds the exposures by itself, or fails with incompatibleSetting. That of the bright frames is where the
// search begins, and is left for the next pass.
Columns MeasureColumns(FrameSource &source, double &brightExposure);

} // namespace noise
