// All PYTHON sensors: one class that works from a model's row.
#pragma once
#include "chips/python.h"
#include "device/onboard/noisecorrection.h"
#include "device/sensor/lvds.h"
#include "device/sensor/noisecalibration.h"
#include "device/sensor/programmed.h"
#include "device/sensor/python/models.h"

namespace sensor {

namespace python {

using namespace chips::python;

// Bits that service tools write in place of a register.
enum Option : uint8_t {
    wideBlackLevel = 1,
    anyFrameTime = 2,
    anyExposure = 4,
    givenRowLength = 8,
    lowClocks = 16,
    offersBoost = 32,
    newStart = 64, // each change of this bit starts the chip again
    eightBitLink = 128,
};

// How the chip and its link run at a pixel clock.
struct Clock {
    uint32_t mhz = 0, channels = 1;
    uint32_t link = 0; // clock of the link, MHz
    bool eightBits = false;
    bool shortRows = false; // rows are too short for binning and knee points
    uint16_t BoardCode() const { return static_cast<uint16_t>(link / 10 - 5); }
    bool operator==(const Clock &) const = default;
};

// The times that follow from clock and area, in ms.
struct Timing {
    double period = 0; // of the chip's clock
    double line = 0;
    int rowLength = 0; // in periods
    // For the lines of a frame, and what it needs before and after them.
    double before = 0, after = 0, readout = 0;
    double padding = 0, narrowing = 0; // the rest of what the shortest frame needs
    double correction = 0;             // added to the time of a frame before it is counted in lines
    double exposureOffset = 0;
    int frameLines = 0;  // added to the lines of a frame
    int marginLines = 0; // between the end of the exposure and that of the frame

    int LinesOf(double frameTime) const;
    double TimeOf(int lines) const;
    double Whole(double frameTime) const { return TimeOf(LinesOf(frameTime)); }
};

} // namespace python

struct PythonState {
    uint8_t options = 0;
    uint32_t rowLength = 400;   // with the option givenRowLength
    std::optional<size_t> pass; // of a calibration of the column noise, while one runs

    // When one of these changes, frame rate and exposure keep their places in their ranges.
    struct Basis {
        uint32_t mhz = 0;
        Size size;
        ModeWord subsampling;
        bool partial = false;
        bool operator==(const Basis &) const = default;
    } basis;
    double rateFraction = 0, exposureFraction = 0;

    int frameLines = 0;
    bool operator==(const PythonState &) const = default;
};

class PythonSensor final : public Programmed<PythonState>, private Hdr, private NoiseCalibration {
public:
    PythonSensor(const python::PythonModel &row, uint16_t id, Board &board);

    uint32_t ReadChipRegister(uint32_t address) override;
    void WriteChipRegister(uint32_t address, uint32_t value) override;

    Reductions SupportedReductions() const override;
    AoiLimits Limits() const override;
    Rect Align(const Rect &area) const override;
    std::vector<ImageFormat> Formats() const override;
    AreaRules GetAreaRules() const override;

    Clocks PixelClocks() const override;
    Range FrameTimes() const override;
    double DefaultFrameRate() const override;
    Range Exposures() const override { return ExposureRange(Is(Prop::LongExposure)); }
    std::optional<Range> LongExposures() const override;
    Flash GlobalFlash() const override;

    std::optional<double> ColorGainByBoard(int gain) const override;
    Amplification AmplificationAt(int gain) const override;
    BlackLevelKinds BlackLevels() const override { return {.switches = !CorrectsNoise()}; }
    std::pair<uint32_t, uint32_t> TestImageRange(uint32_t image) const override;
    void OnColorMode() override;
    uint32_t Converters(uint32_t colorMode, uint32_t mask) const override;

    std::optional<PropRange> RangeOf(Prop prop) const override;
    uint32_t Features() const override;
    void Command(Group group, uint32_t number, std::span<std::byte> record) override;
    Hdr *GetHdr() override { return series.knees.words.empty() ? nullptr : this; }
    bool HasNoiseTable() override
    {
        return noise::FlagsOf(board.Driver(), noise::Table::Measured).has_value();
    }
    NoiseCalibration *GetNoiseCalibration() override { return BoardCorrects() ? this : nullptr; }
    std::optional<Sequenced> SequencedRegisters() override;

private:
    using Series = python::Series;
    // What the chip can only be told right after its supplies come on.
    struct Loaded {
        python::Clock clock;
        bool knees, newStart;
        bool operator==(const Loaded &) const = default;
    };
    // Which lines of a frame the board keeps. It drops some where the chip can't read as few lines as are
    // wanted, or can't begin with the first one.
    struct LineCrop {
        int first = 0, count = 0; // 0: all
        bool operator==(const LineCrop &) const = default;
    };
    struct Ticks { // of the board's timers, which time triggered frames
        uint32_t exposure = 0, rest = 0, prescaler = 0;
    };

    // python.cpp
    void PowerUp() override;
    void PowerDown() override;
    void Stop() override;
    void Write(Frames frames) override;
    void Start() override;
    void Upload(const Loaded &load);
    void ConfigureLink();
    void AppendModes(RegisterBatch &batch) const;

    // clocks.cpp
    python::Clock ClockOf(uint32_t mhz) const;
    python::Clock Clock() const { return ClockOf(state.clockMHz); }
    python::Throttle Throttle() const;
    uint8_t LinkClass() const;
    std::vector<uint32_t> ClockList(bool calibrating) const;

    // timing.cpp
    void Derive() override;
    int FrameLinesFor(double fps) const;
    double WholeExposure(double ms) const; // the nearest that is possible; for 0 the longest
    void DeriveFrame();
    python::Timing TimingOf(bool longExposure) const;
    python::Timing Timing() const { return TimingOf(Is(Prop::LongExposure)); }
    Range ExposureRange(bool longExposure) const;
    double OverlapThreshold() const;
    int ExposedLines(double exposure) const;
    std::pair<int, int> HalfLines() const; // of frame and exposure
    Ticks TimerTicks(double exposure) const;
    void AppendTiming(RegisterBatch &batch) const;

    // areas.cpp
    int MinHeight() const;
    LineCrop AppendWindows(RegisterBatch &batch) const;
    void CropLines(const LineCrop &crop);

    // signal.cpp
    double GainStage() const;
    void AppendSignal(RegisterBatch &batch) const;
    void AppendTestImage(RegisterBatch &batch) const;
    void CheckTestImage() const;

    // knees.cpp
    void Enable(bool on) override;
    KneeLimits Knees() const override;
    std::vector<KneePoint> Points() const override;
    void SetPoints(std::vector<KneePoint> points) override;
    python::KneeLevels KneeLevels() const;
    void DeriveKnees();
    void AppendKnees(RegisterBatch &batch) const;

    // noise.cpp
    std::vector<uint32_t> Passes() const override { return ClockList(true); }
    void Prepare(size_t pass) override;
    void Store(std::span<const noise::Columns> passes, bool forced) override;
    void Reload() override;
    KEM_RETURN_CODE ReadNoiseTable();
    bool BoardCorrects() const;
    bool CorrectsNoise() const { return Is(Prop::NoiseCorrection) && !noiseTable.empty() && !state.pass; }
    void WriteNoiseCorrection();

    // features.cpp
    PartialReadoutRules OwnReadoutRules() const override;
    void OnPropSet(Prop prop) override;
    void CheckExclusions() const;
    void CheckNoiseTable();
    void DumpRegisters();
    bool HasOption(python::Option option) const { return state.options & option; }

    const python::PythonModel &row;
    const Series &series;
    const bool offersExtendedClocks, overclocks;
    RegisterCache chip;
    LvdsLink link;
    noise::Correction correction;
    std::optional<Loaded> loaded;      // what the chip was started with; nothing: unknown
    std::optional<LineCrop> cropped;   // what the board was told; nothing: unknown
    bool weakBoard = false;            // the board needs another bias for the sensor, and more gain
    std::vector<std::byte> noiseTable; // from the camera's memory; empty: there is none
};

namespace python {
inline constexpr Wiring wiring{Wiring::Transport::Message, SerialBus(20, 9, 16, 1'500'000)};
}

std::unique_ptr<ProgrammedSensor> MakePython(uint16_t id, Board &board); // null for another id

} // namespace sensor
