// The way of a frame, on simulated cameras: requests, delivery, losses, and cameras that go away.
#include "cameraevents.h"
#include "capturecamera.h"
#include "core/library.h"
#include "driverbetween.h"
#include "oslib/time.h"
#include <algorithm>
#include <deque>
#include <gtest/gtest.h>
#include <random>
#include <thread>

using namespace std::chrono_literals;

namespace {

// Images of this size are large enough for the area a camera starts with, so tests that use it
// need no SetArea; smaller images are refused until the area is set.
constexpr int sensorWidth = 752, sensorHeight = 480;

// The ramp makes each sample depend on its place and its frame, so a test can compute with Ramp()
// what a pixel must hold.
simulation::CameraSettings FastRamp()
{
    simulation::CameraSettings settings;
    settings.picture = simulation::CameraSettings::Picture::Ramp;
    settings.freePace = true;
    return settings;
}

// Gives the outcome as a code to compare, with 0 for success, so a test can check a refusal as
// easily as a delivery.
KEM_RETURN_CODE Freeze(CaptureCamera &camera, int32_t wait)
{
    return CodeOf([&] { camera.capture.FreezeVideo(wait); });
}
KEM_RETURN_CODE Live(CaptureCamera &camera, uint32_t wait)
{
    return CodeOf([&] { camera.capture.CaptureVideo(wait); });
}

// From now on the application needs a while for each frame.
void TakeTime(CaptureCamera &camera)
{
    // At 5 ms per frame the callback falls behind a camera at free pace, which is how the backlog
    // tests get frames that wait. The lambda captures nothing and ignores its arguments, so a null
    // context will do.
    const auto sleep = [](void *, auto *, auto *) {
        std::this_thread::sleep_for(5ms);
        return 0;
    };
    camera.capture.RegisterImageCallback({sleep, nullptr});
}

// The sample that the ramp has at a place of the sensor.
uint8_t Ramp(int x, int y, uint64_t frame) { return static_cast<uint8_t>(x + 2 * y + frame); }

} // namespace

TEST(Capture, FreezeBringsOneFrameOfTheWantedArea)
{
    CaptureCamera camera(FastRamp());
    // The checks build on each other: first there is no image at all, then images smaller than the
    // whole sensor, then a fitting area but a wait that is no valid value. None of these failures
    // may leave a capture running.
    EXPECT_EQ(Freeze(camera, VX_WAIT), error::noActiveImage);
    camera.AddImages(2, 64, 32);
    EXPECT_EQ(Freeze(camera, VX_WAIT), error::invalidBufferSize);
    camera.SetArea(RectOf(16, 8, 64, 32));
    EXPECT_EQ(Freeze(camera, -1), error::invalidParameter);
    EXPECT_FALSE(camera.capture.IsCaptureRunning());

    // Two images are filled in turn, so the third frame goes to image 1 again.
    for (const int id : {1, 2, 1}) {
        ASSERT_EQ(Freeze(camera, VX_WAIT), 0);
        const Image image = *camera.images.Find(id);
        EXPECT_EQ(camera.images.GetProgress().last, id);
        // Each freeze is a capture of its own and begins with frame 0 of the ramp. The first
        // sample is 16 + 2 * 8 = 32, the last one 79 + 2 * 39 = 157.
        EXPECT_EQ(image.pixels[0], Ramp(16, 8, 0));
        EXPECT_EQ(image.pixels[31 * image.pitch + 63], Ramp(16 + 63, 8 + 31, 0));
        EXPECT_FALSE(camera.capture.IsCaptureRunning());
    }
    EXPECT_EQ(camera.CountOf(CaptureEvent::Frame), 3u);
    // Three frames fill the ring of two images once and begin a second round, which is not
    // complete.
    EXPECT_EQ(camera.CountOf(CaptureEvent::SequenceComplete), 1u);
}

TEST(Capture, RefusesWhatDoesNotFitTheState)
{
    CaptureCamera camera(FastRamp());
    camera.AddImages(3, sensorWidth, sensorHeight);
    auto &capture = camera.capture;
    ASSERT_EQ(Live(camera, VX_WAIT), 0);
    EXPECT_TRUE(capture.IsLiveRequested());
    // While live pictures run, a second start and changes of area or room are refused with the
    // same code; a freeze is accepted and ends the live capture.
    EXPECT_EQ(Live(camera, VX_DONT_WAIT), error::captureRunning);
    EXPECT_EQ(CodeOf([&] { camera.SetArea(RectOf(0, 0, 64, 64)); }), error::captureRunning);
    EXPECT_EQ(CodeOf([&] { capture.SetRoom({20, 32}); }), error::captureRunning);
    capture.SuspendCapture();
    capture.ResumeCapture();
    // After the pause 200 more frames have to come, which shows that resuming really restarted the
    // live pictures.
    const uint32_t inFlight = 200 + camera.CountOf(CaptureEvent::Frame);
    while (camera.CountOf(CaptureEvent::Frame) < inFlight) std::this_thread::sleep_for(1ms);
    EXPECT_EQ(Freeze(camera, VX_WAIT), 0); // takes the live picture's place
    EXPECT_FALSE(capture.IsCaptureRunning());

    capture.SetTriggerMode(VX_TRIGGER_SOFTWARE);
    // Software trigger alone refuses live pictures; the next test adds VX_TRIGGER_LIVE to allow
    // them.
    EXPECT_EQ(Live(camera, VX_DONT_WAIT), error::triggerActive);
    EXPECT_EQ(CodeOf([&] { capture.SetTriggerMode(4); }), error::invalidParameter);
    EXPECT_EQ(CodeOf([&] { capture.SetTriggerMode(VX_TRIGGER_FALLING_SYNC); }), error::notSupported);
    // A refused mode must leave the one set before it in force.
    EXPECT_EQ(capture.GetTriggerMode(), VX_TRIGGER_SOFTWARE);
    ASSERT_EQ(Freeze(camera, VX_DONT_WAIT), 0);
    EXPECT_EQ(Freeze(camera, VX_DONT_WAIT), error::captureRunning); // the first has not come yet
}

TEST(Capture, SoftwareTriggerBringsOneFrameEach)
{
    CaptureCamera camera(FastRamp());
    camera.AddImages(4, sensorWidth, sensorHeight);
    camera.capture.queue.Init();
    camera.capture.flash.SetMode(VX_FLASH_FREE_RUN_LOW); // becomes its twin for triggered frames
    camera.capture.SetTriggerMode(VX_TRIGGER_SOFTWARE | VX_TRIGGER_LIVE);
    ASSERT_EQ(Live(camera, VX_DONT_WAIT), 0);
    EXPECT_EQ(camera.capture.flash.GetMode(), VX_FLASH_TRIGGERED_LOW);
    for (int frame = 0; frame < 3; frame++) {
        int id = 0;
        // Without a trigger nothing may come, so this short wait has to run out before
        // ForceTrigger is called. Otherwise a camera that runs freely would pass the test too.
        EXPECT_EQ(camera.capture.queue.WaitForNext(20, &id), ImageQueue::Wait::TimedOut);
        camera.capture.ForceTrigger();
        EXPECT_EQ(camera.capture.queue.WaitForNext(60'000, &id), ImageQueue::Wait::Taken);
        // The ring has four images, so the three frames land in 1, 2 and 3 without wrapping
        // around.
        EXPECT_EQ(id, frame + 1);
    }
    EXPECT_EQ(camera.CountOf(CaptureEvent::Triggered), 3u);
}

namespace {

// A driver that wants all slots back before it takes a new configuration, and can ask for a restart.
class DemandingDriver final : public DriverBetween {
public:
    using DriverBetween::DriverBetween;

    // Queues a message that the next ReadStatus hands out. The entry is stored before the event is
    // set, so whoever wakes finds it, and the lock is released by then, so the reader need not
    // wait for it.
    void Demand(devicedriver::entry::Name name)
    {
        {
            std::lock_guard lock(mutex);
            demands.push_back(name);
        }
        CreateRemoteEvent(devicedriver::RemoteEvent::StatusPending)->Set();
    }

    std::atomic<int> starts = 0;
    // The value is XORed into the first byte of the image: true flips its lowest bit, false
    // changes nothing.
    std::atomic<bool> damages = false; // each frame on its way
    std::atomic<uint32_t> losses = 0;  // that each frame reports
    std::atomic<uint32_t> frames = 0;  // that came
    // Each ReadStatus then takes 5 ms longer and has room for one entry, so messages trail behind
    // the frames they belong to.
    std::atomic<bool> reportsLate = false;
    // Without confirmsStarts the start reaches the camera but its confirmation is blanked. With
    // losesStarts the request is answered as accepted and goes no further, so no frames follow.
    std::atomic<bool> confirmsStarts = true, losesStarts = false;
    // isOutAfterStart lets the start itself through and fails what comes after it, including the
    // request to stop.
    std::atomic<bool> isOut = false, isOutAfterStart = false; // then each request fails
    std::atomic<bool> ignoresTriggers = false;                // and answers as if it had taken them
    // Counts the ignored ones too, as it is raised before the switch is looked at.
    std::atomic<int> triggers = 0;
    // Not atomic, so set it while no capture runs.
    std::optional<devicedriver::AreaHeader> header; // of each frame

    // Steps before the call to DriverBetween can refuse, swallow or answer a request; steps after
    // it edit what the simulated driver has filled in. A new fault belongs before the call if the
    // camera must not notice the request, and after it if the result must be altered.
    devicedriver::Status IoControl(uint32_t code, std::span<std::byte> buffer) override
    {
        using namespace devicedriver;
        if (isOut) return status::ioError;
        if (code == static_cast<uint32_t>(Request::Configure)) {
            // Configure does not return until the library has given the slots back. The library
            // must therefore read and obey the reclaim message on another thread while this
            // request is pending, or the request ends with a timeout.
            Demand(entry::reclaim);
            if (!CreateRemoteEvent(RemoteEvent::Reclaimed)->WaitFor(60s)) return status::timeout;
        }
        // The packet is looked at only after the request code has matched, because other requests
        // lay out their buffers differently.
        if (code == static_cast<uint32_t>(Request::VendorCommand) &&
            reinterpret_cast<PacketRecord *>(buffer.data())->packet.GetCommand() == Packet::ForceTrigger) {
            triggers++;
            if (ignoresTriggers) return status::success;
        }
        if (code == static_cast<uint32_t>(Request::Capture))
            if (auto &request = *reinterpret_cast<CaptureRequest *>(buffer.data());
                request.code == capture::start) {
                starts++;
                // Written here so that a start that is swallowed below still looks accepted to the
                // caller.
                request.answer = capture::pending | capture::start;
                if (losesStarts) return status::success;
                if (isOutAfterStart) isOut = true;
            }
        if (code == static_cast<uint32_t>(Request::ReadStatus)) {
            auto &header = *reinterpret_cast<StatusHeader *>(buffer.data());
            if (reportsLate) {
                std::this_thread::sleep_for(5ms);
                header.capacity = 1;
            }
            // Held while a demand is taken out, since Demand adds to the queue from other threads.
            std::lock_guard lock(mutex);
            // A demand is answered by itself, without asking the simulated driver, whose own
            // messages wait for a later reading.
            if (!demands.empty()) {
                auto &entry = *reinterpret_cast<StatusEntry *>(buffer.data() + sizeof header);
                header.filled = 1;
                entry.kind = demands.front().kind;
                entry.code = demands.front().code;
                demands.pop_front();
                // One reading takes one demand, so the event must be set again or the rest would
                // lie unnoticed. After the last demand this costs one more reading, which goes to
                // the simulated driver.
                CreateRemoteEvent(RemoteEvent::StatusPending)->Set(); // for the other demands
                return status::success;
            }
        }
        const Status status = DriverBetween::IoControl(code, buffer);
        if (code == static_cast<uint32_t>(Request::ReadStatus) && !confirmsStarts) {
            const uint32_t count = reinterpret_cast<StatusHeader *>(buffer.data())->filled;
            auto *entries = reinterpret_cast<StatusEntry *>(buffer.data() + sizeof(StatusHeader));
            // The confirmation is replaced by an empty entry instead of being removed, so the
            // count in the header stays right.
            for (StatusEntry &entry : std::span(entries, count))
                if (entry::Name{entry.kind, entry.code} == entry::stateChanged &&
                    entry.values[0] == capture::start)
                    entry = {};
        }
        if (code == static_cast<uint32_t>(Request::AnnounceSlots)) {
            const auto *entries = reinterpret_cast<SlotEntry *>(buffer.data() + sizeof(SlotListHeader));
            const uint32_t count = reinterpret_cast<SlotListHeader *>(buffer.data())->count;
            // Completion records name a slot by its index alone, so the list is kept to find the
            // image and information memory later.
            slots.assign(entries, entries + count);
        }
        if (code == static_cast<uint32_t>(Request::ExchangeFrames)) {
            const auto *records =
                reinterpret_cast<CompletionRecord *>(buffer.data() + sizeof(ExchangeHeader));
            const uint32_t count = reinterpret_cast<ExchangeHeader *>(buffer.data())->count;
            for (uint32_t i = 0; i < count; i++) {
                // Such a record has no memory behind it, and its masked bits must not be used as
                // an index.
                if (records[i].status & framestatus::withoutSlot) continue;
                const SlotEntry &slot = slots[records[i].status & framestatus::slotMask];
                *reinterpret_cast<uint8_t *>(slot.image) ^= damages;
                // Written after the damage, so where both are set the header covers the altered
                // byte.
                if (header) *reinterpret_cast<AreaHeader *>(slot.image) = *header;
                // Written for each frame that has a slot, with 0 unless the test sets losses.
                reinterpret_cast<ImageInformation *>(slot.information)->missedFrames = losses;
                // Raised whether or not the library later delivers the frame, which lets a test
                // compare the library's counts with what was really handed over.
                frames++;
            }
        }
        return status;
    }

private:
    std::vector<devicedriver::SlotEntry> slots;
    std::mutex mutex;
    std::deque<devicedriver::entry::Name> demands;
};

// Of the requests that bring frames and messages it lets one through, then none for a while.
class LoosePlug final : public DriverBetween {
public:
    using DriverBetween::DriverBetween;
    devicedriver::Status IoControl(uint32_t code, std::span<std::byte> buffer) override
    {
        using devicedriver::Request;
        constexpr uint32_t moreThanSlots = 40;
        const auto request = static_cast<Request>(code);
        // The counters go up only for their own request. Exchanges 0, 40 and 80 pass and 1 to 39
        // fail; readings 0, 4 and 8 pass and the three between them fail.
        const bool fails = (request == Request::ExchangeFrames && exchanges++ % moreThanSlots) ||
                           (request == Request::ReadStatus && readings++ % 4);
        return fails ? devicedriver::status::ioError : DriverBetween::IoControl(code, buffer);
    }

private:
    std::atomic<uint32_t> exchanges = 0, readings = 0;
};

// Puts the driver between the camera and the library.
template <class Driver = DemandingDriver> Driver &Connect(CaptureCamera &camera)
{
    // The capture has to end before its driver is exchanged, and Open comes last so that it
    // already talks to the new one. Images added earlier remain usable.
    camera.capture.ExitCapture();
    auto between = std::make_unique<Driver>(camera.simulated->CreateDriver());
    // Taken before the pointer is moved. The object stays where it is, owned by camera.driver, so
    // the reference holds until the next Reconnect.
    Driver &driver = *between;
    camera.driver.Reconnect(std::move(between));
    camera.Open();
    return driver;
}

} // namespace

TEST(Capture, DamagedFramesAreDeliveredAndReported)
{
    // The switch belongs to the library, not to one camera, and is set before the camera is made.
    CLibrary::Instance().checkImageCrc = true;
    auto settings = FastRamp();
    settings.sensorId = 593; // whose frames end with a checksum
    CaptureCamera camera(settings);
    DemandingDriver &driver = Connect(camera);
    // This sensor has a size of its own, so the constants above don't apply.
    camera.AddImages(3, camera.simulated->model.type.width, camera.simulated->model.type.height);
    camera.capture.queue.Init();

    EXPECT_EQ(Freeze(camera, VX_WAIT), 0);
    driver.damages = true;
    // The damaged frame is an error for the caller who waits, yet it still takes its place in
    // image 2.
    EXPECT_EQ(Freeze(camera, VX_WAIT), error::checksum);
    int first = 0, second = 0;
    EXPECT_EQ(camera.capture.queue.WaitForNext(0, &first), ImageQueue::Wait::Taken);
    EXPECT_EQ(camera.capture.queue.WaitForNext(0, &second), ImageQueue::Wait::Taken);
    // The queue reports a damaged frame by the negative number of its image: 1 is the whole first
    // frame, -2 the damaged second one.
    EXPECT_EQ(std::pair(first, second), std::pair(1, -2));
    EXPECT_EQ(camera.capture.GetCaptureStatus().by_class[VX_LOST_CHECKSUM], 1u);
    EXPECT_GT(camera.images.Find(2)->frame.deviceTime, 0u); // from the trailer
}

TEST(Capture, ThePictureFollowsItsHeaderUnlessThatIsImpossible)
{
    CaptureCamera camera(FastRamp());
    DemandingDriver &driver = Connect(camera);
    const Rect area = RectOf(0, 0, 64, 8);
    camera.capture.SetSensorFlags(devicedriver::CaptureConfiguration::alternating, true);
    // The area has 8 lines of 64 bytes, and two more lines are sent below it: 640 bytes in all,
    // within which a header may shift the picture.
    camera.capture.SetPicture({.area = area, .sent = area, .padding = {.linesBelow = 2}});
    camera.AddImages(1, 64, 8);
    // The bytes are an offset with the high byte first. 128 plus the picture's 512 bytes is 640
    // and just fits; 129 doesn't, and neither does 65535. Line counts of 9 and 18 are refused as
    // well. A refused header leaves the picture at offset 0 with code 0.
    const struct {
        devicedriver::AreaHeader header;
        int area, bytes;
    } cases[] = {
        {{.bytes = {0, 64}, .lines = {0, 10}}, 0, 64}, {{.bytes = {0, 128}, .lines = {0, 16}}, 4, 128},
        {{.bytes = {0, 64}, .lines = {0, 9}}, 0, 0},   {{.bytes = {0, 64}, .lines = {0, 18}}, 0, 0},
        {{.bytes = {0, 129}, .lines = {0, 12}}, 0, 0}, {{.bytes = {255, 255}, .lines = {0, 12}}, 0, 0}};
    for (const auto &c : cases) {
        SCOPED_TRACE(&c - cases);
        driver.header = c.header;
        ASSERT_EQ(Freeze(camera, VX_WAIT), 0);
        const Image image = *camera.images.Find(1);
        EXPECT_EQ(image.frame.filterCode, c.area);
        // An offset of 64 bytes is one line. The last sample is thus 63 + 2 * 8 = 79 for an offset
        // of 64, 63 + 2 * 9 = 81 for 128, and 63 + 2 * 7 = 77 if the header is refused.
        EXPECT_EQ(image.pixels[7 * image.pitch + 63], Ramp(63, 7 + c.bytes / 64, 0));
    }
}

// A pause repeats a trigger whose frame may only be late, but not for ever.
TEST(Capture, ForgetsATriggerThatTheBoardHasIgnored)
{
    CaptureCamera camera(FastRamp());
    camera.AddImages(1, sensorWidth, sensorHeight);
    DemandingDriver &driver = Connect(camera);
    driver.ignoresTriggers = true;
    camera.capture.SetTriggerMode(VX_TRIGGER_SOFTWARE | VX_TRIGGER_LIVE);
    ASSERT_EQ(Live(camera, VX_DONT_WAIT), 0);
    // Pauses and resumes the capture, and tells whether one more trigger reached the driver
    // meanwhile. No frame can answer, as the driver keeps the triggers to itself.
    const auto isRepeated = [&] {
        const int before = driver.triggers;
        camera.capture.SuspendCapture();
        camera.capture.ResumeCapture();
        return driver.triggers > before;
    };
    // Each try sends a fresh trigger and pauses at once, so the trigger is still young enough to
    // be repeated.
    EXPECT_TRUE(Soon([&] {
        camera.capture.ForceTrigger();
        return isRepeated();
    }));
    // After more than a second the last trigger is given up, and a pause must not send it again.
    std::this_thread::sleep_for(1100ms);
    EXPECT_FALSE(isRepeated());
}

TEST(Capture, IsOverWithItsFrameWhateverTheDriverReportsLater)
{
    CaptureCamera camera(FastRamp());
    camera.AddImages(3, sensorWidth, sensorHeight);
    DemandingDriver &driver = Connect(camera);
    ASSERT_EQ(Freeze(camera, VX_WAIT), 0);
    // Switched on after one ordinary freeze, so the late messages belong to captures whose frames
    // are already there.
    driver.reportsLate = true;
    for (int i = 0; i < 3; i++) ASSERT_EQ(Freeze(camera, VX_WAIT), 0);
    // Keeps looking for 50 ms, much longer than the 5 ms by which a message is late, so a late
    // report that set the state back to running would be seen.
    for (const oslib::CCounter time; time.ElapsedMs() < 50;)
        ASSERT_FALSE(camera.capture.IsCaptureRunning()) << time.ElapsedMs();
}

TEST(Capture, ACallbackCanStartItAgainAndEndIt)
{
    CaptureCamera camera(FastRamp());
    camera.AddImages(3, sensorWidth, sensorHeight);
    camera.capture.RegisterImageCallback({[](void *context, auto *, auto *) {
                                              auto &camera = *static_cast<CaptureCamera *>(context);
                                              std::this_thread::sleep_for(10ms); // more frames come
                                              // The callback takes the handle's lock like any
                                              // caller from the application, so the library must
                                              // not hold that lock while it calls.
                                              const std::lock_guard lock(camera.handle);
                                              camera.capture.StopCapture();
                                              // A frame is counted after its callback has
                                              // returned, so the count is 0 in the first call:
                                              // that one stops and starts again. The second call
                                              // finds 1 and only stops.
                                              if (!camera.CountOf(CaptureEvent::Frame))
                                                  camera.capture.CaptureVideo(0);
                                              return 0;
                                          },
                                          &camera});
    {
        // Held during the start, so the callback can't stop the capture before Live has returned.
        const std::lock_guard lock(camera.handle);
        ASSERT_EQ(Live(camera, VX_DONT_WAIT), 0);
    }
    while (camera.CountOf(CaptureEvent::Frame) < 2) std::this_thread::sleep_for(1ms);
    // Otherwise the callback would also stop the freeze that follows.
    camera.capture.UnregisterImageCallback();
    EXPECT_EQ(Freeze(camera, VX_WAIT), 0);
    // Two live frames and the frozen one. Those that came while the callback slept were dropped by
    // its stop.
    EXPECT_EQ(camera.CountOf(CaptureEvent::Frame), 3u);
}

TEST(Capture, ASlowFrameIsOverBeforeItIsStopped)
{
    CaptureCamera camera(FastRamp());
    camera.AddImages(1, sensorWidth, sensorHeight);
    std::atomic<bool> called = false;
    camera.capture.RegisterImageCallback({[](void *called, auto *, auto *) {
                                              *static_cast<std::atomic<bool> *>(called) = true;
                                              std::this_thread::sleep_for(50ms);
                                              return 0;
                                          },
                                          &called});
    ASSERT_EQ(Freeze(camera, VX_DONT_WAIT), 0);
    while (!called || camera.capture.IsCaptureRunning()) std::this_thread::sleep_for(1ms);
    // The capture is over as soon as the frame has come, though its callback still sleeps. The
    // stop must not drop that frame, and the count read next has to include it.
    camera.capture.StopCapture();
    EXPECT_EQ(camera.CountOf(CaptureEvent::Frame), 1u);
}

TEST(Capture, LeavesFramesOutWhenTooManyWait)
{
    CaptureCamera camera(FastRamp());
    camera.AddImages(3, sensorWidth, sensorHeight);
    // With 5 ms spent on each frame, more than two soon wait, and the library has to say that it
    // leaves some out.
    camera.capture.SetBacklogLimit(2);
    TakeTime(camera);
    ASSERT_EQ(Live(camera, VX_DONT_WAIT), 0);
    EXPECT_TRUE(Soon([&] { return camera.CountOf(CaptureEvent::BacklogLimit) > 0; }));
}

// While the application keeps a frame, those that find no slot are lost. With the others they are all that
// the triggers started, and the next change waits for none of them.
TEST(Capture, EachFrameOfABurstComesOrCountsAsLost)
{
    for (const uint32_t backlog : {0, 1}) {
        simulation::CameraSettings settings;
        settings.picture = simulation::CameraSettings::Picture::Flat;
        CaptureCamera camera(settings);
        camera.AddImages(1, sensorWidth, sensorHeight);
        camera.capture.SetBacklogLimit(backlog);
        // Static because the callback captures nothing and gets no context. It keeps its value
        // between the rounds, so each round sets it to true again.
        static std::atomic<bool> holds;
        holds = true;
        camera.capture.RegisterImageCallback(
            {[](void *, auto *, auto *) { return holds.wait(true), 0; }, {}});
        camera.capture.SetTriggerMode(VX_TRIGGER_SOFTWARE | VX_TRIGGER_LIVE);
        const uint32_t burst = 40;
        camera.capture.SetFramesPerTrigger(burst);
        ASSERT_EQ(Live(camera, VX_DONT_WAIT), 0);
        camera.capture.ForceTrigger();
        // Time for the burst of 40 to pass while the callback still keeps the first frame.
        std::this_thread::sleep_for(1s);
        // The value must change before the notification, as a waiter that wakes and still finds
        // true goes back to sleep.
        holds = false;
        holds.notify_all();
        const auto lost = [&] { return camera.capture.GetCaptureStatus().total; };
        // Frames left out because of the backlog are reported by events and are not part of the
        // lost total, so the three counts add up to the burst of 40 without overlap.
        EXPECT_TRUE(Soon([&] {
            return camera.CountOf(CaptureEvent::Frame) + camera.CountOf(CaptureEvent::BacklogLimit) +
                       lost() ==
                   burst;
        }));
        const oslib::CCounter time;
        // A temporary that ends with this statement, so the measured time covers both the blocking
        // and the resuming.
        CCaptureEngine::CaptureBlocker{camera.capture};
        EXPECT_LT(time.ElapsedUs(), 9'000'000U);
    }
}

// Some drivers report losses with the next frame, which may be delivered, left out, or dropped by the stop.
TEST(Capture, WhatAFrameReportsAsLostCountsWhateverBecomesOfIt)
{
    CaptureCamera camera(FastRamp());
    DemandingDriver &driver = Connect(camera);
    driver.losses = 2;
    camera.AddImages(1, sensorWidth, sensorHeight);
    camera.capture.SetBacklogLimit(2);
    TakeTime(camera);
    ASSERT_EQ(Live(camera, VX_DONT_WAIT), 0);
    EXPECT_TRUE(Soon([&] { return camera.CountOf(CaptureEvent::BacklogLimit) > 0; }));
    // Nothing more may come after the stop, so both sides of the comparison stand still.
    camera.capture.StopCapture();
    // The driver counts each frame it handed over, and each of them reported two losses. Frames
    // left out or dropped must therefore have added their two as well.
    EXPECT_EQ(camera.capture.GetCaptureStatus().total, 2 * driver.frames);
}

// Not even one that had come before the camera was unplugged.
TEST(Capture, NoFrameComesAfterTheStop)
{
    CaptureCamera camera(FastRamp());
    camera.AddImages(1, sensorWidth, sensorHeight);
    TakeTime(camera);
    ASSERT_EQ(Live(camera, VX_WAIT), 0);
    // The slow callback lets further frames pile up, so some are likely to wait when the camera is
    // unplugged.
    EXPECT_TRUE(Soon([&] { return camera.CountOf(CaptureEvent::Frame) > 5; }));
    camera.simulated->Unplug();
    camera.capture.StopCapture();
    const uint32_t frames = camera.CountOf(CaptureEvent::FrameArrived);
    std::this_thread::sleep_for(50ms);
    EXPECT_EQ(camera.CountOf(CaptureEvent::FrameArrived), frames);
    // What only the library has to do still works.
    EXPECT_EQ(CodeOf([&] { camera.capture.SetColorMode(VX_CM_BGR8_PACKED, VX_CONVERTER_NORMAL); }), 0);
}

// An application acts in the moment when something is reported to it.
TEST(Capture, WhatIsReportedIsSoAlready)
{
    // Each row provokes one event and names what must already be true inside its handler: the loss
    // is counted, or a freeze can take the place of the live capture. Losing every frame provokes
    // FrameError, a locked image CaptureError.
    const struct {
        CaptureEvent event;
        uint32_t lose;
        void (*prepare)(CaptureCamera &camera);
        bool (*isSo)(CaptureCamera &camera);
    } cases[] = {
        {CaptureEvent::CaptureError, 0, [](auto &camera) { camera.images.LockImage(1); },
         [](auto &camera) { return camera.capture.GetCaptureStatus().by_class[VX_LOST_NO_IMAGE] == 1; }},
        {CaptureEvent::FrameError, 1, [](auto &) {},
         [](auto &camera) { return Freeze(camera, VX_DONT_WAIT) == 0; }},
        {CaptureEvent::BacklogLimit, 0, [](auto &camera) { camera.capture.SetBacklogLimit(1); },
         [](auto &camera) { return Freeze(camera, VX_DONT_WAIT) == 0; }},
    };
    for (const auto &row : cases) {
        SCOPED_TRACE(static_cast<uint32_t>(row.event));
        auto settings = FastRamp();
        settings.lose = row.lose;
        // 1 means the last round went well, 0 that the state was not yet so, and -1 that the event
        // is still awaited.
        std::atomic<int> answer = 1;
        // Such a mistake shows only when the threads meet in a certain way, hence twenty rounds
        // with a new camera each, ended by the first failure.
        for (int round = 0; round < 20 && answer == 1; round++) {
            CaptureCamera camera(settings);
            camera.AddImages(1, sensorWidth, sensorHeight);
            row.prepare(camera);
            answer = -1;
            camera.onEvent = [&](CaptureEvent event) {
                // Only the first event of the wanted kind is judged. Later ones would find a state
                // that the freeze in the handler has changed.
                if (event != row.event || answer >= 0) return;
                const std::lock_guard lock(camera.handle);
                answer = row.isSo(camera);
            };
            {
                // The handler waits for this lock, so its check can't run before the start is
                // complete.
                const std::lock_guard lock(camera.handle);
                ASSERT_EQ(Live(camera, VX_DONT_WAIT), 0);
            }
            EXPECT_TRUE(Soon([&] { return answer >= 0; }));
        }
        EXPECT_EQ(answer, 1);
    }
}

// Also one that is asked for when the application is told of the last frame, stolen or lost.
TEST(Capture, EachStealBringsItsFrame)
{
    constexpr uint32_t mode = VX_CM_SENSOR_RAW8;
    // In the first row ten ordinary frames ask for one steal each. In the second one steal comes
    // from the test and nine from the reports, which makes ten. In the third the first steal fails
    // on the locked image, and the one that its report asks for succeeds.
    const struct {
        CaptureEvent event;
        uint32_t stealsThen, stolen;
    } cases[] = {
        {CaptureEvent::Frame, 10, 10}, {CaptureEvent::Stolen, 9, 10}, {CaptureEvent::FrameError, 1, 1}};
    for (const auto &[event, stealsThen, stolen] : cases) {
        SCOPED_TRACE(static_cast<uint32_t>(event));
        std::atomic<uint32_t> left = stealsThen;
        CaptureCamera camera(FastRamp());
        camera.AddImages(1, sensorWidth, sensorHeight);
        camera.capture.SetScreen(mode);
        if (event == CaptureEvent::FrameError) camera.images.LockImage(1); // the first steal fails
        camera.onEvent = [&](CaptureEvent reported) {
            if (reported != event || !left) return;
            left--;
            // Comes before the steal, which would otherwise find the image still locked in the
            // third case.
            camera.images.UnlockImage(1);
            camera.capture.Steal(mode, false);
        };
        ASSERT_EQ(Live(camera, VX_DONT_WAIT), 0);
        if (event != CaptureEvent::Frame) camera.capture.Steal(mode, false);
        EXPECT_TRUE(Soon([&] { return camera.CountOf(CaptureEvent::Stolen) == stolen; }));
    }
}

TEST(Capture, AStealThatWaitsHasANewFrame)
{
    constexpr uint32_t mode = VX_CM_SENSOR_RAW8;
    CaptureCamera camera(FastRamp());
    camera.AddImages(1, sensorWidth, sensorHeight);
    camera.capture.SetScreen(mode);
    camera.capture.SetMinTimeout(60'000);
    camera.onEvent = [](CaptureEvent reported) { // leaves the application time to steal the next one
        if (reported == CaptureEvent::Stolen) std::this_thread::sleep_for(5ms);
    };
    ASSERT_EQ(Live(camera, VX_DONT_WAIT), 0);
    const auto number = [&] { return camera.images.Find(1)->frame.frameNumber; };
    for (int round = 0; round < 10; round++) {
        const uint32_t reported = camera.CountOf(CaptureEvent::Stolen);
        // This steal only serves to be reported. The next one is asked for while the handler still
        // sleeps over that report.
        camera.capture.Steal(mode, false);
        while (camera.CountOf(CaptureEvent::Stolen) == reported) std::this_thread::yield();
        const uint64_t before = number();
        camera.capture.Steal(mode, true);
        // The waiting steal must not take the end of the earlier one for its own and return with
        // the old picture.
        ASSERT_GT(number(), before);
    }
}

TEST(Capture, TimeoutsFollowTheTiming)
{
    constexpr uint32_t software = 7, rising = 0x10B;
    const CapEng::TimeoutRules slow{.exposure = 10, .frameTime = 50}, fast{.exposure = 1, .frameTime = 1},
        slowSensor{.exposure = 10, .frameTime = 50, .factor = 10}, impatient{.user = 10};
    // The first value follows the timing, the second also the caller's wait, which counts in steps
    // of 10 ms: 100 gives 1000, and 3 would give 30 but is raised to the least value of 40. The
    // factor 10 turns 150 into 1500. An outside trigger can't be foreseen, so it gets the full
    // 60000 unless the user has set a limit.
    const struct {
        CapEng::TimeoutRules rules;
        uint32_t trigger, wait;
        CapEng::Timeouts expected;
    } cases[] = {
        {slow, 0, 0, {150, 150}},          {fast, 0, 0, {40, 40}},
        {slow, 0, 3, {150, 40}},           {slowSensor, 0, 1, {1500, 1500}},
        {slow, software, 0, {201, 201}}, // with 1 ms of trigger delay
        {slow, rising, 0, {60000, 60000}}, {slow, rising, 100, {60000, 1000}},
        {impatient, rising, 0, {40, 40}},
    };
    for (const auto &row : cases)
        EXPECT_EQ(CapEng::ComputeTimeouts(row.rules, row.trigger, 1000, row.wait, 60000), row.expected)
            << row.trigger << ' ' << row.wait;
}

TEST(ThreadsCapture, MeetsTheDemandsOfADriver)
{
    CaptureCamera camera(FastRamp());
    camera.AddImages(3, sensorWidth, sensorHeight);
    DemandingDriver &driver = Connect(camera);
    ASSERT_EQ(Live(camera, VX_WAIT), 0); // sends a configuration

    // A restart needs the handle's lock, for which the driver's messages must not wait.
    std::unique_lock application(camera.handle);
    driver.Demand(devicedriver::entry::restartLive);
    // Sent after the restart, so its arrival shows that the restart was read and set aside without
    // holding up later messages.
    driver.Demand(devicedriver::entry::statusChanged);
    while (!camera.CountOf(CaptureEvent::StatusChanged)) std::this_thread::yield();
    // The restart can't have happened, as this thread still holds the lock it needs.
    EXPECT_EQ(driver.starts, 1);
    application.unlock();

    ASSERT_TRUE(Soon([&] { return driver.starts >= 2; }));
    // The restart works under this lock, so the question isn't answered in the middle of it.
    const std::lock_guard lock(camera.handle);
    EXPECT_TRUE(camera.capture.IsLiveRequested());
}

// A driver that doesn't confirm a start may have begun all the same, or may never begin.
TEST(ThreadsCapture, StopsWhatTheDriverDoesNotConfirm)
{
    CaptureCamera camera(FastRamp());
    camera.AddImages(3, sensorWidth, sensorHeight);
    DemandingDriver &driver = Connect(camera);
    driver.confirmsStarts = false;
    EXPECT_EQ(Live(camera, VX_DONT_WAIT), error::unspecified);
    const uint32_t frames = driver.frames;
    std::this_thread::sleep_for(50ms);
    // The camera did start, so a standstill shows that the library sent a stop although it had no
    // confirmation.
    EXPECT_EQ(driver.frames, frames);

    driver.confirmsStarts = true;
    std::unique_lock application(camera.handle);
    ASSERT_EQ(Live(camera, VX_WAIT), 0);
    driver.losesStarts = true;
    // Blocking stops the live pictures, and the start on release is the one that the driver loses.
    CCaptureEngine::CaptureBlocker{camera.capture}; // live pictures start again after it
    driver.losesStarts = false;
    // Read before the lock is given up, so frames beyond it come from a start that the library
    // made by itself afterwards.
    const uint32_t before = camera.CountOf(CaptureEvent::Frame);
    application.unlock();
    EXPECT_TRUE(Soon([&] { return camera.CountOf(CaptureEvent::Frame) > before; }));
}

TEST(ThreadsCapture, EndsWhatBeganWhileNothingReachedTheDriver)
{
    CaptureCamera camera(FastRamp());
    camera.AddImages(3, sensorWidth, sensorHeight);
    DemandingDriver &driver = Connect(camera);
    driver.isOutAfterStart = true;
    // The camera runs now while the library has reported failure and could not reach it.
    EXPECT_EQ(Live(camera, VX_DONT_WAIT), error::unspecified); // nor could it be stopped
    driver.isOut = false;
    EXPECT_TRUE(Soon([&] { return driver.frames > 0; }));
    // Frames came first, and then a pause of 50 ms without any has to follow: the library must end
    // the capture once requests pass again.
    EXPECT_TRUE(Soon([&] {
        const uint32_t frames = driver.frames;
        std::this_thread::sleep_for(50ms);
        return driver.frames == frames;
    }));
}

TEST(ThreadsCapture, GoesOnBehindALoosePlug)
{
    CaptureCamera camera(FastRamp());
    camera.AddImages(3, sensorWidth, sensorHeight);
    camera.capture.SetRoom({10, 1});
    Connect<LoosePlug>(camera);
    // The wait counts in steps of 10 ms, so this allows a minute for the many requests that fail.
    ASSERT_EQ(Freeze(camera, 6000), 0);
    ASSERT_EQ(Live(camera, VX_DONT_WAIT), 0);
    constexpr uint32_t moreThanSlots = 40;
    // More frames than one round of the plug's 40 exchanges, so the library must have lived
    // through a whole row of failures.
    EXPECT_TRUE(Soon([&] { return camera.CountOf(CaptureEvent::Frame) > moreThanSlots; }));
    EXPECT_EQ(CodeOf([&] { camera.capture.StopCapture(); }), error::none);
    const uint32_t frames = camera.CountOf(CaptureEvent::Frame);
    std::this_thread::sleep_for(50ms);
    EXPECT_EQ(camera.CountOf(CaptureEvent::Frame), frames); // none was left for later
}

TEST(ThreadsCapture, AWaitEndsWhenTheCameraGoes)
{
    CaptureCamera camera(FastRamp());
    camera.AddImages(1, sensorWidth, sensorHeight);
    camera.capture.SetTriggerMode(VX_TRIGGER_SOFTWARE);
    int code = -1;
    std::thread waiting([&] { code = Freeze(camera, VX_WAIT); });
    while (!camera.capture.IsCaptureRunning()) std::this_thread::yield();
    camera.capture.Interrupt();
    // The code is a plain int, which may be read only after the thread has ended.
    waiting.join();
    EXPECT_EQ(code, error::timeout);
    // After Interrupt the camera counts as gone until Open is called again.
    EXPECT_EQ(Freeze(camera, VX_WAIT), error::noCamera);

    camera.Open(); // it is back
    // The trigger mode outlives the loss of the camera and would make the next freeze wait for a
    // trigger.
    camera.capture.SetTriggerMode(VX_TRIGGER_OFF);
    EXPECT_EQ(Freeze(camera, VX_WAIT), 0);

    ASSERT_EQ(Live(camera, VX_WAIT), 0);
    camera.capture.SuspendCapture();
    camera.simulated->Unplug();
    camera.capture.ResumeCapture();
    EXPECT_TRUE(camera.capture.IsLiveRequested()); // it goes on when the camera is back
    // Ending the capture must also work without a camera, and it takes back the wish to go on
    // later.
    camera.capture.StopCapture();                  // before anybody has reported that it went
    EXPECT_FALSE(camera.capture.IsLiveRequested());
}

#ifdef __SANITIZE_THREAD__
// With it the queue test wants 100000 / 50 = 2000 frames, and each camera in the last test gets
// 1000 / 50 = 20 actions.
constexpr int share = 50; // of the long runs, which take that much longer there
#else
constexpr int share = 1;
#endif

// Whoever takes frames out of the queue finds each of them whole, in order, and once; what is missing was
// counted. Several readers share the work.
TEST(ThreadsCapture, EveryFrameComesWholeInOrderAndOnce)
{
    constexpr uint64_t wanted = 100'000 / share;
    constexpr int width = 96, height = 40;
    auto settings = FastRamp();
    settings.lose = 1000;
    CaptureCamera camera(settings);
    camera.SetArea(RectOf(4, 2, width, height));
    camera.AddImages(50, width, height);
    ImageQueue &queue = camera.capture.queue;
    queue.Init();

    std::atomic<uint64_t> wrong = 0;
    // With patience the reader goes on until enough frames have arrived or a wait brings none.
    // With 0 it ignores that goal and empties the queue, which is meant for the time after the
    // stop.
    const auto read = [&](std::vector<uint64_t> &numbers, uint32_t patience) {
        int id = 0;
        while ((!patience || camera.CountOf(CaptureEvent::FrameArrived) < wanted) &&
               queue.WaitForNext(patience, &id) == ImageQueue::Wait::Taken) {
            if (id <= 0) continue; // reports a frame that was lost
            const Image image = *camera.images.Find(id);
            // Frame numbers begin at 1 and the ramp at 0, hence the number less one in the
            // comparison below.
            const uint64_t number = image.frame.frameNumber;
            numbers.push_back(number);
            bool right = true;
            for (int y = 0; y < height; y++)
                for (int x = 0; x < width; x++)
                    right &= image.pixels[y * image.pitch + x] == Ramp(4 + x, 2 + y, number - 1);
            wrong += !right;
            // A frame taken from the queue keeps its image locked. Without this the images would
            // run out and later frames be lost.
            camera.images.UnlockImage(id);
        }
    };
    ASSERT_EQ(Live(camera, VX_DONT_WAIT), 0);
    std::vector<uint64_t> numbers[3];
    std::vector<std::thread> readers;
    // Each reader fills a vector of its own, so the numbers need no lock.
    for (auto &mine : numbers) readers.emplace_back(read, std::ref(mine), 10'000);
    for (auto &reader : readers) reader.join();
    camera.capture.StopCapture();
    // Appending to the first vector keeps it sorted, since whatever still waits is younger than
    // the frames already taken.
    read(numbers[0], 0); // what still waits

    std::vector<uint64_t> all;
    for (const auto &some : numbers) {
        // Order holds within one reader, while between readers the frames are spread at random.
        // Sorted together, a frame that was delivered twice would stand next to itself.
        EXPECT_TRUE(std::ranges::is_sorted(some));
        all.insert(all.end(), some.begin(), some.end());
    }
    std::ranges::sort(all);
    EXPECT_EQ(std::ranges::adjacent_find(all), all.end());
    ASSERT_FALSE(all.empty()); // on a busy computer most frames find no free image
    EXPECT_EQ(wrong, 0u);

    // What did not come was counted.
    const auto status = camera.capture.GetCaptureStatus();
    const uint32_t noImage = status.by_class[VX_LOST_NO_IMAGE],
                   notTransferred = status.by_class[VX_LOST_TRANSFER];
    const uint32_t arrived = camera.CountOf(CaptureEvent::FrameArrived);
    EXPECT_EQ(all.size(), arrived - noImage);
    // At full length at least 100000 / 1000 = 100 frames were lost on the way.
    EXPECT_GE(notTransferred, wanted / settings.lose);
    EXPECT_EQ(status.total, noImage + notTransferred);
    // The highest number taken can't exceed the frames that came or were lost. It may be lower,
    // because the last ones may have found no image.
    EXPECT_GE(arrived + notTransferred, all.back());
}

// Start, stop, reshape, trigger, unplug and close, in any order and from several threads.
TEST(ThreadsCapture, SurvivesEverythingAtOnce)
{
    for (int camera = 0; camera < 10; camera++) {
        auto settings = FastRamp();
        settings.lose = 7;
        CaptureCamera open(settings);
        open.AddImages(3, sensorWidth, sensorHeight);
        std::atomic<bool> done = false;

        // Acts as an application does, under the handle's lock. Attempt is there because many of
        // these calls are rightly refused in the state they meet.
        const auto locked = [&](auto action) {
            const std::lock_guard lock(open.handle);
            Attempt([&] { action(open.capture); });
        };
        std::thread application([&] {
            // Seeded with the camera's index, so the choices are the same in each run while the
            // timing between the threads varies.
            std::minstd_rand random(camera);
            for (int i = 0; i < 1000 / share; i++) {
                const uint32_t choice = random();
                locked([&](CCaptureEngine &capture) {
                    // The remainder by 8 picks the action and the rest its argument. A choice of
                    // 19 gives case 3 with 19 / 8 % 3 = 2, an area 752 >> 2 = 188 wide.
                    switch (choice % 8) {
                    case 0:
                        return capture.CaptureVideo(choice / 8 % 3);
                    case 1:
                        return capture.FreezeVideo(choice / 8 % 3);
                    case 2:
                        return capture.StopCapture();
                    case 3:
                        return open.SetArea(RectOf(0, 0, 752 >> choice / 8 % 3, 480));
                    case 4:
                        return capture.SetTriggerMode(choice / 8 % 2 ? 0x1008 : 0);
                    case 5:
                        return open.images.Free(1);
                    case 6:
                        return open.AddImages(1, sensorWidth, sensorHeight);
                    default:
                        capture.SuspendCapture();
                        capture.ResumeCapture();
                    }
                });
            }
            done = true;
        });
        std::thread triggers([&] {
            while (!done) {
                // Triggers and unlocking go without the handle's lock, so they can meet the other
                // actions at any point.
                Attempt([&] { open.capture.ForceTrigger(); });
                Attempt([&] { open.images.UnlockImage(1); });
                std::this_thread::sleep_for(100us);
            }
        });
        std::thread cable([&] {
            while (!done) {
                std::this_thread::sleep_for(5ms);
                // Also without the lock, so the camera may vanish in the middle of a call. Only
                // the exchange for a new camera below is done under it.
                open.simulated->Unplug();
                open.capture.Interrupt();
                locked([&](CCaptureEngine &capture) {
                    // The capture ends before the simulated camera is replaced; Connect then gives
                    // the new one a driver and opens it.
                    capture.ExitCapture();
                    open.simulated = std::make_shared<simulation::Camera>(settings);
                    Connect(open);
                });
            }
        });
        application.join();
        triggers.join();
        cable.join();

        // Brings the camera to a known state whatever the threads left: no capture, no trigger,
        // and at least one image, as the others may have been freed.
        Attempt([&] { open.capture.StopCapture(); });
        open.capture.SetTriggerMode(VX_TRIGGER_OFF);
        open.AddImages(1, sensorWidth, sensorHeight);
        int code = Freeze(open, 1000);
        if (code == error::transfer) code = Freeze(open, 1000); // every seventh is lost
        EXPECT_EQ(code, 0);
    }
}
