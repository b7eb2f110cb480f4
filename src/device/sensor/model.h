// What differs between sensors is data: each model has a row of the type Model, which its family keeps.
#pragma once
#include "core/errors.h"
#include "core/geometry.h"
#include "devicedriver/memorymap.h"
#include "formats/frametraits.h"
#include "formats/picture.h"
#include "formats/sensors.h"
#include "vexo.h"
#include <algorithm>
#include <bit>
#include <cstdint>
#include <optional>

namespace sensor {

using formats::FactorsOf, formats::ModeWord, formats::PictureGeometry, formats::Size, formats::Unreduced;

constexpr int RoundDown(int value, int step) { return value - value % step; }

inline constexpr uint32_t byTwo = VX_HORIZONTAL_2 | VX_VERTICAL_2, byThree = VX_HORIZONTAL_3 | VX_VERTICAL_3,
                          byFour = VX_HORIZONTAL_4 | VX_VERTICAL_4;
inline constexpr uint32_t keepsColors = VX_REDUCTION_KEEPS_COLORS, losesColors = VX_REDUCTION_LOSES_COLORS;

// A scaler shrinks the image by any factor, on top of binning and subsampling.
struct Scaling {
    uint32_t mode = 0; // VX_SCALER_...
    double factor = 1; // 1 while it is off
    explicit operator bool() const { return mode != 0; }
    bool operator==(const Scaling &) const = default;
};
struct ScalerRules {
    double max, step; // of the factor, whose range begins at 1
    uint32_t modes = VX_SCALER_ON;
};

// The area that shows the same part of the scene once the factors have changed.
inline Rect Rescaled(const Rect &area, Size from, Size to)
{
    return RectOf(RoundDown(area.left * from.width / to.width, 2),
                  RoundDown(area.top * from.height / to.height, 2), area.Width() * from.width / to.width,
                  area.Height() * from.height / to.height);
}

// A part of the sensor that applications choose by its number in the catalogue of formats.
struct ImageFormat {
    uint32_t id;
    int x, y;
    uint32_t binning = 0, subsampling = 0;
    uint32_t captureModes = 0x333; // of VxImageFormat: all
    double scale = 1;              // the scaler's factor
    const char *name = nullptr;    // null: as in the catalogue
};

struct Gains {
    int master = 0, red = 0, green = 0, blue = 0; // 0 to 100
    bool operator==(const Gains &) const = default;
};

// A colour correction, with the gains of red, green and blue that belong to it.
struct ColorMatrix {
    double matrix[9];
    uint32_t gains[3];
};
inline constexpr ColorMatrix unitMatrix{{1, 0, 0, 0, 1, 0, 0, 0, 1}, {}};

// The colour corrections of a sensor.
struct ColorMatrices {
    uint32_t modes;                               // on offer, one bit each
    ColorMatrix records[3];                       // for the correction modes 1, 2 and 4
    uint32_t recommended = VX_COLOR_CORRECTION_3; // the mode in which a camera opens

    // Newer sensors have the same matrix for the modes 1 and 4.
    static constexpr ColorMatrices Of(uint32_t modes, ColorMatrix first, ColorMatrix second = {})
    {
        return {modes, {first, second, first}};
    }
    constexpr Gains GainsOf(size_t record) const
    {
        const auto &[red, green, blue] = records[record].gains;
        return {0, static_cast<int>(red), static_cast<int>(green), static_cast<int>(blue)};
    }
};

// Which areas a sensor takes, in pixels of the image.
struct AoiLimits {
    Size min{16, 4}, max = {};
    Size positionStep{4, 2}, sizeStep{4, 2};
    Size first = {}; // column and line at which the largest area begins
};

// The channels by which the board supplies a chip with power, one bit each.
struct Supplies {
    uint8_t on = 7; // which the board switches on at power-up
    // Which it switches off in standby: usually, and on boards with a full-rate link. With 0 it keeps all on,
    // and is only told that standby begins.
    uint8_t standby = 7, fullRateStandby = standby;
    bool hasStandby = true;
};

// What the board does for a chip before its registers can be reached.
struct PowerUpSteps {
    static constexpr uint16_t fixedMHz = 24;

    uint16_t supplyClock = 0;                 // MHz, told with the supplies; 0: the pixel clock
    uint16_t firstClock = 0;                  // MHz, set once they are on; 0: the pixel clock
    bool boardClock = true;                   // false: the board sets no clock during power-up
    formats::SensorType::Ids fixedClock = {}; // sensors with an oscillator of their own
    bool haltsClock = false;                  // the board's clock stands still until the chip is set up
    // When the chip is held in reset.
    enum Reset : uint8_t { afterSupplies, beforeSupplies, never } reset = afterSupplies;

    bool HasFixedClock(uint16_t id) const { return std::ranges::count(fixedClock, id) != 0; }
};

// What applications may do with the black level.
struct BlackLevelKinds {
    bool switches = false; // applications may switch the automatic on and off
    enum Offset : uint8_t { never, always, manualOnly } offset = always; // when they may set the offset
    bool restartsLive = false;                   // each change starts the live picture again
    std::optional<uint8_t> automaticOffset = {}; // the offset that a switch to the automatic sets
};

// Where a chip puts a pixel, in one direction. The pixel lies at r, counted from the start of the area.
// Mirroring takes it to size - r + mirrored; binning by f then takes it from r to (r + pre) / f - pre + add,
// where mirroredAdd stands in place of add in a mirrored picture.
struct PixelShift {
    int8_t mirrored = 0, pre = 0, add = 0, mirroredAdd = add;
    bool operator==(const PixelShift &) const = default;
};
struct PixelShifts {
    PixelShift x = {}, y = {};
};

// How the factory's list of hot pixels lies in a camera's memory.
struct FactoryRules {
    size_t room = devicedriver::PixelsIn(devicedriver::memoryMap.hotPixels);
    int firstColumn = 0; // the list counts columns from this one of the sensor
    bool operator==(const FactoryRules &) const = default;
};

// Where a sensor's pixels lie in a frame, for the lists of hot pixels, and what may repair them.
struct HotPixelTraits {
    PixelShifts mono = {}, color = mono, monoOnSmallLogic = mono;
    bool boardRepairsRaw = true; // a board that takes a list uses it for raw samples, too
    bool byThresholds = false;   // VX_HOTPIXEL_BY_SENSOR is a mode with two thresholds, and no prop
    bool listIsLocked = false;   // the factory's list can only be written while the chip is held in reset
};

// What a sensor lets the board add, where the board can do it.
struct BoardPart {
    uint32_t binning = 0, subsampling = 0; // modes that the board may apply
    // Applications get the value ranges of the board's own test images; with the newer logic they always do.
    bool testRanges = false;
};
inline constexpr BoardPart allItCanDo{~0u, ~0u, true};

// Triggers, flash and PWM. The board has them, but its logic differs with the sensor.
struct LogicTraits {
    uint32_t triggerModes = UINT32_MAX; // which of the board's modes are offered
    bool triggeredLive = true;          // live pictures can follow a trigger
    bool synchronousTriggers = false;   // the exposure can follow the trigger input
    bool debounceOnSmallLogic = true;   // a small logic has room to debounce the trigger input
    bool flashLines = true;             // the I/O lines can carry the flash
    bool freeFlashOnLargeLogic = true;  // a flash without triggers; a small logic always has it
    bool pwmOnSmallLogic = true;        // a small logic has room for the PWM generator
    bool slowPwm = false;               // boards that clock PWM by the sensor have a slower generator
};

// What a single family needs.
struct Quirks {
    formats::SensorType::Ids nameless = {}; // sensors that work, but are no product
    bool bottomUp = false;        // the last line is sent first, and the conversion turns the picture
    uint32_t captureOption = 2;   // the number by which applications switch Prop::CaptureOption on
    bool plainTestImages = false; // the colour gains are 0 while a test image is shown
    // Image formats are listed with the smallest first, and one that is asked for alone has a further capture
    // mode.
    bool ownFormatList = false;
    // Applications are told the steps of the area's size, and how far the area can move; else 0.
    bool reportsSteps = true;
};

// A model's row. It names only the members in which its sensor differs from most others. What depends on the
// settings doesn't stand here: that is a function of Sensor.
struct Model {
    // The chip.
    const formats::SensorType &type;                  // its ids, name and colours
    formats::SensorType::Ids withoutClockSearch = {}; // no search for their fastest pixel clock
    Size size = {type.width, type.height};
    AoiLimits areas = {};      // the largest one follows from the size
    bool globalShutter = true; // without being switched to it
    uint8_t firstColor = 0;    // of the pixel in the corner: 0 red, 1 green, 2 blue

    // Its frames.
    formats::FrameTraits frames = {};
    uint64_t pixelTypes = 0; // format bits of pixel types that it adds to those of the board

    // Power and bus.
    Supplies supplies = {};
    PowerUpSteps start = {};
    bool ownPower = false; // its class switches supplies and clock in PowerUp
    // I2C addresses that only cameras with this sensor keep for themselves; 0: none.
    std::array<uint8_t, 2> i2cAddresses = {};

    // Colours, gains, black level and exposure.
    bool colorHasMaster = true;               // the colour variant has a master gain besides its three
    formats::SensorType::Ids masterOnly = {}; // colour sensors that offer no colour gains
    const ColorMatrices *colors = nullptr;    // of the colour variant
    Gains standardGains = colors ? colors->GainsOf(0) : Gains(); // a mono one only has the master gain
    BlackLevelKinds blackLevelKinds = {};
    bool automaticBlackLevel = false; // by default the chip finds its black level
    uint8_t blackLevel = 0;           // by default
    bool adjustsOffset = false;       // vx_AutoOffsetAdjustment is taken
    double exposure = 0;              // ms, by default; 0: as long as the frame allows
    // The automatics of the library that can work with the sensor; white balance only with a colour variant.
    uint32_t automatics = VX_AUTO_SUPPORTS_EXPOSURE | VX_AUTO_SUPPORTS_GAIN | VX_AUTO_SUPPORTS_WHITE_BALANCE |
                          VX_AUTO_SUPPORTS_FRAME_RATE;

    // Test images.
    uint32_t testImages = 0; // that the chip makes, one bit each
    // The result of asking for the values of a test image that has none.
    KEM_RETURN_CODE withoutTestValue = error::notSupportedByCamera;

    // What is done to its pictures.
    bool ownCurve = false;              // it has a table in place of the board's
    bool softwareTones = true;          // the library offers its gamma and its saturation
    bool softwareGamma = softwareTones; // the library offers its gamma
    HotPixelTraits hotPixels = {};

    // Modes, areas and image formats.
    BoardPart byBoard = {};
    bool binsBothWays = false;         // any binning becomes one by two in both directions
    Size firstArea = size;             // of the area after opening
    bool onlyFormats = false;          // its image formats are its only areas; a new mode keeps the area
    const char *wholeFormat = nullptr; // the name of the whole sensor's format, if it has one of its own
    bool reportsWholeSize = false;     // as the largest area, even where the area can't grow so far

    LogicTraits logic = {};
    Quirks quirks = {};
};

// The row for an id among those of a family, which hold their Model as `common`. Null: the id is of another
// family.
auto FindRow(const auto &rows, uint16_t id)
{
    const auto found = std::ranges::find_if(rows, [id](const auto &row) { return row.common.type.Has(id); });
    return found == std::ranges::end(rows) ? nullptr : &*found;
}

} // namespace sensor
