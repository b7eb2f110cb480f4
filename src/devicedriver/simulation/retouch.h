// What a board does to the samples of its chip: a test image in their place, and its table of curves.
#pragma once
#include "devicedriver/abilityrecords.h"
#include "devicedriver/simulation/picture.h"
#include <array>
#include <optional>

namespace simulation {

struct Retouch {
    static constexpr uint32_t testImage = 0x80000000; // the only one that the board makes
    std::optional<uint32_t> testValue;
    bool tableOn = false;
    alignas(uint32_t) std::array<devicedriver::CurveRecord, 2> table; // its halves

    bool IsIdle() const { return !testValue && !tableOn; }
};

std::unique_ptr<Picture> Retouched(std::unique_ptr<Picture> picture, Camera &camera, const Format &format);

} // namespace simulation
