// Partial readout: the sensor reads the same few lines again and again, and the board puts one tall image
// together from these readouts. Half of the lines may come from a second place on the sensor.
#pragma once
#include "vexo.h"
#include <algorithm>
#include <vector>

namespace sensor {

class Board;

struct PartialReadout {
    // Modes above `freeRunning` wait for a trigger. Those from 3 on take it from an I/O line: 3 and 4 from
    // the first, 5 and 6 from the second.
    enum : uint32_t { off, freeRunning, triggered, firstByLine, lastMode = 6 };

    uint32_t mode = off;
    int lines = 2;             // of one readout
    int first = 0, second = 0; // where they begin; second 0: there is only one place

    explicit operator bool() const { return mode != off; }
    bool operator==(const PartialReadout &) const = default;

    uint32_t ModeBit() const { return mode ? 1u << std::min(mode - 1, 2u) : 0; } // of the masks below
    bool IsTriggered() const { return mode >= triggered; }
    uint32_t IoLine() const { return mode < firstByLine ? 0 : (mode - 1) / 2; }     // from 1; 0: none
    uint32_t IoLines() const { return mode <= lastMode ? 1u << IoLine() >> 1 : 0; } // as a mask
    int LinesAtEachPlace() const { return second ? lines / 2 : lines; }
    int Readouts(int imageHeight) const { return mode ? std::max(imageHeight / lines, 1) : 1; }
};

// What a sensor allows at present. The functions that set something give the readout that comes of it, or
// fail.
struct PartialReadoutRules {
    // One bit each: mode 1, mode 2, and those that take a line.
    enum : uint32_t { lineModes = 4, allModes = 7 };

    uint32_t modes = allModes; // those that nothing in the sensor excludes
    int sensorHeight = 0, imageHeight = 0;
    int leastLines = 2; // that the chip reads at one place; the board cuts fewer out of them
    int step = 2;       // of lines and places
    bool color = false;
    bool secondPlace = false;
    int mostLines = std::min(sensorHeight - 1, imageHeight);
    bool endsAfresh = false; // with the whole sensor as area, and its own defaults
    bool startsWithLongestExposure = false;
    bool takesMirror = false; // it can be switched on meanwhile
    bool tellsHeight = false; // that the image may have meanwhile, as that of the sensor
    int startHeight = 0;      // that the image gets when a mode is switched on; 0: it keeps its own

    bool Fits(const PartialReadout &readout) const; // of one that was made elsewhere
    PartialReadout SetMode(PartialReadout readout, uint32_t mode) const;
    std::vector<uint32_t> LineCounts(const PartialReadout &readout) const;
    PartialReadout SetLines(PartialReadout readout, int lines) const;
    VxIntegerRange FirstRange(const PartialReadout &readout) const;
    PartialReadout SetFirst(PartialReadout readout, int line) const;
    VxIntegerRange SecondRange(const PartialReadout &readout) const; // all 0: there can be none
    PartialReadout SetSecond(PartialReadout readout, int line) const;
};

// The modes that a sensor has on a board with what triggers its frames, VX_TRIGGER_...; a camera that has
// none without a trigger has no partial readout at all.
uint32_t PartialReadoutModes(uint8_t boardType, uint16_t sensorId, uint32_t trigger);
// Tells the board how to make an image.
void WritePartialReadout(const Board &board, const PartialReadout &readout, int imageHeight);

} // namespace sensor
