#include "device/parameters/usersets.h"
#include "device/device.h"
#include "device/facts.h"
#include "devicedriver/talvo/usersets.h"
#include "formats/sdkformats.h"
#include "oslib/files.h"

namespace usersets {
namespace {

using talvo::Features;

void ReadTriggerAndFlash(CDevice &camera, const Features &features, CDevice::Settings &to)
{
    const auto time = [&](const char *name, double unit, uint32_t max) {
        const double value = features.Find<double>(name).value_or(0) / unit;
        return value > 0 ? static_cast<uint32_t>(std::min<double>(value, max)) : 0;
    };
    const uint32_t delay = time("TriggerDelay", 1, CCaptureEngine::longestDelay);
    to.capture.triggerDelay = delay ? std::max(delay, CCaptureEngine::shortestDelay) : 0;
    const uint32_t longest = camera.capture.Facts().longestFlash;
    const uint32_t timed = time("TimerDuration", 1000, longest); // the flash of cameras that have a timer
    to.flash.times = {static_cast<int32_t>(time("FlashStartDelay", 1, longest)),
                      timed ? timed : time("FlashDuration", 1000, longest)};
    to.flash.mode = FlashOutput::ModeOf(ReadSignals(camera.driver).flashFunction, to.flash.Lines());
}

// Reads those settings from the camera that aren't the sensor's.
void Read(CDevice &camera, const Features &features, CDevice::Settings &to)
{
    const auto mode = formats::ColorModeOfPixelFormat(features.Get<std::string>("PixelFormat"));
    if (mode && camera.colors.Modes().Find(*mode).supported) to.colorModes.colorMode = *mode;
    ReadTriggerAndFlash(camera, features, to);
}

} // namespace

bool Has(const Features &features, uint32_t number)
{
    bool has = false;
    Attempt([&] { has = HasUserSet(features, number); });
    return has;
}

void Load(CDevice &camera, uint32_t number)
{
    const auto features = camera.driver.GetFeatures();
    Require(number == 0 || HasUserSet(*features, number), error::notSupported);
    camera.AdoptCameraSettings([&](CDevice::Settings &next) {
        LoadUserSet(*features, number);
        if (!number) next = camera.DefaultSettings();
        Read(camera, *features, next);
    });
}

// The colour mode stays as each opening sets it: the camera's pixel format may stand for several.
void AdoptInitial(CDevice &camera)
{
    CDevice::Settings next = camera.GetSettings();
    const auto read = [&] { ReadTriggerAndFlash(camera, *camera.driver.GetFeatures(), next); };
    // When a change fails, the camera loses what the set holds. So what was read is kept for the second try.
    if (TryTwice(read)) TryTwice([&] { camera.Apply(next); });
}

void Save(CDevice &camera, uint32_t number)
{
    camera.WithCaptureStopped([&] { SaveUserSet(*camera.driver.GetFeatures(), number); });
}

// The camera may take a part of a file that it refuses. So it gets all its old settings back, also those that
// the library doesn't know.
void LoadFile(CDevice &camera, const std::filesystem::path &name)
{
    std::error_code unknown;
    Require(exists(name, unknown), error::incompatibleSetting); // before live pictures stop
    const auto features = camera.driver.GetFeatures();
    const oslib::TemporaryFolder folder;
    const std::filesystem::path before = folder.PathOf(name.filename());
    camera.AdoptCameraSettings([&](CDevice::Settings &next) {
        Attempt([&] { features->StoreToFile(before); }); // if this fails, a good file is still taken
        const KEM_RETURN_CODE code = CodeOf([&] {
            ChangeOrUndo([&] { features->LoadFromFile(name); }, [&] { features->LoadFromFile(before); });
        });
        Read(camera, *features, next); // fails if the camera has gone: then the file may be a good one
        Require(code == error::none, error::incompatibleSetting);
        talvo::EndTestImage(*features);
    });
}

// The SDK empties a file before it knows whether it can write the new content. So it writes another one
// first, of the same name.
void SaveFile(CDevice &camera, const std::filesystem::path &name)
{
    const oslib::TemporaryFolder folder;
    const std::filesystem::path stored = folder.PathOf(name.filename());
    camera.WithCaptureStopped([&] { camera.driver.GetFeatures()->StoreToFile(stored); });
    const std::string content = oslib::ReadFile(stored);
    Require(!content.empty() && oslib::ReplaceFile(name, content), error::unspecified);
}

} // namespace usersets
