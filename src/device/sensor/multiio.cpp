/*
 * Presents a board without an image sensor as a sensor whose configuration is four switches and
 * four levels. Command looks first in the table of firmware operations; Run turns a hit into one
 * packet and puts any reply back in the caller's bytes. Other numbers of the group go to the
 * channel table, which works on a copy of the state, and only a changed copy is passed to Adjust.
 * Write brings the state into the register maps of potentiometer and expander, which PowerUp has
 * to invalidate first.
 */
#include "device/sensor/multiio.h"
#include "chips/multiio.h"
#include "core/commands.h"
#include "device/sensor/registermap.h"

namespace sensor {
namespace {

using namespace chips::multiio;

constexpr Model row{
    .type = formats::multiIoBoard, .areas = {.min = {16, 16}}, .ownPower = true, .byBoard = allItCanDo};

// ---- The channels. Each has a wiper of a digital potentiometer and an output of a port expander.

constexpr Wiring ofPotentiometer{Wiring::Transport::I2c, I2cBus(potentiometerAddress, 1, 1)},
    ofExpander{Wiring::Transport::I2c, I2cBus(expanderAddress, 1, 2), true};
constexpr AddressRange wipers[] = {{0, 3}}, pins[] = {{output0, output1}, {configuration1}};
// The order isn't ascending: channel 0 switches bit 11, channel 2 bit 8. A channel's number must
// go through this table to reach its pin.
constexpr uint32_t switchBits[] = {11, 10, 8, 9}; // by channel

struct Channels {
    std::array<bool, 4> switches{true, true, true, true};
    std::array<std::optional<uint8_t>, 4> levels; // nothing: as the potentiometer has it after power-up
    bool operator==(const Channels &) const = default;
};

// `all` refers to the copy that Command made, so a command that fails halfway leaves the sensor's
// state as it was.
struct Channel {
    Channels &all;
    RegisterMap &potentiometer;
    uint32_t number;
};

void SetSwitch(Channel channel, uint32_t on)
{
    // Without this check the conversion to bool would take a 2 as "on".
    Require(on <= 1);
    channel.all.switches[channel.number] = on;
}

// clang-format off
constexpr CommandOf<Channel> ofChannels[] = {
    Row(VX_MULTI_IO_HAS_BOARD,         [](Channel) { return 1U; }),
    Row(VX_MULTI_IO_GET_CHANNEL_COUNT, [](Channel) { return uint32_t(std::size(switchBits)); }),
    Row<SetSwitch>(VX_MULTI_IO_SET_SWITCH),
    Row(VX_MULTI_IO_GET_SWITCH,        [](Channel c) { return uint32_t(c.all.switches[c.number]); }),
    Row(VX_MULTI_IO_GET_LEVEL_MIN,     [](Channel) { return 0U; }),
    Row(VX_MULTI_IO_GET_LEVEL_MAX,     [](Channel) { return 255U; }),
    Row(VX_MULTI_IO_SET_LEVEL,         [](Channel c, uint32_t to) { c.all.levels[c.number] = uint8_t(to); }),
    Row(VX_MULTI_IO_GET_LEVEL,         [](Channel c) { return c.potentiometer.GetValue(c.number); }),
    Row(VX_MULTI_IO_GET_PORT_COUNT,    [](Channel) { return 5U; }),
};
// clang-format on

// ---- What the firmware does

// For each byte of a packet's data: its place in the application's record. Words travel with the high byte
// first.
using Layout = std::span<const uint8_t>;
// The application's words have the low byte first, so 0x0102 lies there as 02 01 00 00 and travels
// as 00 00 01 02. In `record` three single bytes come before three words; byte 3 of the
// application's record isn't transferred.
constexpr uint8_t first[] = {0}, second[] = {1}, two[] = {0, 1}, three[] = {0, 1, 2}, word[] = {3, 2, 1, 0},
                  record[] = {0, 1, 2, 7, 6, 5, 4, 11, 10, 9, 8, 15, 14, 13, 12};

// An empty `back` marks an operation without a reply. `minSize` counts the application's bytes,
// not those sent: a set byte needs 4 and sends 1. It must exceed every index in `out` and `back`,
// as Run checks nothing else before it uses them.
constexpr struct Operation {
    uint32_t command;
    uint8_t number;
    size_t minSize;
    Layout out, back = {};
} operations[] = {
    {VX_MULTI_IO_SET_PORT_MODE, 0, 2, two},  {VX_MULTI_IO_GET_PORT_MODE, 1, 2, first, second},
    {VX_MULTI_IO_SET_PORT, 2, 3, three},     {VX_MULTI_IO_GET_PORT, 3, 2, first, second},
    {VX_MULTI_IO_SET_RECORD, 4, 16, record}, {VX_MULTI_IO_GET_RECORD, 5, 16, record, record},
    {VX_MULTI_IO_SET_BYTE, 6, 4, first},     {VX_MULTI_IO_GET_BYTE, 7, 4, first, first},
    {VX_MULTI_IO_SET_WORD, 8, 4, word},      {VX_MULTI_IO_GET_WORD, 9, 4, word, word},
};

void Run(CDriver &driver, const Operation &operation, std::span<std::byte> bytes)
{
    constexpr uint32_t data = 6, withReply = 3;
    const auto &[command, number, minSize, out, back] = operation;
    Require(bytes.size() >= minSize);
    // Only 16 bits are accepted: 65536 has a 1 in byte 2 and is refused.
    if (command == VX_MULTI_IO_SET_WORD) Require((bytes[2] | bytes[3]) == std::byte());
    // The request carries the word too, so it is cleared lest the caller's old bytes go out.
    if (command == VX_MULTI_IO_GET_WORD) std::ranges::fill(bytes.first(minSize), std::byte());

    Packet packet(Packet::OperateMultiIo);
    packet.Put(2, number).Put(5, static_cast<uint8_t>(out.size()));
    uint32_t length = data;
    for (const uint8_t at : out) packet.Put(length++, bytes[at]);
    // Replaces the third data byte, which the loop has just put, by the levels under the mask:
    // mask 0x0F and levels 0xFF send 0x0F.
    if (command == VX_MULTI_IO_SET_PORT) packet.Put(data + 2, bytes[2] & bytes[1]);
    if (back.empty()) return driver.Send(packet, length);
    driver.Ask(packet, length, length, withReply);
    // The reply's data begins where the request's did. For a port its first byte goes to bytes[1],
    // and the port number in bytes[0] stays.
    for (size_t i = 0; i < back.size(); i++) bytes[back[i]] = packet.Get<std::byte>(data + i);
}

// ---- As a sensor

class MultiIoBoard final : public Programmed<Channels> {
public:
    using Programmed::Programmed;

    Clocks PixelClocks() const override { return {}; }
    Range FrameTimes() const override { return {1, 1, 1}; }
    double DefaultFrameRate() const override { return 1; }
    Range Exposures() const override { return {1000, 1000, 1000}; }
    void Command(Group group, uint32_t number, std::span<std::byte> bytes) override;

private:
    void Derive() override { state.frameRate = 1, state.exposure = 1000; }
    void PowerUp() override;
    void Write(Frames) override;

    RegisterMap potentiometer{board.Driver(), ofPotentiometer, wipers},
        expander{board.Driver(), ofExpander, pins};
};

// All pins of the expander become outputs, and high. A 16-bit write goes to a pair of registers: it begins
// with the addressed one, here the second, and goes on with the first.
void MultiIoBoard::PowerUp()
{
    potentiometer.Invalidate();
    expander.Invalidate();
    expander.SetValue(configuration1, 0);
    expander.SetValue(output1, 0xFFFF);
}

void MultiIoBoard::Write(Frames)
{
    for (uint32_t i = 0; i < std::size(switchBits); i++) {
        expander.SetValue(RegisterMap::Field(output0, switchBits[i], switchBits[i]), state.switches[i]);
        // A level that nobody has set is skipped, so the wiper keeps its power-up position.
        if (state.levels[i]) potentiometer.SetValue(i, *state.levels[i]);
    }
}

void MultiIoBoard::Command(Group group, uint32_t number, std::span<std::byte> bytes)
{
    if (group != Group::MultiIo || !bytes.data()) return Sensor::Command(group, number, bytes);
    const auto operation = std::ranges::find(operations, number, &Operation::command);
    if (operation != std::end(operations)) return Run(board.Driver(), *operation, bytes);

    // SET_SWITCH plus two channel steps gives channel 2 and is then looked up as SET_SWITCH. With
    // a quotient of 4 or more the channel becomes 0, and the number reaches the table unchanged.
    uint32_t channel = (number - VX_MULTI_IO_SET_SWITCH) / VX_MULTI_IO_NEXT_CHANNEL;
    if (channel >= std::size(switchBits)) channel = 0;
    Channels next = state;
    RunCommand(ofChannels, {.unknown = error::invalidParameter}, Channel{next, potentiometer, channel},
               number - channel * VX_MULTI_IO_NEXT_CHANNEL, bytes);
    if (Channels &now = state; next != now) Adjust(now, next);
}

} // namespace

std::unique_ptr<ProgrammedSensor> MakeMultiIoBoard(uint16_t id, Board &board)
{
    return row.type.Has(id) ? std::make_unique<MultiIoBoard>(row, id, board) : nullptr;
}

} // namespace sensor
