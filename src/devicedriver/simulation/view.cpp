// The scene as a chip's registers let it be seen.
#include "devicedriver/simulation/picture.h"
#include "devicedriver/simulation/places.h"
#include "devicedriver/simulation/scene.h"
#include "oslib/time.h"
#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

namespace simulation {
namespace {

constexpr double normalExposure = 0.033;  // s: white just fills the pixels
constexpr double whiteRate = 0.8 / 0.005; // of the signal in a second, from the evenly lit surface
constexpr int maxAveraged = 8;            // rows

// What becomes of light in the pixels and the converter.
double SignalOf(double light, double exposure, const Readout &chip)
{
    const double rate = light * chip.sensitivity * exposure / normalExposure;
    double signal = 0, passed = 0;
    for (const auto &[part, level] : chip.knees) {
        signal = std::min(signal + rate * (part - passed), level);
        passed = part;
    }
    signal = std::min(signal + rate * (1 - passed), 1.0) * chip.gain;
    return (chip.gamma ? std::sqrt(signal) : signal) + chip.blackLevel;
}

template <class Sample> class View final : public Picture {
public:
    View(Imager &camera, const Format &format)
        : camera(camera), scene(camera.GetScene()), format(format), line(format.width, Scene::levels - 1)
    {
    }

    void Draw(uint8_t *pixels, uint32_t) override
    {
        Readout now = camera.GetReadout();
        if (now.blur != blur && now.blur > 0) scene.Blur(now.blur, blurred);
        blur = std::exchange(now.blur, 0); // places and tones don't depend on it
        const std::array<double, 3> colorGains = camera.ColorGains();
        if (places.rows.empty() || now != chip || colorGains != gains) {
            chip = now;
            gains = colorGains;
            places = {chip, format, camera.IsColor()};
            MakeTones();
        }
        const std::chrono::duration<double> time = oslib::Clock::now().time_since_epoch();
        // A line scan looks at the scene anew for each line, and a partial readout for each readout. The last
        // look is the newest. The lines of a line scan lie 0 pixels apart.
        const int looks = chip.rows.scale > 0 ? chip.frames : format.height;
        const double lookTime = chip.frameTime * chip.frames / looks;
        const double first = time.count() - (looks - 1) * lookTime;
        for (int y = 0; y < format.height; y++) {
            auto *row = reinterpret_cast<Sample *>(pixels + y * format.pitch);
            const int look = y * looks / format.height;
            if (chip.test == Readout::Test::None)
                DrawRow(row, y, first + look * lookTime);
            else
                for (int x = 0; x < format.width; x++) row[x] = SampleOf(TestSignal(x, y));
        }
        if (chip.metered) camera.Regulate(Brightness(pixels));
    }

private:
    using Tones = std::array<std::array<Sample, Scene::levels>, 3>; // of red, green and blue pixels

    void MakeTones()
    {
        std::array<double, 3> lamp = camera.settings.light;
        if (!camera.IsColor()) lamp.fill((30 * lamp[0] + 59 * lamp[1] + 11 * lamp[2]) / 100);
        if (white) {
            const double light = whiteRate * normalExposure / chip.sensitivity;
            for (double &color : lamp) color *= light;
            if (camera.IsColor()) lamp[0] /= camera.model.red, lamp[2] /= camera.model.blue;
        }
        const auto fill = [&](Tones &table, double exposure) {
            for (size_t color = 0; color < table.size(); color++)
                for (int light = 0; light < Scene::levels; light++)
                    table[color][light] =
                        SampleOf(SignalOf(lamp[color] * light / (Scene::levels - 1), exposure, chip) *
                                 gains[color] * chip.colorGains[color]);
        };
        fill(tones, chip.exposure);
        if (chip.secondExposure > 0) fill(secondTones, chip.secondExposure);
    }
    Sample SampleOf(double signal) const
    {
        return static_cast<Sample>(std::clamp(signal, 0.0, 1.0) * format.Largest() + 0.5);
    }

    // Red, green or blue.
    int FilterAt(int x, int y) const { return (x + chip.columns.early) % 2 + (y + chip.rows.early) % 2; }

    void DrawRow(Sample *pixels, int y, double time)
    {
        const uint16_t *light = LightOf(y, time);
        const Tones &table = chip.secondExposure > 0 && y & (camera.IsColor() ? 2 : 1) ? secondTones : tones;
        const auto &even = table[FilterAt(0, y)], &odd = table[FilterAt(1, y)];
        int x = 0;
        for (; x + 1 < format.width; x += 2) {
            pixels[x] = even[light[x]];
            pixels[x + 1] = odd[light[x + 1]];
        }
        if (x < format.width) pixels[x] = even[light[x]];
    }

    // The light on a row of the picture: that of the scene itself where nothing has to be changed.
    const uint16_t *LightOf(int y, double time)
    {
        if (white) return line.data();
        const int step = places.step;
        const int rows = chip.average ? chip.factorY : 1, columns = chip.average ? chip.factorX : 1;

        const uint16_t *sources[maxAveraged];
        for (int j = 0; j < rows; j++) sources[j] = SceneRow(places.rows[y] + j * step, time, withBall[j]);
        const int left = places.columns.front();
        const bool unchanged = places.straight && rows == 1 && columns == 1;
        if (unchanged && left >= 0 && left + format.width <= scene.Width()) return sources[0] + left;

        for (int x = 0; x < format.width; x++) {
            const int column = places.columns[x];
            uint32_t sum = 0;
            for (int j = 0; j < rows; j++)
                for (int i = 0; i < columns; i++) sum += sources[j][Inside(column + i * step, scene.Width())];
            line[x] = static_cast<uint16_t>(sum / (rows * columns));
        }
        return line.data();
    }

    // A window may begin before the sensor. There it sees the scene mirrored at the sensor's edge, so that
    // each pixel keeps its filter.
    static int Inside(int place, int size) { return std::min(std::abs(place), size - 1); }

    const uint16_t *SceneRow(int row, double time, std::vector<uint16_t> &copy) const
    {
        if (chip.rows.fromEnd)
            row = std::abs(row - 1); // the red pixels lie in its last row, not in its first
        row = Inside(row, scene.Height());
        const uint16_t *still = blur > 0 ? &blurred[size_t(row) * scene.Width()] : scene.Row(row);
        if (!scene.IsBallIn(row, time)) return still;
        copy.assign(still, still + scene.Width());
        scene.AddBall(time, row, copy);
        return copy.data();
    }

    double TestSignal(int x, int y) const
    {
        using enum Readout::Test;
        constexpr int shades = 256;
        const int filter = FilterAt(x, y);
        x = static_cast<int>((x + chip.testShift) % format.width);
        if (chip.test == Level) return chip.testLevel * chip.testColor[filter];
        if (chip.test == Bars || chip.test == FadingBars) {
            constexpr int bars[] = {7, 3, 6, 2, 5, 1, 4, 0}; // from white to black; a bit for each filter
            const double level = bars[x * std::size(bars) / format.width] >> filter & 1;
            return chip.test == Bars ? level : std::lerp(level, 0.5, double(y) / format.height);
        }
        return (chip.test == Columns ? x : chip.test == Rows ? y : x + y) % shades / (shades - 1.0);
    }

    // The level that one sample in twenty exceeds.
    double Brightness(const uint8_t *pixels)
    {
        constexpr int step = 15; // odd: meets every colour
        std::vector<Sample> samples;
        for (int y = 0; y < format.height; y += step)
            for (int x = 0; x < format.width; x += step)
                samples.push_back(reinterpret_cast<const Sample *>(pixels + y * format.pitch)[x]);
        const auto place = samples.begin() + samples.size() * 19 / 20;
        std::ranges::nth_element(samples, place);
        return double(*place) / format.Largest();
    }

    Imager &camera;
    const Scene &scene;
    const Format format;
    const bool white = camera.settings.picture == CameraSettings::Picture::White;
    Readout chip;
    Places places;
    std::array<double, 3> gains{};
    Tones tones, secondTones;
    std::vector<uint16_t> line, withBall[maxAveraged];
    double blur = 0;
    std::vector<uint16_t> blurred; // the scene with this blur
};

} // namespace

std::unique_ptr<Picture> MakeView(Imager &camera, const Format &format)
{
    if (format.SampleBytes() == 1) return std::make_unique<View<uint8_t>>(camera, format);
    return std::make_unique<View<uint16_t>>(camera, format);
}

} // namespace simulation
