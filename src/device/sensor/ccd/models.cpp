/*
 * Describes CCDs by their line timing and the wiring of their buses, and picks the description
 * that fits a camera. Constant Ccd objects, colour matrices and format lists are joined into one
 * table of rows. RowFor looks up the row by sensor id, copies it, and then adapts the copy to the
 * board and to whether the sensor sees colour. The table itself never changes, so each call starts
 * from the same values. The adaptations find their model by its name, so a renamed row would
 * silently lose them.
 */
#include "device/sensor/ccd/models.h"
#include "devicedriver/boards.h"

namespace sensor::t3 {
namespace {

// What a bus (Ccd::buses) can carry: an output, a gate, the substrate's shutter pulse, or a constant high
// level.
constexpr uint8_t high = 4, sub = 3;
// The low two bits tell the kind and the bits above them the number, so V(0) is 1 and V(3) is 13.
// That keeps V(0) apart from 0, which stands in `buses` where a bus carries none of these signals.
// `high` is 4, with low bits of 0, and so equals no output, gate or shutter.
constexpr uint8_t V(int output) { return static_cast<uint8_t>(1 | output << 2); }
// Works like V with kind 2: Gate(0) is 2 and Gate(5) is 22. The number is an index into `gates` of
// the same Ccd.
constexpr uint8_t Gate(int gate) { return static_cast<uint8_t>(2 | gate << 2); }

// clang-format off
constexpr Ccd icx204{
    .rowsAbove = 8, .rows = 779, .additionalLines = 8, .top = 6, .left = 240,
    .line = 1270, .transfer = 200, .transferOffset = 45, .cdsGain = 1,
    .blanking = {45, 210, 0}, .preblanking = {45, 239, 1}, .clamp = {8, 44},
    .shutter = {105, 153}, .gates = {{{848, 901}}},
    .outputs = {{{1, 45, 100, {{100, 200, 650}, 1300}}, {0, 85, 80, {{80, 0, 0}, 160}},
                 {0, 85, 80, {{80, 0, 0}, 160}}, {1, 105, 80, {{80, 0, 0}, 160}}}},
    .buses = {V(0), V(1), V(2), V(3), 0, 0, Gate(0), Gate(0), 0, 0, 0, sub, 0}};

// Here a bus is held at the constant high level, which no other Ccd in this table needs. RowFor
// replaces `clamp` and `shutter` for the colour sensor, so the values here hold for the monochrome
// one.
constexpr Ccd icx267{
    .rowsAbove = 11, .rows = 1040, .additionalLines = 9, .top = 8, .left = 422,
    .line = 1790, .transfer = 336, .transferOffset = 56, .cdsGain = 1,
    .blanking = {56, 392, 0}, .preblanking = {56, 412, 1}, .clamp = {22, 52},
    .shutter = {105, 153}, .gates = {{{800, 900}}},
    .outputs = {{{1, 56, 168, {{168, 336, 728}, 728}}, {0, 112, 168, {{168, 0, 0}, 336}},
                 {0, 112, 168, {{168, 0, 0}, 336}}, {1, 168, 168, {{168, 0, 0}, 336}}}},
    .buses = {V(0), V(1), V(2), V(3), 0, 0, Gate(0), Gate(0), 0, 0, high, sub, 0},
    .countsSwapped = true};

// All six gates have the same edges, yet each has a bus of its own. The outputs follow a grid of
// 18 clocks: their second numbers are 52, 70, 88 and 106, the third ones 3 or 5 times 18, and
// `transfer` is 8 times 18. A change to one of them has to keep the others in step.
constexpr Ccd icx274{
    .rowsAbove = 11, .rows = 1236, .additionalLines = 38, .top = 18, .left = 302,
    .line = 1920, .transfer = 144, .transferOffset = 52, .cdsGain = 1,
    .blanking = {52, 256, 1}, .preblanking = {52, 284, 1}, .clamp = {17, 49},
    .shutter = {187, 247},
    .gates = {{{1152, 1302}, {1152, 1302}, {1152, 1302}, {1152, 1302}, {1152, 1302}, {1152, 1302}}},
    .outputs = {{{0, 70, 54, {{54, 156, 0}, 156}}, {0, 106, 54, {{54, 0, 0}, 144}},
                 {1, 52, 90, {{90, 144, 0}, 144}}, {1, 88, 90, {{90, 0, 0}, 144}}}},
    .buses = {V(0), V(1), V(2), V(3), 0, Gate(0), Gate(1), Gate(2), Gate(3), Gate(4), Gate(5), sub, 0}};

// Both buses with a gate carry Gate(1), so an edit of the first entry in `gates` alone reaches no
// bus. With three outputs, V(3) must not appear in `buses`.
constexpr Ccd icx414{
    .rowsAbove = 13, .rows = 494, .additionalLines = 24, .top = 6, .left = 129,
    .line = 780, .transfer = 72, .transferOffset = 35, .cdsGain = 1,
    .blanking = {35, 107, 0}, .preblanking = {35, 123, 1}, .clamp = {9, 32},
    .shutter = {72, 95}, .gates = {{{520, 582}, {520, 582}}},
    .outputs = {{{1, 36, 36, {{36, 0, 0}, 72}}, {0, 48, 36, {{36, 0, 0}, 72}},
                 {1, 60, 36, {{608, 0, 0}, 1216}}}},
    .buses = {V(0), V(1), V(2), 0, 0, 0, Gate(1), Gate(1), 0, 0, 0, sub, 0}};

// Three outputs again, now on a grid of 16 clocks: they start at 42, 58 and 74, and `transfer` is
// 6 * 16 = 96.
constexpr Ccd icx415{
    .rowsAbove = 13, .rows = 582, .additionalLines = 24, .top = 2, .left = 168,
    .line = 944, .transfer = 96, .transferOffset = 42, .cdsGain = 1,
    .blanking = {42, 144, 0}, .preblanking = {42, 163, 1}, .clamp = {8, 38},
    .shutter = {99, 122}, .gates = {{{669, 743}}},
    .outputs = {{{1, 42, 48, {{48, 0, 0}, 96}}, {0, 58, 48, {{48, 0, 0}, 96}},
                 {1, 74, 48, {{742, 0, 0}, 1484}}}},
    .buses = {V(0), V(1), V(2), 0, 0, 0, Gate(0), Gate(0), 0, 0, 0, sub, 0}};

// Equals icx414 except for `left` and `clamp`, so a correction to the timing of one probably
// concerns the other.
constexpr Ccd icx424{
    .rowsAbove = 13, .rows = 494, .additionalLines = 24, .top = 6, .left = 127,
    .line = 780, .transfer = 72, .transferOffset = 35, .cdsGain = 1,
    .blanking = {35, 107, 0}, .preblanking = {35, 123, 1}, .clamp = {7, 33},
    .shutter = {72, 95}, .gates = {{{520, 582}, {520, 582}}},
    .outputs = {{{1, 36, 36, {{36, 0, 0}, 72}}, {0, 48, 36, {{36, 0, 0}, 72}},
                 {1, 60, 36, {{608, 0, 0}, 1216}}}},
    .buses = {V(0), V(1), V(2), 0, 0, 0, Gate(1), Gate(1), 0, 0, 0, sub, 0}};

// The only Ccd here with six outputs. Its four gates are each 62 clocks long but begin at
// different times, from 457 to 505, so their entries cannot be exchanged on the buses.
constexpr Ccd icx445{
    .rowsAbove = 10, .rows = 966, .additionalLines = 16, .top = 4, .left = 362,
    .line = 1650, .transfer = 180, .transferOffset = 48, .cdsGain = 2,
    .blanking = {48, 346, 1}, .preblanking = {44, 346, 1}, .clamp = {352, 360},
    .shutter = {51, 93}, .gates = {{{488, 550}, {457, 519}, {505, 567}, {474, 536}}},
    .outputs = {{{0, 150, 54, {{139, 0, 0}, 278}, 281}, {1, 96, 90, {}, 0},
                 {1, 168, 90, {}, 0}, {0, 114, 54, {}, 0},
                 {1, 132, 90, {{175, 0, 0}, 350}, 263}, {1, 132, 90, {{175, 0, 0}, 350}, 263}}},
    .buses = {V(0), V(1), V(2), V(3), V(4), V(5), 0, 0, sub, Gate(0), Gate(1), Gate(2), Gate(3)}};

// The gates come in two pairs of 500 clocks, the second 26 clocks after the first. The buses keep
// the pairs apart: Gate(0) and Gate(1) lie next to each other, Gate(2) and Gate(3) further on.
constexpr Ccd icx655{
    .rowsAbove = 9, .rows = 2058, .additionalLines = 4, .top = 4, .left = 652,
    .line = 3192, .transfer = 600, .transferOffset = 0, .cdsGain = 2,
    .blanking = {0, 615, 1}, .preblanking = {0, 601, 0}, .clamp = {616, 656},
    .shutter = {1, 82}, .gates = {{{1100, 1600}, {1100, 1600}, {1126, 1626}, {1126, 1626}}},
    .outputs = {{{1, 84, 375, {{375, 617, 992}, 8191}}, {0, 159, 225, {{225, 617, 842}, 8191}},
                 {1, 234, 375, {{375, 617, 1617}, 8191}}, {0, 309, 225, {{225, 617, 1467}, 8191}}}},
    .buses = {V(0), V(1), V(2), V(3), Gate(0), Gate(1), 0, 0, 0, Gate(2), Gate(3), sub, 0}};

// One gate serves two buses, so both get the same pulse from 1164 to 1314.
constexpr Ccd icx692{
    .rowsAbove = 10, .rows = 736, .additionalLines = 20, .top = 8, .left = 306,
    .line = 1600, .transfer = 224, .transferOffset = 40, .cdsGain = 1,
    .blanking = {40, 288, 1}, .preblanking = {40, 292, 1}, .clamp = {10, 30},
    .shutter = {53, 99}, .gates = {{{1164, 1314}}},
    .outputs = {{{1, 100, 146, {{1310, 0, 0}, 8191}}, {1, 156, 146, {{1480, 0, 0}, 8191}},
                 {0, 122, 90, {{90, 0, 0}, 8191}}, {0, 190, 90, {{1424, 0, 0}, 8191}}}},
    .buses = {V(0), V(1), V(2), V(3), 0, 0, Gate(0), Gate(0), 0, 0, 0, sub, 0}};

// Each sensor has a single matrix of its own; the unit matrix beside it leaves colours as they
// are.
constexpr ColorMatrices Colors(ColorMatrix usual) { return ColorMatrices::Of(5, usual, unitMatrix); }
// Every group of three coefficients adds up to 1, as in 0.08 - 0.73 + 1.65 for ICX267, so grey
// stays grey. ICX204 and ICX274 share a matrix, as do ICX414 and ICX424, and differ only in the
// triple behind it.
constexpr ColorMatrices
    colors204 = Colors({{1,    0,     0,     -0.25, 1.52, -0.27, 0,    -0.39, 1.39}, {12, 0, 18}}),
    colors267 = Colors({{1.28, -0.28, 0,     -0.18, 1.4,  -0.22, 0.08, -0.73, 1.65}, {11, 0, 14}}),
    colors274 = Colors({{1,    0,     0,     -0.25, 1.52, -0.27, 0,    -0.39, 1.39}, {12, 0, 13}}),
    colors414 = Colors({{1.2,  -0.2,  0,     -0.22, 1.43, -0.21, 0,    -0.5,  1.5},  { 8, 0, 15}}),
    colors415 = Colors({{1.2,  -0.2,  0,     -0.2,  1.42, -0.22, 0,    -0.6,  1.6},  { 8, 0, 16}}),
    colors424 = Colors({{1.2,  -0.2,  0,     -0.22, 1.43, -0.21, 0,    -0.5,  1.5},  { 6, 0, 17}}),
    colors445 = Colors({{1,    0,     0,     -0.32, 1.48, -0.16, 0,    -0.43, 1.43}, { 9, 0, 24}}),
    colors655 = Colors({{1.25, -0.2,  -0.05, -0.2,  1.39, -0.19, 0,    -0.5,  1.5},  {11, 0, 23}}),
    colors692 = Colors({{1.28, -0.28, 0,     -0.23, 1.44, -0.21, 0.08, -0.61, 1.53}, {10, 0, 23}});

// The lists for ICX204, ICX274, ICX415 and the VGA sensors hold the same ids as those in
// icxmodels.cpp, but sorted, so a new id may belong in both places.
constexpr uint8_t formats204[] = {11, 12, 13, 14, 15, 16, 17, 18, 19, 24, 27, 29},
                  formats267[] = {8, 9, 11, 12, 13, 24, 27, 28, 29, 30},
                  formats274[] = {8, 9, 11, 12, 13, 20, 24, 25, 27, 28, 29, 30},
                  formatsVga[] = {13, 14, 15, 16, 17, 18, 19},
                  formats415[] = {13, 14, 15, 16, 17, 18, 19, 24},
                  formats445[] = {8, 9, 11, 12, 13, 14, 15, 16, 17, 18, 19, 24, 27, 29},
                  formats655[] = {5, 6, 7, 8, 9, 11, 12, 13, 20, 24, 25, 26, 27, 28, 29, 30},
                  formats692[] = {9};
// clang-format on

constexpr Model Common(std::string_view name, Size min, double exposure, const ColorMatrices &colors,
                       int8_t binningShift = 0)
{
    // `binningShift` goes only into the hot pixels of monochrome sensors, where it is added to x.
    // ICX445 and ICX655 pass -1, the others leave it at 0.
    return {.type = formats::SensorNamed(name),
            .areas = {.min = min},
            .start = {.firstClock = 10},
            .colors = &colors,
            .automaticBlackLevel = true,
            .adjustsOffset = true,
            .exposure = exposure,
            .testImages =
                VX_TEST_IMAGE_WHITE | VX_TEST_IMAGE_BLACK | VX_TEST_IMAGE_BOARD_2 | VX_TEST_IMAGE_BOARD_3,
            .ownCurve = true,
            .hotPixels = {.mono = {.x = {.add = binningShift}}},
            .byBoard = allItCanDo};
}

// clang-format off
constexpr Row rows[] = {
    {Common("ICX204_T3", {16, 120},    40, colors204),     icx204, {40, 40},     20,   120'000, 180, formats204},
    {Common("ICX267",    {16, 120},    50, colors267),     icx267, {43, 47},     10,   120'000, 130, formats267},
    {Common("ICX274_T3", {16, 240},    15, colors274),     icx274, {42, 56},     50,    12'000, 130, formats274},
    {Common("ICX414_T3", {16, 120},    15, colors414),     icx414, {40, 60},     50,   120'000, 130, formatsVga},
    {Common("ICX415_T3", {16, 120},    30, colors415),     icx415, {41, 58},     30,   120'000, 180, formats415},
    {Common("ICX424_T3", {16, 120},    15, colors424),     icx424, {40, 50},     50,   120'000, 130, formatsVga},
    {Common("ICX445",    {16, 4},      50, colors445, -1), icx445, {41, 46, 65}, 12.5,  30'000, 280, formats445},
    {Common("ICX655",    {16, 240},   300, colors655, -1), icx655, {43, 56, 66},  3,    60'000,   0, formats655, true},
    {Common("ICX692",    {1280, 720},  15, colors692),     icx692, {43, 60},     50,   120'000, 130, formats692},
};
// clang-format on

} // namespace

// Returns nothing for an id that no row has, before the board is looked at. For a known id the
// board must be one of those listed. The caller gets a copy it may change, but the colours in it
// still point at the constants above.
std::optional<Row> RowFor(uint16_t id, uint8_t boardType)
{
    constexpr uint8_t fastNetwork = 0x80, poweredByNetwork = 0x86;
    constexpr uint8_t boards[] = {0x40, 0x41, fastNetwork, 0x81, poweredByNetwork};
    const Row *found = FindRow(rows, id);
    if (!found) return {};
    Row row = *found;
    Model &model = row.common;
    const std::string_view name = model.type.name;
    // Colour and monochrome versions share a row, so only the id tells them apart.
    const bool color = model.type.ColorOf(id) != formats::ColorKind::Mono,
               usb = devicedriver::IsOnUsb(boardType);
    // ICX692 is refused on the board powered by the network, though that board is in the list.
    Require(std::ranges::count(boards, boardType) && !(name == "ICX692" && boardType == poweredByNetwork));

    const auto &clocks = row.highestClocks;
    // USB is tested first, then the fast network; any other board gets the plain network clock.
    row.highestClock = usb ? clocks.usb : boardType == fastNetwork ? clocks.fastNetwork : clocks.network;
    // Adds to the images that Common has set, so white, black and the board's own remain.
    model.testImages |= color ? VX_TEST_IMAGE_COLOR_STRIPES | VX_TEST_IMAGE_MOVING_COLOR_STRIPES
                              : VX_TEST_IMAGE_GRAY_STRIPES | VX_TEST_IMAGE_MOVING_GRAY_STRIPES;
    if (row.hasVoltage) model.i2cAddresses = {voltageDevice};
    // Without a colour pattern to keep in phase, a monochrome area may begin at any pixel. Colour
    // sensors keep the default step.
    if (color)
        model.blackLevelKinds.offset = BlackLevelKinds::never;
    else
        model.areas.positionStep = {1, 1};

    // The comma puts both assignments under the condition. The clamp ends at 32 instead of 52, and
    // the shutter pulse moves from 105 to 244 and lasts 122 clocks instead of 48.
    if (name == "ICX267" && color) row.ccd.clamp = {22, 32}, row.ccd.shutter = {244, 366};
    // Has to follow the choice of the clock above, which would otherwise overwrite it. It applies
    // to every board without USB, the fast network included.
    if (name == "ICX424_T3" && !color && !usb) row.highestClock = 60;
    if (name == "ICX692" && color && !usb) row.frameRate = 20;
    return row;
}

} // namespace sensor::t3
