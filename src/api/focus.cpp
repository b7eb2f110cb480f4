// The focus of a lens board. In a camera without such a board, the sensor may be a module with a lens of its
// own.
#include "api/sensor.h"

// Applications pass these records as raw memory with a size, so their layout is part of the
// interface and must not change.
static_assert(sizeof(VxFocusArea) == 24 && sizeof(VxFocusCallback) == 16);

namespace {

using namespace api;
using focus::LensBoard;
using Settings = LensBoard::Settings;

// The answer is the same for every lens board, as it is a constant that asks nothing of the board.
constexpr uint32_t supported =
    VX_FOCUS_SUPPORTS_CONTINUOUS | VX_FOCUS_SUPPORTS_MANUAL | VX_FOCUS_SUPPORTS_MEASURES |
    VX_FOCUS_SUPPORTS_SEARCHES | VX_FOCUS_SUPPORTS_AREAS | VX_FOCUS_SUPPORTS_LIMITS |
    VX_FOCUS_SUPPORTS_RESPONSE_TIME | VX_FOCUS_SUPPORTS_STEP | VX_FOCUS_SUPPORTS_CALLBACK;

// Constant returns the type of its argument. The fixed type here makes the default come back as 16
// bits, like the value that Get and Set exchange for the response time.
constexpr uint16_t defaultResponseTime = Settings().responseTime;

// The lens goes unused, but the rows of the table call their functions with one.
template <auto value> auto Constant(LensBoard &) { return value; }
// The record's type is given apart from the member's, so the width that applications see doesn't
// depend on how Settings stores the value. The step, for example, goes out as uint8_t.
template <auto member, class Record> Record Get(LensBoard &lens)
{
    return static_cast<Record>(lens.GetSettings().*member);
}
// The present settings are copied, one member is replaced, and Apply gets the whole. The other
// members keep their values, and nothing changes before Apply runs.
template <auto member, class Record> void Set(LensBoard &lens, Record value)
{
    Settings next = lens.GetSettings();
    next.*member = value;
    lens.Apply(next);
}

// The record is both input and output: its number selects the area. Only number 0 exists, in line
// with the count of 1 in the table, and another one fails before the record is written.
void GetArea(LensBoard &lens, VxFocusArea &record)
{
    Require(record.number == 0);
    const auto [x, y, width, height] = lens.GetSettings().area;
    record = {0, {x, y, width, height}, lens.GetSettings().weight};
}

// The middle is the only preset. Another number fails and leaves the area alone.
void SetPreset(LensBoard &lens, uint32_t preset)
{
    Require(preset == VX_FOCUS_PRESET_MIDDLE);
    lens.SetMiddleArea();
}

VxFocusLimits GetLimits(LensBoard &lens) { return {lens.GetSettings().min, lens.GetSettings().max}; }

// The default limits are the whole range of the drive and not a constant from Settings, so they
// can differ between lenses.
VxFocusLimits GetDefaultLimits(LensBoard &lens)
{
    return {static_cast<int32_t>(lens.drive.Range().min), static_cast<int32_t>(lens.drive.Range().max)};
}

// Both limits go into one Apply. Set one by one, a move from 100 to 200 up to 300 to 400 would
// pass through a minimum of 300 with a maximum of 200.
void SetLimits(LensBoard &lens, VxFocusLimits limits)
{
    Settings next = lens.GetSettings();
    next.min = limits.min;
    next.max = limits.max;
    lens.Apply(next);
}

// Width and height have the same lower bound, so the smallest area is a square.
VxSize GetMinArea(LensBoard &) { return {LensBoard::minSide, LensBoard::minSide}; }

// clang-format off
constexpr CommandOf<LensBoard &> commands[] = {
    Row<Constant<supported>>(VX_FOCUS_GET_SUPPORTED),
    Row(VX_FOCUS_STOP,              [](LensBoard &lens) { lens.Stop(); }),
    Row(VX_FOCUS_START_CONTINUOUS,  [](LensBoard &lens) { lens.StartContinuous(); }),
    Row(VX_FOCUS_GET_CONTINUOUS,    [](LensBoard &lens) { return uint32_t(lens.IsContinuous()); }),
    Row(VX_FOCUS_SET_POSITION,      [](LensBoard &lens, uint32_t position) { lens.drive.Set(position); }),
    Row(VX_FOCUS_GET_POSITION,      [](LensBoard &lens) { return lens.drive.Ask().position; }),
    Row(VX_FOCUS_GET_POSITION_MIN,  [](LensBoard &lens) { return lens.drive.Ask().min; }),
    Row(VX_FOCUS_GET_POSITION_MAX,  [](LensBoard &lens) { return lens.drive.Ask().max; }),
    Row(VX_FOCUS_GET_POSITION_STEP, [](LensBoard &lens) { return lens.drive.Ask().step; }),
    Row(VX_FOCUS_START_ONCE,        [](LensBoard &lens) { lens.StartOnce(); }),
    Row(VX_FOCUS_GET_STATE,         [](LensBoard &lens) { return lens.GetState(); }),
    Row(VX_FOCUS_SET_AREA,          [](LensBoard &lens, VxFocusArea area) { lens.SetArea(area); }),
    Row(VX_FOCUS_SET_CALLBACK,      [](LensBoard &lens, VxFocusCallback next) { lens.SetCallback(next); }),

    Row<Constant<LensBoard::measures>>         (VX_FOCUS_GET_MEASURE_SUPPORTED),
    Row<Set<&Settings::measure, uint32_t>>     (VX_FOCUS_SET_MEASURE),
    Row<Get<&Settings::measure, uint32_t>>     (VX_FOCUS_GET_MEASURE),
    Row<Constant<Settings().measure>>          (VX_FOCUS_GET_MEASURE_DEFAULT),
    Row<Constant<LensBoard::searches>>         (VX_FOCUS_GET_SEARCH_SUPPORTED),
    Row<Set<&Settings::search, uint32_t>>      (VX_FOCUS_SET_SEARCH),
    Row<Get<&Settings::search, uint32_t>>      (VX_FOCUS_GET_SEARCH),
    Row<Constant<Settings().search>>           (VX_FOCUS_GET_SEARCH_DEFAULT),
    Row<Constant<1U>>                          (VX_FOCUS_GET_AREA_COUNT),
    Row<GetArea>                               (VX_FOCUS_GET_AREA),
    Row<GetMinArea>                            (VX_FOCUS_GET_AREA_SIZE_MIN),
    Row<SetPreset>                             (VX_FOCUS_SET_AREA_PRESET),
    Row<SetLimits>                             (VX_FOCUS_SET_LIMITS),
    Row<GetLimits>                             (VX_FOCUS_GET_LIMITS),
    Row<GetDefaultLimits>                      (VX_FOCUS_GET_LIMITS_DEFAULT),
    Row<Set<&Settings::responseTime, uint16_t>>(VX_FOCUS_SET_RESPONSE_TIME),
    Row<Get<&Settings::responseTime, uint16_t>>(VX_FOCUS_GET_RESPONSE_TIME),
    Row<Constant<defaultResponseTime>>         (VX_FOCUS_GET_RESPONSE_TIME_DEFAULT),
    Row<Set<&Settings::step, uint8_t>>         (VX_FOCUS_SET_STEP),
    Row<Get<&Settings::step, uint8_t>>         (VX_FOCUS_GET_STEP),
    Row<Constant<Settings().step>>             (VX_FOCUS_GET_STEP_DEFAULT),
};
// clang-format on

} // namespace

int vx_Focus(uint32_t handle, uint32_t command, void *parameter, uint32_t size)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        // A lens board answers alone: a command that its table lacks isn't offered to the sensor.
        if (camera.lens)
            return RunCommand(commands, {.null = error::nullPointer, .sizeFirst = true}, *camera.lens,
                              command, parameter, size);
        // Without a lens board the command goes on as it came. Neither the number nor the size is
        // compared with the table above.
        Pass(camera, sensor::Group::Focus, command, parameter, size);
    });
}
