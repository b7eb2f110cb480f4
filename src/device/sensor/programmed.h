// The base of every sensor: it keeps what is set, and brings the chip into line with it. A change edits the
// settings; what follows from them is derived, which is pure arithmetic and may refuse them; then all of them
// are written, and a register cache leaves out what the chip holds already. A failure brings the old settings
// back the same way.
//
// A family derives from Programmed<State>, answers the questions of Sensor and fills in the steps below.
#pragma once
#include "device/sensor/sensor.h"
#include <functional>
#include <memory>

namespace sensor {

// Calls `send` with a value that differs from the last one that was sent. After a failure nobody knows what
// has arrived, so the value is sent again next time.
template <class Value> void SendIfChanged(std::optional<Value> &sent, const Value &value, const auto &send)
{
    if (sent == value) return;
    sent.reset();
    send(value);
    sent = value;
}

// What the sensor layer adds to each change.
class Layer {
public:
    virtual ~Layer() = default;
    // Fits the picture into its limits, and finds the chip's part in it. Touches no hardware.
    virtual void Divide(Setup &settings, ChipGeometry &onChip) = 0;
    // Tells the rest of the camera what has changed, or everything if the chip was restarted. With
    // Frames::KeepRunning the picture is the same as before.
    virtual void Announce(Frames frames, bool restarted) = 0;
};

class ProgrammedSensor : public Sensor {
public:
    using Sensor::Sensor;
    void Attach(Layer &layer); // once, before anything else: sets the defaults
    void Restart();            // leaves the chip running with all that is set, whatever state it was in
    void SwitchOff();          // until the next restart changes are only kept
    void Settle();             // writes again what a disturbance has cut off

    // Changes.
    void Reprogram(const std::function<void()> &change, Frames frames = Frames::Stop);
    void Edit(const std::function<void(Setup &)> &change, Frames frames);
    void EditModule(const std::function<void(ModuleSettings &)> &change);
    // Fails if the arithmetic refuses the change. Sets nothing.
    void CheckEdit(const std::function<void(Setup &)> &change);
    // Runs `look` as if these settings were in force. Sets nothing.
    void EvaluateWith(const Settings &settings, const std::function<void()> &look);
    void SetFrameRate(double fps);
    void SetProp(Prop prop, double value);

    // All settings at once.
    virtual Settings Collect() const = 0;
    // The check runs while the new settings are in force, so that all limits are theirs, but before any of
    // them is written to the chip.
    void Apply(const Settings &next, const std::function<void()> &check);
    // Returns to earlier settings that differ only in the area's place, in time and signal. If this fails,
    // they are in force all the same, and a disturbed chip gets them later.
    void MoveBack(const Settings &before);
    // For a chip that has loaded settings by itself: they replace those of the library.
    void AdoptCameraSettings();

    // News from the rest of the camera, for the few chips that it concerns.
    virtual void OnColorMode() {}    // the board's colour mode or converter has changed
    virtual void OnFlash() {}        // Board::GetFlash answers something else
    virtual void OnHotPixelMode() {} // Board::HotPixelThresholds may answer something else
    virtual void OnStopLive() {}     // the application is about to stop the capture
    virtual void OnBoardExit() {}    // the camera is closed, after SwitchOff

    // For chips that drive the flash, or apply a curve, in place of the board.
    virtual void SetOwnFlash(const Flash &) {}                       // within OwnFlashRanges
    virtual void WriteCurve(std::span<const uint16_t> /*values*/) {} // without values there is no curve

protected:
    // Arithmetic on the settings. Each step may refuse them; a second run on its own result changes nothing.
    virtual void OnPropSet(Prop) {}                            // what changes with a prop that is set
    virtual void OnSettingsEdited(const Setup & /*before*/) {} // what changes with any other edit
    virtual void DeriveClock();               // takes the nearest clock on offer in the present modes
    virtual void ChooseFrameRate(double fps); // a family may keep it as lines or another measure
    virtual void Derive() = 0;                // frame rate and exposure become what the chip will do

    // The chip.
    virtual void ReadBack() {}  // a chip that keeps settings itself replaces ours, also when it is attached
    virtual void PowerUp() = 0; // what the chip needs once after a reset; register caches forget all
    virtual void PowerDown() {}
    virtual void Stop() {} // must also work when, after a failure, only a part of the chip runs
    // Writes all that the settings say. With Frames::KeepRunning a family may leave out what only changes
    // while the chip stands still; with Frames::Move, too, except for the area's place.
    virtual void Write(Frames frames) = 0;
    virtual void Start() {}
    virtual void Rewrite(); // Stop, Write, Start
    // Runs the arithmetic again, say when a chip didn't take the value it was told.
    void Resolve(Frames frames);

    // Change is for a setting that is written while the chip stands still, Adjust for one that is written
    // while frames go on.
    template <class Value> void Change(Value &setting, const std::type_identity_t<Value> &value)
    {
        if (setting != value) Reprogram([&] { setting = value; });
    }
    template <class Value> void Adjust(Value &setting, std::type_identity_t<Value> value)
    {
        Reprogram([&] { setting = value; }, Frames::KeepRunning);
    }

    bool IsPowered() const { return powered; } // false until the end of a restart
    bool IsRunning() const { return running; }

private:
    virtual Setup &Editable() = 0;
    virtual void Load(const Settings &settings) = 0;
    void Reprogram(const Settings &before, const std::function<void()> &change, Frames frames);
    void RequestFrameRate(double fps);
    void RestoreRequested(); // frame rate and exposure become what was asked for
    void RecordOutcome();    // learns what came of them
    void CarryOut(Frames frames);
    void Try(
        const std::function<void()> &change, const std::function<void()> &look = [] {});
    void SwitchOn();
    bool ShowsOtherImage(const Setup &before) const;
    void SettleLater(uint32_t wait); // ms

    Layer *layer = nullptr;
    bool powered = false, running = false;
    // A disturbance has outlasted a change and its undoing, so the chip may have a part of each. To write all
    // again, frames have to be treated at least like this.
    std::optional<Frames> unsettled;
    uint32_t lastTask = 0; // number of the last task that settles the chip
};

// State is a plain struct with ==: what the family works out from the settings and has to remember. It is
// part of Settings, so it comes back after a failure, but parameter sets don't store it.
template <class State> class Programmed : public ProgrammedSensor {
public:
    using ProgrammedSensor::ProgrammedSensor;
    const Setup &Current() const final { return state; }
    Settings Collect() const final { return {state, FamilySettings::Of<State>(state)}; }

protected:
    struct : Setup, State {
    } state;

    // Whether a trigger starts the chip's own frames, and how many of these make one image. In a partial
    // readout both differ from what applications see.
    bool IsTriggered() const { return state.partial ? state.partial.IsTriggered() : state.triggered; }
    int Readouts() const { return state.partial.Readouts(onChip.area.Height()); }

private:
    Setup &Editable() final { return state; }
    void Load(const Settings &settings) final
    {
        const State *loaded = settings.family.As<State>();
        Require(loaded != nullptr);
        static_cast<Setup &>(state) = settings;
        static_cast<State &>(state) = *loaded;
    }
};

// Fails with invalidParameter for an id that no family knows.
std::unique_ptr<ProgrammedSensor> MakeSensor(uint16_t id, Board &board);

} // namespace sensor
