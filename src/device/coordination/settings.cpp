// All settings of a camera. A part joins with a member of CDevice::Settings and a line in ForEachPart.
#include "device/device.h"

// Visits the parts in the order in which settings are applied: a part may rely on the settings of the parts
// before it. The last argument brings the rest of the camera into line with the part.
template <class Self, class Visit> void CDevice::ForEachPart(Self &self, Visit visit)
{
    Require(self.sensor != nullptr, error::driverNotLoaded);
    using Update = void (*)(CDevice &);
    const auto part = [&](auto &which, auto member, Update update = nullptr) {
        visit(which, member, update);
    };
    part(*self.colors.modes, &Settings::colorModes, [](CDevice &camera) { camera.colors.OnModeChanged(); });
    part(self.capture, &Settings::capture, [](CDevice &camera) { camera.OnTriggerChanged(); });
    part(self.capture.triggerInput, &Settings::triggerInput);
    part(*self.sensor, &Settings::sensor);
    part(self.automatics, &Settings::automatics);
    part(self.capture.flash, &Settings::flash);
    part(self.capture.transfer, &Settings::transfer);
    part(self.capture.cameraImages, &Settings::cameraImages);
    part(self.lines, &Settings::lines);
    part(self.hotPixels, &Settings::hotPixels, [](CDevice &camera) { camera.sensor->OnHotPixelMode(); });
    part(self.colors.correction, &Settings::colorCorrection,
         [](CDevice &camera) { camera.colors.UpdateCorrection(); });
    part(self.colors.curve, &Settings::curve, [](CDevice &camera) { camera.colors.UpdateCurve(); });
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
    Require(Sensor().Chip().TakesPartialReadout(next.sensor.partial, next.capture.triggerMode),
            error::notSupported);
    Fit(next);
    Change([&] { Write(next, Parts::Changed); });
}

// Where a setting of one part follows from those of others.
void CDevice::Fit(Settings &next) const
{
    const uint32_t trigger = capture.TriggerModeWith(next.capture);
    next.sensor.triggered = trigger != VX_TRIGGER_OFF;
    if (!CCaptureEngine::IsSynchronous(trigger)) next.automatics.gainBefore.reset();
    next.ResolveLineUses();
}

void CDevice::Replace(Settings next)
{
    sequencer.SwitchOff();
    capture.EndSinglePicture();
    capture.ChangeAll([&] {
        const Settings now = GetSettings();
        Fit(next);
        // If only what follows from the sensor's settings differs, the sensor is left alone. But a return to
        // the defaults also resets what only the sensor's family knows.
        if (next.sensor != defaults.sensor && static_cast<const sensor::Setup &>(next.sensor) == now.sensor)
            next.sensor = now.sensor;
        std::optional<CCaptureEngine::CaptureBlocker> blocker;
        if (next != now) blocker.emplace(capture);
        Apply(std::move(next));
    });
}

// Settings that the library keeps are then sent to the camera again.
void CDevice::AdoptCameraSettings(const std::function<void(Settings &)> &load)
{
    const auto update = [this](Settings next) {
        Apply(std::move(next));
        sensor->OnColorMode();
        capture.ResendConfiguration();
        Write(GetSettings(), Parts::All);
    };
    capture.EndSinglePicture();
    CCaptureEngine::CaptureBlocker blocker(capture);
    Settings next = GetSettings(); // with the trigger that was chosen for the next capture
    capture.ChangeAll([&] {
        const Settings before = GetSettings(); // with the one in force
        ChangeOrUndo(
            [&] {
                load(next);
                sensor->AdoptCameraSettings();
                next.sensor = sensor->GetSettings();
                update(std::move(next));
                blocker.ResumeOrThrow();
            },
            [&] {
                sensor->AdoptCameraSettings(); // the camera may have loaded a part
                update(before);
            });
    });
}

void CDevice::WithCaptureStopped(const std::function<void()> &action)
{
    CCaptureEngine::CaptureBlocker blocker(capture);
    action();
    blocker.ResumeOrThrow();
}

void CDevice::RunExclusively(const std::function<void(Settings &next)> &operation)
{
    const Settings before = GetSettings();
    CCaptureEngine::CaptureBlocker blocker(capture);
    ChangeOrUndo(
        [&] {
            Settings next = before;
            capture.RunExclusively([&] { operation(next); });
            GiveBack(next);
            blocker.ResumeOrThrow();
        },
        [&] { GiveBack(before); });
}

// Unlike a change, this leaves what can be given back, even if something else can't.
void CDevice::GiveBack(Settings due)
{
    Fit(due);
    const auto write = [&] { Write(due, Parts::Changed); };
    const KEM_RETURN_CODE code = CodeOf([&] { sequencer.BatchChanges(write); });
    owed.reset();
    if (code != error::none) owed = {.due = due, .left = GetSettings()};
    Require(code == error::none, code);
}

// What the application has set, and not what a long operation has left in a camera that went.
CDevice::Settings CDevice::GetOwnSettings() const
{
    Settings own = GetSettings();
    if (!owed) return own;
    ForEachPart(*this, [&](const auto &, auto member, auto) {
        if (own.*member == owed->left.*member) own.*member = owed->due.*member;
    });
    return own;
}

void CDevice::Change(const std::function<void()> &change)
{
    const Settings before = GetSettings();
    ChangeOrUndo([&] { sequencer.BatchChanges(change); },
                 [&] { sequencer.BatchChanges([&] { Write(before, Parts::Changed); }); });
}

// Goes on after a failure: this also undoes changes, and then every part must get its old settings. The first
// failure is thrown at the end.
void CDevice::Write(const Settings &next, Parts parts)
{
    KEM_RETURN_CODE failure = error::none;
    ForEachPart(*this, [&](auto &part, auto member, auto update) {
        if (parts == Parts::Changed && part.GetSettings() == next.*member) return;
        const KEM_RETURN_CODE code = CodeOf([&] {
            part.Apply(next.*member);
            if (update) update(*this);
        });
        if (failure == error::none) failure = code;
    });
    Require(failure == error::none, failure);
}

// Tells the sensor that another kind of trigger was chosen. Whether it is triggered at all comes with its own
// settings, so that the chip stops only once for all of them.
void CDevice::OnTriggerChanged()
{
    const bool on = capture.IsTriggerModeSet();
    if (on == sensor->Chip().Current().triggered) sensor->SetTrigger(on);
}
