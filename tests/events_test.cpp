// Events and messages of a camera.
#include "api/call.h"
#include <gtest/gtest.h>
#include <sys/eventfd.h>
#include <thread>
#include <tuple>
#include <unistd.h>

namespace {

class Events : public ::testing::Test {
protected:
    const std::shared_ptr<CDevice> camera = std::make_shared<CDevice>();
    const uint32_t handle = static_cast<uint32_t>(CLibrary::Instance().Add(camera));
    ~Events() override { CLibrary::Instance().Remove(static_cast<int>(handle)); }
};

TEST_F(Events, SetTheApplicationsDescriptorWhileTheyAreEnabled)
{
    const int descriptor = ::eventfd(0, EFD_NONBLOCK);
    void *event = reinterpret_cast<void *>(static_cast<intptr_t>(descriptor));
    eventfd_t count;
    EXPECT_EQ(vx_InitEvent(handle, event, VX_EVENT_IMAGE_READY), 0);
    camera->events.Raise(0, 1);
    EXPECT_LT(::eventfd_read(descriptor, &count), 0);
    EXPECT_EQ(vx_EnableEvent(handle, VX_EVENT_IMAGE_READY), 0);
    camera->events.Raise(0, 1);
    camera->events.Raise(0, 1);
    camera->events.Raise(3, 1);
    EXPECT_EQ(::eventfd_read(descriptor, &count), 0);
    EXPECT_EQ(count, 2);

    int pipe[2];
    ASSERT_EQ(::pipe(pipe), 0);
    EXPECT_EQ(
        vx_InitEvent(handle, reinterpret_cast<void *>(static_cast<intptr_t>(pipe[1])), VX_EVENT_IMAGE_READY),
        VX_INVALID_PARAMETER);
    EXPECT_EQ(vx_InitEvent(handle, event, 27), VX_INVALID_PARAMETER);
}

TEST_F(Events, AreAwaitedByNumber)
{
    constexpr uint32_t frame = VX_EVENT_IMAGE_READY, sequence = VX_EVENT_RING_FILLED;
    const auto call = [&](uint32_t command, uint32_t id) {
        return vx_Event(handle, command, &id, sizeof id);
    };
    const auto wait = [&](bool all) {
        const uint32_t ids[] = {frame, sequence};
        VxEventWaitMany record{ids, 2, all, 1, 0, 0};
        const int code = vx_Event(handle, VX_EVENT_WAIT, &record, sizeof record);
        return std::tuple(code, record.set_id, record.count);
    };
    VxEventInit events[] = {{frame, 0, 0}, {sequence, 1, 0}, {27, 0, 0}};
    EXPECT_EQ(vx_Event(handle, VX_EVENT_INIT, events, 20), VX_INVALID_PARAMETER);
    EXPECT_EQ(vx_Event(0, VX_EVENT_INIT, events, 24), VX_FAILURE);
    EXPECT_EQ(vx_Event(handle, VX_EVENT_INIT, events, sizeof events), VX_NOT_SUPPORTED); // the last one
    EXPECT_EQ(call(VX_EVENT_SET, frame), VX_INVALID_PARAMETER);
    EXPECT_EQ(call(VX_EVENT_ENABLE, frame), 0);
    EXPECT_EQ(call(VX_EVENT_ENABLE, sequence), 0);

    EXPECT_EQ(std::get<0>(wait(false)), VX_TIMED_OUT);
    camera->events.Raise(VX_MESSAGE_IMAGE_READY, 1);
    EXPECT_EQ(call(VX_EVENT_SET, frame), 0);
    EXPECT_EQ(wait(false), std::tuple(0, frame, 2u));
    EXPECT_EQ(std::get<0>(wait(false)), VX_TIMED_OUT);
    camera->events.Raise(VX_MESSAGE_IMAGE_READY, 1);
    EXPECT_EQ(std::get<0>(wait(true)), VX_TIMED_OUT);
    camera->events.Raise(VX_MESSAGE_RING_FILLED, 1);
    EXPECT_EQ(wait(true), std::tuple(0, UINT32_MAX, 0u));
    EXPECT_EQ(wait(false), std::tuple(0, sequence, 0u)); // stays set until it is reset
    EXPECT_EQ(call(VX_EVENT_RESET, sequence), 0);

    EXPECT_EQ(call(VX_EVENT_DISABLE, sequence), 0);
    std::jthread sets([&] {
        uint32_t ids[] = {frame, sequence};
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        EXPECT_EQ(vx_Event(handle, VX_EVENT_SET, ids, sizeof ids), VX_INVALID_PARAMETER);
    });
    VxEventWait one{frame, 60'000, 0, 0};
    EXPECT_EQ(vx_Event(handle, VX_EVENT_WAIT, &one, sizeof one), 0);

    std::jthread closes([&] { camera->events.userEvents.CloseAll(); });
    VxEventWait endless{frame, UINT32_MAX, 0, 0};
    EXPECT_NE(vx_Event(handle, VX_EVENT_WAIT, &endless, sizeof endless), 0);
}

} // namespace
