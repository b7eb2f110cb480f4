// Packets in, frames out. They may come in any order, twice, a frame late, damaged, or not at all. Each byte
// of a picture is copied once, straight to its place.
#pragma once
#include "devicedriver/capturerecords.h"
#include "devicedriver/multicast/packets.h"
#include <vector>

namespace multicast {

class FrameSink {
public:
    virtual ~FrameSink() = default;
    virtual std::span<uint8_t> Room() = 0; // for the next frame: the same until one is delivered. May be none
    virtual void Deliver(const FrameInformation &frame) = 0;
    virtual void OnLost() = 0;
    virtual void OnOtherFormat() = 0; // a frame comes that isn't of the wanted one
};

class Assembler {
public:
    // The mode: VX_DAMAGED_... It begins with the next leader.
    Assembler(FrameSink &sink, uint32_t mode, const Format &wanted);
    void Take(std::span<const uint8_t> packet);

private:
    using Bytes = std::span<const uint8_t>;

    void TakeLeader(uint32_t key, const FrameInformation &leader);
    void TakeTrailer(const PacketHeader &header, const FrameInformation &trailer);
    void TakeData(const PacketHeader &header, Bytes data);
    bool IsWanted(const FrameInformation &frame) const;
    bool ChangePacketSize(size_t size);
    uint32_t TrailerNumber(size_t size) const;

    bool Enter(uint32_t key);
    void Begin(uint32_t key);
    void Abandon();
    void Lose();
    void NoteBorder(uint32_t number, const FrameInformation &frame);
    void Note(uint32_t number);
    void CopyIfOver(uint32_t number);
    std::span<uint8_t> PlaceOf(uint32_t number) const;

    FrameSink &sink;
    const uint32_t mode;
    const Format wanted;
    LeaderOrder leaders;
    bool listening = false;     // the last leader had the wanted format
    size_t packetSize = 0;      // of the image data in all packets but the last; 0: not known yet
    uint32_t trailerNumber = 0; // follows from it

    // The present frame.
    std::optional<uint32_t> present, former; // its key, and that of the one before
    std::span<uint8_t> image;                // empty: it is delivered or lost
    std::vector<uint8_t> came{0};            // by number
    uint32_t count = 0;                      // of these
    FrameInformation information{};

    // With VX_DAMAGED_SHOW_OLDER frames grow here.
    struct {
        std::vector<uint8_t> image, filled; // the second by number
        uint32_t filledCount = 0;
        uint32_t packets = 0, lastNumber = 0; // since it was delivered
    } own;
};

} // namespace multicast
