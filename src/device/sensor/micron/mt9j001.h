// The MT9J001: 3840 x 2748, rolling shutter, with a clock generator of its own and a scaler. Its registers
// are bytes with addresses of 16 bits; most values take two registers.
#pragma once
#include "device/sensor/micron/micron.h"

namespace sensor {

struct Mt9j001State : MicronState {
    Scaling blankedFor; // the scaler for which the blanking was chosen
    bool operator==(const Mt9j001State &) const = default;
};

class Mt9j001 final : public Programmed<Mt9j001State> {
public:
    Mt9j001(const Model &model, uint16_t id, Board &board, bool scales);

    uint16_t GetExtendedRegister(uint32_t number) override;
    void SetExtendedRegister(uint32_t number, uint16_t value) override;

    Reductions SupportedReductions() const override
    {
        return {IsColor() ? byTwo | byFour : byTwo, keepsColors, byTwo | byFour, keepsColors};
    }
    AoiLimits Limits() const override;
    std::vector<ImageFormat> Formats() const override;
    std::optional<ScalerRules> GetScalerRules() const override;

    Clocks PixelClocks() const override;
    Range FrameTimes() const override { return Timing().FrameTimes(); }
    double DefaultFrameRate() const override { return 2; }
    Range Exposures() const override { return Timing().Exposures(); }
    Flash GlobalFlash() const override;
    TriggerTimes TriggerTiming() const override;

    Amplification AmplificationAt(int gain) const override;
    std::pair<uint32_t, uint32_t> TestImageRange(uint32_t image) const override;
    std::optional<PropRange> RangeOf(Prop prop) const override;

private:
    void ChooseFrameRate(double fps) override;
    void Derive() override;
    void PowerUp() override;
    void PowerDown() override { Stop(); }
    void Stop() override;
    void Write(Frames frames) override;
    void Start() override;

    Rect BeforeScaler(const Rect &area) const;
    Size Margins() const;
    int LineLength(int width) const; // in clocks of the chip, which are half as long as pixel clocks
    LineTiming Timing() const;
    bool HasGlobalShutter() const;

    void Identify();
    void WriteHeld(const RegisterBatch &batch);
    void WriteClock();
    void AppendPicture(RegisterBatch &batch) const;
    void AppendTime(RegisterBatch &batch) const;
    void AppendGains(RegisterBatch &batch) const;
    void AppendTestImage(RegisterBatch &batch) const;

    RegisterCache chip;
    const bool scales;
    const bool clockUnlocked;          // as settings.ini says
    std::array<int, 4> evenGains = {}; // of a mono chip's four channels: with them all are equally bright
};

std::unique_ptr<ProgrammedSensor> MakeMt9j001(uint16_t id, Board &board); // null for another id

} // namespace sensor
