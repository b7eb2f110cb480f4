/*
 * Wraps another picture and changes its samples in place, in the caller's buffer. At each Draw it
 * asks the camera for the current settings: the wrapped picture or a test image provides the
 * samples, then the curves go over them. The curves are expanded into one table per colour, which
 * is rebuilt only when the settings bring a different one.
 */
#include "devicedriver/simulation/retouch.h"
#include "devicedriver/simulation/camera.h"
#include <algorithm>

namespace simulation {
namespace {

template <class Sample> class RetouchedPicture final : public Picture {
public:
    RetouchedPicture(std::unique_ptr<Picture> picture, Camera &camera, const Format &format)
        : picture(std::move(picture)), camera(camera), format(format)
    {
    }

    void Draw(uint8_t *pixels, uint32_t frame) override
    {
        const Retouch now = camera.GetRetouch();
        // A test image overwrites every sample, so the wrapped picture needn't be drawn.
        if (!now.testValue) picture->Draw(pixels, frame);
        if (now.IsIdle()) return;
        touched = true;
        // The optional is empty at first, so the first use builds the tones in any case.
        if (now.tableOn && table != now.table) MakeTones(now.table);
        for (int y = 0; y < format.height; y++) {
            auto *row = reinterpret_cast<Sample *>(pixels + y * format.pitch);
            // The test image comes before the lookup, so the curves apply to it too. A shift of
            // the full depth already moves all bits out of the sample; the limit keeps larger
            // values from overshifting.
            if (now.testValue) DrawTest(row, y, std::min<uint32_t>(*now.testValue, format.depth));
            if (now.tableOn) LookUp(row, y);
        }
    }
    // Once it was retouched, nobody knows what a slot holds.
    bool IsStill() const override { return picture->IsStill() && !touched && camera.GetRetouch().IsIdle(); }

private:
    using Table = decltype(Retouch::table);

    void DrawTest(Sample *row, int y, uint32_t shift) const
    {
        for (int x = 0; x < format.width; x++)
            row[x] = static_cast<Sample>(uint32_t(x + y) << shift & format.Largest());
    }

    void LookUp(Sample *row, int y) const
    {
        const int mosaic = camera.IsColor();
        // Even rows alternate red and green, odd ones green and blue. Without colour the factor 0
        // makes both pointers use the first table.
        const Sample *const of[] = {tones[mosaic * (y & 1)].data(), tones[mosaic * (1 + (y & 1))].data()};
        const uint32_t largest = format.Largest();
        // A 16-bit sample could exceed the depth, and the table ends at the largest value.
        for (int x = 0, width = format.width; x < width; x++)
            row[x] = of[x & 1][std::min<uint32_t>(row[x], largest)];
    }

    void MakeTones(const Table &next)
    {
        constexpr int bits = 12, width = 64; // of the table's levels; of a piece
        constexpr size_t size = devicedriver::CurveRecord::size;
        table = next;
        for (size_t color = 0; color < tones.size(); color++) {
            tones[color].resize(format.Largest() + 1);
            for (uint32_t sample = 0; sample <= format.Largest(); sample++) {
                // Each piece of 64 levels has two entries, its start and its end. With depth 8,
                // sample 101 is level 1616: piece 25, entries 50 and 51, 16 levels in, so they are
                // weighted 48 to 16.
                const int level = static_cast<int>(sample << bits >> format.depth), first = level / width * 2;
                const auto entry = [&](int at) -> int { return next[at / size].values[color][at % size]; };
                const uint32_t value =
                    (entry(first) * (width - level % width) + entry(first + 1) * (level % width)) / width;
                // Back from 12 bits to the depth of the samples, limited because an entry may lie
                // above the range.
                tones[color][sample] =
                    static_cast<Sample>(std::min(value << format.depth >> bits, format.Largest()));
            }
        }
    }

    const std::unique_ptr<Picture> picture;
    Camera &camera;
    const Format format;
    bool touched = false;
    std::optional<Table> table;
    std::array<std::vector<Sample>, 3> tones; // what it makes of red, green and blue samples
};

} // namespace

std::unique_ptr<Picture> Retouched(std::unique_ptr<Picture> picture, Camera &camera, const Format &format)
{
    // The sample type must match the bytes per sample, as Draw casts the rows to it.
    if (format.SampleBytes() == 1)
        return std::make_unique<RetouchedPicture<uint8_t>>(std::move(picture), camera, format);
    return std::make_unique<RetouchedPicture<uint16_t>>(std::move(picture), camera, format);
}

} // namespace simulation
