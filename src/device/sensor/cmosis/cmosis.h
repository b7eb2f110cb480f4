// The CMOSIS sensors. They read whole lines, the last one first. The board cuts the columns off, amplifies,
// and counts the pause between two frames.
#pragma once
#include "chips/cmosis.h"
#include "device/onboard/noisecorrection.h"
#include "device/sensor/lvds.h"
#include "device/sensor/programmed.h"
#include "devicedriver/abilityrecords.h"

namespace sensor {

namespace cmosis {

using namespace chips::cmosis;

struct CmosisModel {
    Model common;
    int overhead;  // of a frame, in the chip's units of time (UnitMs)
    int testPhase; // the line from which the board's test image counts
    std::span<const ImageFormat> formats;
    bool fewClocksOnNewerNetwork = false;
    // The level of black that the factory has measured: with 10 and 12 bits, each without and with the gain
    // boost.
    std::array<std::array<int, 2>, 2> darkLevels = {};
};

// The small controller that switches the chip's voltages, one after the other.
class Supply {
public:
    explicit Supply(CDriver &driver);

    void SwitchOff() const;
    void SwitchOn() const;
    void Release() const; // the only step of the kind oneLine, once the chip is programmed

private:
    enum class Kind { none, oneLine, fourLines, latch };
    void Write(uint16_t address, uint32_t value) const;

    CDriver &driver;
    Kind kind = Kind::none;
};

} // namespace cmosis

struct CmosisState {
    uint8_t depth = 0; // VX_BIT_DEPTH_...

    // The result of the last Derive. Frame rate and exposure keep their fractions of the greatest value when
    // their ranges move.
    struct Timing {
        uint32_t clockMHz = 0;
        double shortestFrame = 0; // s
        double rateFraction = 0, exposureFraction = 0;
        bool operator==(const Timing &) const = default;
    } derived;
    bool operator==(const CmosisState &) const = default;
};

class CmosisSensor final : public Programmed<CmosisState> {
public:
    CmosisSensor(std::unique_ptr<const cmosis::CmosisModel> row, uint16_t id, Board &board);

    uint16_t GetExtendedRegister(uint32_t number) override;
    void SetExtendedRegister(uint32_t number, uint16_t value) override;

    Reductions SupportedReductions() const override;
    AoiLimits Limits() const override;
    Rect Align(const Rect &area) const override;
    std::vector<ImageFormat> Formats() const override { return {row->formats.begin(), row->formats.end()}; }
    AreaRules GetAreaRules() const override;

    Clocks PixelClocks() const override;
    Range FrameTimes() const override;
    double DefaultFrameRate() const override { return IsOnOlderNetwork() ? 18.77 : 20; }
    Range Exposures() const override;

    Amplification AmplificationAt(int gain) const override;
    TestImage TestImageByBoard() const override;
    bool HasNoiseTable() override { return HasFactoryTable(); }
    void OnColorMode() override;
    uint32_t Converters(uint32_t colorMode, uint32_t mask) const override;

    std::optional<PropRange> RangeOf(Prop prop) const override;
    uint32_t Features() const override;
    void Command(Group group, uint32_t number, std::span<std::byte> record) override;
    std::optional<Sequenced> SequencedRegisters() override;

private:
    PartialReadoutRules OwnReadoutRules() const override;
    void OnPropSet(Prop prop) override;
    void DeriveClock() override;
    void ChooseFrameRate(double fps) override;
    void Derive() override;
    void PowerUp() override;
    void PowerDown() override;
    void Stop() override {} // the chip takes all but a new clock while it runs
    void Write(Frames frames) override;
    void Start() override;

    void CutPower(uint16_t clockWord);
    void SwitchClock();
    void WriteStartValues();

    bool IsOnOlderNetwork() const { return board.Facts().IsOlderNetwork(); }
    bool HasSlowClocksOnly() const { return board.Facts().IsUsb3() && !board.Facts().extendedLogic; }
    uint8_t DepthFor(uint32_t colorMode) const;
    uint8_t Depth() const;
    std::vector<uint32_t> AllClocks(uint8_t depth) const;
    uint8_t Divider() const;    // pixel clock by sensor clock: the number of lanes in use
    double SensorClock() const; // MHz
    bool NeedsFastLink(uint32_t mhz) const { return mhz > 200; }

    double UnitMs() const { return 0.129 / SensorClock(); } // in which the chip counts all times
    int UnitStep() const { return Divider() == 2 ? 8 : 4; }
    int OverheadUnits() const { return 32 / Divider() + row->overhead; }
    int ToUnits(double exposureMs) const;
    double ToMs(int units) const;
    uint32_t PauseCount() const;
    void AppendTiming(RegisterBatch &batch) const;

    bool HasDualExposure() const { return state[Prop::DualRatio] < 100; }
    std::vector<std::pair<int, int>> Windows() const; // first line and number of lines
    void CheckWindows() const;
    void AppendWindows(RegisterBatch &batch) const;

    void AppendSignal(RegisterBatch &batch) const;
    void WriteGains();
    void WriteTestImage();
    bool CorrectsNoise() const { return board.Facts().Has(devicedriver::NoiseCommand::ability); }
    bool HasFactoryTable() const;
    void WriteNoiseCorrection();
    void UpdateNoiseTable();

    const std::unique_ptr<const cmosis::CmosisModel> row;
    const bool compatible; // uses the clocks of the first network cameras
    const cmosis::Supply supply;
    RegisterCache chip;
    LvdsLink link;
    noise::Correction correction{board.Driver()};
    std::optional<noise::Entries> noiseEntries; // while the correction is on
    uint32_t colorMode = 0;                     // for which the depth was chosen
    // What chip and board are set to; nothing: unknown.
    std::optional<std::pair<uint32_t, uint8_t>> clockAndDepth;
    std::optional<Gains> boardGains;
};

std::unique_ptr<ProgrammedSensor> MakeCmosis(uint16_t id, Board &board); // null for another id

} // namespace sensor
