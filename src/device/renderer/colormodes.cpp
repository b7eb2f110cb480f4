/*
 * Works out from the formats a camera sends which converters can make each colour mode, and keeps
 * what is selected. The constructor asks OfferOf about each known mode, adds the hardware
 * converter where the camera sends the mode's pixel type itself, and starts with the standard
 * converter. Later calls change only the current converters and the selected mode. GetSettings and
 * Apply pass on the differences from the standard.
 */
#include "device/renderer/colormodes.h"
#include "core/errors.h"
#include "devicedriver/boards.h"
#include <algorithm>
#include <bit>

namespace renderer {
namespace {

struct Offer {
    uint32_t supported = 0, standard = 0; // converters, without VX_CONVERTER_HARDWARE
};
// The offer byCamera supports nothing until the constructor adds the hardware bit. A mode can
// therefore have a standard converter that it doesn't support.
constexpr Offer byCamera{0, VX_CONVERTER_HARDWARE}, mono{VX_CONVERTER_MONO, VX_CONVERTER_MONO},
    monoOrJpeg{VX_CONVERTER_MONO | VX_CONVERTER_JPEG, VX_CONVERTER_JPEG};

struct Camera {
    uint64_t formatMask;
    ColorKind kind;
    bool talvo;

    // No type counts as not sent, so a mode without a matching pixel type needs no check before
    // the call.
    bool Sends(std::optional<PixelType> type) const { return type && (formatMask & Find(*type)->Mask()); }
    bool IsColor() const { return kind != ColorKind::Mono; }
};

Offer OfferOfYCbCr(const Camera &camera, const ColorMode &mode)
{
    const bool jpeg = camera.Sends(PixelType::JPEG);
    if (mode.Is(ColorMode::decoded)) return jpeg ? monoOrJpeg : mono;
    if (!mode.Is(ColorMode::ofYCbCrCamera)) return {};
    // No converter makes this mode: it is supported only through the hardware bit, which the
    // constructor adds.
    if (mode.number == VX_CM_JPEG) return jpeg ? Offer{0, VX_CONVERTER_JPEG} : Offer{};
    if (!jpeg || mode.layout.family != PixelLayout::YCbCr) return byCamera;
    return {mode.number == VX_CM_CBYCRY_PACKED ? uint32_t{VX_CONVERTER_JPEG} : 0, VX_CONVERTER_JPEG};
}

Offer OfferOf(const Camera &camera, const ColorMode &mode)
{
    if (camera.talvo && mode.Is(ColorMode::notOnTalvo)) return {};
    if (camera.kind == ColorKind::YCbCr) return OfferOfYCbCr(camera, mode);
    if (mode.number == VX_CM_CBYCRY_PACKED || mode.number == VX_CM_JPEG) return {};

    // Modes of up to 8 source bits can be made from whatever the camera sends. Deeper ones need
    // the raw type of just that depth.
    const bool hasSamples = mode.sourceBits <= 8 || camera.Sends(RawType(camera.IsColor(), mode.sourceBits));
    if (!mode.converters || !hasSamples || (camera.talvo && mode.number == VX_CM_BGR10_PACKED))
        return byCamera;
    const bool jpeg = mode.Is(ColorMode::decoded) && camera.Sends(PixelType::JPEG);
    if (!camera.IsColor()) return jpeg ? monoOrJpeg : mono;
    Offer offer{mode.converters, VX_CONVERTER_NORMAL};
    // JPEG joins the choice for this one mode, but the standard converter stays the normal one.
    if (jpeg && mode.number == VX_CM_BGR8_PACKED) offer.supported |= VX_CONVERTER_JPEG;
    return offer;
}

} // namespace

std::optional<uint32_t> BayerModeOf(uint32_t converter)
{
    switch (converter) {
    case VX_CONVERTER_MONO:
    // The whole value is compared, so several converter bits together give no Bayer mode.
    case VX_CONVERTER_NORMAL:
        return VX_BAYER_NORMAL;
    case VX_CONVERTER_BEST:
        return VX_BAYER_BEST;
    case VX_CONVERTER_NEIGHBORS:
        return VX_BAYER_NEIGHBORS;
    }
    return {};
}

ColorModeList::ColorModeList(uint64_t formatMask, ColorKind kind, uint8_t boardType)
{
    const Camera camera{formatMask, kind,
                        devicedriver::InterfaceOf(boardType) == devicedriver::interface::talvo};
    for (const ColorMode &mode : ColorModes()) {
        Offer offer = OfferOf(camera, mode);
        if (camera.Sends(ColorModeToPixelType(mode.number, camera.IsColor())))
            offer.supported |= VX_CONVERTER_HARDWARE;
        entries.push_back({mode, offer.supported, offer.standard, offer.standard});
    }
}

const ColorModeList::Entry &ColorModeList::Find(uint32_t colorMode) const
{
    const auto entry = std::ranges::find(entries, colorMode, [](const Entry &e) { return e.mode.number; });
    Require(entry != entries.end(), error::invalidColorFormat);
    return *entry;
}

void ColorModeList::SelectConverter(uint32_t colorMode, uint32_t converter)
{
    // One offered bit among several is enough to pass. Zero fails here for a single mode, but does
    // nothing for VX_COLOR_MODE_ALL.
    if (colorMode != VX_COLOR_MODE_ALL)
        Require(Find(colorMode).supported & converter, error::pixelFormatNotSupported);
    if (!std::has_single_bit(converter)) return; // nothing is chosen among several
    for (Entry &entry : entries)
        if ((colorMode == VX_COLOR_MODE_ALL || entry.mode.number == colorMode) &&
            (entry.supported & converter) != 0)
            entry.current = converter;
}

ColorModeList::Settings ColorModeList::GetSettings() const
{
    Settings settings{selected, {}};
    // Standard converters must stay out: one that its mode doesn't support would make
    // SelectConverter fail in Apply.
    for (const Entry &entry : entries)
        if (entry.current != entry.standard) settings.converters[entry.mode.number] = entry.current;
    return settings;
}

void ColorModeList::Apply(const Settings &next)
{
    // All changes go to a copy, so a mode or converter that is refused leaves this list as it was.
    ColorModeList list = *this;
    list.SelectColorMode(next.colorMode);
    // Settings don't name the modes with their standard converter, so a choice made earlier has to
    // be cleared first.
    for (Entry &entry : list.entries) entry.current = entry.standard;
    for (const auto &[colorMode, converter] : next.converters) list.SelectConverter(colorMode, converter);
    *this = std::move(list);
}

} // namespace renderer
