/*
 * Hands out the lines of a raw frame, repaired as they are asked for. Begin notes what a frame
 * needs and fills the gain tables; after that, Line unpacks or completes a line, rescales it and
 * applies the gains, in this order. Line changes no member and writes only to the caller's
 * buffers.
 */
#include "device/renderer/frame.h"
#include <algorithm>
#include <cstring>

namespace renderer {
namespace {

// Unpacks n pixels from number "first" on. Each word holds three.
void Unpack(const uint8_t *words, size_t first, uint16_t *out, int n)
{
    // Pixel 7 lies in the third word, at place 1, which is bits 10 to 19. Only the first word can
    // start at a place other than 0.
    words += first / 3 * sizeof(uint32_t);
    for (size_t place = first % 3; n > 0; place = 0, words += sizeof(uint32_t)) {
        uint32_t word;
        std::memcpy(&word, words, sizeof word);
        for (; place < 3 && n > 0; place++, n--) *out++ = word >> 10 * place & 0x3FF;
    }
}

// Copies a line that came without its first byte. Its first pixel becomes the next one of the same colour.
void CopyWithFirstByte(const uint8_t *line, uint8_t *out, size_t bytes, const PixelLayout &layout)
{
    std::memcpy(out + 1, line, bytes - 1);
    const size_t next = layout.family == PixelLayout::YCbCr ? 4
                        : layout.raw || layout.Packed()     ? 2
                                                            : layout.Bytes();
    // Colours of a packed pixel share bytes, so the whole first pixel is replaced. In an 8-bit BGR
    // line only byte 0 is missing, and it is taken from byte 3, the next blue.
    const size_t missing = layout.Packed() ? 2 : 1;
    if (bytes >= next + missing) std::memcpy(out, out + next, missing);
}

// Applies the gains, given as tables for the colours of the even and the odd columns.
template <class Sample> void Amplify(const uint8_t *samples, uint8_t *amplified, int width,
                                     const std::vector<uint16_t> &even, const std::vector<uint16_t> &odd)
{
    const auto *line = reinterpret_cast<const Sample *>(samples);
    auto *out = reinterpret_cast<Sample *>(amplified);
    const uint16_t *const first = even.data(), *const second = odd.data();
    const int last = static_cast<int>(even.size()) - 1;
    // A 16-bit sample can exceed the table: with 10 bits, everything above 1023 uses entry 1023.
    // Bytes can't, as their table has 256 entries.
    const auto limit = [=](int sample) { return sizeof(Sample) == 1 ? sample : std::min(sample, last); };
    for (int x = 0; x + 1 < width; x += 2) {
        const auto left = static_cast<Sample>(first[limit(line[x])]),
                   right = static_cast<Sample>(second[limit(line[x + 1])]);
        out[x] = left;
        out[x + 1] = right;
    }
    if (width & 1) out[width - 1] = static_cast<Sample>(first[limit(line[width - 1])]);
}

} // namespace

void FramePreparation::Begin(const RawFrame &raw, const Repairs &needed, const InstructionSet &set)
{
    frame = raw;
    repairs = needed;
    loops = set.loops;
    rescales = repairs.bits != frame.layout.bits[0];
    amplifies = repairs.gains != Gains{1, 1, 1};
    layout = frame.layout;
    if (rescales) {
        layout.bits[0] = static_cast<uint8_t>(repairs.bits);
        layout.elementBytes = repairs.bits > 8 ? 2 : 1;
    }
    const size_t bytes = size_t(frame.width) * std::max(frame.layout.Bytes(), layout.Bytes());
    // Rounded up to a multiple of 64, so 1000 bytes become 1024. The larger of both layouts counts
    // because a line is held before and after rescaling. With 0, Line returns the frame's own
    // memory.
    room = repairs.unpack || repairs.firstByteMissing || rescales || amplifies ? (bytes + 63) / 64 * 64 : 0;
    if (amplifies) FillGains();
}

const uint8_t *FramePreparation::Line(int y, uint8_t *out, uint8_t *spare) const
{
    // Rescaling needs a second buffer to read from; without it the repaired line goes straight to
    // out.
    uint8_t *const repaired = rescales ? spare : out;
    const size_t sent = static_cast<size_t>(frame.order.At(y, frame.height));
    const uint8_t *line = repairs.unpack ? repaired : frame.pixels + sent * frame.pitch;
    if (repairs.unpack) {
        Unpack(frame.pixels, sent * frame.width, reinterpret_cast<uint16_t *>(repaired), frame.width);
    } else if (repairs.firstByteMissing) {
        CopyWithFirstByte(line, repaired, size_t(frame.width) * frame.layout.Bytes(), frame.layout);
        line = repaired;
    }
    if (rescales) {
        loops->rescale(line, out, frame.width, frame.layout.bits[0], repairs.bits);
        line = out;
    }
    if (!amplifies) return line;
    const auto amplify = repairs.bits == 8 ? Amplify<uint8_t> : Amplify<uint16_t>;
    // Even lines use the tables for red and green, odd lines those for green and blue.
    amplify(line, out, frame.width, gainOf[y & 1], gainOf[(y & 1) + 1]);
    return out;
}

void FramePreparation::FillGains()
{
    const size_t values = size_t(1) << repairs.bits;
    for (int color = 0; color < 3; color++) {
        gainOf[color].resize(values);
        for (size_t i = 0; i < values; i++) {
            // Adding 0.5 rounds to the nearest value. With 10 bits and a gain of 1.5, 333 becomes
            // 500, and 700 is held at 1023.
            const double value = double(i) * repairs.gains[color] + 0.5;
            gainOf[color][i] = static_cast<uint16_t>(std::min(value, double(values - 1)));
        }
    }
}

} // namespace renderer
