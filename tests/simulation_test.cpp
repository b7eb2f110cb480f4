// The simulated cameras behind their driver interface, spoken to with raw requests.
#include "devicedriver/cdriver.h"
#include "devicedriver/simulation/camera.h"
#include "oslib/time.h"
#include <gtest/gtest.h>
#include <memory>

using namespace devicedriver;
using namespace std::chrono_literals;

namespace {

constexpr size_t page = 4096;

// Lends slots to a camera's driver and fetches its frames, as the library's buffer pool does.
class Client {
    struct Free {
        void operator()(uint8_t *block) const { std::free(block); }
    };
    std::unique_ptr<uint8_t[], Free> memory; // outlives the driver

public:
    explicit Client(const simulation::CameraSettings &settings, uint32_t slots = 4)
        : camera(std::make_shared<simulation::Camera>(settings)), driver(camera->CreateDriver()), slots(slots)
    {
        completed = driver.CreateRemoteEvent(RemoteEvent::BufferCompleted);
        configuration.geometry.pixelType = 5; // BayerRG8
        SetArea(0, 0, 752, 480);
        Announce();
    }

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
            entry.informationOffset = imageBytes;
            entry.information = entry.image + imageBytes;
            entry.capacity = imageBytes + 192;
            starts.push_back(&next[i * slotBytes]);
            std::memcpy(&list[sizeof header + i * sizeof entry], &entry, sizeof entry);
        }
        driver.Control(Request::AnnounceSlots, list);
        memory = std::move(next);
        images = starts;
    }

    // Gives frames back and fetches new ones.
    std::vector<CompletionRecord> Exchange(const std::vector<CompletionRecord> &returned = {})
    {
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

    // The next frame; it goes back with the call after.
    CompletionRecord Next()
    {
        if (inHand) {
            const auto more = Exchange({*inHand});
            waiting.insert(waiting.end(), more.begin(), more.end());
            inHand.reset();
        }
        while (waiting.empty()) {
            if (!completed->WaitFor(5s)) throw std::runtime_error("no frame came");
            waiting = Exchange();
        }
        const CompletionRecord frame = waiting.front();
        waiting.erase(waiting.begin());
        if (!(frame.status & (framestatus::error | framestatus::transferFailure))) inHand = frame;
        return frame;
    }
    const uint8_t *Pixels(const CompletionRecord &frame) const
    {
        return images[frame.status & framestatus::slotMask];
    }
    ImageInformation Information(const CompletionRecord &frame) const
    {
        ImageInformation information;
        std::memcpy(&information, Pixels(frame) + 752 * 480, sizeof information);
        return information;
    }

    uint32_t Capture(uint32_t code, bool single = false)
    {
        CaptureRequest request{code, code == capture::stop, single, ++number, 0};
        driver.Control(Request::Capture, request);
        return request.answer;
    }
    uint32_t Start(bool single = false)
    {
        driver.Control(Request::Configure, configuration);
        return Capture(capture::start, single);
    }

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
    std::optional<CompletionRecord> inHand;
};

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
    EXPECT_EQ(client.Pixels(frame)[752 * 480 - 1], 77);
}

TEST(Simulation, CaptureRequestsAreAnsweredAndReported)
{
    Client client(Flat());
    EXPECT_EQ(client.Start(), 0x20000001);
    client.Next();
    EXPECT_EQ(client.Capture(capture::suspend), 0x20000020);
    EXPECT_EQ(client.Capture(capture::suspend), capture::done);
    EXPECT_EQ(client.Capture(capture::resume), 0x20000001);
    client.Next();
    EXPECT_EQ(client.Capture(capture::stop), 0x20000002);
    EXPECT_EQ(client.Capture(capture::resume), capture::doneStopped);
    EXPECT_EQ(client.Capture(77), 0u);

    const std::array<std::array<uint32_t, 3>, 5> expected = {
        {{3, 0, 0}, {2, 1, 1}, {2, 32, 2}, {2, 1, 4}, {2, 2, 5}}};
    auto messages = client.Messages(2); // what has no room comes with the next request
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
    EXPECT_THROW(client.Exchange({frame}), KEMErrorException);
    EXPECT_THROW(client.Exchange({CompletionRecord{4, 0, {}}}), KEMErrorException);
    EXPECT_THROW(client.Announce(), KEMErrorException); // twice
    client.configuration.geometry.pitch = 100;
    EXPECT_THROW(client.Start(), KEMErrorException);
    client.SetArea(0, 0, 752, 481); // larger than the slots
    client.Start();
    EXPECT_TRUE(client.Next().status & framestatus::transferFailure);
    std::byte small[4];
    EXPECT_EQ(CodeOf([&] { client.driver.Control(Request::DeviceStatus, small); }), error::invalidParameter);
    CDriver second(nullptr);
    EXPECT_EQ(CodeOf([&] { second.ReadRegister16(0x48, 0); }), error::driverNotLoaded);
    EXPECT_EQ(CodeOf([&] { second.Reconnect(client.camera->CreateDriver()); }), error::accessDenied);
}

TEST(Simulation, TheBoardKeepsWhatIsWritten)
{
    const auto camera = std::make_shared<simulation::Camera>(simulation::CameraSettings());
    int packets = 0;
    camera->observer = [&](Request request, auto) { packets += request == Request::VendorCommand; };
    CDriver driver(camera->CreateDriver());
    EXPECT_EQ(driver.ReadRegister16(0x48, 0x00), 0x1313);
    driver.WriteRegister16(0x48, 0x0B, 0x1234);
    EXPECT_EQ(driver.ReadRegister16(0x48, 0xBB), 0x1234); // the shutter in force
    driver.SendEnableCommand(true);
    EXPECT_EQ(driver.ReadRegister16(0x48, 0x0B), 480);
    EXPECT_THROW(driver.ReadRegister16(0x49, 0), KEMErrorException);
    driver.WriteConfigRegister(0x1A1, 0x12345678);
    EXPECT_EQ(driver.ReadConfigRegister(0x1A1), 0x12345678u);
    EXPECT_EQ(packets, 2);

    const std::byte mark[] = {std::byte(7), std::byte(8)};
    std::byte back[2], sensor[3];
    driver.WriteMemory(19, 65533, mark);
    driver.ReadMemory(19, 65533, back);
    EXPECT_EQ(back[1], mark[1]);
    EXPECT_THROW(driver.ReadMemory(19, 65534, back), KEMErrorException);
    driver.ReadMemory(2, 0, sensor);
    EXPECT_EQ(sensor[2], std::byte(19));

    const std::vector<std::byte> gains(16, std::byte(5));
    driver.WriteFeature(2, gains);
    EXPECT_EQ(driver.ReadFeature(2, 16), gains);
    EXPECT_EQ(driver.ReadFeature(0, 12)[0], std::byte(2));
}

TEST(ThreadsSimulation, StopsWithdrawsAndClosesAtAnyMoment)
{
    for (int round = 0; round < 300; round++) {
        Client client(Flat());
        client.Start(round % 3 == 0);
        for (int i = 0; i < round % 5; i++)
            if (round % 3) client.Next();
        if (round % 2) client.Capture(round % 4 == 1 ? capture::stop : capture::suspend);
        if (round % 7 == 0) {
            std::byte list[11] = {std::byte(1)};
            client.driver.Control(Request::WithdrawSlots, list);
            client.Announce();
        }
    }
}
