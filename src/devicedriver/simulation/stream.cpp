#include "devicedriver/simulation/stream.h"
#include "core/bytes.h"
#include "devicedriver/multicast/packets.h"
#include <algorithm>
#include <thread>

using namespace multicast;

namespace simulation {
namespace {

constexpr size_t dataBytes = 1448, packetBytes = sizeof(PacketHeader) + dataBytes;
constexpr uint32_t packetsPerCall = 44; // as many as fit into 64 KiB
constexpr int maxCallsAtOnce = 4;
constexpr oslib::Clock::duration longestSpread = std::chrono::milliseconds(50); // a stop waits for it

} // namespace

void Stream::Begin()
{
    capturing = true;
    nextMessage = {};
    Beat();
}

void Stream::Beat()
{
    if (!on || !describe || oslib::Clock::now() < nextMessage) return;
    nextMessage = oslib::Clock::now() + betweenMessages;
    SendMessage();
}

void Stream::End()
{
    capturing = false;
    if (socket) SendMessage();
    socket = {};
}

void Stream::SendMessage()
{
    const VxDeviceInfo information = describe();
    DeviceMessage message;
    std::memcpy(message.information, &information, sizeof message.information);
    if (!socket) socket = oslib::UdpSocket::SendOnLoopback(information.ip.address);
    socket.Send(oslib::loopback | ~oslib::loopbackMask, messagePort, BytesOf(message));
}

void Stream::Send(std::span<const uint8_t> image, const FrameInformation &frame,
                  oslib::Clock::duration frameTime, bool damaged)
{
    const uint32_t to = group;
    if (!on || !socket || !oslib::IsGroup(to)) return;
    const auto last = static_cast<uint32_t>((image.size() + dataBytes - 1) / dataBytes);
    // One burst overruns most receivers. So does a sender that was kept waiting and makes up for all of it.
    const auto pause = std::min(frameTime / 2, longestSpread) / (last / packetsPerCall + 1);
    auto next = oslib::Clock::now();
    const auto add = [this](auto bytes) { packets.insert(packets.end(), bytes.begin(), bytes.end()); };

    block++;
    socket.Send(to, streamPort, BytesOf(Border{PacketHeader::Of(PacketHeader::leader, 0, block), frame}));
    for (uint32_t number = 1; number <= last; number++) {
        if (!damaged || number != last / 2 + 1) {
            const auto rest = image.subspan((number - 1) * dataBytes);
            add(BytesOf(PacketHeader::Of(PacketHeader::data, number, block)));
            add(std::as_bytes(rest.first(std::min(rest.size(), dataBytes))));
        }
        if (number % packetsPerCall && number != last) continue;
        next = std::max(next, oslib::Clock::now() - maxCallsAtOnce * pause) + pause;
        std::this_thread::sleep_until(next);
        socket.Send(to, streamPort, packets, packetBytes);
        packets.clear();
    }
    socket.Send(to, streamPort,
                BytesOf(Border{PacketHeader::Of(PacketHeader::trailer, last + 1, block), frame}));
}

} // namespace simulation
