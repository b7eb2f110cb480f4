// The OV5640: a camera module that sends processed colours or JPEG frames. Its only areas are its formats. It
// regulates brightness and colours itself, but the library finds the focus.
#pragma once
#include "chips/ov5640.h"
#include "device/focus/search.h"
#include "device/sensor/linetiming.h"
#include "device/sensor/ov5640/tables.h"
#include "device/sensor/programmed.h"
#include "device/sensor/registers.h"
#include <atomic>
#include <variant>

namespace sensor {

// Drives the OV5640 as one class whose methods are spread over four sources, for life and writing,
// picture, light and focus. A change of settings goes through Derive, which rounds them to what
// the chip can do, and then Write, which gathers the registers in one batch. Start and Stop decide
// whether the chip may run on, by comparing runsWithJpeg with the converter of the board. The
// focus search is a loop of its own: each measured sharpness moves the lens and asks for the next
// one.
std::unique_ptr<ProgrammedSensor> MakeOv5640(uint16_t id, Board &board); // null for another id

namespace ov5640 {

using namespace chips::ov5640;

// The state's own part is empty, as these settings lie in its common members. The private bases
// are reached through GetAutomatics and GetModule.
class Ov5640 final : public Programmed<std::monostate>, private Automatics, private Module {
public:
    Ov5640(uint16_t id, Board &board);

    Reductions SupportedReductions() const override;
    // Returns the area unchanged after looking it up among the formats, as it can't be moved or
    // resized to fit.
    Rect Align(const Rect &area) const override;
    uint32_t Mirrors() const override { return VX_MIRROR_UP_DOWN | VX_MIRROR_LEFT_RIGHT; }
    std::vector<ImageFormat> Formats() const override;

    Clocks PixelClocks() const override;
    Range FrameTimes() const override { return Timing().FrameTimes(); }
    double DefaultFrameRate() const override { return 15; }
    Range Exposures() const override { return Timing().Exposures(); }
    double Exposure() override;
    bool TakesTriggerDelay() const override { return false; }

    std::optional<PropRange> RangeOf(Prop prop) const override;
    uint32_t Features() const override
    {
        return VX_FEATURE_SUPPORTS_JPEG_QUALITY | VX_FEATURE_SUPPORTS_EFFECT;
    }
    void Command(Group group, uint32_t number, std::span<std::byte> record) override;
    Automatics *GetAutomatics() override { return this; }
    Module *GetModule() override { return this; }

private:
    // ov5640.cpp
    void OnColorMode() override;
    void Derive() override;
    void PowerUp() override;
    void PowerDown() override;
    void Stop() override;
    void Write(Frames frames) override;
    void Start() override;
    void Rest();
    void SetStandby(bool on);
    bool WriteUntilHeld(std::span<const Register> list, int attempts, uint32_t pause);
    void WriteTogether(const RegisterBatch &batch);
    void LoadRegisters(std::span<const Register> list) override;

    // picture.cpp
    bool SendsJpeg() const { return board.Converter() == VX_CONVERTER_JPEG; }
    const Format &FormatNow() const;
    const Output &OutputNow() const { return SendsJpeg() ? FormatNow().jpeg : FormatNow().plain; }
    const Pace &PaceNow() const;
    // Depends on the frame rate in the state: the longest shutter is 4 lines less than the frame,
    // so 1000 lines allow 996.
    LineTiming Timing() const;
    // Is 1 without JPEG. Otherwise it is the sensor's width after binning over that of the format:
    // 2592 columns binned by 2 allow a zoom of 2 at a width of 648.
    double MaxZoom() const override;
    void AppendWindow(RegisterBatch &batch) const;
    void AppendTiming(RegisterBatch &batch) const;

    // light.cpp
    bool Regulates() const { return state.automatics.running & autoBoth; }
    uint32_t Supported() const override;
    void Switch(Function function, bool on) override;
    int &ValueOf(Value value);
    double Get(Value value) override { return ValueOf(value); }
    void Set(Value value, double to) override;
    int ReachedGain() override;
    int Brightness() override { Fail(error::notSupported); }
    ModuleSettings::Balance ReachedBalance() override;
    void AppendBrightness(RegisterBatch &batch) const;
    void AppendColors(RegisterBatch &batch) const;

    // focus.cpp
    int LensPosition() const override { return lensPosition; }
    // Only triggers a continuous search anew, but cancels a single one and starts over.
    void SearchOnce() override;
    // Returns where the lens belongs: its present place with continuous focus, otherwise the
    // position in the settings.
    int EndSearch() override;
    uint32_t FocusState() const override { return static_cast<uint32_t>(focusState); }
    void UpdateFocus();
    Rect FocusArea() const;
    void StartSearch(bool continuous);
    void AskForValue(uint32_t wait);
    void TakeValue(int32_t sharpness);
    // Needs a search in run, which it takes out and then looks at.
    void DropSearch(focus::State last);
    void MoveLens(int position);
    void GlideLens(bool park);

    // Keeps mode and area from the start of the search, so that UpdateFocus can tell when the
    // settings no longer match.
    struct Run {
        bool continuous;
        Rect area;
        // A sharpness that was asked for is only taken while this lives.
        std::shared_ptr<focus::Search> search;
    };

    static const Wiring wiring;
    RegisterCache registers{board.Driver(), wiring};
    std::optional<bool> runsWithJpeg; // the encoder is on; nothing: the chip is in standby, or may be
    std::optional<Run> run;           // the search that runs
    focus::State focusState = focus::State::Begin;
    // MoveLens stores a position only after the motor was written, so a failed move leaves the old
    // one.
    std::atomic<int> lensPosition;
};

} // namespace ov5640
} // namespace sensor
