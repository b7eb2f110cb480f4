// The ids of delivered images, in order, for an application that takes them one by one. From Push on,
// captures leave the image alone, until the application unlocks it, or the queue discards or ends.
#pragma once
#include "device/capture/images.h"
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>

class ImageQueue {
public:
    enum class Wait { Taken = 0, TimedOut = 1, Cancelled = 2 };

    explicit ImageQueue(ImageStore &images) : images(images) {}
    ~ImageQueue() { Close(); }
    ImageQueue(const ImageQueue &) = delete;

    // A new, empty queue takes the place of the old one, whose waiting calls end as Cancelled.
    void Init();
    void Exit();  // fails without a queue
    bool Close(); // false: there was no queue

    // Takes the id of an image; negative: the checksum of its frame was wrong; 0: a frame was lost. Without a
    // queue nothing happens.
    void Push(int id);

    // All functions below may also be called without the handle's lock.
    Wait WaitForNext(uint32_t milliseconds, int *id);
    void Cancel(); // ends one call that waits, if there is any
    uint32_t GetCount() const;
    void DiscardAll();
    void DropNewest(uint32_t count);

private:
    struct Entries {
        std::mutex mutex;
        std::condition_variable changed;
        std::deque<int> ids;
        unsigned waiting = 0, cancels = 0; // calls that wait, and how many of them are to give up
        bool closed = false;
    };
    std::shared_ptr<Entries> Get(KEM_RETURN_CODE otherwise) const;
    void Mark(int id, ImageStore::Queued state);
    void Drop(Entries &queue, size_t count);

    ImageStore &images;
    mutable std::mutex mutex;         // guards the pointer to the entries; taken before their mutex
    std::shared_ptr<Entries> entries; // shared with the calls that wait
};
