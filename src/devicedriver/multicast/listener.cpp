#include "devicedriver/multicast/listener.h"
#include "core/errors.h"
#include "oslib/thread.h"

using oslib::UdpSocket;

namespace multicast {
namespace {

constexpr std::chrono::milliseconds betweenTries(1000);
constexpr UdpSocket::FirstByteFilter leadersOnly{0xFF, PacketHeader::leader};

} // namespace

Listener::Listener(std::function<Cameras()> list, oslib::CEvent &changed)
    : list(std::move(list)), changed(changed)
{
    sockets.push_back(UdpSocket::ListenToBroadcasts(messagePort));
    Require(bool(sockets[0]), error::unspecified);
    thread = oslib::StartThread([this] {
        while (!stopping) Attempt([this] { Step(); });
    });
}

Listener::~Listener()
{
    stopping = true;
    wake.Set();
    thread.join();
}

void Listener::Update()
{
    outdated = true;
    wake.Set();
}

void Listener::Step()
{
    if (outdated.exchange(false) || oslib::Clock::now() >= nextTry) UpdateCameras();
    const auto ready = UdpSocket::WaitForAny(sockets, wake, static_cast<int>(betweenTries.count()));
    if (outdated) cameras = list(); // a message may come from a camera that was just added
    for (const size_t place : ready) Hear(place);
}

// Each camera has a socket of its own, for a socket can join only a few groups.
void Listener::UpdateCameras()
{
    cameras = list();
    const bool retry = oslib::Clock::now() >= nextTry;
    if (retry) nextTry = oslib::Clock::now() + betweenTries;

    std::map<std::shared_ptr<Camera>, UdpSocket> before;
    for (; owners.size() > 1; owners.pop_back(), sockets.pop_back())
        before[owners.back()] = std::move(sockets.back());
    sockets.reserve(cameras.size() + 1);
    owners.reserve(cameras.size() + 1);
    for (const auto &[address, camera] : cameras) {
        if (!camera->WantsLeaders()) continue;
        const auto [kept, isNew] = before.try_emplace(camera);
        if (isNew || retry) kept->second.Listen(camera->key.group, streamPort, address, leadersOnly);
        sockets.push_back(std::move(kept->second));
        owners.push_back(camera);
    }
}

void Listener::Hear(size_t place)
{
    bool news = false;
    for (const auto &[packet, sender] : sockets[place].Receive(inbox, false)) {
        if (owners[place])
            news |= owners[place]->TakeLeader(packet);
        else if (const auto camera = cameras.find(sender); camera != cameras.end())
            news |= camera->second->TakeMessage(packet);
    }
    if (!news) return;
    outdated = true;
    changed.Set();
}

} // namespace multicast
