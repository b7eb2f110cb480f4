/*
 * Keeps numbered events that one thread signals and others wait for. A manager maps ids to shared
 * events, and the free functions work on lists of them, which may come from several managers. One
 * lock guards the state of all events, and one condition variable wakes every waiter, who then
 * tests its own list. An event that is closed or replaced stays alive for those who still hold it,
 * and its closed flag ends their wait.
 */
#include "device/userevents.h"
#include "core/errors.h"
#include "core/insidecall.h"
#include "core/longwait.h"
#include "oslib/perprocess.h"
#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <utility>

namespace {

// One lock for all events, so that one wait can span those of the library and of several cameras.
std::mutex &Guard()
{
    return oslib::PerProcess([] { return new std::mutex; });
}
std::condition_variable &Changed()
{
    return oslib::PerProcess([] { return new std::condition_variable; });
}

// The caller must hold the lock and notify the waiters.
void SetEvent(UserEvent &event)
{
    event.isSet = true;
    event.pending++;
}

// Hands over the number of signals since the last take and starts again at 0. After three signals
// one wait returns 3, and an event without manual reset is then no longer set.
uint32_t Take(UserEvent &event)
{
    event.isSet = event.manualReset;
    return std::exchange(event.pending, 0);
}

} // namespace

void UserEventManager::CloseAll()
{
    {
        std::lock_guard lock(Guard());
        // Waiters hold these events themselves, so the flag must be set before the map lets go of
        // them.
        for (const auto &[id, event] : events) event->closed = true;
        events.clear();
    }
    Changed().notify_all();
}

void UserEventManager::Init(uint32_t id, bool manualReset, bool isSet)
{
    auto event = std::make_shared<UserEvent>(id, manualReset, isSet);
    {
        std::lock_guard lock(Guard());
        // After the swap the local pointer holds the event that had this id before, or null if the
        // id is new. Closing the old one frees its waiters.
        std::swap(events[id], event);
        if (event) event->closed = true;
    }
    Changed().notify_all();
}

void UserEventManager::Exit(uint32_t id)
{
    {
        std::lock_guard lock(Guard());
        const auto place = events.find(id);
        Require(place != events.end(), error::unspecified);
        place->second->closed = true;
        events.erase(place);
    }
    Changed().notify_all();
}

void UserEventManager::Signal(uint32_t id)
{
    {
        std::lock_guard lock(Guard());
        const auto place = events.find(id);
        // An unknown or disabled event is passed over silently, whereas SetUserEvents refuses a
        // disabled one.
        if (place == events.end() || !place->second->enabled) return;
        SetEvent(*place->second);
    }
    Changed().notify_all();
}

bool UserEventManager::IsEnabled(uint32_t id) const
{
    // Find takes the same lock and must have returned before it is taken here, as the mutex is not
    // recursive.
    const auto event = Find(id);
    std::lock_guard lock(Guard());
    return event && event->enabled;
}

std::shared_ptr<UserEvent> UserEventManager::Find(uint32_t id) const
{
    std::lock_guard lock(Guard());
    const auto place = events.find(id);
    return place == events.end() ? nullptr : place->second;
}

void EnableUserEvents(const UserEvents &events, bool on)
{
    std::lock_guard lock(Guard());
    for (const auto &event : events) event->enabled = on;
}

void SetUserEvents(const UserEvents &events)
{
    std::lock_guard lock(Guard());
    for (const auto &event : events) {
        // A disabled event ends the call, but the events before it in the list stay set.
        Require(event->enabled);
        SetEvent(*event);
        Changed().notify_all(); // the next event may be refused
    }
}

void ResetUserEvents(const UserEvents &events)
{
    std::lock_guard lock(Guard());
    for (const auto &event : events) {
        Require(event->enabled);
        // The count of pending signals is left for the next Take.
        event->isSet = false;
    }
}

Awaited WaitForUserEvents(const UserEvents &events, bool all, uint32_t limitMs)
{
    const auto isSet = [](const auto &event) { return event->isSet; };
    const auto isClosed = [](const auto &event) { return event->closed; };
    const auto done = [&] {
        // For an empty list, waiting for all is done at once, while waiting for any lasts until
        // the limit.
        return all ? std::ranges::all_of(events, isSet) : std::ranges::any_of(events, isSet);
    };
    // An event that is closed ends the wait, which could outlive the camera otherwise.
    const auto over = [&] { return done() || std::ranges::any_of(events, isClosed); };
    // UINT32_MAX means no limit.
    const auto limit =
        limitMs == UINT32_MAX ? std::nullopt : std::optional(std::chrono::milliseconds(limitMs));
    std::unique_lock lock(Guard());
    if (!LongWait(Changed(), lock, limit, over) && !CallbackOfCamera::IsClosing())
        throw KEMErrorException(error::timeout); // Fail would write it into the log of failures
    // Reached without success when an event was closed or the camera is closing. If the wait was
    // fulfilled as well, that wins over a closed event.
    Require(done(), error::aborted);
    if (!all) {
        // If several are set, the first in the caller's list is taken and the others stay set.
        UserEvent &event = **std::ranges::find_if(events, isSet);
        return {event.id, Take(event)};
    }
    // All are taken under the same lock that saw them set, so no other waiter can take one in
    // between. No single id fits the answer, hence UINT32_MAX and a count of 0.
    for (const auto &event : events) Take(*event);
    return {UINT32_MAX, 0};
}
