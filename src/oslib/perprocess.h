// Objects of which a process has one, and which have threads or connections.
#pragma once
#include <atomic>
#include <memory>
#include <mutex>
#include <pthread.h>

namespace oslib {

// What `make` has made on the first call from this place; it is never destroyed. A forked child has none of
// its parent's threads, and perhaps locks that nobody will release, so it makes an object of its own.
template <class Make> auto &PerProcess(Make make)
{
    static std::atomic<decltype(make())> object;
    static std::mutex making;
    [[maybe_unused]] static const int forgets = ::pthread_atfork(nullptr, nullptr, [] {
        object = nullptr;
        std::construct_at(&making);
    });
    if (auto *made = object.load()) return *made;
    std::lock_guard lock(making);
    if (!object) object = make();
    return *object;
}

} // namespace oslib
