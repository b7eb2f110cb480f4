// The camera as its sensor layer sees it.
#pragma once
#include "device/sensor/origin.h"
#include "device/sensor/sensor.h"
#include "formats/lineorder.h"

namespace sensor {

// What the camera sends from now on.
struct Picture {
    Rect area;   // in pixels of the image, as applications count
    Place place; // in the image memory
    Rect sent;   // the area in pixels of the image that the sensor sends to the board
    ModeWord boardBinning, boardSubsampling;   // the board's part of the modes
    ModeWord sensorBinning, sensorSubsampling; // and the sensor's
    // As they are set, whoever does them.
    ModeWord binning = {};
    uint32_t mirror = 0;
    formats::LineOrder order = {};
    formats::LinePadding padding = {};
    bool operator==(const Picture &) const = default;
};

// What only the camera can do for its sensor layer.
class Owner : public Board {
public:
    using Board::Board;

    // Lays out what holds the images. While frames go on, only their place or their mirroring is another.
    virtual void SetPicture(const Picture &picture) = 0;
    virtual bool TakesPlainTriggers() const = 0; // one frame for each signal, as it comes
    virtual void SetTriggerTimes(const TriggerTimes &) {}
    virtual void EndTriggerDelay() {}             // the sensor takes none at present
    virtual void SetMirror(uint32_t effects) = 0; // that the sensor leaves to the conversion
    virtual void SetTiming(double exposureMs, double framesPerSecond) = 0; // for time-outs
    virtual void SetLeastTimeout(uint32_t /*ms*/) {}                       // with the next timing
    virtual void SetGlobalShutterFlag(bool on) = 0;                        // of the capture configuration
    virtual void SetFlashForGlobalShutter(bool /*on*/) {}
    virtual void SetFlash(const Flash &) {}
    virtual void OnSensorChanged(bool /*anew*/) {} // after each change; anew: it was started again
    // For who repairs hot pixels: where they lie, and by how much noise is amplified.
    virtual void SetOrigin(const Origin &) {}
    virtual void SetGainFactor(uint32_t /*percent*/) {}
};

} // namespace sensor
