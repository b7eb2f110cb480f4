#include "devicedriver/multicast/assembler.h"
#include <algorithm>
#include <utility>

namespace multicast {

Assembler::Assembler(FrameSink &sink, uint32_t mode, const Format &wanted)
    : sink(sink), mode(mode), wanted(wanted)
{
    if (mode == VX_DAMAGED_SHOW_OLDER) own.image.resize(wanted.Bytes());
}

// ---- Packets. What can't be right is dropped before it can begin or end a frame

void Assembler::Take(Bytes packet)
{
    const auto header = Read<PacketHeader>(packet);
    if (!header) return;
    if (header->Is(PacketHeader::data))
        TakeData(*header, packet.subspan(sizeof *header));
    else if (const auto leader = ReadBorder(packet, PacketHeader::leader))
        TakeLeader(header->Key(), *leader);
    else if (const auto trailer = ReadBorder(packet, PacketHeader::trailer))
        TakeTrailer(*header, *trailer);
}

bool Assembler::IsWanted(const FrameInformation &frame) const
{
    const Format sent = Format::Of(frame);
    const bool mosaic = wanted.IsMosaic().value_or(false);
    return sent.width == wanted.width && sent.lines == wanted.lines && sent.pitch == wanted.pitch &&
           sent.SampleBits() == wanted.SampleBits() && sent.IsMosaic().value_or(mosaic) == mosaic;
}

void Assembler::TakeLeader(uint32_t key, const FrameInformation &leader)
{
    if (!leaders.IsNewer(leader.counter)) return;
    listening = IsWanted(leader);
    if (!listening) {
        Abandon();
        present.reset();
        return sink.OnOtherFormat();
    }
    if (key != present || came[0]) Begin(key);
    NoteBorder(0, leader);
}

void Assembler::TakeTrailer(const PacketHeader &header, const FrameInformation &trailer)
{
    if (!listening || header.Number() != trailerNumber || !IsWanted(trailer)) return;
    if (header.word & PacketHeader::onlyEnds && header.Key() != present) return;
    if (Enter(header.Key()) && !came[trailerNumber]) NoteBorder(trailerNumber, trailer);
}

// Packet 1 shows the size of all packets but the last. Until a packet 1 has come, any other does.
void Assembler::TakeData(const PacketHeader &header, Bytes data)
{
    const uint32_t number = header.Number();
    const size_t size = number == 1 || !packetSize ? data.size() : packetSize;
    if (!listening || !number || !size || size > wanted.Bytes()) return;
    const uint64_t offset = uint64_t{number - 1} * size;
    if (offset >= wanted.Bytes() || data.size() != std::min(size, wanted.Bytes() - offset)) return;
    if (size != packetSize && TrailerNumber(size) > PacketHeader::maxNumber) return;

    if (!Enter(header.Key())) return;
    if (packetSize && came[number] && mode != VX_DAMAGED_FILL_UP) return;
    if (size != packetSize && !ChangePacketSize(size)) return;
    DeliverOwnIfDone(number);
    std::memcpy(image.data() + offset, data.data(), data.size());
    Note(number);
}

uint32_t Assembler::TrailerNumber(size_t size) const
{
    return static_cast<uint32_t>((wanted.Bytes() + size - 1) / size + 1);
}

// False: the present frame already has packets of the old size, so it ends here.
bool Assembler::ChangePacketSize(size_t size)
{
    if (count > came[0]) Abandon();
    packetSize = size;
    trailerNumber = TrailerNumber(size);
    came.resize(1);
    came.resize(trailerNumber + 1);
    count = came[0];
    if (mode == VX_DAMAGED_SHOW_OLDER) own = {std::move(own.image), std::vector<uint8_t>(trailerNumber)};
    return !image.empty();
}

// ---- Frames

// Whether a packet with this key has a frame to go into. Packets of the frame before come too late.
bool Assembler::Enter(uint32_t key)
{
    if (key != present) {
        if (key == former) return false;
        Begin(key);
    }
    return !image.empty();
}

void Assembler::Begin(uint32_t key)
{
    if (key != present) former = std::exchange(present, key);
    if (mode == VX_DAMAGED_FILL_UP && !image.empty()) return;
    Abandon();
    std::ranges::fill(came, 0);
    count = 0;
    image = mode == VX_DAMAGED_SHOW_OLDER ? own.image : sink.Room();
    if (image.size() < wanted.Bytes()) Lose();
}

// Ends a frame that isn't whole. Only now are places cleared, so whole frames never pay for it.
void Assembler::Abandon()
{
    if (image.empty()) return;
    if (mode == VX_DAMAGED_SHOW_OLDER) { // it stays in its memory
        image = {};
    } else if (mode == VX_DAMAGED_SHOW_BLACK && came[0]) {
        if (!packetSize) std::ranges::fill(image.first(wanted.Bytes()), 0);
        for (uint32_t number = 1; number < trailerNumber; number++)
            if (!came[number]) std::ranges::fill(PlaceOf(number), 0);
        image = {};
        sink.Deliver(information, arrived);
    } else {
        Lose();
    }
}

void Assembler::Lose()
{
    image = {};
    sink.OnLost();
}

std::span<uint8_t> Assembler::PlaceOf(uint32_t number) const
{
    const size_t offset = (number - 1) * packetSize;
    return image.subspan(offset, std::min(packetSize, wanted.Bytes() - offset));
}

// A leader and a trailer with different counters belong to two frames with the same key.
void Assembler::NoteBorder(uint32_t number, const FrameInformation &frame)
{
    const bool mixes = mode == VX_DAMAGED_FILL_UP || mode == VX_DAMAGED_SHOW_OLDER;
    if (!mixes && came[number ? 0 : trailerNumber] && frame.counter != information.counter) Abandon();
    if (image.empty()) { // nothing is put together any more, but the packet has come
        came[number] = true;
        return;
    }
    DeliverOwnIfDone(number);
    information = frame;
    arrived = Time::clock::now();
    Note(number);
}

void Assembler::Note(uint32_t number)
{
    count += !std::exchange(came[number], true);
    if (mode == VX_DAMAGED_SHOW_OLDER) {
        if (number == 0 || number == trailerNumber) return;
        own.filledCount += !std::exchange(own.filled[number], true);
        own.packets++;
        own.lastNumber = number;
    } else if (packetSize && count == came.size()) {
        image = {};
        sink.Deliver(information, arrived);
    }
}

// A frame in our own memory is over when most of it has come, up to its last third, and a packet of the first
// third follows. It goes out once each place has been filled by some frame.
void Assembler::DeliverOwnIfDone(uint32_t number)
{
    if (mode != VX_DAMAGED_SHOW_OLDER || !packetSize) return;
    const uint32_t all = trailerNumber - 1;
    const bool mostCame = own.packets > (trailerNumber + 1) / 2 && own.lastNumber > 2 * trailerNumber / 3;
    if (!(mostCame || own.packets >= all) || number >= std::max(trailerNumber / 3, 1U) ||
        own.filledCount < all)
        return;
    own.packets = own.lastNumber = 0;
    const std::span<uint8_t> room = sink.Room();
    if (room.size() < own.image.size()) return sink.OnLost();
    std::ranges::copy(own.image, room.begin());
    sink.Deliver(information, arrived);
}

} // namespace multicast
