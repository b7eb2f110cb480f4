// What is set of network, bus, serial port and identities is read back through another door.
#include "api/call.h"
#include "cameraevents.h"
#include "device/unopened/settingsblock.h"
#include "oslib/pci.h"
#include "simulatedcameras.h"
#include <arpa/inet.h>
#include <random>

namespace {

// The flag belongs to device because vx_GetEthDeviceInfo refuses the bare 1001, as the table of
// refusals below shows. Calls of vx_IpConfig take the bare number.
constexpr uint32_t adapter = 1, device = 1001 | VX_BY_DEVICE_ID;

class Services : public SimulatedCameras {
protected:
    // The cameras get the device ids 1, 2, 1001 and 1002.
    void SetUp() override
    {
        // Ids and places in the list both follow from this text: the third section becomes 1001
        // and is expected at Listed(2). A section put in between shifts the numbers that the tests
        // use.
        Connect("[Camera1]\n[Camera2]\nBoard=0x40\n[Camera3]\nBoard=0x81\n[Camera4]\nBoard=0x81\n");
    }
    // The variable goes in as a device id and comes back as the handle of the opened camera, so
    // the result may differ from the argument and is what the handle calls need.
    static uint32_t Open(uint32_t deviceId)
    {
        uint32_t handle = deviceId | VX_BY_DEVICE_ID;
        EXPECT_EQ(vx_InitCamera(&handle, nullptr), 0);
        return handle;
    }
    static VxDeviceInfo Info(uint32_t deviceId)
    {
        // EXPECT lets the test go on after a failure, so the record starts as zeros and a refused
        // call gives comparisons with 0 instead of leftovers of the stack.
        VxDeviceInfo info{};
        EXPECT_EQ(vx_DeviceInfo(deviceId | VX_BY_DEVICE_ID, VX_DEVICE_INFO_GET, &info, sizeof info), 0);
        return info;
    }
    // The list is fetched anew at each call, so it shows changes made since. The place isn't
    // checked: with the four cameras of SetUp it has to be 0 to 3.
    static VxCamera Listed(size_t place)
    {
        VxCameraList list{127, {}};
        EXPECT_EQ(vx_GetCameraList(&list), 0);
        return list.cameras[place];
    }
};

// Programs read this record by fixed offsets. A field that moves stops the build here, before a
// test could read a wrong field.
static_assert(offsetof(VxDeviceInfo, persistent_ip) == 48 && offsetof(VxDeviceInfo, host_address) == 80 &&
              offsetof(VxDeviceInfo, device_id) == 248 && offsetof(VxDeviceInfo, adapter_dhcp) == 428);

TEST_F(Services, ACameraTakesTheAddressThatItIsGiven)
{
    const VxIpRange range{inet_addr("192.168.10.50"), inet_addr("192.168.10.60"), 0};
    ASSERT_EQ(vx_SetAutoCfgIpSetup(Info(1002).adapter_index, &range, sizeof range), 0);
    // The range begins at .50 and this is the second network camera, so .51 fits one address for
    // each camera, counted from the start.
    EXPECT_EQ(Info(1002).ip.address, inet_addr("192.168.10.51"));

    const VxIpSetup own{inet_addr("192.168.10.7"), inet_addr("255.255.255.0"), inet_addr("192.168.10.2")};
    ASSERT_EQ(vx_SetPersistentIpCfg(device, &own, sizeof own), 0);
    VxDeviceInfo info;
    ASSERT_EQ(vx_GetEthDeviceInfo(device, &info, sizeof info), 0);
    EXPECT_EQ(info.ip.address, own.address);
    // The other network camera still has no persistent address: the write reached one camera, and
    // an address from the range doesn't count as persistent.
    EXPECT_EQ(Info(1002).persistent_ip.address, 0);
    VxIpSetup reported{};
    // The third way to the same setting names the camera by its MAC, which comes from the record
    // filled above, so this has to follow vx_GetEthDeviceInfo.
    ASSERT_EQ(vxs_IpConfig(VX_BY_MAC, &info.mac, VX_IP_GET_PERSISTENT, &reported, sizeof reported), 0);
    EXPECT_EQ(reported.gateway, own.gateway);

    uint32_t on = 3;
    reported = {};
    ASSERT_EQ(vx_IpConfig(1001, {}, VX_IP_SET_PERSISTENT, &reported, sizeof reported), 0);
    ASSERT_EQ(vx_IpConfig(1001, {}, VX_IP_SET_DHCP, &on, sizeof on), 0);
    // DHCP was switched on with 3, yet the state holds just the two flags: the number counts as on
    // and its bits don't get into the state.
    EXPECT_EQ(Info(1001).network_state, VX_NETWORK_REACHABLE | VX_NETWORK_DHCP);
    EXPECT_EQ(vx_IpConfig(5, {}, VX_IP_GET_SUPPORTED, &on, sizeof on), 0);
    // A USB camera answers the question about support with 0 and no error. The variable held 3
    // before, so the 0 was really written.
    EXPECT_EQ(on, 0);
}

TEST_F(Services, TheAdapterKeepsWhatIsSetAndWritesLeaveTheRecordAlone)
{
    VxAdapter list[16];
    ASSERT_EQ(vx_AccessAdapterCfg(0, VX_READ, VX_ADAPTER_GET_LIST, list, sizeof list), 0);
    // The list wasn't initialised, so the 0 behind the one adapter comes from the call and marks
    // the end of the entries.
    EXPECT_EQ(list[1].index, 0);
    const VxMac mac = list[0].mac;
    // The command takes 8 bytes; with 4 it is refused in the next test. The 77 is there to show
    // that a write changes nothing in the caller's record.
    std::array<uint32_t, 2> speed{100, 77};
    ASSERT_EQ(vx_AccessAdapterCfg(list[0].index, VX_WRITE, VX_ADAPTER_SET_SPEED, &speed, sizeof speed), 0);
    EXPECT_EQ(speed, (std::array{100U, 77U}));
    ASSERT_EQ(vx_SetPacketFilter(adapter, 2), 0);
    ASSERT_EQ(vx_SetDHCP_Status(&mac, 1), 0);

    VxAdapterInfo info;
    // The filter was set by index and DHCP by MAC. Here the filter is read by MAC, and DHCP below
    // through the record of a camera, so both keys must lead to the same adapter.
    ASSERT_EQ(vx_AccessAdapterCfgByMAC(&mac, VX_READ, VX_ADAPTER_GET_INFO, &info, sizeof info), 0);
    EXPECT_EQ(info.packet_filter, 2);
    EXPECT_EQ(Info(1001).adapter_dhcp, 1);
    VxAdapterLink link;
    ASSERT_EQ(vx_AccessAdapterCfg(adapter, VX_READ, VX_ADAPTER_GET_LINK, &link, sizeof link), 0);
    EXPECT_EQ(link.speed, 100);
    // For a network camera the speed of the bus is that of its adapter, so the 100 set above has
    // to come out here too.
    EXPECT_EQ(vx_GetBusSpeed(Open(1001)), 100);
}

TEST_F(Services, RefusesWithTheCodeThatFits)
{
    VxDeviceInfo record{};
    // The number ten is input for many cases and also a witness: the check after the loop fails if
    // one of the refused calls wrote into it.
    uint32_t ten = 10, words[2] = {5, 0};
    const VxMac nobody{{1}};
    const uint8_t identifier[16] = {};
    const uint32_t usb2 = Open(2), network = Open(1001);
    // The calls run while this table is filled, in the order of the rows, since a braced list is
    // evaluated from left to right. The loop below merely compares what each returned with what is
    // expected.
    const std::pair<int, int> cases[] = {
        {vx_AccessAdapterCfg(adapter, VX_WRITE, VX_ADAPTER_SET_SPEED, &ten, 4), VX_INVALID_PARAMETER},
        {vx_AccessAdapterCfg(adapter, VX_READ, VX_ADAPTER_GET_INFO, &record, 160), VX_NOT_SUPPORTED},
        {vx_AccessAdapterCfg(adapter, 2, VX_ADAPTER_RAW, &ten, 4), VX_INVALID_PARAMETER},
        {vx_AccessAdapterCfg(adapter, VX_WRITE, VX_ADAPTER_RAW, &ten, 0xFFFFFFF0), VX_INVALID_PARAMETER},
        {vx_SetPacketFilter(2, 1), VX_NO_CAMERA},
        {vx_SetDHCP_Status(nullptr, 1), VX_INVALID_PARAMETER},
        {vx_SetDHCP_Status(&nobody, 1), VX_NO_CAMERA},
        {vx_GetEthDeviceInfo(1001, &record, 640), VX_NOT_SUPPORTED},
        {vx_GetEthDeviceInfo(999 | VX_BY_DEVICE_ID, &record, 640), VX_NOT_SUPPORTED},
        {vx_GetEthDeviceInfo(device, &record, 639), VX_INVALID_SIZE},
        {vx_SetCameraID_Eth(device, 255), VX_INVALID_PARAMETER},
        {vx_SetStarterFirmware(device, "x", 4097), VX_INVALID_PARAMETER},
        {vx_IpConfig(5, {}, VX_IP_GET_DHCP, &ten, 4), VX_NOT_SUPPORTED},
        {vx_IpConfig(VX_BY_MAC, nobody, VX_IP_GET_DHCP, &ten, 4), VX_NO_CAMERA},
        {vx_IpConfig(1001, {}, VX_IP_GET_PERSISTENT, words, 8), VX_INVALID_PARAMETER},
        {vx_BootBoost(0, VX_BOOT_BOOST_SET_LIST, words, 8), VX_INVALID_PARAMETER},
        {vx_BootBoost(0, 0x10102, nullptr, 0), VX_INVALID_PARAMETER},
        {vx_Renumerate(1501 | VX_BY_DEVICE_ID, 0), VX_NOT_SUPPORTED},
        {vx_ComportWrite(1000, identifier, 0, "x", 1, nullptr), VX_NOT_SUPPORTED},
        {vx_GetComportNumber(usb2, &ten), VX_NOT_SUPPORTED},
        {vx_GetComportNumber(network, nullptr), VX_INVALID_PARAMETER},
        {vx_SetCameraID(usb2, 255), VX_INVALID_PARAMETER},
        {vx_SetUSBBoardID(network, VX_BOARD_ID_SET, nullptr), VX_NOT_SUPPORTED},
        {vx_SetUSBBoardID(usb2, VX_BOARD_ID_SET_MULTI_IO, nullptr), 1000 + error::incompatibleDevice},
        {vx_SetUSBBoardID(usb2, VX_BOARD_ID_CHECK, nullptr), VX_FAILURE},
        {vx_Func(usb2, VX_FUNC_GET_CAMERA_KIND, &ten, 3), VX_INVALID_PARAMETER},
        {vx_Configuration(3, &ten, 4), VX_INVALID_PARAMETER},
        {vx_Configuration(11, &ten, 1), VX_NOT_SUPPORTED},
        {vx_Configuration(VX_CONFIGURATION_GET_IDLE_STATES, &ten, 4), 1000 + error::notOnThisSystem},
    };
    // The difference of the addresses is the row, counted from 0: case 9 is the record of 639
    // bytes, one less than needed.
    for (const auto &one : cases) EXPECT_EQ(one.first, one.second) << "case " << &one - cases;
    EXPECT_EQ(ten, 10);
}

TEST_F(Services, ACameraIsKnownByItsNewId)
{
    uint32_t handle = Open(1);
    ASSERT_EQ(vx_SetCameraID(handle, 77), 0);
    // With VX_QUERY the return value is the id itself and not an error code.
    EXPECT_EQ(vx_SetCameraID(handle, VX_QUERY), 77);
    EXPECT_EQ(Listed(0).camera_id, 77);
    vx_ExitCamera(handle);
    // Without VX_BY_DEVICE_ID the number is looked up as a camera id, so this opening succeeds
    // just because the new id was kept after closing.
    handle = 77;
    ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
    vx_CameraStatus(handle, VX_STATUS_STANDBY, 1);
    EXPECT_EQ(vx_SetCameraID(handle, 78), VX_IN_STANDBY);

    handle = Open(1001);
    // The id is changed through the network call while the camera is open, and the open handle has
    // to report 99 without being opened again.
    ASSERT_EQ(vx_SetCameraID_Eth(device, 99), 0);
    VxCameraInfo info;
    ASSERT_EQ(vx_GetCameraInfo(handle, &info), 0);
    EXPECT_EQ(info.camera_id, 99);
}

TEST_F(Services, IdentitiesLieWhereTheCameraLooksForThem)
{
    const uint32_t handle = Open(1);
    // The driver reads the camera's memory directly, past the calls under test, so a wrong place
    // can't be hidden by a matching error in reading.
    CDriver &driver = CLibrary::Instance().GetDevice(static_cast<int>(handle))->driver;
    uint32_t id = 0x1234;
    ASSERT_EQ(vx_SetSensorID(handle, VX_SENSOR_ID_SET, &id), 0);
    // The bytes in memory are 00 12 34 00: the id lies high byte first, one byte behind the start.
    // Read as a little-endian word that gives 0x341200.
    EXPECT_EQ(driver.ReadMemory<uint32_t>(memoryMap.sensorId), 0x341200);
    // The assignment inside the argument clears the old value, so 0x1234 can only come back from
    // the camera.
    EXPECT_EQ(vx_SetSensorID(handle, VX_SENSOR_ID_GET, &(id = 0)), 0);
    EXPECT_EQ(id, 0x1234);
    ASSERT_EQ(vx_SetUSBBoardID(handle, VX_BOARD_ID_SET, nullptr), 0);
    EXPECT_EQ(driver.ReadMemory<uint64_t>(memoryMap.boardId), 0x10'000102C0);

    VxRevisionInfo revision;
    ASSERT_EQ(vx_GetRevisionInfo(handle, &revision), 0);
    EXPECT_EQ(revision.sensor_id, 19);
    revision.filter = 0x500;
    ASSERT_EQ(vx_WriteRevisionInfo(handle, &revision), 0);
    // The filter is a 16-bit field 24 bytes into the record, and the record itself begins at an
    // offset within its area.
    EXPECT_EQ(driver.ReadMemory<uint16_t>(memoryMap.revision.area, memoryMap.revision.offset + 24), 0x500);

    // From here the driver has no device, so a read must fail instead of giving a remembered id.
    // Steps that need the camera have to stand above this line.
    driver.Reconnect(nullptr);
    EXPECT_NE(vx_SetSensorID(handle, VX_SENSOR_ID_GET, &id), 0);
}

TEST_F(Services, TheSerialPortKeepsItsNumber)
{
    // The literal gives 8 bytes, counting its final zero, and they lie where the settings block
    // begins. The port number has to be stored in spite of such contents.
    CCameraList::Instance().WriteMemory(1, memoryMap.settings.area, 0, std::as_bytes(std::span("old one")));
    for (const VxCamera &camera : {Listed(0), Listed(2)}) {
        VxComportConfig config{VX_COMPORT_NUMBER, 5, {}};
        uint32_t status = 9, number = 0;
        ASSERT_EQ(vx_SetComportConfig(camera.device_id, camera.identifier, 0, &config, 80, &status), 0);
        EXPECT_EQ(status, 0);
        config.number = 6;
        // The zeros of driver_data belong to no camera, so the call must be refused. That it also
        // stored nothing is seen below, where the number is 105 and not 106.
        EXPECT_EQ(vx_SetComportConfig(camera.device_id, config.driver_data, 0, &config, 80, nullptr),
                  VX_NO_CAMERA);
        ASSERT_EQ(vx_GetComportNumber(Open(camera.device_id), &number), 0);
        // The reported number is the stored one plus 100: 5 becomes 105.
        EXPECT_EQ(number, 105);
        EXPECT_EQ(vx_ComportWrite(int(camera.device_id), camera.identifier, 0, "more than 4", 11, nullptr),
                  0);
    }
    EXPECT_EQ(ReadSettingsBlock(1).imageMemory, 1); // the default of a block without its marker
}

TEST_F(Services, BootBoostWaitsForTheCameras)
{
    // Pauses shrink to a tenth, which keeps the waiting of this test short.
    oslib::ScalePauses(0.1);
    uint32_t seconds = 300;
    ASSERT_EQ(vx_BootBoost(0, VX_BOOT_BOOST_ENABLE | VX_BOOT_BOOST_WAIT, &seconds, 4), 0);
    EXPECT_EQ(Listed(2).status, 0x700);
    ASSERT_EQ(vx_BootBoost(0, VX_BOOT_BOOST_DISABLE, nullptr, 0), 0);
    // Disabling was asked for without waiting, so the list is sure to show the old status again
    // only after this separate wait.
    EXPECT_EQ(vx_BootBoost(0, VX_BOOT_BOOST_WAIT, &seconds, 4), 0);
    EXPECT_EQ(Listed(2).status, 0);
    Open(1001);
    // An open camera keeps the wait from being fulfilled, so it ends by its limit. The limit is
    // cut to 1 second first, or the test would stand still for the 300 of before.
    EXPECT_EQ(vx_BootBoost(0, VX_BOOT_BOOST_WAIT, &(seconds = 1), 4), VX_TIMED_OUT);
}

using ThreadsServices = Services;

// The alias gives this test a suite name of its own with the same fixture, so that a filter can
// pick it out.
TEST_F(ThreadsServices, ALiveCameraLeavesItsBusAndGoesOn)
{
    const uint32_t handle = Open(1);
    EXPECT_EQ(vx_GetBusSpeed(handle), 4000);
    EXPECT_EQ(vx_GetUsedBandwidth(handle), 0);
    char *memory;
    int32_t image;
    vx_AllocImageMem(handle, 752, 480, 32, &memory, &image);
    vx_SetActiveImageMem(handle, memory, image);
    ASSERT_EQ(vx_CaptureVideo(handle, VX_DONT_WAIT), 0);

    // Watching has to begin before the bus is left, or the event could pass unseen.
    Watch(handle, VX_EVENT_RECONNECTED);
    ASSERT_EQ(vx_Renumerate(handle, 0), 0);
    ASSERT_EQ(Await(handle, VX_EVENT_RECONNECTED), 0);
    // Capture wasn't started again, so bandwidth in use means that it went on by itself after the
    // return.
    EXPECT_GT(vx_GetUsedBandwidth(handle), 0);
}

TEST_F(Services, SwitchesAreKept)
{
    // Pairs of commands of vx_Configuration: one sets a switch, the other reads it.
    for (const auto &[set, get] :
         {std::pair{14U, 13U}, {15, 16}, {19, 20}, {100, 101}, {4097, 4096}, {4098, 4096}})
        for (uint32_t value : {1, 0}) {
            // The 7 is neither of the two values, so an answer that was never written is noticed.
            // Each switch ends at 0, which matters for 4097 and 4098: both are read through 4096.
            uint32_t reported = 7;
            EXPECT_EQ(vx_Configuration(set, &value, 4) | vx_Configuration(get, &reported, 4), 0) << set;
            EXPECT_EQ(reported, value) << set;
        }
    uint64_t mask = 0;
    EXPECT_EQ(vx_SetDebugOutMask(1ULL << 40) | vx_GetDebugOutMask(&mask), 0);
    // Bit 40 would be lost if the mask passed through 32 bits on its way.
    EXPECT_EQ(mask, 1ULL << 40);
    EXPECT_EQ(vx_FetchTCPIP_Setup() | vx_FetchRegistryValues(), 0);

    // A camera that is open can also be named by its handle: 1000 is added and both flags are set.
    const uint32_t open = (1000 + Open(1)) | VX_BY_HANDLE | VX_BY_DEVICE_ID;
    uint32_t mode = 0xFD;
    EXPECT_EQ(vx_AccessDeviceCfg(open, VX_WRITE, VX_DEVICE_CFG_MODE, &mode, 4), 0);
    EXPECT_EQ(vx_AccessDeviceCfg(open, VX_READ, VX_DEVICE_CFG_MODE, &mode, 4), 0);
    // What comes back is 0xFD without its bits 3 to 7, which leaves 5.
    EXPECT_EQ(mode, 5);
}

TEST_F(Services, FindsAControllerByItsClass)
{
    std::filesystem::create_directory(folder + "/0000:00:1d.0");
    // The stream is a temporary and closes at the end of this statement, so the text is in the
    // file before the next line looks for it.
    std::ofstream(folder + "/0000:00:1d.0/class") << "0x0c0320\n";
    EXPECT_TRUE(oslib::HasPciDevice(0x0C0320, folder));
    EXPECT_FALSE(oslib::HasPciDevice(0x0C0330, folder));
    // A directory that doesn't exist counts as no device and throws nothing.
    EXPECT_FALSE(oslib::HasPciDevice(0x0C0320, folder + "/none"));
}

// Each record is just as long as it is said to be, so that the address sanitizer sees any step beyond it.
TEST_F(Services, AnyArgumentsStayInsideTheirRecordAndAFailureLeavesItAlone)
{
    const uint32_t handle = Open(1);
    const VxCamera camera = Listed(2);
    // The seed is fixed, so a failing round comes again at the next run.
    std::mt19937 random(1);
    // Seven times out of eight the number is taken from the list, where the interesting limits
    // are, and otherwise it is drawn from all 32 bits.
    const auto any = [&](std::initializer_list<uint32_t> some) {
        return random() % 8 ? some.begin()[random() % some.size()] : static_cast<uint32_t>(random());
    };
    for (int round = 0; round < 6000; round++) {
        const uint32_t size = any({0, 1, 3, 4, 8, 12, 80, 160, 384, 530, 640, 1450, 1451, 0xFFFFFFED});
        const uint32_t command =
            any({0,         1,         2,         3,          4,          5,         6,
                 16,        18,        22,        0x10000,    0x10001,    0x10002,   0x1010000,
                 0x2010000, 0x2020000, 0x1040000, 0x10100005, 0x30100021, 0x10000003});
        const uint32_t who = any({0, adapter, 1001, device, 0xC3E9, 2001, UINT32_MAX}),
                       direction = any({0, 1});
        const uint32_t first = any({0, 1, 100, 0x3FBF0005, 0x3FBF0006, 0x3FBF0007, 0xFFFFFFFE});
        // Sizes above 1451 are claims that no record could match; 64 KiB then lie behind them.
        std::vector<uint8_t> record(size <= 1451 ? size : 64 << 10, static_cast<uint8_t>(random()));
        // The record may be shorter than the word: a size of 3 takes three of its bytes and a size
        // of 0 none.
        std::copy_n(reinterpret_cast<const uint8_t *>(&first), std::min(size, 4U), record.begin());
        const auto before = record;
        void *data = random() % 8 ? record.data() : nullptr;
        const VxMac mac{{2, 'V', 'X', 0, 0, static_cast<uint8_t>(any({0, 1}))}};
        const auto length = static_cast<int32_t>(size);
        // One of these runs in each round. They hold references to the values of the round, so
        // they mustn't outlive it. Commands 0 and 1 don't reach vx_Configuration, because std::max
        // raises them to 2.
        const std::function<int()> calls[] = {
            [&] { return vx_AccessAdapterCfg(who, direction, command, data, size); },
            [&] { return vx_AccessAdapterCfgByMAC(&mac, direction, command, data, size); },
            [&] { return vx_AccessDeviceCfg(who, direction, command, data, size); },
            [&] { return vx_GetEthDeviceInfo(who, static_cast<VxDeviceInfo *>(data), length); },
            [&] { return vx_SetAutoCfgIpSetup(who, static_cast<VxIpRange *>(data), length); },
            [&] { return vx_SetPersistentIpCfg(who, static_cast<VxIpSetup *>(data), size); },
            [&] { return vx_SetStarterFirmware(who, static_cast<char *>(data), size); },
            [&] { return vx_IpConfig(int(who), mac, command, data, size); },
            [&] { return vx_BootBoost(who, command, data, size); },
            [&] { return vx_Func(handle, command, data, size); },
            [&] { return vx_Configuration(std::max(command, 2U), static_cast<uint32_t *>(data), size); },
            [&] {
                return vx_ComportWrite(int(who), camera.identifier, 0, data, std::min(size, 12U), nullptr);
            },
            [&] {
                return vx_SetComportConfig(who, camera.identifier, 0, static_cast<VxComportConfig *>(data),
                                           length, nullptr);
            },
            [&] {
                return vx_SetPacketFilter(who, first) | vx_SetDHCP_Status(&mac, first) |
                       vx_SetCameraID_Eth(who, mac.bytes[5]);
            },
            [&, value = first]() mutable {
                // The value is a copy of the lambda's own, so a call may write into it without
                // touching the record that is compared.
                return vx_SetCameraID(handle, int(first)) | vx_SetSensorID(handle, command, &value) |
                       vx_SetUSBBoardID(handle, command, data ? &value : nullptr);
            },
        };
        const size_t call = random() % std::size(calls);
        // After success the record may have changed, so it is compared only when a code came back.
        if (calls[call]() != 0) {
            ASSERT_TRUE(record == before) << "call " << call << ", command " << command;
        }
    }
}

} // namespace
