// Images that stay in a network camera until the application asks for them. The camera sends a notice for
// each, and this is the list of what it holds. A sequence is the images of one trigger.
#pragma once
#include "device/capture/facts.h"
#include "devicedriver/cdriver.h"
#include <atomic>
#include <list>
#include <unordered_map>
#include <vector>

class CameraImages {
public:
    CameraImages(CDriver &driver, const CaptureFacts &facts) : driver(driver), facts(facts) {}

    struct Settings {
        uint32_t mode = VX_TRANSFER_TO_HOST; // any other mode keeps the images in the camera
        bool operator==(const Settings &) const = default;
    };
    Settings GetSettings() const { return {mode}; }
    void Apply(const Settings &next);
    void Connect(); // a camera that was just opened holds nothing, and has to learn the mode
    uint32_t SupportedModes() const;
    bool AreKept() const { return mode != VX_TRANSFER_TO_HOST && facts.IsNetwork(); }

    // From the frame thread, for every record of the driver. True: it was the notice of a kept image.
    bool OnRecord(const devicedriver::CompletionRecord &record);
    void Clear();

    // The functions for sequences and images know only complete sequences, and fail with unspecified for what
    // the camera doesn't hold.
    struct Range {
        uint32_t first, last;
    };
    Range GetSequenceRange() const;
    Range GetImageRange(uint32_t sequence) const;
    // The image comes as an ordinary frame. Until then further transfers are refused with busy.
    void TransferImage(uint32_t sequence, uint32_t number);
    // Fails if one of the sequences is missing. Those before the missing one are released all the same.
    void ReleaseSequencesUpTo(uint32_t last);

private:
    struct Image {
        uint32_t number, handle;
    };
    struct Sequence {
        uint32_t id;
        bool complete = false;
        std::vector<Image> images = {}; // never empty
    };

    void SendMode();
    void Send(uint32_t command, std::span<const uint32_t> handles);
    // With the mutex held.
    void Add(const devicedriver::ImageNotice &notice);
    void Erase(uint32_t handle);
    const Sequence *FindComplete(uint32_t id) const;
    const Sequence &Complete(uint32_t id) const;
    const Sequence &FirstComplete() const;

    CDriver &driver;
    const CaptureFacts &facts;
    std::atomic<uint32_t> mode = Settings().mode;
    std::atomic<bool> awaited = false; // an image was asked for

    mutable std::mutex mutex;      // of all below; never held during a call to camera or application
    std::list<Sequence> sequences; // in order of arrival, as are the images of each
    std::unordered_map<uint32_t, std::list<Sequence>::iterator> byId, byHandle;
};
