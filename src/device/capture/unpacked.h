// Decompresses pictures for code that looks at pixels.
#pragma once
#include "device/capture/images.h"

// The image itself. If it holds JPEG data, its picture in VX_CM_BGR8_PACKED, whose pixels lie in the vector.
Image Unpacked(const Image &image, std::vector<uint8_t> &pixels);
