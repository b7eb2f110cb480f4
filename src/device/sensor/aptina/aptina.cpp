// The rows of the Aptina 1590, and how it is started, stopped and clocked.
#include "device/sensor/aptina/aptina.h"
#include "core/settings.h"
#include "device/sensor/await.h"
#include "device/sensor/mipi.h"
#include "oslib/time.h"

namespace sensor {

using namespace aptina;

namespace {

// clang-format off
constexpr ColorMatrices mipiColors = ColorMatrices::Of(0x105, {
    { 1.4227312274504915,   -0.24720350201695618, -0.1755277254335354,
     -0.3348384682950275,    1.3500470781517184,  -0.015208609856690923,
     -0.027346378169689253, -0.5806595353134989,   1.608005913483188}, {23, 0, 31}});
constexpr ColorMatrices lvdsColors = ColorMatrices::Of(0x105, {
    { 1.3298279007515192,  -0.3235973268817804, -0.006230573869739052,
     -0.2724388666166805,   1.370517894786883,  -0.09807902817020252,
      0.07969719753399303, -1.1166911646112605,  2.0369939670772674}, {14, 0, 32}}, {
    { 1.209796029949339,   -0.474709796594212,   0.2649137666448727,
      0.02865302500269797,  0.7671672674157557,  0.2041797075815463,
      0.20959086659574314, -0.7868097012318671,  1.577218834636124}, {}});
// clang-format on

constexpr Model RowOf(const ColorMatrices &colors, int widthStep, uint32_t extraColumns)
{
    return {
        .type = formats::SensorNamed("Aptina1590"),
        .areas = {.min = {320, 240}, .positionStep = {8, 2}, .sizeStep = {widthStep, 2}},
        .globalShutter = false,
        .frames = {.extraColumns = extraColumns, .timeoutFactor = 10},
        .ownPower = true,
        .colors = &colors,
        .blackLevelKinds = {.restartsLive = true},
        .automaticBlackLevel = true,
        .exposure = 50,
        .testImages = VX_TEST_IMAGE_WHITE | VX_TEST_IMAGE_BLACK | VX_TEST_IMAGE_COLOR_BARS |
                      VX_TEST_IMAGE_FADING_BARS | VX_TEST_IMAGE_RED | VX_TEST_IMAGE_GREEN |
                      VX_TEST_IMAGE_BLUE,
        .byBoard = allItCanDo,
        .wholeFormat = "4912 x 3684  (18M)",
        .logic = {.debounceOnSmallLogic = false, .freeFlashOnLargeLogic = false, .pwmOnSmallLogic = false}};
}
// On LVDS widths go in steps of 8 with 2 extra columns, on MIPI in steps of 4 with none; apart
// from the colours the two rows agree in all else.
constexpr Model onLvds = RowOf(lvdsColors, 8, 2), onMipi = RowOf(mipiColors, 4, 0);

constexpr uint8_t chipSupply = 1, allSupplies = 7;
// A remembered value would mislead for these: the identity is polled while the chip wakes up, and
// the chip itself provides the limits and the temperature.
constexpr AddressRange uncached[] = {{at::identity},
                                     {at::minLine, at::minBlank},
                                     {at::green1Gain, at::allGains},
                                     {at::temperature, at::thermometer}};

// Packs the clock into one word for the link. For 240 MHz, 10 bits, 8 lanes and rate 2 the link
// runs at 150 MHz, so range is 1, and the word is 0x10 | 0x100 | 0x2000 | 0x10000 | 0x100000 =
// 0x112110.
LvdsWords WordsOf(const Clock &clock)
{
    constexpr uint32_t always = 0x2000, eightLanes = 0x100000;
    const uint32_t range = clock.Link() <= 125 ? 0 : clock.Link() <= 250 ? 1 : 2;
    return {.control = range << 4 | (clock.bits - 8u) / 2 << 8 | always | clock.rate / 2u << 16 |
                       (clock.lanes == 8 ? eightLanes : 0),
            .controlMask = 0x1FFFFF};
}

} // namespace

std::unique_ptr<ProgrammedSensor> MakeAptina(uint16_t id, Board &board)
{
    // Asking one row is enough, as both have the same type.
    return onLvds.type.Has(id) ? std::make_unique<AptinaSensor>(id, board) : nullptr;
}

AptinaSensor::AptinaSensor(uint16_t id, Board &board)
    : Programmed(board.Facts().secondLink ? onMipi : onLvds, id, board),
      longExposures(settings::ReadDword("Mtp001LongExpSupport") == 1u)
{
    Require(board.Facts().IsUsb3() && board.Facts().Kind().lvds);
    state.clock = Offered().front();
    state.exposure = model.exposure;
    state.colorsByBoard = extended;
    // Fills chip, so that there is something to talk to before the first PowerUp, which may
    // replace it.
    Connect(usualDevice);
}

// ---- Life

void AptinaSensor::Connect(uint8_t device)
{
    wiring = {Wiring::Transport::Message, I2cBus(device, 2, 2, 400'000), false, uncached};
    // Built from wiring, which therefore has to be set first. A new cache also forgets what was
    // known at the other address.
    chip.emplace(board.Driver(), wiring);
}

void AptinaSensor::PowerUp()
{
    CDriver &driver = board.Driver();
    streaming = false;
    if (!mipi) link.PowerDown();
    driver.SendSwitchCommand(true, allSupplies, state.clock.Input());
    driver.SetPixelClock(state.clock.Input());
    Connect(usualDevice);
    // Only a failed read leads to the other address; whether the identity is the right one is
    // checked in SetUpChip.
    if (extended && !Attempt([this] { chip->Read(at::identity); })) Connect(otherDevice);
    SetUpChip();
    clocked = state.clock; // the board has it already; ChangeClock needn't set it again
}

void AptinaSensor::PowerDown()
{
    // Stopping takes register writes, so it comes while the chip still has power. Only the chip's
    // own supply goes off here; OnBoardExit switches off the others.
    StopStream();
    SwitchChip(false);
}

void AptinaSensor::OnBoardExit()
{
    board.Driver().SendSwitchCommand(false, allSupplies, state.clock.Input());
}

void AptinaSensor::SwitchChip(bool on)
{
    // Without power the chip loses its registers. An empty clock makes the next ChangeClock set up
    // everything again.
    clocked = {};
    board.Driver().SendSwitchCommand(on, chipSupply, state.clock.Input());
    oslib::Sleep(100);
}

// What the chip needs each time that it has got power.
void AptinaSensor::SetUpChip()
{
    constexpr uint32_t patienceMs = 5000;
    // The cache still holds values from before the loss of power, and writes that match them could
    // be left out although the chip no longer has them.
    chip->Invalidate();
    Require(Await([this] { return chip->Read(at::identity) == identityWord; }, 1, patienceMs),
            error::unspecified);
    StopStream();
    // A third value in a row is a mask: only its bits change. The low four bits of the link
    // register, 8 or 4 here, are replaced by the number of lanes in WriteClock.
    const Register start[] = {
        {0x3026, 0xFDF0, 0xFFF0},          {at::control, 0x0300, 0x131C},        {at::trigger, 0x2000},
        {0x31BE, mipi ? 0x4u : 0x8u, 0xC}, {at::link, mipi ? 0x0204u : 0x0308u}, {0x3EDE, 0x4000, 0x4000},
        {at::thermometer, 0x11, 0x11}};
    chip->Write(start);
    constexpr Register ofExtended[] = {{0x31C6, 0x040A}, {0x31C0, 0xC000}, {0x315E, 0, 0x30},
                                       {0x3160, 0x0084}, {0x3162, 0x008C}, {0x3164, 0}};
    if (extended) chip->Write(ofExtended);
}

// ---- The stream

void AptinaSensor::StopStream()
{
    streaming = false;
    if (!mipi) link.PowerDown();
    // Clears the hold as well, in case a change was broken off between setting and clearing it.
    chip->Write(at::control, 0, streams | holds);
    oslib::Sleep(100);
}

// The stream begins with the shortest frames, as the link synchronises on them.
void AptinaSensor::StartStream()
{
    // Needs limits, which Write reads whenever the stream is down. The real timing follows only
    // after the link has been powered up on the short frames.
    chip->Write(at::shutter, 1);
    chip->Write(at::frameLength, static_cast<uint32_t>(onChip.area.Height() + limits->minBlank));
    chip->SetBits(at::control, streams, true);
    oslib::Sleep(50);
    if (!mipi) link.PowerUp();
    RegisterBatch timing;
    AppendTiming(timing);
    chip->Write(timing.registers);
    streaming = true;

    // With triggers this is two frames on LVDS and none on MIPI; without them one on extended
    // boards and none on others. At 200 ms a frame, a triggered LVDS camera waits 400 ms.
    const uint32_t frames = state.triggered ? 2 * !mipi : extended; // until the new timing is in force
    oslib::Sleep(static_cast<uint32_t>(frames * Timing().FrameTime(state.blank)));
}

// Aborts the frame that is under way, if it began with another clock or before the chip waited for triggers.
void AptinaSensor::Start()
{
    const bool waits = state.triggered && !mipi;
    // Decided before StartStream, which sets streaming and would hide that the stream is new.
    const bool abortsFrame = (waits && (!streaming || !waitsForTriggers)) || (extended && !streaming);
    if (!streaming) StartStream();
    if (abortsFrame) {
        constexpr uint32_t restarts = 0x2;
        // The second entry is read while the array is built, before anything is written, so the
        // pulse ends with the control word as it was.
        const Register pulse[] = {{at::control, takesTrigger | streams | restarts},
                                  {at::control, chip->Read(at::control)}};
        chip->Write(pulse);
    }
    waitsForTriggers = waits;
}

// ---- Changes

void AptinaSensor::Write(Frames frames)
{
    // Relies on the order of Frames: from Stop on, frames stand still and clock, limits and line
    // data may be renewed.
    const bool all = frames >= Frames::Stop;
    if (all && (!streaming || clocked != state.clock)) ChangeClock();
    WriteTrigger();
    if (all) {
        // Comes after the clock and the trigger mode, so that the limits belong to the new
        // settings; the settings are then resolved again with them.
        ReadLimits();
        Resolve(Frames::KeepRunning);
    }
    RegisterBatch batch;
    // The hold is set first and released last, so that picture, timing, flash and signal come into
    // force together and no frame gets a mixture.
    batch.Write(at::control, holds, 1, holds);
    AppendPicture(batch);
    AppendTiming(batch);
    AppendFlash(batch);
    AppendSignal(batch);
    batch.Write(at::control, 0, 1, holds);
    chip->Write(batch.registers);
    if (all) TellBoardOfLines(OwnMirror());
}

void AptinaSensor::ChangeClock()
{
    const Clock &next = state.clock;
    if (IsPowered()) {
        // At 10 bits with the standard options, going from 136 to 144 MHz keeps four lanes and the
        // power on, while 152 MHz needs eight lanes and a restart. An emptied clock has 0 bits,
        // which differs from every real one, so it forces the restart too.
        StopStream();
        // While the chip has power its PLL only follows small changes.
        if (state.triggered || next.lanes != clocked.lanes || next.bits != clocked.bits || next.mhz < 124) {
            SwitchChip(false);
            SwitchChip(true);
            SetUpChip();
        }
    }
    // The test for 0 MHz is needed because an empty clock also gives an input of 20 MHz and would
    // look like a 10-bit one.
    if (next.Input() != clocked.Input() || !clocked.mhz) {
        board.Driver().SetPixelClock(next.Input());
        oslib::Sleep(200);
    }
    WriteClock();
    if (mipi) {
        MipiLink(next.mhz, next.Link(), next.bits).Configure(board.Driver());
    } else {
        link.Configure(WordsOf(next));
        board.ResendConfiguration();
    }
    clocked = next;
}

void AptinaSensor::WriteClock()
{
    const Clock &clock = state.clock;
    const uint32_t bits = clock.bits;
    const bool twelve = bits == 12;
    RegisterBatch depth;
    // Both bytes carry the depth: 10 bits give 0x0A0A, 12 bits 0x0C0C. If the chip holds it
    // already, the wait of 200 ms is saved.
    depth.Write(at::depth, bits << 8 | bits);
    if (extended) depth.Write(0x31C2, 0xABD6 >> (12 - bits));
    if (!chip->Holds(depth)) {
        chip->Write(depth.registers);
        oslib::Sleep(200);
    }

    constexpr uint32_t inputDivider = 2, fourLanes = 0x2000, eightLanes = 0x40;
    // The multiplier undoes both dividers, so that the PLL ends at twice the link clock. For 240
    // MHz, 10 bits and 8 lanes it is 2 * 150 * 2 * 2 / 20 = 60: 20 MHz / 2 * 60 / 2 gives 300 MHz.
    const uint32_t divider = mipi && clock.mhz > 240 ? 1 : 2;
    const Register pll[] = {{at::inputDivider, inputDivider},
                            {at::multiplier, 2 * clock.Link() * divider * inputDivider / clock.Input()},
                            {at::systemDivider, divider},
                            {at::linkSystemDivider, divider},
                            {at::pixelDivider, bits / 2},
                            {at::linkPixelDivider, bits},
                            {at::halfRate, clock.lanes == 4 ? fourLanes : eightLanes, fourLanes | eightLanes},
                            {0x3016, 0x101, 0x303}};
    chip->Write(pll);
    oslib::Sleep(5);

    // Below 250 MHz the lowest bit of 0x3172 is set as well: 0x0287 for 248 MHz at 10 bits.
    const Register readout[] = {{at::link, clock.lanes, 0xF},
                                {0x3172, (twelve ? 0x4286u : 0x0286u) | (clock.mhz < 250)},
                                {0x3F3A, twelve ? 0x002Du : 0x0027u},
                                {0x3EDA, twelve ? 0x2152u : 0x1152u},
                                {0x3EF2, 0x6457},
                                {at::converter, twelve     ? converterAt12
                                                : extended ? 0x3207u
                                                           : 0x0500u},
                                {0x3120, twelve ? 0u : 0x0021u}};
    chip->Write(readout);
}

void AptinaSensor::WriteTrigger()
{
    constexpr uint32_t bySoftware = 0x1000, rolling = 0x2000;
    chip->SetBits(at::control, takesTrigger, !mipi || state.triggered);
    if (!extended) return;
    const bool global = !mipi && state.triggered && Is(Prop::GlobalShutter);
    // The live flag is masked out, so software triggers count as such in live mode too.
    const bool software = (board.TriggerMode() & ~uint32_t{VX_TRIGGER_LIVE}) == VX_TRIGGER_SOFTWARE;
    const uint32_t mode = !global ? rolling : software ? bySoftware : 0;
    // Spares the 100 ms below when the mode stays the same.
    if ((chip->Read(at::trigger) & (bySoftware | rolling)) == mode) return;
    chip->Write(at::trigger, mode, bySoftware | rolling);
    oslib::Sleep(100);
}

std::optional<Sequenced> AptinaSensor::SequencedRegisters()
{
    // Lists the registers that a sequence has to write for each kind of setting. If the board
    // applies the colour gains, its own record takes the place of the chip's four colour
    // registers, and on LVDS the stage tuning joins the gains.
    std::vector<AddressRange> exposure{{at::shutter}}, gains{{at::allGains}};
    if (extended) exposure.insert(exposure.end(), {{at::globalExposureLow}, {at::globalExposureHigh}});
    if (!state.colorsByBoard)
        gains.insert(gains.end(), {{at::redGain}, {at::green1Gain}, {at::green2Gain}, {at::blueGain}});
    else if (!mipi)
        gains.insert(gains.end(), {{at::stageTuning1}, {at::stageTuning2}, {at::stageTuning3}});
    return Sequenced{.chip = *chip,
                     .exposure = {exposure},
                     .gain = {gains, {}, state.colorsByBoard ? Sequenced::colorGains : Sequenced::Record()},
                     .x = {{{at::left}, {at::right}, {at::width}}},
                     .y = {{{at::top}, {at::bottom}}}};
}

} // namespace sensor
