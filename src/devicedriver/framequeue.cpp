#include "devicedriver/framequeue.h"
#include <algorithm>
#include <cstring>
#include <utility>

namespace devicedriver {
namespace {

constexpr uint64_t pageSize = 4096;

// Records lie unaligned in the library's buffer.
template <class Record> Record Get(std::span<const std::byte> buffer, size_t offset = 0)
{
    Record record;
    std::memcpy(&record, buffer.data() + offset, sizeof record);
    return record;
}
template <class Record> void Put(std::span<std::byte> buffer, size_t offset, const Record &record)
{
    std::memcpy(buffer.data() + offset, &record, sizeof record);
}

bool IsSound(const SlotEntry &entry, uint32_t index)
{
    return entry.size == sizeof entry && entry.index == index && entry.image && entry.image % pageSize == 0 &&
           entry.information == entry.image + entry.informationOffset &&
           entry.informationOffset <= entry.capacity &&
           entry.capacity - entry.informationOffset >= sizeof(ImageInformation);
}

} // namespace

void FrameQueue::List::Add(Slot &slot, Slot::Owner owner)
{
    slot.owner = owner;
    slot.next = nullptr;
    (first ? last->next : first) = &slot;
    last = &slot;
}

FrameQueue::Slot *FrameQueue::List::Take(Slot::Owner owner)
{
    Slot *slot = first;
    if (!slot) return nullptr;
    first = slot->next;
    slot->owner = owner;
    return slot;
}

Status FrameQueue::Announce(std::span<std::byte> list)
{
    const uint32_t count = Get<SlotListHeader>(list).count;
    if (!count || (list.size() - sizeof(SlotListHeader)) / sizeof(SlotEntry) < count)
        return status::invalidParameter;
    std::lock_guard lock(mutex);
    if (!slots.empty()) return status::unsuccessful;
    const auto offset = [](uint32_t index) { return sizeof(SlotListHeader) + index * sizeof(SlotEntry); };
    for (uint32_t i = 0; i < count; i++)
        if (!IsSound(Get<SlotEntry>(list, offset(i)), i)) return status::invalidParameter;

    slots.resize(count);
    for (uint32_t i = 0; i < count; i++) {
        auto entry = Get<SlotEntry>(list, offset(i));
        Slot &slot = slots[i];
        slot.index = i;
        slot.image = {reinterpret_cast<uint8_t *>(entry.image), entry.informationOffset};
        slot.information = reinterpret_cast<ImageInformation *>(entry.information);
        free.Add(slot, Slot::Owner::Free);
        entry.locked = 1;
        Put(list, offset(i), entry);
    }
    changed.notify_all();
    return status::success;
}

Status FrameQueue::Withdraw(std::span<std::byte> list)
{
    const uint32_t count = Get<SlotListHeader>(list).count;
    std::unique_lock lock(mutex);
    if (!count || count > slots.size()) return status::unsuccessful;
    WithdrawAll(lock);
    return status::success;
}

void FrameQueue::WithdrawAll(std::unique_lock<std::mutex> &lock)
{
    free = {};
    changed.wait(lock, [this] {
        return std::ranges::none_of(slots,
                                    [](const Slot &slot) { return slot.owner == Slot::Owner::Source; });
    });
    free = finished = {};
    slots.clear();
}

bool FrameQueue::GiveBack(const CompletionRecord &record)
{
    const uint32_t index = record.status & framestatus::slotMask;
    if (record.status & framestatus::error || index >= slots.size()) return false;
    Slot &slot = slots[index];
    if (slot.owner != Slot::Owner::Library) return false;
    free.Add(slot, Slot::Owner::Free);
    return true;
}

Status FrameQueue::Exchange(std::span<std::byte> record)
{
    auto header = Get<ExchangeHeader>(record);
    const auto offset = [](uint32_t i) { return sizeof(ExchangeHeader) + i * sizeof(CompletionRecord); };
    const size_t room = (record.size() - sizeof header) / sizeof(CompletionRecord);
    if (header.capacity > room || header.count > room) return status::invalidParameter;

    std::lock_guard lock(mutex);
    const uint32_t returned = std::exchange(header.count, 0);
    bool sound = true;
    for (uint32_t i = 0; i < returned && sound; i++)
        sound = GiveBack(Get<CompletionRecord>(record, offset(i)));
    if (returned) changed.notify_all();
    while (sound && header.count < header.capacity && finished.first) {
        Slot &slot = *finished.Take(Slot::Owner::Library);
        CompletionRecord completion{slot.status, slot.request, {}};
        if (slot.status & (framestatus::error | framestatus::transferFailure))
            free.Add(slot, Slot::Owner::Free);
        else
            completion.status |= slot.index;
        Put(record, offset(header.count++), completion);
    }
    if (finished.first) completed->Set();
    Put(record, 0, header);
    return sound ? status::success : status::invalidParameter;
}

Status FrameQueue::ReadStatus(std::span<std::byte> record)
{
    auto header = Get<StatusHeader>(record);
    if (header.capacity > (record.size() - sizeof header) / sizeof(StatusEntry))
        return status::invalidParameter;
    std::lock_guard lock(mutex);
    header.filled = static_cast<uint32_t>(std::min<size_t>(header.capacity, entries.size()));
    header.room = header.capacity - header.filled;
    for (uint32_t i = 0; i < header.filled; i++) {
        Put(record, sizeof header + i * sizeof(StatusEntry), entries.front());
        entries.pop_front();
    }
    if (!entries.empty()) messages->Set();
    Put(record, 0, header);
    return status::success;
}

bool FrameQueue::Reclaim(std::chrono::milliseconds limit)
{
    reclaimed->Clear();
    Post(entry::reclaim);
    if (!reclaimed->WaitFor(limit)) return false;
    std::lock_guard lock(mutex);
    for (Slot &slot : slots)
        if (slot.owner == Slot::Owner::Library) free.Add(slot, Slot::Owner::Free);
    return true;
}

FrameQueue::Slot *FrameQueue::Take(bool wait)
{
    std::unique_lock lock(mutex);
    if (wait) changed.wait(lock, [this] { return free.first || interrupted; });
    return interrupted ? nullptr : free.Take(Slot::Owner::Source);
}

void FrameQueue::Finish(Slot &slot, uint32_t status, uint32_t request)
{
    {
        std::lock_guard lock(mutex);
        slot.status = status;
        slot.request = request;
        finished.Add(slot, Slot::Owner::Finished);
    }
    changed.notify_all(); // a withdrawal may be waiting for this slot
    completed->Set();
}

void FrameQueue::Interrupt(bool on)
{
    {
        std::lock_guard lock(mutex);
        interrupted = on;
    }
    changed.notify_all();
}

void FrameQueue::Post(entry::Name name, uint32_t value1, uint32_t value2, uint32_t value3)
{
    {
        std::lock_guard lock(mutex);
        entries.push_back({{}, name.kind, name.code, {value1, value2, value3}, {}});
    }
    messages->Set();
}

void FrameQueue::Clear()
{
    std::unique_lock lock(mutex);
    WithdrawAll(lock);
    entries.clear();
}

} // namespace devicedriver
