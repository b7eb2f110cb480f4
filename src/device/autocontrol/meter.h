// Measures pictures on the frame thread, each time for those whose turn it is, and keeps the newest numbers
// until they are fetched.
#pragma once
#include "device/autocontrol/peakwhite.h"
#include "device/renderer/engine.h"
#include <atomic>
#include <mutex>

namespace autocontrol {

bool HasColors(uint32_t colorMode); // that a white balance could judge

class Meter {
public:
    enum Loop { brightness, colors, peakWhite, loops };
    struct Orders {
        std::array<std::optional<uint32_t>, loops> skip = {}; // frames between two turns; none: it is off
        std::array<std::optional<Rect>, 2> areas = {};        // of brightness and colours
        PeakWhite peak = {};
        Rect image = {};
        bool triggered = false;
        bool operator==(const Orders &) const = default;
    };
    struct Readings {
        std::optional<int> brightness;
        std::optional<std::array<double, 3>> colors;
        std::optional<double> peakFactor;
    };

    // Any thread. Other orders discard what was measured before, or is being measured.
    void Order(const Orders &next);
    void Discard();
    void AwaitNewPicture(); // a dial was moved: pictures that were taken until now don't show it
    void Hurry(Loop loop);  // the next picture is its turn
    Readings Fetch();

    // True: there are readings now, and nobody has been told since the last were fetched.
    bool Measure(const Image &picture, uint32_t flags, const renderer::CameraStatistics &byCamera);

private:
    std::atomic<bool> wanted = false;
    std::mutex mutex; // guards what follows, and is never held while measuring
    Orders orders;
    std::array<uint32_t, loops> skipped{};
    uint64_t discards = 0;
    uint64_t changedAt = 0; // as the system time of a frame
    int patience = 0;       // older pictures that may still be passed over
    Readings newest;
    bool told = false;
};

} // namespace autocontrol
