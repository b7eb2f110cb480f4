// The driver of cameras behind the SDK, on the stand-in: their frames, and what becomes of each request.
#include "cameraevents.h"
#include "capturecamera.h"
#include "core/library.h"
#include "device/cameralist.h"
#include "devicedriver/talvo/features.h"
#include "driverbetween.h"
#include "simulatedcameras.h"
#include "standin.h"

using namespace devicedriver;
using namespace std::chrono_literals;

namespace {

// The frame check counts one byte a pixel, so a whole frame has 64 * 8 = 512 bytes.
constexpr int width = 64, height = 8;

// Open plugs in one simulated camera and puts a driver and its capture on top of it. Both camera
// and features are empty until then, so a test calls Open before it touches either. Requests go
// straight to the driver, while frames and losses are read from the capture.
class SdkDriver : public SimulatedCameras {
protected:
    // The keys land at the end of the [Camera1] section, so each needs its own line break. A
    // failed ASSERT leaves just this function, not the test that called it.
    void Open(const std::string &keys)
    {
        Connect("[Camera1]\nBoard = 0xE1\nSensor = 19\nPicture = ramp\n" + keys);
        // Goes before the list is read, because a camera behind the SDK gets on the list by this
        // switch.
        CLibrary::Instance().talvoCompatibility = 1;
        const auto cameras = CCameraList::Instance().Read();
        ASSERT_EQ(cameras.size(), 1U);
        camera.emplace(CCameraList::Instance().CreateDeviceDriver(cameras[0].deviceIndex), width, height);
        features = camera->driver.GetFeatures();
        // The frames have to match the size that the capture and its images are made for.
        features->Set("Width", width);
        features->Set("Height", height);
        camera->capture.SetRoom({10, 0});
        camera->AddImages(4, width, height);
        camera->capture.SetTiming(5000, 1); // no time-outs on a busy machine
    }

    uint32_t Frames() const { return camera->CountOf(CaptureEvent::Frame); }
    // The goal is worked out once, when the lambda is made, so frames that came before the call
    // don't count.
    bool FramesCome(uint32_t count = 3)
    {
        return Soon([this, wanted = Frames() + count] { return Frames() >= wanted; });
    }
    // The low byte of the class is the index, so higher bits in a code make no difference.
    uint32_t Errors(uint32_t errorClass) const // VX_LOST_..., or one that only the driver reports
    {
        return camera->capture.GetCaptureStatus().by_class[errorClass & 0xFF];
    }

    // The selector has to be set first, since one name stands for a value per entry: LineSource,
    // for one, differs between Line2 and Line3.
    template <class Type = std::string> Type Of(const char *selector, const char *entry, const char *name)
    {
        features->Select(selector, entry);
        return features->Get<Type>(name);
    }
    // The record is a copy, so an answer written into it is lost; Block is the way to read one.
    KEM_RETURN_CODE Send(Request request, auto record)
    {
        return CodeOf([&] { camera->driver.Control(request, record); });
    }
    // The driver writes its answer into this copy, which goes back to the caller. A failure isn't
    // turned into a code as in Send.
    Packet Block(Packet packet)
    {
        camera->driver.Control(Request::ControlBlock, packet);
        return packet;
    }

    // Declared before features, so the features are let go first when the test object is
    // destroyed.
    std::optional<CaptureCamera> camera;
    std::shared_ptr<talvo::Features> features;
};
using ThreadsSdkDriver = SdkDriver;

// ---- Frames

TEST_F(SdkDriver, FramesComeInOrderAndWhole)
{
    Open("Pace = free\n");
    // Static, so that a lambda without captures can reach them.
    static std::atomic<uint32_t> frames, wrong;
    const auto check = [](void *, VxRawFrame *frame, uint32_t *) {
        const auto *pixels = static_cast<const uint8_t *>(frame->source);
        const uint32_t number = frames++;
        // The ramp rises by 1 a column, 2 a row and 1 a frame, modulo 256: the last pixel of frame
        // 0 is 63 + 14 = 77, that of frame 200 is 277 - 256 = 21. A lost frame shifts the count
        // against the picture, so the ones after it are wrong too.
        wrong += frame->source_bytes != width * height || pixels[0] != uint8_t(number) ||
                 pixels[width * height - 1] != uint8_t(number + width - 1 + 2 * (height - 1));
        return 0;
    };
    camera->capture.RegisterImageCallback({check, nullptr});
    camera->capture.CaptureVideo(0);
    EXPECT_TRUE(FramesCome(100'000));
    camera->capture.StopCapture();
    EXPECT_EQ(wrong, 0U);
    EXPECT_EQ(camera->capture.GetCaptureStatus().total, 0U);
    EXPECT_FALSE(features->Get<bool>("TLParamsLocked"));
}

TEST_F(SdkDriver, SingleFramesEndWithTheirFrameTheirLossOrTheirTime)
{
    Open("Pace = free\nLose = 3\n");
    // Lose = 3 spoils the third picture; the fourth shows that a loss doesn't stay with the
    // camera.
    for (const KEM_RETURN_CODE code : {error::none, error::none, error::transfer, error::none})
        EXPECT_EQ(CodeOf([&] { camera->capture.FreezeVideo(1); }), code);
    EXPECT_EQ(Errors(VX_LOST_INCOMPLETE), 1U);

    camera->capture.SetTriggerMode(VX_TRIGGER_RISING); // without any signal on the line
    // Without a trigger no frame comes, so this limit is what ends the picture.
    camera->capture.SetUserTimeout(40);
    EXPECT_EQ(CodeOf([&] { camera->capture.FreezeVideo(1); }), error::timeout);
    EXPECT_EQ(Errors(VX_LOST_TIMEOUT), 1U);
    // The lock may outlast the failed call by a moment, hence the wait.
    EXPECT_TRUE(Soon([&] { return !features->Get<bool>("TLParamsLocked"); }));
}

TEST_F(SdkDriver, TheFirstFrameAfterAStartHasTwiceTheTime)
{
    Open("StartDelay = 600\nReverseX = locked 0\n");
    // The delay of 600 ms is more than one allowance of 545 ms but less than two, 1090 ms, so the
    // first picture succeeds just because its time is doubled.
    camera->capture.SetTiming(1, 5.5); // 545 ms for a frame
    EXPECT_EQ(CodeOf([&] { camera->capture.FreezeVideo(1); }), error::none);
    EXPECT_EQ(CodeOf([&] { camera->capture.FreezeVideo(20); }), error::timeout)
        << "a caller's own limit holds";
    camera->capture.StopCapture();
    camera->capture.ResetCaptureStatus();
    camera->capture.CaptureVideo(1);
    // The restart after the pause brings the start delay again, so the double time has to hold
    // there too, or a time-out is counted.
    features->Set("ReverseX", true); // this feature is locked while frames come, so they pause
    EXPECT_TRUE(FramesCome());
    EXPECT_EQ(Errors(VX_LOST_TIMEOUT), 0U);
}

TEST_F(SdkDriver, AllPicturesShareOneStreamAndItsBuffers)
{
    Open("Pace = free\n");
    camera->capture.FreezeVideo(1);
    for (const char *again : {"DataStreamDescriptor_OpenDataStream", "DataStream_AnnounceBuffer"}) {
        // Armed for the next call of this entry. If the three pictures don't call it, the failure
        // can't strike and disarming returns false: the stream and buffers of the first picture
        // are still in use.
        FailSdkCall(again, 1);
        for (int i = 0; i < 3; i++) camera->capture.FreezeVideo(1);
        EXPECT_FALSE(FailSdkCall("", 0)) << again;
    }
}

TEST_F(SdkDriver, FramesWithoutASlotAreReportedOnceAndNotAgainAtTheNextStart)
{
    Open("AcquisitionFrameRate = 5000 1 5000\nExposureTime = 20 20 100\n");
    // While this is true the callback blocks and the slots stay taken.
    static std::atomic<bool> holds = true;
    camera->capture.RegisterImageCallback(
        {[](void *, auto *, auto *) { return holds.wait(true), 0; }, nullptr});
    camera->capture.CaptureVideo(0);
    // The count stands at byte 6 of the answer. Once it equals the number of frames that may be in
    // flight, no slot is left.
    const auto taken = [&] { return Block(Packet(Packet::CountTriggers)).Get<uint32_t>(6); };
    EXPECT_TRUE(Soon([&] { return taken() == camera->capture.MaxFramesInFlight(); }));
    // At 5000 frames a second, 50 ms bring some 250 frames.
    std::this_thread::sleep_for(50ms); // meanwhile the camera sends frames that find no slot
    // The value has to change before the wake-up, because a woken wait checks it and goes back to
    // sleep on the old one.
    holds = false;
    holds.notify_all();
    EXPECT_TRUE(Soon([&] { return Errors(VX_LOST_DROPPED) > 0; }));
    camera->capture.StopCapture();

    camera->capture.ResetCaptureStatus();
    // Two new starts, neither of which may count the gap that the lost frames left behind.
    camera->capture.FreezeVideo(1);
    camera->capture.FreezeVideo(1);
    EXPECT_EQ(camera->capture.GetCaptureStatus().total, 0U);
}

TEST_F(SdkDriver, FramesDroppedOnTheirWayAreReportedInEachCapture)
{
    Open("Pace = free\nDrop = 0\n");
    // Two different numbers, so that losses carried over would show: the second capture would end
    // with 5 instead of 3.
    for (const uint32_t dropped : {2, 3}) {
        camera->capture.ResetCaptureStatus();
        camera->capture.CaptureVideo(1);
        for (uint32_t i = 1; i <= dropped; i++) {
            // Setting Drop loses one more frame of the running capture. Waiting for its report
            // before the next one keeps the losses apart, so the count is exactly i.
            features->Set("Drop", 1);
            EXPECT_TRUE(Soon([&] { return Errors(VX_LOST_DROPPED) == i; })) << dropped;
        }
        EXPECT_TRUE(FramesCome());
        camera->capture.StopCapture();
        EXPECT_EQ(camera->capture.GetCaptureStatus().total, dropped);
    }
}

TEST_F(SdkDriver, AFrameDroppedJustBeforeTheCameraGoesIsReported)
{
    // Frame 100 is dropped and the camera goes with it, so no later frame can reveal the gap. The
    // 99 before it arrive.
    Open("Pace = free\nDrop = 100\nUnplug = 100\n"); // there are fewer slots
    static std::atomic<bool> started = false;
    // Holding the callback keeps slots taken, so the camera can't get as far as frame 100 before
    // CaptureVideo has returned.
    camera->capture.RegisterImageCallback(
        {[](void *, auto *, auto *) { return started.wait(false), 0; }, nullptr});
    camera->capture.CaptureVideo(0); // fails if the camera goes before it returns
    started = true;
    started.notify_all();
    EXPECT_TRUE(Soon([&] { return Errors(VX_LOST_DROPPED) == 1; }));
    EXPECT_EQ(Frames(), 99U);
    camera->capture.Interrupt();
}

TEST_F(ThreadsSdkDriver, LockedFeaturesAndTheFileAreWrittenWhileFramesGoOn)
{
    Open("Pace = free\nReverseX = locked 0\n");
    camera->capture.CaptureVideo(0);
    std::jthread other([&] {
        // The last i is 49, which is odd, so the feature ends as true.
        for (int i = 0; i < 50; i++) features->Set("ReverseX", i % 2 == 1);
    });
    const std::vector<std::byte> written(100, std::byte{7});
    // Twenty overlapping blocks of 100 bytes, starting at 50 to 69, fill bytes 50 to 168. The
    // bytes around them must still read 0xFF.
    for (uint32_t offset = 0; offset < 20; offset++)
        camera->driver.WriteMemory(MemoryPlace::User, 50 + offset, written);
    other.join();
    EXPECT_TRUE(FramesCome(50)); // more than there are slots
    EXPECT_TRUE(features->Get<bool>("ReverseX"));
    EXPECT_EQ(camera->capture.GetCaptureStatus().total, 0U);

    const auto file = camera->driver.ReadMemory<std::array<uint8_t, 512>>(MemoryPlace::User, 0);
    for (size_t i = 0; i < file.size(); i++) ASSERT_EQ(file[i], i >= 50 && i < 169 ? 7 : 0xFF) << i;
    // 413 + 100 = 513 is one byte past the 512 of the file. UINT32_MAX + 100 wraps to 99 in 32
    // bits and would look as if it fitted.
    for (const uint32_t offset : {413U, UINT32_MAX})
        EXPECT_THROW(camera->driver.WriteMemory(MemoryPlace::User, offset, written), KEMErrorException);
}

TEST_F(SdkDriver, AStreamThatBreaksOffIsReportedUnlessTheCameraWent)
{
    Open("Pace = free\n");
    for (const bool atRestart : {false, true}) {
        camera->capture.ResetCaptureStatus();
        camera->capture.CaptureVideo(1);
        // Armed after the start, so that a running capture is hit: the first round fails the wait
        // for a buffer, the second the restart that follows the pause for a new height.
        FailSdkCall(atRestart ? "DataStream_StartAcquisition" : "DataStream_WaitForFinishedBuffer", 1);
        if (atRestart) features->Set("Height", height / 2);
        EXPECT_TRUE(Soon([&] {
            return Errors(framestatus::brokenOff) == 1 && !camera->capture.IsCaptureRunning();
        })) << atRestart;
    }
    camera->capture.CaptureVideo(1);
    EXPECT_EQ(Send(Request::ReenumerateOwn, Word{0}), error::none);
    EXPECT_TRUE(Soon([&] { return Send(Request::DeviceStatus, DeviceStatus{}) == error::noCamera; }));
    // Unlike a broken stream, a lost camera leaves the live request standing, so the test has to
    // end it by Interrupt.
    EXPECT_TRUE(camera->capture.IsLiveRequested());
    camera->capture.Interrupt();
}

TEST_F(SdkDriver, WhicheverCallFailsTheNextCaptureWorks)
{
    Open("Pace = free\n");
    // Moves the failure one call further each round. The loop ends with a round in which it didn't
    // strike, but not before round 101.
    for (uint32_t call = 1;; call++) {
        FailSdkCall("", call);
        Attempt([&] {
            camera->capture.FreezeVideo(1);
            // Rooms of 10 and 11 take turns. This step is skipped when the picture before it
            // throws.
            camera->capture.SetRoom({10 + call % 2, 0}); // makes the library lend slots of another size
        });
        Attempt([&] { camera->capture.StopCapture(); });
        // Disarms before the check, which has to run undisturbed, and tells whether the failure
        // struck.
        const bool failed = FailSdkCall("", 0);
        ASSERT_EQ(CodeOf([&] { camera->capture.FreezeVideo(1); }), error::none) << call;
        ASSERT_EQ(Errors(VX_LOST_TIMEOUT), 0U) << call;
        if (!failed && call > 100) break;
    }
}

// ---- Requests

TEST_F(SdkDriver, TriggerAndFlashBecomeFeatures)
{
    Open("");
    CaptureConfiguration record{
        .trigger = 0x1020B, .inputLine = 2, .triggerDelay = 25, .io = {}, .geometry = {}};
    // With lines = 2 the flash goes to Line3 and Line2 is off, as the reads below show.
    record.io = {.mode = 0x1000F, .flashDelay = 2'000'000, .lines = 2};
    EXPECT_EQ(Send(Request::Configure, record), error::none);
    for (const auto &[name, entry] :
         {std::pair{"TriggerMode", "On"}, {"TriggerSource", "Line2"}, {"TriggerActivation", "FallingEdge"}})
        EXPECT_EQ(features->Get<std::string>(name), entry);
    EXPECT_EQ(features->Get<double>("TriggerDelay"), 25);
    EXPECT_EQ(features->Get<double>("FlashStartDelay"), 1'000'000);
    EXPECT_EQ(Of("LineSelector", "Line3", "LineSource"), "FlashActive");
    EXPECT_EQ(Of("LineSelector", "Line2", "LineSource"), "Off");
    const Packet flash = Block(Packet(Packet::GetFlashOutput));
    EXPECT_EQ((std::array{flash.Get<int>(6), flash.Get<int>(10), flash.Get<int>(14)}),
              (std::array{1, 0x7F, 7}));

    // The fifth value becomes the trigger delay and the sixth the duration of Counter0, which is
    // now the trigger source. The falling edge moves along to the trigger of the counter.
    EXPECT_EQ(Send(Request::Timeouts, TransferTimeouts{24, 0, 0, 0, 40, 4}), error::none);
    EXPECT_EQ(features->Get<std::string>("TriggerSource"), "Counter0Active");
    EXPECT_EQ(features->Get<double>("TriggerDelay"), 40);
    EXPECT_EQ(Of<int64_t>("CounterSelector", "Counter0", "CounterDuration"), 4);
    EXPECT_EQ(features->Get<std::string>("CounterTriggerActivation"), "FallingEdge");

    EXPECT_EQ(Send(Request::FlashRecord, IoRecord{.mode = 0x3000F}), error::none);
    EXPECT_TRUE(Of<bool>("LineSelector", "Line1", "LineStatus"));
    record.trigger = 7; // by software
    EXPECT_EQ(Send(Request::Configure, record), error::notSupported);
}

TEST_F(SdkDriver, LinesAndPulses)
{
    Open("");
    CDriver &driver = camera->driver;
    // Byte 2 is 8 in these packets and byte 3 holds the mask of lines.
    const auto ofLines = [](Packet::Command command, uint8_t mask) {
        return Packet(command).Put(2, uint8_t(8)).Put(3, mask);
    };
    driver.Send(ofLines(Packet::SetDirections, 2), 6);
    // Level 3 under mask 2 changes bit 1 alone: 3 & 2 = 2, which the reads with mask 3 get back.
    driver.Send(ofLines(Packet::SetLevels, 2).Put(4, uint8_t(3)), 6);
    EXPECT_EQ(Block(ofLines(Packet::GetDirections, 3)).Get(4), 2);
    EXPECT_EQ(Block(ofLines(Packet::GetLevels, 3)).Get(4), 2);
    EXPECT_FALSE(Of<bool>("UserOutputSelector", "UserOutput2", "UserOutputValue"));
    EXPECT_EQ(Block(Packet(Packet::GetDirections).Put(2, uint8_t(24))).Get<uint32_t>(6), 0x03030303U);

    Packet levels = ofLines(Packet::GetLevels, 3);
    FailSdkCall("IntegerNode_GetValue", 1);
    driver.Ask(levels, 8, 8); // the second try works

    // The period of 400'000 comes back as 20'000'000 / 400'000 = 50, and the width as a share of
    // it, 116'000 / 400'000 = 0.29.
    driver.Send(Packet(Packet::Pwm).Put(6, 400'000).Put(10, 116'000).Put(14, 1).Put(18, 0x8000), 22);
    const Packet pulses = Block(Packet(Packet::Pwm).Put(2, uint8_t(1)));
    EXPECT_EQ(pulses.Get<double>(6), 50);
    EXPECT_EQ(pulses.Get<double>(14), 0.29);
    EXPECT_EQ(Send(Request::FlashRecord, IoRecord{}), error::none); // off, which leaves the pulses alone
    EXPECT_EQ(Of("LineSelector", "Line1", "LineSource"), "PWM0");
    EXPECT_EQ(CodeOf([&] { driver.Send(Packet(Packet::Pwm), 22); }),
              error::invalidParameter); // without a period
    // The same question as above, but its answer has a double in bytes 14 to 21, which a record of
    // 18 bytes can't hold.
    EXPECT_EQ(Send(Request::ControlBlock, std::array<uint8_t, 18>{Packet::mark, Packet::Pwm, 1}),
              error::invalidParameter);
}

TEST_F(SdkDriver, MatrixPrescalerAndBus)
{
    Open("");
    CDriver &driver = camera->driver;
    // The nine values after the first are signed 12-bit numbers, limited to 1024 either way: 0x800
    // is -2048 and comes back as -1024, or 0xC00, and 0x7FF comes back as 0x400. Of 0x12100 the
    // low 12 bits remain, 0x100.
    driver.WriteAbility(8, std::array{1, 0x100, 0xF00, 0x800, 0x12100, 0, 0, 0, 0xFC0, 0x7FF});
    EXPECT_EQ(features->Get<std::string>("ColorCorrectionMode"), "Auto");
    features->Select("ColorCorrectionMatrix", "HQ");
    using Matrix = std::array<int, 9>;
    EXPECT_EQ(driver.ReadAbility<Matrix>(8), (Matrix{0x100, 0xF00, 0xC00, 0x100, 0, 0, 0, 0xFC0, 0x400}));
    // Breaks off the reading partway through the matrix. The selection made above must still be HQ
    // afterwards, in spite of the failure and the second try.
    FailSdkCall("FloatNode_GetValue", 4);
    driver.ReadAbility<Matrix>(8); // the second try works
    EXPECT_EQ(features->Get<std::string>("ColorCorrectionMatrix"), "HQ");

    driver.WriteAbility(0x4000, std::array{1, 3});
    EXPECT_EQ((driver.ReadAbility<std::array<int, 2>>(0x4000)), (std::array{1, 3}));

    driver.WriteRegister16(56, 4, 0xBEEF);
    EXPECT_EQ(ReadRegister16(driver, 56, 4), 0xBEEF);
    // A device that doesn't answer shows up as a time-out.
    EXPECT_EQ(CodeOf([&] { ReadRegister16(driver, 0x51, 4); }), error::timeout);
    uint8_t tooLong[9];
    EXPECT_EQ(CodeOf([&] { driver.ReadI2c(56, 0, 0, tooLong); }), error::notSupported);
}

TEST_F(SdkDriver, TransfersOnTheBusOfMoreThanEightBytesAreRefused)
{
    // The camera itself would take up to 64 bytes, so the limit of eight is the driver's own.
    Open("I2CDataLength = 1 0 64\n");
    std::array<uint8_t, 9> sent{1, 2, 3, 4, 5, 6, 7, 8, 9}, read{};
    const auto write = [&](size_t bytes) {
        return CodeOf([&] { camera->driver.WriteI2c(56, 0, 0, std::span(sent).first(bytes)); });
    };
    const auto readBack = [&](size_t bytes) {
        return CodeOf([&] { camera->driver.ReadI2c(56, 0, 0, std::span(read).first(bytes)); });
    };
    EXPECT_EQ(write(9), error::notSupported);
    EXPECT_EQ(write(8), error::none);
    EXPECT_EQ(readBack(9), error::notSupported);
    EXPECT_EQ(readBack(8), error::none);
    // The ninth byte of read is still 0, because the refused read left the buffer alone. With this
    // one cleared too, one comparison covers the eight bytes sent and the untouched one.
    sent[8] = 0;
    EXPECT_EQ(read, sent);
}

} // namespace
