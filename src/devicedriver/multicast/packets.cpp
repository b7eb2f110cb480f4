#include "devicedriver/multicast/packets.h"

namespace multicast {

int Format::SampleBits() const
{
    using enum formats::PixelType;
    for (const auto &[bits, grey] : {std::pair(8, Mono8), {10, Mono10}, {12, Mono12}})
        for (const auto type : {grey, formats::RawType(false, bits), formats::RawType(true, bits)})
            if (formats::Find(type)->Mask() == pixelTypeBit) return bits;
    return 0;
}

std::optional<bool> Format::IsMosaic() const
{
    const auto isRaw = [this](bool color) {
        return formats::Find(formats::RawType(color, SampleBits()))->Mask() == pixelTypeBit;
    };
    return isRaw(false) ? std::nullopt : std::optional(isRaw(true));
}

std::optional<FrameInformation> ReadBorder(std::span<const uint8_t> packet, PacketHeader::Kind kind)
{
    const auto border = Read<Border>(packet);
    if (!border || !border->header.Is(kind)) return {};
    if ((border->header.Number() == 0) != (kind == PacketHeader::leader)) return {};
    if (!Format::Of(border->frame).IsSound() || border->frame.counter > INT64_MAX) return {};
    return border->frame;
}

} // namespace multicast
