// vx_DirectRenderer: overlay, scaling and window of the display modes VX_DISPLAY_BLENDED and
// VX_DISPLAY_OPENGL; in the other modes, a window for any images.
#include "api/call.h"
#include "api/display.h"
#include "device/capture/files/imagefile.h"
#include "formats/formats.h"

namespace {

using namespace api;
using Scaling = GlView::Scaling;

static_assert(sizeof(VxKeyColor) == 12);
static_assert(sizeof(VxViewer) == 24 && sizeof(VxDisplayMemory) == 24);

GlView::OverlayLock OverlayOf(CDevice &camera) { return GlViewOf(camera).GetOverlay(); }

void RequireKind(const CDevice &camera, uint32_t kind)
{
    Require(camera.display.GetKind() == kind, error::notSupported);
}

// ---- The overlay

VxSize RecordOf(Extent size) { return {size.width, size.height}; }

VxKeyColor GetKeyColor(CDevice &camera)
{
    const uint32_t color = OverlayOf(camera)->GetKeyColor();
    return {color >> 16, color >> 8 & 0xFF, color & 0xFF};
}

void SetKeyColor(CDevice &camera, VxKeyColor color)
{
    const auto [red, green, blue] = color;
    Require(std::max({red, green, blue}) <= 0xFF);
    OverlayOf(camera)->SetKeyColor(red << 16 | green << 8 | blue);
}

void MakeTranslucent(CDevice &camera)
{
    GlView &glView = GlViewOf(camera);
    glView.GetOverlay()->SetBlend(glView.kind.translucent);
}

void LoadOverlay(CDevice &camera, const char *path)
{
    RequireKind(camera, VX_DISPLAY_BLENDED);
    imagefile::Picture picture;
    Require(Attempt([&] { picture = imagefile::Load(path, imagefile::Type::Bmp); }), error::notSupported);
    OverlayOf(camera)->Draw(picture);
}

void *GetOverlayMemory(CDevice &camera)
{
    RequireKind(camera, VX_DISPLAY_OPENGL);
    return OverlayOf(camera)->LendMemory();
}

void UpdateOverlay(CDevice &camera)
{
    RequireKind(camera, VX_DISPLAY_OPENGL);
    OverlayOf(camera)->Update();
}

// ---- The window

void SetWindow(CDevice &camera, void *&window)
{
    Require(!window || DrawableOf(window), error::invalidWindow);
    GlViewOf(camera).SetWindow(DrawableOf(window));
    camera.display.SetWindow(DrawableOf(window));
}

// X11 doesn't report which line the screen is showing.
std::array<int32_t, 2> GetSyncLines(CDevice &camera)
{
    RequireKind(camera, VX_DISPLAY_BLENDED);
    return {-1, -1};
}

// Fails unless the mode could show pictures of the whole sensor.
void CheckDevice(CDevice &camera, uint32_t mode, uint32_t window)
{
    Require(mode == VX_DISPLAY_BLENDED || mode == VX_DISPLAY_OPENGL, error::notSupported);
    const GlView::Kind &kind = GlView::KindOf(mode);
    const auto sensor = camera.Sensor().Chip().GetModel().size;
    // A window takes only one GlView: one that is open already has to answer.
    const GlView *open = camera.display.viewer ? &camera.display.viewer->glView : camera.display.GetGlView();
    const int largest = open ? open->LargestTexture() : GlView(kind, window, {1, 1}, [] {}).LargestTexture();
    Require(std::max(sensor.width, sensor.height) <= largest, kind.unfit);
}

VxDisplayMemory GetDisplayMemory(CDevice &camera)
{
    const Image image = camera.images.Find(0).value();
    return {image.pixels, uint32_t(image.pitch), uint32_t(image.width), uint32_t(image.height),
            uint32_t(image.bitsPerPixel)};
}

void ShowAgain(CDevice &camera)
{
    // The image isn't locked meanwhile: a live capture would lose a frame for it.
    GlViewOf(camera).Show(camera.images.Find(0).value());
}

// ---- The viewer

void CheckConversion(CDevice &, std::array<int32_t, 2> modes)
{
    // Pictures are painted with 32 bits, whatever their format, so no pair of these is missing.
    const auto isBgr = [](int32_t mode) { return mode >= VX_CM_BGRA8_PACKED && mode <= VX_CM_BGR5_PACKED; };
    Require((isBgr(modes[0]) || modes[0] == VX_CM_UYVY_PACKED) && isBgr(modes[1]));
}

void OpenViewer(CDevice &camera, const VxViewer &wanted)
{
    constexpr uint32_t colorModes[] = {VX_CM_BGRA8_PACKED, VX_CM_RGBA8_PACKED,     VX_CM_BGR565_PACKED,
                                       VX_CM_UYVY_PACKED,  VX_CM_UYVY_MONO_PACKED, VX_CM_UYVY_BAYER_PACKED,
                                       VX_CM_CBYCRY_PACKED};
    Require(std::ranges::count(colorModes, wanted.color_mode), error::notSupported);
    auto &viewer = camera.display.viewer;
    viewer.reset();
    const Extent size{static_cast<int>(wanted.width), static_cast<int>(wanted.height)};
    viewer.reset(new CDisplay::Viewer{
        GlView(GlView::KindOf(VX_DISPLAY_BLENDED), DrawableOf(wanted.window), size, [] {}),
        wanted.color_mode});
    CloseCamerasBeforeOpenGl();
    if (wanted.fit == 1) viewer->glView.SetScaling(Scaling::WithOverlay);
}

void ShowInViewer(CDevice &camera, int32_t id)
{
    Require(id > 0 && camera.images.Find(id));
    CDisplay::Viewer *viewer = camera.display.viewer.get();
    Require(viewer != nullptr, error::notSupported);
    const ImageLock lock(camera.images, id);
    Image image = camera.images.Find(id).value();
    Require(Extent{image.width, image.height} == viewer->glView.PictureSize() &&
            image.bitsPerPixel == 8 * formats::LayoutOf(viewer->colorMode).Bytes());
    image.frame.colorMode = viewer->colorMode;
    viewer->glView.Show(image);
}

// clang-format off
constexpr Command withGlView[] = {
    Row(VX_RENDERER_GET_OVERLAY_DC, [](CDevice &c) { return AsPointer(OverlayOf(c)->GetDrawable()); }),
    Row(VX_RENDERER_RELEASE_OVERLAY_DC, [](CDevice &c) { OverlayOf(c)->ReleaseDrawable(); }),
    Row<GetOverlayMemory>(VX_RENDERER_GET_OVERLAY_MEMORY),
    Row<UpdateOverlay>(VX_RENDERER_UPDATE_OVERLAY),
    Row<LoadOverlay>(VX_RENDERER_LOAD_OVERLAY),
    Row(VX_RENDERER_CLEAR_OVERLAY, [](CDevice &c) { OverlayOf(c)->Clear(); }),
    Row(VX_RENDERER_SHOW_OVERLAY, [](CDevice &c) { OverlayOf(c)->SetVisible(true); }),
    Row(VX_RENDERER_HIDE_OVERLAY, [](CDevice &c) { OverlayOf(c)->SetVisible(false); }),
    Row(VX_RENDERER_GET_OVERLAY_SIZE, [](CDevice &c) { return RecordOf(OverlayOf(c)->Size()); }),
    Row(VX_RENDERER_GET_OVERLAY_SIZE_MAX, [](CDevice &c) { return RecordOf(GlViewOf(c).MaxOverlaySize()); }),
    Row(VX_RENDERER_SET_OVERLAY_SIZE, [](CDevice &c, VxSize s) { GlViewOf(c).SetOverlaySize(s.width, s.height); }),
    Row(VX_RENDERER_SET_OVERLAY_POS, [](CDevice &c, VxPoint p) { GlViewOf(c).SetOverlayPosition(p.x, p.y); }),
    Row<GetKeyColor>(VX_RENDERER_GET_KEY_COLOR),
    Row<SetKeyColor>(VX_RENDERER_SET_KEY_COLOR),
    Row<MakeTranslucent>(VX_RENDERER_ENABLE_TRANSLUCENCE),
    Row(VX_RENDERER_DISABLE_TRANSLUCENCE, [](CDevice &c) { OverlayOf(c)->SetBlend(Overlay::Blend::Cover); }),

    Row<SetWindow>(VX_RENDERER_SET_WINDOW),
    Row(VX_RENDERER_ENABLE_SCALING, [](CDevice &c) { GlViewOf(c).SetScaling(Scaling::WithOverlay); }),
    Row(VX_RENDERER_ENABLE_IMAGE_SCALING, [](CDevice &c) { GlViewOf(c).SetScaling(Scaling::BelowOverlay); }),
    Row(VX_RENDERER_DISABLE_SCALING, [](CDevice &c) { GlViewOf(c).SetScaling(Scaling::None); }),
    Row(VX_RENDERER_ENABLE_VSYNC, [](CDevice &c) { GlViewOf(c).SetVsync(true); }),
    Row(VX_RENDERER_DISABLE_VSYNC, [](CDevice &c) { GlViewOf(c).SetVsync(false); }),
    Row(VX_RENDERER_SET_SYNC_LINE, [](CDevice &, uint32_t) { Fail(error::notSupported); }),
    Row<GetSyncLines>(VX_RENDERER_GET_SYNC_LINE_RANGE),

    Row(VX_RENDERER_STEAL_FRAME, [](CDevice &c, uint32_t wait) { c.StealNextFrame(wait == 1); }),
    Row(VX_RENDERER_GET_STEAL_COLOR_MODE, [](CDevice &c) { return c.display.stolenColorMode; }),
    Row(VX_RENDERER_SET_STEAL_COLOR_MODE, [](CDevice &c, uint32_t mode) { c.display.stolenColorMode = mode; }),
    Row<GetDisplayMemory>(VX_RENDERER_GET_DISPLAY_MEMORY),
    Row<ShowAgain>(VX_RENDERER_SHOW_IMAGE),
};
// clang-format on

constexpr Command withoutGlView[] = {
    Row<CheckConversion>(VX_RENDERER_CHECK_CONVERSION),
    Row<OpenViewer>(VX_RENDERER_OPEN_VIEWER),
    Row(VX_RENDERER_CLOSE_VIEWER, [](CDevice &camera) { camera.display.viewer.reset(); }),
    Row<ShowInViewer>(VX_RENDERER_SHOW_IMAGE),
};

} // namespace

int vx_DirectRenderer(uint32_t handle, uint32_t command, void *parameter, uint32_t size)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        const auto wordOr = [=](uint32_t otherwise) {
            return parameter && size == sizeof(uint32_t) ? *static_cast<uint32_t *>(parameter) : otherwise;
        };
        const uint32_t window = camera.display.GetWindow();
        if (command == VX_RENDERER_CHECK_WINDOW)
            return CheckDevice(camera, VX_DISPLAY_BLENDED, wordOr(window));
        if (command == VX_RENDERER_CHECK_MODE) return CheckDevice(camera, wordOr(0), window);

        constexpr Refusals refusals{.unknown = error::unspecified};
        if (!(camera.display.GetKind() & (VX_DISPLAY_BLENDED | VX_DISPLAY_OPENGL)))
            return RunCommand(withoutGlView, refusals, camera, command, parameter, size);
        Require(command != VX_RENDERER_SHOW_IMAGE || (!parameter && size == 0));
        RunCommand(withGlView, refusals, camera, command, parameter, size);
    });
}
