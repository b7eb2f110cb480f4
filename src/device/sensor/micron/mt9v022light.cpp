// Exposure of the MT9V022: by the application, by knee points, and by the sensor's own regulators.
#include "device/sensor/micron/mt9v022.h"
#include <algorithm>
#include <cmath>

namespace sensor {
namespace {

constexpr uint8_t knee1 = 0x08, knee2 = 0x09;   // lines of the exposure before a knee point
constexpr uint8_t level1 = 0x31, level2 = 0x32; // signal levels of the knee points, 31 down to 16
constexpr uint8_t control = 0x0F, shutterControl = 0x0A;
constexpr uint8_t reachedShutter = 0xBB, reachedGain = 0xBA;
constexpr uint16_t wholeFrame = 0x3FFE, normalKnee = 0x01E0;
constexpr int longestRegulated = 2047; // lines
constexpr double lowestKnee = 57;      // percent of the full signal

} // namespace

// ---- Exposure

double Mt9v022::FrameRate()
{
    if (!(running & autoFrameRate)) return MicronSensor::FrameRate();
    return 1000 / (std::max<int>(FrameLines(), Read(reachedShutter)) * LineTime());
}

Range Mt9v022::Exposures() const
{
    Range range = MicronSensor::Exposures();
    if (running & autoExposure) range.min = ExposureOf(1);
    if (running & autoFrameRate) range.max = ExposureOf(longestRegulated);
    return range;
}

double Mt9v022::Exposure() { return ExposureOf(RegulatesExposure() ? Read(reachedShutter) : shutter); }

double Mt9v022::SetExposure(double ms)
{
    MicronSensor::SetExposure(ms);
    if (hdr) {
        WriteKnees();
    } else {
        Write(knee1, running & autoExposure ? wholeFrame : normalKnee);
    }
    if (version == version1) Write(0x2F, ExposureOf(shutter) < 10 ? 3 : 2);
    return Exposure();
}

// ---- Knee points

void Mt9v022::WriteKnees()
{
    const auto lines = [this](const KneePoint &point) {
        return static_cast<uint16_t>(shutter * point.x / 100);
    };
    Write(knee1, lines(points.front()));
    Write(knee2, lines(points.back()));
}

void Mt9v022::WriteLevels(std::span<const KneePoint> knees)
{
    const auto level = [](const KneePoint &point) {
        return static_cast<uint16_t>(31 - (point.y - lowestKnee) / (100 - lowestKnee) * 15);
    };
    const bool one = knees.size() == 1;
    Change(shutterControl, 0x0200, one ? 0x0200 : 0);
    Write(level1, level(knees.front()));
    Write(level2, one ? 16 : level(knees.back()));
    if (!one) Write(0x33, 16);
}

void Mt9v022::Enable(bool on)
{
    Change(0x15, 0xFF00, on ? 0x2800 : 0x8000);
    Change(0x70, 0x0020, on ? 0 : 0x0020); // no row noise correction with knee points
    Change(shutterControl, 0x0100, on ? 0 : 0x0100);
    Change(control, 0x0040, on ? 0x0040 : 0);
    if (on) {
        WriteKnees();
    } else {
        Write(knee1, running & autoExposure ? wholeFrame : normalKnee);
        Write(knee2, running & autoExposure ? wholeFrame : normalKnee);
    }
    Write(0x34, on ? 0 : 4);
    hdr = on;
}

KneeLimits Mt9v022::Knees()
{
    // The first knee point can't lie in the blanking.
    const int lines = triggered ? 0 : Read(reachedShutter);
    const int blanked = lines - blank + 10;
    const double inBlanking = lines > 0 && blanked > 0 ? 100.0 * blanked / lines : 0;
    const double left = std::clamp(inBlanking, lowestKnee, 100.0);
    return {2, {left, lowestKnee}, {100, 100}, {{87, lowestKnee}, {93, 63}}};
}

void Mt9v022::SetPoints(std::vector<KneePoint> next)
{
    const KneeLimits limits = Knees();
    Require(next.size() == 1 || next.size() == 2, error::unspecified);
    for (KneePoint &point : next) {
        Require(!std::isnan(point.x) && !std::isnan(point.y));
        point.x = std::clamp(point.x, limits.min.x, limits.max.x);
        point.y = std::clamp(point.y, limits.min.y, limits.max.y);
    }
    WriteLevels(next);
    points = std::move(next);
    if (hdr) WriteKnees();
}

// ---- The sensor's own regulators

void Mt9v022::WriteRegulators()
{
    const bool exposure = RegulatesExposure(), gain = running & (autoGain | autoBoth);
    Write(0xAF, speed > 0 ? exposure | gain << 1 : 0);
}

void Mt9v022::Switch(Function function, bool on)
{
    Require((function & (autoExposure | autoGain | autoBoth | autoFrameRate)) != 0);
    const uint32_t before = running;
    ChangeOrUndo([&] { on ? SwitchOn(function) : SwitchOff(function); },
                 [&] {
                     running = before;
                     WriteRegulators();
                 });
}

void Mt9v022::SwitchOn(Function function)
{
    running |= function;
    WriteRegulators();
    if (function == autoExposure) {
        Change(shutterControl, 0x0001, 0);
        Write(knee1, wholeFrame);
    }
    if (function == autoFrameRate) {
        MicronSensor::SetFrameRate(1 / FrameTimes().min);
        Write(0xBD, longestRegulated);
    }
}

// What was reached becomes the setting.
void Mt9v022::SwitchOff(Function function)
{
    if (!(running & function)) return;
    const double frameRate = FrameRate();
    const auto lines = static_cast<uint16_t>(std::max<int>(Read(reachedShutter), row.leastShutter));
    const uint16_t gain = Read(reachedGain);
    const bool followedLight = running & autoFrameRate;
    running &= ~(function == autoGain ? autoGain : function | autoFrameRate);
    WriteRegulators();
    if (followedLight && !(running & autoFrameRate)) {
        MicronSensor::SetFrameRate(frameRate);
        Set(Value::LongestExposure, longestExposure);
    }
    if (function & (autoExposure | autoBoth)) WriteShutter(lines);
    if (function & (autoGain | autoBoth)) Write(0x35, gain);
    if (function == autoExposure) {
        Change(shutterControl, 0x0001, 1);
        if (!hdr) Write(knee1, normalKnee);
    }
}

double Mt9v022::Get(Value value)
{
    switch (value) {
    case Value::Reference:
        return reference;
    case Value::Speed:
        return speed;
    case Value::Interval:
        return interval;
    case Value::LongestExposure:
        return ExposureOf(Read(0xBD));
    case Value::HighestGain:
        return highestGain;
    }
    Fail(error::notSupported);
}

void Mt9v022::Set(Value value, double to)
{
    const auto number = static_cast<int>(std::clamp(to, 0.0, 65535.0));
    switch (value) {
    case Value::Reference:
        Require(number <= 255);
        Write(0xA5, static_cast<uint16_t>(std::clamp(number / 4, 10, 59)));
        reference = number;
        return;
    case Value::Speed:
        Require(number <= 100);
        if (number > 0)
            for (const uint8_t filter : {0xA8, 0xAB})
                Write(filter, static_cast<uint16_t>(2 - (number - 1) * 3 / 100));
        speed = number;
        WriteRegulators();
        return;
    case Value::Interval:
        interval = std::clamp(number, 1, 15);
        for (const uint8_t skip : {0xA6, 0xA9}) Write(skip, static_cast<uint16_t>(interval));
        return;
    case Value::LongestExposure: {
        const double most = Exposures().max;
        const int lines = LinesOf(to > 0 ? std::min(to, most) : most);
        Write(0xBD, static_cast<uint16_t>(std::clamp(lines, row.leastShutter, longestRegulated)));
        longestExposure = to;
        return;
    }
    case Value::HighestGain:
        Write(0x36, static_cast<uint16_t>(std::min(number, 96) / 2 + 16));
        highestGain = std::min(number, 100);
        return;
    }
}

int Mt9v022::ReachedGain() { return std::min(std::max<int>(Read(reachedGain), 16) * 2 - 32, 100); }

int Mt9v022::Brightness() { return Read(0xBC) * 4; }

void Mt9v022::SetWindow(const Rect &next)
{
    const Rect whole = RectOf(0, 0, aoi.Width(), aoi.Height());
    const Rect inside = next.Width() <= 0 || next.Height() <= 0 ? whole : next;
    Require(inside.left >= 0 && inside.top >= 0 && inside.right <= whole.right &&
            inside.bottom <= whole.bottom);
    Write(0x99, static_cast<uint16_t>(inside.left));
    Write(0x9A, static_cast<uint16_t>(inside.right));
    Write(0x9F, static_cast<uint16_t>(inside.top));
    Write(0xA0, static_cast<uint16_t>(inside.bottom));
    Write(0xB0, static_cast<uint16_t>(inside.Width() * inside.Height() * 12 / 100));
    window = inside;
    measured = {whole.Width(), whole.Height()};
}

void Mt9v022::Restore()
{
    for (const Value value : {Value::Reference, Value::Speed, Value::Interval, Value::HighestGain})
        Set(value, Get(value));
    if (longestExposure > 0) Set(Value::LongestExposure, longestExposure);
    for (const Function function : {autoExposure, autoGain, autoBoth, autoFrameRate})
        if (running & function) Switch(function, true);
    WriteLevels(points); // their limits follow from the exposure, which comes later
    if (hdr) Enable(true);
}

} // namespace sensor
