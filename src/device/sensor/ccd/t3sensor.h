// A CCD with the T3 timing generator, which is reached through the registers of the board.
#pragma once
#include "device/sensor/ccd/t3.h"
#include "device/sensor/programmed.h"
#include "device/sensor/registermap.h"
#include "device/sensor/timinggenerator.h"
#include "devicedriver/ccdcalibration.h"

namespace sensor {

namespace t3 {
// When the pixel clock changes, a frame keeps its number of lines, and the exposure its number of clocks.
struct State {
    int extraLines = 0;
    uint32_t settledClock = 0; // MHz; the clock for which state.exposure was worked out
    bool operator==(const State &) const = default;
};
} // namespace t3

class T3Sensor final : public Programmed<t3::State>, TimingGenerator {
public:
    T3Sensor(std::unique_ptr<const t3::Row> row, uint16_t id, Board &board);

    Reductions SupportedReductions() const override;
    Rect Align(const Rect &area) const override;
    std::vector<ImageFormat> Formats() const override;
    FactoryRules GetFactoryRules() const override { return {devicedriver::PixelsIn(memoryMap.t3HotPixels)}; }

    Clocks PixelClocks() const override { return clocks; }
    Range FrameTimes() const override;
    double DefaultFrameRate() const override { return row->frameRate; }
    Range Exposures() const override;
    std::optional<Range> FineExposures() const override;
    std::optional<Range> LongExposures() const override { return Exposures(); }
    Flash GlobalFlash() const override;

    Amplification AmplificationAt(int gain) const override;
    std::optional<PropRange> RangeOf(Prop prop) const override;
    TimingGenerator *GetTimingGenerator() override { return this; }
    RegisterMap *GetRegisterMap() override { return &map; }

    void OnColorMode() override;
    void WriteCurve(std::span<const uint16_t> values) override;

private:
    // What the board and the generator are set to.
    struct Link {
        uint32_t clockMHz, bytes; // of a pixel
        bool operator==(const Link &) const = default;
    };

    void DeriveClock() override;
    void ChooseFrameRate(double fps) override;
    void Derive() override;
    t3::Frame CurrentFrame() const;
    double Milliseconds(int64_t count) const { return static_cast<double>(count) / (state.clockMHz * 1e3); }
    int ExtraLinesFor(double seconds) const;
    int MaxExtraLines() const;

    void PowerUp() override;
    void PowerDown() override;
    void Stop() override;
    void Write(Frames frames) override;
    void Start() override;
    void AwaitBits(uint16_t address, uint32_t mask, uint32_t value, uint32_t longestMs = 60'000);
    void SetStandby(bool on);
    void SetAsleep(bool on);
    Link WantedLink() const;
    void SwitchLink();
    void SendTogether(const RegisterBatch &batch);

    void ReadBack() override; // reads the calibration
    bool HasClock(uint32_t mhz) const;
    void Calibrate();
    char ReadVoltageCode() const;
    void SetVoltage(char code) const;
    uint32_t MasterGain() const;
    void AppendSignal(RegisterBatch &batch) const;
    void SendCurve();

    const std::unique_ptr<const t3::Row> row;
    const bool takesUncalibrated;
    std::optional<devicedriver::CcdCalibration> calibration; // without one the sensor can't be started
    Clocks clocks;
    RegisterCache chip;
    // Writes past `chip`: a value stays until the setting that owns the register changes.
    RegisterMap map;
    std::optional<Link> link; // nothing while it changes
    std::vector<uint16_t> curve;
};

std::unique_ptr<ProgrammedSensor> MakeT3(uint16_t id, Board &board); // null for another id

} // namespace sensor
