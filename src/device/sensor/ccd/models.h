// The CCDs behind the T3 timing generator: one row a chip.
#pragma once
#include "device/sensor/model.h"
#include <span>
#include <string>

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
    // One of V1 to V6. It moves each row with one edge, but in the line that fetches them from the pixels.
    struct Output {
        bool polarity = false;
        int start = 0, edge = 0;
        Wave fetch = {};
        int fetchStart = start;
    };

    int rowsAbove, rows; // dummy and black ones; those that see light
    int additionalLines; // at the end of each frame
    int top, left;       // where the image begins: in those rows, and in a line
    int line;
    int transfer, transferOffset; // how long it takes to move a row, and where that begins
    int cdsGain;
    Pulse blanking, preblanking, clamp;
    Pulse shutter; // it empties the pixels
    std::array<Pulse, 6> gates;
    std::array<Output, 6> outputs;
    std::array<uint8_t, 13> buses; // what each carries: a kind in two bits, and above them which one of it
    bool countsSwapped = false;    // the lines with and without the shutter
};

struct Row {
    Model common;
    Ccd ccd;
    struct {
        uint32_t usb, network, fastNetwork = network;
    } highestClocks;        // MHz; the last on board 0x80
    double frameRate;       // by default
    double longestExposure; // ms
    uint32_t leastGain;     // in the register
    std::span<const uint8_t> formats;
    bool hasVoltage = false;   // of its substrate, which the library sets
    uint32_t highestClock = 0; // on this camera
};

inline constexpr uint8_t voltageDevice = 15; // on the I2C bus

// As it is for one camera. Nothing if there is no such chip; fails if it isn't built on that board.
std::optional<Row> RowFor(uint16_t id, uint8_t boardType);

std::string SourceOf(const Ccd &ccd); // as it could stand in the table

} // namespace sensor::t3
