// Rectangles of pixels, as cameras and drivers count them: both corners belong to the area.
#pragma once
#include <algorithm>

struct Rect {
    int left = 0, top = 0, right = 0, bottom = 0;
    int Width() const { return right - left + 1; }
    int Height() const { return bottom - top + 1; }
    bool operator==(const Rect &) const = default;
};

struct Place {
    int x = 0, y = 0;
    bool operator==(const Place &) const = default;
};

// The axes on which a picture lies in its image memory at the place that its area has on the sensor. On the
// other axes it begins at 0.
struct PlaceAtAoi {
    bool x = false, y = false;
    Place Of(const Rect &area) const { return {x ? area.left : 0, y ? area.top : 0}; }
    bool operator==(const PlaceAtAoi &) const = default;
};

inline bool LiesInside(const Rect &part, const Rect &whole)
{
    return whole.left <= part.left && part.left <= part.right && part.right <= whole.right &&
           whole.top <= part.top && part.top <= part.bottom && part.bottom <= whole.bottom;
}

// What two areas have in common. If that is nothing, width or height are less than 1.
inline Rect Intersection(const Rect &a, const Rect &b)
{
    return {std::max(a.left, b.left), std::max(a.top, b.top), std::min(a.right, b.right),
            std::min(a.bottom, b.bottom)};
}

inline Rect Shifted(const Rect &area, int right, int down)
{
    return {area.left + right, area.top + down, area.right + right, area.bottom + down};
}

inline Rect RectOf(int left, int top, int width, int height)
{
    return {left, top, left + width - 1, top + height - 1};
}
