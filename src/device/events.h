// How an application learns what happens to a camera without asking: its eventfd descriptors are set, its
// windows get a message, and the events of vx_Event are signalled.
#pragma once
#include "device/userevents.h"
#include "oslib/eventfd.h"
#include "vexo.h"
#include <array>
#include <mutex>
#include <optional>

class CEventHandler {
public:
    static constexpr uint32_t messageType = 0x500;
    static bool IsKnown(uint32_t event) { return event <= lastInRow || event == outsideRow; }

    void InitEvent(uint32_t event, int descriptor); // an eventfd; a duplicate is kept
    void EnableEvent(uint32_t event, bool on);
    bool IsEventEnabled(uint32_t event) const;             // here or among the user events
    void EnableMessage(uint32_t message, uint32_t window); // 0: none
    bool IsMessageEnabled(uint32_t message) const;

    // Tells the application in all three ways. The detail is the upper half of the message's last word.
    void Raise(uint32_t message, int handle, uint32_t detail = 0);

    UserEventManager userEvents;

private:
    static constexpr uint32_t lastInRow = VX_EVENT_FRAME_SKIPPED, outsideRow = 128;
    static size_t EventPlace(uint32_t event);
    static size_t MessagePlace(uint32_t message);

    struct Descriptor {
        std::optional<oslib::EventDescriptor> event;
        bool enabled = false;
    };
    mutable std::mutex mutex; // guards what follows
    std::array<Descriptor, lastInRow + 2> descriptors;
    std::array<uint32_t, lastInRow + 2> windows{};
};
