/*
 * Converts a frame with the SDK's library and unpacks raw pictures without it. Convert checks
 * formats and sizes and lets either Unpack or Develop fill the picture. It then mirrors the
 * picture, corrects its colours, clears fourth samples and copies or widens the lines into the
 * target. Each of these steps works on the result of the one before, so their order matters. Gamma
 * alone comes earlier, on a copy of the frame. Tools and buffers are members that every call
 * changes, so one object must not convert two frames at the same time.
 */
#include "device/renderer/outside.h"
#include "formats/sdkformats.h"
#include <cstring>

namespace renderer {
namespace {

using namespace talvo::ipl;

// ---- The n-th sample of a frame. Packed ones go on from line to line.

uint32_t OfBytes(const uint8_t *frame, size_t n) { return frame[n]; }
uint32_t OfWords(const uint8_t *frame, size_t n) { return frame[2 * n] | frame[2 * n + 1] << 8; }

// Samples that follow each other bit by bit, the lowest bit first.
template <int bits> uint32_t OfStream(const uint8_t *frame, size_t n)
{
    // A sample of 10 or 12 bits begins at bit 0 to 6 of its first byte, so it ends within the two
    // bytes read here, and the last one needs no byte past the stream. For 10 bits and n = 3 it
    // begins at bit 30: bytes 3 and 4 are read, shifted by 6 and cut to ten bits.
    return OfWords(frame + n * bits / 8, 0) >> n * bits % 8 & ((1U << bits) - 1);
}

// Groups of samples: one byte for the upper eight bits of each, then a byte with the lower bits of all.
template <int bits> uint32_t OfGroups(const uint8_t *frame, size_t n)
{
    constexpr size_t lower = bits - 8, members = 8 / lower;
    // With 10 bits, 4 samples share 5 bytes. Sample 5 is in the group that begins at byte 5: its
    // upper bits are byte 6, its lower two are bits 2 and 3 of byte 9.
    const uint8_t *group = frame + n / members * (members + 1);
    return uint32_t{group[n % members]} << lower |
           (group[members] >> n % members * lower & ((1U << lower) - 1));
}

template <auto read>
void UnpackAs(const uint8_t *frame, int bits, const Pixels &to, int toBits, Strips &strips)
{
    strips.ForEach(0, [&](const Strip &strip) {
        // Samples are counted through the whole frame, as the picture has no gaps between its
        // lines here. Strips write separate ranges, so threads don't meet.
        const size_t first = size_t(strip.top) * to.width, end = size_t(strip.bottom) * to.width;
        // At least one of the two is 0: from 12 bits to 8 samples go down by 4, from 10 to 12 up
        // by 2.
        const int up = std::max(toBits - bits, 0), down = std::max(bits - toBits, 0);
        const auto fill = [=]<class Sample>(Sample *samples) {
            for (size_t n = first; n < end; n++)
                samples[n] = static_cast<Sample>(read(frame, n) << up >> down);
        };
        toBits > 8 ? fill(reinterpret_cast<uint16_t *>(to.data)) : fill(to.data);
    });
}

void Unpack(const ImageDescriptor &image, const Pixels &to, int toBits, Strips &strips)
{
    const PixelTypeInfo &type = *Find(image.pixelType);
    const int bits = LayoutOf(PlainTypeOf(image.pixelType)).bits[0];
    const bool stream = type.groupPixels == 3; // the pixel types whose samples are a stream of bits
    // A stream is rounded up to whole bytes once for the frame, not for each line: 5 samples of 10
    // bits are 50 bits and take 7 bytes.
    const size_t bytes = stream ? (size_t(to.width) * to.height * bits + 7) / 8
                                : SizeOfImage(image.pixelType, to.width, to.height)->bytes;
    Require(bytes <= image.sourceBytes, error::invalidBufferSize);
    const auto unpack = stream ? (bits == 10 ? UnpackAs<OfStream<10>> : UnpackAs<OfStream<12>>)
                        : type.groupPixels != 1
                            ? (bits == 10 ? UnpackAs<OfGroups<10>> : UnpackAs<OfGroups<12>>)
                            : (bits == 8 ? UnpackAs<OfBytes> : UnpackAs<OfWords>);
    unpack(image.source, bits, to, toBits, strips);
}

// ---- The picture

// For some greys the SDK's library has no format. They are made from a narrower one.
uint32_t MadeOf(uint32_t colorMode)
{
    if (colorMode == VX_CM_MONO16) return VX_CM_MONO12;
    if (colorMode == VX_CM_UYVY_MONO_PACKED || colorMode == greyAsBgra) return VX_CM_MONO8;
    if (colorMode == VX_CM_UYVY_BAYER_PACKED || colorMode == rawAsBgra) return VX_CM_SENSOR_RAW8;
    return colorMode;
}

// Makes a line of such a grey from the narrower one, with the values that the pixel loops would write.
void Widen(const uint8_t *from, uint8_t *to, const ImageDescriptor &image)
{
    // The grey of colour sensors is squeezed into 16 to 255 for UYVY: 0 becomes 16 and 255 stays
    // 255. Other greys keep their value. The memcpy below takes the lowest bytes of the pixel
    // first, as on a little-endian processor, so noColor lands before the grey.
    constexpr uint32_t noColor = 128, black = 16;
    const auto fill = [=, width = size_t(image.area.Width())](auto pixelOf, size_t bytes = 2) {
        for (size_t x = 0; x < width; x++) {
            const uint32_t pixel = pixelOf(x);
            std::memcpy(to + x * bytes, &pixel, bytes);
        }
    };
    // The upper four bits are repeated at the bottom so that the full range is reached: 4095
    // becomes 65535, where a shift alone would give 65520.
    if (image.colorMode == VX_CM_MONO16)
        fill([=](size_t x) { return OfWords(from, x) << 4 | OfWords(from, x) >> 8; });
    else if (image.colorMode == VX_CM_UYVY_MONO_PACKED && image.sensorColor != ColorKind::Mono)
        fill([=](size_t x) { return (black + from[x] * (255 - black) / 255) << 8 | noColor; });
    else if (LayoutOf(image.colorMode).Bytes() == 4)
        fill([=](size_t x) { return from[x] * 0x010101U; }, 4);
    else
        fill([=](size_t x) { return OfBytes(from, x) << 8 | noColor; });
}

// The SDK's library makes pixels opaque. In our pictures the fourth sample is always 0.
void ClearFourthSamples(const Pixels &picture, const PixelLayout &layout, Strips &strips)
{
    strips.ForEach(0, [&](const Strip &strip) {
        const size_t first = size_t(strip.top) * picture.width, end = size_t(strip.bottom) * picture.width;
        const auto clear = [=](auto *samples) {
            for (size_t n = first; n < end; n++) samples[4 * n + 3] = 0;
        };
        layout.elementBytes == 2 ? clear(reinterpret_cast<uint16_t *>(picture.data)) : clear(picture.data);
    });
}

uint32_t OutsideFormatOf(uint32_t colorMode)
{
    using enum PixelType; // the SDK's library calls an unused fourth sample alpha
    const PixelType type = ColorModeToPixelType(colorMode, true).value_or(Invalid);
    return PixelFormatFromPixelType(type == RGB12a64 ? RGBa12 : type == BGR12a64 ? BGRa12 : type);
}

// Runs a step. A failure of the SDK's library becomes this code.
void FailingAs(KEM_RETURN_CODE code, const auto &step)
{
    // Only outside::Failure is translated; any other exception passes with the code it has.
    try {
        step();
    } catch (const outside::Failure &) {
        Fail(code);
    }
}

} // namespace

bool IplRenderer::HasFormats(PixelType frame, uint32_t colorMode)
{
    colorMode = MadeOf(colorMode);
    // Find is dereferenced only after the library has shown a format for the frame. Raw pictures
    // also need a frame whose plain type is grey, because Unpack reads one sample for each pixel.
    return PixelFormatFromPixelType(frame) && OutsideFormatOf(colorMode) && Find(frame)->groupPixels != 0 &&
           (!LayoutOf(colorMode).raw || LayoutOf(PlainTypeOf(frame)).family == PixelLayout::Grey);
}

void IplRenderer::Convert(const ImageDescriptor &image, const Options &options, Strips &strips)
{
    Require(HasFormats(image.pixelType, image.colorMode), error::notSupported);
    const int width = image.area.Width(), height = image.area.Height();
    const uint32_t colorMode = MadeOf(image.colorMode);
    const PixelLayout &layout = LayoutOf(colorMode);
    const size_t lineBytes = size_t(width) * layout.Bytes();
    // The SDK's library takes no const pointer, but only reads the frame.
    Pixels frame{PixelFormatFromPixelType(image.pixelType), const_cast<uint8_t *>(image.source), 0, width,
                 height};
    Pixels picture{OutsideFormatOf(colorMode), image.target, lineBytes * height, width, height};
    FailingAs(error::unhandledException, [&] { frame.bytes = BytesOf(frame.format, width, height); });
    Require(frame.bytes <= image.sourceBytes, error::invalidBufferSize);

    // The library gets a picture without gaps, so the target itself serves only if its pitch
    // equals the line's length and its pixels need no widening.
    const bool narrower = colorMode != image.colorMode, apart = narrower || image.targetPitch != lineBytes;
    if (apart) {
        inBetween.resize(picture.bytes);
        picture.data = inBetween.data();
    }
    // Bayer mode and gamma have no effect on raw pictures, as only Develop reads them.
    if (layout.raw) Unpack(image, picture, layout.bits[0], strips);
    Owned result;
    // Unlike gamma and matrix, mirroring is not optional: if it fails, the whole conversion does.
    FailingAs(error::cannotConvert, [&] {
        result = layout.raw ? picture.AsImage() : Develop(frame, picture, options);
        Mirror(result.get(), image.mirror, image.flip);
    });
    if (options.matrix != identity) // a failure here, or of the gamma, costs only the correction
        Attempt([&] { CorrectColors(result.get(), picture.format, options.matrix); });
    // Has to follow the last step of the library, which might set these samples again. The layout
    // is that of the narrower mode, so greyAsBgra is not touched here; Widen writes its fourth
    // byte as 0.
    if (layout.elements == 4) ClearFourthSamples(picture, layout, strips);
    for (int y = 0; apart && y < height; y++) {
        const uint8_t *from = picture.data + y * lineBytes;
        // With lines of 300 bytes and a pitch of 304, 300 bytes are written and the 4 in the gap
        // keep their content.
        uint8_t *to = image.target + y * image.targetPitch;
        narrower ? Widen(from, to, image) : void(std::memcpy(to, from, lineBytes));
    }
}

Owned IplRenderer::Develop(Pixels frame, const Pixels &picture, const Options &options)
{
    // The copy is made before the image is, so that the image refers to it and gamma never changes
    // the caller's frame.
    if (options.gamma != 1) {
        withGamma.assign(frame.data, frame.data + frame.bytes);
        frame.data = withGamma.data();
    }
    const Owned source = frame.AsImage();
    if (options.gamma != 1) Attempt([&] { ApplyGamma(source.get(), options.gamma); });
    const uint32_t mode = options.bayerMode == VX_BAYER_NORMAL || options.bayerMode == VX_BAYER_BEST ? 2 : 1;
    return Make(api.Image_ConvertToBuffer, api.Image_Destruct, source.get(), picture.format, picture.data,
                picture.bytes, mode);
}

void IplRenderer::ApplyGamma(Handle image, double gamma)
{
    const Handle corrector = Kept(gammaCorrector, api.GammaCorrector_Construct, api.GammaCorrector_Destruct);
    const auto min = Get<float>(api.GammaCorrector_GetGammaCorrectionMin, corrector),
               max = Get<float>(api.GammaCorrector_GetGammaCorrectionMax, corrector);
    // A gamma beyond the library's limits is moved to the nearest one instead of failing: with
    // limits of 0.5 and 2, a gamma of 3 becomes 2. The value is set for each frame, as the
    // corrector is kept and still has the last one.
    const float value = std::min(std::max(static_cast<float>(gamma), min), max);
    Call(api.GammaCorrector_SetGammaCorrectionValue, corrector, &value);
    Call(api.GammaCorrector_ProcessInPlace, corrector, image);
}

void IplRenderer::Mirror(Handle image, bool leftRight, bool upDown)
{
    // Returning here also spares the transformer's construction, as Kept is reached only when
    // there is something to mirror.
    if (!leftRight && !upDown) return;
    Call(!upDown      ? api.ImageTransformer_MirrorLeftRightInPlace
         : !leftRight ? api.ImageTransformer_MirrorUpDownInPlace
                      : api.ImageTransformer_MirrorUpDownLeftRightInPlace,
         Kept(transformer, api.ImageTransformer_Construct, api.ImageTransformer_Destruct), image);
}

void IplRenderer::CorrectColors(Handle image, uint32_t format, const Matrix &matrix)
{
    const Handle corrector = Kept(colorCorrector, api.ColorCorrector_Construct, api.ColorCorrector_Destruct);
    // A format that the corrector doesn't support is no error: the picture stays as it is.
    if (Get<int8_t>(api.ColorCorrector_GetIsPixelFormatSupported, corrector, format) <= 0) return;
    std::array<float, 9> factors;
    std::ranges::transform(matrix, factors.begin(), [](double factor) { return static_cast<float>(factor); });
    Call(api.ColorCorrector_SetColorCorrectionFactors, corrector, factors.data());
    Call(api.ColorCorrector_ProcessInPlace, corrector, image);
}

} // namespace renderer
