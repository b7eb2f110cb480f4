// The automatics, the library's and the sensor's own: vx_SetAutoParameter, and how they stand.
#include "api/automatics.h"
#include <algorithm>
#include <cmath>

namespace api {

void SwitchAutoExposure(CDevice &camera, bool on)
{
    Require(!camera.capture.ExposureFollowsInput(), error::synchronousTrigger);
    if (!IsWatched(camera)) camera.automatics.SwitchExposure(on);
}

void CheckWhiteBalance(CDevice &camera)
{
    const CSensorBase &sensor = camera.Sensor();
    const bool shownGrey = camera.display.GetMode() & (VX_DISPLAY_GRAY | VX_DISPLAY_RAW);
    Require(autocontrol::HasColors(camera.capture.GetColorMode()) && !shownGrey,
            error::whiteBalanceColorMode);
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
    double *at;

    explicit operator bool() const { return at; }
    double Number() const
    {
        Require(at && !std::isnan(*at));
        return *at;
    }
    int Whole(int min = INT32_MIN, int max = INT32_MAX) const
    {
        return static_cast<int>(std::clamp<double>(Number(), min, max));
    }
    uint32_t Unsigned() const { return static_cast<uint32_t>(Whole()); } // below 0: above all limits
    bool IsOn() const { return Number() > 0; }
    void Return(double value) const
    {
        CheckPointer(at);
        *at = value;
    }
};

struct Request {
    CDevice &camera;
    Argument first, second;
    autocontrol::AutoControl &automatics = camera.automatics;
    const Settings &now = automatics.GetSettings();
    CSensorBase &sensor = camera.Sensor();
    const bool triggered = sensor.Chip().Current().triggered;
    const bool watched = IsWatched(camera);
    const bool inSensor = automatics.RunningInSensor(); // the sensor's own automatics run, and answer
    sensor::Module *const module = sensor.GetModule();  // balances white itself; null: there is none

    void Return(double value) const { first.Return(value); }
    void Return(Own own, double ours) const { Return(inSensor ? sensor.GetAutomatics()->Get(own) : ours); }
    void ReturnRange(double min, double max) const
    {
        CheckPointer(second.at);
        first.Return(min), second.Return(max);
    }
    void ReturnEither(double one, double other) const
    {
        if (first) first.Return(one);
        if (second) second.Return(other);
    }
};
using R = const Request &;

// ---- Brightness. The sensor's own automatics get the settings, too.

constexpr uint32_t ownGain = VX_AUTO_SENSOR_SUPPORTS_GAIN | VX_AUTO_SENSOR_SUPPORTS_EXPOSURE_AND_GAIN;
constexpr uint32_t ownExposure = VX_AUTO_SENSOR_SUPPORTS_EXPOSURE | VX_AUTO_SENSOR_SUPPORTS_EXPOSURE_AND_GAIN;

// What the library's automatics regulate by, or the sensor's own, or both, and the functions that need it.
struct Limit {
    Own own;
    uint32_t bySensor, byLibrary;

    bool IsInSensor(R r) const
    {
        return r.automatics.SupportedBySensor() & bySensor &&
               CodeOf([&] { r.sensor.GetAutomatics()->Get(own); }) == error::none;
    }
    void Pass(R r, double value) const
    {
        if (IsInSensor(r)) r.sensor.GetAutomatics()->Set(own, value);
    }
};
constexpr uint32_t anyLight = VX_AUTO_SUPPORTS_EXPOSURE | VX_AUTO_SUPPORTS_GAIN;
constexpr Limit reference{Own::Reference, VX_AUTO_SENSOR_SUPPORTS_REFERENCE, anyLight},
    speed{Own::Speed, VX_AUTO_SENSOR_SUPPORTS_SPEED, anyLight},
    highestGain{Own::HighestGain, ownGain, VX_AUTO_SUPPORTS_GAIN},
    longestExposure{Own::LongestExposure, ownExposure, VX_AUTO_SUPPORTS_EXPOSURE};

// While the sensor's own automatics run, the library's don't count.
R With(const Limit &limit, R r)
{
    const bool byLibrary = !r.inSensor && r.automatics.Supported() & limit.byLibrary;
    Require(byLibrary || limit.IsInSensor(r) || r.watched, error::notSupported);
    return r;
}

template <class Value> void Set(R r, Value Light::*member, std::type_identity_t<Value> value)
{
    r.automatics.Edit([=](Settings &next) { next.brightness.*member = value; });
}

void SetReference(R r)
{
    const int level = With(reference, r).first.Whole(0, maxReference);
    CodeOf([&] { reference.Pass(r, level); }); // sensor may refuse
    Set(r, &Light::reference, level);
}

void GetDefaultReference(R r)
{
    With(reference, r)
        .Return(r.inSensor ? r.sensor.DefaultSettings().automatics.reference : Light().reference);
}

void SetHighestGain(R r)
{
    const int gain = With(highestGain, r).first.Whole(0, maxGain);
    CodeOf([&] { highestGain.Pass(r, gain); }); // sensor may refuse
    Set(r, &Light::highestGain, gain);
}

void SetLongestExposure(R r)
{
    const double requested = With(longestExposure, r).first.Number();
    const sensor::Range range = r.sensor.Chip().Exposures();
    Require(!r.now.brightness.exposure, error::unspecified);
    longestExposure.Pass(r, std::clamp(requested, 0.0, 1e9));
    Set(r, &Light::longestExposure, requested == 0 ? 0 : std::clamp(requested, range.min, range.max));
}

void GetLongestExposure(R r)
{
    With(longestExposure, r)
        .Return(Own::LongestExposure, r.now.brightness.Longest(r.sensor.Chip().Exposures()));
}

uint32_t SpeedOf(R r)
{
    Require(r.first.Unsigned() <= maxSpeed, error::unspecified);
    return r.first.Unsigned();
}

void SetSpeed(R r)
{
    speed.Pass(With(speed, r), SpeedOf(r));
    Set(r, &Light::speed, SpeedOf(r));
}

uint32_t HysteresisOf(R r) { return std::min(r.first.Unsigned(), maxHysteresis); }

// For settings that the sensor's own automatics don't have.
R OfLibrary(R r)
{
    Require(!r.inSensor, error::notSupported);
    return r;
}

uint32_t SkipOf(R r) { return static_cast<uint32_t>(r.first.Whole(0)); }

void SetSkip(R r)
{
    if (r.inSensor) return r.sensor.GetAutomatics()->Set(Own::Interval, SkipOf(r));
    r.automatics.Edit([&](Settings &next) { next.brightnessSkip[r.triggered] = SkipOf(r); });
}

void GetSkipRange(R r)
{
    if (!r.inSensor) return r.ReturnRange(0, maxSkip);
    r.sensor.GetAutomatics()->Get(Own::Interval); // fails for a sensor without an interval
    r.ReturnRange(Automatics::minInterval, Automatics::maxInterval);
}

template <Automatics::Function function> void SwitchInSensor(R r)
{
    r.automatics.SwitchInSensor(function, r.first.IsOn());
}
template <uint32_t functions> void RunsInSensor(R r)
{
    r.Return((r.automatics.RunningInSensor() & functions) != 0);
}

// ---- White balance

template <class Value> void Set(R r, Value Balance::*member, std::type_identity_t<Value> value)
{
    r.automatics.Edit([=](Settings &next) { next.balance.*member = value; });
}

const sensor::ModuleRow &OffersOf(R r)
{
    Require(r.module, error::notSupported);
    return r.module->offers;
}

// A module that knows several lamps takes offsets to the balance of each, and refuses those beyond its scale.
// Others take the balance itself, and only while they don't find it by themselves.
void SetModuleBalance(R r)
{
    const sensor::ModuleRow &offers = OffersOf(r);
    r.sensor.EditModule([&](sensor::ModuleSettings &next) {
        const bool offsets = offers.lamps > 1;
        Require(offsets || !next.balancesItself, error::accessDenied);
        for (size_t color = 0; const Argument &value : {r.first, r.second}) {
            if (value)
                next.balance[color] = offsets
                                          ? value.Whole()
                                          : value.Whole(offers.balance[color].min, offers.balance[color].max);
            color++;
        }
    });
}

void GetOffsets(R r)
{
    if (!r.module) return r.ReturnEither(r.now.balance.offsetRed, r.now.balance.offsetBlue);
    const auto [red, blue] = r.module->ReachedBalance();
    r.ReturnEither(std::round(red), std::round(blue));
}

template <int sensor::Scale::*end> void GetOffsetLimits(R r)
{
    r.ReturnEither(OffersOf(r).balance[0].*end, OffersOf(r).balance[1].*end);
}

void GetDefaultOffsets(R r)
{
    r.ReturnEither(OffersOf(r).standard.balance[0], OffersOf(r).standard.balance[1]);
}

// Switched off, the module keeps the balance that it has reached.
void SwitchModuleBalance(R r)
{
    Require(r.module, error::notSupported);
    Require(r.first.Unsigned() <= 1 || r.module->offers.lamps > 1);
    r.sensor.EditModule([&](sensor::ModuleSettings &next) {
        if (!r.first.Unsigned()) next.balance = r.module->ReachedBalance();
        next.balancesItself = r.first.Unsigned();
        next.lamp = std::max(r.first.Unsigned(), 1U);
    });
}

void SetOffsets(R r)
{
    if (r.module) return SetModuleBalance(r);
    r.automatics.Edit([&](Settings &next) {
        if (r.first) next.balance.offsetRed = r.first.Whole(-maxOffset, maxOffset);
        if (r.second) next.balance.offsetBlue = r.second.Whole(-maxOffset, maxOffset);
    });
}

void SetGainRange(R r)
{
    r.automatics.ChangeWhiteBalance([&](Settings &next) {
        Balance &balance = next.balance;
        if (r.second) balance.gainMax = r.second.Whole(r.first ? 0 : balance.gainMin, maxGain);
        if (r.first) balance.gainMin = r.first.Whole(0, balance.gainMax);
    });
}

void SetBalanceSkip(R r)
{
    r.automatics.Edit([&](Settings &next) { next.balanceSkip[r.triggered] = SkipOf(r); });
}

void SwitchWhiteBalance(R r)
{
    Require(r.automatics.Supported() & VX_AUTO_SUPPORTS_WHITE_BALANCE, error::notSupported);
    const double requested = r.first.Number();
    if (requested > 0) CheckWhiteBalance(r.camera);
    const bool on = requested == double{VX_WHITE_BALANCE_BY_GAINS} ||
                    requested == double{VX_WHITE_BALANCE_BY_TEMPERATURE};
    const auto type = on ? static_cast<CAutoWBCtrl::Type>(r.first.Whole()) : r.now.balance.type;
    if (on && r.now.balances && type == r.now.balance.type) return;
    r.automatics.ChangeWhiteBalance([=](Settings &next) {
        next.balances = on;
        next.balance.type = type;
        if (on && type == CAutoWBCtrl::byTemperature) next.temperature.rgbModel = VX_RGB_SRGB_D50;
    });
}

// ---- How a camera module judges the light

const sensor::ModuleSettings &ModuleNow(R r) { return r.sensor.Chip().Current().module; }

template <size_t which> void SetMetering(R r)
{
    Require(OffersOf(r).takesMetering, error::notSupported);
    r.sensor.EditModule(
        [&](sensor::ModuleSettings &next) { next.metering[which] = next.lastMetering = r.first.Unsigned(); });
}

const sensor::ModuleSettings &Standard(R r)
{
    static const sensor::ModuleSettings none;
    return r.module ? r.module->offers.standard : none;
}

R With(uint32_t function, R r)
{
    Require(r.automatics.SupportedBySensor() & function, error::notSupportedByCamera);
    return r;
}
R WithBacklight(R r) { return With(VX_AUTO_SENSOR_SUPPORTS_BACKLIGHT_COMPENSATION, r); }
R WithCompensation(R r) { return With(VX_AUTO_SENSOR_SUPPORTS_EXPOSURE_COMPENSATION, r); }
R WithFaces(R r) { return With(VX_AUTO_SENSOR_SUPPORTS_FACE_METERING, r); }
R WithModes(R r)
{
    Require(r.module && r.module->offers.automaticModes, error::notSupportedByCamera);
    return r;
}

using Module = sensor::ModuleSettings;
template <class Value> void Set(R r, Value Module::*member, std::type_identity_t<Value> value)
{
    r.sensor.EditModule([=](Module &next) { next.*member = value; });
}

void SetFaceMetering(R r)
{
    const bool on = WithFaces(r).first.Number() != 0;
    r.sensor.EditModule([=](Module &next) { next.faces.leadsExposure = on; });
}

// ---- The table

struct Code {
    uint32_t number;
    void (*run)(R);
};

// clang-format off
constexpr Code codes[] = {
    {VX_AUTO_SET_GAIN,              [](R r) { if (!r.watched) r.automatics.SwitchGain(r.first.IsOn()); }},
    {VX_AUTO_GET_GAIN,              [](R r) { r.Return(r.now.brightness.gain); }},
    {VX_AUTO_SET_EXPOSURE,          [](R r) { SwitchAutoExposure(r.camera, r.first.IsOn()); }},
    {VX_AUTO_GET_EXPOSURE,          [](R r) { r.Return(r.now.brightness.exposure); }},
    {VX_AUTO_SET_FRAME_RATE,        [](R r) { if (!r.watched) r.automatics.SwitchFrameRate(r.first.IsOn()); }},
    {VX_AUTO_GET_FRAME_RATE,        [](R r) { r.Return(r.now.brightness.frameRate); }},
    {VX_AUTO_SET_REFERENCE,         SetReference},
    {VX_AUTO_GET_REFERENCE,         [](R r) { With(reference, r).Return(Own::Reference, r.now.brightness.reference); }},
    {VX_AUTO_GET_REFERENCE_DEFAULT, GetDefaultReference},
    {VX_AUTO_SET_HIGHEST_GAIN,      SetHighestGain},
    {VX_AUTO_GET_HIGHEST_GAIN,      [](R r) { With(highestGain, r).Return(Own::HighestGain, r.now.brightness.highestGain); }},
    {VX_AUTO_SET_LONGEST_EXPOSURE,  SetLongestExposure},
    {VX_AUTO_GET_LONGEST_EXPOSURE,  GetLongestExposure},
    {VX_AUTO_SET_SPEED,             SetSpeed},
    {VX_AUTO_GET_SPEED,             [](R r) { With(speed, r).Return(Own::Speed, r.now.brightness.speed); }},
    {VX_AUTO_SET_ONCE,              [](R r) { Set(r, &Light::once, r.first.IsOn()); }},
    {VX_AUTO_GET_ONCE,              [](R r) { r.Return(r.now.brightness.once); }},
    {VX_AUTO_SET_HYSTERESIS,        [](R r) { Set(r, &Light::hysteresis, HysteresisOf(OfLibrary(r))); }},
    {VX_AUTO_GET_HYSTERESIS,        [](R r) { OfLibrary(r).Return(r.now.brightness.hysteresis); }},
    {VX_AUTO_GET_HYSTERESIS_RANGE,  [](R r) { OfLibrary(r).ReturnRange(0, maxHysteresis); }},
    {VX_AUTO_SET_SKIP,              SetSkip},
    {VX_AUTO_GET_SKIP,              [](R r) { r.Return(Own::Interval, r.now.brightnessSkip[r.triggered]); }},
    {VX_AUTO_GET_SKIP_RANGE,        GetSkipRange},

    {VX_AUTO_SET_WHITE_BALANCE,                  SwitchWhiteBalance},
    {VX_AUTO_GET_WHITE_BALANCE,                  [](R r) { r.Return(r.now.balances); }},
    {VX_AUTO_SET_WHITE_BALANCE_OFFSETS,          SetOffsets},
    {VX_AUTO_GET_WHITE_BALANCE_OFFSETS,          GetOffsets},
    {VX_AUTO_SET_WHITE_BALANCE_GAINS,            SetGainRange},
    {VX_AUTO_GET_WHITE_BALANCE_GAINS,            [](R r) { r.ReturnEither(r.now.balance.gainMin, r.now.balance.gainMax); }},
    {VX_AUTO_SET_WHITE_BALANCE_SPEED,            [](R r) { Set(r, &Balance::speed, SpeedOf(r)); }},
    {VX_AUTO_GET_WHITE_BALANCE_SPEED,            [](R r) { r.Return(r.now.balance.speed); }},
    {VX_AUTO_SET_WHITE_BALANCE_ONCE,             [](R r) { Set(r, &Balance::once, r.first.IsOn()); }},
    {VX_AUTO_GET_WHITE_BALANCE_ONCE,             [](R r) { r.Return(r.now.balance.once); }},
    {VX_AUTO_SET_WHITE_BALANCE_HYSTERESIS,       [](R r) { Set(r, &Balance::hysteresis, HysteresisOf(r)); }},
    {VX_AUTO_GET_WHITE_BALANCE_HYSTERESIS,       [](R r) { r.Return(r.now.balance.hysteresis); }},
    {VX_AUTO_GET_WHITE_BALANCE_HYSTERESIS_RANGE, [](R r) { r.ReturnRange(0, maxHysteresis); }},
    {VX_AUTO_SET_WHITE_BALANCE_SKIP,             SetBalanceSkip},
    {VX_AUTO_GET_WHITE_BALANCE_SKIP,             [](R r) { r.Return(r.now.balanceSkip[r.triggered]); }},
    {VX_AUTO_GET_WHITE_BALANCE_SKIP_RANGE,       [](R r) { r.ReturnRange(0, maxSkip); }},

    {VX_AUTO_SET_SENSOR_GAIN,              SwitchInSensor<Automatics::autoGain>},
    {VX_AUTO_GET_SENSOR_GAIN,              RunsInSensor<ownGain>},
    {VX_AUTO_SET_SENSOR_EXPOSURE,          SwitchInSensor<Automatics::autoExposure>},
    {VX_AUTO_GET_SENSOR_EXPOSURE,          RunsInSensor<ownExposure>},
    {VX_AUTO_SET_SENSOR_EXPOSURE_AND_GAIN, SwitchInSensor<Automatics::autoBoth>},
    {VX_AUTO_GET_SENSOR_EXPOSURE_AND_GAIN, RunsInSensor<Automatics::autoBoth>},
    {VX_AUTO_SET_SENSOR_FRAME_RATE,        SwitchInSensor<Automatics::autoFrameRate>},
    {VX_AUTO_GET_SENSOR_FRAME_RATE,        RunsInSensor<Automatics::autoFrameRate>},

    {VX_AUTO_SET_SENSOR_WHITE_BALANCE,          SwitchModuleBalance},
    {VX_AUTO_GET_SENSOR_WHITE_BALANCE,          [](R r) { r.Return(r.module && ModuleNow(r).balancesItself ? ModuleNow(r).lamp : 0); }},
    {VX_AUTO_GET_WHITE_BALANCE_OFFSETS_DEFAULT, GetDefaultOffsets},
    {VX_AUTO_GET_WHITE_BALANCE_OFFSETS_MIN,     GetOffsetLimits<&sensor::Scale::min>},
    {VX_AUTO_GET_WHITE_BALANCE_OFFSETS_MAX,     GetOffsetLimits<&sensor::Scale::max>},

    {VX_AUTO_SET_EXPOSURE_METERING,              SetMetering<0>},
    {VX_AUTO_SET_GAIN_METERING,                  SetMetering<1>},
    {VX_AUTO_GET_EXPOSURE_METERING,              [](R r) { r.Return(ModuleNow(r).metering[0]); }},
    {VX_AUTO_GET_GAIN_METERING,                  [](R r) { r.Return(ModuleNow(r).metering[1]); }},
    {VX_AUTO_SET_BACKLIGHT_COMPENSATION,         [](R r) { Set(r, &Module::backlight, std::abs(WithBacklight(r).first.Number()) > 0.9); }},
    {VX_AUTO_GET_BACKLIGHT_COMPENSATION,         [](R r) { WithBacklight(r).Return(ModuleNow(r).backlight); }},
    {VX_AUTO_GET_BACKLIGHT_COMPENSATION_RANGE,   [](R r) { WithBacklight(r).ReturnRange(0, 1); }},
    {VX_AUTO_GET_BACKLIGHT_COMPENSATION_STEP,    [](R r) { WithBacklight(r).Return(1); }},
    {VX_AUTO_GET_BACKLIGHT_COMPENSATION_DEFAULT, [](R r) { WithBacklight(r).Return(0); }},

    {VX_AUTO_GET_EXPOSURE_METERING_DEFAULT,     [](R r) { r.Return(Standard(r).metering[0]); }},
    {VX_AUTO_GET_GAIN_METERING_DEFAULT,         [](R r) { r.Return(Standard(r).metering[1]); }},
    {VX_AUTO_SET_EXPOSURE_COMPENSATION,         [](R r) { Set(r, &Module::compensation, WithCompensation(r).first.Number()); }},
    {VX_AUTO_GET_EXPOSURE_COMPENSATION,         [](R r) { WithCompensation(r).Return(ModuleNow(r).compensation); }},
    {VX_AUTO_GET_EXPOSURE_COMPENSATION_RANGE,   [](R r) { WithCompensation(r).ReturnRange(-Module::maxCompensation, Module::maxCompensation); }},
    {VX_AUTO_GET_EXPOSURE_COMPENSATION_STEP,    [](R r) { WithCompensation(r).Return(1 / 3.0); }},
    {VX_AUTO_GET_EXPOSURE_COMPENSATION_DEFAULT, [](R r) { WithCompensation(r).Return(0); }},
    {VX_AUTO_SET_FACE_METERING,                 SetFaceMetering},
    {VX_AUTO_GET_FACE_METERING,                 [](R r) { WithFaces(r).Return(ModuleNow(r).faces.leadsExposure); }},
    {VX_AUTO_SET_SENSOR_MODE,                   [](R r) { Set(r, &Module::automaticMode, WithModes(r).first.Unsigned()); }},
    {VX_AUTO_GET_SENSOR_MODE,                   [](R r) { WithModes(r).Return(ModuleNow(r).automaticMode); }},
    {VX_AUTO_GET_SENSOR_MODE_DEFAULT,           [](R r) { WithModes(r).Return(Standard(r).automaticMode); }},
};
// clang-format on

} // namespace

int vx_SetAutoParameter(uint32_t handle, int32_t code, double *value1, double *value2)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        const auto row = std::ranges::find(codes, static_cast<uint32_t>(code), &Code::number);
        Require(row != std::end(codes));
        row->run({camera, {value1}, {value2}});
    });
}

int vx_GetAutoInfo(uint32_t handle, VxAutoInfo *info)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        CheckPointer(info);
        const autocontrol::AutoControl &automatics = camera.automatics;
        VxAutoInfo all{};
        all.supported = automatics.Supported() | automatics.SupportedBySensor();
        if (automatics.RunningInSensor()) {
            Automatics &own = *camera.Sensor().GetAutomatics();
            if (CodeOf([&] { all.brightness = own.Brightness(); }) == error::none)
                all.brightness_error = all.brightness - static_cast<int>(own.Get(Own::Reference));
        } else {
            const auto &status = automatics.GetBrightness();
            all.brightness = status.measured;
            all.brightness_error = status.error;
            all.brightness_regulator = status.byExposure ? VX_AUTO_SUPPORTS_EXPOSURE : VX_AUTO_SUPPORTS_GAIN;
            all.brightness_state = static_cast<uint32_t>(status.state);
        }
        for (size_t i = 0; const auto &channel : automatics.GetWhiteBalance().GetChannels())
            all.colors[i++] = {channel.measured, channel.error, static_cast<uint32_t>(channel.state)};
        all.next_color = automatics.GetWhiteBalance().GetActiveChannel();
        // A camera behind the SDK reports one mode of white balance in the sensor, but can't switch it on.
        all.module_modes[3] = camera.capture.Facts().IsBehindSdk();
        if (const sensor::Module *module = camera.Sensor().GetModule()) {
            const sensor::ModuleRow &offers = module->offers;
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
        Require(sensor.Chip().GetModel().adjustsOffset);
        camera.capture.StopCapture();
        sensor.SetBlackLevel(sensor.Chip().GetModel().blackLevelKinds.switches ||
                                 sensor.IsAutomaticBlackLevel(),
                             sensor.GetBlackLevel());
    });
}
