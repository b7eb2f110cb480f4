// Work that is done line by line, on one thread or on all.
#pragma once
#include "core/workers.h"
#include <algorithm>

namespace renderer {

inline constexpr int stripLines =
    16; // handed to a thread at a time; single ones cost twice the time on eight

// work(top, bottom) for strips of lines; a strip begins at an even line.
template <class Work> void ForEachStrip(int lines, bool parallel, const Work &work)
{
    const auto strip = [&](int i) { work(i * stripLines, std::min(lines, (i + 1) * stripLines)); };
    const int strips = (lines + stripLines - 1) / stripLines;
    if (parallel)
        InParallel(strips, strip);
    else
        for (int i = 0; i < strips; i++) strip(i);
}

template <class Work> void ForEachLine(int lines, bool parallel, const Work &work)
{
    ForEachStrip(lines, parallel, [&](int top, int bottom) {
        for (int y = top; y < bottom; y++) work(y);
    });
}

} // namespace renderer
