// The interface of every sensor, old or new. A sensor lives as long as its camera is open. Base bodies answer
// for a sensor that lacks a function. A failure is thrown as an internal code and leaves things as they were.
#pragma once
#include "core/geometry.h"
#include "device/sensor/board.h"
#include "device/sensor/model.h"
#include <array>
#include <memory>
#include <optional>
#include <span>
#include <utility>
#include <vector>

namespace sensor {

struct Range {
    double min = 0, max = 0, step = 0;
};

struct Clocks {
    uint32_t min = 0, max = 0, standard = 0; // MHz
    uint32_t step = 1;                       // 0: only the values of the list
    std::vector<uint32_t> list = {};
    uint32_t Nearest(uint32_t mhz) const; // of those on offer
};

// The modes that the sensor applies itself. Kinds: 1 keeps the colours, 2 does not, 0 none.
struct Reductions {
    uint32_t binning = 0, binningKind = 0;
    uint32_t subsampling = 0, subsamplingKind = 0;
};

// In µs, of a flash while all lines are exposed.
struct Flash {
    int32_t delay = 0;
    uint32_t duration = 0;
    uint32_t offset = 0; // what the sensor needs before the exposure; added to the delay of every flash
};

// Switches and numbers that are set, kept and set again after a restart.
enum class Prop : uint8_t {
    GainBoost,
    HardwareGamma,
    GlobalShutter,
    LongExposure,
    LongExposureRate, // highest frame rate with long exposure; 0: no limit
    Count
};

// Functions that are a family of (number, record) pairs.
enum class Group : uint8_t {
    Feature,
    Focus,
    Zoom,
    Sharpness,
    Saturation,
    ScenePreset,
    FaceDetection,
    ImageStabilization,
};

class AoiList;    // aoilist.h
class Hdr;        // hdr.h
class Automatics; // automatics.h

class Sensor {
public:
    Sensor(const Model &model, uint16_t id, Board &board) : model(model), id(id), board(board) {}
    virtual ~Sensor() = default;
    Sensor(const Sensor &) = delete;

    const Model &Row() const { return model; }
    uint16_t Id() const { return id; }
    formats::ColorKind Colors() const { return model.type.ColorOf(id); }
    bool IsColor() const { return Colors() != formats::ColorKind::Mono; }

    // What the chip does now; its setters keep it, and all timing follows from it. The area is in pixels of
    // the image that the sensor sends, after its own binning and subsampling.
    uint32_t PixelClock() const { return clockMHz; }
    const Rect &Aoi() const { return aoi; }

    // Life. PowerUp leaves the chip running with defaults, whatever state it was in. After it the camera sets
    // again all that was set through this interface, and Restore brings back what only the sensor knows.
    virtual void PowerUp() = 0;
    virtual void Restore() {}
    virtual void PowerDown() {} // for standby; a PowerUp ends it
    virtual uint16_t ChipVersion() { return 0; }

    // Registers that applications may reach, by numbers of their own.
    virtual uint16_t GetExtendedRegister(uint32_t /*number*/) { Fail(error::unspecified); }
    virtual void SetExtendedRegister(uint32_t /*number*/, uint16_t /*value*/) { Fail(error::unspecified); }

    // Picture. A sensor gets its own part of a mode; the camera's board does the rest.
    virtual Reductions SupportedReductions() const { return {}; }
    virtual void SetBinning(ModeWord mode) { binning = mode; }
    virtual void SetSubsampling(ModeWord mode) { subsampling = mode; }
    virtual AoiLimits Limits() const; // in the present modes
    virtual void SetAoi(const Rect &area) = 0;
    virtual uint32_t Mirrors() const { return 0; } // that it makes itself: 0x08 up-down, 0x40 left-right
    virtual void SetMirror(uint32_t /*effects*/) {}
    virtual std::vector<ImageFormat> Formats() const { return {}; }
    // An image is put together from many short readouts of the same few lines.
    virtual bool IsPartialReadout() const { return false; }
    virtual bool TakesLineTriggers() const { return false; } // each can start one of these readouts

    // Time. Setters take the nearest that is possible and return what the sensor really does.
    virtual Clocks PixelClocks() const = 0;
    virtual void SetPixelClock(uint32_t mhz) = 0;
    virtual Range FrameTimes() const = 0; // s
    virtual double DefaultFrameRate() const = 0;
    virtual double FrameRate() = 0;
    virtual double SetFrameRate(double fps) = 0;
    virtual Range Exposures() const = 0;                              // ms
    virtual std::optional<Range> LongExposures() const { return {}; } // ms
    virtual double Exposure() = 0;
    virtual double SetExposure(double ms) = 0; // 0: the longest
    virtual void SetTrigger(bool /*on*/) {}
    virtual Flash GlobalFlash() const { return {}; }

    // Signal.
    Gains StandardGains() const
    {
        return IsColor() ? model.standardGains : Gains{.master = model.standardGains.master};
    }
    virtual void SetGains(const Gains &) {}
    // Of master, red, green and blue, in percent.
    virtual std::array<uint32_t, 4> GainFactors(int /*gain*/) const { return {100, 100, 100, 100}; }
    virtual void SetBlackLevel(bool /*automatic*/, uint8_t /*offset*/) {}
    virtual std::pair<uint32_t, uint32_t> TestImageRange(uint32_t /*image*/) const { return {}; }
    virtual void SetTestImage(uint32_t /*image*/, uint32_t /*value*/) {} // 0: off
    virtual void OnColorMode() {} // the board's colour mode or converter changed
    // Takes away the converters that the sensor can't serve in a colour mode.
    virtual uint32_t Converters(uint32_t /*colorMode*/, uint32_t mask) const { return mask; }

    virtual bool Has(Prop) const { return false; }
    virtual void Set(Prop, double /*value*/) {} // only what it has
    virtual void Command(Group group, uint32_t number, std::span<std::byte> record);

    // Parts that a sensor may have; null without.
    virtual AoiList *GetAoiList() { return nullptr; }
    virtual Hdr *GetHdr() { return nullptr; }
    virtual Automatics *GetAutomatics() { return nullptr; }

protected:
    const Model &model;
    const uint16_t id;
    Board &board;
    uint32_t clockMHz = 0;
    Rect aoi;
    ModeWord binning, subsampling;
};

// Fails with 32 for an id that no family knows.
std::unique_ptr<Sensor> MakeSensor(uint16_t id, Board &board);

} // namespace sensor
