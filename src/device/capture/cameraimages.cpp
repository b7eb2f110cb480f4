/*
 * Mirrors what a network camera keeps in its own memory, and turns the sequence and image numbers
 * of the application into the handles the camera works with. OnRecord fills the list from the
 * camera's notices; TransferImage and ReleaseSequencesUpTo look up handles in it and pass them to
 * Send. The list and its two indexes change together under the mutex, while mode and awaited are
 * atomic and also read without it. Handles are copied out under the lock and sent after its
 * release.
 */
#include "device/capture/cameraimages.h"
#include "devicedriver/abilityrecords.h"
#include <algorithm>

using namespace devicedriver;

// ---- The mode

uint32_t CameraImages::SupportedModes() const
{
    return VX_TRANSFER_TO_HOST | (facts.IsNetwork() ? VX_TRANSFER_KEEP_IN_CAMERA : 0);
}

void CameraImages::Apply(const Settings &requested)
{
    // Parameter files of older applications may hold any other number, which has always kept the images.
    const Settings next{requested.mode == VX_TRANSFER_TO_HOST ? VX_TRANSFER_TO_HOST
                                                              : VX_TRANSFER_KEEP_IN_CAMERA};
    if (next.mode == mode) return;
    Require(facts.IsNetwork() || next.mode != VX_TRANSFER_KEEP_IN_CAMERA, error::notSupported);
    const uint32_t before = mode.exchange(next.mode); // the first notice may come before the answer
    // SendMode reads the mode through AreKept, so the new value has to be stored before. If
    // sending fails, the old one comes back.
    ChangeOrUndo([this] { SendMode(); }, [&] { mode = before; });
    // Must follow the exchange: a notice added before it is wiped here, and a later one finds the
    // mode changed when OnRecord checks again under the mutex.
    if (before != VX_TRANSFER_TO_HOST) Clear();
}

void CameraImages::Connect()
{
    Clear();
    SendMode();
}

void CameraImages::SendMode()
{
    if (!facts.IsNetwork()) return;
    ImageMemoryCommand record{};
    record.command = ImageMemoryCommand::setMode;
    record.value = AreKept() ? ImageMemoryCommand::on : ImageMemoryCommand::off;
    driver.WriteAbility(ImageMemoryCommand::ability, record, AbilityHeader::pass);
}

// ---- The list

bool CameraImages::OnRecord(const CompletionRecord &record)
{
    if (!AreKept()) return false;
    if (!record.IsNotice()) {
        // A record that is no notice counts as the frame TransferImage asked for, so the next
        // transfer may start.
        awaited = false;
        return false;
    }
    std::lock_guard lock(mutex);
    if (!AreKept()) return false; // the mode has just ended, and its list must stay empty
    if (record.notice.overwrites) Erase(record.notice.overwritten);
    Add(record.notice);
    return true;
}

void CameraImages::Add(const ImageNotice &notice)
{
    if (byHandle.contains(notice.handle)) return;
    const Image image{notice.number, notice.handle};
    const uint32_t id = notice.sequence;
    // Iterators of a std::list stay valid while other elements come and go, so both indexes can
    // store them.
    if (!byId.contains(id)) byId[id] = sequences.insert(sequences.end(), {id});
    const auto sequence = byId[id];
    if (!std::ranges::count(sequence->images, image.number, &Image::number)) {
        sequence->images.push_back(image);
        // Without its entry in byHandle, Erase could never find this image, so a failure takes it
        // out of the sequence again.
        ChangeOrUndo([&] { byHandle[image.handle] = sequence; }, [&] { sequence->images.pop_back(); });
    }
    sequence->complete = notice.completes;
}

void CameraImages::Erase(uint32_t handle)
{
    const auto entry = byHandle.extract(handle);
    if (!entry) return;
    const auto sequence = entry.mapped();
    std::erase_if(sequence->images, [=](const Image &image) { return image.handle == handle; });
    // A sequence goes with its last image. GetImageRange relies on this when it calls front and
    // back unchecked.
    if (!sequence->images.empty()) return;
    byId.erase(sequence->id);
    sequences.erase(sequence);
}

void CameraImages::Clear()
{
    std::lock_guard lock(mutex);
    byId.clear();
    byHandle.clear();
    sequences.clear();
    awaited = false;
}

const CameraImages::Sequence *CameraImages::FindComplete(uint32_t id) const
{
    const auto entry = byId.find(id);
    return entry != byId.end() && entry->second->complete ? &*entry->second : nullptr;
}

// The reference points into the list, so it may be used only as long as the caller holds the
// mutex.
const CameraImages::Sequence &CameraImages::Complete(uint32_t id) const
{
    Require(AreKept(), error::notSupportedByCamera);
    const Sequence *sequence = FindComplete(id);
    Require(sequence != nullptr, error::unspecified);
    return *sequence;
}

const CameraImages::Sequence &CameraImages::FirstComplete() const
{
    Require(AreKept(), error::notSupportedByCamera);
    const auto first = std::ranges::find(sequences, true, &Sequence::complete);
    Require(first != sequences.end(), error::unspecified);
    return *first;
}

// ---- What applications ask

CameraImages::Range CameraImages::GetSequenceRange() const
{
    std::lock_guard lock(mutex);
    const uint32_t first = FirstComplete().id;
    // The search from the end can't fail, as FirstComplete has found one. With 4 and 5 complete
    // and 6 still arriving, the range is 4 to 5.
    return {first, std::ranges::find(sequences.rbegin(), sequences.rend(), true, &Sequence::complete)->id};
}

CameraImages::Range CameraImages::GetImageRange(uint32_t sequence) const
{
    std::lock_guard lock(mutex);
    const auto &images = Complete(sequence).images;
    return {images.front().number, images.back().number};
}

void CameraImages::TransferImage(uint32_t sequence, uint32_t number)
{
    Require(!awaited, error::busy);
    uint32_t handle;
    {
        std::lock_guard lock(mutex);
        const auto &images = Complete(sequence).images;
        const auto image = std::ranges::find(images, number, &Image::number);
        Require(image != images.end(), error::unspecified);
        handle = image->handle;
    }
    awaited = true; // the frame may come before the answer
    ChangeOrUndo([&] { Send(ImageMemoryCommand::transfer, {&handle, 1}); }, [this] { awaited = false; });
}

void CameraImages::ReleaseSequencesUpTo(uint32_t last)
{
    std::vector<uint32_t> handles;
    bool gap = false;
    {
        std::lock_guard lock(mutex);
        const uint32_t first = FirstComplete().id;
        Require(first <= last, error::unspecified);
        // The 64-bit counter lets the loop end even if last is UINT32_MAX. With 3, 4 and 6
        // complete and last 6, the handles of 3 and 4 are collected, 5 is the gap, and 6 stays in
        // the list.
        for (uint64_t id = first; id <= last && !gap; id++) {
            const Sequence *sequence = FindComplete(static_cast<uint32_t>(id));
            gap = !sequence;
            if (sequence)
                for (const Image &image : sequence->images) handles.push_back(image.handle);
        }
        // Erase them before the camera hears of it, as it may then give their handles to new images.
        for (const uint32_t handle : handles) Erase(handle);
    }
    Send(ImageMemoryCommand::release, handles);
    Require(!gap, error::unspecified);
}

void CameraImages::Send(uint32_t command, std::span<const uint32_t> handles)
{
    const SentOnce once; // the camera may give released handles to new images
    while (!handles.empty()) {
        ImageMemoryCommand record{};
        record.command = command;
        // One record holds at most maxHandles, so a longer list goes out in several, and an empty
        // one sends nothing.
        const size_t count = std::min(handles.size(), ImageMemoryCommand::maxHandles);
        record.list.count = static_cast<uint8_t>(count);
        for (size_t i = 0; i < count; i++) record.list.handles[i] = handles[i];
        driver.WriteAbility(ImageMemoryCommand::ability, record, AbilityHeader::pass);
        handles = handles.subspan(count);
    }
}
