/*
 * Decodes JPEG frames into the caller's vector and hands other images back as they are; a decoded
 * picture is valid only as long as the vector keeps its buffer.
 */
#include "device/capture/unpacked.h"
#include "core/jpeg.h"
#include "vexo.h"
#include <algorithm>

Image Unpacked(const Image &image, std::vector<uint8_t> &pixels)
{
    if (image.frame.colorMode != uint32_t{VX_CM_JPEG}) return image;
    pixels.resize(image.bytes);
    // For JPEG the interface word is taken as the length of the data, capped so that the span
    // stays within the image.
    const std::span<const uint8_t> data(image.pixels,
                                        std::min<size_t>(image.frame.interfaceWord, image.bytes));
    jpeg::Read(data, jpeg::Layout::Bgr, pixels, image.pitch);
    Image picture = image;
    picture.pixels = pixels.data();
    picture.frame.colorMode = VX_CM_BGR8_PACKED;
    return picture;
}
