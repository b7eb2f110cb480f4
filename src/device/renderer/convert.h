// What becomes of a prepared frame: it is converted by the pixel loops, copied, or measured.
#pragma once
#include "device/renderer/frame.h"
#include "device/renderer/strips.h"

namespace renderer {

struct Means { // on the 8-bit scale
    double overall = 0, red = 0, green = 0, blue = 0;
};

// Without statistics all means are 0.
Means Run(Job job, const FramePreparation &frame, const Level &level, Strips &strips);

// Into an image of the same format. The pitch is negative when the picture is flipped.
void CopyFrame(const FramePreparation &frame, uint8_t *target, ptrdiff_t targetPitch, bool mirror,
               Strips &strips);

// The means of a frame's colours, or of a mono one's brightness.
Means MeansOf(const FramePreparation &frame, bool color, Strips &strips);

} // namespace renderer
