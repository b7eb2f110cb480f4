// Connections to the X server, for drawing and sending messages there. By XCB and not Xlib, whose error
// handler would end the application's process.
#pragma once
#include "oslib/time.h"
#include <array>
#include <cstdint>
#include <cstdlib>
#include <memory>
#include <string>
#include <xcb/xcb.h>

namespace oslib::x11 {

// XCB leaves it to the caller to free replies, events and errors.
template <class Reply> auto Own(Reply *reply)
{
    return std::unique_ptr<Reply, decltype(&std::free)>(reply, std::free);
}

// Where a visual has red, green and blue in its pixels; all 0 for one that has a palette.
struct Masks {
    std::array<uint32_t, 3> colors{};
    bool operator==(const Masks &) const = default;
    uint32_t Pack(uint32_t rgb) const; // from 0xRRGGBB; bits that aren't colours may be alpha, and are set
    uint32_t Unpack(uint32_t pixel) const; // to 0xRRGGBB
};
constexpr Masks plainMasks{{0xFF0000, 0xFF00, 0xFF}};

// Without a server its requests do nothing, and their replies are null.
class Connection {
public:
    Connection();
    ~Connection() { xcb_disconnect(connection); }
    Connection(const Connection &) = delete;
    operator xcb_connection_t *() const { return connection; }

    // The server went, or there was none. One that isn't there is asked for again a second later.
    bool MayBeReplaced() const;
    // Waits until the server has done all that was sent.
    bool Answers() const;
    // Events that nobody takes would pile up, and so would errors, which come as events. True: there were
    // some.
    bool DropEvents() const;

    // What follows must only be asked while there is a server.
    std::string Description() const; // for the log
    const xcb_screen_t &Screen() const;
    Masks MasksOf(xcb_visualid_t visual) const;
    int BitsPerPixel(int depth) const;
    // Has to be asked before memory is shared: to send a descriptor to another machine, or a request to an
    // extension that is missing, ends the connection.
    bool MayShareMemory() const;

    int screenNumber = 0;

private:
    xcb_connection_t *const connection;
    const Clock::time_point nextAttempt;
};

} // namespace oslib::x11
