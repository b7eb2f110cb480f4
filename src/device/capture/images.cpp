/*
 * Keeps images under ids and lends each to one writing thread at a time. One mutex guards the
 * table, the ring and the positions in it, but pixels are written without it: a Lease names the
 * writer, and its end stores the frame's data and wakes the threads in WaitForWriters. A capture
 * takes its target from NextFree and hands it to Deliver or Skip, which also move on in the ring.
 * While the library has an image of its own, that one takes the place of the ring.
 */
#include "device/capture/images.h"
#include "formats/formats.h"
#include "vexo.h"
#include <algorithm>
#include <cstring>
#include <utility>

namespace {

const std::thread::id nobody;

Image Describe(int width, int height, int bitsPerPixel)
{
    Require(width > 0 && height > 0 && bitsPerPixel > 0 && bitsPerPixel <= 64);
    Image image;
    image.width = width;
    image.height = height;
    image.bitsPerPixel = bitsPerPixel;
    // Pixels take whole bytes and lines have no padding: 640 pixels of 10 bits give 1280 bytes.
    image.pitch = size_t(width) * ((bitsPerPixel + 7) / 8);
    Require(image.pitch <= size_t(INT32_MAX / height), error::outOfMemory); // sizes have 32 bits in records
    image.bytes = image.pitch * height;
    return image;
}

} // namespace

std::optional<uint32_t> ColorModeOf(const Image &image)
{
    // The mode of the frame in the image counts first; the depth decides only while that mode is
    // 0.
    return image.frame.colorMode ? image.frame.colorMode : formats::ColorModeOf(image.bitsPerPixel);
}

Place PlaceIn(const Image &image, uint32_t colorMode, const Place &wanted)
{
    const bool fromFirstByte = image.own || (colorMode & VX_CM_PLANAR) ||
                               formats::LayoutOf(colorMode).family == formats::PixelLayout::Jpeg;
    return fromFirstByte ? Place() : wanted;
}

ImageStore::StoredImage &ImageStore::At(int id) const
{
    // Ids are places in the table plus 1, and a freed place is null. The caller holds the mutex.
    Require(id >= 1 && size_t(id) <= images.size() && images[id - 1], error::unknownImage);
    return *images[id - 1];
}

std::unique_ptr<ImageStore::StoredImage> ImageStore::MakeImage(int width, int height, int bitsPerPixel)
{
    constexpr size_t cacheLine = 64; // where the conversions write fastest
    auto stored = std::make_unique<StoredImage>();
    stored->image = Describe(width, height, bitsPerPixel);
    stored->memory = oslib::AllocateMemory(stored->image.bytes, cacheLine);
    stored->image.pixels = stored->memory.get();
    std::memset(stored->image.pixels, 0, stored->image.bytes);
    return stored;
}

Image ImageStore::Allocate(int width, int height, int bitsPerPixel)
{
    return Add(MakeImage(width, height, bitsPerPixel));
}

Image ImageStore::Register(int width, int height, int bitsPerPixel, void *pixels)
{
    Require(pixels != nullptr);
    auto stored = std::make_unique<StoredImage>();
    stored->image = Describe(width, height, bitsPerPixel);
    stored->image.registered = true;
    stored->image.pixels = static_cast<uint8_t *>(pixels);
    // The application's buffer must hold pitch * height bytes, as all of them are cleared here.
    std::memset(pixels, 0, stored->image.bytes);
    return Add(std::move(stored));
}

Image ImageStore::Add(std::unique_ptr<StoredImage> stored)
{
    std::lock_guard lock(mutex);
    // The first freed place is used again, so a new image may get the id of one that was freed.
    auto place = std::find(images.begin(), images.end(), nullptr);
    if (place == images.end()) place = images.emplace(place);
    stored->image.id = static_cast<int>(place - images.begin()) + 1;
    *place = std::move(stored);
    return (*place)->image;
}

void ImageStore::Free(int id)
{
    std::unique_ptr<StoredImage> freed; // is destroyed after the lock, so that nobody waits for it
    std::unique_lock lock(mutex);
    Claim(lock, {id});
    // The id may stand in the ring more than once, and all its places go. The others shift, so
    // next would point at a different image.
    if (std::erase(ring, id) != 0) next = 0;
    if (last == id) last = 0;
    freed = std::move(images[id - 1]);
}

// Waits until no other thread writes into these images.
void ImageStore::WaitForWriters(std::unique_lock<std::mutex> &lock, const std::vector<int> &ids)
{
    // The wait gives up the mutex, so an image may be freed meanwhile; At looks it up at each
    // check and then fails with unknownImage. A thread's own lease doesn't count, or it would wait
    // for itself.
    const auto self = std::this_thread::get_id();
    leaseEnded.wait(lock, [&] {
        return std::ranges::all_of(ids, [&](int id) {
            const auto writer = At(id).writer;
            return writer == nobody || writer == self;
        });
    });
}

// For a call that takes the images away from captures; the application must not have them locked.
void ImageStore::Claim(std::unique_lock<std::mutex> &lock, const std::vector<int> &ids)
{
    WaitForWriters(lock, ids);
    for (const int id : ids) Require(At(id).Usable(), error::imageLocked);
}

std::optional<Image> ImageStore::Find(int id) const
{
    std::lock_guard lock(mutex);
    // Id 0 stands for the library's own image or, without one, for the first of the ring.
    if (id == 0) id = own;
    if (id == 0 && !ring.empty()) id = ring.front();
    if (id < 1 || size_t(id) > images.size() || !images[id - 1]) return {};
    return images[id - 1]->image;
}

std::optional<Image> ImageStore::FindByAddress(const void *pixels) const
{
    std::lock_guard lock(mutex);
    const auto stored =
        std::ranges::find_if(images, [=](const auto &s) { return s && s->image.pixels == pixels; });
    return stored == images.end() ? std::nullopt : std::optional((*stored)->image);
}

ImageStore::Lease ImageStore::Use(int id)
{
    std::unique_lock lock(mutex);
    Claim(lock, {id});
    return Lend(At(id));
}

ImageStore::Lease ImageStore::Lend(StoredImage &stored)
{
    // The caller holds the mutex and has checked the image. The lease gets a copy of the
    // description, whose frame data End brings back.
    stored.writer = std::this_thread::get_id();
    return Lease(*this, stored.image);
}

ImageStore::Lease::Lease(Lease &&other) noexcept
    : store(std::exchange(other.store, nullptr)), image(other.image)
{
}

ImageStore::Lease::~Lease()
{
    // A lease that ends here, without Deliver or Skip, leaves next where it was, so the following
    // frame tries the same place.
    if (!store) return;
    std::lock_guard lock(store->mutex);
    store->End(*this);
}

void ImageStore::End(Lease &lease)
{
    StoredImage &stored = *images[lease.image.id - 1];
    // Only the frame data returns to the store; other changes to the lease's copy are lost. The
    // caller holds the mutex.
    stored.image.frame = lease.image.frame;
    stored.writer = nobody;
    // Keeps the destructor from ending the lease again, when the image may already have another
    // writer.
    lease.store = nullptr;
    leaseEnded.notify_all();
}

void ImageStore::AddToSequence(int id)
{
    std::lock_guard lock(mutex);
    // Called only for its failure with an unknown id.
    At(id);
    ring.push_back(id);
}

void ImageStore::RemoveNewest()
{
    std::lock_guard lock(mutex);
    // The ring must not be empty.
    ring.pop_back();
    if (next >= ring.size()) next = 0;
}

void ImageStore::ClearSequence()
{
    std::unique_lock lock(mutex);
    Claim(lock, ring);
    ring.clear();
    next = 0;
}

std::vector<int> ImageStore::Sequence() const
{
    std::lock_guard lock(mutex);
    return ring;
}

void ImageStore::SetOwn(int width, int height, int bitsPerPixel)
{
    const auto old = Find(0);
    const bool exists = old && old->own;
    if (exists && old->width == width && old->height == height && old->bitsPerPixel == bitsPerPixel) return;
    // Allocated before anything changes, so the old image stays if this fails.
    auto stored = MakeImage(width, height, bitsPerPixel);
    stored->image.own = true;
    const int id = exists ? old->id : Add(std::move(stored)).id;
    std::lock_guard lock(mutex);
    own = id;
    if (!exists) return;
    stored->image.id = id;
    // The new image takes over the id. The old one is destroyed with stored, after the lock is
    // released.
    images[id - 1].swap(stored);
}

void ImageStore::RemoveOwn()
{
    std::lock_guard lock(mutex);
    if (own) images[std::exchange(own, 0) - 1].reset();
}

void ImageStore::Rewind()
{
    std::lock_guard lock(mutex);
    next = 0;
    last = 0;
}

// The first place whose image can take a frame, searched once around the ring.
std::optional<size_t> ImageStore::UsablePlace(size_t from) const
{
    // An empty ring skips the loop, and so the division by its size. from may be one past the end,
    // as the remainder brings it back to 0.
    for (size_t i = 0; i < ring.size(); i++) {
        const size_t place = (from + i) % ring.size();
        if (images[ring[place] - 1]->Usable()) return place;
    }
    return {};
}

std::optional<ImageStore::Lease> ImageStore::NextFree()
{
    std::lock_guard lock(mutex);
    if (own) return At(own).Usable() ? std::optional(Lend(At(own))) : std::nullopt;
    const auto place = UsablePlace(next);
    if (!place) return {};
    // Places that were passed over are left behind, so MoveOn and GetProgress start from the image
    // really lent.
    next = *place;
    return Lend(At(ring[next]));
}

std::optional<ImageStore::Lease> ImageStore::FirstFree()
{
    std::lock_guard lock(mutex);
    // Searches from the start of the ring, and leaves next alone, so the order of the capture
    // isn't disturbed.
    const auto place = UsablePlace(0);
    if (!place) return {};
    return Lend(At(ring[*place]));
}

// Moves to the place for the next frame. True: the ring begins again.
bool ImageStore::MoveOn()
{
    if (own) return false;
    const size_t place = next;
    const auto following = UsablePlace(place + 1);
    next = following.value_or((place + 1) % ring.size());
    // In a ring of three with next at 0 and the second image locked, the search finds place 2: not
    // complete. From place 2 it finds 0, which isn't beyond 2: complete. If no image is usable,
    // next moves one place and the ring counts as complete.
    return !following || *following <= place;
}

bool ImageStore::Deliver(Lease lease)
{
    std::lock_guard lock(mutex);
    if (!own) last = lease.image.id;
    const bool complete = MoveOn();
    End(lease);
    return complete;
}

void ImageStore::Skip(Lease lease)
{
    std::lock_guard lock(mutex);
    // End stores whatever frame data the lease carries, so the old data must be put back into it
    // first.
    lease.image.frame = At(lease.image.id).image.frame; // the image still holds its old frame
    MoveOn();
    End(lease);
}

ImageStore::Progress ImageStore::GetProgress() const
{
    std::lock_guard lock(mutex);
    if (own) return {own, own, 0};
    const int active = ring.empty() ? 0 : ring[next];
    // Until a first frame is delivered, the active image stands in for the last one.
    return {last ? last : active, active, static_cast<int>(next)};
}

// For a thread that is about to keep others from writing into the image.
ImageStore::StoredImage &ImageStore::Unwritten(int id) const
{
    StoredImage &stored = At(id);
    Require(stored.writer == nobody || stored.writer == std::this_thread::get_id(), error::imageLocked);
    return stored;
}

void ImageStore::LockImage(int id)
{
    std::lock_guard lock(mutex);
    Unwritten(id).locks++;
}

void ImageStore::UnlockImage(int id)
{
    std::lock_guard lock(mutex);
    StoredImage &stored = At(id);
    // An image taken from the queue is given back first; its counted locks stay for later calls.
    // Without either, the call changes nothing.
    if (stored.queued == Queued::Taken)
        stored.queued = Queued::No;
    else if (stored.locks > 0)
        stored.locks--;
}

void ImageStore::SetQueued(int id, Queued state)
{
    std::lock_guard lock(mutex);
    Unwritten(id).queued = state;
}

void ImageStore::EndQueue()
{
    std::lock_guard lock(mutex);
    for (const auto &stored : images)
        if (stored) stored->queued = Queued::No;
}

ImageLock::ImageLock(ImageStore &store, int id) : store(store), id(id)
{
    std::unique_lock lock(store.mutex);
    // Waits for a writer, where LockImage fails at once. The count rises under the same lock, so
    // no other thread can begin to write in between.
    store.WaitForWriters(lock, {id});
    store.At(id).locks++;
}

ImageLock::~ImageLock()
{
    std::lock_guard lock(store.mutex);
    store.images[id - 1]->locks--; // a locked image can't have been freed
}
