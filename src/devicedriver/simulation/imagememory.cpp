/*
 * Stores images under rising handles until they are sent, released or pushed out. Keep fills an
 * image and returns the notice that announces it; Answer later looks up the handles and passes the
 * images to the frame queue through Send. One mutex guards the images and counters, while the mode
 * can be read without it.
 */
#include "devicedriver/simulation/imagememory.h"
#include <algorithm>
#include <utility>

using namespace devicedriver;

namespace simulation {

Status ImageMemory::Answer(const ImageMemoryCommand &record)
{
    std::lock_guard lock(mutex);
    if (record.command == ImageMemoryCommand::setMode) {
        on = record.value == ImageMemoryCommand::on;
        // Setting the mode drops all images, even if it stays the same.
        images.clear();
        return status::success;
    }
    const bool releases = record.command == ImageMemoryCommand::release;
    if (!releases && record.command != ImageMemoryCommand::transfer) return status::requestNotSupported;
    // Checked before the loop, which would otherwise read past the handles.
    if (record.list.count > ImageMemoryCommand::maxHandles) return status::invalidParameter;
    for (size_t i = 0; i < record.list.count; i++) {
        const uint32_t handle = record.list.handles[i];
        // Releasing an unknown handle is no error, but a failed transfer ends the list; images
        // sent before it stay sent.
        if (releases)
            images.erase(handle);
        else if (const Status status = Send(handle))
            return status;
    }
    return status::success;
}

Status ImageMemory::Send(uint32_t handle)
{
    // The caller holds the mutex. A slot is taken only once the image is found, so an unknown
    // handle uses none up.
    const auto kept = images.find(handle);
    FrameQueue::Slot *slot = kept != images.end() ? queue.Take(false) : nullptr;
    if (!slot) return status::unsuccessful;
    const Image &image = kept->second;
    const bool fits = image.pixels.size() <= slot->image.size();
    if (fits) std::ranges::copy(image.pixels, slot->image.begin());
    *slot->information = image.information;
    slot->content = 0;
    // An image too large for the slot is not cut: the slot is finished as a loss, and so not left
    // taken.
    queue.Finish(*slot, fits ? 0 : framestatus::oneLost, request);
    return status::success;
}

ImageNotice ImageMemory::Keep(size_t bytes, bool completes,
                              const std::function<void(FrameQueue::Slot &)> &take)
{
    Image image{std::vector<uint8_t>(bytes), {}};
    FrameQueue::Slot slot;
    slot.image = image.pixels;
    slot.information = &image.information;
    take(slot);

    constexpr size_t room = 64 << 20, minImages = 2;
    std::lock_guard lock(mutex);
    const bool otherSize = !images.empty() && images.begin()->second.pixels.size() != bytes;
    if (otherSize) images.clear(); // the memory is divided into places of one size
    const uint32_t handle = nextHandle++;
    ImageNotice notice{.handle = handle, .sequence = sequence, .number = number, .completes = completes};
    // Handles rise, so the first entry is the oldest. Images of 20 million bytes leave room for 3,
    // those of 40 million still for 2.
    if (images.size() >= std::max(room / bytes, minImages)) {
        notice.overwrites = true;
        notice.overwritten = images.extract(images.begin()).key();
    }
    // Has to be read before the image is moved away.
    request = image.information.request;
    images[handle] = std::move(image);
    sequence += completes;
    number = completes ? 0 : number + 1;
    return notice;
}

void ImageMemory::BreakOff()
{
    std::lock_guard lock(mutex);
    // Between sequences the number is 0, and nothing changes.
    if (std::exchange(number, 0)) sequence++;
}

} // namespace simulation
