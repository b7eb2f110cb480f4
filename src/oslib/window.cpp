#include "oslib/window.h"
#include "oslib/ofprocess.h"
#include "oslib/x11.h"
#include <mutex>
#include <string_view>

namespace oslib {
namespace {

class Display {
public:
    Display()
    {
        constexpr std::string_view name = "VEXO_MESSAGE";
        if (xcb_connection_has_error(connection)) return;
        const auto asked = xcb_intern_atom(connection, 0, name.size(), name.data());
        if (const auto reply = x11::Own(xcb_intern_atom_reply(connection, asked, nullptr)))
            type = reply->atom;
    }

    void Send(uint32_t window, uint32_t message, uint32_t wParam, uint32_t lParam)
    {
        if (type == XCB_ATOM_NONE) return;
        std::lock_guard lock(sending);
        xcb_client_message_event_t event{};
        event.response_type = XCB_CLIENT_MESSAGE;
        event.format = 32;
        event.window = window;
        event.type = type;
        event.data.data32[0] = message;
        event.data.data32[1] = wParam;
        event.data.data32[2] = lParam;
        xcb_send_event(connection, false, window, XCB_EVENT_MASK_NO_EVENT,
                       reinterpret_cast<const char *>(&event));
        xcb_flush(connection);
        connection.DropEvents();
    }

private:
    std::mutex sending;
    x11::Connection connection;
    xcb_atom_t type = XCB_ATOM_NONE;
};

} // namespace

void PostWindowMessage(uint32_t window, uint32_t message, uint32_t wParam, uint32_t lParam)
{
    OfProcess([] { return new Display; }).Send(window, message, wParam, lParam);
}

} // namespace oslib
