// Prepares raw frames for their conversion. The thread that needs a line asks for it, and only then is it
// repaired or unpacked. The frame itself stays as it is.
#pragma once
#include "device/renderer/colormodes.h"
#include "device/renderer/instructionsets.h"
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
    bool unpack = false;           // each 32 bits hold three 10-bit pixels, without gaps between the lines
    bool firstByteMissing = false; // the first byte of each line is missing
    int bits;                      // of each sample afterwards
    Gains gains = {1, 1, 1};
};

class FramePreparation {
public:
    void Begin(const RawFrame &frame, const Repairs &repairs, const InstructionSet &set);

    int Width() const { return frame.width; }
    int Height() const { return frame.height; }
    const PixelLayout &LineLayout() const { return layout; }
    // How many bytes Line needs in each of its buffers; 0: none, as lines are used where they lie.
    size_t RoomForLine() const { return room; }

    // Line y of the picture, which lies in the frame or was made in "out"; some need "spare" on the way.
    const uint8_t *Line(int y, uint8_t *out, uint8_t *spare) const;

private:
    void FillGains();

    RawFrame frame = {};
    Repairs repairs = {};
    const Loops *loops = nullptr;
    bool rescales = false, amplifies = false;
    PixelLayout layout;
    size_t room = 0;
    std::vector<uint16_t> gainOf[3]; // for each colour a table from sample to amplified sample
};

} // namespace renderer
