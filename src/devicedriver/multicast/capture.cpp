#include "devicedriver/multicast/capture.h"
#include "core/errors.h"
#include "oslib/time.h"

using namespace devicedriver;

namespace multicast {

Status Capture::Begin(bool resumed)
{
    geometry = wanted.geometry;
    if (!resumed) frames = 0;
    socket.Listen(key.group, streamPort, key.address);
    return socket ? status::success : status::unsuccessful;
}

Capture::Ending Capture::Run()
{
    Receive();
    return IsAnswered() ? Ending::Complete : Ending::Unreported;
}

void Capture::Receive()
{
    oslib::Inbox inbox;
    Assembler assembler(*this, key.mode,
                        {geometry.width, geometry.height, geometry.pitch, geometry.pixelTypeBit});
    while (!stopping) {
        const auto packets = socket.Receive(inbox, true);
        if (packets.empty()) { // none for a second
            std::lock_guard lock(closing);
            socket.Listen(key.group, streamPort, key.address);
        }
        for (const oslib::Datagram &packet : packets) {
            assembler.Take(packet.bytes);
            if (IsAnswered()) return;
        }
    }
}

void Capture::Wake() noexcept
{
    std::lock_guard lock(closing);
    socket.Wake();
}

void Capture::End() noexcept
{
    if (slot) queue.Return(*std::exchange(slot, nullptr));
    std::lock_guard lock(closing);
    socket = {};
}

// ---- Frames

std::span<uint8_t> Capture::Room()
{
    if (!slot) slot = queue.Take(false);
    return slot ? slot->image : std::span<uint8_t>();
}

// Of the camera's status word only the error and its class count: other bits would name a slot.
void Capture::Deliver(const FrameInformation &frame, Time arrived)
{
    constexpr uint32_t errorClass = 0xFF;
    const uint32_t status = frame.status & (framestatus::error | errorClass);
    if (status == framestatus::lostInTransit) return OnLost();
    frames++;
    if (status & framestatus::error) return FinishWithoutSlot(status);
    Describe(frame, arrived, *slot->information);
    Finish(*std::exchange(slot, nullptr), 0);
}

void Capture::OnLost()
{
    frames++;
    queue.Lose(asked.single ? 0 : asked.number); // a single frame is still to come
}

void Capture::OnOtherFormat()
{
    frames++;
    if (!IsAnswered()) FinishWithoutSlot(framestatus::otherFormat);
}

void Capture::Describe(const FrameInformation &frame, Time arrived, ImageInformation &information)
{
    information = {};
    information.SetSecondHalf(frame);
    information.size = sizeof information;
    // The system time of a frame is that of its arrival, whatever the camera's clock does.
    information.systemTimeAtZero = oslib::FileTime(arrived) - frame.counter;
    information.timestamp = frame.counter;
    information.timestampFrequency = FrameInformation::ticksPerSecond;
    information.frameNumber = frames - 1;
    information.status = 0;
    information.request = asked.number;
    information.pixelType = geometry.pixelType;
    information.reserved4 = 0;
    information.missedFrames = 0;
    const FrameQueue::Use use = queue.GetUse();
    information.buffers = use.slots;
    information.buffersUsed = use.taken;
}

} // namespace multicast
