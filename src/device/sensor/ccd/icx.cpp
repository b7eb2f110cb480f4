/*
 * Turns the settings of a camera, such as area, clock, frame rate, exposure and gains, into
 * registers and records for its AD9895. Derive first fits the state to what a Frame can do; Write
 * then computes the Frame again from that state and sends it. The member `sent` remembers what
 * went out last, so that clock, test image, timing and gains are sent again just when they differ.
 * After a reset of the chip, PowerUp has to empty both `sent` and the chip's shadow before the
 * next Write.
 */
#include "device/sensor/ccd/icx.h"
#include "core/settings.h"
#include "device/sensor/ccd/icxframe.h"
#include "device/sensor/timinggenerator.h"
#include "oslib/time.h"
#include <cmath>

namespace sensor {
namespace {

using namespace icx;
using devicedriver::ad9895::GainRecord, devicedriver::ad9895::TimingRecord;

// In MHz. PixelClocks narrows this range by the calibration.
constexpr uint32_t minClock = 5, standardClock = 20, maxClock = 30;
constexpr int largestGainCode = 1023;
// The same code that ColorCode gives for the highest step, 63.
constexpr uint8_t boostCode = 31;

// The colour gains have 64 steps; the code 0 is the middle one.
int ColorSteps(int gain) { return 2 * gain / 3; }
// Flipping the top bit puts step 0 at code 32 and step 32 at code 0. A gain of 50 gives step 33
// and code 1; a gain of 100 gives step 66, which is cut to 63, and code 31.
uint8_t ColorCode(int gain) { return static_cast<uint8_t>(std::min(ColorSteps(gain), 63) ^ 32); }

int ReadOffset(const IcxModel &row, bool color)
{
    // Equal limits mean that the model has no adjustable offset, so the file isn't looked for.
    if (row.offsets.min == row.offsets.max) return 0;
    long offset = 0;
    Attempt([&] {
        const std::string name = std::string("vexo_sony_icx_") + row.common.type.number + ".ini";
        const auto path = settings::Folder() / name;
        if (!exists(path)) return; // most users have none
        const auto text = settings::Ini(path).Get("ROI", "HorizontalOffset");
        // A missing or unreadable number counts as 0. Base 0 also accepts hexadecimal, so 0x10
        // means 16.
        offset = std::strtol(text.value_or("").c_str(), nullptr, 0);
    });
    if (color) offset &= ~1; // keeps the pattern of the colours
    // The limits apply to the default 0 as well.
    return static_cast<int>(std::clamp<long>(offset, row.offsets.min, row.offsets.max));
}

struct IcxState {
    int extraLines = 0;                  // for the frame rate; kept when area or clock change
    int shift = 0;                       // columns by which the picture moves to the right
    std::pair<ModeWord, ModeWord> modes; // binning and subsampling for which extraLines was chosen
    bool operator==(const IcxState &) const = default;
};

class IcxSensor final : public Programmed<IcxState>, TimingGenerator {
public:
    IcxSensor(const IcxModel &row, uint16_t id, Board &board) : Programmed(row.common, id, board), row(row) {}

    // ---- Picture

    Reductions SupportedReductions() const override
    {
        return {VX_VERTICAL_2 | VX_VERTICAL_3 | VX_VERTICAL_4, losesColors, row.subsampling,
                row.subsamplingKind};
    }
    std::vector<ImageFormat> Formats() const override { return {row.formats.begin(), row.formats.end()}; }
    // TimingGenerator is a private base, so the conversion has to happen in here.
    TimingGenerator *GetTimingGenerator() override { return this; }
    FactoryRules GetFactoryRules() const override
    {
        // A larger offset starts the picture further right on the sensor. The same pixel then has
        // a column number that is smaller by the offset.
        return {devicedriver::PixelsIn(memoryMap.ad9895HotPixels), row.factoryColumn - offset};
    }

    PixelShifts HotPixelShifts() const override
    {
        return {
            .y = {.add = static_cast<int8_t>(row.pairsLieHigher && onChip.binning.FactorY() == 2 ? -1 : 0)}};
    }

    AoiLimits Limits() const override
    {
        AoiLimits limits = Sensor::Limits();
        // The limit counts columns before the board reduces them, hence the factor. Binning by 4
        // on the chip may demand more than that.
        limits.min.width = std::max(limits.min.width * BoardFactor(), MinBinnedWidth());
        if (!IsColor()) limits.positionStep = {1, 1}, limits.sizeStep.height = 1;
        return limits;
    }

    // Binning or subsampling that would make the area too small is refused: the area isn't enlarged for them.
    Rect Align(const Rect &area) const override
    {
        // The test looks at the area in the state, not at the argument.
        Require(state.area.Height() >= model.areas.min.height &&
                    state.area.Width() >=
                        RoundDown(MinBinnedWidth() / BoardFactor(), model.areas.sizeStep.width),
                error::invalidImageSize);
        return IsColor() ? Sensor::Align(area) : area;
    }

    // Numbers from `moves` on aren't registers but shift the picture, which takes a new program.
    // Smaller numbers are registers of the chip and reach its shadow as they are.
    void WriteTimingRegister(uint8_t value, uint32_t number, bool apply) override
    {
        constexpr uint32_t toLeft = moves, toRight = moves + 1;
        if (number >= toLeft)
            return Reprogram([&] {
                const int columns = IsColor() ? value & ~1 : value; // keeps the pattern of the colours
                // The new shift replaces the old one and isn't added to it. For a color camera the
                // value 7 to the left gives -6.
                if (number <= toRight) state.shift = number == toLeft ? -columns : columns;
            });
        const int address = static_cast<int>(number);
        chip.SetHalf(address, value);
        // Send gets the low half of a pair: for address 3, the high half of CCDGAIN, that is 2.
        if (apply) chip.Send(address - (RowOf(address).kind == RegisterRow::high));
    }

    // ---- Time

    // If a camera may open without a calibration, it keeps the clock for which the chip's program is made.
    Clocks PixelClocks() const override
    {
        // Without a calibration FirstClock is 0, which gives 5 here and the standard 20. A
        // calibration that starts at 24 MHz raises both the minimum and the standard to 24.
        const uint32_t min = std::clamp(calibration.FirstClock(), minClock, maxClock);
        const uint32_t standard = std::max(min, standardClock);
        return mayLackCalibration ? Clocks{standard, standard, standard} : Clocks{min, maxClock, standard};
    }
    double DefaultFrameRate() const override { return row.frameRate; }

    Range FrameTimes() const override
    {
        const auto seconds = [this](int clocks) { return Milliseconds(clocks) / 1000; };
        // Frame raises the 0 to the least number of extra lines that the model allows.
        const Frame fastest = FrameWith(0);
        return {seconds(fastest.Clocks()), seconds(FrameWith(fastest.MaxExtraLines()).Clocks()),
                seconds(fastest.Line())};
    }

    Range Exposures() const override
    {
        const Frame frame = PresentFrame();
        const double longest =
            state.triggered ? std::min(Milliseconds(frame.LongestTriggeredExposure()), row.longestExposure)
                            : Milliseconds(frame.LongestExposure());
        return {Milliseconds(frame.ShortestExposure()), longest, Milliseconds(frame.Line())};
    }

    Flash GlobalFlash() const override
    {
        // The clock is a divisor below, and it is 0 as long as none was chosen.
        Require(state.clockMHz != 0, error::unspecified);
        const Frame frame = PresentFrame();
        const double duration = state.exposure * 1000;
        if (state.triggered)
            return {0, static_cast<uint32_t>(duration + 0.5),
                    static_cast<uint32_t>(std::max(frame.TriggerToExposure(ShutterIn(frame)), 0)) /
                        state.clockMHz};
        // In µs, counted from the first line of the picture to the start of the next exposure. If
        // a frame takes 50000, the picture starts 2000 after the gate and the exposure is 10000,
        // the delay is 38000. A negative result means that the exposure starts before the picture
        // does, and then no flash is offered.
        const double delay = Milliseconds(frame.Clocks() - frame.UntilPicture()) * 1000 - duration;
        return delay < 0 ? Flash() : Flash{static_cast<int32_t>(delay), static_cast<uint32_t>(duration)};
    }

    // When the application stops the capture, nobody waits any more for an exposure that takes several
    // frames. The firmware has to know that.
    void OnStopLive() override
    {
        if (IsRunning() && ShutterIn(PresentFrame()).frames) Attempt([this] { chip.Sync(chip.hold); });
    }

    // ---- Signal

    Amplification AmplificationAt(int gain) const override
    {
        // 400 codes above the lowest master gain make 10 to the power of 0.7, which is 501
        // percent. 32 color steps make 10 to the power of 0.3, about twice the signal.
        constexpr double masterStep = 0.035 / 20, colorStep = 0.009375; // powers of 10
        const uint32_t color = Percent(std::pow(10, ColorSteps(gain) * colorStep));
        const double master = 100 * std::pow(10, (GainCode(gain) - GainCode(0)) * masterStep);
        return {static_cast<uint32_t>(master), color};
    }

    std::optional<PropRange> RangeOf(Prop prop) const override
    {
        return RangeIf(prop == Prop::GainBoost && !IsColor());
    }

private:
    // ---- Arithmetic

    int BoardFactor() const { return FactorsOf(state.binning, state.subsampling).width; }
    int MinBinnedWidth() const { return onChip.binning.FactorY() == 4 ? row.minWidthBinned : 0; }
    bool IsRetimed() const { return row.retimes && calibration.IsRetimed(); }
    double Milliseconds(int64_t clocks) const
    {
        // At 20 MHz, 20000 clocks are one millisecond.
        return static_cast<double>(clocks) / (state.clockMHz * 1000.0);
    }

    Frame FrameWith(int extraLines) const
    {
        // Retiming, which PowerUp switches on under the same condition, costs one column. A shift
        // to the right lowers the offset, as the window then starts further left.
        const Window window{onChip.area, onChip.Factors().height, onChip.binning.bits != 0,
                            offset + IsRetimed() - state.shift};
        return {row.timing, window, static_cast<int>(state.clockMHz), extraLines};
    }
    Frame PresentFrame() const { return FrameWith(state.extraLines); }

    Shutter ShutterIn(const Frame &frame) const
    {
        // An exposure of 0 asks for the longest one that fits the frame rate.
        if (state.exposure == 0) return frame.ShutterFor(frame.LongestExposure(), false);
        const double wanted = std::min(state.exposure, Exposures().max);
        return frame.ShutterFor(std::llround(wanted / Milliseconds(1)), state.triggered);
    }

    int GainCode(int gain) const
    {
        const int min = IsColor() ? row.minGainCode.color : row.minGainCode.mono;
        // With a lowest code of 23, a gain of 50 gives 23 + 1000 * 50 / 100 = 523.
        return min + (largestGainCode - min) * gain / 100;
    }

    void ChooseFrameRate(double fps) override
    {
        constexpr double slack = 1e-6; // so that a frame rate that was read can be set again
        const auto [min, max, step] = FrameTimes();
        state.extraLines =
            row.timing.minExtraLines + static_cast<int>((std::clamp(1 / fps, min, max) - min) / step + slack);
    }

    void Derive() override
    {
        const std::pair modes(state.binning, state.subsampling);
        // The exchange comes first in the condition, so the new modes are stored even if the frame
        // rate can stay.
        if (std::exchange(state.modes, modes) != modes && 1 / state.frameRate > FrameTimes().max)
            ChooseFrameRate(state.frameRate);
        const Frame frame = PresentFrame();
        Require(frame.IsPossible());
        // Frame may have limited the extra lines, so the state takes them back, and with them the
        // frame rate and exposure that really result. An exposure of 0 becomes a real value here.
        state.extraLines = frame.ExtraLines();
        state.frameRate = 1000 / Milliseconds(frame.Clocks());
        state.exposure = Milliseconds(frame.Exposure(ShutterIn(frame)));
    }

    // ---- The chip

    void ReadBack() override { calibration = {board.Driver(), mayLackCalibration}; }

    void PowerUp() override
    {
        // The chip has lost its registers. With the old records kept, later writes would be
        // skipped as unchanged.
        chip.Forget();
        sent = {};
        for (const auto &[name, value] : row.program)
            name == sync ? chip.Sync(value) : chip.Write(FindRegister(name), value);
        // These steps follow the program, so they win where both write the same register.
        if (calibration.IsMissing())
            for (const auto &[name, value] : row.uncalibrated) chip.Write(FindRegister(name), value);
        if (IsRetimed()) chip.Write(reg::retimeH1, 1);
        chip.Sync(chip.release);
    }

    void PowerDown() override
    {
        // Set before the write, so that the next WriteOperation waits for the converter even if
        // this write fails.
        resting = true;
        chip.Write(reg::operation, reg::off);
    }

    void Write(Frames frames) override
    {
        const Frame frame = PresentFrame();
        // While the capture keeps running, the layout of the frame stays untouched; just shutter,
        // timing record and gains follow.
        if (frames != Frames::KeepRunning) {
            SendIfChanged(sent.clock, state.clockMHz, [this](uint32_t mhz) { WriteClock(mhz); });
            SendIfChanged(sent.image, OwnTestImage().image,
                          [this](uint32_t image) { WriteOperation(image); });
            frame.Put(chip);
        }
        const Shutter shutter = ShutterIn(frame);
        frame.PutSecondPulse(chip, shutter, state.triggered);
        // Put and PutSecondPulse have filled only the shadow until now. The registers go out
        // before the record that counts on them.
        chip.Flush();
        SendIfChanged(sent.timing, frame.Record(shutter),
                      [this](const TimingRecord &next) { chip.Send(next); });
        WriteGains();
    }

    void Start() override
    {
        chip.Sync(chip.resume);
        // At 20 frames per second the times are 25, 50 and 100 ms. PowerUp clears the remembered
        // clock, so the command is sent again after it.
        SendIfChanged(sent.awaitedClock, state.clockMHz, [this](uint32_t) {
            const auto time = static_cast<uint16_t>(FrameMs());
            board.Driver().SendTimedCommand(time / 2, time, 2u * time);
        });
    }

    uint32_t FrameMs() const { return static_cast<uint32_t>(1000 / state.frameRate); }

    void WriteClock(uint32_t mhz)
    {
        board.Driver().SetPixelClock(static_cast<uint16_t>(mhz));
        // The timing core is reset once the new clock runs, and the edges of the signals are then
        // chosen for that clock.
        chip.ResetTimingCore();
        calibration.Put(chip, mhz);
    }

    // Makes the test images: open outputs read as white, a converter that dozes reads as black.
    void WriteOperation(uint32_t image)
    {
        constexpr uint32_t wakingTime = 510; // ms
        sent.gains.reset();                  // the colour gains have to be sent after the control register
        chip.Write(reg::control, image == VX_TEST_IMAGE_WHITE ? reg::outputsOpen : reg::colorGainsOn);
        chip.Write(reg::operation, image == VX_TEST_IMAGE_BLACK ? reg::dozing : reg::converting);
        // Waits just on the way from resting to working: the exchange returns the old value, and
        // the second test reads the new one.
        if (std::exchange(resting, image == VX_TEST_IMAGE_BLACK) && !resting) oslib::Sleep(wakingTime);
        if (!resting) chip.ResetTimingCore();
        chip.Put(reg::coreRuns, {1}); // also after a reset that has failed halfway
    }

    void WriteGains()
    {
        const auto &[master, red, green, blue] = state.gains;
        GainRecord gains{GainCode(master),
                         state.blackLevel,
                         {ColorCode(blue), ColorCode(green), ColorCode(green), ColorCode(red)}};
        // Without colors the four gains are equal and serve as a common boost.
        if (!IsColor()) gains.colors.fill(Is(Prop::GainBoost) ? boostCode : 0);
        // A changed boost waits for one frame and 10 ms more, 60 ms at 20 frames per second. When
        // no gains are remembered, as after PowerUp, there is no wait.
        if (!IsColor() && sent.gains && sent.gains->colors != gains.colors) oslib::Sleep(FrameMs() + 10);
        SendIfChanged(sent.gains, gains, [this](const GainRecord &next) {
            chip.Send(next);
            if (row.repeatsGain) chip.Send(reg::masterGain);
        });
    }

    // The members below are initialized in this order. ReadOffset needs the row, so the row has to
    // stay above the offset.
    const IcxModel &row;
    Ad9895 chip{board.Driver()};
    const bool mayLackCalibration = settings::ReadDword("OpenUncalibratedCameras") == 1u;
    Calibration calibration;
    const int offset = ReadOffset(row, IsColor());

    // What the chip and the firmware got last. An empty value means unknown, so the next value is
    // sent whatever it is.
    struct {
        std::optional<uint32_t> clock, awaitedClock, image;
        std::optional<TimingRecord> timing;
        std::optional<GainRecord> gains;
    } sent;
    bool resting = false; // the converter dozes or is off, and needs time to wake
};

} // namespace

std::unique_ptr<ProgrammedSensor> MakeIcx(uint16_t id, Board &board)
{
    // The sensor keeps a reference to this row, so the table has to outlive it.
    const IcxModel *row = FindRow(Models(), id);
    return row ? std::make_unique<IcxSensor>(*row, id, board) : nullptr;
}

} // namespace sensor
