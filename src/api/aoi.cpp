// Which part of the sensor makes the picture, where brightness and colours are measured in it, and how the
// picture is reduced and mirrored.
#include "api/sensor.h"
#include <algorithm>
#include <cstring>

// Applications pass this record together with its size, so the layout is a contract with programs
// already built. A change of the size stops the build here instead of shifting what they read.
static_assert(sizeof(VxAlternatingArea) == 112);

namespace {

using namespace api;
using sensor::AoiEntry;
using sensor::AoiLimits;
using sensor::AreaPart;
using sensor::AreaRules;
using sensor::Measuring;
using sensor::ModeWord;
using sensor::Size;

VxRect RecordOf(const Rect &area) { return {area.left, area.top, area.Width(), area.Height()}; }
VxSize RecordOf(const Size &size) { return {size.width, size.height}; }

const Rect &Area(CDevice &camera) { return camera.Sensor().GetPicture().area; }
PlaceAtAoi PlacesAtAoi(CDevice &camera) { return camera.Sensor().Chip().Current().placeAtAoi; }
AoiLimits Limits(CDevice &camera) { return camera.Sensor().GetAoiLimits(); }

// ---- The image area

struct Position : Place {
    PlaceAtAoi placeAtAoi;
};

// Splits what the application passes into a coordinate, in the low 15 bits, and flags above it,
// for each axis by itself. 0x10064 means place 100 with the absolute flag in its old form.
Position ReadPosition(CDevice &camera, int32_t x, int32_t y)
{
    constexpr int32_t coordinate = 0x7FFF;
    constexpr int32_t oldAbsolute = 0x10000; // as old applications ask for VX_AOI_ABSOLUTE
    constexpr int32_t absolute = oldAbsolute | VX_AOI_ABSOLUTE | VX_POSITION_ABSOLUTE;
    // One foreign bit in either value refuses the whole position, and the largest place that gets
    // through is 32767.
    Require(((x | y) & ~(coordinate | absolute)) == 0);
    // The lines of a partial readout have a position of their own: VX_FEATURE_SET_PARTIAL_POSITION.
    Require((y & coordinate) == 0 || !camera.Sensor().Chip().IsPartialReadout());
    return {{x & coordinate, y & coordinate}, {(x & absolute) != 0, (y & absolute) != 0}};
}

void Apply(CDevice &camera, const Position &position, int32_t width, int32_t height,
           AreaPart part = AreaPart::all)
{
    // A coarse range, not the sensor's own limits.
    Require(width >= 16 && width <= 0xFFFF && height >= 1 && height <= 0xFFFF);
    camera.Sensor().SetAoi(RectOf(position.x, position.y, width, height), part, position.placeAtAoi);
}

void SetArea(CDevice &camera, VxRect area)
{
    Apply(camera, ReadPosition(camera, area.x, area.y), area.width, area.height);
}

void SetPosition(CDevice &camera, VxPoint position)
{
    Apply(camera, ReadPosition(camera, position.x, position.y), Area(camera).Width(), Area(camera).Height(),
          AreaPart::place);
}

void SetSize(CDevice &camera, VxSize size)
{
    // Built from the present area and not by ReadPosition, so the place and its flags stay as they
    // are, and a partial readout doesn't refuse a size because its top isn't 0.
    const Position present{{Area(camera).left, Area(camera).top}, PlacesAtAoi(camera)};
    Apply(camera, present, size.width, size.height, AreaPart::size);
}

uint32_t CanMove(CDevice &camera) { return !camera.IsCcdSensor() && !camera.Sensor().GetModule(); }

void Move(CDevice &camera, VxPoint position)
{
    Require(CanMove(camera), error::notSupportedByCamera);
    const Position next = ReadPosition(camera, position.x, position.y);
    // A move can't switch the flags. If x is absolute now, the application has to pass the flag
    // with x again.
    Require(next.placeAtAoi == PlacesAtAoi(camera));
    camera.Sensor().MoveAoi(next.x, next.y);
}

VxRect GetArea(CDevice &camera) { return RecordOf(Area(camera)); }
VxPoint GetPosition(CDevice &camera) { return {Area(camera).left, Area(camera).top}; }
VxSize GetSize(CDevice &camera) { return {Area(camera).Width(), Area(camera).Height()}; }

// One function for points and sizes: a limit's width becomes x and its height y when Record is a
// VxPoint.
template <class Record, Size AoiLimits::*limit> Record GetLimit(CDevice &camera)
{
    const Size value = Limits(camera).*limit;
    return {value.width, value.height};
}

template <bool PlaceAtAoi::*axis> uint32_t IsAbsolute(CDevice &camera)
{
    return PlacesAtAoi(camera).*axis ? VX_AOI_ABSOLUTE : 0;
}

bool ReportsSteps(CDevice &camera) { return camera.Sensor().Chip().GetModel().quirks.reportsSteps; }
VxSize GetSizeStep(CDevice &camera)
{
    return RecordOf(ReportsSteps(camera) ? Limits(camera).sizeStep : Size());
}

VxPoint GetMaxPosition(CDevice &camera)
{
    // SetAlternatingArea uses the result as its bound, so this empty answer allows 0, 0 alone
    // there.
    if (!ReportsSteps(camera) || camera.Sensor().GetModule()) return {}; // modules only have whole formats
    const AoiLimits limits = Limits(camera);
    // The integer division rounds down to a step: with a whole of 1936, a size of 1284 and a step
    // of 8, 652 are left, which makes 648. The first allowed place is added afterwards.
    const auto greatest = [](int whole, int size, int step) { return (whole - size) / step * step; };
    return {limits.first.width + greatest(limits.max.width, Area(camera).Width(), limits.positionStep.width),
            limits.first.height +
                greatest(limits.max.height, Area(camera).Height(), limits.positionStep.height)};
}

VxSize GetMaxSize(CDevice &camera)
{
    const AoiLimits limits = Limits(camera);
    // Such models report the whole size wherever the area lies. For the others the greatest size
    // shrinks as the area moves away from the first place: at 100, with 1936, a first place of 0
    // and a step of 8, 1836 becomes 1832.
    if (camera.Sensor().Chip().GetModel().reportsWholeSize) return RecordOf(limits.max);
    const Rect &area = Area(camera);
    return {sensor::RoundDown(limits.max.width + limits.first.width - area.left, limits.sizeStep.width),
            sensor::RoundDown(limits.max.height + limits.first.height - area.top, limits.sizeStep.height)};
}

VxRect GetSensorArea(CDevice &camera)
{
    const CSensorBase &sensor = camera.Sensor();
    const auto [x, y] = FactorsOf(sensor.GetBinning(), sensor.GetSubsampling());
    // Scales a length of the image back to sensor pixels, by the reduction and then by the scaler,
    // and the cast cuts off the fraction. With factors of 2 and 1.5, a left of 101 gives 303 and
    // then 302 as an even number, and a width of 321 gives 963 and then 960 as a multiple of 4.
    const auto on = [&](int pixels) {
        return static_cast<int>(pixels * sensor.Chip().Current().scaler.factor);
    };
    const Rect image = Area(camera);
    return {on(image.left * x) & ~1, on(image.top * y) & ~1, on(image.Width() * x) & ~3,
            on(image.Height() * y) & ~1};
}

// ---- Where automatics measure

void SetMeasuring(CDevice &camera, Measuring kind, const VxRect &area)
{
    // An empty area is refused here. vx_SetAOI allows one and puts the whole picture in its place
    // before it gets this far.
    Require(area.x >= 0 && area.y >= 0 && area.width > 0 && area.height > 0);
    Require(area.x <= 0xFFFF && area.y <= 0xFFFF && area.width <= 0xFFFF && area.height <= 0xFFFF);
    CSensorBase &sensor = camera.Sensor();
    Require(!sensor.GetModule(), error::notSupported); // it measures by itself
    if (kind == Measuring::WhiteBalance) {
        const uint32_t mode = camera.capture.GetColorMode();
        const formats::PixelLayout &layout = formats::LayoutOf(mode);
        const bool rgb = layout.family == layout.Color && layout.Bytes() > 1;
        // The colour mode is judged before the sensor, so a monochrome sensor in a mode without
        // colours answers whiteBalanceColorMode. A colour layout of a single byte isn't enough
        // either.
        const KEM_RETURN_CODE refusal = !rgb                       ? error::whiteBalanceColorMode
                                        : !sensor.Chip().IsColor() ? error::invalidParameter
                                                                   : error::none;
        // Clears the area before the refusal leaves the function; otherwise an area set earlier
        // would stay in force after the failed call.
        if (refusal) sensor.SetMeasuringArea(kind, {});
        Require(refusal == error::none, refusal);
    }
    sensor.SetMeasuringArea(kind, RectOf(area.x, area.y, area.width, area.height));
}

template <Measuring kind> void SetMeasuring(CDevice &camera, VxRect area)
{
    SetMeasuring(camera, kind, area);
}
template <Measuring kind> VxRect GetMeasuring(CDevice &camera)
{
    return RecordOf(camera.Sensor().GetMeasuringArea(kind));
}

// ---- Several areas in one frame

AreaRules RulesOf(CDevice &camera)
{
    const AreaRules rules = camera.Sensor().Chip().GetAreaRules();
    // A capacity of 0 means that the sensor can't read several areas, so the callers of this
    // function need no test of their own.
    Require(rules.capacity > 0, error::notSupported);
    return rules;
}

std::span<VxAoiEntry> EntriesOf(CDevice &camera, const VxAoiList &record)
{
    // The count has to be the whole capacity, even if fewer areas are wanted. The span lies in the
    // application's memory, so what is written to it reaches the application at once.
    Require(record.count == RulesOf(camera).capacity);
    CheckPointer(record.entries);
    return {record.entries, record.count};
}

void CopyEntries(const std::vector<AoiEntry> &from, std::span<VxAoiEntry> to)
{
    std::ranges::transform(from, to.begin(), [](const AoiEntry &entry) {
        return VxAoiEntry{entry.x, entry.y, entry.width, entry.height, entry.status};
    });
}

// Reads and checks the application's list, and writes the status of each entry into it.
std::vector<AoiEntry> ReadList(CDevice &camera, VxAoiList &record)
{
    Require(!camera.sequencer.IsInUse(), error::notSupported);
    const auto given = EntriesOf(camera, record);
    std::vector<AoiEntry> entries;
    for (const VxAoiEntry &entry : given)
        entries.push_back({entry.x, entry.y, entry.width, entry.height, entry.status});
    const bool valid = camera.Sensor().CheckAoiList(entries).has_value();
    // Copied back before the refusal, so that the application finds out which entry is wrong.
    CopyEntries(entries, given);
    Require(valid);
    return entries;
}

void CheckList(CDevice &camera, VxAoiList &record) { ReadList(camera, record); }
void SetList(CDevice &camera, VxAoiList &record) { camera.Sensor().SetAoiList(ReadList(camera, record)); }
void ResetList(CDevice &camera) { camera.Sensor().ResetAoiList(); }

void GetList(CDevice &camera, VxAoiList &record)
{
    std::vector<AoiEntry> entries = camera.Sensor().GetAoiList().entries;
    // Fills up to the capacity, so that CopyEntries overwrites all entries of the application's
    // list; what stood in the rest would otherwise look like areas in use.
    entries.resize(RulesOf(camera).capacity, {.status = VX_AOI_EMPTY});
    CopyEntries(entries, EntriesOf(camera, record));
}
void GetListExample(CDevice &camera, VxAoiList &record)
{
    CopyEntries(RulesOf(camera).Propose(), EntriesOf(camera, record));
}
VxSize GetMinEntry(CDevice &camera) { return RecordOf(RulesOf(camera).minArea); }
uint32_t IsListSet(CDevice &camera) { return IsAoiListActive(camera); }

uint32_t GetListCapacity(CDevice &camera)
{
    // Reads the rules directly and not through RulesOf, so a sensor without such areas answers 0
    // and no error.
    return static_cast<uint32_t>(camera.Sensor().Chip().GetAreaRules().capacity);
}

// ---- The old forms of a list. One is for sensors that read whole lines.

bool ReadsStripes(CDevice &camera) { return camera.Sensor().Chip().GetAreaRules().AreStripes(); }
bool HasGrid(CDevice &camera) { return camera.Sensor().Chip().GetAreaRules().AreGrid(); }
uint32_t GetOldForms(CDevice &camera)
{
    return (HasGrid(camera) ? VX_AOI_FORM_GRID : 0) | (ReadsStripes(camera) ? VX_AOI_FORM_STRIPES : 0);
}

// Sensors with neither of the old forms ignore this call, as they do the one for a grid.
void SetStripes(CDevice &camera, std::span<std::byte> record)
{
    // Comes before the test of the size, so even a record of a wrong size is ignored on such a
    // sensor.
    if (!GetOldForms(camera)) return;
    Require(ReadsStripes(camera), error::notSupported);
    std::array<VxStripe, 8> stripes;
    Require(record.size() == sizeof stripes);
    Require(!camera.sequencer.IsInUse(), error::notSupported);
    std::memcpy(&stripes, record.data(), sizeof stripes);
    const int step = RulesOf(camera).step.height;
    sensor::AreaGrid::Strips used;
    // free is the first line after the stripe before, so the stripes have to come in rising order
    // and without overlap. With a step of 4, a stripe from 10 to 31 becomes top 8 with 20 lines,
    // and the next one has to start at 28 or later. As free is a multiple of the step, rounding
    // the next top down can't bring it below free.
    for (int free = 0; const auto &[first, end] : stripes) {
        if (first == 0 && end == 0) continue;
        Require(first >= free && end > first);
        const int top = sensor::RoundDown(first, step), lines = sensor::RoundDown(end - first, step);
        // Fails if the top is taken, which happens after a stripe shorter than a step: with a step
        // of 4, 9 to 11 has 0 lines at top 8, and a stripe from 10 would start at 8 too.
        Require(used.emplace(top, lines).second);
        free = top + lines;
    }
    camera.Sensor().SetStripes(used);
}

void GetStripes(CDevice &camera, std::array<VxStripe, 8> &stripes)
{
    Require(ReadsStripes(camera), error::notSupported);
    stripes = {};
    const sensor::AreaGrid::Strips used = camera.Sensor().GetStripes();
    // The used stripes go to the end of the record: three of them fill places 5 to 7. The zeros
    // before them are what SetStripes skips, so the record can be set again as it is.
    for (size_t i = stripes.size() - used.size(); const auto &[top, lines] : used)
        stripes[i++] = {top, top + lines};
}

void ResetStripes(CDevice &camera)
{
    // A sensor with neither form gets through and has its list reset; one that has the grid alone
    // is refused.
    Require(ReadsStripes(camera) || !HasGrid(camera), error::notSupported);
    ResetList(camera);
}

// ---- The other old form: two columns and two rows

void SetGrid(CDevice &camera, std::span<std::byte> record)
{
    if (!GetOldForms(camera)) return;
    Require(HasGrid(camera) && !camera.sequencer.IsInUse(), error::notSupported);
    VxAoiGrid grid;
    Require(record.size() == sizeof grid);
    // The rounding below works on this copy, so the application's record keeps its values.
    std::memcpy(&grid, record.data(), sizeof grid);
    const AoiLimits limits = Limits(camera);
    // Rounds the length first and then the start, and derives the end from both. With steps of 8
    // for the place and 4 for the size, a strip from 13 to 50 has length 37, so 36, and becomes 8
    // to 44.
    const auto round = [](VxStripe &strip, int placeStep, int sizeStep) {
        Require(strip.first >= 0 && strip.end >= strip.first);
        const int size = sensor::RoundDown(strip.end - strip.first, sizeStep);
        strip.first = sensor::RoundDown(strip.first, placeStep);
        strip.end = strip.first + size;
        return size;
    };
    std::vector<AoiEntry> entries;
    for (VxStripe &row : grid.rows)
        for (VxStripe &column : grid.columns) {
            // A strip passes through here once for each strip of the other direction. That does no
            // harm, since a rounded strip doesn't change again.
            const int width = round(column, limits.positionStep.width, limits.sizeStep.width),
                      height = round(row, limits.positionStep.height, limits.sizeStep.height);
            entries.push_back({column.first, row.first, width, height, VX_AOI_IN_USE});
        }
    // The first row and column have to be real. The sizes of the others aren't tested here, so a
    // second row or column may be empty.
    Require(entries[0].width >= limits.min.width && entries[0].height >= limits.min.height);
    camera.Sensor().SetBriefAoiList(std::move(entries));
}

VxAoiGrid GetGrid(CDevice &camera)
{
    Require(HasGrid(camera), error::notSupported);
    VxAoiGrid record{};
    const sensor::AoiList &list = camera.Sensor().GetAoiList();
    if (!list.active) return record;
    const sensor::AreaGrid grid(list.entries);
    for (size_t i = 0; const auto &[x, width] : grid.columns) record.columns[i++] = {x, x + width};
    for (size_t i = 0; const auto &[y, height] : grid.rows) record.rows[i++] = {y, y + height};
    return record;
}

void ResetGrid(CDevice &camera)
{
    Require(HasGrid(camera) && !camera.Sensor().GetAlternatingAreas() &&
                !camera.Sensor().Chip().IsPartialReadout(),
            error::notSupported);
    if (camera.Sensor().GetAoiList().active) return camera.Sensor().ResetAoiList();
    // The empty position is place 0, 0 with neither axis absolute, so this also takes back the
    // flags.
    Apply(camera, {}, Limits(camera).max.width, Limits(camera).max.height);
}

// ---- Areas that take turns

sensor::AlternatingAreas AlternatingAreasOf(CDevice &camera)
{
    Require(camera.Sensor().Chip().AlternatesAreas(), error::notSupported);
    sensor::AlternatingAreas alternating = camera.Sensor().GetAlternatingAreas();
    // An area without a place of its own follows the main one, even before it takes turns.
    const sensor::Setup &main = camera.Sensor().Chip().Current();
    for (sensor::AlternatingArea &alternate : alternating.areas)
        if (!alternate.placed && !alternate.detached)
            alternate.exposure = main.exposure, alternate.gain = main.gains.master;
    return alternating;
}

sensor::AlternatingArea &Chosen(sensor::AlternatingAreas &alternating, const VxAlternatingArea &record)
{
    // The record names one area by its bit, and the bit's number is the index: 4 leads to
    // areas[2]. Two bits at once, none, or one outside the mask are refused.
    Require(std::has_single_bit(record.area) && (record.area & alternating.all));
    return alternating.areas[std::countr_zero(record.area)];
}

void GetAlternatingArea(CDevice &camera, VxAlternatingArea &record)
{
    sensor::AlternatingAreas alternating = AlternatingAreasOf(camera);
    const sensor::AlternatingArea &alternate = Chosen(alternating, record);
    // The braces build a whole record before it is assigned, so record.area is still the one asked
    // for. The empty braces zero the fields between, and the values have to follow the order of
    // the fields.
    record = {record.area,
              alternate.frames,
              alternate.x,
              alternate.y,
              alternate.exposure,
              alternate.gain,
              {},
              alternate.detached,
              {},
              alternate.placed,
              {}};
}

void SetAlternatingArea(CDevice &camera, VxAlternatingArea &record)
{
    sensor::AlternatingAreas alternating = AlternatingAreasOf(camera);
    Require(!IsAoiListActive(camera) && !camera.Sensor().Chip().Current().test.image, error::notSupported);
    const VxPoint max = GetMaxPosition(camera);
    Require(record.x >= 0 && record.x <= max.x && record.y >= 0 && record.y <= max.y);
    const Size step = Limits(camera).positionStep;
    sensor::AlternatingArea &alternate = Chosen(alternating, record);
    // The right side is complete before the assignment, so maxFrames and gain are still the old
    // values in it. A count that isn't above 0 asks for the most frames, and a larger one is cut:
    // 25 becomes 10 if maxFrames is 10. A gain of -1 keeps the present one.
    alternate = {.x = sensor::RoundDown(record.x, step.width),
                 .y = sensor::RoundDown(record.y, step.height),
                 .frames =
                     record.frames > 0 ? std::min(record.frames, alternate.maxFrames) : alternate.maxFrames,
                 .exposure = record.exposure,
                 .gain = record.gain == -1 ? alternate.gain : record.gain,
                 .detached = record.detached == 1,
                 .placed = true};
    camera.Sensor().SetAlternatingAreas(alternating);
    // Read back, so that the application sees the rounded place and the number of frames it really
    // got.
    GetAlternatingArea(camera, record);
}

uint32_t GetAlternatingSupported(CDevice &camera)
{
    // Answers 0 where the other calls for alternating areas refuse.
    return camera.Sensor().Chip().AlternatesAreas() ? sensor::AlternatingAreas::all : 0;
}
uint32_t GetAlternatingMask(CDevice &camera) { return AlternatingAreasOf(camera).inUse; }

void SetAlternatingMask(CDevice &camera, uint32_t areas)
{
    Require(!IsAoiListActive(camera) && !camera.Sensor().Chip().IsPartialReadout(), error::notSupported);
    // Turning all areas off, with a mask of 0, is allowed even while the sequencer is in use.
    Require(!areas || !camera.sequencer.IsInUse(), error::notSupported);
    // The areas in use have to be the lowest bits without a gap: 3 + 1 = 4 is a single bit, while
    // 5 + 1 = 6 isn't.
    Require(areas <= sensor::AlternatingAreas::all && std::has_single_bit(areas + 1));
    sensor::AlternatingAreas alternating = AlternatingAreasOf(camera);
    alternating.inUse = areas;
    // An area that drops out loses its place, so AlternatingAreasOf lets it follow the main one
    // again unless it is detached.
    for (sensor::AlternatingArea &unused : std::span(alternating.areas).subspan(alternating.Count()))
        unused.placed = false;
    camera.Sensor().SetAlternatingAreas(alternating);
}

// Ties each command to its function, whose parameter type says what record the application passes.
// SetGrid and SetStripes take plain bytes instead, and so check the size themselves.
constexpr Command commands[] = {
    Row<SetArea>(VX_AOI_SET),
    Row<GetArea>(VX_AOI_GET),
    Row<SetPosition>(VX_AOI_SET_POSITION),
    Row<GetPosition>(VX_AOI_GET_POSITION),
    Row<SetSize>(VX_AOI_SET_SIZE),
    Row<GetSize>(VX_AOI_GET_SIZE),
    Row<GetLimit<VxPoint, &AoiLimits::first>>(VX_AOI_GET_POSITION_MIN),
    Row<GetMaxPosition>(VX_AOI_GET_POSITION_MAX),
    Row<GetLimit<VxSize, &AoiLimits::min>>(VX_AOI_GET_SIZE_MIN),
    Row<GetMaxSize>(VX_AOI_GET_SIZE_MAX),
    Row<GetLimit<VxPoint, &AoiLimits::positionStep>>(VX_AOI_GET_POSITION_STEP),
    Row<GetSizeStep>(VX_AOI_GET_SIZE_STEP),
    Row<IsAbsolute<&PlaceAtAoi::x>>(VX_AOI_GET_ABSOLUTE_X),
    Row<IsAbsolute<&PlaceAtAoi::y>>(VX_AOI_GET_ABSOLUTE_Y),
    Row<GetSensorArea>(VX_AOI_GET_ON_SENSOR),
    Row<Move>(VX_AOI_MOVE),
    Row<CanMove>(VX_AOI_HAS_MOVE),
    Row<SetMeasuring<Measuring::Brightness>>(VX_AOI_SET_BRIGHTNESS_AREA),
    Row<GetMeasuring<Measuring::Brightness>>(VX_AOI_GET_BRIGHTNESS_AREA),
    Row<SetMeasuring<Measuring::WhiteBalance>>(VX_AOI_SET_WHITE_BALANCE_AREA),
    Row<GetMeasuring<Measuring::WhiteBalance>>(VX_AOI_GET_WHITE_BALANCE_AREA),
    Row<GetAlternatingSupported>(VX_AOI_GET_ALTERNATING_SUPPORTED),
    Row<SetAlternatingArea>(VX_AOI_SET_ALTERNATING_AREA),
    Row<GetAlternatingArea>(VX_AOI_GET_ALTERNATING_AREA),
    Row<SetAlternatingMask>(VX_AOI_SET_ALTERNATING_MASK),
    Row<GetAlternatingMask>(VX_AOI_GET_ALTERNATING_MASK),
    Row<GetOldForms>(VX_AOI_GET_OLD_FORMS),
    Row<SetList>(VX_AOI_SET_LIST),
    Row<SetGrid>(VX_AOI_SET_GRID),
    Row<SetStripes>(VX_AOI_SET_STRIPES),
    Row<CheckList>(VX_AOI_CHECK_LIST),
    Row<GetList>(VX_AOI_GET_LIST),
    Row<GetGrid>(VX_AOI_GET_GRID),
    Row<GetStripes>(VX_AOI_GET_STRIPES),
    Row<GetListCapacity>(VX_AOI_GET_LIST_COUNT),
    Row<GetListExample>(VX_AOI_GET_LIST_DEFAULT),
    Row<GetMinEntry>(VX_AOI_GET_LIST_SIZE_MIN),
    Row<IsListSet>(VX_AOI_GET_LIST_ACTIVE),
    Row<ResetList>(VX_AOI_RESET_LIST),
    Row<ResetGrid>(VX_AOI_RESET_GRID),
    Row<ResetStripes>(VX_AOI_RESET_STRIPES),
};

// Commands that move or size the single image area. With a list of areas, the image area follows from the
// list.
constexpr uint32_t singleArea[] = {VX_AOI_SET, VX_AOI_SET_POSITION, VX_AOI_SET_SIZE, VX_AOI_MOVE};

void Run(CDevice &camera, uint32_t command, void *parameter, uint32_t size)
{
    AwakeSensor(camera);
    Require(!std::ranges::count(singleArea, command) || !IsAoiListActive(camera), error::notSupported);
    RunCommand(commands, {.unknown = error::invalidParameter}, camera, command, parameter, size);
}

// ---- Binning and subsampling

// What differs between binning and subsampling.
struct Reduction {
    // Pointers to members let Reduce serve binning and subsampling with one body.
    ModeWord (CSensorBase::*get)() const;
    void (CSensorBase::*set)(ModeWord);
    uint32_t sensor::Reductions::*modes, sensor::Reductions::*kind;
    bool endsBalance; // automatic white balance goes off, as colours may get lost
};
constexpr Reduction binning{&CSensorBase::GetBinning, &CSensorBase::SetBinning, &sensor::Reductions::binning,
                            &sensor::Reductions::binningKind, true};
constexpr Reduction subsampling{&CSensorBase::GetSubsampling, &CSensorBase::SetSubsampling,
                                &sensor::Reductions::subsampling, &sensor::Reductions::subsamplingKind,
                                false};

int Reduce(const char *name, const Reduction &reduction, uint32_t handle, int32_t mode)
{
    return Call(name, handle, [=](CDevice &camera) -> Answer {
        const ModeWord current = (camera.Sensor().*reduction.get)();
        const sensor::Reductions supported = camera.Sensor().GetSupportedReductions();
        // A mode may also be a question. Those return inside the switch, so they are answered even
        // while a list of areas is active, and change nothing.
        switch (mode) {
        case VX_QUERY:
            return Value(static_cast<int>(current.bits));
        case VX_REDUCTION_QUERY_SUPPORTED:
            return Value(supported.onlyByFormats ? 0 : static_cast<int>(supported.*reduction.modes));
        case VX_REDUCTION_QUERY_KIND:
            return Value(static_cast<int>(supported.*reduction.kind));
        case VX_REDUCTION_QUERY_HORIZONTAL:
            return Value(current.FactorX());
        case VX_REDUCTION_QUERY_VERTICAL:
            return Value(current.FactorY());
        }
        Require(!IsAoiListActive(camera) || ReadsStripes(camera), error::notSupported);
        // Mode 0, no reduction, is accepted even if the sensor reduces only by its formats.
        Require(!mode || !supported.onlyByFormats, error::notSupportedByCamera);
        (AwakeSensor(camera).*reduction.set)({static_cast<uint32_t>(mode)});
        // Comes after the tests above, so a mode that they refuse leaves the automatic white
        // balance as it was.
        if (reduction.endsBalance && mode != 0)
            camera.automatics.Edit([](auto &next) { next.balances = false; });
        return {};
    });
}

} // namespace

int vx_AOI(uint32_t handle, uint32_t command, void *parameter, uint32_t size)
{
    return Call(__func__, handle, [=](CDevice &camera) { Run(camera, command, parameter, size); });
}

int vx_SetAOI(uint32_t handle, uint32_t type, uint32_t *x, uint32_t *y, uint32_t *width, uint32_t *height)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        for (const uint32_t *value : {x, y, width, height}) CheckPointer(value);
        constexpr uint32_t first = VX_AREA_SET_BRIGHTNESS_AREA;
        // The place in this array is the type minus the first one, so the order has to follow the
        // VX_AREA_ constants, with no gap between them.
        constexpr uint32_t sameAs[] = {
            VX_AOI_SET_BRIGHTNESS_AREA,    VX_AOI_GET_BRIGHTNESS_AREA,   VX_AOI_SET, VX_AOI_GET,
            VX_AOI_SET_WHITE_BALANCE_AREA, VX_AOI_GET_WHITE_BALANCE_AREA};
        Require(type >= first && type - first < std::size(sameAs));
        // An area of the automatics may be empty here: then they measure the whole picture.
        const bool isMeasured = type == VX_AREA_SET_BRIGHTNESS_AREA || type == VX_AREA_SET_WHITE_BALANCE_AREA;
        if (isMeasured && (!*width || !*height)) {
            // This branch returns without writing back, so the application's own values stay as
            // they are.
            VxRect whole = GetArea(camera);
            return Run(camera, sameAs[type - first], &whole, sizeof whole);
        }
        VxRect area{static_cast<int32_t>(*x), static_cast<int32_t>(*y), static_cast<int32_t>(*width),
                    static_cast<int32_t>(*height)};
        // A query writes its answer into area, while a setting gets a copy and leaves it alone. So
        // the same lines can write it back in both cases.
        Run(camera, sameAs[type - first], &area, sizeof area);
        *x = static_cast<uint32_t>(area.x), *y = static_cast<uint32_t>(area.y);
        *width = static_cast<uint32_t>(area.width), *height = static_cast<uint32_t>(area.height);
    });
}

int vx_SetImageAOI(uint32_t handle, uint32_t x, uint32_t y, uint32_t width, uint32_t height)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        // The casts keep the bits, so flags in x and y reach ReadPosition, while a width or height
        // of 0x80000000 or more turns negative and is refused.
        VxRect area{static_cast<int32_t>(x), static_cast<int32_t>(y), static_cast<int32_t>(width),
                    static_cast<int32_t>(height)};
        Run(camera, VX_AOI_SET, &area, sizeof area);
    });
}

int vx_SetImagePos(uint32_t handle, int32_t x, int32_t y)
{
    return Call(__func__, handle, [=](CDevice &camera) -> Answer {
        const auto answer = [](bool absolute) { return Value(absolute ? VX_POSITION_ABSOLUTE : 0); };
        // The two questions are values of x itself, so they have to be caught before x is taken
        // for a place; y is ignored then.
        if (x == VX_POSITION_QUERY_ABSOLUTE_X) return answer(PlacesAtAoi(camera).x);
        if (x == VX_POSITION_QUERY_ABSOLUTE_Y) return answer(PlacesAtAoi(camera).y);
        VxPoint position{x, y};
        Run(camera, VX_AOI_SET_POSITION, &position, sizeof position);
        return {};
    });
}

int vx_SetBinning(uint32_t handle, int32_t mode) { return Reduce(__func__, binning, handle, mode); }
int vx_SetSubSampling(uint32_t handle, int32_t mode) { return Reduce(__func__, subsampling, handle, mode); }

int vx_SetRopEffect(uint32_t handle, uint32_t effects)
{
    return Call(__func__, handle, [=](CDevice &camera) -> Answer {
        if (effects == VX_QUERY) return Value(static_cast<int>(camera.Sensor().GetMirror()));
        // Mirroring can be turned off whatever areas are set; turning it on with an active list
        // needs a sensor that reads stripes.
        Require(!effects || !IsAoiListActive(camera) || ReadsStripes(camera), error::notSupported);
        AwakeSensor(camera).SetMirror(effects);
        return {};
    });
}
