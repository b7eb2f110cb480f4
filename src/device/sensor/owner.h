// The camera as its sensor layer sees it.
#pragma once
#include "device/sensor/origin.h"
#include "device/sensor/sensor.h"

namespace sensor {

// What only the camera can do for its sensor layer.
class Owner : public Board {
public:
    using Board::Board;

    // Lays out what holds the images. While frames go on, only place and mirroring can have changed.
    virtual void SetPicture(const PictureGeometry &picture) = 0;
    // The mode for the next capture. The one that runs may still have another.
    virtual uint32_t ChosenTriggerMode() const { return TriggerMode(); }
    virtual bool TakesPlainTriggers() const = 0; // one frame for each signal, without debouncing
    virtual void SetTriggerTimes(const TriggerTimes &) {}
    virtual void EndTriggerDelay() {}             // the sensor takes no delay at present
    virtual void SetMirror(uint32_t effects) = 0; // the part of the mirroring that the conversion does
    virtual void SetTiming(double exposureMs, double framesPerSecond) = 0; // for time-outs
    virtual void SetMinTimeout(uint32_t /*ms*/) {}  // in force from the next SetTiming on
    virtual void SetGlobalShutterFlag(bool on) = 0; // of the capture configuration
    virtual void SetFlashForGlobalShutter(bool /*on*/) {}
    virtual void SetFlash(const Flash &) {}
    // After each change. Frames::Move: only the area has moved; restarted: the sensor was started again.
    virtual void OnSensorChanged(Frames, bool /*restarted*/) {}
    // For the repair of hot pixels: where pixels lie in a frame, and by how much noise is amplified.
    virtual void SetOrigin(const Origin &) {}
    virtual void SetGainFactor(uint32_t /*percent*/) {}
};

} // namespace sensor
