// The row of the MT9P111, and how changes reach the chip.
#include "device/sensor/mt9p111/mt9p111.h"
#include <cmath>

namespace sensor {
namespace mt9p111 {
namespace {

// Describes the MT9P111 to the library and carries changes of its state to the chip. Derive turns
// the wanted values into ones that the chip can keep. Write compares the lists built from them
// with what the caches hold; only if a list needs the processor does it go through Reconfigure,
// Run and RestartOutput. The cache in registers lasts across commands, while Run empties passing,
// so lists for passing have to follow the last command.
constexpr AddressRange uncached[] = {
    {pllControl, pllControl + 1}, {standbyControl, standbyControl + 1}, {motor, motor + 1}};

constexpr Model row{
    .type = formats::SensorNamed("MT9P111"),
    .withoutClockSearch = {522, 523},
    .areas = {.min = {320, 240}, .sizeStep = {4, 1}},
    .globalShutter = false,
    .frames = {.bufferParameter = 1280, .firstByteMissing = true},
    .pixelTypes = 0xA000'0040'0000'0101, // BGR of 16 and 15 bits, JPEG, raw, grey
    .supplies = {.standby = 6},
    .start = {.reset = PowerUpSteps::beforeSupplies},
    .standardGains = {.master = 1},
    .automatics = 0,
    .softwareTones = false,
    .firstArea = {1280, 720},
    .onlyFormats = true,
    .logic = {.triggerModes = 0, .triggeredLive = false, .flashLines = false},
};

// The two ids differ only in their presets, a mask: 15 is 1 + 2 + 4 + 8, the presets that
// lensShading has values for, and 0 offers none.
constexpr ModuleRow RowWith(uint32_t presets)
{
    return {
        .sharpness = {-2, 8},
        .saturation = {-100, 155},
        .jpegQuality = {1, 9},
        .lensPosition = {112, 240},
        .balance = {{{22, 121}, {34, 94}}},
        .zoomStep = 0.01,
        .focusFunctions = VX_FOCUS_SUPPORTS_CONTINUOUS | VX_FOCUS_SUPPORTS_MANUAL | VX_FOCUS_SUPPORTS_WINDOW,
        .lastEffect = VX_EFFECT_CROSSHAIRS,
        .presets = presets,
        .standard = {.jpegQuality = 2,
                     .preset = 8,
                     .balance = {79, 63},
                     .lensPosition = 240,
                     .window = {32, 32, 191, 191},
                     .zones = {0x155, 0x1FD, 0x1FD, 0x1FD, 0x155}, // the inner ones count double
                     .noiseReduction = true,
                     .digitalGain = 128},
        .keepsZoom = true,
        .takesMetering = true,
    };
}
constexpr ModuleRow moduleRows[] = {RowWith(15), RowWith(0)}; // in the order of the ids

} // namespace

const Wiring Mt9p111::wiring{Wiring::Transport::I2c, I2cBus(busAddress, 2, 1), false, uncached};

// The comparison serves as an index: the first id gives 0, any other id 1. MakeMt9p111 has to turn
// away foreign ids before, or they would pass for the second one.
Mt9p111::Mt9p111(uint16_t id, Board &board)
    : Programmed(row, id, board), Module(moduleRows[id != row.type.processed[0]]),
      lensPosition(offers.standard.lensPosition)
{
    state.automatics = {.running = autoBoth, .reference = 55, .highestGain = 100, .longestExposure = 664};
    state.module = offers.standard;
}

std::optional<PropRange> Mt9p111::RangeOf(Prop prop) const
{
    return RangeIf(prop == Prop::HardwareGamma, {.standard = 1});
}

// ---- Changes

// The colour mode decides what kind of frames the chip sends. Each kind needs other registers, and JPEG
// frames other times.
void Mt9p111::OnColorMode()
{
    // Nothing in state changes here. The colour mode is kept by the board, where OutputNow asks
    // for it when the lists are built again.
    Reprogram([] {});
}

void Mt9p111::Derive()
{
    ModuleSettings &module = state.module;
    offers.Check(module);
    Require((state.automatics.running & ~autoBoth) == 0, error::notSupported);
    // Zoom goes in hundredths, as its register counts: 1.237 becomes 1.24. Frames other than JPEG
    // always get 1.
    module.zoom = SendsJpeg() ? std::min(std::round(module.zoom * 100) / 100, maxZoom) : 1;
    module.digitalGain = std::clamp(module.digitalGain, 1, 1023);
    const LineTiming timing = Timing();
    // Only whole numbers of lines are possible, so the wanted rate becomes that of the nearest
    // frame length, and state tells what the chip really does.
    state.frameRate = 1000 / timing.FrameTime(timing.BlankFor(state.frameRate));
    if (!Regulates() || state.exposure == 0)
        state.exposure = timing.Exposure(timing.ShutterFor(state.exposure));
}

// Most values take effect at once. Frames are only paused for the others.
void Mt9p111::Write(Frames)
{
    // The flag stays set if anything below fails. The next change then distrusts the cache and
    // writes everything again.
    if (std::exchange(halfWritten, true)) { // the command for values that the caches know may not have come
        registers.Invalidate();
        regulated.line = 0;
    }
    const List clock = ClockList(), picture = PictureList(), modes = ModeList(), limits = LimitList();
    const auto held = [this](const auto &...lists) { return (registers.Holds(lists) && ...); };
    const bool commands =
        !held(clock, picture, modes, limits, ZoneList(), FocusModeList(state.module.focusesItself));
    const List stageList = StageList(), effect = EffectList();

    std::optional<Board::Pause> pause;
    // A shading of 0 matches no preset, so an unknown one also pauses the frames. The pause ends
    // when the function is left, after a failure too.
    if (commands || !held(stageList) || !passing.Holds(effect) || shading != state.module.preset)
        pause.emplace(board);
    if (commands) Reconfigure(clock, picture, modes, limits);
    // Built only now, because Reconfigure may have read a new limit of the zoom.
    registers.Write(FrameList());
    registers.Write(ToneList());
    registers.Write(stageList);
    ApplyPreset();
    passing.Write(ManualList());
    passing.Write(effect);
    passing.Write(OutputList());
    MoveLens();
    if (commands) RestartOutput();
    halfWritten = false;
}

void Mt9p111::Reconfigure(const List &clock, const List &picture, const List &modes, const List &limits)
{
    // Both are asked before the first write, since afterwards the cache would hold the new lists
    // and no difference would show.
    const bool otherPicture = !registers.Holds(picture), otherModes = !registers.Holds(modes);
    // The exposure has to be noted under the old clock. It is carried over once the new length of
    // a line and of the frame are written, still within holdChanges.
    NoteRegulatedExposure();
    // The encoder's bit stays set during the whole change; RestartOutput clears it.
    if (SendsJpeg()) registers.WriteWord(resetControl, encoder, encoder);
    if (otherPicture) SetFocusMode(false); // UpdateFocus switches continuous focus on again

    registers.WriteWord(holdChanges, 0x0100);
    registers.Write(picture);
    WriteClock(clock);
    registers.Write(FrameList());
    CarryRegulatedExposure();
    registers.WriteWord(holdChanges, 0);
    registers.Write(modes);
    if (otherModes) Run(Job::TakeModes);
    registers.Write(limits);
    Run(Job::Refresh);
    if (otherPicture) {
        // The limit comes in hundredths and is only valid after Refresh: 325 means 3.25, and
        // anything below 100 counts as 1. Derive has so far used the limit of the previous
        // picture, hence the state is resolved once more.
        maxZoom = std::max(ReadUncached(zoomLimit) / 100.0, 1.0);
        Resolve(Frames::KeepRunning);
    }
    UpdateFocus();
}

void Mt9p111::Run(Job job)
{
    // Forgotten before the command is sent, so that a command that fails leaves no stale values
    // behind either.
    passing.Invalidate();
    WriteUncached(variableAccess, 0x1000);
    WriteUncached(command, static_cast<int>(job), 1);
    // The processor sets the byte back to 0 when it is done. That is why the command bypasses the
    // caches.
    Require(Await([this] { return ReadUncached(command, 1) == 0; }, pollMs, 8000), error::unspecified);
}

// Starts the output again after commands. The board drops two frames, which may be spoilt.
void Mt9p111::RestartOutput()
{
    if (SendsSamples()) {
        passing.WriteWord(outputInterface, 0, 7);
        oslib::Sleep(110);
        passing.WriteWord(outputInterface, 1, 7);
    }
    if (SendsJpeg()) passing.WriteWord(clockControl, encoder, encoder);
    // Done for all kinds of frames, which also clears a bit left behind by a JPEG change that
    // failed halfway.
    registers.WriteWord(resetControl, 0, encoder);
    if (!SendsJpeg() && !SendsSamples()) return;
    // Whole milliseconds, rounded down: 15 frames a second give 66, and 132 for two frames.
    const auto frame = static_cast<uint16_t>(1000 / state.frameRate);
    board.Driver().SendTimedCommand(frame, static_cast<uint16_t>(2 * frame), 2U * frame);
}

void Mt9p111::WriteUncached(uint16_t address, int value, uint8_t bytes)
{
    wiring.Write(board.Driver(), address, static_cast<uint32_t>(value), bytes);
}

} // namespace mt9p111

std::unique_ptr<ProgrammedSensor> MakeMt9p111(uint16_t id, Board &board)
{
    return mt9p111::row.type.Has(id) ? std::make_unique<mt9p111::Mt9p111>(id, board) : nullptr;
}

} // namespace sensor
