// The registers of the Sony IMX sensors, and what their bits mean: one table a generation. They hold 8 bits;
// longer values have their low byte first. The board times the frames.
#pragma once
#include <array>
#include <cstdint>

namespace chips::imx {

// The areas that the chip reads out: places and sizes in two registers each. Several areas lie in a grid; the
// i-th one gives the grid's i-th column and i-th row.
struct WindowRegisters {
    std::array<uint16_t, 4> at; // x, y, width, height
    uint8_t count = 1, stride = 0;
    uint16_t enable = 0; // two bits for each area, columns and rows; 0: always on
    uint8_t enablesPerRegister = 1, enableStride = 1;
    uint8_t left = 0, top = 0; // of the first pixel, where the chip sends no margin around the picture
    uint8_t extraLines = 0;
    // By how much the area has to be moved when the picture is mirrored left-right or up-down.
    uint8_t mirroredX = 0;
    uint16_t mirroredY = 0;
    bool fromEnd = false; // mirrored up-down, the area's place is that of its end, so its height is added
};

struct TestRegisters {
    uint16_t mode; // bit 0: on; bit 1: the pattern fills the area; from bit 3 on: which pattern
    std::array<uint8_t, 7> patterns = {0x40, 0x18, 0x38, 0x28, 0x20, 0x08, 0x10};
    struct {
        uint16_t address;
        uint8_t highMask; // of the second register
    } values[4];          // two levels, column, line
    uint16_t normal = 0;  // bit 0: no test image; 0: there is no such register
};
inline constexpr int twoLevels = 2; // the pattern whose columns take turns with two levels

struct RegisterPlaces {
    uint16_t identity = 0; // 0: the chip has none
    uint16_t mono = 0;     // bit 0: there are no colours
    uint16_t standby = 0x200;
    uint8_t standbyBits = 1;
    uint16_t divider; // of the lanes' clock; two bits: the binary logarithm
    uint16_t trigger = 0;
    uint16_t reduction = 0;          // bits 0 and 4 subsampling, 1 and 5 binning: vertical and horizontal
    uint16_t mirror = 0;             // bit 0 up-down, bit 1 left-right
    uint16_t shutter, exposure = 0;  // the line at which the exposure begins, and the lines that it takes
    uint8_t linesToExposure = 0;     // between the shutter's line and the exposure; `exposure` counts them
    double exposureOffset = 0.01373; // ms that an exposure is longer than its lines
    uint16_t frameLength = 0, lineLength; // in force only without the board's timers
    uint16_t gain, digitalGain = 0, blackLevel;
    uint8_t gainRegisters = 2, gainStep = 1; // 0.1 dB
    struct {
        uint16_t address = 0; // 0: the boost is a factor like the others
        uint8_t bits = 0;
    } gainBoost = {};
    WindowRegisters window;
    TestRegisters test;
};

// clang-format off
inline constexpr RegisterPlaces firstGeneration{
    .mono = 0x21D, .divider = 0x221, .trigger = 0x213,
    .shutter = 0x29A, .frameLength = 0x217, .lineLength = 0x21A,
    .gain = 0x402, .digitalGain = 0x404, .blackLevel = 0x458,
    .window = {.at = {0x301, 0x303, 0x305, 0x307}, .count = 4, .stride = 9, .enable = 0x300,
               .enableStride = 9},
    .test = {.mode = 0x43D, .values = {{0x447, 0x1F}, {0x449, 0x1F}, {0x43E, 0x0F}, {0x440, 0x0F}}},
};
inline constexpr RegisterPlaces secondGeneration{
    .identity = 0x348, .divider = 0x21B, .trigger = 0x20B, .reduction = 0x20D, .mirror = 0x20E,
    .shutter = 0x28D, .frameLength = 0x210, .lineLength = 0x214,
    .gain = 0x402, .digitalGain = 0x404, .blackLevel = 0x454,
    .window = {.at = {0x510, 0x512, 0x514, 0x516}, .count = 8, .stride = 8, .enable = 0x500,
               .enablesPerRegister = 4, .left = 4},
    .test = {.mode = 0x438, .values = {{0x444, 0x1F}, {0x446, 0x1F}, {0x439, 0x1F}, {0x43C, 0x0F}}},
};
inline constexpr RegisterPlaces imx178{
    .standby = 0x3000, .standbyBits = 7, .divider = 0x3101, .trigger = 0x300C, .mirror = 0x300F,
    .shutter = 0x3034, .exposure = 0x3037, .exposureOffset = 0.005,
    .lineLength = 0x302F, .gain = 0x301F, .blackLevel = 0x3015, .gainBoost = {0x301B, 0x1E},
    .window = {.at = {0x319C, 0x31A0, 0x319E, 0x31A2}, .top = 2, .extraLines = 2,
               .mirroredX = 4, .mirroredY = 2020, .fromEnd = true},
    .test = {.mode = 0x3099, .values = {{0x30A3, 0x1F}, {0x30A5, 0x1F}, {0x309A, 0x0F}, {0x309C, 0x0F}},
             .normal = 0x3018},
};
inline constexpr RegisterPlaces imx290{
    .divider = 0x209, .mirror = 0x207,
    .shutter = 0x220, .exposure = 0x224, .linesToExposure = 1, .exposureOffset = 0.004,
    .frameLength = 0x218, .lineLength = 0x21C,
    .gain = 0x214, .blackLevel = 0x20A, .gainRegisters = 1, .gainStep = 3, .gainBoost = {0x209, 0x10},
    .window = {.at = {0x240, 0x23C, 0x242, 0x23E}, .mirroredY = 1},
    .test = {.mode = 0x28C, .patterns = {0xD0, 0x50, 0xC0, 0xA0, 0x90, 0x10, 0x20},
             .values = {{0x292, 0x0F}, {0x294, 0x0F}, {0x288, 0x0F}, {0x28A, 0x07}}, .normal = 0x20E},
};
// clang-format on

// The board's timers count a frame's lines less one, a line's clocks of 74 MHz less 12, and the lines of the
// exposure and of the rest.
enum Timer : uint8_t { frameTimer, lineTimer, exposureTimer, restTimer };

} // namespace chips::imx
