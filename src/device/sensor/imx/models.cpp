/*
 * Holds the constant tables that tell one sensor class how to drive each model. A row names its
 * generation, start values, clock plans, formats and colours by pointer or span, so several models
 * can share one table and a change to it reaches all of them. Rows state only what differs from
 * the defaults of ImxModel, and Common fills in what the models have alike. Models() hands out the
 * finished table, from which a sensor is picked by its id and then keeps a reference to its row.
 */
#include "device/sensor/imx/models.h"
#include "device/sensor/imx/clockplans.h"
#include "device/sensor/imx/startup.h"

namespace sensor::imx {
namespace {

// clang-format off

// ---- Generations

constexpr uint8_t none = 0xFF; // no such number of lanes

// The codes stand in the order of 8, 4 and 2 lanes, and both registers have to agree. For 4 lanes
// WriteClock puts 0x10 under the mask of 0x205 and 0x30 under that of 0x21C. The board adds no
// lines to a triggered frame here, in place of the usual 25.
constexpr Generation first{
    .map = firstGeneration,
    .lanes = {{0x205, 0xF0, {0x00, 0x10, 0x20}}, {0x21C, 0x70, {0x10, 0x30, 0x40}}},
    .timerLines = 0, .flashLeads = true,
};
// These chips have no mode with 2 lanes. WriteClock writes a code without comparing it with none,
// so the clock plans of these models must keep to 8 or 4 lanes.
constexpr Generation second{
    .map = secondGeneration,
    .lanes = {{0x205, 0xF0, {0x10, 0x20, none}}, {0x21C, 0xF0, {0x10, 0x30, none}}},
    .cropsOnBoard = true, .flashLags = true,
};
// Differs from the second generation only in the lane codes. It also knows 2 lanes, and the same
// number of lanes can have another code: 4 lanes are 0x20 in register 0x205 here, but 0x10 there.
constexpr Generation like273{
    .map = secondGeneration,
    .lanes = {{0x205, 0xF0, {0x00, 0x20, 0x30}}, {0x21C, 0xF0, {0x10, 0x30, 0x40}}},
    .cropsOnBoard = true, .flashLags = true,
};

// This list and the next one name the same registers, so that writing either fully replaces the
// other. A register added to one belongs in both.
constexpr Register globalReset178[] = {{0x3012, 1}, {0x3061, 18}, {0x305E, 0xF0, 0xF0}};
constexpr Register rollingReset178[] = {{0x3012, 0}, {0x3061, 0}, {0x305E, 0, 0xF0}};
// The only generation that is reached over I2C and that gets its trigger mode after the start.
// With settleMs of 20, Start waits 30 ms before it powers up the link, where most generations wait
// 20.
constexpr Generation only178{
    .map = imx178,
    .wiring = {Wiring::Transport::Message, I2cBus(26, 2, 1, 400'000), true},
    .lanes = {{0x3004, 0x0F, {1, 3, none}}, {0x3059, 0x70, {0x10, 0x30, none}}}, .lateTrigger = true,
    .globalReset = globalReset178, .rollingReset = rollingReset178, .settleMs = 20, .timerLines = 16,
};

// Register 0x266 comes last here and first in the list for the rolling shutter. It is thus
// switched on after the other values are in place, and off before they change.
constexpr Register globalReset290[] = {{0x268, 1}, {0x24B, 0xC0}, {0x24D, 16}, {0x2B0, 3}, {0x2B3, 19},
    {0x30F, 0}, {0x266, 1}};
constexpr Register rollingReset290[] = {{0x266, 0}, {0x268, 25}, {0x24B, 0}, {0x24D, 0}, {0x2B0, 67},
    {0x2B3, 18}, {0x30F, 3}};
// Has one lane register. The second entry keeps the address 0, which WriteClock skips. The chip
// times triggered exposures itself, so the board's timer isn't what sets them.
constexpr Generation only290{
    .map = imx290,
    .lanes = {{0x246, 0xF0, {0xF0, 0xE0, 0xD0}}}, .timesExposure = true,
    .globalReset = globalReset290, .rollingReset = rollingReset290, .settleMs = 20,
};

// ---- Colours

// m has the first two columns of the matrix. The third one follows, as the values of each row add up to 1.
constexpr ColorMatrices Colors(uint32_t red, uint32_t blue, std::array<double, 6> m)
{
    // As each row adds up to 1, grey stays grey. The first row of colors174 begins with 1.1679 and
    // -0.2086, which leaves 0.0407 for the third column. The last three values are for red, green
    // and blue, with green fixed at 0.
    return ColorMatrices::Of(0x105, {
        {m[0], m[1], 1 - m[0] - m[1], m[2], m[3], 1 - m[2] - m[3], m[4], m[5], 1 - m[4] - m[5]},
        {red, 0, blue}});
}

// Also serves the IMX249, so a change here alters the colours of both models.
constexpr ColorMatrices colors174 = Colors(34, 51, {1.1678965510902315, -0.208577465788093,
    -0.20812637566276104, 1.2610446960328732, 0.08338820494605895, -0.8080801383426756});
// Shared by the IMX250, IMX252, IMX264 and IMX265.
constexpr ColorMatrices colors250 = Colors(19, 33, {1.383583576330181, -0.4375584756352036,
    -0.2224837657756377, 1.3359165868261607, 0.12812719411966791, -0.9255201747299351});
constexpr ColorMatrices colors253 = Colors(15, 35, {1.2740341622869362, -0.2744974670759696,
    -0.2713153926792659, 1.4278416010262605, 0.1014560240687895, -0.9735905146572426});
constexpr ColorMatrices colors255 = Colors(15, 35, {1.2483719292804527, -0.24118538787477434,
    -0.2764851821377307, 1.4357070655213062, 0.10096474717744326, -0.9345289588481273});
constexpr ColorMatrices colors267 = Colors(15, 35, {1.2680479733576118, -0.264998642751551,
    -0.2702387646737505, 1.4296916147073186, 0.10876782778311721, -0.9746693274612344});
constexpr ColorMatrices colors304 = Colors(15, 35, {1.3017890462250403, -0.27745549999854446,
    -0.2864500197279848, 1.458598266476931, 0.0894445526789049, -0.9584424576321877});
// Shared by the IMX273 and IMX287.
constexpr ColorMatrices colors273 = Colors(12, 34, {1.1832404221894535, -0.19765540659262737,
    -0.2132387692403888, 1.2639000225477652, 0.1110934970652685, -0.9244745765140948});
constexpr ColorMatrices colors178 = Colors(42, 41, {1.551432785224999, -0.5610501992205836,
    -0.2239070574032393, 1.4203376108687158, 0.06579428339829213, -0.91523427361772});
constexpr ColorMatrices colors290 = Colors(31, 45, {1.507239539014641, -0.4412792065537948,
    -0.2569666335685736, 1.4497890695972349, 0.11268231154416289, -1.0636746989272767});

// ---- Image formats

// Ids of the catalogue. For those after a factor the sensor skips pixels by it.
constexpr uint16_t half = 2 << 8, quarter = 4 << 8, sixth = 6 << 8;
// The place of an id in the list counts. Here 29 and 13 follow half, so the sensor skips by 2 for
// them, and 18 follows quarter, so it skips by 4. Moving an id across a factor changes how its
// picture is read.
constexpr uint16_t formats174[] = {36, 35, 6, 20, 25, 8, 9, 28, 27, half, 29, 13, quarter, 18};
// The last format needs a factor of 6 here: sixth is 0x600, and Formats takes the 6 from its upper
// byte.
constexpr uint16_t formats250[] = {36, 26, 40, 5, 35, 6, 20, 25, 8, 9, half, 28, 27, 29, 13, sixth, 18};
constexpr uint16_t formats252[] = {36, 5, 35, 6, 7, 20, 25, 8, 9, 30, 28, half, 27, 29, 24, 11, 12, 13,
    quarter, 18};
// Serves four models: IMX253, IMX255, IMX267 and IMX304. A list may be shared by sensors of unlike
// size, because Formats leaves out what doesn't fit.
constexpr uint16_t formats304[] = {36, 37, 38, 21, 1, 2, 3, 41, 4, 23, 26, 40, 5, 35, 7, 20, half, 6, 25, 8,
    9, 30, 28, 27, 29, 24, quarter, 11, 13};
constexpr uint16_t formats273[] = {36, 30, 25, 8, 9, 28, 27, 11, 29, 12, 24, 42, 44, half, 43, 13, 14, 15, 16,
    quarter, 18};
// Format 43 stands before half, so it is read without skipping. On the IMX273 it stands after half
// and is read with a factor of 2.
constexpr uint16_t formats287[] = {36, 43, 13, 14, 15, 16, half, 18};
constexpr uint16_t formats178[] = {36, 41, 4, 23, 26, 40, 5, 35, 6, 7, 20, half, 25, 8, 9, 30, 28, 27, 29, 24,
    11, 12, quarter, 13};
constexpr uint16_t formats290[] = {36, 6, 25, 8, 9, 28, 27, 29, half, 13, quarter, 18};

// ---- Where a pixel lies when the chip mirrors or bins

constexpr PixelShifts inColor{{-2}, {0}};
constexpr HotPixelTraits places174{.boardRepairsRaw = false};
constexpr HotPixelTraits places250{{{-2}, {1, -1}}, inColor};
// Takes its monochrome shifts from places250, so a change there reaches the IMX252 and IMX265 as
// well.
constexpr HotPixelTraits places252{places250.mono, inColor, {{-1}, {-1, -1, 0, -2}}};
// Used for the IMX253, IMX255 and IMX304. The IMX267 has its own entry because of one further
// value in the second monochrome list.
constexpr HotPixelTraits places253{{{-2, 0, -2}, {1, -1}}, inColor};
constexpr HotPixelTraits places267{{{-2, 0, -2}, {1, -1, -2}}, inColor};
constexpr HotPixelTraits places273{{{-1, 0, -2}, {-1, 1, 1, 0}}, inColor};
constexpr HotPixelTraits places178{{{2}}}, places290{{{-4}}};

// ---- Models

constexpr uint32_t testImages = VX_TEST_IMAGE_WHITE | VX_TEST_IMAGE_BLACK | VX_TEST_IMAGE_HORIZONTAL_RAMP |
                                VX_TEST_IMAGE_FADING_BARS | VX_TEST_IMAGE_GRAY | VX_TEST_IMAGE_VERTICAL_BARS |
                                VX_TEST_IMAGE_LINE | VX_TEST_IMAGE_COLUMN | VX_TEST_IMAGE_CHESSBOARD;

// What Common can't fill in alike for all models. The defaults fit a model that passes no traits:
// at least 256 columns and 2 lines, columns placed in steps of 4, and a global shutter.
struct Traits {
    Size min{256, 2};
    int positionStep = 4; // of columns
    bool globalShutter = true;
    uint8_t timeoutFactor = 1, blackLevel = 4;
    LogicTraits logic = {};
};
constexpr Traits traits174{.min = {96, 2}, .positionStep = 8, .timeoutFactor = 10};
// Repeats traits174 and adds the slow PWM. The two are separate constants, so a change to the
// limits of one doesn't reach the other.
constexpr Traits traits249{
    .min = {96, 2}, .positionStep = 8, .timeoutFactor = 10, .logic = {.slowPwm = true}};
// Passed whole by the IMX265, IMX273 and IMX287. The IMX178 and IMX290 have traits of their own
// and take over only its logic.
constexpr Traits crowded{.logic = {.pwmOnSmallLogic = false}};

// Keeps the address of the colours, so they have to be constants with static storage and never a
// temporary.
constexpr Model Common(std::string_view name, const ColorMatrices &colors, const HotPixelTraits &places,
                       Traits traits = {})
{
    // Lines are placed and counted in pairs for every model, which keeps the order of the colours
    // when an area moves. The width goes in steps of 8, and only the step of the left edge comes
    // from the traits.
    return {.type = formats::SensorNamed(name),
            .areas = {.min = traits.min, .positionStep = {traits.positionStep, 2}, .sizeStep = {8, 2}},
            .globalShutter = traits.globalShutter, .frames = {.timeoutFactor = traits.timeoutFactor},
            .ownPower = true, .colors = &colors, .blackLevel = traits.blackLevel, .adjustsOffset = true,
            .testImages = testImages, .withoutTestValue = error::none, .hotPixels = places,
            .byBoard = allItCanDo, .reportsWholeSize = true, .logic = traits.logic};
}

// The curve gets steeper: the factor grows by 1 over the first 50 steps, again over the next 30
// and again over the last 20. It ends at 4, where linearColors reaches 5.
constexpr GainPoint colorGains174[] = {{0, 1}, {50, 2}, {80, 3}, {100, 4}};

// Fields have to follow the order in which ImxModel declares them. A nested group keeps the
// defaults of what it doesn't name: {.network = 99} leaves the slow clock at 30 and the fast one
// at 237. Groups without names fill from the front, so an overhead of {42, 45, 42} sets normal,
// partial and areas. A row without tenBits starts with 12 bits. The IMX264 takes the patch of the
// IMX265 without its first entry, so the order of patch265 matters to both.
constexpr ImxModel models[] = {
    {.common = Common("IMX174", colors174, places174, traits174),
     .generation = &first, .start = start174, .depths = depths174,
     .tenBits = &tenBits174, .twelveBits = &twelveBits174,
     .clock = {.network = 30, .fastIfExtended = true}, .fastLimit = 500,
     .networkLimit = {140, 140, 140, 140}, .longExposureClocks = {80}, .frameRate = {50, 50, 50},
     .overhead = {38, 38, 38, 57}, .free = {10}, .minTimer = 13, .flashLines = 2.75,
     .minPartialColor = 4, .monoBinning = 0, .subsampling = 0,
     .areas = 16, .minArea = {8, 8}, .formats = formats174,
     .colorGains = colorGains174, .gainStage = 1.0, .longGainStage = 1.2,
     .maxGainStage = 0, .secondPlace = true},
    {.common = Common("IMX249", colors174, places174, traits249),
     .generation = &first, .start = start174, .depths = depths174,
     .tenBits = &tenBits249, .twelveBits = &twelveBits249,
     .clock = {.fast = 118, .fastIfExtended = true}, .fastLimit = 500,
     .networkLimit = {140, 140, 140, 140}, .longExposureClocks = {80}, .frameRate = {25, 25, 25},
     .overhead = {38, 38, 38, 57}, .free = {10}, .minTimer = 13, .flashLines = 2.75,
     .minPartialColor = 4, .monoBinning = 0, .subsampling = 0,
     .minArea = {8, 8}, .formats = formats174,
     .colorGains = colorGains174, .gainStage = 1.0, .longGainStage = 1.2,
     .maxGainStage = 0},
    {.common = Common("IMX250", colors250, places250),
     .generation = &second, .start = start250, .depths = depths250,
     .tenBits = &tenBits250, .twelveBits = &twelveBits250, .longExposureClocks = {80},
     .free = {10}, .minTimer = 13, .areas = 64, .formats = formats250, .secondPlace = true},
    {.common = Common("IMX252", colors250, places252),
     .generation = &second, .clearIdentityBits = 0x3F, .start = start250, .startPatch = patch252, .depths = depths250,
     .tenBits = &tenBits252, .twelveBits = &twelveBits252, .clock = {.network = 99},
     .longExposureClocks = {70}, .minTimer = 13, .areas = 64, .formats = formats252,
     .secondPlace = true},
    {.common = Common("IMX253", colors253, places253),
     .generation = &second, .start = start253, .depths = depths253,
     .tenBits = &tenBits253, .twelveBits = &twelveBits253, .lowestClock = 20,
     .overhead = {.partial = 41}, .monoBinning = 3, .areas = 64, .outputWidth = OutputWidth::unbinned,
     .formats = formats304, .partialMirrored = true, .partialHeight = 7000},
    {.common = Common("IMX255", colors255, places253),
     .generation = &second, .start = start253, .depths = depths253,
     .tenBits = &tenBits253, .twelveBits = &twelveBits253,
     .overhead = {.partial = 42}, .monoBinning = 3, .areas = 64, .outputWidth = OutputWidth::unbinned,
     .formats = formats304, .secondPlace = true},
    {.common = Common("IMX264", colors250, places250),
     .generation = &second, .start = start250, .startPatch = std::span(patch265).subspan(1),
     .depths = depths250, .depthPatch = depthPatch264, .twelveBits = &twelveBits264,
     .clock = {.fast = 197, .network = 99},
     .longExposureClocks = {80}, .formats = formats250},
    {.common = Common("IMX265", colors250, places252, crowded),
     .generation = &second, .clearIdentityBits = 0x3F, .start = start250, .startPatch = patch265,
     .depths = depths250, .depthPatch = depthPatch264, .twelveBits = &twelveBits265,
     .clock = {.fast = 197, .network = 99},
     .longExposureClocks = {70}, .formats = formats252,
     .partialMirrored = true},
    {.common = Common("IMX267", colors267, places267),
     .generation = &second, .start = start304, .twelveBits = &twelveBits304,
     .clock = {.fast = 395, .network = 99},
     .monoBinning = 3, .outputWidth = OutputWidth::unbinned, .formats = formats304,
     .partialMirrored = true, .partialHeight = 7000},
    {.common = Common("IMX304", colors304, places253),
     .generation = &second, .start = start304, .twelveBits = &twelveBits304,
     .lowestClock = 20, .clock = {.fast = 197, .network = 99},
     .frameRate = {.network = 7.68},
     .monoBinning = 3, .outputWidth = OutputWidth::unbinned, .formats = formats304,
     .partialMirrored = true, .partialHeight = 7000},
    {.common = Common("IMX273", colors273, places273, crowded),
     .generation = &like273, .start = start273, .depths = depths273,
     .tenBits = &tenBits273, .twelveBits = &twelveBits273, .sharesClocks = true,
     .clock = {.fast = 118}, .networkLimit = {140, 140, 118, 99},
     .overhead = {42, 45, 42}, .free = {14}, .triggered = {14}, .partial = {14},
     .minTimer = 17, .skippedStep = 8, .monoBinning = 3, .areas = 4,
     .outputWidth = OutputWidth::unreduced, .formats = formats273,
     .partialMirrored = true, .exclusiveOption = true},
    {.common = Common("IMX287", colors273, places273, crowded),
     .generation = &like273, .start = start273, .depths = depths273,
     .tenBits = &tenBits287, .twelveBits = &twelveBits287,
     .clock = {.fast = 118}, .networkLimit = {140, 140, 118, 99},
     .overhead = {42, 45, 42}, .free = {14}, .triggered = {14}, .partial = {14},
     .minTimer = 17, .monoBinning = 0, .subsampling = 0, .monoBinsBothWays = true,
     .outputWidth = OutputWidth::twice, .formats = formats287,
     .partialMirrored = true, .exclusiveOption = true},
    {.common = Common("IMX178", colors178, places178,
                      {.min = {88, 28}, .globalShutter = false, .timeoutFactor = 3, .logic = crowded.logic}),
     .generation = &only178, .start = start178, .depths = depths178,
     .tenBits = &tenBits178, .twelveBits = &twelveBits178, .lowestClock = 20, .sharesClocks = true,
     .slowLimit = 30, .fastLimit = 500, .networkLimit = {140, 140, 140, 140},
     .longExposureClocks = {20, 80}, .overhead = {27, 27},
     .free = {2}, .triggered = {9}, .globalReset = {-1, true}, .triggerOverhead = 12,
     .flashLines = 22, .freeFlashLines = 12,
     .longestExposure = 1001, .longestLongExposure = 120000, .longestFrame = 1.001,
     .minPartialColor = 2, .monoBinning = 0, .subsampling = 0, .monoBinsBothWays = true,
     .formats = formats178, .maxGain = 14.5, .gainStage = 1.1, .longGainStage = 1.3, .maxGainStage = 30},
    {.common = Common("IMX290", colors290, places290,
                      {.min = {32, 2}, .globalShutter = false, .timeoutFactor = 2, .blackLevel = 2,
                       .logic = crowded.logic}),
     .generation = &only290, .start = start290, .depths = depths290,
     .tenBits = &tenBits290, .twelveBits = &twelveBits290, .lowestClock = 20,
     .clock = {.slow = 40, .fast = 118}, .fastLimit = 500,
     .networkLimit = {160, 118, 118, 118}, .longExposureClocks = {20, 80},
     .frameRate = {15, 25, 25}, .overhead = {23, 23},
     .free = {3}, .triggered = {4, true}, .partial = {14}, .globalReset = {15, true},
     .longExposureOutlastsReadout = true, .minTimer = 13, .flashLines = 20, .freeFlashLines = 9,
     .longestLongExposure = 120000, .longestFrame = 1.001,
     .monoBinning = 0, .subsampling = 0, .monoBinsBothWays = true, .formats = formats290, .maxGain = 20,
     .gainStage = 1.3, .longGainStage = 1.5},
};

// clang-format on

} // namespace

// The span looks at the static table, so references to its rows stay valid as long as the program
// runs. ImxSensor relies on that.
std::span<const ImxModel> Models() { return models; }

} // namespace sensor::imx
