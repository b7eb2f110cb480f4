// A driver that keeps to devicedriver/README.md and takes nothing from the library but its records: the
// contract is enough to write one.
#include "cameraevents.h"
#include "devicedriver/abilityrecords.h"
#include "devicedriver/camerarecords.h"
#include "devicedriver/capturerecords.h"
#include "devicedriver/requests.h"
#include "devicedriver/technologies.h"
#include "formats/formats.h"
#include "simulatedcameras.h"
#include <atomic>
#include <map>

using namespace devicedriver;
using namespace std::chrono_literals;

namespace {

// An MT9V022 without colours, at a USB 2 port.
struct Hardware {
    // The camera list and the device status both take their answers from these constants, so they
    // can't contradict each other.
    static constexpr uint8_t board = 0x40;
    static constexpr uint16_t sensor = 18;
    // Copying the whole array takes the terminating zero along.
    static constexpr char serial[] = "4711";

    // The test changes plugged while the library's threads read it. For taken, one atomic exchange
    // decides which driver gets the camera.
    std::atomic<bool> plugged = true, taken = false;
    // The map doesn't change after construction, so threads can look events up without a lock.
    // Both drivers hand out these same shared events.
    std::map<RemoteEvent, std::shared_ptr<oslib::CEvent>> events = {
        {RemoteEvent::DevicesChanged, std::make_shared<oslib::CEvent>()},
        {RemoteEvent::BufferCompleted, std::make_shared<oslib::CEvent>()},
        {RemoteEvent::Reclaimed, std::make_shared<oslib::CEvent>()},
        {RemoteEvent::StatusPending, std::make_shared<oslib::CEvent>()}};
    std::atomic<int> wrongLists = 0; // how many wrong lists of cameras the driver still returns
    // Set when a correct list with the camera in it has been handed out, not when just the count
    // was asked for.
    oslib::CEvent listed;

    // The state changes before the events are set, so whoever wakes up already sees it.
    // BufferCompleted is set too: a thread waiting for frames then asks again and learns that the
    // device is gone.
    void Plug(bool in)
    {
        plugged = in;
        events.at(RemoteEvent::BufferCompleted)->Set();
        events.at(RemoteEvent::DevicesChanged)->Set();
    }
};
Hardware &camera = *new Hardware; // the library's threads may reach it as long as the process lives

// The record is a view of the caller's buffer, so writing to it is the answer. The buffer must
// hold a whole Record.
template <class Record> Record &As(std::span<std::byte> buffer)
{
    return *reinterpret_cast<Record *>(buffer.data());
}
// The items follow directly behind the header. The pair holds a reference and a pointer, so
// changes through either reach the buffer.
template <class Header, class Item> std::pair<Header &, Item *> AsList(std::span<std::byte> buffer)
{
    return {As<Header>(buffer), &As<Item>(buffer.subspan(sizeof(Header)))};
}

// It makes a frame whenever the library asks for the finished ones.
class Driver final : public IDriver {
public:
    // Closing twice does no harm, as Close returns when the driver isn't open.
    ~Driver() override { Close(); }

    Status Open() override
    {
        if (!camera.plugged) return status::noSuchDevice;
        // A second driver fails here with its own open still false, so its Close won't release the
        // camera for the first.
        if (camera.taken.exchange(true)) return status::accessDenied;
        open = true;
        return status::success;
    }
    void Close() override
    {
        if (!open.exchange(false)) return;
        // The library has to withdraw its slots before it closes the driver.
        EXPECT_TRUE(slots.empty());
        camera.taken = false;
    }
    bool IsOpen() const override { return open; }

    std::shared_ptr<oslib::CEvent> CreateRemoteEvent(RemoteEvent kind) override
    {
        const auto event = camera.events.find(kind);
        // A kind without an event yields null here, whereas the system driver's at() would throw.
        return event == camera.events.end() ? nullptr : event->second;
    }

    Status IoControl(uint32_t code, std::span<std::byte> buffer) override
    {
        // One lock covers the whole request, so slots, free and running change together even when
        // several threads call.
        const std::lock_guard lock(mutex);
        const auto request = static_cast<Request>(code);
        // Withdrawing has to work without the camera too, or the slots would still be there when
        // the driver is closed.
        if (!camera.plugged && request != Request::WithdrawSlots) return status::noSuchDevice;
        switch (request) {
        case Request::Opened:
        case Request::Clock:
        case Request::Timeouts:
        case Request::VendorCommand:
        case Request::SensorRegisters:
        case Request::ReadMemory: // the memory is empty: the buffer stays as it came
            break;
        case Request::ReadAbility: // the board has none
            return As<AbilityHeader>(buffer).ability ? status::notSupported : status::success;
        case Request::DeviceStatus: {
            DeviceStatus &status = As<DeviceStatus>(buffer);
            status.boardType = camera.board;
            status.sensorId = camera.sensor;
            std::ranges::copy(camera.serial, status.serial);
            break;
        }
        case Request::PixelTypes:
            // Raw8 is the one type offered, which suits the 8 bit memory and the mono mode of the
            // fixture.
            As<CapabilityBlock>(buffer).pixelTypes = formats::Find(formats::PixelType::Raw8)->Mask();
            break;
        case Request::Configure:
            // MakeFrame fills this many bytes of a slot; for the full picture of 752 x 480 at 8
            // bits that is 360960.
            imageBytes = As<CaptureConfiguration>(buffer).geometry.imageBytes;
            isConfigured = true;
            // Set after isConfigured, so that a ReadStatus it triggers finds the entry.
            camera.events.at(RemoteEvent::StatusPending)->Set();
            break;
        case Request::ReadStatus: {
            const auto [header, entries] = AsList<StatusHeader, StatusEntry>(buffer);
            // One entry counts as filled after a configuration and none otherwise. Clearing the
            // flag below makes each configuration show up once.
            header.filled = isConfigured;
            entries->kind = entry::configured.kind;
            entries->code = entry::configured.code;
            isConfigured = false;
            break;
        }
        case Request::Capture:
            Switch(As<CaptureRequest>(buffer));
            break;
        case Request::AnnounceSlots: {
            const auto [header, entries] = AsList<SlotListHeader, SlotEntry>(buffer);
            for (uint32_t i = 0; i < header.count; i++) {
                entries[i].locked = true;
                // A slot is known by its place in the list, and finished frames carry slot.index.
                // The two must agree, because the index that comes back is used as a place again.
                free.push_back(i);
            }
            slots.assign(entries, entries + header.count);
            break;
        }
        case Request::WithdrawSlots:
            slots.clear();
            free.clear();
            break;
        case Request::ExchangeFrames: {
            const auto [header, records] = AsList<ExchangeHeader, CompletionRecord>(buffer);
            // The count first says how many slots come back and then how many frames go out. The
            // returned ones must be read first, since the new record overwrites the first of them.
            // The mask removes flags such as requestComplete.
            for (uint32_t i = 0; i < header.count; i++)
                free.push_back(records[i].status & framestatus::slotMask);
            header.count = running && !free.empty();
            if (header.count) *records = MakeFrame();
            break;
        }
        default:
            return status::notSupported;
        }
        return status::success;
    }

private:
    // Any code but start and resume stops the frames. Resuming keeps what the last start asked
    // for, such as single, but frames carry the number of the latest request.
    void Switch(CaptureRequest &request)
    {
        running = request.code == capture::start || request.code == capture::resume;
        if (request.code == capture::start) asked = request;
        asked.number = request.number;
        request.answer = capture::done;
        // This brings the library to ask for the first frame; after that each frame sets the event
        // for the next.
        if (running) camera.events.at(RemoteEvent::BufferCompleted)->Set();
    }

    // Needs a free slot and the lock held by IoControl. The times are made up from the frame
    // number: frame 1 is at tick 20, frame 2 at 40, which is 20 ms apart or 50 frames per second
    // however fast the library asks.
    CompletionRecord MakeFrame()
    {
        constexpr uint32_t ticksPerSecond = 1000, ticksPerFrame = 20;
        const SlotEntry &slot = slots[free.back()];
        free.pop_back();
        // The picture is filled with the low byte of the frame number, so a test can tell from one
        // pixel which frame it has.
        std::memset(reinterpret_cast<void *>(slot.image), static_cast<int>(++frames), imageBytes);
        auto &information = *reinterpret_cast<ImageInformation *>(slot.information);
        information.frameNumber = frames;
        information.timestamp = frames * ticksPerFrame;
        information.timestampFrequency = ticksPerSecond;
        if (asked.single) running = false;
        camera.events.at(RemoteEvent::BufferCompleted)->Set();
        return {slot.index | (asked.single ? framestatus::requestComplete : 0), asked.number, {}};
    }

    std::atomic<bool> open = false;
    std::mutex mutex;
    std::vector<SlotEntry> slots;
    // Used as a stack: the slot returned last is filled next.
    std::vector<uint32_t> free;
    uint32_t imageBytes = 0, frames = 0;
    bool isConfigured = false, running = false;
    CaptureRequest asked{};
};

class SystemDriver final : public ISystemDriver {
public:
    Status Open() override
    {
        open = true;
        return status::success;
    }
    void Close() override { open = false; }
    bool IsOpen() const override { return open; }
    std::shared_ptr<oslib::CEvent> CreateRemoteEvent(RemoteEvent kind) override
    {
        return camera.events.at(kind);
    }
    // The index doesn't matter with a single camera. A further driver can be made, but its Open is
    // refused while the camera is taken.
    std::unique_ptr<IDriver> CreateDeviceDriver(uint32_t) override { return std::make_unique<Driver>(); }

    Status IoControl(uint32_t code, std::span<std::byte> buffer) override
    {
        if (code == static_cast<uint32_t>(Request::DeviceInformation)) {
            VxDeviceInfo &answer = As<DeviceInformation>(buffer).answer;
            answer = {};
            std::ranges::copy(camera.serial, answer.serial);
            return status::success;
        }
        if (code != static_cast<uint32_t>(Request::CameraList)) return status::notSupported;
        const auto [header, records] = AsList<CameraListHeader, CameraRecord>(buffer);
        if (camera.wrongLists > 0) {
            header.count = 2001;
            // The value before the decrement counts: at 2 the list of 2001 is returned as a
            // success, at 1 the request fails, and then correct lists follow.
            return camera.wrongLists-- % 2 ? status::unsuccessful : status::success;
        }
        // The count comes in as the room for records and goes out as the number of cameras, so a
        // caller with no room still learns how many there are.
        if (header.count && camera.plugged) {
            CameraRecord &record = *records;
            record.deviceIndex = 1;
            record.sensorId = camera.sensor;
            record.boardType = camera.board;
            record.inUse = camera.taken;
            std::ranges::copy(camera.serial, record.serial);
            camera.listed.Set();
        }
        header.count = camera.plugged;
        return status::success;
    }

private:
    std::atomic<bool> open = false;
};

class ThreadsOwnDriver : public SimulatedCameras {
protected:
    void SetUp() override
    {
        Connect("");
        // The replacement has to be in place before the camera is opened, so that the library
        // finds this driver's camera.
        ReplaceMaker(Technology::Usb,
                     []() -> std::unique_ptr<ISystemDriver> { return std::make_unique<SystemDriver>(); });
        ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
        int32_t id = 0;
        ASSERT_EQ(vx_AllocImageMem(handle, 752, 480, 8, &memory, &id), 0);
        ASSERT_EQ(vx_SetActiveImageMem(handle, memory, id), 0);
        ASSERT_EQ(vx_SetColorMode(handle, VX_CM_MONO8), 0);
        for (const uint32_t event : {VX_EVENT_UNPLUGGED, VX_EVENT_RECONNECTED, VX_EVENT_IMAGE_READY})
            Watch(handle, event);
    }

    char *memory = nullptr;
};

TEST_F(ThreadsOwnDriver, CarriesACameraFromOpeningToClosing)
{
    VxDeviceInfo information;
    EXPECT_EQ(vx_DeviceInfo(handle, VX_DEVICE_INFO_GET, &information, sizeof information), 0);
    EXPECT_STREQ(information.serial, camera.serial);
    for (const int frame : {1, 2}) {
        EXPECT_EQ(vx_FreezeVideo(handle, VX_WAIT), 0);
        // Frame numbers go on from one capture to the next. Checking the last pixel shows that the
        // picture arrived to its end.
        EXPECT_EQ(memory[752 * 480 - 1], frame);
    }
    EXPECT_EQ(vx_SetImageAOI(handle, 0, 0, 320, 240), 0);
    EXPECT_EQ(vx_CaptureVideo(handle, VX_WAIT), 0);
    EXPECT_EQ(vx_SetExposureTime(handle, 5, nullptr), 0);

    camera.Plug(false);
    // The camera returns only after its loss was reported; a quicker change could pass unnoticed.
    EXPECT_EQ(Await(handle, VX_EVENT_UNPLUGGED), 0);
    camera.Plug(true);
    EXPECT_EQ(Await(handle, VX_EVENT_RECONNECTED), 0);
    uint32_t frame = VX_EVENT_IMAGE_READY;
    // Pictures from before the unplugging may have set this event. After the reset, the waits
    // below count new ones.
    EXPECT_EQ(vx_Event(handle, VX_EVENT_RESET, &frame, sizeof frame), 0);
    for (int i = 0; i < 2; i++) EXPECT_EQ(Await(handle, VX_EVENT_IMAGE_READY), 0);
    double framesPerSecond = 0;
    EXPECT_EQ(vx_GetFramesPerSecond(handle, &framesPerSecond), 0);
    // The rate comes from the timestamps: 1000 ticks per second / 20 per frame.
    EXPECT_DOUBLE_EQ(framesPerSecond, 50);

    EXPECT_EQ(vx_ExitCamera(handle), 0);
    EXPECT_FALSE(camera.taken);
}

// One list is refused, and one has more cameras than there can be.
TEST_F(ThreadsOwnDriver, LosesNoCameraToAListThatIsWrong)
{
    camera.listed.WaitFor(0s); // forgets the list that was fetched when the library started
    // Set before the event, so that the fetch it causes already meets a wrong list.
    camera.wrongLists = 2;
    camera.events.at(RemoteEvent::DevicesChanged)->Set();
    EXPECT_TRUE(camera.listed.WaitFor(60s)); // the library has asked until it got the right one
    // With no time to wait, this asks whether the loss of the camera was reported. It must not
    // have been, and the camera must still deliver a picture.
    EXPECT_EQ(Await(handle, VX_EVENT_UNPLUGGED, 0), VX_TIMED_OUT);
    EXPECT_EQ(vx_FreezeVideo(handle, VX_WAIT), 0);
}

} // namespace
