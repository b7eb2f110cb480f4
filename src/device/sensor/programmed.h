// The base of every sensor: it keeps what is set, and brings the chip into line with it. A change edits the
// settings; they are settled, which is pure arithmetic and may refuse them; then all of them are written, and
// a register cache leaves out what the chip holds already. A failure brings the old settings back the same
// way.
//
// A family derives from Programmed<Own>, answers the questions of Sensor and fills in the steps below.
#pragma once
#include "device/sensor/sensor.h"
#include <functional>

namespace sensor {

// Tells a value unless it is known already. After a failure nobody knows what has arrived.
template <class Value> void Tell(std::optional<Value> &told, const Value &value, const auto &tell)
{
    if (told == value) return;
    told.reset();
    tell(value);
    told = value;
}

// What the sensor layer adds to each change.
class Layer {
public:
    virtual ~Layer() = default;
    // Fits the picture into its limits, and finds the chip's share in it. Touches no hardware.
    virtual void Divide(Setup &settings, Share &share) = 0;
    // Tells the rest of the camera what has changed; anew: everything. With GoOn the picture has not.
    virtual void Follow(Frames frames, bool anew) = 0;
};

class ProgrammedSensor : public Sensor {
public:
    using Sensor::Sensor;
    void Attach(Layer &layer); // once, before anything else; it begins with the defaults
    void Restart();            // leaves the chip running with all that is set, whatever state it was in
    void SwitchOff();          // until the next restart changes are only kept

    // Changes.
    void Reprogram(const std::function<void()> &change, Frames frames = Frames::Stop);
    void Edit(const std::function<void(Setup &)> &change, Frames frames);
    void CheckEdit(const std::function<void(Setup &)> &change); // only whether the arithmetic refuses it
    void SetFrameRate(double fps);
    void SetProp(Prop prop, double value);

    // All settings at once.
    virtual Settings Collect() const = 0;
    // The check runs when the new settings are in force and answer for their limits, before any is written.
    void Apply(const Settings &next, const std::function<void()> &check);
    void MoveBack(const Settings &before); // which differ by no more than a move, time and signal
    void TakeOver();                       // the settings become those that the chip has got past the library

    // News from the rest of the camera, for the few chips that it concerns.
    virtual void OnColorMode() {}    // the board's colour mode or converter has changed
    virtual void OnStrobe() {}       // Board::GetStrobe has
    virtual void OnHotPixelMode() {} // Board::HotPixelThresholds may have
    virtual void OnStopLive() {}     // the application is about to stop the capture
    virtual void OnBoardExit() {}    // the camera is closed, after SwitchOff

    // What is the board's work with most chips.
    virtual void SetOwnFlash(const Flash &) {}                       // within OwnFlashRanges
    virtual void WriteCurve(std::span<const uint16_t> /*values*/) {} // into its own table; none: off

protected:
    // Arithmetic on the settings. Each step may refuse them, and changes nothing when it runs again.
    virtual void Accompany(Prop) {}                  // what changes with a prop that is set
    virtual void Review(const Setup & /*before*/) {} // what changes with any other edit
    virtual void SettleClock();                      // one that is on offer in the present modes
    virtual void ChooseFrameRate(double fps);        // the nearest, where it has its own measure of a frame
    virtual void Settle() = 0;                       // frame rate and exposure become what the chip will do

    // The chip.
    virtual void ReadBack() {}  // of one that has settings of its own: they replace ours, also at the begin
    virtual void PowerUp() = 0; // what it needs once after a reset; caches forget
    virtual void PowerDown() {}
    virtual void Stop() {} // also when only a part of it runs after a failure
    // All that the settings say. GoOn: at least time and signal. Move: at least the place.
    virtual void Write(Frames frames) = 0;
    virtual void Start() {}
    virtual void Rewrite();      // Stop, Write, Start
    void Resolve(Frames frames); // the arithmetic again, for a chip that took something else than it was told

    // A setting for which the chip must stand still, and one for which frames go on.
    template <class Value> void Change(Value &setting, const std::type_identity_t<Value> &value)
    {
        if (setting != value) Reprogram([&] { setting = value; });
    }
    template <class Value> void Adjust(Value &setting, std::type_identity_t<Value> value)
    {
        Reprogram([&] { setting = value; }, Frames::GoOn);
    }

    bool IsPowered() const { return powered; } // not yet during a restart
    bool IsRunning() const { return running; }

private:
    virtual Setup &Editable() = 0;
    virtual void Load(const Settings &settings) = 0;
    void Reprogram(const Settings &before, const std::function<void()> &change, Frames frames);
    void Carry(Frames frames);
    void SwitchOn();
    bool ShowsOtherImage(const Setup &before) const;

    Layer *layer = nullptr;
    bool powered = false, running = false;
};

// Own: a plain struct with ==, of what the family works out from the settings. It is collected, and comes
// back after a failure; but no parameter set can name it.
template <class Own> class Programmed : public ProgrammedSensor {
public:
    using ProgrammedSensor::ProgrammedSensor;
    const Setup &Current() const final { return state; }
    Settings Collect() const final { return {state, FamilySettings::Of<Own>(state)}; }

protected:
    struct : Setup, Own {
    } state;

    // Of the chip's own frames, of which a partial readout takes many for one image.
    bool IsTriggered() const { return state.partial ? state.partial.IsTriggered() : state.triggered; }
    int Readouts() const { return state.partial.Readouts(aoi.Height()); }

private:
    Setup &Editable() final { return state; }
    void Load(const Settings &settings) final
    {
        const Own *own = settings.family.As<Own>();
        Require(own != nullptr);
        static_cast<Setup &>(state) = settings;
        static_cast<Own &>(state) = *own;
    }
};

// Fails with invalidParameter for an id that no family knows.
std::unique_ptr<ProgrammedSensor> MakeSensor(uint16_t id, Board &board);

} // namespace sensor
