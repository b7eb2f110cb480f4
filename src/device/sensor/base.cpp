#include "device/sensor/base.h"
#include "device/sensor/automatics.h"
#include "device/sensor/formats.h"
#include "oslib/time.h"
#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

using namespace sensor;

namespace {

// The factors that the board can reduce an image by, as mode bits.
uint32_t ReadBoardModes(const Board &board, uint32_t verticalFeature, uint32_t horizontalFeature)
{
    const auto factors = [&](uint32_t feature) -> uint32_t { // bit f - 1: factor f
        if (!board.Facts().Has(feature)) return 0;
        uint32_t word;
        std::memcpy(&word, board.Driver().ReadFeature(feature, 8).data(), sizeof word);
        return word;
    };
    const uint32_t vertical = factors(verticalFeature), horizontal = factors(horizontalFeature);
    uint32_t modes = 0;
    for (int factor = 2; factor <= 16; factor++) {
        const ModeWord bits = ModeWord::Of(factor, factor);
        if (vertical >> (factor - 1) & 1) modes |= bits.bits & ModeWord::vertical;
        if (horizontal >> (factor - 1) & 1) modes |= bits.bits & ModeWord::horizontal;
    }
    return modes;
}

struct Shares {
    ModeWord sensor, board;
};

// The sensor reduces as much as it can, the board does the rest. Fails with 7 when they can't reach the
// factor.
Shares Share(ModeWord mode, uint32_t sensorModes, uint32_t boardModes)
{
    const auto share = [&](int factor, auto modeOf) {
        for (int board = 1; board <= factor; board++) {
            if (factor % board) continue;
            const uint32_t sensorBit = modeOf(factor / board), boardBit = modeOf(board);
            if ((sensorBit & ~sensorModes) == 0 && (boardBit & ~boardModes) == 0)
                return Shares{{sensorBit}, {boardBit}};
        }
        Fail(error::notSupportedByCamera);
    };
    const Shares x = share(mode.FactorX(), [](int factor) { return ModeWord::Of(factor, 1).bits; });
    const Shares y = share(mode.FactorY(), [](int factor) { return ModeWord::Of(1, factor).bits; });
    return {{x.sensor.bits | y.sensor.bits}, {x.board.bits | y.board.bits}};
}

int Down(int value, int step) { return value - value % step; }

// The product line, as the board tells it.
const char *ProductTag(const BoardFacts &facts)
{
    const bool special = facts.subType >> 8 == 5;
    switch (facts.type) {
    case 0x40:
    case 0x81:
        return special ? "XQ" : "QJ";
    case 0x41:
        return "PB";
    case 0x60:
    case 0x8B:
        return "QJ";
    case 0x62:
    case 0x82:
        return "ZN";
    case 0x64:
    case 0x84:
    case 0x8C:
        return "RJ";
    case 0x65:
        return "VJ";
    case 0x86:
        return special ? "XQ PoE" : "QJ PoE";
    case 0x87:
        return "ZNHU";
    case 0x88:
        return "YM";
    case 0x8A:
        return "BX";
    default:
        return facts.IsNetwork() ? "JW" : "";
    }
}

} // namespace

CSensorBase::CSensorBase(Owner &owner, uint16_t sensorId)
    : owner(owner),
      chip(MakeSensor(sensorId, owner)), boardModes{.binning = ReadBoardModes(owner, 0x20, 0x10),
                                                    .subsampling = ReadBoardModes(owner, 0x80, 0x40)}
{
    const Model &model = chip->Row();
    wanted.area = RectOf(0, 0, model.size.width, model.size.height);
    wanted.frameRate = chip->DefaultFrameRate();
    wanted.automaticBlackLevel = model.automaticBlackLevel;
    wanted.gains = model.standardGains;
    if (!chip->IsColor()) wanted.gains = {.master = wanted.gains.master};
}

CSensorBase::~CSensorBase() = default;

std::string CSensorBase::Name() const
{
    const BoardFacts &facts = owner.Facts();
    return std::string(facts.IsNetwork() ? "NET" : "USB") + chip->Row().number + ProductTag(facts) +
           (chip->IsColor() ? "-C" : "-M");
}

bool CSensorBase::IsOwnI2cAddress(int address) const
{
    constexpr int everywhere[] = {16, 60, 72, 80, 82, 85, 92, 93, 105};
    const BoardFacts &facts = owner.Facts();
    const int memory = facts.secondLink ? 33 : facts.persistentMemory ? 32 : 0;
    return std::ranges::count(everywhere, address) || address == memory ||
           (address == 73 && facts.Interface() == 0x60);
}

// ---- Life

void CSensorBase::SwitchOn()
{
    constexpr uint32_t pause = 20;
    CDriver &driver = owner.Driver();
    if (!chip->Row().ownPower) {
        const auto clock = static_cast<uint16_t>(wanted.clockMHz);
        driver.SendSwitchCommand(true, chip->Row().supplies, clock);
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
    SwitchOn();

    const Settings settings = wanted; // what follows brings some of them into line with what is set so far
    const Clocks clocks = chip->PixelClocks();
    chip->SetPixelClock(std::clamp(settings.clockMHz, clocks.min, clocks.max));
    ApplyModes(settings);
    if (settings.mirror) chip->SetMirror(settings.mirror);
    for (size_t prop = 0; prop < std::size(settings.props); prop++)
        if (settings.props[prop] != 0) Set(static_cast<Prop>(prop), settings.props[prop]);
    ApplyArea(settings.area);
    chip->SetFrameRate(settings.frameRate);
    chip->SetTrigger(settings.trigger);
    chip->SetExposure(settings.exposure);
    chip->SetBlackLevel(settings.automaticBlackLevel, settings.blackLevel);
    chip->SetGains(settings.gains);
    chip->Restore();
    for (const auto &[feature, payload] : boardFeatures) owner.Driver().WriteFeature(feature, payload);
    if (settings.testImage) SetSensorTestImage(settings.testImage, settings.testImageValue);
    Retime();
    standby = false;
}

void CSensorBase::SetCameraStandby(bool on)
{
    if (on == standby) return;
    if (!on) return SensorInitialize();

    const Model &model = chip->Row();
    const BoardFacts &facts = owner.Facts();
    CDriver &driver = owner.Driver();
    const bool stopsClock = facts.fullRateLink || facts.secondLink || facts.IsType8Ato8C();
    if (stopsClock) driver.SetPixelClock(20, 2);
    chip->PowerDown();
    if (!model.ownPower) {
        constexpr uint8_t first = 1;
        if (model.supplies & first) driver.SendSwitchCommand(false, first);
        oslib::Sleep(11);
        if (const uint8_t others = model.supplies & ~first)
            driver.SendSwitchCommand(false, others, static_cast<uint16_t>(chip->PixelClocks().min));
    }
    standby = true;
}

// ---- Picture

Reductions CSensorBase::GetSupportedReductions() const
{
    Reductions modes = chip->SupportedReductions();
    modes.binning |= boardModes.binning;
    modes.subsampling |= boardModes.subsampling;
    return modes;
}

AoiLimits CSensorBase::GetAoiLimits() const
{
    constexpr Size leastStep{4, 2};
    constexpr int leastWidth = 16;
    const int x = picture.boardBinning.FactorX() * picture.boardSubsampling.FactorX();
    const int y = picture.boardBinning.FactorY() * picture.boardSubsampling.FactorY();
    AoiLimits limits = chip->Limits();
    limits.sizeStep.width =
        std::max(limits.sizeStep.width / x, std::min(limits.sizeStep.width, leastStep.width));
    limits.least.width = std::max(Down(limits.least.width / x, limits.sizeStep.width), leastWidth);
    limits.most = {Down(limits.most.width / x, limits.sizeStep.width),
                   Down(limits.most.height / y, limits.sizeStep.height)};
    return limits;
}

void CSensorBase::CheckAoi(const Rect &area) const
{
    const AoiLimits limits = GetAoiLimits();
    const auto fits = [](int size, int least, int step) { return size >= least && size % step == 0; };
    Require(area.left >= 0 && area.top >= 0);
    Require(fits(area.Width(), limits.least.width, limits.sizeStep.width) &&
                fits(area.Height(), limits.least.height, limits.sizeStep.height),
            error::invalidImageSize);
    Require(area.right < limits.most.width && area.bottom < limits.most.height);
}

// Binning and subsampling, in the sensor and in the board, and the clock that they allow.
void CSensorBase::ApplyModes(const Settings &next)
{
    const Reductions modes = chip->SupportedReductions();
    const Shares binning = Share(next.binning, modes.binning, boardModes.binning);
    const Shares subsampling = Share(next.subsampling, modes.subsampling, boardModes.subsampling);
    chip->SetBinning(binning.sensor);
    chip->SetSubsampling(subsampling.sensor);
    picture.boardBinning = binning.board;
    picture.boardSubsampling = subsampling.board;
    wanted.binning = next.binning;
    wanted.subsampling = next.subsampling;
    wanted.clockMHz = std::min(next.clockMHz, chip->PixelClocks().max);
    if (wanted.clockMHz != chip->PixelClock()) chip->SetPixelClock(wanted.clockMHz);
}

void CSensorBase::ApplyArea(const Rect &area)
{
    CheckAoi(area);
    const int x = picture.boardBinning.FactorX() * picture.boardSubsampling.FactorX();
    const int y = picture.boardBinning.FactorY() * picture.boardSubsampling.FactorY();
    picture.area = area;
    picture.sent = RectOf(area.left * x, area.top * y, area.Width() * x, area.Height() * y);
    chip->SetAoi(picture.sent);
    owner.SetPicture(picture);
    if (area.Width() != wanted.area.Width() || area.Height() != wanted.area.Height()) measuring = {};
    wanted.area = area;
}

void CSensorBase::ChangePicture(const Settings &next)
{
    Owner::LivePause still(owner);
    const Settings before = wanted;
    const auto apply = [this](const Settings &settings) {
        ApplyModes(settings);
        ApplyArea(settings.area);
        Retime();
    };
    try {
        apply(next);
    } catch (...) {
        wanted = before;
        CodeOf([&] { apply(before); });
        throw;
    }
}

// The settings with the same part of the scene in other modes.
CSensorBase::Settings CSensorBase::Rescaled(ModeWord binning, ModeWord subsampling) const
{
    const AoiLimits limits = chip->Limits();
    const auto scale = [](int value, int from, int to, int step) { return Down(value * from / to, step); };
    const int fromX = wanted.binning.FactorX() * wanted.subsampling.FactorX();
    const int fromY = wanted.binning.FactorY() * wanted.subsampling.FactorY();
    const int toX = binning.FactorX() * subsampling.FactorX(),
              toY = binning.FactorY() * subsampling.FactorY();
    Settings next = wanted;
    next.binning = binning;
    next.subsampling = subsampling;
    next.area = RectOf(scale(wanted.area.left, fromX, toX, limits.positionStep.width),
                       scale(wanted.area.top, fromY, toY, limits.positionStep.height),
                       scale(wanted.area.Width(), fromX, toX, limits.sizeStep.width),
                       scale(wanted.area.Height(), fromY, toY, limits.sizeStep.height));
    return next;
}

void CSensorBase::SetAoi(const Rect &area)
{
    CheckAoi(area);
    if (area == wanted.area) return;
    const bool moved = area.Width() == wanted.area.Width() && area.Height() == wanted.area.Height();
    if (moved) return ApplyArea(area);
    Settings next = wanted;
    next.area = area;
    ChangePicture(next);
}

void CSensorBase::SetBinning(ModeWord mode)
{
    Require(mode.IsValid());
    Require((mode.bits & ~GetSupportedReductions().binning) == 0, error::notSupportedByCamera);
    if (mode != wanted.binning) ChangePicture(Rescaled(mode, mode.bits ? ModeWord{} : wanted.subsampling));
}

void CSensorBase::SetSubsampling(ModeWord mode)
{
    Require(mode.IsValid());
    Require((mode.bits & ~GetSupportedReductions().subsampling) == 0, error::notSupportedByCamera);
    if (mode != wanted.subsampling) ChangePicture(Rescaled(mode.bits ? ModeWord{} : wanted.binning, mode));
}

void CSensorBase::SetImageFormat(uint32_t id)
{
    const auto formats = chip->Formats();
    const auto format = std::ranges::find(formats, id, &ImageFormat::id);
    Require(format != formats.end());
    const Size size = FindFormat(id).size;
    Settings next = wanted;
    next.binning = {format->binning};
    next.subsampling = {format->subsampling};
    next.area = RectOf(format->x, format->y, size.width, size.height);
    ChangePicture(next);
}

Rect CSensorBase::GetMeasuringArea(Measuring kind) const
{
    return measuring[kind].value_or(RectOf(0, 0, wanted.area.Width(), wanted.area.Height()));
}

void CSensorBase::SetMeasuringArea(Measuring kind, std::optional<Rect> area)
{
    if (area) {
        Require(area->left >= 0 && area->top >= 0 && area->left <= area->right && area->top <= area->bottom);
        Require(area->right < wanted.area.Width() && area->bottom < wanted.area.Height());
    }
    measuring[kind] = area;
    if (Automatics *automatics = chip->GetAutomatics(); automatics && kind == Brightness)
        automatics->SetWindow(GetMeasuringArea(kind));
}

void CSensorBase::SetMirror(uint32_t effects)
{
    Require((effects & ~chip->Mirrors()) == 0, error::notSupported);
    if (effects == wanted.mirror) return;
    Owner::LivePause still(owner);
    chip->SetMirror(effects);
    wanted.mirror = effects;
}

// ---- Time

void CSensorBase::Retime()
{
    wanted.exposure = chip->SetExposure(wanted.exposure);
    TellTiming();
}

void CSensorBase::TellTiming()
{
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
    chip->SetPixelClock(mhz);
    wanted.clockMHz = mhz;
    Retime();
    owner.Driver().Control(devicedriver::Request::Clock, mhz);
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
    chip->SetTrigger(on);
    wanted.trigger = on;
    Retime();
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
