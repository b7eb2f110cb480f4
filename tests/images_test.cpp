// The image memories of a camera, their ring and their locks.
#include "device/capture/queue.h"
#include <algorithm>
#include <cstring>
#include <gtest/gtest.h>

namespace {

// Fills an ImageStore the way frames do: NextFree hands out a target that holds an image of the
// ring, Deliver takes it back and moves the ring on, and locks keep images out of it. The helper
// Deliver adds the lock of an application, so an image it fills stays out of the ring until
// UnlockImage. Refusals are compared as the numbers that CodeOf returns. The last two tests use
// threads, one on the waiting queue and one on the store.
constexpr auto codeOfUse = [](ImageStore &store, int id) { return CodeOf([&] { store.Use(id); }); };

// Delivers a frame, locks its image as an application does, and returns its number; 0: none took the frame.
int Deliver(ImageStore &store, bool *complete = nullptr)
{
    auto target = store.NextFree();
    if (!target) return 0;
    const int id = (*target)->id;
    const bool done = store.Deliver(std::move(*target));
    store.LockImage(id);
    if (complete) *complete = done;
    return id;
}

} // namespace

TEST(ImageStore, GivesMemoryOfTheRightShape)
{
    ImageStore store;
    // 12 bits take two bytes: 1283 * 2 = 2566 per line, and 5 lines make 12830.
    const Image first = store.Allocate(1283, 5, 12);
    EXPECT_EQ(first.id, 1);
    EXPECT_EQ(first.pitch, 2566u);
    EXPECT_EQ(first.bytes, 12830u);
    EXPECT_TRUE(
        std::all_of(first.pixels, first.pixels + first.bytes, [](uint8_t byte) { return byte == 0; }));

    // One byte more than the 2 * 4 * 3 = 24 of the image: registering clears those 24, and the 7
    // behind them has to stay.
    std::vector<uint8_t> own(6 * 4 + 1, 7);
    const Image second = store.Register(2, 4, 24, own.data());
    EXPECT_EQ(own, (std::vector<uint8_t>{0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0,
                                         0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 7}));
    EXPECT_EQ(store.FindByAddress(own.data())->id, second.id);

    store.Free(first.id);
    EXPECT_FALSE(store.Find(first.id));
    EXPECT_EQ(store.Allocate(8, 8, 8).id, first.id);

    // 65536 * 65536 would come out as 0 in 32 bits, and the last size exceeds 64 bits. Both have
    // to be refused as too large, with 30 and not 32.
    const struct {
        int width, height, bits, code;
    } refused[] = {
        {0, 1, 8, 32}, {1, -1, 8, 32}, {1, 1, 0, 32}, {65536, 65536, 8, 30}, {INT32_MAX, INT32_MAX, 64, 30}};
    for (const auto &c : refused)
        EXPECT_EQ(CodeOf([&] { store.Allocate(c.width, c.height, c.bits); }), c.code) << c.width;
}

TEST(ImageStore, FillsTheRingInTurnAndLeavesOutLockedImages)
{
    ImageStore store;
    EXPECT_FALSE(store.NextFree());
    for (int i = 0; i < 3; i++) store.AddToSequence(store.Allocate(4, 4, 8).id);
    EXPECT_EQ(store.GetProgress().last, 1);

    bool complete = true;
    EXPECT_EQ(Deliver(store, &complete), 1);
    EXPECT_FALSE(complete);
    store.LockImage(2);
    EXPECT_EQ(Deliver(store), 3);
    store.UnlockImage(1);
    store.UnlockImage(2);
    EXPECT_EQ(Deliver(store), 1);
    EXPECT_EQ(store.GetProgress().last, 1);
    EXPECT_EQ(store.GetProgress().active, 2);
    EXPECT_EQ(Deliver(store, &complete), 2);
    EXPECT_TRUE(complete);
    EXPECT_EQ(Deliver(store), 0);

    for (const int id : store.Sequence()) store.UnlockImage(id);
    {
        // A target that goes without Deliver gives its image back, and the ring doesn't move on,
        // so 3 is still next.
        auto abandoned = store.NextFree();
    }
    EXPECT_EQ(Deliver(store), 3);
    store.UnlockImage(3);
    store.Rewind();
    EXPECT_EQ(Deliver(store), 1);
}

TEST(ImageStore, KeepsWhatIsLockedOrInUse)
{
    ImageStore store;
    const int first = store.Allocate(4, 4, 8).id, second = store.Allocate(4, 4, 8).id;
    for (const int id : {first, second, first}) store.AddToSequence(id);
    // Locks are counted: two locks and one unlock leave the image locked.
    store.LockImage(second);
    store.LockImage(second);
    store.UnlockImage(second);
    EXPECT_EQ(CodeOf([&] { store.Free(second); }), error::imageLocked);
    EXPECT_EQ(CodeOf([&] { store.ClearSequence(); }), error::imageLocked);
    EXPECT_EQ(codeOfUse(store, second), error::imageLocked);
    EXPECT_EQ(store.Sequence(), (std::vector{first, second, first}));
    {
        // An application's code inside a delivery must not wait for that very delivery.
        auto target = store.NextFree();
        EXPECT_EQ(CodeOf([&] { store.Free(first); }), error::imageLocked);
        EXPECT_EQ(codeOfUse(store, first), error::imageLocked);
    }
    // Possible now that the target is gone. It removes both places of first from the ring.
    store.Free(first);
    EXPECT_EQ(store.Sequence(), std::vector{second});
    EXPECT_EQ(codeOfUse(store, first), error::unknownImage);
}

TEST(ThreadsImageQueue, CancelWakesOnlyOneWaitingThread)
{
    ImageStore store;
    ImageQueue queue(store);
    queue.Init();
    std::atomic<int> cancelled = 0;
    {
        const auto wait = [&] {
            cancelled += queue.WaitForNext(60000, nullptr) == ImageQueue::Wait::Cancelled;
        };
        std::jthread first(wait), second(wait);
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        queue.Cancel();
        // Ends the wait of a thread that the cancel didn't wake, so the join at the end of the
        // block doesn't take up to 60 s.
        for (int i = 0; i < 2; i++) queue.Push(0);
    }
    EXPECT_LE(cancelled, 1);
}

// Frames, locks, ring changes and frees in any order; the sanitizers watch the pixels.
TEST(ThreadsImageStore, SurvivesEverythingAtOnce)
{
    constexpr int rounds = 2000, images = 12;
    ImageStore store;
    std::atomic<bool> stop = false;
    std::jthread frames([&] {
        while (!stop) {
            if (auto target = store.NextFree()) {
                Image &image = **target;
                // Marks each image with its own number, so the reader can notice pixels that
                // belong to another one.
                std::memset(image.pixels, image.id, image.bytes);
                image.frame.frameNumber = 10 * static_cast<unsigned>(image.id);
                store.Deliver(std::move(*target));
            }
            std::this_thread::yield();
        }
    });
    std::jthread reader([&] {
        while (!stop) {
            const int id = store.GetProgress().last;
            Attempt([&] {
                const ImageLock lock(store, id);
                const auto image = store.Find(id);
                if (!image || image->frame.frameNumber == 0) return;
                EXPECT_EQ(image->pixels[image->bytes - 1], id);
                EXPECT_EQ(image->frame.frameNumber, 10u * static_cast<unsigned>(id));
            });
            std::this_thread::yield();
        }
    });
    for (int i = 0; i < rounds; i++) {
        store.AddToSequence(store.Allocate(64, 16, 8).id);
        if (i % 7 == 0) Attempt([&] { store.ClearSequence(); });
        if (i % 500 == 0) store.Rewind();
        if (i < images) continue;
        // From round 12 on, each round adds one image and frees one. 5 and 12 have no common
        // factor, so 12 rounds in a row free twelve different numbers: 1, 6, 11, 4 and so on.
        const int victim = 1 + 5 * i % images;
        while (CodeOf([&] { store.Free(victim); }) == error::imageLocked) std::this_thread::yield();
    }
    // The threads end only when they see stop, and their destructors join them, so it has to be
    // set before the test returns.
    stop = true;
}
