// Finding the cameras behind the SDK, on its stand-in: loading, the list, addresses, features, the end.
#include "device/cameralist.h"
#include "devicedriver/talvo/scan.h"
#include "simulatedcameras.h"
#include "standin.h"
#include "vexo.h"
#include <arpa/inet.h>
#include <cstring>
#include <thread>

namespace {

using namespace std::chrono_literals;
using talvo::Scan;

// The count goes in as the room for cameras, 16, and comes out as the number found. The struct
// lends the list of the API room for that many entries.
std::vector<VxCamera> List()
{
    struct {
        uint32_t count = 16;
        VxCamera cameras[16];
    } list;
    EXPECT_EQ(vx_GetCameraList(reinterpret_cast<VxCameraList *>(&list)), 0);
    return {list.cameras, list.cameras + list.count};
}

// Switched off, the cameras behind the SDK leave the list unless they are open.
void Switch(uint32_t on) { ASSERT_EQ(vx_Configuration(VX_CONFIGURATION_SET_TALVO_ONCE, &on, sizeof on), 0); }

// The result is null when no camera has this serial number.
std::shared_ptr<talvo::Camera> Find(const std::string &serial)
{
    return Scan::Instance().Find([&](const talvo::Camera &camera) { return camera.serial == serial; });
}

// Scans again up to 500 times, 20 ms apart, so it waits at least 10 s before it gives up. The
// result is null then, and callers have to check it.
std::shared_ptr<talvo::Camera> Await(const std::string &serial)
{
    for (int tries = 0; tries < 500 && !Find(serial); tries++) {
        std::this_thread::sleep_for(20ms);
        Scan::Instance().Update();
    }
    return Find(serial);
}

// Start connects the sections and turns the switch on. After that, List shows what the API
// reports, while Find and Await reach the SDK's camera by its serial number. A section without a
// board makes a camera outside the SDK, which is listed whatever the switch says.
class SdkScan : public SimulatedCameras {
protected:
    // One section a camera; their serial numbers are A, B, ...
    void Start(const std::vector<std::string> &sections)
    {
        std::string text;
        // The first section becomes Camera1 with the serial number A, the second Camera2 with B.
        for (size_t index = 0; index < sections.size(); index++)
            text += "[Camera" + std::to_string(index + 1) + "]\nSerial = " + char('A' + index) + "\n" +
                    sections[index] + "\n";
        Connect(text);
        Switch(1);
    }
    const std::string usb = "Board = 0xE1\n", network = "Board = 0xE2\n";
};
using ThreadsSdkScan = SdkScan;

TEST_F(SdkScan, FollowsTheSwitchButKeepsOpenCameras)
{
    Start({"", usb});
    Switch(0);
    EXPECT_EQ(List().size(), 1U);
    Switch(1);
    ASSERT_EQ(List().size(), 2U);
    const VxCamera listed = List()[1];
    // Its section is the second, yet its number is the first from 2001 on: the camera outside the
    // SDK isn't counted.
    EXPECT_EQ(listed.device_id, 2001U);
    EXPECT_EQ(listed.sensor_id, 0xE00U);
    EXPECT_EQ(listed.board_type, 0xE1);
    EXPECT_EQ(listed.identifier[6] >> 4, 4);

    // Holding the features keeps the camera open, and so on the list after the switch goes off. It
    // leaves when they are let go.
    auto features = Find("B")->Open();
    Scan::Instance().Update();
    Switch(0);
    ASSERT_EQ(List().size(), 2U);
    EXPECT_EQ(List()[1].in_use, 1U);
    EXPECT_EQ(CodeOf([] { Find("B")->Open(); }), error::accessDenied);
    features.reset();
    EXPECT_EQ(Find("B")->Describe().inUse, 0U) << "at once, whatever the last scan said";
    EXPECT_EQ(List().size(), 1U);
    Switch(1);
    EXPECT_EQ(List().size(), 2U);
}

TEST_F(SdkScan, TheLateEndOfAnOldScanLeavesTheSdkToTheNewOne)
{
    Start({usb});
    talvo::Owned old = talvo::Initialize(); // a thread that lets go of a lost camera may still hold the SDK
    ASSERT_EQ(List().size(), 1U);
    // This hold ends after the scan in List has begun to use the SDK. If it closed the SDK for
    // good, the opening below would fail.
    old.reset();
    EXPECT_EQ(CodeOf([] { Find("A")->Open(); }), error::none);
}

TEST_F(SdkScan, LoadsOnlyACompleteLibraryFromAnAbsolutePath)
{
    // The path copies the text of the variable, which load overwrites later on.
    const std::filesystem::path sdk = std::getenv(talvo::sdkFolder);
    Start({"", usb});
    void *address = nullptr;
    // The library lacks the second name, so a count of 2 asks for more than it has, while a count
    // of 1 can be met.
    const outside::Import names[] = {{"TALVO_Library_Close", &address}, {"TALVO_Missing", nullptr}};
    const auto load = [&](const std::string &root, size_t count) {
        ::setenv(talvo::sdkFolder, root.c_str(), 1);
        return outside::Load(talvo::sdkFolder, "api/lib/x86_64", "liborvo_talvo.so", {names, count});
    };
    // From here "." does lead to the library, so the refusal is due to the path being relative.
    std::filesystem::current_path(sdk);
    EXPECT_FALSE(load(".", 1));
    // Now the library lies in the current folder itself, where a search by its bare name could
    // find it.
    std::filesystem::current_path(sdk / "api/lib/x86_64");
    EXPECT_FALSE(load("", 1));
    EXPECT_FALSE(load(sdk, 2));
    std::filesystem::create_directories(folder + "/api/lib/x86_64");
    std::ofstream(folder + "/api/lib/x86_64/liborvo_talvo.so") << "no library";
    EXPECT_FALSE(load(folder, 1));
    // The failed loads wrote no address, not even the one that asked for a name the library has
    // and one it lacks.
    EXPECT_EQ(address, nullptr);
    EXPECT_EQ(List().size(), 1U) << "the other cameras work";
    const outside::Import system[] = {{"crc32", &address}};
    EXPECT_TRUE(outside::Load(talvo::sdkFolder, "", "libz.so.1", system)) << "which isn't in that folder";
    EXPECT_TRUE(load(sdk, 1));
    EXPECT_NE(address, nullptr);
}

TEST_F(SdkScan, ListsWhatTheCamerasSay)
{
    // 042 is read as decimal, 42 and not octal 34. 4294967297 is 2^32 + 1 and would wrap to 1 in
    // 32 bits; like a number with a letter in it, it gives 255 instead.
    const struct {
        std::string says;
        uint32_t cameraId, status;
    } cases[] = {
        {"DeviceUserID = 042", 42, 0},
        {"DeviceUserID = 0", 1, 0},
        {"DeviceUserID = 12a", 255, 0},
        {"DeviceUserID = 4294967297", 255, 0},
        {"DeviceModelName = A long name-Service", 5, 1},
    };
    std::vector<std::string> sections;
    for (const auto &row : cases) sections.push_back(usb + row.says);
    // A camera of this vendor isn't listed, so five of the six sections remain.
    sections.push_back(usb + "DeviceVendorName = ORV");
    Start(sections);
    const auto cameras = List();
    ASSERT_EQ(cameras.size(), std::size(cases));
    for (size_t index = 0; index < cameras.size(); index++) {
        EXPECT_EQ(cameras[index].camera_id, cases[index].cameraId) << cases[index].says;
        EXPECT_EQ(cameras[index].status, cases[index].status) << cases[index].says;
    }
    // The short field keeps 15 characters and the closing zero; full_model has the whole name.
    EXPECT_STREQ(cameras[4].model, "A long name-Ser");
    EXPECT_STREQ(cameras[4].full_model, "A long name-Service");
    EXPECT_NE(CodeOf([] { Find("E")->Open(); }), error::none);
}

TEST_F(SdkScan, ListsACameraThatDoesntReportItsStateYet)
{
    Start({usb});
    // One failed question about access must not cost the camera its place on the list. The last
    // check makes sure that the failure did strike.
    FailSdkCall("DeviceDescriptor_GetAccessStatus", 1);
    EXPECT_EQ(List().size(), 1U);
    EXPECT_TRUE(FailSdkCall("", 0));
}

TEST_F(SdkScan, KeepsTheNumberOfALostCameraForItsDriver)
{
    Start({usb, usb});
    ASSERT_EQ(List().size(), 2U);
    Find("A")->Open()->Start("DeviceReset");
    // Holds on to the camera from before the reset. When B returns it has to get index 2 again,
    // whether it is found before or after A.
    const auto held = Find("B");
    held->Open()->Start("DeviceReset");
    EXPECT_TRUE(held->ScanForLoss());
    ASSERT_TRUE(Await("A") && Await("B"));
    EXPECT_EQ(Find("B")->DeviceIndex(), 2U);

    // Now the first index is free, and the second camera comes back alone.
    const auto again = Find("B");
    again->Open()->Start("DeviceReset");
    // Gives B a head start, so that it can be back while A is still away and index 1 is free.
    std::this_thread::sleep_for(500ms);
    Find("A")->Open()->Start("DeviceReset");
    Scan::Instance().Update();
    ASSERT_TRUE(Await("B"));
    EXPECT_EQ(Find("B")->DeviceIndex(), 2U);
}

TEST_F(SdkScan, MovesACameraOutOfAForeignSubnet)
{
    // The empty part between the two dots is passed over: 1, 2 and 3 are packed as two bytes and a
    // 16-bit number, which makes 0x1020003.
    Start({network + "GevDeviceIPAddress = 10.0.0.7\nDeviceFirmwareVersion = 1..2.3", usb});
    ASSERT_EQ(List().size(), 2U);
    EXPECT_EQ(List()[0].status, 8U);
    EXPECT_EQ(List()[0].in_use, 0U);
    uint32_t handle = 0; // of the first camera that can be opened
    EXPECT_EQ(vx_InitCamera(&handle, nullptr), 0);
    EXPECT_EQ(vx_ExitCamera(handle), 0);
    const auto configure = [](int32_t id, uint32_t command, auto &record) {
        return vx_IpConfig(id, {}, command, &record, sizeof record);
    };
    uint32_t word = 9;
    // The answer comes back in word, and ~0U stands for a failed call. The test starts word at 9,
    // which is none of the answers it expects.
    const auto ask = [&](int32_t id, uint32_t command) { return configure(id, command, word) ? ~0U : word; };
    VxIpSetup ip{}, wanted{inet_addr("192.168.10.77"), inet_addr("255.255.255.0"), inet_addr("192.168.10.1")};
    EXPECT_EQ(ask(2002, VX_IP_GET_SUPPORTED), 0U);
    EXPECT_EQ(ask(2001, VX_IP_GET_SUPPORTED), 3U);
    // The record passed here is a single word, not an address setup, and is refused.
    EXPECT_EQ(configure(2001, VX_IP_SET_PERSISTENT, word), VX_INVALID_PARAMETER);
    EXPECT_EQ(configure(2001, VX_IP_GET_PERSISTENT, ip), 0);
    EXPECT_EQ(ip.address, inet_addr("10.0.0.7"));

    ASSERT_EQ(configure(2001, VX_IP_SET_PERSISTENT, wanted), 0);
    Scan::Instance().Update();
    ASSERT_TRUE(Await("A"));
    EXPECT_EQ(List()[0].status, 0U);
    EXPECT_EQ(configure(2001, VX_IP_GET_PERSISTENT, ip), 0);
    EXPECT_EQ(std::memcmp(&ip, &wanted, sizeof ip), 0);
    // Switched on with 3, it reads back as 1: the answer is on or off, not the number given.
    EXPECT_EQ(configure(2001, VX_IP_SET_DHCP, word = 3), 0);
    EXPECT_EQ(ask(2001, VX_IP_GET_DHCP), 1U);

    // Without an open camera the temperature is 0xFFF. Once features holds the camera open, it is
    // given in sixteenths: 41.5 * 16 = 664.
    VxDeviceInfo info = CCameraList::Instance().ReadInformation(2001);
    EXPECT_EQ(info.temperature, 0xFFF);
    EXPECT_EQ(info.ip.address, wanted.address);
    EXPECT_EQ(info.adapter_ip.address, wanted.gateway);
    EXPECT_EQ(info.mac.bytes[3], 0xE2);
    const auto features = Find("A")->Open();
    info = CCameraList::Instance().ReadInformation(2001);
    EXPECT_EQ(info.temperature, 41.5 * 16);
    EXPECT_EQ(info.link_speed, 1000);
    EXPECT_EQ(info.sdk_firmware, 0x1020003U);
}

TEST_F(SdkScan, TheFirstFreeCameraIsOneThatCanBeOpened)
{
    // The first camera is in a foreign subnet and the second reports itself in service, so the
    // third, 2003, is the first that opens.
    Start({network + "GevDeviceIPAddress = 10.0.0.7", network + "DeviceModelName = Any-Service", network});
    uint32_t foreign = 2001 | VX_BY_DEVICE_ID, device = 0;
    EXPECT_EQ(vx_InitCamera(&foreign, nullptr), VX_FAILURE);
    ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
    EXPECT_EQ(vx_GetDeviceID(handle, &device), 0);
    EXPECT_EQ(device, 2003U);
}

TEST_F(SdkScan, FindsACameraByItsMacAddress)
{
    Start({usb, network, network + "GevCurrentIPConfigurationDHCP = 1"});
    // The fourth byte of the address is the board and the last one the number of the section.
    // There is no fourth section, so the last question fails.
    const auto dhcpOf = [](uint8_t last) {
        uint32_t on = 9;
        return vx_IpConfig(VX_BY_MAC, {{2, 0, 0, 0xE2, 0, last}}, VX_IP_GET_DHCP, &on, sizeof on) ? ~0U : on;
    };
    EXPECT_EQ(dhcpOf(2), 0U);
    EXPECT_EQ(dhcpOf(3), 1U);
    EXPECT_EQ(dhcpOf(4), ~0U);
}

TEST_F(SdkScan, FeaturesClampRefuseAndPauseOnlyForWhatIsLocked)
{
    // The numbers are value, minimum, maximum and step. Try brings 5000 down to the maximum of
    // 1000 and succeeds, whereas Set refuses a value out of range.
    Start({usb + "ExposureTime = 100 10 1000 1\nReverseX ="});
    ASSERT_EQ(List().size(), 1U);
    const auto features = Find("A")->Open();
    EXPECT_TRUE(features->Try("ExposureTime", 5000));
    EXPECT_EQ(features->Get<double>("ExposureTime"), 1000);
    EXPECT_FALSE(features->Try("ReverseX", true));
    EXPECT_FALSE(features->Try("SensorWidth", 1));
    EXPECT_FALSE(features->Try("TestPattern", "Roses"));
    EXPECT_EQ(CodeOf([&] { features->Set("ReverseX", true); }), error::notSupported);
    EXPECT_EQ(CodeOf([&] { features->Set("ExposureTime", 5000); }), error::unspecified);

    int pauses = 0;
    features->Write("TLParamsLocked", 1);
    // The pause takes the lock off and returns a pointer whose deleter puts it back on. The
    // pointer owns nothing; it marks how long the pause lasts, so the lock returns when the
    // features let go of it.
    features->PauseBy([&] {
        pauses++;
        features->Write("TLParamsLocked", 0);
        return std::shared_ptr<int>(&pauses, [&](int *) { features->Write("TLParamsLocked", 1); });
    });
    // The exposure time can be written under the lock, so it must not interrupt the frames; Width
    // can't, and costs one pause.
    features->Set("ExposureTime", 50);
    EXPECT_EQ(pauses, 0);
    features->Set("Width", 64);
    EXPECT_EQ(pauses, 1);
    EXPECT_EQ(features->Get<int64_t>("Width"), 64);
    EXPECT_TRUE(features->Get<bool>("TLParamsLocked"));
}

TEST_F(ThreadsSdkScan, FindsAllWhicheverCallFailsOnce)
{
    Start({usb, network});
    ASSERT_EQ(List().size(), 2U);
    uint32_t call = 1;
    // Each round empties the list by the switch, so the scan starts afresh, and fails one call
    // further on. The loop ends when a scan is through before the failure could strike.
    for (bool failed = true; failed; call++) {
        Switch(0);
        ASSERT_EQ(List().size(), 0U);
        Switch(1);
        FailSdkCall("", call);
        // This list may be incomplete. The next one and the update, with the failure disarmed,
        // must make up for it.
        List();
        failed = FailSdkCall("", 0);
        List();
        Scan::Instance().Update();
        ASSERT_EQ(List().size(), 2U) << "call " << call;
    }
    // Guards against a loop that ends early because the failures don't strike.
    EXPECT_GT(call, 50U);
}

TEST_F(ThreadsSdkScan, LetsTheProcessEndWithLiveCamerasAndLeavesTheSdkClosed)
{
    const std::string small = "Width = 64 16 64 4\nHeight = 64 4 64 2\nPicture = flat:9\n";
    Start({usb + small, network + small});
    std::ofstream(folder + "/settings.ini") << "[Parameters]\nTargetMemUsage_MB = 0\n";
    static std::atomic<int> live;
    const auto capture = [](uint32_t id, bool again) {
        // With again set, the camera is opened, started and closed in turn until the process ends.
        // Without it the loop runs once and leaves the camera live.
        do {
            uint32_t handle = id | VX_BY_DEVICE_ID;
            if (vx_InitCamera(&handle, nullptr) != 0) continue;
            char *memory;
            int32_t image;
            vx_SetColorMode(handle, VX_CM_BGR8_PACKED);
            vx_AllocImageMem(handle, 64, 64, 24, &memory, &image);
            vx_AddSeqBuf(handle, image);
            // Camera 2001 sets bit 0 and camera 2002 bit 1, so 3 means that both have been live.
            if (vx_CaptureVideo(handle, VX_WAIT) == 0) live |= again ? 1 : 2;
            if (again) vx_ExitCamera(handle);
        } while (again);
    };
    const auto endEarly = [&] {
        std::atexit([] { // the first, so it runs last
            size_t count;
            // The call succeeds while the SDK is still open, and the process then ends with 2.
            // This takes _Exit, because exit must not be called again from a handler.
            if (talvo::CallQuietly(talvo::api.EnvironmentInspector_GetNumCTIPaths, &count)) std::_Exit(2);
        });
        // Detached, so that both threads and their cameras are still at work when the process
        // ends.
        std::thread(capture, 2001, true).detach();
        std::thread(capture, 2002, false).detach();
        for (int waited = 0; live != 3 && waited < 20'000; waited++) std::this_thread::sleep_for(1ms);
        // Gives 0 when both cameras were live, and 1 when the wait ran out.
        std::exit(live != 3);
    };
    // The exit happens in a child process, so the test program itself goes on.
    EXPECT_EXIT(endEarly(), testing::ExitedWithCode(0), "");
}

} // namespace
