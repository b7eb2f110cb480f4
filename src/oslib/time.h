// Pauses and time measurement of the library. A test can make the pauses that hardware needs take no time.
#pragma once
#include <chrono>
#include <cstdint>

namespace oslib {

using Clock = std::chrono::steady_clock;

// As drivers give times: in 100 ns since 1601, UTC.
uint64_t FileTime(std::chrono::system_clock::time_point time);

// A pause for the hardware's sake.
void Sleep(uint32_t milliseconds);

// Tests: from now on hardware pauses take this part of their time (0: none).
void ScalePauses(double factor);

// A stop-watch that starts when it is made.
class CCounter {
public:
    uint64_t ElapsedMs() const { return Elapsed<std::chrono::milliseconds>(); }
    uint64_t ElapsedUs() const { return Elapsed<std::chrono::microseconds>(); }

private:
    template <class Unit> uint64_t Elapsed() const
    {
        return static_cast<uint64_t>(std::chrono::duration_cast<Unit>(Clock::now() - begin).count());
    }
    const Clock::time_point begin = Clock::now();
};

} // namespace oslib
