// An event of the application: an eventfd descriptor, so that poll, epoll and every event loop can wait for
// it.
#pragma once
#include <optional>
#include <utility>

namespace oslib {

class EventDescriptor {
public:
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

private:
    explicit EventDescriptor(int descriptor) : descriptor(descriptor) {}
    int descriptor;
};

} // namespace oslib
