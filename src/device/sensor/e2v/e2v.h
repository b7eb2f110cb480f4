// The e2v EV76C560 and EV76C570. They run on a clock of their own; the pixel clock only decides how long a
// line must last. An exposure takes whole lines and a part of a line.
#pragma once
#include "chips/e2v.h"
#include "device/sensor/linetiming.h"
#include "device/sensor/programmed.h"
#include "device/sensor/registers.h"

namespace sensor {

namespace e2v {
using namespace chips::e2v;
}

class E2vSensor;

// The registers of the analogue part, for the present modes. Only their values are known, not what they mean.
struct E2vGroup : std::map<uint16_t, uint32_t> {
    void Set(std::initializer_list<value_type> values)
    {
        for (const auto &[address, value] : values) (*this)[address] = value;
    }
};

struct E2vModel {
    Model common;
    std::span<const ImageFormat> formats;
    double maxScale;

    // How fast the chip runs. With Prop::ExtendedClocks it runs fast at the usual pixel clocks, and fastest
    // above them.
    struct Pace {
        double mhz = 0;
        uint32_t clockPlan = 0, converter = 0;
        int modeLines = 0; // that a frame has besides its picture and blanking
        uint32_t flags = 0;
        double reserve = 1;  // a factor on the time that the chip needs for a line
        double shortest = 0; // shortest exposure, ms
    } normal, fast = {}, fastest = {};
    uint32_t narrowFlags; // in place of Pace::flags, while the chip reads a few lines again and again
    bool roundsUp;        // the time that the chip needs for a line is rounded up, else down
    int boostUnits;       // by which a line is longer with the gain boost
    double longestFrame;  // ms

    // Pixel clocks, MHz.
    struct MaxClocks {
        uint32_t plain, binned = plain, partial = plain;
    };
    uint32_t minClock;
    struct {
        uint32_t usb, usbFullRate, listed;   // `listed` is for boards with BoardFacts::ListsClocks
        MaxClocks first, older, twin, newer; // network boards; 0: the sensor doesn't work there
    } maxClocks;
    uint32_t partialClock, partialClockOnNetwork; // default clocks of a partial readout
    double rateOnSlowBoards;                      // default frame rate on boards with BoardKind::startsSlow

    uint32_t shutterModes;
    struct {
        uint8_t global, rolling, lineScan;
    } blackLevels;
    struct LogGain { // for VX_LOG_RESPONSE_MANUAL: bit 7 of the bias, the gain's code, bits of the timing
        bool bias;
        uint32_t code, timing = 0;
    };
    struct {
        int offset; // from Prop::LogValue to the chip's value
        int min, max;
        uint32_t factory; // the chip's value for VX_LOG_RESPONSE_FACTORY
        std::span<const LogGain> gains;
        int standardGain;
        uint32_t (*byExposure)(double ms, bool global);
    } log;
    e2v::RegisterBit whiteImage;
    struct {
        double lines, less;     // the offset with a trigger: so many lines, less so many µs
        double lead, leadLines; // without a trigger it begins early, by so many µs and lines
    } flash;                    // with a global shutter

    // The registers of the analogue part. Two of them have functions of their own, as other settings depend
    // on them, too.
    E2vGroup (*group)(const E2vSensor &);
    uint32_t (*pixelReset)(const E2vSensor &);
    uint32_t (*blackOffsets)(const E2vSensor &, int offset);

    bool longExposure = false, windows = false, analogOption = false;
    bool extendedRegisters = false;
    bool slowScaler = false;         // on USB 2 the scaler needs more blanking at high factors and clocks
    bool confirmsStandby = false;    // PowerDown waits for it
    bool restartsBlackLevel = false; // a new test image starts the automatic black level again
    int mirroredPartialShift = 0;    // rows by which a mirrored partial readout begins earlier
    uint32_t weakerFromClock = UINT32_MAX; // MHz; from this clock on the highest gain is a lower one
};

struct E2vState {
    int blank = 0;
    std::pair<uint32_t, bool> blankFor; // pixel clock and hot-pixel correction for which `blank` was chosen

    std::optional<bool> analogOption; // nothing: no application has chosen it
    uint32_t twinOutput = 0, selectedTwin = 0;
    bool operator==(const E2vState &) const = default;
};

class E2vSensor final : public Programmed<E2vState> {
public:
    E2vSensor(std::unique_ptr<const E2vModel> own, uint16_t id, Board &board);

    uint16_t GetExtendedRegister(uint32_t number) override;
    void SetExtendedRegister(uint32_t number, uint16_t value) override;

    Reductions SupportedReductions() const override { return {byTwo, UsualKind()}; }
    AoiLimits Limits() const override;
    Rect Align(const Rect &area) const override;
    uint32_t Mirrors() const override { return VX_MIRROR_UP_DOWN | VX_MIRROR_LEFT_RIGHT; }
    std::vector<ImageFormat> Formats() const override { return {row->formats.begin(), row->formats.end()}; }
    formats::LinePadding Padding() const override;
    PixelShifts HotPixelShifts() const override;
    AreaRules GetAreaRules() const override;
    std::optional<ScalerRules> GetScalerRules() const override;
    bool AlternatesAreas() const override { return true; }

    Clocks PixelClocks() const override;
    Range FrameTimes() const override;
    double DefaultFrameRate() const override;
    Range Exposures() const override;
    std::optional<Range> LongExposures() const override;
    std::optional<Range> FineExposures() const override;
    Flash GlobalFlash() const override;
    // The exposure begins 8 lines after the trigger.
    TriggerTimes TriggerTiming() const override { return {static_cast<uint32_t>(Timing().line * 8000)}; }
    bool FlashFollowsExposure() const override { return Is(Prop::ExtendedClocks); }
    bool IsShutterGlobal() const override
    {
        return Shutter() & (VX_SHUTTER_GLOBAL | VX_SHUTTER_GLOBAL_ALTERNATIVE);
    }

    bool HasMasterGain() const override { return !IsLogManual(); }
    bool HasGainBoost() const override { return !IsLogManual(); }
    uint32_t TestImages() const override { return IsLogManual() ? 0 : model.testImages; }
    uint8_t StandardBlackLevel() const override;
    Amplification AmplificationAt(int gain) const override;

    std::optional<PropRange> RangeOf(Prop prop) const override;
    uint32_t Features() const override;
    void Command(Group group, uint32_t number, std::span<std::byte> record) override;
    std::optional<Sequenced> SequencedRegisters() override;

    // What the registers of the analogue part depend on, besides the common settings.
    uint32_t Shutter() const { return static_cast<uint32_t>(state[Prop::ShutterMode]); }
    bool IsInfrared() const { return std::ranges::count(model.type.infrared, id) != 0; }
    bool IsTwin() const { return board.Facts().Kind().twinSensors; }
    bool IsFastest() const { return &Pace() == &row->fastest; }
    bool HasWindows() const { return Is(Prop::WindowMode) && IsTriggered(); }
    std::optional<bool> AnalogOption() const { return state.analogOption; }
    // The values of registers that only some modes set.
    const E2vGroup &AfterReset() const { return afterReset; }

private:
    friend struct E2vFeatures;

    PartialReadoutRules OwnReadoutRules() const override;
    void OnPropSet(Prop prop) override;
    void OnSettingsEdited(const Setup &before) override;
    void ChooseFrameRate(double fps) override;
    void Derive() override;
    void PowerUp() override;
    void PowerDown() override;
    void Stop() override;
    void Write(Frames frames) override;
    void Start() override;

    bool IsLogManual() const { return state[Prop::LogMode] == int{VX_LOG_RESPONSE_MANUAL}; }
    bool IsNarrow() const { return state.partial || Is(Prop::LineScan); }
    void CheckModes() const;
    void WriteModes();
    void AwaitReady(int maxReads);
    void AwaitStatus(uint32_t mask, uint32_t wanted);

    // areas.cpp
    struct Strip { // of columns or rows, as the registers have it
        int first = 0, count = 0;
    };
    enum Axis { columns, rows };
    int Margin(Axis axis) const;
    int FirstOf(Axis axis, int pixel) const;
    int CountOf(int size, int margin) const;
    int PlaceOnChip(Axis axis) const;
    std::array<Strip, 2> Strips(Axis axis) const;
    int LinesRead() const;
    void DeriveAlternatingAreas();
    void AppendAreas(RegisterBatch &batch) const;

    // timing.cpp
    const E2vModel::Pace &Pace() const;
    int LineUnits() const;
    int DividerCode() const;
    int StepsOfLine() const { return LineUnits() >> DividerCode(); }
    int ScalerBlank() const;
    LineTiming Timing() const;
    int Blank() const;
    double FrameTime() const; // ms for a whole image
    int StepsFor(double exposure) const;
    double NearestExposure(double exposure) const
    {
        return StepsFor(exposure) * Timing().line / StepsOfLine();
    }
    void AppendExposure(RegisterBatch &batch, uint32_t area, double exposure, int frames) const;

    // signal.cpp
    uint32_t GainCode(int gain) const;
    void AppendSignal(RegisterBatch &batch) const;
    void AddLogMode(E2vGroup &group) const;
    void WriteTestImage();

    // board.cpp
    struct WindowTable {
        static constexpr double tick = 5e-5;                      // ms
        static constexpr double minTime = 0.0001, minSum = 0.016; // for each, and for both together
        struct Ticks {
            uint32_t end = 0, pause = 0;
            bool operator==(const Ticks &) const = default;
        };
        static Ticks TicksOf(const ExposureWindow &window);

        uint32_t mode = 0, count = 0;
        std::array<Ticks, ExposureWindow::maxCount> windows = {};
        bool operator==(const WindowTable &) const = default;
    };
    using TwinLevels = std::array<uint16_t, 2>;
    void CheckWindows() const;
    void WriteWindows();
    void WriteBoard();
    void WriteTwins();
    void JoinTwins();
    void RestartTwins();
    std::optional<TwinLevels> ReadTwinLevels() const;
    void StoreTwinLevels(TwinLevels levels);

    const std::unique_ptr<const E2vModel> row;
    const bool opensWithMoreClocks;
    RegisterCache chip;
    E2vGroup afterReset;
    TwinLevels twinLevels = {};

    // What chip and board were told last, where the register cache doesn't know it; nothing: unknown.
    struct {
        std::optional<uint32_t> clock, shutter, testImage, twinOutput, selectedTwin;
        std::optional<uint8_t> repeatedStart;
        std::optional<bool> partial;
        std::optional<WindowTable> windows;
        std::optional<std::array<uint32_t, 2>> twinOffsets;
    } sent;
};

namespace e2v {
inline constexpr double longestExposure = 10'000; // ms, with long exposure
inline constexpr AddressRange volatiles[] = {{status, pixelOptions}, {pixelReset}};
inline constexpr Wiring wiring{Wiring::Transport::Board, boardBus, false, volatiles};
} // namespace e2v

std::unique_ptr<ProgrammedSensor> MakeE2v(uint16_t id, Board &board); // null for another id

} // namespace sensor
