// Partial readout: the sensor reads the same few lines again and again, and the board puts one tall image
// together from these readouts. Half of the lines may come from a second place on the sensor.
#pragma once
#include "vexo.h"
#include <algorithm>
#include <vector>

namespace sensor {

class Board;

struct PartialReadout {
    // In modes above `freeRunning` each readout waits for a trigger. From mode 3 on the trigger comes from an
    // I/O line: in 3 and 4 from the first one, in 5 and 6 from the second.
    enum : uint32_t { off, freeRunning, triggered, firstByLine, lastMode = 6 };

    uint32_t mode = off;
    int lines = 2;             // of one readout
    int first = 0, second = 0; // lines of the sensor at which a readout begins; second 0: at one place only

    explicit operator bool() const { return mode != off; }
    bool operator==(const PartialReadout &) const = default;

    // In PartialReadoutRules::modes.
    uint32_t ModeBit() const { return mode ? 1u << std::min(mode - 1, 2u) : 0; }
    bool IsTriggered() const { return mode >= triggered; }
    uint32_t IoLine() const { return mode < firstByLine ? 0 : (mode - 1) / 2; }     // from 1; 0: none
    uint32_t IoLines() const { return mode <= lastMode ? 1u << IoLine() >> 1 : 0; } // as a mask
    int LinesAtEachPlace() const { return second ? lines / 2 : lines; }
    int Readouts(int imageHeight) const { return mode ? std::max(imageHeight / lines, 1) : 1; }
};

// What a sensor allows at present. Each Set function returns the readout as it is after the change, or fails.
struct PartialReadoutRules {
    // Bit 0: mode 1; bit 1: mode 2; bit 2: all modes that take their trigger from an I/O line.
    enum : uint32_t { lineModes = 4, allModes = 7 };

    uint32_t modes = allModes; // that are possible with the present settings
    int sensorHeight = 0, imageHeight = 0;
    int minLines = 2; // that the chip can read at one place; for fewer the board drops some of them
    int step = 2;     // of the number of lines, and of their places
    bool color = false;
    bool secondPlace = false;
    int maxLines = std::min(sensorHeight - 1, imageHeight);
    // Switching it off sets the default area and the defaults of partial readout.
    bool endsWithDefaults = false;
    bool startsWithLongestExposure = false;
    bool placedBefore = false;  // the place can be set before a mode is on
    bool takesMirror = true;    // mirroring can be switched on meanwhile
    bool reportsHeight = false; // `VxSensorInfo` names the image's greatest height, not the sensor's
    int startHeight = 0;        // the image's height when a mode is switched on; 0: it stays

    bool Fits(const PartialReadout &readout) const; // for one that the functions below haven't made
    PartialReadout SetMode(PartialReadout readout, uint32_t mode) const;
    std::vector<uint32_t> LineCounts(const PartialReadout &readout) const;
    PartialReadout SetLines(PartialReadout readout, int lines) const;
    VxIntegerRange FirstRange(const PartialReadout &readout) const;
    PartialReadout SetFirst(PartialReadout readout, int line) const;
    VxIntegerRange SecondRange(const PartialReadout &readout) const; // all 0: there can be none
    PartialReadout SetSecond(PartialReadout readout, int line) const;
};

// The modes that a sensor has on a type of board, with what triggers its frames (VX_TRIGGER_...). A camera
// without a mode for VX_TRIGGER_OFF has no partial readout at all.
uint32_t PartialReadoutModes(uint8_t boardType, uint16_t sensorId, uint32_t trigger);
// Tells the board how to make an image of the readouts.
void WritePartialReadout(const Board &board, const PartialReadout &readout, int imageHeight);

} // namespace sensor
