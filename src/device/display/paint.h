// Paints image memories of any colour mode as the pixels that screens take.
#pragma once
#include "device/capture/images.h"

namespace display {

// Pixels of 0xFFRRGGBB, top line first, the lines without gaps.
struct Surface {
    uint32_t *pixels;
    int width, height;
};

enum class Rotation { None, Quarter, Half, ThreeQuarters }; // clockwise

// Which planes of a planar picture are shown.
enum class View { All, Red, Green, Blue, RedAsGrey, GreenAsGrey, BlueAsGrey };

// The whole picture is turned or mirrored, and then scaled to the size, by the nearest pixel.
struct Placement {
    int width, height;
    Rotation rotation = Rotation::None;
    bool upsideDown = false;
    View view = View::All;
    int cutLeft = 0, cutTop = 0; // columns and lines of the result that lie before the target
};

// The picture in its own size. Fails with notSupported for pixels whose layout isn't known.
Placement AsIs(const Image &image, Rotation rotation = Rotation::None);

// Paints what fits, from the target's upper left corner; the rest of the target stays as it is.
void Paint(const Surface &target, const Image &image, const Placement &placement);

} // namespace display
