// What the registers of the T3 timing generator hold for a frame. All is arithmetic; nothing here keeps a
// state or reaches the camera.
#pragma once
#include "chips/t3.h"
#include "device/sensor/ccd/models.h"
#include "device/sensor/registers.h"

namespace sensor::t3 {

using namespace chips::t3;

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
