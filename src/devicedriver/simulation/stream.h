// What a simulated network camera sends to its group while it captures: real packets, on the loopback
// interface. At other times it is silent, for another process may simulate the same camera.
#pragma once
#include "devicedriver/capturerecords.h"
#include "oslib/time.h"
#include "oslib/udp.h"
#include <atomic>
#include <functional>

namespace simulation {

class Stream {
public:
    static constexpr std::chrono::seconds betweenMessages{1};

    std::function<VxDeviceInfo()> describe; // the camera, as the network knows it; null: it is on none
    std::atomic<uint32_t> group = 0;
    std::atomic<bool> on = false, capturing = false;

    // From one thread at a time.
    void Begin();
    void Beat(); // sends the message, if it is due
    // Spread over half the frame's time. A damaged frame lacks a packet.
    void Send(std::span<const uint8_t> image, const devicedriver::FrameInformation &frame,
              oslib::Clock::duration frameTime, bool damaged = false);
    void End();

private:
    void SendMessage();

    oslib::UdpSocket socket;
    oslib::Clock::time_point nextMessage;
    uint8_t block = 0;
    std::vector<std::byte> packets;
};

} // namespace simulation
