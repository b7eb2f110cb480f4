// Cameras that send to a group, and programs that watch them, over the loopback interface.
#include "anyarguments.h"
#include "cameraevents.h"
#include "core/settings.h"
#include "devicedriver/multicast/packets.h"
#include "devicedriver/simulation/driver.h"
#include "devicedriver/simulation/stream.h"
#include "formats/sensors.h"
#include "simulatedcameras.h"
#include <csignal>
#include <deque>
#include <future>
#include <net/if.h>
#include <netinet/in.h>
#include <random>
#include <sys/ioctl.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

using namespace std::chrono_literals;

// Each is one bit of a 64-bit mask. The last has to be shifted as a 64-bit number, since shifting
// an int by 55 is undefined.
constexpr uint64_t grey = 1, bayer = 1 << 8, raw = uint64_t{1} << 55; // pixel types of 8 bits
constexpr uint32_t watchedCameraCame = 137, watchedCameraWent = 138;  // events without a handle
// The first is complete as a handle. The other is a bare id, to which Open() adds the flag;
// watched cameras are numbered from it in the order of adding.
constexpr uint32_t own = 1001 | VX_BY_DEVICE_ID, first = 1501;

// Moves the process into a network of its own. Without the right to do so directly, it also takes
// a new user namespace, in which it may act as root. That is refused to a process with several
// threads, so this has to come early.
bool Unshare()
{
    // Both ids are read before the change, because inside a new user namespace they are unknown
    // until the maps are written.
    const uid_t user = ::getuid();
    const gid_t group = ::getgid();
    if (::unshare(CLONE_NEWNET) != 0) {
        if (::unshare(CLONE_NEWUSER | CLONE_NEWNET) != 0) return false;
        // The kernel accepts a group map from an ordinary user only after setgroups has been
        // denied, so this line comes before the maps. Each temporary stream writes its text when
        // the statement ends.
        std::ofstream("/proc/self/setgroups") << "deny";
        std::ofstream("/proc/self/uid_map") << "0 " << user << " 1";
        std::ofstream("/proc/self/gid_map") << "0 " << group << " 1";
    }
    return true;
}

// In a new network even the loopback interface is down. The socket carries no data; it is just
// needed to make the request. Without the right to change interfaces the result is false.
bool SwitchLoopbackOn()
{
    ifreq request{};
    std::strcpy(request.ifr_name, "lo");
    request.ifr_flags = IFF_UP;
    const int socket = ::socket(AF_INET, SOCK_DGRAM, 0);
    const bool done = ::ioctl(socket, SIOCSIFFLAGS, &request) == 0;
    ::close(socket);
    return done;
}

bool Succeeds(pid_t child)
{
    // If fork() failed, the child is -1, and waitpid() may return -1 as well. The status then
    // remains -1, so that case doesn't pass for success.
    int status = -1;
    return ::waitpid(child, &status, 0) == child && status == 0;
}

// Where the system allows it, a network of the test's own: then nothing can leave the machine. Some give one
// without any rights in it, and there is no way back; so a child tries first.
bool EnterBareNetwork()
{
    const pid_t child = ::fork();
    // The exit code is 0 only if both steps worked. _exit() leaves out the exit handlers and
    // buffered output that the child has inherited from the test.
    if (child == 0) ::_exit(!Unshare() || !SwitchLoopbackOn());
    return Succeeds(child) && Unshare();
}

// Elsewhere the ports are shared with other tests, so each has addresses of its own.
const uint32_t processBits = (static_cast<uint32_t>(::getpid()) % 0xFF00 + 1) << 8;
// The number is the last byte of the address, and the process fills the two in the middle. A
// process id of 0x1234 gives 0x123500. The added 1 keeps these bytes from both being 0, as they
// are in 127.0.0.1.
uint32_t AddressOf(uint32_t number) { return oslib::Address(127, 0, 0, number) | processBits; }
uint32_t GroupOf(uint32_t number) { return oslib::Address(239, 0, 0, number) | processBits; }
VxMulticastCamera KeyOf(uint32_t number) { return {AddressOf(number), GroupOf(number), 7, VX_DAMAGED_DROP}; }

int Order(uint32_t command) { return vx_Multicast(0, command, nullptr, 0); }
// The size follows from the type of the record. So a command that wants a camera is refused when
// it gets a plain 0, because four bytes are too few. What the library writes into the record is
// lost with the copy; Ask() is for that.
template <class Record> int Order(uint32_t command, Record record, uint32_t handle = 0)
{
    return vx_Multicast(handle, command, &record, sizeof record);
}
uint32_t Ask(uint32_t handle, uint32_t command)
{
    // The 99 is none of the expected answers, so a call that leaves it untouched is noticed.
    uint32_t answer = 99;
    EXPECT_EQ(vx_Multicast(handle, command, &answer, sizeof answer), 0);
    return answer;
}

// Reads the library's own list and drops the cameras connected directly, whose ids are below 1501.
// In the rest, inUse also stands for a camera that can't be opened because nothing is heard from
// it.
std::vector<CCameraList::Camera> Watched()
{
    auto cameras = CCameraList::Instance().Read();
    std::erase_if(cameras, [](const auto &camera) { return camera.deviceIndex < first; });
    return cameras;
}

// While other tests change the table, a reading may skip a line.
bool IsJoined(uint32_t group)
{
    char text[9];
    std::snprintf(text, sizeof text, "%08X", group);
    std::ifstream table("/proc/net/igmp");
    for (std::string word; table >> word;)
        if (word == text) return true;
    return false;
}

// Tries again until the camera can be opened, as a watched one becomes available only after its
// messages and frames have come in.
uint32_t Open(uint32_t deviceId)
{
    uint32_t handle = deviceId | VX_BY_DEVICE_ID;
    EXPECT_TRUE(Soon([&] { return vx_InitCamera(&handle, nullptr) == 0; }));
    return handle;
}

// Allocates a picture and makes it the target of the next capture. The memory belongs to the
// camera, so there is no destructor, and copies refer to the same bytes. A picture of 64 x 32 with
// 24 bits has 6144 of them.
struct Picture {
    Picture(uint32_t camera, int width, int height, int bits) : bytes(size_t(width) * height * bits / 8)
    {
        EXPECT_EQ(vx_AllocImageMem(camera, width, height, bits, &pixels, &id), 0);
        EXPECT_EQ(vx_SetActiveImageMem(camera, pixels, id), 0);
    }
    // Looks at the memory itself and not at a copy. While a capture runs, its content can change
    // between two readings.
    std::string_view View() const { return {pixels, bytes}; }
    size_t bytes;
    char *pixels = nullptr;
    int32_t id = 0;
};

VxCaptureErrors Errors(uint32_t camera)
{
    VxCaptureErrors errors{};
    EXPECT_EQ(vx_GetCaptureErrorInfo(camera, &errors, sizeof errors), 0);
    return errors;
}

// A camera of another computer that sends whatever the test likes: frames of 64 x 32 bytes, which are equal,
// or in the odd columns greater.
struct Stranger {
    Stranger(uint32_t number, uint32_t group)
    {
        reported.ip.address = AddressOf(number);
        reported.state = VX_STATE_CAPTURING;
        // The description is read anew for every message, so a test may change it at any time. As
        // the function holds this object's address, a Stranger must not be moved or copied.
        stream.describe = [this] { return reported; };
        // The group has a number of its own, so that two cameras can send to the same one.
        stream.group = GroupOf(group);
        stream.on = true;
    }
    void Send(uint8_t value, uint8_t more = 0)
    {
        stream.Begin(); // sends a message about the camera
        frame.counter++;
        std::vector image(size_t{frame.bytesPerLine} * frame.lines, value);
        // Lines have an even number of bytes, so odd places in the image are odd columns too.
        for (size_t i = 1; i < image.size(); i += 2) image[i] += more;
        stream.Send(image, frame, {});
    }
    VxDeviceInfo reported{};
    devicedriver::FrameInformation frame{0, 0, 0, {}, 64, 32, 64, 1, 0, {}};
    // Declared after the description that it reads, and therefore destroyed before it.
    simulation::Stream stream;
};

class Multicast : public SimulatedCameras {
protected:
    // Prepares a sending camera and starts watching, but adds no camera to watch. The extra text
    // may continue the section of the first camera or begin sections for others.
    void Begin(const std::string &more = "", bool switchedOn = true)
    {
        // This has to come before the library joins anything, since a join fails while the
        // interface is down. One test asks for just that.
        if (isBare && switchedOn) SwitchLoopbackOn();
        Connect("[Camera1]\nBoard=0x8B\nAddress=" + oslib::AddressText(AddressOf(1)) +
                "\nGroup=" + oslib::AddressText(GroupOf(1)) + "\n" + more);
        // Watching has to be allowed before it can be started.
        ASSERT_EQ(Order(VX_MULTICAST_SET_ALLOWED, 1), 0);
        ASSERT_EQ(Order(VX_MULTICAST_START), 0);
    }
    // Live, with an area of this width and 32 lines.
    static Picture Host(uint32_t camera, int width, uint32_t colorMode = VX_CM_BGR8_PACKED)
    {
        VxRect area{0, 0, width, 32};
        double rate;
        // The host may still be live from an earlier call, and format and area are changed while
        // it is stopped.
        EXPECT_EQ(vx_StopLiveVideo(camera, VX_WAIT), 0);
        EXPECT_EQ(vx_SetColorMode(camera, colorMode), 0);
        EXPECT_EQ(vx_AOI(camera, VX_AOI_SET, &area, sizeof area), 0);
        EXPECT_EQ(vx_SetFrameRate(camera, 50, &rate), 0);
        // Each call allocates a picture for the new size and depth. It becomes the active one
        // before the capture starts, so that no frame goes to memory of the old size.
        const Picture picture(camera, width, 32, formats::ColorModeBitsPerPixel(colorMode));
        EXPECT_EQ(vx_CaptureVideo(camera, VX_DONT_WAIT), 0);
        return picture;
    }
    // An opening waits for a frame, so it runs on a thread of its own while this one keeps
    // sending. Before that, messages are sent until the list shows the camera as available. It has
    // to be the first in the list.
    static uint32_t OpenStranger(Stranger &stranger)
    {
        EXPECT_TRUE(Soon([&] { return stranger.Send(1), !Watched()[0].inUse; }));
        auto camera = std::async(Open, first);
        while (camera.wait_for(5ms) != std::future_status::ready) stranger.Send(1);
        return camera.get();
    }

    // Decided while the fixture is constructed, before Connect() and before any camera is opened.
    const bool isBare = EnterBareNetwork();
};
using ThreadsOfMulticast = Multicast;

TEST_F(Multicast, HostAndWatcherSurviveAnyArguments)
{
    Begin();
    ASSERT_EQ(Order(VX_MULTICAST_ADD, KeyOf(1)), 0);
    const uint32_t host = Open(1001);
    Host(host, 64);
    const uint32_t watcher = Open(first);
    // First the watcher gets the calls, and then the host gets them while the watcher is capturing
    // its frames.
    AnyArguments(watcher, folder).Run();
    AnyArguments calls(host, folder);
    if (isBare) // else it would join any group on the computer's adapters
        calls.families.push_back({"watching",
                                  vx_Multicast,
                                  {{VX_MULTICAST_START, VX_MULTICAST_REMOVE_ALL}},
                                  {4, sizeof(VxMulticastCamera)}});
    const Picture seen(watcher, 64, 32, 24);
    vx_CaptureVideo(watcher, VX_DONT_WAIT);
    calls.Run();
}

TEST_F(Multicast, AWatcherGetsThePictureOfTheHost)
{
    const std::string file = ::testing::TempDir() + "vexo-samples-" + std::to_string(::getpid());
    std::string samples(752 * 480, 0);
    // The generator has a fixed seed, so the bytes are the same in every run. With random bytes
    // even a picture displaced by one pixel or line would differ.
    std::ranges::generate(samples, std::minstd_rand());
    std::ofstream(file) << samples;
    Begin("Picture=file:" + file);
    // Both events are watched before the camera is added, so the first can't be missed.
    Watch(0, watchedCameraCame);
    Watch(0, watchedCameraWent);
    ASSERT_EQ(Order(VX_MULTICAST_ADD, KeyOf(1)), 0);
    EXPECT_EQ(Await(0, watchedCameraCame), 0);
    auto listed = Watched().at(0);
    EXPECT_EQ(listed.fullModel, "MC:" + oslib::AddressText(AddressOf(1)) + ";" + listed.serial);
    // Nobody sends yet, so the camera is listed but can't be opened.
    EXPECT_TRUE(listed.inUse);

    const uint32_t host = Open(1001);
    const Picture sent = Host(host, 320);
    std::filesystem::remove(file);
    const uint32_t camera = Open(first);
    EXPECT_STREQ(Watched().at(0).serial, "4100000001");
    VxSensorInfo sensor;
    ASSERT_EQ(vx_GetSensorInfo(camera, &sensor), 0);
    EXPECT_STREQ(sensor.name, "NET022QJ-C-RO");
    // The size is that of the area which the host sends, 320 x 32, and not that of its whole
    // sensor.
    EXPECT_EQ(std::tuple(sensor.sensor_id, sensor.max_width, sensor.max_height, sensor.pixel_size,
                         sensor.master_gain),
              std::tuple(0xF00, 320U, 32U, 600, 0U));
    VxDeviceInfo device;
    ASSERT_EQ(vx_DeviceInfo(camera, VX_DEVICE_INFO_GET, &device, sizeof device), 0);
    EXPECT_EQ(std::tuple(device.board_type, device.sensor_id, device.group, device.adapter_ip.address),
              std::tuple(0xF0, 19, GroupOf(1), oslib::loopback));

    // It takes what all cameras are told, but the host sets time and light.
    double time = 5, on = 1, level = 100;
    // Joining the results with | gives 0 only if each of the calls succeeded.
    EXPECT_EQ(vx_SetFrameRate(camera, 9, nullptr) | vx_SetExposureTime(camera, 5, nullptr) |
                  vx_Exposure(camera, VX_EXPOSURE_SET, &time, sizeof time) |
                  vx_SetHardwareGain(camera, 10, 20, 30, 40),
              0);
    EXPECT_EQ(vx_SetHWGainFactor(camera, VX_GAIN_FACTOR_SET + VX_GAIN_RED, 400), 100);
    for (const int32_t code : {VX_AUTO_SET_EXPOSURE, VX_AUTO_SET_GAIN, VX_AUTO_SET_FRAME_RATE})
        EXPECT_EQ(vx_SetAutoParameter(camera, code, &on, nullptr), 0) << code;
    EXPECT_EQ(vx_SetAutoParameter(camera, VX_AUTO_SET_REFERENCE, &level, nullptr), 0);
    EXPECT_EQ(vx_SetAutoParameter(camera, VX_AUTO_GET_EXPOSURE, &on, nullptr), 0);
    // The calls above succeeded without effect: the exposure set to 5 was answered with 0, the
    // gain is 0 despite the 10, and automatic exposure is off although it was switched on.
    EXPECT_EQ(std::tuple(time, vx_SetHardwareGain(camera, VX_GAIN_QUERY, 0, 0, 0), on), std::tuple(0, 0, 0));

    VxRect smaller{0, 0, 160, 32};
    VxRevisionInfo revision;
    uint32_t delay = 100;
    // The watcher can't cut the picture down, nor can it get 12 bits from a host that sends 8.
    EXPECT_EQ(vx_AOI(camera, VX_AOI_SET, &smaller, sizeof smaller), VX_INVALID_PARAMETER);
    EXPECT_NE(vx_SetColorMode(camera, VX_CM_MONO12), 0);
    // Starts at 1, so the 0 expected first must have been written by the call. The second question
    // then starts from 0, and its answer has to be written as well.
    uint32_t converters = 1;
    EXPECT_EQ(vx_GetColorConverter(camera, VX_CM_BGR565_PACKED, nullptr, nullptr, &converters), 0);
    EXPECT_EQ(converters, 0U);
    EXPECT_EQ(vx_GetColorConverter(camera, VX_CM_SENSOR_RAW8, nullptr, nullptr, &converters), 0);
    EXPECT_NE(converters, 0U);
    EXPECT_EQ(vx_GetRevisionInfo(camera, &revision), 0);
    EXPECT_EQ(vx_Transfer(camera, VX_TRANSFER_SET_IMAGE_DELAY, &delay, sizeof delay), 0);
    // While the watched camera is open it can neither be removed nor can watching end. Removing
    // one camera and removing all of them are refused with different codes.
    EXPECT_EQ(Order(VX_MULTICAST_REMOVE, KeyOf(1)), -1);
    EXPECT_EQ(Order(VX_MULTICAST_REMOVE_ALL), VX_ACCESS_DENIED);
    EXPECT_EQ(Order(VX_MULTICAST_STOP), VX_ACCESS_DENIED);

    const Picture got(camera, 320, 32, 24);
    ASSERT_EQ(vx_FreezeVideo(camera, VX_WAIT), 0);
    VxImageInfo info;
    ASSERT_EQ(vx_GetImageInfo(camera, got.id, &info, sizeof info), 0);
    EXPECT_GT(info.system_time.year, 2000);
    EXPECT_EQ(info.frame_number, 0U);
    EXPECT_TRUE(info.buffers >= 10 && info.buffers_used == 1);
    // The host's last frame ends its live capture. Only then can the two pictures be compared
    // without one being written to.
    ASSERT_TRUE(Soon([&] { return vx_FreezeVideo(host, VX_WAIT) == 0; }));
    EXPECT_TRUE(got.View() == sent.View());

    // A waiting time of 0 just asks whether the event has come already. It must not have, as the
    // camera is still watched.
    EXPECT_EQ(Await(0, watchedCameraWent, 0), VX_TIMED_OUT);
    EXPECT_EQ(vx_ExitCamera(host), 0);
    EXPECT_EQ(vx_ExitCamera(camera), 0);
    // With both cameras closed the group is left, and the camera stays in the list as unavailable.
    // Now stopping is allowed, and it is what brings the event that the camera went.
    EXPECT_TRUE(Soon([] { return !IsJoined(GroupOf(1)) && Watched().at(0).inUse; }));
    EXPECT_EQ(Order(VX_MULTICAST_STOP), 0);
    EXPECT_EQ(Await(0, watchedCameraWent), 0);
}

// Some sensors send the last line first.
TEST_F(Multicast, AWatcherSeesNoPictureUpsideDown)
{
    // Hides the pixel type of the same name: here it is the brightness of the flat picture, from
    // which only hot pixels differ.
    constexpr char grey = 100;
    Begin("Sensor=105\nPicture=flat:100\nHotPixels=5000\n");
    ASSERT_EQ(Order(VX_MULTICAST_ADD, KeyOf(1)), 0);
    const uint32_t host = Open(1001);
    // The host would otherwise correct the hot pixels itself, and there would be nothing to find.
    ASSERT_EQ(vx_HotPixel(host, VX_HOTPIXEL_OFF, nullptr, 0), 0);
    const Picture sent = Host(host, 320, VX_CM_SENSOR_RAW8);
    const uint32_t camera = Open(first);
    ASSERT_EQ(vx_SetColorMode(camera, VX_CM_SENSOR_RAW8), 0);
    const Picture got(camera, 320, 32, 8);
    // Takes a frame with the watcher, stops the host and compares both pictures. The result is the
    // place of the first hot pixel in the image. As the host is stopped afterwards, it has to be
    // started again before the next call.
    const auto findHotPixel = [&] {
        EXPECT_EQ(vx_FreezeVideo(camera, VX_WAIT), 0);
        EXPECT_TRUE(Soon([&] { return vx_FreezeVideo(host, VX_WAIT) == 0; }));
        EXPECT_TRUE(got.View() == sent.View());
        return got.View().find_first_not_of(grey);
    };
    const size_t hot = findHotPixel();
    ASSERT_LT(hot, got.bytes);
    for (const uint32_t each : {host, camera}) {
        // The list holds a count, then column and row. With lines of 320 bytes, place 1290 is
        // column 10 in row 4.
        uint16_t list[] = {1, uint16_t(hot % 320), uint16_t(hot / 320)};
        ASSERT_EQ(vx_HotPixel(each, VX_HOTPIXEL_SET_USER_LIST, list, sizeof list), 0);
        ASSERT_EQ(vx_HotPixel(each, VX_HOTPIXEL_BY_USER_LIST, nullptr, 0), 0);
    }
    ASSERT_EQ(vx_CaptureVideo(host, VX_DONT_WAIT), 0);
    // Both cameras have corrected the pixel named in their lists, so the next one found lies
    // further on. If the watcher counted its rows from the other end, it would correct a different
    // pixel and the comparison inside would fail.
    EXPECT_GT(findHotPixel(), hot);
    EXPECT_EQ(vx_ExitCamera(camera) | vx_ExitCamera(host), 0);
}

TEST_F(ThreadsOfMulticast, LiveCaptureFollowsTheSizeAndDepthOfTheHost)
{
    Begin("Picture=ramp\nSensor=539\n");
    ASSERT_EQ(Order(VX_MULTICAST_ADD, KeyOf(1)), 0);
    const uint32_t host = Open(1001);
    Host(host, 256, VX_CM_SENSOR_RAW12);
    const uint32_t camera = Open(first);
    EXPECT_EQ(vx_SetColorMode(camera, VX_QUERY), VX_CM_BGR12_UNPACKED);
    ASSERT_EQ(vx_SetColorMode(camera, VX_CM_MONO12), 0);
    // Large enough for every step below: no width exceeds 512, and no mode needs more than 48
    // bits. So the host can change while this memory stays in use.
    const Picture picture(camera, 512, 32, 48);
    Watch(camera, VX_EVENT_FORMAT_CHANGED);
    ASSERT_EQ(vx_CaptureVideo(camera, VX_WAIT), 0);

    // First only the width grows, and the chosen mode has to stay. Then the host turns to 8 bits,
    // which can't serve a mode of 12, and the watcher has to change to BGR8.
    const struct {
        uint32_t width, ofHost, ofWatcher;
    } steps[] = {{512, VX_CM_SENSOR_RAW12, VX_CM_MONO12}, {384, VX_CM_SENSOR_RAW8, VX_CM_BGR8_PACKED}};
    for (const auto &[width, ofHost, ofWatcher] : steps) {
        Host(host, static_cast<int>(width), ofHost);
        ASSERT_EQ(Await(camera, VX_EVENT_FORMAT_CHANGED), 0);
        VxSensorInfo sensor;
        ASSERT_EQ(vx_GetSensorInfo(camera, &sensor), 0);
        EXPECT_EQ(sensor.max_width, width);
        EXPECT_EQ(vx_SetColorMode(camera, VX_QUERY), static_cast<int>(ofWatcher));
        // The watch begins after the change has been reported, so the event stands for a picture
        // taken under the new format.
        Watch(camera, VX_EVENT_IMAGE_READY);
        EXPECT_EQ(Await(camera, VX_EVENT_IMAGE_READY), 0);
    }
    EXPECT_EQ(vx_ResetToDefault(camera), 0);
}

TEST_F(Multicast, AnOpeningFindsThePictureThatTheHostSendsNow)
{
    Begin();
    Stranger silent(2, 2);
    ASSERT_EQ(Order(VX_MULTICAST_ADD, KeyOf(1)), 0);
    ASSERT_EQ(Order(VX_MULTICAST_ADD, KeyOf(2)), 0);
    const uint32_t host = Open(1001);
    // The width goes down and up again while the watcher is closed. An opening that relied on the
    // size from last time would be wrong in the second and third rounds.
    for (const int width : {320, 160, 640}) {
        Host(host, width);
        const uint32_t camera = Open(first);
        VxSensorInfo sensor;
        ASSERT_EQ(vx_GetSensorInfo(camera, &sensor), 0);
        EXPECT_EQ(sensor.max_width, static_cast<uint32_t>(width));
        const Picture picture(camera, width, 32, 24);
        EXPECT_EQ(vx_FreezeVideo(camera, VX_WAIT), 0);
        ASSERT_EQ(vx_ExitCamera(camera), 0);
    }

    // While one host sends nothing, only the opening of its own camera waits.
    ASSERT_TRUE(Soon([&] { return silent.Send(1), !Watched()[1].inUse; }));
    // From here on the silent camera sends nothing, so its opening has no frame to go by and has
    // to wait.
    auto opening = std::async(Open, first + 1);
    int meanwhile = 0;
    // The list is read about once per millisecond. If the waiting opening blocked the list, the
    // first reading would last as long as the opening, and the count would stay near 1.
    for (; opening.wait_for(1ms) != std::future_status::ready; meanwhile++) Watched();
    EXPECT_GT(meanwhile, 5);
}

TEST_F(Multicast, ThePixelTypeTellsAGreyPictureFromAMosaic)
{
    Begin();
    Stranger sender(2, 2);
    sender.reported.sensor_id = 539;
    sender.reported.board_type = 0x8B;
    sender.frame.pixelTypeBit = bayer;
    ASSERT_EQ(Order(VX_MULTICAST_ADD, KeyOf(2)), 0);
    const uint32_t camera = OpenStranger(sender);
    // Chosen while the picture is a mosaic. The last check of the test wants it back after the
    // grey phase, in which there is no colour correction.
    ASSERT_EQ(vx_SetColorCorrection(camera, VX_COLOR_CORRECTION_1, nullptr), 0);
    const Picture picture(camera, 64, 32, 24);
    Watch(camera, VX_EVENT_FORMAT_CHANGED);
    for (const uint64_t type : {grey, bayer}) {
        sender.frame.pixelTypeBit = type;
        // The capture waits on another thread while this one sends frames with 60 in the even
        // columns and 100 in the odd ones.
        const auto freeze = [&] {
            auto result = std::async(vx_FreezeVideo, camera, VX_WAIT);
            while (result.wait_for(5ms) != std::future_status::ready) sender.Send(60, 40);
            return result.get();
        };
        const auto isRight = [&] {
            // Bytes 96 to 101 are pixels 32 and 33 of the first line. In a grey picture they are
            // three times 60 and three times 100, or 0x3C and 0x64. Taken as a mosaic,
            // neighbouring values are mixed into colours and this pattern doesn't appear.
            const bool isGrey = picture.View().substr(96, 6) == "\x3C\x3C\x3C\x64\x64\x64";
            return isGrey == (type == grey);
        };
        EXPECT_TRUE(freeze() != 0 || isRight()); // this frame may come before the news of the change
        // Each attempt sends one more frame and waits 10 ms for the event. Once it has come, the
        // next picture must be right, without the allowance made for the one before.
        ASSERT_TRUE(
            Soon([&] { return sender.Send(60, 40), Await(camera, VX_EVENT_FORMAT_CHANGED, 10) == 0; }));
        EXPECT_TRUE(freeze() == 0 && isRight());
        EXPECT_EQ(vx_SetColorCorrection(camera, VX_COLOR_CORRECTION_QUERY_SUPPORTED, nullptr) != 0,
                  type == bayer);
    }
    EXPECT_EQ(vx_SetColorCorrection(camera, VX_QUERY, nullptr),
              VX_COLOR_CORRECTION_1); // as it was before the grey
}

TEST_F(Multicast, AWatcherTakesTheParameterFileThatItSaved)
{
    Begin();
    ASSERT_EQ(Order(VX_MULTICAST_ADD, KeyOf(1)), 0);
    const uint32_t host = Open(1001);
    Host(host, 320);
    uint32_t camera = Open(first);
    const std::string file = folder + "/set.ini";
    // A mode that differs from the one after opening, so that the last line can tell whether the
    // file was applied.
    ASSERT_EQ(vx_SetColorMode(camera, VX_CM_MONO8), 0);
    ASSERT_EQ(vx_SaveParameters(camera, file.c_str()), 0);
    ASSERT_EQ(vx_ExitCamera(camera), 0);
    Host(host, 160); // a parameter file doesn't set the size, which the host chooses
    camera = Open(first);
    EXPECT_EQ(vx_LoadParameters(camera, file.c_str()), 0);
    EXPECT_EQ(vx_SetColorMode(camera, VX_QUERY), VX_CM_MONO8);
}

TEST_F(Multicast, FramesThatLackAPacketAreCounted)
{
    Begin("Picture=ramp\nLose=1\n"); // all of them
    ASSERT_EQ(Order(VX_MULTICAST_ADD, KeyOf(1)), 0);
    Host(Open(1001), 320);
    const uint32_t camera = Open(first);
    const Picture picture(camera, 320, 32, 24);
    // A single and a live capture have to count alike. The unary plus turns both lambdas into
    // plain function pointers, which gives them the same type for the list.
    for (const auto capture : {+[](uint32_t of) { return vx_FreezeVideo(of, VX_DONT_WAIT); },
                               +[](uint32_t of) { return vx_CaptureVideo(of, VX_DONT_WAIT); }}) {
        ASSERT_EQ(capture(camera), 0);
        // For the single capture this also means that a damaged frame doesn't end it: it goes on
        // to the next and counts that one too.
        EXPECT_TRUE(Soon([=] { return Errors(camera).by_class[VX_LOST_TRANSFER] >= 3; }));
        EXPECT_EQ(vx_StopLiveVideo(camera, VX_WAIT), 0);
        // Without this the second round would find the losses of the first.
        EXPECT_EQ(vx_ResetCaptureErrorInfo(camera), 0);
    }
}

// The host's clock begins anew with the host, which may then run for any time before its next frame.
TEST_F(Multicast, TheSystemTimeOfAFrameDoesNotFollowTheClockOfTheHost)
{
    const auto now = [] { return oslib::FileTime(std::chrono::system_clock::now()); };
    Begin();
    Stranger sender(2, 2);
    ASSERT_EQ(Order(VX_MULTICAST_ADD, KeyOf(2)), 0);
    const uint32_t camera = OpenStranger(sender);
    const Picture picture(camera, 64, 32, 24);
    const auto device = CLibrary::Instance().GetDevice(static_cast<int>(camera));
    // The clock of the host first stands at 2 hours, then falls back to 1 and leaps to 3, as after
    // a restart and after a long pause.
    for (const uint64_t hours : {2, 1, 3}) {
        sender.frame.counter = hours * 3600 * sender.frame.ticksPerSecond;
        const uint64_t before = now();
        auto result = std::async(vx_FreezeVideo, camera, VX_WAIT);
        while (result.wait_for(5ms) != std::future_status::ready) sender.Send(1);
        ASSERT_EQ(result.get(), 0);
        const uint64_t time = device->images.Find(picture.id)->frame.systemTime;
        // The time of the frame has to lie between the start of the capture and now, whatever the
        // counter of the host says.
        EXPECT_TRUE(before <= time && time <= now()) << hours;
    }
}

TEST_F(Multicast, WhatComesFromTheNetworkIsNotBelieved)
{
    Begin();
    Stranger sender(2, 2), other(3, 2); // they share a group
    ASSERT_EQ(Order(VX_MULTICAST_ADD, KeyOf(2)), 0);
    const uint32_t camera = OpenStranger(sender);
    ASSERT_EQ(vx_SetColorMode(camera, VX_CM_SENSOR_RAW8), 0);
    const Picture picture(camera, 64, 32, 8);
    // Each round sends a frame of the unwatched camera first and one of the watched camera after
    // it, so the two are mixed in the same group. The counter of the other begins at 1000, far
    // from that of the sender.
    const auto freeze = [&](uint32_t status, uint8_t value) {
        sender.frame.status = status;
        auto result = std::async(vx_FreezeVideo, camera, VX_WAIT);
        for (other.frame.counter = 1000; result.wait_for(5ms) != std::future_status::ready;
             sender.Send(value))
            other.Send(99);
        return result.get();
    };
    // Positive as a signed number, so the frame counts as good. All of its bytes have to be 5; a
    // single 99 would come from the other camera.
    EXPECT_EQ(freeze(0x7FFFFFFF, 5), 0);
    EXPECT_EQ(picture.View(), std::string(picture.bytes, 5));
    // As a signed number this status is -57. A negative one marks the frame as failed, and it has
    // to be counted once.
    EXPECT_NE(freeze(0xFFFFFFC7, 6), 0);
    EXPECT_EQ(Errors(camera).by_class[VX_LOST_INCOMPLETE], 1U);

    sender.frame.pixelTypeBit = uint64_t{1} << 30; // finished colours
    Watch(camera, VX_EVENT_FORMAT_CHANGED);
    // The frame itself is complete but of a type that doesn't fit the opened format, so it is
    // counted under another class than the one before.
    EXPECT_NE(freeze(0, 7), 0);
    EXPECT_EQ(Errors(camera).by_class[VX_LOST_OTHER_FORMAT], 1U);
    EXPECT_TRUE(Soon([&] { return sender.Send(7), Await(camera, VX_EVENT_FORMAT_CHANGED, 10) == 0; }));
    ASSERT_EQ(vx_ExitCamera(camera), 0);

    sender.reported.sensor_id = 19; // another camera at its address
    // The address is the same, but the description no longer fits the camera known there. It
    // becomes unavailable, and the address of the group takes the place of its serial number.
    EXPECT_TRUE(Soon([&] { return sender.Send(8), Watched().at(0).inUse; }));
    EXPECT_EQ(Watched().at(0).serial, oslib::AddressText(GroupOf(2)));
}

TEST_F(Multicast, TheSensorHasTheColoursOfTheRealOne)
{
    Begin();
    // The pixel type decides first: grey makes even a colour sensor monochrome. The raw type
    // doesn't tell, so there the id decides between 539 with colour and 538 without. The last two
    // ids have no model behind them, hence the common name and no matrices.
    const struct {
        uint16_t id;
        uint8_t board;
        uint64_t type;
        const char *name;
        uint8_t color;
        int matrices; // the modes of colour correction that have one
    } cases[] = {{539, 0x8B, bayer, "NET174QJ-C-RO", VX_SENSOR_BAYER, 5},
                 {105, 0x8B, bayer, "NETC20QJ-C-RO", VX_SENSOR_BAYER, 5},
                 {385, 0x81, bayer, "NETX204QJ-C R3-RO", VX_SENSOR_BAYER, 5},
                 {539, 0x8B, raw, "NET174QJ-C-RO", VX_SENSOR_BAYER, 5},
                 {539, 0x8B, grey, "NET174QJ-C-RO", VX_SENSOR_MONO, 0},
                 {538, 0x8B, raw, "NET174QJ-M-RO", VX_SENSOR_MONO, 0},
                 {0xF00, 0x8B, bayer, "MULTICAST-RO", VX_SENSOR_BAYER, 0},
                 {0xE00, 0x8B, grey, "MULTICAST-RO", VX_SENSOR_MONO, 0}};
    for (const auto &[id, board, type, name, color, matrices] : cases) {
        Stranger sender(2, 2);
        sender.reported.sensor_id = id;
        sender.reported.board_type = board;
        sender.frame.pixelTypeBit = type;
        ASSERT_EQ(Order(VX_MULTICAST_ADD, KeyOf(2)), 0);
        const uint32_t camera = OpenStranger(sender);
        VxSensorInfo sensor;
        ASSERT_EQ(vx_GetSensorInfo(camera, &sensor), 0);
        EXPECT_STREQ(sensor.name, name);
        EXPECT_EQ(sensor.color, color) << id;
        // The lowest three bits stand for the modes: 5 means the first and the third of them, 0
        // none.
        EXPECT_EQ(vx_SetColorCorrection(camera, VX_COLOR_CORRECTION_QUERY_SUPPORTED, nullptr) & 7, matrices)
            << id;
        ASSERT_EQ(vx_ExitCamera(camera), 0);
        ASSERT_EQ(Order(VX_MULTICAST_REMOVE_ALL), 0);
        // The next case uses the same address and group again, so it has to wait until the old
        // membership has ended.
        ASSERT_TRUE(Soon([] { return !IsJoined(GroupOf(2)); }));
    }
}

// Without its camera a watched sensor is made from its id alone. If that failed, colour correction would be
// missing without an error.
TEST_F(Multicast, NoSensorWithBayerPatternLacksItsMatrices)
{
    Begin();
    uint32_t number = 0;
    for (const formats::SensorType &type : formats::sensorTypes) {
        if (!type.bayer[0] || type.name == "fx4" || type.name == "NSC1003") continue; // without matrices
        // Every type gets an address of its own, so nothing learned about the camera before can
        // help with this one. The group stays the same.
        Stranger sender(++number, 2);
        sender.reported.sensor_id = type.bayer[0];
        sender.reported.board_type = 0x81;
        sender.frame.pixelTypeBit = bayer;
        ASSERT_EQ(Order(VX_MULTICAST_ADD, VxMulticastCamera{AddressOf(number), GroupOf(2), 7, 1}), 0);
        const uint32_t camera = OpenStranger(sender);
        EXPECT_NE(vx_SetColorCorrection(camera, VX_COLOR_CORRECTION_QUERY_SUPPORTED, nullptr) & 7, 0)
            << type.name;
        ASSERT_EQ(vx_ExitCamera(camera), 0);
        ASSERT_EQ(Order(VX_MULTICAST_REMOVE_ALL), 0);
    }
}

TEST_F(Multicast, AsManyCamerasAsThereAreIdsAreHeardAtOnce)
{
    Begin();
    // A Stranger must not be moved. A deque leaves its elements where they are when it grows at
    // the end, which a vector wouldn't.
    std::deque<Stranger> senders;
    for (uint32_t number = 1; number <= 254; number++) {
        senders.emplace_back(number, number);
        ASSERT_EQ(Order(VX_MULTICAST_ADD, KeyOf(number)), 0);
    }
    // The ids from 1501 to 1754 are taken, so there is none left for one more.
    EXPECT_EQ(Order(VX_MULTICAST_ADD, KeyOf(255)), -1);
    EXPECT_TRUE(Soon([&] {
        const auto cameras = Watched();
        // Cameras already heard are left out, so the rounds get shorter. The places agree because
        // the list has the order in which the cameras were added.
        for (size_t place = 0; place < cameras.size(); place++)
            if (cameras[place].inUse) senders[place].Send(1);
        return std::ranges::none_of(cameras, [](const auto &camera) { return camera.inUse; });
    }));
    ASSERT_EQ(Order(VX_MULTICAST_REMOVE, KeyOf(3)), 0);
    ASSERT_EQ(Order(VX_MULTICAST_ADD, KeyOf(255)), 0);
    // The new camera gets the id that number 3 has freed, 1503, but stands at the end of the list.
    // The unary plus passes the index as a plain value.
    EXPECT_EQ(+Watched().back().deviceIndex, first + 2);
}

TEST_F(Multicast, AJoinThatFailedIsTriedAgain)
{
    if (!isBare) GTEST_SKIP() << "the loopback interface isn't ours to switch";
    Begin("", false);
    ASSERT_EQ(Order(VX_MULTICAST_ADD, KeyOf(2)), 0);
    std::this_thread::sleep_for(100ms); // time for the first try, which no event reports
    SwitchLoopbackOn();
    Stranger sender(2, 2);
    // The opening can succeed only if the group has been joined since the interface was switched
    // on, and nothing here asks for that again.
    OpenStranger(sender);
}

// Runs the action while no file may grow beyond 8 bytes, which makes writing fail as on a full
// disk. It takes a plain function pointer, so a lambda given to it can't capture anything.
int WithFullDisk(int (*action)())
{
    rlimit before;
    ::getrlimit(RLIMIT_FSIZE, &before);
    // The hard limit stays as it is. An ordinary user couldn't raise it again afterwards.
    const rlimit full{8, before.rlim_max};
    // Going over the limit raises this signal, which would end the process. When it is ignored,
    // the write returns an error instead.
    std::signal(SIGXFSZ, SIG_IGN);
    ::setrlimit(RLIMIT_FSIZE, &full);
    const int result = action();
    ::setrlimit(RLIMIT_FSIZE, &before);
    return result;
}

TEST_F(Multicast, TheListIsKeptInTheSettings)
{
    Begin();
    EXPECT_EQ(Order(VX_MULTICAST_ADD_SAVED), VX_ACCESS_DENIED);
    // Writes a list whose first line is right and whose second is under test, then adds what is
    // saved. A count of 3 promises a line that isn't there.
    const auto load = [](const char *text, const char *count = "2") {
        settings::Write({{"PmcNumVirtualDevices", count},
                         {"PmcVirtualDevice0", "7,127.9.1.5,239.9.2.3,2"},
                         {"PmcVirtualDevice1", text}});
        return Order(VX_MULTICAST_ADD_SAVED);
    };
    // In order: no mode, one field too many, a mode beyond 4, a negative number, and a word in
    // place of an address.
    for (const char *text : {"8,127.9.1.6,239.9.2.3", "8,127.9.1.6,239.9.2.3,1,1", "8,127.9.1.6,239.9.2.3,5",
                             "-1,127.9.1.6,239.9.2.3,1", "8,camera,239.9.2.3,1"})
        EXPECT_EQ(load(text), VX_INVALID_PARAMETER) << text;
    EXPECT_EQ(load("8,127.9.1.6,239.9.2.3,4", "3"), VX_ACCESS_DENIED);
    // The first line was right each time, yet nothing was added: a list is taken as a whole or not
    // at all.
    EXPECT_TRUE(Watched().empty());

    ASSERT_EQ(load("8,127.9.1.6,239.9.2.3,4"), 0);
    // The address alone names the camera to remove; the other fields are 0 and don't matter.
    ASSERT_EQ(Order(VX_MULTICAST_REMOVE, VxMulticastCamera{oslib::Address(127, 9, 1, 5), 0, 0, 0}), 0);
    EXPECT_EQ(WithFullDisk([] { return Order(VX_MULTICAST_SAVE); }), VX_ACCESS_DENIED);
    // The save that failed has to leave the old list complete, with two cameras, although one of
    // them is no longer watched.
    EXPECT_EQ(settings::ReadDword("PmcNumVirtualDevices"), 2U);
    EXPECT_EQ(settings::ReadString("PmcVirtualDevice0"), "7,127.9.1.5,239.9.2.3,2");
    ASSERT_EQ(Order(VX_MULTICAST_SAVE), 0);
    // The remaining camera has moved up to the first place, and the line behind it is gone.
    // Otherwise an old entry would be left over.
    EXPECT_EQ(settings::ReadDword("PmcNumVirtualDevices"), 1U);
    EXPECT_EQ(settings::ReadString("PmcVirtualDevice0"), "8,127.9.1.6,239.9.2.3,4");
    EXPECT_EQ(settings::ReadString("PmcVirtualDevice1"), std::nullopt);
}

TEST_F(Multicast, WrongCommandsAreRefused)
{
    Begin("[Camera2]\nBoard=0x80\n[Camera3]\n");
    const uint32_t host = Open(1001), old = Open(1002), usb = Open(1),
                   noGroup = oslib::Address(192, 168, 0, 1);
    // Orders the second camera with one field changed, so that a refusal can only be due to that
    // field.
    const auto with = [](uint32_t VxMulticastCamera::*field, uint32_t value) {
        VxMulticastCamera key = KeyOf(2);
        key.*field = value;
        return Order(VX_MULTICAST_ADD, key);
    };
    // The calls are made while the table is built, from top to bottom, and rows depend on those
    // above. The camera added with group 0 is why the next addition is refused, since its address
    // is taken. Stopping is why a later addition finds no camera, and taking back the permission
    // is why starting isn't supported. A new row has to fit its place.
    const std::pair<int, int> cases[] = {
        {Order(0x3001), -1},
        {Order(0x200A), -1},
        {Order(0x0001), 0},
        {Order(VX_MULTICAST_ADD, 0), -1},
        {Order(VX_MULTICAST_SET_ALLOWED, uint8_t{}), VX_INVALID_PARAMETER},
        {with(&VxMulticastCamera::mode, 0), VX_INVALID_PARAMETER},
        {with(&VxMulticastCamera::mode, 5), VX_INVALID_PARAMETER},
        {with(&VxMulticastCamera::group, oslib::noAddress), VX_INVALID_PARAMETER},
        {with(&VxMulticastCamera::group, 0), 0}, // it can't be joined, and stays unavailable
        {Order(VX_MULTICAST_ADD, KeyOf(2)), -1},
        {Order(VX_MULTICAST_REMOVE, KeyOf(3)), -1},
        {Order(VX_MULTICAST_START), 0},
        {static_cast<int>(Watched().size()), 1},
        {Order(VX_MULTICAST_STOP), 0},
        {Order(VX_MULTICAST_ADD, KeyOf(2)), VX_NO_CAMERA},
        {Order(VX_MULTICAST_SET_ALLOWED, 0), 0},
        {Order(VX_MULTICAST_START), VX_NOT_SUPPORTED},
        {Order(VX_MULTICAST_SET_GROUP, GroupOf(2), host), VX_NOT_SUPPORTED},
        {Order(VX_MULTICAST_SET_GROUP, noGroup, own), VX_INVALID_PARAMETER},
        {Order(VX_MULTICAST_SET_GROUP, 0, own), VX_INVALID_PARAMETER}, // while it sends
        {Order(VX_MULTICAST_SET_GROUP, GroupOf(2), own + 1), VX_NOT_SUPPORTED},
        {Order(VX_MULTICAST_SET_SENDING, 1, own + 1), VX_INVALID_PARAMETER}, // without a group
        {Order(VX_MULTICAST_SET_SENDING, 0, old), VX_NOT_SUPPORTED},
        {Order(VX_MULTICAST_GET_GROUP, 0, usb), VX_INVALID_PARAMETER},
        {Order(VX_MULTICAST_GET_SUPPORTED, 0, 1500 | VX_BY_DEVICE_ID), VX_INVALID_PARAMETER},
        {Order(0x1015, 0, host), VX_INVALID_PARAMETER},
    };
    // The calls are over by now, and this just compares them. The number of the row tells which
    // one was wrong.
    for (size_t row = 0; row < std::size(cases); row++) EXPECT_EQ(cases[row].first, cases[row].second) << row;
    EXPECT_EQ(Ask(0, VX_MULTICAST_GET_ALLOWED), 0U);
    EXPECT_EQ(Ask(host, VX_MULTICAST_GET_SUPPORTED), 3U);
    EXPECT_EQ(Ask(old, VX_MULTICAST_GET_SUPPORTED) | Ask(usb, VX_MULTICAST_GET_SUPPORTED), 0U);
}

TEST_F(Multicast, AGroupIsJoinedWhileAnOpenCameraSendsToIt)
{
    Begin("[Camera2]\nBoard=0x81\n");
    // The group can be set before the camera is opened. Being open with a group isn't enough for a
    // join, as the checks below show: the camera also has to send.
    ASSERT_EQ(Order(VX_MULTICAST_SET_GROUP, GroupOf(1), own + 1), 0);
    const uint32_t second = Open(1002);
    EXPECT_EQ(Ask(second, VX_MULTICAST_GET_GROUP), GroupOf(1));
    EXPECT_FALSE(IsJoined(GroupOf(1)));

    // The next request to the driver fails. Then the camera must not count as sending, and the
    // group must not stay joined for it.
    simulation::Driver::failAt = 1;
    EXPECT_NE(Order(VX_MULTICAST_SET_SENDING, 1, second), 0);
    EXPECT_EQ(Ask(second, VX_MULTICAST_GET_SENDING), 0U);
    EXPECT_FALSE(IsJoined(GroupOf(1)));

    const auto isJoined = [] { return IsJoined(GroupOf(1)); };
    const uint32_t host = Open(1001);
    // The first camera has its group from the settings and sends as soon as it is open.
    EXPECT_TRUE(Soon(isJoined));
    ASSERT_EQ(Order(VX_MULTICAST_SET_SENDING, 1, second), 0);
    EXPECT_EQ(Ask(own + 1, VX_MULTICAST_GET_SENDING), 1U);
    // Two open cameras were sending to the group. Closing one must not end the membership that the
    // other needs.
    ASSERT_EQ(vx_ExitCamera(host), 0);
    simulation::Driver::failAt = 1;
    // If switching off fails, the camera goes on sending, so the group has to stay joined. It is
    // left when the second attempt succeeds, as that was the last sender.
    EXPECT_NE(Order(VX_MULTICAST_SET_SENDING, 0, second), 0);
    EXPECT_TRUE(Soon(isJoined));
    ASSERT_EQ(Order(VX_MULTICAST_SET_SENDING, 0, second), 0);
    EXPECT_FALSE(IsJoined(GroupOf(1)));
}

TEST_F(ThreadsOfMulticast, CamerasComeAndGoOnFourThreads)
{
    Begin();
    Host(Open(1001), 320);
    std::atomic<int> pictures = 0;
    const auto work = [&] {
        return Soon([&] {
            // The results of these two are ignored, because another thread may have started
            // watching or added the camera already, or may undo either at once.
            Order(VX_MULTICAST_START);
            Order(VX_MULTICAST_ADD, KeyOf(1));
            uint32_t camera = first | VX_BY_DEVICE_ID;
            // Opening may fail whenever another thread has just removed the camera or stopped
            // watching. That is no error here: the thread tries again until three pictures have
            // been taken together.
            if (vx_InitCamera(&camera, nullptr) != 0) return pictures >= 3;
            const Picture picture(camera, 320, 32, 24);
            // An open camera can't be removed by the other threads, so from here on each call has
            // to succeed.
            EXPECT_EQ(vx_CaptureVideo(camera, VX_WAIT), 0);
            EXPECT_EQ(vx_ExitCamera(camera), 0);
            // The increment returns 1 to a single thread, which takes the camera away. The next
            // picture needs it added again, and after a stop watching has to be started again too.
            if (++pictures == 1) Order(VX_MULTICAST_REMOVE, KeyOf(1));
            if (pictures == 2) Order(VX_MULTICAST_STOP);
            return pictures >= 3;
        });
    };
    std::future<bool> threads[4];
    // This policy demands a thread for each call. Without it the work could be put off until get()
    // and run one after the other.
    for (auto &thread : threads) thread = std::async(std::launch::async, work);
    for (auto &thread : threads) EXPECT_TRUE(thread.get());
}

TEST_F(Multicast, AnotherProcessWatchesAndEndsWhileItDoes)
{
    // Begin() isn't used because this process only sends. Interface and settings are prepared
    // before the fork, so the child finds both.
    if (isBare) SwitchLoopbackOn();
    Connect("[Camera1]\nBoard=0x81\nAddress=" + oslib::AddressText(AddressOf(1)) +
            "\nGroup=" + oslib::AddressText(GroupOf(1)));
    const pid_t watcher = ::fork();
    if (watcher == 0) {
        if (Order(VX_MULTICAST_SET_ALLOWED, 1) || Order(VX_MULTICAST_START) ||
            Order(VX_MULTICAST_ADD, KeyOf(1)))
            ::_exit(2);
        const uint32_t camera = Open(first);
        const Picture picture(camera, 320, 32, 24);
        // exit() runs the destructors of static objects but not those of local ones, so the
        // library has to end while the camera is open and live. The code is 0 if the capture has
        // started.
        std::exit(vx_CaptureVideo(camera, 2000) != 0);
    }
    // The host starts after the fork, so the child has to wait in Open() until the first frames
    // arrive.
    Host(Open(1001), 320);
    EXPECT_TRUE(Succeeds(watcher));
}

} // namespace
