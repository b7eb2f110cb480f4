#include "oslib/x11.h"
#include "oslib/perprocess.h"
#include <bit>
#include <sys/socket.h>
#include <xcb/shm.h>

namespace oslib::x11 {

uint32_t Masks::Pack(uint32_t rgb) const
{
    uint32_t pixel = ~(colors[0] | colors[1] | colors[2]);
    for (int shift = 16; const uint32_t mask : colors) {
        const uint32_t stretched = (rgb >> shift & 0xFF) * 0x01010101;
        pixel |= stretched >> std::countl_zero(mask) & mask;
        shift -= 8;
    }
    return pixel;
}

uint32_t Masks::Unpack(uint32_t pixel) const
{
    uint32_t rgb = 0;
    for (const uint32_t mask : colors) {
        const uint32_t top = (pixel & mask) << std::countl_zero(mask);
        rgb = rgb << 8 | (top | top >> std::popcount(mask)) >> 24;
    }
    return rgb;
}

// The X library remembers the name of its authority file in a way that only one thread at a time can use.
Connection::Connection()
    : connection([this] {
          std::lock_guard lock(PerProcess([] { return new std::mutex; }));
          return xcb_connect(nullptr, &screenNumber);
      }()),
      nextAttempt(Clock::now() + std::chrono::seconds(xcb_connection_has_error(connection) ? 1 : 0))
{
}

bool Connection::MayBeReplaced() const
{
    return xcb_connection_has_error(connection) && Clock::now() >= nextAttempt;
}

bool Connection::Answers() const
{
    return Own(xcb_get_input_focus_reply(connection, xcb_get_input_focus(connection), nullptr)) != nullptr;
}

bool Connection::DropEvents() const
{
    bool any = false;
    while (Own(xcb_poll_for_event(connection))) any = true;
    return any;
}

std::string Connection::Description() const
{
    const xcb_setup_t *setup = xcb_get_setup(connection);
    return std::string(xcb_setup_vendor(setup), xcb_setup_vendor_length(setup)) + ", depth " +
           std::to_string(Screen().root_depth) +
           (MayShareMemory() ? ", shared memory" : ", no shared memory");
}

const xcb_screen_t &Connection::Screen() const
{
    auto screens = xcb_setup_roots_iterator(xcb_get_setup(connection));
    for (int i = 0; i < screenNumber; i++) xcb_screen_next(&screens);
    return *screens.data;
}

Masks Connection::MasksOf(xcb_visualid_t visual) const
{
    for (auto depths = xcb_screen_allowed_depths_iterator(&Screen()); depths.rem; xcb_depth_next(&depths))
        for (auto each = xcb_depth_visuals_iterator(depths.data); each.rem; xcb_visualtype_next(&each))
            if (each.data->visual_id == visual && each.data->_class >= XCB_VISUAL_CLASS_TRUE_COLOR)
                return {{each.data->red_mask, each.data->green_mask, each.data->blue_mask}};
    return {};
}

int Connection::BitsPerPixel(int depth) const
{
    for (auto each = xcb_setup_pixmap_formats_iterator(xcb_get_setup(connection)); each.rem;
         xcb_format_next(&each))
        if (each.data->depth == depth) return each.data->bits_per_pixel;
    return 0;
}

bool Connection::MayShareMemory() const
{
    sockaddr_storage address{};
    socklen_t size = sizeof address;
    ::getsockname(xcb_get_file_descriptor(connection), reinterpret_cast<sockaddr *>(&address), &size);
    const auto *extension = xcb_get_extension_data(connection, &xcb_shm_id);
    return address.ss_family == AF_UNIX && extension && extension->present;
}

} // namespace oslib::x11
