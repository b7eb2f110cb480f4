// Tone curves: they turn each level of a colour, from 0 to 1, into another.
#pragma once
#include "vexo.h"
#include <array>
#include <cstddef>
#include <memory>

namespace renderer {

struct Curve {
    static constexpr size_t pieces = 64; // of equal width, each a straight line; they need not meet
    using Channel = std::array<double, 2 * pieces>; // start and end of each
    std::array<Channel, 3> channels;                // red, green, blue

    static Curve Preset(uint32_t number);                  // VX_CURVE_...
    static const std::shared_ptr<const Curve> &Straight(); // changes nothing

    // The records of applications and files have half as many pieces. Values that are NaN are refused.
    static Curve FromRecord(const VxCurve &record);
    VxCurve ToRecord() const;

    bool ChannelsEqual() const { return channels[0] == channels[1] && channels[0] == channels[2]; }
    Curve Limited() const; // all levels brought into 0 to 1
    Curve WithGamma(double gamma) const;
    // What a sample becomes. values: how many a sample can have, as 256 for 8 bits.
    int Sample(size_t color, size_t sample, size_t values) const;
    bool operator==(const Curve &) const = default;
};

// What a conversion does to levels: first the curve, then the gamma.
struct Toning {
    std::shared_ptr<const Curve> curve = nullptr; // null: none
    double gamma = 1;
    bool operator==(const Toning &) const = default;
};

} // namespace renderer
