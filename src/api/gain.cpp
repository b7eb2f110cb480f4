// Gain and black level.
#include "api/sensor.h"
#include "device/facts.h"
#include <algorithm>

namespace {

using namespace api;
using sensor::BlackLevelKinds;
using sensor::Gains;
using sensor::Prop;

constexpr int maxGain = 100;
// The order is part of the interface: callers name a channel by its offset from a base number, and
// that offset is the index here, with the master gain at 0.
constexpr int Gains::*channels[] = {&Gains::master, &Gains::red, &Gains::green, &Gains::blue};

// The range is checked before the chip is asked for its factors, so callers may pass on a number
// from the application unchecked.
int FactorOf(CDevice &camera, int channel, int gain)
{
    Require(gain >= 0 && gain <= maxGain);
    return static_cast<int>(camera.Sensor().Chip().GainFactors(gain)[static_cast<size_t>(channel)]);
}

// The mode is a base number plus a channel. The remainder by 4 gives the channel and the rest
// selects the case, so each base must be a multiple of 4. With a base of 8, a mode of 10 would
// mean channel 2, green.
int GainFactor(CDevice &camera, uint32_t mode, uint32_t value)
{
    const int channel = static_cast<int>(mode % std::size(channels));
    Gains gains = camera.Sensor().GetHardwareGains();
    switch (mode - mode % std::size(channels)) {
    case VX_GAIN_FACTOR_GET:
        return FactorOf(camera, channel, gains.*channels[channel]);
    case VX_GAIN_FACTOR_GET_DEFAULT:
        return FactorOf(camera, channel, camera.Sensor().Chip().StandardGains().*channels[channel]);
    case VX_GAIN_FACTOR_GET_OF_GAIN:
        // A value too large for int turns negative in the cast and fails the range check in
        // FactorOf.
        return FactorOf(camera, channel, static_cast<int>(value));
    case VX_GAIN_FACTOR_SET:
        // While IsWatched holds, nothing is set. The call still succeeds and answers with the
        // factor of the gain in force.
        if (IsWatched(camera)) return FactorOf(camera, channel, gains.*channels[channel]);
        // The caller gives a factor, but the sensor is set by gain, so the chip looks for a gain
        // that fits. The factor returned below is that of the gain found, which needn't equal the
        // requested one.
        const auto gain = AwakeSensor(camera).Chip().FindGain(channel, value);
        Require(gain.has_value());
        gains.*channels[channel] = *gain;
        camera.Change([&] {
            // Setting the master gain by hand ends the automatic gain; setting a color leaves it
            // running.
            if (channel == VX_GAIN_MASTER) camera.automatics.EndGain();
            camera.Sensor().SetHardwareGain(gains);
        });
        return FactorOf(camera, channel, *gain);
    }
    Fail(error::invalidParameter);
}

// ---- Black level

BlackLevelKinds KindsOf(CDevice &camera) { return camera.Sensor().Chip().BlackLevels(); }
uint32_t StandardMode(CDevice &camera) { return camera.Sensor().DefaultSettings().automaticBlackLevel; }
uint32_t StandardOffset(CDevice &camera) { return camera.Sensor().Chip().StandardBlackLevel(); }

// Both ways of setting the black level, by command and by vx_SetBlCompensation, end here. The
// check of the range makes the cast to eight bits lossless. If neither mode nor offset would
// change, the sensor is woken but not written to.
void SetBlackLevel(CDevice &camera, uint32_t mode, uint32_t offset)
{
    Require(offset <= 255);
    CSensorBase &sensor = AwakeSensor(camera);
    if ((mode != 0) == sensor.IsAutomaticBlackLevel() && offset == sensor.GetBlackLevel()) return;
    sensor.SetBlackLevel(mode != 0, static_cast<uint8_t>(offset));
}

void SetMode(CDevice &camera, uint32_t mode)
{
    Require(mode <= VX_BLACK_LEVEL_AUTOMATIC);
    // A sensor with a single mode still accepts that one, so setting the default mode doesn't
    // fail.
    Require(mode == StandardMode(camera) || KindsOf(camera).switches, error::notSupported);
    const uint8_t offset = camera.Sensor().GetBlackLevel();
    // Only the step from manual to automatic takes the offset that the chip prefers for automatic
    // mode, if it has one. With a preferred offset of 16, a manual 40 becomes 16; asking for
    // automatic again later keeps the offset then in force.
    const bool begins = mode && !camera.Sensor().IsAutomaticBlackLevel();
    SetBlackLevel(camera, mode, begins ? KindsOf(camera).automaticOffset.value_or(offset) : offset);
}

void SetOffset(CDevice &camera, uint32_t offset)
{
    // The kind manualOnly passes here in either mode; only sensors whose offset can never be set
    // are refused.
    Require(KindsOf(camera).offset != BlackLevelKinds::never, error::notSupported);
    SetBlackLevel(camera, camera.Sensor().IsAutomaticBlackLevel(), offset);
}

uint32_t GetBlackLevelModes(CDevice &camera)
{
    // KindsOf returns a copy, and binding it to a constant reference keeps it alive until the
    // function ends.
    const BlackLevelKinds &kinds = KindsOf(camera);
    // For the kind manualOnly the answer depends on the present mode, so an application has to ask
    // again after it has changed the mode.
    const bool hasOffset = kinds.offset == kinds.always ||
                           (kinds.offset == kinds.manualOnly && !camera.Sensor().IsAutomaticBlackLevel());
    return (kinds.switches ? VX_BLACK_LEVEL_AUTOMATIC : 0) | (hasOffset ? VX_BLACK_LEVEL_OFFSET : 0);
}

uint32_t GetMode(CDevice &camera) { return camera.Sensor().IsAutomaticBlackLevel(); }
VxIntegerRange GetOffsetRange(CDevice &) { return {0, 255, 1}; }
uint32_t GetOffset(CDevice &camera) { return camera.Sensor().GetBlackLevel(); }

constexpr Command blackLevel[] = {
    Row<GetBlackLevelModes>(VX_BLACK_LEVEL_GET_SUPPORTED),
    Row<StandardMode>(VX_BLACK_LEVEL_GET_MODE_DEFAULT),
    Row<GetMode>(VX_BLACK_LEVEL_GET_MODE),
    Row<SetMode>(VX_BLACK_LEVEL_SET_MODE),
    Row<StandardOffset>(VX_BLACK_LEVEL_GET_OFFSET_DEFAULT),
    Row<GetOffsetRange>(VX_BLACK_LEVEL_GET_OFFSET_RANGE),
    Row<GetOffset>(VX_BLACK_LEVEL_GET_OFFSET),
    Row<SetOffset>(VX_BLACK_LEVEL_SET_OFFSET),
};

} // namespace

// The master argument is also a command: certain ranges of it ask for a present or a standard gain
// of one channel and ignore the other arguments. These are handled first, so a query neither wakes
// the sensor nor changes a gain.
int vx_SetHardwareGain(uint32_t handle, int32_t master, int32_t red, int32_t green, int32_t blue)
{
    return Call(__func__, handle, [=](CDevice &camera) -> Answer {
        constexpr int current = VX_GAIN_QUERY, standard = VX_GAIN_QUERY_DEFAULT,
                      automaticMaster = VX_AUTO_SET_GAIN;
        if (master >= current && master <= current + VX_GAIN_BLUE)
            return Value(camera.Sensor().GetHardwareGains().*channels[master - current]);
        if (master >= standard && master <= standard + VX_GAIN_BLUE)
            return Value(camera.Sensor().Chip().StandardGains().*channels[master - standard]);

        // A request for automatic master gain is no gain itself. As VX_KEEP it passes the range
        // check and leaves the master gain as it is until the automatic control changes it.
        const int requested[] = {master == automaticMaster ? VX_KEEP : master, red, green, blue};
        CSensorBase &sensor = AwakeSensor(camera);
        Require(std::ranges::all_of(requested, [](int gain) { return gain >= VX_KEEP && gain <= maxGain; }));
        // The numbers have been checked by now, so a wrong one fails even here, but valid ones are
        // dropped and the call succeeds.
        if (IsWatched(camera)) return {};
        // Even a color gain of 0 counts as a request for color, so it fails on a chip without
        // color gains.
        const bool colors =
            std::ranges::any_of(requested + 1, requested + 4, [](int gain) { return gain != VX_KEEP; });
        Require(!colors || sensor.Chip().HasColorGains(), error::notSupported);
        // A gain that the sensor lacks is 0.
        for (size_t channel = 0; channel < std::size(requested); channel++)
            Require(requested[channel] <= 0 || HasGain(sensor.Chip(), channel), error::notSupported);
        Require(master != automaticMaster || camera.automatics.Supported() & VX_AUTO_SUPPORTS_GAIN,
                error::unspecified);
        // Only the given channels are replaced, and the set is written at once. From 10, 20, 30,
        // 40, a call with 50, VX_KEEP, 0, VX_KEEP gives 50, 20, 0, 40.
        Gains gains = sensor.GetHardwareGains();
        for (size_t channel = 0; channel < std::size(requested); channel++)
            if (requested[channel] != VX_KEEP) gains.*channels[channel] = requested[channel];
        // With VX_KEEP as the master gain, the automatic gain goes on or stays off as before.
        camera.Change([&] {
            if (master == automaticMaster)
                camera.automatics.SwitchGain(true);
            else if (master != VX_KEEP)
                camera.automatics.EndGain();
            sensor.SetHardwareGain(gains);
        });
        return {};
    });
}

// Any failure returns -1, as its code could be taken for a factor.
int vx_SetHWGainFactor(uint32_t handle, uint32_t mode, uint32_t value)
{
    int factor = VX_FAILURE;
    // The body runs before Call returns, so it may write to the local variable. If it throws, the
    // assignment doesn't take place and the start value is returned.
    Call(__func__, handle, [&](CDevice &camera) { return Value(factor = GainFactor(camera, mode, value)); });
    return factor;
}

int vx_SetGainBoost(uint32_t handle, uint32_t mode)
{
    return Call(__func__, handle, [=](CDevice &camera) -> Answer {
        // The two queries are answered before AwakeSensor, so asking doesn't wake the sensor.
        if (mode == VX_GAIN_QUERY_BOOST) return Value(static_cast<int>(camera.Sensor().Get(Prop::GainBoost)));
        if (mode == VX_GAIN_QUERY_BOOST_SUPPORTED) return Value(camera.Sensor().Chip().HasGainBoost());
        AwakeSensor(camera).Set(Prop::GainBoost, mode);
        return {};
    });
}

int vx_Blacklevel(uint32_t handle, uint32_t command, void *parameter, uint32_t size)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        CheckPointer(parameter);
        // A known command has its size judged by RunCommand. An unknown one must have four bytes
        // first, so a wrong size is reported ahead of the unknown number.
        Require(HasCommand(blackLevel, command) || size == sizeof(uint32_t));
        RunCommand(blackLevel, {}, camera, command, parameter, size);
    });
}

int vx_SetBlCompensation(uint32_t handle, int32_t mode, int32_t offset, int32_t)
{
    return Call(__func__, handle, [=](CDevice &camera) -> Answer {
        const CSensorBase &sensor = camera.Sensor();
        const BlackLevelKinds &kinds = KindsOf(camera);
        switch (mode) {
        case VX_QUERY:
            return Value(sensor.IsAutomaticBlackLevel());
        case VX_BLACK_LEVEL_QUERY_OFFSET:
            return Value(sensor.GetBlackLevel());
        case VX_BLACK_LEVEL_QUERY_MODE_DEFAULT:
            return Value(static_cast<int>(StandardMode(camera)));
        case VX_BLACK_LEVEL_QUERY_OFFSET_DEFAULT:
            return Value(static_cast<int>(StandardOffset(camera)));
        case VX_BLACK_LEVEL_QUERY_SUPPORTED:
            // An offset that can be set in manual mode only counts as settable here, whatever the
            // present mode is. GetBlackLevelModes leaves it out while the automatic mode is on.
            return Value((kinds.offset == kinds.never ? 0 : VX_BLACK_LEVEL_OFFSET_SETTABLE) | kinds.switches);
        }
        Require(mode >= VX_KEEP && mode <= VX_BLACK_LEVEL_AUTOMATIC);
        // A sensor with a single mode keeps it, and VX_QUERY returns it; others may refuse a mode at present.
        const bool keeps = mode == VX_KEEP || !sensor.Chip().GetModel().blackLevelKinds.switches;
        // VX_KEEP stands for the present value in either argument. Any other negative offset
        // becomes a huge number in the cast, -5 for example 4294967291, and fails the range check
        // in SetBlackLevel. Unlike SetMode, this keeps the offset when automatic mode begins.
        SetBlackLevel(camera, static_cast<uint32_t>(keeps ? sensor.IsAutomaticBlackLevel() : mode),
                      static_cast<uint32_t>(offset == VX_KEEP ? sensor.GetBlackLevel() : offset));
        return {};
    });
}
