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

    std::vector<int> columns, rows; // of the first pixel that goes into each sample
    int step = 1;                   // from one pixel to the next that is binned with it
    bool straight = false;          // the columns lie side by side
};

} // namespace simulation
