// What the exports around windows share.
#pragma once
#include "device/device.h"

namespace api {

// To be called after OpenGL has been opened. At the end of the process the youngest objects are destroyed
// first. The one that is made here is younger than those of OpenGL's driver, and closes all cameras, so
// nothing draws any more when the driver ends.
void CloseCamerasBeforeOpenGl();

// The GlView of the present display mode; modes without one are refused. It is told the picture's size
// here, as no frame may have come yet.
inline GlView &GlViewOf(CDevice &camera)
{
    GlView *glView = camera.display.GetGlView();
    const auto screen = camera.images.Find(0);
    Require(glView && screen, error::notSupported);
    glView->Fit({screen->width, screen->height});
    return *glView;
}

inline void *AsPointer(uint32_t drawable) { return reinterpret_cast<void *>(uintptr_t{drawable}); }

} // namespace api
