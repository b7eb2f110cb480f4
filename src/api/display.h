// What the exports around windows share.
#pragma once
#include "device/device.h"

namespace api {

// After OpenGL has been opened. Its driver's objects end with the process, and earlier than those that were
// made before them: this has the cameras closed earlier still, so that nobody draws by then.
void CloseCamerasBeforeOpenGl();

// The renderer of the display mode, which knows of the picture's size before the first frame has it.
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
