/*
 * Lays a sensor's defects over a finished picture and then repairs the pixels that the board's
 * list names. DefectsOf places the defects, FactoryList writes every second one in the format of
 * the camera's memory, and Correction collects the list that arrives in chunks. WithDefects wraps
 * a picture so that each Draw goes through the inner picture, the defects and the repair, in this
 * order. The wrapper borrows the camera and its defects, so the camera must outlive it.
 */
#include "devicedriver/simulation/defects.h"
#include "devicedriver/simulation/camera.h"
#include "devicedriver/simulation/places.h"
#include <algorithm>
#include <random>
#include <set>

using devicedriver::HotPixelChunk;

namespace simulation {
namespace {

// For each row (or column) of the sensor, the rows (or columns) of the picture that show it.
std::multimap<int, int> Inverse(const std::vector<int> &places, int joined, int step)
{
    // Several keys can lead to one picture row, and one key to several. Places {10, 14} with 2
    // joined and a step of 2 give 10 and 12 to row 0, 14 and 16 to row 1.
    std::multimap<int, int> inverse;
    for (int i = 0; i < std::ssize(places); i++)
        for (int j = 0; j < joined; j++) inverse.emplace(places[i] + j * step, i);
    return inverse;
}

template <class Sample> class DefectivePicture final : public Picture {
public:
    DefectivePicture(std::unique_ptr<Picture> picture, Camera &camera, const Format &format)
        : picture(std::move(picture)), camera(camera), format(format)
    {
        using enum CameraSettings::Picture;
        // Other kinds of picture keep an empty list: Draw then skips Locate, and IsStill depends
        // on the inner picture alone.
        if (camera.settings.picture == Scene || camera.settings.picture == Flat) defects = camera.defects;
    }

    void Draw(uint8_t *pixels, uint32_t frame) override
    {
        picture->Draw(pixels, frame);
        const auto row = [&](int y) { return reinterpret_cast<Sample *>(pixels + y * format.pitch); };
        if (!defects.empty()) Locate(camera.GetReadout());
        // With four pixels in a sample, a white defect of 255 on a value of 100 gives (100 * 3 +
        // 255) / 4 = 138. Unbinned, the defect replaces the value.
        for (const auto &[x, y, level] : shown) // a pixel has its share in a binned one
            row(y)[x] = static_cast<Sample>((row(y)[x] * (joined - 1) + level) / joined);

        // With colours the next pixel of the same filter in a row is two columns away.
        const int step = camera.IsColor() ? 2 : 1;
        for (const Correction::Pixel &listed : camera.CorrectedPixels()) {
            const int x = listed.x - format.left, y = listed.y - format.top;
            // The list counts in sensor coordinates, so pixels outside the picture are skipped. A
            // width of at least two steps guarantees each remaining pixel a neighbour.
            if (x < 0 || x >= format.width || y < 0 || y >= format.height || format.width < 2 * step)
                continue;
            // At an edge both sides become the one neighbour that exists: with a step of 2 and a
            // width of 8, x = 1 uses 3 twice and x = 7 uses 5 twice.
            const int left = x < step ? x + step : x - step,
                      right = x + step < format.width ? x + step : left;
            row(y)[x] = static_cast<Sample>((row(y)[left] + row(y)[right]) / 2);
        }
    }
    // A slot doesn't keep defects: the library repairs them there.
    bool IsStill() const override { return picture->IsStill() && defects.empty(); }

private:
    void Locate(const Readout &now)
    {
        // The places are worked out again only when the chip's readout changes. The first call
        // always passes, as the optional is still empty.
        if (chip == now) return;
        chip = now;
        shown.clear();
        if (now.test != Readout::Test::None) return;
        const Places places(now, format, camera.IsColor());
        // Without averaging only the first pixel of a group counts, so a defect on one of the
        // others stays invisible.
        const int across = now.average ? now.factorX : 1, down = now.average ? now.factorY : 1;
        const auto columns = Inverse(places.columns, across, places.step),
                   rows = Inverse(places.rows, down, places.step);
        joined = across * down;
        for (const Defect &defect : defects)
            for (auto [y, yEnd] = rows.equal_range(defect.y); y != yEnd; ++y)
                for (auto [x, xEnd] = columns.equal_range(defect.x - now.defectShift); x != xEnd; ++x)
                    shown.push_back({x->second, y->second, defect.white ? format.Largest() : 0});
    }

    struct Shown {
        int x, y;
        uint32_t level;
    };

    const std::unique_ptr<Picture> picture;
    Camera &camera;
    const Format format;
    std::span<const Defect> defects;
    std::optional<Readout> chip;
    std::vector<Shown> shown;
    uint32_t joined = 1; // pixels in a sample
};

} // namespace

std::vector<Defect> DefectsOf(const CameraSettings &settings)
{
    constexpr int border = 2; // pixels: at the edges the search for hot pixels finds none
    // The id must belong to a known model, as the result isn't checked for null.
    const formats::SensorType &type = FindModel(settings.sensorId)->type;
    const uint32_t width = type.width - 2 * border, height = type.height - 2 * border;
    std::seed_seq seed(settings.serial.begin(), settings.serial.end());
    // The standard fixes the output of this generator and its seeding, so a serial number gives
    // the same places everywhere. A standard distribution in place of the plain remainder could
    // differ between libraries.
    std::mt19937 random(seed);
    std::set<uint32_t> taken;
    std::vector<Defect> defects;
    // Places that are taken are drawn again, so the limit of half the area keeps the loop from
    // searching long for a free one.
    while (defects.size() < std::min<size_t>(settings.hotPixels, width * height / 2)) {
        const auto place = static_cast<uint32_t>(random() % (width * height));
        // Colours go by pairs: defects 18 and 19 are black, then 38 and 39. The factory's list
        // takes the even ones, so its entry 9 is black too.
        const bool white = defects.size() / 2 % 10 != 9; // one in ten is black, also in the factory's list
        if (taken.insert(place).second)
            defects.push_back({static_cast<uint16_t>(border + place % width),
                               static_cast<uint16_t>(border + place / width), white});
    }
    return defects;
}

std::vector<std::byte> FactoryList(std::span<const Defect> defects, const Model &model)
{
    if (defects.empty()) return {};
    // Rounded up, since the even indices start at 0: five defects give the entries 0, 2 and 4.
    const size_t count = std::min<size_t>((defects.size() + 1) / 2, model.factoryPixels);
    std::vector<std::byte> bytes{std::byte('B'), std::byte('A'), std::byte('D')};
    // Words are 16 bits, low byte first. Three pixels make 3 + 2 + 3 * 4 = 17 bytes.
    const auto put = [&](size_t word) { bytes.insert(bytes.end(), {std::byte(word), std::byte(word >> 8)}); };
    put(count);
    for (size_t i = 0; i < count; i++) put(defects[2 * i].x - model.factoryColumn), put(defects[2 * i].y);
    return bytes;
}

bool Correction::Take(const HotPixelChunk &chunk, bool last)
{
    // A chunk counts coordinates, two to a pixel. One that would leave a gap, overflow the list or
    // end at another total is refused, and the list stays as it was.
    const size_t first = chunk.first / 2, count = chunk.count / 2;
    if (count > HotPixelChunk::size || first > pixels.size() || first + count > HotPixelChunk::maxPixels ||
        (last && chunk.total != 2 * (first + count)))
        return false;
    // A chunk replaces everything from its first pixel on, so one can be sent again and a first of
    // 0 starts a new list.
    pixels.resize(first);
    for (size_t i = 0; i < count; i++) pixels.push_back(chunk.pixels[i]);
    // Each chunk but the last switches the correction off, so a half-filled list isn't used unless
    // Switch turns it on.
    on = last;
    return true;
}

std::unique_ptr<Picture> WithDefects(std::unique_ptr<Picture> picture, Camera &camera, const Format &format)
{
    if (format.SampleBytes() == 1)
        return std::make_unique<DefectivePicture<uint8_t>>(std::move(picture), camera, format);
    return std::make_unique<DefectivePicture<uint16_t>>(std::move(picture), camera, format);
}

} // namespace simulation
