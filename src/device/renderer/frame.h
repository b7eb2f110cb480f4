// Raw frames before their conversion. A line is repaired or unpacked when it is asked for, by the thread that
// needs it; the frame stays as it is.
#pragma once
#include "device/renderer/colormodes.h"
#include "device/renderer/levels.h"
#include "formats/lineorder.h"
#include <array>
#include <vector>

namespace renderer {

using Gains = std::array<double, 3>; // red, green, blue

struct RawFrame {
    const uint8_t *pixels;
    size_t pitch;
    int width, height;
    PixelLayout layout;
    formats::LineOrder order = {};
};

// What a frame needs before its conversion.
struct Repairs {
    bool unpack = false;           // three 10-bit pixels in 32 bits, line after line without gaps
    bool firstByteMissing = false; // the first byte of each line is missing
    int bits;                      // that are wanted of each sample
    Gains gains = {1, 1, 1};
};

class FramePreparation {
public:
    void Begin(const RawFrame &frame, const Repairs &repairs, const Level &level);

    int Width() const { return frame.width; }
    int Height() const { return frame.height; }
    const PixelLayout &LineLayout() const { return layout; }
    size_t RoomForLine() const { return room; } // in bytes; 0: the lines are right as they lie

    // Line y of the picture: where it lies in the frame, or made in out. The spare line may be used on the
    // way.
    const uint8_t *Line(int y, uint8_t *out, uint8_t *spare) const;

private:
    void FillGains();

    RawFrame frame = {};
    Repairs repairs = {};
    const Loops *loops = nullptr;
    bool rescales = false, amplifies = false;
    PixelLayout layout;
    size_t room = 0;
    std::vector<uint16_t> gainOf[3]; // what becomes of each sample of a colour
};

} // namespace renderer
