#include "device/sensor/base.h"
#include "device/sensor/automatics.h"
#include "devicedriver/cameraname.h"
#include "oslib/time.h"
#include <algorithm>
#include <bit>
#include <cmath>

using namespace sensor;

CSensorBase::CSensorBase(Owner &owner, uint16_t sensorId)
    : owner(owner), chip(MakeSensor(sensorId, owner)), boardModes(ReadBoardModes(owner))
{
    const Model &model = chip->Row();
    wanted.area = RectOf(0, 0, model.size.width, model.size.height);
    wanted.frameRate = chip->DefaultFrameRate();
    wanted.automaticBlackLevel = model.automaticBlackLevel;
    wanted.blackLevel = model.blackLevel;
    wanted.gains = chip->StandardGains();
}

CSensorBase::~CSensorBase() = default;

std::string CSensorBase::Name() const
{
    const BoardFacts &facts = owner.Facts();
    return CameraName(chip->Row().type, chip->Id(), facts.type, facts.subType);
}

bool CSensorBase::IsOwnI2cAddress(int address) const
{
    constexpr int everywhere[] = {16, 60, 72, 80, 82, 85, 92, 93, 105};
    const BoardFacts &facts = owner.Facts();
    const int memory = facts.secondLink ? 33 : facts.persistentMemory ? 32 : 0;
    return std::ranges::count(everywhere, address) ||
           (address && std::ranges::count(chip->Row().i2cAddresses, address)) || address == memory ||
           (address == 73 && facts.IsUsb3());
}

// ---- Life

void CSensorBase::SwitchOn()
{
    constexpr uint32_t pause = 20;
    CDriver &driver = owner.Driver();
    if (!chip->Row().ownPower) {
        const auto clock = static_cast<uint16_t>(wanted.clockMHz);
        driver.SendSwitchCommand(true, chip->Row().supplies.on, clock);
        oslib::Sleep(pause);
        driver.SetPixelClock(clock);
        oslib::Sleep(pause);
    }
    driver.SendEnableCommand(true);
    oslib::Sleep(pause);
    driver.SendEnableCommand(false);
    oslib::Sleep(pause);
    chip->PowerUp();
}

void CSensorBase::SensorInitialize()
{
    Owner::LivePause still(owner);
    if (wanted.clockMHz == 0) wanted.clockMHz = chip->PixelClocks().standard;
    const Settings settings = wanted; // each step brings them into line with what is set so far
    ChangeOrUndo([&] { BringUp(settings); }, [&] { wanted = settings; });
    standby = false;
}

void CSensorBase::BringUp(const Settings &settings)
{
    SwitchOn();
    chip->SetPixelClock(chip->PixelClocks().Nearest(settings.clockMHz));
    ApplyModes(settings);
    if (const uint32_t bySensor = settings.mirror & chip->Mirrors()) chip->SetMirror(bySensor);
    for (size_t prop = 0; prop < std::size(settings.props); prop++)
        if (settings.props[prop] != 0) Set(static_cast<Prop>(prop), settings.props[prop]);
    ApplyArea(Fit(settings.area));
    chip->SetFrameRate(settings.frameRate);
    chip->SetTrigger(settings.trigger);
    chip->SetBlackLevel(settings.automaticBlackLevel, settings.blackLevel);
    chip->SetGains(settings.gains);
    chip->Restore();
    for (const auto &[feature, payload] : boardFeatures) owner.Driver().WriteFeature(feature, payload);
    if (settings.testImage) {
        // What its value may be follows from the area and the depth of the samples.
        const uint32_t most = chip->TestImageRange(settings.testImage).second;
        SetSensorTestImage(settings.testImage,
                           most ? std::min(settings.testImageValue, most) : settings.testImageValue);
    }
    wanted.exposure = settings.exposure;
    Retime();
}

void CSensorBase::SetCameraStandby(bool on)
{
    if (on == standby) return;
    if (!on) return SensorInitialize();

    const Model &model = chip->Row();
    const BoardFacts &facts = owner.Facts();
    CDriver &driver = owner.Driver();
    const bool stopsClock = facts.fullRateLink || facts.secondLink || facts.Kind().newerNetwork;
    if (stopsClock) driver.SetPixelClock(20, 2);
    chip->PowerDown();
    if (!model.ownPower) {
        constexpr uint8_t first = 1;
        const uint8_t supplies = facts.fullRateLink ? model.supplies.fullRateStandby : model.supplies.standby;
        if (supplies & first) driver.SendSwitchCommand(false, first);
        oslib::Sleep(11);
        if (const uint8_t others = supplies & ~first)
            driver.SendSwitchCommand(false, others, static_cast<uint16_t>(chip->PixelClocks().min));
    }
    standby = true;
}

// ---- Time

void CSensorBase::OnColorMode()
{
    chip->OnColorMode();
    if (chip->PixelClock() != wanted.clockMHz) FollowSensor();
    SetAoi(Fit(wanted.area)); // colours take more lines than raw samples
}

void CSensorBase::Retime()
{
    wanted.exposure = chip->SetExposure(wanted.exposure);
    TellTiming();
}

void CSensorBase::TellTiming()
{
    wanted.clockMHz = chip->PixelClock();
    wanted.frameRate = chip->FrameRate();
    const Automatics *automatics = chip->GetAutomatics();
    const bool regulated = automatics && automatics->Running();
    owner.SetTiming(regulated ? chip->Exposures().max : wanted.exposure, wanted.frameRate);
}

void CSensorBase::SetPixelClock(uint32_t mhz)
{
    const BoardFacts &facts = owner.Facts();
    if (facts.fullRateLink && !facts.anyClock && mhz > 50) mhz -= mhz % (mhz > 100 ? 4 : 2);
    if (mhz == wanted.clockMHz) return;
    const Settings before = wanted;
    const auto apply = [this](uint32_t clock) {
        chip->SetPixelClock(clock);
        wanted.clockMHz = clock;
        Retime();
        owner.Driver().Control(devicedriver::Request::Clock, clock);
    };
    ChangeOrUndo([&] { apply(mhz); },
                 [&] {
                     wanted = before;
                     apply(before.clockMHz);
                 });
}

double CSensorBase::SetFrameRate(double framesPerSecond)
{
    Require(framesPerSecond > 0);
    chip->SetFrameRate(framesPerSecond);
    Retime();
    return wanted.frameRate;
}

double CSensorBase::SetExposure(double milliseconds)
{
    Require(milliseconds >= 0);
    wanted.exposure = chip->SetExposure(milliseconds);
    TellTiming();
    return wanted.exposure;
}

void CSensorBase::SetTrigger(bool on)
{
    if (!standby) chip->SetTrigger(on);
    wanted.trigger = on;
    if (!standby) Retime();
}

uint32_t CSensorBase::GetSupportedTriggerModes() const
{
    constexpr uint32_t software = 8, ofNetworkBoards = 0x10CB;
    const BoardFacts &facts = owner.Facts();
    if (facts.Interface() == devicedriver::interface::multicast) return software;
    if (facts.IsNetwork()) return ofNetworkBoards;
    const uint32_t edges = facts.triggerInputs & 3,
                   synchronous = facts.TakesSynchronousTriggers() ? edges << 4 : 0;
    return edges | synchronous | (facts.triggerInputs & 4 ? software : 0);
}

// ---- Signal

Gains CSensorBase::GetHardwareGains()
{
    Gains gains = wanted.gains;
    Automatics *automatics = chip->GetAutomatics();
    if (automatics && (automatics->Running() & (Automatics::autoGain | Automatics::autoBoth)))
        gains.master = automatics->ReachedGain();
    return gains;
}

void CSensorBase::SetHardwareGain(const Gains &gains)
{
    chip->SetGains(gains);
    wanted.gains = gains;
}

std::optional<int> CSensorBase::FindGain(int channel, uint32_t factor) const
{
    uint32_t low = chip->GainFactors(0)[channel];
    for (int gain = 0; gain < 100; gain++) {
        const uint32_t high = chip->GainFactors(gain + 1)[channel];
        if (low <= factor && factor <= high) return factor - low > high - factor ? gain + 1 : gain;
        low = high;
    }
    return {};
}

void CSensorBase::SetBlackLevel(bool automatic, uint8_t offset)
{
    chip->SetBlackLevel(automatic, offset);
    wanted.automaticBlackLevel = automatic;
    wanted.blackLevel = offset;
}

uint32_t CSensorBase::GetSupportedTestImages() const { return chip->Row().testImages | owner.TestImages(); }

std::pair<uint32_t, uint32_t> CSensorBase::GetTestImageValueRange(uint32_t image) const
{
    constexpr uint32_t boardImage = 0x80000000;
    if (image & chip->Row().testImages) return chip->TestImageRange(image);
    Require((image & owner.TestImages()) != 0);
    Require(image == boardImage, error::notSupported);
    return {0, 7};
}

void CSensorBase::SetSensorTestImage(uint32_t image, uint32_t value)
{
    const bool bySensor = (image & ~chip->Row().testImages) == 0;
    const uint32_t ofBoard = owner.TestImages();
    if (image != 0) {
        Require(std::has_single_bit(image) && (bySensor || (image & ofBoard)), error::notSupportedByCamera);
        const auto [least, most] = bySensor ? chip->TestImageRange(image) : std::pair(0u, 0u);
        Require(least == most || (value >= least && value <= most));
    }
    Owner::LivePause still(owner);
    if (ofBoard) owner.SetTestImage(bySensor ? 0 : image, value);
    chip->SetTestImage(bySensor ? image : 0, value);
    wanted.testImage = image;
    wanted.testImageValue = value;

    constexpr uint32_t picturesWithGains = 0xC00000;
    const bool plain = chip->Row().plainTestImages && (image & ~picturesWithGains);
    if (plain && !wanted.gainsBeforeTestImage) {
        wanted.gainsBeforeTestImage = wanted.gains;
        SetHardwareGain({.master = wanted.gains.master});
    } else if (!plain && wanted.gainsBeforeTestImage) {
        SetHardwareGain(*wanted.gainsBeforeTestImage);
        wanted.gainsBeforeTestImage.reset();
    }
}

void CSensorBase::Set(Prop prop, double value)
{
    if (!chip->Has(prop)) return Require(value == 0, error::notSupportedByCamera);
    const bool isSwitch = prop != Prop::LongExposureRate;
    Require(isSwitch ? value == 0 || value == 1 : value >= 0 && std::isfinite(value));
    chip->Set(prop, value);
    wanted.props[static_cast<size_t>(prop)] = value;
    if (prop == Prop::GlobalShutter) owner.SetGlobalShutterFlag(value != 0);
    if (prop == Prop::LongExposure || prop == Prop::LongExposureRate) Retime();
}

void CSensorBase::Command(Group group, uint32_t number, std::span<std::byte> record)
{
    if (group == Group::Feature) return DeviceFeature(number, record);
    chip->Command(group, number, record);
}

void CSensorBase::SetSensorAutoFunction(uint32_t function, bool on)
{
    Automatics *automatics = chip->GetAutomatics();
    Require(automatics != nullptr, error::notSupported);
    const int gain = GetHardwareGains().master;
    automatics->Switch(static_cast<Automatics::Function>(function), on);
    wanted.gains.master = gain; // what the sensor had reached stays
    wanted.exposure = chip->Exposure();
    TellTiming();
}
