// In which order a frame brings the lines of its picture. The lines are never sorted: LineOrder::At returns
// where each lies.
#pragma once
#include <cstdint>

namespace formats {

// Of a frame as it was sent, before the picture is flipped.
struct LineOrder {
    int group = 0;         // lines that were read out together; 0: as they lie in the picture
    bool halves = false;   // the first halves of all groups make the upper half of the picture
    bool swapped = false;  // with halves: the first ones make the lower half instead
    bool reversed = false; // the last group comes first
    bool operator==(const LineOrder &) const = default;

    // Where a line of the picture lies in the frame. Lines that fill no group stay where they are.
    constexpr int At(int line, int height) const
    {
        const int piece = halves ? group / 2 : group;
        if (piece == 0) return line;
        const int groups = height / group, index = line / piece;
        if (index >= (halves ? 2 * groups : groups)) return line;
        const int which = reversed ? groups - 1 - index % groups : index % groups;
        const bool second = halves && (index >= groups) != swapped;
        return which * group + (second ? piece : 0) + line % piece;
    }
};

// Samples of each line in a frame that are no part of the picture.
struct LinePadding {
    uint32_t before = 0, after = 0;
    uint32_t linesBelow = 0; // whole lines after the last one of the picture
    bool operator==(const LinePadding &) const = default;
};

} // namespace formats
