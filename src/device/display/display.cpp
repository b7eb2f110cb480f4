#include "device/display/display.h"
#include "core/log.h"
#include "device/display/paint.h"
#include "formats/formats.h"
#include <algorithm>
#include <utility>

using namespace display;

namespace {

// Of several choices in a render mode, the one that stands first in the list counts.
template <class Value, size_t count>
Value Choose(const std::pair<uint32_t, Value> (&choices)[count], uint32_t renderMode)
{
    for (const auto &[bit, value] : choices)
        if (renderMode & bit) return value;
    return {};
}

constexpr std::pair<uint32_t, Turn> turns[] = {{VX_RENDER_TURN_90, Turn::Quarter},
                                               {VX_RENDER_TURN_180, Turn::Half},
                                               {VX_RENDER_TURN_270, Turn::ThreeQuarters}};
constexpr std::pair<uint32_t, View> views[] = {
    {VX_RENDER_RED, View::Red},
    {VX_RENDER_GREEN, View::Green},
    {VX_RENDER_BLUE, View::Blue},
    {VX_RENDER_RED_AS_GREY, View::RedAsGrey},
    {VX_RENDER_GREEN_AS_GREY, View::GreenAsGrey},
    {VX_RENDER_BLUE_AS_GREY, View::BlueAsGrey},
};

// Whether a render mode paints anything. It needs a size. It must not ask for the drawable that an image
// keeps, as no image has one; with VX_RENDER_DRAWABLE the caller brings one.
bool Draws(uint32_t renderMode)
{
    constexpr uint32_t sizes = 0xF, keptDrawable = 0x4000;
    return renderMode & sizes && (renderMode & (keptDrawable | VX_RENDER_DRAWABLE)) != keptDrawable;
}

// room: what the window has to the right of and below the picture's position.
Placing PlacingOf(const Image &image, uint32_t renderMode, Extent room)
{
    Placing placing = AsItIs(image, Choose(turns, renderMode));
    placing.upsideDown = renderMode & VX_RENDER_UPSIDE_DOWN;
    placing.view = Choose(views, renderMode);
    if (renderMode & VX_RENDER_FIT) {
        placing.width = room.width;
        placing.height = room.height;
    } else if (renderMode & VX_RENDER_HALF) {
        placing.width /= 2;
        placing.height /= 2;
    }
    return placing;
}

constexpr bool IsYuv(uint32_t colorMode)
{
    return colorMode == VX_CM_UYVY_PACKED || colorMode == VX_CM_CBYCRY_PACKED;
}

void Log(uint32_t window, const std::string &line)
{
    WriteTrace(displayLog, "Window 0x%X: %s", window, line.c_str());
}

} // namespace

CDisplay::CDisplay(std::function<void()> overlayLost) : overlayLost(std::move(overlayLost)), screen(Log) {}

void CDisplay::Apply(const Settings &next)
{
    std::lock_guard lock(mutex);
    settings = next;
}

// ---- The display mode

uint32_t CDisplay::KindOf(uint32_t mode)
{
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
    if (mode & VX_DISPLAY_GREY) return formats::greyAsBgra;
    return mode & VX_DISPLAY_RAW ? formats::rawAsBgra : uint32_t{VX_CM_BGRA8_PACKED};
}

void CDisplay::FollowColorMode(uint32_t colorMode)
{
    if (GetKind() != VX_DISPLAY_BLENDED && GetKind() != VX_DISPLAY_OPENGL) return;
    mode = GetKind();
    if (colorMode == VX_CM_MONO8) mode |= VX_DISPLAY_GREY;
    if (colorMode == VX_CM_SENSOR_RAW8) mode |= VX_DISPLAY_RAW;
}

void CDisplay::Open(uint32_t next, const Image &image)
{
    Close(); // a window takes only one GlView
    viewer.reset();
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

void CDisplay::Show(const Image &image) noexcept
{
    std::unique_lock lock(mutex);
    const Settings how = settings;
    const std::shared_ptr<GlView> open = glView;
    lock.unlock();
    if (open) return open->Show(image);
    if (!window || !Draws(how.renderMode)) return;
    std::lock_guard alone(drawing);
    const KEM_RETURN_CODE code = CodeOf([&] { Draw(image, window, how); });
    if (std::exchange(lastResult, code) != code && code != error::none)
        WriteTrace(displayLog, "Window 0x%X: painting failed: %s", window.load(), ErrorText(code));
}

void CDisplay::Redraw()
{
    if (glView) glView->Redraw();
}

void CDisplay::RenderBitmap(const Image &image, uint32_t drawable, uint32_t renderMode)
{
    if (!drawable || !Draws(renderMode)) return;
    std::lock_guard alone(drawing);
    Draw(image, drawable, {renderMode, settings.x, settings.y});
    screen.Select(drawable); // the server answers when the picture is there
}

void CDisplay::Draw(const Image &image, uint32_t drawable, const Settings &how)
{
    const auto size = screen.Select(drawable);
    if (!size) return;
    // Positions in X11 have 16 bits.
    const int x = std::clamp(how.x, INT16_MIN, INT16_MAX), y = std::clamp(how.y, INT16_MIN, INT16_MAX);
    const Extent room{size->width - x, size->height - y};
    Placing placing = PlacingOf(image, how.renderMode, room);
    Require(placing.turn == Turn::None || (!placing.upsideDown && x == 0 && y == 0), error::notSupported);

    placing.cutLeft = std::max(-x, 0);
    placing.cutTop = std::max(-y, 0);
    const int width = std::min(placing.width, room.width) - placing.cutLeft,
              height = std::min(placing.height, room.height) - placing.cutTop;
    if (width <= 0 || height <= 0) return;
    Paint({screen.Prepare({width, height}), width, height}, image, placing);
    screen.Put(std::max(x, 0), std::max(y, 0));
}
