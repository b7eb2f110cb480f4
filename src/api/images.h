// What the exports share that name an image memory.
#pragma once
#include "api/frame.h"

namespace api {

// Applications name an image by its address and its id, which must agree.
inline Image ImageOf(CDevice &camera, const char *memory, int32_t id,
                     KEM_RETURN_CODE otherwise = error::unspecified)
{
    const auto image = camera.images.FindByAddress(memory);
    Require(image && image->id == id, otherwise);
    return *image;
}

} // namespace api
