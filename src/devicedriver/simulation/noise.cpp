/*
 * Gives each sensor column its own gain and offset error, and computes what the board's correction
 * leaves of it. The errors follow from the camera's serial number alone, so the factory table and
 * the drawn noise agree without sharing state. While a frame is drawn, the wrapped picture fills
 * the buffer first; then each sample passes through one line per column that joins the noise with
 * the camera's correction word. Uploaded words take effect in the order begin, add, end.
 */
#include "devicedriver/simulation/noise.h"
#include "devicedriver/simulation/camera.h"
#include "devicedriver/simulation/places.h"
#include <algorithm>
#include <random>
#include <utility>

using namespace devicedriver;

namespace simulation {
namespace {

constexpr double maxGain = 1.03, maxOffset = 0.02;
constexpr size_t maxColumns = 4096;

struct Column {
    double gain = 1, offset = 0; // the offset as a part of the full signal
};

// The generator and its seeding are fixed by the C++ standard, so a serial number gives the same
// columns in each run. Each column takes two numbers, gain before offset; changing that order or
// the number of draws would change the noise of every camera.
std::vector<Column> ColumnsOf(const std::string &serial)
{
    std::seed_seq seed(serial.begin(), serial.end());
    std::mt19937 random(seed);
    const auto part = [&] { return static_cast<double>(random()) / random.max(); };
    std::vector<Column> columns(maxColumns);
    for (Column &column : columns) column = {1 + part() * (maxGain - 1), part() * maxOffset};
    return columns;
}

template <class Sample> class Noisy final : public Picture {
public:
    Noisy(std::unique_ptr<Picture> view, Camera &camera, const Format &format)
        : view(std::move(view)), camera(camera), format(format), noise(ColumnsOf(camera.settings.serial))
    {
    }

    void Draw(uint8_t *pixels, uint32_t frame) override
    {
        view->Draw(pixels, frame);
        const Readout chip = camera.GetReadout();
        // A period of 0 means no noise, and must not reach the modulo in LinesOf. Test patterns
        // don't come from the columns' amplifiers, so they stay exact.
        if (!chip.noisePeriod || chip.test != Readout::Test::None) return;
        // Computed anew for each frame, so that a changed readout or correction shows in the next
        // one.
        const std::vector<Line> lines = LinesOf(chip);
        const Line *const line = lines.data();
        for (int y = 0, width = format.width; y < format.height; y++) {
            auto *row = reinterpret_cast<Sample *>(pixels + y * format.pitch);
            for (int x = 0; x < width; x++) {
                const float value = row[x] * line[x].slope + line[x].base, max = line[x].max;
                // The limits come before the cast, because converting a float that the sample type
                // can't hold is undefined. The cast cuts off the fraction; the 0.5 within base
                // turns that into rounding.
                row[x] = static_cast<Sample>(value < 0 ? 0 : value < max ? value : max);
            }
        }
    }

private:
    // What noise and correction together make of a column's samples.
    struct Line {
        float slope, base, max;
    };

    std::vector<Line> LinesOf(const Readout &chip) const
    {
        // The noise is that of the amplifiers, which know nothing of colours.
        const std::vector<int> places =
            Places(chip, format, camera.model.factoryNoise && camera.IsColor()).columns;
        const std::vector<NoiseWord> words = camera.NoiseWords();
        const double largest = format.Largest();
        std::vector<Line> lines;
        for (size_t x = 0; x < places.size(); x++) {
            // A negative place would become a huge index as size_t.
            const auto place = static_cast<size_t>(std::max(places[x], 0));
            const Column &own = noise[place % static_cast<size_t>(chip.noisePeriod) % maxColumns];
            // A factory table is indexed by the place on the sensor, an uploaded one by the column
            // of the picture. Columns behind the table's end get gain 1 and offset 0.
            const size_t entry = camera.model.factoryNoise ? place : x;
            const NoiseWord word = entry < words.size() ? words[entry] : NoiseWord::Of(1, 0);
            // Offsets count in 4096ths of the sample range: with 8 bits, an offset of 64 takes
            // away 64 * 256 / 4096 = 4.
            const auto corrected = [&](double part) {
                return (part * largest - word.Offset() * (largest + 1) / 4096) * word.Gain() + 0.5;
            };
            // A column saturates before it is corrected, so its upper limit is the corrected full
            // signal, not simply the largest sample.
            lines.push_back({static_cast<float>(own.gain * word.Gain()),
                             static_cast<float>(corrected(own.offset)),
                             static_cast<float>(std::clamp(corrected(1), 0.0, largest))});
        }
        return lines;
    }

    const std::unique_ptr<Picture> view;
    Camera &camera;
    const Format format;
    const std::vector<Column> noise;
};

} // namespace

// The words of the last finished upload stay in use until the next end replaces them. A new begin
// drops the entries collected so far.
bool NoiseCorrection::Execute(const NoiseCommand &command)
{
    switch (command.operation) {
    case NoiseCommand::off:
    case NoiseCommand::on:
        on = command.operation == NoiseCommand::on;
        return true;
    case NoiseCommand::begin:
        coming.clear();
        return uploading = true;
    case NoiseCommand::add:
        if (!uploading || coming.size() == maxColumns) return false;
        coming.push_back(command.entry);
        return true;
    case NoiseCommand::end:
        // Closes the upload and tells in one step whether there was one; a second end fails.
        if (!std::exchange(uploading, false)) return false;
        // One entry with a fifth byte that isn't 0 empties the whole table, yet the command
        // succeeds.
        words.resize(
            std::ranges::any_of(coming, [](const auto &entry) { return entry[4] != 0; }) ? 0 : coming.size());
        for (size_t i = 0; i < words.size(); i++)
            std::memcpy(&words[i].bits, coming[i].data(), sizeof words[i]);
        return true;
    }
    return false;
}

void WriteFactoryNoiseTable(std::span<std::byte> memory, const std::string &serial)
{
    // About 1.051. The worst column, with gain 1.03 and offset 0.02, gets 1.051 / 1.03 = 1.0204,
    // which lifts the remaining 0.98 of its signal back to 1.
    constexpr double stretch = maxGain / (1 - maxOffset); // so that each column reaches the full signal
    const NoiseTableHeader header = NoiseTableHeader::OfSecond();
    std::memcpy(&memory[memoryMap.secondNoiseHeader.offset], &header, sizeof header);
    const std::vector<Column> columns = ColumnsOf(serial);
    for (size_t x = 0; x < header.size / sizeof(NoiseWord); x++) {
        const auto word = NoiseWord::Of(stretch / columns[x].gain, columns[x].offset * 4096);
        std::memcpy(&memory[header.address + x * sizeof word], &word, sizeof word);
    }
}

// The view must not be null, since Draw calls it without a check.
std::unique_ptr<Picture> WithColumnNoise(std::unique_ptr<Picture> view, Camera &camera, const Format &format)
{
    using Kind = CameraSettings::Picture;
    const bool lit = camera.settings.picture == Kind::Scene || camera.settings.picture == Kind::White;
    if (!lit || !(camera.model.abilities & NoiseCommand::ability)) return view;
    if (format.SampleBytes() == 1) return std::make_unique<Noisy<uint8_t>>(std::move(view), camera, format);
    return std::make_unique<Noisy<uint16_t>>(std::move(view), camera, format);
}

} // namespace simulation
