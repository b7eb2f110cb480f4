#include "device/events.h"
#include "core/errors.h"
#include "oslib/window.h"

namespace {

// The message that goes with each event, by the event's number.
constexpr uint32_t none = UINT32_MAX;
constexpr uint32_t messageOfEvent[] = {0, 0, 0,  2,  0,  1,  8,  none, 3,  4,  5,  6,  9, 10,
                                       0, 3, 11, 12, 13, 14, 15, 16,   17, 18, 19, 20, 21};

// The last place of each table belongs to the one number outside the row.
size_t EventPlace(uint32_t event)
{
    Require(CEventHandler::IsKnown(event));
    return event == 128 ? 27 : event;
}
size_t MessagePlace(uint32_t number)
{
    Require(number <= 26 || number == VX_MESSAGE_CLOSED);
    return number <= 26 ? number : 27;
}

} // namespace

void CEventHandler::InitEvent(uint32_t event, int descriptor)
{
    auto &place = descriptors[EventPlace(event)];
    auto duplicate = oslib::EventDescriptor::Duplicate(descriptor);
    Require(duplicate.has_value());
    std::lock_guard lock(mutex);
    std::swap(place.event, duplicate);
}

void CEventHandler::EnableEvent(uint32_t event, bool on)
{
    const size_t place = EventPlace(event);
    std::lock_guard lock(mutex);
    descriptors[place].enabled = on;
}

bool CEventHandler::IsEventEnabled(uint32_t event) const
{
    const size_t place = EventPlace(event);
    if (userEvents.IsEnabled(event)) return true;
    std::lock_guard lock(mutex);
    return descriptors[place].enabled;
}

void CEventHandler::EnableMessage(uint32_t message, uint32_t window)
{
    const size_t place = MessagePlace(message);
    std::lock_guard lock(mutex);
    windows[place] = window;
}

bool CEventHandler::IsMessageEnabled(uint32_t message) const
{
    const size_t place = MessagePlace(message);
    std::lock_guard lock(mutex);
    return windows[place] != 0;
}

void CEventHandler::Raise(uint32_t message, int handle, uint32_t detail)
{
    uint32_t window;
    {
        std::lock_guard lock(mutex);
        window = windows[MessagePlace(message)];
        for (size_t event = 0; event < std::size(messageOfEvent); event++)
            if (messageOfEvent[event] == message && descriptors[event].enabled && descriptors[event].event)
                descriptors[event].event->Set();
    }
    for (uint32_t event = 0; event < std::size(messageOfEvent); event++)
        if (messageOfEvent[event] == message) userEvents.Signal(event);
    if (window)
        oslib::PostWindowMessage(window, messageType, message, static_cast<uint32_t>(handle) | detail << 16);
}
