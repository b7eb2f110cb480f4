#include "oslib/time.h"
#include <atomic>
#include <thread>

namespace oslib {
namespace {
std::atomic<double> pauseFactor = 1;
}

void ScalePauses(double factor) { pauseFactor = factor; }

void Sleep(uint32_t milliseconds)
{
    std::this_thread::sleep_for(std::chrono::duration<double, std::milli>(milliseconds * pauseFactor));
}

} // namespace oslib
