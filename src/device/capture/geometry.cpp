/*
 * Translates reduction factors into the one-bit words of drivers, and picks the pixel type that a
 * camera must send for a colour mode. TransferType gets its candidate from the colour mode
 * directly for the hardware converter, else from SoftwareSource, and accepts it only if the camera
 * sends it and CanConvert agrees. Nothing here keeps state.
 */
#include "device/capture/geometry.h"
#include "core/errors.h"
#include "device/renderer/plan.h"
#include <bit>

namespace CapEng {
namespace {

using formats::ColorKind;
using formats::PixelType;

// The pixel type from which the library makes pictures of a colour mode.
PixelType SoftwareSource(uint32_t colorMode, uint32_t converter, ColorKind sensor)
{
    if (converter == VX_CONVERTER_JPEG && sensor == ColorKind::YCbCr) return PixelType::JPEG;
    const formats::ColorMode &mode = formats::ModeOf(colorMode);
    // A mode with neither source bits nor a raw layout can't be made from any pixel type.
    Require(mode.sourceBits != 0 || mode.layout.raw, error::invalidColorFormat);
    // Grey modes go on to the raw types below, even for a YCbCr sensor.
    if (sensor == ColorKind::YCbCr && mode.layout.family != formats::PixelLayout::Grey)
        return PixelType::YCbCr422_8;
    if (sensor == ColorKind::Mono && colorMode == VX_CM_MONO16) return PixelType::Raw16;
    return formats::RawType(sensor != ColorKind::Mono, mode.SampleBits());
}

} // namespace

uint32_t BinningWord(int factor) { return factor > 1 && factor <= 6 ? 1U << (factor - 1) : 0; }
uint32_t SubsamplingWord(int factor) { return factor > 1 ? 1U << (factor - 1) : 0; }

devicedriver::Factor WithCode(uint32_t factor)
{
    // countr_zero(0) would be 32, so 0 gets the code 0. A factor of 8 becomes {8, 3}.
    return {factor, factor ? static_cast<uint32_t>(std::countr_zero(factor)) : 0};
}

bool CanConvert(PixelType type, uint32_t colorMode, uint32_t bayerMode, const CaptureFacts &camera)
{
    const bool outside =
        camera.frames.processedOutside || (camera.frames.substituted & formats::Find(type)->Mask());
    return renderer::IsPossible({type, camera.color, colorMode, bayerMode}, outside);
}

PixelType TransferType(uint32_t colorMode, uint32_t converter, const CaptureFacts &camera)
{
    PixelType type;
    if (converter == VX_CONVERTER_HARDWARE) {
        const auto own = formats::ColorModeToPixelType(colorMode, camera.color != ColorKind::Mono);
        Require(own.has_value(), error::invalidPixelFormat);
        type = *own;
    } else {
        type = SoftwareSource(colorMode, converter, camera.color);
    }
    const auto sends = [&](PixelType candidate) {
        const auto *row = formats::Find(candidate);
        return row && row->Mask() & camera.pixelTypes;
    };
    // The replacement is only another candidate: if the camera sends neither, the check below
    // still fails.
    if (!sends(type) && camera.IsBehindSdk() && type == PixelType::Raw8)
        type = sends(PixelType::Raw10) ? PixelType::Raw10 : PixelType::Raw12;
    const uint32_t bayerMode = renderer::BayerModeOf(converter).value_or(VX_BAYER_NORMAL);
    // sends has to come first: it is false for a type without a row, and CanConvert may use that
    // row unchecked.
    Require(sends(type) && CanConvert(type, colorMode, bayerMode, camera), error::pixelFormatNotSupported);
    return type;
}

} // namespace CapEng
