// What all of the stand-in shares: its one lock, its failures, and the objects behind handles.
#pragma once
#include "devicedriver/talvo/entries.h"
#include <condition_variable>
#include <memory>
#include <mutex>
#include <pthread.h>
#include <unordered_map>

namespace standin {

using talvo::Code;
using talvo::Handle;

struct Refusal {
    Code code;
    const char *why;
};
inline void Require(bool holds, Code code, const char *why)
{
    if (!holds) throw Refusal{code, why};
}

class Object;

// Never destroyed: the SDK may be called while the process ends.
struct World {
    std::mutex mutex; // held during each call, except while that waits for a frame or draws it
    std::condition_variable_any changed; // an awaited frame may be due at another time now
    std::unordered_map<Handle, Object *> objects;
    uintptr_t handles = 0;
};
inline World &world = *new World;
// A fork waits for the lock, so that the child finds it free. There, no thread awaits a frame any more.
inline const int forks = ::pthread_atfork([] { world.mutex.lock(); }, [] { world.mutex.unlock(); },
                                          [] {
                                              std::construct_at(&world.changed);
                                              world.mutex.unlock();
                                          });

// A handle is a number that no other object ever gets, so a dead handle is always noticed.
class Object {
public:
    Object() { world.objects[handle] = this; }
    Object(const Object &) = delete;
    virtual ~Object() { world.objects.erase(handle); }

    const Handle handle = reinterpret_cast<Handle>(++world.handles);
};

template <class Kind> Kind &As(Handle handle)
{
    const auto found = world.objects.find(handle);
    Kind *object = found == world.objects.end() ? nullptr : dynamic_cast<Kind *>(found->second);
    Require(object, Code::invalidHandle, "The handle is dead, or of another kind");
    return *object;
}

double Now(); // s of a steady clock

} // namespace standin
