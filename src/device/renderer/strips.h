// Work on a picture is done in strips of lines, on one thread or on all.
#pragma once
#include "core/workers.h"
#include <algorithm>
#include <cstdint>
#include <vector>

namespace renderer {

struct Strip {
    // An even number, so that each strip begins with the same colours of a mosaic. Measured on eight threads:
    // strips of a single line take twice the time.
    static constexpr int lines = 32;

    int top, bottom;
    uint8_t *room; // a buffer of the thread's own, which stays in the processor's cache
};

class Strips {
public:
    void Cut(int width, int height, bool parallel)
    {
        constexpr int64_t worthHelpers = 1 << 17; // fewer pixels are done before helpers have woken up
        lines = height;
        helped = parallel && Count() > 1 && int64_t(width) * height >= worthHelpers;
    }
    int Count() const { return (lines + Strip::lines - 1) / Strip::lines; }

    // Calls work(strip) for each.
    template <class Work> void ForEach(size_t roomBytes, const Work &work)
    {
        const size_t room = (roomBytes + sizeof(CacheLine) - 1) / sizeof(CacheLine);
        rooms.resize(std::max(rooms.size(), room * (helped ? WorkerCount() : 1)));
        const auto one = [&](int i, int worker) {
            work(Strip{i * Strip::lines, std::min(lines, (i + 1) * Strip::lines),
                       reinterpret_cast<uint8_t *>(rooms.data() + worker * room)});
        };
        if (helped) return InParallel(Count(), std::cref(one));
        for (int i = 0; i < Count(); i++) one(i, 0);
    }

private:
    struct alignas(64) CacheLine {
        uint8_t bytes[64];
    };

    int lines = 0;
    bool helped = false;
    std::vector<CacheLine> rooms;
};

} // namespace renderer
