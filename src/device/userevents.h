// The events that vx_Event makes: an application sets, resets and waits for them by number. The library sets
// those that it sees happen.
#pragma once
#include <cstdint>
#include <map>
#include <memory>
#include <vector>

struct UserEvent {
    const uint32_t id;
    const bool manualReset;
    bool isSet;
    bool enabled = false;
    bool closed = false;
    uint32_t pending = 0; // times that it was set since the last wait for it
};
using UserEvents = std::vector<std::shared_ptr<UserEvent>>;

class UserEventManager {
public:
    ~UserEventManager() { CloseAll(); }
    void Init(uint32_t id, bool manualReset, bool isSet); // in the place of an older one
    void Exit(uint32_t id);
    void CloseAll();          // also ends all waits for them
    void Signal(uint32_t id); // nothing unless it exists and is enabled
    bool IsEnabled(uint32_t id) const;
    std::shared_ptr<UserEvent> Find(uint32_t id) const;

private:
    std::map<uint32_t, std::shared_ptr<UserEvent>> events;
};

void EnableUserEvents(const UserEvents &events, bool on);
// Setting and resetting stop with a failure at the first event that is not enabled.
void SetUserEvents(const UserEvents &events);
void ResetUserEvents(const UserEvents &events);

struct Awaited {
    uint32_t id;    // -1: all of them
    uint32_t count; // times that it was set
};
Awaited WaitForUserEvents(const UserEvents &events, bool all, uint32_t limitMs);
