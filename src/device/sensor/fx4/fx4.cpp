#include "device/sensor/fx4/fx4.h"
#include "chips/fx4.h"
#include "device/sensor/await.h"
#include "device/sensor/linetiming.h"
#include "device/sensor/registers.h"
#include <utility>

namespace sensor {

using namespace chips::fx4;

namespace {

constexpr uint32_t gainBits = 0x0FFFFFFE, unitGain = 32768; // the gain's code stands from bit 1 on
constexpr uint32_t pollMs = 11;

struct Fx4Model {
    Model common;
    uint32_t minClock, maxClock, standardClock; // MHz
    double frameRate;
    uint16_t moved; // by how much the registers of `Moved` lie further up
    AddressRange uncached[3] = {{frame}, {uint16_t(update + moved), uint16_t(reachedGain + moved)}, {run}};
};

constexpr Model Common(std::string_view name)
{
    const formats::SensorType &type = formats::SensorNamed(name);
    return {.type = type,
            .areas = {.min = {type.width, type.height}},
            .globalShutter = false,
            .start = {.boardClock = false, .reset = PowerUpSteps::never},
            .masterOnly = type.bayer,
            .standardGains = {.master = 50},
            .blackLevelKinds = {.switches = true, .automaticOffset = 128},
            .automaticBlackLevel = true,
            .blackLevel = 127,
            .automatics = VX_AUTO_SUPPORTS_GAIN,
            .testImages = VX_TEST_IMAGE_WHITE | VX_TEST_IMAGE_BLACK | VX_TEST_IMAGE_SENSOR_1};
}

constexpr Fx4Model models[] = {{Common("fx4"), 5, 31, 15, 25, 0}, {Common("NSC1003"), 10, 50, 10, 5, 2}};

// The gain doubles every 20 steps, and grows evenly between.
constexpr int doubling = 20, maxGain = 100;

uint32_t Amplified(uint32_t unit, int step)
{
    const uint32_t octave = unit << step / doubling;
    return octave + octave * static_cast<uint32_t>(step % doubling) / doubling;
}

int GainOf(uint32_t code)
{
    int step = 0;
    while (step < maxGain && Amplified(unitGain, step + 1) <= code) step++;
    return step;
}

struct Fx4State {
    int blank = 0;
    uint32_t gainCode = 0; // the automatic may leave one between the steps of the gain
    bool operator==(const Fx4State &) const = default;
};

class Fx4 final : public Programmed<Fx4State>, private Automatics {
public:
    Fx4(const Fx4Model &row, uint16_t id, Board &board)
        : Programmed(row.common, id, board), row(row),
          chip(board.Driver(), {Wiring::Transport::Board, boardBus, false, row.uncached})
    {
        state.automatics.running = autoGain;
    }

    Clocks PixelClocks() const override { return {row.minClock, row.maxClock, row.standardClock}; }
    Range FrameTimes() const override { return Timing().FrameTimes(); }
    double DefaultFrameRate() const override { return row.frameRate; }
    Range Exposures() const override { return {}; }
    Flash GlobalFlash() const override { return {.refusal = error::notSupportedByCamera}; }

    Amplification AmplificationAt(int step) const override { return {Amplified(100, step)}; }
    std::optional<PropRange> RangeOf(Prop prop) const override { return RangeIf(prop == Prop::GainBoost); }
    Automatics *GetAutomatics() override { return this; }

private:
    // ---- Time

    // Two pauses in each line, in µs.
    uint32_t LongPause() const { return std::max(11 - (state.clockMHz + 1) / 8, 6u); }
    uint32_t ShortPause() const { return state.clockMHz < 10 ? 2 : 1; }

    // The timing of the fx4. Its larger twin is treated as if it had the same.
    LineTiming Timing() const
    {
        return {.line = (LongPause() + ShortPause() + 773.0 / state.clockMHz) / 1000,
                .height = 577,
                .minBlank = 22,
                .maxBlank = 16384,
                .blankRounding = LineTiming::nearest};
    }

    // A frame rate out of reach leaves the frame as it is.
    void ChooseFrameRate(double fps) override
    {
        const Range times = FrameTimes();
        const bool possible = 1 / fps > times.min - times.step / 2 && 1 / fps < times.max + times.step / 2;
        if (possible || !state.blank) state.blank = Timing().BlankFor(fps);
    }

    void Derive() override
    {
        Require((state.automatics.running & ~autoGain) == 0, error::notSupported);
        state.exposure = 0;
        state.frameRate = 1000 / Timing().FrameTime(state.blank);
        if (!state.gainCode || GainOf(state.gainCode) != state.gains.master)
            state.gainCode = Amplified(unitGain, state.gains.master);
    }

    // ---- The chip

    uint32_t At(Moved address) const { return address + row.moved; }

    bool SetRunning(bool on)
    {
        chip.SetBits(run, going, on);
        return Await([this] { return !(chip.Read(run) & busy); }, pollMs);
    }

    void PowerUp() override
    {
        chip.Invalidate();
        boardClock = frameWord = 0;
        triggered = false;
        UpdateClock();
        Require(!(chip.Read(run) & faults), error::notSupported);
        chip.Write(At(linkSetup), board.Facts().IsNetwork() ? 0 : 1 << 26);
    }

    void PowerDown() override { Require(SetRunning(false), error::unspecified); }

    void UpdateClock()
    {
        if (boardClock == state.clockMHz) return;
        boardClock = 0;
        PowerDown();
        board.Driver().SetPixelClock(static_cast<uint16_t>(state.clockMHz));
        oslib::Sleep(14);
        chip.Write(clockSetup, (state.clockMHz - 5) << 21 | 0xC0000, ~0x3FFFFu);
        SetRunning(true);
        chip.Invalidate(); // all registers have to be written again
        frameWord = 0;
        boardClock = state.clockMHz;
    }

    void Write(Frames) override
    {
        UpdateClock();
        const bool anew = !frameWord;
        WriteFrame();
        const uint32_t image = OwnTestImage().image;
        const int test = image == VX_TEST_IMAGE_WHITE   ? 3
                         : image == VX_TEST_IMAGE_BLACK ? 2
                                                        : image == VX_TEST_IMAGE_SENSOR_1;
        RegisterBatch batch;
        batch.Put(control, 1 << 27 | state.triggered << 26 | test << 24 | IsColor() << 21,
                  0xFu << 24 | 1 << 21);
        const Register automatic{uint16_t(At(regulator)), Regulates() ? 0xE000000u : 0xA000000u};
        if (anew || (Regulates() && !chip.Holds(automatic))) batch.Put(At(update), 1 << 21);
        batch.registers.push_back(automatic);
        batch.Put(At(black), state.automaticBlackLevel << 27 | (255 - state.blackLevel) << 18, 0x0BFFF000);
        batch.Write(At(gain), state.gainCode << (Is(Prop::GainBoost) ? 2 : 1), 1, gainBits);
        chip.Write(batch.registers);
    }

    void WriteFrame()
    {
        const uint32_t pause = LongPause() - 1;
        const uint32_t word =
            (ShortPause() - 1) << 23 | pause << 19 | pause << 15 | uint32_t(state.blank - 1) << 1 | 1;
        if (word == frameWord) return;
        Require(Await([this] { return !(chip.Read(frame) & pending); }, pollMs), error::timeout);
        frameWord = 0;
        chip.Write(frame, word | pending);
        frameWord = word;
    }

    // Gives the board time for frames that are still under way.
    void Start() override
    {
        if (std::exchange(triggered, state.triggered) == state.triggered) return;
        const auto time = static_cast<uint16_t>(1000 / state.frameRate);
        board.Driver().SendTimedCommand(time / 2, time, 2u * time);
    }

    // ---- Its automatic gain, which has no settings

    bool Regulates() const { return state.automatics.running & autoGain; }
    uint32_t ReachedCode() { return (chip.Read(At(reachedGain)) & gainBits) >> 1; }

    uint32_t Supported() const override { return autoGain; }
    double Get(Value) override { Fail(error::notSupported); }
    void Set(Value, double) override { Fail(error::notSupported); }
    int ReachedGain() override { return GainOf(ReachedCode()); }
    int Brightness() override { Fail(error::notSupported); }

    void Switch(Function function, bool on) override
    {
        Require(function == autoGain, error::notSupported);
        if (on == Regulates()) return;
        const auto change = [&] {
            state.automatics.running = on ? function : 0U;
            if (!on) state.gains.master = GainOf(state.gainCode = ReachedCode());
        };
        Reprogram(change, Frames::KeepRunning);
    }

    const Fx4Model &row;
    RegisterCache chip;
    // What board and chip were told last; 0: unknown.
    uint32_t boardClock = 0, frameWord = 0;
    bool triggered = false;
};

} // namespace

std::unique_ptr<ProgrammedSensor> MakeFx4(uint16_t id, Board &board)
{
    const Fx4Model *row = FindRow(models, id);
    return row ? std::make_unique<Fx4>(*row, id, board) : nullptr;
}

} // namespace sensor
