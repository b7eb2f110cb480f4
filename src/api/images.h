// What is common to the exports that take an image memory.
#pragma once
#include "api/call.h"

namespace api {

// Applications name an image by its address and its id, which must agree.
inline Image ImageOf(CDevice &camera, const char *memory, int32_t id,
                     KEM_RETURN_CODE otherwise = error::unspecified)
{
    const auto image = camera.images.FindByAddress(memory);
    Require(image && image->id == id, otherwise);
    return *image;
}

// Whether a raw picture has its red pixels in the odd lines. Pictures that didn't come from the camera are
// taken to be as it makes them by default.
inline bool HasRedBelow(CDevice &camera, const Image &image)
{
    const sensor::Sensor &chip = camera.Sensor().Chip();
    return chip.IsColor() && image.frame.flipped.value_or(chip.GetModel().quirks.bottomUp);
}

// Whether a raw picture has its red pixels in the odd columns, as it may if the conversion has mirrored it.
inline bool HasRedRight(CDevice &camera, const Image &image)
{
    return camera.Sensor().Chip().IsColor() && image.frame.mirrored;
}

} // namespace api
