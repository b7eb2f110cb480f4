// How a CMOSIS sensor is started and changed. For a new clock or depth its supply goes off and on again.
#include "device/sensor/cmosis/cmosis.h"
#include "chips/link.h"
#include "core/settings.h"
#include "oslib/time.h"

namespace sensor {

using namespace cmosis;
using devicedriver::Packet;

namespace {

// Takes the sensor through power, clock and settings. PowerUp only forgets what was known of chip
// and board; the supply comes on in SwitchClock, which Write calls for Frames::Stop and above when
// clock or depth differ from clockAndDepth. Write then sends windows, timing and signal as one
// batch through the register cache, and Start powers up the link. CutPower serves both PowerDown
// and a change of clock.
constexpr AddressRange measured[] = {{temperature, temperature + 1}};
constexpr Wiring wiring{Wiring::Transport::Message, SerialBus(device, 7, 8, 10'000'000), true, measured};

// Whether a setting asks for the pixel clocks of the first network cameras.
bool IsCompatible(const BoardFacts &facts)
{
    return !facts.extendedLogic && !facts.Kind().newerNetwork &&
           settings::ReadDword("CMOSIS_RJ1_CompatibilityMode") == 1u;
}

bool IsExtendedRegister(uint32_t number)
{
    // The black level fills two registers, so the one after it is open as well.
    return number == blackLevel || number == blackLevel + 1 || number == options;
}

} // namespace

// The base class is built first, so own->common is read before own moves into row.
CmosisSensor::CmosisSensor(std::unique_ptr<const CmosisModel> own, uint16_t id, Board &board)
    : Programmed(own->common, id, board), row(std::move(own)), compatible(IsCompatible(board.Facts())),
      supply(board.Driver()), chip(board.Driver(), wiring), link(board.Driver())
{
    // Starts with the fewest lines that OwnReadoutRules allows for a part.
    state.partial.lines = IsColor() ? 2 : 1;
}

void CmosisSensor::PowerUp()
{
    constexpr uint32_t lastLineFirst = 8; // a flag of the capture configuration
    board.SetSensorFlags(lastLineFirst, true);
    colorMode = board.ColorMode();
    // An empty value differs from any clock and depth, so the next Write for Frames::Stop or above
    // goes through SwitchClock.
    clockAndDepth.reset();
    boardGains.reset();
    correction.Forget();
}

void CmosisSensor::CutPower(uint16_t clockWord)
{
    clockAndDepth.reset();
    // The chip loses its registers with its supply, so the cached values no longer hold.
    chip.Invalidate();
    board.Driver().SetPixelClock(clockWord, Packet::StopClock);
    link.PowerDown();
    board.Driver().SendEnableCommand(true);
    supply.SwitchOff();
}

void CmosisSensor::PowerDown()
{
    CutPower(0);
    board.Driver().SendSwitchCommand(false, 1);
}

void CmosisSensor::SwitchClock()
{
    constexpr uint8_t channels = 3; // of the supply
    CDriver &driver = board.Driver();
    const bool twelveBits = state.depth == VX_BIT_DEPTH_12;
    const int bits = twelveBits ? 12 : 10;
    // A pixel clock of 160 MHz on 4 lanes makes a sensor clock of 40 MHz, hence 400 with 10 bits
    // and 480 with 12. The cast drops a fraction.
    const auto word = static_cast<uint16_t>(SensorClock() * bits); // the bit rate of a lane
    const auto tellDriver = [&](uint32_t clock) { driver.Control(devicedriver::Request::Clock, clock); };

    CutPower(word);
    driver.SendSwitchCommand(false, channels, word);
    driver.WriteConfigRegister(chips::link::control, (twelveBits ? 2 : 1) << chips::link::depthBit);
    driver.SetPixelClock(word, Packet::StartClock);
    tellDriver(word);
    const KEM_RETURN_CODE code = CodeOf([&] { driver.SendSwitchCommand(true, channels, word); });
    // A failed request is reported as a failed start of the sensor; other codes pass unchanged.
    Require(code == error::none, code == error::ioRequestFailed ? error::sensorInitialization : code);
    oslib::Sleep(30);
    supply.SwitchOn();
    driver.SendEnableCommand(false);
    oslib::Sleep(30);
    // Needs the supply on, and must come before Release, which expects a programmed chip.
    WriteStartValues();
    oslib::Sleep(110);
    supply.Release();
    // The link runs at half the bit rate of a lane: 160 * 5 / 4 = 200 with 10 bits, 160 * 6 / 4 =
    // 240 with 12. Multiplying first keeps the integer division from losing more than the last
    // fraction.
    link.Configure(LvdsFormat{.clock = state.clockMHz * (twelveBits ? 6 : 5) / Divider(),
                              .lanes = Divider(),
                              .depth = state.depth,
                              .rate = static_cast<uint8_t>(NeedsFastLink(state.clockMHz) ? 2 : 1),
                              .newerNetwork = board.Facts().Kind().newerNetwork}
                       .Words());
    board.ResendConfiguration();
    // Replaces the bit rate that the driver was told above.
    tellDriver(state.clockMHz);
    // Set last: if a step above throws, the value stays empty after CutPower, and the whole
    // sequence is run again instead of being taken as done.
    clockAndDepth = {state.clockMHz, state.depth};
}

void CmosisSensor::WriteStartValues()
{
    const bool twelveBits = state.depth == VX_BIT_DEPTH_12;
    // The same mask goes to registers 80 and 81, so that the bits in both add up to the lanes: 2
    // for 0x01, 4 for 0x11.
    const uint32_t lanes = Divider() == 2 ? 0x01 : Divider() == 4 ? 0x11 : 0x55;
    const uint32_t output = Divider() == 2 ? 3 : Divider() == 4 ? 2 : 1;
    // clang-format off
    const Register values[] = {
        {113, 0}, {115, 1}, {74, 8}, {82, 7}, {80, lanes}, {81, lanes}, {outputMode, output}, {102, 0}, {77, 0},
        {83, 3}, {84, 4}, {85, 1}, {86, 10}, {87, 14}, {75, 12}, {76, 12}, {88, 0x40}, {91, 0x40}, {94, 99},
        {93, twelveBits ? 0x60u : 0x40u}, {98, 109}, {99, 109}, {95, 106}, {111, !twelveBits},
        {resolution, twelveBits ? 2u : 0u}, {overheadUnits, static_cast<uint32_t>(row->overhead)},
        {blackLevel, 0}, {101, 62}, {123, 98}, {120, 0x40}, {exposureMode, timedByChip}, {options, 0},
        {39, !IsColor()}, {104, 8}, {105, 8}, {106, 8}, {107, 8}, {118, 0}};
    // clang-format on
    chip.Write(values);
}

void CmosisSensor::Write(Frames frames)
{
    if (frames >= Frames::Stop) {
        // Comes before all other writes, since it cuts the chip's supply and would wipe them out.
        if (clockAndDepth != std::pair(state.clockMHz, state.depth)) SwitchClock();
        WritePartialReadout(board, state.partial, onChip.area.Height());
        WriteTestImage();
    }
    RegisterBatch batch;
    // The windows stay as they are while frames keep running; the crop below follows the same
    // condition, so lines and columns change together.
    if (frames != Frames::KeepRunning) AppendWindows(batch);
    AppendTiming(batch);
    AppendSignal(batch);
    // Only with frames running is there a gap between them to wait for; otherwise the batch is
    // sent at once.
    const bool framesRun = IsRunning() && board.IsCapturing();
    chip.Send(batch, framesRun ? Completion::BetweenFrames : Completion::AtOnce);
    if (frames != Frames::KeepRunning) board.Crop(ability::columnCrop, onChip.area.left, onChip.area.Width());
    WriteGains();
    WriteNoiseCorrection();
}

void CmosisSensor::Start() { link.PowerUp(); }

// Writes past the cache, so that the value stays until the setting that owns the register changes.
void CmosisSensor::SetExtendedRegister(uint32_t number, uint16_t value)
{
    Require(IsExtendedRegister(number));
    wiring.Write(board.Driver(), number, value);
}

uint16_t CmosisSensor::GetExtendedRegister(uint32_t number)
{
    Require(IsExtendedRegister(number), error::unspecified);
    // Reads the chip and not the cache, which doesn't know the values that SetExtendedRegister
    // wrote past it.
    return static_cast<uint16_t>(wiring.Read(board.Driver(), number));
}

std::optional<Sequenced> CmosisSensor::SequencedRegisters()
{
    // The range for y covers the starts of the first two windows, as each start takes two
    // registers. The gain names none of the chip's registers, because the board amplifies.
    return Sequenced{
        .chip = chip,
        .exposure = {{{exposureUnits, exposureUnits + 2}, {secondExposureUnits, secondExposureUnits + 2}},
                     {pauseTimer}},
        .gain = {{}, {}, Sequenced::colorGains},
        .x = {{}, {}, {ability::columnCrop, 4}},
        .y = {{{windowStarts, windowStarts + 3}}}};
}

} // namespace sensor
