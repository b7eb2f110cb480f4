// The application's own picture above the camera's: pixels of 32 bits, which it reaches as memory, as an X11
// drawable or by a file. Those of the key colour are not there.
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

    // Empties it, too.
    void Resize(Extent next);
    Extent Size() const { return size; }
    void Clear();
    // Into the upper left corner, as much as fits.
    void Draw(const imagefile::Picture &picture);

    void SetKeyColor(uint32_t color); // 0xRRGGBB
    uint32_t GetKeyColor() const { return key; }
    void SetBlend(Blend next);
    void SetVisible(bool on);
    bool IsVisible() const { return visible; }

    // Writing to it stays harmless as long as the overlay lives, also when its size has changed since.
    uint32_t *LendMemory();
    // The same one until it is released. Then, or with Update, the overlay gets what was drawn into it.
    uint32_t GetDrawable();
    void ReleaseDrawable();
    bool IsHeld() const { return held; }
    void Update();

    // Top line first, the colours multiplied with their alpha: what is not there is 0.
    void ApplyKeyColor(std::vector<uint32_t> &out) const;

    bool changed = false; // since it was drawn

private:
    size_t LineAt(int y) const { return size_t(bottomUp ? size.height - 1 - y : y) * size.width; }
    std::span<uint32_t> Pixels() { return {pixels.data(), size_t(size.width) * size.height}; }
    oslib::Pixmap::Lines Lines();
    void Publish(); // a drawable that is held shows what the library has changed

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
