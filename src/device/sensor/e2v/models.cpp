// The rows of the two e2v sensors, and the registers of their analogue part in each mode.
#include "device/sensor/e2v/e2v.h"

namespace sensor {

using namespace e2v;

namespace {

// The register has two offsets: the upper byte for the automatic black level, the lower one for setting it by
// hand.
uint32_t WithOffset(uint32_t offsets, const E2vSensor &chip, int offset)
{
    // Here 128 stands for no offset, and lower values give a negative byte: 120 becomes -8, or
    // 0xF8 in the upper byte. By hand the byte is inverted instead: 116 is 0x74 and becomes 0x8B
    // in the lower one. Either way the other byte keeps the value of the mode.
    if (chip.Current().automaticBlackLevel) return (offsets & 0xFF) | ((offset - 128) & 0xFF) << 8;
    return (offsets & 0xFF00) | (~offset & 0xFF);
}

// ---- EV76C560

// Modes share registers: each has one of three sets of values.
enum Body { a, b, c };

// clang-format off
constexpr struct {
    // The enumerators of Body are the indices into `values`, so their order and that of the
    // columns must agree. With body b, for example, 0x4A gets 0x8EAF.
    uint16_t address, values[3];
} bodies[] = {
    {0x4A, {0x6026, 0x8EAF, 0x17AF}}, {0x4C, {0x0A1E, 0x0A1E, 0x0101}}, {0x4D, {0x2039, 0x016F, 0x0101}},
    {0x4E, {0x4B5F, 0x798D, 0x0216}}, {0x4F, {0x2024, 0x555A, 0x0101}}, {0x50, {0x0A1E, 0x0A0A, 0x0101}},
    {0x51, {0x0207, 0x0207, 0x0101}}, {0x52, {0x014D, 0x017B, 0x0104}}, {0x53, {0x053F, 0x053E, 0x053E}},
    {0x55, {0x053D, 0x053C, 0x053C}}, {0x56, {0x4059, 0x3F59, 0x3F59}}, {0x57, {0x4044, 0x3F44, 0x3F44}},
    {0x58, {0x053D, 0x053C, 0x053C}}, {0x5A, {0x073E, 0x073D, 0x073D}}, {0x5B, {0x053F, 0x053E, 0x053E}},
    {0x64, {0x0101, 0x011B, 0x011B}}};

// The modes of the shutter, each in three forms: normal, fast and fastest. Where a form has no value for the
// registers 0x48 and 0x69, these have the one that they had after the reset.
constexpr uint32_t none = UINT32_MAX, lineScan = 0;
constexpr struct Mode {
    // The key by which ModeOf finds the row; line scan has 0, which is no shutter bit.
    uint32_t shutter;
    Body body;
    uint32_t bias;
    struct {
        // r48 and r69 come as a pair: Group560 tests r48 alone and then writes both, so a form
        // must give both or neither.
        uint32_t offsets, r41, r45, r48 = none, r69 = none;
    } forms[3];
} modes[] = {
    {VX_SHUTTER_GLOBAL, b, 0x300,
     {{0xF800, 0x971F, 0xA7A5}, {0xF48B, 0x9715, 0xA7A7, 0x7E55, 0x506F}, {0xF48B, 0x933F, 0xA7A7, 0x7E55, 0x506F}}},
    {VX_SHUTTER_GLOBAL_ALTERNATIVE, c, 0x200,
     {{0xF400, 0x9715, 0xA7A5}, {0xF48B, 0x9715, 0xA7A5, 0x7E55, 0x506F}, {0xF48B, 0x933F, 0xA4A4, 0x7E55, 0x506F}}},
    {VX_SHUTTER_ROLLING, a, 0x300,
     {{0x0000, 0x9703, 0xA7B5}, {0x007F, 0x9700, 0xA7B5, 0x7E55, 0x546F}, {0x007F, 0x9704, 0xA7B7, 0x0000, 0x4D6F}}},
    {VX_SHUTTER_GLOBAL_RESET, a, 0x300,
     {{0x0000, 0x9703, 0xA7B5}, {0x007F, 0x9706, 0xA7B5},                 {0x007F, 0x9704, 0xA7B7}}},
    {lineScan, a, 0x300,
     {{0x0018, 0x9703, 0xA7A5}, {0x007F, 0x9700, 0xA7B5, 0x7E55, 0x546F}, {0x007F, 0x9704, 0xA7B7, 0x0000, 0x4D6F}}}};
// clang-format on

const Mode &ModeOf(const E2vSensor &chip)
{
    // The result of the search isn't tested, so each shutter mode that Row560 offers must have a
    // row in `modes`. Line scan takes precedence over whatever shutter is set.
    return *std::ranges::find(modes, chip.Is(Prop::LineScan) ? lineScan : chip.Shutter(), &Mode::shutter);
}

uint32_t Reset560(const E2vSensor &chip)
{
    // Without extended clocks this relies on the reset values having been read: at() throws if the
    // register isn't among them.
    return chip.Is(Prop::ExtendedClocks) ? pixelResetAtStart : chip.AfterReset().at(pixelReset);
}

uint32_t Offsets560(const E2vSensor &chip, int offset)
{
    const Mode &mode = ModeOf(chip);
    const bool fast = chip.Is(Prop::ExtendedClocks), plain = mode.shutter == VX_SHUTTER_GLOBAL && !fast;
    // Infrared chips leave here, before the shift by 4 below. With the automatic black level, 116
    // gives -12 and so exactly 0xF400.
    if (plain && chip.IsInfrared()) return WithOffset(0xF400, chip, offset);
    // The standard level of 116 becomes 120 and so gives 0xF800, the value in the table. The cap
    // keeps the difference to 128 within a signed byte: 255 gives 0x7F, where 259 would give 0x83,
    // a negative offset.
    if (plain && chip.Current().automaticBlackLevel) offset = std::min(offset + 4, 255);
    // The index is 0 or 1, even at the fastest pace. Forms 1 and 2 therefore need equal offsets,
    // as they have now; changing those of form 2 alone would have no effect.
    return WithOffset(mode.forms[fast].offsets, chip, offset);
}

E2vGroup Group560(const E2vSensor &chip)
{
    const bool fast = chip.Is(Prop::ExtendedClocks), infrared = chip.IsInfrared();
    const Mode &mode = ModeOf(chip);
    // Two flags add up to the index: 0 normal, 1 fast, 2 fastest. This works because the fastest
    // pace implies extended clocks.
    const auto &form = mode.forms[fast + chip.IsFastest()];
    // Bit 0x40 is set in normal operation and cleared while the chip makes one of the model's test
    // images, so 0x39 holds 0x1F5A or 0x1F1A.
    const uint32_t testBit = chip.Current().test.image & chip.GetModel().testImages ? 0 : 0x40;

    // Starts from the values after the reset, so registers not named below keep them. Later
    // assignments win, which makes the order matter: common values, body, form, then the special
    // cases.
    E2vGroup group = chip.AfterReset();
    group.Set({{0x39, (infrared ? 0x141A : 0x1F1A) | testBit},
               {0x3A, 0x80C0},
               {0x41, form.r41},
               {0x44, 0x5C00},
               {0x45, form.r45},
               {logBias, mode.bias},
               {logTiming, 0x13},
               {0x7A, 4}});
    for (const auto &[address, values] : bodies) group[address] = values[mode.body];
    // Without values of its own, the form leaves 0x48 and 0x69 as they were copied from the reset
    // values.
    if (form.r48 != none) group.Set({{0x48, form.r48}, {0x69, form.r69}});
    if (fast) {
        // Replaces the 0x80C0 set above for every mode.
        group.Set({{0x3A, 0x80AF}, {pixelOptions, 0x1E1E}});
    } else if (mode.shutter == VX_SHUTTER_GLOBAL) {
        // These corrections are for the normal pace with the plain global shutter. The one for
        // twins comes last, so an infrared twin ends up with 0xA5A5 in 0x45.
        if (infrared) group.Set({{0x41, 0x9715}, {0x45, 0xA4A5}});
        if (chip.IsTwin()) group[0x45] = 0xA5A5;
    }
    return group;
}

// With a global shutter the code is 0 above 50 ms, 2 below 0.1 ms and 1 between. Otherwise it is 0
// above 10 ms and 1 up to there, never 2.
uint32_t Log560(double ms, bool global) { return ms > (global ? 50 : 10) ? 0 : global && ms < 0.1 ? 2 : 1; }

// ---- EV76C570

bool ReadsGlobally(const E2vSensor &chip) { return chip.IsShutterGlobal() && !chip.Is(Prop::LineScan); }

uint32_t Reset570(const E2vSensor &chip)
{
    // Exposure windows ask for the global value even with a rolling shutter.
    return ReadsGlobally(chip) || chip.HasWindows() ? 0x8874 : 0x8D74;
}

uint32_t Offsets570(const E2vSensor &chip, int offset)
{
    // These values fill the lower byte only; set by hand, the upper byte is thus 0. 0xA5 and 0x7B
    // are the inverted standard levels of the global and rolling shutter, 90 and 132, so a level
    // set by hand to its standard gives the same byte again.
    return WithOffset(ReadsGlobally(chip) ? 0xA5 : chip.Is(Prop::LineScan) ? 0x18 : 0x7B, chip, offset);
}

E2vGroup Group570(const E2vSensor &chip)
{
    const bool global = ReadsGlobally(chip);
    // Starts empty, unlike the group of the EV76C560, so the registers that have to be written
    // must all be named here.
    E2vGroup group;
    // clang-format off
    group.Set({
        {0x3A, 0x80AF}, {0x3F, 0x0E1E}, {0x44, 0x5C00}, {0x47, 0x03CF}, {0x48, 0xFFFD}, {0x4A, 0xBAC8},
        {0x4B, 0x0127}, {0x4C, 0x0B1E}, {0x4D, 0x161C}, {0x4E, 0xB0B9}, {0x4F, 0x0124}, {0x51, 0x300C},
        {0x52, 0x8383}, {0x53, 0x053D}, {0x54, 0x6F8C}, {0x55, 0x053C}, {0x56, 0x3F44}, {0x57, 0x3F4E},
        {0x58, 0x053C}, {0x59, 0x708B}, {0x5A, 0x0760}, {0x5B, 0x053D}, {0x5C, 0x6F8C}, {0x5E, 0x5257},
        {0x67, 0x4452}, {0x68, 0x0541}, {0x69, 0x5471}, {0x6A, 0x0941}, {0x6B, 0x5470}, {0x6C, 0x0871},
        {0x6E, 0x0941}, {0x6F, 0x0745}, {0x70, 0x0541}, {0x71, 0x5471}, {0x73, 0x5053}, {0x7A, 0x308A},
        {0x7B, 0x0101}});
    if (global)
        group.Set({{0x39, 0x145A}, {0x41, 0x7B30}, {0x45, 0xA7A5}, {0x46, 0x4300}, {0x6D, 0x516A}});
    else
        group.Set({{0x39, 0x1838}, {0x41, 0xB315}, {0x45, 0xA681}, {0x46, 0x4222}, {0x6D, 0x4C5C}});
    // Has to follow the choice of the shutter, as it overrides it: with a rolling shutter 0x46
    // changes from 0x4222 to the global 0x4300.
    if (chip.HasWindows())
        group.Set({{0x46, 0x4300}, {0x47, 0x076F}, {0x48, 0xEFED}, {0x4E, 0}});
    // clang-format on
    if (chip.AnalogOption() == true) group.Set({{0x41, global ? 0x7B20 : group[0x41]}, {0x51, 0x308C}});
    // An empty option equals neither true nor false, so the chip keeps the values above until an
    // application chooses. Testing with `!` would mix up "off" and "not chosen". The mask clears
    // bits 3, 11 and 12.
    if (chip.AnalogOption() == false) group[pixelOptions] &= 0xE7F7;
    return group;
}

uint32_t Log570(double ms, bool)
{
    constexpr double steps[] = {500, 400, 300, 200, 150, 100, 1};
    // The code is the number of steps that the exposure doesn't exceed: 0 above 500 ms, 3 at 250
    // ms (500, 400 and 300) and 7 up to 1 ms. The shutter plays no part; the parameter is there to
    // match byExposure.
    return static_cast<uint32_t>(std::ranges::count_if(steps, [=](double step) { return ms <= step; }));
}

// ---- The rows

// clang-format off
constexpr ColorMatrices colors560 = ColorMatrices::Of(0x105,
    {{1.15, -0.15, 0, -0.3, 1.42, -0.12, 0, -0.8, 1.8}, {12, 0, 18}}, unitMatrix);
// Each three of the nine factors add up to 1, as 0.05 - 1.21 + 2.16 does. Keep this when changing
// them, or grey takes on a tint.
constexpr ColorMatrices colors570 = ColorMatrices::Of(0x105,
    {{1.3, -0.3, 0, -0.32, 1.53, -0.21, 0.05, -1.21, 2.16}, {11, 0, 14}}, unitMatrix);

// Takes the scale before the binning, the reverse of their order in ImageFormat, so arguments
// can't be moved unchanged between a call of this and a plain row.
constexpr ImageFormat Scaled(uint32_t id, int x, int y, double scale, uint32_t binning = 0)
{
    return {.id = id, .x = x, .y = y, .binning = binning, .scale = scale};
}
constexpr ImageFormat formats560[] = {
    {25, 0, 0}, {8, 0, 32}, {9, 0, 152}, Scaled(27, 0, 24, 1.25), Scaled(11, 32, 168, 1.25), Scaled(29, 26, 40, 1.5),
    Scaled(12, 26, 100, 1.5), Scaled(24, 8, 26, 1.625), {13, 0, 16, 3}, {14, 0, 76, 3}, Scaled(15, 12, 50, 1.5, 3),
    Scaled(16, 6, 2, 1.75, 3), Scaled(17, 88, 10, 1.375, 3), Scaled(18, 0, 8, 2, 3), Scaled(19, 92, 10, 1.5, 3)};
// The scales go up to 5 and must stay within the model's maxScale, 8 here and 4 for the EV76C560.
constexpr ImageFormat formats570[] = {
    {20, 0, 0}, {25, 160, 88}, Scaled(8, 0, 0, 1.25), Scaled(9, 0, 120, 1.25), Scaled(27, 20, 16, 1.5),
    Scaled(29, 0, 0, 2), Scaled(13, 0, 0, 2.5), Scaled(18, 0, 0, 5)};

// Counted from 0, standardGain of each row, 3 here and 1 below, is the entry {false, 0}. Inserting
// a gain before it means changing that number, too.
constexpr E2vModel::LogGain gains560[] = {{true, 0x100, 0x40}, {true, 0}, {true, 0x100}, {false, 0}, {false, 0x100}};
constexpr E2vModel::LogGain gains570[] = {{true, 0x100}, {false, 0}, {false, 0x100}};
// clang-format on

constexpr Model Common(std::string_view name, const ColorMatrices &colors)
{
    return {.type = formats::SensorNamed(name),
            .areas = {.positionStep = {2, 2}},
            .frames = {.extraColumns = 2, .timeoutFactor = 2},
            .supplies = {.standby = 0},
            .colors = &colors,
            .automaticBlackLevel = true,
            .testImages = VX_TEST_IMAGE_WHITE | VX_TEST_IMAGE_SENSOR_1 | VX_TEST_IMAGE_SENSOR_2 |
                          VX_TEST_IMAGE_SENSOR_3,
            .hotPixels = {.mono = {{-7, 1, 3}, {-5}}, .color = {{-8, -1, 2}, {-6}}},
            .binsBothWays = true};
}

constexpr E2vModel Row560()
{
    // Much of this is positional, so the order of members in E2vModel matters. A short list in
    // maxClocks fills up from its first number: {43, 85} for twins means 43 MHz plain, 85 binned
    // and again 43 for a partial readout. In `log`, the offset 2 turns the range -2 to 12 into 0
    // to 14 on the chip.
    E2vModel row{.common = Common("EV76C560", colors560),
                 .formats = formats560,
                 .maxScale = 4,
                 .normal = {114, mhz114, 0xD05A, 9, 0x8000, 1.02, 512 / 57000.0},
                 .fast = {120, mhz120, 0xFF5A, 5, fastReadout, 1, 0.009},
                 .fastest = {171, mhz171, 0xFF5A, 5, fastReadout, 1, 0.009},
                 .narrowFlags = narrowReadout,
                 .roundsUp = true,
                 .boostUnits = 0,
                 .longestFrame = 2000,
                 .minClock = 7,
                 .maxClocks = {85, 86, 86, {85}, {71, 85, 85}, {43, 85}, {86}},
                 .partialClock = 86,
                 .partialClockOnNetwork = 85,
                 .rateOnSlowBoards = 15,
                 .shutterModes = VX_SHUTTER_ROLLING | VX_SHUTTER_GLOBAL | VX_SHUTTER_GLOBAL_RESET |
                                 VX_SHUTTER_GLOBAL_ALTERNATIVE,
                 .blackLevels = {116, 128, 128},
                 .log = {2, -2, 12, 1, gains560, 3, Log560},
                 .whiteImage = white560,
                 .flash = {9, 11, 5, 13},
                 .group = Group560,
                 .pixelReset = Reset560,
                 .blackOffsets = Offsets560};
    row.common.start.haltsClock = row.common.blackLevelKinds.switches = true;
    row.extendedRegisters = row.slowScaler = row.confirmsStandby = true;
    row.mirroredPartialShift = 4;
    return row;
}

constexpr E2vModel Row570()
{
    // There is no fast or fastest pace; both stay zero. The narrow flags replace those of the
    // pace, so 0x800, which is also part of 0x6800, has to be repeated. The 0 among the clocks
    // rules out twin boards, and Group570 has no case for them. In `log`, 0 to 8 becomes 6 to 14
    // on the chip.
    E2vModel row{.common = Common("EV76C570", colors570),
                 .formats = formats570,
                 .maxScale = 8,
                 .normal = {147, mhz147, 0xFF2E, 7, 0x6800, 1.058, 0.0201},
                 .narrowFlags = narrowReadout | 0x800,
                 .roundsUp = false,
                 .boostUnits = 10,
                 .longestFrame = 1000.15,
                 .minClock = 10,
                 .maxClocks = {90, 90, 128, {102}, {72, 90}, {0}, {112}},
                 .partialClock = 128,
                 .partialClockOnNetwork = 72,
                 .rateOnSlowBoards = 11.46,
                 .shutterModes = VX_SHUTTER_ROLLING | VX_SHUTTER_GLOBAL | VX_SHUTTER_GLOBAL_RESET,
                 .blackLevels = {90, 132, 127},
                 .log = {6, 0, 8, 6, gains570, 1, Log570},
                 .whiteImage = white570,
                 .flash = {2, 0, 0, 8},
                 .group = Group570,
                 .pixelReset = Reset570,
                 .blackOffsets = Offsets570};
    row.common.quirks.nameless = {514, 591};
    row.longExposure = row.windows = row.analogOption = row.restartsBlackLevel = true;
    // Of the limits in maxClocks only `listed` reaches this clock, and so does the default clock
    // of a partial readout.
    row.weakerFromClock = 128;
    return row;
}

constexpr E2vModel models[] = {Row560(), Row570()};

} // namespace

std::unique_ptr<ProgrammedSensor> MakeE2v(uint16_t id, Board &board)
{
    const E2vModel *found = FindRow(models, id);
    if (!found) return nullptr;
    // The rows are constants shared by all cameras, but the changes below depend on the board, so
    // each sensor gets and owns a copy. The spans in it still refer to the constant tables.
    auto row = std::make_unique<E2vModel>(*found);
    row->common.blackLevel = row->blackLevels.global;
    if (board.Facts().Kind().twinSensors) {
        // The right-hand side doubles the sensor's width first, and the first area then takes the
        // result: 1280 would give 2560 in both.
        row->common.firstArea.width = row->common.size.width *= 2;
        // The positions in the list are for the width of a single chip, so a pair of sensors
        // offers no formats.
        row->formats = {};
    }
    return std::make_unique<E2vSensor>(std::move(row), id, board);
}

} // namespace sensor
