// Finds, by trying, the fastest pixel clock at which a camera loses no frame.
#pragma once
#include <cstdint>

class CDevice;

struct ClockSearch {
    uint32_t measuringTime = 0; // ms for which the clock has to hold
    bool testImage = false;     // in place of the scene
    bool wholeSensor = false;   // in place of the area
    bool byBuffers = false;     // first rule out the clocks at which the camera's buffers fill up
};

struct FastestClock {
    uint32_t mhz;
    double frameRate; // the highest at this clock
};

// Afterwards only the clock differs; after a failure nothing does. A live picture goes on.
FastestClock FindFastestClock(CDevice &camera, const ClockSearch &search);
