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

// The image's frame facts tell what it holds. The part is counted from where the frame's area is; what lies
// outside that area is cut off. Fails with notSupported for a colour mode without sharpness, and with
// invalidParameter unless the image has room for the picture. Allocates nothing on one thread.
double Sharpness(const Image &image, const Rect &part, const Method &method,
                 const renderer::InstructionSet &set = renderer::CurrentInstructionSet());

} // namespace focus
