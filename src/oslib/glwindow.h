// OpenGL in an X11 window of the application: two textures, one drawn above the other. It belongs to the
// thread that made it.
#pragma once
#include "oslib/eventfd.h"
#include "oslib/screen.h"
#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>

namespace oslib {

class GlWindow {
public:
    struct Failure {
        const char *step;
        int number;            // the error's, of X or EGL
        bool noWindow = false; // there is no such window, or no longer
    };
    // Throws a Failure. The window is left as it is until the first Draw.
    explicit GlWindow(uint32_t window);
    ~GlWindow();

    std::string Description() const;
    int LargestTexture() const;

    // The window's size, or nothing when the window is gone. Drawing wouldn't report that.
    std::optional<Extent> Size();
    // Waits until the window is uncovered or resized, the event is set, or the time is over. Time 0: no
    // limit.
    void Wait(const EventDescriptor &event, std::chrono::milliseconds time);

    enum Layer { Lower, Upper };
    // Pixels as 0xAARRGGBB, top line first, the colours multiplied with their alpha.
    void Load(Layer layer, Extent size, const uint32_t *pixels);

    struct Box {
        int x = 0, y = 0;
        Extent size;
    };
    // Draws the lower layer in the first box, and the upper one in the second, if any, all on black. The
    // boxes lie on a canvas that is stretched over the window.
    void Draw(Extent window, Extent canvas, std::span<const Box> boxes, bool vsync);

private:
    struct State;
    void Compose(Extent window, Extent canvas, std::span<const Box> boxes);
    const std::unique_ptr<State> state;
};

} // namespace oslib
