// The scene before the simulated cameras: a room with a colour chart, two stars of fine lines, and balls, one
// of which bounces.
#pragma once
#include "devicedriver/simulation/chip.h"
#include <span>
#include <vector>

namespace simulation {

struct Color {
    float red, green, blue;
};

// Light on each pixel of a sensor, behind the colour filters. All but the bouncing ball is painted once.
class Scene {
public:
    static constexpr int levels = 1 << 14; // white is the highest

    // pureColors: no filter lets light of another colour through, so that no correction is needed.
    Scene(const Model &model, bool color, bool pureColors);

    int Width() const { return width; }
    int Height() const { return height; }
    const uint16_t *Row(int row) const { return &light[size_t(row) * width]; }
    // All rows, as shown by a lens that spreads each point over so many pixels to each side.
    void Blur(double pixels, std::vector<uint16_t> &blurred) const;

    // The bouncing ball, as it is at a time in seconds.
    bool IsBallIn(int row, double time) const;
    void AddBall(double time, int row, std::span<uint16_t> line) const;

    struct Ball { // place and size in heights of the picture, from the middle of the upper edge
        float x, y, radius;
    };
    static constexpr Ball whitePatch{-0.505F, 0.415F, 0.04F}; // of the chart: nothing is brighter

private:
    float InUnits(int pixels) const { return static_cast<float>(pixels) / unit; }
    template <class Shape> void Paint(float left, float top, float right, float bottom, Shape shape);
    void PaintRoom();
    void PaintChart();
    void PaintStar(float middleX, float middleY, float radius, float rays);
    void PaintBall(const Ball &ball, const Color &surface);
    uint16_t Filter(const Color &seen, int column, int row) const;

    const int width, height; // a little more than the sensor's: windows may reach beyond it
    const bool color;
    const float unit;       // pixels of the picture's height
    Color red, green, blue; // what the filters pass of each colour
    std::vector<uint16_t> light;
};

} // namespace simulation
