#include "device/capture/pool.h"
#include <algorithm>
#include <cstring>
#include <span>
#include <utility>

using namespace devicedriver;

namespace {

constexpr size_t pageBytes = 4096;
constexpr size_t maxSlotsPerImage = 16; // slots for small areas in the place of one full image
constexpr size_t spareBytes = 3;        // that drivers want behind the records of slot requests

constexpr size_t BytesOfList(size_t slots)
{
    return sizeof(SlotListHeader) + slots * sizeof(SlotEntry) + spareBytes;
}
constexpr size_t BytesOfExchange(size_t slots)
{
    return sizeof(ExchangeHeader) + 2 * slots * sizeof(CompletionRecord) + spareBytes;
}

constexpr size_t RoundToPage(size_t bytes) { return (bytes + pageBytes - 1) / pageBytes * pageBytes; }

formats::ImageSize SizeOf(const CImgMemPool::Layout &layout)
{
    auto size = formats::SizeOfImage(layout.pixelType, layout.width, layout.height);
    Require(size.has_value(), error::invalidPixelFormat);
    size->bytes += layout.addedBytes;
    return *size;
}

// The image information stands behind the image, on a boundary of its own.
size_t InformationOffset(size_t imageBytes) { return (imageBytes + 63) / 64 * 64; }
size_t SlotBytes(size_t imageBytes)
{
    return RoundToPage(InformationOffset(imageBytes) + sizeof(ImageInformation));
}

} // namespace

void CImgMemPool::LayOut(const Plan &wanted)
{
    const auto withdraw = [this] { SendSlots(Request::WithdrawSlots); };
    const bool disturbed = announced && CodeOf(withdraw) == error::ioRequestFailed;
    Require(!disturbed, error::ioRequestFailed); // the driver still has the slots: all stays as it is
    announced = false;
    DropCompletions();
    slots.clear();

    const size_t fullSlot = SlotBytes(SizeOf(wanted.largest).bytes);
    const size_t images = std::max<size_t>(wanted.minImages, (size_t(wanted.targetMiB) << 20) / fullSlot);
    Reserve(images * fullSlot);

    const auto size = SizeOf(wanted.slot);
    imageBytes = size.bytes;
    pitch = size.pitch;
    const size_t slotBytes = SlotBytes(imageBytes);
    const size_t count = std::min(memoryBytes / slotBytes, images * maxSlotsPerImage);
    Require(count > 0, error::invalidBufferSize);

    slots.resize(count);
    for (size_t i = 0; i < count; i++) {
        uint8_t *image = memory.get() + i * slotBytes;
        slots[i] = {image, reinterpret_cast<ImageInformation *>(image + InformationOffset(imageBytes))};
    }
    if (used) ClearInformation();
    exchange.resize(std::max(BytesOfList(count), BytesOfExchange(count)));
    completed.reserve(4 * count);
    returned.reserve(count);
    announced = true; // from here on the driver may hold slots, even after a failure
    ChangeOrUndo([this] { SendSlots(Request::AnnounceSlots); }, [this] { Withdraw(); });
    plan = wanted;
}

void CImgMemPool::Use()
{
    if (!std::exchange(used, true)) ClearInformation();
}

void CImgMemPool::ClearInformation()
{
    for (const Slot &slot : slots) {
        *slot.information = {};
        slot.information->size = sizeof(ImageInformation);
    }
}

void CImgMemPool::Reserve(size_t bytes)
{
    if (bytes == memoryBytes) return;
    memory.reset();
    memoryBytes = 0;
    memory = oslib::AllocateMemory(bytes, pageBytes);
    memoryBytes = bytes;
}

void CImgMemPool::Withdraw() noexcept
{
    if (!announced) return;
    TakeBack();
    announced = false;
    DropCompletions();
}

void CImgMemPool::TakeBack() noexcept
{
    Attempt([this] { SendSlots(Request::WithdrawSlots); });
    returned.clear();
}

// Works without memory, too: the driver has to let go of the slots.
void CImgMemPool::SendSlots(Request request)
{
    const auto count = static_cast<uint32_t>(slots.size());
    const SlotListHeader header{count, count};
    std::memcpy(exchange.data(), &header, sizeof header);
    const std::span entries(reinterpret_cast<SlotEntry *>(exchange.data() + sizeof header), count);
    for (uint32_t i = 0; i < count; i++) {
        const auto image = reinterpret_cast<uint64_t>(slots[i].image);
        const auto information = reinterpret_cast<uint64_t>(slots[i].information);
        SlotEntry &entry = entries[i] = {};
        entry.size = sizeof entry;
        entry.data = entry.movedData = entry.image = entry.sameImage = image;
        entry.information = information;
        entry.informationOffset = information - image;
        entry.capacity = static_cast<uint32_t>(entry.informationOffset + sizeof(ImageInformation));
        entry.index = i;
    }
    driver.Control(request, std::span(exchange).first(BytesOfList(count)));
    if (request == Request::AnnounceSlots)
        Require(std::ranges::all_of(entries, [](const SlotEntry &entry) { return entry.locked != 0; }),
                error::cannotLockMemory);
}

size_t CImgMemPool::DropCompletions()
{
    const size_t dropped = CompletedFrames();
    completed.clear();
    returned.clear();
    next = 0;
    return dropped;
}

size_t CImgMemPool::CompletedFrames() const
{
    size_t frames = 0;
    for (const CompletionRecord &record : std::span(completed).subspan(next)) {
        const uint32_t index = record.status & framestatus::slotMask;
        const bool hasFrame = !(record.status & framestatus::withoutSlot) && index < slots.size();
        frames += hasFrame ? 1 + slots[index].information->missedFrames : record.Frames();
    }
    return frames;
}

size_t CImgMemPool::WaitingFrames() const
{
    return static_cast<size_t>(
        std::ranges::count_if(std::span(completed).subspan(next), [](const CompletionRecord &record) {
            return !(record.status & framestatus::withoutSlot);
        }));
}

std::optional<CImgMemPool::Completion> CImgMemPool::Take()
{
    if (!HasCompleted()) return {};
    CompletionRecord record = completed[next++];
    if (next == completed.size()) {
        completed.clear();
        next = 0;
    }
    if (record.status & framestatus::withoutSlot) return Completion{record, nullptr};
    const uint32_t index = record.status & framestatus::slotMask;
    if (index < slots.size()) return Completion{record, &slots[index]};
    record.status = (record.status & framestatus::requestComplete) | framestatus::oneLost;
    return Completion{record, nullptr};
}

void CImgMemPool::GiveBack(const Completion &completion)
{
    if (returned.size() < slots.size()) returned.push_back(completion.record); // allocates nothing
    Fetch();
}

// A disturbed exchange gets a second try. Drivers take the slots up to the first that they refuse, for
// instance because they have it already: it is left out, and the others follow.
void CImgMemPool::Fetch()
{
    const auto exchanges = [this] { return CodeOf([this] { Exchange(); }); };
    KEM_RETURN_CODE code = exchanges();
    if (code == error::ioRequestFailed) code = exchanges();
    for (; code == error::invalidParameter && !returned.empty(); code = exchanges())
        returned.erase(returned.begin());
    Require(code == error::none, code);
}

// Gives back the slots of frames that are done with, and fetches the records of new frames.
void CImgMemPool::Exchange()
{
    const SentOnce once; // Fetch has a second try of its own, which copies nothing
    const ExchangeHeader header{static_cast<uint32_t>(2 * slots.size()),
                                static_cast<uint32_t>(returned.size())};
    std::memcpy(exchange.data(), &header, sizeof header);
    if (!returned.empty())
        std::memcpy(exchange.data() + sizeof header, returned.data(), returned.size() * sizeof returned[0]);
    driver.Control(Request::ExchangeFrames, std::span(exchange).first(BytesOfExchange(slots.size())));
    returned.clear();

    ExchangeHeader answer;
    std::memcpy(&answer, exchange.data(), sizeof answer);
    const size_t count = std::min(answer.count, header.capacity);
    if (next > completed.capacity() / 2) {
        completed.erase(completed.begin(), completed.begin() + static_cast<ptrdiff_t>(next));
        next = 0;
    }
    const auto *records = reinterpret_cast<const CompletionRecord *>(exchange.data() + sizeof header);
    completed.insert(completed.end(), records, records + count);
}
