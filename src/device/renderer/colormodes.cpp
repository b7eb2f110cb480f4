#include "device/renderer/colormodes.h"
#include "core/errors.h"
#include "devicedriver/boards.h"
#include <algorithm>
#include <bit>

namespace renderer {
namespace {

struct Converters {
    uint16_t supported = 0, standard = 0;
};
constexpr Converters nothing, mono{1, 1}, halfPixel{2, 2}, bayer{6, 2}, camera{0, 8};

// What the camera has to offer for the second choice of a cell.
enum class When : uint8_t { Never, Jpeg, Raw10, Raw12, Raw12NotTalvo };

struct Cell {
    Converters usual;
    When when = When::Never;
    Converters then = {};
};

// clang-format off
constexpr struct Row {
    uint16_t colorMode;
    Cell mono, bayer, ycbcr;
    bool notTalvo = false; // cameras of that interface have no converter for it
} rows[] = {
    {0,    {mono, When::Jpeg, {257, 256}}, {bayer}, {mono, When::Jpeg, {257, 256}}},
    {1,    {mono, When::Jpeg, {257, 256}}, {{22, 2}, When::Jpeg, {278, 2}}, {mono, When::Jpeg, {257, 256}}},
    {2,    {mono},   {halfPixel}, {camera}, true},
    {3,    {mono},   {halfPixel}, {camera}, true},
    {6,    {mono},   {bayer},     {camera}},
    {7,    {mono},   {halfPixel}, {}},
    {11,   {camera}, {camera},    {camera}},
    {12,   {mono},   {bayer},     {camera, When::Jpeg, {0, 256}}, true},
    {13,   {mono},   {bayer},     {}},
    {14,   {mono},   {halfPixel}, {}},
    {23,   {},       {},          {camera, When::Jpeg, {256, 256}}, true},
    {24,   {camera}, {camera},    {}},
    {25,   {camera, When::Raw12NotTalvo, mono}, {camera, When::Raw12NotTalvo, bayer}, {}},
    {26,   {camera, When::Raw12, mono}, {camera, When::Raw12, bayer}, {}},
    {27,   {camera}, {camera},    {}},
    {28,   {camera, When::Raw12, mono}, {camera, When::Raw12, bayer}, {}},
    {29,   {camera}, {camera},    {}},
    {30,   {camera, When::Raw12, mono}, {camera, When::Raw12, bayer}, {}},
    {31,   {camera, When::Raw12, mono}, {camera, When::Raw12, bayer}, {}},
    {32,   {},       {},          {nothing, When::Jpeg, {0, 256}}},
    {33,   {camera}, {camera},    {camera}},
    {34,   {camera, When::Raw10, mono}, {camera, When::Raw10, bayer}, {}},
    {35,   {camera, When::Raw10, mono}, {camera, When::Raw10, bayer}, {}},
    {128,  {mono},   {bayer},     {}},
    {129,  {mono},   {bayer},     {}},
    {152,  {camera}, {camera},    {}},
    {153,  {camera}, {camera},    {}},
    {158,  {camera, When::Raw12, mono}, {camera, When::Raw12, bayer}, {}},
    {159,  {camera, When::Raw12, mono}, {camera, When::Raw12, bayer}, {}},
    {163,  {camera, When::Raw10, mono}, {camera, When::Raw10, bayer}, {}},
    {8321, {mono},   {bayer},     {}, true},
};
// clang-format on

constexpr bool IsConverter(uint32_t word) { return std::has_single_bit(word) && word <= 256 && word != 128; }

} // namespace

std::optional<uint32_t> converter::BayerModeOf(uint32_t converter)
{
    switch (converter) {
    case simple:
    case halfPixel:
        return 1;
    case gradient:
        return 2;
    case cell:
        return 4;
    }
    return {};
}

ColorModeList::ColorModeList(uint64_t formatMask, ColorKind kind, uint8_t boardType)
{
    const bool color = kind != ColorKind::Mono,
               isTalvo = devicedriver::InterfaceOf(boardType) == devicedriver::interface::talvo;
    const auto sends = [&](uint32_t colorMode) {
        const auto type = ColorModeToPixelType(colorMode, color);
        return type && (formatMask & formats::Find(*type)->Mask()) != 0;
    };
    const auto holds = [&](When when) {
        switch (when) {
        case When::Never:
            return false;
        case When::Jpeg:
            return sends(32);
        case When::Raw10:
            return sends(33);
        case When::Raw12:
            return sends(27);
        case When::Raw12NotTalvo:
            return sends(27) && !isTalvo;
        }
        return false;
    };
    for (const ColorMode &mode : ColorModes()) {
        const Row &row = *std::ranges::find(rows, mode.number, &Row::colorMode);
        const Cell &cell = kind == ColorKind::Mono    ? row.mono
                           : kind == ColorKind::Bayer ? row.bayer
                                                      : row.ycbcr;
        const Converters offered = row.notTalvo && isTalvo ? nothing
                                   : holds(cell.when)      ? cell.then
                                                           : cell.usual;
        const uint32_t supported = offered.supported | (sends(mode.number) ? converter::camera : 0);
        entries.push_back({mode, supported, offered.standard, offered.standard});
    }
}

const ColorModeList::Entry &ColorModeList::Find(uint32_t colorMode) const
{
    const auto entry = std::ranges::find(entries, colorMode, [](const Entry &e) { return e.mode.number; });
    Require(entry != entries.end(), error::invalidColorFormat);
    return *entry;
}

void ColorModeList::SelectConverter(uint32_t colorMode, uint32_t converter)
{
    if (colorMode != all) Require(Find(colorMode).supported & converter, error::pixelFormatNotSupported);
    if (!IsConverter(converter)) return;
    for (Entry &entry : entries)
        if ((colorMode == all || entry.mode.number == colorMode) && (entry.supported & converter) != 0)
            entry.current = converter;
}

ColorModeList::Settings ColorModeList::GetSettings() const
{
    Settings settings{selected, {}};
    for (const Entry &entry : entries)
        if (entry.current != entry.standard) settings.converters[entry.mode.number] = entry.current;
    return settings;
}

void ColorModeList::Apply(const Settings &next)
{
    ColorModeList list = *this;
    list.SelectColorMode(next.colorMode);
    for (Entry &entry : list.entries) entry.current = entry.standard;
    for (const auto &[colorMode, converter] : next.converters) list.SelectConverter(colorMode, converter);
    *this = std::move(list);
}

} // namespace renderer
