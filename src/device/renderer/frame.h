// Raw frames before their conversion: what has to be repaired or unpacked goes into a copy, so that the frame
// stays as it is. And frames that need no conversion.
#pragma once
#include "device/renderer/colormodes.h"
#include "device/renderer/convert.h"
#include <array>
#include <vector>

namespace renderer {

using Gains = std::array<double, 3>; // red, green, blue

struct RawFrame {
    const uint8_t *pixels;
    size_t pitch;
    int width, height;
    PixelLayout layout;
};

// What a frame needs before its conversion.
struct Repairs {
    bool unpack;    // three 10-bit pixels in 32 bits, line after line without gaps
    bool lateLines; // the first byte of each line is missing
    int bits;       // that are wanted of each sample
    Gains gains = {1, 1, 1};
};

class FramePreparation {
public:
    // The frame itself when there is nothing to do.
    RawFrame Prepare(const RawFrame &frame, const Repairs &repairs, bool parallel);

private:
    void FillGains(const Repairs &repairs);

    std::vector<uint8_t> copy;
    std::vector<uint16_t> gainOf[3]; // what becomes of each sample of a colour
};

// Copies a frame into an image of the same format. The pitch is negative when the picture is flipped.
void CopyFrame(const RawFrame &frame, uint8_t *target, ptrdiff_t targetPitch, bool mirror, bool parallel);

// The means of a frame's colours, or of a mono one's brightness.
Means MeansOf(const RawFrame &frame, bool color);

} // namespace renderer
