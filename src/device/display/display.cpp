/*
 * Brings a camera's pictures to the screen, either painted by the processor or handed to a GlView
 * that draws with OpenGL. The display mode word is reduced to one kind, which decides between the
 * two and limits the colour modes. Open and Close exchange the view under the mutex; Show, on the
 * frame thread, copies the view and the settings under the same mutex and works without it.
 */
#include "device/display/display.h"
#include "formats/formats.h"
#include <algorithm>
#include <utility>

namespace {

constexpr bool IsYuv(uint32_t colorMode)
{
    return colorMode == VX_CM_UYVY_PACKED || colorMode == VX_CM_CBYCRY_PACKED;
}

} // namespace

CDisplay::CDisplay(std::function<void()> overlayLost) : overlayLost(std::move(overlayLost)) {}

void CDisplay::Apply(const Settings &next)
{
    std::lock_guard lock(mutex);
    settings = next;
}

// ---- The display mode

uint32_t CDisplay::KindOf(uint32_t mode)
{
    // The first match wins: a word with both VX_DISPLAY_LAYER and VX_DISPLAY_OPENGL counts as
    // VX_DISPLAY_LAYER.
    for (const uint32_t kind : {VX_DISPLAY_LAYER, VX_DISPLAY_BLENDED, VX_DISPLAY_OPENGL})
        if (mode & kind) return kind;
    return VX_DISPLAY_BITMAP;
}

void CDisplay::Check(uint32_t mode, uint32_t colorMode)
{
    constexpr uint32_t plain[] = {VX_CM_BGRA8_PACKED, VX_CM_BGR8_PACKED, VX_CM_MONO8, VX_CM_SENSOR_RAW8};
    const uint32_t kind = KindOf(mode);
    if (kind == VX_DISPLAY_LAYER)
        Require(!(mode & VX_DISPLAY_HARDWARE_OVERLAY), error::noHardwareOverlay);
    else if (kind != VX_DISPLAY_BITMAP)
        Require(std::ranges::count(plain, colorMode) || (kind == VX_DISPLAY_BLENDED && IsYuv(colorMode)),
                error::notSupported);
}

std::optional<uint32_t> CDisplay::ScreenColorMode(uint32_t mode, uint32_t colorMode)
{
    if (KindOf(mode) == VX_DISPLAY_BITMAP) return {};
    if (KindOf(mode) == VX_DISPLAY_BLENDED && IsYuv(colorMode)) return colorMode;
    if (mode & VX_DISPLAY_GRAY) return formats::greyAsBgra;
    return mode & VX_DISPLAY_RAW ? formats::rawAsBgra : uint32_t{VX_CM_BGRA8_PACKED};
}

void CDisplay::OnColorModeChanged(uint32_t colorMode)
{
    if (GetKind() != VX_DISPLAY_BLENDED && GetKind() != VX_DISPLAY_OPENGL) return;
    // Starting from the bare kind drops the former bit: VX_DISPLAY_BLENDED with VX_DISPLAY_GRAY
    // becomes plain VX_DISPLAY_BLENDED when the camera goes from VX_CM_MONO8 to
    // VX_CM_BGRA8_PACKED.
    mode = GetKind();
    if (colorMode == VX_CM_MONO8) mode |= VX_DISPLAY_GRAY;
    if (colorMode == VX_CM_SENSOR_RAW8) mode |= VX_DISPLAY_RAW;
}

void CDisplay::Open(uint32_t next, const Image &image)
{
    Close(); // a window takes only one GlView
    viewer.reset();
    // This may throw, so mode and glView are set only afterwards; until then they stay as Close
    // left them.
    auto opened = std::make_shared<GlView>(GlView::KindOf(KindOf(next)), window,
                                           Extent{image.width, image.height}, overlayLost);
    mode = next;
    std::lock_guard lock(mutex);
    glView = std::move(opened);
    layer.lent = false;
    SetLayer(layer);
}

void CDisplay::Close(uint32_t next) noexcept
{
    mode = next;
    std::unique_lock lock(mutex);
    const auto former = std::move(glView);
    // Stop waits for the drawing thread, and Show must not be held up by that. The frame thread
    // may still have a share of the view, so the destructor can't be relied on to stop it now.
    lock.unlock();
    if (former) former->Stop();
}

void CDisplay::CheckSize(Extent picture) const
{
    if (glView) glView->CheckSize(picture);
}

void CDisplay::SetLayer(const Layer &next)
{
    layer = next;
    if (GetKind() != VX_DISPLAY_LAYER) return;
    const bool visible = layer.enabled && layer.shown;
    glView->GetOverlay()->SetVisible(visible);
    glView->SetRefresh(layer.lent && visible ? layer.period : std::chrono::milliseconds());
}

// ---- Drawing

void CDisplay::Show(const Image &image, bool more) noexcept
{
    std::unique_lock lock(mutex);
    const Settings how = settings;
    // The share keeps the view alive if Close drops it meanwhile.
    const std::shared_ptr<GlView> open = glView;
    lock.unlock();
    if (open) return open->Show(image);
    Attempt([&] { painter.Show(image, {window, how.renderMode, how.x, how.y}, more); });
}

void CDisplay::Redraw()
{
    if (glView) glView->Redraw();
}

void CDisplay::RenderBitmap(const Image &image, uint32_t drawable, uint32_t renderMode)
{
    painter.Render(image, {drawable, renderMode, settings.x, settings.y});
}
