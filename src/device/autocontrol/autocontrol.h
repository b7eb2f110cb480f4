// The library's automatics of one camera: which of them are on, and which end others. The meter measures on
// the frame thread; the loops decide, and the sensor is set, under the handle's lock like all else here.
#pragma once
#include "device/autocontrol/brightness.h"
#include "device/autocontrol/meter.h"
#include "device/autocontrol/whitebalance.h"
#include "device/sensor/base.h"

namespace autocontrol {

// What the automatics have to know of a camera besides its sensor's settings.
struct Conditions {
    // What rests, because frames are taken with other values than those set, or have no colours.
    bool exposureRests = false, gainRests = false, balanceRests = false;
    Rendering pictures;  // as they are delivered
    bool byBoard = true; // what a board has measured before the conversion also holds for them
    bool operator==(const Conditions &) const = default;
};

class AutoControl {
public:
    AutoControl(std::function<void(uint32_t message)> raise, std::function<size_t()> framesInFlight)
        : raise(std::move(raise)), framesInFlight(std::move(framesInFlight))
    {
    }
    void Attach(CSensorBase &to) { base = &to; } // call it first

    struct Settings {
        using Skip = std::array<uint32_t, 2>; // frames between two steps: running freely, and triggered
        CAutoContrastCtrl::Settings brightness;
        Skip brightnessSkip = {4, 0};
        bool balances = false;
        CAutoWBCtrl::Settings balance;
        Skip balanceSkip = {4, 0};
        ColorTemperature temperature;
        PeakWhite peakWhite;
        // Set while the exposure follows the trigger's input: the master gain before that.
        std::optional<int> gainBefore;
        bool operator==(const Settings &) const = default;
    };
    const Settings &GetSettings() const { return settings; }
    void Apply(Settings next); // sets no exposure and no gains: they are the sensor's settings
    template <class Change> void Edit(Change change)
    {
        Settings next = settings;
        change(next);
        if (next != settings) Apply(next);
    }

    // VX_AUTO_SUPPORTS_... bits of the library's automatics, and of those that the sensor has itself.
    uint32_t Supported() const;
    uint32_t SupportedBySensor() const;
    uint32_t RunningInSensor() const { return Sensor().Chip().Current().automatics.running; }

    // Two automatics never regulate the same. Switching one on in spite of another is refused, or switches
    // the other off.
    void SwitchGain(bool on);
    void SwitchExposure(bool on);
    void SwitchFrameRate(bool on);
    void SwitchInSensor(sensor::Automatics::Function function, bool on);
    void EndGain(); // before an application sets the master gain; ends the sensor's own automatic gain, too
    // While the exposure follows the trigger's input, automatic gain alone makes up for the light. Afterwards
    // pictures need the old gain again.
    void OnTriggerChanged(bool exposureFollowsInput);
    void CheckPeakWhite() const;
    void SwitchPeakWhite(uint32_t mode);

    // ChangeWhiteBalance and SetColorTemperature also set the colour gains with which the new settings begin.
    void ChangeWhiteBalance(const std::function<void(Settings &)> &change);
    void SetColorTemperature(const ColorTemperature &temperature);

    // Pictures that were taken until now don't count any more.
    void OnConditionsChanged(const Conditions &next);
    void Step(); // regulates by what the meter has measured since the last step
    // After a change of the sensor's settings. restarted: the chip restarted; moves: only its area has moved.
    void OnSensorChanged(bool restarted, bool moves = false);

    const CAutoContrastCtrl::Status &GetBrightness() const { return brightness.GetStatus(); }
    const CAutoWBCtrl &GetWhiteBalance() const { return balance; }

    Meter meter;

private:
    CSensorBase &Sensor() const;
    void RequestReadings();
    void AwaitNewPicture() { meter.AwaitNewPicture(framesInFlight()); }
    CAutoContrastCtrl::Settings ActingBrightness() const;
    sensor::Range Exposures() const;
    void SetDials(const CAutoWBCtrl::Dials &dials);
    void StepBrightness(const Meter::Reading &seen);
    void StepWhiteBalance(const Meter::Reading &seen);
    void StepPeakWhite(const PeakWhite::Measurement &seen);

    const std::function<void(uint32_t message)> raise;
    const std::function<size_t()> framesInFlight;
    CSensorBase *base = nullptr;
    Settings settings;
    Conditions conditions;
    CAutoContrastCtrl brightness;
    CAutoWBCtrl balance;
    std::pair<double, int> balancedLight; // exposure and master gain at the last step of the white balance
    int lightMoves = 0;                   // steps in a row that found another light
    PeakWhiteSearch peakWhite;
    Rect image; // the sensor's area when the area of peak white was set
};

} // namespace autocontrol
