// What the exports around windows share.
#pragma once
#include "device/device.h"

namespace api {

// To be called after OpenGL has been opened. At the end of the process the youngest objects are destroyed
// first. The one that is made here is younger than those of OpenGL's driver, and closes all cameras, so
// nobody draws any more when the driver ends.
void CloseCamerasBeforeOpenGl();

// The renderer of the present display mode; modes without one are refused. It is told the picture's size
// here, as no frame may have come yet.
inline Renderer &RendererOf(CDevice &camera)
{
    Renderer *renderer = camera.display.GetRenderer();
    const auto screen = camera.images.Find(0);
    Require(renderer && screen, error::notSupported);
    renderer->Fit({screen->width, screen->height});
    return *renderer;
}

inline void *AsPointer(uint32_t drawable) { return reinterpret_cast<void *>(uintptr_t{drawable}); }

} // namespace api
