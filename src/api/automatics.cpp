// The automatics, the library's and the sensor's own: vx_SetAutoParameter, and how they stand.
#include "api/automatics.h"
#include <algorithm>
#include <cmath>

namespace api {

// Answers every automatics code of the API through one table: vx_SetAutoParameter finds the row
// for a code, gathers the camera's state in an Arguments and runs the row's function. Such a
// function first checks that the camera supports the request, then reads or changes one of three
// places: the library's settings, the sensor's own automatics or the settings of a camera module.
// While the sensor's own automatics run, they answer for brightness in place of the library. A
// failed Require ends the call, whereas Attempt lets it go on after a failure. vx_GetAutoInfo
// reports the state of both kinds of automatics in one struct.
void SwitchAutoExposure(CDevice &camera, bool on)
{
    // The check ignores the requested state, so switching off is refused as well while the
    // exposure follows the input.
    Require(!camera.capture.ExposureFollowsInput(), error::synchronousTrigger);
    // A watched camera gets no change and no error here.
    if (!IsWatched(camera)) camera.automatics.SwitchExposure(on);
}

// Ends the call with an error unless white balance has colors to work on: the color mode must have
// them, the display must not show grey or raw, and binning must be off or keep them.
// SwitchWhiteBalance asks this only before switching on.
void CheckWhiteBalance(CDevice &camera)
{
    const CSensorBase &sensor = camera.Sensor();
    const bool shownGrey = camera.display.GetMode() & (VX_DISPLAY_GRAY | VX_DISPLAY_RAW);
    Require(autocontrol::HasColors(camera.capture.GetColorMode()) && !shownGrey,
            error::whiteBalanceColorMode);
    // Without binning bits the kind of binning doesn't matter.
    Require(!sensor.GetBinning().bits ||
                sensor.GetSupportedReductions().binningKind == VX_REDUCTION_KEEPS_COLORS,
            error::whiteBalanceBinning);
}

} // namespace api

namespace {

using namespace api;
using autocontrol::CAutoWBCtrl;
using sensor::Automatics;
using Settings = autocontrol::AutoControl::Settings;
using Light = autocontrol::CAutoContrastCtrl::Settings;
using Balance = CAutoWBCtrl::Settings;
using Own = Automatics::Value;

constexpr uint32_t maxSpeed = 100, maxHysteresis = 10, maxSkip = 1000;
constexpr int maxGain = 100, maxOffset = 50, maxReference = 255;

// A value of a call, which may be null.
struct Argument {
    // Input for the setting codes and output for the getting codes. Null means that the caller
    // left the value out.
    double *at;

    // Looks at the pointer alone: a NaN counts as given and fails later, in Number().
    explicit operator bool() const { return at; }
    double Number() const
    {
        // Refusing NaN here matters to Whole(), since a NaN would pass through the clamp and its
        // cast to int would be undefined.
        Require(at && !std::isnan(*at));
        return *at;
    }
    int Whole(int min = INT32_MIN, int max = INT32_MAX) const
    {
        // The clamp works on doubles, before the cast, because casting a double beyond the range
        // of int is undefined. The cast drops the fraction: 3.9 gives 3, and 300 with a maximum of
        // 255 gives 255.
        return static_cast<int>(std::clamp<double>(Number(), min, max));
    }
    // For example, -1 becomes 4294967295, which SpeedOf refuses and HysteresisOf cuts to its
    // maximum.
    uint32_t Unsigned() const { return static_cast<uint32_t>(Whole()); } // below 0: above all limits
    // Each number above 0 means on, even 0.5; 0 and negative numbers mean off.
    bool IsOn() const { return Number() > 0; }
    void Return(double value) const
    {
        // An optional output has to be tested by the caller first, as ReturnEither does; here null
        // is an error.
        CheckPointer(at);
        *at = value;
    }
};

// Built anew for each call from the camera and the two pointers. The other members initialize
// themselves in the order of declaration, so automatics must stay above now and inSensor, and
// sensor above triggered and module.
struct Arguments {
    CDevice &camera;
    Argument first, second;
    autocontrol::AutoControl &automatics = camera.automatics;
    const Settings &now = automatics.GetSettings();
    CSensorBase &sensor = camera.Sensor();
    // Also serves as an index, 0 or 1, into brightnessSkip and balanceSkip, which hold one number
    // for each state of the trigger.
    const bool triggered = sensor.Chip().Current().triggered;
    const bool watched = IsWatched(camera);
    const bool inSensor = automatics.RunningInSensor(); // the sensor's own automatics run, and answer
    sensor::Module *const module = sensor.GetModule();  // balances white itself; null: there is none

    void Return(double value) const { first.Return(value); }
    // If the sensor's own automatics run but can't deliver the value, the call fails; it doesn't
    // fall back on the library's number.
    void Return(Own own, double ours) const { Return(inSensor ? sensor.GetAutomatics()->Get(own) : ours); }
    void ReturnRange(double min, double max) const
    {
        // Checked before the first value is written, so a missing second pointer leaves the
        // caller's first value untouched.
        CheckPointer(second.at);
        first.Return(min), second.Return(max);
    }
    void ReturnEither(double one, double other) const
    {
        // Either pointer may be null, and then only the other value is returned. With both null
        // the call succeeds and writes nothing.
        if (first) first.Return(one);
        if (second) second.Return(other);
    }
};
using Args = const Arguments &;

// ---- Brightness. The sensor's own automatics get the settings, too.

constexpr uint32_t ownGain = VX_AUTO_SENSOR_SUPPORTS_GAIN | VX_AUTO_SENSOR_SUPPORTS_EXPOSURE_AND_GAIN;
// A sensor that regulates exposure and gain only together counts for both masks, as the shared bit
// stands in each.
constexpr uint32_t ownExposure = VX_AUTO_SENSOR_SUPPORTS_EXPOSURE | VX_AUTO_SENSOR_SUPPORTS_EXPOSURE_AND_GAIN;

// What the library's automatics regulate by, or the sensor's own, or both, and the functions that need it.
struct Limit {
    // The key under which the sensor's automatics read and write this limit.
    Own own;
    // Masks of functions, of which a single supported one is enough.
    uint32_t bySensor, byLibrary;

    bool IsInSensor(Args args) const
    {
        // The capability bit alone doesn't settle it: the value is also read on trial, and a
        // failed read means that the sensor lacks the limit. The bit is tested first, so
        // GetAutomatics() is dereferenced only for a sensor that reports such a function.
        return args.automatics.SupportedBySensor() & bySensor &&
               Attempt([&] { args.sensor.GetAutomatics()->Get(own); });
    }
    void Pass(Args args, double value) const
    {
        // Does nothing for a sensor without this limit. A refusal by Set goes on to the caller,
        // unless the caller wraps Pass in Attempt.
        if (IsInSensor(args)) args.sensor.GetAutomatics()->Set(own, value);
    }
};
constexpr uint32_t anyLight = VX_AUTO_SUPPORTS_EXPOSURE | VX_AUTO_SUPPORTS_GAIN;
// Reference and speed serve any regulation of the light, so exposure or gain suffices for them.
// The highest gain needs a function that regulates gain, and the longest exposure one that
// regulates exposure.
constexpr Limit reference{Own::Reference, VX_AUTO_SENSOR_SUPPORTS_REFERENCE, anyLight},
    speed{Own::Speed, VX_AUTO_SENSOR_SUPPORTS_SPEED, anyLight},
    highestGain{Own::HighestGain, ownGain, VX_AUTO_SUPPORTS_GAIN},
    longestExposure{Own::LongestExposure, ownExposure, VX_AUTO_SUPPORTS_EXPOSURE};

// While the sensor's own automatics run, the library's don't count.
Args RequireLimit(const Limit &limit, Args args)
{
    // If the library supports gain but the sensor's own automatics run, byLibrary is false and the
    // sensor must have the limit itself. A watched camera passes in any case. The arguments are
    // returned so that callers can chain the check and the access in one expression.
    const bool byLibrary = !args.inSensor && args.automatics.Supported() & limit.byLibrary;
    Require(byLibrary || limit.IsInSensor(args) || args.watched, error::notSupported);
    return args;
}

// type_identity_t keeps the value out of template deduction: the member alone fixes the type and
// the value converts to it. The class of the member pointer selects among the overloads of Set,
// for brightness, white balance and module settings.
template <class Value> void Set(Args args, Value Light::*member, std::type_identity_t<Value> value)
{
    args.automatics.Edit([=](Settings &next) { next.brightness.*member = value; });
}

void SetReference(Args args)
{
    // Support is checked before the value is read, so an unsupported camera reports that first,
    // even if the value is missing.
    const int level = RequireLimit(reference, args).first.Whole(0, maxReference);
    // Attempt swallows the refusal, so the library's own setting is still stored below.
    Attempt([&] { reference.Pass(args, level); }); // sensor may refuse
    Set(args, &Light::reference, level);
}

void GetDefaultReference(Args args)
{
    // While the sensor's own automatics run, the default comes from the sensor's default settings,
    // otherwise from a fresh Light.
    RequireLimit(reference, args)
        .Return(args.inSensor ? args.sensor.DefaultSettings().automatics.reference : Light().reference);
}

void SetHighestGain(Args args)
{
    const int gain = RequireLimit(highestGain, args).first.Whole(0, maxGain);
    // As with the reference, a refusal doesn't keep the library from storing the limit.
    Attempt([&] { highestGain.Pass(args, gain); }); // sensor may refuse
    Set(args, &Light::highestGain, gain);
}

void SetLongestExposure(Args args)
{
    const double requested = RequireLimit(longestExposure, args).first.Number();
    const sensor::Range range = args.sensor.Chip().Exposures();
    // The limit can't be changed while the library's automatic exposure is switched on.
    Require(!args.now.brightness.exposure, error::unspecified);
    // Without Attempt, a refusal by the sensor ends the call before the library's setting changes.
    longestExposure.Pass(args, std::clamp(requested, 0.0, 1e9));
    // 0 is stored as 0 and not raised to the shortest exposure, so it stays distinct from a real
    // limit. With a range of 0.1 to 500, 0 stays 0, 0.05 becomes 0.1 and 900 becomes 500.
    Set(args, &Light::longestExposure, requested == 0 ? 0 : std::clamp(requested, range.min, range.max));
}

void GetLongestExposure(Args args)
{
    // The stored limit goes through Longest() with the chip's exposures, so the answer needn't be
    // the stored number.
    RequireLimit(longestExposure, args)
        .Return(Own::LongestExposure, args.now.brightness.Longest(args.sensor.Chip().Exposures()));
}

uint32_t SpeedOf(Args args)
{
    // Refuses where the other limits clamp: 101 and -1 fail, while 100.7 loses its fraction and
    // passes as 100.
    Require(args.first.Unsigned() <= maxSpeed, error::unspecified);
    return args.first.Unsigned();
}

void SetSpeed(Args args)
{
    // The support check and the range check both finish before the sensor gets the value, and the
    // library stores it only if the sensor didn't refuse.
    speed.Pass(RequireLimit(speed, args), SpeedOf(args));
    Set(args, &Light::speed, SpeedOf(args));
}

// A number beyond the maximum is cut, not refused: 25 gives 10, and so does -1, which Unsigned()
// turns into a huge number.
uint32_t HysteresisOf(Args args) { return std::min(args.first.Unsigned(), maxHysteresis); }

// For settings that the sensor's own automatics don't have.
Args RequireLibrary(Args args)
{
    // Fails instead of returning a library setting that has no effect while the sensor regulates.
    Require(!args.inSensor, error::notSupported);
    return args;
}

// The lower bound of 0 makes -5 a 0; Unsigned() would turn it into a huge number.
uint32_t SkipOf(Args args) { return static_cast<uint32_t>(args.first.Whole(0)); }

void SetSkip(Args args)
{
    // The sensor's interval takes the place of the library's skip here, which then stays as it
    // was.
    if (args.inSensor) return args.sensor.GetAutomatics()->Set(Own::Interval, SkipOf(args));
    // Changes only the entry for the present trigger state; the other one keeps its number.
    args.automatics.Edit([&](Settings &next) { next.brightnessSkip[args.triggered] = SkipOf(args); });
}

void GetSkipRange(Args args)
{
    if (!args.inSensor) return args.ReturnRange(0, maxSkip);
    args.sensor.GetAutomatics()->Get(Own::Interval); // fails for a sensor without an interval
    args.ReturnRange(Automatics::minInterval, Automatics::maxInterval);
}

// With the function as a template argument, each instance fits the plain function pointer of the
// table.
template <Automatics::Function function> void SwitchInSensor(Args args)
{
    args.automatics.SwitchInSensor(function, args.first.IsOn());
}
template <uint32_t functions> void RunsInSensor(Args args)
{
    // One running function of the mask is enough. The comparison turns the bits into 0 or 1 for
    // the caller.
    args.Return((args.automatics.RunningInSensor() & functions) != 0);
}

// ---- White balance

template <class Value> void Set(Args args, Value Balance::*member, std::type_identity_t<Value> value)
{
    // Like the overload for brightness, but for the settings of the library's white balance.
    args.automatics.Edit([=](Settings &next) { next.balance.*member = value; });
}

const sensor::ModuleRow &OffersOf(Args args)
{
    // Callers rely on this check: once OffersOf has returned, the module is there.
    Require(args.module, error::notSupported);
    return args.module->offers;
}

// A module that knows several lamps takes offsets to the balance of each, and refuses those beyond its scale.
// Others take the balance itself, and only while they don't find it by themselves.
void SetModuleBalance(Args args)
{
    const sensor::ModuleRow &offers = OffersOf(args);
    args.sensor.EditModule([&](sensor::ModuleSettings &next) {
        const bool offsets = offers.lamps > 1;
        // With a single lamp, the numbers are the balance itself, which the module would be
        // finding at the same time.
        Require(offsets || !next.balancesItself, error::accessDenied);
        // The first value is red and goes to index 0, the second is blue and goes to index 1.
        for (size_t color = 0; const Argument &value : {args.first, args.second}) {
            // A missing value leaves its color alone. Offsets go on unclamped, whereas a balance
            // is cut to the scale of its color: on a scale of 0 to 200, 250 becomes 200.
            if (value)
                next.balance[color] = offsets
                                          ? value.Whole()
                                          : value.Whole(offers.balance[color].min, offers.balance[color].max);
            // Counts missing values too, so that a blue value given alone still lands at index 1.
            color++;
        }
    });
}

void GetOffsets(Args args)
{
    if (!args.module) return args.ReturnEither(args.now.balance.offsetRed, args.now.balance.offsetBlue);
    // The reached balance may have fractions and is returned rounded to whole numbers.
    const auto [red, blue] = args.module->ReachedBalance();
    args.ReturnEither(std::round(red), std::round(blue));
}

// The member pointer picks the lower or upper end of the scale, so one template serves both codes.
template <int sensor::Scale::*end> void GetOffsetLimits(Args args)
{
    args.ReturnEither(OffersOf(args).balance[0].*end, OffersOf(args).balance[1].*end);
}

void GetDefaultOffsets(Args args)
{
    args.ReturnEither(OffersOf(args).standard.balance[0], OffersOf(args).standard.balance[1]);
}

// Switched off, the module keeps the balance that it has reached.
void SwitchModuleBalance(Args args)
{
    Require(args.module, error::notSupported);
    // With one lamp the value is merely off or on, 0 or 1. With several, a higher number chooses
    // the lamp.
    Require(args.first.Unsigned() <= 1 || args.module->offers.lamps > 1);
    args.sensor.EditModule([&](sensor::ModuleSettings &next) {
        // Has to copy the balance into the settings, or the module would go back to the one stored
        // there earlier.
        if (!args.first.Unsigned()) next.balance = args.module->ReachedBalance();
        next.balancesItself = args.first.Unsigned();
        // The lamp never falls below 1: switching off with 0 stores 1, while 3 stores 3.
        next.lamp = std::max(args.first.Unsigned(), 1U);
    });
}

void SetOffsets(Args args)
{
    // A module balances the colors in place of the library, so its settings take the values.
    if (args.module) return SetModuleBalance(args);
    args.automatics.Edit([&](Settings &next) {
        // Each color is optional and cut to 50 either way: 80 becomes 50, and -80 becomes -50.
        if (args.first) next.balance.offsetRed = args.first.Whole(-maxOffset, maxOffset);
        if (args.second) next.balance.offsetBlue = args.second.Whole(-maxOffset, maxOffset);
    });
}

void SetGainRange(Args args)
{
    args.automatics.ChangeWhiteBalance([&](Settings &next) {
        Balance &balance = next.balance;
        // The maximum comes first, because the minimum is then cut to it. From 10 to 60, a call
        // with 70 and 90 gives 90 and then 70; in the other order 70 would be cut to 60. A maximum
        // given alone can't fall below the present minimum: 5 becomes 10.
        if (args.second) balance.gainMax = args.second.Whole(args.first ? 0 : balance.gainMin, maxGain);
        if (args.first) balance.gainMin = args.first.Whole(0, balance.gainMax);
    });
}

void SetBalanceSkip(Args args)
{
    // Kept apart from the skip of the brightness, but likewise one number for each trigger state.
    args.automatics.Edit([&](Settings &next) { next.balanceSkip[args.triggered] = SkipOf(args); });
}

void SwitchWhiteBalance(Args args)
{
    Require(args.automatics.Supported() & VX_AUTO_SUPPORTS_WHITE_BALANCE, error::notSupported);
    const double requested = args.first.Number();
    // Only positive requests are checked, so white balance can be switched off in a grey mode as
    // well.
    if (requested > 0) CheckWhiteBalance(args.camera);
    // Only these two exact numbers switch it on; with others the type stays as it was.
    const bool on = requested == double{VX_WHITE_BALANCE_BY_GAINS} ||
                    requested == double{VX_WHITE_BALANCE_BY_TEMPERATURE};
    const auto type = on ? static_cast<CAutoWBCtrl::Type>(args.first.Whole()) : args.now.balance.type;
    // A repeated request changes nothing and leaves the running white balance undisturbed. A
    // change of type goes on, even when it is on already.
    if (on && args.now.balances && type == args.now.balance.type) return;
    args.automatics.ChangeWhiteBalance([=](Settings &next) {
        next.balances = on;
        next.balance.type = type;
        // Set only for this type; switching to gains or off leaves the color model alone.
        if (on && type == CAutoWBCtrl::byTemperature) next.temperature.rgbModel = VX_RGB_SRGB_D50;
    });
}

// ---- How a camera module judges the light

const sensor::ModuleSettings &ModuleNow(Args args) { return args.sensor.Chip().Current().module; }

// Index 0 is the metering of the exposure and 1 that of the gain, as the table assigns them.
template <size_t which> void SetMetering(Args args)
{
    Require(OffersOf(args).takesMetering, error::notSupported);
    args.sensor.EditModule([&](sensor::ModuleSettings &next) {
        // lastMetering holds the value of whichever metering was set last.
        next.metering[which] = next.lastMetering = args.first.Unsigned();
    });
}

const sensor::ModuleSettings &Standard(Args args)
{
    // Static because a reference to it is returned. It lets the codes for metering defaults answer
    // for cameras without a module, too.
    static const sensor::ModuleSettings none;
    return args.module ? args.module->offers.standard : none;
}

Args RequireFunction(uint32_t function, Args args)
{
    // Tests what the sensor can do, not what is running, so the settings can be made before its
    // automatics are switched on.
    Require(args.automatics.SupportedBySensor() & function, error::notSupportedByCamera);
    return args;
}
Args RequireBacklight(Args args)
{
    return RequireFunction(VX_AUTO_SENSOR_SUPPORTS_BACKLIGHT_COMPENSATION, args);
}
Args RequireCompensation(Args args)
{
    return RequireFunction(VX_AUTO_SENSOR_SUPPORTS_EXPOSURE_COMPENSATION, args);
}
Args RequireFaces(Args args) { return RequireFunction(VX_AUTO_SENSOR_SUPPORTS_FACE_METERING, args); }
Args RequireModes(Args args)
{
    // The module is tested first, since it may be null; a count of 0 modes is refused as well.
    Require(args.module && args.module->offers.automaticModes, error::notSupportedByCamera);
    return args;
}

using Module = sensor::ModuleSettings;
template <class Value> void Set(Args args, Value Module::*member, std::type_identity_t<Value> value)
{
    // Goes to the sensor's module settings, not to the library's, so callers check first that the
    // camera has the function.
    args.sensor.EditModule([=](Module &next) { next.*member = value; });
}

void SetFaceMetering(Args args)
{
    // Differs from IsOn(): a negative number switches on, too.
    const bool on = RequireFaces(args).first.Number() != 0;
    // The flag lies in a nested struct, which the member pointer of Set can't reach.
    args.sensor.EditModule([=](Module &next) { next.faces.leadsExposure = on; });
}

// ---- The table

struct Code {
    uint32_t number;
    // A plain pointer, so the lambdas in the table can't capture anything; all they need comes
    // through Args.
    void (*run)(Args);
};

// clang-format off
constexpr Code codes[] = {
    {VX_AUTO_SET_GAIN,              [](Args args) { if (!args.watched) args.automatics.SwitchGain(args.first.IsOn()); }},
    {VX_AUTO_GET_GAIN,              [](Args args) { args.Return(args.now.brightness.gain); }},
    {VX_AUTO_SET_EXPOSURE,          [](Args args) { SwitchAutoExposure(args.camera, args.first.IsOn()); }},
    {VX_AUTO_GET_EXPOSURE,          [](Args args) { args.Return(args.now.brightness.exposure); }},
    {VX_AUTO_SET_FRAME_RATE,        [](Args args) { if (!args.watched) args.automatics.SwitchFrameRate(args.first.IsOn()); }},
    {VX_AUTO_GET_FRAME_RATE,        [](Args args) { args.Return(args.now.brightness.frameRate); }},
    {VX_AUTO_SET_REFERENCE,         SetReference},
    {VX_AUTO_GET_REFERENCE,         [](Args args) { RequireLimit(reference, args).Return(Own::Reference, args.now.brightness.reference); }},
    {VX_AUTO_GET_REFERENCE_DEFAULT, GetDefaultReference},
    {VX_AUTO_SET_HIGHEST_GAIN,      SetHighestGain},
    {VX_AUTO_GET_HIGHEST_GAIN,      [](Args args) { RequireLimit(highestGain, args).Return(Own::HighestGain, args.now.brightness.highestGain); }},
    {VX_AUTO_SET_LONGEST_EXPOSURE,  SetLongestExposure},
    {VX_AUTO_GET_LONGEST_EXPOSURE,  GetLongestExposure},
    {VX_AUTO_SET_SPEED,             SetSpeed},
    {VX_AUTO_GET_SPEED,             [](Args args) { RequireLimit(speed, args).Return(Own::Speed, args.now.brightness.speed); }},
    {VX_AUTO_SET_ONCE,              [](Args args) { Set(args, &Light::once, args.first.IsOn()); }},
    {VX_AUTO_GET_ONCE,              [](Args args) { args.Return(args.now.brightness.once); }},
    {VX_AUTO_SET_HYSTERESIS,        [](Args args) { Set(args, &Light::hysteresis, HysteresisOf(RequireLibrary(args))); }},
    {VX_AUTO_GET_HYSTERESIS,        [](Args args) { RequireLibrary(args).Return(args.now.brightness.hysteresis); }},
    {VX_AUTO_GET_HYSTERESIS_RANGE,  [](Args args) { RequireLibrary(args).ReturnRange(0, maxHysteresis); }},
    {VX_AUTO_SET_SKIP,              SetSkip},
    {VX_AUTO_GET_SKIP,              [](Args args) { args.Return(Own::Interval, args.now.brightnessSkip[args.triggered]); }},
    {VX_AUTO_GET_SKIP_RANGE,        GetSkipRange},

    {VX_AUTO_SET_WHITE_BALANCE,                  SwitchWhiteBalance},
    {VX_AUTO_GET_WHITE_BALANCE,                  [](Args args) { args.Return(args.now.balances); }},
    {VX_AUTO_SET_WHITE_BALANCE_OFFSETS,          SetOffsets},
    {VX_AUTO_GET_WHITE_BALANCE_OFFSETS,          GetOffsets},
    {VX_AUTO_SET_WHITE_BALANCE_GAINS,            SetGainRange},
    {VX_AUTO_GET_WHITE_BALANCE_GAINS,            [](Args args) { args.ReturnEither(args.now.balance.gainMin, args.now.balance.gainMax); }},
    {VX_AUTO_SET_WHITE_BALANCE_SPEED,            [](Args args) { Set(args, &Balance::speed, SpeedOf(args)); }},
    {VX_AUTO_GET_WHITE_BALANCE_SPEED,            [](Args args) { args.Return(args.now.balance.speed); }},
    {VX_AUTO_SET_WHITE_BALANCE_ONCE,             [](Args args) { Set(args, &Balance::once, args.first.IsOn()); }},
    {VX_AUTO_GET_WHITE_BALANCE_ONCE,             [](Args args) { args.Return(args.now.balance.once); }},
    {VX_AUTO_SET_WHITE_BALANCE_HYSTERESIS,       [](Args args) { Set(args, &Balance::hysteresis, HysteresisOf(args)); }},
    {VX_AUTO_GET_WHITE_BALANCE_HYSTERESIS,       [](Args args) { args.Return(args.now.balance.hysteresis); }},
    {VX_AUTO_GET_WHITE_BALANCE_HYSTERESIS_RANGE, [](Args args) { args.ReturnRange(0, maxHysteresis); }},
    {VX_AUTO_SET_WHITE_BALANCE_SKIP,             SetBalanceSkip},
    {VX_AUTO_GET_WHITE_BALANCE_SKIP,             [](Args args) { args.Return(args.now.balanceSkip[args.triggered]); }},
    {VX_AUTO_GET_WHITE_BALANCE_SKIP_RANGE,       [](Args args) { args.ReturnRange(0, maxSkip); }},

    {VX_AUTO_SET_SENSOR_GAIN,              SwitchInSensor<Automatics::autoGain>},
    {VX_AUTO_GET_SENSOR_GAIN,              RunsInSensor<ownGain>},
    {VX_AUTO_SET_SENSOR_EXPOSURE,          SwitchInSensor<Automatics::autoExposure>},
    {VX_AUTO_GET_SENSOR_EXPOSURE,          RunsInSensor<ownExposure>},
    {VX_AUTO_SET_SENSOR_EXPOSURE_AND_GAIN, SwitchInSensor<Automatics::autoBoth>},
    {VX_AUTO_GET_SENSOR_EXPOSURE_AND_GAIN, RunsInSensor<Automatics::autoBoth>},
    {VX_AUTO_SET_SENSOR_FRAME_RATE,        SwitchInSensor<Automatics::autoFrameRate>},
    {VX_AUTO_GET_SENSOR_FRAME_RATE,        RunsInSensor<Automatics::autoFrameRate>},

    {VX_AUTO_SET_SENSOR_WHITE_BALANCE,          SwitchModuleBalance},
    {VX_AUTO_GET_SENSOR_WHITE_BALANCE,          [](Args args) { args.Return(args.module && ModuleNow(args).balancesItself ? ModuleNow(args).lamp : 0); }},
    {VX_AUTO_GET_WHITE_BALANCE_OFFSETS_DEFAULT, GetDefaultOffsets},
    {VX_AUTO_GET_WHITE_BALANCE_OFFSETS_MIN,     GetOffsetLimits<&sensor::Scale::min>},
    {VX_AUTO_GET_WHITE_BALANCE_OFFSETS_MAX,     GetOffsetLimits<&sensor::Scale::max>},

    {VX_AUTO_SET_EXPOSURE_METERING,              SetMetering<0>},
    {VX_AUTO_SET_GAIN_METERING,                  SetMetering<1>},
    {VX_AUTO_GET_EXPOSURE_METERING,              [](Args args) { args.Return(ModuleNow(args).metering[0]); }},
    {VX_AUTO_GET_GAIN_METERING,                  [](Args args) { args.Return(ModuleNow(args).metering[1]); }},
    {VX_AUTO_SET_BACKLIGHT_COMPENSATION,         [](Args args) { Set(args, &Module::backlight, std::abs(RequireBacklight(args).first.Number()) > 0.9); }},
    {VX_AUTO_GET_BACKLIGHT_COMPENSATION,         [](Args args) { RequireBacklight(args).Return(ModuleNow(args).backlight); }},
    {VX_AUTO_GET_BACKLIGHT_COMPENSATION_RANGE,   [](Args args) { RequireBacklight(args).ReturnRange(0, 1); }},
    {VX_AUTO_GET_BACKLIGHT_COMPENSATION_STEP,    [](Args args) { RequireBacklight(args).Return(1); }},
    {VX_AUTO_GET_BACKLIGHT_COMPENSATION_DEFAULT, [](Args args) { RequireBacklight(args).Return(0); }},

    {VX_AUTO_GET_EXPOSURE_METERING_DEFAULT,     [](Args args) { args.Return(Standard(args).metering[0]); }},
    {VX_AUTO_GET_GAIN_METERING_DEFAULT,         [](Args args) { args.Return(Standard(args).metering[1]); }},
    {VX_AUTO_SET_EXPOSURE_COMPENSATION,         [](Args args) { Set(args, &Module::compensation, RequireCompensation(args).first.Number()); }},
    {VX_AUTO_GET_EXPOSURE_COMPENSATION,         [](Args args) { RequireCompensation(args).Return(ModuleNow(args).compensation); }},
    {VX_AUTO_GET_EXPOSURE_COMPENSATION_RANGE,   [](Args args) { RequireCompensation(args).ReturnRange(-Module::maxCompensation, Module::maxCompensation); }},
    {VX_AUTO_GET_EXPOSURE_COMPENSATION_STEP,    [](Args args) { RequireCompensation(args).Return(1 / 3.0); }},
    {VX_AUTO_GET_EXPOSURE_COMPENSATION_DEFAULT, [](Args args) { RequireCompensation(args).Return(0); }},
    {VX_AUTO_SET_FACE_METERING,                 SetFaceMetering},
    {VX_AUTO_GET_FACE_METERING,                 [](Args args) { RequireFaces(args).Return(ModuleNow(args).faces.leadsExposure); }},
    {VX_AUTO_SET_SENSOR_MODE,                   [](Args args) { Set(args, &Module::automaticMode, RequireModes(args).first.Unsigned()); }},
    {VX_AUTO_GET_SENSOR_MODE,                   [](Args args) { RequireModes(args).Return(ModuleNow(args).automaticMode); }},
    {VX_AUTO_GET_SENSOR_MODE_DEFAULT,           [](Args args) { RequireModes(args).Return(Standard(args).automaticMode); }},
};
// clang-format on

} // namespace

int vx_SetAutoParameter(uint32_t handle, int32_t code, double *value1, double *value2)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        // The cast makes the code comparable with the unsigned numbers of the table. The search is
        // linear and the first match wins.
        const auto row = std::ranges::find(codes, static_cast<uint32_t>(code), &Code::number);
        // An unknown code fails before any state of the camera is gathered.
        Require(row != std::end(codes));
        // The pointers are passed on unchecked, because which of them may be null depends on the
        // code.
        row->run({camera, {value1}, {value2}});
    });
}

int vx_GetAutoInfo(uint32_t handle, VxAutoInfo *info)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        CheckPointer(info);
        const autocontrol::AutoControl &automatics = camera.automatics;
        // Starts with zeros, so whatever the branches below don't fill reads as 0. The caller's
        // struct is written only at the end, and a failure on the way leaves it as it was.
        VxAutoInfo all{};
        all.supported = automatics.Supported() | automatics.SupportedBySensor();
        if (automatics.RunningInSensor()) {
            Automatics &own = *camera.Sensor().GetAutomatics();
            // A sensor that can't report its brightness leaves both fields at 0. Otherwise the
            // error is measured minus reference: 120 against 128 gives -8.
            if (Attempt([&] { all.brightness = own.Brightness(); }))
                all.brightness_error = all.brightness - static_cast<int>(own.Get(Own::Reference));
        } else {
            const auto &status = automatics.GetBrightness();
            all.brightness = status.measured;
            all.brightness_error = status.error;
            // Names the one regulator that the status points to, not all the supported ones.
            all.brightness_regulator = status.byExposure ? VX_AUTO_SUPPORTS_EXPOSURE : VX_AUTO_SUPPORTS_GAIN;
            all.brightness_state = static_cast<uint32_t>(status.state);
        }
        // The channels keep their order, so next_color below can be read as an index into colors.
        for (size_t i = 0; const auto &channel : automatics.GetWhiteBalance().GetChannels())
            all.colors[i++] = {channel.measured, channel.error, static_cast<uint32_t>(channel.state)};
        all.next_color = automatics.GetWhiteBalance().GetActiveChannel();
        // A camera behind the SDK reports one mode of white balance in the sensor, but can't switch it on.
        all.module_modes[3] = camera.capture.Facts().IsBehindSdk();
        if (const sensor::Module *module = camera.Sensor().GetModule()) {
            const sensor::ModuleRow &offers = module->offers;
            // Overwrites all four entries, including the one set just above, so with a module the
            // number of lamps takes its place. This copy must therefore come second.
            std::ranges::copy(
                std::array{offers.meterings[0], offers.meterings[1], offers.automaticModes, offers.lamps},
                all.module_modes);
        }
        *info = all;
    });
}

int vx_AutoOffsetAdjustment(uint32_t handle)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        CSensorBase &sensor = camera.Sensor();
        // Checked before the capture is stopped, so an unsupported model keeps running.
        Require(sensor.Chip().GetModel().adjustsOffset);
        camera.capture.StopCapture();
        // Writes back the present level and changes at most the mode: automatic is switched on
        // where the model can switch it, and otherwise stays as it is.
        sensor.SetBlackLevel(sensor.Chip().GetModel().blackLevelKinds.switches ||
                                 sensor.IsAutomaticBlackLevel(),
                             sensor.GetBlackLevel());
    });
}
