#include "devicedriver/emulateddriver.h"
#include <algorithm>

namespace devicedriver {

Status Answer(IDriver &driver, std::span<const RequestRow> table, uint32_t code, std::span<std::byte> buffer)
{
    const auto row = std::ranges::find(table, static_cast<Request>(code), &RequestRow::request);
    if (row == table.end()) return status::notSupported;
    if (buffer.size() < row->least || buffer.size() > row->most) return status::invalidParameter;
    return row->answer(driver, buffer);
}

std::shared_ptr<oslib::CEvent> EmulatedDriver::CreateRemoteEvent(RemoteEvent kind)
{
    switch (kind) {
    case RemoteEvent::BufferCompleted:
        return queue.completed;
    case RemoteEvent::Reclaimed:
        return queue.reclaimed;
    case RemoteEvent::StatusPending:
        return queue.messages;
    default:
        return nullptr;
    }
}

} // namespace devicedriver
