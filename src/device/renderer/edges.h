// Edge enhancement: sharpens a finished picture. A sample gains its difference from its eight neighbours,
// divided by the strength.
#pragma once
#include "device/renderer/instructionsets.h"
#include "device/renderer/strips.h"

namespace renderer {

// The strength for each level that an application can choose; 0 is off.
inline constexpr uint8_t edgeStrengths[] = {0, 32, 27, 18, 13, 9, 6, 4, 3, 2};

class EdgeEnhancement {
public:
    struct Picture {
        uint8_t *pixels;
        size_t pitch;
        int width, height;
        uint32_t colorMode;
    };

    // Strength 1 to 32; the smallest sharpens most. The outermost pixels stay as they are.
    void Apply(const Picture &picture, int strength, const InstructionSet &set, Strips &strips);

private:
    void SharpenPlane(const Picture &plane, int strength, const InstructionSet &set, Strips &strips);

    std::vector<uint8_t> seams; // copies of the two lines where strips meet, as they were before sharpening
};

} // namespace renderer
