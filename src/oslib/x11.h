// What all who speak to the X server need. XCB and not Xlib, whose error handler would end the application's
// process.
#pragma once
#include <array>
#include <cstdint>
#include <cstdlib>
#include <memory>
#include <string>
#include <xcb/xcb.h>

namespace oslib::x11 {

template <class Reply> auto Own(Reply *reply)
{
    return std::unique_ptr<Reply, decltype(&std::free)>(reply, std::free);
}

// Where a visual has red, green and blue in its pixels; all 0 for one that has a palette.
struct Masks {
    std::array<uint32_t, 3> colors{};
    bool operator==(const Masks &) const = default;
    // From and to 0xRRGGBB. Bits beside the colours are alpha, if anything, and so are set.
    uint32_t Pack(uint32_t rgb) const;
    uint32_t Unpack(uint32_t pixel) const;
};
constexpr Masks plainMasks{{0xFF0000, 0xFF00, 0xFF}};

// Without a server its requests do nothing, and their replies are null.
class Connection {
public:
    Connection() : connection(xcb_connect(nullptr, &screenNumber)) {}
    ~Connection() { xcb_disconnect(connection); }
    Connection(const Connection &) = delete;
    operator xcb_connection_t *() const { return connection; }

    // Waits until the server has done all that was sent.
    bool Answers() const;
    // Errors, too, which would pile up. Tells whether there were any.
    bool DropEvents() const;

    // These need a server.
    std::string Description() const; // for the log
    const xcb_screen_t &Screen() const;
    Masks MasksOf(xcb_visualid_t visual) const;
    int BitsPerPixel(int depth) const;
    // Has to be known before: a descriptor for another machine, or a request of an extension that is missing,
    // ends the connection.
    bool MayShareMemory() const;

    int screenNumber = 0;

private:
    xcb_connection_t *const connection;
};

} // namespace oslib::x11
