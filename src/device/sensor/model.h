// What differs between sensors is data: one row a family, one short row an id.
#pragma once
#include "core/geometry.h"
#include <cstdint>

namespace sensor {

struct Size {
    int width, height;
};

// A binning or subsampling mode as applications give it: one bit for each factor and direction.
struct ModeWord {
    static constexpr uint32_t vertical = 0x1555, horizontal = 0x2AAA;
    uint32_t bits = 0;
    int FactorX() const; // 1 without one
    int FactorY() const;
    bool operator==(const ModeWord &) const = default;
};

} // namespace sensor
