// How an e2v sensor is started and changed, and which of its modes go together.
#include "device/sensor/e2v/e2v.h"
#include "core/settings.h"
#include "device/sensor/await.h"
#include "devicedriver/capturerecords.h"

namespace sensor {

using namespace e2v;

namespace {

// The registers that callers may read and write directly. GetExtendedRegister and
// SetExtendedRegister refuse all others.
bool IsExtendedRegister(uint32_t number) { return number == 0x11 || number == 0x39 || number == 0x41; }

} // namespace

// The base class reads own->common before the model is moved into row. This order is sure, because
// bases are initialized before members.
E2vSensor::E2vSensor(std::unique_ptr<const E2vModel> own, uint16_t id, Board &board)
    : Programmed(own->common, id, board), row(std::move(own)),
      opensWithMoreClocks(settings::ReadDword("ExtendedPixelClockE2V") == 1u), chip(board.Driver(), wiring)
{
    afterReset[pixelReset] = pixelResetAtStart; // until PowerUp reads it
    // The smallest readout that OwnReadoutRules allows: a colour sensor needs two lines for a
    // whole colour pattern.
    state.partial.lines = IsColor() ? 2 : 1;
}

// ---- Modes

std::optional<PropRange> E2vSensor::RangeOf(Prop prop) const
{
    const BoardFacts &facts = board.Facts();
    // Builds a range from its maximum and standard and leaves the minimum at its default. Unless
    // told otherwise, a change stops the frames.
    const auto upTo = [](double max, double standard, Frames frames = Frames::Stop) {
        return PropRange{.max = max, .standard = standard, .frames = frames};
    };
    switch (prop) {
    case Prop::GainBoost:
        return upTo(1, 0, row->boostUnits ? Frames::Stop : Frames::KeepRunning);
    case Prop::HardwareGamma:
        return PropRange();
    case Prop::HotPixelCorrection:
        return upTo(1, 1, Frames::RestartLive);
    case Prop::LongExposure:
        return RangeIf(row->longExposure);
    case Prop::ExtendedClocks:
        // The extra clocks need a sensor that has them and a link at full rate. The setting read
        // in the constructor only decides whether they start switched on.
        return RangeIf(row->fast.mhz > 0 && facts.fullRateLink,
                       upTo(1, opensWithMoreClocks, Frames::RestartLive));
    case Prop::ShutterMode:
        return upTo(VX_SHUTTER_GLOBAL_ALTERNATIVE, VX_SHUTTER_GLOBAL, Frames::RestartLive);
    case Prop::LogMode:
        return upTo(VX_LOG_RESPONSE_BY_EXPOSURE, VX_LOG_RESPONSE_BY_EXPOSURE);
    case Prop::LogValue:
        return PropRange{.min = double(row->log.min), .max = double(row->log.max)};
    case Prop::LogGain:
        // The value is an index into the table of gains, so the maximum is one less than its size.
        return upTo(double(row->log.gains.size() - 1), IsInfrared() ? 1 : row->log.standardGain);
    case Prop::LineScan:
        return RangeIf(!IsColor(), upTo(1, 0));
    case Prop::ScannedLine:
        // Lines count from 0 and the middle one is the standard: a height of 1024 gives a maximum
        // of 1023 and a standard of 512.
        return RangeIf(!IsColor(), upTo(model.size.height - 1, model.size.height / 2));
    case Prop::WindowMode:
        return RangeIf(row->windows && facts.IsUsb3(), upTo(3, 0, Frames::RestartLive));
    case Prop::RepeatedStart:
        return RangeIf(row->extendedRegisters && facts.Kind().repeatedStart,
                       upTo(UINT8_MAX, 0, Frames::KeepRunning));
    default:
        return {};
    }
}

void E2vSensor::CheckModes() const
{
    // Refuses two modes only when both are on. Either alone, or neither, passes.
    const auto excluded = [](bool a, bool b) { Require(!a || !b, error::notSupported); };
    const double shutter = state[Prop::ShutterMode];
    // The shutter mode has to be exactly one bit, and one that this sensor knows. A value of 3
    // combines two modes and is refused.
    Require(shutter >= 1 && shutter <= UINT8_MAX && std::has_single_bit(Shutter()) &&
                (Shutter() & row->shutterModes),
            row->windows ? error::notSupported : error::invalidParameter);
    // LogGain is an index into the gains, so this check keeps it within the table.
    Require(state[Prop::LogGain] >= 0 && state[Prop::LogGain] < double(row->log.gains.size()));
    Require(onChip.binning.bits == 0 || onChip.binning.bits == byTwo);
    // The automatic black level can be switched off only where the model has a switch for it.
    Require(state.automaticBlackLevel || model.blackLevelKinds.switches, error::notSupported);
    excluded(Is(Prop::LineScan), onChip.binning.bits || state.partial);
    excluded(bool(state.alternating),
             onChip.binning.bits || state.scaler || state.partial || state.areas.active);
    excluded(bool(state.partial), state.scaler || Is(Prop::LongExposure));
    excluded(Is(Prop::LongExposure), !LongExposures());
    // Binning goes together with active areas only if they are brief, while mirroring and a
    // partial readout never do.
    excluded(state.areas.active,
             state.mirror || state.partial || (onChip.binning.bits && !state.areas.brief));
}

void E2vSensor::OnPropSet(Prop prop)
{
    if (prop == Prop::GainBoost) Require(!IsLogManual(), error::notSupported);
    if (prop == Prop::LongExposure) Require(LongExposures().has_value(), error::accessDenied);
    if (prop == Prop::ShutterMode) {
        Require(!Is(Prop::LineScan) && !Is(Prop::WindowMode), error::notSupported);
        // The value is already in the state, so an impossible shutter mode is refused here at
        // once.
        CheckModes();
    }
    // The standard black level is taken anew after either change, which replaces a level that the
    // user has set.
    if (prop == Prop::ShutterMode || prop == Prop::LineScan) state.blackLevel = StandardBlackLevel();
}

void E2vSensor::OnSettingsEdited(const Setup &before)
{
    // The hook compares the edited settings with those before, so only real changes are refused.
    // Setting the same gain again passes even in a manual log mode.
    const bool newGain = state.gains.master != before.gains.master,
               newExposure = state.exposure != before.exposure;
    const bool newTestImage = OwnTestImage().image && state.test != before.test;
    Require(!(newGain || newTestImage) || !IsLogManual(), error::notSupported);
    // This covers the colour gains too, while the check above looks at the master gain alone.
    Require(state.gains == before.gains || !OwnTestImage().image, error::notSupported);
    Require(!newExposure || !Is(Prop::LineScan), error::unspecified);
    // In window mode a triggered camera can't go back to running freely.
    Require(state.triggered || !before.triggered || !Is(Prop::WindowMode), error::notSupported);
    if (!state.alternating) return;

    // The areas that take turns still show the same part of the scene. As their places count from the side at
    // which the readout begins, mirroring changes them.
    const uint32_t flipped = state.mirror ^ before.mirror;
    // A flip turns a place into the distance from the other side. With a width of 1280 and an area
    // of 640, 100 becomes 540, and a second flip gives 100 again. Only axes whose mirroring has
    // changed are converted.
    for (AlternatingArea &alternate : state.alternating.areas) {
        if (flipped & VX_MIRROR_LEFT_RIGHT)
            alternate.x = model.size.width - onChip.area.Width() - alternate.x;
        if (flipped & VX_MIRROR_UP_DOWN) alternate.y = model.size.height - onChip.area.Height() - alternate.y;
        // A detached area has its own exposure and gain. It is still flipped above, since its
        // place has to follow the picture.
        if (alternate.detached) continue;
        if (newExposure) alternate.exposure = state.exposure;
        // A change in the number of areas in use also hands out the master gain, so that areas
        // just added don't keep an old one.
        if (newGain || state.alternating.inUse != before.alternating.inUse)
            alternate.gain = state.gains.master;
    }
}

// ---- The chip

void E2vSensor::PowerUp()
{
    // After power-up neither the cached registers nor the notes of what was sent hold any longer.
    // Clearing both makes the next Write send everything again.
    chip.Invalidate();
    sent = {};
    // The chip wakes in the normal readout. With this noted, Write takes the way through standby
    // only if a partial readout is wanted.
    sent.partial = false;
    // The values after a reset have to be read before any setting is written over them.
    for (const uint16_t address :
         {uint16_t{pixelOptions}, uint16_t{0x48}, uint16_t{pixelReset}, uint16_t{0x69}})
        afterReset[address] = chip.Read(address);
    // Two sensors without a stored record start with default levels.
    if (IsTwin()) twinLevels = ReadTwinLevels().value_or(TwinLevels());
    Resolve(Frames::Stop);
    const Register values[] = {{control, video}, {0x08, 0xDC21}, {0x10, 0}};
    chip.Write(values);
}

void E2vSensor::PowerDown()
{
    // Start clears this bit again and waits until the chip is ready.
    chip.SetBits(control, standby, true);
    // Only some sensors confirm standby. They do it by clearing both bits.
    if (row->confirmsStandby) AwaitStatus(busy | ready, 0);
}

void E2vSensor::AwaitStatus(uint32_t mask, uint32_t wanted)
{
    // Only the bits in the mask count. If they don't reach the wanted state in time, the caller
    // gets a timeout error, unlike in AwaitReady.
    Require(Await([&] { return (chip.Read(status) & mask) == wanted; }, 10), error::timeout);
}

// The chip also says "ready" for an instant between frames, so 30 reads in a row must say it. If they never
// do, we write anyway.
void E2vSensor::AwaitReady(int maxReads)
{
    constexpr int inARow = 30;
    // Each read that isn't plainly "ready" starts the count again, and busy together with ready
    // doesn't count either. The limit on reads ends the loop without an error.
    for (int seen = 0; seen < inARow && maxReads-- > 0;) {
        const uint32_t word = chip.Read(status);
        // A status of 0 has neither bit set, so there is no frame to wait for.
        if (word == 0) return;
        seen = (word & (busy | ready)) == ready ? seen + 1 : 0;
    }
}

void E2vSensor::Stop()
{
    constexpr uint32_t slowest = 10, brisk = 24; // MHz; below `slowest` a frame would take too long to end
    // A clock that is about to change anyway is raised first, so that the last frame ends soon.
    // Forgetting the sent clock makes Write set the wanted one afterwards. If the slow clock is to
    // stay, it isn't touched.
    if (sent.clock && *sent.clock < slowest && *sent.clock != state.clockMHz) {
        sent.clock.reset();
        board.Driver().SetPixelClock(brisk);
    }
    // Without this bit no new frame begins, and the wait then covers the one still being read out.
    chip.SetBits(control, freeRunning, false);
    AwaitReady(10'000);
}

void E2vSensor::WriteModes()
{
    E2vGroup group = row->group(*this);
    AddLogMode(group);
    const uint32_t scanned =
        Is(Prop::LineScan) ? 0x800 + 24 + static_cast<uint32_t>(state[Prop::ScannedLine]) : 0;
    // The scaler counts in eighths above 1, and the same number goes into both bytes: a factor of
    // 1.5 gives 4 and thus 0x0404.
    const auto steps = static_cast<uint32_t>(state.scaler.factor * 8 - 8);
    group.Set({{lineLength, (IsNarrow() ? row->narrowFlags : Pace().flags) | LineUnits()},
               {pixelReset, row->pixelReset(*this)},
               {converter, Pace().converter},
               {clockPlan, Pace().clockPlan},
               {scalerSteps, steps << 8 | steps},
               {scannedRows, scanned},
               {scannedRows + 1, scanned ? scanned + 1 : 0}});
    // The bit for the white image shares its register with other settings. The other bits come
    // from the group if it sets this register, otherwise from the chip, so a value the group has
    // just chosen isn't lost. That is why this follows the other entries.
    const RegisterBit &white = row->whiteImage;
    group[white.address] =
        ((group.contains(white.address) ? group[white.address] : chip.Read(white.address)) & ~white.mask) |
        (OwnTestImage().image == VX_TEST_IMAGE_WHITE ? white.mask : 0);
    RegisterBatch batch;
    for (const auto &[address, value] : group) batch.Write(address, value);
    chip.Write(batch.registers);
}

void E2vSensor::Write(Frames frames)
{
    // What follows here needs a chip that has stopped. The registers after this block are also
    // written while frames run.
    if (frames >= Frames::Stop) {
        // The chip can only go over to a partial readout, and back, from standby.
        SendIfChanged(sent.partial, bool(state.partial), [this](bool) {
            // Start brings the chip out of standby again.
            chip.SetBits(control, standby, true);
            AwaitStatus(busy, 0);
        });
        // This has to be found out before the clock is sent, because sending it updates
        // sent.clock.
        const bool newClock = sent.clock != state.clockMHz;
        SendIfChanged(sent.clock, state.clockMHz,
                      [this](uint32_t mhz) { board.Driver().SetPixelClock(static_cast<uint16_t>(mhz)); });
        WriteModes();
        board.SetSensorFlags(devicedriver::CaptureConfiguration::alternating, bool(state.alternating));
        WritePartialReadout(board, state.partial, onChip.area.Height());
        // After a new clock the chip gets up to 500 reads to become ready before more registers
        // are written.
        if (newClock) AwaitReady(500);
    }
    RegisterBatch batch;
    // The whole register is put together from the state, so no bit of an earlier setting survives.
    batch.Put(processing, DividerCode() << stepDivider | state.alternating.Count() << alternatingCount |
                              0x100 | bool(state.alternating) << alternates |
                              Is(Prop::HotPixelCorrection) << correctsHotPixels |
                              Is(Prop::HardwareGamma) << appliesGamma | (onChip.binning.bits != 0) << bins);
    // A triggered sensor waits for its signal, so it gets no blanking between frames.
    batch.Put(blanking, IsTriggered() ? 0 : Blank());
    AppendAreas(batch);
    AppendSignal(batch);
    chip.Write(batch.registers);
    WriteTestImage();
    WriteBoard();
}

void E2vSensor::Start()
{
    // The chip wakes before frames begin: until then it stays ready.
    if (chip.Read(control) & standby) {
        // Write leaves the chip in standby after a change to or from a partial readout, and so
        // does PowerDown.
        chip.SetBits(control, standby, false);
        AwaitStatus(busy | ready, ready);
    }
    // The order decides: the windows need both bits and go before the chosen shutter, and line
    // scan uses the rolling shutter whatever is set.
    const uint32_t shutter = HasWindows()                                            ? rolling | globalStart
                             : Is(Prop::LineScan) || Shutter() == VX_SHUTTER_ROLLING ? uint32_t{rolling}
                             : Shutter() == VX_SHUTTER_GLOBAL_RESET                  ? uint32_t{globalStart}
                                                                                     : 0;
    chip.Write(control, shutter | (IsTriggered() ? uint32_t{onTrigger} : freeRunning | video));

    // The board drops frames that still have the old timing.
    const bool newShutter = std::exchange(sent.shutter, Shutter()) != Shutter();
    // Only the first triggered start after a change to this shutter gets six frame times.
    const bool slow = newShutter && Shutter() == VX_SHUTTER_GLOBAL_ALTERNATIVE && IsTriggered();
    const double time =
        state.partial ? std::max(Timing().FrameTime(Blank()), 20.0) : FrameTime() * (slow ? 6 : 1);
    // The limit of 32767 also makes the doubled time fit into 16 bits: 40000 ms is cut to 32767,
    // and twice that is 65534.
    const auto ms = static_cast<uint16_t>(std::min<double>(time, INT16_MAX));
    board.Driver().SendTimedCommand(ms, static_cast<uint16_t>(2 * ms), 2u * ms);
    // The pictures are joined only while the sensor doesn't count as powered yet. Later starts
    // skip this, and a failure gets a second try.
    if (IsTwin() && !IsPowered()) WithSecondTry([this] { JoinTwins(); });
}

uint16_t E2vSensor::GetExtendedRegister(uint32_t number)
{
    Require(row->extendedRegisters, error::unspecified);
    Require(IsExtendedRegister(number), error::notSupported);
    // The read goes past the cache too, so it sees a value that SetExtendedRegister has written.
    return static_cast<uint16_t>(wiring.Read(board.Driver(), number));
}

// Writes past the cache, so that the value stays until the setting that owns the register changes.
void E2vSensor::SetExtendedRegister(uint32_t number, uint16_t value)
{
    Require(row->extendedRegisters, error::unspecified);
    Require(IsExtendedRegister(number), error::notSupported);
    wiring.Write(board.Driver(), number, value);
}

// Names the registers of the main area that a sequence may change. They have to match those that
// AppendAreas and AppendExposure write, or a sequence would change the wrong place.
std::optional<Sequenced> E2vSensor::SequencedRegisters()
{
    constexpr uint16_t main = areaAddresses[0];
    Sequenced places{.chip = chip,
                     .bus = SerialBus(device, 7, 16, 0),
                     .exposure = {{{main + exposureLines, main + exposureSteps}, {readoutMode}}},
                     .gain = {{{main + gainCode}}},
                     .x = {{{main + firstColumn}}},
                     .y = {{{main + firstRow}}}};
    // On a colour sensor the gain is also held in two colour registers, so a sequence has to
    // change them together with the main one.
    if (IsColor()) places.gain.registers.push_back({greenGains, blueAndRedGain});
    return places;
}

} // namespace sensor
