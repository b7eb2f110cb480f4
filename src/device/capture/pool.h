// The library's own memory for raw frames. It is cut into slots, one frame each, which the driver borrows,
// fills and gives back with a completion record.
#pragma once
#include "devicedriver/capturerecords.h"
#include "devicedriver/cdriver.h"
#include "formats/formats.h"
#include "oslib/memory.h"
#include <cstddef>
#include <optional>
#include <vector>

// One thread calls Fetch, Take and GiveBack. It has to rest while any other function is called.
class CImgMemPool {
public:
    struct Layout {
        formats::PixelType pixelType{};
        uint32_t width = 0, height = 0; // of the raw image, with the columns and lines that the camera adds
        uint32_t addedBytes = 0;        // behind the image
        bool operator==(const Layout &) const = default;
    };
    struct Plan {
        Layout slot, largest;          // slot: of the frames to come; largest: that the camera can have
        uint32_t minImages, targetMiB; // of the largest size
        bool operator==(const Plan &) const = default;
    };
    struct Slot {
        uint8_t *image = nullptr;
        devicedriver::ImageInformation *information = nullptr;
    };
    struct Completion {
        devicedriver::CompletionRecord record;
        const Slot *slot; // null: the frame failed
    };

    explicit CImgMemPool(CDriver &driver) : driver(driver) {}
    ~CImgMemPool() { Withdraw(); }
    CImgMemPool(const CImgMemPool &) = delete;

    // Makes room for the images and lends as many slots of the wanted size as fit.
    void LayOut(const Plan &plan);
    bool Has(const Plan &wanted) const { return announced && plan == wanted; }
    // Call it before each capture. Until the first one the memory is untouched, and so costs nothing.
    void Use();
    void Withdraw() noexcept;
    // For a camera that went, whose driver would still fill slots. The layout stays until the next set-up.
    void TakeBack() noexcept;
    size_t DropCompletions(); // returns how many frames are lost by it

    void Fetch();                                        // also gives back what an earlier call couldn't
    bool OwesSlots() const { return !returned.empty(); } // that the driver hasn't taken back yet
    bool HasCompleted() const { return next < completed.size(); }
    size_t SlotCount() const { return slots.size(); }
    size_t WaitingFrames() const;   // that have come and were not taken yet
    size_t CompletedFrames() const; // these, and those reported as lost
    std::optional<Completion> Take();
    void GiveBack(const Completion &completion); // and fetches

    size_t ImageBytes() const { return imageBytes; } // with addedBytes
    size_t Pitch() const { return pitch; }

private:
    void ClearInformation();
    void Reserve(size_t bytes);
    void SendSlots(devicedriver::Request request);
    void Exchange();

    CDriver &driver;
    oslib::Memory memory;
    size_t memoryBytes = 0;
    size_t imageBytes = 0, pitch = 0;
    std::vector<Slot> slots;
    bool announced = false, used = false;
    Plan plan{};
    std::vector<std::byte> exchange; // the buffer of all requests, made once
    std::vector<devicedriver::CompletionRecord> completed;
    size_t next = 0;                                      // index of the completed record that is taken next
    std::vector<devicedriver::CompletionRecord> returned; // whose slots the driver is still to get
};
