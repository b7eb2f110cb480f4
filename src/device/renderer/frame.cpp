#include "device/renderer/frame.h"
#include "device/renderer/lines.h"
#include <algorithm>
#include <cstring>

namespace renderer {
namespace {

// n pixels from number first on, of three in each word.
void Unpack(const uint8_t *words, size_t first, uint16_t *out, int n)
{
    words += first / 3 * sizeof(uint32_t);
    for (int place = first % 3; n > 0; place = 0, words += sizeof(uint32_t)) {
        uint32_t word;
        std::memcpy(&word, words, sizeof word);
        for (; place < 3 && n > 0; place++, n--) *out++ = word >> 10 * place & 0x3FF;
    }
}

// In place, and so from the end on when samples grow from one byte to two.
void Rescale(uint8_t *line, int width, int from, int to)
{
    auto *wide = reinterpret_cast<uint16_t *>(line);
    const auto scaled = [=](int sample) { return from > to ? sample >> (from - to) : sample << (to - from); };
    if (from == 8)
        for (int x = width - 1; x >= 0; x--) wide[x] = static_cast<uint16_t>(scaled(line[x]));
    else if (to == 8)
        for (int x = 0; x < width; x++) line[x] = static_cast<uint8_t>(scaled(wide[x]));
    else
        for (int x = 0; x < width; x++) wide[x] = static_cast<uint16_t>(scaled(wide[x]));
}

// The missing pixel takes the value of the next one of its colour.
void CopyLateLine(const uint8_t *line, uint8_t *out, size_t bytes, const PixelLayout &layout)
{
    std::memcpy(out + 1, line, bytes - 1);
    const size_t next = layout.family == PixelLayout::YCbCr ? 4
                        : layout.raw || layout.Packed()     ? 2
                                                            : layout.Bytes();
    const size_t missing = layout.Packed() ? 2 : 1;
    if (bytes >= next + missing) std::memcpy(out, out + next, missing);
}

// Two samples at a time, of the even and the odd columns' colours.
template <class Sample>
void Amplify(Sample *line, int width, const std::vector<uint16_t> &even, const std::vector<uint16_t> &odd)
{
    const uint16_t *const first = even.data(), *const second = odd.data();
    const int last = static_cast<int>(even.size()) - 1;
    const auto limit = [=](int sample) { return sizeof(Sample) == 1 ? sample : std::min(sample, last); };
    for (int x = 0; x + 1 < width; x += 2) {
        const auto left = static_cast<Sample>(first[limit(line[x])]),
                   right = static_cast<Sample>(second[limit(line[x + 1])]);
        line[x] = left;
        line[x + 1] = right;
    }
    if (width & 1) line[width - 1] = static_cast<Sample>(first[limit(line[width - 1])]);
}

template <class Unit> void Reverse(const uint8_t *line, uint8_t *out, int n)
{
    for (int i = 0; i < n; i++)
        std::memcpy(out + (n - 1 - i) * sizeof(Unit), line + i * sizeof(Unit), sizeof(Unit));
}

void ReverseLine(const uint8_t *line, uint8_t *out, int width, const PixelLayout &layout)
{
    if (layout.family == PixelLayout::YCbCr) { // the two pixels of a group change places, their colours don't
        for (int i = 0; i + 1 < width; i += 2) {
            const uint8_t *group = line + 2 * i;
            const uint8_t turned[] = {group[0], group[3], group[2], group[1]};
            std::memcpy(out + 2 * (width - 2 - i), turned, 4);
        }
        return;
    }
    struct Three {
        uint8_t bytes[3];
    };
    struct Six {
        uint8_t bytes[6];
    };
    switch (layout.Bytes()) {
    case 1:
        return Reverse<uint8_t>(line, out, width);
    case 2:
        return Reverse<uint16_t>(line, out, width);
    case 3:
        return Reverse<Three>(line, out, width);
    case 4:
        return Reverse<uint32_t>(line, out, width);
    case 6:
        return Reverse<Six>(line, out, width);
    case 8:
        return Reverse<uint64_t>(line, out, width);
    }
}

template <class Sample> void AddLine(const uint8_t *line, int width, uint64_t &even, uint64_t &odd)
{
    const auto *sample = reinterpret_cast<const Sample *>(line);
    uint64_t sums[2] = {};
    for (int x = 0; x + 1 < width; x += 2) {
        sums[0] += sample[x];
        sums[1] += sample[x + 1];
    }
    even += sums[0];
    odd += sums[1];
}

} // namespace

RawFrame FramePreparation::Prepare(const RawFrame &frame, const Repairs &repairs, bool parallel)
{
    const int bits = frame.layout.bits[0];
    const bool gains = repairs.gains != Gains{1, 1, 1}, rescale = repairs.bits != bits;
    if (!repairs.unpack && !repairs.lateLines && !rescale && !gains) return frame;

    RawFrame result = frame;
    if (rescale) {
        result.layout.bits[0] = static_cast<uint8_t>(repairs.bits);
        result.layout.elementBytes = repairs.bits > 8 ? 2 : 1;
    }
    const size_t lineBytes = size_t(frame.width) * frame.layout.Bytes();
    result.pitch = std::max(lineBytes, size_t(frame.width) * result.layout.Bytes());
    copy.resize(result.pitch * frame.height);
    result.pixels = copy.data();
    if (gains) FillGains(repairs);

    ForEachLine(frame.height, parallel, [&](int y) {
        uint8_t *line = copy.data() + y * result.pitch;
        if (repairs.unpack)
            Unpack(frame.pixels, size_t(y) * frame.width, reinterpret_cast<uint16_t *>(line), frame.width);
        else if (repairs.lateLines)
            CopyLateLine(frame.pixels + y * frame.pitch, line, lineBytes, frame.layout);
        else
            std::memcpy(line, frame.pixels + y * frame.pitch, lineBytes);
        if (rescale) Rescale(line, frame.width, bits, repairs.bits);
        if (!gains) return;
        const auto &even = gainOf[y & 1 ? 1 : 0], &odd = gainOf[y & 1 ? 2 : 1];
        repairs.bits == 8 ? Amplify(line, frame.width, even, odd)
                          : Amplify(reinterpret_cast<uint16_t *>(line), frame.width, even, odd);
    });
    return result;
}

void FramePreparation::FillGains(const Repairs &repairs)
{
    const size_t values = size_t(1) << repairs.bits;
    for (int color = 0; color < 3; color++) {
        gainOf[color].resize(values);
        for (size_t i = 0; i < values; i++) {
            const double value = double(i) * repairs.gains[color] + 0.5;
            gainOf[color][i] = static_cast<uint16_t>(std::min(value, double(values - 1)));
        }
    }
}

void CopyFrame(const RawFrame &frame, uint8_t *target, ptrdiff_t targetPitch, bool mirror, bool parallel)
{
    const size_t bytes = size_t(frame.width) * frame.layout.Bytes();
    ForEachLine(frame.height, parallel, [&](int y) {
        const uint8_t *line = frame.pixels + y * frame.pitch;
        uint8_t *out = target + y * targetPitch;
        mirror ? ReverseLine(line, out, frame.width, frame.layout) : void(std::memcpy(out, line, bytes));
    });
}

Means MeansOf(const RawFrame &frame, bool color)
{
    uint64_t sums[2][2] = {};
    for (int y = 0; y < (frame.height & ~1); y++) {
        const uint8_t *line = frame.pixels + y * frame.pitch;
        auto &[even, odd] = sums[y & 1];
        frame.layout.elementBytes == 1 ? AddLine<uint8_t>(line, frame.width, even, odd)
                                       : AddLine<uint16_t>(line, frame.width, even, odd);
    }
    const int shift = frame.layout.bits[0] - 8;
    const double cells = std::max(1.0, double(frame.width / 2) * (frame.height / 2));
    const auto mean = [=](uint64_t sum) { return double(sum >> shift) / cells; };
    const double red = mean(sums[0][0]), green = mean(sums[0][1] + sums[1][0]) / 2, blue = mean(sums[1][1]);
    if (!color) return {.overall = (red + 2 * green + blue) / 4};
    return {(red + green + blue) / 3, red, green, blue};
}

} // namespace renderer
