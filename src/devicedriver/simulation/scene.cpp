#include "devicedriver/simulation/scene.h"
#include <algorithm>
#include <cmath>
#include <numbers>
#include <optional>

namespace simulation {
namespace {

// Places are in heights of the picture: x from its middle, y from its upper edge.
constexpr int beyond = 16; // pixels at the right and lower edge
constexpr float horizon = 0.66F;
constexpr Color orange{0.95F, 0.5F, 0.08F};

// The usual chart of 24 colours; the last row goes from white to black.
constexpr uint8_t chart[4][6][3] = {
    {{115, 82, 68}, {194, 150, 130}, {98, 122, 157}, {87, 108, 67}, {133, 128, 177}, {103, 189, 170}},
    {{214, 126, 44}, {80, 91, 166}, {193, 90, 99}, {94, 60, 108}, {157, 188, 64}, {224, 163, 46}},
    {{56, 61, 150}, {70, 148, 73}, {175, 54, 60}, {231, 199, 31}, {187, 86, 149}, {8, 133, 161}},
    {{243, 243, 243}, {200, 200, 200}, {160, 160, 160}, {122, 122, 122}, {85, 85, 85}, {52, 52, 52}},
};

struct LyingBall {
    Scene::Ball ball;
    Color surface;
};
constexpr LyingBall balls[] = {
    {{-0.42F, 0.85F, 0.1F}, {0.15F, 0.35F, 0.9F}},
    {{-0.17F, 0.89F, 0.07F}, {0.2F, 0.7F, 0.25F}},
    {{0.4F, 0.83F, 0.12F}, {0.9F, 0.12F, 0.15F}},
};

Color operator*(const Color &color, float factor)
{
    return {color.red * factor, color.green * factor, color.blue * factor};
}
Color Mix(const Color &a, const Color &b, float part)
{
    return {std::lerp(a.red, b.red, part), std::lerp(a.green, b.green, part),
            std::lerp(a.blue, b.blue, part)};
}

// A ball in the light of a lamp, from above and left.
std::optional<Color> Shade(const Scene::Ball &ball, const Color &surface, float x, float y)
{
    const float u = (x - ball.x) / ball.radius, v = (y - ball.y) / ball.radius;
    const float depth = 1 - u * u - v * v;
    if (depth < 0) return {};
    const float light = std::max(0.0F, -0.45F * u - 0.65F * v + 0.61F * std::sqrt(depth));
    return Mix(surface * (0.2F + 0.8F * light), {1, 1, 1}, 0.7F * std::pow(light, 40.0F));
}

// The samples of several lanes take turns; each lane becomes its own running mean. With a radius that isn't
// whole, it is a mix of the means with the next smaller and the next larger radius.
void Smooth(const uint16_t *from, uint16_t *to, int count, int lanes, double radius)
{
    const int whole = static_cast<int>(radius);
    const auto outer = static_cast<float>((radius - whole) / (2 * whole + 3));
    const auto inner = static_cast<float>((whole + 1 - radius) / (2 * whole + 1)) + outer;
    std::vector<int> room(lanes);
    int *const sums = room.data();
    const auto at = [=](int i) { return from + ptrdiff_t(lanes) * (i < 0 ? 0 : i < count ? i : count - 1); };
    for (int i = -whole; i <= whole; i++)
        for (int lane = 0; lane < lanes; lane++) sums[lane] += at(i)[lane];
    const uint16_t *before = from;
    for (int i = 0; i < count; i++, to += lanes) {
        const uint16_t *first = at(i - whole), *after = at(i + whole + 1);
        for (int lane = 0; lane < lanes; lane++) {
            const int sum = sums[lane], ends = before[lane] + after[lane];
            to[lane] = static_cast<uint16_t>(inner * float(sum) + outer * float(ends) + 0.5F);
            sums[lane] = sum + after[lane] - first[lane];
        }
        before = first;
    }
}

} // namespace

Scene::Scene(const Model &model, bool color, bool pureColors)
    : width(model.type.width + beyond), height(model.type.height + beyond), color(color),
      unit(static_cast<float>(model.type.height)), light(size_t(width) * height)
{
    // The filters of real sensors overlap, and a colour correction makes up for it. This typical mixture
    // suits those of all sensors. Each filter adds up to 1, so that grey stays grey.
    if (!color)
        red = green = blue = {0.3F, 0.59F, 0.11F};
    else if (pureColors)
        red = {1, 0, 0}, green = {0, 1, 0}, blue = {0, 0, 1};
    else
        red = {0.88F, 0.12F, 0}, green = {0.18F, 0.75F, 0.07F}, blue = {0.07F, 0.33F, 0.6F};
    if (color) red = red * float(1 / model.red), blue = blue * float(1 / model.blue);
    PaintRoom();
    PaintChart();
    PaintStar(0.32F, 0.28F, 0.2F, 36);
    PaintStar(0, 0.53F, 0.065F, 8); // for the focus; more rays would seem sharper again in a strong blur
    for (const auto &[ball, surface] : balls) PaintBall(ball, surface);
}

void Scene::Blur(double pixels, std::vector<uint16_t> &blurred) const
{
    const int step = color ? 2 : 1; // to the next pixel of the same colour
    blurred = light;
    Smooth(light.data(), blurred.data(), height / step, width * step, pixels / step);
    std::vector<uint16_t> line;
    for (uint16_t *row = blurred.data(); row < blurred.data() + blurred.size(); row += width) {
        line.assign(row, row + width);
        Smooth(line.data(), row, width / step, step, pixels / step);
    }
}

// What a pixel gets: red filters in even, blue ones in odd rows and columns.
uint16_t Scene::Filter(const Color &seen, int column, int row) const
{
    const Color &filter = (column ^ row) & 1 ? green : row & 1 ? blue : red;
    const float passed = filter.red * seen.red + filter.green * seen.green + filter.blue * seen.blue;
    return static_cast<uint16_t>(std::clamp(passed, 0.0F, 1.0F) * (levels - 1));
}

// The shape returns the colour of a place, or nothing where it lets the ground through.
template <class Shape> void Scene::Paint(float left, float top, float right, float bottom, Shape shape)
{
    const auto column = [this](float x) { return std::clamp(int(x * unit) + width / 2, 0, width); };
    const auto row = [this](float y) { return std::clamp(int(y * unit), 0, height); };
    for (int v = row(top); v < row(bottom); v++)
        for (int u = column(left); u < column(right); u++)
            if (const std::optional<Color> seen = shape(InUnits(u - width / 2), InUnits(v)))
                light[size_t(v) * width + u] = Filter(*seen, u, v);
}

void Scene::PaintRoom()
{
    constexpr Color wall{0.66F, 0.73F, 0.82F}, bright{0.95F, 0.92F, 0.85F}, dark{0.42F, 0.26F, 0.17F};
    Paint(-9, 0, 9, horizon, [&](float x, float y) -> std::optional<Color> {
        const float distance = x * x + (y - 0.2F) * (y - 0.2F);
        return wall * (1.1F - 0.7F * std::min(distance, 0.9F));
    });
    Paint(-9, horizon, 9, 9, [&](float x, float y) -> std::optional<Color> {
        const float below = y - horizon, depth = 0.25F / (below + 0.06F);
        const int tile = int(std::floor(x * depth * 4)) + int(std::floor(depth * 5));
        const float sharpness = std::min(below * below * unit / 2, 1.0F); // far tiles blur
        const Color floor = Mix(Mix(bright, dark, 0.5F), tile & 1 ? bright : dark, sharpness);
        float shadow = 1;
        for (const auto &[ball, surface] : balls) {
            const float u = (x - ball.x) / ball.radius - 0.25F, v = 4 * ((y - ball.y) / ball.radius - 0.95F);
            shadow *= std::clamp(0.35F + 0.6F * (u * u + v * v), 0.0F, 1.0F);
        }
        return floor * ((0.6F + 0.8F * below) * shadow);
    });
}

void Scene::PaintChart()
{
    constexpr float left = -0.55F, top = 0.1F, patch = 0.09F, gap = 0.06F; // of a patch
    Paint(left - gap * patch, top - gap * patch, left + (6 + gap) * patch, top + (4 + gap) * patch,
          [&](float x, float y) -> std::optional<Color> {
              const float u = (x - left) / patch, v = (y - top) / patch;
              const int column = int(u), row = int(v);
              const float across = u - std::trunc(u), down = v - std::trunc(v);
              const bool inside = std::min({across, 1 - across, down, 1 - down}) > gap;
              if (!inside || column >= 6 || row >= 4) return Color{0.04F, 0.04F, 0.04F};
              const uint8_t *rgb = chart[row][column];
              return Color{rgb[0] / 255.0F, rgb[1] / 255.0F, rgb[2] / 255.0F};
          });
}

void Scene::PaintStar(float middleX, float middleY, float radius, float rays)
{
    Paint(middleX - radius, middleY - radius, middleX + radius, middleY + radius,
          [&](float x, float y) -> std::optional<Color> {
              const float u = x - middleX, v = y - middleY, distance = std::hypot(u, v);
              if (distance > radius) return {};
              if (distance > 0.96F * radius) return Color{0.05F, 0.05F, 0.05F};
              // Rays closer than a few pixels blur.
              const float rayPixels = 2 * std::numbers::pi_v<float> * distance * unit / rays;
              const float sharpness = std::clamp(rayPixels / 4 - 0.6F, 0.0F, 4.0F);
              const float wave = std::clamp(std::sin(rays * std::atan2(v, u)) * sharpness, -1.0F, 1.0F);
              return Color{1, 1, 1} * (0.5F + 0.45F * wave);
          });
}

void Scene::PaintBall(const Ball &ball, const Color &surface)
{
    Paint(ball.x - ball.radius, ball.y - ball.radius, ball.x + ball.radius, ball.y + ball.radius,
          [&](float x, float y) { return Shade(ball, surface, x, y); });
}

namespace {

// The ball stays in the lower part: in the middle it would mislead the search for the focus.
Scene::Ball BallAt(double time)
{
    constexpr double crossing = 5, jump = 1.2; // s
    const double across = std::abs(std::remainder(time, 2 * crossing)) / crossing;
    const double fallen = 2 * std::abs(std::remainder(time, jump)) / jump; // 1 on the floor
    return {static_cast<float>(across - 0.5), static_cast<float>(0.66 + 0.22 * fallen * fallen), 0.06F};
}

} // namespace

bool Scene::IsBallIn(int row, double time) const
{
    const Ball ball = BallAt(time);
    return std::abs(InUnits(row) - ball.y) < ball.radius;
}

void Scene::AddBall(double time, int row, std::span<uint16_t> line) const
{
    const Ball ball = BallAt(time);
    const auto place = [this](float x) { return std::clamp(int(x * unit) + width / 2, 0, width); };
    for (int column = place(ball.x - ball.radius); column < place(ball.x + ball.radius); column++)
        if (const auto seen = Shade(ball, orange, InUnits(column - width / 2), InUnits(row)))
            line[column] = Filter(*seen, column, row);
}

} // namespace simulation
