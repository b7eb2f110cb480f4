#include "oslib/udp.h"
#include "oslib/eventfd.h"
#include <algorithm>
#include <arpa/inet.h>
#include <cstring>
#include <ifaddrs.h>
#include <linux/filter.h>
#include <net/if_arp.h>
#include <netinet/udp.h>
#include <netpacket/packet.h>
#include <poll.h>
#include <unistd.h>

namespace oslib {
namespace {

constexpr int on = 1, off = 0;

sockaddr_in PlaceOf(uint32_t address, uint16_t port) { return {AF_INET, htons(port), {address}, {}}; }

template <class Place> Place As(const sockaddr *place)
{
    Place copy;
    std::memcpy(&copy, place, sizeof copy);
    return copy;
}

// The link of the adapter with this name. A further address of the adapter "eth0" goes by the name "eth0:1".
std::optional<sockaddr_ll> LinkOf(const ifaddrs *all, std::string_view name)
{
    for (; all; all = all->ifa_next)
        if (all->ifa_addr && all->ifa_addr->sa_family == AF_PACKET &&
            name.substr(0, name.find(':')) == all->ifa_name)
            return As<sockaddr_ll>(all->ifa_addr);
    return {};
}

// The kernel joins packets of one size into a message, and notes that size. 0: the message is one packet.
size_t PacketSizeOf(const msghdr &message)
{
    const cmsghdr *note = CMSG_FIRSTHDR(&message);
    int size = 0;
    if (note && note->cmsg_level == SOL_UDP && note->cmsg_type == UDP_GRO)
        std::memcpy(&size, CMSG_DATA(note), sizeof size);
    return static_cast<size_t>(size);
}

// Enlarges the socket's buffer, so that no packet is lost while its thread is kept from running. Only packets
// that wait there take memory.
void MakeRoom(int socket)
{
    constexpr int room = 8 << 20;
    if (::setsockopt(socket, SOL_SOCKET, SO_RCVBUFFORCE, &room, sizeof room) != 0)
        ::setsockopt(socket, SOL_SOCKET, SO_RCVBUF, &room, sizeof room);
}

} // namespace

// ---- Addresses and adapters

uint32_t ParseAddress(const std::string &text) { return ::inet_addr(text.c_str()); }

std::string AddressText(uint32_t address)
{
    char text[INET_ADDRSTRLEN];
    return ::inet_ntop(AF_INET, &address, text, sizeof text);
}

std::vector<Adapter> AdaptersOf(uint32_t address)
{
    ifaddrs *all;
    if (::getifaddrs(&all) != 0) return {};
    const std::unique_ptr<ifaddrs, void (*)(ifaddrs *)> owner(all, ::freeifaddrs);
    std::vector<Adapter> adapters;
    for (const ifaddrs *entry = all; entry; entry = entry->ifa_next) {
        if (!entry->ifa_addr || !entry->ifa_netmask || entry->ifa_addr->sa_family != AF_INET) continue;
        const uint32_t own = As<sockaddr_in>(entry->ifa_addr).sin_addr.s_addr,
                       mask = As<sockaddr_in>(entry->ifa_netmask).sin_addr.s_addr;
        if (!mask || (own ^ address) & mask) continue;
        const auto link = LinkOf(all, entry->ifa_name);
        if (!link || (link->sll_hatype != ARPHRD_ETHER && link->sll_hatype != ARPHRD_LOOPBACK)) continue;
        adapters.push_back({static_cast<uint32_t>(link->sll_ifindex), own, mask, {}});
        std::copy_n(link->sll_addr, sizeof(Adapter::mac), adapters.back().mac.begin());
    }
    return adapters;
}

// ---- Setting sockets up

UdpSocket UdpSocket::Make()
{
    UdpSocket socket;
    socket.descriptor = ::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    socket.Set(SOL_SOCKET, SO_RCVTIMEO, timeval{1, 0});
    return socket;
}

UdpSocket::~UdpSocket()
{
    if (descriptor >= 0) ::close(descriptor);
}

template <class Value> bool UdpSocket::Set(int level, int option, const Value &value) const
{
    return ::setsockopt(descriptor, level, option, &value, sizeof value) == 0;
}

// Lets other processes bind the same address and port, too. The socket gets only packets to groups that it
// has joined itself, not to those of other sockets.
bool UdpSocket::Bind(uint32_t address, uint16_t port) const
{
    const sockaddr_in place = PlaceOf(address, port);
    return Set(SOL_SOCKET, SO_REUSEADDR, on) && Set(IPPROTO_IP, IP_MULTICAST_ALL, off) &&
           ::bind(descriptor, reinterpret_cast<const sockaddr *>(&place), sizeof place) == 0;
}

bool UdpSocket::Filter(FirstByteFilter only) const
{
    sock_filter program[] = {
        BPF_STMT(BPF_LD | BPF_B | BPF_ABS, sizeof(udphdr)),
        BPF_STMT(BPF_ALU | BPF_AND | BPF_K, only.mask),
        BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, only.value, 0, 1),
        BPF_STMT(BPF_RET | BPF_K, UINT32_MAX), // all of the packet
        BPF_STMT(BPF_RET | BPF_K, 0),
    };
    return Set(SOL_SOCKET, SO_ATTACH_FILTER, sock_fprog{std::size(program), program});
}

// Returns whether there was an adapter on which the socket hadn't joined yet.
bool UdpSocket::JoinSender(uint32_t group, uint32_t sender) const
{
    const sockaddr_in groupPlace = PlaceOf(group, 0), senderPlace = PlaceOf(sender, 0);
    group_source_req request{};
    std::memcpy(&request.gsr_group, &groupPlace, sizeof groupPlace);
    std::memcpy(&request.gsr_source, &senderPlace, sizeof senderPlace);
    bool joined = false;
    for (const Adapter &adapter : AdaptersOf(sender)) {
        request.gsr_interface = adapter.index;
        joined |= Set(IPPROTO_IP, MCAST_JOIN_SOURCE_GROUP, request);
    }
    return joined;
}

// When there is another adapter a new socket takes over, for each can join only a few times.
void UdpSocket::Listen(uint32_t group, uint16_t port, uint32_t sender, std::optional<FirstByteFilter> only)
{
    if (descriptor >= 0 && !JoinSender(group, sender)) return;
    UdpSocket socket = Make();
    if (only) {
        if (!socket.Filter(*only)) return;
    } else {
        MakeRoom(socket.descriptor);
        socket.Set(SOL_UDP, UDP_GRO, on); // never with a filter, which would see several packets as one
    }
    if (socket.JoinSender(group, sender) && socket.Bind(group, port)) *this = std::move(socket);
}

// A socket that is bound to an adapter's address gets no broadcasts.
UdpSocket UdpSocket::ListenToBroadcasts(uint16_t port)
{
    UdpSocket socket = Make();
    MakeRoom(socket.descriptor);
    return socket.Bind(INADDR_ANY, port) ? std::move(socket) : UdpSocket();
}

UdpSocket UdpSocket::Join(uint32_t group, uint32_t adapter)
{
    UdpSocket socket = Make();
    const ip_mreq request{{group}, {adapter}};
    return socket.Set(IPPROTO_IP, IP_ADD_MEMBERSHIP, request) ? std::move(socket) : UdpSocket();
}

UdpSocket UdpSocket::SendOnLoopback(uint32_t from)
{
    if ((from ^ loopback) & loopbackMask) return {};
    UdpSocket socket = Make();
    const bool ready = socket.Set(IPPROTO_IP, IP_MULTICAST_IF, in_addr{loopback}) &&
                       socket.Set(IPPROTO_IP, IP_MULTICAST_TTL, 0) &&
                       socket.Set(SOL_SOCKET, SO_BROADCAST, on) && socket.Bind(from, 0);
    return ready ? std::move(socket) : UdpSocket();
}

// ---- Packets

// This is large, but the system gives memory only to the pages that packets reach.
struct Inbox::Memory {
    static constexpr size_t messages = 64;
    mmsghdr headers[messages];
    struct {
        iovec room;
        sockaddr_in sender;
        alignas(cmsghdr) char note[CMSG_SPACE(sizeof(int))];
    } envelopes[messages];
    uint8_t bytes[messages][64 << 10];

    void Prepare(size_t place)
    {
        auto &[room, sender, note] = envelopes[place] = {};
        room = {bytes[place], sizeof bytes[place]};
        headers[place] = {{&sender, sizeof sender, &room, 1, note, sizeof note, 0}, 0};
    }
};

Inbox::Inbox() : memory(std::make_unique_for_overwrite<Memory>())
{
    for (size_t place = 0; place < Memory::messages; place++) memory->Prepare(place);
}

Inbox::~Inbox() = default;

std::span<const Datagram> UdpSocket::Receive(Inbox &inbox, bool wait) const
{
    Inbox::Memory &memory = *inbox.memory;
    inbox.datagrams.clear();
    const int count = ::recvmmsg(descriptor, memory.headers, memory.messages,
                                 wait ? MSG_WAITFORONE : MSG_DONTWAIT, nullptr);
    for (size_t place = 0; std::cmp_less(place, count); place++) {
        const auto &[message, length] = memory.headers[place];
        const size_t packetSize = PacketSizeOf(message);
        std::span<const uint8_t> rest(memory.bytes[place], message.msg_flags & MSG_TRUNC ? 0 : length);
        while (!rest.empty()) {
            const size_t size = packetSize ? std::min(packetSize, rest.size()) : rest.size();
            inbox.datagrams.push_back({rest.first(size), memory.envelopes[place].sender.sin_addr.s_addr});
            rest = rest.subspan(size);
        }
        memory.Prepare(place);
    }
    return inbox.datagrams;
}

// shutdown answers with an error, as the socket isn't connected, but it does end the waits.
void UdpSocket::Wake() const { ::shutdown(descriptor, SHUT_RD); }

std::vector<size_t> UdpSocket::WaitForAny(std::span<const UdpSocket> sockets, const EventDescriptor &event,
                                          int milliseconds)
{
    std::vector<pollfd> all;
    for (const UdpSocket &socket : sockets) all.push_back({socket.descriptor, POLLIN, 0});
    all.push_back({event.descriptor, POLLIN, 0});
    ::poll(all.data(), all.size(), milliseconds);
    if (all.back().revents) event.Wait(-1, 0);
    std::vector<size_t> ready;
    for (size_t place = 0; place < sockets.size(); place++)
        if (all[place].revents) ready.push_back(place);
    return ready;
}

void UdpSocket::Send(uint32_t to, uint16_t port, std::span<const std::byte> bytes, size_t packetSize) const
{
    const sockaddr_in place = PlaceOf(to, port);
    Set(SOL_UDP, UDP_SEGMENT, static_cast<int>(packetSize));
    ::sendto(descriptor, bytes.data(), bytes.size(), 0, reinterpret_cast<const sockaddr *>(&place),
             sizeof place);
}

} // namespace oslib
