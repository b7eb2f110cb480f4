#include "device/capture/timeouts.h"
#include "vexo.h"
#include <algorithm>
#include <cmath>

namespace CapEng {

namespace {

constexpr double minMs = 40;

// A frame's exposure and read-out, after two or three earlier frames that may still be under way.
uint32_t FrameTimeout(const TimeoutRules &rules, uint32_t triggerCode, uint32_t triggerDelay)
{
    const double frameTime = std::max(rules.frameTime, rules.sequencedTime);
    const double longest = std::max(1.1 * rules.exposure, frameTime);
    const double frames = triggerCode ? 3 : 2;
    const double delay = triggerCode ? triggerDelay / 1000.0 : 0;
    const double time = std::max(longest + frames * frameTime + delay, minMs) + 0.5;
    return static_cast<uint32_t>(std::min(std::floor(std::min(time, 4e9)) * rules.factor, 4e9));
}

} // namespace

Timeouts ComputeTimeouts(const TimeoutRules &rules, uint32_t triggerCode, uint32_t triggerDelay,
                         uint32_t wait, uint32_t driverWait)
{
    const bool limited = wait > VX_WAIT;
    const uint32_t waitMs = limited ? std::max<uint32_t>(10 * wait, minMs) : 0;
    if (IsExternalTrigger(triggerCode)) {
        const uint32_t user = std::max<uint32_t>(rules.user ? rules.user : driverWait, minMs);
        return {user, limited ? waitMs : user};
    }
    const uint32_t frame = std::max(FrameTimeout(rules, triggerCode, triggerDelay), rules.min);
    return {frame, limited ? waitMs : frame};
}

} // namespace CapEng
