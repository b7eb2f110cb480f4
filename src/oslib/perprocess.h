// Objects that are made on first use. A forked child has none of its parent's threads, so a lock that one of
// them held is never released there. A function's static variable has such a lock, too: if one of them was
// just initialising it, the child waits for ever. Use these for all that takes time to make.
#pragma once
#include <atomic>
#include <memory>
#include <mutex>
#include <pthread.h>
#include <type_traits>

namespace oslib {

template <class Make, bool isInherited> class Made {
public:
    static auto &Get(Make make)
    {
        [[maybe_unused]] const int &isUsed = renews; // else the compiler leaves it out
        if (auto *made = object.load()) return *made;
        std::lock_guard lock(making);
        if (!object) object = make();
        return *object;
    }

private:
    static inline std::atomic<std::invoke_result_t<Make>> object;
    static inline std::mutex making;
    // Initialised when the library is loaded, before any call.
    static inline const int renews = ::pthread_atfork(nullptr, nullptr, [] {
        if (!isInherited) object = nullptr;
        std::construct_at(&making);
    });
};

// What `make` has made on the first call from this place; it is never destroyed. A forked child inherits
// it, perhaps in the middle of a change: what a lock guards doesn't belong here.
template <class Make> auto &Once(Make make) { return Made<Make, true>::Get(make); }

// The same for what has threads, connections or locks: a forked child makes an object of its own.
template <class Make> auto &PerProcess(Make make) { return Made<Make, false>::Get(make); }

} // namespace oslib
