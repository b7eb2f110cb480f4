// Waits until a chip is ready.
#pragma once
#include "oslib/time.h"

namespace sensor {

// Asks at once, and then again after each pause. False: the chip wasn't ready within the longest time.
bool Await(const auto &isReady, uint32_t pauseMs, uint32_t longestMs = 1000)
{
    for (uint32_t waited = 0; !isReady(); waited += pauseMs) {
        if (waited >= longestMs) return false;
        oslib::Sleep(pauseMs);
    }
    return true;
}

} // namespace sensor
