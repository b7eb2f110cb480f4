// What differs between sensors is data: one row a model, which its family keeps.
#pragma once
#include "core/errors.h"
#include "core/geometry.h"
#include "devicedriver/memorymap.h"
#include "formats/frametraits.h"
#include "formats/sensors.h"
#include "vexo.h"
#include <algorithm>
#include <bit>
#include <cstdint>
#include <optional>

namespace sensor {

struct Size {
    int width = 0, height = 0;
    bool operator==(const Size &) const = default;
};

constexpr int RoundDown(int value, int step) { return value - value % step; }

// A binning or subsampling mode as applications give it: one bit for a factor in a direction.
struct ModeWord {
    static constexpr uint32_t vertical = 0x1555, horizontal = 0x2AAA;
    uint32_t bits = 0;

    static ModeWord Of(int factorX, int factorY);
    int FactorX() const { return Factor((bits & horizontal) >> 1); } // 1 without one
    int FactorY() const { return Factor(bits & vertical); }
    bool HasOneFactorEach() const // or none: two factors in one direction are no mode
    {
        return std::popcount(bits & vertical) <= 1 && std::popcount(bits & horizontal) <= 1;
    }
    bool operator==(const ModeWord &) const = default;

private:
    static int Factor(uint32_t bit);
};

inline constexpr uint32_t byTwo = VX_HORIZONTAL_2 | VX_VERTICAL_2, byThree = VX_HORIZONTAL_3 | VX_VERTICAL_3,
                          byFour = VX_HORIZONTAL_4 | VX_VERTICAL_4;
inline constexpr uint32_t keepsColors = VX_REDUCTION_KEEPS_COLORS, losesColors = VX_REDUCTION_LOSES_COLORS;

// By how much both modes together reduce an image.
inline Size FactorsOf(ModeWord binning, ModeWord subsampling)
{
    return {binning.FactorX() * subsampling.FactorX(), binning.FactorY() * subsampling.FactorY()};
}

// The same area before such a reduction.
inline Rect Unreduced(const Rect &area, Size by)
{
    return RectOf(area.left * by.width, area.top * by.height, area.Width() * by.width,
                  area.Height() * by.height);
}

// A scaler shrinks the image by any factor, beside binning and subsampling.
struct Scaling {
    uint32_t mode = 0; // VX_SCALER_...
    double factor = 1; // 1 while it is off
    explicit operator bool() const { return mode != 0; }
    bool operator==(const Scaling &) const = default;
};
struct ScalerRules {
    double most, step; // of the factor, which begins at 1
    uint32_t modes = VX_SCALER_ON;
};

// The same part of the scene under other factors.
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
    uint32_t captureModes = 0x333; // all
    double scale = 1;              // by the scaler
    const char *name = nullptr;    // in place of that in the catalogue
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

// For the correction modes 1, 2 and 4.
struct ColorMatrices {
    uint32_t modes; // that the sensor offers
    ColorMatrix records[3];

    // Of the newer sensors the first and the third are the same.
    static constexpr ColorMatrices Of(uint32_t modes, ColorMatrix first, ColorMatrix second = {})
    {
        return {modes, {first, second, first}};
    }
    constexpr Gains FirstGains() const
    {
        const auto &[red, green, blue] = records[0].gains;
        return {0, static_cast<int>(red), static_cast<int>(green), static_cast<int>(blue)};
    }
};

// In pixels of the image.
struct AoiLimits {
    Size least{16, 4}, most = {};
    Size positionStep{4, 2}, sizeStep{4, 2};
    Size first = {}; // column and line, with which the largest area begins
};

// Supply channels of the board, one bit each.
struct Supplies {
    uint8_t on = 7; // at power-up
    // That go off in standby: usually, and on boards with a full-rate link. With none the board is only told
    // of it.
    uint8_t standby = 7, fullRateStandby = standby;
    bool hasStandby = true;
};

// What the board does for a chip before its registers can be reached.
struct PowerUpSteps {
    static constexpr uint16_t fixedMHz = 24;

    uint16_t supplyClock = 0;                 // MHz, that the supplies are told; 0: the pixel clock
    uint16_t firstClock = 0;                  // MHz, with which the board begins; 0: the pixel clock
    bool boardClock = true;                   // it gets the pixel clock with its supplies
    formats::SensorType::Ids fixedClock = {}; // but not these, which have an oscillator of their own
    bool haltsClock = false;                  // then, until it is set up
    enum Reset : uint8_t { afterSupplies, beforeSupplies, never } reset = afterSupplies; // it is held in it

    bool HasFixedClock(uint16_t id) const { return std::ranges::count(fixedClock, id) != 0; }
};

// What applications may do with the black level.
struct BlackLevelKinds {
    bool switches = false; // between the chip's automatic and the offset; else the default stays
    enum Offset : uint8_t { never, always, byHandOnly } offset = always;
    bool endsLive = false;                       // the live picture begins anew with each change
    std::optional<uint8_t> automaticOffset = {}; // that comes with a switch to the automatic
};

// Where a chip puts a pixel, in one direction, with r counted from the begin of the area. Mirrored it lies at
// size - r + mirrored; binned by f, after that, at (r + pre) / f - pre + add.
struct PixelShift {
    int8_t mirrored = 0, pre = 0, add = 0, mirroredAdd = add;
    bool operator==(const PixelShift &) const = default;
};
struct PixelShifts {
    PixelShift x = {}, y = {};
};

// Of the factory's list of hot pixels in a camera's memory.
struct FactoryRules {
    size_t room = devicedriver::PixelsIn(devicedriver::memoryMap.hotPixels);
    int firstColumn = 0; // of the sensor, from which its places count
    bool operator==(const FactoryRules &) const = default;
};

// Where its pixels lie for a list of hot pixels, and who may repair them.
struct HotPixelTraits {
    PixelShifts mono = {}, color = mono, monoOnSmallLogic = mono;
    bool boardRepairsRaw = true;       // a board that takes a list uses it for raw samples, too
    bool refusesOwnCorrection = false; // it has none, like the others, but doesn't pass over the wish
    bool listIsLocked = false;         // that of the factory, but while the chip is held in its reset
};

// What a sensor lets the board add, where the board can do it.
struct BoardPart {
    uint32_t binning = 0, subsampling = 0; // modes
    bool testRanges = false; // of images that the sensor lacks; boards with the newer logic always tell them
};
inline constexpr BoardPart allItCan{~0u, ~0u, true};

// Triggers, flash and PWM. The board has them, but its logic differs with the sensor.
struct LogicTraits {
    uint32_t triggerModes = UINT32_MAX; // that the sensor is offered with, of those of the board
    bool triggeredLive = true;          // live pictures can follow a trigger
    bool synchronousTriggers = false;   // the exposure can follow the trigger input
    bool debounceOnSmallLogic = true;   // the sensor leaves room there to debounce that input
    bool flashLines = true;             // the I/O lines can carry the flash
    bool freeFlashOnLargeLogic = true;  // for frames that come by themselves; small boards always have it
    bool pwmOnSmallLogic = true;        // the sensor leaves room there for the generator
    bool slowPwm = false;               // on boards whose generator follows the sensor
};

// What a single family needs.
struct Oddities {
    formats::SensorType::Ids nameless = {}; // they work, but are no product
    bool bottomUp = false;           // the last line is sent first, and the conversion turns the picture
    uint32_t captureOption = 2;      // the number by which applications switch Prop::CaptureOption on
    bool plainTestImages = false;    // the colour gains are 0 while a test image is shown
    bool testImagesHoldGain = false; // the automatic gain rests while a test image is shown
    // Image formats are listed with the smallest first, and one that is asked for alone has a further capture
    // mode.
    bool ownFormatList = false;
    // Applications are told the steps of the area's size, and how far the area can move; else 0.
    bool tellsSteps = true;
};

// A row names only the columns in which its sensor differs from most. What depends on the settings is no
// column, but a question of Sensor.
struct Model {
    // The chip.
    const formats::SensorType &type;                  // its ids, name and colours
    formats::SensorType::Ids withoutClockSearch = {}; // their fastest pixel clock can't be tried out
    Size size = {type.width, type.height};
    AoiLimits areas = {};      // the largest one follows from the size
    bool globalShutter = true; // always, not as a switch
    uint8_t firstColor = 0;    // in the corner of a colour sensor: 0 red, 1 green, 2 blue

    // Its frames.
    formats::FrameTraits frames = {};
    uint64_t pixelTypes = 0; // format bits of those that it sends beside the board's

    // Power and bus.
    Supplies supplies = {};
    PowerUpSteps start = {};
    bool ownPower = false;                    // its class switches supplies and clock itself
    std::array<uint8_t, 2> i2cAddresses = {}; // of its own, beside those that all cameras keep; 0: none

    // Colours, gains, black level and exposure.
    bool colorHasMaster = true;               // the colour variant has a master gain beside its three
    formats::SensorType::Ids masterOnly = {}; // colour sensors that tell of no other gain
    const ColorMatrices *colors = nullptr;    // of the colour variant
    Gains standardGains = colors ? colors->FirstGains() : Gains(); // a mono one only has the master gain
    BlackLevelKinds blackLevelKinds = {};
    bool automaticBlackLevel = false; // by default the chip finds it
    uint8_t blackLevel = 0;           // by default
    bool adjustsOffset = false;       // vx_AutoOffsetAdjustment is taken
    double exposure = 0;              // ms, by default; 0: as long as the frame allows
    // Those of the library that can work with it; white balance only with the colour variant.
    uint32_t automatics =
        VX_AUTO_CAN_EXPOSURE | VX_AUTO_CAN_GAIN | VX_AUTO_CAN_WHITE_BALANCE | VX_AUTO_CAN_FRAME_RATE;

    // Test images.
    uint32_t testImages = 0; // that the chip makes, one bit each
    // The answer for the range of one that takes no value.
    KEM_RETURN_CODE withoutTestValue = error::notSupportedByCamera;

    // What is done to its pictures.
    bool ownCurve = false;              // it has a table in place of the board's
    bool softwareTones = true;          // the library offers its gamma and its saturation
    bool softwareGamma = softwareTones; // the first alone
    HotPixelTraits hotPixels = {};

    // Modes, areas and image formats.
    BoardPart byBoard = {};
    bool binsBothWays = false;         // by two, whatever binning is asked for
    Size firstArea = size;             // with which it opens
    bool onlyFormats = false;          // there are no other areas, and a new mode keeps the area
    const char *wholeFormat = nullptr; // the name of the whole sensor's format, if it has one of its own
    bool tellsWholeSize = false;       // as the greatest one of its area, also where less fits

    LogicTraits logic = {};
    Oddities oddities = {};
};

// Among the rows of a family, which have theirs as the member `common`. Null: the id is of another family.
auto FindRow(const auto &rows, uint16_t id)
{
    const auto found = std::ranges::find_if(rows, [id](const auto &row) { return row.common.type.Has(id); });
    return found == std::ranges::end(rows) ? nullptr : &*found;
}

} // namespace sensor
