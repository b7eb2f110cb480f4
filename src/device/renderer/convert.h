// A prepared frame becomes a picture: the pixel loops convert it, or its samples are copied.
#pragma once
#include "device/renderer/frame.h"
#include "device/renderer/strips.h"

namespace renderer {

void ConvertFrame(const Job &job, const FramePreparation &frame, const InstructionSet &set, Strips &strips);

// The target has the frame's format. Its pitch is negative when the picture is flipped.
void CopyFrame(const FramePreparation &frame, uint8_t *target, ptrdiff_t targetPitch, bool mirror,
               Strips &strips);

} // namespace renderer
