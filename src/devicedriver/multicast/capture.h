// The frames of a camera that is watched. One thread receives the packets and puts them straight into slots;
// the kernel's buffer is the only queue. There are no time-outs: the host may trigger once an hour.
#pragma once
#include "devicedriver/emulatedcapture.h"
#include "devicedriver/multicast/assembler.h"
#include "oslib/udp.h"

namespace multicast {

using devicedriver::Status;

class Capture final : public devicedriver::EmulatedCapture, private FrameSink {
public:
    Capture(const VxMulticastCamera &key, devicedriver::FrameQueue &queue) : EmulatedCapture(queue), key(key)
    {
    }
    ~Capture() override { Stop(); }

private:
    Status Apply(const devicedriver::CaptureConfiguration &, devicedriver::Request) override
    {
        return devicedriver::status::success;
    }
    Status Begin(bool resumed) override;
    Ending Run() override;
    void Wake() noexcept override;
    void End() noexcept override;

    std::span<uint8_t> Room() override;
    void Deliver(const FrameInformation &frame, Time arrived) override;
    void OnLost() override;
    void OnOtherFormat() override;
    void Receive();
    void Describe(const FrameInformation &frame, Time arrived, devicedriver::ImageInformation &information);
    bool IsAnswered() const { return asked.single && !first; }

    const VxMulticastCamera key;
    std::mutex closing; // so that the socket isn't closed while Wake uses it
    oslib::UdpSocket socket;

    // While the thread runs, only it uses these.
    devicedriver::ImageGeometry geometry;
    devicedriver::FrameQueue::Slot *slot = nullptr;
    uint64_t frames = 0;
};

} // namespace multicast
