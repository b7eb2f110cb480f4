// How a PYTHON sensor is started and changed. For most changes it stands still. Another pixel clock, or
// switching knee points on or off, takes a new start that begins with switching its supplies off.
#include "device/sensor/python/python.h"
#include "core/settings.h"
#include "oslib/time.h"
#include <algorithm>
#include <bit>

namespace sensor {

using namespace python;

namespace {

constexpr uint32_t captureOptionFlag = 2, levelTriggerFlag = 8; // of the capture configuration

// clang-format off
constexpr Register clocksOn[] = {
    {clockGenerator, 0, 7}, {20, 1}, {9, 0}, {clockGenerator, 2, 7}, {34, 1}};
constexpr Register clocksOff[] = {{34, 0}, {clockGenerator, 0, 3}, {9, 9}, {16, 0}, {8, 0x99}, {20, 0}};
constexpr Register blocksOn[] = {
    {clockGenerator, 1, 1}, {10, 0}, {64, 1}, {72, 7, 7}, {40, 3}, {48, 1}, {112, 7}};
// Ends the sending of frames first, then undoes blocksOn in reverse order. blocksOn doesn't set
// sendsFrames again; Start() does that itself once the link is up.
constexpr Register blocksOff[] = {
    {general, 0, sendsFrames}, {112, 0}, {48, 0}, {40, 0}, {72, 0, 7}, {64, 0}, {10, 0x999}};
constexpr Register synchronizationWords[] = {
    {117, 0x2A}, {118, 0x15}, {119, 0x35}, {120, 0x25}, {121, 0x2B}, {122, 0x16}, {123, 0x36}, {124, 0x26},
    {125, 0x59}, {126, 0x3A6}};
// clang-format on

void Append(RegisterBatch &batch, std::span<const Register> registers)
{
    batch.registers.insert(batch.registers.end(), registers.begin(), registers.end());
}

// The words go to consecutive addresses from programStart on, after the registers: three words
// fill programStart to programStart + 2.
void Append(RegisterBatch &batch, const Program &program)
{
    Append(batch, program.registers);
    for (uint32_t address = programStart; const uint16_t word : program.words) batch.Write(address++, word);
}

// Some boards need another bias for the sensor, and more gain. They are known by the part number in their
// memory.
bool IsWeakBoard(CDriver &driver)
{
    const auto label = driver.ReadMemory<std::array<char, memoryMap.partNumber.size>>(memoryMap.partNumber);
    const std::string_view text(label.data(), label.size());
    return text == "PNOVX000500" || text == "PNOVX001300";
}

} // namespace

// Null if no row has this id.
std::unique_ptr<ProgrammedSensor> MakePython(uint16_t id, Board &board)
{
    const auto *row = FindRow(Models(), id);
    return row ? std::make_unique<PythonSensor>(*row, id, board) : nullptr;
}

// Extended clocks depend on the series: the small one needs the setting to be 1, the tiny one has
// them, and the large one has them unless the board is on the network. A setting that is absent
// counts as off, since an empty optional doesn't equal 1.
PythonSensor::PythonSensor(const PythonModel &row, uint16_t id, Board &board)
    : Programmed(row.common, id, board), row(row), series(row.series),
      offersExtendedClocks(series.kind == Series::small
                               ? settings::ReadDword("OnSemiSmallExtendedRangeSupported") == 1u
                               : series.kind == Series::tiny || !board.Facts().IsNetwork()),
      overclocks(settings::ReadDword("OnSemiSmallExtendedRangeOverclocking") == 1u),
      chip(board.Driver(), wiring), link(board.Driver()), correction(board.Driver())
{
    Require(board.Facts().IsUsb() || board.Facts().IsNetwork());
    if (!series.knees.words.empty()) state.hdr.points = {{80, 30}, {95, 50}};
}

// Drops what was known of the chip and the board from before. With loaded empty, the next Write()
// that stops the chip uploads everything again.
void PythonSensor::PowerUp()
{
    loaded.reset();
    cropped.reset();
    correction.Forget();
    weakBoard = series.kind == Series::small && IsWeakBoard(board.Driver());
    ReadNoiseTable(); // a broken table must not keep the camera from opening
}

void PythonSensor::PowerDown()
{
    // When Upload() calls this for a new clock, the state already holds that new clock. The chip
    // still runs with the loaded one, so its code is taken first, before loaded is cleared.
    const uint16_t clockCode = loaded ? loaded->clock.BoardCode() : Clock().BoardCode();
    loaded.reset();
    Stop();
    chip.Write(clocksOff);
    board.Driver().SendSwitchCommand(false, 1, clockCode);
}

// Gives the chip a cold start: supplies off, link and pixel clock set, supplies on, then all start
// registers in one batch. loaded is set last. If a step before fails, it stays empty, so the next
// Write() that stops the chip tries the whole start again.
void PythonSensor::Upload(const Loaded &load)
{
    constexpr uint8_t allSupplies = 7;
    constexpr uint16_t firstOfSecondMake = 584; // sensor ids from here on are chips of a second make
    const python::Clock &clock = load.clock;
    CDriver &driver = board.Driver();
    if (loaded) PowerDown();
    link.PowerDown();
    driver.SendSwitchCommand(false, allSupplies, 20);
    oslib::Sleep(20);
    if (series.kind != Series::tiny) ConfigureLink();
    driver.SetPixelClock(clock.BoardCode());
    driver.SendSwitchCommand(true, allSupplies, clock.BoardCode());
    oslib::Sleep(20);

    // The chip has lost its registers with its supplies, so remembered values no longer hold.
    chip.Invalidate();
    const uint32_t size = chip.Read(identity) & sizeOfChip;
    // Without an identity in the row, the size is compared with itself and passes.
    Require(size == row.identity.value_or(size), error::unspecified);

    RegisterBatch batch;
    batch.Put(chipKind, IsColor() + (id >= firstOfSecondMake ? 12 : 0));
    if (series.kind == Series::tiny) batch.Write(clockGenerator, 0x2000);
    if (series.kind == Series::large) batch.Put(clockGenerator, clock.eightBits * eightBits, eightBits);
    Append(batch, clocksOn);
    Append(batch, series.start);
    batch.Put(blackCalibration, clock.eightBits << 13, 0x2000);
    // Counts the thresholds that the link clock has reached: 180 gives 0, 240 gives 1, 250 gives 2
    // and 400 gives 3.
    const int range =
        series.kind == Series::tiny ? 0 : (clock.link >= 200) + (clock.link >= 250) + (clock.link >= 375);
    batch.Put(clockGenerator, range << 12, 0x3000);
    Append(batch, synchronizationWords);
    if (series.kind != Series::large)
        batch.Write(bias, series.kind == Series::tiny ? 0xA91F : weakBoard ? 0x53C8 : 0x5367);
    if (clock.shortRows && series.kind == Series::small) batch.Write(220, 0x3828);
    if (clock.shortRows) batch.Write(darkRows, darkRowsOfShortRows);
    // Knee points need registers and a program of their own, which is why switching them on or off
    // takes a new start.
    if (load.knees) Append(batch, series.knees);
    chip.Write(batch.registers);
    loaded = load;
}

void PythonSensor::ConfigureLink()
{
    const python::Clock clock = Clock();
    // The number of channels is passed as its power of two, 8 as 3 and 1 as 0. It must be a power
    // of two.
    const auto channels = static_cast<uint32_t>(std::countr_zero(clock.channels));
    const uint32_t reduced = onChip.Factors().width > 1;
    LvdsWords words = LvdsFormat{.clock = clock.link,
                                 .depth = clock.eightBits ? LvdsFormat::eightBits : uint8_t{VX_BIT_DEPTH_10},
                                 .rate = LinkClass(),
                                 .newerNetwork = board.Facts().Kind().newerNetwork}
                          .Words();
    words.control |= channels << 12;
    // Bit 0 marks a reduced width, bit 1 a reduced width in color, bits 2 and 3 hold kernel / 8,
    // and the upper half holds the width. A monochrome large sensor at its full 2592 columns gives
    // 0x0A200008. The mask below covers just these bits.
    words.configuration = reduced | (reduced & IsColor()) << 1 |
                          static_cast<uint32_t>(series.kernel / 8) << 2 |
                          static_cast<uint32_t>(onChip.area.Width()) << 16;
    words.configurationMask = 0xFFFF000F;
    link.Configure(words);
    board.ResendConfiguration();
}

void PythonSensor::Stop()
{
    link.PowerDown();
    chip.Write(blocksOff);
}

// The chip sends frames only after the link is powered up, so that the first frame finds a
// receiver. Stop() takes the link down before the chip's blocks.
void PythonSensor::Start()
{
    chip.Write(blocksOn);
    if (series.kind != Series::tiny) {
        const int halvings = std::countr_zero(series.channels / Clock().channels);
        // The small series uses code 3, not 2, for a quarter of its channels. The large series
        // uses the number of halvings itself.
        const int code = series.kind == Series::small && halvings == 2 ? 3 : halvings;
        chip.Write(clockGenerator, static_cast<uint32_t>(code) << fewerChannels, 3 << fewerChannels);
    }
    link.PowerUp();
    chip.SetBits(general, sendsFrames, true);
    // The cap of 32767 lets the doubled time, 65534, still fit 16 bits. At 50 frames per second
    // and one readout, the times are 20, 40 and 40 ms.
    const auto frameMs = static_cast<uint16_t>(std::min(1000 / state.frameRate / Readouts(), 32767.0));
    board.Driver().SendTimedCommand(frameMs, static_cast<uint16_t>(2 * frameMs), 2u * frameMs);
}

// Brings chip and board in line with the state, as far as the kind of change demands. Timing,
// signal and knee points are written each time, windows unless the frames keep running, and modes
// and the link from Frames::Stop on. An upload comes before the batch is sent, as it would wipe
// out the batch's values.
void PythonSensor::Write(Frames frames)
{
    RegisterBatch batch;
    std::optional<LineCrop> crop; // nothing: it stays as it is
    if (frames != Frames::KeepRunning) crop = AppendWindows(batch);
    if (frames >= Frames::Stop) {
        // An empty loaded differs from any load, so the first start uploads too.
        if (const Loaded load{Clock(), state.hdr.on, HasOption(newStart)}; loaded != load) Upload(load);
        board.SetSensorFlags(captureOptionFlag, Is(Prop::CaptureOption));
        board.SetSensorFlags(levelTriggerFlag, Is(Prop::LevelTrigger));
        // Needed even without an upload, since the width, and whether it is reduced, can change
        // without a new start.
        ConfigureLink();
        WritePartialReadout(board, state.partial, onChip.area.Height());
        AppendModes(batch);
        AppendTestImage(batch);
    }
    AppendTiming(batch);
    AppendSignal(batch);
    AppendKnees(batch);
    // The board must never wait for a line that the chip doesn't send. So it keeps all lines before the chip
    // changes its windows, and drops some of them afterwards.
    if (crop && !crop->count) CropLines(*crop);
    // A running chip takes the batch between two frames, so that no frame mixes old and new
    // values. A move without a capture needn't wait.
    const bool waits = frames == Frames::KeepRunning || (frames == Frames::Move && board.IsCapturing());
    chip.Send(batch, waits ? Completion::BetweenFrames : Completion::AtOnce);
    if (crop && crop->count) CropLines(*crop);
    // The correction has an entry for each column read, so it follows the windows, the binning and
    // the clock.
    if (frames != Frames::KeepRunning) WriteNoiseCorrection();
}

void PythonSensor::AppendModes(RegisterBatch &batch) const
{
    const bool largeKnees = series.kind == Series::large && state.hdr.on;
    batch.Write(general,
                (Clock().shortRows || largeKnees ? 0xC : 0) | (IsTriggered() ? 0x2820 | waitsForTrigger : 0) |
                    (onChip.subsampling.bits ? skipsPixels : 0) | (onChip.binning.bits ? joinsPixels : 0),
                1, 0x39BC);
    // Bit 0 stands for halving x, bit 1 for y: factors 2 and 1 give 1, 2 and 2 give 3. Larger
    // factors don't fit these two bits.
    const auto bits = [](ModeWord mode) { return (mode.FactorX() - 1) | (mode.FactorY() - 1) << 1; };
    batch.Put(integration, bits(onChip.subsampling) << skippedAxes | bits(onChip.binning) << joinedAxes,
              0x3C00);
    const bool lastPass = state.pass && *state.pass + 1 == Passes().size();
    // The last pass of a calibration takes precedence over knee points, and these over the
    // throttle of a fast clock.
    batch.Write(lineDelay, lastPass ? 0xFF00 : largeKnees ? 0x5000 : Throttle().word);
}

std::optional<Sequenced> PythonSensor::SequencedRegisters()
{
    // The PYTHON 480 moves its windows by four rows, and the board crops the rest.
    const auto rows = series.kind == Series::tiny
                          ? Sequenced::Places{{AddressRange{firstWindow + 1}}, {}, {ability::lineCrop, 4}}
                          : Sequenced::Places{{{firstWindow + 1, firstWindow + 2}}};
    Sequenced::Places exposure{{{integration}, {frameHalfRows, kneeHalfRows + 1}},
                               {exposureTimer, restTimer, prescaler}};
    // AppendKnees() derives these timers from the exposure, so they must change along with it.
    if (!series.knees.words.empty())
        for (uint8_t timer = kneeTimers; timer < prescaler; timer++) exposure.timers.push_back(timer);
    return Sequenced{
        .chip = chip,
        .exposure = exposure,
        .gain = {{{analogGain, digitalGain}}, {}, IsColor() ? Sequenced::colorGains : Sequenced::Record()},
        .x = {{AddressRange{firstWindow}}},
        .y = rows};
}

} // namespace sensor
