// How a camera's pictures are to be drawn. It draws none: the wish is kept for the application.
#pragma once
#include <cstdint>

class CDisplay {
public:
    struct Settings {
        uint32_t renderMode = 0;
        bool operator==(const Settings &) const = default;
    };
    const Settings &GetSettings() const { return settings; }
    void Apply(const Settings &next) { settings = next; }

private:
    Settings settings;
};
