// Every kind of conversion on every instruction set, compared with a plain calculation pixel by pixel. All
// buffers have their exact size, so that the address sanitizer sees any step outside.
#include "device/renderer/convert.h"
#include "device/renderer/edges.h"
#include "device/renderer/tables.h"
#include "vexo.h"
#include <algorithm>
#include <cmath>
#include <cstring>
#include <gtest/gtest.h>
#include <memory>
#include <random>
#include <sstream>
#include <vector>

using namespace renderer;

namespace {

// Goes into the failure message, since sizes are random and can't be read from the test.
std::string Describe(const Job &job)
{
    std::ostringstream out;
    out << job.width << " x " << job.height << ", filter " << int(job.filter) << ", tone " << int(job.tone)
        << ", grey " << int(job.grey) << ", layout " << int(job.layout) << ", bits " << job.bits << ", step "
        << job.step << (job.mirrored ? ", mirrored" : "");
    return out.str();
}

// Luma, Cb or Cr: three parts in whole 1024ths.
int YCbCr(int component, const int *rgb)
{
    // The luma factors add up to 1024, those of Cb and of Cr to 0, so grey pixels get nothing but
    // the offset there.
    constexpr double factors[3][3] = {
        {306.176, 601.088, 116.736}, {-173.056, -338.944, 512}, {512, -429.056, -82.944}};
    int sum = 0;
    for (int i = 0; i < 3; i++) {
        const float level = static_cast<float>(rgb[i]) * 0.9372549F + 16;
        // Each part is cut to a whole number before the sum; adding first would give other
        // results. For black, luma is 4899 + 9617 + 1868 = 16384, which shifts to 16, and Cb is 3
        // * 43683 = 131049, which shifts to 127, not 128.
        sum += static_cast<int>(component == 0 ? level * factors[0][i] + 0.5
                                               : rgb[i] * factors[component][i] + 43683.84);
    }
    return sum >> 10;
}

// The plain calculation.
class Reference {
public:
    // Keeps references to the frame and the job, so both must outlive it. The register size only
    // decides the order of rounding in Product.
    Reference(const RawFrame &frame, const Job &job, int registerBytes)
        : frame(frame), job(job), t(job.tables), registerBytes(registerBytes)
    {
    }

    struct Rgb {
        int value[3];
    };

    // Filters, then applies the tone, then the grey. The last two round differently in vector
    // steps and in single columns, so they are told which one the column belongs to.
    Rgb Pixel(int y, int x) const
    {
        Rgb color = job.filter == Filter::HalfPixel ? HalfPixel(y, x)
                    : job.filter == Filter::Cell    ? Cell(y, x)
                                                    : Gradient(y, x);
        return Grey(Tone(color, IsVector(x)), IsVector(x));
    }
    // The first two columns and at least the last two are calculated singly, and between them only
    // whole steps are vectors. A width of 14 and a step of 8 give columns 2 to 9; a step of 0
    // gives none.
    bool IsVector(int x) const
    {
        return job.step > 0 && x >= 2 && x < 2 + (job.width - 4) / job.step * job.step;
    }

private:
    int Max() const { return (1 << job.bits) - 1; }
    int Sample(int y, int x) const
    {
        if (y < 0) y += 2;
        while (y >= job.height) y -= 2;
        const uint8_t *line = frame.pixels + y * frame.pitch;
        return job.bits == 8 ? line[x] : reinterpret_cast<const uint16_t *>(line)[x];
    }

    // Red lies at even lines and columns, blue at odd ones; both are means around the pixel's lower right
    // corner.
    Rgb HalfPixel(int y, int x) const
    {
        // The near line and column lie half a pixel from the corner, the far ones one and a half,
        // hence 3/4 and 1/4 each way, or 9, 3, 3 and 1 sixteenths. For red at y = 1 the near line
        // is 2 and the far one 0.
        const auto color = [&](int parity) {
            const int nearY = (y & 1) == parity ? y : y + 1, farY = nearY == y ? y + 2 : y - 1;
            const int nearX = (x & 1) == parity ? x : x + 1, farX = nearX == x ? x + 2 : x - 1;
            const auto at = [&](int line, int column) {
                return Sample(line, column < 0 ? column + 2 : column >= job.width ? column - 2 : column);
            };
            return (9 * at(nearY, nearX) + 3 * at(nearY, farX) + 3 * at(farY, nearX) + at(farY, farX)) >> 4;
        };
        Rgb rgb{{color(0), Green(y, x), color(1)}};
        // Samples may exceed the job's bits. They pass unchanged only into words without a tone;
        // elsewhere they are limited, since they can become table indices. The type needs its
        // namespace because the method Tone hides it here.
        const bool unlimited = job.layout == Layout::Words && job.tone == renderer::Tone::None;
        for (int &value : rgb.value) value = unlimited ? value : std::min(value, Max());
        return rgb;
    }
    // Takes the two green samples in the square that has the pixel at its upper left. The last
    // column has no right neighbour, so its own green counts alone.
    int Green(int y, int x) const
    {
        const int right = (x + y) & 1 ? y + 1 : y; // the line in which the next column is green
        const int own = (x + y) & 1 ? y : y + 1;
        return x + 1 == job.width ? Sample(own, x) : (Sample(own, x) + Sample(right, x + 1)) >> 1;
    }

    int Beside(int y, int x, int dy, int dx) const // mirrored about the pixel beyond the line
    {
        // Steps to the other side instead: at x = 1 a step of -2 reads column 3. The column's
        // parity stays, and with it the colour. Steps of 2 need four columns at least, or the
        // other side lies outside too.
        return Sample(y + dy, x + dx < 0 || x + dx >= job.width ? x - dx : x + dx);
    }
    // Even lines hold red and green, odd ones green and blue. So a green pixel finds red to its
    // left and right on even lines, but above and below on odd ones. Nothing is limited here: the
    // samples must already fit the job's bits.
    Rgb Cell(int y, int x) const
    {
        const auto s = [&](int dy, int dx) { return Beside(y, x, dy, dx); };
        const int row = (s(0, -1) + s(0, 1)) >> 1, column = (s(-1, 0) + s(1, 0)) >> 1;
        const int diagonal = (s(-1, -1) + s(-1, 1) + s(1, -1) + s(1, 1)) >> 2;
        if (y & 1) return x & 1 ? Rgb{{diagonal, Green(y, x), s(0, 0)}} : Rgb{{column, Green(y, x), row}};
        return x & 1 ? Rgb{{row, Green(y, x), column}} : Rgb{{s(0, 0), Green(y, x), diagonal}};
    }
    Rgb Gradient(int y, int x) const
    {
        const auto s = [&](int dy, int dx) { return Beside(y, x, dy, dx); };
        // For these jobs the sums stay unlimited until the colour tables have been applied: 8 bit
        // samples give between -192 and 446. Elsewhere a sum has to fit the curves and the target.
        const bool estimates = job.tone == renderer::Tone::Color &&
                               (job.layout == Layout::Uyvy || job.grey != renderer::Grey::None);
        const auto limit = [&](int sum) { return estimates ? sum >> 4 : std::clamp(sum >> 4, 0, Max()); };
        const int d = s(-1, -1) + s(-1, 1) + s(1, -1) + s(1, 1), c = s(0, 0), own = std::min(c, Max());
        const int x2 = s(0, -2) + s(0, 2), y2 = s(-2, 0) + s(2, 0);
        // The weights of each sum add up to 16, so an even area keeps its level: 100 gives 1600 >>
        // 4 = 100.
        const int row = limit(10 * c + 8 * (s(0, -1) + s(0, 1)) - 2 * d - 2 * x2 + y2);
        const int column = limit(10 * c + 8 * (s(-1, 0) + s(1, 0)) - 2 * d - 2 * y2 + x2);
        const int diagonal = limit(12 * c + 4 * d - 3 * (x2 + y2));
        // In the first two columns green takes the lines below instead of those above the line pair.
        const auto g = [&](int dy, int dx) { return s(x < 2 && (y & 1) + dy < 0 ? -dy : dy, dx); };
        // On an even line steps of -1 and -2 are both turned round; on an odd one -1 stays inside
        // the pair, and only -2 becomes 2.
        const int green = limit(8 * c + 4 * (g(-1, 0) + g(1, 0) + g(0, -1) + g(0, 1)) -
                                2 * (g(-2, 0) + g(2, 0) + g(0, -2) + g(0, 2)));
        if (y & 1) return x & 1 ? Rgb{{diagonal, green, own}} : Rgb{{column, own, row}};
        return x & 1 ? Rgb{{row, own, column}} : Rgb{{own, green, diagonal}};
    }

    // With curves on, the value is an index and must lie between 0 and Max.
    int Curve(int color, int value) const
    {
        if (!t.curvesOn) return value;
        return job.bits == 8    ? t.curve8[color][value]
               : job.bits == 10 ? t.curve10[color][value]
                                : t.curve12[color][value];
    }
    // Only a colour tone acts here. Tone::Curves passes through and is left to Grey.
    Rgb Tone(Rgb in, bool vector) const
    {
        if (job.tone != renderer::Tone::Color) return in;
        Rgb out;
        for (int to = 0; to < 3; to++) {
            const auto sum = [&](auto table) { return table(0) + table(1) + table(2); };
            if (!vector) {
                // Adds one table entry for each input colour and limits only the sum. In the 8 bit
                // table level 0 lies at the index below, so negative estimates from Gradient find
                // an entry too.
                const int total = sum([&](int from) {
                    const int v = in.value[from];
                    return job.bits == 8    ? t.color8[from][ToneTables::below + v][to]
                           : job.bits == 10 ? t.color10[from][v][to]
                                            : t.color12[from][v][to];
                });
                out.value[to] = std::clamp(total, 0, Max());
            } else if (!t.matrixOn) {
                out.value[to] = Curve(to, in.value[to]);
            } else if (job.bits == 8) {
                // Each product is rounded before the sum: a factor of 128 turns 5 into (640 + 128)
                // >> 8 = 3. The sum is cut to 16 bits before it is limited, so past 32767 it would
                // wrap.
                const int total = sum([&](int from) {
                    return (t.matrixFixed[3 * to + from] * Curve(from, in.value[from]) + 128) >> 8;
                });
                out.value[to] = std::clamp<int>(static_cast<int16_t>(total), 0, 255);
            } else {
                // Limits first, then rounds by the current mode; by default 2.5 becomes 2.
                out.value[to] =
                    static_cast<int>(std::nearbyint(std::clamp(Product(in, to), 0.0F, float(Max()))));
            }
        }
        return out;
    }
    float Product(const Rgb &in, int to) const
    {
        const float *m = t.matrix + 3 * to;
        const auto r = float(Curve(0, in.value[0])), g = float(Curve(1, in.value[1])),
                   b = float(Curve(2, in.value[2]));
        // A fused step rounds once, so the order shows in the last bits. With 64 bytes the green
        // product is rounded first, with 32 the red one, otherwise every product and sum.
        if (registerBytes == 64) return std::fma(b, m[2], std::fma(r, m[0], g * m[1]));
        if (registerBytes == 32) return std::fma(b, m[2], std::fma(g, m[1], r * m[0]));
        // volatile makes each intermediate a stored float, so the compiler can't fuse a product
        // and a sum into one rounding.
        const volatile float red = r * m[0], green = g * m[1], blue = b * m[2], first = red + green;
        return first + blue;
    }
    Rgb Grey(Rgb in, bool vector) const
    {
        if (job.grey == renderer::Grey::None) return in;
        const auto [r, g, b] = in.value;
        uint32_t sum;
        if (job.grey == renderer::Grey::Luma) {
            const int luma = YCbCr(0, in.value);
            return {{luma, luma, luma}};
        }
        if (vector) {
            constexpr int weights[4][3] = {{77, 150, 29}, {306, 601, 117}, {1225, 2404, 467}, {76, 151, 29}};
            // 8, 10 and 12 bits pick rows 0, 1 and 2; grey written as bytes has a row of its own.
            // Each row adds up to 1 << bits, so white stays white: 255 * 256 >> 8 = 255.
            const int *w = weights[job.layout == Layout::Bytes ? 3 : job.bits / 2 - 4];
            const bool curves = job.tone == renderer::Tone::Curves;
            const auto value = [&](int color, int v) { return curves ? Curve(color, v) : v; };
            sum = value(0, r) * w[0] + value(1, g) * w[1] + value(2, b) * w[2];
        } else {
            sum = job.bits == 8    ? t.grey8[0][r] + t.grey8[1][g] + t.grey8[2][b]
                  : job.bits == 10 ? t.grey10[0][r] + t.grey10[1][g] + t.grey10[2][b]
                                   : t.grey12[0][r] + t.grey12[1][g] + t.grey12[2][b];
        }
        // To16 fills the low bits by repeating the top ones: 12 bit white sums to 4095 * 4096 =
        // 0xFFF000, and 0xFFF0 | 0xFF is 0xFFFF.
        const int grey =
            job.grey == renderer::Grey::To16 ? uint16_t(sum >> 8 | sum >> 16) : int(sum >> job.bits);
        return {{grey, grey, grey}};
    }

    const RawFrame &frame;
    const Job &job;
    const ToneTables &t;
    const int registerBytes;
};

// Writes a pixel as the layout says.
void Store(const Job &job, int y, int x, const int *rgb)
{
    // With a negative pitch the target is the last line in memory, and the lines run backwards
    // from it.
    uint8_t *line = job.target + y * job.targetPitch;
    const int column = job.mirrored ? job.width - 1 - x : x;
    // The 0 at the end is the fourth element of four-element pixels.
    const int r = rgb[0], g = rgb[1], b = rgb[2],
              ordered[] = {job.redFirst ? r : b, g, job.redFirst ? b : r, 0};
    const auto word = [&](auto value) { std::memcpy(line + column * sizeof value, &value, sizeof value); };
    switch (job.layout) {
    case Layout::Bytes:
        for (int i = 0; i < job.elements; i++) line[column * job.elements + i] = ordered[i];
        return;
    case Layout::Words:
        for (int i = 0; i < job.elements; i++) {
            const auto value = static_cast<uint16_t>(ordered[i]);
            std::memcpy(line + (column * job.elements + i) * 2, &value, 2);
        }
        return;
    case Layout::Planes:
        // The planes follow one another without gaps, so the pitch has to be the width, or its
        // negative.
        for (int i = 0; i < 3; i++) line[column + ptrdiff_t(i) * job.width * job.height] = ordered[i];
        return;
    case Layout::Packed10:
        // 12 bit levels lose their lowest two bits and fill three fields of ten from the bottom;
        // the top two bits stay 0.
        return word(uint32_t(ordered[2] >> 2 << 20 | g >> 2 << 10 | ordered[0] >> 2));
    case Layout::Rgb565:
        // Without redFirst red is ordered[2] and lies at the top: pure red of 255 becomes 0xF800.
        return word(uint16_t(ordered[2] >> 3 << 11 | g >> 2 << 5 | ordered[0] >> 3));
    case Layout::Rgb555:
        return word(uint16_t(ordered[2] >> 3 << 10 | g >> 3 << 5 | ordered[0] >> 3));
    case Layout::Grey:
        return job.bits == 8 ? word(uint8_t(g)) : word(uint16_t(g));
    case Layout::GreyUyvy:
        return word(uint16_t(g << 8 | 128));
    case Layout::Uyvy:
        // The column in the target decides between Cb and Cr, so a mirrored line still begins with
        // Cb. Each pixel takes the value from its own colour, with no mean over the pair.
        return word(uint16_t(YCbCr(0, rgb) << 8 | YCbCr(column & 1 ? 2 : 1, rgb)));
    }
}

// One kind of conversion.
struct Kind {
    Layout layout;
    // A planar pixel counts one element, as each plane holds one, but three bytes.
    int bits, elements, bytes; // of a target pixel
    Grey grey = Grey::None;
    int step = -1; // -1: the set's own
};
constexpr Kind kinds[] = {
    {Layout::Bytes, 8, 3, 3},
    {Layout::Bytes, 8, 4, 4},
    {Layout::Planes, 8, 1, 3},
    {Layout::Rgb565, 8, 1, 2},
    {Layout::Rgb555, 8, 1, 2},
    {Layout::Words, 10, 3, 6},
    {Layout::Words, 12, 3, 6},
    {Layout::Words, 12, 4, 8},
    {Layout::Packed10, 12, 1, 4},
    {Layout::Grey, 8, 1, 1, Grey::Weighted},
    {Layout::Grey, 10, 1, 2, Grey::Weighted},
    {Layout::Grey, 12, 1, 2, Grey::Weighted},
    {Layout::Grey, 12, 1, 2, Grey::To16},
    {Layout::Bytes, 8, 3, 3, Grey::Weighted, 16},
    {Layout::Rgb565, 8, 1, 2, Grey::Weighted, 0},
    {Layout::Uyvy, 8, 2, 2, Grey::None, 0},
    {Layout::GreyUyvy, 8, 2, 2, Grey::Luma, 0},
};

RawFrame FrameOf(const uint8_t *samples, int width, int height, int bits)
{
    const uint8_t bytes = bits > 8 ? 2 : 1;
    // The lines have no gap, and the samples are only pointed to, so they must outlive the frame.
    return {samples, size_t(width) * bytes, width, height, {PixelLayout::Grey, bytes, 1, {uint8_t(bits)}}};
}

void Convert(const RawFrame &frame, const Job &job, const InstructionSet &set)
{
    // The preparation and the strips end with this call, and the target is compared straight
    // afterwards, so the conversion must be finished when ConvertFrame returns.
    FramePreparation preparation;
    preparation.Begin(frame, {.bits = job.bits}, set);
    Strips strips;
    strips.Cut(job.width, job.height, false);
    ConvertFrame(job, preparation, set, strips);
}

class Kernels : public testing::TestWithParam<InstructionSet> {
protected:
    void Compare(const Kind &kind, Filter filter, Tone tone, const ToneTables &tables)
    {
        // Mostly 4 to 205 columns and 2 to 9 lines. One time in 16 the width gets 450 more, and
        // likewise the height lands between one line under Strip::lines and six above. The
        // reference can't mirror in anything smaller than 4 x 2.
        const int width = Random(4, 4 + 3 * 64 + 9) + (Random(0, 15) ? 0 : 450),
                  height = Random(2, 9) + (Random(0, 15) ? 0 : Strip::lines - 3);
        const size_t sampleBytes = kind.bits > 8 ? 2 : 1;
        const size_t sourceBytes = width * height * sampleBytes,
                     targetBytes = size_t(width) * height * kind.bytes;
        const std::unique_ptr<uint8_t[]> source(new uint8_t[sourceBytes]);
        // One time in four, samples of more than 8 bits use all 16, which tests how levels above
        // the job's bits are limited.
        const int top = kind.bits == 8 ? 255 : Random(0, 3) ? (1 << kind.bits) - 1 : 65535;
        for (size_t i = 0; i < sourceBytes; i += sampleBytes) {
            // About half of the samples are 0 or the top level, as hard edges drive the sums of
            // the filters out of range.
            const int value = Random(0, 1) ? Random(0, top) : Random(0, 1) * top;
            std::memcpy(&source[i], &value, sampleBytes);
        }
        // A pixel that the kernels leave out keeps this pattern and shows up as a difference,
        // unless it happens to be the right value.
        std::vector<uint8_t> expected(targetBytes, 0xA5), actual(expected);
        const ptrdiff_t pitch = kind.layout == Layout::Planes ? width : width * kind.bytes;
        const bool flip = Random(0, 1);
        const auto start = [&](std::vector<uint8_t> &image) {
            return image.data() + (flip ? (height - 1) * pitch : 0);
        };
        const RawFrame frame = FrameOf(source.get(), width, height, kind.bits);
        // Without a step of its own, a kind takes as many samples as fill a register: 16 bytes
        // hold 16 of 8 bits, or 8 wider ones.
        Job job{.target = start(expected),
                .targetPitch = flip ? -pitch : pitch,
                .width = width,
                .height = height,
                .filter = filter,
                .tone = tone,
                .grey = kind.grey,
                .layout = kind.layout,
                .bits = kind.bits,
                .elements = kind.elements,
                .redFirst = Random(0, 1) == 1,
                .mirrored = Random(0, 1) == 1,
                .step = filter == Filter::Cell ? 0
                        : kind.step >= 0       ? kind.step
                                               : GetParam().registerBytes / int(sampleBytes),
                .tables = tables};
        const Reference reference(frame, job, GetParam().registerBytes);
        for (int y = 0; y < height; y++)
            for (int x = 0; x < width; x++) {
                const auto pixel = reference.Pixel(y, x);
                Store(job, y, x, pixel.value);
            }
        // Only the target changes between the two runs; the random choices in the job stay the
        // same.
        job.target = start(actual);
        Convert(frame, job, GetParam());
        // Without a difference, mismatch stops at the end and the index equals the size. The pixel
        // in the message counts in memory order, which is not the source's order in flipped or
        // mirrored pictures.
        const auto differs = std::ranges::mismatch(expected, actual).in1 - expected.begin();
        ASSERT_EQ(size_t(differs), targetBytes)
            << GetParam().name << ": " << Describe(job) << ", pixel " << differs / kind.bytes;
    }

    // Both ends are included. The seed is fixed and each test gets a new fixture, so a failure
    // comes back on the next run.
    int Random(int from, int to) { return std::uniform_int_distribution(from, to)(random); }
    std::mt19937 random{7};
};

TEST_P(Kernels, EqualThePlainCalculation)
{
    // Twelve rounds pair a gamma of 1 or one from 0.4 to 2.2 with the default matrix or a random
    // one: round 0 changes neither, 4 and 8 only the gamma, 3, 6 and 9 only the matrix.
    for (int round = 0; round < 12; round++) {
        ToneSettings settings;
        settings.gamma = round % 3 ? 0.4 + 0.2 * Random(0, 9) : 1;
        if (round % 4 != 0)
            for (double &factor : settings.matrix) factor = Random(-1500, 3000) / 1000.0;
        const auto tables = std::make_unique<ToneTables>();
        Fill(*tables, settings);
        if (tables->curvesOn) { // each colour gets a curve of its own
            for (uint8_t &value : tables->curve8[1]) value = Random(0, 255);
            for (uint16_t &value : tables->curve10[0]) value = Random(0, 1023);
            for (uint16_t &value : tables->curve12[2]) value = Random(0, 4095);
            // Has to follow the changes to the curves, or what is derived from them would still
            // fit the old ones.
            FillFromCurves(*tables, settings);
        }
        for (const Kind &kind : kinds) {
            const bool weighted = kind.grey == Grey::Weighted || kind.grey == Grey::To16;
            for (const Tone tone : {Tone::None, weighted ? Tone::Curves : Tone::Color}) {
                // An ASSERT that fails in Compare only leaves Compare; the macro ends the test
                // too.
                ASSERT_NO_FATAL_FAILURE(Compare(kind, Filter::HalfPixel, tone, *tables));
                ASSERT_NO_FATAL_FAILURE(Compare(kind, Filter::Gradient, tone, *tables));
                if (kind.layout == Layout::Bytes && !weighted) {
                    ASSERT_NO_FATAL_FAILURE(Compare(kind, Filter::Cell, tone, *tables));
                }
            }
        }
    }
}

// Over the seam of two strips, and on lines longer than what is summed at a time.
TEST_P(Kernels, RepeatMonoSamples)
{
    // 71 samples leave 7 over after steps of 16, 32 or 64.
    constexpr int width = 2 * 32 + 7, height = 3;
    std::vector<uint8_t> source(width * height);
    // No sample is 0, so none can pass for the fourth element.
    for (uint8_t &sample : source) sample = Random(1, 255);
    const auto tables = std::make_unique<ToneTables>();
    for (const int elements : {3, 4}) {
        std::vector<uint8_t> expected, actual(source.size() * elements, 0xA5);
        for (const uint8_t sample : source)
            for (int i = 0; i < elements; i++) expected.push_back(i < 3 ? sample : 0);
        const Job job{.target = actual.data(),
                      .targetPitch = width * elements,
                      .width = width,
                      .height = height,
                      .filter = Filter::Same,
                      .tone = Tone::None,
                      .grey = Grey::None,
                      .layout = Layout::Bytes,
                      .bits = 8,
                      .elements = elements,
                      .redFirst = false,
                      .mirrored = false,
                      .step = 0,
                      .tables = *tables};
        Convert(FrameOf(source.data(), width, height, 8), job, GetParam());
        EXPECT_EQ(actual, expected) << elements;
    }
}

TEST_P(Kernels, SharpenAsThePlainCalculation)
{
    const struct {
        uint32_t colorMode;
        int width, bytes, bits, distance, planes = 1; // of a sample; bytes between two pixels
        // Where each sample begins in an element: the packed 10 bit pixel holds three in one 32
        // bit word.
        std::vector<int> firstBits = {0};
    } cases[] = {
        {VX_CM_BGR8_PACKED, 362, 1, 8, 3},
        {VX_CM_RGB8_PLANAR, 21, 1, 8, 1, 3},
        {VX_CM_MONO16, 37, 2, 16, 2},
        {VX_CM_BGR12_UNPACKED, 37, 2, 12, 6},
        {VX_CM_BGR10_PACKED, 37, 4, 10, 4, 1, {0, 10, 20}},
    };
    // Three lines more than Strip::lines, so that neighbours are also needed across a seam.
    constexpr int height = Strip::lines + 3, strength = 9;
    for (const auto &c : cases) {
        const int pitch = c.width * c.distance, max = (1 << c.bits) - 1;
        std::vector<uint8_t> before(size_t(c.planes) * height * pitch);
        const auto fill = [&](std::vector<uint8_t> &picture, int at, auto sample) {
            uint32_t element = 0;
            for (const int first : c.firstBits) element |= sample(first) << first;
            std::memcpy(&picture[at], &element, c.bytes);
        };
        for (int at = 0; at < std::ssize(before); at += c.bytes)
            fill(before, at, [&](int) { return Random(0, max); });
        // Pixels at the border lack neighbours and keep their value, which this copy provides.
        std::vector<uint8_t> expected = before, actual = before;
        for (int at = 0; at < std::ssize(before); at += c.bytes) {
            const int x = at % pitch / c.distance, y = at / pitch % height;
            if (x == 0 || y == 0 || x == c.width - 1 || y == height - 1) continue;
            fill(expected, at, [&](int first) {
                int64_t sum = 0;
                for (int i = 0; i < 9; i++) {
                    uint32_t element = 0;
                    // Reads the untouched copy: Apply works in place, yet its result must not
                    // depend on neighbours that are already sharpened.
                    std::memcpy(&element, &before[at + (i / 3 - 1) * pitch + (i % 3 - 1) * c.distance],
                                c.bytes);
                    // The centre weighs 17 and its eight neighbours -1 each, which leaves 9, the
                    // strength, in an even area.
                    sum += int(element >> first & max) * (i == 4 ? strength + 8 : -1);
                }
                // Divides by the strength with a factor of 7281 - 1 = 7280, so an even area of 100
                // gives 900 * 7280 >> 16 = 99. With 16 bit samples the product can reach 65535 *
                // 17 * 7280, about 8.1 billion, hence 64 bits.
                return int(std::clamp<int64_t>(sum * (65536 / strength - 1) >> 16, 0, max));
            });
        }
        Strips strips;
        strips.Cut(c.width, height, false);
        EdgeEnhancement().Apply({actual.data(), size_t(pitch), c.width, height, c.colorMode}, strength,
                                GetParam(), strips);
        EXPECT_TRUE(actual == expected) << c.colorMode;
    }
}

// Which numbers come out depends on where bits are cut off: once for a calculated grey, else once a colour.
TEST(KernelNumbers, DependOnTheRegister)
{
    constexpr int width = 14;
    const InstructionSet &set = InstructionSets()[1];
    const auto tables = std::make_unique<ToneTables>();
    Fill(*tables, {});
    // In a vector step a level of 2 gives 2 * (306 + 601 + 117) >> 10 = 2, while shares that are
    // cut off for each colour add up to only 1.
    const std::vector<uint16_t> source(width * 2, 2);
    std::vector<uint16_t> target(source.size());
    Convert(FrameOf(reinterpret_cast<const uint8_t *>(source.data()), width, 2, 10),
            {.target = reinterpret_cast<uint8_t *>(target.data()),
             .targetPitch = width * 2,
             .width = width,
             .height = 2,
             .filter = Filter::Gradient,
             .tone = Tone::None,
             .grey = Grey::Weighted,
             .layout = Layout::Grey,
             .bits = 10,
             .elements = 1,
             .redFirst = false,
             .mirrored = false,
             .step = set.registerBytes / 2,
             .tables = *tables},
            set);
    target.resize(width);
    // The eight columns of 2 are one vector step; the two before and the four after it are
    // calculated singly.
    EXPECT_EQ(target, (std::vector<uint16_t>{1, 1, 2, 2, 2, 2, 2, 2, 2, 2, 1, 1, 1, 1}));
}

INSTANTIATE_TEST_SUITE_P(InstructionSet, Kernels,
                         testing::ValuesIn(InstructionSets().begin(), InstructionSets().end()),
                         [](const auto &info) {
                             // Test names may not hold blanks or punctuation, and must still
                             // differ once these are removed.
                             std::string name = info.param.name;
                             std::erase_if(name, [](char c) { return !std::isalnum(c); });
                             return name;
                         });

} // namespace
