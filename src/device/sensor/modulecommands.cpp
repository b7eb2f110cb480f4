/*
 * Looks up a command by group and number in constant tables and runs its handler on a chip and its
 * module. Getters read the chip's current settings or the module's row of offers, and the plain
 * setters hand EditModule a function that changes the next settings. Handlers test a value
 * themselves where the limit changes with time, or where something has to happen before the
 * settings change. A number that the tables lack is left to the caller.
 */
#include "device/sensor/modulecommands.h"
#include "core/commands.h"
#include "device/sensor/programmed.h"

using namespace sensor;

namespace {

using Settings = ModuleSettings;

// Made anew for each command. `chip` has to stay before `now`, which is initialized from it.
struct Parts {
    ProgrammedSensor &chip;
    Module &module;
    const Settings &now = chip.Current().module;
};
using Table = std::span<const CommandOf<Parts &>>;

template <auto value> auto Constant(Parts &) { return value; }
// The answer has the type of the member. That is why the focus table casts the bool focusesItself
// to uint32_t instead of using this.
template <auto member> auto Get(Parts &parts) { return parts.now.*member; }
template <auto member> auto GetStandard(Parts &parts) { return parts.module.offers.standard.*member; }
template <auto scale> int GetMin(Parts &parts) { return (parts.module.offers.*scale).min; }
template <auto scale> int GetMax(Parts &parts) { return (parts.module.offers.*scale).max; }
// Value is the type of the command's record: int, unless the row names another, as for the window
// and the effect. The range isn't tested here.
template <auto member, class Value = int> void Set(Parts &parts, Value value)
{
    parts.chip.EditModule([&](Settings &next) { next.*member = value; });
}

// Sharpness and saturation differ only in the member and its scale, so they share these rows. The
// step is 1 for both.
template <auto member, auto scale> constexpr CommandOf<Parts &> levelCommands[] = {
    Row<Constant<1>>(VX_LEVEL_GET_SUPPORTED), Row<Get<member>>(VX_LEVEL_GET),
    Row<GetMin<scale>>(VX_LEVEL_GET_MIN),     Row<GetMax<scale>>(VX_LEVEL_GET_MAX),
    Row<Constant<1>>(VX_LEVEL_GET_STEP),      Row<GetStandard<member>>(VX_LEVEL_GET_DEFAULT),
    Row<Set<member>>(VX_LEVEL_SET),
};

// ---- Zoom

void SetZoom(Parts &parts, double factor)
{
    // The greatest zoom can change with time, so it isn't in the module's row. ModuleRow::Check
    // only tests the lower limit of 1.
    Require(factor <= parts.module.MaxZoom());
    Set<&Settings::zoom>(parts, factor);
}

std::array<double, 3> GetZoomRange(Parts &parts)
{
    return {1, parts.module.MaxZoom(), parts.module.offers.zoomStep};
}

constexpr CommandOf<Parts &> zoomCommands[] = {
    Row<Constant<1>>(VX_ZOOM_GET_SUPPORTED),
    Row<SetZoom>(VX_ZOOM_SET),
    Row<Get<&Settings::zoom>>(VX_ZOOM_GET),
    Row<GetZoomRange>(VX_ZOOM_GET_RANGE),
    Row<GetStandard<&Settings::zoom>>(VX_ZOOM_GET_DEFAULT),
};

// ---- Focus

void Focus(Parts &parts, bool itself, std::optional<int> position = {})
{
    // Ends a search before the settings change, also when a position is given, as the search would
    // go on moving the lens.
    const int rest = parts.module.EndSearch();
    parts.chip.EditModule([&](Settings &next) {
        next.focusesItself = itself;
        // Without a position, the lens is to stay where EndSearch has left it.
        next.lensPosition = position.value_or(rest);
    });
}

void SetPosition(Parts &parts, int position)
{
    // Tested before Focus, which ends a running search. A position out of range thus leaves the
    // search alone.
    Require(parts.module.offers.lensPosition.Has(position));
    Focus(parts, false, position);
}

// For limits that are the same across and down. Record needs two fields that take an int.
template <class Record, int value> Record Both(Parts &) { return {value, value}; }

VxSize GetMinWindow(Parts &parts) { return {parts.module.offers.minWindow, parts.module.offers.minWindow}; }

VxPoint GetLastPosition(Parts &parts)
{
    // The last place that still has room for the smallest window: with a minWindow of 15, it is
    // 240. A larger window has to begin earlier, which ModuleRow::Check tests.
    const int last = FocusWindow::whole - parts.module.offers.minWindow;
    return {last, last};
}

// clang-format off
constexpr CommandOf<Parts &> focusCommands[] = {
    Row(VX_FOCUS_GET_SUPPORTED,    [](Parts &parts) { return parts.module.offers.focusFunctions; }),
    Row(VX_FOCUS_STOP,             [](Parts &parts) { Focus(parts, false); }),
    Row(VX_FOCUS_START_CONTINUOUS, [](Parts &parts) { Focus(parts, true); }),
    Row(VX_FOCUS_GET_CONTINUOUS,   [](Parts &parts) { return uint32_t(parts.now.focusesItself); }),
    Row(VX_FOCUS_GET_POSITION,     [](Parts &parts) { return parts.module.LensPosition(); }),
    Row(VX_FOCUS_START_ONCE,       [](Parts &parts) { parts.module.SearchOnce(); }),
    Row(VX_FOCUS_GET_STATE,        [](Parts &parts) { return parts.module.FocusState(); }),

    Row<SetPosition>                          (VX_FOCUS_SET_POSITION),
    Row<GetMin<&ModuleRow::lensPosition>>     (VX_FOCUS_GET_POSITION_MIN),
    Row<GetMax<&ModuleRow::lensPosition>>     (VX_FOCUS_GET_POSITION_MAX),
    Row<Constant<1>>                          (VX_FOCUS_GET_POSITION_STEP),
    Row<Set<&Settings::window, FocusWindow>>  (VX_FOCUS_SET_WINDOW),
    Row<Get<&Settings::window>>               (VX_FOCUS_GET_WINDOW),
    Row<GetStandard<&Settings::window>>       (VX_FOCUS_GET_WINDOW_DEFAULT),
    Row<Both<VxPoint, 0>>                     (VX_FOCUS_GET_WINDOW_POSITION_MIN),
    Row<GetLastPosition>                      (VX_FOCUS_GET_WINDOW_POSITION_MAX),
    Row<Both<VxPoint, 1>>                     (VX_FOCUS_GET_WINDOW_POSITION_STEP),
    Row<GetMinWindow>                         (VX_FOCUS_GET_WINDOW_SIZE_MIN),
    Row<Both<VxSize, FocusWindow::whole>>     (VX_FOCUS_GET_WINDOW_SIZE_MAX),
    Row<Both<VxSize, 1>>                      (VX_FOCUS_GET_WINDOW_SIZE_STEP),
    Row<Constant<1>>                          (VX_FOCUS_HAS_SINGLE_SEARCH),
};
// clang-format on

// ---- Device features

VxIntegerRange GetJpegQualityRange(Parts &parts)
{
    // Takes the scale apart in the order of its fields. The casts are needed because braces don't
    // allow an int to become unsigned.
    const auto [min, max] = parts.module.offers.jpegQuality;
    return {static_cast<uint32_t>(min), static_cast<uint32_t>(max), 1};
}

constexpr CommandOf<Parts &> featureCommands[] = {
    Row<Get<&Settings::jpegQuality>>(VX_FEATURE_GET_JPEG_QUALITY),
    Row<Set<&Settings::jpegQuality>>(VX_FEATURE_SET_JPEG_QUALITY),
    Row<GetStandard<&Settings::jpegQuality>>(VX_FEATURE_GET_JPEG_QUALITY_DEFAULT),
    Row<GetJpegQualityRange>(VX_FEATURE_GET_JPEG_QUALITY_RANGE),
    Row<Set<&Settings::effect, uint32_t>>(VX_FEATURE_SET_EFFECT),
    Row<Get<&Settings::effect>>(VX_FEATURE_GET_EFFECT),
    Row<GetStandard<&Settings::effect>>(VX_FEATURE_GET_EFFECT_DEFAULT),
};

Table TableOf(Group group)
{
    switch (group) {
    case Group::Feature:
        return featureCommands;
    case Group::Focus:
        return focusCommands;
    case Group::Zoom:
        return zoomCommands;
    case Group::Sharpness:
        return levelCommands<&Settings::sharpness, &ModuleRow::sharpness>;
    case Group::Saturation:
        return levelCommands<&Settings::saturation, &ModuleRow::saturation>;
    default:
        // With an empty table, RunModuleCommand returns false for the group.
        return {};
    }
}

} // namespace

// The chip must have a module, as its pointer is dereferenced for a known command. False is
// returned before anything has been read or changed, so the caller can still answer the command in
// another way.
bool sensor::RunModuleCommand(ProgrammedSensor &chip, Group group, uint32_t number,
                              std::span<std::byte> record)
{
    const Table table = TableOf(group);
    if (!HasCommand(table, number)) return false;
    // The level groups report a missing record with another error than the rest.
    const bool level = group == Group::Sharpness || group == Group::Saturation;
    RunCommand(table, {.null = level ? error::invalidParameter : error::nullPointer},
               Parts{chip, *chip.GetModule()}, number, record);
    return true;
}
