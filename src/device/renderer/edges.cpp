#include "device/renderer/edges.h"
#include "device/renderer/colormodes.h"
#include <bit>
#include <cstring>

namespace renderer {
namespace {

// Which samples of a line are sharpened, and how they are divided.
EdgeJob JobOf(uint32_t colorMode, int width, int strength)
{
    // Factors that divide by the strength, in 65536ths. "darkening" is rounded down, and makes flat areas
    // darker by one. Which factor counts differs between the formats.
    const auto darkening = static_cast<uint16_t>((65536 - strength) / strength),
               exact = static_cast<uint16_t>(std::min((65535 + strength) / strength, 65535));
    const uint16_t ofBytes = std::has_single_bit(static_cast<unsigned>(strength)) ? exact : darkening;
    const PixelLayout &layout = LayoutOf(colorMode);
    const int elements = colorMode & VX_CM_PLANAR ? 1 : layout.elements;
    EdgeJob job{.elementBytes = layout.elementBytes,
                .distance = elements,
                .end = elements * (width - 1),
                .bits = {layout.bits[0]},
                .strength = strength,
                .factor = darkening};
    if (layout.Packed()) {
        std::copy_n(layout.bits, 3, job.bits);
        if (layout.elementBytes == 2) job.factor = exact;
    } else if (layout.family == PixelLayout::YCbCr) { // only luma, in whole groups of eight pixels
        job.elementBytes = 2;
        job.distance = 1;
        job.end = std::min((width - 2) / 8 * 8, width - (width % 8 ? 4 : 8));
        job.firstBit = 8;
        job.factor = ofBytes;
    } else if (layout.elementBytes == 1 && !(colorMode & VX_CM_PLANAR)) {
        job.end = elements + elements * (width - 2) / 8 * 8; // whole groups of eight bytes
        job.factor = ofBytes;
    }
    return job;
}

} // namespace

void EdgeEnhancement::Apply(const Picture &picture, int strength, const InstructionSet &set, Strips &strips)
{
    if (picture.width < 3 || picture.height < 3) return;
    if (!(picture.colorMode & VX_CM_PLANAR)) return SharpenPlane(picture, strength, set, strips);
    Picture plane = picture;
    plane.pitch = plane.width;
    for (int i = 0; i < 3; i++, plane.pixels += plane.pitch * plane.height)
        SharpenPlane(plane, strength, set, strips);
}

// Sharpens the picture where it lies. Only lines whose old samples are still needed are copied.
void EdgeEnhancement::SharpenPlane(const Picture &plane, int strength, const InstructionSet &set,
                                   Strips &strips)
{
    const EdgeJob job = JobOf(plane.colorMode, plane.width, strength);
    const size_t bytes = size_t(plane.width) * job.distance * job.elementBytes;
    const auto line = [&](int y) { return plane.pixels + y * plane.pitch; };
    const auto seam = [&](int y) { return seams.data() + (y / Strip::lines - 1) * 2 * bytes; };
    seams.resize((strips.Count() - 1) * 2 * bytes);
    for (int y = Strip::lines; y < plane.height; y += Strip::lines) {
        std::memcpy(seam(y), line(y - 1), bytes);
        std::memcpy(seam(y) + bytes, line(y), bytes);
    }

    const bool keepsFourth = job.distance == 4 && job.elementBytes == 2;
    strips.ForEach(2 * bytes, [&](const Strip &strip) {
        const uint8_t *above = strip.top == 0 ? line(0) : seam(strip.top);
        for (int y = std::max(strip.top, 1); y < std::min(strip.bottom, plane.height - 1); y++) {
            uint8_t *own = strip.room + (y & 1) * bytes;
            std::memcpy(own, line(y), bytes);
            const uint8_t *below = y + 1 == strip.bottom ? seam(strip.bottom) + bytes : line(y + 1);
            set.loops->sharpen(job, above, own, below, line(y));
            if (keepsFourth)
                for (size_t at = 6; at < bytes; at += 8) std::memcpy(line(y) + at, own + at, 2);
            above = own;
        }
    });
}

} // namespace renderer
