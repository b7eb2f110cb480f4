#include "devicedriver/simulation/chip.h"
#include <algorithm>
#include <iterator>

namespace simulation {

std::unique_ptr<Chip> MakeMt9v022(const Model &, bool color);
std::unique_ptr<Chip> MakeImx1(const Model &, bool color);
std::unique_ptr<Chip> MakeImx2(const Model &, bool color);
std::unique_ptr<Chip> MakeImx178(const Model &, bool color);
std::unique_ptr<Chip> MakeImx290(const Model &, bool color);

namespace {

// Colour gains, subsampling by the board, which crops columns and lines too, merged frames.
constexpr uint32_t imxBoard = 0x818C2;

// clang-format off
constexpr Model models[] = {
    {18, 19, "022", 752, 480, 1.52, 1.28, MakeMt9v022},
    {24, 25, "022", 752, 480, 1.52, 1.28, MakeMt9v022},
    {34, 35, "022", 752, 480, 1.52, 1.28, MakeMt9v022},
    {82, 83, "022", 752, 480, 1.52, 1.28, MakeMt9v022},
    {534, 534, "022", 752, 480, 1.52, 1.28, MakeMt9v022},
    {538, 539, "174", 1936, 1216, 1.68, 2.03, MakeImx1, imxBoard, true},
    {550, 551, "249", 1936, 1216, 1.68, 2.03, MakeImx1, imxBoard, true},
    {560, 561, "250", 2456, 2054, 1.76, 2.32, MakeImx2, imxBoard, true},
    {570, 571, "252", 2056, 1542, 1.76, 2.32, MakeImx2, imxBoard, true},
    {578, 579, "253", 4104, 3006, 1.60, 2.40, MakeImx2, imxBoard, true},
    {576, 577, "255", 4104, 2174, 1.60, 2.40, MakeImx2, imxBoard, true},
    {562, 563, "264", 2456, 2054, 1.76, 2.32, MakeImx2, imxBoard, true},
    {568, 569, "265", 2056, 1542, 1.76, 2.32, MakeImx2, imxBoard, true},
    {574, 575, "267", 4104, 2174, 1.60, 2.40, MakeImx2, imxBoard, true},
    {580, 581, "304", 4104, 3006, 1.60, 2.40, MakeImx2, imxBoard, true},
    {582, 583, "273", 1448, 1086, 1.48, 2.36, MakeImx2, imxBoard, true},
    {592, 593, "287", 720, 540, 1.48, 2.36, MakeImx2, imxBoard, true},
    {566, 567, "178", 3088, 2076, 1.97, 1.93, MakeImx178, imxBoard, true},
    {564, 565, "290", 1936, 1096, 1.65, 2.06, MakeImx290, imxBoard, true},
};
// clang-format on

} // namespace

const Model *FindModel(uint16_t sensorId)
{
    const auto model = std::ranges::find_if(
        models, [sensorId](const Model &row) { return sensorId >= row.firstId && sensorId <= row.lastId; });
    return model == std::end(models) ? nullptr : model;
}

} // namespace simulation
