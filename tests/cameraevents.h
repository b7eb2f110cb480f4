// Events of a camera, or without a handle of the list of cameras, for tests that wait for them; and a wait
// for what has no event.
#pragma once
#include "vexo.h"
#include <chrono>
#include <gtest/gtest.h>
#include <thread>

inline void Watch(uint32_t handle, uint32_t event)
{
    VxEventInit init{event, 0, 0};
    ASSERT_EQ(vx_Event(handle, VX_EVENT_INIT, &init, sizeof init), 0);
    ASSERT_EQ(vx_Event(handle, VX_EVENT_ENABLE, &event, sizeof event), 0);
}

inline int Await(uint32_t handle, uint32_t event, uint32_t milliseconds = 60'000)
{
    VxEventWait wait{event, milliseconds, 0, 0};
    return vx_Event(handle, VX_EVENT_WAIT, &wait, sizeof wait);
}

// Whether a condition comes to hold. Its looks are counted, not the time: on a machine that stood still for a
// while, the other threads still have their chance.
template <class Condition> bool Soon(Condition holds)
{
    for (int looks = 0; looks < 6000; looks++, std::this_thread::sleep_for(std::chrono::milliseconds(5)))
        if (holds()) return true;
    return false;
}
