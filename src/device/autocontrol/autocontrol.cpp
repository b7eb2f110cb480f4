/*
 * Regulates brightness, peak white and white balance from measured pictures, and refuses
 * combinations in which two regulators would turn the same dial. The Switch functions and
 * ChangeWhiteBalance check a request and edit a copy of the settings; Apply checks that copy as a
 * whole, takes it over and restarts what has changed. Apply and changes of the sensor lead to
 * RequestReadings, which tells the meter what to measure. Step hands the readings to their loops,
 * writes the resulting dials to the sensor and has the meter wait for new pictures. Attach must
 * come first, as Sensor() fails without it.
 */
#include "device/autocontrol/autocontrol.h"
#include <cmath>

namespace autocontrol {
namespace {

using sensor::Automatics;

// autoBoth is in both masks, so a sensor that regulates gain and exposure as one conflicts with
// either of them.
constexpr uint32_t ownGain = Automatics::autoGain | Automatics::autoBoth;
constexpr uint32_t ownExposure = Automatics::autoExposure | Automatics::autoBoth;

uint32_t RunningOf(const AutoControl::Settings &settings)
{
    const auto &light = settings.brightness;
    // Peak white counts as automatic exposure, because the exposure is what it regulates.
    return (light.exposure || settings.peakWhite.mode ? VX_AUTO_SUPPORTS_EXPOSURE : 0) |
           (light.gain ? VX_AUTO_SUPPORTS_GAIN : 0) | (light.frameRate ? VX_AUTO_SUPPORTS_FRAME_RATE : 0) |
           (settings.balances ? VX_AUTO_SUPPORTS_WHITE_BALANCE : 0);
}

} // namespace

CSensorBase &AutoControl::Sensor() const
{
    Require(base != nullptr, error::driverNotLoaded);
    return *base;
}

uint32_t AutoControl::Supported() const
{
    const sensor::Sensor &chip = Sensor().Chip();
    // The model's bits are only the upper limit. Gains that the chip lacks at present are taken
    // out, so the answer can change with the sensor's mode.
    uint32_t supported = chip.GetModel().automatics;
    if (!chip.HasMasterGain()) supported &= ~uint32_t{VX_AUTO_SUPPORTS_GAIN};
    if (!chip.HasColorGains()) supported &= ~uint32_t{VX_AUTO_SUPPORTS_WHITE_BALANCE};
    return supported;
}

uint32_t AutoControl::SupportedBySensor() const
{
    const Automatics *own = Sensor().GetAutomatics();
    return own ? own->Supported() : 0;
}

// ---- Settings

void AutoControl::Apply(Settings next)
{
    const auto &light = next.brightness;
    PeakWhite &peak = next.peakWhite;
    // All checks come before the exchange below, so a refused change leaves the settings in force
    // untouched.
    const uint32_t running = RunningOf(next), own = RunningInSensor();
    Require((running & ~Supported()) == 0 && !(next.balances && next.balance.type == CAutoWBCtrl::none),
            error::notSupported);
    // Peak white excludes the library's automatic exposure and gain, and also the sensor's own.
    // The last condition covers it too, since RunningOf reports it as exposure.
    Require(!(peak.mode && light.IsOn()) && !((light.gain || peak.mode) && own & ownGain) &&
                !(running & VX_AUTO_SUPPORTS_EXPOSURE && own & ownExposure),
            error::unspecified);
    Require(next.balance.gainMin <= next.balance.gainMax &&
            ColorTemperature::IsRgbModel(next.temperature.rgbModel));
    peak.Check();
    // This is only ever set here: switching peak white off keeps the mark, and switching on
    // automatic gain or exposure clears it.
    peak.chosen |= peak.mode != VX_AUTO_OFF;
    // An area that doesn't fit into the picture is dropped, not refused.
    if (peak.area && !LiesInside(*peak.area, Sensor().GetPicture().area)) peak.area.reset();

    const Settings before = std::exchange(settings, next);
    // Begin forgets what the regulators have learnt. A new reference or speed alone therefore goes
    // on from the present state.
    if (light.exposure != before.brightness.exposure || light.gain != before.brightness.gain)
        brightness.Begin(light);
    // The dials that Begin returns are ignored, as Apply sets no gains. ChangeWhiteBalance calls
    // Begin again to get and set them.
    if (next.balances && !before.balances)
        balance.Begin(next.balance, ColorGains::Of(Sensor().Chip()),
                      {Sensor().GetHardwareGains(), next.temperature});
    if (before.balances && !next.balances) balance.End();
    if (next.balance != before.balance || next.temperature.rgbModel != before.temperature.rgbModel)
        balance.Wake();
    if (next.peakWhite != before.peakWhite) peakWhite = {};
    // Must precede OnSensorChanged, which would otherwise take an older image as the starting
    // point and shift or drop an area that was just set.
    image = Sensor().GetPicture().area;
    OnSensorChanged(false);
    if (settings != before) AwaitNewPicture(); // the application may just have set what is to be regulated
}

void AutoControl::OnSensorChanged(bool restarted, bool moves)
{
    if (!base) return;
    const sensor::Setup &setup = base->Chip().Current();
    const Rect before = std::exchange(image, setup.area);
    // The area of peak white goes along with the image: if only the position changed, from left
    // 100 to left 140, it is shifted by 40. After another change of the image it would cover
    // something else, so it is given up.
    if (auto &area = settings.peakWhite.area; area && image != before)
        area = moves ? std::optional(Shifted(*area, image.left - before.left, image.top - before.top))
                     : std::nullopt;
    // Some modes of a sensor take its master gain away.
    if (!base->Chip().HasMasterGain()) settings.brightness.gain = false;
    RequestReadings();
    if (restarted) meter.Discard();
}

void AutoControl::RequestReadings()
{
    const sensor::Setup &setup = Sensor().Chip().Current();
    Meter::Request request{
        .areas = setup.measuring, .peak = settings.peakWhite, .image = image, .triggered = setup.triggered};
    // A skip that is set orders a measurement; an empty one orders none. At speed 0 the loop stays
    // switched on but gets no readings and so stands still. The index is 0 running freely and 1
    // triggered: by default 4 frames are skipped, or none.
    if (settings.brightness.IsOn() && settings.brightness.speed)
        request.skip[Meter::brightness] = settings.brightnessSkip[setup.triggered];
    if (settings.balances && settings.balance.speed)
        request.skip[Meter::colors] = settings.balanceSkip[setup.triggered];
    if (settings.peakWhite.mode) request.skip[Meter::peakWhite] = settings.peakWhite.skip;
    // Nothing is measured for what rests.
    if (!ActingBrightness().IsOn()) request.skip[Meter::brightness].reset();
    if (conditions.balanceRests) request.skip[Meter::colors].reset();
    if (conditions.exposureRests) request.skip[Meter::peakWhite].reset();
    // Adds up the frames of the alternating areas in use: two areas with 2 and 3 frames add 5.
    for (const sensor::AlternatingArea &alternate : setup.alternating.InUse())
        request.round += alternate.frames;
    request.pictures = conditions.pictures;
    request.byBoard = conditions.byBoard;
    meter.SetRequest(request);
}

void AutoControl::OnConditionsChanged(const Conditions &next)
{
    // The new conditions are stored before the comparison returns, as RequestReadings reads them
    // from the member.
    if (std::exchange(conditions, next) == next) return;
    RequestReadings();
    AwaitNewPicture();
}

// The settings without the automatics that rest. "once" doesn't end while one rests, nor while the colours
// are searched for, which changes the brightness.
CAutoContrastCtrl::Settings AutoControl::ActingBrightness() const
{
    CAutoContrastCtrl::Settings acting = settings.brightness;
    acting.exposure &= !conditions.exposureRests;
    acting.gain &= !conditions.gainRests;
    acting.once &= acting.exposure == settings.brightness.exposure;
    // A resting white balance can't finish its search, so it must not hold up "once".
    acting.once &= conditions.balanceRests || !balance.IsSearching();
    return acting;
}

// ---- Which automatics switch others off

void AutoControl::SwitchGain(bool on)
{
    // While peak white is on, even switching the gain off is refused.
    Require(!settings.peakWhite.mode, error::notSupported);
    Require(!(RunningInSensor() & ownGain), error::unspecified);
    Require(Supported() & VX_AUTO_SUPPORTS_GAIN, error::notSupported);
    Edit([=](Settings &next) {
        next.brightness.gain = on;
        next.peakWhite.chosen &= !on;
    });
}

// Refused for a sensor that regulates gain and exposure as one, as it would end automatic exposure, too.
void AutoControl::EndGain()
{
    Require(!(RunningInSensor() & Automatics::autoBoth), error::notSupported);
    // The sensor's own gain is ended first. Edit then does nothing if the library's wasn't on.
    if (RunningInSensor() & Automatics::autoGain)
        Sensor().GetAutomatics()->Switch(Automatics::autoGain, false);
    Edit([](Settings &next) { next.brightness.gain = false; });
}

void AutoControl::OnTriggerChanged(bool exposureFollowsInput)
{
    std::optional<int> &before = settings.gainBefore;
    sensor::Gains gains = Sensor().GetHardwareGains();
    if (exposureFollowsInput) {
        // Only the first call stores the gain; a repeated one would store what automatic gain has
        // made of it since.
        if (!before) before = gains.master;
        return;
    }
    // With 10 stored and the gain regulated up to 60, this sets 10 again. Without automatic gain
    // the present value stays, and the stored one is just forgotten.
    if (before && settings.brightness.gain) {
        gains.master = *before;
        Sensor().SetHardwareGain(gains);
    }
    before.reset();
}

void AutoControl::SwitchExposure(bool on)
{
    Require(!(RunningInSensor() & ownExposure), error::unspecified);
    Require(Supported() & VX_AUTO_SUPPORTS_EXPOSURE, error::notSupported);
    Edit([=](Settings &next) {
        next.brightness.exposure = on;
        // Apply refuses both together, so peak white has to go in the same edit. Switching
        // exposure off leaves it alone.
        if (on) next.peakWhite.mode = VX_AUTO_OFF, next.peakWhite.chosen = false;
    });
}

void AutoControl::SwitchFrameRate(bool on)
{
    Require(!(RunningInSensor() & Automatics::autoFrameRate), error::unspecified);
    Require(Supported() & VX_AUTO_SUPPORTS_FRAME_RATE, error::notSupported);
    // The frame rate is only regulated along with the exposure, to make room for longer ones.
    Require(!on || (settings.brightness.exposure && !settings.brightness.gain), error::unspecified);
    Edit([=](Settings &next) { next.brightness.frameRate = on; });
}

void AutoControl::SwitchInSensor(Automatics::Function function, bool on)
{
    Require(!settings.peakWhite.mode || !(function & ownGain), error::notSupported);
    // Of the library's automatics only white balance may run beside the sensor's own. This holds
    // for switching off, too.
    Require((RunningOf(settings) & ~uint32_t{VX_AUTO_SUPPORTS_WHITE_BALANCE}) == 0, error::unspecified);
    constexpr uint32_t forFrameRate = Automatics::autoFrameRate | Automatics::autoExposure;
    // Both bits are needed, hence the comparison with the whole mask instead of a test for any
    // bit.
    Require(function != Automatics::autoFrameRate || (SupportedBySensor() & forFrameRate) == forFrameRate,
            error::notSupportedByCamera);
    // Also guards the next line: SupportedBySensor() is 0 when GetAutomatics() returns null.
    Require(SupportedBySensor() != 0, error::notSupportedByCamera);
    Sensor().GetAutomatics()->Switch(function, on);
}

void AutoControl::CheckPeakWhite() const
{
    Require(!settings.brightness.gain && !(RunningInSensor() & ownGain), error::notSupported);
}

void AutoControl::SwitchPeakWhite(uint32_t mode)
{
    CheckPeakWhite();
    Require(!(RunningInSensor() & ownExposure), error::unspecified);
    Edit([=](Settings &next) {
        // Automatic exposure ends even if the mode asked for is off.
        next.brightness.exposure = false;
        // Modes above VX_AUTO_ONCE count as off and raise no error.
        next.peakWhite.mode = mode <= VX_AUTO_ONCE ? mode : uint32_t{VX_AUTO_OFF};
        next.peakWhite.chosen = true;
    });
}

// ---- Colours

void AutoControl::ChangeWhiteBalance(const std::function<void(Settings &)> &change)
{
    // Kept for two purposes: to find out what has changed, and to go back if the new gains can't
    // be set.
    const Settings before = settings;
    Edit(change);
    if (!settings.balances) return;
    const CAutoWBCtrl::Settings &now = settings.balance, &was = before.balance;
    const CAutoWBCtrl::Dials dials{Sensor().GetHardwareGains(), settings.temperature};
    const auto begin = [&] {
        // A new start or another type begins a new search. If only the range of gains has changed,
        // the present dials are fitted into it.
        if (!before.balances || now.type != was.type)
            SetDials(balance.Begin(now, ColorGains::Of(Sensor().Chip()), dials));
        else if (now.gainMin != was.gainMin || now.gainMax != was.gainMax)
            SetDials(balance.FitToRange(now, dials));
    };
    ChangeOrUndo(begin, [&] { Apply(before); });
    meter.Discard();
}

void AutoControl::SetColorTemperature(const ColorTemperature &temperature)
{
    SetDials({ComputeGains(ColorGains::Of(Sensor().Chip()), temperature, Sensor().GetHardwareGains()),
              temperature});
}

void AutoControl::SetDials(const CAutoWBCtrl::Dials &dials)
{
    // Pictures are awaited only if the gains really change. The temperature is stored last, so it
    // stays as it was when the sensor refuses the gains.
    if (dials.gains != Sensor().GetHardwareGains()) {
        Sensor().SetHardwareGain(dials.gains);
        AwaitNewPicture();
    }
    settings.temperature = dials.temperature;
}

// ---- Steps

void AutoControl::Step()
{
    // Fetched before the test for standby, so that readings from before it aren't left over for a
    // later step.
    const Meter::Readings readings = meter.Fetch();
    if (!base || base->IsStandby()) return;
    // If a step fails, the next picture brings another.
    if (const auto &seen = readings[Meter::brightness]) Attempt([&] { StepBrightness(*seen); });
    if (const auto &seen = readings[Meter::colors]) Attempt([&] { StepWhiteBalance(*seen); });
    if (const auto &seen = readings[Meter::peakWhite])
        Attempt([&] { StepPeakWhite({(*seen)[0], (*seen)[1]}); });
}

// Some chips take short exposures in finer steps.
sensor::Range AutoControl::Exposures() const
{
    const sensor::Sensor &chip = Sensor().Chip();
    sensor::Range range = chip.Exposures();
    // Only the step becomes finer; the limits of the range stay those of the chip.
    if (const auto fine = chip.FineExposures(); fine && Sensor().GetExposure() < fine->max)
        range.step = fine->step;
    return range;
}

void AutoControl::StepBrightness(const Meter::Reading &seen)
{
    CSensorBase &sensor = Sensor();
    const sensor::Sensor &chip = sensor.Chip();
    sensor::Gains gains = sensor.GetHardwareGains();
    const CAutoContrastCtrl::Settings acting = ActingBrightness();
    CAutoContrastCtrl::Dials dials{sensor.GetExposure(), sensor.GetFrameRate(), gains.master, {}, {}, {}};
    // A camera may lack what isn't regulated.
    if (acting.exposure) dials.exposures = Exposures();
    if (acting.frameRate) dials.frameTimes = chip.FrameTimes();
    if (dials.exposure == 0) dials.exposure = 1; // not reported, but always the same
    // One factor for each gain from 0 upwards, so that Regulate can compare gains by their effect.
    for (int gain = 0; int &factor : dials.factors.factors)
        factor = static_cast<int>(chip.GainFactors(gain++)[0]);

    const CAutoContrastCtrl::Adjustment adjustment =
        brightness.Regulate(acting, dials, static_cast<int>(std::lround(seen[0])), conditions.pictures);
    // The frame rate goes first, as a longer exposure may need longer frames: 39.75 ms with a
    // margin of 0.25 ms takes 40 ms, or 25 frames per second.
    if (adjustment.frameRate) sensor.SetFrameRate(*adjustment.frameRate);
    if (adjustment.exposure) sensor.SetExposure(*adjustment.exposure);
    gains.master = adjustment.gain.value_or(gains.master);
    if (adjustment.gain) sensor.SetHardwareGain(gains);
    // A new frame rate needs no test of its own, since Regulate then returns an exposure as well.
    if (adjustment.exposure || adjustment.gain) AwaitNewPicture();
    if (adjustment.hurry) meter.Hurry(Meter::brightness);
    if (!adjustment.done) return;
    // Reached after four settled steps in a row. The settings change before the message is raised,
    // so its receiver finds the automatics already off.
    Edit([](Settings &next) {
        auto &light = next.brightness;
        light.exposure = light.gain = light.frameRate = light.once = false;
    });
    raise(VX_MESSAGE_BRIGHTNESS_DONE);
}

// The first search doesn't wait for the exposure, so that colours come soon. Later ones do, as the two could
// chase one another for ever. But an exposure that never rests, as under a flickering lamp, doesn't end them.
void AutoControl::StepWhiteBalance(const Meter::Reading &seen)
{
    const sensor::Setup &setup = Sensor().Chip().Current();
    const std::pair light(setup.exposure, setup.gains.master);
    constexpr int maxMoves = 32; // in a row
    // Counts steps in a row that found another exposure or gain than the step before; one steady
    // step sets it back to 0.
    lightMoves = std::exchange(balancedLight, light) != light ? lightMoves + 1 : 0;
    // After the first search, moves 1 to 32 are waited out. From the 33rd on the balance goes
    // ahead, until the light has been steady once and the count starts anew.
    if (balance.HasSearched() && lightMoves && lightMoves <= maxMoves) return;
    const CAutoWBCtrl::Adjustment adjustment =
        balance.Regulate(settings.balance, ColorGains::Of(Sensor().Chip()),
                         {Sensor().GetHardwareGains(), settings.temperature}, seen, conditions.pictures);
    SetDials(adjustment.dials);
    if (adjustment.hurry) meter.Hurry(Meter::colors);
    if (!adjustment.done) return;
    Edit([](Settings &next) { next.balances = next.balance.once = false; });
    raise(VX_MESSAGE_WHITE_BALANCE_DONE);
}

// The search also rests where the exposure doesn't change any more, as at its limits.
void AutoControl::StepPeakWhite(const PeakWhite::Measurement &seen)
{
    CSensorBase &sensor = Sensor();
    const double before = sensor.GetExposure();
    if (const auto next = peakWhite.Step(settings.peakWhite, before, seen, Exposures()))
        sensor.SetExposure(*next);
    // The exposure is read back rather than compared with the wanted one, so a step that the
    // sensor didn't carry out counts as rest and lets "once" end.
    if (sensor.GetExposure() != before) return AwaitNewPicture();
    if (settings.peakWhite.mode != VX_AUTO_ONCE) return;
    Edit([](Settings &next) { next.peakWhite.mode = VX_AUTO_OFF; });
    raise(VX_MESSAGE_BRIGHTNESS_DONE);
}

} // namespace autocontrol
