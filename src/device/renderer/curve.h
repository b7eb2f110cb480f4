// Tone curves: what level of a colour becomes what, both from 0 to 1.
#pragma once
#include "vexo.h"
#include <array>
#include <cstddef>
#include <memory>

namespace renderer {

struct Curve {
    static constexpr size_t pieces = 64;            // straight ones of equal width; they need not meet
    using Channel = std::array<double, 2 * pieces>; // start and end of each
    std::array<Channel, 3> channels;                // red, green, blue

    static Curve Preset(uint32_t number);                  // VX_CURVE_...
    static const std::shared_ptr<const Curve> &Straight(); // changes nothing

    // Applications and files have half as many pieces. What is not a number is refused.
    static Curve FromRecord(const VxCurve &record);
    VxCurve ToRecord() const;

    bool ChannelsEqual() const { return channels[0] == channels[1] && channels[0] == channels[2]; }
    Curve Limited() const; // to 0 to 1
    Curve WithGamma(double gamma) const;
    // What becomes of a sample, where there are so many values of them.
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
