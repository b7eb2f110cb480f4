#include "device/sensor/micron/micron.h"
#include <algorithm>

namespace sensor {

using namespace micron;

namespace {

constexpr uint8_t lineBlank = 0x05; // register

void Put(RegisterBatch &batch, Field field, uint16_t value)
{
    if (field.mask) batch.Put(field.address, value, field.mask);
}
void Put(RegisterBatch &batch, const Switch &which, bool on)
{
    Put(batch, which.field, on ? which.on : which.off);
}

// Place and size count pixels of the picture.
void PutWindow(RegisterBatch &batch, const Direction &at, int binned, int skipped, int place, int size)
{
    const auto kind = binned > 1 ? Reading::binned : skipped > 1 ? Reading::skipped : Reading::plain;
    const int factor = binned * skipped;
    const auto reading = std::ranges::find_if(
        at.readings, [&](const Reading &one) { return one.kind == kind && one.factor == factor; });
    Require(reading != at.readings.end(), error::notSupportedByCamera);
    for (size_t i = 0; i < at.modes.size(); i++) Put(batch, at.modes[i], reading->codes[i]);
    batch.Put(at.place, factor * place + reading->first);
    batch.Put(at.size, factor * (at.tellsEnd ? place + size : size) + reading->extra);
}

} // namespace

MicronSensor::MicronSensor(const MicronModel &row, uint16_t id, Board &board)
    : Programmed(row.common, id, board), row(row), wiring{Wiring::Transport::I2c, I2cBus(row.bus, 1, 2)},
      chip(board.Driver(), wiring), safeTiming(UsesSafeTiming()), anyClock(IsClockUnlocked())
{
}

// ---- Registers

uint16_t MicronSensor::Read(uint8_t address) const
{
    return static_cast<uint16_t>(wiring.Read(board.Driver(), address, 1));
}

uint16_t MicronSensor::GetExtendedRegister(uint32_t number)
{
    Require(number < row.extended.size(), error::unspecified);
    return Read(row.extended[number].address) & row.extended[number].mask;
}

// Past the cache, so that it stays until the setting that owns the register changes.
void MicronSensor::SetExtendedRegister(uint32_t number, uint16_t value)
{
    Require(number < row.extended.size(), error::unspecified);
    const auto [address, mask] = row.extended[number];
    const Register write{address, static_cast<uint16_t>((Read(address) & ~mask) | (value & mask))};
    wiring.Write(board.Driver(), {&write, 1}, {}, Completion::AtOnce);
}

void MicronSensor::PowerUp()
{
    chip.Invalidate();
    boardClock = 0;
    awaited = {};
    chip.Write(row.start);
}

void MicronSensor::Write(Frames frames)
{
    if (boardClock != state.clockMHz) {
        boardClock = 0;
        board.Driver().SetPixelClock(static_cast<uint16_t>(state.clockMHz * row.boardClocks));
        boardClock = state.clockMHz;
    }
    RegisterBatch timing, others;
    timing.Put(row.blank.address, state.triggered ? row.blank.triggered.value_or(state.blank) : state.blank);
    std::optional<Board::Pause> pause; // the frame under way would get another length
    if (!chip.Holds(timing)) pause.emplace(board);
    timing.Put(row.shutter.address, state.shutter);
    chip.Write(timing.registers);

    const auto hold = [this](bool on) {
        if (row.hold.mask) chip.SetBits(row.hold.address, row.hold.mask, on);
    };
    Describe(others, frames);
    if (row.hold.mask && !chip.Holds(others)) hold(true);
    chip.Write(others.registers);
    hold(false); // after a failure this is reached with the old settings
}

// Gives the board time for frames of the old timing.
void MicronSensor::Start()
{
    const std::pair now(state.clockMHz, state.triggered);
    if (std::exchange(awaited, now) == now) return;
    const auto time = static_cast<uint16_t>(std::min(1000 / state.frameRate, 65535.0));
    board.Driver().SendTimedCommand(1, time / 2, time, time);
}

void MicronSensor::Describe(RegisterBatch &batch, Frames frames) const
{
    if (frames != Frames::GoOn) DescribePicture(batch);
    DescribeGains(batch);
    for (const Switch &boost : row.boost) Put(batch, boost, Is(Prop::GainBoost));
    for (const Switch &gamma : row.gamma) Put(batch, gamma, Is(Prop::HardwareGamma));
    if (row.signal) row.signal(state, batch);
}

// ---- Picture

Reductions MicronSensor::SupportedReductions() const
{
    const auto modes = [this](Reading::Kind kind) {
        uint32_t bits = 0;
        for (const Reading &one : row.columns.readings)
            if (one.kind == kind) bits |= ModeWord::Of(one.factor, 1).bits;
        for (const Reading &one : row.rows.readings)
            if (one.kind == kind) bits |= ModeWord::Of(1, one.factor).bits;
        return bits;
    };
    return {modes(Reading::binned), row.binningKind, modes(Reading::skipped), row.subsamplingKind};
}

void MicronSensor::DescribePicture(RegisterBatch &batch) const
{
    PutWindow(batch, row.rows, binning.FactorY(), subsampling.FactorY(), aoi.top, aoi.Height());
    PutWindow(batch, row.columns, binning.FactorX(), subsampling.FactorX(), aoi.left, aoi.Width());
    batch.Put(lineBlank, row.line(*this, safeTiming).blank);
    Put(batch, row.trigger, state.triggered);
}

// ---- Time

const BoardClocks &MicronSensor::ClocksOfBoard() const
{
    const uint8_t type = board.Facts().type;
    const auto found = std::ranges::find_if(row.clocks, [&](const BoardClocks &clocks) {
        return type >= clocks.firstBoard && type <= clocks.lastBoard &&
               (!clocks.ids[0] || std::ranges::count(clocks.ids, id));
    });
    Require(found != row.clocks.end(), error::invalidCameraType);
    return *found;
}

Clocks MicronSensor::PixelClocks() const
{
    const BoardClocks &clocks = ClocksOfBoard();
    if (clocks.ids[0]) return {clocks.least, clocks.limit, clocks.standard, clocks.step};
    const uint32_t factor = ColumnFactor();
    return {std::max(clocks.least, factor > 1 ? factor * clocks.leastPerFactor : 0),
            anyClock ? row.unlockedClock
                     : std::min(clocks.most + factor * clocks.mostPerFactor, clocks.limit),
            clocks.standard};
}

void MicronSensor::SettleClock()
{
    const uint32_t factor = ColumnFactor();
    Require(factor == 1 || state.clockMHz >= factor * ClocksOfBoard().leastPerFactor,
            error::invalidPixelClock);
    Programmed::SettleClock();
}

LineTiming MicronSensor::Timing() const
{
    const double clock = 1 / (state.clockMHz * 1000.0); // ms
    const double line = row.line(*this, safeTiming).clocks * clock;
    const std::optional<int> unblanked = state.triggered ? row.shutter.triggeredMore : row.shutter.freeMore;
    return {.line = line,
            .height = aoi.Height(),
            .beside = FactorsOf(binning, subsampling).height > 1 ? row.besideReduced : row.beside,
            .leastBlank = safeTiming ? row.blank.leastSafe : row.blank.least,
            .mostBlank = row.blank.most,
            .leastShutter = row.shutter.least,
            .mostShutter = aoi.Height() + unblanked.value_or(state.blank + row.shutter.more),
            .offset = row.shutter.lateLines * line - row.shutter.earlyClocks * clock,
            .blankRounding = row.blank.rounding,
            .shutterRounding = row.shutter.rounding};
}

void MicronSensor::Settle()
{
    const LineTiming timing = Timing();
    state.shutter = timing.ShutterFor(state.exposure);
    state.exposure = timing.Exposure(state.shutter);
    state.frameRate = 1000 / timing.FrameTime(state.blank);
}

Flash MicronSensor::GlobalFlash() const
{
    if (model.globalShutter) return {};
    const LineTiming timing = Timing();
    Flash flash = timing.RollingFlash(state.blank, state.shutter, state.triggered);
    const auto &[lines, usbUs, networkUs] = row.flashOffset;
    const double offset = lines * timing.line * 1000 + (board.Facts().IsNetwork() ? networkUs : usbUs);
    if (state.triggered) flash.offset = static_cast<uint32_t>(std::max(offset, 0.0));
    return flash;
}

// ---- Signal

uint16_t MicronSensor::GainCode(int gain) const
{
    int code = gain;
    for (const GainRun &run : row.gains.runs)
        if (gain >= run.from)
            code = std::min<int>(run.code + static_cast<int>((gain - run.from) / run.steps), run.last);
    return static_cast<uint16_t>(code);
}

void MicronSensor::DescribeGains(RegisterBatch &batch) const
{
    const GainRegisters &at = row.gains;
    if (at.runs.empty()) return;
    const auto &[master, red, green, blue] = state.gains;
    if (!IsColor() || !at.colors[0]) return batch.Put(at.master, GainCode(master));
    const int gains[] = {red, green, green, blue};
    for (size_t i = 0; i < at.colors.size(); i++) batch.Put(at.colors[i], GainCode(gains[i]));
}

std::optional<double> MicronSensor::ColorGainByBoard(int gain) const
{
    if (row.gains.colors[0]) return {};
    return 1 + gain * 4 / 100.0;
}

std::array<uint32_t, 4> MicronSensor::GainFactors(int gain) const
{
    const auto percent = [](double factor) { return static_cast<uint32_t>(100 * factor + 0.5); };
    const uint32_t own = percent(row.gains.factor(GainCode(gain)));
    if (!IsColor()) return {own, 100, 100, 100};
    const std::optional<double> byBoard = ColorGainByBoard(gain);
    const uint32_t color = byBoard ? percent(*byBoard) : own;
    return {byBoard ? own : 100, color, color, color};
}

std::optional<PropRange> MicronSensor::RangeOf(Prop prop) const
{
    const bool has =
        prop == Prop::GainBoost ? !row.boost.empty() : prop == Prop::HardwareGamma && !row.gamma.empty();
    return has ? std::optional(PropRange()) : std::nullopt;
}

} // namespace sensor
