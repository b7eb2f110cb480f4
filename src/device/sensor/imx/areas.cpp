// What an IMX sensor reads out for an image: one area, several that lie in a grid, or a few lines again and
// again.
#include "device/sensor/imx/imx.h"
#include <algorithm>
#include <map>

namespace sensor {

using namespace imx;

namespace {

constexpr uint32_t columnCrop = 0x800, lineCrop = 0x80000, mergedFrames = 0x1000; // features of the board
constexpr uint32_t commit = 0;

using Strips = std::map<int, int>; // places and widths of the columns, or of the rows, of a grid
struct Grid {
    Strips columns, rows;
};
Grid GridOf(std::span<const AoiEntry> entries)
{
    Grid grid;
    for (const AoiEntry &entry : entries) {
        if (entry.width > 0) grid.columns.emplace(entry.x, entry.width);
        if (entry.height > 0) grid.rows.emplace(entry.y, entry.height);
    }
    return grid;
}

int64_t Sum(const Strips &strips)
{
    int64_t sum = 0;
    for (const auto &[place, size] : strips) sum += size;
    return sum;
}

// Two strips must be the same or lie apart.
bool Clash(int64_t a, int64_t sizeA, int64_t b, int64_t sizeB)
{
    return (a != b || sizeA != sizeB) && a < b + sizeB && b < a + sizeA;
}

bool Clash(const AoiEntry &a, const AoiEntry &b)
{
    const bool same = a.x == b.x && a.y == b.y && a.width == b.width && a.height == b.height;
    return same || Clash(a.x, a.width, b.x, b.width) || Clash(a.y, a.height, b.y, b.height);
}

// The chip reads every cell of the grid; those that nobody asked for take the free entries. False when these
// don't suffice.
bool Complete(std::span<AoiEntry> entries, const Grid &grid)
{
    for (const auto &[x, width] : grid.columns)
        for (const auto &[y, height] : grid.rows) {
            const auto isCell = [x = x, y = y](const AoiEntry &entry) {
                return !(entry.status & AoiEntry::empty) && entry.x == x && entry.y == y;
            };
            if (std::ranges::any_of(entries, isCell)) continue;
            const auto free = std::ranges::find(entries, AoiEntry::empty, &AoiEntry::status);
            if (free == entries.end()) return false;
            *free = {x, y, width, height, AoiEntry::completed | AoiEntry::accepted};
        }
    return true;
}

std::array<uint32_t, 3> EvenRange(int least, int most)
{
    return {static_cast<uint32_t>(least), static_cast<uint32_t>(most), 2};
}

} // namespace

// ---- Windows of the chip

void ImxSensor::WriteWindows()
{
    const WindowRegisters &at = map.window;
    std::vector<Window> windows(at.count);
    std::optional<Window> crop; // that the board makes
    if (state.areasActive) {
        const Grid grid = GridOf(state.areas);
        size_t column = 0, row = 0;
        for (const auto &[x, width] : grid.columns)
            windows[column].x = x + at.left, windows[column++].width = width;
        for (const auto &[y, height] : grid.rows) windows[row].y = y + at.top, windows[row++].height = height;
    } else if (const MergedFrames &merged = state.merged; merged.mode) {
        const int least = LeastHeight();
        int lines = merged.second ? merged.lines / 2 : merged.lines;
        if (lines < least) {
            crop = merged.second ? Window{0, least - 1, aoi.Width(), 2 * lines}
                                 : Window{0, 0, aoi.Width(), lines};
            lines = least;
        }
        windows[0] = {aoi.left + at.left, merged.first + at.top, aoi.Width(), lines};
        if (merged.second) windows[1] = {0, merged.second + at.top, 0, lines};
    } else if (map.cropsOnBoard && !board.Facts().secondLink) {
        // The chip sends a margin, so that a mirrored picture can begin with the same colour.
        const bool oneLineDown = IsColor() && (OwnMirror() & VX_MIRROR_UP_DOWN);
        windows[0] = {aoi.left, aoi.top, aoi.Width() + 8, aoi.Height() + 2};
        crop = {at.left, oneLineDown, aoi.Width(), aoi.Height()};
    } else {
        windows[0] = {aoi.left, aoi.top, aoi.Width(), aoi.Height()};
    }
    for (int i = 0; i < at.count; i++) WriteWindow(i, windows[i]);

    const auto tell = [&](uint32_t feature, int first, int size) {
        if (!board.Facts().Has(feature)) return;
        const std::array<uint16_t, 2> words{static_cast<uint16_t>(first), static_cast<uint16_t>(size)};
        if (crop)
            board.Driver().WriteFeature(feature, words);
        else
            board.Driver().WriteFeature(feature, std::array<std::byte, 4>{}, commit);
    };
    const Window part = crop.value_or(Window());
    tell(columnCrop, part.x, part.width);
    tell(lineCrop, part.y, part.height);
    WriteMergedFrames();
}

void ImxSensor::WriteWindow(int index, Window window)
{
    const WindowRegisters &at = map.window;
    const bool used = window.width || window.height;
    if (at.enable) {
        const int shift = 2 * (index % at.enablesPerRegister);
        const int enables = (window.width ? 1 : 0) | (window.height ? 2 : 0);
        chip.Write(at.enable + index / at.enablesPerRegister * at.enableStride, enables << shift, 3 << shift);
    }
    if (!used) return;
    if (row.outputWidth != OutputWidth::none) {
        const bool doubled = row.outputWidth == OutputWidth::twice || binning.FactorX() > 1 ||
                             (row.outputWidth == OutputWidth::unreduced && subsampling.FactorX() == 2);
        chip.WriteWord(0x474, doubled ? 2 * window.width : window.width);
    }
    if (OwnMirror() & VX_MIRROR_LEFT_RIGHT) window.x += at.mirroredX;
    if (OwnMirror() & VX_MIRROR_UP_DOWN) window.y += at.mirroredY + (at.fromEnd ? window.height : 0);
    const int words[] = {window.x, window.y, window.width, window.height + at.extraLines};
    for (size_t i = 0; i < std::size(words); i++) chip.WriteWord(at.at[i] + index * at.stride, words[i]);
}

// ---- Several areas in one frame

size_t ImxSensor::Capacity() const { return board.Facts().secondLink ? 0 : row.areas; }

std::vector<AoiEntry> ImxSensor::StandardEntries() const
{
    std::vector<AoiEntry> entries(Capacity(), {.status = AoiEntry::empty});
    const Size step = Limits().positionStep;
    const int x = RoundDown(model.size.width / 5, step.width),
              y = RoundDown(model.size.height / 5, step.height);
    constexpr uint32_t chosen = AoiEntry::enabled | AoiEntry::accepted;
    constexpr uint32_t added = AoiEntry::completed | AoiEntry::accepted;
    const AoiEntry standard[] = {
        {x, y, x, y, chosen}, {3 * x, 3 * y, x, y, chosen}, {3 * x, y, x, y, added}, {x, 3 * y, x, y, added}};
    std::copy_n(standard, std::min(std::size(standard), entries.size()), entries.begin());
    return entries;
}

std::optional<Size> ImxSensor::Check(std::span<AoiEntry> entries) const
{
    Require(!binning.bits, error::notSupported);
    for (AoiEntry &entry : entries) {
        const bool used = (entry.status & AoiEntry::enabled) && entry.width > 0 && entry.height > 0;
        entry = used ? AoiEntry{entry.x, entry.y, entry.width, entry.height, AoiEntry::enabled}
                     : AoiEntry{.status = AoiEntry::empty};
    }
    const Grid grid = GridOf(entries);
    const auto lacksWindow = [&](const Strips &strips, int place) {
        return std::distance(strips.begin(), strips.find(place)) >= map.window.count;
    };
    const AoiLimits limits = Limits();
    const int64_t width = Sum(grid.columns), height = Sum(grid.rows);
    const bool tooSmall = width < limits.least.width || height < limits.least.height;
    bool valid = !grid.columns.empty();
    for (AoiEntry &entry : entries) {
        if (entry.status & AoiEntry::empty) continue;
        const bool outside = entry.x < 0 || entry.y < 0 || entry.x > model.size.width - entry.width ||
                             entry.y > model.size.height - entry.height;
        const bool badSize = entry.width < row.leastArea.width || entry.height < row.leastArea.height ||
                             entry.width % limits.positionStep.width ||
                             entry.height % limits.positionStep.height;
        if (outside || badSize || tooSmall || lacksWindow(grid.columns, entry.x) ||
            lacksWindow(grid.rows, entry.y))
            entry.status |= AoiEntry::outside;
        for (const AoiEntry &other : entries)
            if (&other != &entry && !(other.status & AoiEntry::empty) && Clash(entry, other))
                entry.status |= AoiEntry::conflict;
        if (entry.status == AoiEntry::enabled)
            entry.status |= AoiEntry::accepted;
        else
            valid = false;
    }
    if (!valid || !Complete(entries, grid)) return {};
    return Size{static_cast<int>(width), static_cast<int>(height)};
}

void ImxSensor::Set(std::span<const AoiEntry> entries)
{
    Require(Capacity() && !HasExclusiveOption(), error::notSupported);
    Require(entries.size() == Capacity());
    std::vector<AoiEntry> next(entries.begin(), entries.end());
    Require(Check(next).has_value());
    Reprogram([&] {
        state.areas = std::move(next);
        state.areasActive = true;
    });
}

void ImxSensor::Reset()
{
    if (state.areasActive) Reprogram([&] { state.areasActive = false; });
}

// ---- Images of several frames

int ImxSensor::MergedImageHeight() const
{
    const BoardFacts &facts = board.Facts();
    return facts.IsUsb3() ? 8000 : facts.Kind().newerNetwork ? row.mergedHeight : 4000;
}

void ImxSensor::WriteMergedFrames()
{
    // Triggered, the fields of an image, and whether they alternate.
    constexpr std::array<uint32_t, 3> modes[] = {{},        {},        {1, 0, 0}, {1, 2, 0},
                                                 {1, 2, 1}, {1, 3, 0}, {1, 3, 1}};
    if (!board.Facts().Has(mergedFrames)) return;
    const auto &[triggered, fields, alternates] = modes[state.merged.mode];
    const std::array<uint32_t, 4> words{state.merged.mode ? static_cast<uint32_t>(FramesPerImage()) : 0,
                                        triggered, fields, alternates};
    board.Driver().WriteFeature(mergedFrames, std::as_bytes(std::span(words)));
}

bool ImxSensor::TakesLineTriggers() const
{
    const BoardFacts &facts = board.Facts();
    return facts.Has(mergedFrames) && facts.Kind().lineTriggers;
}

// Bit 0: mode 1, bit 1: mode 2, bit 2: the others. What is possible depends on what triggers the frames.
uint32_t ImxSensor::MergedModes() const
{
    const BoardFacts &facts = board.Facts();
    if (!facts.Has(mergedFrames) || facts.Kind().smallLogic || state.shutterMode) return 0;
    if (!TakesLineTriggers()) return 1;
    constexpr uint32_t again[] = {0x1001, 0x1002, 0x1008}; // and again, by a signal or by software
    const uint32_t trigger = board.TriggerMode();
    return !trigger                             ? row.freeMergedModes[!facts.Kind().largeLogic]
           : std::ranges::count(again, trigger) ? 7
                                                : 0;
}

void ImxSensor::SetMergedMode(uint32_t mode)
{
    Require(mode <= 6);
    if (mode == state.merged.mode) return;
    if (mode) {
        Require((MergedModes() >> std::min(mode - 1, 2u) & 1) != 0, error::notSupported);
        Require(row.mergesMirrored || !OwnMirror(), error::notSupported);
        Require(!HasExclusiveOption(), error::notSupported);
    }
    Change(state.merged.mode, mode);
}

// The numbers of lines that a frame may give to an image.
std::vector<uint32_t> ImxSensor::MergedLineCounts() const
{
    const int least = LeastHeight();
    std::vector<uint32_t> counts;
    if (!IsColor()) counts.push_back(1);
    if (least > 2) counts.push_back(2);
    for (int lines = least; lines < model.size.height && lines <= aoi.Height(); lines += 2)
        if (aoi.Height() % lines == 0 && (!state.merged.second || lines > least || lines == 2))
            counts.push_back(lines);
    return counts;
}

// The areas stay on the sensor, and the second one behind the first.
void ImxSensor::PlaceAreas(MergedFrames next)
{
    const int height = model.size.height, half = next.lines / 2;
    next.first = std::min(next.first, height - next.lines);
    if (next.second) next.second = std::clamp(next.second, next.first + half, height - half);
    Change(state.merged, next);
}

void ImxSensor::SetMergedLines(int lines)
{
    const auto &[mode, present, first, second] = state.merged;
    Require(mode, error::notSupported);
    if (lines == present) return;
    Require(std::ranges::count(MergedLineCounts(), static_cast<uint32_t>(lines)));
    PlaceAreas({mode, lines, first, lines % 4 ? 0 : second});
}

ImxSensor::IntRange ImxSensor::FirstAreaRange() const
{
    const auto &[mode, lines, first, second] = state.merged;
    const int least = LeastHeight(), height = model.size.height;
    if (!IsColor() && lines <= least && second) return EvenRange(least - lines / 2, height - 3 * lines / 2);
    return EvenRange(0, height - lines);
}

void ImxSensor::SetFirstArea(int line)
{
    const auto &[mode, lines, first, second] = state.merged;
    Require(mode, error::notSupported);
    if (line == first) return;
    const bool anyLine = !IsColor() && lines == 2 && second;
    Require(line >= 0 && line <= model.size.height - lines && (line % 2 == 0 || anyLine));
    PlaceAreas({mode, lines, line, second});
}

ImxSensor::IntRange ImxSensor::SecondAreaRange() const
{
    const auto &[mode, lines, first, second] = state.merged;
    const int least = LeastHeight();
    const bool halves = lines % (2 * least) == 0 || (!IsColor() && lines == 2);
    const int min = lines <= least ? (first / least + 1) * least : first + lines / 2;
    const int max = model.size.height - std::max(least, lines / 2);
    return !row.secondArea || !halves || min > max ? IntRange() : EvenRange(min, max);
}

void ImxSensor::SetSecondArea(int line)
{
    MergedFrames merged = state.merged;
    if (!row.secondArea) return Require(line == 0, error::notSupported);
    Require(merged.mode && (merged.lines % 4 == 0 || (!IsColor() && merged.lines == 2)), error::notSupported);
    if (line == merged.second) return;
    const int half = merged.lines / 2, least = LeastHeight();
    Require(line % 2 == 0 && (!line || (line >= merged.first + half && line <= model.size.height - half)));
    merged.second = line;
    merged.first = merged.first / least * least + (line && merged.lines <= least ? least - 1 : 0);
    Change(state.merged, merged);
}

} // namespace sensor
