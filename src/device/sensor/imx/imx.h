// All Sony IMX sensors: one class that works from a model's row.
#pragma once
#include "device/sensor/imx/models.h"
#include "device/sensor/lvds.h"
#include "device/sensor/programmed.h"
#include <algorithm>

namespace sensor {

namespace imx {

// Flags of the capture configuration.
inline constexpr uint32_t captureOptionFlag = 2, levelTriggerFlag = 4, mirroredLinesFlag = 8;

// Bits that service tools write to register 1, which the chip doesn't have.
enum Option : uint8_t {
    wideBlackLevel = 1, // of up to 12 bits
    writesFrameLength = 2,
    anyFrameTime = 4,
    anyExposure = 8,
    writesLineLength = 16,
};

} // namespace imx

struct ImxState {
    imx::Clock clock;
    uint8_t depth = VX_BIT_DEPTH_10; // of the clocks that are on offer
    int fixedFrameLength = 0;        // lines of a frame with Prop::FixedFrameLength; 0: without
    double ratePosition = 1;         // where in its range (0 to 1) the frame rate stays when the range moves
    uint8_t options = 0;             // of imx::Option

    // The frame that follows from the settings, in lines.
    struct FrameLines {
        int period = 0, frame = 0, shutter = 0, exposure = 0;
        bool operator==(const FrameLines &) const = default;
    } timing;
    bool operator==(const ImxState &) const = default;
};

class ImxSensor final : public Programmed<ImxState> {
public:
    ImxSensor(const imx::ImxModel &row, uint16_t id, Board &board);

    uint32_t ReadChipRegister(uint32_t address) override;
    void WriteChipRegister(uint32_t address, uint32_t value) override;

    Reductions SupportedReductions() const override;
    AoiLimits Limits() const override;
    Rect Align(const Rect &area) const override;
    ModeWord BinningFor(ModeWord requested) const override;
    uint32_t Mirrors() const override;
    AreaRules GetAreaRules() const override;
    std::vector<ImageFormat> Formats() const override;

    Clocks PixelClocks() const override;
    Range FrameTimes() const override;
    double DefaultFrameRate() const override;
    Range Exposures() const override;
    std::optional<Range> LongExposures() const override;
    Flash GlobalFlash() const override;

    std::optional<double> ColorGainByBoard(int gain) const override { return ColorFactor(gain); }
    Amplification AmplificationAt(int gain) const override;
    std::pair<uint32_t, uint32_t> TestImageRange(uint32_t image) const override;
    void OnColorMode() override;
    uint32_t Converters(uint32_t colorMode, uint32_t mask) const override;

    std::optional<PropRange> RangeOf(Prop prop) const override;
    uint32_t Features() const override;
    void Command(Group group, uint32_t number, std::span<std::byte> record) override;
    std::optional<Sequenced> SequencedRegisters() override;

private:
    struct Window {
        int x = 0, y = 0, width = 0, height = 0;
    };

    PartialReadoutRules OwnReadoutRules() const override;
    void OnPropSet(Prop prop) override;
    void DeriveClock() override;
    void ChooseFrameRate(double fps) override;
    void Derive() override;
    void PowerUp() override;
    void PowerDown() override;
    void Stop() override;
    void Write(Frames frames) override;
    void Start() override;

    void SetDataPath(bool on);
    void RenewTrigger();
    void CheckIdentity();
    void WriteSettings();
    void WriteClock();
    void WriteTestImage();
    // Writes times and signal, together with a batch that has to begin in the same frame.
    void WriteTiming(RegisterBatch batch);

    // Chooses by the camera's link to the computer.
    template <class Value> Value ByLink(Value slow, Value network, Value fast) const;
    uint32_t StandardClock() const;
    uint32_t HighestClock() const;
    bool HasExtendedClocks() const;
    bool IsOffered(const imx::Clock &clock) const;
    const imx::ClockTable &AllClocks() const { return clocks[state.depth == VX_BIT_DEPTH_12]; }
    std::vector<imx::Clock> OfferedClocks() const; // the slowest first
    imx::Clock NearestClock(uint32_t mhz) const;

    double LineUs() const { return state.clock.line / 74.0; }
    int ToLines(double ms) const;
    double ToMs(int lines) const { return map.exposureOffset + lines * LineUs() / 1000; }
    bool IsSoftwareTriggered() const { return (board.TriggerMode() & VX_TRIGGER_SOFTWARE) != 0; }
    int OverheadLines() const;
    int ReadoutLines() const; // lines of the shortest frame
    int MarginLines() const;
    std::pair<int, int> ExposureLines(bool longExposure) const;

    void AppendSignal(RegisterBatch &batch) const;
    double MasterFactor(int gain) const;
    double ColorFactor(int gain) const;
    double StandardGainStage() const { return Is(Prop::LongExposure) ? row.longGainStage : row.gainStage; }

    bool BoardBinsBothWays() const;
    int MinHeight() const;
    bool MirrorsWholePictures() const;                // those that are no partial readout
    Window AppendWindows(RegisterBatch &batch) const; // returns what the board keeps; without a size: all
    void AppendWindow(RegisterBatch &batch, int index, Window window) const;
    void CropOnBoard(const Window &crop);
    int PartialImageHeight() const; // the greatest height of a partial readout's image

    void DeriveDepth();
    void CheckExclusions() const;
    void SetShutterOption(uint32_t option);

    const imx::ImxModel &row;
    const imx::Generation &generation;
    const imx::RegisterPlaces &map;
    const std::array<imx::ClockTable, 2> clocks; // of 10 and 12 bits
    RegisterCache chip;
    LvdsLink link;
    ImxState::FrameLines &timing = state.timing;
};

std::unique_ptr<ProgrammedSensor> MakeImx(uint16_t id, Board &board); // null for another id

} // namespace sensor
