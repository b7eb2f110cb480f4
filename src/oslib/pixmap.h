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

    // Pixels of 32 bits. Where the sizes differ, the upper left part that both have is meant.
    struct Lines {
        uint32_t *top;
        ptrdiff_t step;
        Extent size;
    };
    void Write(const Lines &lines);
    // Only the pixels that were drawn over since: the others keep what the screen's depth can't hold.
    bool Read(const Lines &lines);

private:
    Pixmap();
    struct State;
    const std::unique_ptr<State> state;
};

} // namespace oslib
