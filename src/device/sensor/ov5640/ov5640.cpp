// The rows of the OV5640, how it is started, and how its registers are written.
#include "device/sensor/ov5640/ov5640.h"
#include "device/sensor/await.h"
#include "device/sensor/modulecommands.h"

namespace sensor {
namespace ov5640 {
namespace {

// Registers that are commands, and those that the chip's automatics change.
constexpr AddressRange uncached[] = {{systemControl},
                                     {groupControl, groupStatus},
                                     {redGain, blueGain + 1},
                                     {shutter, shutter + 2},
                                     {gain, gain + 1}};

constexpr Model row{
    .type = formats::SensorNamed("OV5640"),
    .withoutClockSearch = {119},
    .areas = {.min = {16, 16}, .positionStep = {2, 2}, .sizeStep = {2, 2}},
    .globalShutter = false,
    .frames = {.bufferParameter = 512, .firstByteMissing = true},
    .pixelTypes = uint64_t(1) << 38, // JPEG
    .i2cAddresses = {busAddress},
    .automatics = 0,
    .testImages =
        VX_TEST_IMAGE_BLACK | VX_TEST_IMAGE_COLOR_BARS | VX_TEST_IMAGE_MOVING_BARS | VX_TEST_IMAGE_CHESSBOARD,
    .byBoard = allItCanDo,
    .firstArea = {1280, 720},
    .onlyFormats = true,
};

// The lowest values are subtracted before the code tables are indexed, so ranges and tables must
// change together: sharpness from -2 to 8 needs 11 codes, JPEG quality from 1 to 9 needs 9.
constexpr ModuleRow moduleRow{
    .sharpness = {-2, 8},
    .saturation = {-100, 155},
    .jpegQuality = {1, 9},
    .lensPosition = {112, 240},
    .balance = {{{22, 121}, {34, 94}}},
    .zoomStep = 0.1,
    .focusFunctions = VX_FOCUS_SUPPORTS_CONTINUOUS | VX_FOCUS_SUPPORTS_MANUAL | VX_FOCUS_SUPPORTS_WINDOW,
    .lastEffect = VX_EFFECT_NEGATIVE,
    .presets = 15,
    .standard =
        {.jpegQuality = 2, .preset = 4, .balance = {79, 63}, .lensPosition = 240, .window = {95, 95, 65, 65}},
    .minWindow = 10,
};

} // namespace

const Wiring Ov5640::wiring{Wiring::Transport::I2c, I2cBus(busAddress, 2, 1), false, uncached};

Ov5640::Ov5640(uint16_t id, Board &board)
    : Programmed(row, id, board), Module(moduleRow), lensPosition(offers.standard.lensPosition)
{
    state.exposure = 23;
    // The chip regulates from the beginning, so the exposure above is not written until the
    // automatics are switched off, and by then a powered chip has replaced it with the one
    // reached.
    state.automatics = {.running = autoBoth, .reference = 55, .highestGain = 100};
    state.module = offers.standard;
}

std::optional<PropRange> Ov5640::RangeOf(Prop prop) const
{
    return RangeIf(prop == Prop::HardwareGamma, {.standard = 1});
}

// Module commands come first, then two queries that are answered here: one focus area, and no
// scenes. The rest goes to Sensor.
void Ov5640::Command(Group group, uint32_t number, std::span<std::byte> record)
{
    if (RunModuleCommand(*this, group, number, record)) return;
    const bool areas = group == Group::Focus && number == VX_FOCUS_GET_AREA_COUNT;
    const bool scenes = group == Group::ScenePreset && number == VX_SCENE_GET_SUPPORTED;
    if (!areas && !scenes) return Sensor::Command(group, number, record);
    Require(record.data(), error::nullPointer);
    // The answer is a uint32_t, so a record of another size is refused before anything is copied.
    Require(record.size() == sizeof(uint32_t));
    std::ranges::copy(BytesOf(uint32_t(areas)), record.begin());
}

// ---- Life

void Ov5640::PowerUp()
{
    // Nothing is known of the encoder after a reset. While this is empty, Write sends the
    // registers directly and not as a group.
    runsWithJpeg.reset();
    for (const bool on : {true, false}) {
        registers.SetBits(systemControl, resets, on);
        oslib::Sleep(on ? 5 : 10);
    }
    // The reset has changed the registers behind the cache's back.
    registers.Invalidate();
    SetStandby(true);
    registers.Write(resetBlocks);
    oslib::Sleep(40);
    WriteUntilHeld(releaseBlocks, 6, 50);
    registers.Write(startValues);
    // The curve is written in two passes even if the first one holds. Each pass has up to 30
    // attempts, and power-up fails if one of them runs out.
    for (int pass = 0; pass < 2; pass++) Require(WriteUntilHeld(gammaCurve, 30, 0), error::unspecified);
    registers.Write(colorMatrix);
    registers.Write(exposureBands);
}

void Ov5640::PowerDown()
{
    // A single search is ended properly, so that the board hears of it. A continuous one is simply
    // dropped. Both must be gone before the lens is parked, or a late sharpness could move it
    // again.
    if (run && !run->continuous) EndSearch();
    run.reset();
    Rest();
}

// The chip must only stand still while its JPEG encoder is switched on or off.
void Ov5640::Stop()
{
    // An empty value differs from true and from false, so the chip also rests when its state is
    // unknown. If the encoder can stay as it is, the chip runs on.
    if (runsWithJpeg != SendsJpeg()) Rest();
}

void Ov5640::Start()
{
    if (!runsWithJpeg.has_value()) {
        // The motor has power only outside standby, so this must come before the lens glides back
        // to its position.
        SetStandby(false);
        GlideLens(false);
        runsWithJpeg = SendsJpeg();
    }
    UpdateFocus();
}

// In standby the motor has no power, and would drop the lens.
void Ov5640::Rest()
{
    // Forgotten first, so that the chip counts as possibly in standby even if a later step fails.
    runsWithJpeg.reset();
    GlideLens(true);
    SetStandby(true);
}

void Ov5640::SetStandby(bool on)
{
    registers.SetBits(systemControl, standsBy, on);
    oslib::Sleep(5);
}

// Soon after a reset the chip may miss what is written.
bool Ov5640::WriteUntilHeld(std::span<const Register> list, int attempts, uint32_t pause)
{
    const auto isHeld = [this](const Register &write) {
        // Only the bits under the mask are compared, as the others may differ.
        return ((registers.Read(write.address) ^ write.value) & write.mask) == 0;
    };
    for (registers.Invalidate(); attempts > 0; attempts--) {
        registers.Write(list);
        oslib::Sleep(pause);
        // Without this the check could find the values just written in the cache, and not those
        // that the chip holds.
        registers.Invalidate();
        if (std::ranges::all_of(list, isHeld)) return true;
    }
    return false;
}

// ---- Changes

// JPEG frames need other windows and times.
void Ov5640::OnColorMode()
{
    Reprogram([] {});
}

void Ov5640::Derive()
{
    offers.Check(state.module);
    Require((state.automatics.running & ~autoBoth) == 0, error::notSupported);
    // Too much zoom is cut, not refused, because another format or the end of JPEG can lower the
    // limit below a zoom that was valid.
    state.module.zoom = std::min(state.module.zoom, MaxZoom());
    const LineTiming timing = Timing();
    // Frame rate and exposure are replaced by what whole lines can give, so that the settings show
    // the real values. An exposure that the chip regulates is left alone.
    state.frameRate = 1000 / timing.FrameTime(timing.BlankFor(state.frameRate));
    if (!Regulates()) state.exposure = timing.Exposure(timing.ShutterFor(state.exposure));
}

void Ov5640::Write(Frames frames)
{
    RegisterBatch batch;
    AppendWindow(batch);
    AppendTiming(batch);
    AppendBrightness(batch);
    AppendColors(batch);
    if (runsWithJpeg.has_value()) {
        WriteTogether(batch);
    } else {
        // The encoder is switched only on this path, where the chip isn't known to be running.
        registers.Write(SendsJpeg() ? std::span<const Register>(jpegOn) : jpegOff);
        registers.Write(batch.registers);
    }
    // Otherwise this is left to Start, which does the same once the lens has power.
    if (frames == Frames::KeepRunning) UpdateFocus();
}

// The chip collects the writes, and takes them over between two frames.
void Ov5640::WriteTogether(const RegisterBatch &batch)
{
    constexpr uint32_t busy = 0x18;
    constexpr uint32_t longest = 5000, pause = 10; // ms
    // A batch that changes nothing would still cost the wait for the next frame.
    if (registers.Holds(batch)) return;
    const auto write = [&] {
        registers.Write(groupControl, beginGroup);
        registers.Write(batch.registers);
        registers.Write(groupControl, endGroup);
        registers.Write(groupControl, launchGroup);
        // Asks every 10 ms until both busy bits are clear, and gives up after 5 seconds.
        Require(Await([&] { return !(registers.Read(groupStatus) & busy); }, pause, longest), error::timeout);
    };
    ChangeOrUndo(write, [&] {
        registers.Invalidate(); // nobody knows whether the chip has taken the group
        registers.Write(groupControl, giveUpGroup);
    });
}

// Writes past the cache, so that each value stays until the setting that owns the register changes.
void Ov5640::LoadRegisters(std::span<const Register> list)
{
    Require(!list.empty(), error::unspecified);
    // All addresses are checked before the first write, so a refused list changes nothing.
    for (const Register &write : list)
        for (const AddressRange &range : readOnly) Require(!range.Has(write.address), error::unspecified);
    const auto write = [&] { wiring.Write(board.Driver(), list); };
    Require(Attempt(write), error::unspecified);
}

} // namespace ov5640

std::unique_ptr<ProgrammedSensor> MakeOv5640(uint16_t id, Board &board)
{
    return ov5640::row.type.Has(id) ? std::make_unique<ov5640::Ov5640>(id, board) : nullptr;
}

} // namespace sensor
