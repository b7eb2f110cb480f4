// The library's automatics of one camera: which of them are on, and who switches whom off. The meter measures
// on the frame thread; the loops decide, and the sensor is set, under the handle's lock like all else here.
#pragma once
#include "device/autocontrol/brightness.h"
#include "device/autocontrol/meter.h"
#include "device/autocontrol/whitebalance.h"
#include "device/sensor/base.h"

namespace autocontrol {

class AutoControl {
public:
    explicit AutoControl(std::function<void(uint32_t message)> raise) : raise(std::move(raise)) {}
    void Attach(CSensorBase &to) { base = &to; } // before anything else

    struct Settings {
        using Skip = std::array<uint32_t, 2>; // frames between two steps: running freely, and triggered
        CAutoContrastCtrl::Settings brightness;
        Skip brightnessSkip = {4, 0};
        bool balances = false;
        CAutoWBCtrl::Settings balance;
        Skip balanceSkip = {4, 0};
        ColorTemperature temperature;
        PeakWhite peakWhite;
        std::optional<bool> heldGain; // while a test image holds it off: whether it was on
        bool operator==(const Settings &) const = default;
    };
    const Settings &GetSettings() const { return settings; }
    void Apply(Settings next); // touches no dial: those are the sensor's settings
    template <class Change> void Edit(Change change)
    {
        Settings next = settings;
        change(next);
        if (next != settings) Apply(next);
    }

    // As bits VX_AUTO_CAN_...: the library's, and the sensor's own.
    uint32_t Supported() const;
    uint32_t SupportedBySensor() const;
    uint32_t RunningInSensor() const { return Sensor().Chip().Current().automatics.running; }

    // Each is refused while another one regulates the same, or else switches that off.
    void SwitchGain(bool on);
    void SwitchExposure(bool on);
    void SwitchFrameRate(bool on);
    void SwitchInSensor(sensor::Automatics::Function function, bool on);
    void EndGain(); // for a master gain by hand, also in the sensor
    void HoldGain(bool held);
    void CheckPeakWhite() const;
    void SwitchPeakWhite(uint32_t mode);

    // These two set the colour gains that the new settings begin with.
    void ChangeWhiteBalance(const std::function<void(Settings &)> &change);
    void SetColorTemperature(const ColorTemperature &temperature);

    void Step();                  // for what the meter has measured since the last one
    void FollowSensor(bool anew); // its settings have changed; anew: it was started again

    const CAutoContrastCtrl::Status &GetBrightness() const { return brightness.GetStatus(); }
    const CAutoWBCtrl &GetWhiteBalance() const { return balance; }

    Meter meter;

private:
    CSensorBase &Sensor() const;
    void SetDials(const CAutoWBCtrl::Dials &dials);
    void StepBrightness(int measured);
    void StepWhiteBalance(const Rgb &means);
    void StepPeakWhite(double factor);

    const std::function<void(uint32_t message)> raise;
    CSensorBase *base = nullptr;
    Settings settings;
    CAutoContrastCtrl brightness;
    CAutoWBCtrl balance;
    Rect image; // that the area of peak white was set in
};

} // namespace autocontrol
