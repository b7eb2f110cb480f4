// Reads the colours of pixels that lie as Cb Y Cr Y.
#pragma once
#include "formats/formats.h"
#include <algorithm>
#include <array>

namespace formats {

class YCbCrReader {
public:
    YCbCrReader(uint32_t colorMode, int width)
        : weights(colorMode == VX_CM_CBYCRY_PACKED ? fullRange : limitedRange), width(width)
    {
    }

    // Blue, green and red. Two pixels share Cb and Cr; the second takes its Cb from the next pair, unless the
    // line ends there. A last pixel without a partner has no Cr, and takes that of the pair before it.
    std::array<uint8_t, 3> Of(const uint8_t *line, int x) const
    {
        const uint8_t *pair = line + x / 2 * 4;
        const bool second = x % 2, last = x + 1 == width;
        const int cb = pair[second && !last ? 4 : 0] - weights.zero;
        const int cr = width == 1 ? 0 : pair[second || !last ? 2 : -2] - weights.zero;
        const double luma = Limited((pair[second ? 3 : 1] - weights.black) * weights.luma);
        return {static_cast<uint8_t>(Limited(luma + weights.cbToBlue * cb)),
                static_cast<uint8_t>(Limited(luma + weights.cbToGreen * cb + weights.crToGreen * cr)),
                static_cast<uint8_t>(Limited(luma + weights.crToRed * cr))};
    }

private:
    struct Weights {
        int black;
        double luma;
        int zero; // of the colour differences
        double cbToBlue, cbToGreen, crToGreen, crToRed;
    };
    static constexpr Weights limitedRange = {16, 1.164, 128, 2.018, -0.391, -0.813, 1.596};
    static constexpr Weights fullRange = {0, 1, 127, 1.732, -0.336, -0.698, 1.371};
    static double Limited(double value) { return std::clamp(value, 0.0, 255.0); }

    Weights weights;
    int width;
};

} // namespace formats
