// Pictures in windows: the display mode, and what the processor paints.
#include "api/display.h"
#include "api/call.h"

using namespace api;

int vx_SetDisplayMode(uint32_t handle, int32_t mode)
{
    return Call(__func__, handle, [=](CDevice &camera) -> Answer {
        if (mode == VX_QUERY) return Value(static_cast<int>(camera.display.GetMode()));
        camera.SetDisplayMode(static_cast<uint32_t>(mode));
        if (camera.display.GetGlView()) CloseCamerasBeforeOpenGl();
        return {};
    });
}

int vx_SetRenderMode(uint32_t handle, uint32_t mode)
{
    return Call(__func__, handle, [=](CDevice &camera) -> Answer {
        const CDisplay::Settings now = camera.display.GetSettings();
        if (mode == VX_QUERY) return Value(static_cast<int>(now.renderMode));
        camera.display.Apply({mode, now.x, now.y});
        return {};
    });
}

int vx_SetDisplayPos(uint32_t handle, int32_t x, int32_t y)
{
    return Call(__func__, handle, [=](CDevice &camera) -> Answer {
        const CDisplay::Settings now = camera.display.GetSettings();
        if (x == VX_DISPLAY_QUERY_X) return Value(now.x);
        if (x == VX_DISPLAY_QUERY_Y) return Value(now.y);
        camera.display.Apply({now.renderMode, x, y});
        return {};
    });
}

// The image is not locked meanwhile: a live capture would lose a frame for it.
int vx_RenderBitmap(uint32_t handle, int32_t id, void *window, uint32_t mode)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        Require(id >= 1);
        const auto image = camera.images.Find(id);
        Require(image.has_value(), error::unknownMemory);
        camera.display.RenderBitmap(*image, DrawableOf(window), mode);
    });
}

int vx_UpdateDisplay(uint32_t handle)
{
    return Call(__func__, handle, [](CDevice &camera) {
        Require(camera.display.GetKind() != VX_DISPLAY_BITMAP, error::unknownMemory);
        camera.display.Redraw();
    });
}

int vx_UnlockDDMem(uint32_t handle) { return vx_UpdateDisplay(handle); }

int vx_SetKeyColor(uint32_t handle, uint32_t /*color*/)
{
    return Call(__func__, handle, [](CDevice &camera) { camera.display.Redraw(); });
}

int vx_StealVideo(uint32_t handle, int32_t wait)
{
    return Call(__func__, handle, [=](CDevice &camera) { camera.StealNextFrame(wait == VX_WAIT); });
}
