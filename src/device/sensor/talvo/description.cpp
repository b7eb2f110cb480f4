// What a camera behind the SDK can do, according to its features.
#include "device/sensor/talvo/talvo.h"
#include "devicedriver/abilityrecords.h"
#include "devicedriver/talvo/ipl.h"
#include "devicedriver/talvo/sdk.h"
#include "formats/sdkformats.h"
#include <cmath>
#include <numeric>

namespace sensor {
namespace {

using talvo::Features;

constexpr int64_t maxPixels = 1 << 15; // in one direction

// Steps and factors pass through here as well as sizes. A value outside 0 to 32768 fails with
// incompatibleDevice instead of being cut off by the cast, so sums of two results stay far below
// the limit of int.
int SizeOf(int64_t reported)
{
    Require(reported >= 0 && reported <= maxPixels, error::incompatibleDevice);
    return static_cast<int>(reported);
}

struct Direction {
    const char *sensor, *offset, *size;
    int grain; // the library's own step
    int Size::*member;
};
constexpr Direction directions[] = {{"SensorWidth", "OffsetX", "Width", 4, &Size::width},
                                    {"SensorHeight", "OffsetY", "Height", 2, &Size::height}};

// The camera's own figure counts if it has one. Otherwise the reach of the present area is scaled
// up by the present factors: first 0, max 1296 and factor 2 give 2592.
Size SensorSizeOf(Features &camera)
{
    const TalvoAreas areas(camera);
    Size size;
    for (const Direction &way : directions) {
        const int reach = areas.limits.first.*way.member + areas.limits.max.*way.member;
        size.*way.member =
            SizeOf(camera.Find<int64_t>(way.sensor).value_or(reach * areas.factors.*way.member));
    }
    return size;
}

// Collects the bits of both directions, each factor paired with 1 in the other direction. A range
// without a step means that the valid values can be asked for. Otherwise the powers of two within
// the range are taken: 1 to 4 gives 2 and 4.
uint32_t ModesOf(const Features &camera, FactorNames names)
{
    const auto factors = [&](const char *name) {
        if (!camera.CanRead(name)) return std::vector<int64_t>();
        const auto range = camera.Limits<int64_t>(name);
        if (!range.step) return camera.ValidValues(name);
        std::vector<int64_t> powers{2, 4, 8, 16};
        std::erase_if(powers, [&](int64_t power) { return power < range.min || power > range.max; });
        return powers;
    };
    uint32_t modes = 0;
    for (const int64_t factor : factors(names.x)) modes |= ModeWord::Of(static_cast<int>(factor), 1).bits;
    for (const int64_t factor : factors(names.y)) modes |= ModeWord::Of(1, static_cast<int>(factor)).bits;
    return modes;
}

// The gain of a channel, if it can be set. If there is an analogue and a digital one, the one that the camera
// names first.
std::optional<TalvoDescription::Gain> GainOf(Features &camera, const std::string &channel)
{
    if (!camera.Has("GainSelector") || !camera.CanWrite("Gain")) return {};
    for (const std::string &entry : camera.Entries("GainSelector")) {
        if (entry != channel && entry != "Analog" + channel && entry != "Digital" + channel) continue;
        // The selector has to accept the entry before the limits are asked, as they are those of
        // the selected channel.
        if (camera.Try("GainSelector", entry)) return {{entry, {camera.Limits("Gain"), 100}}};
    }
    return {};
}

// Reading a matrix means selecting it, so this changes the camera's choice for a while. Bit n of
// the modes stands for filter n, and is set only if all nine coefficients could be read and one of
// them isn't 0.
void DescribeMatrices(Features &camera, ColorMatrices &to)
{
    constexpr auto choice = "ColorCorrectionMatrix", selector = "ColorCorrectionMatrixValueSelector",
                   coefficient = "ColorCorrectionMatrixValue";
    constexpr double max = 100; // as for the matrix that an application sets
    if (!camera.Has(choice) || !camera.Has(selector) || !camera.Has(coefficient)) return;
    const auto before = camera.Get<std::string>(choice);
    const auto readCoefficient = [&](double &to, int i) {
        // The matrix is stored row by row, so i = 5 asks for "Gain12".
        if (!camera.Try(selector, "Gain" + std::to_string(i / 3) + std::to_string(i % 3))) return false;
        const auto value = camera.Find<double>(coefficient);
        to = std::clamp(value.value_or(0), -max, max);
        return value.has_value();
    };
    const auto read = [&] {
        constexpr const char *filters[] = {"Normal", "BG40", "HQ"};
        for (size_t filter = 0; filter < std::size(filters); filter++) {
            bool whole = camera.Try(choice, filters[filter]);
            for (int i = 0; whole && i < 9; i++) whole = readCoefficient(to.records[filter].matrix[i], i);
            // A camera may list a matrix that it was never given.
            if (whole && std::ranges::any_of(to.records[filter].matrix, std::identity()))
                to.modes |= 1U << filter;
        }
    };
    // The earlier choice comes back either way: through the undo if reading fails, through the
    // line below if it succeeds.
    ChangeOrUndo(read, [&] { camera.Select(choice, before); });
    camera.Select(choice, before);
}

// Whether the camera has a table that takes the library's curve, or every n-th value of it.
bool HasTable(Features &camera)
{
    constexpr int64_t values = 2 * devicedriver::CurveRecord::size;
    if (!camera.Try("LUTSelector", "Raw") || !camera.CanWrite("LUTIndex") || !camera.CanWrite("LUTValue") ||
        !camera.CanWrite("LUTEnable"))
        return false;
    // With half as many entries as there are values, every second value fits. WriteCurve does the
    // same division and refuses a remainder.
    const int64_t last = camera.Limits<int64_t>("LUTIndex").max;
    return last >= 0 && last < values && values % (last + 1) == 0;
}

void DescribeSignal(Features &camera, bool color, TalvoDescription &to)
{
    if (color) DescribeMatrices(camera, to.colors);

    Model &model = to.model;
    const bool hasBlackLevel = camera.Has("BlackLevelSelector");
    // 255 parts, so that ReadBlackLevel can return the part as uint8_t.
    if (hasBlackLevel && camera.Has("BlackLevel")) to.blackLevel = {camera.Limits("BlackLevel"), 255};
    model.blackLevelKinds = {hasBlackLevel && camera.CanRead("BlackLevelAuto"),
                             to.blackLevel ? BlackLevelKinds::always : BlackLevelKinds::never};
    for (const auto &[entry, image] : testPatterns)
        if (camera.Offers("TestPattern", entry)) model.testImages |= image;
    model.ownCurve = HasTable(camera);
}

} // namespace

// A direction whose feature is missing counts as not reduced, with factor 1.
ModeWord ReadMode(const Features &camera, FactorNames names)
{
    const auto factor = [&](const char *name) { return SizeOf(camera.Find<int64_t>(name).value_or(1)); };
    return ModeWord::Of(factor(names.x), factor(names.y));
}

// The limits hold only for the factors read here, so the areas must be built anew after binning or
// subsampling has changed, as WriteModes and ReadBack do.
TalvoAreas::TalvoAreas(Features &camera)
    : factors(FactorsOf(ReadMode(camera, binningNames), ReadMode(camera, subsamplingNames)))
{
    // The result suits both the camera and the library: step 6 and grain 4 give 12. A reported
    // step of 0 counts as 1, since it would otherwise make the common multiple 0.
    const auto stepOf = [](int64_t step, int grain) { return std::lcm(std::max(SizeOf(step), 1), grain); };
    for (const auto &[sensor, offset, size, grain, member] : directions) {
        // The camera reports the largest size that the present offset leaves, rounded down to its step. So
        // the area moves to its first place meanwhile, if it can.
        const auto offsets = camera.Limits<int64_t>(offset);
        const auto place = camera.Get<int64_t>(offset);
        const bool moves = place > offsets.min && camera.Try(offset, offsets.min);
        const auto sizes = camera.Limits<int64_t>(size);
        if (moves) camera.Try(offset, place);
        const int step = limits.sizeStep.*member = stepOf(sizes.step, grain);
        // Rounds up to the step, as a smaller size would be refused: 10 with step 4 becomes 12. A
        // least size of 0 becomes one whole step.
        limits.min.*member = RoundDown(std::max(SizeOf(sizes.min), 1) + step - 1, step);
        limits.first.*member = SizeOf(offsets.min);
        limits.positionStep.*member = stepOf(offsets.step, grain);
        offsetStep.*member = stepOf(offsets.step, 2); // keeps the pattern of the colours
        // If the area couldn't move, the reported size lacks what lies before the offset. At place
        // 64 with first 0, a reported 1216 means 1280.
        const int moved = moves ? 0 : SizeOf(place) - limits.first.*member;
        limits.max.*member = RoundDown(SizeOf(SizeOf(sizes.max) + moved), step);
    }
}

// Parts outside the range count as its nearest end. With 100 parts from 0 to 24, part 50 is 12.
double PartedRange::ValueOf(int part) const
{
    return std::lerp(range.min, range.max, std::clamp(part, 0, parts) / double(parts));
}

int PartedRange::PartOf(double value) const
{
    // Written as a negation so that an empty range and a value that isn't a number also give part
    // 0.
    if (!(range.max > range.min && value > range.min)) return 0;
    const double exact = std::min((value - range.min) / (range.max - range.min), 1.0) * parts;
    // For 12.2 in 0 to 24 with 100 parts, exact is 50.83 and part 51 means 12.24. With a step of
    // 0.1 that is near enough for 51; with 0.01 it isn't, and the result is 50.
    const auto nearest = static_cast<int>(std::lround(exact));
    // The camera may have rounded the value to its own step.
    return std::abs(ValueOf(nearest) - value) <= range.step / 2 + 1e-6 ? nearest : static_cast<int>(exact);
}

TalvoDescription::TalvoDescription(Features &camera)
    : name(talvo::Text(talvo::api.Device_GetModelName, camera.Owner())), type{name, nullptr, 0, 0, 0}
{
    const auto hold = camera.Hold();
    if (camera.Has("PixelFormat")) pixelFormats = camera.Entries("PixelFormat");
    const bool color = formats::HasMosaic(pixelFormats);
    (color ? type.bayer : type.mono) = {talvoSensorId};
    // In hundredths, so 3.45 becomes 345. The small addend keeps a product just below a whole
    // number from losing one in the cast. A missing size ends as 0.
    const double pixelSize = camera.Find<double>("SensorPixelHeight").value_or(0) * 100 + 1e-6;
    type.pixelSize = pixelSize > 0 && pixelSize < UINT16_MAX ? static_cast<uint16_t>(pixelSize) : uint16_t(0);

    const auto filter = camera.Find<std::string>("PixelColorFilter");
    // The index of the colour at the first pixel: 0 red, 1 green, 2 blue. An unknown or missing
    // filter counts as red.
    model.firstColor = filter == "BayerBG" ? 2 : filter == "BayerGR" || filter == "BayerGB" ? 1 : 0;
    model.globalShutter = camera.Find<std::string>("SensorShutterMode") == "Global";
    model.frames.processedOutside = formats::HasPacked10BitFormat(pixelFormats) && talvo::ipl::IsUsable();
    model.frames.substituted = formats::GetSubstitutedTypes(pixelFormats);
    // Mirrored colours are moved by one pixel, so that they begin as before.
    model.hotPixels = {.mono = {{.mirrored = -1}, {.mirrored = -1}}, .color = {}};
    model.size = SensorSizeOf(camera);

    const uint32_t kind = color ? keepsColors : losesColors;
    reductions = {ModesOf(camera, binningNames), kind, ModesOf(camera, subsamplingNames), kind};
    // Both are needed, as reading and writing the mirrors use the two features together.
    mirrors = camera.Has("ReverseX") && camera.Has("ReverseY");
    // Must follow the choice between bayer and mono above, from which FindDials learns whether
    // there are colours.
    FindDials(camera);
    DescribeSignal(camera, color, *this);
}

// ReadBack calls this again, so gains and automatics follow what the camera allows at that time.
void TalvoDescription::FindDials(Features &camera)
{
    constexpr const char *channels[] = {"All", "Red", "Green", "Blue"};
    const bool color = type.bayer[0] != 0;
    // The order matches master, red, green and blue in Gains, which the sensor reaches by the same
    // index. Without colours only the first is looked for.
    for (size_t i = 0; i < (color ? std::size(channels) : 1); i++) gains[i] = GainOf(camera, channels[i]);
    const bool colorGains = gains[1] || gains[2] || gains[3];
    model.masterOnly = {colorGains ? uint16_t(0) : talvoSensorId};
    // Without the exposure bit, TalvoSensor::Exposures returns an empty range.
    model.automatics = VX_AUTO_SUPPORTS_GAIN | VX_AUTO_SUPPORTS_WHITE_BALANCE |
                       (camera.CanWrite(exposureName) ? VX_AUTO_SUPPORTS_EXPOSURE : 0) |
                       (camera.CanWrite(rateName) ? VX_AUTO_SUPPORTS_FRAME_RATE : 0);
}

} // namespace sensor
