// The driver's time limits: how long one frame and how long a whole request may take.
#pragma once
#include <cstdint>

namespace CapEng {

struct Timeouts {
    uint32_t frame = 0, request = 0; // ms
    bool operator==(const Timeouts &) const = default;
};

struct TimeoutRules {
    double exposure = 0;      // ms
    double frameTime = 0;     // ms
    uint32_t factor = 1;      // for sensors that take longer than their timing says
    uint32_t user = 0;        // ms, with an external trigger; 0: the driver's own limit
    double sequencedTime = 0; // ms, of the slowest frame that the camera's sequencer makes
    uint32_t min = 0;         // ms, for a frame
};

// wait: how long the caller waits, as the capture calls take it: VX_DONT_WAIT, VX_WAIT, or a time in steps of
// 10 ms. driverWait: the driver's own limit for a trigger, ms.
Timeouts ComputeTimeouts(const TimeoutRules &rules, uint32_t triggerCode, uint32_t triggerDelay,
                         uint32_t wait, uint32_t driverWait);

// With an external trigger nobody knows when a frame comes: the user's limit holds, not a computed one.
constexpr bool IsExternalTrigger(uint32_t triggerCode) { return triggerCode & 0x8; }

} // namespace CapEng
