// The image memories of one camera: the images that the application sees, the ring that a capture fills, and
// the locks of both. One mutex guards all of it; pixels are written and read without it, under a lease.
#pragma once
#include "core/errors.h"
#include "core/geometry.h"
#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

// What is known of the frame that an image holds.
struct FrameFacts {
    uint64_t deviceTime = 0, systemTime = 0; // 100 ns; 0: the camera sends no times
    uint64_t frameNumber = 0;                // of the driver; 0: none
    uint32_t ioState = 0, sequencerB = 0, sequencerA = 0, keptWord = 0, interfaceWord = 0;
    Rect area; // of the sensor
    uint16_t filterCode = 0, formatCode = 0;
    uint64_t deliveryUs = 0;
    uint32_t colorMode = 0;     // of the pixels
    size_t compressedBytes = 0; // of a JPEG image
};

struct Image {
    int id = 0;       // what the application calls it
    int memoryId = 0; // the number of its pixels' memory, in records
    uint8_t *pixels = nullptr;
    int width = 0, height = 0, bitsPerPixel = 0;
    size_t pitch = 0, bytes = 0;
    FrameFacts frame;
};

class ImageStore {
public:
    // An image that somebody writes into or reads from: while the lease lives it can't be freed, leave the
    // ring or be locked by the application.
    class Lease {
    public:
        Lease(Lease &&) noexcept;
        Lease &operator=(Lease &&) = delete;
        ~Lease();
        Image &operator*() const { return *image; }
        Image *operator->() const { return image; }
        int place; // in the ring, from 0; -1 outside

    private:
        friend class ImageStore;
        Lease(ImageStore &store, Image &image, int place);
        ImageStore *store;
        Image *image;
    };

    ImageStore();
    ~ImageStore();

    // Memory of the library's own, or of the application, which keeps owning it. Both are cleared.
    const Image &Allocate(int width, int height, int bitsPerPixel);
    const Image &Register(int width, int height, int bitsPerPixel, void *pixels);
    void Free(const void *pixels, int id);
    std::optional<Image> Find(int id) const; // 0: the first of the ring
    std::optional<int> FindByAddress(const void *pixels) const;
    Lease Use(int id); // fails with 119 while the application has it locked

    // The ring.
    void AddToSequence(int id);
    void ClearSequence();
    std::vector<int> Sequence() const;

    // A capture takes the images of the ring in turn and leaves out those that the application has locked.
    std::optional<Lease> NextFree(int afterPlace);

    // The application's locks on an image; they nest.
    void LockImage(int id);
    void UnlockImage(int id);
    void UnlockAllImages();

private:
    struct State;
    std::unique_ptr<State> state;
};
