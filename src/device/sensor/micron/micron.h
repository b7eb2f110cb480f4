// The older Micron sensors: one class that works from a model's row. Subclasses add what no row can say.
#pragma once
#include "device/sensor/micron/model.h"
#include "device/sensor/programmed.h"
#include <functional>

namespace sensor {

struct MicronState {
    int blank = 0;   // lines; kept when area or clock change, and while triggers decide when frames begin
    int shutter = 0; // lines
    bool operator==(const MicronState &) const = default;
};

class MicronSensor : public Programmed<MicronState> {
public:
    MicronSensor(const micron::MicronModel &row, uint16_t id, Board &board);

    uint16_t GetExtendedRegister(uint32_t number) override;
    void SetExtendedRegister(uint32_t number, uint16_t value) override;

    Reductions SupportedReductions() const override;
    std::vector<ImageFormat> Formats() const override { return {row.formats.begin(), row.formats.end()}; }

    PixelShifts HotPixelShifts() const override;
    int FirstColumn() const override;

    Clocks PixelClocks() const override;
    Range FrameTimes() const override { return Timing().FrameTimes(); }
    double DefaultFrameRate() const override { return row.frameRate; }
    Range Exposures() const override { return Timing().Exposures(); }
    Flash GlobalFlash() const override;

    std::optional<double> ColorGainByBoard(int gain) const override;
    Amplification AmplificationAt(int gain) const override;
    std::pair<uint32_t, uint32_t> TestImageRange(uint32_t image) const override;
    std::optional<PropRange> RangeOf(Prop prop) const override;

    // Used by the functions in the rows.
    using Sensor::OwnTestImage;
    const micron::Calibration &GetCalibration() const { return calibration; }
    void AppendColorGains(RegisterBatch &batch, const std::function<int(int gain)> &code,
                          uint32_t mask = wholeRegister) const;

protected:
    virtual micron::Line PresentLine() const { return row.line(onChip, safeTiming); }
    virtual LineTiming Timing() const;
    // Adds all registers except those of blanking and shutter, as the settings want them.
    virtual void AppendSettings(RegisterBatch &batch, Frames frames) const;

    void DeriveClock() override;
    void ChooseFrameRate(double fps) override { state.blank = Timing().BlankFor(fps); }
    void Derive() override;
    void ReadBack() override;
    void PowerUp() override;
    void PowerDown() override { Send(row.stop); }
    void Write(Frames frames) override;
    void Start() override;

    uint16_t Read(uint8_t address) const; // from the chip, not from the cache
    uint16_t GainCode(int gain) const;
    void LetBoardWait(uint32_t frames);

    const micron::MicronModel &row;
    const Wiring wiring;
    RegisterCache chip;

private:
    void Send(std::span<const Register> registers);
    void MoveWindow();
    void WriteClock();
    void RearmTrigger();
    const micron::BoardClocks &ClocksOfBoard() const;
    uint32_t ColumnFactor() const { return static_cast<uint32_t>(onChip.Factors().width); }
    uint16_t FrameMs() const { return static_cast<uint16_t>(std::min(1000 / state.frameRate, 65535.0)); }
    void AppendPicture(RegisterBatch &batch) const;
    void AppendGains(RegisterBatch &batch) const;

    const bool safeTiming, clockUnlocked; // as settings.ini says
    uint32_t boardClock = 0;
    std::pair<uint32_t, bool> awaited;       // clock and trigger of the last Start
    std::optional<micron::Darkness> leveled; // for this the chip has found its black level
    micron::Calibration calibration{};
};

namespace micron { // the rows of sensors without a subclass
extern const MicronModel mt9v403, mt9d001, mt9m001, mt9t001, mt9d131, mt9m131;
}

std::unique_ptr<ProgrammedSensor> MakeMicron(uint16_t id, Board &board); // null for another id

} // namespace sensor
