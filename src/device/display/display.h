// Shows a camera's pictures in a window. All calls but Show are made under the camera's handle lock.
#pragma once
#include "device/capture/images.h"
#include "device/display/glview.h"
#include "device/display/painter.h"
#include "vexo.h"
#include <atomic>
#include <mutex>

class CDisplay {
public:
    // The function tells the application to draw its overlay again; any thread calls it.
    explicit CDisplay(std::function<void()> overlayLost);

    // How the processor paints.
    struct Settings {
        uint32_t renderMode = 0; // of live pictures
        int32_t x = 0, y = 0;    // of the picture in its window
        bool operator==(const Settings &) const = default;
    };
    const Settings &GetSettings() const { return settings; }
    void Apply(const Settings &next);

    uint32_t GetWindow() const { return window; }
    void SetWindow(uint32_t id) { window = id; }

    // ---- The display mode: a word; one of its bits counts as the kind.

    static uint32_t KindOf(uint32_t mode);
    // Refuses a word that can't be had with the camera's colour mode.
    static void Check(uint32_t mode, uint32_t colorMode);
    // The colour mode of pictures for the display; none: they go into the application's images.
    static std::optional<uint32_t> ScreenColorMode(uint32_t mode, uint32_t colorMode);

    uint32_t GetMode() const { return mode; }
    uint32_t GetKind() const { return KindOf(mode); }
    // Open is for modes with an image of the display's own. After a failure all is as Close leaves it.
    void Open(uint32_t mode, const Image &screen);
    void Close(uint32_t mode = VX_DISPLAY_BITMAP) noexcept;
    void CheckSize(Extent picture) const; // fails for pictures that the present mode can't show
    void OnColorModeChanged(uint32_t colorMode);

    // Of the frames of vx_StealVideo. In VX_DISPLAY_LAYER they have the camera's colour mode instead.
    uint32_t stolenColorMode = VX_CM_BGRA8_PACKED;

    GlView *GetGlView() const { return glView.get(); } // none in VX_DISPLAY_BITMAP

    // The overlay of VX_DISPLAY_LAYER. Whether it is enabled and shown outlasts the mode.
    struct Layer {
        bool enabled = true, shown = true;
        bool lent = false; // the application has the address of its memory, and may write there unnoticed
        std::chrono::milliseconds period{40}; // how often memory that is lent is looked at
    };
    const Layer &GetLayer() const { return layer; }
    void SetLayer(const Layer &next);

    // A window for any images, apart from the display mode.
    struct Viewer {
        GlView glView;
        uint32_t colorMode;
    };
    std::unique_ptr<Viewer> viewer;

    // ---- Drawing

    void Show(const Image &image, bool more) noexcept; // from the frame thread; more: others wait already
    void Await() { painter.Await(); }                  // until the last one is in its window
    void Redraw();                                     // the last picture, in modes that keep it
    // Paints any image into any window or pixmap. The picture is there when the call returns.
    void RenderBitmap(const Image &image, uint32_t drawable, uint32_t renderMode);

private:
    const std::function<void()> overlayLost;
    Layer layer;
    uint32_t mode = VX_DISPLAY_BITMAP;
    std::atomic<uint32_t> window = 0;

    std::mutex mutex; // held to change what follows, as the frame thread reads it
    Settings settings;
    std::shared_ptr<GlView> glView;

    display::Painter painter;
};

// The id of a window or a pixmap, which applications give as a pointer; 0 for what can't be one.
inline uint32_t DrawableOf(const void *pointer)
{
    const auto id = reinterpret_cast<uintptr_t>(pointer);
    return id <= UINT32_MAX ? static_cast<uint32_t>(id) : 0;
}
