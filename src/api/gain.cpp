// Gain and black level.
#include "api/sensor.h"
#include <algorithm>

namespace {

using namespace api;
using sensor::BlackLevelKinds;
using sensor::Gains;
using sensor::Prop;

constexpr int keep = -1, mostGain = 100;
constexpr int Gains::*channels[] = {&Gains::master, &Gains::red, &Gains::green, &Gains::blue};

int FactorOf(CDevice &camera, int channel, int gain)
{
    if (gain < 0 || gain > mostGain) return -1;
    return static_cast<int>(camera.Sensor().Chip().GainFactors(gain)[static_cast<size_t>(channel)]);
}

// ---- Black level

constexpr uint32_t automaticMode = 1, offsetMode = 2;

const BlackLevelKinds &KindsOf(CDevice &camera) { return camera.Sensor().Chip().Row().blackLevelKinds; }
uint32_t StandardMode(CDevice &camera) { return camera.Sensor().Chip().Row().automaticBlackLevel ? 1 : 0; }
uint8_t StandardOffset(CDevice &camera) { return camera.Sensor().Chip().Row().blackLevel; }

void SetBlackLevel(CDevice &camera, uint32_t mode, uint32_t offset)
{
    CSensorBase &sensor = Awake(camera);
    if ((mode != 0) == sensor.IsAutomaticBlackLevel() && offset == sensor.GetBlackLevel()) return;
    sensor.SetBlackLevel(mode != 0, static_cast<uint8_t>(offset));
}

void SetMode(CDevice &camera, uint32_t &mode)
{
    Require(mode <= automaticMode);
    Require(mode == StandardMode(camera) || KindsOf(camera).switches, error::notSupported);
    SetBlackLevel(camera, mode, camera.Sensor().GetBlackLevel());
}

void SetOffset(CDevice &camera, uint32_t &offset)
{
    Require(KindsOf(camera).offset != BlackLevelKinds::never, error::notSupported);
    Require(offset <= 255);
    SetBlackLevel(camera, camera.Sensor().IsAutomaticBlackLevel(), offset);
}

void GetBlackLevelModes(CDevice &camera, uint32_t &modes)
{
    const BlackLevelKinds &kinds = KindsOf(camera);
    const bool hasOffset = kinds.offset == kinds.always ||
                           (kinds.offset == kinds.byHandOnly && !camera.Sensor().IsAutomaticBlackLevel());
    modes = (kinds.switches ? automaticMode : 0) | (hasOffset ? offsetMode : 0);
}

void GetDefaultMode(CDevice &camera, uint32_t &mode) { mode = StandardMode(camera); }
void GetMode(CDevice &camera, uint32_t &mode) { mode = camera.Sensor().IsAutomaticBlackLevel(); }
void GetDefaultOffset(CDevice &camera, uint32_t &offset) { offset = StandardOffset(camera); }
void GetOffsetRange(CDevice &, VxIntegerRange &range) { range = {0, 255, 1}; }
void GetOffset(CDevice &camera, uint32_t &offset) { offset = camera.Sensor().GetBlackLevel(); }

constexpr Command blackLevel[] = {
    Row<GetBlackLevelModes>(VX_BLACK_LEVEL_GET_SUPPORTED),
    Row<GetDefaultMode>(VX_BLACK_LEVEL_GET_MODE_DEFAULT),
    Row<GetMode>(VX_BLACK_LEVEL_GET_MODE),
    Row<SetMode>(VX_BLACK_LEVEL_SET_MODE),
    Row<GetDefaultOffset>(VX_BLACK_LEVEL_GET_OFFSET_DEFAULT),
    Row<GetOffsetRange>(VX_BLACK_LEVEL_GET_OFFSET_RANGE),
    Row<GetOffset>(VX_BLACK_LEVEL_GET_OFFSET),
    Row<SetOffset>(VX_BLACK_LEVEL_SET_OFFSET),
};

} // namespace

int vx_SetHardwareGain(uint32_t handle, int32_t master, int32_t red, int32_t green, int32_t blue)
{
    return Call(__func__, handle, [=](CDevice &camera) -> Answer {
        constexpr int current = 0x8000, standard = 0x8004, automaticMaster = 0x8800;
        if (master >= current && master < standard)
            return Value(camera.Sensor().GetHardwareGains().*channels[master - current]);
        if (master >= standard && master < standard + 4)
            return Value(camera.Sensor().Chip().StandardGains().*channels[master - standard]);

        const int wishes[] = {master == automaticMaster ? keep : master, red, green, blue};
        CSensorBase &sensor = Awake(camera);
        Require(std::ranges::all_of(wishes, [](int wish) { return wish >= keep && wish <= mostGain; }));
        const bool colors =
            std::ranges::any_of(wishes + 1, wishes + 4, [](int wish) { return wish != keep; });
        Require(!colors || sensor.Chip().IsColor(), error::notSupported);
        Require(master != automaticMaster, error::notSupported); // nobody regulates it
        Gains gains = sensor.GetHardwareGains();
        for (size_t channel = 0; channel < std::size(wishes); channel++)
            if (wishes[channel] != keep) gains.*channels[channel] = wishes[channel];
        sensor.SetHardwareGain(gains);
        return {};
    });
}

int vx_SetHWGainFactor(uint32_t handle, uint32_t mode, uint32_t value)
{
    return Call(__func__, handle, [=](CDevice &camera) -> Answer {
        enum { ofCurrent, set, ofStandard, ofIndex };
        const uint32_t first = 0x8000, question = (mode - first) / 4;
        const int channel = static_cast<int>(mode % 4);
        if (mode < first || question > ofIndex) return Value(-1);
        if (question == ofCurrent)
            return Value(FactorOf(camera, channel, camera.Sensor().GetHardwareGains().*channels[channel]));
        if (question == ofStandard)
            return Value(
                FactorOf(camera, channel, camera.Sensor().Chip().StandardGains().*channels[channel]));
        if (question == ofIndex) return Value(FactorOf(camera, channel, static_cast<int>(value)));

        CSensorBase &sensor = Awake(camera);
        const auto gain = sensor.FindGain(channel, value);
        if (!gain) return Value(-1);
        Gains gains = sensor.GetHardwareGains();
        gains.*channels[channel] = *gain;
        sensor.SetHardwareGain(gains);
        return Value(FactorOf(camera, channel, *gain));
    });
}

int vx_SetGainBoost(uint32_t handle, uint32_t mode)
{
    return Call(__func__, handle, [=](CDevice &camera) -> Answer {
        constexpr uint32_t current = 0x8008, supported = 2;
        if (mode == current) return Value(static_cast<int>(camera.Sensor().Get(Prop::GainBoost)));
        if (mode == supported) return Value(camera.Sensor().Chip().Has(Prop::GainBoost));
        Awake(camera).Set(Prop::GainBoost, mode);
        return {};
    });
}

int vx_Blacklevel(uint32_t handle, uint32_t command, void *parameter, uint32_t size)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        CheckPointer(parameter);
        Require(std::ranges::count(blackLevel, command, &Command::number) || size == sizeof(uint32_t));
        RunCommand(blackLevel, {}, camera, command, parameter, size);
    });
}

int vx_SetBlCompensation(uint32_t handle, int32_t mode, int32_t offset, int32_t)
{
    return Call(__func__, handle, [=](CDevice &camera) -> Answer {
        const CSensorBase &sensor = camera.Sensor();
        constexpr int offsetSettable = 0x20;
        const BlackLevelKinds &kinds = KindsOf(camera);
        switch (mode) {
        case askCurrent:
            return Value(sensor.IsAutomaticBlackLevel());
        case 0x8001:
            return Value(sensor.GetBlackLevel());
        case 0x8002:
            return Value(static_cast<int>(StandardMode(camera)));
        case 0x8003:
            return Value(StandardOffset(camera));
        case 0x8004:
            return Value((kinds.offset == kinds.never ? 0 : offsetSettable) | kinds.switches);
        }
        Require(mode >= keep && mode <= 1);
        SetBlackLevel(camera, static_cast<uint32_t>(mode == keep ? sensor.IsAutomaticBlackLevel() : mode),
                      static_cast<uint32_t>(offset == keep ? sensor.GetBlackLevel() : offset));
        return {};
    });
}
