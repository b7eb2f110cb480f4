#include "device/capture/queue.h"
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
    std::deque<int> ids;
    {
        std::lock_guard lock(old->mutex);
        old->closed = true;
        ids.swap(old->ids);
    }
    old->changed.notify_all();
    for (const int id : ids) Unlock(id);
    images.UnlockAllImages(); // also those that the application has taken and not unlocked
    return true;
}

void ImageQueue::Push(int id)
{
    std::lock_guard lock(mutex);
    if (!entries) return;
    // The application may have freed or taken the image meanwhile.
    if (id != 0 && CodeOf([&] { images.LockImage(std::abs(id)); }) != error::none) return;
    std::lock_guard inner(entries->mutex);
    entries->ids.push_back(id);
    entries->changed.notify_one();
}

ImageQueue::Wait ImageQueue::WaitForNext(uint32_t milliseconds, int *id)
{
    const auto queue = Get(error::unspecified);
    std::unique_lock lock(queue->mutex);
    if (queue->ids.empty()) {
        queue->waiting++;
        const bool woken = queue->changed.wait_for(lock, std::chrono::milliseconds(milliseconds), [&] {
            return !queue->ids.empty() || queue->cancels > 0 || queue->closed;
        });
        queue->waiting--;
        if (!woken) return Wait::TimedOut;
        if (queue->closed) return Wait::Cancelled;
        if (queue->cancels > 0) {
            queue->cancels--;
            return Wait::Cancelled;
        }
    }
    if (id) *id = queue->ids.front();
    queue->ids.pop_front();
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
    std::lock_guard lock(mutex); // no picture can be pushed between emptying the queue and unlocking
    Require(entries != nullptr, error::nullPointer);
    {
        std::lock_guard inner(entries->mutex);
        entries->ids.clear();
    }
    images.UnlockAllImages();
}

void ImageQueue::DropNewest(uint32_t count)
{
    const auto queue = Get(error::nullPointer);
    std::deque<int> dropped;
    {
        std::lock_guard lock(queue->mutex);
        Require(count <= queue->ids.size());
        const auto first = queue->ids.end() - static_cast<ptrdiff_t>(count);
        dropped.assign(first, queue->ids.end());
        queue->ids.erase(first, queue->ids.end());
    }
    for (const int id : dropped) Unlock(id);
}

std::shared_ptr<ImageQueue::Entries> ImageQueue::Get(KEM_RETURN_CODE otherwise) const
{
    std::lock_guard lock(mutex);
    Require(entries != nullptr, otherwise);
    return entries;
}

void ImageQueue::Unlock(int id) noexcept
{
    if (id != 0) CodeOf([&] { images.UnlockImage(std::abs(id)); });
}
