// Images that stay in a network camera, and how such a camera sends.
#include "cameraevents.h"
#include "device/capture/cameraimages.h"
#include "devicedriver/simulation/driver.h"
#include "simulatedcameras.h"
#include "vexo.h"

namespace {

using namespace devicedriver;

class ThreadsCameraImages : public SimulatedCameras {
protected:
    void Open(const std::string &keys = "")
    {
        Connect("[Camera1]\nSensor=18\nBoard=0x81\nPicture=ramp\nPace=free\n" + keys);
        ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
        ASSERT_EQ(vx_SetColorMode(handle, VX_CM_MONO8), 0);
        ASSERT_EQ(vx_AllocImageMem(handle, 752, 480, 8, &pixels, &image), 0);
        ASSERT_EQ(vx_SetActiveImageMem(handle, pixels, image), 0);
        for (const uint32_t event : {VX_EVENT_IMAGES_KEPT, VX_EVENT_IMAGE_READY, VX_EVENT_RECONNECTED})
            Watch(handle, event);
    }
    ~ThreadsCameraImages() override { vx_ExitCamera(handle); }

    int Ask(uint32_t command, auto &&record)
    {
        return vx_ImageBuffer(handle, command, &record, sizeof record);
    }
    VxSequenceRange Sequences()
    {
        VxSequenceRange range{};
        EXPECT_EQ(Ask(VX_IMAGE_BUFFER_GET_SEQUENCES, range), 0);
        return range;
    }
    uint64_t FrameNumberOf(VxCameraImage kept)
    {
        EXPECT_EQ(Ask(VX_IMAGE_BUFFER_FETCH, kept), 0);
        EXPECT_EQ(Await(handle, VX_EVENT_IMAGE_READY), 0);
        VxImageInfo info{};
        EXPECT_EQ(vx_GetImageInfo(handle, image, &info, sizeof info), 0);
        return info.frame_number;
    }
    void KeepBurstsOf(uint32_t frames)
    {
        ASSERT_EQ(Set(vx_Transfer, VX_TRANSFER_SET_MODE, VX_TRANSFER_KEEP_IN_CAMERA), 0);
        ASSERT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_SOFTWARE | VX_TRIGGER_LIVE), 0);
        ASSERT_EQ(vx_Trigger(handle, VX_TRIGGER_SET_BURST, &frames, sizeof frames), 0);
    }
    void Trigger()
    {
        ASSERT_EQ(vx_ForceTrigger(handle), 0);
        ASSERT_EQ(Await(handle, VX_EVENT_IMAGES_KEPT), 0);
    }

    char *pixels = nullptr;
    int32_t image = 0;
};

TEST_F(ThreadsCameraImages, TriggeredImagesAreKeptFetchedAndFreed)
{
    Open();
    EXPECT_EQ(Ask(VX_IMAGE_BUFFER_GET_SEQUENCES, VxSequenceRange()), VX_NOT_SUPPORTED);
    KeepBurstsOf(3);
    ASSERT_EQ(vx_CaptureVideo(handle, VX_WAIT), 0); // doesn't wait for a frame, as they stay in the camera
    EXPECT_EQ(Ask(VX_IMAGE_BUFFER_GET_SEQUENCES, VxSequenceRange()), VX_FAILURE);
    for (int i = 0; i < 3; i++) Trigger();
    EXPECT_EQ(Set(vx_Transfer, VX_TRANSFER_SET_MODE, VX_TRANSFER_KEEP_IN_CAMERA), 0); // changes nothing
    const auto [first, last] = Sequences();
    ASSERT_EQ(last, first + 2);
    VxSequenceImages images{last, -7, -7, {}};
    EXPECT_EQ(Ask(VX_IMAGE_BUFFER_GET_IMAGES, images), 0);
    EXPECT_EQ(std::pair(images.first, images.last), std::pair(0, 2));
    EXPECT_EQ(pixels[100], 0);

    EXPECT_EQ(FrameNumberOf({first + 1, 2}), 6U);
    EXPECT_NE(pixels[100], 0);
    EXPECT_EQ(FrameNumberOf({first, 0}), 1U);
    EXPECT_EQ(Ask(VX_IMAGE_BUFFER_FETCH, VxCameraImage{first, 3}), VX_FAILURE);

    uint32_t one = 1; // now the first two of three count as taken before the trigger
    ASSERT_EQ(vx_Trigger(handle, VX_TRIGGER_SET_BURST, &one, sizeof one), 0);
    EXPECT_EQ(FrameNumberOf({last, -2}), 7U);

    EXPECT_EQ(Ask(VX_IMAGE_BUFFER_RELEASE, first + 1), 0);
    EXPECT_EQ(Sequences().first, last);
    images = {first, -7, -7, {}};
    EXPECT_EQ(Ask(VX_IMAGE_BUFFER_GET_IMAGES, images), VX_FAILURE);
    EXPECT_EQ(images.last, -7);
    EXPECT_EQ(vx_StopLiveVideo(handle, VX_WAIT), 0);
    EXPECT_EQ(Ask(VX_IMAGE_BUFFER_GET_SEQUENCES, VxSequenceRange()), VX_FAILURE);
}

TEST_F(ThreadsCameraImages, ASingleCaptureEndsWellAndItsImageIsTheOneThatWouldHaveCome)
{
    Open();
    ASSERT_EQ(vx_FreezeVideo(handle, VX_WAIT), 0);
    ASSERT_EQ(Await(handle, VX_EVENT_IMAGE_READY), 0);
    const std::string sent(pixels, 752 * 480);
    std::fill_n(pixels, sent.size(), 0);
    KeepBurstsOf(2);
    for (int i = 0; i < 2; i++) {
        ASSERT_EQ(vx_FreezeVideo(handle, VX_WAIT), 0);
        Trigger();
    }
    EXPECT_EQ(FrameNumberOf({Sequences().first, 0}), 1U);
    EXPECT_TRUE(std::string(pixels, sent.size()) == sent);
    VxCaptureErrors errors;
    ASSERT_EQ(vx_GetCaptureErrorInfo(handle, &errors, sizeof errors), 0);
    EXPECT_EQ(errors.total, 0U);

    ASSERT_EQ(vx_SetImageAOI(handle, 0, 0, 320, 240), 0); // kept images of another size would come garbled
    EXPECT_EQ(Ask(VX_IMAGE_BUFFER_GET_SEQUENCES, VxSequenceRange()), VX_FAILURE);
}

TEST_F(ThreadsCameraImages, TheListIsWhatAFullMemoryHolds)
{
    Open();
    constexpr uint32_t room = (64 << 20) / (752 * 480), burst = 100;
    KeepBurstsOf(burst);
    ASSERT_EQ(vx_CaptureVideo(handle, VX_DONT_WAIT), 0);
    for (int i = 0; i < 3; i++) Trigger();
    VxSequenceImages oldest{Sequences().first, 0, 0, {}};
    ASSERT_EQ(Ask(VX_IMAGE_BUFFER_GET_IMAGES, oldest), 0);
    EXPECT_EQ(oldest.first, int(2 * burst - room));
    EXPECT_EQ(FrameNumberOf({oldest.sequence, oldest.first}), 3 * burst - room + 1);
}

TEST_F(ThreadsCameraImages, ImagesAreFetchedAndFreedWhileFramesArrive)
{
    Open();
    ASSERT_EQ(vx_SetImageAOI(handle, 0, 0, 64, 32), 0);
    KeepBurstsOf(40);
    ASSERT_EQ(vx_CaptureVideo(handle, VX_DONT_WAIT), 0);
    Trigger();
    for (uint32_t i = 0; i < 20; i++) {
        uint32_t sequence = Sequences().first;
        ASSERT_EQ(vx_ForceTrigger(handle), 0);
        EXPECT_EQ(FrameNumberOf({sequence, 5}), 40 * i + 6);
        EXPECT_EQ(Ask(VX_IMAGE_BUFFER_RELEASE, sequence), 0);
        ASSERT_EQ(Await(handle, VX_EVENT_IMAGES_KEPT), 0);
    }
}

TEST_F(ThreadsCameraImages, ACameraThatComesBackKeepsImagesAgain)
{
    Open("Unplug=2\n");
    KeepBurstsOf(1);
    ASSERT_EQ(vx_CaptureVideo(handle, VX_DONT_WAIT), 0);
    for (int i = 0; i < 2; i++) Trigger();
    ASSERT_EQ(vx_ForceTrigger(handle), 0); // the camera goes, and the image comes when it is back
    ASSERT_EQ(Await(handle, VX_EVENT_RECONNECTED), 0);
    ASSERT_EQ(Await(handle, VX_EVENT_IMAGES_KEPT), 0);
    const auto [first, last] = Sequences();
    EXPECT_EQ(first, last); // the old ones are gone
    EXPECT_EQ(FrameNumberOf({last, 0}), 1U);
}

TEST_F(ThreadsCameraImages, ARefusedTransferSettingLeavesTheOldOne)
{
    Open();
    EXPECT_EQ(Get(vx_Transfer, VX_TRANSFER_GET_SUPPORTED), 33U);
    EXPECT_EQ(Get(vx_Transfer, VX_TRANSFER_GET_MODE_SUPPORTED), 3U);
    EXPECT_EQ(Set(vx_Transfer, VX_TRANSFER_SET_IMAGE_DELAY, 500), 0);
    EXPECT_EQ(Set(vx_Transfer, VX_TRANSFER_SET_PACKET_INTERVAL, 20), 0);
    EXPECT_EQ(Set(vx_Transfer, VX_TRANSFER_SET_PACKET_INTERVAL, UINT32_MAX), VX_INVALID_PARAMETER);
    EXPECT_EQ(Set(vx_Transfer, 1001, 0), VX_INVALID_PARAMETER);
    simulation::Driver::failAt = 1;
    EXPECT_EQ(Set(vx_Transfer, VX_TRANSFER_SET_IMAGE_DELAY, 500), 0); // needs no request
    EXPECT_EQ(Set(vx_Transfer, VX_TRANSFER_SET_IMAGE_DELAY, 600), VX_FAILURE);
    simulation::Driver::failAt = 1;
    EXPECT_NE(Set(vx_Transfer, VX_TRANSFER_SET_MODE, VX_TRANSFER_KEEP_IN_CAMERA), 0);
    EXPECT_EQ(Get(vx_Transfer, VX_TRANSFER_GET_IMAGE_DELAY), 500U);
    EXPECT_EQ(Get(vx_Transfer, VX_TRANSFER_GET_PACKET_INTERVAL), 20U);
    EXPECT_EQ(Get(vx_Transfer, VX_TRANSFER_GET_MODE), VX_TRANSFER_TO_HOST);
}

// A camera that accepts everything, and notes which images it was told to free.
struct Releases : EmulatedDriver {
    explicit Releases(std::vector<uint32_t> &handles) : handles(handles) { open = true; }
    Status Open() override { return status::success; }
    void Close() override {}
    Status IoControl(uint32_t code, std::span<std::byte> buffer) override
    {
        if (Request(code) != Request::WriteAbility) return status::success;
        const auto &record = *reinterpret_cast<ImageMemoryCommand *>(&buffer[sizeof(AbilityHeader)]);
        if (record.command == ImageMemoryCommand::release)
            for (int i = 0; i < record.list.count; i++) handles.push_back(+record.list.handles[i]);
        return status::success;
    }
    std::vector<uint32_t> &handles;
};

TEST(CameraImages, GapsRepeatedNoticesAndUnaskedFramesLeaveTheListTrue)
{
    std::vector<uint32_t> released, expected;
    CDriver driver(std::make_unique<Releases>(released));
    const CaptureFacts facts{.boardType = 0x81};
    CameraImages images(driver, facts);
    images.Apply({VX_TRANSFER_KEEP_IN_CAMERA});
    const auto report = [&](ImageNotice notice) {
        images.OnRecord({framestatus::transferFailure, 1, notice});
    };
    for (uint32_t i = 0; i < 70; i++) report({expected.emplace_back(100 + i), 5, i, i == 69});
    report({100, 5, 70, true});
    report({200, 6, 0, false});
    report({201, 7, 0, true, true, 0, 999});
    EXPECT_EQ(CodeOf([&] { images.GetImageRange(6); }), error::unspecified);

    images.OnRecord({0, 1, {}});
    images.TransferImage(7, 0);
    EXPECT_EQ(CodeOf([&] { images.TransferImage(7, 0); }), error::busy);

    EXPECT_EQ(CodeOf([&] { images.ReleaseSequencesUpTo(4); }), error::unspecified);
    EXPECT_TRUE(released.empty());
    EXPECT_EQ(CodeOf([&] { images.ReleaseSequencesUpTo(7); }), error::unspecified);
    EXPECT_EQ(released, expected);
    EXPECT_EQ(images.GetSequenceRange().first, 7U);
}

} // namespace
