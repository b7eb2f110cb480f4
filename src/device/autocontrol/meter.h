// Measures pictures on the frame thread for the loops that regulate brightness, colours and peak white. It
// measures only for loops that are due, and keeps the newest readings until they are fetched.
#pragma once
#include "device/autocontrol/peakwhite.h"
#include "device/renderer/engine.h"
#include "oslib/time.h"
#include <atomic>
#include <mutex>

namespace autocontrol {

bool HasColors(uint32_t colorMode); // whether a white balance can judge such pictures

class Meter {
public:
    enum Loop { brightness, colors, peakWhite, loops };
    struct Request {
        // How many frames pass between two measurements for each loop; none: the loop is off.
        std::array<std::optional<uint32_t>, loops> skip = {};
        std::array<std::optional<Rect>, 2> areas = {}; // where brightness and colours are measured
        PeakWhite peak = {};
        int round = 1; // a reading is the mean of this many frames, as areas may take turns
        Rendering pictures = {};
        bool byBoard = true; // boards that measure by themselves are believed
        // Here only so that a change of them discards what was measured before.
        Rect image = {};
        bool triggered = false;
        bool operator==(const Request &) const = default;
    };
    // The values are the brightness; red, green and blue; or those of a PeakWhite::Measurement.
    using Reading = std::array<double, 3>;
    using Readings = std::array<std::optional<Reading>, loops>;

    // Any thread. Another request discards what was measured before, or is being measured.
    void SetRequest(const Request &next);
    void Discard();
    // Pictures that were taken until now don't show what is set. inFlight: how many may be on their way.
    void AwaitNewPicture(size_t inFlight = 0);
    void Hurry(Loop loop); // the loop is due with the next picture
    Readings Fetch();

    // True: there are readings to fetch, for the first time since the last Fetch.
    bool Measure(const Image &picture, uint32_t flags, const renderer::CameraStatistics &byCamera);

private:
    void Forget();

    std::atomic<bool> wanted = false;
    std::mutex mutex; // guards what follows, and is never held while measuring
    Request request;
    std::array<uint32_t, loops> skipped{};
    std::array<int, loops> taken{};     // frames of the present round
    std::array<Reading, loops> means{}; // which grow from frame to frame
    uint64_t discards = 0;
    uint64_t changedAt = 0; // as the system time of a frame
    // As long as one of these is left, older pictures are passed over.
    size_t patience = 0;
    oslib::Clock::time_point latest;
    Readings newest;
    bool reported = false;
};

} // namespace autocontrol
