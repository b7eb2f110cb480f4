#include "device/sensor/micron/micron.h"
#include "core/settings.h"
#include <algorithm>

namespace sensor {
namespace {

// Whole lines below a quotient that may be a rounding error short of them: a time that was read and is set
// again must not lose a line.
int WholeLines(double lines) { return static_cast<int>(lines + 1e-6); }

bool UsesSafeBlanking()
{
    const uint32_t level = settings::ReadDword("TimingLevel").value_or(3);
    return level == 1 || level == 2;
}

} // namespace

MicronSensor::MicronSensor(const MicronModel &row, uint16_t id, Board &board)
    : Sensor(row.common, id, board), row(row),
      leastBlank(UsesSafeBlanking() ? row.leastSafeBlank : row.leastBlank),
      anyClock(settings::ReadDword("UnlockMaxPclk") == 1u)
{
}

void MicronSensor::Change(uint8_t address, uint16_t mask, uint16_t value)
{
    Write(address, (Read(address) & ~mask) | (value & mask));
}

uint16_t MicronSensor::GetExtendedRegister(uint32_t number)
{
    Require(number < row.extended.size(), error::unspecified);
    return Read(row.extended[number].address) & row.extended[number].mask;
}

void MicronSensor::SetExtendedRegister(uint32_t number, uint16_t value)
{
    Require(number < row.extended.size(), error::unspecified);
    Change(row.extended[number].address, row.extended[number].mask, value);
}

void MicronSensor::SetPixelClock(uint32_t mhz)
{
    const Clocks clocks = PixelClocks();
    Require(mhz >= clocks.min && mhz <= clocks.max);
    Require((mhz - clocks.min) % clocks.step == 0, error::notSupported);
    {
        Board::Pause pause(board);
        board.Driver().SetPixelClock(static_cast<uint16_t>(mhz));
        clockMHz = mhz;
        WriteClockRegisters();
    }
    if (!triggered) AwaitFrame();
}

void MicronSensor::AwaitFrame()
{
    const double fps = FrameRate();
    const auto time = static_cast<uint16_t>(std::min(fps > 0 ? 1000 / fps : 0, 65535.0));
    board.Driver().SendTimedCommand(1, time / 2, time, time);
}

Range MicronSensor::FrameTimes() const
{
    const int lines = aoi.Height() + row.extraLines;
    const double line = LineTime() / 1000;
    return {(leastBlank + lines) * line, (row.mostBlank + lines) * line, line};
}

double MicronSensor::FrameRate() { return 1000 / (FrameLines() * LineTime()); }

double MicronSensor::SetFrameRate(double fps)
{
    const double lines = 1000 / (LineTime() * fps) - aoi.Height() - row.extraLines;
    const auto next = static_cast<uint16_t>(WholeLines(std::clamp<double>(lines, leastBlank, row.mostBlank)));
    Board::Pause pause(board);
    Write(row.blankRegister, triggered ? row.triggeredBlank : next);
    blank = next;
    return FrameRate();
}

double MicronSensor::ExposureOf(int lines) const
{
    return (lines + row.lateLines) * LineTime() - row.earlyClocks / (clockMHz * 1000.0);
}

int MicronSensor::LinesOf(double exposure) const
{
    const double least = ExposureOf(0);
    return WholeLines((exposure > least ? exposure - least : exposure) / LineTime());
}

Range MicronSensor::Exposures() const
{
    return {ExposureOf(row.leastShutter), ExposureOf(FrameLines() - row.darkLines), LineTime()};
}

double MicronSensor::Exposure() { return ExposureOf(shutter); }

double MicronSensor::SetExposure(double ms)
{
    const double longest = Exposures().max;
    const double exposure = ms <= 0 || ms > longest ? longest : ms;
    WriteShutter(static_cast<uint16_t>(std::max(LinesOf(exposure), row.leastShutter)));
    return Exposure();
}

void MicronSensor::WriteShutter(uint16_t lines)
{
    Write(row.shutterRegister, lines);
    shutter = lines;
}

} // namespace sensor
