/*
 * Checks lists of areas against what a sensor can read out, and proposes an example list. A check
 * first resets each entry to used or empty, then collects the columns and rows of the used ones in
 * a grid. Each used entry is then judged against the rules and against the others, and its status
 * tells the outcome. Only if all of them pass are the missing cells of the grid added, and the
 * sums of the columns and rows become the size of the image.
 */
#include "device/sensor/areagrid.h"
#include <algorithm>

namespace sensor {
namespace {

bool IsUsed(const AoiEntry &entry) { return !(entry.status & VX_AOI_EMPTY); }

// In 64 bits, as the sizes come from the caller unchecked and could overflow an int.
int64_t Sum(const AreaGrid::Strips &strips)
{
    int64_t sum = 0;
    for (const auto &[place, size] : strips) sum += size;
    return sum;
}

int64_t IndexOf(const AreaGrid::Strips &strips, int place)
{
    // The map is sorted by place, so this is the strip's number from the left or from the top.
    return std::distance(strips.begin(), strips.find(place));
}

// Two columns or two rows of the grid must be the same or lie apart.
bool Clash(int64_t a, int64_t sizeA, int64_t b, int64_t sizeB)
{
    // Columns at 0 and 100, each 100 wide, only touch and are fine; at 0 and 50 they overlap. The
    // same place with another size clashes too.
    return (a != b || sizeA != sizeB) && a < b + sizeB && b < a + sizeA;
}

bool Clash(const AoiEntry &a, const AoiEntry &b)
{
    // Areas may share a column or a row, but not both, as that would be the same cell twice.
    const bool same = a.x == b.x && a.y == b.y && a.width == b.width && a.height == b.height;
    return same || Clash(a.x, a.width, b.x, b.width) || Clash(a.y, a.height, b.y, b.height);
}

bool Fits(const AoiEntry &entry, const AreaGrid &grid, const AreaRules &rules)
{
    // Compares with max - size, since place + size could overflow with unchecked values.
    const auto fits = [](int place, int size, int min, int step, int max) {
        return size >= min && size % step == 0 && place >= 0 && place <= max - size;
    };
    // With at most two columns, the areas in the third one from the left have index 2 and don't
    // fit; those in the first two still do.
    return fits(entry.x, entry.width, rules.minArea.width, rules.step.width, rules.sensor.width) &&
           fits(entry.y, entry.height, rules.minArea.height, rules.step.height, rules.sensor.height) &&
           entry.x % rules.placeStep.width == 0 && entry.y % rules.placeStep.height == 0 &&
           IndexOf(grid.columns, entry.x) < rules.strips.width &&
           IndexOf(grid.rows, entry.y) < rules.strips.height;
}

// Puts the grid's missing cells into free entries. False: there are too few of these.
bool Complete(std::span<AoiEntry> entries, const AreaGrid &grid)
{
    for (const auto &[x, width] : grid.columns)
        for (const auto &[y, height] : grid.rows) {
            // The place is enough to know a cell: Complete runs only after the check for clashes,
            // so areas at one place have one size.
            const auto isCell = [x = x, y = y](const AoiEntry &entry) {
                return IsUsed(entry) && entry.x == x && entry.y == y;
            };
            if (std::ranges::any_of(entries, isCell)) continue;
            const auto free = std::ranges::find_if_not(entries, IsUsed);
            if (free == entries.end()) return false;
            *free = {x, y, width, height, VX_AOI_ADDED | VX_AOI_ACCEPTED};
        }
    return true;
}

} // namespace

AreaGrid::AreaGrid(std::span<const AoiEntry> entries)
{
    for (const AoiEntry &entry : entries) {
        // The first size at a place stays. A different one at the same place is left out here, but
        // Check finds it as a conflict.
        if (entry.width > 0) columns.emplace(entry.x, entry.width);
        if (entry.height > 0) rows.emplace(entry.y, entry.height);
    }
}

std::optional<Size> AreaRules::Check(std::span<AoiEntry> entries) const
{
    for (AoiEntry &entry : entries) {
        // Cells added by an earlier check aren't marked as in use, so they are emptied here and
        // worked out anew from the areas asked for.
        const bool used = (entry.status & VX_AOI_IN_USE) && entry.width > 0 && entry.height > 0;
        entry = used ? AoiEntry{entry.x, entry.y, entry.width, entry.height, VX_AOI_IN_USE}
                     : AoiEntry{.status = VX_AOI_EMPTY};
    }
    const AreaGrid grid(entries);
    const int64_t width = Sum(grid.columns), height = Sum(grid.rows);
    const bool tooSmall = width < minImage.width || height < minImage.height;
    bool valid = !grid.columns.empty();
    for (AoiEntry &entry : entries) {
        if (!IsUsed(entry)) continue;
        if (tooSmall || !Fits(entry, grid, *this)) entry.status |= VX_AOI_MISPLACED;
        // Each pair is met twice, once from either side, so both entries get the conflict.
        for (const AoiEntry &other : entries)
            if (&other != &entry && IsUsed(other) && Clash(entry, other)) entry.status |= VX_AOI_CONFLICT;
        // Equality means that no step above added an objection.
        if (entry.status == VX_AOI_IN_USE)
            entry.status |= VX_AOI_ACCEPTED;
        else
            valid = false;
    }
    if (!valid || !Complete(entries, grid)) return {};
    return Size{static_cast<int>(width), static_cast<int>(height)};
}

// In each direction the areas cover the second and the fourth fifth of the sensor.
std::vector<AoiEntry> AreaRules::Propose() const
{
    constexpr uint32_t chosen = VX_AOI_IN_USE | VX_AOI_ACCEPTED;
    constexpr uint32_t added = VX_AOI_ADDED | VX_AOI_ACCEPTED;
    // The same number serves as place and size. A width of 5000 with a step of 16 gives 1000,
    // rounded down to 992, so the areas start at 992 and 2976.
    const int x = RoundDown(sensor.width / 5, step.width), y = RoundDown(sensor.height / 5, step.height);
    std::vector<AoiEntry> entries{
        {x, y, x, y, chosen}, {3 * x, 3 * y, x, y, chosen}, {3 * x, y, x, y, added}, {x, 3 * y, x, y, added}};
    if (AreStripes()) entries = {{0, y, sensor.width, y, chosen}, {0, 3 * y, sensor.width, y, chosen}};
    entries.resize(capacity, {.status = VX_AOI_EMPTY});
    return entries;
}

} // namespace sensor
