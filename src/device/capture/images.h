// The image memories of one camera: the images that the application sees, the ring that a capture fills, and
// the locks of both. One mutex guards all of it for moments; pixels are written without it, under a lease.
#pragma once
#include "core/errors.h"
#include "core/geometry.h"
#include "oslib/memory.h"
#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <thread>
#include <vector>

// What is known of the frame that an image holds.
struct FrameFacts {
    uint64_t deviceTime = 0, systemTime = 0; // 100 ns; 0: the camera sends no times
    uint64_t frameNumber = 0;                // as the driver counts; 0: none
    uint32_t ioState = 0, buffers = 0, buffersUsed = 0, keptWord = 0;
    uint32_t interfaceWord = 0; // of a JPEG picture: its bytes
    Rect area;                  // of the sensor
    Place place = {};           // of the area's first pixel in the image
    uint16_t filterCode = 0, formatCode = 0;
    uint64_t conversionUs = 0;
    uint32_t lensPosition = 0;
    std::optional<uint32_t> colorMode = {}; // of the pixels; none until something has been written
    // Where raw samples have their colours: whether the sensor's even lines lie on odd lines of the image, as
    // in a picture that is upside down or begins at an odd line. "mirrored": the same for columns. None: the
    // pixels came from elsewhere than a frame.
    std::optional<bool> flipped = {};
    bool mirrored = false;
};

struct Image {
    int id = 0;              // what the application calls it; in records also the number of its memory
    bool registered = false; // the pixels are the application's
    bool own = false;        // the library's: the display's, or a long operation's
    uint8_t *pixels = nullptr;
    int width = 0, height = 0, bitsPerPixel = 0;
    size_t pitch = 0, bytes = 0;
    FrameFacts frame;
};

// The colour mode of an image's pixels. Until something has been written, it follows from their depth.
std::optional<uint32_t> ColorModeOf(const Image &image);

// Where a picture begins in its image: at the wanted place; in the display's image, and as planes or JPEG
// data, always at the first byte.
Place PlaceIn(const Image &image, uint32_t colorMode, const Place &wanted);

class ImageStore {
public:
    // An image to write into. While the lease lives, the image can't be freed, leave the ring or be locked by
    // another thread. What is written to its frame facts is seen by others when the lease ends.
    class Lease {
    public:
        Lease(Lease &&other) noexcept;
        Lease &operator=(Lease &&) = delete;
        ~Lease();
        Image &operator*() { return image; }
        Image *operator->() { return &image; }

    private:
        friend class ImageStore;
        Lease(ImageStore &store, const Image &image) : store(&store), image(image) {}
        ImageStore *store;
        Image image;
    };

    // Allocate makes memory of the library's own, Register takes the application's; both clear it. Free waits
    // for a frame that is being written, as all calls do that take an image away from a capture.
    Image Allocate(int width, int height, int bitsPerPixel);
    Image Register(int width, int height, int bitsPerPixel, void *pixels);
    void Free(int id);

    // Empty if no image has this id or address. Id 0 stands for the first image of the ring.
    std::optional<Image> Find(int id) const;
    std::optional<Image> FindByAddress(const void *pixels) const;
    // Waits for a frame that is being written; fails with imageLocked if the application locked the image.
    Lease Use(int id);

    // The ring, in its order; an image may stand in it more than once.
    void AddToSequence(int id);
    void RemoveNewest(); // that was added last; while nothing is on lease
    void ClearSequence();
    std::vector<int> Sequence() const;

    // An image of the library's own. While there is one, it takes the ring's place for Find(0), NextFree,
    // Deliver and GetProgress. Changed only while nothing is on lease; another size keeps the id.
    void SetOwn(int width, int height, int bitsPerPixel);
    void RemoveOwn();

    // A capture begins at the first image of the ring.
    void Rewind();
    // The next image for a frame, without those that are locked or in use; nothing when all are. A lease that
    // ends without Deliver or Skip leaves the ring where it was.
    std::optional<Lease> NextFree();
    // The ring's first free image, even while the library's own takes its place. The ring doesn't move on.
    std::optional<Lease> FirstFree();
    // Ends the lease of NextFree: the image holds a frame. True: it completes the ring, which begins again.
    bool Deliver(Lease lease);
    void Skip(Lease lease); // the image could not take the frame; the next frame goes to the next image

    struct Progress {
        int last = 0;   // the image filled last; at first the active one
        int active = 0; // the image that is being filled, or is the next to be; 0: the ring is empty
        int place = 0;  // of the active image in the ring, from 0
    };
    Progress GetProgress() const;

    // The application's locks, which keep captures away from an image; they nest. Locking fails with
    // imageLocked while another thread writes into the image.
    void LockImage(int id);
    // Gives back a picture that the application has taken from the queue; if it hasn't, releases one lock.
    void UnlockImage(int id);

    // The image queue keeps captures away from its pictures, too: while they wait, and while the application
    // has them. Fails as LockImage does.
    enum class Queued { No, Waits, Taken };
    void SetQueued(int id, Queued state);
    void EndQueue(); // sets all to No

private:
    friend class ImageLock;
    struct StoredImage {
        Image image;
        oslib::Memory memory; // none if the application owns the pixels
        unsigned locks = 0;
        Queued queued = Queued::No;
        std::thread::id writer; // the thread that has it on lease
        bool Usable() const { return locks == 0 && queued == Queued::No && writer == std::thread::id(); }
    };

    StoredImage &At(int id) const;
    StoredImage &Unwritten(int id) const;
    static std::unique_ptr<StoredImage> MakeImage(int width, int height, int bitsPerPixel);
    Image Add(std::unique_ptr<StoredImage> stored);
    Lease Lend(StoredImage &stored);
    void WaitForWriters(std::unique_lock<std::mutex> &lock, const std::vector<int> &ids);
    void Claim(std::unique_lock<std::mutex> &lock, const std::vector<int> &ids);
    void End(Lease &lease);
    bool MoveOn();
    std::optional<size_t> UsablePlace(size_t from) const;

    mutable std::mutex mutex;
    std::condition_variable leaseEnded;
    // Of id 1, 2, ...; the lowest free one is the next to be taken.
    std::vector<std::unique_ptr<StoredImage>> images;
    std::vector<int> ring;
    size_t next = 0; // place in the ring for the next frame
    int last = 0;    // image filled last; 0: none since the ring was rewound
    int own = 0;
};

// Keeps captures away from an image while the library reads it, or writes into it for the application. Waits
// for a frame that is being written.
class ImageLock {
public:
    ImageLock(ImageStore &store, int id);
    ~ImageLock();
    ImageLock(const ImageLock &) = delete;

private:
    ImageStore &store;
    const int id;
};
