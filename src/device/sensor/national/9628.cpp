// The National 9628. What is written to its registers takes effect with a write to the register `update`.
#include "chips/national.h"
#include "device/sensor/await.h"
#include "device/sensor/national/national.h"

namespace sensor {

using namespace chips::national;
using namespace chips::national::of9628;

namespace {

// The 64 in the amplifier register lasts: AppendSignal later changes only bit 4 there.
constexpr Register start[] = {{amplifier, 64}, {7, 16}, {8, 0}, {21, 0}, {22, 0}, {38, 60}};

// The three factors of each matrix row add up to 1, so grey stays grey.
constexpr ColorMatrices colors{
    0x107,
    {{{1.375, -0.25, -0.125, -0.25, 1.375, -0.125, -0.125, -0.25, 1.375}, {3, 0, 2}},
     {{1.3, -0.22, -0.08, -0.3, 1.5, -0.2, -0.3, -0.6, 1.9}, {5, 0, 5}},
     {{1.1, -0.1, 0.0, -0.49, 1.64, -0.15, -0.09, -0.93, 2.02}, {1, 0, 7}}}};

constexpr NationalModel national9628{
    .common = {.type = formats::SensorNamed("National9628"),
               .areas = {.min = {64, 4}},
               .globalShutter = false,
               .frames = {.timeoutFactor = 3},
               .supplies = {.hasStandby = false},
               .colors = &colors,
               .blackLevelKinds = {.switches = true},
               .automaticBlackLevel = true,
               .blackLevel = 115,
               .adjustsOffset = true,
               .hotPixels = {.byThresholds = true}},
    .maxClock = 14,
    .standardClock = 12,
    .minReducedClock = 10,
    .frameRate = 20,
    .lineClocks = 780,
    .minBlank = 21,
    .minSafeBlank = 32,
    .maxBlank = 4095,
    .maxShutter = 4095,
    .lastFrames = 2,
};

class National9628 final : public NationalSensor {
public:
    National9628(uint16_t id, Board &board) : NationalSensor(national9628, id, board) {}

    // Gain 0 gives master code 1, for which the formula yields exactly 1. At gain 100 the code is
    // 63 and the factor about 5.07; the colour amplifier reaches 127 / 32 + 1, about 4.97. A mono
    // sensor has both in series, about 25.2 together.
    Amplification AmplificationAt(int gain) const override
    {
        const double master = (MasterCode(gain) * 0.07032 + 1) / 1.07032;
        const double color = ColorCode(gain) / 32.0 + 1;
        return {Percent(IsColor() ? master : master * color), Percent(color)};
    }

    // The exposure begins a frame after the trigger.
    Flash GlobalFlash() const override
    {
        Flash flash = Timing().RollingFlash(state.blank, ExposedLines(), state.triggered);
        // One frame in microseconds: 50000 at 20 frames per second.
        if (state.triggered) flash.offset = static_cast<uint32_t>(1e6 / state.frameRate);
        return flash;
    }

    void OnHotPixelMode() override
    {
        // The change is empty because the state doesn't hold the thresholds; AppendSignal asks the
        // board for them when the registers are written.
        Reprogram([] {}, Frames::KeepRunning);
    }

private:
    // In a mono sensor the amplifier of the green pixels makes the first half of the master gain.
    int MasterCode(int gain) const
    {
        // Colour maps 0 to 100 onto 1 to 63. Mono stays at 1 up to gain 50 and then climbs: 75
        // gives 1 + 25 * 62 / 50 = 32.
        return 1 + (IsColor() ? gain * 62 / 100 : std::max(gain - 50, 0) * 62 / 50);
    }
    // The mono counterpart of MasterCode: gain 25 gives 63, and from 50 on it stays at 127 while
    // the master code takes over.
    int ColorCode(int gain) const { return IsColor() ? gain * 127 / 100 : std::min(gain, 50) * 127 / 50; }

    void PowerUp() override
    {
        NationalSensor::PowerUp();
        // The chip clears this bit by itself, so it is read through the wiring until it is gone.
        // The settings below come only after that.
        Require(Await([this] { return !(wiring.Read(board.Driver(), control) & waking); }, 20),
                error::timeout);
        chip.Write(control, IsColor() ? 16 : 21);
        chip.Write(start);
        chip.SetBits(colorMode, 0x06, !IsColor());
    }

    void SwitchClock() override
    {
        // The board supplies a multiple of the pixel clock: 6 MHz needs 24 from it, 7 MHz needs 14
        // and 14 MHz needs 28.
        const uint32_t divider = state.clockMHz <= 6 ? 4 : 2;
        board.Driver().SetPixelClock(static_cast<uint16_t>(state.clockMHz * divider));
        chip.Write(clockDivider, 0x80 | divider);
    }

    void Write(Frames) override
    {
        UpdateClock();
        RegisterBatch batch;
        // The blanking is alone in the batch at first, so that the comparison below tells whether
        // just this value is new. The pause then lasts until the method returns, past the write to
        // `update`.
        PutNumber(batch, blank, state.blank);
        std::optional<Board::Pause> pause; // new blanking would change the frame that is under way
        if (!chip.Holds(batch)) pause.emplace(board);
        PutNumber(batch, shutter, state.shutter);
        // Must be taken before picture and signal join the batch, or a new gain would count as new
        // times and cause a needless wait.
        const bool otherTimes = !chip.Holds(batch);
        AppendPicture(batch);
        AppendSignal(batch);
        if (chip.Holds(batch)) return;
        // Goes last, after everything that it is to put into effect. If the chip held the whole
        // batch, we have returned already and no update is sent.
        batch.Put(update, 1);
        chip.Write(batch.registers);
        // While no capture runs, the next single picture must have the new times already.
        if (otherTimes && IsRunning() && !board.IsCapturing()) AwaitFrames(2);
    }

    static void PutNumber(RegisterBatch &batch, uint32_t address, int number)
    {
        // The high byte has the lower address: 780 is written as 3 and 12.
        batch.Put(address, number >> 8);
        batch.Put(address + 1, number & 0xFF);
    }

    void AppendPicture(RegisterBatch &batch) const
    {
        constexpr int dark = 8; // columns and rows before the picture
        const auto [x, y] = onChip.Factors();
        // The area counts reduced pixels, the chip its own. With a factor of 2, column 100 becomes
        // 208.
        const int left = x * onChip.area.left + dark, right = x * onChip.area.right + dark;
        const int top = y * onChip.area.top + dark, bottom = y * onChip.area.bottom + dark;
        const int lowRowBits = (bottom & 1) << 1 | (top & 1);
        batch.Put(readMode, !IsColor() << 7 | (x > 1) << 5 | (y > 1) << 4);
        // Columns are split into quarters and two low bits, rows into halves and one. A right edge
        // of 647 gives 161 in windowRight and 3 here. The mask spares the upper two bits.
        batch.Put(windowLowBits, (right & 3) << 4 | (left & 3) << 2 | lowRowBits, 0x3F);
        batch.Put(windowTop, top >> 1);
        batch.Put(windowBottom, bottom >> 1);
        batch.Put(windowLeft, left >> 2);
        batch.Put(windowRight, right >> 2);
        batch.Put(readTop, top >> 1);
        batch.Put(readBottom, bottom >> 1);
        batch.Put(readLowBits, 0x80 | lowRowBits);
        batch.Put(trigger, state.triggered ? 5 : 0);
    }

    void AppendSignal(RegisterBatch &batch) const
    {
        const auto &[master, red, green, blue] = state.gains;
        batch.Put(masterGain, MasterCode(master));
        // In a mono sensor the green amplifier follows the master gain, since ColorCode makes its
        // first half.
        batch.Put(greenGain, ColorCode(IsColor() ? green : master));
        if (IsColor()) {
            batch.Put(redGain, ColorCode(red));
            batch.Put(blueGain, ColorCode(blue));
        }
        batch.Put(amplifier, Is(Prop::GainBoost) << 4, 0x10);

        const std::optional<uint32_t> limits = board.HotPixelThresholds();
        batch.Write(control,
                    (state.automaticBlackLevel ? 0 : manualBlackLevel) | (limits ? correctsPixels : 0), 1,
                    manualBlackLevel | correctsPixels);
        // Both thresholds come in one number, 12 bits in each half, and are written shifted left
        // by 4. 0x00200010 gives 0x100 for the first and 0x200 for the second. Without limits both
        // are 0.
        for (const uint32_t second : {0u, 1u})
            PutNumber(batch, thresholds + 2 * second, (limits.value_or(0) >> 16 * second & 0xFFF) << 4);
        const int level = state.blackLevel; // the register has it as a sign and a distance from 128
        // The complement sets the sign bit for levels under 128, and the mask drops the lowest
        // bit: 115 becomes 0x8C, sign and 12, while 138 becomes 10.
        batch.Put(blackOffset, (level < 128 ? ~level : level - 128) & 0xFE);
    }
};

} // namespace

std::unique_ptr<ProgrammedSensor> MakeNational9628(uint16_t id, Board &board)
{
    return national9628.common.type.Has(id) ? std::make_unique<National9628>(id, board) : nullptr;
}

} // namespace sensor
