/*
 * Turns raw frames into pictures, one at a time, and keeps the settings for it. ConvertImage
 * copies the settings, narrows and checks the target, and hands JPEG data on as it is if the
 * target wants that. Other frames go to the SDK's library or follow a plan, which ends in a plain
 * copy or in the filters with their tone tables; sharpening comes last. Conversions share strips,
 * tables and buffers, so one lock covers each of them from start to end.
 */
#include "device/renderer/engine.h"
#include "core/errors.h"
#include "core/jpeg.h"
#include "device/renderer/edges.h"
#include "device/renderer/outside.h"
#include "device/renderer/plan.h"
#include "formats/sdkformats.h"
#include "vexo.h"
#include <algorithm>
#include <mutex>
#include <optional>

namespace renderer {
namespace {

// All settings that a conversion follows.
struct EngineSettings : CEngine::Settings {
    Matrix matrix = identity;
    Toning toning;
    Gains colorGains = {1, 1, 1}; // for sensors without colour gains of their own

    ToneSettings Tones() const { return {toning.gamma, matrix, toning.curve}; }
};

// Whether the lines of an image lie inside a memory, and their samples where the processor wants them.
bool Fits(const uint8_t *memory, size_t bytes, size_t pitch, int width, int height, const PixelLayout &layout)
{
    // The last line needs only its own pixels, not a full pitch. Lines of 100 bytes with a pitch
    // of 128 and a height of 3 need 2 * 128 + 100 = 356 bytes; with 355 the quotient is 1 and the
    // test fails. The comparisons before the division keep its difference from wrapping.
    const size_t lineBytes = size_t(width) * layout.Bytes();
    return lineBytes <= pitch && lineBytes <= bytes && size_t(height - 1) <= (bytes - lineBytes) / pitch &&
           (reinterpret_cast<uintptr_t>(memory) | pitch) % layout.elementBytes == 0;
}

// Cuts the target down to the part of the memory that begins with the picture's first pixel.
void GoToPlace(ImageDescriptor &image)
{
    const auto [x, y] = image.place;
    // Place (10, 2) with a pitch of 400 and 4 bytes a pixel lies 840 bytes in. The check must
    // precede the subtraction, or targetBytes could wrap to a huge size. A place right at the edge
    // passes and leaves a size of 0, which CheckTarget refuses.
    const size_t before = y * image.targetPitch + size_t(x) * LayoutOf(image.colorMode).Bytes();
    Require(x <= image.targetWidth && y <= image.targetHeight && before <= image.targetBytes,
            error::invalidBufferSize);
    image.target += before;
    image.targetBytes -= before;
    image.targetWidth -= x;
    image.targetHeight -= y;
}

void CheckTarget(const ImageDescriptor &image, const PixelLayout &layout)
{
    const int width = image.area.Width(), height = image.area.Height();
    Require(width > 0 && height > 0 && width <= image.targetWidth && height <= image.targetHeight,
            error::invalidBufferSize);
    Require(image.source && image.target && layout.family != PixelLayout::None);
    Require(image.colorMode & VX_CM_PLANAR
                ? image.targetBitsPerPixel == 24 && size_t(3) * width * height <= image.targetBytes
                : Fits(image.target, image.targetBytes, image.targetPitch, width, height, layout),
            error::invalidBufferSize);
}

// The filters read neighbours on each side, and YCbCr pixels come in pairs.
void CheckShape(const RawFrame &frame, Filter filter)
{
    Require(!IsMosaic(filter) || (frame.width >= 4 && frame.height >= 2));
    Require(filter != Filter::YCbCr || frame.width % 2 == 0);
}

// Where the first line goes, and how far it is to the next: backwards in a picture that is flipped.
struct Target {
    uint8_t *pixels;
    ptrdiff_t pitch;
};
Target TargetOf(const ImageDescriptor &image)
{
    const auto pitch =
        static_cast<ptrdiff_t>(image.colorMode & VX_CM_PLANAR ? image.area.Width() : image.targetPitch);
    if (!image.flip) return {image.target, pitch};
    // With 4 lines and a pitch of 100, the first line goes to offset 300 and the last to 0. For
    // planar pictures this is the first plane; CopyPlanes adds each plane's offset, so each is
    // flipped within itself.
    return {image.target + (image.area.Height() - 1) * pitch, -pitch};
}

void CopyCompressed(const ImageDescriptor &image)
{
    Require(image.pixelType == PixelType::JPEG);
    Require(image.sourceBytes <= image.targetBytes, error::invalidBufferSize);
    std::copy_n(image.source, image.sourceBytes, image.target);
}

// DecodeTo picks its jpeg::Layout by the same test. The two must agree, or the line sizes wouldn't
// match the pixels written.
const PixelLayout &DecodedLayout(const ImageDescriptor &image)
{
    return LayoutOf(image.colorMode == VX_CM_CBYCRY_PACKED ? VX_CM_CBYCRY_PACKED : VX_CM_BGR8_PACKED);
}

// Decodes a JPEG frame. Pixels of the area that its picture doesn't reach become 0.
void DecodeTo(const ImageDescriptor &image, uint8_t *pixels, size_t pitch)
{
    const std::span data(image.source, image.sourceBytes);
    constexpr uint8_t begin[] = {0xFF, 0xD8}, end[] = {0xFF, 0xD9};
    Require(data.size() >= 4 && std::ranges::equal(data.first(2), begin) &&
                std::ranges::equal(data.last(2), end),
            error::cannotConvert);
    const int width = image.area.Width(), height = image.area.Height();
    const size_t lineBytes = size_t(width) * DecodedLayout(image).Bytes();
    const auto code = CodeOf([&] {
        const jpeg::Header header = jpeg::ReadHeader(data);
        Require(header.width <= width && header.height <= height, error::imageTooLarge);
        // Clearing comes first, as reading then overwrites the part that the picture covers. Bytes
        // between the area and the end of the pitch stay untouched.
        if (header.width < width || header.height < height)
            for (int y = 0; y < height; y++) std::fill_n(pixels + y * pitch, lineBytes, 0);
        jpeg::Read(data, image.colorMode == VX_CM_CBYCRY_PACKED ? jpeg::Layout::CbYCrY : jpeg::Layout::Bgr,
                   {pixels, (height - 1) * pitch + lineBytes}, pitch);
    });
    // Must precede the next check, which would turn this error into cannotConvert.
    Require(code != error::imageTooLarge, error::outOfMemory);
    Require(code == error::none, error::cannotConvert);
}

// The two kinds of gain multiply: a colour gain of 1.5 and a white balance of 2 give 3. A raw
// target gets only the 1.5, and noSoftwareGains drops only the 1.5. Frames other than raw Bayer
// data keep gains of 1.
Gains GainsOf(const ImageDescriptor &image, const EngineSettings &now, uint32_t flags)
{
    const PixelLayout &from = LayoutOf(PlainTypeOf(image.pixelType));
    Gains gains = {1, 1, 1};
    if (image.sensorColor != ColorKind::Bayer || !from.raw) return gains;
    if (!(flags & conversionflags::noSoftwareGains)) gains = now.colorGains;
    if (!LayoutOf(image.colorMode).raw)
        for (int i = 0; i < 3; i++) gains[i] *= now.whiteBalance[i];
    return gains;
}

// FrameOf has to run first: it refuses unknown types, so Find's result is used here without a
// test. Lines of a JPEG frame come from the decoder, so no byte is missing there.
Repairs RepairsOf(const ImageDescriptor &image, const EngineSettings &now, int bits, uint32_t flags)
{
    return {.unpack = Find(image.pixelType)->groupPixels == 3,
            .firstByteMissing = image.firstByteMissing && image.pixelType != PixelType::JPEG,
            .bits = bits,
            .gains = GainsOf(image, now, flags)};
}

// The SDK's library knows no gains, so they are multiplied into the colour matrix.
IplRenderer::Options OutsideOptionsOf(const ImageDescriptor &image, const EngineSettings &now, uint32_t flags)
{
    Require(Find(image.pixelType) != nullptr, error::notSupported);
    IplRenderer::Options options{now.bayerMode, now.toning.gamma, image.isCorrected ? identity : now.matrix};
    const Gains gains = GainsOf(image, now, flags);
    // Entry i weighs input colour i % 3. A red gain of 2 doubles entries 0, 3 and 6, which equals
    // doubling red before the matrix.
    for (size_t i = 0; i < options.matrix.size(); i++) options.matrix[i] *= gains[i % 3];
    return options;
}

constexpr double maxGain = 255;
constexpr uint32_t maxEdgeStrength = 32;

void CheckGains(const Gains &gains)
{
    // NaN fails both comparisons, so it is refused too. A gain of 0 is allowed.
    Require(std::ranges::all_of(gains, [](double gain) { return gain >= 0 && gain <= maxGain; }));
}

void Check(const EngineSettings &settings)
{
    Require(settings.bayerMode <= VX_BAYER_NEIGHBORS && settings.toning.gamma > 0 &&
            settings.edgeStrength <= maxEdgeStrength);
    CheckGains(settings.whiteBalance);
    CheckGains(settings.colorGains);
}

} // namespace

// There are two locks so that setters needn't wait for a running conversion. A conversion holds
// converting and takes guard briefly inside it; setters take only guard, so the two can't
// deadlock.
struct CEngine::State {
    RawFrame FrameOf(const ImageDescriptor &image);
    RawFrame Decode(const ImageDescriptor &image);
    void CopyPlanes(const ImageDescriptor &image);
    void Convert(const ImageDescriptor &image, const EngineSettings &now, uint32_t flags);
    // Returns a copy, so a conversion keeps one set of values even if a setter runs meanwhile. The
    // copy also shares ownership of the curve.
    EngineSettings Now()
    {
        std::lock_guard lock(guard);
        return settings;
    }

    std::mutex guard; // of the settings
    EngineSettings settings;

    std::mutex converting; // guards all that follows
    std::optional<ToneSettings> inTables;
    ToneTables tables;
    Strips strips;
    FramePreparation preparation;
    IplRenderer outside;
    EdgeEnhancement edges;
    std::vector<uint8_t> decoded; // of a JPEG frame
};

// The returned frame points into the member decoded, so it is valid only until the next call.
RawFrame CEngine::State::Decode(const ImageDescriptor &image)
{
    const PixelLayout &layout = DecodedLayout(image);
    const int width = image.area.Width(), height = image.area.Height();
    const size_t pitch = size_t(width) * layout.Bytes();
    decoded.resize(pitch * height);
    DecodeTo(image, decoded.data(), pitch);
    return {decoded.data(), pitch, width, height, layout};
}

RawFrame CEngine::State::FrameOf(const ImageDescriptor &image)
{
    if (image.pixelType == PixelType::JPEG) return Decode(image);
    const PixelTypeInfo *type = Find(image.pixelType);
    Require(type != nullptr);
    const int width = image.area.Width(), height = image.area.Height();
    const PixelLayout &layout = LayoutOf(type->colorMode);
    // Pixels with bytes of their own are checked line by line with the pitch. Grouped pixels are
    // checked by their total: 1920 by 1080 pixels, three to every 4 bytes, need 2764800. A type
    // without a known size gives an empty result and is refused.
    if (type->groupPixels == 1) {
        Require(layout.family != PixelLayout::None &&
                    Fits(image.source, image.sourceBytes, image.sourcePitch, width, height, layout),
                error::invalidBufferSize);
    } else {
        const auto size = SizeOfImage(image.pixelType, width, height);
        Require(size && size->bytes <= image.sourceBytes, error::invalidBufferSize);
    }
    return {image.source, image.sourcePitch, width, height, layout, image.order};
}

// Copies a planar frame: three pictures of one byte a pixel, one behind the other.
void CEngine::State::CopyPlanes(const ImageDescriptor &image)
{
    const int width = image.area.Width(), height = image.area.Height();
    const size_t bytes = size_t(width) * height;
    const Target target = TargetOf(image);
    for (int plane = 0; plane < 3; plane++) {
        preparation.Begin({image.source + plane * bytes, size_t(width), width, height, LayoutOf(VX_CM_MONO8)},
                          {.bits = 8}, CurrentInstructionSet());
        CopyFrame(preparation, target.pixels + plane * bytes, target.pitch, image.mirror, strips);
    }
}

void CEngine::State::Convert(const ImageDescriptor &image, const EngineSettings &now, uint32_t flags)
{
    if (image.NeedsOutside() && talvo::ipl::IsUsable())
        return outside.Convert(image, OutsideOptionsOf(image, now, flags), strips);
    const InstructionSet &set = CurrentInstructionSet();
    const Plan plan = MakePlan({image.pixelType, image.sensorColor, image.colorMode, now.bayerMode,
                                now.Tones().CurvesOn(), now.Tones().MatrixOn()},
                               set);
    // Tone work, flipping and mirroring need another pass over the pixels, so such frames are
    // decoded into a buffer first.
    const bool asDecoded =
        image.colorMode == VX_CM_BGR8_PACKED && plan.tone == Plan().tone && !image.flip && !image.mirror;
    if (image.pixelType == PixelType::JPEG && asDecoded) // decoded at once into the target
        return DecodeTo(image, image.target, image.targetPitch);
    RawFrame frame = FrameOf(image);
    // The bytes 0x80, 0x30 read as 0x3080, whose upper byte 0x30 is the luma. Begin copies the
    // layout, so this has to come before it.
    if (frame.layout.family == PixelLayout::YCbCr && plan.layout == Layout::GreyUyvy)
        frame.layout = LayoutOf(VX_CM_MONO16); // luma is the upper byte of each pixel
    preparation.Begin(frame, RepairsOf(image, now, plan.bits, flags), set);

    const Target target = TargetOf(image);
    if (plan.copy)
        return image.colorMode & VX_CM_PLANAR
                   ? CopyPlanes(image)
                   : CopyFrame(preparation, target.pixels, target.pitch, image.mirror, strips);

    // Plain copies have returned by now, as they read no neighbours: 2 by 2 raw pixels can be
    // copied, but not filtered as a mosaic.
    CheckShape(frame, plan.filter);
    if (inTables != now.Tones()) {
        Fill(tables, now.Tones());
        inTables = now.Tones();
    }
    const Job job{.target = target.pixels,
                  .targetPitch = target.pitch,
                  .width = frame.width,
                  .height = frame.height,
                  .filter = plan.filter,
                  .tone = plan.tone,
                  .grey = plan.grey,
                  .layout = plan.layout,
                  .bits = plan.bits,
                  .elements = LayoutOf(image.colorMode).elements,
                  .redFirst = (image.colorMode & VX_CM_RGB_ORDER) != 0,
                  .mirrored = image.mirror,
                  .step = plan.step,
                  .tables = tables};
    ConvertFrame(job, preparation, set, strips);
}

CEngine::CEngine() : state(std::make_unique<State>()) {}
// Defined here because the unique_ptr can destroy State only where that type is complete.
CEngine::~CEngine() = default;

bool ImageDescriptor::NeedsOutside() const { return processedOutside || IsSubstitute(pixelType); }

void CEngine::ConvertImage(ImageDescriptor image, uint32_t flags)
{
    std::lock_guard converting(state->converting);
    // Read after waiting for the lock, so changes made during another conversion count.
    EngineSettings now = state->Now();
    if (image.toning) now.toning = *image.toning;

    const PixelLayout &layout = LayoutOf(image.colorMode);
    GoToPlace(image);
    CheckTarget(image, layout);
    if (layout.family == PixelLayout::Jpeg) return CopyCompressed(image);
    const int width = image.area.Width(), height = image.area.Height();
    state->strips.Cut(width, height, image.parallel);
    state->Convert(image, now, flags);
    // Strength 0 must not get through, as the sharpening divides by it. Raw targets stay
    // unsharpened.
    if (now.edgeStrength != 0 && !layout.raw)
        state->edges.Apply({image.target, image.targetPitch, width, height, image.colorMode},
                           now.edgeStrength, CurrentInstructionSet(), state->strips);
}

// Works on a copy, so the old settings stay whole if Check throws. The lock is held from reading
// to storing; otherwise two setters at once could undo each other's change.
template <class Change> void CEngine::Set(Change change)
{
    std::lock_guard lock(state->guard);
    EngineSettings next = state->settings;
    change(next);
    Check(next);
    state->settings = next;
}

CEngine::Settings CEngine::GetSettings() const { return state->Now(); }

void CEngine::Apply(const Settings &next)
{
    // The cast assigns the base part alone; matrix, toning and colour gains keep their values.
    Set([&](EngineSettings &s) { static_cast<Settings &>(s) = next; });
}

void CEngine::SetBayerConversionMode(uint32_t mode)
{
    Set([=](EngineSettings &s) { s.bayerMode = mode; });
}

void CEngine::SetColorCorrection(const Matrix &matrix)
{
    Set([&](EngineSettings &s) { s.matrix = matrix; });
}

void CEngine::SetToning(const Toning &toning)
{
    Set([&](EngineSettings &s) { s.toning = toning; });
}

void CEngine::SetWhiteBalanceGains(const Gains &gains)
{
    Set([&](EngineSettings &s) { s.whiteBalance = gains; });
}

void CEngine::SetSoftwareColorGains(double red, double green, double blue)
{
    Set([&](EngineSettings &s) { s.colorGains = {red, green, blue}; });
}

void CEngine::SetEdgeStrength(uint32_t strength)
{
    // Check would come too late: 256 narrows to 0 and would pass as off.
    Require(strength <= maxEdgeStrength);
    Set([=](EngineSettings &s) { s.edgeStrength = static_cast<uint8_t>(strength); });
}

} // namespace renderer
