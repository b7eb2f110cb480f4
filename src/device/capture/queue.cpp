#include "device/capture/queue.h"
#include "core/insidecall.h"
#include "core/longwait.h"
#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <utility>

void ImageQueue::Init()
{
    Close();
    std::lock_guard lock(mutex);
    entries = std::make_shared<Entries>();
}

void ImageQueue::Exit() { Require(Close(), error::unspecified); }

bool ImageQueue::Close()
{
    std::shared_ptr<Entries> old;
    {
        std::lock_guard lock(mutex);
        old = std::exchange(entries, nullptr);
    }
    if (!old) return false;
    {
        std::lock_guard lock(old->mutex);
        old->closed = true;
        old->ids.clear();
        images.EndQueue();
    }
    old->changed.notify_all();
    return true;
}

void ImageQueue::Push(int id)
{
    std::lock_guard lock(mutex);
    if (!entries) return;
    std::lock_guard inner(entries->mutex);
    entries->ids.push_back(id);
    // The application may have freed the image meanwhile, or be writing into it.
    if (!Attempt([&] { Mark(id, ImageStore::Queued::Waits); })) return entries->ids.pop_back();
    entries->changed.notify_one();
}

ImageQueue::Wait ImageQueue::WaitForNext(uint32_t milliseconds, int *id)
{
    const auto queue = Get(error::unspecified);
    std::unique_lock lock(queue->mutex);
    if (queue->ids.empty()) {
        bool woken = false;
        queue->waiting++;
        ChangeOrUndo(
            [&] {
                woken = LongWait(queue->changed, lock, std::chrono::milliseconds(milliseconds),
                                 [&] { return !queue->ids.empty() || queue->cancels > 0 || queue->closed; });
            },
            [&] { // the application has ended this thread
                queue->waiting--;
                queue->cancels = std::min(queue->cancels, queue->waiting);
            });
        queue->waiting--;
        if (!woken) return CallbackOfCamera::IsClosing() ? Wait::Cancelled : Wait::TimedOut;
        if (queue->closed) return Wait::Cancelled;
        if (queue->cancels > 0) {
            queue->cancels--;
            return Wait::Cancelled;
        }
    }
    const int next = queue->ids.front();
    Mark(next, ImageStore::Queued::Taken);
    queue->ids.pop_front();
    if (id) *id = next;
    return Wait::Taken;
}

void ImageQueue::Cancel()
{
    const auto queue = Get(error::nullPointer);
    std::lock_guard lock(queue->mutex);
    if (queue->cancels == queue->waiting) return;
    queue->cancels++;
    queue->changed.notify_one();
}

uint32_t ImageQueue::GetCount() const
{
    const auto queue = Get(error::nullPointer);
    std::lock_guard lock(queue->mutex);
    return static_cast<uint32_t>(queue->ids.size());
}

void ImageQueue::DiscardAll()
{
    const auto queue = Get(error::nullPointer);
    std::lock_guard lock(queue->mutex);
    Drop(*queue, queue->ids.size());
}

void ImageQueue::DropNewest(uint32_t count)
{
    const auto queue = Get(error::nullPointer);
    std::lock_guard lock(queue->mutex);
    Require(count <= queue->ids.size());
    Drop(*queue, count);
}

std::shared_ptr<ImageQueue::Entries> ImageQueue::Get(KEM_RETURN_CODE otherwise) const
{
    std::lock_guard lock(mutex);
    Require(entries != nullptr, otherwise);
    return entries;
}

void ImageQueue::Mark(int id, ImageStore::Queued state)
{
    if (id != 0) images.SetQueued(std::abs(id), state);
}

// Takes the newest pictures out of the queue, whose mutex the caller holds.
void ImageQueue::Drop(Entries &queue, size_t count)
{
    for (; count > 0; count--) {
        Mark(queue.ids.back(), ImageStore::Queued::No);
        queue.ids.pop_back();
    }
}
