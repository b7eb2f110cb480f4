// Areas that take turns: after each frame of the main area the sensor reads up to three others of the same
// size, each for some frames.
#pragma once
#include <array>
#include <bit>
#include <cstdint>

namespace sensor {

struct Turn {
    static constexpr int mostFrames = 256;

    int x = 0, y = 0, frames = 1;
    double exposure = 0; // ms; 0: the longest
    int gain = 0;
    bool detached = false; // it keeps exposure and gain when those of the main area change
    bool placed = false;   // else it lies where the main area does
    bool operator==(const Turn &) const = default;
};

struct Turns {
    static constexpr uint32_t all = 7;

    uint32_t inUse = 0; // one bit each, from the first on without a gap
    std::array<Turn, 3> areas;

    explicit operator bool() const { return inUse != 0; }
    int Count() const { return std::popcount(inUse); }
    bool operator==(const Turns &) const = default;
};

} // namespace sensor
