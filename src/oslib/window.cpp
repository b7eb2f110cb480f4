#include "oslib/window.h"
#include "oslib/perprocess.h"
#include "oslib/thread.h"
#include "oslib/x11.h"
#include <condition_variable>
#include <deque>
#include <mutex>
#include <optional>
#include <string_view>

namespace oslib {
namespace {

// Sends from a thread of its own: messages come from threads that must not wait for the X server, and some
// window managers hold that while a window is moved.
class Display {
public:
    Display()
    {
        StartThread([this] { Run(); }).detach();
    }

    void Post(uint32_t window, uint32_t message, uint32_t wParam, uint32_t lParam)
    {
        xcb_client_message_event_t event{};
        event.response_type = XCB_CLIENT_MESSAGE;
        event.format = 32;
        event.window = window;
        event.data.data32[0] = message;
        event.data.data32[1] = wParam;
        event.data.data32[2] = lParam;
        std::unique_lock lock(mutex);
        waiting.push_back(event);
        posted.notify_one();
        if (!late)
            late = !sent.wait_for(lock, std::chrono::milliseconds(50), [this] { return waiting.empty(); });
    }

private:
    void Run()
    {
        std::optional<x11::Connection> connection;
        xcb_atom_t type = XCB_ATOM_NONE;
        for (std::unique_lock lock(mutex);;) {
            posted.wait(lock, [this] { return !waiting.empty(); });
            auto event = waiting.front();
            lock.unlock();
            if (connection) connection->DropEvents(); // which also notices that the server went
            if (!connection || connection->MayBeReplaced()) type = TypeOn(connection.emplace());
            event.type = type;
            if (type != XCB_ATOM_NONE) Send(*connection, event);
            lock.lock();
            waiting.pop_front();
            if (!waiting.empty()) continue;
            late = false;
            sent.notify_all();
        }
    }

    static xcb_atom_t TypeOn(const x11::Connection &connection)
    {
        constexpr std::string_view name = "VEXO_MESSAGE";
        const auto asked = xcb_intern_atom(connection, 0, name.size(), name.data());
        const auto reply = x11::Own(xcb_intern_atom_reply(connection, asked, nullptr));
        return reply ? reply->atom : xcb_atom_t{XCB_ATOM_NONE};
    }

    static void Send(const x11::Connection &connection, const xcb_client_message_event_t &event)
    {
        xcb_send_event(connection, false, event.window, XCB_EVENT_MASK_NO_EVENT,
                       reinterpret_cast<const char *>(&event));
        xcb_flush(connection);
    }

    std::mutex mutex;
    std::condition_variable posted, sent;
    bool late = false;
    std::deque<xcb_client_message_event_t> waiting;
};

} // namespace

void PostWindowMessage(uint32_t window, uint32_t message, uint32_t wParam, uint32_t lParam)
{
    PerProcess([] { return new Display; }).Post(window, message, wParam, lParam);
}

} // namespace oslib
