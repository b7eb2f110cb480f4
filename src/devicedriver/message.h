// A record with further records or bytes behind it, in the one buffer that a request wants.
#pragma once
#include <algorithm>
#include <cstddef>
#include <cstring>
#include <span>
#include <vector>

namespace devicedriver {

template <class Header> class Message {
    static_assert(alignof(Header) == 1);

public:
    Message(const Header &header, size_t dataBytes) : bytes(sizeof header + dataBytes)
    {
        std::memcpy(bytes.data(), &header, sizeof header);
    }
    Message(const Header &header, std::span<const std::byte> data) : Message(header, data.size())
    {
        std::ranges::copy(data, Data().begin());
    }
    std::span<std::byte> All() { return bytes; }
    Header &Head() { return *reinterpret_cast<Header *>(bytes.data()); }
    std::span<std::byte> Data() { return All().subspan(sizeof(Header)); }

private:
    std::vector<std::byte> bytes;
};

} // namespace devicedriver
