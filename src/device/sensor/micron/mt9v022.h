// The MT9V022: 752 x 480, global shutter, with knee points for high dynamic range and its own automatics.
#pragma once
#include "device/sensor/micron/micron.h"

namespace sensor {

// The sensor is its own Hdr and Automatics object, so the pointers from GetHdr and GetAutomatics
// live just as long as it does. Their settings lie in the shared state, next to exposure and gain,
// and are programmed along with them.
class Mt9v022 final : public MicronSensor, public Hdr, public Automatics {
public:
    Mt9v022(const micron::MicronModel &row, uint16_t id, Board &board);

    Clocks PixelClocks() const override;
    double FrameRate() override;
    double Exposure() override;
    Flash GlobalFlash() const override;
    std::pair<uint32_t, uint32_t> TestImageRange(uint32_t image) const override;
    std::optional<Sequenced> SequencedRegisters() override;

    // Hdr
    Hdr *GetHdr() override { return this; }
    void Enable(bool on) override { Adjust(state.hdr.on, on); }
    KneeLimits Knees() const override;
    std::vector<KneePoint> Points() const override { return state.hdr.points; }
    void SetPoints(std::vector<KneePoint> next) override;

    // Automatics
    Automatics *GetAutomatics() override { return this; }
    uint32_t Supported() const override;
    uint32_t Functions() const override { return allFunctions; }
    void Switch(Function function, bool on) override;
    double Get(Value value) override;
    void Set(Value value, double to) override;
    int ReachedGain() override;
    int Brightness() override;

private:
    LineTiming Timing() const override;
    // Checks knee points and regulator settings before the base class derives anything from the
    // state.
    void Derive() override;
    void PowerUp() override;
    void AppendSettings(RegisterBatch &batch, Frames frames) const override;

    uint32_t TestPattern() const;
    void AppendKnees(RegisterBatch &batch) const;
    void AppendRegulators(RegisterBatch &batch) const;
    void End(Function function);
    // Has to be called while the regulators still count as running, since Exposure looks at that.
    void KeepReached(uint32_t functions);
    // True if at least one of the given functions runs, so several can be asked for at once.
    bool Runs(uint32_t functions) const { return state.automatics.running & functions; }

    // Zero until PowerUp has read it.
    uint16_t version = 0;     // of the chip
    uint16_t testPattern = 0; // its register without a test image
};

namespace micron {
extern const MicronModel mt9v022;
}

} // namespace sensor
