// Exposure, gain and frame rate that a sensor regulates itself.
#pragma once
#include "vexo.h"
#include <cstdint>

namespace sensor {

struct AutomaticSettings {
    uint32_t running = 0; // Automatics::Function, one bit each
    int reference = 0, speed = 0, interval = 0, highestGain = 0;
    double longestExposure = 0; // ms; 0: as the frame allows
    bool operator==(const AutomaticSettings &) const = default;
};

class Automatics {
public:
    enum Function : uint32_t {
        autoExposure = VX_AUTO_SENSOR_SUPPORTS_EXPOSURE,
        autoGain = VX_AUTO_SENSOR_SUPPORTS_GAIN,
        autoBoth = VX_AUTO_SENSOR_SUPPORTS_EXPOSURE_AND_GAIN,
        autoFrameRate = VX_AUTO_SENSOR_SUPPORTS_FRAME_RATE
    };
    static constexpr uint32_t allFunctions = autoExposure | autoGain | autoBoth | autoFrameRate;
    enum class Value {
        Reference, // brightness to reach, 0 to 255
        Speed,     // 0 to 100
        Interval,  // frames between two steps
        LongestExposure,
        HighestGain, // 0 to 100
    };
    static constexpr int minInterval = 1, maxInterval = 15;

    virtual ~Automatics() = default;
    virtual uint32_t Supported() const = 0;                                   // VX_AUTO_SENSOR_SUPPORTS_...
    virtual uint32_t Functions() const { return Supported() & allFunctions; } // that Switch takes
    // When a function is switched off, the value that it has reached becomes the setting.
    virtual void Switch(Function function, bool on) = 0;
    virtual double Get(Value value) = 0;
    virtual void Set(Value value, double to) = 0;
    virtual int ReachedGain() = 0; // 0 to 100
    virtual int Brightness() = 0;  // as measured
};

} // namespace sensor
