// Edge enhancement: sharpens a finished picture. A sample gains its difference from its eight neighbours,
// divided by the strength.
#pragma once
#include <cstddef>
#include <cstdint>
#include <vector>

namespace renderer {

class EdgeEnhancement {
public:
    // Strength 1 to 32; the smallest sharpens most. The outermost pixels stay as they are.
    void Apply(uint8_t *pixels, size_t pitch, int width, int height, uint32_t colorMode, int strength,
               bool parallel);

private:
    std::vector<uint8_t> copy; // of the unsharpened picture
};

} // namespace renderer
