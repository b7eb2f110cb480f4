// Conversion by the SDK's image-processing library, for formats that the pixel loops don't know. Raw pictures
// need no library: their samples are unpacked here.
#pragma once
#include "device/renderer/engine.h"
#include "devicedriver/talvo/ipl.h"

namespace renderer {

class IplRenderer {
public:
    struct Options {
        uint32_t bayerMode;
        double gamma;
        Matrix matrix;
    };

    // Whether the SDK's library has formats for the frame, and for the colour mode or what that is made from.
    static bool HasFormats(PixelType frame, uint32_t colorMode);

    // The target must have been checked. Fails with notSupported where the SDK's library has no format, and
    // with cannotConvert when it can't convert. If only gamma or matrix fail, the picture comes without them.
    void Convert(const ImageDescriptor &image, const Options &options, Strips &strips);

private:
    using Handle = talvo::ipl::Handle;
    using Owned = talvo::ipl::Owned;
    using Pixels = talvo::ipl::Pixels;

    Owned Develop(Pixels frame, const Pixels &picture, const Options &options);
    void ApplyGamma(Handle image, double gamma);
    void Mirror(Handle image, bool leftRight, bool upDown);
    void CorrectColors(Handle image, uint32_t format, const Matrix &matrix);

    // Tools of the SDK's library, kept from frame to frame.
    Owned transformer, colorCorrector, gammaCorrector;
    std::vector<uint8_t> withGamma; // a copy of the frame, as gamma changes pixels in place
    std::vector<uint8_t> inBetween; // the picture, if the target has wider pixels or gaps between its lines
};

} // namespace renderer
