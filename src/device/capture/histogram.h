// How often each brightness occurs in an image memory.
#pragma once
#include "device/capture/images.h"

// Counts the upper eight bits of each sample: 256 counts for colour mode 6, else 256 each for blue, green and
// red, the first of them for grey. Fails with invalidColorFormat for a colour mode that has none, and with
// invalidParameter when the image's depth is not the colour mode's. Raw colours begin with red, or in
// the second line or column.
void ComputeImageHistogram(const Image &image, uint32_t colorMode, uint32_t *histogram, bool redBelow = false,
                           bool redRight = false);
