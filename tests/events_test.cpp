// Events and messages of a camera.
#include "api/frame.h"
#include <gtest/gtest.h>
#include <sys/eventfd.h>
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
    EXPECT_EQ(vx_InitEvent(handle, event, VX_EVENT_FRAME), 0);
    camera->events.Raise(0, 1);
    EXPECT_LT(::eventfd_read(descriptor, &count), 0);
    EXPECT_EQ(vx_EnableEvent(handle, VX_EVENT_FRAME), 0);
    camera->events.Raise(0, 1);
    camera->events.Raise(0, 1);
    camera->events.Raise(3, 1);
    EXPECT_EQ(::eventfd_read(descriptor, &count), 0);
    EXPECT_EQ(count, 2);

    int pipe[2];
    ASSERT_EQ(::pipe(pipe), 0);
    EXPECT_EQ(vx_InitEvent(handle, reinterpret_cast<void *>(static_cast<intptr_t>(pipe[1])), VX_EVENT_FRAME),
              125);
    EXPECT_EQ(vx_InitEvent(handle, event, 27), 125);
}

} // namespace
