/*
 * Draws the newest picture, with the overlay above it, on a thread that owns the OpenGL window.
 * Show converts a picture into waiting; the thread swaps it into shown and loads it as a texture.
 * Setters change the overlay or the scaling under the mutex and wake the thread. Start returns
 * once the window is open or has failed, and Stop joins the thread, so a change of window is a
 * Stop and a new Start. Where both mutexes are needed, painting is taken before mutex.
 */
#include "device/display/glview.h"
#include "core/log.h"
#include "device/display/paint.h"
#include "oslib/thread.h"
#include "vexo.h"
#include <algorithm>
#include <future>
#include <utility>

namespace {

using namespace std::chrono_literals;
using oslib::GlWindow;

constexpr GlView::Kind kinds[] = {
    {.mode = VX_DISPLAY_LAYER,
     .noGraphics = error::noPrimarySurface,
     .tooLarge = error::noPrimarySurface,
     .pausesWhileHeld = true},
    {.mode = VX_DISPLAY_BLENDED,
     .noGraphics = error::noRenderLibrary,
     .tooLarge = error::cannotCreateSurface,
     .unfit = error::weakGraphics,
     .pause = 20ms,
     .translucent = Overlay::Blend::Alpha,
     .followsWindow = true},
    {.mode = VX_DISPLAY_OPENGL,
     .tooLarge = error::cannotCreateTexture,
     .pause = 11ms,
     .translucent = Overlay::Blend::Add,
     .bottomUp = true},
};

// Shared by the threads that use OpenGL, but not while they sleep.
std::shared_timed_mutex driver;
std::atomic<bool> disabled = false;

} // namespace

void GlView::DisableDrawing()
{
    disabled = true; // or else views that draw all the time would keep the lock from it
    // Waits up to a second for the threads that are drawing now. Once the lock is had, it is kept
    // for good.
    driver.try_lock_for(1s);
}

const GlView::Kind &GlView::KindOf(uint32_t mode)
{
    const auto kind = std::ranges::find(kinds, mode, &Kind::mode);
    Require(kind != std::end(kinds), error::notSupported);
    return *kind;
}

GlView::GlView(const Kind &kind, uint32_t window, Extent picture, std::function<void()> overlayLost)
    : kind(kind), overlayLost(std::move(overlayLost)), overlay(kind.bottomUp)
{
    // CheckSize needs largestTexture, which is known only after the thread has opened the window.
    // If the size is refused, Stop must join the thread, as no destructor runs for an object whose
    // constructor throws.
    Start(window);
    ChangeOrUndo(
        [&] {
            CheckSize(picture);
            Fit(picture);
        },
        [this] { Stop(); });
}

// ---- What the application sets

void GlView::SetWindow(uint32_t next)
{
    Require(next || kind.followsWindow, error::invalidWindow);
    const uint32_t former = window;
    Stop();
    if (next) ChangeOrUndo([&] { Start(next); }, [&] { Start(former); });
    if (kind.followsWindow) overlayLost();
}

void GlView::SetScaling(Scaling next)
{
    if (next == Scaling::BelowOverlay && !kind.followsWindow) next = Scaling::WithOverlay;
    std::unique_lock lock(mutex);
    Require(!kind.followsWindow || !overlay.IsHeld(), error::overlayHeld);
    // Only a change to or from BelowOverlay gives the overlay another frame and empties it; None
    // to WithOverlay leaves it as it is.
    const bool lost = (next == Scaling::BelowOverlay) != (scaling == Scaling::BelowOverlay);
    if (lost) {
        overlay.Resize(OverlayFrame(next));
        fittedTo = windowSize;
    }
    scaling = next;
    lock.unlock();
    Redraw();
    if (lost) overlayLost();
}

void GlView::SetRefresh(std::chrono::milliseconds period)
{
    refresh = period;
    Redraw();
}

Extent GlView::PictureSize() const
{
    std::lock_guard lock(mutex);
    return pictureSize;
}

// The size of what the overlay lies on: the picture, or the whole window.
Extent GlView::OverlayFrame(Scaling how) const
{
    if (how != Scaling::BelowOverlay) return pictureSize;
    // With textures of at most 4096, a window of 5000x1000 gets an overlay of 4096x1000.
    return {std::min(windowSize.width, largestTexture), std::min(windowSize.height, largestTexture)};
}

Extent GlView::MaxOverlaySize() const
{
    std::lock_guard lock(mutex);
    return OverlayFrame(scaling);
}

void GlView::RequireInOverlayLimits(int x, int y) const
{
    const Extent max =
        scaling == Scaling::BelowOverlay ? Extent{largestTexture, largestTexture} : pictureSize;
    Require(x >= 0 && x <= max.width && y >= 0 && y <= max.height);
}

void GlView::SetOverlaySize(int width, int height)
{
    const OverlayLock lock(*this);
    RequireInOverlayLimits(width, height);
    Require(width && height, error::cannotCreateSurface);
    overlay.Resize({width, height});
}

void GlView::SetOverlayPosition(int x, int y)
{
    std::lock_guard lock(mutex);
    RequireInOverlayLimits(x, y);
    overlayX = x;
    overlayY = y;
    Redraw();
}

// ---- Pictures

void GlView::CheckSize(Extent picture) const
{
    const auto [min, max] = std::minmax(picture.width, picture.height);
    Require(min > 0 && max <= largestTexture, kind.tooLarge);
}

void GlView::Fit(Extent picture)
{
    std::lock_guard lock(painting);
    Refit(picture);
}

void GlView::Refit(Extent picture)
{
    if (picture == pictureSize) return;
    const OverlayLock lock(*this);
    if (scaling != Scaling::BelowOverlay) overlay.Resize(picture);
    // Set last: if Resize throws, the next picture finds the sizes still different and tries
    // again.
    pictureSize = picture;
}

void GlView::Show(const Image &image) noexcept
{
    Attempt([&] {
        const Extent size{image.width, image.height};
        std::lock_guard lock(painting);
        const display::Placement placement = display::AsIs(image);
        Refit(size);
        waiting.pixels.resize(size_t(size.width) * size.height);
        waiting.size = size;
        display::Paint({waiting.pixels.data(), size.width, size.height}, image, placement);
        fresh = true;
    });
    Redraw();
}

bool GlView::TakePicture()
{
    std::lock_guard lock(painting);
    // Swapping keeps the lock short and gives the old buffer back to Show for the next picture.
    if (fresh) std::swap(waiting, shown);
    return std::exchange(fresh, false);
}

// ---- The thread

void GlView::Start(uint32_t target)
{
    std::promise<KEM_RETURN_CODE> promise;
    auto opened = promise.get_future();
    stopping = false;
    thread = oslib::StartThread([this, target, promise = std::move(promise)]() mutable {
        // Declared before gl and so destroyed after it: the window is torn down while the driver
        // lock is still held.
        std::shared_lock drawing(driver);
        std::optional<GlWindow> gl;
        const KEM_RETURN_CODE code = CodeOf([&] { Open(gl, target); });
        promise.set_value(code);
        if (code == error::none) Run(*gl, drawing);
    });
    if (const KEM_RETURN_CODE code = opened.get()) {
        Stop();
        Fail(code);
    }
    window = target;
}

void GlView::Stop()
{
    if (!thread.joinable()) return;
    // Set before the wake, or the thread could wake, find nothing to stop for and sleep again.
    stopping = true;
    wake.Set();
    thread.join();
    window = 0;
}

void GlView::Open(std::optional<GlWindow> &gl, uint32_t target)
{
    try {
        gl.emplace(target);
    } catch (const GlWindow::Failure &failure) {
        WriteTrace(displayLog, "Window 0x%X: %s failed with 0x%X", target, failure.step, failure.number);
        Fail(failure.noWindow ? error::invalidWindow : kind.noGraphics);
    }
    WriteTrace(displayLog, "Window 0x%X, mode %u: %s", target, kind.mode, gl->Description().c_str());
    const std::optional<Extent> size = gl->Size();
    Require(size.has_value(), error::invalidWindow);
    std::lock_guard lock(mutex);
    largestTexture = gl->LargestTexture();
    windowSize = *size;
    overlay.changed = true; // the new textures are empty
}

void GlView::Run(GlWindow &gl, std::shared_lock<std::shared_timed_mutex> &drawing)
{
    // After SetWindow the textures are new but shown still has the last picture, so it is loaded
    // without waiting for another.
    if (!shown.pixels.empty()) gl.Load(GlWindow::Lower, shown.size, shown.pixels.data());
    while (!stopping) {
        const auto begin = std::chrono::steady_clock::now();
        const std::optional<Extent> size = gl.Size();
        Attempt([&] {
            if (!size) return;
            OnWindowResized(*size);
            Draw(gl, *size);
        });
        drawing.unlock();
        // Counted from the start of the pass: with a pause of 20 ms, a drawing that took 5 ms is
        // followed by 15 ms of sleep.
        std::this_thread::sleep_until(begin + kind.pause);
        gl.Wait(wake, size ? refresh.load() : 0ms);
        while (disabled) std::this_thread::sleep_for(1h); // until the process is gone
        drawing.lock();
    }
}

void GlView::OnWindowResized(Extent size)
{
    std::unique_lock lock(mutex);
    windowSize = size;
    // While the drawable is held the resize is put off. fittedTo keeps the old size, so a later
    // pass makes up for it.
    if (scaling != Scaling::BelowOverlay || size == fittedTo || overlay.IsHeld()) return;
    overlay.Resize(OverlayFrame(scaling));
    fittedTo = size;
    lock.unlock();
    overlayLost();
}

void GlView::Draw(GlWindow &gl, Extent size)
{
    std::unique_lock lock(mutex);
    const bool visible = overlay.IsVisible();
    // Returning here leaves changed and fresh as they are, so a pass after the release still loads
    // the overlay and the newest picture.
    if (kind.pausesWhileHeld && visible && overlay.IsHeld()) return;
    const bool changed = (std::exchange(overlay.changed, false) || refresh.load() > 0ms) && visible;
    if (changed) overlay.ApplyKeyColor(keyed);
    const GlWindow::Box above{overlayX, overlayY, overlay.Size()};
    const Scaling how = scaling;
    // Must come before TakePicture, which takes painting: Refit holds painting when it asks for
    // mutex, and the opposite order here could deadlock.
    lock.unlock();

    if (changed) gl.Load(GlWindow::Upper, above.size, keyed.data());
    if (TakePicture()) gl.Load(GlWindow::Lower, shown.size, shown.pixels.data());
    if (shown.pixels.empty()) return;
    const GlWindow::Box boxes[] = {{.size = how == Scaling::BelowOverlay ? size : shown.size}, above};
    // For a picture of 640x480 in a window of 1280x960, None passes a 640x480 box in a 1280x960
    // frame, WithOverlay the same box in a 640x480 frame, and BelowOverlay a 1280x960 box in a
    // frame of that size. The overlay's own box is the same in all three.
    gl.Draw(size, how == Scaling::WithOverlay ? shown.size : size, std::span(boxes, visible ? 2 : 1), vsync);
}
