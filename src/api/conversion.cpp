// Conversion of raw images that the application keeps in its image memories.
#include "api/images.h"
#include "device/renderer/edges.h"
#include <algorithm>
#include <functional>
#include <iterator>
#include <numeric>

// Turns raw images from the camera's image memories into pictures of a wanted colour mode. There
// are two routes, and both end in Convert. vx_Convert takes everything in one record, applies its
// colours to the camera and uses the camera's own engine. vx_SetConvertParam instead prepares a
// separate engine in camera.storedConversion, which vx_ConvertImage needs, so it has to be called
// first. Convert finds out what the samples are, copies the source where it must be altered, and
// hands the engine a single description of the job.
static_assert(sizeof(VxConversion) == 80);

namespace {

using namespace api;

bool IsGamma(uint32_t gamma) { return gamma >= VX_GAMMA_MIN && gamma <= VX_GAMMA_MAX; }

// The pixel type of an image's samples, from the colour mode of what filled the image. If the application
// did, only their size is known: they count as what the wanted colour mode is made of.
formats::PixelType SamplesOf(const Image &raw, bool color, uint32_t colorMode)
{
    if (!raw.frame.colorMode) {
        const int bits = formats::ModeOf(colorMode).SampleBits();
        // Sizes are compared in whole bytes, because samples of 10 or 12 bits lie in 16. With 12
        // wanted, 16 bits per pixel pass since both give 2 bytes, and 8 bits are refused.
        Require((raw.bitsPerPixel + 7) / 8 == (bits + 7) / 8, error::invalidBufferSize);
        return formats::RawType(color, bits);
    }
    const formats::PixelLayout &layout = formats::LayoutOf(*raw.frame.colorMode);
    Require(layout.family == layout.Grey); // raw pictures come back from files as grey ones
    return formats::RawType(color, layout.bits[0]);
}

// Puts the first columns into the opposite order.
void Mirror(std::vector<uint8_t> &pixels, const Image &image, int columns, int bytes)
{
    // Swaps pixels from both ends of a line until the pointers meet: with four columns, 0 with 3,
    // then 1 with 2. Convert passes an even width for a mirrored picture. Columns beyond the given
    // count, and the padding of the line, stay where they are.
    for (int y = 0; y < image.height; y++) {
        uint8_t *left = &pixels[y * image.pitch], *right = left + columns * bytes;
        for (; left < right; left += bytes) {
            right -= bytes;
            std::swap_ranges(left, left + bytes, right);
        }
    }
}

// An application can write samples that are brighter than the white of their depth.
bool IsTooBright(const Image &image, int bits)
{
    // Samples that fill whole bytes can't exceed their depth, so those images need no search.
    if (bits % 8 == 0) return false;
    const auto *samples = reinterpret_cast<const uint16_t *>(image.pixels);
    // Collects the bits of all samples with OR and looks for one above the depth. At 10 bits, a
    // single 1024 leaves 1 after the shift, while samples up to 1023 leave 0.
    return std::accumulate(samples, samples + image.bytes / 2, 0U, std::bit_or()) >> bits != 0;
}

void MakeWhite(std::vector<uint8_t> &pixels, int bits)
{
    auto *const samples = reinterpret_cast<uint16_t *>(pixels.data());
    // The largest value of the depth, 1023 for 10 bits: a sample of 1500 becomes 1023, and darker
    // ones keep their value.
    const auto white = static_cast<uint16_t>((1 << bits) - 1);
    for (size_t i = 0; i < pixels.size() / 2; i++) samples[i] = std::min(samples[i], white);
}

// Shared by both routes; the engine is a parameter because vx_ConvertImage brings its own. Without
// a toning, the engine gets a null pointer for it.
void Convert(CDevice &camera, renderer::CEngine &engine, int source, int target, uint32_t colorMode,
             const renderer::Toning *toning = nullptr)
{
    const bool inPlace = source == target;
    std::optional<ImageLock> reading;
    // The source gets its own lock only if it is a different image; in place, the lease on the
    // target already covers it. Both last until the function ends.
    if (!inPlace) reading.emplace(camera.images, source);
    ImageStore::Lease image = camera.images.Use(target);
    // This is a copy of the image's description, so the frame data of the source stay readable
    // below even when source and target are the same image and its frame is being changed.
    const Image raw = camera.images.Find(source).value();
    const bool color = camera.Sensor().Chip().IsColor();
    const formats::PixelType samples = SamplesOf(raw, color, colorMode);
    // A flipped picture is read from its last red line upwards, as it was sent; a mirrored one from its last
    // red column to the left.
    const bool turned = HasRedBelow(camera, raw), mirrored = HasRedRight(camera, raw);
    // Reading starts at the last red column, so an odd width loses one column: 641 becomes 640.
    // The height is treated likewise for a flipped picture.
    const int width = mirrored ? sensor::RoundDown(raw.width, 2) : raw.width;
    const int bits = formats::LayoutOf(samples).bits[0];
    const bool tooBright = IsTooBright(raw, bits);
    std::vector<uint8_t> copy;
    // A copy is made only where needed: to reorder columns, to limit samples without touching the
    // application's image, or because the engine would overwrite a source that it is still
    // reading. Otherwise the engine reads the image memory directly.
    if (mirrored || inPlace || tooBright) copy.assign(raw.pixels, raw.pixels + raw.bytes);
    if (tooBright) MakeWhite(copy, bits);
    if (mirrored) Mirror(copy, raw, width, formats::Find(samples)->groupBytes);
    const renderer::ImageDescriptor conversion{
        .source = copy.empty() ? raw.pixels : copy.data(),
        .sourceBytes = raw.bytes,
        .sourcePitch = raw.pitch,
        .pixelType = samples,
        .sensorColor = color ? formats::ColorKind::Bayer : formats::ColorKind::Mono,
        .area = RectOf(0, 0, width, turned ? sensor::RoundDown(raw.height, 2) : raw.height),
        .target = image->pixels,
        .targetBytes = image->bytes,
        .targetWidth = image->width,
        .targetHeight = image->height,
        .targetBitsPerPixel = image->bitsPerPixel,
        .targetPitch = image->pitch,
        .colorMode = colorMode,
        .flip = turned,
        .mirror = mirrored,
        .parallel = CLibrary::Instance().parallel,
        .toning = toning,
        .order = {.group = turned, .reversed = true},
    };
    // Raw pictures already have the gains that the library makes for the sensor.
    engine.ConvertImage(conversion, renderer::conversionflags::noSoftwareGains);
    // Recorded only once the conversion has succeeded. A later conversion of this image goes by
    // the colour mode noted here, in SamplesOf, and no longer by the bare size of its samples.
    image->frame.colorMode = colorMode;
    image->frame.flipped = raw.frame.flipped;
    image->frame.mirrored = mirrored;
}

int FindImage(CDevice &camera, const char *address)
{
    const auto image = camera.images.FindByAddress(address);
    Require(image.has_value());
    return image->id;
}

void SetColors(CDevice &camera, const VxConversion &wanted)
{
    camera.colors.SetSaturation(wanted.saturation_u / 100.0, wanted.saturation_v / 100.0);
    camera.colors.SetCorrection(wanted.color_correction);
    // Any converter other than the best one counts as the normal one here.
    camera.engine.SetBayerConversionMode(wanted.converter == VX_CONVERTER_BEST ? VX_BAYER_BEST
                                                                               : VX_BAYER_NORMAL);
    CurveSettings settings = camera.colors.Curve().GetSettings();
    // A gamma out of range isn't an error in this call: the camera keeps the one it has. The
    // comparison below then avoids setting a curve that hasn't changed.
    if (IsGamma(wanted.gamma)) settings.gamma = wanted.gamma / 100.0;
    if (settings != camera.colors.Curve().GetSettings()) camera.colors.SetCurve(settings);
    // The index isn't tested here; RunConversion has done that before it calls this.
    camera.engine.SetEdgeStrength(renderer::edgeStrengths[wanted.edge_enhancement]);
}

// The camera keeps the colours of a conversion that succeeds.
void RunConversion(CDevice &camera, const VxConversion &wanted)
{
    // Record and images are checked before camera.Change, so a request that is refused here leaves
    // the colours alone.
    Require(formats::ModeOf(wanted.color_mode).Is(formats::ColorMode::byConvert));
    Require(wanted.edge_enhancement < std::size(renderer::edgeStrengths));
    const int source = FindImage(camera, wanted.source), target = FindImage(camera, wanted.target);

    // Curve and gamma act here, wherever live pictures get them, except what the camera's table has already
    // done to raw pictures (VX_FEATURE_SET_RAW_CURVE).
    const ToneCurve &curve = camera.colors.Curve();
    // Must be worked out before SetColors, since it describes the table that the raw picture has
    // already passed through. Afterwards the settings could hold the new gamma.
    const renderer::Toning done = curve.GetSettings().rawToo ? curve.ForCamera() : renderer::Toning();
    camera.Change([&] {
        SetColors(camera, wanted);
        // curve is a reference, so this reads the settings that SetColors has just made. Gammas
        // combine by division: if the camera has applied 2.0 and 2.2 is wanted, 1.1 is left to do.
        // A curve already applied is dropped, or it would act twice.
        renderer::Toning toning = curve.GetSettings().Toning();
        if (done.curve) toning.curve = nullptr;
        toning.gamma /= done.gamma;
        Convert(camera, camera.engine, source, target, wanted.color_mode, &toning);
    });
}

} // namespace

int vx_Convert(uint32_t handle, uint32_t command, VxConversion *conversion, uint32_t size)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        Require(command == VX_CONVERT, error::notSupported);
        CheckPointer(conversion);
        Require(size == sizeof *conversion);
        RunConversion(camera, *conversion);
    });
}

int vx_SetConvertParam(uint32_t handle, int32_t color_correction, uint32_t bayer_mode, uint32_t color_mode,
                       uint32_t gamma, const double *white_balance)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        const formats::ColorMode &mode = formats::ModeOf(color_mode);
        // The number must match exactly: a mode that ModeOf finds under a different number is
        // refused.
        Require(mode.number == color_mode && mode.Is(mode.byConvertImage), error::invalidColorFormat);
        Require(IsGamma(gamma));

        // Built completely on the side and moved into the camera as the last step, so a failure on
        // the way leaves the earlier stored conversion usable.
        auto next = std::make_unique<CDevice::StoredConversion>();
        next->colorMode = color_mode;
        next->engine.SetBayerConversionMode(bayer_mode);
        next->engine.SetToning({.gamma = gamma / 100.0});
        // Takes the camera's matrix as it is at this moment. A zero argument leaves the new engine
        // without a call for it.
        if (color_correction) next->engine.SetColorCorrection(camera.colors.Correction().Current());
        if (white_balance)
            next->engine.SetWhiteBalanceGains({white_balance[0], white_balance[1], white_balance[2]});
        camera.storedConversion = std::move(next);
    });
}

int vx_ConvertImage(uint32_t handle, char *source, int32_t source_id, char **target, int32_t *target_id)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        const Image raw = ImageOf(camera, source, source_id, error::badUserMemory);
        // Both pointers are needed even if no target is given, because the address and number of a
        // new image are returned through them.
        Require(target && target_id);
        Require(camera.storedConversion != nullptr, error::invalidColorFormat);
        // Binds by reference, so the stored engine itself does the work.
        auto &[engine, colorMode] = *camera.storedConversion;
        const int bytes = formats::LayoutOf(colorMode).Bytes();
        if (*target) {
            const Image given = ImageOf(camera, *target, *target_id);
            // The target only has to agree in bytes per pixel: 15 bits count as 2 bytes, just as
            // 16 do.
            Require((given.bitsPerPixel + 7) / 8 == bytes, error::invalidBufferSize);
            return Convert(camera, engine, raw.id, given.id, colorMode);
        }
        const Image image = camera.images.Allocate(raw.width, raw.height, 8 * bytes);
        // If the conversion fails, the image allocated for it is freed again. The caller's
        // variables are written only after this step, so they never receive an image that is
        // already gone.
        ChangeOrUndo(
            [&, &engine = engine, mode = colorMode] { Convert(camera, engine, raw.id, image.id, mode); },
            [&] { camera.images.Free(image.id); });
        *target = reinterpret_cast<char *>(image.pixels);
        *target_id = image.id;
    });
}
