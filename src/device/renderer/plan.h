// Decides how a frame becomes a picture of a colour mode.
#pragma once
#include "device/renderer/colormodes.h"
#include "device/renderer/instructionsets.h"

namespace renderer {

struct Plan {
    bool copy = false; // the frame has the colour mode's format already
    int bits = 0;      // of each sample that the pixel loops read
    Filter filter = Filter::Same;
    Tone tone = Tone::None;
    Grey grey = Grey::None;
    Layout layout = Layout::Bytes;
    int step = 0; // as in Job
};

struct PlanRequest {
    PixelType pixelType; // of the frame
    ColorKind sensorColor;
    uint32_t colorMode;
    uint32_t bayerMode;
    bool curvesOn = false, matrixOn = false;
};

// Fails if frames of this type can't become pictures of this colour mode: with unspecified for frames of
// YCbCr cameras, else with invalidParameter.
Plan MakePlan(const PlanRequest &request, const InstructionSet &set);

// Whether the conversion is possible. outside: the SDK's image-processing library is to make it.
bool IsPossible(const PlanRequest &request, bool outside);

} // namespace renderer
