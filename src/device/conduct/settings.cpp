// All settings of a camera at once. A part joins with a member of CDevice::Settings and a line in
// ForEachPart.
#include "device/device.h"

// In the order of applying: a part may rely on the settings of those before it. Behind a part stands what
// brings the others into line with it.
template <class Self, class Visit> void CDevice::ForEachPart(Self &self, Visit visit)
{
    Require(self.sensor != nullptr, error::driverNotLoaded);
    const auto part = [&](auto &which, auto member, void (CDevice::*follow)() = nullptr) {
        visit(which, member, follow);
    };
    part(*self.colorModes, &Settings::colorModes, &CDevice::FollowColorMode);
    part(self.capture, &Settings::capture, &CDevice::FollowTrigger);
    part(self.capture.triggerInput, &Settings::triggerInput);
    part(*self.sensor, &Settings::sensor);
    part(self.automatics, &Settings::automatics);
    part(self.capture.flash, &Settings::flash);
    part(self.capture.transfer, &Settings::transfer);
    part(self.capture.cameraImages, &Settings::cameraImages);
    part(self.lines, &Settings::lines);
    part(self.hotPixels, &Settings::hotPixels, &CDevice::FollowHotPixels);
    part(self.colorCorrection, &Settings::colorCorrection, &CDevice::FollowColorCorrection);
    part(self.toneCurve, &Settings::curve, &CDevice::ApplyCurve);
    part(self.engine, &Settings::engine);
    part(self.display, &Settings::display);
    part(self.sharpnessMeter, &Settings::sharpnessMeter);
    if (self.lens) part(*self.lens, &Settings::lens);
    part(self.replacement, &Settings::replacement);
}

CDevice::Settings CDevice::GetSettings() const
{
    Settings settings;
    ForEachPart(*this, [&](const auto &part, auto member, auto) { settings.*member = part.GetSettings(); });
    return settings;
}

void CDevice::Apply(Settings next)
{
    Require(Sensor().Chip().GoesWith(next.sensor.partial, next.capture.triggerMode), error::notSupported);
    next.sensor.triggered = capture.IsTriggeredWith(next.capture);
    next.SettleLines();
    Change([&] { Write(next, Parts::Changed); });
}

void CDevice::Replace(Settings next)
{
    sequencer.SwitchOff();
    const Settings now = GetSettings();
    next.sensor.triggered = capture.IsTriggeredWith(next.capture);
    // The sensor need not work out again what follows from the same settings. But the defaults hold also for
    // what only its family knows of.
    if (next.sensor != defaults.sensor && static_cast<const sensor::Setup &>(next.sensor) == now.sensor)
        next.sensor = now.sensor;
    std::optional<sensor::Board::LivePause> pause;
    if (next != now || !capture.IsLiveRunning()) pause.emplace(*owner);
    Apply(std::move(next));
}

// What the library doesn't take over, the camera has to hear again.
void CDevice::TakeOver(const std::function<void(Settings &)> &load)
{
    const Settings before = GetSettings();
    const auto follow = [this](Settings next) {
        Apply(std::move(next));
        sensor->OnColorMode();
        capture.ResendConfiguration();
        Write(GetSettings(), Parts::All);
    };
    const sensor::Board::LivePause pause(*owner);
    ChangeOrUndo(
        [&] {
            Settings next = before;
            load(next);
            sensor->TakeOver();
            next.sensor = sensor->GetSettings();
            follow(std::move(next));
            owner->LetFramesGoOn(true);
        },
        [&] {
            sensor->TakeOver(); // the camera may have loaded a part
            follow(before);
        });
}

void CDevice::WhileStill(const std::function<void()> &action)
{
    const sensor::Board::LivePause pause(*owner);
    action();
    owner->LetFramesGoOn(true);
}

void CDevice::Change(const std::function<void()> &change)
{
    const Settings before = GetSettings();
    ChangeOrUndo([&] { sequencer.FollowAtEnd(change); },
                 [&] { sequencer.FollowAtEnd([&] { Write(before, Parts::Changed); }); });
}

// A part that fails doesn't keep the others from their settings: they may be the ones to be brought back.
void CDevice::Write(const Settings &next, Parts parts)
{
    KEM_RETURN_CODE failure = error::none;
    ForEachPart(*this, [&](auto &part, auto member, auto follow) {
        if (parts == Parts::Changed && part.GetSettings() == next.*member) return;
        const KEM_RETURN_CODE code = CodeOf([&] {
            part.Apply(next.*member);
            if (follow) (this->*follow)();
        });
        if (failure == error::none) failure = code;
    });
    Require(failure == error::none, failure);
}

// Only its kind. On and off come with the sensor's own settings, so that the chip stops once for all of them.
void CDevice::FollowTrigger()
{
    const bool on = capture.IsTriggerModeSet();
    if (on == sensor->Chip().Current().triggered) sensor->SetTrigger(on);
}
