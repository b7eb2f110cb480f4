// The display modes VX_DISPLAY_LAYER, _BLENDED and _OPENGL: OpenGL draws the newest picture into a window,
// with an overlay above it. A thread of its own draws when something has changed, and sleeps otherwise.
#pragma once
#include "device/capture/images.h"
#include "device/display/overlay.h"
#include "oslib/eventfd.h"
#include "oslib/glwindow.h"
#include <atomic>
#include <chrono>
#include <functional>
#include <mutex>
#include <optional>
#include <shared_mutex>
#include <thread>

// Any thread may call Show. All else is for the thread that has the handle's lock.
class GlView {
public:
    // What differs between the modes.
    struct Kind {
        uint32_t mode;
        KEM_RETURN_CODE noGraphics = error::notSupported; // answer when OpenGL can't draw
        KEM_RETURN_CODE tooLarge; // answer to a picture that is larger than any texture
        // Answer when an application only asks whether its camera's pictures fit, and they are too large.
        KEM_RETURN_CODE unfit = error::notSupported;
        std::chrono::milliseconds pause{};                  // between two drawings
        Overlay::Blend translucent = Overlay::Blend::Cover; // how a translucent overlay is blended
        bool bottomUp = false;                              // the overlay's memory has the bottom line first
        bool pausesWhileHeld = false; // nothing is drawn while the application holds the overlay's drawable
        // The GlView may be without a window. Its overlay can have the window's size; after a resize the
        // application is told to draw it again.
        bool followsWindow = false;
    };
    // Takes VX_DISPLAY_OPENGL, _BLENDED or _LAYER; fails with notSupported for others.
    static const Kind &KindOf(uint32_t mode);

    // picture: the size of the pictures to come. overlayLost is called, on any thread, when the application
    // has to draw its overlay again.
    GlView(const Kind &kind, uint32_t window, Extent picture, std::function<void()> overlayLost);
    ~GlView() { Stop(); }
    // Ends the drawing, and leaves the window to others. The object may live on in other hands.
    void Stop();
    // From now on no view draws. For a process that ends, and OpenGL's driver with it, when no camera can be
    // closed any more.
    static void DisableDrawing();

    // Hands a picture over to the thread. It replaces one that hasn't been drawn yet.
    void Show(const Image &image) noexcept;
    void CheckSize(Extent picture) const; // fails for pictures that no texture can hold
    // Pictures of another size get an empty overlay of that size.
    void Fit(Extent picture);
    void Redraw() { wake.Set(); }

    enum class Scaling { None, WithOverlay, BelowOverlay };
    void SetScaling(Scaling next);
    void SetWindow(uint32_t next);
    void SetVsync(bool on) { vsync = on; }
    // How often the overlay is drawn again, in case its memory was written to; 0: never.
    void SetRefresh(std::chrono::milliseconds period);

    Extent PictureSize() const;
    int LargestTexture() const { return largestTexture; }
    Extent MaxOverlaySize() const;
    void SetOverlaySize(int width, int height);
    void SetOverlayPosition(int x, int y);

    // Gives access to the overlay, as in GetOverlay()->Clear(). Changes are drawn when the lock ends.
    class OverlayLock {
    public:
        explicit OverlayLock(GlView &glView) : glView(glView), lock(glView.mutex) {}
        ~OverlayLock()
        {
            if (glView.overlay.changed) glView.Redraw();
        }
        Overlay *operator->() const { return &glView.overlay; }

    private:
        GlView &glView;
        std::lock_guard<std::mutex> lock;
    };
    OverlayLock GetOverlay() { return OverlayLock(*this); }

    const Kind &kind;

private:
    struct Picture {
        Extent size;
        std::vector<uint32_t> pixels;
    };

    void Refit(Extent picture);
    void Start(uint32_t target);
    void Run(oslib::GlWindow &gl, std::shared_lock<std::shared_timed_mutex> &drawing);
    void OnWindowResized(Extent size);
    bool TakePicture();
    void Draw(oslib::GlWindow &gl, Extent size);
    void Open(std::optional<oslib::GlWindow> &gl, uint32_t target);
    Extent OverlayFrame(Scaling how) const;
    void RequireInOverlayLimits(int x, int y) const;

    const std::function<void()> overlayLost;
    const oslib::EventDescriptor wake;
    uint32_t window = 0;
    int largestTexture = 0;
    std::atomic<bool> stopping = false, vsync = true;
    std::atomic<std::chrono::milliseconds> refresh{};

    std::mutex painting; // guards waiting and fresh
    Picture waiting;
    bool fresh = false;

    // Used by the thread alone: the picture that it draws, and the overlay as OpenGL blends it.
    Picture shown;
    std::vector<uint32_t> keyed;

    mutable std::mutex mutex; // guards what follows
    Overlay overlay;
    Extent pictureSize; // changed with both mutexes held
    Extent windowSize;
    Extent fittedTo; // the window's size when the overlay last took it
    int overlayX = 0, overlayY = 0;
    Scaling scaling = Scaling::None;

    std::thread thread;
};
