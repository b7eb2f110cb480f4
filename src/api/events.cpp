// Events, messages and callbacks.
#include "api/frame.h"

int vx_InitEvent(uint32_t handle, void *event, uint32_t id)
{
    return api::Call(__func__, handle, [=](CDevice &camera) {
        camera.events.InitEvent(id, static_cast<int>(reinterpret_cast<intptr_t>(event)));
    });
}

int vx_EnableEvent(uint32_t handle, uint32_t id)
{
    return api::Call(__func__, handle, [=](CDevice &camera) { camera.events.EnableEvent(id, true); });
}

int vx_DisableEvent(uint32_t handle, uint32_t id)
{
    return api::Call(__func__, handle, [=](CDevice &camera) { camera.events.EnableEvent(id, false); });
}
