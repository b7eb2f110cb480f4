// The rows of the two CMOSIS sensors, to which a camera adds what stands in its memory.
#include "device/sensor/cmosis/cmosis.h"
#include <cstring>

namespace sensor {

using namespace cmosis;

namespace {

// clang-format off
constexpr ColorMatrices colors = ColorMatrices::Of(0x105,
    {{1.35, -0.35, 0, -0.28, 1.48, -0.2, 0.1, -0.98, 1.88}, {11, 0, 20}},
    {{1.0565, -0.3002, 0.2436, 0.0422, 0.7857, 0.172, 0.1483, -0.7208, 1.5724}, {21, 0, 14}});

constexpr ImageFormat formats2000[] = {{6, 64, 4}, {25, 384, 32}, {28, 0, 32, 0, 2}, {27, 0, 160, 0, 2}};
constexpr ImageFormat formats4000[] = {{5, 0, 256}, {6, 64, 484}, {20, 224, 424}, {25, 384, 512},
                                       {28, 0, 0, 0, 3}, {27, 0, 128, 0, 3}};
// clang-format on

constexpr Model Common(std::string_view name)
{
    return {.type = formats::SensorNamed(name),
            .firstColor = 1,
            .ownPower = true,
            .i2cAddresses = {0x41, 0x24}, // of the supply
            .colors = &colors,
            .standardGains = {0, 9, 0, 13},
            .blackLevel = 14,
            .testImages = VX_TEST_IMAGE_VERTICAL_RAMP,
            .withoutTestValue = error::notSupported,
            .hotPixels = {.mono = {.y = {.mirrored = -1}}, .boardRepairsRaw = false},
            .byBoard = allItCanDo,
            .reportsWholeSize = true,
            .logic = {.slowPwm = true},
            .quirks = {.bottomUp = true, .captureOption = 1}};
}

// After the common part come overhead, test phase and formats. The last value of the CMV4000 sets
// fewClocksOnNewerNetwork, which stays false for the CMV2000. The dark levels are 0 until
// ReadDarkLevels fills them in.
constexpr CmosisModel models[] = {
    {Common("CMV2000"), 10, 64, formats2000},
    {Common("CMV4000"), 20, 0, formats4000, true},
};

// Reads the levels of black that the factory has measured. With them applications may switch an automatic
// black level on.
void ReadDarkLevels(CmosisModel &row, CDriver &driver)
{
    struct {
        char tag[4];
        uint8_t levels[2][2][2]; // the high byte first
    } record{};
    // A failed read is no error: the row keeps its zeros, and the automatic black level can't be
    // switched on through this record.
    if (!Attempt([&] { record = driver.ReadMemory<decltype(record)>(memoryMap.cmosisBlackLevels); })) return;
    // Compares the four bytes of the tag without the literal's closing zero, for which the record
    // has no room.
    if (std::memcmp(record.tag, "BLD\x09", sizeof record.tag) != 0) return;
    row.common.blackLevelKinds.switches = true;
    // Index 0 stands for 10 bits and for no boost, index 1 for 12 bits and for the boost. The
    // bytes 0x01 and 0x2C give 256 + 44 = 300.
    for (const size_t depth : {0U, 1U})
        for (const size_t boost : {0U, 1U})
            row.darkLevels[depth][boost] =
                record.levels[depth][boost][0] << 8 | record.levels[depth][boost][1];
}

} // namespace

std::unique_ptr<ProgrammedSensor> MakeCmosis(uint16_t id, Board &board)
{
    // An unknown id returns null before the board is checked, so a board without LVDS fails only
    // for an id found here.
    const CmosisModel *found = FindRow(models, id);
    if (!found) return nullptr;
    const BoardFacts &facts = board.Facts();
    Require(facts.Kind().lvds);
    // The table is constant and shared by all cameras, so the additions below go into a copy.
    auto row = std::make_unique<CmosisModel>(*found);
    if (facts.IsOlderNetwork())
        row->common.testImages |= VX_TEST_IMAGE_WHITE | VX_TEST_IMAGE_BLACK | VX_TEST_IMAGE_HORIZONTAL_RAMP |
                                  VX_TEST_IMAGE_CHESSBOARD;
    // Must happen before the sensor is made, which holds its row as const.
    ReadDarkLevels(*row, board.Driver());
    return std::make_unique<CmosisSensor>(std::move(row), id, board);
}

} // namespace sensor
