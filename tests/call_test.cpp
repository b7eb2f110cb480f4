// The wrapper around each export, and the lock of each handle.
#include "api/call.h"
#include "cameraevents.h"
#include "core/insidecall.h"
#include <barrier>
#include <fstream>
#include <gtest/gtest.h>
#include <thread>
#include <unistd.h>

TEST(Call, AnswersOfFormerHardware)
{
    EXPECT_EQ(vx_SetHue(0, 5), 1);
    EXPECT_EQ(vx_SetHue(128, 5), 1);
    const auto camera = std::make_shared<CDevice>();
    const auto handle = static_cast<uint32_t>(CLibrary::Instance().Add(camera));
    EXPECT_EQ(vx_SetVideoMode(handle, VX_QUERY), 3);
    EXPECT_EQ(camera->lastError, 0);
    EXPECT_EQ(vx_SetHue(handle, 5), VX_INVALID_PARAMETER);
    int32_t last = 0;
    const char *text = nullptr;
    EXPECT_EQ(vx_GetError(handle, &last, &text), 0);
    EXPECT_EQ(last, VX_INVALID_PARAMETER);
    EXPECT_STREQ(text, "An invalid parameter was specified");
    EXPECT_EQ(vx_SetDisplaySize(handle), 0);
    EXPECT_EQ(camera->lastError, 32);
    EXPECT_EQ(vx_SetVideoCrossbar(handle, 0x18000), 0);
    EXPECT_EQ(vx_SetVideoCrossbar(handle, 0x7FFF), VX_INVALID_PARAMETER);
    EXPECT_EQ(vx_SetScaler(handle, 1.0F), VX_INVALID_PARAMETER);
    EXPECT_EQ(vx_TransferImage(handle), VX_NO_MEMORY_BOARD);
    CLibrary::Instance().Remove(static_cast<int>(handle));
    EXPECT_EQ(vx_SetHue(handle, VX_QUERY), 1);
}

TEST(Call, ACommandGetsOnlyRecordsThatItsRowsTake)
{
    static constexpr CommandOf<size_t &> table[] = {
        Row(1, [](size_t &seen) { seen = 100; }),
        Row(2, [](size_t &seen, uint32_t &) { seen = 4; }),
        Row(2, [](size_t &seen, uint64_t) { seen = 8; }),
        Row(3, [](size_t &seen, uint64_t &, uint32_t size) { seen = size; }),
        Row(4, [](size_t &seen, std::span<uint32_t> list) { seen = list.size(); }),
        Row(5, [](size_t &seen, uint32_t *) { seen = 500; }),
    };
    enum : int { unknown = -5, wrongSize = -32, null = -33 };
    constexpr struct {
        uint32_t number, size;
        bool given, sizeFirst;
        int result;
    } cases[] = {
        {1, 7, false, true, 100},       {2, 4, true, false, 4},          {2, 8, true, false, 8},
        {2, 6, true, false, wrongSize}, {2, 6, false, false, null},      {2, 6, false, true, wrongSize},
        {2, 4, false, true, null},      {3, 7, true, false, wrongSize},  {3, 13, true, false, 13},
        {4, 12, true, false, 3},        {4, 13, true, false, wrongSize}, {5, 0, true, false, 500},
        {5, 4, false, true, null},      {6, 4, false, false, unknown},
    };
    for (const auto &row : cases) {
        uint64_t record[2] = {};
        size_t seen = 0;
        const int code = CodeOf([&] {
            RunCommand(table, {.null = error::nullPointer, .sizeFirst = row.sizeFirst}, seen, row.number,
                       row.given ? record : nullptr, row.size);
        });
        EXPECT_EQ(code ? -code : static_cast<int>(seen), row.result) << row.number << ' ' << row.size;
    }
}

// Calls on one handle run one after another, calls on different handles side by side.
TEST(ThreadsCall, EachHandleHasItsOwnLock)
{
    const int first = CLibrary::Instance().Add(std::make_shared<CDevice>());
    const int second = CLibrary::Instance().Add(std::make_shared<CDevice>());
    int calls = 0; // guarded by the first handle's lock alone
    std::barrier together(2);
    const auto work = [&](int own) {
        api::Call("both inside at once", own, [&](CDevice &) { together.arrive_and_wait(); });
        for (int i = 0; i < 1000; i++) api::Call("count", first, [&](CDevice &) { calls++; });
    };
    std::thread other(work, first);
    work(second);
    other.join();
    EXPECT_EQ(calls, 2000);
}

bool IsAsleep(pid_t thread)
{
    std::ifstream status("/proc/self/task/" + std::to_string(thread) + "/status");
    const std::string text(std::istreambuf_iterator<char>(status), {});
    return text.find("State:\tS") != text.npos;
}

// A thread that makes one long call after another doesn't keep others out, even if they have just come.
TEST(ThreadsCall, CallsComeInTheirOrder)
{
    const int handle = CLibrary::Instance().Add(std::make_shared<CDevice>());
    int turns = 0, inOrder = 0; // under the handle's lock
    for (int i = 1; i <= 20; i++) {
        auto held = std::make_unique<CameraApiLock>(handle);
        std::this_thread::sleep_for(std::chrono::milliseconds(2)); // short calls may go before others
        std::atomic<pid_t> id = 0;
        std::jthread other([&] {
            id = ::gettid();
            api::Call("next", handle, [&](CDevice &) { turns++; });
        });
        while (!id || !IsAsleep(id)) std::this_thread::yield(); // nearly always in its wait for the handle
        held.reset();
        held = std::make_unique<CameraApiLock>(handle);
        inOrder += turns == i;
        held.reset();
    }
    EXPECT_GT(inOrder, 10);
}

TEST(ThreadsCall, ACallbackGivesUpInsteadOfWaitingForItsOwnCaller)
{
    const int handle = CLibrary::Instance().Add(std::make_shared<CDevice>());
    CameraApiLock held(handle);
    std::thread([=] {
        InsideCallback callback;
        EXPECT_EQ(vx_SetDisplaySize(handle), 1000 + error::accessDenied);
    }).join();
    EXPECT_EQ(vx_SetDisplaySize(handle), 0); // the holder itself may call on
}
