#include "devicedriver/emulateddriver.h"
#include <algorithm>

namespace devicedriver {

Status Answer(IDriver &driver, std::span<const RequestRow> table, uint32_t code, std::span<std::byte> buffer)
{
    const auto row = std::ranges::find(table, static_cast<Request>(code), &RequestRow::request);
    if (row == table.end()) return status::notSupported;
    if (buffer.size() < row->min || buffer.size() > row->max) return status::invalidParameter;
    return row->answer(driver, buffer);
}

Status EmulatedDriver::Announce(SlotListHeader &header, std::span<SlotEntry> entries)
{
    return header.count <= entries.size() ? queue.Announce(entries.first(header.count))
                                          : status::invalidParameter;
}

Status EmulatedDriver::Withdraw(SlotListHeader &header, std::span<SlotEntry>)
{
    return queue.Withdraw(header.count);
}

Status EmulatedDriver::Exchange(ExchangeHeader &header, std::span<CompletionRecord> records)
{
    return queue.Exchange(header, records);
}

bool EmulatedDriver::OutlastsCamera(Request request)
{
    if (request != Request::ExchangeFrames) return request == Request::WithdrawSlots;
    if (!queue.HasFinished()) return false;
    queue.completed->Set(); // for an exchange after the last frame, which learns that the camera has gone
    return true;
}

Status EmulatedDriver::ReadMessages(StatusHeader &header, std::span<StatusEntry> entries)
{
    return queue.ReadStatus(header, entries);
}

Status EmulatedDriver::DescribeMemory(MemoryDescriptionHeader &header, std::span<std::byte> room)
{
    const MemoryDescription description{{}, SizeOfArea(header.area)};
    header.length = sizeof description;
    if (room.size() >= sizeof description) std::memcpy(room.data(), &description, sizeof description);
    return description.size ? status::success : status::notSupported;
}

Status EmulatedDriver::MemorySize(MemoryHeader &place)
{
    place.size = SizeOfArea(place.area);
    return place.size ? status::success : status::notSupported;
}

Status EmulatedDriver::TriggerWait(Word &milliseconds)
{
    if (milliseconds.value)
        triggerWait = milliseconds.value;
    else
        milliseconds.value = triggerWait;
    return status::success;
}

std::shared_ptr<oslib::CEvent> EmulatedDriver::CreateRemoteEvent(RemoteEvent kind)
{
    switch (kind) {
    case RemoteEvent::BufferCompleted:
        return queue.completed;
    case RemoteEvent::Reclaimed:
        return queue.reclaimed;
    case RemoteEvent::StatusPending:
        return queue.statusPending;
    default:
        return nullptr;
    }
}

} // namespace devicedriver
