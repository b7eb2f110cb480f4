// All that an application can set of a sensor, as one plain value.
#pragma once
#include "core/geometry.h"
#include "device/sensor/alternatingareas.h"
#include "device/sensor/areagrid.h"
#include "device/sensor/automatics.h"
#include "device/sensor/hdr.h"
#include "device/sensor/model.h"
#include "device/sensor/module.h"
#include "device/sensor/partialreadout.h"
#include <any>
#include <array>
#include <map>
#include <optional>
#include <vector>

namespace sensor {

// Switches and numbers that only some sensors have.
enum class Prop : uint8_t {
    GainBoost,
    HardwareGamma,
    GlobalShutter,
    LongExposure,
    LongExposureRate,   // the highest frame rate with long exposure; 0: no limit
    BitDepth,           // of the samples: VX_BIT_DEPTH_...
    ExtendedClocks,     // pixel clocks besides the usual ones
    FixedFrameLength,   // a frame keeps its lines whatever changes, as far as it can
    GainStage,          // a further gain, in percent above 1
    CaptureOption,      // another way in which the board takes the frames
    LevelTrigger,       // the board starts frames for as long as the trigger input is active
    ShutterOption,      // not 0: the chip's trigger is switched off and on for each new timing
    DualRatio,          // of every other line, in percent of the exposure
    NoiseCorrection,    // the board corrects the noise of the columns
    HotPixelCorrection, // the chip itself corrects hot pixels
    ShutterMode,        // VX_SHUTTER_..., of a sensor with more kinds than one switch can choose
    LogMode,            // VX_LOG_RESPONSE_...; LogValue and LogGain only count with VX_LOG_RESPONSE_MANUAL
    LogValue,
    LogGain,
    LineScan, // every line of the image shows the same line of the sensor, ScannedLine
    ScannedLine,
    WindowMode,    // not 0: the exposure is cut into windows
    RepeatedStart, // a byte for the board's I2C bus
    Count
};

struct TestImage {
    uint32_t image = 0, value = 0; // image 0: off
    bool operator==(const TestImage &) const = default;
};

// One of the windows into which an exposure may be cut: a pause, and then light.
struct ExposureWindow {
    static constexpr size_t maxCount = 64;
    double pause = 0, length = 0; // ms
    bool operator==(const ExposureWindow &) const = default;
};

// What changes in an area.
enum class AreaPart : uint8_t { all, place, size };

// The part of the sensor that was chosen, in its pixels.
struct View {
    double left = 0, top = 0, width = 0, height = 0;
    double scaleX = 0, scaleY = 0; // how many of them made a pixel of the image when its place was chosen
    Rect image;                    // what came of it
    bool operator==(const View &) const = default;
};

// What was asked for, next to what the sensor made of it. While the latter is in force, each change begins
// with the request, so that roundings don't add up. What a limit has cut stays cut.
struct Requested {
    struct Value {
        double asked = 0, got = 0;
        bool kept = false; // the last change didn't replace it
    };
    View view; // for binning, subsampling and the scaler
    Value frameRate, exposure;
    bool triggered = false;
    double untriggered = 0; // ms; what a trigger has cut of the exposure comes back without it; 0: nothing

    // Settings are the same if the same is in force.
    bool operator==(const Requested &) const { return true; }
};

// What automatics measure, each in an area of its own.
enum class Measuring { Brightness, WhiteBalance };

// The settings that mean the same for every sensor, whether chip, board or conversion carries them out. Frame
// rate and exposure are set as requested, and become what the sensor really does.
struct Setup {
    Rect area; // in pixels of the image, after binning, subsampling and the scaler
    PlaceAtAoi placeAtAoi;
    ModeWord binning, subsampling;
    Scaling scaler;
    uint32_t mirror = 0;
    AoiList areas; // while the list is active, `area` has the size of the image that its areas make
    PartialReadout partial;
    AlternatingAreas alternating;
    std::array<std::optional<Rect>, 2> measuring; // for each Measuring a part of `area`; nothing: all of it

    uint32_t clockMHz = 0;              // pixel clock; 0: the standard one
    double frameRate = 0, exposure = 0; // frames a second; ms, 0: as long as possible
    Requested requested;
    bool triggered = false;
    std::vector<ExposureWindow> windows; // for Prop::WindowMode 1

    Gains gains;
    std::optional<Gains> gainsBeforeTestImage;
    bool automaticBlackLevel = false;
    uint8_t blackLevel = 0;
    TestImage test;
    HdrSettings hdr;
    AutomaticSettings automatics;
    ModuleSettings module;

    std::array<double, static_cast<size_t>(Prop::Count)> props{};
    std::map<uint32_t, std::vector<std::byte>> boardAbilities; // records that the board keeps, by ability

    // What is set during a test image outlasts it.
    void ChangeGains(const Gains &next)
    {
        if (gainsBeforeTestImage)
            for (const auto gain : {&Gains::master, &Gains::red, &Gains::green, &Gains::blue})
                if (next.*gain != gains.*gain) (*gainsBeforeTestImage).*gain = next.*gain;
        gains = next;
    }

    double &operator[](Prop prop) { return props[static_cast<size_t>(prop)]; }
    double operator[](Prop prop) const { return props[static_cast<size_t>(prop)]; }
    bool operator==(const Setup &) const = default;
};

// What only one family knows of its settings. All others can keep it, compare it and give it back.
class FamilySettings {
public:
    FamilySettings() = default;
    template <class Own> static FamilySettings Of(Own own)
    {
        FamilySettings kept;
        kept.value = std::move(own);
        kept.same = [](const FamilySettings &a, const FamilySettings &b) {
            return b.As<Own>() && *a.As<Own>() == *b.As<Own>();
        };
        return kept;
    }
    // Null: they are another family's.
    template <class Own> const Own *As() const { return std::any_cast<Own>(&value); }
    bool operator==(const FamilySettings &other) const { return same ? same(*this, other) : !other.same; }

private:
    std::any value;
    bool (*same)(const FamilySettings &, const FamilySettings &) = nullptr;
};

struct Settings : Setup {
    FamilySettings family;
    bool operator==(const Settings &) const = default;
};

} // namespace sensor
