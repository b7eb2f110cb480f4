// What the older Micron sensors share: 16-bit registers, a frame timed in whole lines, and the way to a new
// pixel clock. A model is a row and what its registers need beyond that.
#pragma once
#include "device/sensor/programmed.h"

namespace sensor {

struct ExtendedRegister {
    uint8_t address;
    uint16_t mask;
};

struct MicronModel {
    Model common;
    uint8_t bus; // address of the chip
    double frameRate;
    uint8_t blankRegister, shutterRegister; // lines of vertical blanking, lines of exposure
    uint16_t triggeredBlank;                // while a trigger starts each frame

    // Lines of a frame: those of the area, the blanking and these.
    int extraLines;
    int leastBlank, leastSafeBlank, mostBlank; // safe: for the timing levels 1 and 2
    // An exposure of n lines lasts (n + lateLines) line times less earlyClocks.
    int leastShutter, lateLines, earlyClocks;
    int darkLines; // of a frame, that an exposure can't use

    std::span<const ExtendedRegister> extended;
};

struct MicronState {
    int blank = 0;   // lines; kept when area or clock change, and while a trigger replaces them
    int shutter = 0; // lines
    bool operator==(const MicronState &) const = default;
};

class MicronSensor : public Programmed<MicronState> {
public:
    MicronSensor(const MicronModel &row, uint16_t id, Board &board);

    uint16_t ChipVersion() override { return Read(0x00); }
    uint16_t GetExtendedRegister(uint32_t number) override;
    void SetExtendedRegister(uint32_t number, uint16_t value) override;
    Range FrameTimes() const override;
    double DefaultFrameRate() const override { return row.frameRate; }
    Range Exposures() const override;

protected:
    virtual int LineClocks() const = 0; // pixel clocks that a line takes

    void ChooseFrameRate(double fps) override;
    void Settle() override;
    void PowerUp() override;
    void Stop() override {}
    void Write(Frames frames) override; // clock, blanking and shutter
    void Start() override;

    uint16_t Read(uint8_t address) const { return board.Driver().ReadRegister16(row.bus, address); }
    void Put(uint8_t address, uint16_t value, uint16_t mask = 0xFFFF); // unless it was put there before

    double LineTime() const { return LineClocks() / (state.clockMHz * 1000.0); } // ms
    double ExposureOf(int lines) const;                                          // ms
    int LinesOf(double exposure) const;
    int FrameLines() const { return state.blank + aoi.Height() + row.extraLines; }

    const MicronModel &row;
    const int leastBlank;
    const bool anyClock; // up to the highest of the chip, whatever the board is made for

private:
    std::array<std::optional<uint16_t>, 256> held;
    uint32_t boardClock = 0;
    std::pair<uint32_t, bool> awaited; // clock and trigger of the frames that the board has waited for
};

} // namespace sensor
