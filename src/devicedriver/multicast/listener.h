// The one thread that hears the messages of all cameras, and the leaders of those that want it. Image data
// never reaches it.
#pragma once
#include "devicedriver/multicast/camera.h"
#include "oslib/event.h"
#include "oslib/eventfd.h"
#include "oslib/time.h"
#include "oslib/udp.h"
#include <atomic>
#include <functional>
#include <map>
#include <thread>

namespace multicast {

using Cameras = std::map<uint32_t, std::shared_ptr<Camera>>; // by address

class Listener {
public:
    // The thread asks for the cameras, and sets the event when it has news of one. Fails without the port.
    Listener(std::function<Cameras()> list, oslib::CEvent &changed);
    ~Listener();
    void Update(); // the cameras, or what they want, have changed

private:
    void Step();
    void UpdateCameras();
    void Hear(size_t place);

    const std::function<Cameras()> list;
    oslib::CEvent &changed;
    const oslib::EventDescriptor wake;
    std::atomic<bool> outdated = true, stopping = false;

    // Only the thread uses these. The first socket hears the messages, and belongs to no camera.
    Cameras cameras;
    std::vector<oslib::UdpSocket> sockets;
    std::vector<std::shared_ptr<Camera>> owners{nullptr};
    oslib::Clock::time_point nextTry; // to listen on adapters that have come
    oslib::Inbox inbox;

    std::thread thread;
};

} // namespace multicast
