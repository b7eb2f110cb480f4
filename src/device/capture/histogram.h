// How often each brightness occurs in an image memory.
#pragma once
#include "device/capture/images.h"

// Counts the upper eight bits of each sample: 256 counts each for blue, green and red. Grey fills only the
// first 256, and VX_CM_MONO8 needs no room for others. Fails with invalidColorFormat for a colour mode
// without histogram, and with invalidParameter for an image of another depth. redBelow and redRight: in raw
// samples, red stands in the second line or column of each cell of two by two.
void ComputeImageHistogram(const Image &image, uint32_t colorMode, uint32_t *histogram, bool redBelow = false,
                           bool redRight = false);
