/*
 * Turns a shot into the bytes of a frame. A test pattern or the simulated picture is drawn first,
 * then the lookup table bends its samples, and last they are converted if the sent format isn't
 * the drawn one. Prepare has to succeed before Draw, which uses the shot and the picture that
 * Prepare keeps in the object.
 */
#include "sensor.h"

namespace standin {
namespace {

// Each sample becomes what the function makes of its place and its value.
template <class Change> void ForSamples(uint8_t *pixels, const simulation::Format &format, Change change)
{
    const auto all = [&]<class Sample>(Sample *sample) {
        for (int y = 0; y < format.height; y++)
            for (int x = 0; x < format.width; x++, sample++)
                *sample = static_cast<Sample>(change(x, y, *sample));
    };
    format.SampleBytes() == 1 ? all(pixels) : all(reinterpret_cast<uint16_t *>(pixels));
}

void DrawTest(uint8_t *pixels, const Shot &shot, uint32_t frame)
{
    const auto draw = [&](auto shade) { // of 256
        // The cast wraps a ramp at 256 and the rest scales it: with a largest sample of 4095, x =
        // 300 becomes 44 and then 44 * 4095 / 255 = 706.
        ForSamples(pixels, shot.format, [&](int x, int y, uint32_t) {
            return uint8_t(shade(x, y)) * shot.format.Largest() / 255;
        });
    };
    if (shot.test == "GreyHorizontalRamp") return draw([](int x, int) { return x; });
    if (shot.test == "FPGAVerticalGrayscale") return draw([](int, int y) { return y; });
    if (shot.test == "GreyDiagonalRampMoving") return draw([=](int x, int y) { return x + y + frame; });
    if (shot.test == "FPGAChessboard") return draw([](int x, int y) { return (x ^ y) & 16 ? 255 : 0; });
    draw([white = shot.test == "FPGAWhite"](int, int) { return white ? 255 : 0; });
}

void LookUp(uint8_t *pixels, const Shot &shot)
{
    constexpr int bits = 12;
    const int depth = shot.format.depth;
    const uint32_t largest = shot.format.Largest(), whole = 1 << depth;
    std::vector<uint32_t> tones(whole);
    for (uint32_t sample = 0; sample < whole; sample++) {
        // Interpolates within a piece. At depth 8 with 128 pieces, sample 101 gives place 12928,
        // thus piece 50 and part 128, its middle; ends of 1600 and 1632 make 413696 >> 12 = 101.
        const size_t place = sample * (shot.table.size() / 2), part = place % whole;
        const uint16_t *piece = &shot.table[place / whole * 2];
        tones[sample] = std::min<size_t>((piece[0] * (whole - part) + piece[1] * part) >> bits, largest);
    }
    ForSamples(pixels, shot.format,
               [&](int, int, uint32_t sample) { return tones[std::min(sample, largest)]; });
}

} // namespace

bool Sensor::Prepare(std::shared_ptr<const Shot> next)
{
    // Compared before the move below, which replaces the old shot. An equal format lets the
    // picture be kept.
    const bool same = picture && shot->format == next->format;
    shot = std::move(next);
    if (!same) picture = MakeBarePicture(*this, shot->format);
    return picture && shot->sent;
}

void Sensor::Draw(uint8_t *buffer, uint32_t frame)
{
    const simulation::Format &format = shot->format;
    const bool asDrawn = shot->sent == shot->drawn;
    if (!asDrawn) samples.resize(format.pitch * format.height);
    uint8_t *const pixels = asDrawn ? buffer : samples.data();
    shot->test.empty() ? picture->Draw(pixels, frame) : DrawTest(pixels, *shot, frame);
    if (!shot->table.empty()) LookUp(pixels, *shot);
    if (!asDrawn)
        Raster{shot->drawn, pixels, format.width, format.height}.ConvertTo(
            {shot->sent, buffer, format.width, format.height});
}

} // namespace standin
