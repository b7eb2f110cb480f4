/*
 * Holds one constant row for each known board type and looks rows up by that type. KindOfBoard
 * takes the first match, so a second row for the same type would have no effect there. A flag that
 * a row leaves out keeps its default from BoardKind, and a row without ofSubType5 uses its own
 * productLine for it.
 */
#include "devicedriver/boards.h"
#include <algorithm>
#include <iterator>

namespace devicedriver {
namespace {

// clang-format off
constexpr BoardKind boards[] = {
    {.type = 0x40, .productLine = "QJ", .ofSubType5 = "XQ", .padsAlternating = true},
    {.type = 0x41, .productLine = "PB"},
    {.type = 0x42, .productLine = "", .repeatedStart = true},

    {.type = 0x60, .productLine = "QJ", .lvds = true, .largeLogic = true, .persistentMemory = true},
    {.type = 0x62, .productLine = "ZN", .lvds = true, .smallLogic = true, .persistentMemory = true,
     .startsFast = true},
    {.type = 0x64, .productLine = "RJ", .lvds = true, .memorySwitch = true, .startsSlow = true},
    {.type = 0x65, .productLine = "VJ", .persistentMemory = true, .memorySwitch = true, .startsFast = true},

    {.type = 0x80, .productLine = "JW", .numbersTestImages = true, .threeCurves = true},
    {.type = 0x81, .productLine = "QJ", .ofSubType5 = "XQ", .lines = false, .reportsDuration = true},
    {.type = 0x82, .productLine = "ZN", .reportsDuration = true},
    {.type = 0x84, .productLine = "RJ", .lvds = true, .lines = false, .sensorClocksPwm = true,
     .flashLeads = true, .reportsDuration = true, .startsSlow = true},
    {.type = 0x86, .productLine = "QJ PoE", .ofSubType5 = "XQ PoE", .sixLines = true, .reportsDuration = true},
    {.type = 0x87, .productLine = "ZNHU", .reportsDuration = true},
    {.type = 0x88, .productLine = "YM", .reportsDuration = true, .twinSensors = true},
    {.type = 0x8A, .productLine = "BX", .lvds = true, .newerNetwork = true, .sixLines = true},
    {.type = 0x8B, .productLine = "QJ", .lvds = true, .newerNetwork = true},
    {.type = 0x8C, .productLine = "RJ", .lvds = true, .newerNetwork = true, .startsSlow = true},
};
// clang-format on

} // namespace

bool IsBoard(uint8_t type) { return std::ranges::count(boards, type, &BoardKind::type) != 0; }

// Gives a copy for an unknown type too, so the result doesn't show whether there was a row;
// IsBoard does.
BoardKind KindOfBoard(uint8_t type)
{
    const auto row = std::ranges::find(boards, type, &BoardKind::type);
    // Without a row the type is kept and the interface chooses the product line: 0x83 is not below
    // 0x80 and gets "JW", 0x50 gets an empty one.
    return row != std::end(boards) ? *row : BoardKind{type, IsOnUsb(type) ? "" : "JW"};
}

} // namespace devicedriver
