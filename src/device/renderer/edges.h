// Edge enhancement: sharpens a finished picture. A sample gains its difference from its eight neighbours,
// divided by the strength.
#pragma once
#include <cstddef>
#include <cstdint>
#include <vector>

namespace renderer {

// The strength for each level that an application can choose; 0 is off.
inline constexpr uint8_t edgeStrengths[] = {0, 32, 27, 18, 13, 9, 6, 4, 3, 2};

class EdgeEnhancement {
public:
    // Strength 1 to 32; the smallest sharpens most. The outermost pixels stay as they are.
    void Apply(uint8_t *pixels, size_t pitch, int width, int height, uint32_t colorMode, int strength,
               bool parallel);

private:
    std::vector<uint8_t> copy; // of the unsharpened picture
};

} // namespace renderer
