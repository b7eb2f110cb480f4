/*
 * Makes the picture from a prepared frame, strip by strip, with working room that Strips hands to
 * each strip. ConvertFrame gathers pointers to the lines of a strip and its neighbours and gives
 * them to the pixel loops. CopyFrame has the lines prepared directly in the target, or in the room
 * first if they must be mirrored.
 */
#include "device/renderer/convert.h"
#include <cstring>

namespace renderer {
namespace {

// In place of a line beyond the picture stands the nearest line inside that has the same colours.
int Inside(int y, int height)
{
    if (y < 0) y += 2;
    while (y >= height) y -= 2;
    // A picture of one line has no second line to go to, so its only line serves for all.
    return std::max(y, 0);
}

void ConvertStrip(const Job &job, const FramePreparation &frame, const InstructionSet &set,
                  const Strip &strip)
{
    // The end is rounded up to whole pairs of lines: bottom 5 gives 6. Beyond an odd height Inside
    // supplies the missing line.
    const int reach = IsMosaic(job.filter) ? neighbourLines : 0, pairsEnd = (strip.bottom + 1) & ~1;
    const uint8_t *lines[Strip::lines + 2 * neighbourLines] = {};
    uint8_t *const spare = strip.room, *out = spare;
    for (int y = strip.top - reach; y < pairsEnd + reach; y++) {
        // Moving on before the first use keeps the start of the room free as spare, which all
        // lines share. That is the extra 1 in ConvertFrame's room.
        out += frame.RoomForLine();
        // The strip's first line stands at index neighbourLines, after those above it. Without a
        // mosaic the outer entries stay null.
        lines[neighbourLines + y - strip.top] = frame.Line(Inside(y, job.height), out, spare);
    }
    set.loops->convert(job, lines, strip.top, strip.bottom);
}

template <class Unit> void Reverse(const uint8_t *line, uint8_t *out, int n)
{
    for (int i = 0; i < n; i++)
        std::memcpy(out + (n - 1 - i) * sizeof(Unit), line + i * sizeof(Unit), sizeof(Unit));
}

void ReverseLine(const uint8_t *line, uint8_t *out, int width, const PixelLayout &layout)
{
    // Two pixels share their chroma, so only their luma changes places.
    if (layout.family == PixelLayout::YCbCr) {
        // Luma is in bytes 1 and 3 of a group. At width 6 the group from bytes 0 to 3 goes to
        // bytes 8 to 11.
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
    // A pixel size without a case here would leave the line unwritten.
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

} // namespace

void ConvertFrame(const Job &job, const FramePreparation &frame, const InstructionSet &set, Strips &strips)
{
    const size_t room = (1 + Strip::lines + 2 * neighbourLines) * frame.RoomForLine();
    strips.ForEach(room, [&](const Strip &strip) { ConvertStrip(job, frame, set, strip); });
}

void CopyFrame(const FramePreparation &frame, uint8_t *target, ptrdiff_t targetPitch, bool mirror,
               Strips &strips)
{
    const size_t bytes = size_t(frame.Width()) * frame.LineLayout().Bytes();
    strips.ForEach(2 * frame.RoomForLine(), [&](const Strip &strip) {
        for (int y = strip.top; y < strip.bottom; y++) {
            // With a negative pitch the target must point to the line that is last in memory.
            uint8_t *out = target + y * targetPitch;
            // Reversing can't work in place, so a mirrored line is prepared in the second half of
            // the room. Otherwise Line may already have written to out, and the copy is skipped.
            const uint8_t *line = frame.Line(y, mirror ? strip.room + frame.RoomForLine() : out, strip.room);
            if (mirror)
                ReverseLine(line, out, frame.Width(), frame.LineLayout());
            else if (line != out)
                std::memcpy(out, line, bytes);
        }
    });
}

} // namespace renderer
