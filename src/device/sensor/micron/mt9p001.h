// The MT9P001: 2560 x 1920. Its rolling shutter can begin the exposure of all lines at once. For long
// exposures it makes its lines longer.
#pragma once
#include "device/sensor/micron/micron.h"

namespace sensor {

class Mt9p001 final : public MicronSensor {
public:
    Mt9p001(const micron::MicronModel &row, uint16_t id, Board &board, bool revised);

    Clocks PixelClocks() const override;
    double DefaultFrameRate() const override { return board.Facts().StartsFast() ? 10 : 3; }
    std::optional<Range> LongExposures() const override;
    Flash GlobalFlash() const override;
    TriggerTimes TriggerTiming() const override;

    Amplification AmplificationAt(int gain) const override;
    std::pair<uint32_t, uint32_t> TestImageRange(uint32_t image) const override;
    std::optional<PropRange> RangeOf(Prop prop) const override;
    std::optional<Sequenced> SequencedRegisters() override;

private:
    micron::Line PresentLine() const override { return LineWith(Is(Prop::LongExposure)); }
    LineTiming Timing() const override;
    void OnPropSet(Prop prop) override;

    void PowerUp() override;
    void PowerDown() override;
    void Stop() override;
    void Write(Frames frames) override;
    void Start() override;
    void AppendSettings(RegisterBatch &batch, Frames frames) const override;

    micron::Line LineWith(bool longExposure) const;
    double ShutterOverhead() const; // pixel clocks
    void RestartFrame(bool pause);
    void AppendGains(RegisterBatch &batch) const;
    void AppendBlackLevel(RegisterBatch &batch) const;
    void AppendTestImage(RegisterBatch &batch) const;

    const bool revised; // a colour chip of the later make, with other gains
    const bool longExposures;
};

std::unique_ptr<ProgrammedSensor> MakeMt9p001(uint16_t id, Board &board); // null for another id

} // namespace sensor
