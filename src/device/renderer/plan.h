// Decides how a frame becomes a picture of a colour mode.
#pragma once
#include "device/renderer/colormodes.h"
#include "device/renderer/levels.h"

namespace renderer {

struct Plan {
    bool copy = false; // the frame has the format already
    int bits = 0;      // that are wanted of each sample
    Filter filter = Filter::Same;
    Tone tone = Tone::None;
    Grey grey = Grey::None;
    Layout layout = Layout::Bytes;
    int step = 0; // as in Job
};

struct Wish {
    PixelType pixelType; // of the frame
    ColorKind sensorColor;
    uint32_t colorMode;
    uint32_t bayerMode;
    bool curvesOn = false, matrixOn = false;
};

// Fails with invalidParameter, or unspecified for the frames of YCbCr cameras, when nothing leads from one to
// the other.
Plan MakePlan(const Wish &wish, const Level &level);

// Whether there is a way at all; outside: by the SDK's image-processing library.
bool IsPossible(const Wish &wish, bool outside);

} // namespace renderer
