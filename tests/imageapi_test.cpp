// Image memories and image files as an application uses them.
#include "core/library.h"
#include "device/device.h"
#include "simulatedcameras.h"
#include "vexo.h"
#include <cstring>
#include <filesystem>
#include <gtest/gtest.h>
#include <thread>
#include <utility>

namespace {

// Calls the vx_ functions with a handle as an application would, and plays the driver's part by
// reaching into the device behind that handle. The fixture adds a bare CDevice to the library and
// uses the number it gets as handle. Frames are made by taking an image with images.NextFree,
// handing it back through images.Deliver and telling capture.queue its number with Push. Calls
// that need a sensor go through OpenCamera first, which swaps the bare device for a simulated one.
// Codes from the error namespace come back through the API as 1000 plus their value.
struct ImageApi : SimulatedCameras {
    std::shared_ptr<CDevice> camera = std::make_shared<CDevice>();
    uint32_t handle = static_cast<uint32_t>(CLibrary::Instance().Add(camera));
    ~ImageApi() override { CLibrary::Instance().Remove(static_cast<int>(handle)); }

    // A simulated camera in place of the bare device, for calls that need a sensor.
    void OpenCamera()
    {
        Connect("[Camera1]\nSensor=19\n");
        // handle is 0 before vx_InitCamera gets its address, so the number of the removed device
        // is not passed in. camera still points to the bare device afterwards, so a test that
        // calls OpenCamera has to work through handle alone.
        CLibrary::Instance().Remove(static_cast<int>(std::exchange(handle, 0)));
        ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
    }

    struct Memory {
        char *address = nullptr;
        int32_t id = 0;
    };
    Memory Allocate(int width, int height, int bits)
    {
        Memory memory;
        EXPECT_EQ(vx_AllocImageMem(handle, width, height, bits, &memory.address, &memory.id), 0);
        return memory;
    }
};

} // namespace

TEST_F(ImageApi, NoImageIsLargerThanItsMemory)
{
    char pixels[64] = {}, *address = nullptr;
    int32_t id = 0;
    // The first image has 43 KB more than 64 bits can count.
    for (const auto &[width, height] : {std::pair(1200036901, 1921476754), std::pair(16385, 16384)}) {
        // Counted modulo 2^64, the first size would shrink to 43,216 bytes. The second is 16385 *
        // 16384 * 8 = 2,147,614,720 bytes, just above 2^31, so it is refused for its size alone.
        EXPECT_EQ(vx_AllocImageMem(handle, width, height, 64, &address, &id), VX_OUT_OF_MEMORY);
        // pixels has only 64 bytes, and registering a memory clears it, so the refusal has to come
        // before the first write.
        EXPECT_EQ(vx_SetAllocatedImageMem(handle, width, height, 64, pixels, &id), VX_OUT_OF_MEMORY);
    }
}

TEST_F(ImageApi, RingOfImages)
{
    char *active = nullptr, *last = nullptr;
    int32_t number = 0, id = 0;
    EXPECT_EQ(vx_GetActSeqBuf(handle, &number, &active, &last), 1000 + error::sequenceEmpty);
    EXPECT_EQ(vx_GetActiveImageMem(handle, &active, &id), VX_NO_IMAGE_MEMORY);

    const Memory a = Allocate(8, 4, 8), b = Allocate(8, 4, 8);
    EXPECT_EQ(vx_AddSeqBuf(handle, a.id), 0);
    EXPECT_EQ(vx_AddSeqBuf(handle, b.id), 0);
    EXPECT_EQ(vx_AddSeqBuf(handle, 3), 1000 + error::unknownImage);
    // NextFree offers a, the first in the ring. Delivering it makes a the last image and b the
    // active one; number is the active image's place counted from 1, hence 2.
    camera->images.Deliver(*camera->images.NextFree());
    EXPECT_EQ(vx_GetActSeqBuf(handle, &number, &active, &last), 0);
    EXPECT_EQ(std::tuple(number, active, last), std::tuple(2, b.address, a.address));

    EXPECT_EQ(vx_LockSeqBuf(handle, a.id, a.address), 0);
    EXPECT_EQ(vx_ClearSeqBufs(handle), VX_IMAGE_LOCKED);
    EXPECT_EQ(vx_FreeImageMem(handle, a.address, a.id), VX_IMAGE_LOCKED);
    EXPECT_EQ(vx_UnlockSeqBuf(handle, a.id, b.address), VX_FAILURE);
    EXPECT_EQ(vx_UnlockSeqBuf(handle, a.id, a.address), 0);
    // Setting an active memory replaces the ring by that one image: a can no longer be locked as
    // part of the sequence, and b is active and last at once, with number 1.
    EXPECT_EQ(vx_SetActiveImageMem(handle, b.address, b.id), 0);
    EXPECT_EQ(vx_LockSeqBuf(handle, a.id, a.address), 1000 + error::invalidChannel);
    EXPECT_EQ(vx_GetActSeqBuf(handle, &number, &active, &last), 0);
    EXPECT_EQ(std::tuple(number, active, last), std::tuple(1, b.address, b.address));

    EXPECT_EQ(vx_FreeImageMem(handle, a.address, b.id), VX_FAILURE);
    EXPECT_EQ(vx_FreeImageMem(handle, b.address, b.id), 0);
    EXPECT_EQ(vx_FreeImageMem(handle, b.address, b.id), VX_FAILURE);
}

TEST_F(ImageApi, ReportsWhatIsKnownOfAPicture)
{
    const Memory memory = Allocate(8, 4, 24);
    {
        auto image = camera->images.Use(memory.id);
        image->frame.deviceTime = 5;
        image->frame.systemTime = 133536503651234567; // in units of 100 ns
        image->frame.ioState = 0x2A5;
        image->frame.colorMode = VX_CM_BGR8_PACKED;
    }
    VxImageInfo info;
    std::memset(&info, 0xEE, sizeof info);
    // io_state takes the bytes 40 to 43, so 42 bytes hold half of it and 44 hold it whole.
    EXPECT_EQ(vx_GetImageInfo(handle, memory.id, &info, 42), 0);
    EXPECT_EQ(info.io_state, 0xEEEEEEEEu); // a field that fits only in part is left out
    EXPECT_EQ(vx_GetImageInfo(handle, memory.id, &info, 44), 0);
    // ioState 0x2A5 is reported in two parts: the last hex digit 5 here, and the 0x2A above it in
    // extra_io_state.
    EXPECT_EQ(info.io_state, 5u);
    EXPECT_EQ(info.width, 0xEEEEEEEEu);
    EXPECT_EQ(vx_GetImageInfo(handle, memory.id, &info, sizeof info), 0);
    EXPECT_EQ(info.device_time, 5u);
    // The count runs from the start of 1601 in UTC. Its last seven digits, 1234567, are 123.4567
    // ms and are cut to 123.
    const VxTime &t = info.system_time;
    EXPECT_EQ((std::vector{t.year, t.month, t.day, t.hour, t.minute, t.second, t.milliseconds}),
              (std::vector<uint16_t>{2024, 2, 29, 3, 19, 25, 123}));
    EXPECT_EQ(info.extra_io_state, 0x2A);
    EXPECT_EQ(info.pixel_format, 2u);
    EXPECT_EQ(info.reserved3[0], 0xEE);
    EXPECT_EQ(vx_GetImageInfo(handle, memory.id, &info, sizeof info + 1), VX_INVALID_PARAMETER);
    EXPECT_EQ(vx_GetImageInfo(handle, 7, &info, sizeof info), 1000 + error::unknownImage);
}

TEST_F(ImageApi, CountsBrightness)
{
    OpenCamera();
    // The histogram has three blocks of 256 counts, blue from 0, green from 256 and red from 512,
    // whichever order the pixels have. Grey modes count in the first block.
    const struct {
        int bits, mode;
        std::vector<uint8_t> pixels; // of two by two
        // The counts above 0, each behind its place. In MONO10 the bytes 0xFF, 3 are 1023, counted
        // at 1023 >> 2 = 255, and 4, 0 counts at 1. Five-bit colours are not widened: their
        // highest value is counted at 31, and the spare top bit has no effect.
        std::vector<std::pair<int, uint32_t>> counts;
    } cases[] = {
        {8, VX_CM_MONO8, {0, 0, 1, 255}, {{0, 2}, {1, 1}, {255, 1}}},
        {8, VX_CM_SENSOR_RAW8, {9, 1, 2, 7}, {{512 + 9, 1}, {256 + 1, 1}, {256 + 2, 1}, {7, 1}}},
        {24,
         VX_CM_BGR8_PACKED,
         {50, 100, 200, 50, 100, 200, 0, 0, 0, 0, 0, 0},
         {{0, 2}, {50, 2}, {256, 2}, {256 + 100, 2}, {512, 2}, {512 + 200, 2}}},
        {24,
         VX_CM_RGB8_PACKED,
         {200, 100, 50, 200, 100, 50, 0, 0, 0, 0, 0, 0},
         {{0, 2}, {50, 2}, {256, 2}, {256 + 100, 2}, {512, 2}, {512 + 200, 2}}},
        {16,
         VX_CM_BGR5_PACKED,
         {0xFF, 0x7F, 0xFF, 0xFF, 0, 0, 0, 0},
         {{0, 2}, {31, 2}, {256, 2}, {256 + 31, 2}, {512, 2}, {512 + 31, 2}}},
        {16, VX_CM_MONO16, {1, 171, 2, 171, 0, 0, 0, 0}, {{0, 2}, {171, 2}}},
        {10, VX_CM_MONO10, {0xFF, 3, 4, 0, 0, 0, 0, 0}, {{0, 2}, {1, 1}, {255, 1}}},
        {16, VX_CM_MONO12, {0xFF, 0xF, 0x10, 0, 0, 0, 0, 0}, {{0, 2}, {1, 1}, {255, 1}}},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.mode);
        const Memory memory = Allocate(2, 2, c.bits);
        std::memcpy(memory.address, c.pixels.data(), c.pixels.size());
        // One entry more than the 768 of a histogram: the 77 at the end has to survive, which
        // shows that nothing is written behind the counts.
        std::vector<uint32_t> counts(769, 77), expected(769, 0);
        // MONO8 writes the first 256 counts and leaves the rest untouched. The deeper grey modes
        // set the other 512 to 0.
        if (c.mode == VX_CM_MONO8) std::fill(expected.begin() + 256, expected.end(), 77);
        expected[768] = 77;
        for (const auto &[place, count] : c.counts) expected[place] = count;
        EXPECT_EQ(vx_GetImageHistogram(handle, memory.id, c.mode, counts.data()), 0);
        EXPECT_EQ(counts, expected);
    }
    uint32_t counts[768];
    const Memory memory = Allocate(4, 4, 24);
    EXPECT_EQ(vx_GetImageHistogram(handle, memory.id, VX_CM_MONO8, counts), VX_INVALID_PARAMETER);
    EXPECT_EQ(vx_GetImageHistogram(handle, memory.id, 40, counts), 1000 + error::invalidColorFormat);
    EXPECT_EQ(vx_GetImageHistogram(handle, 0, 1, counts), VX_INVALID_PARAMETER);
    EXPECT_EQ(vx_ExitCamera(handle), 0);
}

TEST_F(ImageApi, SavesAndLoadsFiles)
{
    namespace fs = std::filesystem;
    const fs::path folder =
        fs::path(testing::TempDir()) / ("vexo files " + std::to_string(handle) + std::to_string(::getpid()));
    fs::create_directories(folder);
    const std::string name = folder / "größe.bmp", missing = folder / "none" / "a.bmp";
    const Memory memory = Allocate(6, 4, 24), other = Allocate(6, 4, 24);
    std::memset(memory.address, 50, 6 * 4 * 3);

    EXPECT_EQ(vx_SaveImageEx(handle, name.c_str(), VX_FILE_BMP, 0), VX_NO_IMAGE_MEMORY);
    EXPECT_EQ(vx_SetActiveImageMem(handle, memory.address, memory.id), 0);
    EXPECT_EQ(vx_SaveImageEx(handle, name.c_str(), VX_FILE_BMP, 0), 0);
    EXPECT_EQ(vx_SaveImageEx(handle, name.c_str(), 3, 0), VX_INVALID_PARAMETER);
    EXPECT_EQ(vx_SaveImageEx(handle, nullptr, VX_FILE_BMP, 0), VX_CANCELLED);
    EXPECT_EQ(vx_SaveImageEx(handle, missing.c_str(), VX_FILE_BMP, 0), 1000 + error::pathNotFound);
    EXPECT_EQ(vx_SaveImageMemEx(handle, name.c_str(), memory.address, other.id, VX_FILE_BMP, 0), VX_FAILURE);

    Memory loaded;
    EXPECT_EQ(vx_LoadImageMem(handle, name.c_str(), &loaded.address, &loaded.id), 0);
    EXPECT_EQ(loaded.id, 3);
    EXPECT_EQ(std::memcmp(loaded.address, memory.address, 6 * 4 * 3), 0);
    EXPECT_EQ(vx_FreeImageMem(handle, loaded.address, loaded.id), 0);
    EXPECT_NE(vx_LoadImageMem(handle, missing.c_str(), &loaded.address, &loaded.id), 0);
    // A failed load overwrites both results, so the pair that was just freed can't be used by
    // mistake.
    EXPECT_EQ(std::pair(loaded.address, loaded.id), std::pair(static_cast<char *>(nullptr), -1));

    // vx_ImageFile saves and loads all types of file.
    const std::u16string wide = fs::path(folder / "größe.png").u16string();
    Memory source = memory;
    VxImageFile file = {};
    file.name = wide.c_str();
    file.type = VX_FILE_PNG;
    file.memory = &source.address;
    file.id = &source.id;
    EXPECT_EQ(vx_ImageFile(handle, VX_IMAGE_FILE_LOAD, &file, sizeof file), 1000 + error::pathNotFound);
    EXPECT_EQ(vx_ImageFile(handle, VX_IMAGE_FILE_SAVE, &file, sizeof file), 0);
    file.memory = &loaded.address;
    file.id = &loaded.id;
    EXPECT_EQ(vx_ImageFile(handle, VX_IMAGE_FILE_LOAD, &file, sizeof file), 0);
    EXPECT_EQ(loaded.address[0], 50);
    // Without a memory in the structure, the load goes into the active one. It is cleared first,
    // so the 50 in its last byte can only come from the file.
    std::memset(memory.address, 0, 6 * 4 * 3);
    file.memory = nullptr;
    EXPECT_EQ(vx_ImageFile(handle, VX_IMAGE_FILE_LOAD, &file, sizeof file), 0);
    EXPECT_EQ(memory.address[6 * 4 * 3 - 1], 50);
    EXPECT_EQ(vx_ImageFile(handle, 7, &file, sizeof file), VX_NOT_SUPPORTED);
    EXPECT_EQ(vx_ImageFile(handle, VX_IMAGE_FILE_LOAD, &file, 60), VX_INVALID_PARAMETER);
    fs::remove_all(folder);
}

// A picture is the application's from the queue on, even when the others are discarded while it comes.
TEST_F(ImageApi, DiscardingSparesThePictureToCome)
{
    const Memory memory = Allocate(8, 4, 8);
    vx_AddSeqBuf(handle, memory.id);
    vx_InitImageQueue(handle, 0);
    // The image is filled but its number hasn't reached the queue, which is the moment when the
    // discard below comes.
    camera->images.Deliver(*camera->images.NextFree());
    EXPECT_EQ(vx_ImageQueue(handle, VX_IMAGE_QUEUE_DISCARD, nullptr, 0), 0);
    camera->capture.queue.Push(memory.id);
    EXPECT_FALSE(camera->images.NextFree());
}

// Whatever happens to the queue, an image that the application has locked itself takes no frame.
TEST_F(ImageApi, QueueLeavesTheLocksOfTheApplicationAlone)
{
    const Memory taken = Allocate(8, 4, 8), waits = Allocate(8, 4, 8), other = Allocate(8, 4, 8);
    // Lists the images of the ring that are not held. Use fails for a locked one, and otherwise
    // its own hold ends within the Attempt.
    const auto free = [&] {
        std::vector<int> ids;
        for (const int id : camera->images.Sequence())
            if (Attempt([&] { camera->images.Use(id); })) ids.push_back(id);
        return ids;
    };
    for (const Memory &memory : {taken, waits, other}) vx_AddSeqBuf(handle, memory.id);
    for (const int end : {VX_IMAGE_QUEUE_EXIT, VX_IMAGE_QUEUE_INIT}) {
        vx_InitImageQueue(handle, 0);
        for (const Memory &memory : {taken, waits, other}) camera->capture.queue.Push(memory.id);
        // These two are now held twice, by the queue and by the application; other is held by the
        // queue alone.
        for (const Memory &memory : {taken, waits}) vx_LockSeqBuf(handle, memory.id, memory.address);
        EXPECT_EQ(vx_WaitForNextImage(handle, 0, nullptr, nullptr), 0);
        EXPECT_EQ(free(), std::vector<int>());
        EXPECT_EQ(vx_ImageQueue(handle, VX_IMAGE_QUEUE_DISCARD, nullptr, 0), 0);
        EXPECT_EQ(free(), std::vector{other.id});
        vx_UnlockSeqBuf(handle, waits.id, waits.address);
        EXPECT_EQ(free(), (std::vector{waits.id, other.id}));
        EXPECT_EQ(vx_ImageQueue(handle, static_cast<uint32_t>(end), nullptr, 0), 0);
        EXPECT_EQ(free(), (std::vector{waits.id, other.id}));
        // One unlock is enough, since the end of the queue gave up its own hold on the image it
        // had handed out. All three are free again for the next round.
        vx_UnlockSeqBuf(handle, taken.id, taken.address);
        EXPECT_EQ(free(), (std::vector{taken.id, waits.id, other.id}));
    }
}

TEST_F(ImageApi, HandsOutPicturesInOrder)
{
    char *address = nullptr;
    int32_t id = 0;
    const auto wait = [&](uint32_t milliseconds) {
        return vx_WaitForNextImage(handle, milliseconds, &address, &id);
    };
    const auto command = [&](uint32_t number, uint32_t value = 0) {
        return vx_ImageQueue(handle, number, &value, sizeof value);
    };
    // Passes the next free image through store and queue. A sign of -1 pushes its number negated,
    // which marks the picture as damaged.
    const auto deliver = [&](int sign) {
        auto image = camera->images.NextFree();
        const int filled = (*image)->id;
        camera->images.Deliver(std::move(*image));
        camera->capture.queue.Push(sign * filled);
    };
    const Memory a = Allocate(8, 4, 8), b = Allocate(8, 4, 8), c = Allocate(8, 4, 8);
    for (const Memory &memory : {a, b, c}) vx_AddSeqBuf(handle, memory.id);

    EXPECT_EQ(wait(0), VX_FAILURE);
    EXPECT_EQ(vx_InitImageQueue(handle, 1), VX_INVALID_PARAMETER);
    EXPECT_EQ(vx_InitImageQueue(handle, 0), 0);
    EXPECT_EQ(wait(0), VX_TIMED_OUT);
    deliver(1);
    deliver(-1);
    deliver(1);
    uint32_t count = 0;
    EXPECT_EQ(vx_ImageQueue(handle, VX_IMAGE_QUEUE_GET_COUNT, &count, sizeof count), 0);
    EXPECT_EQ(count, 3u);
    EXPECT_EQ(vx_FreeImageMem(handle, c.address, c.id), VX_IMAGE_LOCKED);
    EXPECT_EQ(command(VX_IMAGE_QUEUE_DROP_NEWEST, 1), 0);
    EXPECT_EQ(vx_FreeImageMem(handle, c.address, c.id), 0);

    VxNextImage next = {0, 0, &address, &id};
    EXPECT_EQ(vx_ImageQueue(handle, VX_IMAGE_QUEUE_WAIT, &next, 20), VX_INVALID_PARAMETER);
    EXPECT_EQ(vx_ImageQueue(handle, VX_IMAGE_QUEUE_WAIT, &next, sizeof next), 0);
    EXPECT_EQ(std::pair(address, id), std::pair(a.address, a.id));
    EXPECT_EQ(wait(0), 3); // damaged on its way
    EXPECT_EQ(id, b.id);
    // 0 stands for a frame that got no image. A damaged picture is still handed out with its
    // memory, a lost one comes with null and 0.
    camera->capture.queue.Push(0);
    EXPECT_EQ(wait(0), 3); // lost
    EXPECT_EQ(std::pair(address, id), std::pair(static_cast<char *>(nullptr), 0));
    EXPECT_EQ(command(9), VX_INVALID_PARAMETER);

    // A call that waits does not keep others from the camera.
    std::atomic<bool> woken = false;
    // The cancel below is repeated until this thread has returned, so it doesn't matter whether
    // the thread waits yet when the first one comes. woken is declared before the thread, whose
    // destructor joins it before woken goes.
    std::jthread waiting([&] {
        EXPECT_EQ(vx_WaitForNextImage(handle, 60000, nullptr, nullptr), VX_CANCELLED);
        woken = true;
    });
    while (!woken) command(VX_IMAGE_QUEUE_CANCEL);

    // Pictures that were taken and never unlocked are free again with the next queue.
    EXPECT_EQ(vx_FreeImageMem(handle, a.address, a.id), VX_IMAGE_LOCKED);
    EXPECT_EQ(vx_InitImageQueue(handle, 0), 0);
    EXPECT_EQ(vx_FreeImageMem(handle, a.address, a.id), 0);
}
