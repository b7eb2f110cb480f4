/*
 * Creates, duplicates, sets and awaits eventfd descriptors; the kernel's counter holds the state,
 * so setting one twice before a wait lets only one wait pass.
 */
#include "oslib/eventfd.h"
#include <fcntl.h>
#include <new>
#include <poll.h>
#include <string>
#include <string_view>
#include <sys/eventfd.h>
#include <unistd.h>

namespace oslib {

EventDescriptor::EventDescriptor() : descriptor(::eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK))
{
    if (descriptor < 0) throw std::bad_alloc();
}

std::optional<EventDescriptor> EventDescriptor::Duplicate(int descriptor)
{
    const std::string link = "/proc/self/fd/" + std::to_string(descriptor);
    char target[64];
    const ssize_t length = ::readlink(link.c_str(), target, sizeof target);
    // A target longer than the buffer is cut off, and doesn't match either.
    if (length < 0 || std::string_view(target, static_cast<size_t>(length)) != "anon_inode:[eventfd]")
        return {};
    // Starting at 3 keeps the duplicate off the numbers of the standard streams, even if one is
    // closed.
    const int duplicate = ::fcntl(descriptor, F_DUPFD_CLOEXEC, STDERR_FILENO + 1);
    return duplicate < 0 ? std::nullopt : std::optional(EventDescriptor(duplicate));
}

EventDescriptor::~EventDescriptor()
{
    if (descriptor >= 0) ::close(descriptor);
}

void EventDescriptor::Set() const { ::eventfd_write(descriptor, 1); }

void EventDescriptor::Wait(int other, int milliseconds) const
{
    pollfd both[] = {{descriptor, POLLIN, 0}, {other, POLLIN, 0}};
    ::poll(both, 2, milliseconds);
    // Reading resets the counter to 0. As the descriptor doesn't block, this returns at once after
    // a timeout, too.
    eventfd_t count;
    ::eventfd_read(descriptor, &count);
}

} // namespace oslib
