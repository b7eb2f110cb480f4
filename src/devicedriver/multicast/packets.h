// What a camera that sends to a group puts on the wire: a stream of frames, each as a leader, packets of
// image data and a trailer; and messages about itself. All is little-endian.
#pragma once
#include "devicedriver/capturerecords.h"
#include "formats/formats.h"
#include <optional>
#include <span>

namespace multicast {

using devicedriver::FrameInformation;

inline constexpr uint16_t messagePort = 50002, streamPort = 50003;

#pragma pack(push, 1)

struct PacketHeader {
    enum Kind : uint32_t { data = 0x14, leader = 0x18, trailer = 0x1A }; // with the version, 1
    static constexpr uint32_t onlyEnds = 1 << 29, frameFlag = 1 << 30, maxNumber = 0xFFFFFF;

    uint32_t word;  // the kind and the flags above
    uint32_t place; // the number within the frame, and above it the frame's block

    static PacketHeader Of(Kind kind, uint32_t number, uint8_t block)
    {
        return {kind, number | uint32_t{block} << 24};
    }
    bool Is(Kind kind) const { return (word & (kind == trailer ? onlyEnds - 1 : frameFlag - 1)) == kind; }
    uint32_t Number() const { return place & maxNumber; } // the leader has 0, the trailer the last
    uint32_t Key() const { return (word & frameFlag) | place >> 24; } // which a frame's packets share
};

struct Border { // a leader or a trailer
    PacketHeader header;
    FrameInformation frame;
};
static_assert(sizeof(Border) == 120);

struct DeviceMessage {
    static constexpr uint8_t ownMark = 0x71;
    static constexpr uint16_t ownType = 0xE0;
    uint8_t mark = ownMark, reserved1 = 0;
    uint16_t type = ownType, reserved2 = 0, length = sizeof information;
    uint8_t information[248] = {}; // the start of a VxDeviceInfo
};
static_assert(sizeof(DeviceMessage) == 256);

#pragma pack(pop)

template <class Record> std::optional<Record> Read(std::span<const uint8_t> packet)
{
    if (packet.size() < sizeof(Record)) return {};
    Record record;
    std::memcpy(&record, packet.data(), sizeof record);
    return record;
}

struct Format {
    uint32_t width = 0, lines = 0, pitch = 0;
    uint64_t pixelTypeBit = 0;

    static Format Of(const FrameInformation &frame)
    {
        return {frame.width, frame.lines, frame.bytesPerLine, frame.pixelTypeBit};
    }
    uint64_t Bytes() const { return uint64_t{pitch} * lines; }
    int SampleBits() const;               // 8, 10 or 12; 0 for the pixel types that can't be watched
    std::optional<bool> IsMosaic() const; // nothing: the sensor decides
    // Whether a camera could send it: the library makes as much room as a leader asks for.
    bool IsSound() const { return width >= 16 && lines && pitch >= width && Bytes() <= 1 << 28; }
    bool operator==(const Format &) const = default;
};

// The frame's information, if the packet is a whole leader or trailer.
std::optional<FrameInformation> ReadBorder(std::span<const uint8_t> packet, PacketHeader::Kind kind);

// Tells new leaders from those that come late or twice. When a camera's counter starts again, one leader is
// taken for a late one.
class LeaderOrder {
public:
    bool IsNewer(uint64_t counter)
    {
        const bool newer = counter > last && counter != newest;
        last = counter;
        if (newer) newest = counter;
        return newer;
    }

private:
    uint64_t last = 0, newest = 0;
};

} // namespace multicast
