/*
 * Brings a sensor up, programs it and starts or stops its pictures, taking what differs between
 * chips from the model's row and its generation. PowerUp leaves the chip in standby with its start
 * values, Write programs it, and Start wakes it before it opens the way to the computer. Write
 * gathers the window registers in a batch and hands them to WriteTiming, so that area and times
 * change in the same frame. The clock tables are read once, on construction, and the register
 * cache has to be invalidated whenever the chip loses its supplies.
 */
#include "device/sensor/imx/imx.h"
#include "core/settings.h"
#include "device/sensor/formats.h"
#include "oslib/time.h"
#include <algorithm>
#include <bit>

namespace sensor {

using namespace imx;

namespace {

constexpr uint16_t dataPath = 0x1A1; // configuration register of the board; bit 0: on, bit 1: shutter mode

// The clocks for samples of 10 and of 12 bits. A setting adds the highest one of 12 bits to those of 10.
std::array<ClockTable, 2> ReadClocks(const ImxModel &row, const BoardFacts &facts)
{
    std::array<ClockTable, 2> clocks;
    const bool network = facts.IsNetwork();
    if (row.tenBits) clocks[0] = ClocksOf(*row.tenBits, row.lowestClock, network);
    if (row.twelveBits) clocks[1] = ClocksOf(*row.twelveBits, row.lowestClock, network);
    // The table is ordered by MHz, so rbegin is the fastest clock. A row that sets sharesClocks
    // must have a plan for 12 bits, or there is no last entry to read. insert leaves an existing
    // clock of the same MHz in place.
    if (row.sharesClocks && !network && settings::ReadDword("SonyAdditional10BitPixelclockSupported") == 1u)
        clocks[0].insert(*clocks[1].rbegin());
    return clocks;
}

} // namespace

std::unique_ptr<ProgrammedSensor> MakeImx(uint16_t id, Board &board)
{
    const auto *row = FindRow(Models(), id);
    return row ? std::make_unique<ImxSensor>(*row, id, board) : nullptr;
}

// Row, generation and map are kept as references, so they must outlive the sensor; the static
// model tables do.
ImxSensor::ImxSensor(const ImxModel &row, uint16_t id, Board &board)
    : Programmed(row.common, id, board), row(row), generation(*row.generation), map(generation.map),
      clocks(ReadClocks(row, board.Facts())), chip(board.Driver(), generation.wiring), link(board.Driver())
{
    Require(board.Facts().Kind().lvds);
    // AllClocks picks its table by this depth. A row without a plan for 10 bits, such as that of
    // the IMX264, starts with 12, as its other table is empty.
    state.depth = row.standardDepth;
}

// ---- Life

// The supplies go off first, which resets the chip.
void ImxSensor::PowerUp()
{
    constexpr uint16_t startClock = 74;
    constexpr uint8_t allSupplies = 7;
    CDriver &driver = board.Driver();
    link.PowerDown();
    SetDataPath(false);
    driver.SendSwitchCommand(false, allSupplies, startClock);
    driver.SetPixelClock(startClock);
    driver.SendSwitchCommand(true, allSupplies, startClock);
    oslib::Sleep(20);

    // The reset has undone what was written before, so the remembered register values no longer
    // hold.
    chip.Invalidate();
    chip.SetBits(map.standby, map.standbyBits, true);
    chip.Write(row.start);
    // The patch has to follow the list whose values it replaces.
    chip.Write(row.startPatch);
    if (map.mono) chip.SetBits(map.mono, 1, !IsColor());
}

void ImxSensor::PowerDown()
{
    Stop();
    board.Driver().SendSwitchCommand(false, 1, 74);
}

// Checks that the chip is the model, and has the colours, that the sensor id says.
void ImxSensor::CheckIdentity()
{
    if (!map.identity) return;
    const uint32_t low = chip.Read(map.identity), high = chip.Read(map.identity + 1);
    // The number has nine bits: seven from the high register and two from the top of the low one.
    // For 174, high holds 43 and low begins with binary 10: 43 * 4 + 2 = 174. Bit 7 of high marks
    // a monochrome chip.
    const uint32_t number = (high & 0x7F) << 2 | low >> 6;
    const bool isColor = !(high & 0x80);
    Require(std::to_string(number) == model.type.number && isColor == IsColor() &&
                !(low & row.clearIdentityBits),
            error::sensorInitialization);
}

void ImxSensor::SetDataPath(bool on)
{
    // Switching off clears bit 1 only with the shutter option. From 3 the word goes to 0 with the
    // option and to 2 without; other bits stay.
    const uint32_t word = board.Driver().ReadConfigRegister(dataPath), off = Is(Prop::ShutterOption) ? 3 : 1;
    board.Driver().WriteConfigRegister(dataPath, on ? word | 1 : word & ~off);
}

void ImxSensor::RenewTrigger()
{
    // Only long lines need a pause. A line of 3700 clocks lasts 50 us, so 20 lines make 1 ms and
    // each step waits 11 ms; below 1 ms the cast gives 0 and there is no wait.
    const auto linesMs = static_cast<uint32_t>(20 * LineUs() / 1000);
    for (const bool on : {false, true}) {
        chip.SetBits(map.trigger, 1, on);
        oslib::Sleep(linesMs ? linesMs + 10 : 0);
    }
}

void ImxSensor::Stop()
{
    link.PowerDown();
    SetDataPath(false);
    chip.SetBits(map.standby, map.standbyBits, true);
}

// Undoes Stop in the reverse order: the chip runs and has settled before the link is powered up.
void ImxSensor::Start()
{
    chip.SetBits(map.standby, 1, false);
    if (map.standbyBits != 1) { // this chip wakes in two steps
        oslib::Sleep(10);
        chip.SetBits(map.standby, map.standbyBits, false);
        oslib::Sleep(20);
    }
    SetDataPath(true);
    oslib::Sleep(generation.settleMs + 10);
    link.PowerUp();
    // WriteSettings left this bit clear for such a chip, so the trigger mode takes effect only
    // here.
    if (generation.lateTrigger) chip.SetBits(map.trigger, 1, IsTriggered());
    // The time has to fit 16 bits: 25 frames per second give 40 ms, and a frame of 100 s is cut to
    // 65535 ms.
    const auto frameMs = static_cast<uint16_t>(std::min(1000 / state.frameRate, 65535.0));
    if (IsTriggered())
        oslib::Sleep(20);
    else
        board.Driver().SendTimedCommand(frameMs, frameMs, frameMs);
    if (!IsPowered()) CheckIdentity();
}

// ---- Changes

void ImxSensor::Write(Frames frames)
{
    RegisterBatch windows;
    Window crop;
    // While frames keep running the batch stays empty and only times and signal are written. The
    // crop of the board changes only when the chip is stopped.
    if (frames != Frames::KeepRunning) crop = AppendWindows(windows);
    if (frames >= Frames::Stop) {
        WriteSettings();
        CropOnBoard(crop);
    }
    WriteTiming(std::move(windows));
}

// Writes the settings that only change while the chip stands still.
void ImxSensor::WriteSettings()
{
    WriteClock();
    if (map.reduction) {
        // Skipping goes to bits 0 and 4, binning to bits 1 and 5. Skipping bits of 3 thus give
        // 0x11 and binning bits of 3 give 0x22; the mask 0x33 spares the rest.
        const uint32_t binned = onChip.binning.bits, skipped = onChip.subsampling.bits;
        chip.Write(map.reduction, (skipped & 1) | (binned & 1) << 1 | (skipped & 2) << 3 | (binned & 2) << 4,
                   0x33);
    }
    const uint32_t mirror = OwnMirror();
    if (map.mirror)
        chip.Write(map.mirror, (mirror & VX_MIRROR_UP_DOWN ? 1 : 0) | (mirror & VX_MIRROR_LEFT_RIGHT ? 2 : 0),
                   3);
    if (generation.cropsOnBoard)
        board.SetSensorFlags(mirroredLinesFlag, (mirror & VX_MIRROR_LEFT_RIGHT) != 0);
    board.SetSensorFlags(captureOptionFlag, Is(Prop::CaptureOption));
    board.SetSensorFlags(levelTriggerFlag, Is(Prop::LevelTrigger));
    chip.Write(Is(Prop::GlobalShutter) ? generation.globalReset : generation.rollingReset);
    if (map.trigger) chip.SetBits(map.trigger, 1, IsTriggered() && !generation.lateTrigger);
    WriteTestImage();
}

void ImxSensor::WriteClock()
{
    const Clock &clock = state.clock;
    RegisterBatch depth;
    // Goes by the depth of the clock, not by state.depth, because a shared clock of 12 bits can
    // stand in the table for 10. The patch comes second so that its values win.
    for (const auto &list : {row.depths, row.depthPatch})
        for (const auto &[address, tenBits, twelveBits] : list)
            depth.Write(address, clock.depth == VX_BIT_DEPTH_10 ? tenBits : twelveBits);
    chip.Write(depth.registers);
    // The divider sets the lane clock: 1 gives 296, 2 gives 148 and 4 gives 74.
    link.Configure(LvdsFormat{.clock = 592u / (2 * clock.divider),
                              .lanes = clock.lanes,
                              .depth = clock.depth,
                              .rate = clock.rate,
                              .newerNetwork = board.Facts().Kind().newerNetwork}
                       .Words());
    board.ResendConfiguration();
    // Needs 8, 4 or 2 lanes: a single one would give 3, which is past the end of the codes.
    const int lanes = 3 - std::countr_zero(clock.lanes); // 0: 8, 1: 4, 2: 2
    for (const LaneRegister &lane : generation.lanes)
        if (lane.address) chip.Write(lane.address, lane.codes[lanes], lane.mask);
    chip.Write(map.divider, std::countr_zero(clock.divider), 3);
    if (state.options & writesLineLength) chip.WriteWord(map.lineLength, clock.line);
}

std::optional<Sequenced> ImxSensor::SequencedRegisters()
{
    const auto words = [](std::initializer_list<uint16_t> addresses, int registers) {
        std::vector<AddressRange> list;
        // An address of 0 means that the chip lacks the register. Ranges include their last
        // address, so three registers from 0x10 end at 0x12.
        for (const uint16_t address : addresses)
            if (address) list.push_back({address, static_cast<uint16_t>(address + registers - 1)});
        return list;
    };
    return Sequenced{
        .chip = chip,
        .exposure = {words({map.shutter, map.exposure}, 3), {frameTimer, exposureTimer, restTimer}},
        .gain = {words({map.gain, map.digitalGain}, map.gainRegisters),
                 {},
                 IsColor() ? Sequenced::colorGains : Sequenced::Record()},
        .x = {words({map.window.at[0]}, 2)},
        .y = {words({map.window.at[1]}, 2)}};
}

// ---- Picture

Reductions ImxSensor::SupportedReductions() const
{
    return {.binning = IsColor() ? 0 : row.monoBinning,
            .binningKind = map.reduction ? UsualKind() : 0,
            .subsampling = row.subsampling && board.Facts().secondLink ? byTwo : row.subsampling,
            .subsamplingKind = UsualKind()};
}

int ImxSensor::MinHeight() const
{
    // The order matters: a model's own minimum, such as the 28 lines of the IMX178, holds for
    // whole pictures in monochrome too, but not for a partial readout.
    if (model.areas.min.height > 2 && !state.partial) return model.areas.min.height;
    if (!IsColor()) return 2;
    if (row.minPartialColor && state.partial) return row.minPartialColor;
    return board.WantsRaw() ? 2 : 4;
}

AoiLimits ImxSensor::Limits() const
{
    const auto [x, y] = onChip.Factors();
    const int height = state.partial ? PartialImageHeight() : model.size.height;
    AoiLimits limits = model.areas;
    if (onChip.subsampling.FactorX() > 1) limits.sizeStep.width = row.skippedStep;
    limits.max = {RoundDown(model.size.width / x, limits.sizeStep.width), RoundDown(height / y, 2)};
    // Adding 3 before rounding down rounds up to a multiple of 4. With every second column
    // skipped, 256 becomes 128 + 3 = 131 and then 128; the result never falls below 16.
    limits.min = {std::max(16, RoundDown(limits.min.width / onChip.subsampling.FactorX() + 3, 4)),
                  MinHeight()};
    return limits;
}

Rect ImxSensor::Align(const Rect &area) const
{
    // Only rounds down, each value by itself, and doesn't hold the area to the least or greatest
    // size. With a step of 8 a width of 1003 becomes 1000.
    const AoiLimits limits = Limits();
    return RectOf(
        RoundDown(area.left, limits.positionStep.width), RoundDown(area.top, limits.positionStep.height),
        RoundDown(area.Width(), limits.sizeStep.width), RoundDown(area.Height(), limits.sizeStep.height));
}

bool ImxSensor::BoardBinsBothWays() const
{
    return (IsColor() || row.monoBinsBothWays) && board.Facts().IsUsb3() && !board.Facts().Kind().smallLogic;
}

ModeWord ImxSensor::BinningFor(ModeWord requested) const
{
    // Such a board can't bin lines alone, so a request for vertical binning by 2 turns into 2 by
    // 2.
    return BoardBinsBothWays() && (requested.bits & VX_VERTICAL_2) ? ModeWord::Of(2, 2) : requested;
}

// Where the board joins pixels of one colour, the conversion mirrors: the board needs the colours in the
// sensor's own order.
bool ImxSensor::MirrorsWholePictures() const
{
    const bool binned = BoardBinsBothWays() && (state.binning.bits & VX_HORIZONTAL_2);
    const bool leavesIt = IsColor() && (binned || board.Facts().secondLink);
    return map.mirror && !leavesIt;
}

uint32_t ImxSensor::Mirrors() const
{
    // Returning 0 here leaves both directions to the conversion.
    const bool byConversion = state.partial && row.partialMirrored;
    return MirrorsWholePictures() && !byConversion ? VX_MIRROR_UP_DOWN | VX_MIRROR_LEFT_RIGHT : 0;
}

// The formats lie in the middle of the sensor.
std::vector<ImageFormat> ImxSensor::Formats() const
{
    std::vector<ImageFormat> formats;
    int factor = 1;
    for (const uint16_t number : row.formats) {
        // An entry above 0xFF is no format but the factor for those after it: 0x200 gives 2. With
        // a second link the factor stays 1, so the later formats are cut from the full sensor.
        if (number > 0xFF) {
            factor = board.Facts().secondLink ? 1 : number >> 8;
            continue;
        }
        const Size whole{model.size.width / factor, model.size.height / factor};
        const Size size = FindFormat(number, whole).size;
        if (size.width > whole.width || size.height > whole.height) continue;
        const int x = (whole.width - size.width) / 2, y = (whole.height - size.height) / 2;
        // The position counts in pixels after skipping. With 100 columns to spare, x is 50, and a
        // step of 8 makes it 48.
        formats.push_back({number, RoundDown(x, model.areas.positionStep.width), RoundDown(y, 2), 0,
                           ModeWord::Of(factor, factor).bits});
    }
    return formats;
}

} // namespace sensor
