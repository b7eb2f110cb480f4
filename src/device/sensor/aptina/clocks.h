// The pixel clocks of the Aptina 1590. All that its PLL and its link need follows from four numbers.
#pragma once
#include <cstdint>
#include <vector>

namespace sensor::aptina {

struct Clock {
    uint32_t mhz = 0;
    uint8_t bits = 0, lanes = 4;
    uint8_t rate = 1; // class of the clock: 1, 2 or 4

    uint16_t Input() const { return bits == 12 ? 24 : 20; }  // MHz, from the board
    uint32_t Link() const { return mhz * bits / lanes / 2; } // MHz; a lane has two bits in each cycle
    double OfLane() const { return double(mhz) / lanes; }    // samples that a lane carries in a µs
    bool operator==(const Clock &) const = default;
};

// Bits that decide which clocks are on offer on LVDS lanes. Service tools write them in place of a register.
enum ClockOption : uint8_t { aboveLowest = 1, fewLanes = 2, noFastestTwelveBits = 4 };

// The pixel clocks for each kind of link, in ascending order.
std::vector<Clock> LvdsClocks(uint8_t bits, uint8_t options, uint8_t highestRate);
std::vector<Clock> MipiClocks(uint8_t bits);

} // namespace sensor::aptina
