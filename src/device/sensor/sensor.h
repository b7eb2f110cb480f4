// The interface of every sensor, old or new. The base bodies answer for a sensor that lacks a feature, from
// its model's row where there is something to tell. Every failure is thrown as an internal code.
#pragma once
#include "device/sensor/board.h"
#include "device/sensor/model.h"
#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace sensor {

// The state that every timing depends on; SensorCore keeps it.
struct Timing {
    uint32_t clockMHz = 0;
    Rect aoi; // in sensor pixels
    bool globalShutter = false;
};

struct Range {
    double min = 0, max = 0, step = 0;
};

struct AoiLimits {
    Size least, most;
    int positionStepX = 4, positionStepY = 2, sizeStepX = 4, sizeStepY = 2;
    int leastX = 0, leastY = 0, mostX = 0, mostY = 0;
};

struct Clocks {
    uint32_t min, max, standard, step; // MHz; step 0: only those of the list
    std::vector<uint32_t> list;
};

struct Gains {
    int master = 0, red = 0, green = 0, blue = 0; // 0 to 100
};

struct Description {
    std::string name;
    uint8_t colorKind = 1; // 1 mono, 2 Bayer, 4 colour made in the module
    Size size{};
    bool masterGain = false, colorGains = false, globalShutter = false;
    uint16_t pixelSize = 0;    // 1/100 µm
    uint8_t firstColor = 0xFF; // 0 red, 1 green, 2 blue, 0xFF none
    uint16_t chipVersion = 0;
    uint32_t captureWords[3] = {0, 0, 1024}; // extra columns, extra lines, buffer parameter
    std::vector<uint8_t> refusedI2cAddresses;
    uint64_t pixelTypes = 0; // format bits that the sensor adds to the board's
};

using Matrix = std::array<double, 9>;

struct Flash {
    uint32_t delay = 0, duration = 0, offset = 0; // µs
};

// Settings that are one number.
enum class Prop {
    GainBoost,
    HardwareGamma,
    SoftwareGamma,
    GlobalShutter,
    ShutterMode,
    Hdr,
    PixelCorrection,
    LongExposure,
    AutoSupport,
    AutoState,
    AutoReference,
    AutoLimitA,
    AutoLimitB,
    Photometry,
    ExposureCompensation,
    BacklightCompensation,
    AutoValueA,
    WhiteBalanceType,
    ColorTemperature,
};

// Settings that are a family of (command, record) pairs.
enum class Group {
    Focus,
    Zoom,
    FaceDetection,
    ImageStabilization,
    ScenePreset,
    Sharpness,
    Saturation,
    Auto,
    Feature,
    ImageFormat,
};

class Sensor {
public:
    Sensor(Board &board, uint16_t id) : board(board), id(id) {}
    virtual ~Sensor() = default;

    // Life.
    virtual void Reset() {}
    virtual void PowerUp(bool again) = 0;
    virtual void SetStandby(bool) {}
    virtual void Shutdown() {}
    virtual Description Describe() const = 0;

    // Picture.
    virtual AoiLimits Limits(ModeWord binning, ModeWord subsampling) const = 0;
    virtual void SetAoi(const Rect &sensorPixels, bool moveOnly) = 0;
    virtual void SetBinning(ModeWord) {}
    virtual void SetSubsampling(ModeWord) {}
    virtual void SetMirror(uint32_t /*effects*/)
    {
        Fail(error::notSupported);
    } // 0x08 up-down, 0x40 left-right

    // Time. Every setter returns what the sensor really does.
    virtual Clocks PixelClocks() const = 0;
    virtual void SetPixelClock(uint32_t mhz, bool force) = 0;
    virtual Range Exposures(const Timing &) const = 0;  // ms
    virtual Range FrameTimes(const Timing &) const = 0; // s
    virtual double GetExposure(const Timing &) const = 0;
    virtual double SetExposure(double ms, const Timing &) = 0;
    virtual double GetFrameRate(const Timing &) const = 0;
    virtual double SetFrameRate(double fps, const Timing &) = 0;
    virtual double DefaultExposure() const = 0;
    virtual double DefaultFrameRate() const = 0;
    virtual void SetTrigger(uint32_t /*mode*/) {}
    virtual Flash GetFlash() const { return {}; }

    // Signal.
    virtual Gains DefaultGains() const { return {}; }
    virtual void SetGains(const Gains &, const Timing &) {}
    virtual uint32_t GainFactor(int /*channel*/, int /*gain*/) const { return 100; } // percent
    virtual void SetBlackLevel(uint32_t /*mode*/, uint32_t /*offset*/, const Timing &) {}
    virtual void SetTestImage(uint32_t /*image*/, int32_t /*value*/) {}
    virtual const Matrix *ColorMatrices() const { return nullptr; } // three

    // All scalar settings, and all command groups.
    virtual double Get(Prop) const;
    virtual void Set(Prop, double value);
    virtual void Command(Group, uint32_t number, std::span<std::byte> record);

protected:
    Board &board;
    const uint16_t id;
    bool IsColor() const { return id > 12 ? id & 1 : !(id & 1); }
};

} // namespace sensor
