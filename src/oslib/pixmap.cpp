/*
 * Keeps a copy of what the server holds, to tell later which pixels the application has drawn.
 * Make creates the pixmap; Write draws through the painter and fetches the result into known; Read
 * fetches again, takes over what differs from known, and then replaces known. Before the first
 * Write there is nothing to compare with, so Read fails.
 */
#include "oslib/pixmap.h"
#include "oslib/x11.h"
#include <algorithm>
#include <cstring>
#include <vector>

namespace oslib {

struct Pixmap::State {
    // The pixels in the server's form, widened to 32 bits; none when it refuses.
    std::vector<uint32_t> Fetch() const
    {
        const auto asked = xcb_get_image(server, XCB_IMAGE_FORMAT_Z_PIXMAP, id, 0, 0, width, height, ~0U);
        const auto image = x11::Own(xcb_get_image_reply(server, asked, nullptr));
        // Lines may be padded, so their distance comes from the length: 3 pixels of 2 bytes take 8
        // bytes, not 6, when padded to 4. No image gives 0, and thus no pixels.
        const size_t pitch = image ? xcb_get_image_data_length(image.get()) / height : 0;
        if (pitch < width * bytes) return {};
        std::vector<uint32_t> pixels(size_t{width} * height);
        for (size_t y = 0; y < height; y++) {
            const uint8_t *line = xcb_get_image_data(image.get()) + y * pitch;
            if (bytes == sizeof(uint32_t))
                std::memcpy(&pixels[y * width], line, width * bytes);
            else
                for (size_t x = 0; x < width; x++)
                    std::memcpy(&pixels[y * width + x], line + x * bytes, bytes);
        }
        return pixels;
    }
    Extent Overlap(Extent other) const
    {
        return {std::min<int>(other.width, width), std::min<int>(other.height, height)};
    }

    x11::Connection server; // the server frees the pixmap when this connection ends
    Screen painter;
    xcb_pixmap_t id = 0;
    uint16_t width = 0, height = 0;
    x11::Masks masks;
    size_t bytes = 0;
    std::vector<uint32_t> known; // the pixmap's pixels when it was last written or read
};

Pixmap::Pixmap() : state(std::make_unique<State>()) {}
Pixmap::~Pixmap() = default;

std::unique_ptr<Pixmap> Pixmap::Make(Extent size)
{
    std::unique_ptr<Pixmap> pixmap(new Pixmap);
    State &s = *pixmap->state;
    if (xcb_connection_has_error(s.server) || std::max(size.width, size.height) > INT16_MAX) return {};
    const xcb_screen_t &screen = s.server.Screen();
    s.masks = s.server.MasksOf(screen.root_visual);
    s.bytes = s.server.BitsPerPixel(screen.root_depth) / 8;
    // Fetch copies this many bytes into 32 bits, so more would overflow them.
    if (s.masks == x11::Masks() || s.bytes > sizeof(uint32_t)) return {};
    s.width = static_cast<uint16_t>(size.width);
    s.height = static_cast<uint16_t>(size.height);
    s.id = xcb_generate_id(s.server);
    const auto asked =
        xcb_create_pixmap_checked(s.server, screen.root_depth, s.id, screen.root, s.width, s.height);
    // Waits for the server's answer; an error, such as a lack of memory, gives null.
    return x11::Own(xcb_request_check(s.server, asked)) ? nullptr : std::move(pixmap);
}

uint32_t Pixmap::Id() const { return state->id; }
Extent Pixmap::Size() const { return {state->width, state->height}; }

void Pixmap::Write(const Lines &lines)
{
    State &s = *state;
    if (!s.server.Answers() || !s.painter.Select(s.id)) return; // another server has no such pixmap
    const auto [width, height] = s.Overlap(lines.size);
    uint32_t *next = s.painter.Prepare({width, height});
    for (int y = 0; y < height; y++) next = std::copy_n(lines.top + y * lines.step, width, next);
    s.painter.Put(0, 0);
    s.painter.Select(s.id); // waits for the server
    // Fetched, not copied from the lines: where the depth holds fewer levels, untouched pixels
    // would else look drawn.
    s.known = s.Fetch();
}

bool Pixmap::Read(const Lines &lines)
{
    State &s = *state;
    std::vector<uint32_t> now = s.Fetch();
    // A failed fetch leaves known as it was.
    if (now.empty() || s.known.empty()) return false;
    const auto [width, height] = s.Overlap(lines.size);
    // known has the pixmap's width, the lines have their own step: with a width of 100, x 5 and y
    // 2 is pixel 205.
    for (int y = 0; y < height; y++)
        for (int x = 0; x < width; x++)
            if (const size_t at = size_t{s.width} * y + x; now[at] != s.known[at])
                lines.top[y * lines.step + x] =
                    s.masks == x11::plainMasks ? now[at] : s.masks.Unpack(now[at]);
    // Drawing outside the common part counts as read, too, and isn't reported later.
    s.known = std::move(now);
    return true;
}

} // namespace oslib
