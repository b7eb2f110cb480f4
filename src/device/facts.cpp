/*
 * Works out what a camera can do from its board, its sensor and the answers of its firmware.
 * ReadBoardFacts and ReadSignals ask the driver; CaptureFactsOf and LineFactsOf then combine the
 * board facts with the sensor's model without asking again, while HasGain and SensorInfoOf need
 * the sensor alone. Whether the board facts contain signals decides most cases: if they do, the
 * firmware's own answers count, otherwise rules by the kind of board and the sensor's logic.
 */
#include "device/facts.h"
#include "devicedriver/abilityrecords.h"
#include "devicedriver/memoryrecords.h"
#include <array>

namespace {

// A board 0x62 without a memory can do less for triggers and flash. Its shorter flash shows that it has none.
constexpr uint32_t usualFlash = 4'000'000, flashWithoutMemory = 1'000'000; // µs, the longest
// Relies on ReadBoardFacts, which gives exactly this value to boards with small logic and no
// memory. Another value there would make such a board look complete here.
bool LacksMemory(const sensor::BoardFacts &board) { return board.longestFlash == flashWithoutMemory; }

// Network boards have two lines, whatever they report, unless their kind has none or six.
uint32_t LinesOf(const sensor::BoardFacts &board)
{
    // A network board whose kind has six lines must report all of them to get them: 0x3F stays
    // 0x3F, but 0x0F becomes 0x3. Other boards get what they report, as far as it lies within six
    // lines.
    constexpr uint32_t two = 0x3, six = 0x3F;
    const uint32_t reported = (board.inputLines | board.outputLines) & six;
    if (!board.IsNetwork()) return reported;
    return !board.Kind().lines ? 0 : board.Kind().sixLines && reported == six ? six : two;
}

// The step of the PWM generator, in ns; 0 without a generator.
uint32_t PwmTickOf(const sensor::BoardFacts &board, const sensor::Model &model)
{
    if (board.signals) return board.signals->pwm ? 1 : 0;
    // Both conditions are needed for 50. Without signals a network board never yields 0, so it
    // counts as having a generator.
    if (board.IsNetwork()) return board.Kind().sensorClocksPwm && model.logic.slowPwm ? 50 : 16;
    return board.IsUsb3() && (model.logic.pwmOnSmallLogic || !board.Kind().smallLogic) ? 50 : 0;
}

// The output lines that can carry the flash.
uint32_t FlashLinesOf(const sensor::BoardFacts &board)
{
    if (board.signals) return board.signals->flashLines & board.outputLines;
    return board.secondLink ? 0 : board.outputLines & LinesOf(board);
}

// A camera behind the SDK takes only the modes that it reports; other drivers take more than that.
uint32_t TriggerModesOf(const sensor::BoardFacts &board, const sensor::Model &model)
{
    constexpr uint32_t synchronous = VX_TRIGGER_FALLING_SYNC | VX_TRIGGER_RISING_SYNC;
    if (board.signals) return board.TriggerModes();
    // UINT32_MAX masks nothing, so only a model without synchronous triggers loses those two
    // modes.
    return model.logic.triggerModes & (model.logic.synchronousTriggers ? UINT32_MAX : ~synchronous);
}

uint32_t FlashFunctionsOf(const sensor::BoardFacts &board, const sensor::Model &model)
{
    if (board.signals) return board.signals->flashFunctions;
    // The result has one bit for each flash function, at the place of its number. Only a board
    // with large logic can lose the two free-running ones.
    constexpr uint32_t free = 1 << VX_FLASH_FREE_RUN_LOW | 1 << VX_FLASH_FREE_RUN_HIGH;
    return model.logic.freeFlashOnLargeLogic || board.Kind().smallLogic ? UINT32_MAX : ~free;
}

// The answer of the firmware; nothing if the camera lacks what the packet asks for.
std::optional<Packet> Ask(CDriver &driver, Packet::Command command, uint8_t part, uint8_t length)
{
    Packet packet(command);
    packet.Put(2, part).Put(6, length);
    // The answer comes back in the packet that carried the question. Only notSupported counts as a
    // lacking ability; another failure is passed on, so that a disturbed transfer isn't taken for
    // a camera that can do less.
    const KEM_RETURN_CODE code = CodeOf([&] { driver.Control(devicedriver::Request::ControlBlock, packet); });
    Require(code == error::none || code == error::notSupported, code);
    return code == error::none ? std::optional(packet) : std::nullopt;
}

} // namespace

sensor::Signals ReadSignals(CDriver &driver)
{
    constexpr uint8_t firstLimit = 100; // from here on Packet::Pwm returns least, most and step
    sensor::Signals signals;
    if (const auto flash = Ask(driver, Packet::GetFlashOutput, 0, 18)) {
        const uint8_t has = flash->Get(14);
        // This replaces the whole structure, so it must come before the flash lines and PWM limits
        // are filled in. A value of 5 in the flags means frames per trigger and trigger delay, but
        // no debouncing.
        signals = {.flashFunction = flash->Get(6),
                   .flashFunctions = flash->Get(10),
                   .framesPerTrigger = (has & 1) != 0,
                   .debounce = (has & 2) != 0,
                   .triggerDelay = (has & 4) != 0};
    }
    if (const auto able = Ask(driver, Packet::GetDirections, Packet::Uses, 10))
        signals.flashLines = able->Get(8);
    std::array<VxPwm, 3> limits;
    // Asks for parts 100, 101 and 102. If one isn't answered, pwm stays empty, so incomplete
    // limits never get out; what was read before is still returned.
    for (uint8_t part = firstLimit; VxPwm & limit : limits) {
        const auto answer = Ask(driver, Packet::Pwm, part++, 22);
        if (!answer) return signals;
        limit = answer->Get<VxPwm>(6);
    }
    signals.pwm = limits;
    return signals;
}

sensor::BoardFacts ReadBoardFacts(CDriver &driver, const devicedriver::DeviceStatus &status)
{
    // Without a link record this stays zeroed, and the link's facts below are derived from zeros:
    // mode 0, for example, means no second link.
    devicedriver::LinkRecord link{};
    if (status.flags & status.hasLinkRecord)
        link = driver.ReadMemory<devicedriver::LinkRecord>(memoryMap.link);
    // The signals are read only if the driver has features. Their presence is what the functions
    // above and below test first, so they must stay empty for other drivers.
    return {
        .type = status.boardType,
        .subType = driver.ReadMemory<uint16_t>(memoryMap.boardSubType),
        .triggerInputs = status.triggerEdges,
        .inputLines = status.inputLines,
        .outputLines = status.outputLines,
        .abilities = driver.ReadAbility<std::array<uint32_t, 3>>(0)[0],
        .fullRateLink = link.IsFullRate(),
        .secondLink = link.mode == 2,
        .persistentMemory = link.HasPersistentMemory(),
        .extendedLogic = (status.extension & status.extendedLogic) != 0,
        .longestFlash = devicedriver::KindOfBoard(status.boardType).smallLogic && !link.HasMemory()
                            ? flashWithoutMemory
                            : usualFlash,
        .signals = driver.GetFeatures() ? std::optional(ReadSignals(driver)) : std::nullopt,
    };
}

CaptureFacts CaptureFactsOf(const sensor::BoardFacts &board, const sensor::Sensor &sensor,
                            uint64_t pixelTypes)
{
    const sensor::Model &model = sensor.GetModel();
    const auto &signals = board.signals;
    // These two matter only without signals. Then a USB 3 board without memory loses frames per
    // trigger and debouncing, and small logic with memory debounces only if the model allows it.
    const bool wholeLogic = !board.Kind().smallLogic, lacksMemory = LacksMemory(board);
    return {
        .boardType = board.type,
        .abilities = board.abilities,
        .pixelTypes = pixelTypes | model.pixelTypes,
        .color = sensor.Colors(),
        .width = model.size.width,
        .height = model.size.height,
        .frames = model.frames,
        .fullRateLink = board.fullRateLink,
        .sequencerTrailer = board.fullRateLink && board.Has(devicedriver::SequencerCommand::ability),
        .framesPerTrigger =
            signals ? signals->framesPerTrigger : board.IsNetwork() || (board.IsUsb3() && !lacksMemory),
        .globalShutter = model.globalShutter,
        .earlyFlash = board.extendedLogic,
        .longestFlash = board.longestFlash,
        .flashLines = model.logic.flashLines ? FlashLinesOf(board) : 0,
        .flashFunctions = FlashFunctionsOf(board, model),
        .triggerModes = TriggerModesOf(board, model),
        .debounce =
            signals ? signals->debounce : !lacksMemory && (model.logic.debounceOnSmallLogic || wholeLogic),
        .triggeredLive = model.logic.triggeredLive,
    };
}

LineFacts LineFactsOf(const sensor::BoardFacts &board, const sensor::Model &model)
{
    using Led = LineFacts::Led;
    // What a board reports beyond these lines is dropped from inputs and outputs: an input 0x4 on
    // a network board with two lines disappears. When the firmware reports PWM limits, ownPwm
    // holds them and pwmTick is 1.
    const uint32_t all = LinesOf(board);
    return {
        .all = all,
        .inputs = board.inputLines & all,
        .outputs = board.outputLines & all,
        .levels = all && !board.Kind().sixLines,
        .pwmTick = PwmTickOf(board, model),
        .led = board.IsUsb()       ? Led::Plain
               : board.IsNetwork() ? Led::WithStates
                                   : Led::None,
        .ownPwm = board.signals ? board.signals->pwm : std::nullopt,
    };
}

// A camera behind the SDK may lack a single colour gain, whose factor then never changes.
bool HasGain(const sensor::Sensor &sensor, size_t channel)
{
    // The master gain is answered by the sensor itself. For a colour, equal factors at settings 0
    // and 100 mean that the gain has no effect and is reported as missing.
    if (channel == VX_GAIN_MASTER) return sensor.HasMasterGain();
    return sensor.HasColorGains() && sensor.GainFactors(0)[channel] != sensor.GainFactors(100)[channel];
}

VxSensorInfo SensorInfoOf(const CSensorBase &layer)
{
    const sensor::Sensor &sensor = layer.Chip();
    const sensor::Model &model = sensor.GetModel();
    const bool color = sensor.IsColor();
    constexpr uint8_t noColor = 255;
    VxSensorInfo info{};
    info.sensor_id = sensor.Id();
    info.color = static_cast<uint8_t>(sensor.Colors());
    info.max_width = static_cast<uint32_t>(model.size.width);
    // The rules are looked at only for a sensor with partial readout. If they say so, the largest
    // height within the limits is reported in place of the model's.
    const bool tall = sensor.IsPartialReadout() && sensor.GetPartialReadoutRules()->reportsHeight;
    info.max_height = static_cast<uint32_t>((tall ? sensor.Limits().max : model.size).height);
    info.master_gain = HasGain(sensor, VX_GAIN_MASTER);
    info.red_gain = HasGain(sensor, VX_GAIN_RED);
    info.green_gain = HasGain(sensor, VX_GAIN_GREEN);
    info.blue_gain = HasGain(sensor, VX_GAIN_BLUE);
    info.global_shutter = model.globalShutter;
    info.pixel_size = model.type.pixelSize;
    info.upper_left_color = color ? model.firstColor : noColor;
    // Copying adds no terminator. The zeroed structure and the byte left free at the end supply
    // it, and a longer name is cut off.
    layer.Name().copy(info.name, sizeof info.name - 1);
    return info;
}
