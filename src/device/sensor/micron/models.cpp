// Finds the row and the class for a sensor id.
#include "device/sensor/micron/mt9j001.h"
#include "device/sensor/micron/mt9p001.h"
#include "device/sensor/micron/mt9v022.h"

namespace sensor {

using namespace micron;

namespace {

template <class Chip>
std::unique_ptr<ProgrammedSensor> Make(const MicronModel &row, uint16_t id, Board &board)
{
    return std::make_unique<Chip>(row, id, board);
}

constexpr struct {
    const MicronModel &row;
    decltype(&Make<MicronSensor>) make = Make<MicronSensor>; // a subclass only for what no row can say
} models[] = {
    {mt9v022, Make<Mt9v022>}, {mt9v403}, {mt9d001}, {mt9m001}, {mt9t001}, {mt9d131}, {mt9m131},
};

} // namespace

std::unique_ptr<ProgrammedSensor> MakeMicron(uint16_t id, Board &board)
{
    for (const auto &[row, make] : models)
        if (row.common.type.Has(id)) return make(row, id, board);
    if (auto sensor = MakeMt9p001(id, board)) return sensor;
    return MakeMt9j001(id, board);
}

} // namespace sensor
