// What the registers of the T3 timing generator have to hold for a frame. This is pure arithmetic: it keeps
// no state and doesn't reach the camera.
#pragma once
#include "chips/t3.h"
#include "device/sensor/ccd/models.h"
#include "device/sensor/registers.h"

namespace sensor::t3 {

using namespace chips::t3;

// A frame has six regions: a line that fetches the charges from the pixels, the rows above the picture, the
// picture, the rows below it, and two single lines. Then come extra lines. All lines have the same length;
// times count pixel clocks.
struct Frame {
    const Ccd &ccd;
    Rect area;                 // on the sensor
    int rows = 1, columns = 1; // binning: so many become one
    int extraLines = 0;        // at the end, for the frame rate
    int64_t exposure = 0;      // as it is wanted, within its limits
    bool longExposure = false; // the frame grows with it, and has no extra lines

    int Line() const { return ccd.line + (rows - 1) * ccd.transfer; }
    int64_t Shortest() const; // without extra lines and long exposure
    int64_t Length() const;
    int64_t Exposure() const; // as it really is
    int64_t ShortestExposure() const;
    // Without long exposure.
    int64_t LongestExposure() const;
    int64_t LongestFineExposure() const; // up to it the exposure isn't bound to whole lines
};

// Each of these functions adds registers to a batch, in the order in which the chip wants them.
void AppendStart(const Ccd &ccd, RegisterBatch &batch);        // all that never changes
void AppendLayout(const Frame &frame, RegisterBatch &batch);   // what follows from area and binning
void AppendExposure(const Frame &frame, RegisterBatch &batch); // with the length of the frame

} // namespace sensor::t3
