// What all drivers that live in this process share: a table of the requests that they answer, the events, and
// the frame queue.
#pragma once
#include "devicedriver/framequeue.h"
#include "devicedriver/memoryrecords.h"
#include "devicedriver/requests.h"
#include <atomic>

namespace devicedriver {

// One request of a driver: the sizes that its buffer may have, and what answers it.
struct RequestRow {
    Request request;
    size_t min, max;
    Status (*answer)(IDriver &, std::span<std::byte>);
};

// Hands the buffer to a driver's method as the records that the method takes: one record that fits exactly,
// or a header and whatever records follow. All are packed, so that they may lie anywhere.
template <auto method> struct Handler;

template <class Driver, class Record, Status (Driver::*method)(Record &)> struct Handler<method> {
    static_assert(alignof(Record) == 1);
    static constexpr size_t min = sizeof(Record), max = sizeof(Record);
    static Status Run(IDriver &driver, std::span<std::byte> buffer)
    {
        return (static_cast<Driver &>(driver).*method)(*reinterpret_cast<Record *>(buffer.data()));
    }
};

template <class Driver, class Header, class Item, Status (Driver::*method)(Header &, std::span<Item>)>
struct Handler<method> {
    static_assert(alignof(Header) == 1 && alignof(Item) == 1);
    static constexpr size_t min = sizeof(Header), max = SIZE_MAX;
    static Status Run(IDriver &driver, std::span<std::byte> buffer)
    {
        const auto rest = buffer.subspan(sizeof(Header));
        const std::span items(reinterpret_cast<Item *>(rest.data()), rest.size() / sizeof(Item));
        return (static_cast<Driver &>(driver).*method)(*reinterpret_cast<Header *>(buffer.data()), items);
    }
};

template <auto method> constexpr RequestRow Row(Request request)
{
    return {request, Handler<method>::min, Handler<method>::max, &Handler<method>::Run};
}

// A request that changes nothing in a driver of this process, and always succeeds.
constexpr RequestRow Accepted(Request request, size_t min = 0, size_t max = SIZE_MAX)
{
    return {request, min, max, [](IDriver &, std::span<std::byte>) { return status::success; }};
}
template <class Record> constexpr RequestRow Accepted(Request request)
{
    return Accepted(request, sizeof(Record), sizeof(Record));
}

Status Answer(IDriver &driver, std::span<const RequestRow> table, uint32_t code, std::span<std::byte> buffer);

class EmulatedDriver : public IDriver {
public:
    bool IsOpen() const override { return open; }
    std::shared_ptr<oslib::CEvent> CreateRemoteEvent(RemoteEvent kind) override;

protected:
    Status Announce(SlotListHeader &header, std::span<SlotEntry> entries);
    Status Withdraw(SlotListHeader &header, std::span<SlotEntry> entries);
    Status Exchange(ExchangeHeader &header, std::span<CompletionRecord> records);
    Status ReadMessages(StatusHeader &header, std::span<StatusEntry> entries);
    Status TriggerWait(Word &milliseconds);
    Status DescribeMemory(MemoryDescriptionHeader &header, std::span<std::byte> room);
    Status MemorySize(MemoryHeader &place);
    // Whether a request is answered though the camera has gone: the library takes its slots back, and fetches
    // the frames that had come.
    bool OutlastsCamera(Request request);
    virtual uint32_t SizeOfArea(uint32_t) { return 0; } // of the camera's memory; 0: there is none

    std::atomic<bool> open = false;
    FrameQueue queue;

private:
    std::atomic<uint32_t> triggerWait = 60'000; // ms
};

} // namespace devicedriver
