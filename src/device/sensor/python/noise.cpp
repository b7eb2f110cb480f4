// The noise of a PYTHON sensor's columns. It differs from clock to clock, so a calibration goes through them
// all.
#include "core/settings.h"
#include "device/sensor/python/python.h"
#include <algorithm>

namespace sensor {

// After a failure there is no table.
KEM_RETURN_CODE PythonSensor::ReadNoiseTable()
{
    noiseTable.clear();
    if (!BoardCorrects()) return error::none;
    return CodeOf([this] { noiseTable = noise::ReadMeasured(board.Driver()); });
}

void PythonSensor::Reload()
{
    const KEM_RETURN_CODE code = ReadNoiseTable();
    Reprogram([] {});
    Require(code == error::none, code);
}

// Whether the board can correct the noise. USB boards with the larger logic report it, all other boards can.
bool PythonSensor::BoardCorrects() const
{
    const BoardFacts &facts = board.Facts();
    return facts.Has(devicedriver::NoiseCommand::ability) || !facts.IsUsb() || facts.Kind().smallLogic;
}

void PythonSensor::WriteNoiseCorrection()
{
    if (!CorrectsNoise()) {
        if (board.Facts().Has(devicedriver::NoiseCommand::ability) || correction.IsOn())
            correction.SwitchOff();
        return;
    }

    AreaGrid::Strips strips{{onChip.SensorArea().left, onChip.SensorArea().Width()}};
    if (state.areas.active) strips = AreaGrid(state.areas.entries).columns;
    const int step = onChip.Factors().width;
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
    ChangeOrUndo(write, [this] { Reload(); });
    Reload();
}

} // namespace sensor
