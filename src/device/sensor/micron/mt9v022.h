// The MT9V022: 752 x 480, global shutter, with knee points for high dynamic range and its own automatics.
#pragma once
#include "device/sensor/automatics.h"
#include "device/sensor/hdr.h"
#include "device/sensor/micron/micron.h"

namespace sensor {

class Mt9v022 final : public MicronSensor, public Hdr, public Automatics {
public:
    Mt9v022(uint16_t id, Board &board);

    void PowerUp() override;
    void Restore() override;

    Reductions SupportedReductions() const override { return {.binning = 0xF, .binningKind = 2}; }
    void SetBinning(ModeWord mode) override;
    void SetAoi(const Rect &area) override;
    std::vector<ImageFormat> Formats() const override;

    Clocks PixelClocks() const override;
    double FrameRate() override;
    Range Exposures() const override;
    double Exposure() override;
    double SetExposure(double ms) override;
    void SetTrigger(bool on) override;
    Flash GlobalFlash() const override;

    void SetGains(const Gains &gains) override;
    std::array<uint32_t, 4> GainFactors(int gain) const override;
    void SetBlackLevel(bool automatic, uint8_t offset) override;
    std::pair<uint32_t, uint32_t> TestImageRange(uint32_t image) const override;
    void SetTestImage(uint32_t image, uint32_t value) override;
    bool Has(Prop prop) const override { return prop == Prop::GainBoost || prop == Prop::HardwareGamma; }
    void Set(Prop prop, double value) override;

    // Hdr
    Hdr *GetHdr() override { return this; }
    void Enable(bool on) override;
    KneeLimits Knees() override;
    std::vector<KneePoint> Points() const override { return points; }
    void SetPoints(std::vector<KneePoint> next) override;

    // Automatics
    Automatics *GetAutomatics() override { return this; }
    uint32_t Supported() const override { return 0xB580; }
    uint32_t Running() const override { return running; }
    void Switch(Function function, bool on) override;
    double Get(Value value) override;
    void Set(Value value, double to) override;
    int ReachedGain() override;
    int Brightness() override;
    const Rect &Window() const override { return window; }
    void SetWindow(const Rect &next) override;

private:
    int LineClocks() const override { return aoi.Width() * binning.FactorX() + horizontalBlank + 1; }
    void WriteClockRegisters() override;
    void WriteKnees();
    void WriteLevels(std::span<const KneePoint> knees);
    void WriteRegulators();
    void SwitchOn(Function function);
    void SwitchOff(Function function);
    bool RegulatesExposure() const { return running & (autoExposure | autoBoth); }

    static constexpr uint16_t version1 = 0x1311, version3 = 0x1313;
    uint16_t version = 0; // of the chip
    int horizontalBlank = 113;
    uint16_t blackLevel = 0, testPattern = 0; // registers that test images replace

    bool hdr = false;
    std::vector<KneePoint> points{{87, 57}};

    uint32_t running = 0; // functions
    int reference = 232, speed = 100, interval = 8, highestGain = 100;
    double longestExposure = 0; // of the regulator; 0: not set
    Rect window;
    Size measured; // area of interest for which the window was set
};

std::unique_ptr<Sensor> MakeMt9v022(uint16_t id, Board &board);

} // namespace sensor
