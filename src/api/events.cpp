// Events, messages and callbacks.
#include "api/call.h"
#include "device/cameralist.h"

static_assert(sizeof(VxRawFrame) == 32 && sizeof(VxCallback) == 32);

namespace {

using namespace api;

uint32_t WindowOf(void *window) { return static_cast<uint32_t>(reinterpret_cast<uintptr_t>(window)); }

// ---- vx_Event takes no handle's lock, so that it works while another call waits. Events of the camera list
// need no camera.

using Camera = std::shared_ptr<CDevice>;

Camera CameraOf(uint32_t handle) { return CLibrary::Instance().GetDevice(static_cast<int>(handle)); }

// The manager that keeps an event; null: neither the camera list nor the camera has such an event.
UserEventManager *ManagerOf(const Camera &camera, uint32_t event)
{
    if (CCameraList::IsKnown(event)) return &CCameraList::Instance().userEvents;
    return camera && CEventHandler::IsKnown(event) ? &camera->events.userEvents : nullptr;
}

void Init(uint32_t handle, std::span<const VxEventInit> events)
{
    const Camera camera = CameraOf(handle);
    for (const VxEventInit &event : events) {
        UserEventManager *manager = ManagerOf(camera, event.id);
        Require(manager != nullptr, camera ? error::notSupported : error::unspecified);
        manager->Init(event.id, event.manual_reset == 1, event.set == 1);
    }
}

void Exit(uint32_t handle, std::span<const uint32_t> ids)
{
    const Camera camera = CameraOf(handle);
    for (const uint32_t id : ids) {
        UserEventManager *manager = ManagerOf(camera, id);
        Require(manager != nullptr, error::unspecified);
        manager->Exit(id);
    }
}

UserEvents Find(uint32_t handle, std::span<const uint32_t> ids)
{
    const Camera camera = CameraOf(handle);
    UserEvents events;
    for (const uint32_t id : ids) {
        const UserEventManager *manager = ManagerOf(camera, id);
        events.push_back(manager ? manager->Find(id) : nullptr);
        Require(events.back() != nullptr);
    }
    return events;
}

template <bool on> void Enable(uint32_t handle, std::span<const uint32_t> ids)
{
    const Camera camera = CameraOf(handle);
    const UserEvents events = Find(handle, ids);
    for (const uint32_t id : ids) {
        if (id == VX_EVENT_NOTICE && !camera->events.IsMessageEnabled(VX_MESSAGE_NOTICE))
            camera->SwitchNotice(on);
        if (on && CCameraList::IsKnown(id)) CCameraList::Instance().WatchFor(id);
    }
    EnableUserEvents(events, on);
}

void Set(uint32_t handle, std::span<const uint32_t> ids) { SetUserEvents(Find(handle, ids)); }
void Reset(uint32_t handle, std::span<const uint32_t> ids) { ResetUserEvents(Find(handle, ids)); }

// Waits for one event or for several. Both records have the same fields after their ids.
template <class Record> void Wait(uint32_t handle, std::span<const uint32_t> ids, bool all, Record &record)
{
    const Awaited awaited = WaitForUserEvents(Find(handle, ids), all, record.timeout);
    record.set_id = awaited.id;
    record.count = awaited.count;
}

void WaitForOne(uint32_t handle, VxEventWait &wait) { Wait(handle, {&wait.id, 1}, false, wait); }

void WaitForMany(uint32_t handle, VxEventWaitMany &wait)
{
    Require(wait.ids && wait.number);
    Wait(handle, {wait.ids, wait.number}, wait.all == 1, wait);
}

constexpr CommandOf<uint32_t> eventCommands[] = {
    Row<Init>(VX_EVENT_INIT),
    Row<Exit>(VX_EVENT_EXIT),
    Row<Enable<true>>(VX_EVENT_ENABLE),
    Row<Enable<false>>(VX_EVENT_DISABLE),
    Row<Set>(VX_EVENT_SET),
    Row<Reset>(VX_EVENT_RESET),
    Row<WaitForOne>(VX_EVENT_WAIT),
    Row<WaitForMany>(VX_EVENT_WAIT),
};

// ---- vx_Callback

void RegisterCallback(CDevice &camera, VxCallback &callback)
{
    Require(callback.kind == VX_CALLBACK_RAW_FRAME);
    camera.capture.RegisterImageCallback({callback.function, callback.context});
    callback.id = 1; // there is no second one
}

void RemoveCallback(CDevice &camera, uint32_t id)
{
    Require(id != 0);
    camera.capture.UnregisterImageCallback();
}

constexpr Command callbackCommands[] = {
    Row<RegisterCallback>(VX_CALLBACK_REGISTER),
    Row<RemoveCallback>(VX_CALLBACK_REMOVE),
};

} // namespace

int vx_Event(uint32_t handle, uint32_t command, void *parameter, uint32_t size)
{
    return CallLibrary([=] {
        CheckPointer(parameter);
        RunCommand(eventCommands, {}, handle, command, parameter, size);
    });
}

int vx_InitEvent(uint32_t handle, void *event, uint32_t id)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        camera.events.InitEvent(id, static_cast<int>(reinterpret_cast<intptr_t>(event)));
    });
}

int vx_EnableEvent(uint32_t handle, uint32_t id)
{
    return Call(__func__, handle, [=](CDevice &camera) { camera.events.EnableEvent(id, true); });
}

int vx_DisableEvent(uint32_t handle, uint32_t id)
{
    return Call(__func__, handle, [=](CDevice &camera) { camera.events.EnableEvent(id, false); });
}

int vx_EnableMessage(uint32_t handle, uint32_t kind, void *window)
{
    if (kind == VX_MESSAGE_ANY_PLUGGED_IN || kind == VX_MESSAGE_ANY_UNPLUGGED)
        return CallLibrary([=] { CCameraList::Instance().EnableMessage(kind, WindowOf(window)); });
    return Call(__func__, handle, [=](CDevice &camera) {
        if (kind == VX_MESSAGE_NOTICE && !camera.events.IsEventEnabled(VX_EVENT_NOTICE))
            camera.SwitchNotice(window != nullptr);
        camera.events.EnableMessage(kind, WindowOf(window));
    });
}

int vx_Callback(uint32_t handle, uint32_t command, void *record, uint32_t size)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        RunCommand(callbackCommands, {.unknown = error::invalidParameter}, camera, command, record, size);
    });
}
