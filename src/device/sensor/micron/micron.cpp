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
    : Programmed(row.common, id, board), row(row),
      leastBlank(UsesSafeBlanking() ? row.leastSafeBlank : row.leastBlank),
      anyClock(settings::ReadDword("UnlockMaxPclk") == 1u)
{
}

void MicronSensor::Put(uint8_t address, uint16_t value, uint16_t mask)
{
    std::optional<uint16_t> &known = held[address];
    if (mask != 0xFFFF) {
        if (!known) known = Read(address);
        value = (*known & ~mask) | (value & mask);
    }
    if (known == value) return;
    known.reset(); // after a failure nobody knows what the chip holds
    board.Driver().WriteRegister16(row.bus, address, value);
    known = value;
}

uint16_t MicronSensor::GetExtendedRegister(uint32_t number)
{
    Require(number < row.extended.size(), error::unspecified);
    return Read(row.extended[number].address) & row.extended[number].mask;
}

void MicronSensor::SetExtendedRegister(uint32_t number, uint16_t value)
{
    Require(number < row.extended.size(), error::unspecified);
    // Past the cache, so that it stays until the setting that owns the register changes.
    const auto [address, mask] = row.extended[number];
    board.Driver().WriteRegister16(row.bus, address, (Read(address) & ~mask) | (value & mask));
}

void MicronSensor::PowerUp()
{
    held = {};
    boardClock = 0;
    awaited = {};
}

void MicronSensor::Write(Frames)
{
    if (boardClock != state.clockMHz) {
        boardClock = 0;
        board.Driver().SetPixelClock(static_cast<uint16_t>(state.clockMHz));
        boardClock = state.clockMHz;
    }
    const auto blank = static_cast<uint16_t>(state.triggered ? row.triggeredBlank : state.blank);
    if (held[row.blankRegister] != blank) {
        const Board::Pause pause(board);
        Put(row.blankRegister, blank);
    }
    Put(row.shutterRegister, static_cast<uint16_t>(state.shutter));
}

// Gives the board time for frames of the old timing.
void MicronSensor::Start()
{
    const std::pair now(state.clockMHz, state.triggered);
    if (std::exchange(awaited, now) == now) return;
    const auto time = static_cast<uint16_t>(std::min(1000 / state.frameRate, 65535.0));
    board.Driver().SendTimedCommand(1, time / 2, time, time);
}

Range MicronSensor::FrameTimes() const
{
    const int lines = aoi.Height() + row.extraLines;
    const double line = LineTime() / 1000;
    return {(leastBlank + lines) * line, (row.mostBlank + lines) * line, line};
}

void MicronSensor::ChooseFrameRate(double fps)
{
    const double lines = 1000 / (LineTime() * fps) - aoi.Height() - row.extraLines;
    state.blank = WholeLines(std::clamp<double>(lines, leastBlank, row.mostBlank));
}

double MicronSensor::ExposureOf(int lines) const
{
    return (lines + row.lateLines) * LineTime() - row.earlyClocks / (state.clockMHz * 1000.0);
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

void MicronSensor::Settle()
{
    const double longest = Exposures().max;
    const double wish = state.exposure <= 0 || state.exposure > longest ? longest : state.exposure;
    state.shutter = std::max(LinesOf(wish), row.leastShutter);
    state.exposure = ExposureOf(state.shutter);
    state.frameRate = 1000 / (FrameLines() * LineTime());
}

} // namespace sensor
