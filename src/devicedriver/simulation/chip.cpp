/*
 * Looks up the model of a sensor id in the tables of the chip families, and works out the steps by
 * which a chip's automatics approach a wanted brightness.
 */
#include "devicedriver/simulation/chip.h"
#include <algorithm>
#include <cmath>

namespace simulation {

std::optional<double> StepTowards(double wanted, double brightness)
{
    if (std::abs(brightness - wanted) < 0.02) return {};
    // A nearly full signal gets a fixed 0.6; otherwise one step at most halves or doubles the
    // light. Wanted 0.5 at 0.4 gives 1.25, at 0.2 it gives 2.0 instead of 2.5. The 0.01 avoids a
    // division by zero when the picture is black.
    return brightness > 0.99 ? 0.6 : std::clamp(wanted / std::max(brightness, 0.01), 0.5, 2.0);
}

// Each family keeps its rows beside its chip.
std::span<const Model> Mt9v022Models();
std::span<const Model> MicronModels();
std::span<const Model> Mt9j001Models();
std::span<const Model> ImxModels();
std::span<const Model> CmosisModels();
std::span<const Model> PythonModels();
std::span<const Model> Ov5640Models();
std::span<const Model> Mt9p111Models();
std::span<const Model> StillModuleModels();
std::span<const Model> AptinaModels();
std::span<const Model> E2vModels();
std::span<const Model> NationalModels();
std::span<const Model> Fx4Models();
std::span<const Model> T3Models();
std::span<const Model> IcxModels();
std::span<const Model> MultiIoModels();

const Model *FindModel(uint16_t sensorId)
{
    // The first match wins, so the order matters if two tables share an id. A new family needs an
    // entry here besides its declaration above.
    for (const auto family :
         {Mt9v022Models, Mt9j001Models, MicronModels, ImxModels, PythonModels, CmosisModels, AptinaModels,
          E2vModels, Ov5640Models, Mt9p111Models, StillModuleModels, NationalModels, Fx4Models, T3Models,
          IcxModels, MultiIoModels})
        for (const Model &model : family())
            if (model.type.Has(sensorId)) return &model;
    return nullptr;
}

} // namespace simulation
