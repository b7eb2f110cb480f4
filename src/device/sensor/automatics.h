// Exposure, gain and frame rate that a sensor regulates itself.
#pragma once
#include "core/geometry.h"
#include <cstdint>

namespace sensor {

class Automatics {
public:
    enum Function : uint32_t {
        autoExposure = 0x80,
        autoGain = 0x100,
        autoBoth = 0x200,
        autoFrameRate = 0x400
    };
    enum class Value {
        Reference, // brightness to reach, 0 to 255
        Speed,     // 0 to 100
        Interval,  // frames between two steps
        LongestExposure,
        HighestGain, // 0 to 100
    };
    virtual ~Automatics() = default;
    virtual uint32_t Supported() const = 0; // functions, and further bits for applications
    virtual uint32_t Running() const = 0;
    // What a regulator has reached stays when it is switched off.
    virtual void Switch(Function function, bool on) = 0;
    virtual double Get(Value value) = 0;
    virtual void Set(Value value, double to) = 0;
    virtual int ReachedGain() = 0;                  // 0 to 100
    virtual int Brightness() = 0;                   // as measured
    virtual const Rect &Window() const = 0;         // where it measures, in pixels of the image
    virtual void SetWindow(const Rect &window) = 0; // fails with 32 outside the area of interest
};

} // namespace sensor
