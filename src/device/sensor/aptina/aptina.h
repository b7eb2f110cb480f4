// The Aptina 1590: 18 megapixels behind a rolling shutter, on LVDS lanes or, on small boards, on MIPI.
#pragma once
#include "chips/aptina.h"
#include "device/sensor/aptina/clocks.h"
#include "device/sensor/linetiming.h"
#include "device/sensor/lvds.h"
#include "device/sensor/programmed.h"

namespace sensor {

namespace aptina {
using namespace chips::aptina;
}

struct AptinaState {
    aptina::Clock clock;
    Size timed;                          // the area for which line, blank and shutter were worked out
    int line = 0;                        // pixel clocks
    int blank = 0, shutter = 0;          // lines
    std::array<uint16_t, 3> testColor{}; // red, green, blue; the test images for one colour leave the others

    // What service tools write in place of registers.
    bool colorsByBoard = false;
    uint16_t lineMargin = 40;
    uint8_t clockOptions = aptina::aboveLowest | aptina::noFastestTwelveBits;
    bool operator==(const AptinaState &) const = default;
};

class AptinaSensor final : public Programmed<AptinaState> {
public:
    AptinaSensor(uint16_t id, Board &board);

    void OnBoardExit() override;
    uint32_t ReadChipRegister(uint32_t address) override;
    void WriteChipRegister(uint32_t address, uint32_t value) override;

    Reductions SupportedReductions() const override
    {
        return {mipi ? byTwo : byTwo | byFour, keepsColors, byTwo | byFour, keepsColors};
    }
    uint32_t Mirrors() const override { return VX_MIRROR_LEFT_RIGHT; }
    std::vector<ImageFormat> Formats() const override;
    formats::LinePadding Padding() const override;
    PixelShifts HotPixelShifts() const override;

    Clocks PixelClocks() const override;
    Range FrameTimes() const override;
    double DefaultFrameRate() const override { return 5; }
    Range Exposures() const override;
    std::optional<Range> LongExposures() const override;
    Flash GlobalFlash() const override;
    std::optional<FlashRanges> OwnFlashRanges() const override;
    bool TakesTriggerDelay() const override { return !Is(Prop::GlobalShutter); }
    void OnFlash() override;

    std::optional<double> ColorGainByBoard(int gain) const override;
    Amplification AmplificationAt(int gain) const override;
    std::pair<uint32_t, uint32_t> TestImageRange(uint32_t image) const override;
    void OnColorMode() override;
    uint32_t Converters(uint32_t colorMode, uint32_t mask) const override;

    std::optional<PropRange> RangeOf(Prop prop) const override;
    uint32_t Features() const override;
    void Command(Group group, uint32_t number, std::span<std::byte> record) override;
    std::optional<Sequenced> SequencedRegisters() override;

private:
    void OnPropSet(Prop prop) override;
    void DeriveClock() override;
    void ChooseFrameRate(double fps) override;
    void Derive() override;
    void PowerUp() override;
    void PowerDown() override;
    void Stop() override {} // ChangeClock does it; other changes are held back to the next frame
    void Write(Frames frames) override;
    void Start() override;

    void Connect(uint8_t device);
    void SetUpChip();
    void SwitchChip(bool on);
    void StopStream();
    void StartStream();
    void ChangeClock();
    void WriteClock();
    void WriteTrigger();
    void AppendPicture(RegisterBatch &batch) const;
    void TellBoardOfLines(bool mirrored);
    int SpareColumns() const;

    std::vector<aptina::Clock> Offered() const;
    aptina::Clock NearestClock() const;
    void ReadLimits();
    int LineLength() const;
    LineTiming Timing() const;
    double LongFrameTime() const;
    void DeriveLongExposure();
    void AppendTiming(RegisterBatch &batch) const;
    void AppendFlash(RegisterBatch &batch) const;

    uint16_t GainWord(int gain) const;
    void DeriveTestColor();
    void AppendSignal(RegisterBatch &batch) const;
    uint32_t ReadTemperature();

    const bool mipi = board.Facts().secondLink;
    const bool extended = board.Facts().extendedLogic; // such boards have 12 bits and the global shutter
    const bool longExposures;
    Wiring wiring{};
    std::optional<RegisterCache> chip; // made again when the chip is found at its other address
    LvdsLink link{board.Driver(), 100};

    struct TimingLimits {
        int minLine = 0, lineOverhead = 0, minBlank = 0;
    };
    // Nothing: they haven't been read from the chip yet, so times stay as they were set.
    std::optional<TimingLimits> limits;
    aptina::Clock clocked; // what chip and link are set to; 0 MHz: the chip has to go off and on
    bool streaming = false, waitsForTriggers = false;
};

std::unique_ptr<ProgrammedSensor> MakeAptina(uint16_t id, Board &board); // null for another id

} // namespace sensor
