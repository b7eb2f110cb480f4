// The tables of the MT9P111: its formats with their timing, and the correction of its lens.
#pragma once
#include "core/geometry.h"
#include "device/sensor/model.h"

namespace sensor::mt9p111 {

inline constexpr uint32_t clocks[] = {9, 18, 30, 35}; // MHz

struct Pace {
    int pll, outputDividers, dividers, encoderDivider; // as their registers hold them
    int lineClocks;
};

struct Format {
    uint32_t id;
    Size size;
    bool binned;
    Size read; // what the scaler gets
    Rect window;
    uint8_t plain[std::size(clocks)], jpeg[std::size(clocks)]; // for each clock a row of `paces`
};

// clang-format off
inline constexpr Pace paces[] = {
    /*  0 */ {0x0321, 0xA3, 0x86C, 1, 35154}, /*  1 */ {0x0321, 0xA1, 0x86C, 1, 20384},
    /*  2 */ {0x0323, 0xD0, 0x846, 1, 21200}, /*  3 */ {0x0323, 0xB0, 0x846, 1, 20384},
    /*  4 */ {0x0321, 0xA3, 0x86C, 1, 22046}, /*  5 */ {0x0323, 0xD0, 0x846, 1, 20384},
    /*  6 */ {0x0321, 0xA3, 0x86C, 1, 20384}, /*  7 */ {0x0324, 0x57, 0x97D, 1,  8698},
    /*  8 */ {0x0324, 0x35, 0x97D, 1,  4356}, /*  9 */ {0x0323, 0xD0, 0x836, 1,  5080},
    /* 10 */ {0x0323, 0xB0, 0x836, 1,  4356}, /* 11 */ {0x0324, 0x57, 0x97D, 1,  8950},
    /* 12 */ {0x0324, 0x57, 0x87A, 1,  8698}, /* 13 */ {0x0324, 0x35, 0x87A, 1,  3948},
    /* 14 */ {0x0323, 0xD0, 0x836, 1,  3919}, /* 15 */ {0x0323, 0xB0, 0x836, 1,  3919},
    /* 16 */ {0x0324, 0x57, 0xB46, 1, 12943}, /* 17 */ {0x0324, 0x35, 0xB46, 1,  5951},
    /* 18 */ {0x0323, 0xD0, 0xC36, 1,  3777}, /* 19 */ {0x0323, 0xB0, 0xC46, 1,  3777},
    /* 20 */ {0x0324, 0x57, 0xB46, 1, 13942}, /* 21 */ {0x0324, 0x35, 0xB46, 1,  7348},
    /* 22 */ {0x0323, 0xD0, 0xC36, 1,  4068}, /* 23 */ {0x0321, 0xA3, 0xECF, 1,  6528},
    /* 24 */ {0x0324, 0xB0, 0x97E, 2,  4052}, /* 25 */ {0x0323, 0x60, 0x846, 2,  3940},
    /* 26 */ {0x0323, 0x50, 0x846, 2,  3940}, /* 27 */ {0x0321, 0xA3, 0x96B, 1,  6528},
    /* 28 */ {0x0324, 0xB0, 0x948, 2,  4052}, /* 29 */ {0x0323, 0x60, 0x836, 2,  3940},
    /* 30 */ {0x0323, 0x50, 0x836, 2,  3940}, /* 31 */ {0x0324, 0xB1, 0xA8F, 2,  4052},
    /* 32 */ {0x0324, 0xB1, 0xB5A, 2,  4052}, /* 33 */ {0x0324, 0xB0, 0x946, 2,  4052},
    /* 34 */ {0x0324, 0xB1, 0x946, 2,  4052}, /* 35 */ {0x0324, 0xB1, 0x96C, 2,  4052},
    /* 36 */ {0x0324, 0xB1, 0x946, 2,  3885}, /* 37 */ {0x0324, 0xB0, 0x946, 2,  3885},
    /* 38 */ {0x0323, 0x60, 0x836, 2,  3777}, /* 39 */ {0x0323, 0x50, 0x836, 2,  3777},
};

inline constexpr Format imageFormats[] = {
    { 4, {2592, 1944}, false, {2600, 1952}, {28,  16, 2627, 1967}, { 0,  1,  2,  3}, {23, 24, 25, 26}},
    { 5, {2048, 1536}, false, {2600, 1952}, {28,  16, 2627, 1967}, { 4,  1,  5,  3}, {27, 28, 29, 30}},
    { 6, {1920, 1080}, false, {2600, 1464}, {28, 260, 2627, 1723}, { 6,  1,  5,  3}, {31, 28, 29, 30}},
    {20, {1600, 1200}, false, {2600, 1952}, {28,  16, 2627, 1967}, { 6,  1,  5,  3}, {35, 33, 29, 30}},
    { 8, {1280,  960}, false, {2600, 1952}, {28,  16, 2627, 1967}, { 7,  8,  9, 10}, {32, 33, 29, 30}},
    { 9, {1280,  720}, false, {2600, 1464}, {28, 260, 2627, 1723}, {11,  8,  9, 10}, {32, 33, 29, 30}},
    {12, { 800,  480}, false, {2600, 1560}, {28, 210, 2627, 1767}, {12, 13, 14, 15}, {34, 33, 29, 30}},
    {32, { 800,  480}, true,  {1304,  780}, {24, 206, 2629, 1769}, {20, 21, 22, 19}, {36, 37, 38, 39}},
    {13, { 640,  480}, false, {2600, 1952}, {28,  16, 2627, 1967}, {12, 13, 14, 15}, {34, 33, 29, 30}},
    {31, { 640,  480}, true,  {1304,  980}, {24,  12, 2629, 1969}, {16, 17, 18, 19}, {36, 37, 38, 39}},
};

// Registers that correct the shading of the lens, with a value for each of the presets 1, 2, 4 and 8. The
// chip has 102 of them; the values of the others aren't known.
inline constexpr struct {
    uint16_t address, values[4];
} lensShading[] = {
    {0x3640, {0x00B0, 0x0150, 0x0130, 0x0130}}, {0x3642, {0x56CC, 0x7D4D, 0x06EE, 0x074E}},
    {0x3680, {0x1E6B, 0x40AB, 0x7AC7, 0xC20A}}, {0x3766, {0xD790, 0x1851, 0x63F3, 0x18F2}},
    {0x3782, {0x0404, 0x0418, 0x0404, 0x03A0}}, {0x3784, {0x04CC, 0x0508, 0x0508, 0x0508}},
};
// clang-format on

// Code for the chip's processor. Only its first and last four words are known.
inline constexpr uint16_t patch[992] = {0xC0F1, 0xC5E1, 0x246A, 0x1280};

} // namespace sensor::mt9p111
