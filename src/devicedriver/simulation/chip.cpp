#include "devicedriver/simulation/chip.h"
#include <algorithm>
#include <iterator>

namespace simulation {

std::unique_ptr<Chip> MakeMt9v022(bool color);

namespace {

constexpr Model models[] = {
    {18, 19, "022", 752, 480, 1.52, 1.28, MakeMt9v022},
    {24, 25, "022", 752, 480, 1.52, 1.28, MakeMt9v022},
    {34, 35, "022", 752, 480, 1.52, 1.28, MakeMt9v022},
    {82, 83, "022", 752, 480, 1.52, 1.28, MakeMt9v022},
};

} // namespace

const Model *FindModel(uint16_t sensorId)
{
    const auto model = std::ranges::find_if(
        models, [sensorId](const Model &row) { return sensorId >= row.firstId && sensorId <= row.lastId; });
    return model == std::end(models) ? nullptr : model;
}

} // namespace simulation
