// Puts pictures into windows as vx_SetRenderMode says. The X server may take its time: some window managers
// hold it while a window is moved. So live pictures are painted by a thread of their own.
#pragma once
#include "device/capture/images.h"
#include <memory>

namespace display {

class Painter {
public:
    Painter();
    ~Painter(); // doesn't wait for the server

    struct Job {
        uint32_t drawable = 0, renderMode = 0;
        int32_t x = 0, y = 0; // of the picture in its window
        bool operator==(const Job &) const = default;
    };
    // A live picture; from the frame thread, which waits until it is painted. If more frames wait already and
    // painting takes long, the thread goes on at once. Then, and while the server doesn't answer, all
    // pictures but the newest are left out; that one comes later.
    void Show(const Image &image, const Job &job, bool more);
    void Await(); // until the newest is in its window; for a server that is held only a moment
    // The picture is there when the call returns.
    void Render(const Image &image, const Job &job);

private:
    struct Easel;
    const std::shared_ptr<Easel> easel; // outlives the painter for as long as its thread waits for the server
};

} // namespace display
