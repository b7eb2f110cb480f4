// How sharp a part of a picture is: a small window slides over its 8-bit luma, and its values give a mean.
// All sums are whole numbers, so neither threads nor the instruction set change the result.
#pragma once
#include "device/capture/images.h"
#include "device/renderer/instructionsets.h"

namespace focus {

using renderer::Measure;

struct Method {
    Measure measure = Measure::SquaredGradient;
    int step = 1; // pixels from one position of the window to the next, in both directions
    bool parallel = false;
};

bool HasSharpness(uint32_t colorMode);

// The image's frame facts show what it holds. The part has the same origin as the frame's area; what lies
// outside that area is cut off. Fails with notSupported for a colour mode without sharpness, and with
// invalidParameter unless the image has room for the picture. Allocates nothing on one thread.
double Sharpness(const Image &image, const Rect &part, const Method &method,
                 const renderer::InstructionSet &set = renderer::CurrentInstructionSet());

} // namespace focus
