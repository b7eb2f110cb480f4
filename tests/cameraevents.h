// Events of a camera, or without a handle of the list of cameras, for tests that wait for them.
#pragma once
#include "vexo.h"
#include <gtest/gtest.h>

inline void Watch(uint32_t handle, uint32_t event)
{
    VxEventInit init{event, 0, 0};
    ASSERT_EQ(vx_Event(handle, VX_EVENT_INIT, &init, sizeof init), 0);
    ASSERT_EQ(vx_Event(handle, VX_EVENT_ENABLE, &event, sizeof event), 0);
}

inline int Await(uint32_t handle, uint32_t event, uint32_t milliseconds = 10000)
{
    VxEventWait wait{event, milliseconds, 0, 0};
    return vx_Event(handle, VX_EVENT_WAIT, &wait, sizeof wait);
}
