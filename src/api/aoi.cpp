// Which part of the sensor makes the picture, where brightness and colours are measured in it, and how the
// picture is reduced and mirrored.
#include "api/sensor.h"
#include <algorithm>
#include <cstring>

namespace {

using namespace api;
using sensor::AoiEntry;
using sensor::AoiLimits;
using sensor::AreaRules;
using sensor::Measuring;
using sensor::ModeWord;
using sensor::Size;

constexpr int32_t coordinate = 0x7FFF; // bits of a position

VxRect RecordOf(const Rect &area) { return {area.left, area.top, area.Width(), area.Height()}; }
VxPair RecordOf(const Size &size) { return {size.width, size.height}; }

const Rect &Area(CDevice &camera) { return camera.Sensor().GetPicture().area; }
AoiLimits Limits(CDevice &camera) { return camera.Sensor().GetAoiLimits(); }

// ---- The image area

void Apply(CDevice &camera, int32_t x, int32_t y, int32_t width, int32_t height)
{
    Require(x >= 0 && y >= 0);
    Require(width >= 16 && width <= 0xFFFF && height >= 1 && height <= 0xFFFF);
    camera.Sensor().SetAoi(RectOf(x & coordinate, y & coordinate, width, height));
}

void SetArea(CDevice &camera, VxRect &area)
{
    // Where partial readouts lie is a matter of their own.
    Require((area.y & coordinate) == 0 || !camera.Sensor().Chip().IsPartialReadout());
    Apply(camera, area.x, area.y, area.width, area.height);
    camera.capture.SetAbsolutePosition({(area.x & VX_AOI_ABSOLUTE) != 0, (area.y & VX_AOI_ABSOLUTE) != 0});
}

void SetPosition(CDevice &camera, VxPair &position)
{
    VxRect area{position.x, position.y, Area(camera).Width(), Area(camera).Height()};
    SetArea(camera, area);
}

void SetSize(CDevice &camera, VxPair &size)
{
    Apply(camera, Area(camera).left, Area(camera).top, size.x, size.y);
}

void Move(CDevice &camera, VxPair &position)
{
    Require(!camera.IsCcdSensor(), error::notSupportedByCamera);
    Require(camera.capture.GetAbsolutePosition() ==
            std::array{(position.x & VX_AOI_ABSOLUTE) != 0, (position.y & VX_AOI_ABSOLUTE) != 0});
    SetPosition(camera, position);
}

void GetArea(CDevice &camera, VxRect &area) { area = RecordOf(Area(camera)); }
void GetPosition(CDevice &camera, VxPair &position) { position = {Area(camera).left, Area(camera).top}; }
void GetSize(CDevice &camera, VxPair &size) { size = {Area(camera).Width(), Area(camera).Height()}; }
void CanMove(CDevice &camera, uint32_t &answer) { answer = !camera.IsCcdSensor(); }

template <Size AoiLimits::*limit> void GetLimit(CDevice &camera, VxPair &value)
{
    value = RecordOf(Limits(camera).*limit);
}
template <size_t axis> void IsAbsolute(CDevice &camera, int32_t &flag)
{
    flag = camera.capture.GetAbsolutePosition()[axis] ? VX_AOI_ABSOLUTE : 0;
}

void GetMostPosition(CDevice &camera, VxPair &position)
{
    const AoiLimits limits = Limits(camera);
    const auto most = [](int whole, int size, int step) { return (whole - size) / step * step; };
    position = {limits.first.width + most(limits.most.width, Area(camera).Width(), limits.positionStep.width),
                limits.first.height +
                    most(limits.most.height, Area(camera).Height(), limits.positionStep.height)};
}

void GetSensorArea(CDevice &camera, VxRect &area)
{
    const CSensorBase &sensor = camera.Sensor();
    const auto [x, y] = FactorsOf(sensor.GetBinning(), sensor.GetSubsampling());
    const Rect image = Area(camera);
    area = {image.left * x & ~1, image.top * y & ~1, image.Width() * x & ~3, image.Height() * y & ~1};
}

// ---- Where automatics measure

void SetMeasuring(CDevice &camera, Measuring kind, const VxRect &area)
{
    Require(area.x >= 0 && area.y >= 0 && area.width > 0 && area.height > 0);
    Require(area.x <= 0xFFFF && area.y <= 0xFFFF && area.width <= 0xFFFF && area.height <= 0xFFFF);
    CSensorBase &sensor = camera.Sensor();
    if (kind == Measuring::WhiteBalance) {
        const uint32_t mode = camera.capture.GetColorMode();
        const formats::PixelLayout &layout = formats::LayoutOf(mode);
        const bool rgb = layout.family == layout.Color && layout.Bytes() > 1;
        const KEM_RETURN_CODE refusal = !rgb                       ? error::whiteBalanceColorMode
                                        : !sensor.Chip().IsColor() ? error::invalidParameter
                                                                   : error::none;
        if (refusal) sensor.SetMeasuringArea(kind, {});
        Require(refusal == error::none, refusal);
    }
    sensor.SetMeasuringArea(kind, RectOf(area.x, area.y, area.width, area.height));
}

template <Measuring kind> void SetMeasuring(CDevice &camera, VxRect &area)
{
    SetMeasuring(camera, kind, area);
}
template <Measuring kind> void GetMeasuring(CDevice &camera, VxRect &area)
{
    area = RecordOf(camera.Sensor().GetMeasuringArea(kind));
}

// ---- Several areas in one frame

AreaRules RulesOf(CDevice &camera)
{
    const AreaRules rules = camera.Sensor().Chip().RulesOfAreas();
    Require(rules.capacity > 0, error::notSupported);
    return rules;
}

std::span<VxAoiEntry> EntriesOf(CDevice &camera, const VxAoiList &record)
{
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

// Tells each entry's status.
std::vector<AoiEntry> ReadList(CDevice &camera, VxAoiList &record)
{
    Require(!camera.sequencer.IsInUse(), error::notSupported);
    const auto given = EntriesOf(camera, record);
    std::vector<AoiEntry> entries;
    for (const VxAoiEntry &entry : given)
        entries.push_back({entry.x, entry.y, entry.width, entry.height, entry.status});
    const bool valid = camera.Sensor().CheckAoiList(entries).has_value();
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
    entries.resize(RulesOf(camera).capacity, {.status = VX_AOI_EMPTY});
    CopyEntries(entries, EntriesOf(camera, record));
}
void GetListExample(CDevice &camera, VxAoiList &record)
{
    CopyEntries(RulesOf(camera).Propose(), EntriesOf(camera, record));
}
void GetLeastEntry(CDevice &camera, VxPair &size) { size = RecordOf(RulesOf(camera).leastArea); }
void IsListSet(CDevice &camera, uint32_t &answer) { answer = IsListActive(camera); }

void GetListCapacity(CDevice &camera, uint32_t &capacity)
{
    capacity = static_cast<uint32_t>(camera.Sensor().Chip().RulesOfAreas().capacity);
}

// ---- The old form of a list, for sensors that read whole lines

bool ReadsStripes(CDevice &camera) { return camera.Sensor().Chip().RulesOfAreas().AreStripes(); }
uint32_t GetOldForms(CDevice &camera) { return ReadsStripes(camera) ? uint32_t{VX_AOI_FORM_STRIPES} : 0; }

// Other sensors pass over it.
void SetStripes(CDevice &camera, std::span<std::byte> record)
{
    if (!ReadsStripes(camera)) return;
    std::array<VxStripe, 8> stripes;
    Require(record.size() == sizeof stripes);
    Require(!camera.sequencer.IsInUse(), error::notSupported);
    std::memcpy(&stripes, record.data(), sizeof stripes);
    const int step = RulesOf(camera).step.height;
    sensor::AreaGrid::Strips used;
    for (int free = 0; const auto &[first, end] : stripes) {
        if (first == 0 && end == 0) continue;
        Require(first >= free && end > first);
        const int top = sensor::RoundDown(first, step), lines = sensor::RoundDown(end - first, step);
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
    for (size_t i = stripes.size() - used.size(); const auto &[top, lines] : used)
        stripes[i++] = {top, top + lines};
}

void SetTwoAreas(CDevice &camera) { Require(!ReadsStripes(camera), error::notSupported); }

void ResetTwoAreas(CDevice &camera)
{
    Require(!ReadsStripes(camera), error::notSupported);
    ResetList(camera);
}

// Older forms of several areas, which no sensor here has.
using OldArea = std::array<uint32_t, 28>;
using TwoAreas = std::array<uint32_t, 8>;
template <class Record> void Missing(CDevice &, Record &) { Fail(error::notSupported); }
void HasNone(CDevice &, uint32_t &modes) { modes = 0; }
void EnableOldAreas(CDevice &, uint32_t &mask)
{
    Require(mask == 0 || mask == 1 || mask == 3 || mask == 7);
    Fail(error::notSupported);
}

constexpr Command commands[] = {
    Row<SetArea>(VX_AOI_SET),
    Row<GetArea>(VX_AOI_GET),
    Row<SetPosition>(VX_AOI_SET_POSITION),
    Row<GetPosition>(VX_AOI_GET_POSITION),
    Row<SetSize>(VX_AOI_SET_SIZE),
    Row<GetSize>(VX_AOI_GET_SIZE),
    Row<GetLimit<&AoiLimits::first>>(VX_AOI_GET_POSITION_MIN),
    Row<GetMostPosition>(VX_AOI_GET_POSITION_MAX),
    Row<GetLimit<&AoiLimits::least>>(VX_AOI_GET_SIZE_MIN),
    Row<GetLimit<&AoiLimits::most>>(VX_AOI_GET_SIZE_MAX),
    Row<GetLimit<&AoiLimits::positionStep>>(VX_AOI_GET_POSITION_STEP),
    Row<GetLimit<&AoiLimits::sizeStep>>(VX_AOI_GET_SIZE_STEP),
    Row<IsAbsolute<0>>(VX_AOI_GET_ABSOLUTE_X),
    Row<IsAbsolute<1>>(VX_AOI_GET_ABSOLUTE_Y),
    Row<GetSensorArea>(VX_AOI_GET_ON_SENSOR),
    Row<Move>(VX_AOI_MOVE),
    Row<CanMove>(VX_AOI_HAS_MOVE),
    Row<SetMeasuring<Measuring::Brightness>>(VX_AOI_SET_BRIGHTNESS),
    Row<GetMeasuring<Measuring::Brightness>>(VX_AOI_GET_BRIGHTNESS),
    Row<SetMeasuring<Measuring::WhiteBalance>>(VX_AOI_SET_WHITE_BALANCE),
    Row<GetMeasuring<Measuring::WhiteBalance>>(VX_AOI_GET_WHITE_BALANCE),
    Row<HasNone>(80),
    Row<Missing<OldArea>>(81),
    Row<Missing<OldArea>>(82),
    Row<EnableOldAreas>(83),
    Row<Missing<uint32_t>>(84),
    Row<GetOldForms>(VX_AOI_GET_OLD_FORMS),
    Row<SetList>(VX_AOI_SET_LIST),
    Row<SetTwoAreas>(513),
    Row<SetStripes>(VX_AOI_SET_STRIPES),
    Row<CheckList>(VX_AOI_CHECK_LIST),
    Row<GetList>(VX_AOI_GET_LIST),
    Row<Missing<TwoAreas>>(1025),
    Row<GetStripes>(VX_AOI_GET_STRIPES),
    Row<GetListCapacity>(VX_AOI_GET_LIST_COUNT),
    Row<GetListExample>(VX_AOI_GET_LIST_DEFAULT),
    Row<GetLeastEntry>(VX_AOI_GET_LIST_SIZE_MIN),
    Row<IsListSet>(VX_AOI_GET_LIST_ACTIVE),
    Row<ResetList>(VX_AOI_RESET_LIST),
    Row<ResetTwoAreas>(2049), // old numbers of the same
    Row<ResetList>(2050),
};

// They move or size the one image area, which a list takes the place of.
constexpr uint32_t singleArea[] = {VX_AOI_SET, VX_AOI_SET_POSITION, VX_AOI_SET_SIZE, VX_AOI_MOVE};

void Run(CDevice &camera, uint32_t command, void *parameter, uint32_t size)
{
    Awake(camera);
    Require(!std::ranges::count(singleArea, command) || !IsListActive(camera), error::notSupported);
    RunCommand(commands, {.unknown = error::invalidParameter}, camera, command, parameter, size);
}

// ---- Binning and subsampling

// What differs between the two.
struct Reduction {
    ModeWord (CSensorBase::*get)() const;
    void (CSensorBase::*set)(ModeWord);
    uint32_t sensor::Reductions::*modes, sensor::Reductions::*kind;
};
constexpr Reduction binning{&CSensorBase::GetBinning, &CSensorBase::SetBinning, &sensor::Reductions::binning,
                            &sensor::Reductions::binningKind};
constexpr Reduction subsampling{&CSensorBase::GetSubsampling, &CSensorBase::SetSubsampling,
                                &sensor::Reductions::subsampling, &sensor::Reductions::subsamplingKind};

int Reduce(const char *name, const Reduction &reduction, uint32_t handle, int32_t mode)
{
    return Call(name, handle, [=](CDevice &camera) -> Answer {
        const ModeWord current = (camera.Sensor().*reduction.get)();
        const sensor::Reductions supported = camera.Sensor().GetSupportedReductions();
        switch (mode) {
        case VX_ASK:
            return Value(static_cast<int>(current.bits));
        case VX_REDUCTION_ASK_SUPPORTED:
            return Value(static_cast<int>(supported.*reduction.modes));
        case VX_REDUCTION_ASK_KIND:
            return Value(static_cast<int>(supported.*reduction.kind));
        case VX_REDUCTION_ASK_HORIZONTAL:
            return Value(current.FactorX());
        case VX_REDUCTION_ASK_VERTICAL:
            return Value(current.FactorY());
        }
        Require(!IsListActive(camera) || ReadsStripes(camera), error::notSupported);
        (Awake(camera).*reduction.set)({static_cast<uint32_t>(mode)});
        if (&reduction == &binning && mode != 0)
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
        constexpr uint32_t first = VX_AREA_SET_BRIGHTNESS;
        constexpr uint32_t sameAs[] = {
            VX_AOI_SET_BRIGHTNESS,    VX_AOI_GET_BRIGHTNESS,   VX_AOI_SET, VX_AOI_GET,
            VX_AOI_SET_WHITE_BALANCE, VX_AOI_GET_WHITE_BALANCE};
        Require(type >= first && type - first < std::size(sameAs));
        VxRect area{static_cast<int32_t>(*x), static_cast<int32_t>(*y), static_cast<int32_t>(*width),
                    static_cast<int32_t>(*height)};
        Run(camera, sameAs[type - first], &area, sizeof area);
        *x = static_cast<uint32_t>(area.x), *y = static_cast<uint32_t>(area.y);
        *width = static_cast<uint32_t>(area.width), *height = static_cast<uint32_t>(area.height);
    });
}

int vx_SetImageAOI(uint32_t handle, uint32_t x, uint32_t y, uint32_t width, uint32_t height)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        VxRect area{static_cast<int32_t>(x), static_cast<int32_t>(y), static_cast<int32_t>(width),
                    static_cast<int32_t>(height)};
        Run(camera, VX_AOI_SET, &area, sizeof area);
    });
}

int vx_SetImagePos(uint32_t handle, int32_t x, int32_t y)
{
    return Call(__func__, handle, [=](CDevice &camera) -> Answer {
        if (x == VX_POSITION_ASK_ABSOLUTE_X || x == VX_POSITION_ASK_ABSOLUTE_Y)
            return Value(camera.capture.GetAbsolutePosition()[x == VX_POSITION_ASK_ABSOLUTE_Y]
                             ? VX_POSITION_ABSOLUTE
                             : 0);
        const auto anew = [](int32_t old) {
            return old & VX_POSITION_ABSOLUTE ? old | VX_AOI_ABSOLUTE : old;
        };
        VxPair position{anew(x), anew(y)};
        Run(camera, VX_AOI_SET_POSITION, &position, sizeof position);
        return {};
    });
}

int vx_SetBinning(uint32_t handle, int32_t mode) { return Reduce(__func__, binning, handle, mode); }
int vx_SetSubSampling(uint32_t handle, int32_t mode) { return Reduce(__func__, subsampling, handle, mode); }

int vx_SetRopEffect(uint32_t handle, uint32_t effects)
{
    return Call(__func__, handle, [=](CDevice &camera) -> Answer {
        if (effects == VX_ASK) return Value(static_cast<int>(camera.Sensor().GetMirror()));
        Require(!effects || !IsListActive(camera) || ReadsStripes(camera), error::notSupported);
        Awake(camera).SetMirror(effects);
        return {};
    });
}
