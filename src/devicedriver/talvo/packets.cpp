/*
 * Carries out a packet on the features of a camera. The two functions at the end pick a table, one
 * for commands and one for questions, and Run calls the handler that it finds there. A handler
 * takes its arguments from fixed bytes of the packet and puts an answer into the same packet.
 * Handlers share the camera's selectors: LineSource, LineMode and the like belong to the line
 * selected last, so the selector is written before what depends on it.
 */
#include "devicedriver/talvo/packets.h"
#include <algorithm>

using namespace devicedriver;

namespace talvo {
namespace {

struct Job {
    Features &features;
    std::atomic<uint32_t> &frames;
    Packet &packet;
};

constexpr Status done = status::success, missing = status::requestNotSupported;

// ---- Lines

// In a mask of Packet::Lines, bit 0 is line 2 and bit 1 is line 3; in a mask of Packet::TriggerAndFlash, bit
// 0 is line 1 and bit 1 is line 0.
constexpr uint8_t BitOf(int line) { return static_cast<uint8_t>(line < 2 ? 2 >> line : 1 << (line - 2)); }

// Bits are added to those already there, so lines can be put in one by one. The byte has to be
// cleared first, or bits of the request would stay in the answer.
void Add(Packet &packet, size_t offset, uint32_t bits)
{
    packet.Put(offset, static_cast<uint8_t>(packet.Get(offset) | bits));
}

Status GetLevels(const Job &job)
{
    auto &[features, frames, packet] = job;
    if (!features.Has("LineSelector")) return missing;
    const uint8_t group = packet.Get(2);
    if (group != Packet::TriggerAndFlash && group != Packet::ExtraInputs && group != Packet::Lines)
        return done;
    packet.Put(4, uint8_t(0));
    if (features.Has("LineStatusAll")) {
        features.Try("LineSelector", 0);
        const auto all = static_cast<uint32_t>(features.Get<int64_t>("LineStatusAll"));
        Add(packet, 4, group == Packet::TriggerAndFlash ? (all >> 1 & 1) | (all << 1 & 2) : all >> 2);
        return done;
    }
    // Without a common status the lines are read one at a time. A line that can't be selected or
    // has no status keeps its 0.
    for (const int first = group == Packet::TriggerAndFlash ? 0 : 2; const int line : {first, first + 1}) {
        if (features.Try("LineSelector", line) && features.Find<bool>("LineStatus").value_or(false))
            Add(packet, 4, BitOf(line));
    }
    return done;
}

// Takes the step for line 2 and for line 3, even if the other one fails. The step returns whether the camera
// can do what is asked.
Status ForBothLines(const auto &step)
{
    // There are two kinds of failure. A step that returns false makes the answer `missing`; one
    // that breaks off makes it ioError, and this wins if both happen.
    bool able = true;
    const Status answer = TakeSteps(
        status::ioError, [&] { able &= step(2); }, [&] { able &= step(3); });
    return answer == done && !able ? missing : answer;
}

Status SetLevels(const Job &job)
{
    Features &features = job.features;
    if (!HasAll(features, {"UserOutputSelector", "UserOutputValue"})) return missing;
    if (job.packet.Get(2) != Packet::Lines) return done;
    const auto set = [&](int line) {
        return features.Try("UserOutputSelector", LevelName(line)) &&
               features.Try("UserOutputValue", (job.packet.Get(4) & BitOf(line)) != 0);
    };
    const auto shows = [&](int line) {
        return features.Try("LineSelector", LineName(line)) && features.CanBe("LineSource", LevelName(line));
    };
    // The level is written before the line is asked whether it can show it. The answer can
    // therefore be `missing` although the user output has changed.
    return ForBothLines(
        [&](int line) { return !(job.packet.Get(3) & BitOf(line)) || (set(line) && shows(line)); });
}

// The answer has a mask of lines for each use.
void PutUses(Features &features, Packet &packet)
{
    constexpr size_t pwm = 6, trigger = 7, flash = 8, level = 9;
    // One 32-bit zero clears all four masks, bytes 6 to 9, since Add can't take bits away.
    packet.Put(pwm, 0U);
    for (const int line : {2, 3}) {
        const std::string name = LineName(line);
        if (SelectFrameTrigger(features) && features.Offers("TriggerSource", name))
            Add(packet, trigger, BitOf(line));
        if (!features.Has("LineSource") || !features.Try("LineSelector", name)) continue;
        for (const std::string &source : features.Entries("LineSource")) {
            if (source == "PWM0") Add(packet, pwm, BitOf(line));
            if (IsExposure(source)) Add(packet, flash, BitOf(line));
            if (source == LevelName(line)) Add(packet, level, BitOf(line));
        }
    }
}

Status GetDirections(const Job &job)
{
    auto &[features, frames, packet] = job;
    const uint8_t group = packet.Get(2);
    if (group == Packet::Lines && !HasAll(features, {"LineSelector", "LineMode"})) return missing;
    packet.Put(4, uint8_t(0));
    if (group == Packet::Uses) PutUses(features, packet);
    if (group != Packet::Lines) return done;
    for (const int line : {2, 3}) {
        features.Write("LineSelector", line);
        if (features.Get<std::string>("LineMode") == "Output") Add(packet, 4, packet.Get(3) & BitOf(line));
    }
    return done;
}

Status SetDirections(const Job &job)
{
    Features &features = job.features;
    if (!HasAll(features, {"LineSelector", "LineMode", "LineSource"})) return missing;
    if (job.packet.Get(2) != Packet::Lines) return status::ioError;
    return ForBothLines([&](int line) {
        const bool output = job.packet.Get(3) & BitOf(line);
        // A line that can't be selected can't become an output, but a request to make it an input
        // counts as fulfilled. So a packet for both lines can succeed on a camera that has just
        // one of them.
        if (!features.Try("LineSelector", LineName(line))) return !output;
        if (!features.Try("LineMode", output ? "Output" : "Input")) return false;
        if (!output) return true;
        features.Try("LineInverter", false); // a low flash has left it on
        return features.Try("LineSource", LevelName(line));
    });
}

// ---- The flash output

template <uint32_t... functions> constexpr uint32_t setOf = ((1U << functions) | ...);
// Function number n is bit n of a set, the form in which the answer lists what is offered.
// Functions 1 and 3 would give 2 | 8 = 10.
constexpr uint32_t lowFlashes = setOf<VX_FLASH_TRIGGERED_LOW, VX_FLASH_FREE_RUN_LOW>,
                   highFlashes = setOf<VX_FLASH_TRIGGERED_HIGH, VX_FLASH_FREE_RUN_HIGH>;

// What the selected line does. One that does something unknown is switched off.
uint32_t FunctionOfLine(Features &features)
{
    const std::string source = features.Find<std::string>("LineSource").value_or("Off");
    const bool inverted = features.Find<bool>("LineInverter").value_or(false);
    if (source == LevelName(1)) {
        const bool level = !features.Try("UserOutputSelector", source) ||
                           features.Find<bool>("UserOutputValue").value_or(true);
        // The inverter turns the level round: high with the inverter on is a low output, and so is
        // low with it off. A level that can't be read counts as high.
        return level != inverted ? VX_FLASH_STEADY_HIGH : VX_FLASH_STEADY_LOW;
    }
    if (IsExposure(source)) return inverted ? VX_FLASH_TRIGGERED_LOW : VX_FLASH_TRIGGERED_HIGH;
    if (source != "Off") features.Try("LineSource", "Off");
    return VX_FLASH_OFF;
}

void PutFlashOutput(Features &features, Packet &packet)
{
    constexpr uint32_t framesPerTrigger = 1, debounce = 2, triggerDelay = 4;
    if (!features.Has("LineSource") || !features.Try("LineSelector", LineName(1))) return;
    const uint32_t flashes = features.Has("LineInverter") ? lowFlashes | highFlashes : highFlashes;
    uint32_t offered = 0, abilities = 0;
    if (features.CanWrite("LineSource"))
        for (const std::string &source : features.Entries("LineSource")) {
            if (source == "Off") offered |= setOf<VX_FLASH_OFF>;
            if (source == LevelName(1) && features.Try("UserOutputSelector", source) &&
                features.CanWrite("UserOutputValue"))
                offered |= setOf<VX_FLASH_STEADY_HIGH, VX_FLASH_STEADY_LOW>;
            if (IsExposure(source)) offered |= flashes;
            if (source == "Counter0Active" && CanTriggerByCounter(features)) abilities |= framesPerTrigger;
        }
    if (features.Has("LineNoiseFilterDuration")) abilities |= debounce;
    if (features.CanWrite("TriggerDelay")) abilities |= triggerDelay;
    const uint32_t function = FunctionOfLine(features);
    // Nothing is offered if the source can't be changed. What the line does now is then the whole
    // offer, and a flash brings in all of `flashes`.
    if (!offered)
        offered = function == VX_FLASH_TRIGGERED_LOW || function == VX_FLASH_TRIGGERED_HIGH ? flashes
                                                                                            : 1U << function;
    packet.Put(6, function).Put(10, offered).Put(14, abilities);
}

// Some cameras show what their output can do only while their trigger is on.
Status GetFlashOutput(const Job &job)
{
    Features &features = job.features;
    job.packet.Put(6, 0U).Put(10, 0U).Put(14, 0U);
    const bool switches = features.Has("TriggerMode") && features.Try("TriggerSelector", "ExposureStart") &&
                          features.Try("TriggerSource", LineName(0)) &&
                          features.Find<std::string>("TriggerMode") == "Off" &&
                          features.Try("TriggerMode", "On");
    // The second step runs even if the first one fails, so that the camera isn't left waiting for
    // triggers.
    return TakeSteps(
        status::ioError, [&] { PutFlashOutput(features, job.packet); },
        [&] {
            if (switches) features.Write("TriggerMode", "Off");
        });
}

// ---- Pulses

enum : uint8_t { inTicks = 0, inHertz = 1, min = 'd', max = 'e', step = 'f' }; // byte 2

bool HasPwm(const Features &features)
{
    return HasAll(features, {"PWMFrequency", "PWMDutyCycle", "PWMSelector", "PWMTriggerSource",
                             "PWMTriggerActivation", "UserOutputSelector", "UserOutputValue"});
}

// In ticks, the period, high time, run flag and line mask are 32-bit numbers at 6, 10, 14 and 18.
// In hertz, frequency and duty are doubles at 6 and 14, followed by the mask at 22 and the run
// flag at 26.
Status SetPwm(const Job &job)
{
    constexpr double ticksPerSecond = 20e6;
    auto &[features, frames, packet] = job;
    if (!HasPwm(features) || packet.Get(2) > inHertz) return done;
    const bool ticks = packet.Get(2) == inTicks;
    const double period = packet.Get<uint32_t>(6);
    if (ticks && period == 0) return status::invalidParameter;
    // A period of 20000 ticks gives 1000 Hz. With 5000 ticks high the duty is 0.25, which is
    // written as 25.
    const double frequency = ticks ? ticksPerSecond / period : packet.Get<double>(6);
    const double duty = ticks ? packet.Get<uint32_t>(10) / period : packet.Get<double>(14);
    const auto mask = packet.Get<uint32_t>(ticks ? 18 : 22), runs = packet.Get<uint32_t>(ticks ? 14 : 26) & 1;
    // Put this way round, the test refuses NaN too, since comparing it gives false. It stands
    // before the first write, so a refused packet leaves the camera as it was.
    if (!(duty >= 0 && duty <= 1)) return status::invalidParameter;

    features.Write("PWMSelector", "PWM0");
    features.Write("PWMFrequency", frequency);
    features.Write("PWMDutyCycle",
                   static_cast<int64_t>(duty * 100 + 1e-9)); // 0.29 * 100 is a little less than 29
    for (const int line : {1, 2, 3}) {
        if (!(mask & (line == 1 ? uint32_t{VX_PWM_ON_FLASH_OUTPUT} : BitOf(line)))) continue;
        features.Write("LineSelector", LineName(line));
        features.Write("LineSource", "PWM0");
        features.Try("LineInverter", false);
    }
    // Lines 2 and 3 leave the generator when their direction is set. The flash output has no direction.
    if (!(mask & VX_PWM_ON_FLASH_OUTPUT) && features.Try("LineSelector", LineName(1)) &&
        features.Find<std::string>("LineSource") == "PWM0")
        features.Write("LineSource", "Off");
    // What switches the generator is a level that no line shows: it runs while that is high.
    features.Write("PWMTriggerSource", LevelName(0));
    features.Write("PWMTriggerActivation", "LevelHigh");
    features.Write("UserOutputSelector", LevelName(0));
    // Written last: a generator that starts with this already has its frequency, duty and lines.
    features.Write("UserOutputValue", runs != 0);
    return done;
}

Status GetPwm(const Job &job)
{
    const Features &features = job.features;
    if (!HasPwm(features)) return missing;
    // Two doubles at 6 and 14, so the answer ends after 22 bytes. The camera counts in percent and
    // the packet in fractions: 25 becomes 0.25.
    const auto put = [&](double frequency, int64_t percent) {
        job.packet.Put(6, frequency).Put(14, static_cast<double>(percent) / 100);
    };
    const uint8_t what = job.packet.Get(2);
    const auto frequencies = features.Limits("PWMFrequency");
    const auto percents = features.Limits<int64_t>("PWMDutyCycle");
    if (what == inHertz) put(features.Get<double>("PWMFrequency"), features.Get<int64_t>("PWMDutyCycle"));
    if (what == min) put(frequencies.min, percents.min);
    if (what == max) put(frequencies.max, percents.max);
    if (what == step) put(0.1, percents.step);
    return done;
}

// ---- The trigger input, and the link

Status ForceTrigger(const Job &) { return missing; }

Status GetCounters(const Job &job)
{
    // Both numbers are put in before the camera is asked. If its counter can't be selected or
    // read, the second stays 0 and the answer is still `done`.
    job.packet.Put(6, job.frames.load()).Put(10, 0U);
    Attempt([&] {
        if (job.features.Try("CounterSelector", missedTriggerCounter))
            job.packet.Put(10, static_cast<uint32_t>(job.features.Get<int64_t>("CounterValue")));
    });
    return done;
}

Status ResetCounters(const Job &job)
{
    job.frames = 0;
    Attempt([&] {
        if (job.features.Try("CounterSelector", missedTriggerCounter)) job.features.Start("CounterReset");
    });
    return done;
}

Status SetInputFilter(const Job &job)
{
    auto &[features, frames, packet] = job;
    if (!HasAll(features, {"LineSelector", "LineMode"})) return missing;
    constexpr const char *filter = "LineNoiseFilterDuration";
    const double time = packet.Get<uint32_t>(7) / 1000.0; // ns to µs; 0: the least that there is
    Status answer = done;
    for (const std::string &line : features.Entries("LineSelector")) {
        features.Write("LineSelector", line);
        if (features.Get<std::string>("LineMode") != "Input") continue;
        // An input without a filter doesn't end the loop: the inputs after it are still set, and
        // the answer is `missing` all the same.
        if (features.Has(filter))
            features.Write(filter, time > 0 ? time : features.Limits(filter).min);
        else
            answer = missing;
    }
    return answer;
}

Status GetBandwidth(const Job &job)
{
    auto &[features, frames, packet] = job;
    packet.Put(6, 0U);
    if (!features.Has("DeviceLinkCalculatedThroughput")) return missing;
    // In units of 2^20, cut to a whole number: 400000000 gives 381.
    packet.Put(6, static_cast<uint32_t>(features.Get<int64_t>("DeviceLinkCalculatedThroughput") >> 20));
    return done;
}

struct PacketRow {
    Packet::Command command;
    Status (*run)(const Job &);
    // The end of the last field: GetFlashOutput puts four bytes at 14, which makes 18. A handler
    // that writes further needs a larger number here. Commands keep 0.
    size_t room = 0; // that the answer needs
};
constexpr PacketRow commands[] = {
    {Packet::ForceTrigger, ForceTrigger},   {Packet::SetLevels, SetLevels},
    {Packet::ResetTriggers, ResetCounters}, {Packet::SetDirections, SetDirections},
    {Packet::SetDebounce, SetInputFilter},  {Packet::Pwm, SetPwm}};
// Pwm stands in both tables. Which one is searched decides whether the generator is set or read.
constexpr PacketRow questions[] = {{Packet::GetLevels, GetLevels, 5},
                                   {Packet::CountTriggers, GetCounters, 14},
                                   {Packet::GetFlashOutput, GetFlashOutput, 18},
                                   {Packet::GetDirections, GetDirections, 10},
                                   {Packet::Pwm, GetPwm, 22},
                                   {Packet::GetBandwidth, GetBandwidth, 10}};

Status Run(std::span<const PacketRow> table, const Job &job, size_t room)
{
    const auto row = std::ranges::find(table, job.packet.GetCommand(), &PacketRow::command);
    if (row == table.end()) return done;
    if (room < row->room) return status::invalidParameter;
    // Stays the answer if an exception ends the handler.
    Status answer = status::ioError;
    Attempt([&] { answer = row->run(job); });
    return answer;
}

} // namespace

Status HandleIoLineCommand(Features &features, std::atomic<uint32_t> &frames, Packet &packet)
{
    return Run(commands, {features, frames, packet}, sizeof packet);
}

Status HandleIoLineRequest(Features &features, std::atomic<uint32_t> &frames, Packet &packet, size_t room)
{
    return Run(questions, {features, frames, packet}, room);
}

} // namespace talvo
