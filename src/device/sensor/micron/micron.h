// What the older Micron sensors share: 16-bit registers, a frame timed in whole lines, and the way to a new
// pixel clock. A model is a row and what its registers need beyond that.
#pragma once
#include "device/sensor/sensor.h"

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

class MicronSensor : public Sensor {
public:
    MicronSensor(const MicronModel &row, uint16_t id, Board &board);

    uint16_t ChipVersion() override { return Read(0x00); }
    uint16_t GetExtendedRegister(uint32_t number) override;
    void SetExtendedRegister(uint32_t number, uint16_t value) override;
    void SetPixelClock(uint32_t mhz) override;
    Range FrameTimes() const override;
    double DefaultFrameRate() const override { return row.frameRate; }
    double FrameRate() override;
    double SetFrameRate(double fps) override;
    Range Exposures() const override;
    double Exposure() override;
    double SetExposure(double ms) override;

protected:
    virtual int LineClocks() const = 0;        // pixel clocks that a line takes
    virtual void WriteClockRegisters() {}      // what else depends on the pixel clock
    virtual void WriteShutter(uint16_t lines); // sets shutter

    uint16_t Read(uint8_t address) const { return board.Driver().ReadRegister16(row.bus, address); }
    void Write(uint8_t address, uint16_t value) { board.Driver().WriteRegister16(row.bus, address, value); }
    void Change(uint8_t address, uint16_t mask, uint16_t value);

    double LineTime() const { return LineClocks() / (clockMHz * 1000.0); } // ms
    double ExposureOf(int lines) const;                                    // ms
    int LinesOf(double exposure) const;
    int FrameLines() const { return blank + aoi.Height() + row.extraLines; }
    void AwaitFrame(); // gives the board time for frames of the old timing

    const MicronModel &row;
    const int leastBlank;
    const bool anyClock; // up to the highest of the chip, whatever the board is made for
    bool triggered = false;
    uint16_t blank = 0, shutter = 0; // as written, also while a trigger replaces the blanking
};

} // namespace sensor
