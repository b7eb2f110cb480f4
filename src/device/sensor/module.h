// A camera module makes the picture itself: it has a lens, a zoom, a white balance and an encoder of its own.
// All modules share the settings for these, and the commands that set them (modulecommands.cpp).
#pragma once
#include "device/sensor/model.h"
#include "device/sensor/wiring.h"
#include <array>
#include <functional>
#include <vector>

namespace sensor {

// Where the focus is measured, in 255ths of the picture.
struct FocusWindow {
    static constexpr int whole = 255;
    int x = 0, y = 0, width = whole, height = whole;
    bool operator==(const FocusWindow &) const = default;
};

struct ModuleSettings {
    using Balance = std::array<double, 2>; // red and blue
    // Five rows of five zones. Each zone has a weight of two bits, from bit 0 on.
    using Zones = std::array<uint32_t, 5>;
    static constexpr double maxCompensation = 2; // up or down

    // The picture.
    double zoom = 1;
    int sharpness = 0, saturation = 0, jpegQuality = 0;
    uint32_t effect = 0; // VX_EFFECT_...

    // White balance.
    uint32_t preset = 0; // a correction for a kind of light; one bit
    uint32_t lamp = 1;   // the kind of light to balance for; 1: the module finds it
    bool balancesItself = true;
    Balance balance = {}; // without balancesItself

    // Focus.
    bool focusesItself = true;
    int lensPosition = 0; // without focusesItself, and where a single search has ended
    FocusWindow window = {};
    Zones zones = {};        // of the window
    bool freeWindow = false; // applications set the window freely; else they choose windowPreset
    uint32_t windowPreset = 0;

    // Exposure and gain.
    bool backlight = false;                // the automatics make up for light from behind
    std::array<uint32_t, 2> metering = {}; // how they weigh the picture, for exposure and for gain
    uint32_t lastMetering = 0;             // the one of `metering` that was set last: it is in force for both
    uint32_t automaticMode = 0;            // of VX_AUTO_SET_SENSOR_MODE; 0: the module has none
    double compensation = 0;               // of the automatics, in doublings of the light
    bool noiseReduction = false;
    int digitalGain = 0; // in 128ths, while the exposure is manual

    // Of modules that take stills.
    uint32_t scene = 0;                               // of vx_ScenePreset; 0: the module has none
    bool stabilizes = false;                          // makes up for a shaking hand
    bool moviePipeline = false, outputSwitch = false; // of vx_DeviceFeature
    struct FaceSearch {
        bool on = false, held = false, anyPosture = false, leadsFocus = false, leadsExposure = false;
        uint32_t angle = 0, max = 0, size = 0;
        bool operator==(const FaceSearch &) const = default;
    } faces = {};
    bool operator==(const ModuleSettings &) const = default;
};

struct Scale {
    int min = 0, max = 0;
    bool Has(double value) const { return value >= min && value <= max; }
};

// What a module offers of the settings above.
struct ModuleRow {
    Scale sharpness, saturation, jpegQuality, lensPosition;
    std::array<Scale, 2> balance;
    double zoomStep;
    uint32_t focusFunctions; // VX_FOCUS_SUPPORTS_...
    uint32_t lastEffect, presets;
    ModuleSettings standard; // zones, noiseReduction and digitalGain are 0 where the module lacks them
    int minWindow = 0;       // the least width and height of the focus window
    bool keepsZoom = false;  // with a new area; else that ends the zoom
    bool takesMetering = false;
    std::array<uint32_t, 2> meterings = {}; // on offer, one bit each
    // On offer, one bit each. With more than one lamp, `balance` is an offset to the balance of the lamp.
    uint32_t automaticModes = 0, lamps = 1;

    void Check(const ModuleSettings &settings) const; // for the family's Derive
};

// What only the module itself knows or can do.
class Module {
public:
    explicit Module(const ModuleRow &offers) : offers(offers) {}
    virtual ~Module() = default;

    virtual double MaxZoom() const = 0; // at present
    virtual ModuleSettings::Balance ReachedBalance() = 0;
    virtual void LoadRegisters(std::span<const Register> registers) = 0; // past all settings
    // Lets the next change write the preset over what LoadRegisters has written.
    virtual void DropLoadedRegisters() {}

    virtual int LensPosition() const = 0; // any thread
    virtual void SearchOnce() = 0;
    // Ends the search that runs, if any, and returns the place where the lens is to rest. The next change
    // takes the lens there.
    virtual int EndSearch() = 0;
    virtual uint32_t FocusState() const = 0; // VX_FOCUS_FOUND and the like

    // A module that takes stills makes a triggered frame only when it is told to. LeaveStill is called before
    // such a frame is requested from the driver, TakeStill afterwards.
    virtual void LeaveStill() {}
    virtual void TakeStill() {}
    virtual uint32_t MinTimeout() const { return 0; } // ms, for a frame

    const ModuleRow &offers;
};

// Bits of ImageFormat::captureModes.
inline constexpr uint32_t forLive = 0x03, forStills = 0x10;

// The row of a module's table of formats for an area. Where the table has a size twice, the second row is for
// binning; for sizes that it has only once, binning changes nothing.
template <class Format, size_t count>
const Format &FormatOf(const Format (&formats)[count], const Rect &area, ModeWord binning)
{
    const Format *found = nullptr;
    for (const Format &format : formats)
        if (area == RectOf(0, 0, format.size.width, format.size.height) && (!found || binning.bits))
            found = &format;
    Require(found, error::invalidImageSize);
    return *found;
}

// The rows of a module's table of formats, as applications are offered them.
std::vector<ImageFormat> ListFormats(const auto &formats, auto isBinned)
{
    std::vector<ImageFormat> all;
    for (const auto &format : formats)
        all.push_back({format.id, 0, 0, std::invoke(isBinned, format) ? byTwo : 0, 0, forLive});
    return all;
}

} // namespace sensor
