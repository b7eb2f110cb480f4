// Packets in, frames out. They may come in any order, twice, a frame late, damaged, or not at all. Each byte
// of a picture is copied once, straight to its place.
#pragma once
#include "devicedriver/capturerecords.h"
#include "devicedriver/multicast/packets.h"
#include <chrono>
#include <vector>

namespace multicast {

using Time = std::chrono::system_clock::time_point;

class FrameSink {
public:
    virtual ~FrameSink() = default;
    // For the next frame: the same room until a frame is delivered. Empty: there is none.
    virtual std::span<uint8_t> Room() = 0;
    // Arrived: when its leader or trailer came. A damaged frame is delivered only when the next one begins.
    virtual void Deliver(const FrameInformation &frame, Time arrived) = 0;
    virtual void OnLost() = 0;
    virtual void OnOtherFormat() = 0; // a frame begins that hasn't the wanted format
};

class Assembler {
public:
    // The mode is one of VX_DAMAGED_... The first frame is that of the next leader.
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
    void DeliverOwnIfDone(uint32_t number);
    std::span<uint8_t> PlaceOf(uint32_t number) const;

    FrameSink &sink;
    const uint32_t mode;
    const Format wanted;
    LeaderOrder leaders;
    bool listening = false;     // the last leader had the wanted format
    size_t packetSize = 0;      // of the image data in all packets but the last; 0: not known yet
    uint32_t trailerNumber = 0; // that of a frame's last packet; it follows from the packets' size

    // The present frame.
    std::optional<uint32_t> present, former; // its key, and that of the frame before
    std::span<uint8_t> image;                // empty: it is delivered or lost
    std::vector<uint8_t> came{0};            // whether a packet has come, by its number
    uint32_t count = 0;                      // of the packets that have come
    FrameInformation information{};
    Time arrived; // when the information came

    // With VX_DAMAGED_SHOW_OLDER frames are put together here, over the one before.
    struct {
        std::vector<uint8_t> image;
        std::vector<uint8_t> filled; // whether a packet of any frame has come, by its number
        uint32_t filledCount = 0;
        uint32_t packets = 0, lastNumber = 0; // that have come since the image was last delivered
    } own;
};

} // namespace multicast
