// Only the camera knows what becomes of a setting. So the sensor writes the settings that have changed, and
// reads back what the camera has made of them.
#include "device/sensor/talvo/talvo.h"
#include "devicedriver/talvo/ipl.h"
#include "formats/sdkformats.h"
#include <cmath>

namespace sensor {
namespace {

constexpr int Gains::*channels[] = {&Gains::master, &Gains::red, &Gains::green, &Gains::blue};
constexpr double thousand = 1000; // the camera counts finer than applications do

struct Timer {
    std::optional<Flash> flash;
    bool operator==(const Timer &) const = default;
};

// Whether a feature has this value. Also true if the camera lacks the feature.
bool IsIn(const talvo::Features &camera, const char *name, const char *mode)
{
    return camera.Find<std::string>(name).value_or(mode) == mode;
}

double ReadExposure(const talvo::Features &camera)
{
    return camera.Find<double>(exposureName).value_or(0) / thousand;
}

int WholeOf(const talvo::Features &camera, const char *name)
{
    return static_cast<int>(std::clamp<int64_t>(camera.Find<int64_t>(name).value_or(0), 0, UINT16_MAX));
}

// Some cameras have a single factor for both directions. There the last that is written counts, so the
// greater one comes last. Such a camera may let only one direction be written; the other is left alone where
// nothing is to be reduced.
void WriteMode(talvo::Features &camera, FactorNames names, ModeWord mode)
{
    if (mode == ReadMode(camera, names)) return;
    const auto paused = camera.Pause(); // while frames come, nothing can be written
    struct Direction {
        const char *name;
        int factor;
    };
    Direction lesser{names.x, mode.FactorX()}, greater{names.y, mode.FactorY()};
    if (lesser.factor > greater.factor || (lesser.factor == greater.factor && !camera.CanWrite(lesser.name)))
        std::swap(lesser, greater);
    if (lesser.factor > 1 || camera.CanWrite(lesser.name)) camera.Set(lesser.name, lesser.factor);
    if (camera.Has(greater.name)) camera.Set(greater.name, greater.factor);
}

// The same part of the sensor with other factors.
void Rescale(Setup &settings, Size from, Size to)
{
    View &view = settings.requested.view;
    if (view.image != settings.area) {
        settings.area = Rescaled(settings.area, from, to);
        return;
    }
    const Rect chosen =
        RectOf(int(view.left), int(view.top), int(view.width), int(view.height)); // in pixels of the sensor
    view.image = settings.area = Rescaled(chosen, {1, 1}, to);
}

// False: the present limits didn't allow the rate, and the camera has got the nearest one.
bool WriteRate(talvo::Features &camera, double rate)
{
    if (rate == camera.Find<double>(rateName).value_or(1)) return true;
    const auto rates = camera.Limits(rateName);
    camera.Set(rateName, std::clamp(rate, rates.min, rates.max));
    return rate >= rates.min && rate <= rates.max;
}

void WriteMin(talvo::Features &camera, std::initializer_list<const char *> names)
{
    for (const char *name : names) camera.Set(name, camera.Limits<int64_t>(name).min);
}

class TalvoSensor final : public Programmed<Timer> {
public:
    TalvoSensor(std::unique_ptr<TalvoDescription> reported, Board &board);

    Reductions SupportedReductions() const override { return own->reductions; }
    AoiLimits Limits() const override;
    Rect Align(const Rect &area) const override;
    uint32_t Mirrors() const override { return own->mirrors ? VX_MIRROR_LEFT_RIGHT | VX_MIRROR_UP_DOWN : 0; }

    Clocks PixelClocks() const override { return {clockMHz, clockMHz, clockMHz}; }
    Range FrameTimes() const override;
    double DefaultFrameRate() const override { return firstRate; }
    Range Exposures() const override;
    double Exposure() override { return manualExposure ? state.exposure : ReadExposure(*Camera()); }
    bool TakesTriggerDelay() const override { return board.Facts().signals->triggerDelay; }
    std::optional<FlashRanges> OwnFlashRanges() const override;
    void SetOwnFlash(const Flash &flash) override;

    bool HasMasterGain() const override { return own->gains[0].has_value(); }
    Amplification AmplificationAt(int gain) const override;
    void WriteCurve(std::span<const uint16_t> values) override;
    void OnColorMode() override;

private:
    // Asks for the features each time, as a camera that was unplugged comes back with new ones.
    std::shared_ptr<talvo::Features> Camera() const
    {
        auto features = board.Driver().GetFeatures();
        Require(features != nullptr, error::driverNotLoaded);
        return features;
    }
    double RateStep() const;

    void Derive() override;
    void ReadBack() override;
    void PowerUp() override;
    void Write(Frames frames) override;
    void Rewrite() override;

    void Read(Setup &to) const;
    uint8_t ReadBlackLevel(const talvo::Features &camera) const;
    void WritePixelFormat(talvo::Features &camera);
    void WritePicture(talvo::Features &camera, const Setup &was);
    void WriteModes(talvo::Features &camera);
    void WriteTime(talvo::Features &camera, bool newExposure);
    void WriteSignal(talvo::Features &camera, const Setup &was);
    void WriteBlackLevel(talvo::Features &camera);

    const std::unique_ptr<TalvoDescription> own;
    TalvoAreas areas{*Camera()};
    bool manualExposure = true; // the exposure is set here, not found by the camera itself
    uint32_t clockMHz = 0;
    double firstRate = 1;
    std::optional<decltype(state)> held; // the settings that the camera has; nothing: it has to be asked
};

// The defaults are what the camera had when it was opened.
TalvoSensor::TalvoSensor(std::unique_ptr<TalvoDescription> reported, Board &board)
    : Programmed(reported->model, talvoSensorId, board), own(std::move(reported))
{
    const double hertz = Camera()->Find<double>("DeviceClockFrequency").value_or(0);
    clockMHz = hertz > 0 && hertz < 1e12 ? static_cast<uint32_t>(hertz / 1e6) : 0;
    Setup first;
    Read(first);
    firstRate = first.frameRate;
    own->model.exposure = first.exposure;
    own->model.standardGains = first.gains;
    own->model.automaticBlackLevel = first.automaticBlackLevel;
    own->model.blackLevel = first.blackLevel;
    const auto &[master, red, green, blue] = first.gains;
    for (auto &record : own->colors.records) std::ranges::copy(std::array{red, green, blue}, record.gains);
}

// ---- Questions

// The camera only reports the limits for its present binning and subsampling. For others they are estimated
// here, and corrected once these modes are written.
AoiLimits TalvoSensor::Limits() const
{
    const Size factors = onChip.Factors();
    AoiLimits limits = areas.limits;
    if (factors == areas.factors) return limits;
    for (const auto way : {&Size::width, &Size::height})
        limits.max.*way = RoundDown(model.size.*way / factors.*way - limits.first.*way, limits.sizeStep.*way);
    return limits;
}

Rect TalvoSensor::Align(const Rect &area) const
{
    const auto [x, y] = areas.limits.first;
    return RectOf(x + RoundDown(area.left - x, areas.offsetStep.width),
                  y + RoundDown(area.top - y, areas.offsetStep.height), area.Width(), area.Height());
}

double TalvoSensor::RateStep() const
{
    const double step = Camera()->Limits(rateName).step;
    return step > 0 ? step : 0.01;
}

Range TalvoSensor::FrameTimes() const
{
    const auto rates = Camera()->Limits(rateName);
    return {1 / rates.max, 1 / rates.min, RateStep()};
}

Range TalvoSensor::Exposures() const
{
    if (!(model.automatics & VX_AUTO_SUPPORTS_EXPOSURE)) return {}; // the camera lacks it, or keeps its own
    const auto camera = Camera();
    const auto [min, max, step] = camera->Limits(exposureName);
    // Without a frame rate, frames take as long as their exposure needs.
    const double frame = camera->Has(rateName) ? thousand / (state.frameRate + RateStep()) : max / thousand;
    return {min / thousand, std::max(min / thousand, std::min(max / thousand, frame)),
            (step > 0 ? step : 1) / thousand};
}

std::optional<FlashRanges> TalvoSensor::OwnFlashRanges() const
{
    const auto camera = Camera();
    if (!camera->Has("TimerDelay") || !camera->Has("TimerDuration")) return {};
    const auto whole = [](double time) {
        return static_cast<int32_t>(std::clamp(time / thousand, 0.0, 2e9));
    };
    const auto delays = camera->Limits("TimerDelay"), durations = camera->Limits("TimerDuration");
    return {{{whole(delays.min), static_cast<uint32_t>(whole(durations.min))},
             {whole(delays.max), static_cast<uint32_t>(whole(durations.max))}}};
}

Amplification TalvoSensor::AmplificationAt(int gain) const
{
    const auto of = [&](const std::optional<TalvoDescription::Gain> &channel) -> uint32_t {
        return channel
                   ? static_cast<uint32_t>(std::clamp(channel->scale.ValueOf(gain) * 100 + 1e-6, 0.0, 1e9))
                   : 100;
    };
    const auto &[master, red, green, blue] = own->gains;
    return {of(master), of(red), of(green), of(blue)};
}

uint8_t TalvoSensor::ReadBlackLevel(const talvo::Features &camera) const
{
    return static_cast<uint8_t>(own->blackLevel->PartOf(camera.Get<double>("BlackLevel")));
}

void TalvoSensor::Read(Setup &to) const
{
    const auto features = Camera();
    talvo::Features &camera = *features;
    const auto hold = camera.Hold();
    to.area = RectOf(WholeOf(camera, "OffsetX"), WholeOf(camera, "OffsetY"), WholeOf(camera, "Width"),
                     WholeOf(camera, "Height"));
    to.binning = ReadMode(camera, binningNames);
    to.subsampling = ReadMode(camera, subsamplingNames);
    if (own->mirrors)
        to.mirror = (camera.Get<bool>("ReverseX") ? VX_MIRROR_LEFT_RIGHT : 0) |
                    (camera.Get<bool>("ReverseY") ? VX_MIRROR_UP_DOWN : 0);
    to.frameRate = camera.Find<double>(rateName).value_or(1);
    to.exposure = ReadExposure(camera);

    for (size_t i = 0; i < own->gains.size(); i++) {
        if (!own->gains[i]) continue;
        camera.Select("GainSelector", own->gains[i]->entry);
        to.gains.*channels[i] = own->gains[i]->scale.PartOf(camera.Get<double>("Gain"));
    }
    if (own->blackLevel) to.blackLevel = ReadBlackLevel(camera);
    to.automaticBlackLevel = model.blackLevelKinds.switches && !IsIn(camera, "BlackLevelAuto", "Off");
    const auto pattern = camera.Find<std::string>("TestPattern");
    to.test = {};
    for (const auto &[entry, image] : testPatterns)
        if (pattern == entry) to.test = {image};
}

// ---- Changes

void TalvoSensor::Derive()
{
    for (size_t i = 0; i < own->gains.size(); i++)
        if (!own->gains[i]) state.gains.*channels[i] = 0;
    if (!own->blackLevel) state.blackLevel = 0;
}

void TalvoSensor::ReadBack()
{
    held.reset();
    const auto camera = Camera();
    const auto paused = camera->Pause(); // just after a picture, features may still be locked
    own->FindDials(*camera);
    Read(state);
    areas = TalvoAreas(*camera);
    // ModesOf only guesses powers of two where the camera lists no factors. The present factors are possible
    // in any case.
    own->reductions.binning |= state.binning.bits;
    own->reductions.subsampling |= state.subsampling.bits;
    state.measuring = {};
    state.flash.reset();
}

void TalvoSensor::PowerUp()
{
    held.reset();
    const auto camera = Camera();
    WritePixelFormat(*camera);
}

// The depth of the samples may change what times are possible.
void TalvoSensor::OnColorMode()
{
    if (!IsPowered()) return;
    WritePixelFormat(*Camera());
    Reprogram([this] { held.reset(); }, Frames::KeepRunning);
}

void TalvoSensor::SetOwnFlash(const Flash &flash)
{
    const auto ranges = OwnFlashRanges();
    Require(!ranges || (flash.delay <= ranges->max.delay && flash.duration <= ranges->max.duration),
            error::unspecified);
    Adjust(state.flash, flash);
}

// Features pause the stream by themselves where that is necessary. Frames only have to stop for a change of
// the trigger, which comes with the capture configuration.
void TalvoSensor::Rewrite()
{
    held && held->triggered == state.triggered ? Write(Frames::Stop) : Programmed::Rewrite();
}

void TalvoSensor::Write(Frames)
{
    const auto features = Camera();
    talvo::Features &camera = *features;
    auto was = std::exchange(held, {}); // stays unknown if this fails
    const bool known = was.has_value();
    if (!known) Read(was.emplace());

    const auto hold = camera.Hold();
    WritePicture(camera, *was);
    if (!known || state.area != was->area || state.binning != was->binning ||
        state.subsampling != was->subsampling || state.frameRate != was->frameRate ||
        state.exposure != was->exposure)
        WriteTime(camera, known && state.exposure != was->exposure);
    WriteSignal(camera, *was);
    if (state.flash && state.flash != was->flash) {
        // A flash that follows the exposure has the times 0, which a camera's timer may refuse.
        camera.Try("TimerDelay", state.flash->delay * thousand);
        camera.Try("TimerDuration", state.flash->duration * thousand);
    }
    held = state;
}

void TalvoSensor::WritePixelFormat(talvo::Features &camera)
{
    // A camera corrects colours only where it makes them, and by the library's matrix. A user set may have
    // switched its own way on.
    const bool corrects = board.ConvertsInCamera() && board.Facts().Has(ability::colorMatrix);
    if (!corrects && camera.CanWrite("ColorCorrectionMode")) camera.Select("ColorCorrectionMode", "Off");
    auto name = formats::PixelFormatNameOf(board.PixelType(), IsColor());
    if (!camera.Offers("PixelFormat", name)) {
        name = formats::SubstituteFor(board.PixelType(), IsColor(), own->pixelFormats);
        Require(!name.empty() && talvo::ipl::IsUsable(), error::unspecified);
    }
    if (camera.Get<std::string>("PixelFormat") != name) camera.Select("PixelFormat", name);
}

// The limits of the size follow from offsets, binning and subsampling, and the limits of the offsets from the
// size. So the offsets go to their least value first.
void TalvoSensor::WritePicture(talvo::Features &camera, const Setup &was)
{
    const bool otherModes = state.binning != was.binning || state.subsampling != was.subsampling;
    const bool otherSize =
        otherModes || onChip.area.Width() != was.area.Width() || onChip.area.Height() != was.area.Height();
    if (otherSize) WriteMin(camera, {"OffsetX", "OffsetY"});
    if (otherModes) WriteModes(camera);
    if (otherSize) {
        camera.Set("Width", onChip.area.Width());
        camera.Set("Height", onChip.area.Height());
    }
    if (otherSize || onChip.area != was.area) {
        camera.Set("OffsetX", onChip.area.left);
        camera.Set("OffsetY", onChip.area.top);
    }
    if (own->mirrors && state.mirror != was.mirror) {
        camera.Set("ReverseX", (state.mirror & VX_MIRROR_LEFT_RIGHT) != 0);
        camera.Set("ReverseY", (state.mirror & VX_MIRROR_UP_DOWN) != 0);
    }
}

// The modes become what the camera makes of them, and the area follows.
void TalvoSensor::WriteModes(talvo::Features &camera)
{
    Require(IsIn(camera, "SequencerMode", "Off"), error::unspecified);
    Require(camera.Find<std::string>("SensorOperationMode") != "Linescan" ||
                (!onChip.binning.bits && onChip.subsampling.FactorY() == 1),
            error::unspecified);
    WriteMin(camera, {"Width", "Height"});
    if (!onChip.subsampling.bits) WriteMode(camera, subsamplingNames, {}); // as binning may exclude it
    WriteMode(camera, binningNames, onChip.binning);
    WriteMode(camera, subsamplingNames, onChip.subsampling);

    const Size requested = onChip.Factors();
    state.binning = ReadMode(camera, binningNames);
    state.subsampling = ReadMode(camera, subsamplingNames);
    areas = TalvoAreas(camera);
    if (areas.factors != requested) Rescale(state, requested, areas.factors);
    Resolve(Frames::Stop);
}

// Frame rate and exposure may limit each other. A rate that doesn't fit yet is written again after the new
// exposure.
void TalvoSensor::WriteTime(talvo::Features &camera, bool newExposure)
{
    manualExposure = IsIn(camera, "ExposureMode", "Timed") && IsIn(camera, "SequencerMode", "Off") &&
                     IsIn(camera, "ExposureAuto", "Off");
    Require(manualExposure || !newExposure, error::unspecified);
    const bool otherExposure = manualExposure && state.exposure != ReadExposure(camera);
    const bool fits = WriteRate(camera, state.frameRate);
    if (otherExposure) {
        const double exact = std::round(state.exposure * thousand * thousand) / thousand; // as limits are
        camera.Set(exposureName, state.exposure == 0 ? camera.Limits(exposureName).max : exact);
        if (!fits) WriteRate(camera, state.frameRate);
    }
    state.frameRate = camera.Find<double>(rateName).value_or(1);
    state.exposure = ReadExposure(camera);
}

void TalvoSensor::WriteSignal(talvo::Features &camera, const Setup &was)
{
    Require(state.gains == was.gains || IsIn(camera, "SequencerMode", "Off"), error::unspecified);
    for (size_t i = 0; i < own->gains.size(); i++) {
        const int gain = state.gains.*channels[i];
        if (!own->gains[i] || gain == was.gains.*channels[i]) continue;
        camera.Select("GainSelector", own->gains[i]->entry);
        camera.Set("Gain", own->gains[i]->scale.ValueOf(gain));
    }

    if (state.blackLevel != was.blackLevel || state.automaticBlackLevel != was.automaticBlackLevel)
        WriteBlackLevel(camera);
    for (const auto &[entry, image] : testPatterns)
        if (state.test.image != was.test.image && state.test.image == image)
            camera.Select("TestPattern", entry);
}

// The mode is written first, as the level may only be writable in some modes. What can't be written stays as
// it is.
void TalvoSensor::WriteBlackLevel(talvo::Features &camera)
{
    const auto write = [&](const char *name, const talvo::Features::Value &value) {
        const auto paused = camera.PauseFor(name);
        return camera.Try(name, value);
    };
    if (model.blackLevelKinds.switches) {
        constexpr const char *withLevel = "ContinuousWithOffset"; // which some cameras lack
        const bool adds = state.blackLevel && camera.Offers("BlackLevelAuto", withLevel);
        const char *automatic = adds ? withLevel : "Continuous";
        write("BlackLevelAuto", state.automaticBlackLevel ? automatic : "Off");
        state.automaticBlackLevel = !IsIn(camera, "BlackLevelAuto", "Off");
    }
    if (own->blackLevel && !write("BlackLevel", own->blackLevel->ValueOf(state.blackLevel)))
        state.blackLevel = ReadBlackLevel(camera);
}

// If the camera's table is shorter than the curve, it gets every n-th value.
void TalvoSensor::WriteCurve(std::span<const uint16_t> values)
{
    const auto camera = Camera();
    const auto hold = camera->Hold();
    camera->Select("LUTSelector", "Raw");
    if (!values.empty()) {
        const int64_t last = camera->Limits<int64_t>("LUTIndex").max;
        Require(last >= 0 && values.size() % (static_cast<size_t>(last) + 1) == 0, error::unspecified);
        const size_t step = values.size() / (static_cast<size_t>(last) + 1);
        const auto range = camera->Limits<int64_t>("LUTValue");
        for (size_t i = 0; i * step < values.size(); i++) {
            camera->Set("LUTIndex", i);
            camera->Set("LUTValue", std::min(std::max<int64_t>(values[i * step], range.min), range.max));
        }
    }
    camera->Set("LUTEnable", !values.empty());
}

} // namespace

std::unique_ptr<ProgrammedSensor> MakeTalvo(uint16_t id, Board &board)
{
    const auto features = id == talvoSensorId ? board.Driver().GetFeatures() : nullptr;
    if (!features) return nullptr;
    return std::make_unique<TalvoSensor>(std::make_unique<TalvoDescription>(*features), board);
}

} // namespace sensor
