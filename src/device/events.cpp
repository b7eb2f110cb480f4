/*
 * Translates one message about a camera into the signals that the application has asked for. Raise
 * finds the events that belong to the message in a fixed table, sets their descriptors, signals
 * the user events and posts to the window registered for the message. A descriptor is set only if
 * it has been both given by InitEvent and switched on by EnableEvent, in either order. One mutex
 * guards the descriptors and windows; user events and window messages are sent after it is
 * released.
 */
#include "device/events.h"
#include "core/errors.h"
#include "oslib/window.h"
#include <algorithm>

namespace {

// The message of each event. Bare numbers are older events with the same message, or the driver's own.
constexpr struct {
    // Raise uses the event directly as a place in the descriptors, so the table may hold only
    // numbers up to lastInRow, not the one outside the row.
    uint32_t event, message;
} pairs[] = {
    {VX_EVENT_IMAGE_READY, VX_MESSAGE_IMAGE_READY},
    {0, VX_MESSAGE_IMAGE_READY},
    {1, VX_MESSAGE_IMAGE_READY},
    {2, VX_MESSAGE_IMAGE_READY},
    {4, VX_MESSAGE_IMAGE_READY},
    {VX_EVENT_TRIGGERED, VX_MESSAGE_TRIGGERED},
    {VX_EVENT_RING_FILLED, VX_MESSAGE_RING_FILLED},
    {VX_EVENT_STOLEN, VX_MESSAGE_STOLEN},
    {VX_EVENT_FRAME_LOST, VX_MESSAGE_FRAME_LOST},
    {8, VX_MESSAGE_FRAME_LOST},
    {VX_EVENT_UNPLUGGED, VX_MESSAGE_UNPLUGGED},
    {VX_EVENT_RECONNECTED, VX_MESSAGE_RECONNECTED},
    {VX_EVENT_FRAME_ARRIVED, VX_MESSAGE_FRAME_ARRIVED},
    {VX_EVENT_WHITE_BALANCE_DONE, VX_MESSAGE_WHITE_BALANCE_DONE},
    {VX_EVENT_BRIGHTNESS_DONE, VX_MESSAGE_BRIGHTNESS_DONE},
    {VX_EVENT_OVERLAY_LOST, VX_MESSAGE_OVERLAY_LOST},
    {VX_EVENT_IMAGES_KEPT, VX_MESSAGE_IMAGES_KEPT},
    {VX_EVENT_STATUS, VX_MESSAGE_STATUS},
    {VX_EVENT_FOCUS_ENDED, VX_MESSAGE_FOCUS_ENDED},
    {VX_EVENT_NOTICE, VX_MESSAGE_NOTICE},
    {VX_EVENT_FORMAT_CHANGED, VX_MESSAGE_FORMAT_CHANGED},
    {22, 17},
    {23, 18},
    {24, 19},
    {25, 20},
    {VX_EVENT_FRAME_SKIPPED, VX_MESSAGE_FRAME_SKIPPED},
};

} // namespace

// The last place of each table belongs to the one number outside the row.
size_t CEventHandler::EventPlace(uint32_t event)
{
    Require(IsKnown(event));
    // Numbers in the row are their own place; 128 lands on lastInRow + 1.
    return std::min(event, lastInRow + 1);
}

size_t CEventHandler::MessagePlace(uint32_t message)
{
    Require(message <= lastInRow || message == VX_MESSAGE_CLOSED);
    return std::min(message, lastInRow + 1);
}

void CEventHandler::InitEvent(uint32_t event, int descriptor)
{
    auto &place = descriptors[EventPlace(event)];
    // Duplicated before anything is changed, so a bad descriptor leaves the earlier one in use.
    auto duplicate = oslib::EventDescriptor::Duplicate(descriptor);
    Require(duplicate.has_value());
    std::lock_guard lock(mutex);
    // The earlier descriptor moves into the local variable, which is destroyed only after the lock
    // is released.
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
        // The descriptors are set under the lock so that InitEvent can't replace one meanwhile. An
        // unknown message fails here, before anything is signalled.
        std::lock_guard lock(mutex);
        window = windows[MessagePlace(message)];
        for (const auto &[event, itsMessage] : pairs)
            if (itsMessage == message && descriptors[event].enabled && descriptors[event].event)
                descriptors[event].event->Set();
    }
    for (const auto &[event, itsMessage] : pairs)
        if (itsMessage == message) userEvents.Signal(event);
    // Handle 1 with detail 2 gives 0x20001; a handle above 0xFFFF would run into the detail.
    if (window)
        oslib::PostWindowMessage(window, messageType, message, static_cast<uint32_t>(handle) | detail << 16);
}
