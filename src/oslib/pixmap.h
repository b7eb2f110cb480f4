// A picture in the X server, of the screen's depth, into which the application draws with a connection of its
// own.
#pragma once
#include "oslib/screen.h"
#include <cstddef>
#include <cstdint>
#include <memory>

namespace oslib {

class Pixmap {
public:
    // Null when there is no X server, or it has no room.
    static std::unique_ptr<Pixmap> Make(Extent size);
    ~Pixmap();

    uint32_t Id() const;
    Extent Size() const;

    // Pixels of 32 bits. Where their size differs from the pixmap's, only the upper left part that both have
    // is written or read.
    struct Lines {
        uint32_t *top;
        ptrdiff_t step; // pixels from one line to the next
        Extent size;
    };
    void Write(const Lines &lines);
    // Changes only the pixels that the application has drawn since the last Write or Read: the others keep
    // levels and alpha that the screen's depth can't hold. False: the server doesn't give the pixels.
    bool Read(const Lines &lines);

private:
    Pixmap();
    struct State;
    const std::unique_ptr<State> state;
};

} // namespace oslib
