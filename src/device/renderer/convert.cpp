#include "device/renderer/convert.h"
#include <atomic>
#include <cstring>

namespace renderer {
namespace {

// A line beyond the picture is the nearest one of its colours inside.
int Inside(int y, int height)
{
    if (y < 0) y += 2;
    while (y >= height) y -= 2;
    return std::max(y, 0);
}

Sums ConvertStrip(const Job &job, const FramePreparation &frame, const Level &level, const Strip &strip)
{
    const int reach = IsMosaic(job.filter) ? neighbourLines : 0, pairsEnd = (strip.bottom + 1) & ~1;
    const uint8_t *lines[Strip::lines + 2 * neighbourLines] = {};
    uint8_t *const spare = strip.room, *out = spare;
    for (int y = strip.top - reach; y < pairsEnd + reach; y++) {
        out += frame.RoomForLine();
        lines[neighbourLines + y - strip.top] = frame.Line(Inside(y, job.height), out, spare);
    }
    return level.loops->convert(job, lines, strip.top, strip.bottom);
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

// Of the even and of the odd columns.
template <class Sample> void AddLine(const uint8_t *line, int width, std::atomic<uint64_t> (&sums)[2])
{
    const auto *sample = reinterpret_cast<const Sample *>(line);
    uint64_t even = 0, odd = 0;
    for (int x = 0; x + 1 < width; x += 2) {
        even += sample[x];
        odd += sample[x + 1];
    }
    sums[0] += even;
    sums[1] += odd;
}

} // namespace

Means Run(Job job, const FramePreparation &frame, const Level &level, Strips &strips)
{
    if (job.layout == Layout::Packed10) job.dropped[0] = job.dropped[1] = job.dropped[2] = 2;
    if (job.layout == Layout::Rgb565 || job.layout == Layout::Rgb555) {
        job.dropped[0] = job.dropped[2] = 3;
        job.dropped[1] = job.layout == Layout::Rgb565 ? 2 : 3;
    }
    std::atomic<uint64_t> red = 0, green = 0, blue = 0;
    const size_t room = (1 + Strip::lines + 2 * neighbourLines) * frame.RoomForLine();
    strips.ForEach(room, [&](const Strip &strip) {
        const Sums sums = ConvertStrip(job, frame, level, strip);
        red += sums.red;
        green += sums.green;
        blue += sums.blue;
    });
    if (!job.statistics) return {};

    const bool to16 = job.grey == Grey::To16 || job.grey == Grey::Expand;
    const auto mean = [&](uint64_t sum, int color) {
        const int bits = (to16 ? 16 : job.bits) - job.dropped[color];
        return double(bits > 8 ? sum >> (bits - 8) : sum << (8 - bits)) / (double(job.width) * job.height);
    };
    if (job.filter == Filter::Same || job.grey != Grey::None) return {.overall = mean(green, 1)};
    Means means{0, mean(red, 0), mean(green, 1), mean(blue, 2)};
    means.overall = (means.red + means.green + means.blue) / 3;
    return means;
}

void CopyFrame(const FramePreparation &frame, uint8_t *target, ptrdiff_t targetPitch, bool mirror,
               Strips &strips)
{
    const size_t bytes = size_t(frame.Width()) * frame.LineLayout().Bytes();
    strips.ForEach(2 * frame.RoomForLine(), [&](const Strip &strip) {
        for (int y = strip.top; y < strip.bottom; y++) {
            uint8_t *out = target + y * targetPitch;
            const uint8_t *line = frame.Line(y, mirror ? strip.room + frame.RoomForLine() : out, strip.room);
            if (mirror)
                ReverseLine(line, out, frame.Width(), frame.LineLayout());
            else if (line != out)
                std::memcpy(out, line, bytes);
        }
    });
}

Means MeansOf(const FramePreparation &frame, bool color, Strips &strips)
{
    const PixelLayout &layout = frame.LineLayout();
    const auto add = layout.elementBytes == 1 ? AddLine<uint8_t> : AddLine<uint16_t>;
    std::atomic<uint64_t> sums[2][2] = {};
    strips.ForEach(2 * frame.RoomForLine(), [&](const Strip &strip) {
        for (int y = strip.top; y < (strip.bottom & ~1); y++)
            add(frame.Line(y, strip.room + frame.RoomForLine(), strip.room), frame.Width(), sums[y & 1]);
    });
    const int shift = layout.bits[0] - 8;
    const double cells = std::max(1.0, double(frame.Width() / 2) * (frame.Height() / 2));
    const auto mean = [=](uint64_t sum) { return double(sum >> shift) / cells; };
    const double red = mean(sums[0][0]), green = mean(sums[0][1] + sums[1][0]) / 2, blue = mean(sums[1][1]);
    if (!color) return {.overall = (red + 2 * green + blue) / 4};
    return {(red + green + blue) / 3, red, green, blue};
}

} // namespace renderer
