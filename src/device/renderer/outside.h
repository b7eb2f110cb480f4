// The conversion by the SDK's image-processing library, for formats that the pixel loops don't know. Only raw
// pictures are unpacked here.
#pragma once
#include "device/renderer/engine.h"
#include "devicedriver/talvo/ipl.h"

namespace renderer {

class IplRenderer {
public:
    struct Wish {
        uint32_t bayerMode;
        double gamma;
        Matrix matrix;
    };

    // Whether the outside library knows both sides, or what takes their place.
    static bool HasFormats(PixelType frame, uint32_t colorMode);

    // Into a target that has been checked. Fails with notSupported where the outside library has no format,
    // and with cannotConvert when it fails; but a picture is delivered without gamma or matrix.
    void Convert(const ImageDescriptor &image, const Wish &wish, Strips &strips);

private:
    using Handle = talvo::ipl::Handle;
    using Owned = talvo::ipl::Owned;
    using Pixels = talvo::ipl::Pixels;

    Owned Develop(Pixels frame, const Pixels &picture, const Wish &wish);
    void ApplyGamma(Handle image, double gamma);
    void Mirror(Handle image, bool leftRight, bool upDown);
    void CorrectColors(Handle image, uint32_t format, const Matrix &matrix);

    // Kept from frame to frame.
    Owned transformer, colorCorrector, gammaCorrector;
    std::vector<uint8_t> withGamma; // a copy of the frame, which may be converted once more
    std::vector<uint8_t> inBetween; // the picture, if the target has wider pixels or gaps between its lines
};

} // namespace renderer
