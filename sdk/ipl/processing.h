// What the stand-in for the image-processing library does to pictures.
#pragma once
#include "../pixels.h"
#include "devicedriver/talvo/iplentries.h"
#include <cmath>
#include <span>
#include <vector>

namespace standin {

using talvo::ipl::Point;

inline void Mirror(const Raster &image, bool leftRight, bool upDown)
{
    image.ForEach([&](int x, int y) {
        const int column = leftRight ? image.width - 1 - x : x, row = upDown ? image.height - 1 - y : y;
        if (std::pair(row, column) <= std::pair(y, x)) return; // each pair once
        const Raster::Pixel own = image.Read(x, y);
        image.Write(x, y, image.Read(column, row));
        image.Write(column, row, own);
    });
}

inline void ApplyGamma(const Raster &image, double gamma)
{
    const double largest = image.format->Largest();
    image.ForEach([&](int x, int y) {
        Raster::Pixel pixel = image.Read(x, y);
        for (int &value : pixel) value = int(std::lround(std::pow(value / largest, 1 / gamma) * largest));
        image.Write(x, y, pixel);
    });
}

// A row makes one colour from red, green and blue.
inline void ApplyMatrix(const Raster &image, const std::array<float, 9> &matrix)
{
    image.ForEach([&](int x, int y) {
        const auto [red, green, blue] = image.ColorAt(x, y);
        Raster::Color color;
        for (int i = 0; i < 3; i++) {
            const float sum = matrix[3 * i] * red + matrix[3 * i + 1] * green + matrix[3 * i + 2] * blue;
            color[i] = int(std::clamp<long>(std::lround(sum), 0, image.format->Largest()));
        }
        image.SetColor(x, y, color);
    });
}

// The nearest pixels of the same filter: above, below, left and right.
inline std::array<int, 4> NeighboursOf(const Raster &image, int x, int y)
{
    const int step = image.format->IsMosaic() ? 2 : 1;
    const auto at = [&](int right, int down) {
        return image.Read(Beside(x, right, image.width), Beside(y, down, image.height))[0];
    };
    return {at(0, -step), at(0, step), at(-step, 0), at(step, 0)};
}

struct HotpixelCorrector {
    uint32_t sensitivity = 3, gainPercent = 100;
    std::vector<Point> found;

    // A hot pixel is brighter than all its neighbours: by half of the range at sensitivity 1, by a 32nd at 5.
    // With gain it must be brighter still.
    void Detect(const Raster &image)
    {
        const double margin = (image.format->Largest() >> sensitivity) * std::sqrt(gainPercent / 100.0);
        found.clear();
        image.ForEach([&](int x, int y) {
            if (image.Read(x, y)[0] > std::ranges::max(NeighboursOf(image, x, y)) + margin)
                found.push_back({uint64_t(x), uint64_t(y)});
        });
    }
};

inline void Replace(const Raster &image, const Raster &corrected, std::span<const Point> points)
{
    std::copy_n(image.data, image.Bytes(), corrected.data);
    for (const Point point : points) {
        const auto [above, below, left, right] = NeighboursOf(image, int(point.x), int(point.y));
        corrected.Write(int(point.x), int(point.y), {(above + below + left + right) / 4});
    }
}

} // namespace standin
