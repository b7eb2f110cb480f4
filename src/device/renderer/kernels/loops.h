// The pixel loops of one instruction set. Each set's source includes this file with VX_LOOPS, the name of its
// loops, and VX_REGISTER, the bytes of its registers. No inline function of the standard library is used in
// here: the linker might keep one set's copy for all.
#pragma once
#include "device/renderer/kernels/layouts.h"
#include "device/renderer/kernels/outliers.h"
#include "device/renderer/kernels/samples.h"
#include "device/renderer/kernels/sharpness.h"

namespace renderer {
namespace {

// Filter and value range are template arguments, so the choice falls once a chunk and not once a
// pixel.
void Interpolate(Chunk &c, const uint8_t *const *row, int x, int n, const Job &job)
{
    // Where KeepsEstimates holds, LookUpColors reads values as signed and starts its 8-bit tables
    // ToneTables::below entries in, so estimates outside 0 to 255 must survive, but none may leave
    // the table.
    constexpr int below = -ToneTables::below, above = ToneTables::above - 1;
    if (job.filter == Filter::HalfPixel)
        Demosaic<Filter::HalfPixel, 0, 255>(c, row, x, n, job.width);
    else if (job.filter == Filter::Cell)
        Demosaic<Filter::Cell, 0, 255>(c, row, x, n, job.width);
    else if (KeepsEstimates(job))
        Demosaic<Filter::Gradient, below, above>(c, row, x, n, job.width);
    else
        Demosaic<Filter::Gradient, 0, 255>(c, row, x, n, job.width);
}

void Interpolate(Chunk &c, const uint16_t *const *row, int x, int n, const Job &job)
{
    // Any depth other than 10 is treated as 12 bits.
    const bool ten = job.bits == 10;
    if (job.filter == Filter::Gradient)
        return ten ? Demosaic<Filter::Gradient, 0, 1023>(c, row, x, n, job.width)
                   : Demosaic<Filter::Gradient, 0, 4095>(c, row, x, n, job.width);
    if (job.layout == Layout::Words && job.tone == Tone::None) // samples above the range go out as they are
        return Demosaic<Filter::HalfPixel, 0, 65535>(c, row, x, n, job.width);
    ten ? Demosaic<Filter::HalfPixel, 0, 1023>(c, row, x, n, job.width)
        : Demosaic<Filter::HalfPixel, 0, 4095>(c, row, x, n, job.width);
}

// Fills both lines of the chunk. Interpolation needs all of "row"; the other filters read only
// row[2] and row[3], the pair itself.
template <class Sample> void Load(Chunk &c, const Sample *const *row, int x, int n, const Job &job)
{
    if (IsMosaic(job.filter)) return Interpolate(c, row, x, n, job);
    for (int a = 0; a < 2; a++) {
        const Sample *line = row[2 + a];
        if constexpr (sizeof(Sample) == 1) {
            if (job.filter == Filter::YCbCr) {
                FromYCbCr(c, a, line + 2 * x, n);
                continue;
            }
            if (job.filter == Filter::Bgr) {
                Separate(c, a, line + 3 * x, n);
                continue;
            }
        }
        Spread(c, a, line + x, n, (1 << job.bits) - 1);
    }
}

// vector: the chunk belongs to the columns that are handled Job::step at a time.
template <class Sample>
void Make(Chunk &c, const Sample *const *row, int x, int n, const Job &job, bool vector)
{
    // Here Demosaic makes the weighted grey at once, without separate colours. Columns that aren't
    // vector must take the long way, as WeighColors reads their weights from tables.
    if constexpr (sizeof(Sample) == 1)
        if (vector && job.filter == Filter::HalfPixel && job.layout == Layout::Grey &&
            job.grey == Grey::Weighted && job.tone == Tone::None)
            return Demosaic<Filter::HalfPixelGrey, 0, 255>(c, row, x, n, job.width);
    Load(c, row, x, n, job);
    Colorize(c, n, job, vector);
}

template <class Sample> void ConvertLinePair(const Job &job, const uint8_t *const *source, int y, int bottom)
{
    // The pair's own lines lie between neighbourLines pointers on either side. All of these
    // pointers are read even if only one line is left to write.
    const Sample *row[2 + 2 * neighbourLines];
    for (const Sample *&line : row) line = reinterpret_cast<const Sample *>(*source++);
    // The picture's height decides here, not "bottom": a range that ends inside a pair still has
    // the pair's second line written.
    const int lines = job.height - y < 2 ? 1 : 2;
    // With width 50 and step 16 this is 2 + 46 / 16 * 16 = 34: columns 2 to 33 are vector, 0, 1
    // and 34 to 49 are not. If no full step fits, it is 2 at most and no column is vector.
    const int vectorEnd = job.step > 0 ? 2 + (job.width - 4) / job.step * job.step : 0;
    const bool colors = job.layout != Layout::Grey; // a grey picture lies in green alone
    Chunk c, turned;
    for (int x = 0, n; x < job.width; x += n) {
        const bool vector = x >= 2 && x < vectorEnd;
        // Chunks end where the kind of column changes, so "vector" holds for a whole chunk.
        const int end = vector ? vectorEnd : x == 0 && vectorEnd > 2 ? 2 : job.width;
        n = end - x < columns ? end - x : columns;
        const int column = job.mirrored ? job.width - x - n : x;
        for (int next = y + 2; next < y + 4 && next < bottom; next++) Prefetch(job, next, column, n);
        Make(c, row, x, n, job, vector);
        // Chroma is chosen before mirroring, so it must suit the final column: at width 100,
        // column 0 ends up at 99 and needs Cr.
        if (job.layout == Layout::Uyvy) ToYCbCr(c, n, job.mirrored && !(job.width & 1));
        if (job.mirrored) {
            if (colors) Mirror(c.red, turned.red, n);
            Mirror(c.green, turned.green, n);
            if (colors) Mirror(c.blue, turned.blue, n);
        }
        const Chunk &out = job.mirrored ? turned : c;
        for (int a = 0; a < lines; a++) Write(job, y + a, column, n, out.red[a], out.green[a], out.blue[a]);
    }
}

// lines[0] is the line neighbourLines above "top", so the pointers advance in step with y.
void Convert(const Job &job, const uint8_t *const *lines, int top, int bottom)
{
    if (job.filter == Filter::Same && job.layout == Layout::Bytes && job.tone == Tone::None &&
        !job.mirrored) {
        for (int y = top; y < bottom; y++) {
            uint8_t *const out = job.target + y * job.targetPitch;
            // The last line passes its own address as the next one, so none beyond "bottom" is
            // handed over.
            Repeat(out, y + 1 < bottom ? out + job.targetPitch : out, job.elements,
                   lines[neighbourLines + y - top], job.width);
        }
        return;
    }
    const auto convert = job.bits == 8 ? ConvertLinePair<uint8_t> : ConvertLinePair<uint16_t>;
    for (int y = top; y < bottom; y += 2, lines += 2) convert(job, lines, y, bottom);
}

} // namespace

// The order must match the members of Loops. The functions are local to each including source;
// this table leads to them.
const Loops VX_LOOPS = {Rescale, FindOutliers, Convert, Sharpen, SumWindows};

} // namespace renderer
