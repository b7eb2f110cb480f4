// Where the pixels of a frame come from on the sensor. With this a pixel of the sensor can be found in the
// frame.
#pragma once
#include "device/sensor/areagrid.h"

namespace sensor {

struct Origin {
    // What happens to columns (x) and lines (y) between sensor and frame, in this order.
    struct Axis {
        AreaGrid::Strips strips; // columns or lines that are read out, in pixels of the sensor
        bool repeats = false;    // the strips are read again and again, until the frame is full
        bool mirrored = false;   // by the sensor; what the conversion mirrors doesn't count
        int binning = 1, boardBinning = 1, subsampling = 1;
        PixelShift shift;
        bool skipsPairs = false; // subsampling skips pairs, even without colours
        double scale = 1;        // by a scaler
        bool operator==(const Axis &) const = default;
    } x, y;
    Size size;              // of the frame
    bool testImage = false; // in place of the pixels; hot ones are looked for again after it
    bool bayer = false, binningKeepsColors = false;
    size_t boardRepairs = 0; // how many hot pixels the board can repair by itself
    FactoryRules factory = {};
    bool operator==(const Origin &) const = default;
};

} // namespace sensor
