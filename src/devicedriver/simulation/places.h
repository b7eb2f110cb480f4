// Where on the sensor the samples of a picture lie: what the chip reads out, and what the board keeps of it.
#pragma once
#include "devicedriver/simulation/chip.h"
#include "devicedriver/simulation/picture.h"
#include <vector>

namespace simulation {

// Places may lie outside the sensor, as windows may.
struct Places {
    Places() = default;
    Places(const Readout &chip, const Format &format, bool color);

    std::vector<int> columns, rows; // of the first pixel that each one of the picture shows
    int step = 1;                   // to the next of the pixels that are binned with it
    bool straight = false;          // the columns lie side by side
};

} // namespace simulation
