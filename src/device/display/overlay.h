// The application's own picture above the camera's, in pixels of 32 bits: drawn in memory or into an X11
// drawable, or read from a file. Pixels of the key colour let the camera's picture through.
#pragma once
#include "oslib/pixmap.h"
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

using oslib::Extent;

namespace imagefile {
struct Picture;
}

class Overlay {
public:
    enum class Blend { Cover, Alpha, Add };

    explicit Overlay(bool bottomUp) : bottomUp(bottomUp) {}

    // The overlay is empty afterwards.
    void Resize(Extent next);
    Extent Size() const { return size; }
    void Clear();
    // Draws as much of the picture as fits, from the upper left corner on.
    void Draw(const imagefile::Picture &picture);

    void SetKeyColor(uint32_t color); // 0xRRGGBB
    uint32_t GetKeyColor() const { return key; }
    void SetBlend(Blend next);
    void SetVisible(bool on);
    bool IsVisible() const { return visible; }

    // The application may write to this memory as long as the overlay lives, even after its size has changed.
    uint32_t *LendMemory();
    // An X11 pixmap to draw into, the same one until it is released. ReleaseDrawable and Update copy into the
    // overlay what was drawn there.
    uint32_t GetDrawable();
    void ReleaseDrawable();
    bool IsHeld() const { return held; }
    void Update();

    // Writes the overlay as OpenGL blends it: top line first, the colours multiplied by their alpha, and 0
    // for pixels of the key colour.
    void ApplyKeyColor(std::vector<uint32_t> &out) const;

    bool changed = false; // since OpenGL drew it last

private:
    size_t LineAt(int y) const { return size_t(bottomUp ? size.height - 1 - y : y) * size.width; }
    std::span<uint32_t> Pixels() { return {pixels.data(), size_t(size.width) * size.height}; }
    oslib::Pixmap::Lines Lines();
    // Writes a change by the library into the drawable, if the application holds it.
    void Publish();

    const bool bottomUp;
    Extent size;
    std::vector<uint32_t> pixels; // never shrinks
    bool lent = false;
    std::vector<std::vector<uint32_t>> outgrown; // memory whose address the application has
    uint32_t key = 0;
    Blend blend = Blend::Cover;
    bool visible = false;
    std::unique_ptr<oslib::Pixmap> drawable;
    bool held = false;
};
