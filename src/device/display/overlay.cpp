/*
 * Keeps the overlay's pixels and turns them into what OpenGL blends over the picture. While the
 * application holds the drawable, a pixmap has a second copy: Update fetches it before a partial
 * change, and Publish sends the pixels back after one. Changes set a flag that makes the drawing
 * thread call ApplyKeyColor again. There is no lock here; GlView makes its calls under its own
 * mutex.
 */
#include "device/display/overlay.h"
#include "core/errors.h"
#include "device/capture/files/imagefile.h"
#include "device/display/paint.h"
#include <algorithm>
#include <utility>

namespace {

constexpr uint32_t colors = 0x00FFFFFF, alpha = 0xFF000000;

} // namespace

void Overlay::Resize(Extent next)
{
    const size_t count = size_t(next.width) * next.height;
    if (count > pixels.size()) {
        std::vector<uint32_t> larger(count);
        // The application may still write to the address it was lent, so that memory is kept
        // rather than freed. Smaller sizes reuse the present memory and leave the address valid.
        if (lent) outgrown.push_back(std::move(pixels));
        pixels = std::move(larger);
        lent = false;
    }
    size = next;
    Clear();
}

void Overlay::Clear()
{
    std::ranges::fill(Pixels(), key);
    Publish();
}

void Overlay::Draw(const imagefile::Picture &picture)
{
    Image image{.pixels = picture.pixels.get(),
                .width = picture.width,
                .height = picture.height,
                .bitsPerPixel = picture.bitsPerPixel,
                .pitch = picture.Pitch(),
                .bytes = picture.Pitch() * picture.height,
                .frame = {}};
    image.frame.colorMode = picture.colorMode;
    const Extent part{std::min(size.width, picture.width), std::min(size.height, picture.height)};
    std::vector<uint32_t> painted(size_t(part.width) * part.height);
    display::Paint({painted.data(), part.width, part.height}, image, display::AsIs(image));

    Update();
    for (int y = 0; y < part.height; y++)
        for (int x = 0; x < part.width; x++) {
            // The fourth byte comes from the source, not from Paint: colour 0x112233 with fourth
            // byte 0x80 gives 0x80112233, and pictures that don't have 32 bits per pixel get 0.
            const uint32_t fourth =
                picture.bitsPerPixel == 32 ? image.pixels[y * image.pitch + 4 * x + 3] : 0;
            pixels[LineAt(y) + x] = (painted[size_t(y) * part.width + x] & colors) | fourth << 24;
        }
    Publish();
}

void Overlay::SetKeyColor(uint32_t color)
{
    Update();
    const bool empty = std::ranges::all_of(Pixels(), [this](uint32_t pixel) { return pixel == key; });
    key = color;
    if (empty) Clear(); // else the former key colour would cover the whole picture
}

void Overlay::SetBlend(Blend next)
{
    blend = next;
    changed = true;
}

void Overlay::SetVisible(bool on)
{
    visible = on;
    changed = true;
}

uint32_t *Overlay::LendMemory()
{
    lent = true;
    return pixels.data();
}

uint32_t Overlay::GetDrawable()
{
    if (held) return drawable->Id();
    if (!drawable || drawable->Size() != size) drawable = oslib::Pixmap::Make(size);
    Require(drawable != nullptr, error::cannotGetOverlay);
    // Set only after the pixmap is there, so that a failure leaves the drawable unheld.
    held = true;
    drawable->Write(Lines());
    return drawable->Id();
}

void Overlay::ReleaseDrawable()
{
    changed = true;
    if (std::exchange(held, false)) Require(drawable->Read(Lines()), error::cannotReleaseOverlay);
}

void Overlay::Update()
{
    changed = true;
    if (held) drawable->Read(Lines());
}

void Overlay::Publish()
{
    changed = true;
    if (held) drawable->Write(Lines());
}

oslib::Pixmap::Lines Overlay::Lines()
{
    return {&pixels[LineAt(0)], bottomUp ? -size.width : size.width, size};
}

void Overlay::ApplyKeyColor(std::vector<uint32_t> &out) const
{
    // Pixel 0x80112233 stays 0x80112233 for Alpha, and becomes 0x00112233 for Add and 0xFF112233
    // for Cover. A pixel whose lower three bytes equal the key becomes 0, whatever its fourth
    // byte.
    const uint32_t kept = blend == Blend::Alpha ? colors | alpha : colors;
    const uint32_t added = blend == Blend::Cover ? alpha : 0;
    out.resize(size_t(size.width) * size.height);
    auto next = out.begin();
    for (int y = 0; y < size.height; y++) {
        const uint32_t *line = &pixels[LineAt(y)];
        next = std::transform(line, line + size.width, next, [kept, added, key = key](uint32_t pixel) {
            return (pixel & colors) == key ? 0 : (pixel & kept) | added;
        });
    }
}
