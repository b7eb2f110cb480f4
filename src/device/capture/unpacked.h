// For all that looks at pixels: a picture that came compressed.
#pragma once
#include "device/capture/images.h"

// The image itself. If it holds JPEG data, its picture in VX_CM_BGR8_PACKED, which stays until this thread
// calls again.
Image Unpacked(const Image &image);
