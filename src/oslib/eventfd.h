// An event as an eventfd descriptor, so that poll, epoll and every event loop can wait for it.
#pragma once
#include <optional>
#include <utility>

namespace oslib {

class EventDescriptor {
public:
    // Makes a new eventfd. Throws std::bad_alloc.
    EventDescriptor();
    // Duplicates the application's eventfd, so that the application may close it. Nothing for a descriptor
    // that is no eventfd.
    static std::optional<EventDescriptor> Duplicate(int descriptor);

    EventDescriptor(EventDescriptor &&other) noexcept : descriptor(std::exchange(other.descriptor, -1)) {}
    EventDescriptor &operator=(EventDescriptor &&other) noexcept
    {
        std::swap(descriptor, other.descriptor);
        return *this;
    }
    ~EventDescriptor();
    void Set() const;
    // Waits until the event is set, and resets it, or until the other descriptor can be read. Other -1: there
    // is none; milliseconds -1: as long as it takes.
    void Wait(int other, int milliseconds) const;

private:
    friend class UdpSocket; // waits for an event and its own descriptors at once
    explicit EventDescriptor(int descriptor) : descriptor(descriptor) {}
    int descriptor;
};

} // namespace oslib
