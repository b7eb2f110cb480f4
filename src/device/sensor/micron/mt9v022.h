// The MT9V022: 752 x 480, global shutter, with knee points for high dynamic range and its own automatics.
#pragma once
#include "device/sensor/micron/micron.h"

namespace sensor {

class Mt9v022 final : public MicronSensor, public Hdr, public Automatics {
public:
    Mt9v022(uint16_t id, Board &board);

    Reductions SupportedReductions() const override { return {.binning = 0xF, .binningKind = 2}; }
    std::vector<ImageFormat> Formats() const override;

    Clocks PixelClocks() const override;
    double FrameRate() override;
    Range Exposures() const override;
    double Exposure() override;
    Flash GlobalFlash() const override;

    std::optional<double> ColorGainByBoard(int gain) const override { return 1 + gain * 4 / 100.0; }
    std::array<uint32_t, 4> GainFactors(int gain) const override;
    std::pair<uint32_t, uint32_t> TestImageRange(uint32_t image) const override;
    std::optional<PropRange> RangeOf(Prop prop) const override;

    // Hdr
    Hdr *GetHdr() override { return this; }
    void Enable(bool on) override { Adjust(state.hdr.on, on); }
    KneeLimits Knees() override;
    std::vector<KneePoint> Points() const override { return state.hdr.points; }
    void SetPoints(std::vector<KneePoint> next) override;

    // Automatics
    Automatics *GetAutomatics() override { return this; }
    uint32_t Supported() const override { return 0xB580; }
    void Switch(Function function, bool on) override;
    double Get(Value value) override;
    void Set(Value value, double to) override;
    int ReachedGain() override;
    int Brightness() override;

private:
    void SettleClock() override;
    void Settle() override;
    void PowerUp() override;
    void Write(Frames frames) override;

    int HorizontalBlank() const;
    int LineClocks() const override { return aoi.Width() * binning.FactorX() + HorizontalBlank() + 1; }
    void WritePicture();
    void WriteSignal();
    void WriteKnees();
    void WriteRegulators();
    void KeepReached(Function function);
    bool Runs(uint32_t functions) const { return state.automatics.running & functions; }
    static uint16_t GainCode(int gain) { return static_cast<uint16_t>(std::min(gain, 96) / 2 + 16); }

    static constexpr uint16_t version1 = 0x1311, version3 = 0x1313;
    uint16_t version = 0;     // of the chip
    uint16_t testPattern = 0; // its register without a test image
};

std::unique_ptr<ProgrammedSensor> MakeMt9v022(uint16_t id, Board &board);

} // namespace sensor
