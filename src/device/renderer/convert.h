// What becomes of a prepared frame: it is converted by the pixel loops, or copied.
#pragma once
#include "device/renderer/frame.h"
#include "device/renderer/strips.h"

namespace renderer {

void Run(const Job &job, const FramePreparation &frame, const Level &level, Strips &strips);

// Into an image of the same format. The pitch is negative when the picture is flipped.
void CopyFrame(const FramePreparation &frame, uint8_t *target, ptrdiff_t targetPitch, bool mirror,
               Strips &strips);

} // namespace renderer
