// UDP over IPv4: the computer's adapters, and sockets for which the kernel sorts out the packets that they
// want. Addresses are in network order.
#pragma once
#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <utility>
#include <vector>

namespace oslib {

constexpr uint32_t Address(uint32_t a, uint32_t b, uint32_t c, uint32_t d)
{
    return a | b << 8 | c << 16 | d << 24;
}
inline constexpr uint32_t noAddress = UINT32_MAX, loopback = Address(127, 0, 0, 1),
                          loopbackMask = Address(255, 0, 0, 0);
constexpr bool IsGroup(uint32_t address) { return (address & 0xF0) == 224; }
uint32_t ParseAddress(const std::string &text); // noAddress if it is none
std::string AddressText(uint32_t address);

struct Adapter {
    uint32_t index, address, mask;
    std::array<uint8_t, 6> mac;
};
// The Ethernet adapters whose subnet holds the address, and the loopback interface if its subnet does.
std::vector<Adapter> AdaptersOf(uint32_t address);

struct Datagram {
    std::span<const uint8_t> bytes;
    uint32_t sender;
};

// Memory for all packets that one call of Receive can bring.
class Inbox {
public:
    Inbox();
    ~Inbox();

private:
    friend class UdpSocket;
    struct Memory;
    const std::unique_ptr<Memory> memory;
    std::vector<Datagram> datagrams;
};

class EventDescriptor;

// A socket that closes itself. It is false when it could not be set up.
class UdpSocket {
public:
    struct FirstByteFilter {
        uint8_t mask, value;
    };
    static UdpSocket ListenToBroadcasts(uint16_t port);
    // Receives nothing: it has the network bring the group's packets to the adapter, for other sockets.
    static UdpSocket Join(uint32_t group, uint32_t adapter);
    static UdpSocket SendOnLoopback(uint32_t from); // its packets never leave the computer

    UdpSocket() = default;
    UdpSocket(UdpSocket &&other) noexcept : descriptor(std::exchange(other.descriptor, -1)) {}
    UdpSocket &operator=(UdpSocket other) noexcept
    {
        std::swap(descriptor, other.descriptor);
        return *this;
    }
    ~UdpSocket();
    explicit operator bool() const { return descriptor >= 0; }

    // Receives what one sender sends to a group, on all adapters whose subnet holds the sender. With `only`,
    // packets that begin with another byte never leave the kernel. To be called again now and then: an
    // adapter that was unplugged comes back as another one.
    void Listen(uint32_t group, uint16_t port, uint32_t sender, std::optional<FirstByteFilter> only = {});
    // The packets that have come; their bytes stay until the inbox is used again. Waits a second at most.
    std::span<const Datagram> Receive(Inbox &inbox, bool wait) const;
    void Wake() const; // ends a Receive that waits, and all later ones
    // Waits until some of the sockets have packets, and returns their places; or until the event is set, and
    // resets it.
    static std::vector<size_t> WaitForAny(std::span<const UdpSocket> sockets, const EventDescriptor &event,
                                          int milliseconds);

    // With a packet size the bytes are several packets, of which the last may be shorter.
    void Send(uint32_t to, uint16_t port, std::span<const std::byte> bytes, size_t packetSize = 0) const;

private:
    static UdpSocket Make();
    template <class Value> bool Set(int level, int option, const Value &value) const;
    bool Bind(uint32_t address, uint16_t port) const;
    bool Filter(FirstByteFilter only) const;
    bool JoinSender(uint32_t group, uint32_t sender) const;

    int descriptor = -1;
};

} // namespace oslib
