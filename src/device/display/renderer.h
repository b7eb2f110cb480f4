// The display modes 2, 4 and 8: the newest picture with an overlay above it, drawn into a window by OpenGL.
// A thread of its own does that when something has changed, and sleeps otherwise.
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
#include <thread>

// Show is for any thread, all else for the one that has the handle's lock.
class Renderer {
public:
    // What differs between the modes.
    struct Kind {
        uint32_t mode;
        KEM_RETURN_CODE noGraphics = error::notSupported;
        KEM_RETURN_CODE tooLarge;                    // a picture is larger than the largest texture
        KEM_RETURN_CODE unfit = error::notSupported; // it is too large, when that is only asked
        std::chrono::milliseconds pause{};           // between two drawings
        Overlay::Blend translucent = Overlay::Blend::Cover;
        bool bottomUp = false;    // the overlay's memory
        bool standsStill = false; // while the overlay's drawable is held
        // It may be without a window. Its overlay can have the window's size, and the application is told
        // when that is to be drawn again.
        bool followsWindow = false;
    };
    // Of VX_DISPLAY_OPENGL, _BLENDED or _LAYER, else notSupported.
    static const Kind &KindOf(uint32_t mode);

    // With the size of the pictures to come. The function is called, on any thread, when the application has
    // to draw its overlay again.
    Renderer(const Kind &kind, uint32_t window, Extent picture, std::function<void()> overlayLost);
    ~Renderer() { Stop(); }
    // Leaves the window, whoever still has a pointer to the renderer.
    void Stop();

    // Takes the place of a picture that still waits.
    void Show(const Image &image) noexcept;
    void CheckSize(Extent picture) const; // fails for pictures that no texture can hold
    // Pictures of another size get an empty overlay of that size.
    void Fit(Extent picture);
    void Redraw() { wake.Set(); }

    enum class Scaling { None, WithOverlay, BelowOverlay };
    void SetScaling(Scaling next);
    void SetWindow(uint32_t next);
    void SetVsync(bool on) { vsync = on; }
    // How often the overlay's memory is looked at unasked; 0: never.
    void SetRefresh(std::chrono::milliseconds period);

    Extent PictureSize() const;
    int LargestTexture() const { return largestTexture; }
    Extent MaxOverlaySize() const;
    void SetOverlaySize(int width, int height);
    void SetOverlayPosition(int x, int y);

    // The overlay, for the time of one expression; what is changed in it is drawn afterwards.
    class OverlayLock {
    public:
        explicit OverlayLock(Renderer &renderer) : renderer(renderer), lock(renderer.mutex) {}
        ~OverlayLock()
        {
            if (renderer.overlay.changed) renderer.Redraw();
        }
        Overlay *operator->() const { return &renderer.overlay; }

    private:
        Renderer &renderer;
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
    void Run(oslib::GlWindow &gl);
    void FollowWindow(Extent size);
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

    Picture shown;               // the thread's own ...
    std::vector<uint32_t> keyed; // ... as is the overlay in the form in which it is blended

    mutable std::mutex mutex; // guards what follows
    Overlay overlay;
    Extent pictureSize; // changed under both locks
    Extent windowSize;
    Extent fittedTo; // the window's size when the overlay last took it
    int overlayX = 0, overlayY = 0;
    Scaling scaling = Scaling::None;

    std::thread thread;
};
