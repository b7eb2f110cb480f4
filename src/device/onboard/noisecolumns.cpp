#include "device/onboard/noisecolumns.h"
#include "core/errors.h"
#include <algorithm>
#include <array>
#include <cmath>
#include <Eigen/Cholesky>

namespace noise {
namespace {

constexpr int framesOfSet = 8, triesOfExposure = 3, maxRounds = 100;
constexpr double darkExposure = 0.15; // ms
constexpr double sigma = 16.5;        // columns; the width of the bell curve that smooths the levels
constexpr int reach = 99;             // columns to each side that it takes in

using Levels = std::vector<double>; // one a column

// The terms of the surface that describes the shading, as powers of x and y.
constexpr std::array<std::array<size_t, 2>, 6> terms{{{2, 0}, {0, 2}, {1, 1}, {1, 0}, {0, 1}, {0, 0}}};

// From -1 to 1, which keeps the equations of the surface well-behaved.
double Centred(int place, int size) { return (2.0 * place + 1) / size - 1; }

// The mean of each power of the places.
std::array<double, 5> MeanPowers(int size)
{
    std::array<double, 5> means{};
    for (int place = 0; place < size; place++)
        for (size_t power = 0; power < means.size(); power++)
            means[power] += std::pow(Centred(place, size), power) / size;
    return means;
}

// All that is needed of a set of frames. Each frame is read once.
class Sums {
public:
    explicit Sums(bool bright) : bright(bright) {}

    void Add(const Frame &frame)
    {
        if (frames++ == 0) shape = frame, columns.resize(static_cast<size_t>(frame.width));
        Require(frame.width > reach && frame.height > 0 && frame.width == shape.width &&
                frame.height == shape.height);
        Require(!frame.color || (frame.width % 2 == 0 && frame.height % 2 == 0));
        frame.bits > 8 ? Add<uint16_t>(frame) : Add<uint8_t>(frame);
    }

    // The mean of each column without the shading, on a scale of 12 bits.
    Levels Unshaded() const
    {
        Require(std::ranges::count(columns, 0u) == 0, error::unspecified);
        const auto xs = MeanPowers(shape.width), ys = MeanPowers(shape.height);
        const double ofColumn = double(frames) * shape.height;
        Eigen::Matrix<double, 6, 6> products;
        Eigen::Matrix<double, 6, 1> means;
        for (int i = 0; const auto &[x, y] : terms) {
            for (int j = 0; const auto &[otherX, otherY] : terms)
                products(i, j++) = xs[x + otherX] * ys[y + otherY];
            double sum = y ? byRows[x][y - 1] : 0;
            for (int at = 0; !y && at < shape.width; at++)
                sum += columns[at] * std::pow(Centred(at, shape.width), x);
            means(i++) = sum / ofColumn / shape.width;
        }
        const Eigen::Matrix<double, 6, 1> surface = products.ldlt().solve(means);

        Levels levels(columns.size());
        for (int at = 0; at < shape.width; at++) {
            double level = means(5) + columns[at] / ofColumn;
            for (int i = 0; const auto &[x, y] : terms)
                level -= surface(i++) * std::pow(Centred(at, shape.width), x) * ys[y];
            levels[at] = level * (4096 >> shape.bits);
        }
        return levels;
    }

    bool tooDark = false, tooBright = false; // whether any of the frames was

private:
    // For a red or blue sample, the green one in the same column of its cell counts: two rows become one.
    template <class Sample> void Add(const Frame &frame)
    {
        const int largest = (1 << frame.bits) - 1, step = frame.color ? 2 : 1;
        const int low = bright ? static_cast<int>(largest * 0.6) : 0,
                  high = bright ? largest : static_cast<int>(largest * 0.4);
        uint32_t *const sums = columns.data();
        int64_t below = 0, above = 0;
        for (int y = 0; y < frame.height; y += step) {
            const auto row = [&](int at) {
                return reinterpret_cast<const Sample *>(frame.pixels + at * frame.pitch);
            };
            const Sample *const rows[] = {row(y + step - 1), row(y)};
            int64_t sum = 0, moment = 0;
            for (int x = 0; x < frame.width; x++) {
                const int sample = rows[x & 1][x] & largest;
                sums[x] += static_cast<uint32_t>(sample * step);
                sum += sample, moment += sample * x;
                below += sample <= low, above += sample >= high;
            }
            for (int at = y; at < y + step; at++) {
                const double v = Centred(at, frame.height);
                byRows[0][0] += double(sum) * v, byRows[0][1] += double(sum) * v * v;
                byRows[1][0] += (double(2 * moment + sum) / frame.width - double(sum)) * v;
            }
        }
        const int64_t allowed = int64_t(frame.width) * frame.height / 200;
        tooDark |= below > allowed, tooBright |= above > allowed;
    }

    bool bright;
    int frames = 0;
    Frame shape{};
    std::vector<uint32_t> columns;
    double byRows[2][2] = {}; // [i][j]: the sum of all samples times x^i times y^(j + 1)
};

// Changes the exposure by tenths until a whole set of frames lies in its band of brightness.
Levels TakeSet(FrameSource &source, bool bright, double &brightExposure)
{
    double exposure = source.SetExposure(bright ? brightExposure : darkExposure);
    for (int round = 1; round <= maxRounds; round++) {
        Sums sums(bright);
        for (int i = 0; i < framesOfSet; i++) sums.Add(source.Take());
        if (!sums.tooDark && !sums.tooBright) return sums.Unshaded();
        if (round % triesOfExposure) continue;

        Require(!sums.tooDark || !sums.tooBright, error::unspecified);
        const auto [min, max] = source.Exposures();
        Require(sums.tooDark ? exposure < max : exposure > min, error::incompatibleSetting);
        exposure = source.SetExposure(std::clamp(exposure * (sums.tooDark ? 1.1 : 0.9), min, max));
        if (sums.tooBright) brightExposure = exposure / 0.9 / 0.9;
    }
    Fail(error::incompatibleSetting);
}

// The mean level of each column's neighbourhood. Beyond the ends the levels are mirrored.
Levels Smoothed(const Levels &levels)
{
    const int last = static_cast<int>(levels.size()) - 1;
    Levels smooth(levels.size());
    double weights = 0;
    for (int k = -reach; k <= reach; k++) {
        const double weight = std::exp(-0.5 * k * k / (sigma * sigma));
        weights += weight;
        for (int x = 0; x <= last; x++) smooth[x] += weight * levels[last - std::abs(last - std::abs(x + k))];
    }
    for (double &level : smooth) level /= weights;
    return smooth;
}

} // namespace

Columns MeasureColumns(FrameSource &source, double &brightExposure)
{
    const Levels dark = TakeSet(source, false, brightExposure),
                 bright = TakeSet(source, true, brightExposure);
    Require(dark.size() == bright.size());
    const Levels evenDark = Smoothed(dark), evenBright = Smoothed(bright);

    // The straight line that takes both levels of a column to those of its neighbourhood.
    Columns columns(dark.size());
    for (size_t x = 0; x < columns.size(); x++) {
        Require(dark[x] > 0 && bright[x] > dark[x] && evenBright[x] > evenDark[x], error::unspecified);
        const double gain = (evenBright[x] - evenDark[x]) / (bright[x] - dark[x]);
        columns[x] = {gain, dark[x] - evenDark[x] / gain};
    }

    // No offset is negative, and each column still reaches the full signal.
    constexpr double full = 4095;
    const double min = std::ranges::min(columns, {}, &Column::offset).offset;
    double stretch = 0;
    for (auto &[gain, offset] : columns) {
        offset -= min;
        Require(offset < full, error::unspecified);
        stretch = std::max(stretch, full / ((full - offset) * gain));
    }
    for (Column &column : columns) column.gain *= stretch;
    return columns;
}

} // namespace noise
