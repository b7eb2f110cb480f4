// How often each brightness occurs in an image memory.
#pragma once
#include "device/capture/images.h"

// Counts the upper eight bits of each sample. VX_CM_MONO8 needs room for 256 counts. All other colour modes
// need three times 256, for blue, green and red; grey fills only the first 256. Fails with invalidColorFormat
// for a colour mode without histogram, and with invalidParameter when the image's depth is not the colour
// mode's. redBelow and redRight count for raw samples: red stands in the second line or column of each cell
// of two by two.
void ComputeImageHistogram(const Image &image, uint32_t colorMode, uint32_t *histogram, bool redBelow = false,
                           bool redRight = false);
