// The National 9648. A triggered frame is exposed for as long as it lasts.
#include "chips/national.h"
#include "device/sensor/national/national.h"
#include <cmath>

namespace sensor {

using namespace chips::national;
using namespace chips::national::of9648;

namespace {

// The amplifier's 7 outlasts later writes, as Write changes only bit 3 of that register.
constexpr Register start[] = {{80, 8},   {81, 8}, {82, 0}, {83, 15},
                              {84, 176}, {85, 0}, {6, 0},  {amplifier, 7}};

constexpr ColorMatrices colors{
    0x107,
    {{{1.375, -0.25, -0.125, -0.25, 1.375, -0.125, -0.125, -0.25, 1.375}, {11, 0, 11}},
     {{1.2, -0.08, -0.12, -0.43, 1.74, -0.31, -0.2, -0.55, 1.75}, {15, 0, 22}},
     {{1.03, -0.05, 0.02, -0.45, 1.7, -0.25, -0.2, -0.55, 1.75}, {7, 0, 24}}}};

// A line takes 183 clocks and one more for each column, so a narrower area is read faster: 1280
// columns at 20 MHz take 1463 / 20000 = 0.073 ms.
constexpr NationalModel national9648{
    .common = {.type = formats::SensorNamed("National9648"),
               .globalShutter = false,
               .frames = {.extraColumns = 1, .timeoutFactor = 3},
               .supplies = {.hasStandby = false},
               .colorHasMaster = false,
               .colors = &colors,
               .blackLevelKinds = {.switches = true},
               .automaticBlackLevel = true,
               .blackLevel = 128,
               .automatics =
                   VX_AUTO_SUPPORTS_EXPOSURE | VX_AUTO_SUPPORTS_GAIN | VX_AUTO_SUPPORTS_WHITE_BALANCE},
    .bins = true,
    .maxClock = 27,
    .standardClock = 20,
    .minReducedClock = 8,
    .frameRate = 10,
    .lineClocks = 183,
    .clocksPerColumn = 1,
    .minBlank = 36,
    .minSafeBlank = 94,
    .maxBlank = 32700,
    .maxShutter = 1031,
    .lastFrames = 1,
};

// Gain 50 gives 64, that is 8 dB. 100 would give 128, one more than the largest code, hence the
// limit.
int GainCode(int gain) { return std::min(gain * 128 / 100, 127); } // in 1/8 dB

class National9648 final : public NationalSensor {
public:
    National9648(uint16_t id, Board &board) : NationalSensor(national9648, id, board) {}

    Rect Align(const Rect &area) const override
    {
        // AppendWindow writes the left edge without its two lowest bits, so the edge must be a
        // multiple of 4 in the chip's columns. With a factor of 2, left = 2 passes and left = 1
        // doesn't.
        Require(area.left * onChip.Factors().width % 4 == 0);
        return NationalSensor::Align(area);
    }

    Amplification AmplificationAt(int gain) const override
    {
        // Decibels of amplitude: 8 dB is a factor of 2.51, and the largest code, 15.875 dB, one of
        // 6.22. In a colour sensor the master part stays at 100, for its row has no master gain.
        const double percent = 100 * std::pow(10, GainCode(gain) / 8.0 / 20);
        if (!IsColor()) return {static_cast<uint32_t>(percent)};
        return {100, static_cast<uint32_t>(percent + 0.5)};
    }

    Range Exposures() const override
    {
        const LineTiming timing = Timing();
        const double whole = timing.Exposure(ExposedLines());
        // With the trigger, shortest and longest exposure are the same, so there is nothing to
        // choose.
        return state.triggered ? Range{whole, whole, timing.line} : timing.Exposures();
    }

    Flash GlobalFlash() const override { return Timing().RollingFlash(state.blank, ExposedLines(), true); }

private:
    void Derive() override
    {
        // Must come before the base class's Derive, which overwrites the requested exposure with
        // the resulting one. With the trigger only 0 may be requested.
        Require(!state.triggered || state.exposure == 0, error::invalidExposureTime);
        NationalSensor::Derive();
    }

    void PowerUp() override
    {
        NationalSensor::PowerUp();
        chip.Write(start);
        chip.Write(131, IsColor() ? 12 : 5);
        chip.Write(colorMode, IsColor());
        // The version matters only in a colour sensor, so a mono one isn't asked for it.
        chip.Write(74, !IsColor() ? 0 : chip.Read(version) == 6 ? 158 : 107);
    }

    void SwitchClock() override
    {
        // The register holds 4 just while the board changes its clock; the 0 has to follow the
        // change.
        chip.Write(clockControl, 4);
        board.Driver().SetPixelClock(static_cast<uint16_t>(state.clockMHz));
        chip.Write(clockControl, 0);
    }

    void Write(Frames frames) override
    {
        // For a move the window goes ahead in a write of its own. AppendPicture adds the same
        // values again below, by then nothing new.
        if (frames == Frames::Move) {
            RegisterBatch window;
            AppendWindow(window);
            chip.WriteTogether(std::move(window));
        }
        const bool otherClock = UpdateClock();
        RegisterBatch batch;
        const auto &[master, red, green, blue] = state.gains;
        // The four gain registers follow each other from masterGain on, so the order in this list
        // decides which gain lands where.
        for (uint32_t address = masterGain; const int gain : {master, red, green, blue})
            batch.Put(address++, GainCode(gain));
        // Compared before anything else joins the batch, so only gains count. The answer is needed
        // at the end, where blackTarget is written through the wiring because the register map
        // holds that value already.
        const bool otherGains = !chip.Holds(batch);
        batch.Put(amplifier, Is(Prop::GainBoost) << 3, 0x08);
        AppendBlackLevel(batch);
        AppendPicture(batch);
        AppendTimes(batch);
        chip.Write(batch.registers);
        // After a new clock or gain the chip wants this register again.
        if (otherClock || otherGains) wiring.Write(board.Driver(), blackTarget, BlackTarget());
    }

    // Without the automatic the target is fixed by the kind of sensor, and the user's level goes
    // into the offsets instead.
    uint32_t BlackTarget() const { return state.automaticBlackLevel ? state.blackLevel : IsColor() ? 18 : 9; }

    void AppendBlackLevel(RegisterBatch &batch) const
    {
        const bool automatic = state.automaticBlackLevel;
        batch.Put(blackMode, automatic ? 5 : 8);
        batch.Write(blackTarget, BlackTarget());
        // All four pixels of the pattern get the same offset. Flipping the top bit turns a level
        // around 128 into a signed byte: 138 gives 10, 118 gives 0xF6, which is -10.
        for (uint32_t pixel = 0; pixel < 4; pixel++)
            batch.Put(blackOffsets + pixel, automatic ? 128 : state.blackLevel ^ 0x80);
    }

    void AppendPicture(RegisterBatch &batch) const
    {
        // Bit 1 stands for subsampling and bit 0 for binning; the mask leaves the other bits
        // alone. The column mode works alike.
        batch.Put(rowMode, (onChip.subsampling.FactorY() > 1) << 1 | (onChip.binning.FactorY() > 1), 0x03);
        batch.Put(columnMode, (onChip.subsampling.FactorX() > 1) << 1 | (onChip.binning.FactorX() > 1), 0x03);
        AppendWindow(batch);
    }

    void AppendWindow(RegisterBatch &batch) const
    {
        const auto [x, y] = onChip.Factors();
        // `end` is the column after the last one, whereas `bottom` is the last row itself.
        const int left = x * onChip.area.left, end = x * (onChip.area.right + 1);
        const int top = y * onChip.area.top, bottom = y * (onChip.area.bottom + 1) - 1;
        batch.Put(windowTop, top >> 3);
        batch.Put(windowBottom, bottom >> 3);
        batch.Put(windowLeft, left >> 3);
        batch.Put(windowEnd, end >> 3);
        // Rows 10 to 489 give 1 and 61 above and 2 << 3 | 1 = 17 here.
        batch.Put(windowRowBits, (top & 7) << 3 | (bottom & 7));
        // Left 4 and end 1284 give 0 and 160 above and 32 | 4 = 36 here. Of the left edge only bit
        // 2 is kept, which Align has made sufficient.
        batch.Put(windowColumnBits, (left & 4) << 3 | (end & 7));
    }

    void AppendTimes(RegisterBatch &batch) const
    {
        // Seven bits go into the low register: a shutter of 1031 is written as 8 and 7. The
        // largest blanking, 32700, gives 255 and 60, so the high part still fits a byte.
        const auto put = [&](uint32_t address, int lines) {
            batch.Put(address, lines >> 7);
            batch.Put(address + 1, lines & 0x7F);
        };
        put(blank, state.blank);
        put(triggeredBlank, state.blank);
        put(shutter, state.shutter);
        batch.Put(trigger, state.triggered ? 32 : 0);
    }
};

} // namespace

std::unique_ptr<ProgrammedSensor> MakeNational9648(uint16_t id, Board &board)
{
    return national9648.common.type.Has(id) ? std::make_unique<National9648>(id, board) : nullptr;
}

} // namespace sensor
