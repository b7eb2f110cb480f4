// Where the pixels of a frame come from on the sensor: all that has to be known to find one of them again.
#pragma once
#include "device/sensor/areagrid.h"

namespace sensor {

struct Origin {
    // The steps from the sensor to the frame, in their order.
    struct Axis {
        AreaGrid::Strips strips; // that are read out, in pixels of the sensor
        bool repeats = false;    // again and again, until the frame is full
        bool mirrored = false;   // by the sensor; the conversion mirrors later
        int binning = 1, boardBinning = 1, subsampling = 1;
        PixelShift shift;
        bool skipsPairs = false; // also without colours
        double scale = 1;        // by a scaler
        bool operator==(const Axis &) const = default;
    } x, y;
    Size size; // of the frame
    bool bayer = false, binningKeepsColors = false;
    size_t boardRepairs = 0; // so many hot pixels at most, if it gets their list
    FactoryRules factory = {};
    bool operator==(const Origin &) const = default;
};

} // namespace sensor
