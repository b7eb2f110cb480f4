// Several areas that a sensor reads out in one frame.
#pragma once
#include "device/sensor/model.h"
#include <optional>
#include <span>
#include <vector>

namespace sensor {

struct AoiEntry {
    int32_t x = 0, y = 0, width = 0, height = 0;
    uint32_t status = 0;
    enum : uint32_t { enabled = 1, completed = 2, accepted = 4, conflict = 8, outside = 16, empty = 32 };
    bool operator==(const AoiEntry &) const = default;
};

class AoiList {
public:
    virtual ~AoiList() = default;
    virtual size_t Capacity() const = 0; // length of every list here; 0: none at present
    virtual bool IsActive() const = 0;
    virtual std::vector<AoiEntry> Entries() const = 0;
    virtual std::vector<AoiEntry> StandardEntries() const = 0;
    virtual Size LeastEntry() const = 0;
    // Writes the status of each entry. Gives the size of the image that they make, or nothing if they make
    // none.
    virtual std::optional<Size> Check(std::span<AoiEntry> entries) const = 0;
    virtual void Set(std::span<const AoiEntry> entries) = 0;
    virtual void Reset() = 0;
};

} // namespace sensor
