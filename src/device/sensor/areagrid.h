// Several areas that a sensor reads out in one frame. It reads whole columns and rows of them, so they have
// to lie in a grid; the image is the grid's cells side by side.
#pragma once
#include "device/sensor/model.h"
#include "vexo.h"
#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <vector>

namespace sensor {

struct AoiEntry {
    int32_t x = 0, y = 0, width = 0, height = 0;
    uint32_t status = 0; // VX_AOI_IN_USE and the like
    bool operator==(const AoiEntry &) const = default;
};

struct AoiList {
    bool active = false;
    std::vector<AoiEntry> entries; // as they were checked; they stay when the list is switched off
    bool brief = false;            // set in the older form: any other area replaces the list
    bool operator==(const AoiList &) const = default;
};

// The columns and rows in which some areas lie.
struct AreaGrid {
    explicit AreaGrid(std::span<const AoiEntry> entries);

    using Strips = std::map<int, int>; // the size of each, by its place
    Strips columns, rows;
};

// The grids that a sensor can read out. A sensor that reads whole lines has only one column, and its areas
// have its full width.
struct AreaRules {
    size_t capacity = 0; // entries of each list of areas; 0: the sensor reads only one area
    Size sensor = {};
    Size strips = {};                 // most columns and rows
    Size minArea = {}, step = {1, 1}; // for the size of each area
    Size minImage = {};
    Size placeStep = {1, 1};

    bool AreStripes() const { return strips.width == 1; }
    bool AreGrid() const { return strips == Size{2, 2}; } // the older form: two columns and two rows
    // Writes the status of each entry, and fills free entries with those cells of the grid that nobody asked
    // for. Returns the size of the image, or nothing if the entries make none.
    std::optional<Size> Check(std::span<AoiEntry> entries) const;
    std::vector<AoiEntry> Propose() const; // an example: two areas, with the cells that complete their grid
};

} // namespace sensor
