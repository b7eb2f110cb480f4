// The frames of a driver that lives in this process: the slots that the library lent it, and the status
// entries for the library. A frame source takes free slots, fills them and hands them in as finished.
#pragma once
#include "devicedriver/capturerecords.h"
#include "devicedriver/driver.h"
#include <condition_variable>
#include <deque>
#include <mutex>
#include <vector>

namespace devicedriver {

class FrameQueue {
public:
    FrameQueue() { pending.reserve(20); } // the library waits for what is posted, even when memory is short

    struct Slot {
        std::span<uint8_t> image; // room for the pixels and what the camera appends
        ImageInformation *information = nullptr;
        uint32_t content = 0; // the source's note of what it left here; 0: nothing yet

    private:
        friend class FrameQueue;
        enum class Owner : uint8_t { Free, Source, Finished, Library };
        Owner owner = Owner::Free;
        uint32_t index = 0, status = 0, request = 0; // of the completion record
        Slot *next = nullptr;
    };

    // The library's side: each answers the request of that name.
    Status Announce(std::span<SlotEntry> entries);
    Status Withdraw(size_t count); // afterwards nobody writes into a slot any more
    Status Exchange(ExchangeHeader &header, std::span<CompletionRecord> records);
    Status ReadStatus(StatusHeader &header, std::span<StatusEntry> entries);
    bool HasFinished(); // whether Exchange would bring anything

    // The source's side. Take waits for a free slot when asked to; null: there is none, or Interrupt was
    // called.
    Slot *Take(bool wait);
    // The status: bits of framestatus. A frame that failed leaves its slot free.
    void Finish(Slot &slot, uint32_t status, uint32_t request);
    void Return(Slot &slot); // unfilled
    // Reports a failure that has no slot, after the frames that are finished. It never waits: while the
    // library doesn't listen, only as many are kept as there are slots, and one that completes a request.
    // False: it wasn't kept.
    bool Fail(uint32_t status, uint32_t request);
    // Reports an image that stays in the camera. That takes no slot, but waits while the library has as many
    // notices to fetch as there are slots.
    void Notify(const CompletionRecord &notice);
    // Reports a frame that never came into a slot. Those that are lost one after the other share a record.
    // With request 0 it answers none: a single frame is still to come.
    void Lose(uint32_t request);
    struct Use {
        uint32_t slots, taken; // all, and those that aren't free
    };
    Use GetUse();
    void Interrupt(bool on); // wakes the source and keeps it from taking slots

    void Post(entry::Name name, uint32_t value1 = 0, uint32_t value2 = 0, uint32_t value3 = 0);
    void Clear();

    const std::shared_ptr<oslib::CEvent> completed = std::make_shared<oslib::CEvent>(),
                                         reclaimed = std::make_shared<oslib::CEvent>(),
                                         statusPending = std::make_shared<oslib::CEvent>();

private:
    struct List {
        Slot *first = nullptr, *last = nullptr;
        void Add(Slot &slot, Slot::Owner owner);
        Slot *Take(Slot::Owner owner);
    };
    bool GiveBack(const CompletionRecord &record);
    void WithdrawAll(std::unique_lock<std::mutex> &lock);

    std::mutex mutex;
    std::condition_variable changed;
    std::vector<Slot> slots;
    List free, finished;
    std::deque<CompletionRecord> notices;
    bool interrupted = false;
    std::vector<StatusEntry> pending; // that the library hasn't read
};

} // namespace devicedriver
