/*
 * Replaces hot pixels in a frame, in place, through the SDK's image-processing library. Correct
 * wraps the samples as an image and lets Find search it during the first frames, or when the last
 * points are missing or belong to another shape; other frames reuse these points. Find keeps the
 * same places twice: in points for the library, and in found with the row first.
 */
#include "device/hotpixels/outside.h"
#include "formats/sdkformats.h"
#include <cstring>

namespace hotpixels {

using namespace talvo::ipl;

bool IplCorrector::Correct(const Samples &frame, const Task &task)
{
    constexpr int firstSearches = 3; // the SDK's library learns from several frames
    if (task.find) searches = 0;
    const uint32_t format = formats::PixelFormatFromPixelType(frame.type);
    const Pixels pixels{format, frame.pixels, BytesOf(format, frame.width, frame.height), frame.width,
                        frame.height};
    // The image is made from a byte count without a pitch, so padded rows are refused: 640 samples
    // of 12 bits need a pitch of 1280.
    const bool gaps = frame.pitch != size_t(frame.width) * (frame.bits > 8 ? 2 : 1);
    Require(!gaps && pixels.bytes == frame.pitch * frame.height, error::unspecified);
    const Owned image = pixels.AsImage();
    const Handle tool =
        Kept(corrector, api.AdaptiveHotpixelCorrector_Construct, api.AdaptiveHotpixelCorrector_Destruct);
    Call(api.AdaptiveHotpixelCorrector_SetSensitivity, tool, static_cast<uint32_t>(task.sensitivity));
    Call(api.AdaptiveHotpixelCorrector_SetGainFactorPercent, tool, task.gainPercent);

    const std::tuple shape(frame.width, frame.height, format);
    // As long as no points are found, each frame is searched again. After three searches a new
    // shape costs just one more.
    const bool find = searches < firstSearches || points.empty() || shape != searched;
    if (find) {
        Find(image.get(), frame.width, frame.height);
        searched = shape;
        searches = std::min(searches + 1, firstSearches);
    }
    const Owned corrected = Make(api.AdaptiveHotpixelCorrector_Correct, api.Image_Destruct, tool, image.get(),
                                 points.data(), points.size());
    // The copy relies on both buffers having the same size.
    Require(Get<uint64_t>(api.Image_GetByteCount, corrected.get()) == pixels.bytes, error::unspecified);
    std::memmove(frame.pixels, Get<uint8_t *>(api.Image_GetData, corrected.get()), pixels.bytes);
    return find;
}

// After a failure the list is as it was.
void IplCorrector::Find(Handle image, uint64_t width, uint64_t height)
{
    Call(api.AdaptiveHotpixelCorrector_Detect, corrector.get(), image);
    // The first call asks for the count alone, and the second may return fewer. Places are checked
    // before the swap, so that a bad one leaves points and found alone.
    size_t count = Get<size_t>(api.AdaptiveHotpixelCorrector_GetHotpixels, corrector.get(), nullptr);
    Require(count <= width * height, error::unspecified);
    fetched.assign(count, {});
    Call(api.AdaptiveHotpixelCorrector_GetHotpixels, corrector.get(), fetched.data(), &count);
    fetched.resize(std::min(count, fetched.size()));
    for (const auto [x, y] : fetched) Require(x < width && y < height, error::unspecified);
    points.swap(fetched);
    found.clear();
    for (const auto [x, y] : points) found.push_back({static_cast<int>(y), static_cast<int>(x)});
}

} // namespace hotpixels
