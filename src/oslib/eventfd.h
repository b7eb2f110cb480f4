// An event as an eventfd descriptor, so that poll, epoll and every event loop can wait for it.
#pragma once
#include <optional>
#include <utility>

namespace oslib {

class EventDescriptor {
public:
    // One of the library's own. Throws std::bad_alloc.
    EventDescriptor();
    // A duplicate, so that the application may close its own; nothing for a descriptor that is no eventfd.
    static std::optional<EventDescriptor> Duplicate(int descriptor);

    EventDescriptor(EventDescriptor &&other) noexcept : descriptor(std::exchange(other.descriptor, -1)) {}
    EventDescriptor &operator=(EventDescriptor &&other) noexcept
    {
        std::swap(descriptor, other.descriptor);
        return *this;
    }
    ~EventDescriptor();
    void Set() const;
    // Until it is set, which this undoes, or the other descriptor can be read. -1: no other; no time limit.
    void Wait(int other, int milliseconds) const;

private:
    friend class UdpSocket; // waits for it beside its own
    explicit EventDescriptor(int descriptor) : descriptor(descriptor) {}
    int descriptor;
};

} // namespace oslib
