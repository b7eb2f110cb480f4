// The noise of a PYTHON sensor's columns. It differs from clock to clock, so a calibration goes through them
// all.
#include "core/settings.h"
#include "device/sensor/python/python.h"
#include <algorithm>

namespace sensor {

// A table that can't be used must not keep the camera from opening.
void PythonSensor::ReadNoiseTable()
{
    noiseTable.clear();
    CodeOf([this] { noiseTable = noise::ReadMeasured(board.Driver()); });
}

void PythonSensor::Reload()
{
    ReadNoiseTable();
    Reprogram([] {});
}

void PythonSensor::WriteNoiseCorrection()
{
    if (!board.Facts().Has(devicedriver::NoiseCommand::feature)) return;
    if (!CorrectsNoise()) return correction.SwitchOff();

    AreaGrid::Strips strips{{Window().left, Window().Width()}};
    if (state.areas.active) strips = AreaGrid(state.areas.entries).columns;
    const int step = FactorsOf(binning, subsampling).width;
    std::vector<int> columns;
    for (const auto &[left, width] : strips)
        for (int x = left; x < left + width; x += step) columns.push_back(x);

    const uint32_t mhz = state.clockMHz;
    const auto pass =
        static_cast<size_t>(std::ranges::lower_bound(series.clocks, mhz) - series.clocks.begin());
    correction.SwitchOn(noise::EntriesOf(noiseTable, {series.noiseLow, series.noiseHigh},
                                         {mhz, pass, Clock().shortRows}, columns));
}

void PythonSensor::Prepare(size_t pass)
{
    const uint32_t highest = series.kind == Series::large
                                 ? series.clocks.back()
                                 : settings::ReadDword("OnSemiSmallCalibrateHighestClock").value_or(288);
    Reprogram([&] {
        state.pass = pass;
        state.clockMHz = std::clamp(highest, 1u, Passes().at(pass));
        state.basis = {};
        state.frameRate = 50;
    });
}

void PythonSensor::Store(std::span<const noise::Columns> passes, bool forced)
{
    const std::vector<std::byte> table = noise::Pack(Passes(), passes, {series.noiseLow, series.noiseHigh});
    const auto write = [&] {
        noise::Write(board.Driver(), noise::Table::Measured, table, forced ? noise::forced : 0);
    };
    ChangeOrUndo(write, [this] { ReadNoiseTable(); });
    Reload();
}

} // namespace sensor
