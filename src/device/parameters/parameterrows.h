// What a parameter set holds. One row a value serves the INI text, the stored record and the range check.
#pragma once
#include "device/device.h"
#include <filesystem>
#include <string>
#include <variant>

namespace parameters {

// A camera's settings, and plain numbers for those that are none themselves.
struct ParameterSet : CDevice::Settings {
    static constexpr int unset = -1; // the set doesn't name this value, which then follows from others
    struct Area {
        int x = 0, y = 0, width = 0, height = 0;
        bool operator==(const Area &) const = default;
    };

    CDevice::Settings before;             // the settings with which the set began
    int brightness = 100, contrast = 215; // former cameras had these; they do nothing now
    Area area = {unset, unset, unset, unset};
    // A list of areas as its grid: the columns in x and width, the rows in y and height.
    using Grid = std::array<Area, 8>;
    Grid grid = {};
    int olderForm = unset;              // whether the areas are a grid of VX_AOI_SET_GRID
    std::array<Area, 2> measuring = {}; // without a width: the whole image
    Area peakArea = {};
    uint32_t balanceType = 0;
    uint32_t burst = 0; // frames per trigger; 0: as the trigger mode has it
    int flashOffset = unset;
    uint32_t kneeCount = 0;
    std::array<sensor::KneePoint, 2> knees = {};
    // The first window with a 0 ends the list.
    std::array<sensor::ExposureWindow, sensor::ExposureWindow::maxCount> windows = {};
    uint32_t boardWord = 0;
    // There is only one focus area, with one number and one weight.
    uint32_t focusAreas = 1, focusAreaNumber = 0, focusWeight = focus::LensBoard::onlyWeight;
};

ParameterSet ReadParameters(CDevice &camera);
// A set that holds these settings, until its own values replace some.
ParameterSet BeginWith(const CDevice::Settings &settings);
void ApplyParameters(CDevice &camera, ParameterSet set); // if the camera refuses, it keeps its old settings

// The bits that a value may have on this camera; none: it lacks the setting.
struct Offer {
    Offer(bool has = true) : bits(has ? UINT32_MAX : 0) {}
    Offer(uint32_t bits) : bits(bits) {}
    uint32_t bits;
};

struct Row {
    static constexpr uint8_t real = sizeof(double); // the size of a value that need not be whole
    static constexpr uint16_t onlyInFiles = 0;      // as a place

    const char *section;
    std::string key;
    std::variant<bool *, uint8_t *, int *, uint32_t *, double *> member;
    double min, max;
    uint16_t place; // in the stored record; never change it, as cameras hold such records
    uint8_t size;   // bytes in the stored record; with all bits set they hold no value
    Offer offer = {};

    double Get() const;
    void Set(double value) const; // fails outside the range; skips what the camera lacks
    bool IsSaved() const;         // false for what the camera lacks, and for values that Set would refuse

private:
    bool IsInRange(double value) const;
};
std::vector<Row> RowsOf(ParameterSet &set, CDevice &camera);

// The converters have a row for each colour mode in ColorModes(). One that the mode doesn't offer is skipped.
void SetConverter(ParameterSet &set, const CDevice &camera, uint32_t colorMode, uint32_t converter);

// ---- The two forms. Reading replaces the values that the form has.

void ReadFile(ParameterSet &set, CDevice &camera, const std::filesystem::path &path);
void WriteFile(ParameterSet set, CDevice &camera, const std::filesystem::path &path);

struct Slot {
    uint32_t offset; // in the camera's memory
    bool extended = false;
};
inline constexpr Slot firstSlot{memoryMap.parameterSet.offset},
    secondSlot{memoryMap.secondParameterSet.offset}, bothSlots{firstSlot.offset, true};
void ReadStored(ParameterSet &set, CDevice &camera, Slot slot);
void WriteStored(ParameterSet set, CDevice &camera, Slot slot);

} // namespace parameters
