// The MT9V403: 640 x 480, global shutter.
#include "device/sensor/micron/micron.h"
#include <algorithm>

namespace sensor::micron {

using namespace chips::micron;

namespace {

// The factors for each output colour add up to 1, as in 1.375 - 0.25 - 0.125, so that they leave
// grey neutral.
constexpr ColorMatrices colors{
    0x107,
    {{{1.375, -0.25, -0.125, -0.25, 1.375, -0.125, -0.125, -0.25, 1.375}, {0, 0, 0}},
     {{1.2, -0.05, -0.15, -0.45, 1.76, -0.31, 0.0, -0.95, 1.95}, {7, 0, 7}},
     {{1.05, 0.0, -0.05, -0.45, 1.75, -0.3, 0.0, -0.95, 1.95}, {0, 0, 7}}}};

void AppendBlackLevel(const MicronSensor &sensor, RegisterBatch &batch)
{
    constexpr int middle = 128, negative = 0x40;
    // The setting is centred on 128, the model's default, and becomes a sign bit and a size in
    // steps of eight. 128 gives 0 and 255 gives 15; 127 gives 0x40 and 0 gives 0x4F.
    const int offset = sensor.Current().blackLevel;
    batch.Put(v403::blackControl, sensor.Current().automaticBlackLevel ? 0 : 2);
    batch.Put(v403::blackOffset,
              offset < middle ? negative | (middle - 1 - offset) / 8 : (offset - middle) / 8);
}

constexpr Register start[] = {{0x08, 0x0000}, {0x10, 0x0002}, {0x11, 0x0002}, {0x0C, 0x0001}};
// A frame begins by a pulse, so the second write has to follow the first to clear the bit again.
constexpr Register restart[] = {{v403::beginFrame, 1}, {v403::beginFrame, 0}};
// Only plain reading is listed: this chip neither bins nor skips.
constexpr Reading columns[] = {{Reading::plain, 1, {}, 10, 8}}, rows[] = {{Reading::plain, 1, {}, 8, 10}};
constexpr BoardClocks clocks[] = {{0x40, 0x8F, 5, 0, 22, 0, 22, 14}};
// 6.25 steps of the gain make one step of the code. Gain 0 gives code 2 and gain 100 gives 18; the
// model halves the code, so the factors run from 1 to 9.
constexpr GainRun gains[] = {{0, 6.25, 2, 18}};

} // namespace

// clang-format off
constinit const MicronModel mt9v403{
    .common = {.type = formats::SensorNamed("MT9V403"),
               .frames = {.extraLines = 1},
               .supplies = {.hasStandby = false},
               .colorHasMaster = false,
               .colors = &colors,
               .blackLevelKinds = {.switches = true, .offset = BlackLevelKinds::manualOnly},
               .blackLevel = 128,
               .hotPixels = {.listIsLocked = true}},
    .bus = addressOfV403,
    .start = start,
    .trigger = {{outputControl, 0xFFFF}, 5, 3},
    .restart = {.writes = restart,
                .pause = [](uint32_t frame, bool newTrigger) { return newTrigger ? 0 : std::min(frame, 50u) + 10; }},
    .columns = {columnStart, columnCount, {}, columns, true},
    .rows = {rowStart, rowCount, {}, rows, true},
    .clocks = clocks,
    .frameRate = 30,
    .line = [](const ChipGeometry &, bool) { return Line{671, 0}; },
    .overheadLines = 3,
    .blank = {.min = 59, .max = 255, .triggered = 0},
    .shutter = {.min = 3, .freeMore = 3},
    .gains = {gains, [](int code) { return code / 2.0; }, 0, {v403::redGain, v403::green1Gain, v403::green2Gain, v403::blueGain}},
    .signal = AppendBlackLevel,
};
// clang-format on

} // namespace sensor::micron
