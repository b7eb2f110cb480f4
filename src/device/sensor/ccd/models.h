// The CCDs behind the T3 timing generator: a row for each chip.
#pragma once
#include "device/sensor/model.h"
#include <span>

namespace sensor::t3 {

// How a chip is read. Places in a line count pixel clocks.
struct Ccd {
    struct Pulse {
        int first = 0, second = 0; // its edges
        bool polarity = false;
    };
    struct Wave {
        int edges[3] = {}, length = 0;
    };
    // One of the vertical outputs, V1 to V6. In each line it moves the rows with one edge. Only in the line
    // that fetches the charges from the pixels it has a wave of its own.
    struct Output {
        bool polarity = false;
        int start = 0, edge = 0;
        Wave fetch = {};
        int fetchStart = start;
    };

    int rowsAbove, rows; // dummy and black rows; rows that see light
    int additionalLines; // at the end of each frame
    int top, left;       // where the image begins: counted in `rows`, and in the clocks of a line
    int line;
    int transfer, transferOffset; // how long moving a row takes, and where in a line it begins
    int cdsGain;
    Pulse blanking, preblanking, clamp;
    Pulse shutter; // empties the pixels
    std::array<Pulse, 6> gates;
    std::array<Output, 6> outputs;
    std::array<uint8_t, 13> buses; // what each bus carries: two bits for its kind, above them its number
    bool countsSwapped = false;    // lines with and without the shutter's pulse have swapped registers
};

struct Row {
    Model common;
    Ccd ccd;
    struct {
        uint32_t usb, network, fastNetwork = network;
    } highestClocks;        // MHz; fastNetwork is board 0x80
    double frameRate;       // by default
    double longestExposure; // ms, with long exposure
    uint32_t minGain;       // the register's value for the gain 0
    std::span<const uint8_t> formats;
    bool hasVoltage = false;   // the library sets the voltage of the substrate
    uint32_t highestClock = 0; // on this camera
};

inline constexpr uint8_t voltageDevice = 15; // on the I2C bus

// A chip's row as it is for one camera. Nothing: the id is of another family. Fails if the chip isn't built
// on that board.
std::optional<Row> RowFor(uint16_t id, uint8_t boardType);

} // namespace sensor::t3
