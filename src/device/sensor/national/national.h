// The National sensors: rolling shutters with registers of 8 bits, timed in whole lines. Both are timed
// alike, but have hardly a register in common.
#pragma once
#include "device/sensor/linetiming.h"
#include "device/sensor/programmed.h"
#include "device/sensor/registers.h"

namespace sensor {

struct NationalModel {
    Model common;
    bool bins = false;
    uint32_t maxClock, standardClock; // MHz
    uint32_t minReducedClock;         // MHz, when columns are binned or subsampled
    double frameRate;
    int lineClocks, clocksPerColumn = 0;              // clocks of a line: so many, and more for each column
    int minBlank, minSafeBlank, maxBlank, maxShutter; // lines; safe: see UsesSafeTiming
    int lastFrames; // frames that may still come by themselves after a trigger was switched on
};

struct NationalState {
    int blank = 0, shutter = 0; // shutter 0: as long as the frame
    bool operator==(const NationalState &) const = default;
};

// An exposure of 0 stays 0 in the settings, so that it always lasts as long as the frame.
class NationalSensor : public Programmed<NationalState> {
public:
    NationalSensor(const NationalModel &row, uint16_t id, Board &board);

    Reductions SupportedReductions() const override;
    Clocks PixelClocks() const override;
    Range FrameTimes() const override { return Timing().FrameTimes(); }
    double DefaultFrameRate() const override { return row.frameRate; }
    Range Exposures() const override { return Timing().Exposures(); }
    double Exposure() override { return Timing().Exposure(ExposedLines()); }
    std::optional<PropRange> RangeOf(Prop prop) const override;

protected:
    void DeriveClock() override;
    void ChooseFrameRate(double fps) override { state.blank = Timing().BlankFor(fps); }
    void Derive() override;
    void PowerUp() override;
    void Start() override;

    virtual void SwitchClock() = 0;
    bool UpdateClock(); // true: the clock has changed
    void AwaitFrames(int count) const;

    LineTiming Timing() const;
    int ExposedLines() const { return state.shutter ? state.shutter : onChip.area.Height() + state.blank; }

    static const Wiring wiring;
    RegisterCache chip;

private:
    const NationalModel &row;
    const bool safeTiming, clockUnlocked; // as settings.ini says
    std::optional<uint32_t> boardClock;   // MHz to which the board is set; nothing: unknown
    bool triggered = false;               // the chip waits for triggers
};

std::unique_ptr<ProgrammedSensor> MakeNational9628(uint16_t id, Board &board); // null for another id
std::unique_ptr<ProgrammedSensor> MakeNational9648(uint16_t id, Board &board); // null for another id

} // namespace sensor
