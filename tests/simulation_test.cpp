// The simulated cameras behind their driver interface, spoken to with raw requests.
#include "cameraevents.h"
#include "core/crc32.h"
#include "core/library.h"
#include "devicedriver/multicast/settings.h"
#include "devicedriver/simulation/camera.h"
#include "devicedriver/simulation/systemdriver.h"
#include "driverbetween.h"
#include "oslib/time.h"
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <memory>
#include <thread>
#include <unistd.h>

using namespace devicedriver;
using namespace std::chrono_literals;

namespace {

constexpr size_t page = 4096;

// Lends slots to a camera's driver and fetches its frames, as the library's buffer pool does.
class Client {
    struct Free {
        // The blocks come from aligned_alloc, so they must go back through free and not through
        // delete[].
        void operator()(uint8_t *block) const { std::free(block); }
    };
    // Members are destroyed in the reverse order of their declaration. Being first, the memory is
    // freed after the driver, which may still write into the slots until it is gone.
    std::unique_ptr<uint8_t[], Free> memory; // outlives the driver

public:
    explicit Client(const simulation::CameraSettings &settings, uint32_t slots = 4)
        : camera(std::make_shared<simulation::Camera>(settings)), driver(camera->CreateDriver()), slots(slots)
    {
        // The event must exist before any capture starts, because Next sleeps on it. The slots are
        // announced at the end, so a new client can start at once.
        completed = driver.CreateRemoteEvent(RemoteEvent::BufferCompleted);
        configuration.geometry.pixelType = 5; // BayerRG8
        SetArea(0, 0, 752, 480);
        Announce();
    }

    // Changes the configuration only; the camera learns of it with the next Start. Right and
    // bottom are the last column and row inside the area: left 100 and width 320 give right 419.
    // The pitch equals the width, as a pixel takes one byte and rows have no padding.
    void SetArea(uint32_t left, uint32_t top, uint32_t width, uint32_t height)
    {
        ImageGeometry &geometry = configuration.geometry;
        geometry.left = left;
        geometry.top = top;
        geometry.right = left + width - 1;
        geometry.bottom = top + height - 1;
        geometry.width = geometry.pitch = width;
        geometry.height = height;
        geometry.imageBytes = width * height;
    }

    void Announce()
    {
        // Rounds each slot up to whole pages, so that all of them start on a page: 360960 bytes of
        // image and 192 of information make 361152, which takes 89 pages or 364544 bytes. It also
        // keeps the total a multiple of the alignment, as aligned_alloc wants.
        const size_t imageBytes = 752 * 480, slotBytes = (imageBytes + 192 + page - 1) / page * page;
        std::unique_ptr<uint8_t[], Free> next(
            static_cast<uint8_t *>(std::aligned_alloc(page, slots * slotBytes)));
        std::vector<std::byte> list(sizeof(SlotListHeader) + slots * sizeof(SlotEntry) + 3);
        const SlotListHeader header{slots, slots};
        std::memcpy(list.data(), &header, sizeof header);
        std::vector<uint8_t *> starts;
        for (uint32_t i = 0; i < slots; i++) {
            SlotEntry entry{};
            entry.size = sizeof entry;
            entry.index = i;
            entry.image = entry.sameImage = entry.data = reinterpret_cast<uint64_t>(&next[i * slotBytes]);
            // The information lies behind the largest image, at the same offset in each slot,
            // however small the area is that is being captured.
            entry.informationOffset = imageBytes;
            entry.information = entry.image + imageBytes;
            entry.capacity = imageBytes + 192;
            starts.push_back(&next[i * slotBytes]);
            std::memcpy(&list[sizeof header + i * sizeof entry], &entry, sizeof entry);
        }
        driver.Control(Request::AnnounceSlots, list);
        // Replaces the old block only after the driver has accepted the new one. If Control
        // throws, the new block is freed and the old one, which the driver may still be filling,
        // stays.
        memory = std::move(next);
        images = starts;
    }

    // Takes the slots back from the driver. After this their memory may be freed, or Announce may
    // be called again, which the driver refuses while slots are announced.
    void Withdraw()
    {
        std::byte list[11] = {std::byte(1)};
        driver.Control(Request::WithdrawSlots, list);
    }

    // Gives frames back and fetches new ones.
    std::vector<CompletionRecord> Exchange(const std::vector<CompletionRecord> &returned = {})
    {
        // One buffer serves both ways: it carries the returned records to the driver and comes
        // back with the finished ones, whose number is then in header.count. It has room for 2 *
        // slots records, 8 with the usual 4 slots, so no more than that may be returned at once.
        std::vector<std::byte> buffer(sizeof(ExchangeHeader) + 2 * slots * sizeof(CompletionRecord) + 3);
        ExchangeHeader header{2 * slots, static_cast<uint32_t>(returned.size())};
        std::memcpy(buffer.data(), &header, sizeof header);
        std::ranges::copy(std::as_bytes(std::span(returned)), buffer.begin() + sizeof header);
        driver.Control(Request::ExchangeFrames, buffer);
        std::memcpy(&header, buffer.data(), sizeof header);
        std::vector<CompletionRecord> finished(header.count);
        std::copy_n(buffer.begin() + sizeof header, header.count * sizeof(CompletionRecord),
                    std::as_writable_bytes(std::span(finished)).begin());
        return finished;
    }

    // The next frame. Its slot goes back to the driver with the next call.
    CompletionRecord Next()
    {
        // Giving the last frame back can bring new ones in the same exchange. They queue behind
        // those already waiting, so the order of the frames is kept. From here on the pixels of
        // the last frame may be overwritten.
        if (inHand) {
            const auto more = Exchange({*inHand});
            waiting.insert(waiting.end(), more.begin(), more.end());
            inHand.reset();
        }
        while (waiting.empty()) {
            // The event tells only that something was completed, and an earlier exchange may have
            // fetched it already. Hence the loop, which waits again if the exchange brings
            // nothing.
            if (!completed->WaitFor(60s)) throw std::runtime_error("no frame came");
            waiting = Exchange();
        }
        const CompletionRecord frame = waiting.front();
        waiting.erase(waiting.begin());
        // Only a good frame is kept to be given back. Records of errors and failed transfers are
        // handed to the test and then forgotten.
        if (!(frame.status & (framestatus::error | framestatus::transferFailure))) inHand = frame;
        return frame;
    }
    // The slot's index is part of the status. The pointer is good until the next call of Next,
    // which returns the slot to the driver. It makes no sense for a status that holds an error.
    const uint8_t *Pixels(const CompletionRecord &frame) const
    {
        return images[frame.status & framestatus::slotMask];
    }
    ImageInformation Information(const CompletionRecord &frame) const
    {
        ImageInformation information;
        // Uses the offset that Announce gave to the driver, not the size of the current area.
        std::memcpy(&information, Pixels(frame) + 752 * 480, sizeof information);
        return information;
    }

    uint32_t Capture(uint32_t code, bool single = false)
    {
        // Each request gets a number of its own, beginning with 1, also those that the driver
        // turns down. Tests compare it with the numbers in frames and messages. The driver writes
        // its answer into the same structure.
        CaptureRequest request{code, code == capture::stop, single, ++number, 0};
        driver.Control(Request::Capture, request);
        return request.answer;
    }
    uint32_t Start(bool single = false)
    {
        // Sends the whole configuration each time, so tests can change its fields between two
        // starts and need no other call.
        driver.Control(Request::Configure, configuration);
        return Capture(capture::start, single);
    }

    // Fetches up to room messages. The header tells the driver the size of the buffer and comes
    // back with the number of entries filled in.
    std::vector<StatusEntry> Messages(uint32_t room = 20)
    {
        std::vector<std::byte> buffer(sizeof(StatusHeader) + room * sizeof(StatusEntry));
        StatusHeader header{static_cast<uint32_t>(buffer.size()), room, 0, 0, 0};
        std::memcpy(buffer.data(), &header, sizeof header);
        driver.Control(Request::ReadStatus, buffer);
        std::memcpy(&header, buffer.data(), sizeof header);
        std::vector<StatusEntry> entries(header.filled);
        std::copy_n(buffer.begin() + sizeof header, header.filled * sizeof(StatusEntry),
                    std::as_writable_bytes(std::span(entries)).begin());
        return entries;
    }

    std::shared_ptr<simulation::Camera> camera;
    CDriver driver;
    CaptureConfiguration configuration;
    uint32_t number = 0;

private:
    uint32_t slots;
    std::vector<uint8_t *> images;
    std::shared_ptr<oslib::CEvent> completed;
    std::vector<CompletionRecord> waiting;
    // The good frame that Next returned last, whose slot still belongs to the client.
    std::optional<CompletionRecord> inHand;
};

// Every pixel has the value 77, and frames come as fast as they are fetched, so that tests need
// neither a real picture nor real time.
simulation::CameraSettings Flat()
{
    simulation::CameraSettings settings;
    settings.picture = simulation::CameraSettings::Picture::Flat;
    settings.level = 77;
    settings.freePace = true;
    return settings;
}

} // namespace

TEST(Simulation, SingleFrameEndsItsRequest)
{
    Client client(Flat());
    EXPECT_EQ(client.Start(true), 0x20000001);
    const CompletionRecord frame = client.Next();
    EXPECT_TRUE(frame.status & framestatus::requestComplete);
    EXPECT_EQ(frame.request, client.number);
    EXPECT_EQ(client.Information(frame).request, client.number);
    EXPECT_EQ(client.Information(frame).frameNumber, 1u);
    EXPECT_EQ(client.Pixels(frame)[0], 77);
    // The last pixel of the area shows that the picture was filled to its end.
    EXPECT_EQ(client.Pixels(frame)[752 * 480 - 1], 77);
}

TEST(Simulation, CaptureRequestsAreAnsweredAndReported)
{
    Client client(Flat());
    EXPECT_EQ(client.Start(), 0x20000001);
    client.Next();
    EXPECT_EQ(client.Capture(capture::suspend), 0x20000020);
    // Suspending twice or resuming after a stop changes nothing and gets an answer that says so.
    // An unknown code gets 0.
    EXPECT_EQ(client.Capture(capture::suspend), capture::done);
    EXPECT_EQ(client.Capture(capture::resume), 0x20000001);
    client.Next();
    EXPECT_EQ(client.Capture(capture::stop), 0x20000002);
    EXPECT_EQ(client.Capture(capture::resume), capture::doneStopped);
    EXPECT_EQ(client.Capture(77), 0u);

    // Each row holds the code, the first value and the third, which is the number of the request.
    // Requests 3, 6 and 7 changed nothing and so left no message. The middle value repeats the low
    // part of the answer: 0x20000020 for request 2 gives 32.
    const std::array<std::array<uint32_t, 3>, 5> expected = {
        {{3, 0, 0}, {2, 1, 1}, {2, 32, 2}, {2, 1, 4}, {2, 2, 5}}};
    auto messages = client.Messages(2); // messages that have no room come with the next request
    for (const StatusEntry &more : client.Messages()) messages.push_back(more);
    ASSERT_EQ(messages.size(), expected.size());
    for (size_t i = 0; i < expected.size(); i++) {
        EXPECT_EQ(messages[i].kind, 4u);
        EXPECT_EQ((std::array{messages[i].code, messages[i].values[0], messages[i].values[2]}), expected[i]);
    }
}

TEST(Simulation, RefusesWhatAKernelDriverRefuses)
{
    Client client(Flat());
    client.Start(true);
    const CompletionRecord frame = client.Next();
    client.Start(true);
    client.Next(); // gives the first one back
    // The slot went back with the call before, so the client no longer owns it and cannot return
    // it a second time.
    EXPECT_THROW(client.Exchange({frame}), KEMErrorException);
    // With four slots the indices are 0 to 3, so 4 names none.
    EXPECT_THROW(client.Exchange({CompletionRecord{4, 0, {}}}), KEMErrorException);
    EXPECT_THROW(client.Announce(), KEMErrorException); // twice
    // A row of 752 pixels does not fit into a pitch of 100. SetArea below puts the pitch right
    // again.
    client.configuration.geometry.pitch = 100;
    EXPECT_THROW(client.Start(), KEMErrorException);
    client.SetArea(0, 0, 752, 481); // larger than the slots
    // The start itself is accepted. 752 * 481 = 361712 bytes exceed the capacity of 361152, and
    // this shows only in the frame, as a failed transfer.
    client.Start();
    EXPECT_TRUE(client.Next().status & framestatus::transferFailure);
    std::byte small[4];
    EXPECT_EQ(CodeOf([&] { client.driver.Control(Request::DeviceStatus, small); }), error::invalidParameter);
    CDriver second(nullptr);
    EXPECT_EQ(CodeOf([&] { ReadRegister16(second, 0x48, 0); }), error::driverNotLoaded);
    // The client's own driver has the camera open, and a second one cannot have it too.
    EXPECT_EQ(CodeOf([&] { second.Reconnect(client.camera->CreateDriver()); }), error::accessDenied);
}

TEST(Simulation, TheBoardKeepsWhatIsWritten)
{
    const auto camera = std::make_shared<simulation::Camera>(simulation::CameraSettings());
    CDriver driver(camera->CreateDriver());
    EXPECT_EQ(ReadRegister16(driver, 0x48, 0x00), 0x1313);
    driver.WriteRegister16(0x48, 0x0B, 0x1234);
    EXPECT_EQ(ReadRegister16(driver, 0x48, 0xBB), 0x1234); // the shutter in force
    driver.SendEnableCommand(true);
    // Enabling the sensor puts its registers back to their defaults, so the 0x1234 from above is
    // gone.
    EXPECT_EQ(ReadRegister16(driver, 0x48, 0x0B), 480);
    EXPECT_THROW(ReadRegister16(driver, 0x49, 0), KEMErrorException);
    driver.WriteConfigRegister(0x1A1, 0x12345678);
    EXPECT_EQ(driver.ReadConfigRegister(0x1A1), 0x12345678u);

    const std::byte mark[] = {std::byte(7), std::byte(8)};
    std::byte back[2], sensor[3];
    // The user memory has the addresses 0 to 65534. Two bytes at 65533 just fit, while two at
    // 65534 would reach one address too far.
    driver.WriteMemory(MemoryPlace::User, 65533, mark);
    driver.ReadMemory(MemoryPlace::User, 65533, back);
    EXPECT_EQ(back[1], mark[1]);
    EXPECT_THROW(driver.ReadMemory(MemoryPlace::User, 65534, back), KEMErrorException);
    driver.ReadMemory(memoryMap.sensorId, sensor);
    EXPECT_EQ(sensor[2], std::byte(19));

    const std::array<uint32_t, 4> gains{5, 6, 7, 8};
    driver.WriteAbility(2, std::as_bytes(std::span(gains)));
    EXPECT_EQ((driver.ReadAbility<std::array<uint32_t, 4>>(2)), gains);
    EXPECT_EQ((driver.ReadAbility<std::array<uint32_t, 3>>(0)[0]) & 0xF,
              7); // hot pixels, colour gains, curves
}

// The value follows from the place on the whole sensor, not in the area: x + 2y + frame, modulo
// 256. In the first frame the pixel (77, 239) of this area is (177, 289) on the sensor and shows
// 755 % 256 = 243. The 300 frames pass the wrap at 256, and each must be there, as a missing one
// would shift all that follow.
TEST(Simulation, RampShowsPositionAndFrame)
{
    simulation::CameraSettings settings = Flat();
    settings.picture = simulation::CameraSettings::Picture::Ramp;
    Client client(settings);
    client.SetArea(100, 50, 320, 240);
    client.Start();
    for (uint32_t f = 0; f < 300; f++) {
        const uint8_t *pixels = client.Pixels(client.Next());
        for (const auto [x, y] : {std::array{0u, 0u}, {319u, 0u}, {77u, 239u}})
            ASSERT_EQ(pixels[y * 320 + x], (100 + x + 2 * (50 + y) + f) % 256);
    }
}

TEST(Simulation, ShowsTheFramesOfAFileInTurn)
{
    simulation::CameraSettings settings = Flat();
    settings.picture = simulation::CameraSettings::Picture::File;
    settings.file = ::testing::TempDir() + "frames" + std::to_string(::getpid());
    {
        Client client(settings);
        // A missing file is noticed at the start of the capture, not when the camera is made.
        EXPECT_THROW(client.Start(), KEMErrorException); // there is no such file
    }
    std::ofstream file(settings.file, std::ios::binary);
    for (int frame = 0; frame < 2; frame++)
        for (int y = 0; y < 480; y++)
            for (int x = 0; x < 752; x++) file.put(static_cast<char>(frame * 100 + x + y));
    // Closing writes out what is still buffered, before the camera reads the file.
    file.close();
    Client client(settings);
    // The columns 689 to 752 are wanted, but the last one on the sensor is 751.
    client.SetArea(689, 20, 64, 48); // one column more than there are
    client.Start();
    for (int f = 0; f < 10; f++) {
        const uint8_t *pixels = client.Pixels(client.Next());
        EXPECT_EQ(pixels[0], (f % 2 * 100 + 689 + 20) % 256);
        // Column 62 of the area is 751, the last that exists, and row 47 is 67. That gives 818 %
        // 256 = 50 in even frames and 918 % 256 = 150 in odd ones. The column beyond it is not
        // looked at.
        EXPECT_EQ(pixels[47 * 64 + 62], (f % 2 * 100 + 751 + 67) % 256);
    }
    std::filesystem::remove(settings.file);
}

TEST(Simulation, SensorPaceFollowsTheRegisters)
{
    simulation::CameraSettings settings = Flat();
    settings.freePace = false;
    Client client(settings, 2);
    client.driver.SetPixelClock(20);
    client.driver.WriteRegister16(0x48, 0x04, 753); // window width
    client.driver.WriteRegister16(0x48, 0x05, 113); // horizontal blanking
    client.driver.WriteRegister16(0x48, 0x06, 50);  // vertical blanking
    client.Start();
    // A line takes 753 + 113 = 866 clocks and a frame 480 + 50 = 530 lines. At 20 clocks per
    // microsecond that makes 22949 us.
    const uint64_t frameUs = 866 * (480 + 50) / 20;
    const ImageInformation first = client.Information(client.Next());
    EXPECT_GE(first.endUs - first.startUs, frameUs - 1);
    std::this_thread::sleep_for(std::chrono::microseconds(4 * frameUs)); // both slots are full meanwhile
    // Returns the frame that was captured before the slots ran out. Only the one after it can tell
    // of the loss.
    client.Next();
    EXPECT_GE(client.Next().Lost(), 1u);
}

TEST(Simulation, WaitsForTriggers)
{
    Client client(Flat());
    client.configuration.trigger = 0x20B; // from outside
    client.configuration.triggerDelay = 30'000;
    client.configuration.requestTimeout = client.configuration.frameTimeout = 20; // without that delay
    client.Start();
    constexpr uint32_t timedOut = framestatus::error | 214;
    EXPECT_EQ(client.Next().status, timedOut);
    client.driver.Send(Packet(Packet::ForceTrigger), 2);
    uint32_t status;
    // Several time-outs may have queued up before the trigger was sent, and they come first. The
    // frame is the first record that differs.
    while ((status = client.Next().status) == timedOut) {} // time-outs from before the trigger
    EXPECT_FALSE(status & framestatus::error);
    // One trigger gives one frame; after that the camera waits and times out again.
    EXPECT_EQ(client.Next().status, timedOut);
}

TEST(Simulation, GivesASoftwareTriggerAllTheTimeItWants)
{
    Client client(Flat());
    client.configuration.trigger = 7;
    client.configuration.requestTimeout = client.configuration.frameTimeout = 5;
    client.Start();
    // Waits far longer than the time-out of 5. Had one occurred, its record would be the first in
    // the queue and Next would return it below.
    std::this_thread::sleep_for(30ms);
    client.driver.Send(Packet(Packet::ForceTrigger), 2);
    EXPECT_FALSE(client.Next().status & framestatus::error);
}

TEST(Simulation, LosesEveryNthFrame)
{
    // With 1 every frame fails, with 3 the frames 3, 6, 9 and so on up to 18. Counting starts at 1
    // for each new client.
    for (const uint32_t n : {1, 3}) {
        simulation::CameraSettings settings = Flat();
        settings.lose = n;
        Client client(settings);
        client.Start();
        for (uint32_t i = 1; i < 20; i++)
            EXPECT_EQ((client.Next().status & framestatus::transferFailure) != 0, i % n == 0);
    }
}

TEST(Simulation, NetworkCamerasMeasureTheLightInTheirAreas)
{
    // Captures one picture under the given light and returns the statistics that the camera stored
    // with it. The ability that is written chooses the kind of measurement, and the frame must
    // name the same one.
    const auto measure = [](const std::array<double, 3> &light, uint32_t feature) {
        simulation::CameraSettings settings{.boardType = 0x84, .light = light, .freePace = true};
        Client client(settings);
        client.driver.WriteAbility(feature, std::array<uint32_t, 5>{1, 16, 175, 8, 47}); // on the wall
        client.Start();
        const ImageInformation information = client.Information(client.Next());
        EXPECT_EQ(information.conversionFlags, feature);
        return std::to_array(information.statistics);
    };
    const auto white = measure({1, 1, 1}, 0x100), lamp = measure({1.2, 1, 0.5}, 0x100);
    EXPECT_EQ(white[5], 20 * 5u);
    // The ratio to the white light removes the colour of the measured place and leaves that of the
    // lamp. The factor 1.0 keeps the division from being one of integers.
    EXPECT_NEAR(1.0 * lamp[1] / white[1], 1.2, 0.1);
    // Green has strength 1 in both lights, so its sum must be exactly equal.
    EXPECT_EQ(lamp[2], white[2]);
    EXPECT_NEAR(1.0 * lamp[3] / white[3], 0.5, 0.1);
    const auto all = measure({1, 1, 1}, 0x200);
    // This feature adds the three colours together, so both the sum and the number of pixels are
    // those of the other feature's three colours taken together.
    EXPECT_EQ(all[0], white[1] + white[2] + white[3]);
    EXPECT_EQ(all[4], 3 * white[5]);
}

TEST(Simulation, DisappearsAfterSomeFrames)
{
    simulation::CameraSettings settings = Flat();
    settings.unplug = 3;
    Client client(settings);
    const auto changed = std::make_shared<oslib::CEvent>();
    // Registered before the start, so that the camera cannot vanish unnoticed.
    client.camera->ReportChangesTo(changed);
    client.Start();
    // Three frames are allowed, so at the latest the fourth call must throw, and CodeOf returns
    // the code of that exception.
    const KEM_RETURN_CODE end = CodeOf([&] {
        for (int i = 0; i < 4; i++) client.Next();
    });
    EXPECT_EQ(end, error::noCamera);
    EXPECT_TRUE(changed->WaitFor(60s));
    client.Withdraw(); // so that their memory can go
}

TEST(Simulation, ListsTheCamerasOfTheSettingsAndReportsWhenOneGoes)
{
    const std::filesystem::path folder = ::testing::TempDir() + "simulation" + std::to_string(::getpid());
    std::filesystem::create_directories(folder);
    ::setenv("VEXO_CONFIG_DIR", folder.c_str(), 1);
    std::ofstream(folder / "simulation.ini")
        << "[Camera1] ; the first\nSensor = 18\t; mono\nSerial = 42 ; its own\n"
           "[Camera2]\nBoard = 0x84\n[Camera3]\nSensor = 9999\n";
    // The drivers read the settings when they are made, which is why the folder can be removed
    // right after this.
    const std::array systems{TechnologyOf(Technology::Usb).makeDriver(),
                             TechnologyOf(Technology::Network).makeDriver()};
    std::filesystem::remove_all(folder);

    struct List {
        CameraListHeader header{2};
        // There is room for one record more than expected, so a camera listed by mistake would
        // show in the count. Camera3 has an unknown sensor and must not appear with either
        // technology.
        CameraRecord records[2];
    };
    const auto list = [&](int system) {
        List list;
        systems[system]->Open();
        EXPECT_EQ(systems[system]->IoControl(static_cast<uint32_t>(Request::CameraList), BytesOf(list)),
                  status::success);
        return list;
    };
    EXPECT_EQ(list(0).header.count, 1u);
    EXPECT_EQ(list(0).records[0].sensorId, 18);
    EXPECT_STREQ(list(0).records[0].serial, "42");
    EXPECT_EQ(list(1).header.count, 1u);
    EXPECT_EQ(list(1).records[0].boardType, 0x84);
    // Camera2 has no serial number in its settings, so it gets one that ends in its own number.
    EXPECT_STREQ(list(1).records[0].serial, "4100000002");

    const auto changed = systems[0]->CreateRemoteEvent(RemoteEvent::DevicesChanged);
    CDriver driver(systems[0]->CreateDeviceDriver(1));
    EXPECT_EQ(list(0).records[0].inUse, 1u);
    uint32_t reenumerate[8] = {0, 1};
    systems[0]->IoControl(static_cast<uint32_t>(Request::Reenumerate),
                          std::as_writable_bytes(std::span(reenumerate)));
    EXPECT_TRUE(changed->WaitFor(60s));
    EXPECT_EQ(list(0).header.count, 0u);
    // The driver that was open keeps its object but has lost the camera. It works again only after
    // Reconnect with a newly created device driver, once the second event has told of the camera's
    // return.
    EXPECT_EQ(CodeOf([&] { ReadRegister16(driver, 0x48, 0); }), error::noCamera);
    EXPECT_TRUE(changed->WaitFor(60s));
    driver.Reconnect(systems[0]->CreateDeviceDriver(1));
    EXPECT_EQ(ReadRegister16(driver, 0x48, 0), 0x1311);
}

TEST(Simulation, ReportsEachProblemInItsSettingsOnce)
{
    const std::filesystem::path folder = ::testing::TempDir() + "problems" + std::to_string(::getpid());
    std::filesystem::create_directories(folder);
    ::setenv("VEXO_CONFIG_DIR", folder.c_str(), 1);
    std::ofstream(folder / "simulation.ini")
        << "[Camera1]\nSensor = IMX174\n[Camera2]\nSensor = 9999\n"
           "[Camera3]\nhotpixel = 5\nBoard = 0x63\nLose = often\nPicture = flat\nLight = 1 1\nPace = fast\n"
           "[Camera4] ; which has none\nsensor = 0x12 ; mono\nPicture = file:a b.raw\nLight = 1.28 1 "
           "0.68\nGroup = ; none\n"
           "[Camera5]\nBoard = 0xE1\nSensorName = any\n[Kamera6]\n";
    ::testing::internal::CaptureStderr();
    // The first reading prints the problems and the second must add nothing, so the text captured
    // below holds each line once. Only Camera4 and Camera5 are accepted. The comments after
    // semicolons, the hexadecimal number, the space in the file name and the empty Group all pass
    // without a message.
    simulation::ReadSettings();
    EXPECT_EQ(simulation::ReadSettings().size(), 2);
    EXPECT_EQ(::testing::internal::GetCapturedStderr(),
              "simulation.ini: [Camera1]: Sensor = IMX174: there is no such sensor\n"
              "simulation.ini: [Camera2]: Sensor = 9999: there is no such sensor\n"
              "simulation.ini: [Camera3]: hotpixel = 5: there is no such key\n"
              "simulation.ini: [Camera3]: Board = 0x63: there is no such board\n"
              "simulation.ini: [Camera3]: Lose = often: it takes a number\n"
              "simulation.ini: [Camera3]: Picture = flat: it takes scene, white, ramp, flat:N or file:PATH\n"
              "simulation.ini: [Camera3]: Light = 1 1: it takes three numbers\n"
              "simulation.ini: [Camera3]: Pace = fast: it takes sensor or free\n"
              "simulation.ini: [Kamera6]: cameras are called Camera1, Camera2 and so on\n");
    std::filesystem::remove_all(folder);
}

TEST(Simulation, WithoutAFileThereIsOneCameraUnlessOthersAreWanted)
{
    const std::filesystem::path folder = ::testing::TempDir() + "empty" + std::to_string(::getpid());
    std::filesystem::create_directories(folder);
    ::setenv("VEXO_CONFIG_DIR", folder.c_str(), 1);
    const auto driver = simulation::MakeSystemDriver(Technology::Usb);
    driver->Open();
    const auto count = [&] {
        CameraListHeader header{};
        EXPECT_EQ(SendRequest(*driver, Request::CameraList, BytesOf(header)), status::success);
        return header.count;
    };
    EXPECT_EQ(count(), 1);
    // This setting and the multicast permission belong to the whole process. Both are put back,
    // because later tests in the same process would otherwise find no default camera.
    CLibrary::Instance().talvoCompatibility = 1;
    EXPECT_EQ(count(), 0);
    CLibrary::Instance().talvoCompatibility = 0;
    multicast::Allow(true);
    EXPECT_EQ(count(), 0);
    // The camera can be opened by its number though the list does not show it. From then on it is
    // listed, because it is in use.
    const auto camera = driver->CreateDeviceDriver(1);
    EXPECT_EQ(camera->Open(), status::success);
    EXPECT_EQ(count(), 1); // who has it keeps it, also when it was unplugged
    Word mode{0};
    EXPECT_EQ(SendRequest(*camera, Request::ReenumerateOwn, BytesOf(mode)), status::success);
    EXPECT_EQ(count(), 0);
    EXPECT_TRUE(Soon([&] { return count() == 1; }));
    multicast::Allow(false);
    // A file that describes no camera is respected: the default one appears only if there is no
    // file.
    std::ofstream(folder / "simulation.ini") << "; none\n";
    EXPECT_EQ(simulation::ReadSettings().size(), 0);
    std::filesystem::remove_all(folder);
}

TEST(Simulation, TheSceneIsSeenThroughTheRegisters)
{
    simulation::CameraSettings settings;
    settings.freePace = true;
    Client client(settings);
    const auto write = [&](uint16_t address, uint16_t value) {
        client.driver.WriteRegister16(0x48, address, value);
    };
    // The gains count in units of 1/256: 389 / 256 = 1.52 for red, 256 / 256 = 1 for green and 327
    // / 256 = 1.28 for blue.
    const uint32_t gains[] = {1, 389, 256, 327}; // 1.52, 1, 1.28
    client.driver.WriteAbility(2, std::as_bytes(std::span(gains)));

    // Red, green and blue means of the chart's middle grey, 8 x 8 pixels around a place.
    const auto look = [&](uint32_t x = 220, uint32_t y = 198) {
        // Takes a fresh single frame each time, so that it shows the registers as they were
        // written just before.
        client.Start(true);
        const uint8_t *pixels = client.Pixels(client.Next());
        const uint32_t pitch = client.configuration.geometry.pitch;
        std::array<double, 3> means{};
        for (uint32_t v = y; v < y + 8; v++)
            for (uint32_t u = x; u < x + 8; u++)
                means[(u ^ v) & 1 ? 1 : v & 1 ? 2 : 0] += pixels[v * pitch + u] / ((u ^ v) & 1 ? 32.0 : 16.0);
        return means;
    };

    write(0x2C, 6); // converter reference: gain 1
    write(0x0B, 200);
    const auto [red, green, blue] = look();
    EXPECT_GT(green, 20);
    // The gains balance the colours, so that grey comes out with three equal means. The green one
    // is the reference for all comparisons below.
    EXPECT_NEAR(red, green, 1.5);
    EXPECT_NEAR(blue, green, 1.5);

    write(0x0B, 400); // shutter
    EXPECT_NEAR(look()[1], 2 * green, 2);
    // Each register goes back to its old value before the next is tried, so that one effect is
    // measured at a time.
    write(0x0B, 200);
    // Counts in sixteenths: 16 is a gain of 1, so 32 doubles the brightness.
    write(0x35, 32); // gain
    EXPECT_NEAR(look()[1], 2 * green, 2);
    write(0x35, 16);
    write(0x72, 64); // black level
    // The black level counts in quarters of a grey level, so 64 adds 16.
    EXPECT_NEAR(look()[1], green + 16, 1.5);
    write(0x72, 0);

    client.SetArea(200, 100, 320, 240);
    // The window registers start at 1 and 5, so the area's corner (200, 100) is written as 201 and
    // 105. Place (20, 98) in the area is then (220, 198) on the sensor, the same grey as before.
    write(0x01, 201);
    write(0x02, 105);
    EXPECT_NEAR(look(20, 98)[1], green, 1);
    write(0x01, 1);
    write(0x02, 5);
    write(0x0D, 0x305); // 2 x 2 pixels become one, whatever their colours
    // The mean of one red, two green and one blue pixel before the colour gains: (0.66 + 2 + 0.78)
    // / 4 = 0.86 of the green value. With half the resolution the grey field is found near half
    // its coordinates.
    EXPECT_NEAR(look(108, 98)[1], green * (1 / 1.52 + 2 + 1 / 1.28) / 4, 1);
    write(0x7F, 0x2400 | 512); // test image
    // The test value has ten bits and the pixel eight, so 512 appears as 128.
    EXPECT_NEAR(look()[0], 128, 1);
    write(0x7F, 0);

    client.SetArea(0, 0, 752, 480);
    write(0x0D, 0x300);
    write(0xAF, 3); // the chip's own exposure and gain
    // The chip adjusts itself from frame to frame and needs some frames to settle. Afterwards the
    // shutter in force must be longer than the 200 that were written.
    for (int i = 0; i < 40; i++) look();
    EXPECT_NEAR(ReadRegister16(client.driver, 0x48, 0xBC), 58, 2);
    EXPECT_GT(ReadRegister16(client.driver, 0x48, 0xBB), 200);
}

TEST(Simulation, ImxChipsAreReachedByMessages)
{
    simulation::CameraSettings settings = Flat();
    settings.sensorId = 561; // IMX250, colour
    Client client(settings);
    // Sends one register access and returns the value from the same message, which the driver
    // fills in when reading. Kind 1 writes and kind 2 reads. The structure is packed so that the
    // access follows the header without a gap.
    const auto access = [&](uint8_t kind, uint8_t addressBytes, uint32_t address, uint32_t value) {
        struct {
            RegisterMessageHeader header{1, 2, {0, 2, 15, 1, 8, 20, 0, 10'000'000}};
            RegisterAccess access;
        } __attribute__((packed)) message;
        message.access = {kind, 0, addressBytes, uint8_t(addressBytes == 1 ? 3 : 1), address, value};
        client.driver.Control(Request::RegisterMessage, message);
        return message.access.value;
    };
    EXPECT_EQ(access(2, 2, 0x348, 0), 0x80u);
    EXPECT_EQ(access(2, 2, 0x349, 0), 0x3Eu);
    access(1, 2, 0x28D, 0x5A);
    EXPECT_EQ(access(2, 2, 0x28D, 0), 0x5Au);
    access(operation::writeTimer, 1, 0, 999); // a frame of 1000 lines of 10 us
    access(operation::writeTimer, 1, 1, 728);
    // 1000 lines of 10 us make 0.010 s. The timers hold one less than the count, hence 999 for
    // 1000 lines.
    EXPECT_NEAR(client.camera->GetReadout().frameTime, 0.010, 1e-6);

    // The status register of the link shows what was written to its control register.
    client.driver.WriteConfigRegister(0x123, 3);
    EXPECT_EQ(client.driver.ReadConfigRegister(0x121) & 0x134, 0x100u);
    client.driver.WriteConfigRegister(0x123, 0);
    EXPECT_EQ(client.driver.ReadConfigRegister(0x121) & 0x208, 0x200u);

    client.SetArea(0, 0, 640, 480);
    client.configuration.trailerWords = 15;
    EXPECT_THROW(client.Start(), KEMErrorException); // no room for it
    // The trailer's 15 words of 4 bytes take 60 bytes behind the image, so 307200 becomes 307260.
    client.configuration.geometry.imageBytes += 60;
    client.Start();
    for (int i = 0; i < 12; i++) {
        const uint8_t *pixels = client.Pixels(client.Next());
        ImageTrailer trailer;
        std::memcpy(&trailer, pixels + 640 * 480, sizeof trailer);
        // The checksum covers the pixels only, not the trailer behind them. The unary plus passes
        // a copy of the field, since the macro takes references and a packed field cannot be bound
        // to one.
        EXPECT_EQ(+trailer.crc, Crc32({pixels, 640 * 480}));
        EXPECT_NE(+trailer.time, 0u);
    }
}

TEST(ThreadsSimulation, StopsWithdrawsAndClosesAtAnyMoment)
{
    // Combines the ways to end at different moments. Round 7, for example, captures continuously,
    // takes two frames, suspends, and then withdraws and announces the slots. Even rounds send no
    // request, so the client is often destroyed in the middle of a capture.
    for (int round = 0; round < 300; round++) {
        Client client(Flat());
        client.Start(round % 3 == 0);
        for (int i = 0; i < round % 5; i++)
            if (round % 3) client.Next();
        if (round % 2) client.Capture(round % 4 == 1 ? capture::stop : capture::suspend);
        if (round % 7 == 0) {
            client.Withdraw();
            client.Announce();
        }
    }
}
