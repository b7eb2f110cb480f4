// What the factory has measured of a camera with the T3 timing generator: for each pixel clock the values of
// some register fields. The camera keeps it as a block in its memory; there is a form as an INI file, too.
#pragma once
#include "devicedriver/memorymap.h"
#include <bitset>
#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <map>
#include <span>
#include <vector>

namespace devicedriver {

struct CcdCalibration {
    static constexpr size_t maxBytes = memoryMap.t3Calibration.size;
    static constexpr uint32_t minClock = 10, maxClock = 128; // MHz, as all clocks here

    struct Field {
        uint32_t id;                        // as a map of registers takes it
        std::map<uint32_t, uint8_t> values; // by clock
        bool operator==(const Field &) const = default;
    };

    uint8_t version = 0; // 0: nothing was measured
    uint32_t time = 0;   // s since 1970; nobody reads it from a block
    uint32_t first = minClock, last = first;
    std::bitset<maxClock + 1> calibrated = {};
    std::vector<Field> fields = {}; // in the order in which they are written

    // Values with which most cameras work. No clock counts as calibrated.
    static CcdCalibration Typical(uint32_t last);
    // Flags of clocks above the highest are passed over.
    static CcdCalibration FromBlock(std::span<const std::byte> block, uint32_t highest);
    static CcdCalibration FromFile(const std::filesystem::path &path);
    std::vector<std::byte> ToBlock() const;

    void Set(uint32_t id, uint32_t clock, uint8_t value);
    bool HasValuesFor(uint32_t clock) const; // in every field
};

// The substrate of some chips needs the voltage that is printed on them, as one character.
struct VoltageRecord {
    char tag[3] = {'V', 'S', 'C'};
    char code = 'C'; // the usual one
    uint8_t unused = 0;
};

} // namespace devicedriver
