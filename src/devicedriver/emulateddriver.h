// What all drivers that live in this process share: a table of the requests that they answer, the events, and
// the frame queue.
#pragma once
#include "devicedriver/framequeue.h"
#include <atomic>

namespace devicedriver {

// One request of a driver: the sizes that its buffer may have, and what answers it.
struct RequestRow {
    Request request;
    size_t least, most;
    Status (*answer)(IDriver &, std::span<std::byte>);
};

namespace detail {
template <class Driver, class Record> Record RecordOf(Status (Driver::*)(Record &));
template <class Driver> std::span<std::byte> RecordOf(Status (Driver::*)(std::span<std::byte>));
template <class Driver, class Argument> Driver DriverOf(Status (Driver::*)(Argument));
} // namespace detail

// A row whose method takes the request's record; its size must fit exactly. A method that takes the bytes
// themselves gets at least as many as the row says.
template <auto method> constexpr RequestRow Row(Request request, size_t least = 0)
{
    using Driver = decltype(detail::DriverOf(method));
    using Record = decltype(detail::RecordOf(method));
    if constexpr (std::is_same_v<Record, std::span<std::byte>>)
        return {request, least, SIZE_MAX, [](IDriver &driver, std::span<std::byte> buffer) {
                    return (static_cast<Driver &>(driver).*method)(buffer);
                }};
    else // every record is packed: it may lie anywhere
        return {request, sizeof(Record), sizeof(Record), [](IDriver &driver, std::span<std::byte> buffer) {
                    return (static_cast<Driver &>(driver).*
                            method)(*reinterpret_cast<Record *>(buffer.data()));
                }};
}

Status Answer(IDriver &driver, std::span<const RequestRow> table, uint32_t code, std::span<std::byte> buffer);

class EmulatedDriver : public IDriver {
public:
    bool IsOpen() const override { return open; }
    std::shared_ptr<oslib::CEvent> CreateRemoteEvent(RemoteEvent kind) override;

protected:
    std::atomic<bool> open = false;
    FrameQueue queue;
};

} // namespace devicedriver
