// Frames out of packets that come in any order, twice, late, damaged or not at all.
#include "devicedriver/multicast/assembler.h"
#include <algorithm>
#include <gtest/gtest.h>
#include <random>

namespace {

using namespace multicast;
using Bytes = std::vector<uint8_t>;
using Packets = std::vector<Bytes>;

// Eight packets of image data, of which the last is shorter. Each byte shows its frame and its packet.
constexpr Format format{20, 6, 20, 1 << 8};
// The 20 * 6 = 120 bytes make seven packets of 16 and one of 8. The leader has number 0, the data
// packets 1 to 8, and the trailer therefore 9.
constexpr size_t packetSize = 16, pictureSize = 120, trailer = 9;

// The high bit keeps these bytes apart from the 0 of a black place and from the 1 that Receiver's
// slot starts with. In frame 2 the third packet's bytes are 2 * 8 + 2 = 18, with the bit 0x92.
Bytes Picture(uint64_t frame)
{
    Bytes picture(pictureSize);
    for (size_t i = 0; i < picture.size(); i++)
        picture[i] = static_cast<uint8_t>(frame * 8 + i / packetSize) | 0x80;
    return picture;
}

template <class Record> Bytes BytesOf(const Record &record)
{
    const auto *first = reinterpret_cast<const uint8_t *>(&record);
    return Bytes(first, first + sizeof record);
}

// Without a key the block number is the frame's counter cut to eight bits, so frame 256 has block
// 0 again. A key of its own can give two frames the same block number.
Packets Frame(uint64_t frame, std::optional<uint8_t> key = {}, size_t size = packetSize,
              uint32_t lines = format.lines)
{
    const uint8_t block = key.value_or(frame);
    const FrameInformation information{
        0, 0, 0, {}, format.width, lines, format.pitch, format.pixelTypeBit, frame, {}};
    const Bytes picture = Picture(frame);
    Packets packets{BytesOf(Border{PacketHeader::Of(PacketHeader::leader, 0, block), information})};
    for (size_t at = 0; at < picture.size(); at += size) {
        Bytes packet = BytesOf(PacketHeader::Of(PacketHeader::data, packets.size(), block));
        for (size_t i = at; i < std::min(at + size, picture.size()); i++) packet.push_back(picture[i]);
        packets.push_back(packet);
    }
    packets.push_back(
        BytesOf(Border{PacketHeader::Of(PacketHeader::trailer, packets.size(), block), information}));
    return packets;
}

Packets Without(Packets packets, std::initializer_list<size_t> numbers)
{
    // An emptied packet stays in the list, so the other indexes still match the packet numbers and
    // the assembler is handed a packet of no bytes.
    for (const size_t number : numbers) packets[number].clear();
    return packets;
}

// A picture with one packet's place taken from another.
Bytes Patched(Bytes picture, size_t number, const Bytes &other)
{
    std::copy_n(other.begin() + (number - 1) * packetSize, packetSize,
                picture.begin() + (number - 1) * packetSize);
    return picture;
}

struct Receiver : FrameSink {
    explicit Receiver(uint32_t mode) : assembler(*this, mode, format) {}
    void Take(const Packets &packets)
    {
        for (const Bytes &packet : packets) assembler.Take(packet);
    }

    std::span<uint8_t> Room() override { return slot; }
    void Deliver(const FrameInformation &frame, Time arrived) override
    {
        pictures.push_back(slot);
        counters.push_back(+frame.counter);
        times.push_back(arrived);
    }
    void OnLost() override { lost++; }
    void OnOtherFormat() override { others++; }

    // It is constructed before slot and the members below, so its constructor must not call back
    // into Room or Deliver.
    Assembler assembler;
    Bytes slot = Bytes(pictureSize, 1);
    std::vector<Bytes> pictures;
    std::vector<uint64_t> counters;
    std::vector<Time> times;
    int lost = 0, others = 0;
};

TEST(Assembler, TreatsDamagedFramesAsItsModeSays)
{
    const Bytes one = Picture(1), two = Picture(2), three = Picture(3), four = Picture(4), black(pictureSize);
    Bytes filled = two; // up to the packet that was missing
    // Frame 3 overwrites the bytes 0 to 47 of frame 2, up to and including the missing packet 3;
    // the rest stays from frame 2.
    for (const size_t number : {1, 2, 3}) filled = Patched(filled, number, three);
    Packets odd = Frame(2), newSize = Frame(2, {}, 24);
    odd[1].pop_back();
    const Packets gap = Without(Frame(2), {3});

    // The two halves in "two as one" share block 2 and together have the numbers 0 to 9 except 3
    // twice over, yet must not become one picture. In "older" frame 4 isn't expected, although it
    // was sent whole: the list ends with frame 3.
    const struct {
        const char *name;
        uint32_t mode;
        std::vector<Packets> sent; // between the frames 1 and 4
        std::vector<Bytes> pictures;
        int lost;
    } cases[] = {
        {"dropped", VX_DAMAGED_DROP, {gap, Frame(3)}, {one, three, four}, 1},
        {"black", VX_DAMAGED_SHOW_BLACK, {gap, Frame(3)}, {one, Patched(two, 3, black), three, four}, 0},
        {"no leader", VX_DAMAGED_SHOW_BLACK, {Without(Frame(2), {0})}, {one, four}, 1},
        {"filled up", VX_DAMAGED_FILL_UP, {gap, Frame(3)}, {one, filled, four}, 0},
        {"older", VX_DAMAGED_SHOW_OLDER, {gap, Frame(3)}, {one, Patched(two, 3, one), three}, 0},
        {"all twice", VX_DAMAGED_SHOW_BLACK, {Frame(1), Frame(2), Frame(1), Frame(2)}, {one, two, four}, 0},
        {"one key", VX_DAMAGED_DROP, {Frame(2, 1), Frame(3, 1)}, {one, two, three, four}, 0},
        {"two as one", VX_DAMAGED_DROP, {Without(gap, {trailer}), Without(Frame(3, 2), {0})}, {one, four}, 1},
        {"odd first packet", VX_DAMAGED_DROP, {odd, Frame(3)}, {one, three, four}, 1},
        {"other packet size", VX_DAMAGED_DROP, {newSize}, {one, two, four}, 0},
        {"counter begins anew",
         VX_DAMAGED_DROP,
         {Frame(99), Frame(2), Frame(3)},
         {one, Picture(99), three, four},
         1},
    };
    for (const auto &[name, mode, sent, pictures, lost] : cases) {
        Receiver receiver(mode);
        receiver.Take(Frame(1));
        for (const Packets &packets : sent) receiver.Take(packets);
        receiver.Take(Frame(4));
        EXPECT_EQ(receiver.pictures, pictures) << name;
        EXPECT_EQ(receiver.lost, lost) << name;
    }
}

// The host may trigger once an hour.
TEST(Assembler, SaysWhenAFrameCameThatTheNextOneDelivers)
{
    for (const uint32_t mode : {VX_DAMAGED_SHOW_BLACK, VX_DAMAGED_SHOW_OLDER}) {
        Receiver receiver(mode);
        receiver.Take(Frame(1));
        receiver.Take(Without(Frame(2), {3}));
        const Time between = Time::clock::now();
        receiver.Take(Frame(3));
        // With at() a missing second picture throws instead of reading past the end. The time must
        // be that of frame 2's packets, even if frame 3 sets off the delivery.
        EXPECT_LE(receiver.times.at(1), between) << mode;
    }
}

TEST(Assembler, ReportsFramesThatDontFit)
{
    Receiver receiver(VX_DAMAGED_DROP);
    receiver.Take(Frame(1, {}, packetSize, 5));
    // 0x80000006 * 20 is 10 * 2^32 + 120, of which 32 bits keep just 120, the size expected. Both
    // unfitting frames together are reported once.
    receiver.Take(Frame(2, {}, packetSize, 0x80000006)); // in 32 bits it would have the right size
    EXPECT_EQ(receiver.others, 1);
    receiver.slot.resize(pictureSize - 1);
    receiver.Take(Frame(3));
    EXPECT_EQ(receiver.lost, 1);
    receiver.slot.resize(pictureSize);
    receiver.Take(Frame(4));
    EXPECT_EQ(receiver.counters, std::vector<uint64_t>{4});
}

TEST(Assembler, LosesNothingToPacketsThatAreDoubledOrLateWithinTheirFrame)
{
    std::mt19937 random(1);
    Receiver receiver(VX_DAMAGED_DROP);
    receiver.Take(Frame(1));
    for (uint64_t frame = 2; frame <= 600; frame++) {
        Packets packets = Frame(frame);
        // The four extra packets come from this frame or the one before it, which is complete by
        // then, and after the shuffle they may arrive ahead of the new leader.
        for (int i = 0; i < 4; i++) packets.push_back(Frame(frame - random() % 2)[random() % (trailer + 1)]);
        std::ranges::shuffle(packets, random);
        receiver.Take(packets);
        // Frame 1 gave the first picture, so the count equals the frame number as long as each
        // frame comes out exactly once.
        ASSERT_EQ(receiver.pictures.size(), frame);
        ASSERT_EQ(receiver.pictures.back(), Picture(frame));
    }
    EXPECT_EQ(receiver.lost, 0);
}

// What a bad network makes of a frame; some packets are kept for the next.
Packets Mistreated(const Packets &frame, Packets &late, std::mt19937 &random)
{
    Packets packets = std::exchange(late, {});
    for (Bytes packet : frame) {
        // Seven of the 80 values do something: 0 doubles the packet, 5 drops it, 6 keeps it for
        // the next call, and 1 to 4 damage it before it is sent on.
        const auto fate = random() % 80;
        if (fate == 0) packets.push_back(packet);
        if (fate == 1) packet.resize(random() % packet.size());
        if (fate == 2) packet[random() % 3] ^= 1 << random() % 8;
        if (fate == 3) packet[6] = 1; // a number far beyond the frame
        if (fate == 4) std::ranges::generate(packet, std::ref(random));
        if (fate != 5) (fate == 6 ? late : packets).push_back(packet);
    }
    if (random() % 2) std::ranges::shuffle(packets, random);
    return packets;
}

TEST(Assembler, DeliversOnlyWhatWasSentWhateverTheNetworkDoes)
{
    for (const uint32_t mode :
         {VX_DAMAGED_DROP, VX_DAMAGED_SHOW_BLACK, VX_DAMAGED_FILL_UP, VX_DAMAGED_SHOW_OLDER}) {
        std::mt19937 random(mode);
        Receiver receiver(mode);
        Packets late;
        for (uint64_t frame = 1; frame <= 2000; frame++)
            receiver.Take(Mistreated(Frame(frame), late, random));
        EXPECT_GT(receiver.pictures.size(), 500U) << mode;
        // The other modes may show pictures mixed from several frames, so just the dropping mode
        // is held to whole ones.
        if (mode != VX_DAMAGED_DROP) continue;
        // A neighbour that isn't greater than the one before it would be found, so the counters
        // must rise strictly and no frame may be delivered twice.
        EXPECT_EQ(std::ranges::adjacent_find(receiver.counters, std::greater_equal()),
                  receiver.counters.end());
        for (size_t i = 0; i < receiver.pictures.size(); i++)
            ASSERT_EQ(receiver.pictures[i], Picture(receiver.counters[i]));
    }
}

} // namespace
