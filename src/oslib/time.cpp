#include "oslib/time.h"
#include <atomic>
#include <thread>

namespace oslib {
namespace {
std::atomic<double> pauseFactor = 1;
}

uint64_t FileTime(std::chrono::system_clock::time_point time)
{
    constexpr int64_t at1970 = 116'444'736'000'000'000;
    return static_cast<uint64_t>(at1970 + time.time_since_epoch() / std::chrono::nanoseconds(100));
}

void ScalePauses(double factor) { pauseFactor = factor; }

void Sleep(uint32_t milliseconds)
{
    std::this_thread::sleep_for(std::chrono::duration<double, std::milli>(milliseconds * pauseFactor));
}

} // namespace oslib
