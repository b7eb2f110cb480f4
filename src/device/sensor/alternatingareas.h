// Areas that take turns: after each frame of the main area the sensor reads up to three others of the same
// size, each for some frames.
#pragma once
#include <array>
#include <bit>
#include <cstdint>
#include <span>

namespace sensor {

struct AlternatingArea {
    static constexpr int maxFrames = 256;

    int x = 0, y = 0, frames = 1;
    double exposure = 0; // ms; 0: the longest
    int gain = 0;
    bool detached = false; // keeps exposure and gain when those of the main area change
    bool placed = false;   // false: the area lies where the main one does
    bool operator==(const AlternatingArea &) const = default;
};

struct AlternatingAreas {
    static constexpr uint32_t all = 7;

    uint32_t inUse = 0; // the areas that take turns, one bit each, from bit 0 on without a gap
    std::array<AlternatingArea, 3> areas;

    explicit operator bool() const { return inUse != 0; }
    int Count() const { return std::popcount(inUse); }
    std::span<const AlternatingArea> InUse() const { return {areas.data(), static_cast<size_t>(Count())}; }
    bool operator==(const AlternatingAreas &) const = default;
};

} // namespace sensor
