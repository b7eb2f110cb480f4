/*
 * Runs a CCD behind the T3 generator: the settings in the shared state become a frame, the frame
 * becomes registers, and these go to the chip in batches. ReadBack first finds the clocks that the
 * calibration allows, and Derive then settles exposure and frame rate within the limits of the
 * current frame. PowerUp loads the fixed registers and leaves the link empty, so the first full
 * Write sets clock and sample depth through SwitchLink, which also calibrates. Write sends what
 * may change later, and Start and Stop only switch the trigger mode.
 */
#include "device/sensor/ccd/t3sensor.h"
#include "core/settings.h"
#include "device/sensor/await.h"
#include "device/sensor/linetiming.h"
#include "oslib/time.h"
#include <cmath>

namespace sensor {

using namespace t3;
using devicedriver::CcdCalibration;

namespace {

constexpr devicedriver::RegisterBus bus = BoardBus(28);
// The registers that AwaitBits polls, status and sleepStatus, are in this list.
constexpr AddressRange changing[] = {{outputPower, outputFormat}, {status}, {version}, {sleepStatus}},
                       everything[] = {{0, UINT16_MAX}};
constexpr Wiring cached{Wiring::Transport::Board, bus, false, changing},
    direct{Wiring::Transport::Board, bus, false, everything};
// clang-format off
constexpr AddressRange existing[] = {
    {0x000, 0x072}, {0x400, 0x404}, {0x408, 0x40C}, {0x410, 0x414}, {0x418, 0x41C}, {0x420, 0x424},
    {0x428, 0x42C}, {0x430, 0x434}, {0x438, 0x43C}, {0x440, 0x444}, {0x450, 0x456}, {0x458, 0x459},
    {0x460, 0x467}, {0x470, 0x472}, {0x480, 0x49F}, {0x600, 0x6FF}, {0x800, 0xC01}, {0xC04, 0xC0A},
    {0xD00, 0xD01}};
// clang-format on

constexpr double longestFrame = 10; // s
constexpr uint32_t settleMs = 11;   // for the front end, and for the timing core

// Fields of a calibration that the library applies itself. The register map passes over them, as they are
// read-only.
constexpr uint32_t minGainField = RegisterMap::Field(analogGain, 9, 0) | RegisterMap::readOnly,
                   voltageField = uint32_t{sleepStatus} | RegisterMap::readOnly;

// The amplifier's factor is about exp(gainSlope * p), with its register at p percent of its range.
constexpr double gainSlope = 0.03099;
constexpr uint32_t maxRawGain = 1023, plainColorGain = 1024;

// The value of the gain register for a factor.
uint32_t RawGain(const Row &row, double factor, double percentsPerPower)
{
    // The logarithm gives the place in the register's range in percent, and 0.5 rounds it. A
    // factor below 1 would make it negative, which the unsigned cast can't take. TwelveTimes comes
    // to about 80.5 percent: with a minGain of 0 that is 823.9, so 824.
    const double percents = std::log(factor) * percentsPerPower;
    return row.minGain + static_cast<uint32_t>(percents / 100 * (maxRawGain - row.minGain) + 0.5);
}
uint32_t TwelveTimes(const Row &row) { return RawGain(row, 12.062726176115802, 32.341526520051744); }

// Links an image of the library to the generator's type number. Moving images share the type of
// the still ones and differ only by a flag.
constexpr struct Pattern {
    uint32_t image, type;
    bool colored = false, moves = false;
} testPatterns[] = {{VX_TEST_IMAGE_WHITE, 5},
                    {VX_TEST_IMAGE_BLACK, 6},
                    {VX_TEST_IMAGE_GRAY_STRIPES, 0},
                    {VX_TEST_IMAGE_COLOR_STRIPES, 1, true},
                    {VX_TEST_IMAGE_MOVING_GRAY_STRIPES, 0, false, true},
                    {VX_TEST_IMAGE_MOVING_COLOR_STRIPES, 1, true, true},
                    {VX_TEST_IMAGE_BOARD_2, 3},
                    {VX_TEST_IMAGE_BOARD_3, 4}};

// The voltages of the substrate, from 8.0 to 12.8 V in steps of 0.2 V: their codes in the camera's memory,
// and the levels that make them.
constexpr std::string_view voltageCodes = "2346789ACdEfGhJKLmNPRSUVW";
// Paired with the codes by place: A is the eighth code, so it means 9.4 V and level 748. The case
// of a letter counts.
constexpr uint16_t voltageLevels[] = {1023, 988, 952, 908, 868, 824, 788, 748, 700, 656, 616, 576, 540,
                                      504,  460, 408, 372, 332, 292, 244, 196, 152, 112, 68,  32};
static_assert(voltageCodes.size() == std::size(voltageLevels));

} // namespace

// The base is initialised before the members, so own still holds the row when its common part is
// passed on. Moving the pointer afterwards leaves the row itself where it is.
T3Sensor::T3Sensor(std::unique_ptr<const t3::Row> own, uint16_t id, Board &board)
    : Programmed(own->common, id, board), row(std::move(own)),
      takesUncalibrated(settings::ReadDword("OpenUncalibratedCameras") == 1u), chip(board.Driver(), cached),
      map(board.Driver(), direct, existing)
{
    state.exposure = model.exposure;
}

// ---- Picture

Reductions T3Sensor::SupportedReductions() const
{
    return {model.areas.min == model.size ? 0 : byTwo | byThree | byFour, losesColors, 0, keepsColors};
}

Rect T3Sensor::Align(const Rect &area) const
{
    // The corner is checked in pixels of the sensor, as an odd one would begin the picture with
    // another color of the mosaic. With threefold binning, left 3 means 9 and fails. The area is
    // refused, not moved.
    Require(!IsColor() ||
            (area.left * onChip.binning.FactorX() % 2 == 0 && area.top * onChip.binning.FactorY() % 2 == 0));
    return area;
}

std::vector<ImageFormat> T3Sensor::Formats() const
{
    std::vector<ImageFormat> all;
    for (const uint8_t format : row->formats) all.push_back({format, 0, 0});
    return all;
}

// ---- Time

Frame T3Sensor::CurrentFrame() const
{
    // Built anew from the state at each call, so a frame taken before a change of the state is out
    // of date. Milliseconds times MHz times 1000 gives clocks: 10 ms at 28 MHz are 280000.
    const auto [x, y] = onChip.Factors();
    return {.ccd = row->ccd,
            .area = onChip.SensorArea(),
            .rows = y,
            .columns = x,
            .extraLines = state.extraLines,
            .exposure = std::llround(state.exposure * state.clockMHz * 1e3),
            .longExposure = Is(Prop::LongExposure)};
}

int T3Sensor::ExtraLinesFor(double seconds) const
{
    const Frame frame = CurrentFrame();
    const int64_t length = std::llround(std::min(seconds, longestFrame) * state.clockMHz * 1e6);
    return static_cast<int>(std::max<int64_t>(length - frame.Shortest(), 0) / frame.Line());
}

int T3Sensor::MaxExtraLines() const
{
    const Frame frame = CurrentFrame();
    const auto length = static_cast<int64_t>(longestFrame * state.clockMHz * 1e6);
    // Rounds to the nearest line, so the result is never below ExtraLinesFor(longestFrame), which
    // Derive falls back on.
    return static_cast<int>((length - frame.Shortest() + frame.Line() / 2) / frame.Line());
}

Range T3Sensor::FrameTimes() const
{
    const Frame frame = CurrentFrame();
    // With long exposure the frame's length follows from the exposure, so there is one value and
    // nothing to choose.
    if (frame.longExposure) return {1 / state.frameRate, 1 / state.frameRate, 0};
    const double min = Milliseconds(frame.Shortest()) / 1e3, step = Milliseconds(frame.Line()) / 1e3;
    return {min, min + MaxExtraLines() * step, step};
}

Range T3Sensor::Exposures() const
{
    const Frame frame = CurrentFrame();
    // Without long exposure the upper limit grows with the extra lines: a lower frame rate allows
    // a longer exposure.
    return {Milliseconds(frame.ShortestExposure()),
            frame.longExposure ? row->longestExposure : Milliseconds(frame.LongestExposure()),
            Milliseconds(frame.Line())};
}

std::optional<Range> T3Sensor::FineExposures() const
{
    constexpr double max = 1000, step = 0.001;
    const Frame frame = CurrentFrame();
    return Range{Exposures().min,
                 frame.longExposure ? max : std::min(Milliseconds(frame.LongestFineExposure()), max), step};
}

Flash T3Sensor::GlobalFlash() const
{
    // Clocks divided by MHz are microseconds: 280000 at 28 MHz make 10000.
    return {0, static_cast<uint32_t>(CurrentFrame().exposure / state.clockMHz)};
}

std::optional<PropRange> T3Sensor::RangeOf(Prop prop) const { return RangeIf(prop == Prop::LongExposure); }

void T3Sensor::DeriveClock()
{
    // ReadBack drops an unusable calibration without failing, and the failure comes here. HasClock
    // below reads the calibration, so this check has to be first.
    Require(calibration.has_value(), error::notCalibrated);
    Programmed::DeriveClock();
    Require(HasClock(state.clockMHz)); // an unlocked one may lack its values
}

void T3Sensor::ChooseFrameRate(double fps)
{
    // With long exposure the extra lines are left alone, as the frame's length doesn't depend on
    // them then.
    if (!Is(Prop::LongExposure)) state.extraLines = ExtraLinesFor(1 / fps);
}

void T3Sensor::Derive()
{
    Require(state.automaticBlackLevel);
    Require(!IsColor() || state.blackLevel == 0, error::notSupported);
    // An exposure that is to be kept is kept in clocks, not in time: 10 ms at 28 MHz become 20 ms
    // at 14 MHz. The value asked for is scaled too, so that both agree.
    if (const uint32_t before = std::exchange(state.settledClock, state.clockMHz);
        state.requested.exposure.kept && before != state.clockMHz)
        state.exposure = state.requested.exposure.asked *= double(before) / state.clockMHz;
    // Comes before the exposure's range is taken, as that depends on the extra lines.
    if (state.extraLines > MaxExtraLines()) state.extraLines = ExtraLinesFor(longestFrame);
    const Range range = Exposures();
    // An exposure of 0 stands for the longest one.
    state.exposure = state.exposure == 0 ? range.max : std::clamp(state.exposure, range.min, range.max);
    // Taken only after the clamping, as a frame expects an exposure within its limits. Exposure
    // and frame rate both come from this one frame, so they fit each other.
    const Frame frame = CurrentFrame();
    state.exposure = Milliseconds(frame.Exposure());
    state.frameRate = state.clockMHz * 1e6 / static_cast<double>(frame.Length());
}

// ---- Life

void T3Sensor::AwaitBits(uint16_t address, uint32_t mask, uint32_t value, uint32_t longestMs)
{
    Require(Await([&] { return (chip.Read(address) & mask) == value; }, 1, longestMs), error::unspecified);
}

void T3Sensor::SetStandby(bool on)
{
    chip.SetBits(mode, standby, on);
    AwaitBits(status, inStandby, on ? inStandby : 0U);
}

void T3Sensor::SetAsleep(bool on)
{
    // The flag is compared as the number 1 under the mask, which needs asleep to be bit 0.
    chip.SetBits(clockMode, asleep, on);
    AwaitBits(sleepStatus, asleep, on);
}

void T3Sensor::PowerUp()
{
    constexpr uint32_t awakeAndClamping = 8, format = 0x221;
    // What is known of the registers doesn't hold after a power-up. With the link empty as well,
    // the next full Write goes through SwitchLink whatever the clock was before.
    chip.Invalidate();
    link.reset();
    chip.Read(version);
    AwaitBits(status, startsUp, 0, 5000);
    RegisterBatch batch;
    AppendStart(row->ccd, batch);
    chip.Write(batch.registers);
    chip.SetBits(mode, swapsCounts, row->ccd.countsSwapped);
    batch = {};
    AppendLayout(CurrentFrame(), batch);
    AppendExposure(CurrentFrame(), batch);
    chip.Write(batch.registers);

    // The front end wakes and settles before the timing core starts, and the core settles before
    // the outputs are switched on.
    chip.Write(frontEnd, awakeAndClamping);
    oslib::Sleep(settleMs);
    chip.Write(coreRuns, 1);
    oslib::Sleep(settleMs);
    // Each line is announced by three words, 23 clocks late. The last writes switch the outputs on.
    constexpr Register outputs[] = {{0x043, 3},       {0x044, 0xAAAA},        {0x045, 0xFFFF},
                                    {0x046, 0x5555},  {0x04D, 0x4017},        {outputFormat, format},
                                    {outputPower, 2}, {outputFormat, format}, {outputsOn, 1}};
    chip.Write(outputs);
    // This voltage holds until Calibrate, which replaces it if the calibration has one for the
    // clock.
    if (row->hasVoltage) SetVoltage(ReadVoltageCode());
    // The curve may have been set while the power was off; WriteCurve only stores it then.
    SendCurve();
}

void T3Sensor::PowerDown()
{
    SetStandby(true);
    chip.Write(frontEnd, 1, 3); // the front end has a standby of its own
}

// Ends the frame that is under way at once. It isn't sent.
void T3Sensor::Stop()
{
    if (!link) return; // the generator stands still, and may be asleep
    // One write ends the frame and clears the trigger mode, so that no new frame follows. If the
    // end isn't reported in time, the request is taken back before the failure goes on.
    chip.Write(mode, endsFrame, endsFrame | triggerMode);
    ChangeOrUndo([&] { AwaitBits(status, frameEnded, frameEnded); },
                 [&] { chip.SetBits(mode, endsFrame, false); });
    chip.SetBits(mode, endsFrame, false);
    AwaitBits(status, busy, 0);
}

// The trigger mode begins at bit 10: 1 runs freely, 2 waits for triggers, and 0, which Stop leaves
// behind, does neither.
void T3Sensor::Start() { chip.Write(mode, (state.triggered ? 2 : 1) << 10, triggerMode); }

void T3Sensor::Write(Frames frames)
{
    RegisterBatch batch;
    if (frames != Frames::KeepRunning) {
        // Has to come before AppendSignal, which takes the sample depth from the link. While
        // frames keep running, neither the clock nor the layout is touched.
        if (link != WantedLink()) SwitchLink();
        AppendLayout(CurrentFrame(), batch);
    }
    AppendExposure(CurrentFrame(), batch);
    AppendSignal(batch);
    SendTogether(batch);
}

// Sends all registers as one message, and lets the generator take them over together afterwards.
void T3Sensor::SendTogether(const RegisterBatch &batch)
{
    constexpr Register hold[] = {{updates, coreHoldsBack, coreHoldsBack}, {mode, holdsBack, holdsBack}},
                       release[] = {{mode, 0, holdsBack}, {updates, 0, coreHoldsBack}};
    // Saves the message if nothing would change.
    if (chip.Holds(batch)) return;
    std::vector<Register> all;
    for (const auto part : std::initializer_list<std::span<const Register>>{hold, batch.registers, release})
        all.insert(all.end(), part.begin(), part.end());
    // The release is sent even if the message fails, as the generator would otherwise go on
    // holding back later changes.
    ChangeOrUndo([&] { chip.Write(all); }, [&] { chip.Write(release); });
}

// ---- The clock

T3Sensor::Link T3Sensor::WantedLink() const
{
    const formats::PixelTypeInfo *type = formats::Find(board.PixelType());
    // Without a known pixel type 8 bits are assumed. Twelve bits need two bytes for each pixel, so
    // at 28 MHz SwitchLink asks the board for a pixel clock of 56.
    const int bits = type ? formats::LayoutOf(type->colorMode).bits[0] : 8;
    Require(bits <= 8 || bits == 12);
    return {state.clockMHz, bits == 12 ? 2U : 1U};
}

void T3Sensor::OnColorMode()
{
    // The empty change makes everything be written again. Without power there is nothing to do, as
    // PowerUp clears the link.
    if (IsPowered() && link != WantedLink()) Reprogram([] {});
}

// The generator sleeps while its clock changes, and its core starts again.
void T3Sensor::SwitchLink()
{
    const Link next = WantedLink();
    // The link stays empty until the last step, so after a failure on the way the next full Write
    // switches again.
    link.reset();
    const Register outputs[] = {{outputPower, chip.Read(outputPower)},
                                {outputFormat, chip.Read(outputFormat)}};
    SetStandby(true);
    chip.Write(clockMode, next.bytes == 2 ? twelveBits : 0U, depthMask);
    SetAsleep(true);
    chip.SetBits(clockMode, fastClock, next.clockMHz >= 40);
    board.Driver().SetPixelClock(static_cast<uint16_t>(next.bytes * next.clockMHz));
    SetAsleep(false);
    oslib::Sleep(settleMs);
    constexpr Register reset[] = {{coreRuns, 0}, {coreRuns, 1}};
    chip.Write(reset);
    oslib::Sleep(settleMs);
    chip.Write(outputs);
    // Calibrates for the new clock once the core has restarted, and before the generator leaves
    // its standby.
    Calibrate();
    SetStandby(false);
    link = next;
}

// ---- Calibration

bool T3Sensor::HasClock(uint32_t mhz) const
{
    // The setting waives the mark of a calibrated clock but not the values themselves, as
    // Calibrate needs one in each field. The calibration has to be there.
    return (takesUncalibrated || calibration->calibrated[mhz]) && calibration->HasValuesFor(mhz);
}

// Only clocks that the calibration knows are on offer: a range, or a list if there are gaps.
void T3Sensor::ReadBack()
{
    clocks = {CcdCalibration::minClock, row->highestClock, 21};
    const auto block =
        board.Driver().ReadMemory<std::array<std::byte, CcdCalibration::maxBytes>>(memoryMap.t3Calibration);
    Attempt([&] { calibration = CcdCalibration::FromBlock(block, clocks.max); }); // there may be none
    if (takesUncalibrated) {
        if (!calibration) calibration = CcdCalibration::Typical(clocks.max);
        if (IsClockUnlocked()) clocks.unlocked = CcdCalibration::maxClock;
    } else if (!calibration || !calibration->version) {
        // Without the setting, a calibration of version 0 counts as none.
        return calibration.reset();
    }
    std::vector<uint32_t> known;
    for (uint32_t mhz = std::max(clocks.min, calibration->first); mhz <= calibration->last; mhz++)
        if (HasClock(mhz)) known.push_back(mhz);
    if (known.empty()) return calibration.reset();
    // Takes the nearest known clock that isn't below the standard, or else the highest: for a
    // standard of 21, the clocks 14, 20 and 24 give 24.
    const auto standard = std::ranges::lower_bound(known, clocks.standard);
    clocks.min = known.front();
    clocks.max = known.back();
    clocks.standard = standard == known.end() ? clocks.max : *standard;
    // Without gaps there is one clock more than the difference: 14 to 28 are 15. Any fewer means a
    // gap, and the list replaces the step.
    if (known.size() <= clocks.max - clocks.min) clocks.step = 0, clocks.list = std::move(known);
}

void T3Sensor::Calibrate()
{
    for (const auto &[field, values] : calibration->fields) {
        const uint8_t value = values.at(state.clockMHz);
        if (field == voltageField) SetVoltage(static_cast<char>(value));
        map.SetValue(field, value); // passes over the fields that the library applies itself
    }
}

char T3Sensor::ReadVoltageCode() const
{
    using devicedriver::VoltageRecord;
    const auto record = board.Driver().ReadMemory<VoltageRecord>(memoryMap.t3Voltage);
    // The tag tells whether a record was ever written. If not, the default code serves only where
    // uncalibrated cameras are allowed.
    if (std::ranges::equal(record.tag, VoltageRecord().tag)) return record.code;
    Require(takesUncalibrated, error::eepromNotProgrammed);
    return VoltageRecord().code;
}

void T3Sensor::SetVoltage(char code) const
{
    Require(row->hasVoltage, error::unspecified);
    // A code that isn't in the table fails before anything is written. Code 2, the first, sends
    // 1023 * 4 = 4092.
    const size_t place = voltageCodes.find(code);
    Require(place != voltageCodes.npos);
    board.Driver().WriteRegister16(voltageDevice, 0, static_cast<uint16_t>(voltageLevels[place] * 4));
}

// ---- Signal

Amplification T3Sensor::AmplificationAt(int gain) const
{
    const double part = double(TwelveTimes(*row) - row->minGain) / (maxRawGain - row->minGain);
    const auto color = static_cast<uint32_t>(100 + 4 * gain);
    // In percent: gain 0 gives 99 + 1 = 100, the factor 1. With a minGain of 0, gain 100 gives
    // 1202, about twelve times. The color factor runs from 100 to 500.
    return {static_cast<uint32_t>(99 * std::exp(gainSlope * gain * part) + 0.5) + 1, color};
}

// A calibration may say the gain register's lowest value for a clock. The highest one follows from it.
uint32_t T3Sensor::MasterGain() const
{
    uint32_t min = row->minGain, max = TwelveTimes(*row);
    const auto &fields = calibration->fields;
    if (const auto field = std::ranges::find(fields, minGainField, &CcdCalibration::Field::id);
        field != fields.end()) {
        constexpr double scale = 99.48, headroom = 12;
        min = field->values.at(state.clockMHz);
        const double part = (double(min) - row->minGain) / (maxRawGain - row->minGain);
        const double factor = (scale * std::exp(gainSlope * min * part) + 1) / 100;
        max = RawGain(*row, (factor + headroom) * 100 / scale - 5, 1 / gainSlope);
    }
    // Rounds down: between 0 and 824, a gain of 50 gives 412.
    return min + (max - min) * static_cast<uint32_t>(state.gains.master) / 100;
}

void T3Sensor::AppendSignal(RegisterBatch &batch) const
{
    uint32_t path = (IsColor() ? gainsOn : 0U) | (link && link->bytes == 2 ? deepSamples : 0U);
    const auto test = std::ranges::find(testPatterns, OwnTestImage().image, &Pattern::image);
    if (test != std::end(testPatterns))
        path |=
            testOn | test->type << 11 | (test->colored ? testColored : 0U) | (test->moves ? testMoves : 0U);
    // 1024 leaves a color as it is, and gain 25 doubles it to 2048. Colored test images get plain
    // gains, so that their colors come out unchanged.
    const auto colorGain = [&](int gain) {
        return plainColorGain +
               (IsColor() && !(path & testColored) ? 4096 * static_cast<uint32_t>(gain) / 100 : 0);
    };
    batch.Write(analogGain, MasterGain());
    batch.Write(clampLevel, 1023U * state.blackLevel / 255);
    batch.Write(redAndGreen, colorGain(state.gains.red) | colorGain(state.gains.green) << 14);
    batch.Write(blueGain, colorGain(state.gains.blue));
    // The mask names only the bits that belong here. Binning and the curve's bank share this
    // register and have to survive.
    batch.Write(pixelPath, path, 1, testOn | gainsOn | testColored | deepSamples | testMoves | testType);
}

void T3Sensor::WriteCurve(std::span<const uint16_t> values)
{
    // Two values share a register and a bank has 64 registers, hence the even number and the
    // limit. An empty curve is allowed and switches the curve off.
    Require(values.size() <= 128 && values.size() % 2 == 0);
    curve.assign(values.begin(), values.end());
    if (IsPowered()) SendCurve();
}

// Writes the curve into a bank that is neither in use nor chosen for the next frame, so that no frame sees
// half a curve.
void T3Sensor::SendCurve()
{
    constexpr uint32_t bankSize = 64, bankShift = 24;
    if (curve.empty()) return chip.SetBits(pixelPath, curveOn, false);
    const uint32_t inUse = chip.Read(status) >> 8 & 3, chosen = chip.Read(pixelPath) >> bankShift & 3;
    // Two banks at most are ruled out, so the search ends at 2 or before: with 0 in use and 1
    // chosen it takes 2.
    uint32_t bank = 0;
    while (bank == inUse || bank == chosen) bank++;
    RegisterBatch batch;
    for (uint32_t i = 0; i < curve.size(); i += 2)
        batch.Put(curves + bank * bankSize + i / 2, curve[i] | curve[i + 1] << 14);
    // Follows the values in the batch, so that the bank is chosen only once it is filled.
    batch.Write(pixelPath, bank << bankShift | curveOn, 1, 3 << bankShift | curveOn);
    chip.Write(batch.registers);
}

// Gives null for an id of another family. The sensor gets its own copy of the row, as RowFor fits
// it to the one camera.
std::unique_ptr<ProgrammedSensor> MakeT3(uint16_t id, Board &board)
{
    const auto row = RowFor(id, board.Facts().type);
    return row ? std::make_unique<T3Sensor>(std::make_unique<t3::Row>(*row), id, board) : nullptr;
}

} // namespace sensor
