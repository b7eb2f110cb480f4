// The T3 timing generator: its registers, and what they hold for a frame. All is arithmetic; nothing here
// keeps a state or reaches the camera.
#pragma once
#include "device/sensor/ccd/models.h"
#include "device/sensor/registers.h"

namespace sensor::t3 {

enum Address : uint16_t {
    frontEnd = 0x000,
    analogGain = 0x005,
    clampLevel = 0x006,
    coreRuns = 0x014,
    updates = 0x017,
    outputPower = 0x040,
    outputFormat = 0x041,
    pixelPath = 0x470,
    redAndGreen = 0x471,
    blueGain = 0x472,
    curves = 0x600,
    status = 0xC00,
    mode = 0xC01,
    version = 0xC08,
    sleepStatus = 0xD00,
    clockMode = 0xD01,
};

// A frame has six regions: the line that fetches the rows, those above the picture, the picture, those below
// it, and two more lines. Further lines follow. All lines have the same length; times count pixel clocks.
struct Frame {
    const Ccd &ccd;
    Rect area;                 // on the sensor
    int rows = 1, columns = 1; // that become one
    int extraLines = 0;        // behind the picture, for the frame rate
    int64_t exposure = 0;      // as wanted, within its limits
    bool longExposure = false; // the frame grows with it, and has no extra lines

    int Line() const { return ccd.line + (rows - 1) * ccd.transfer; }
    int64_t Shortest() const; // without extra lines and long exposure
    int64_t Length() const;
    int64_t Exposure() const; // that comes of the wish
    int64_t ShortestExposure() const;
    int64_t LongestExposure() const; // these two without long exposure
    int64_t LongestFineExposure() const;
};

// In the order in which they are written.
void DescribeStart(const Ccd &ccd, RegisterBatch &batch);        // all that never changes
void DescribeLayout(const Frame &frame, RegisterBatch &batch);   // what follows from area and binning
void DescribeExposure(const Frame &frame, RegisterBatch &batch); // and the frame's length

} // namespace sensor::t3
