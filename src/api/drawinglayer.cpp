// The drawing layer: the overlay of the display mode VX_DISPLAY_LAYER.
#include "api/call.h"
#include "api/display.h"

namespace {

using namespace api;

bool HasLayer(const CDevice &camera)
{
    return camera.display.GetKind() == VX_DISPLAY_LAYER && (camera.display.GetMode() & VX_DISPLAY_DRAWING);
}

template <class Change> int ChangeLayer(const char *name, uint32_t handle, Change change)
{
    return Call(name, handle, [=](CDevice &camera) {
        CDisplay::Layer layer = camera.display.GetLayer();
        change(camera, layer);
        camera.display.SetLayer(layer);
    });
}

} // namespace

int vx_GetDC(uint32_t handle, void **dc)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        CheckPointer(dc, error::unspecified);
        uint32_t drawable = camera.display.GetWindow();
        if (HasLayer(camera)) {
            Require(camera.display.GetLayer().enabled, error::layerDisabled);
            drawable = GlViewOf(camera).GetOverlay()->GetDrawable();
        }
        Require(drawable != 0, error::unspecified);
        *dc = AsPointer(drawable);
    });
}

int vx_ReleaseDC(uint32_t handle, void * /*dc*/)
{
    return Call(__func__, handle, [](CDevice &camera) {
        if (HasLayer(camera)) return GlViewOf(camera).GetOverlay()->ReleaseDrawable();
        Require(camera.display.GetWindow() != 0, error::unspecified);
    });
}

int vx_LockDDOverlayMem(uint32_t handle, void **memory, int32_t *pitch)
{
    return ChangeLayer(__func__, handle, [=](CDevice &camera, CDisplay::Layer &layer) {
        Require(HasLayer(camera), error::noLayer);
        if (memory) *memory = nullptr;
        Require(memory && pitch && layer.enabled, error::unspecified);
        const auto overlay = GlViewOf(camera).GetOverlay();
        *memory = overlay->LendMemory();
        *pitch = 4 * overlay->Size().width;
        layer.lent = true;
    });
}

int vx_UnlockDDOverlayMem(uint32_t handle)
{
    return Call(__func__, handle, [](CDevice &camera) {
        Require(HasLayer(camera), error::noLayer);
        GlViewOf(camera).GetOverlay()->Update();
    });
}

int vx_EnableDDOverlay(uint32_t handle)
{
    return ChangeLayer(__func__, handle, [](CDevice &, CDisplay::Layer &layer) { layer.enabled = true; });
}

int vx_DisableDDOverlay(uint32_t handle)
{
    return ChangeLayer(__func__, handle, [](CDevice &camera, CDisplay::Layer &layer) {
        if (HasLayer(camera)) GlViewOf(camera).GetOverlay()->ReleaseDrawable();
        layer.enabled = false;
    });
}

int vx_ShowDDOverlay(uint32_t handle)
{
    return ChangeLayer(__func__, handle, [](CDevice &, CDisplay::Layer &layer) {
        Require(layer.enabled, error::layerDisabled);
        layer.shown = true;
    });
}

int vx_HideDDOverlay(uint32_t handle)
{
    return ChangeLayer(__func__, handle, [](CDevice &, CDisplay::Layer &layer) { layer.shown = false; });
}

int vx_SetDDUpdateTime(uint32_t handle, int32_t milliseconds)
{
    return ChangeLayer(__func__, handle, [=](CDevice &camera, CDisplay::Layer &layer) {
        constexpr int32_t shortest = 20, longest = 1999;
        Require(HasLayer(camera), error::noLayer);
        const bool allowed = milliseconds >= shortest && milliseconds <= longest;
        layer.period = std::chrono::milliseconds(allowed ? milliseconds : shortest);
    });
}
