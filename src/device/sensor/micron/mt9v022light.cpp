// Exposure of the MT9V022: by the application, by knee points, and by the sensor's own regulators.
#include "chips/mt9v022.h"
#include "device/sensor/micron/mt9v022.h"
#include <algorithm>

namespace sensor {

using namespace chips::mt9v022;

namespace {

constexpr uint16_t wholeFrame = 0x3FFE, normalKnee = 0x01E0;
constexpr int longestRegulated = 2047; // lines
constexpr double lowestKnee = 57;      // percent of the full signal

} // namespace

// ---- Exposure

double Mt9v022::FrameRate()
{
    if (!Runs(autoFrameRate)) return state.frameRate;
    const LineTiming timing = Timing();
    // A frame lasts as long as the longer of two times: reading with blanking, or the exposure
    // that the regulator has reached. Both are in milliseconds, hence 1000.
    return 1000 / std::max(timing.FrameTime(state.blank), Read(reachedShutter) * timing.line);
}

LineTiming Mt9v022::Timing() const
{
    LineTiming timing = MicronSensor::Timing();
    // The regulators may use shutters that the application can't set: down to one line, and up to
    // 2047 lines when they may also stretch the frame.
    if (Runs(autoExposure)) timing.minShutter = 1;
    if (Runs(autoFrameRate)) timing.maxShutter = longestRegulated;
    return timing;
}

double Mt9v022::Exposure()
{
    // While a regulator sets the exposure, state.exposure is out of date, so the chip is asked.
    return Runs(autoExposure | autoBoth) ? Timing().Exposure(Read(reachedShutter)) : state.exposure;
}

void Mt9v022::Derive()
{
    // The state is checked before the base class uses it. AppendKnees relies on there being one or
    // two points, as it takes the first and the last.
    Require(state.hdr.points.size() == 1 || state.hdr.points.size() == 2, error::unspecified);
    const auto within = [](double value, double min, double max) { return value >= min && value <= max; };
    for (const auto &[x, y] : state.hdr.points)
        Require(within(x, lowestKnee, 100) && within(y, lowestKnee, 100));
    const AutomaticSettings &set = state.automatics;
    Require(within(set.reference, 0, 255) && within(set.speed, 0, 100) &&
            within(set.interval, minInterval, maxInterval) && within(set.highestGain, 0, 100));
    MicronSensor::Derive();
}

// ---- Knee points

void Mt9v022::AppendKnees(RegisterBatch &batch) const
{
    const auto &[on, points] = state.hdr;
    const auto lines = [this](const KneePoint &point) {
        return static_cast<uint16_t>(state.shutter * point.x / 100);
    };
    const auto level = [](const KneePoint &point) {
        // The scale is reversed: y = 57 gives 31, and y = 100 gives 16. With a single point, the
        // second level is therefore fixed at 16.
        return static_cast<uint16_t>(31 - (point.y - lowestKnee) / (100 - lowestKnee) * 15);
    };
    const bool one = points.size() == 1;
    batch.Put(0x15, on ? 0x2800 : 0x8000, 0xFF00);
    batch.Put(rowNoise, on ? 0 : 0x0020, 0x0020); // no row noise correction with knee points
    // Three separate bits: a single knee point, knee points off, and exposure set by the
    // application. The mask leaves the rest of the register alone.
    batch.Put(shutterControl, one << 9 | !on << 8 | !Runs(autoExposure), 0x0301);
    batch.Put(pixelControl, on ? 0x0040 : 0, 0x0040);
    batch.Put(kneeRows1, on ? lines(points.front()) : Runs(autoExposure) ? wholeFrame : normalKnee);
    batch.Put(kneeRows2, on ? lines(points.back()) : wholeFrame);
    batch.Put(kneeLevel1, level(points.front()));
    batch.Put(kneeLevel2, one ? 16 : level(points.back()));
    batch.Put(0x33, 16);
    batch.Put(0x34, on ? 0 : 4);
}

KneeLimits Mt9v022::Knees() const
{
    // The first knee point can't lie in the blanking.
    const int lines = state.triggered ? 0 : Read(reachedShutter);
    // With a shutter of 500 lines and a blanking of 100, 410 lines count as blanked, so the first
    // point can't lie below 82 percent. In triggered mode only the general limit of 57 applies.
    const int blanked = lines - state.blank + 10;
    const double inBlanking = lines > 0 && blanked > 0 ? 100.0 * blanked / lines : 0;
    const double left = std::clamp(inBlanking, lowestKnee, 100.0);
    return {2, {left, lowestKnee}, {100, 100}, {{87, lowestKnee}, {93, 63}}};
}

void Mt9v022::SetPoints(std::vector<KneePoint> next)
{
    // Coordinates out of range are moved to the nearest limit, but an empty list is refused. The
    // limits depend on the shutter reached at this moment. More than two points are left for
    // Derive to refuse.
    Require(!next.empty(), error::unspecified);
    const KneeLimits limits = Knees();
    for (KneePoint &point : next) {
        point.x = std::clamp(point.x, limits.min.x, limits.max.x);
        point.y = std::clamp(point.y, limits.min.y, limits.max.y);
    }
    Adjust(state.hdr.points, std::move(next));
}

// ---- The sensor's own regulators

uint32_t Mt9v022::Supported() const
{
    constexpr uint32_t nameless = 0x8000; // a bit that no command belongs to
    return VX_AUTO_SENSOR_SUPPORTS_EXPOSURE | VX_AUTO_SENSOR_SUPPORTS_GAIN |
           VX_AUTO_SENSOR_SUPPORTS_FRAME_RATE | VX_AUTO_SENSOR_SUPPORTS_REFERENCE |
           VX_AUTO_SENSOR_SUPPORTS_SPEED | nameless;
}

void Mt9v022::AppendRegulators(RegisterBatch &batch) const
{
    const AutomaticSettings &set = state.automatics;
    // The chip counts brightness in steps of four: 232 gives 58, while 255 would give 63 and is
    // held at 59.
    batch.Put(wantedBrightness, std::clamp(set.reference / 4, 10, 59));
    // More speed means less filtering: speed 1 gives 2, 50 gives 1, and 100 gives 0.
    for (const uint32_t filter : {exposureFilter, gainFilter})
        batch.Put(filter, 2 - (set.speed - 1) * 3 / 100);
    for (const uint32_t skip : {exposureInterval, gainInterval}) batch.Put(skip, set.interval);
    batch.Put(highestGain, GainCode(set.highestGain));
    const int longest = Timing().ShutterFor(Runs(autoFrameRate) ? 0 : set.longestExposure);
    batch.Put(highestShutter, std::clamp(longest, row.shutter.min, longestRegulated));

    // The board may still reduce what the chip measures.
    const Size byBoard{onChip.area.Width() / state.area.Width(), onChip.area.Height() / state.area.Height()};
    const Rect window = Unreduced(MeasuredInFrame(Measuring::Brightness), byBoard);
    batch.Put(measuredLeft, window.left);
    batch.Put(measuredRight, window.right);
    batch.Put(measuredTop, window.top);
    batch.Put(measuredBottom, window.bottom);
    // Twelve percent of the window; for 640 x 480 that is 36864 pixels.
    batch.Put(measuredPixels, window.Width() * window.Height() * 12 / 100);

    // Bit 0 is for exposure and bit 1 for gain. Speed 0 halts both, though the functions still
    // count as running.
    batch.Put(regulators, set.speed > 0 ? Runs(autoExposure | autoBoth) | Runs(autoGain | autoBoth) << 1 : 0);
}

void Mt9v022::Switch(Function function, bool on)
{
    Require((function & Functions()) != 0);
    if (on == Runs(function)) return;
    const auto change = [&] {
        if (!on) return End(function);
        // The flag comes first, because Timing depends on it. The blanking then drops to its
        // minimum, so that the exposure alone can lengthen the frame.
        state.automatics.running |= function;
        if (function == autoFrameRate) state.blank = Timing().minBlank;
    };
    Reprogram(change, Frames::KeepRunning);
}

void Mt9v022::End(Function function)
{
    // The frame rate is regulated through the exposure, so it ends with every function but the
    // gain alone. The flags are cleared last: FrameRate and Exposure return the reached values
    // only while their functions run.
    const uint32_t ending = function == autoGain ? autoGain : function | autoFrameRate;
    if (Runs(ending & autoFrameRate)) ChooseFrameRate(FrameRate());
    KeepReached(function);
    state.automatics.running &= ~ending;
}

// Before regulators stand still, the values that they have reached become the settings.
void Mt9v022::KeepReached(uint32_t functions)
{
    // The reached values are read from the chip, so without power the old settings stay.
    if (!IsPowered()) return;
    if (functions & (autoExposure | autoBoth)) state.exposure = Exposure();
    if (functions & (autoGain | autoBoth)) state.gains.master = ReachedGain();
}

double Mt9v022::Get(Value value)
{
    switch (value) {
    case Value::Reference:
        return state.automatics.reference;
    case Value::Speed:
        return state.automatics.speed;
    case Value::Interval:
        return state.automatics.interval;
    case Value::LongestExposure:
        // Taken from the register, so this is the limit in force after clamping, which may differ
        // from the setting.
        return Timing().Exposure(Read(highestShutter));
    case Value::HighestGain:
        return state.automatics.highestGain;
    }
    Fail(error::notSupported);
}

void Mt9v022::Set(Value value, double to)
{
    // Clamping before the cast keeps the number within what an int can hold.
    const auto number = static_cast<int>(std::clamp(to, 0.0, 65535.0));
    AutomaticSettings &set = state.automatics;
    switch (value) {
    case Value::Reference:
        return Adjust(set.reference, number);
    case Value::Speed:
        return Reprogram(
            [&] {
                // Speed 0 halts the regulators, so what they have reached is saved before the new
                // speed is set.
                if (number == 0) KeepReached(set.running);
                set.speed = number;
            },
            Frames::KeepRunning);
    case Value::Interval:
        return Adjust(set.interval, std::clamp(number, minInterval, maxInterval));
    case Value::LongestExposure:
        return Adjust(set.longestExposure, to);
    case Value::HighestGain:
        return Adjust(set.highestGain, std::min(number, 100));
    }
}

// Codes below 16 count as 16, which is gain 0. Code 40 gives 48, and from 66 on the result stays
// at 100.
int Mt9v022::ReachedGain() { return std::min(std::max<int>(Read(reachedGain), 16) * 2 - 32, 100); }

// Undoes the division by four that AppendRegulators applies to the reference.
int Mt9v022::Brightness() { return Read(reachedBrightness) * 4; }

} // namespace sensor
