// What applications have chosen about the loading of parameter sets.
#pragma once
#include <cstdint>

namespace parameters {

inline constexpr const char *setNames[] = {"none", "/cam/set1", "/cam/set2"}; // of stored sets, by number

// The stored set that each opening loads: 1 or 2; 0: none.
uint32_t InitialSet();
void ChooseInitialSet(uint32_t number);

// Whether a set replaces the defaults or the present settings. The camera keeps the choice of the last set
// that it loaded, and writes it into sets that it saves.
class Replacement {
public:
    struct Settings {
        bool merges = false; // false: all that the set doesn't name gets its default; true: it stays
        bool operator==(const Settings &) const = default;
    };
    const Settings &GetSettings() const { return settings; }
    void Apply(const Settings &next) { settings = next; }

private:
    Settings settings;
};

} // namespace parameters
