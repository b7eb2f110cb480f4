#include "devicedriver/framequeue.h"
#include <algorithm>

namespace devicedriver {
namespace {

constexpr uint64_t pageSize = 4096;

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

Status FrameQueue::Announce(std::span<SlotEntry> entries)
{
    for (uint32_t i = 0; i < entries.size(); i++)
        if (!IsSound(entries[i], i)) return status::invalidParameter;
    if (entries.empty()) return status::invalidParameter;

    std::lock_guard lock(mutex);
    if (!slots.empty()) return status::unsuccessful;
    slots.resize(entries.size());
    for (SlotEntry &entry : entries) {
        Slot &slot = slots[entry.index];
        slot.index = entry.index;
        slot.image = {reinterpret_cast<uint8_t *>(entry.image), entry.informationOffset};
        slot.information = reinterpret_cast<ImageInformation *>(entry.information);
        free.Add(slot, Slot::Owner::Free);
        entry.locked = 1;
    }
    changed.notify_all();
    return status::success;
}

Status FrameQueue::Withdraw(size_t count)
{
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
    notices.clear();
}

bool FrameQueue::GiveBack(const CompletionRecord &record)
{
    const uint32_t index = record.status & framestatus::slotMask;
    if (record.status & framestatus::withoutSlot || index >= slots.size()) return false;
    Slot &slot = slots[index];
    if (slot.owner != Slot::Owner::Library) return false;
    free.Add(slot, Slot::Owner::Free);
    return true;
}

Status FrameQueue::Exchange(ExchangeHeader &header, std::span<CompletionRecord> records)
{
    if (header.capacity > records.size() || header.count > records.size()) return status::invalidParameter;
    const auto returned = records.first(header.count);
    header.count = 0;

    std::lock_guard lock(mutex);
    changed.notify_all(); // slots become free below
    if (!std::ranges::all_of(returned, [this](const auto &record) { return GiveBack(record); }))
        return status::invalidParameter;
    while (header.count < header.capacity && finished.first) {
        Slot &slot = *finished.Take(Slot::Owner::Library);
        const bool failed = slot.status & framestatus::withoutSlot;
        records[header.count++] = {failed ? slot.status : slot.status | slot.index, slot.request, {}};
        if (failed) free.Add(slot, Slot::Owner::Free);
    }
    for (; header.count < header.capacity && !notices.empty(); notices.pop_front())
        records[header.count++] = notices.front();
    if (finished.first || !notices.empty()) completed->Set();
    return status::success;
}

Status FrameQueue::ReadStatus(StatusHeader &header, std::span<StatusEntry> entries)
{
    if (header.capacity > entries.size()) return status::invalidParameter;
    std::lock_guard lock(mutex);
    header.filled = std::min(header.capacity, static_cast<uint32_t>(pending.size()));
    const auto unread = pending.begin() + header.filled;
    std::copy(pending.begin(), unread, entries.begin());
    pending.erase(pending.begin(), unread);
    header.room = header.capacity - header.filled;
    if (!pending.empty()) statusPending->Set();
    return status::success;
}

bool FrameQueue::HasFinished()
{
    std::lock_guard lock(mutex);
    return finished.first || !notices.empty();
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

void FrameQueue::Return(Slot &slot)
{
    {
        std::lock_guard lock(mutex);
        free.Add(slot, Slot::Owner::Free);
    }
    changed.notify_all();
}

bool FrameQueue::Fail(uint32_t status, uint32_t request)
{
    {
        std::lock_guard lock(mutex);
        if (notices.size() >= slots.size() && !(status & framestatus::requestComplete)) return false;
        notices.push_back({status, request, {}});
    }
    completed->Set();
    return true;
}

void FrameQueue::Notify(const CompletionRecord &notice)
{
    {
        std::unique_lock lock(mutex);
        changed.wait(lock, [this] { return notices.size() < slots.size() || interrupted; });
        notices.push_back(notice);
    }
    completed->Set();
}

void FrameQueue::Lose(uint32_t request)
{
    {
        std::lock_guard lock(mutex);
        CompletionRecord *last = notices.empty() ? nullptr : &notices.back();
        if (last && last->request == request && last->Lost() && last->Lost() < framestatus::mostLost)
            last->status += framestatus::anotherLost;
        else
            notices.push_back({framestatus::oneLost, request, {}});
    }
    completed->Set();
}

FrameQueue::Use FrameQueue::GetUse()
{
    std::lock_guard lock(mutex);
    const auto count = static_cast<uint32_t>(slots.size());
    return {count, count - static_cast<uint32_t>(std::ranges::count(slots, Slot::Owner::Free, &Slot::owner))};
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
        pending.push_back({{}, name.kind, name.code, {value1, value2, value3}, {}});
    }
    statusPending->Set();
}

void FrameQueue::Clear()
{
    std::unique_lock lock(mutex);
    WithdrawAll(lock);
    pending.clear();
}

} // namespace devicedriver
