/*
 * Drives a family of sensors from a model's row, which holds the registers, window readings,
 * clocks, gains and optional functions that differ between them. The settings live in `state`:
 * DeriveClock and Derive check them and round them to what the chip can do, with the limits from
 * Timing. Write then turns them into batches of registers that go out through the cache `chip`,
 * and Start begins new frames if clock or trigger changed. boardClock, awaited and leveled
 * remember what board and chip were last set to, so PowerUp has to clear them together with the
 * cache.
 */
#include "device/sensor/micron/micron.h"
#include "oslib/time.h"
#include <algorithm>
#include <utility>

namespace sensor {

using namespace micron;
using namespace chips::micron;

namespace {

// A field with mask 0 is one the chip lacks. Skipping it here lets callers pass the fields of a
// row without checks of their own.
void Put(RegisterBatch &batch, Field field, uint16_t value)
{
    if (field.mask) batch.Put(field.address, value, field.mask);
}
void Put(RegisterBatch &batch, const Switch &which, bool on)
{
    Put(batch, which.field, on ? which.on : which.off);
}

// Finds the reading for a pair of factors, of which 1 means none. If both are above 1 the kind is
// binned and the factors multiply: binning 2 with subsampling 2 needs a binned reading of factor
// 4. A combination that the row doesn't list is refused.
const Reading &ReadingOf(const Direction &at, int binned, int skipped)
{
    const auto kind = binned > 1 ? Reading::binned : skipped > 1 ? Reading::skipped : Reading::plain;
    const int factor = binned * skipped;
    const auto reading = std::ranges::find_if(
        at.readings, [&](const Reading &one) { return one.kind == kind && one.factor == factor; });
    Require(reading != at.readings.end(), error::notSupportedByCamera);
    return *reading;
}

// The place of a window, as its register counts. `place` counts pixels of the picture.
int StartOf(const Direction &at, const Reading &reading, int place, bool mirrored)
{
    // With factor 2, first 20 and align 4, place 101 becomes 222 and then 220.
    const int first = RoundDown(reading.factor * place + reading.first, reading.align);
    const bool adjusted = at.adjust && reading.kind == Reading::binned;
    return adjusted ? at.adjust(first, reading.factor, mirrored) : first;
}

// Writes the window in one direction. Place and size count pixels of the picture.
void AppendWindow(RegisterBatch &batch, const Direction &at, const Reading &reading, int place, int size,
                  bool mirrored)
{
    // The codes of a reading stand in the order of `modes`, so both are read with the same index.
    for (size_t i = 0; i < at.modes.size(); i++) Put(batch, at.modes[i], reading.codes[i]);
    batch.Put(at.place, StartOf(at, reading, place, mirrored));
    // With place 100, size 640, factor 2 and extra -1 the register gets 1279, or 1479 if it holds
    // the end.
    batch.Put(at.size, reading.factor * (at.holdsEnd ? place + size : size) + reading.extra);
}

} // namespace

// `wiring` has to stay declared before `chip`, which is built from it.
MicronSensor::MicronSensor(const MicronModel &row, uint16_t id, Board &board)
    : Programmed(row.common, id, board), row(row), wiring{Wiring::Transport::I2c, I2cBus(row.bus, 1, 2)},
      chip(board.Driver(), wiring), safeTiming(UsesSafeTiming()), clockUnlocked(IsClockUnlocked())
{
    if (row.calibrationVersion) calibration = ReadCalibration(board.Driver(), row.calibrationVersion);
}

// ---- Registers

uint16_t MicronSensor::Read(uint8_t address) const
{
    // The address has eight bits and so can't name a page. Paged chips must stand on their first
    // page here, as Send leaves them.
    return static_cast<uint16_t>(wiring.Read(board.Driver(), address));
}

uint16_t MicronSensor::GetExtendedRegister(uint32_t number)
{
    Require(number < row.extended.size(), error::unspecified);
    return Read(row.extended[number].address) & row.extended[number].mask;
}

// Writes past the cache, so that the value stays until the setting that owns the register changes.
void MicronSensor::SetExtendedRegister(uint32_t number, uint16_t value)
{
    Require(number < row.extended.size(), error::unspecified);
    const auto [address, mask] = row.extended[number];
    // Bits outside the mask keep what the chip holds now: with mask 0x00FF, a register at 0x1234
    // and the value 0xABCD, it writes 0x12CD.
    wiring.Write(board.Driver(), address, static_cast<uint16_t>((Read(address) & ~mask) | (value & mask)));
}

// Writes a list of registers, with pauses and pages. Before and after it the chip stands on its first page.
void MicronSensor::Send(std::span<const Register> registers)
{
    // Registers that already hold their value are left out, but a pause is kept even if its
    // neighbours were. On paged chips the page comes from the upper byte, so address 0x235 chooses
    // page 2 first.
    for (const Register &write : registers) {
        if (write.address == noRegister) {
            oslib::Sleep(write.value);
        } else if (!chip.Holds(write)) {
            if (row.paged) chip.Write(pageChoice, write.address / page1);
            chip.Write({&write, 1});
        }
    }
    if (row.paged) chip.Write(pageChoice, 0);
}

// If the record can't be read, the camera counts as one without a calibration.
Calibration micron::ReadCalibration(CDriver &driver, uint8_t minVersion)
{
    // The record starts as zeros and is assigned only when the read succeeds, so a failed read
    // doesn't pass the check of the letters below.
    Calibration record{};
    Attempt([&] { record = driver.ReadMemory<Calibration>(memoryMap.micronCalibration); });
    const bool valid = record[0] == 'N' && record[1] == 'F' && record[2] == '1' && record[4] >= minVersion;
    return valid ? record : Calibration();
}

void MicronSensor::ReadBack()
{
    // Rows without this test keep the default that the setting already has.
    if (row.isCalibrated) state.automaticBlackLevel = !row.isCalibrated(calibration);
}

void MicronSensor::PowerUp()
{
    // Has to come before the start values are sent, or Send would skip those that the cache still
    // believes to be in the chip.
    chip.Invalidate();
    boardClock = 0;
    awaited = {};
    // Without a level the next Write calls the row's `relevel`, and tells it that the chip was
    // reset.
    leveled.reset();
    Send(row.start);
    if (row.prepare) row.prepare(*this, board, chip);
}

void MicronSensor::WriteClock()
{
    if (boardClock == state.clockMHz || model.start.HasFixedClock(id)) return;
    // Cleared first, so that a failed call leaves no clock on record and the next Write tries
    // again. The comparison is in MHz of the pixel clock, while the board gets a multiple: 48 with
    // boardClocks 2 sends 96.
    boardClock = 0;
    board.Driver().SetPixelClock(static_cast<uint16_t>(state.clockMHz * row.boardClocks));
    boardClock = state.clockMHz;
}

// The order matters: clock, blanking and shutter, window and other settings, then the black level,
// which is found with the new settings in place. `leveled` changes last, so after a failure on the
// way the next Write levels again.
void MicronSensor::Write(Frames frames)
{
    const Darkness darkness{OwnTestImage().image, state.automaticBlackLevel};
    const bool relevels = row.relevel && leveled != darkness;
    if (relevels && leveled) chip.Invalidate(); // the chip has put offsets of its own into its registers

    WriteClock();
    RegisterBatch timing, others;
    timing.Put(row.blank.address, state.triggered ? row.blank.triggered.value_or(state.blank) : state.blank);
    std::optional<Board::Pause> pause; // new blanking would change the frame that is under way
    // The batch holds just the blanking at this point, so a new shutter alone doesn't pause the
    // board. The pause lives until Write returns and covers the later steps too.
    if (!chip.Holds(timing)) pause.emplace(board);
    timing.Put(row.shutter.address, state.shutter);
    Send(timing.registers);

    if (frames == Frames::Move && !row.hold.mask) MoveWindow();
    const auto hold = [this](bool on) {
        if (row.hold.mask) chip.SetBits(row.hold.address, row.hold.mask, on);
    };
    AppendSettings(others, frames);
    // Changes are held back only if there is something to change. Chips without a hold bit had
    // their window moved above instead.
    if (row.hold.mask && !chip.Holds(others)) hold(true);
    Send(others.registers);
    hold(false); // also after a failure, as the old settings are then written the same way

    if (relevels) row.relevel(*this, leveled, chip);
    leveled = darkness;
}

void MicronSensor::MoveWindow()
{
    RegisterBatch window;
    AppendPicture(window);
    // AppendPicture also adds modes, line blanking and trigger. Only registers numbered up to
    // columnCount stay, and these go out in one piece.
    std::erase_if(window.registers, [](const Register &one) { return one.address > columnCount; });
    chip.WriteTogether(std::move(window));
}

// After a new clock or trigger: begins a frame with the new timing, and lets the board drop those with the
// old one.
void MicronSensor::Start()
{
    // PowerUp leaves clock 0 and no trigger in `awaited`, so the first Start after it sees a
    // change, and a trigger that is on counts as new.
    const std::pair now(state.clockMHz, state.triggered), before = std::exchange(awaited, now);
    if (before == now) return;
    const auto &restart = row.restart;
    const bool newTrigger = before.second != state.triggered;
    // Without triggers a frame is begun after either change. With triggers that happens only if
    // the trigger is new and the row asks for it.
    if (!state.triggered || (restart.triggeredToo && newTrigger))
        wiring.Write(board.Driver(), restart.writes);
    LetBoardWait(newTrigger ? restart.afterTrigger : restart.afterClock);
    if (restart.pause && IsPowered()) oslib::Sleep(restart.pause(FrameMs(), newTrigger));
    if (restart.rearmsBoard && !state.triggered && (newTrigger || !IsPowered())) RearmTrigger();
}

void MicronSensor::LetBoardWait(uint32_t frames)
{
    // At 20 frames per second, two frames give the times 25, 50 and 100 ms. With no frames nothing
    // is sent.
    if (frames) board.Driver().SendTimedCommand(FrameMs() / 2, FrameMs(), frames * FrameMs());
}

void MicronSensor::RearmTrigger()
{
    constexpr uint8_t line = 0x04;
    if (board.Facts().IsNetwork() || board.Facts().fullRateLink) return;
    // Clears the line, sets it and clears it again. A board that doesn't know the command is
    // accepted, while other errors are thrown.
    for (const uint8_t level : {uint8_t(0), line, uint8_t(0)}) {
        const KEM_RETURN_CODE code =
            CodeOf([&] { board.Driver().Send(Packet(Packet::SetLevels).Put(3, line).Put(4, level), 6); });
        Require(code == error::none || code == error::notSupported, code);
    }
}

void MicronSensor::AppendSettings(RegisterBatch &batch, Frames frames) const
{
    // The picture is left out while frames keep running, and with it line blanking and trigger.
    // Rows with `adjust` for columns get it regardless, as the start of their window also depends
    // on mirroring.
    if (frames != Frames::KeepRunning || row.columns.adjust) AppendPicture(batch);
    AppendGains(batch);
    for (const Switch &boost : row.boost) Put(batch, boost, Is(Prop::GainBoost));
    for (const Switch &gamma : row.gamma) Put(batch, gamma, Is(Prop::HardwareGamma));
    if (row.signal) row.signal(*this, batch);
}

// ---- Picture

Reductions MicronSensor::SupportedReductions() const
{
    // Columns and rows are listed apart: binning columns by 2 and rows by 2 or 4 yields the bits
    // for 2x1, 1x2 and 1x4.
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

PixelShifts MicronSensor::HotPixelShifts() const
{
    PixelShifts shifts = Sensor::HotPixelShifts();
    if (IsColor())
        shifts.x = ReadingOf(row.columns, onChip.binning.FactorX(), 1).colorShift.value_or(shifts.x);
    return shifts;
}

int MicronSensor::FirstColumn() const
{
    const Reading &reading = ReadingOf(row.columns, onChip.binning.FactorX(), onChip.subsampling.FactorX());
    const int begin = StartOf(row.columns, reading, onChip.area.left, state.mirror & VX_MIRROR_LEFT_RIGHT);
    // Takes off the offset that StartOf added. With wholeCells and factor 2, column 6 becomes 4,
    // the start of its cell of four.
    return RoundDown(begin - reading.first, row.columns.wholeCells ? 2 * reading.factor : 1);
}

void MicronSensor::AppendPicture(RegisterBatch &batch) const
{
    AppendWindow(batch, row.rows, ReadingOf(row.rows, onChip.binning.FactorY(), onChip.subsampling.FactorY()),
                 onChip.area.top, onChip.area.Height(), state.mirror & VX_MIRROR_UP_DOWN);
    AppendWindow(batch, row.columns,
                 ReadingOf(row.columns, onChip.binning.FactorX(), onChip.subsampling.FactorX()),
                 onChip.area.left, onChip.area.Width(), state.mirror & VX_MIRROR_LEFT_RIGHT);
    batch.Put(lineBlank, PresentLine().blank);
    Put(batch, row.trigger, state.triggered);
}

// ---- Time

const BoardClocks &MicronSensor::ClocksOfBoard() const
{
    const uint8_t type = board.Facts().type;
    // The first fit wins, so a row for certain ids has to stand before a general one for the same
    // boards.
    const auto found = std::ranges::find_if(row.clocks, [&](const BoardClocks &clocks) {
        return type >= clocks.firstBoard && type <= clocks.lastBoard &&
               (!clocks.ids[0] || std::ranges::count(clocks.ids, id));
    });
    Require(found != row.clocks.end() && (row.boards.empty() || std::ranges::count(row.boards, type)),
            error::invalidCameraType);
    return *found;
}

Clocks MicronSensor::PixelClocks() const
{
    const BoardClocks &clocks = ClocksOfBoard();
    if (const uint32_t fixed = PowerUpSteps::fixedMHz; model.start.HasFixedClock(id))
        return {fixed, fixed, fixed};
    if (clocks.ids[0]) return {clocks.min, clocks.limit, clocks.standard, clocks.step};
    // With factor 2, min 5, minPerFactor 8, max 30, maxPerFactor 10 and limit 43 the range is 16
    // to 43 MHz. Factor 1 also adds one maxPerFactor to the maximum.
    const uint32_t factor = ColumnFactor();
    return {.min = std::max(clocks.min, factor > 1 ? factor * clocks.minPerFactor : 0),
            .max = std::min(clocks.max + factor * clocks.maxPerFactor, clocks.limit),
            .standard = clocks.standard,
            .unlocked = clockUnlocked ? row.unlockedClock : 0};
}

void MicronSensor::DeriveClock()
{
    const uint32_t factor = ColumnFactor();
    // A clock too low for the reduced columns is refused, not raised: with minPerFactor 8 and
    // factor 2, 12 MHz fails.
    Require(factor == 1 || state.clockMHz >= factor * ClocksOfBoard().minPerFactor, error::invalidPixelClock);
    Programmed::DeriveClock();
}

// Gives the limits for the present area, clock and trigger. As the longest shutter includes
// state.blank, the blanking has to be chosen before the shutter is derived.
LineTiming MicronSensor::Timing() const
{
    // At 40 MHz a clock takes 0.000025 ms, so a line of 1600 clocks takes 0.04 ms.
    const double clock = 1 / (state.clockMHz * 1000.0); // ms
    const double line = PresentLine().clocks * clock;
    const std::optional<int> unblanked = state.triggered ? row.shutter.triggeredMore : row.shutter.freeMore;
    const int minBlank = safeTiming ? row.blank.minSafe : row.blank.min;
    return {.line = line,
            .height = onChip.area.Height(),
            .overheadLines = onChip.Factors().height > 1 ? row.overheadLinesReduced : row.overheadLines,
            .minBlank = minBlank,
            .maxBlank = state.triggered && row.blank.minIfTriggered ? minBlank : row.blank.max,
            .minShutter = row.shutter.min,
            .maxShutter = onChip.area.Height() + unblanked.value_or(state.blank + row.shutter.more),
            .offset = row.shutter.moreLines * line - row.shutter.earlyClocks * clock,
            .blankRounding = row.blank.rounding,
            .shutterRounding = row.shutter.rounding};
}

void MicronSensor::Derive()
{
    Require(state.automaticBlackLevel || !row.onlyAutomaticBlackLevel);
    if (!HasMasterGain()) state.gains.master = 0;

    const LineTiming timing = Timing();
    // The exposure is computed back from whole lines, so that `state` tells what the chip really
    // does. With lines of 0.04 ms, no offset and rounding down, 1.03 ms becomes 25 lines and 1.00
    // ms.
    state.shutter = timing.ShutterFor(state.exposure);
    state.exposure = timing.Exposure(state.shutter);
    // Where triggers force the smallest blanking, only the frame rate is computed with it.
    // state.blank keeps its value for the time after the trigger.
    state.frameRate = 1000 / timing.FrameTime(std::min(state.blank, timing.maxBlank));
}

Flash MicronSensor::GlobalFlash() const
{
    if (model.globalShutter) return {.refusal = error::notSupportedByCamera};
    const LineTiming timing = Timing();
    Flash flash = timing.RollingFlash(state.blank, state.shutter, state.triggered);
    const auto &[lines, usbUs, networkUs] = row.flashOffset;
    // In microseconds: 2 lines of 0.04 ms give 80, plus the delay of the link. A negative sum is
    // raised to 0 before it becomes unsigned.
    const double offset = lines * timing.line * 1000 + (board.Facts().IsNetwork() ? networkUs : usbUs);
    if (state.triggered) flash.offset = static_cast<uint32_t>(std::max(offset, 0.0));
    return flash;
}

// ---- Signal

uint16_t MicronSensor::GainCode(int gain) const
{
    // The last run that begins at or below the gain decides, so runs must be in rising order. A
    // run from 0 with steps 2, code 8 and last 32 turns gain 20 into 18, and gain 60 into 32.
    // Without a run the gain is its own code.
    int code = gain;
    for (const GainRun &run : row.gains.runs)
        if (gain >= run.from)
            code = std::min<int>(run.code + static_cast<int>((gain - run.from) / run.steps), run.last);
    return static_cast<uint16_t>(code);
}

void MicronSensor::AppendGains(RegisterBatch &batch) const
{
    const GainRegisters &at = row.gains;
    if (at.runs.empty()) return;
    const int master = state.gains.master;
    // Colour sensors use this register only if they have none for colours. Mono sensors without it
    // get the master gain in all four colour registers.
    if (at.master && !(IsColor() && at.colors[0])) return batch.Put(at.master, GainCode(master));
    AppendColorGains(batch, [&](int gain) { return GainCode(IsColor() ? gain : master); });
}

void MicronSensor::AppendColorGains(RegisterBatch &batch, const std::function<int(int)> &code,
                                    uint32_t mask) const
{
    // For a mono sensor `code` gets default gains, so it has to bring in the master gain itself,
    // as AppendGains does.
    const auto [master, red, green, blue] = IsColor() ? state.gains : Gains();
    for (size_t i = 0; const int gain : {red, green, green, blue})
        batch.Put(row.gains.colors[i++], code(gain), mask);
}

std::optional<double> MicronSensor::ColorGainByBoard(int gain) const
{
    // Nothing means that the chip amplifies colours itself. Otherwise the board does so in steps
    // of 4 percent: gain 25 doubles.
    if (row.gains.colors[0]) return {};
    return 1 + gain * 4 / 100.0;
}

Amplification MicronSensor::AmplificationAt(int gain) const
{
    Amplification all;
    if (row.gains.factors) {
        all = row.gains.factors(*this, gain);
    } else {
        // The factor comes from the code, not the gain, so it includes the rounding of the
        // register. A row without `factors` must have `factor`.
        const double own = row.gains.factor(GainCode(gain));
        all = {Percent(own), Percent(ColorGainByBoard(gain).value_or(own))};
    }
    if (!HasMasterGain()) all.master = 100;
    return all;
}

std::pair<uint32_t, uint32_t> MicronSensor::TestImageRange(uint32_t image) const
{
    return {0, image == VX_TEST_IMAGE_LEVEL ? 0xFFF : 0};
}

std::optional<PropRange> MicronSensor::RangeOf(Prop prop) const
{
    const bool boosts = !row.boost.empty() || (row.boostsColors && IsColor());
    return RangeIf((prop == Prop::GainBoost && boosts) ||
                   (prop == Prop::HardwareGamma && !row.gamma.empty()));
}

} // namespace sensor
