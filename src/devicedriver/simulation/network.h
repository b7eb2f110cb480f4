// The system driver of the simulated network: one adapter with the cameras on it. Both keep what is set, and
// return it when they are asked. The adapter begins with the addresses of the loopback interface; the
// computer's own adapters are never touched.
#pragma once
#include "devicedriver/simulation/systemdriver.h"
#include "oslib/time.h"

namespace simulation {

class NetworkDriver final : public SystemDriver {
public:
    explicit NetworkDriver(std::vector<std::shared_ptr<Camera>> cameras);
    Status IoControl(uint32_t code, std::span<std::byte> buffer) override;

private:
    using Bytes = std::span<std::byte>;
    using Header = devicedriver::NetworkHeader;

    // What the network knows of a camera.
    struct Station {
        Camera &camera;
        VxMac mac;
        VxIpSetup persistent{};
        bool dhcp = false;
        devicedriver::ConfigurationBlock block{};
        std::map<std::pair<uint32_t, uint32_t>, std::byte> logic = {}; // by area and address
    };

    static const devicedriver::RequestRow requests[];

    void Connect(Camera &camera);
    void Complete(uint32_t index, devicedriver::CameraRecord &record) override;
    void Complete(uint32_t index, VxDeviceInfo &record) override;

    // These find the adapter or the camera that the header names, and hand the data behind it to the request.
    // What the request leaves in the data is the answer.
    template <auto request> Status OfAdapter(Header &header, Bytes rest);
    template <auto request> Status OfCamera(Header &header, Bytes rest);
    bool IsAdapter(const Header &header) const;
    Station *FindStation(uint32_t index, const VxMac &mac);

    template <auto field> Status Keep(Bytes data);
    Status SetSpeed(Bytes data);
    Status SetWord(Bytes data);
    Status GetLink(Bytes data);
    Status WriteRaw(Bytes data);
    Status ReadRaw(Bytes data);
    Status DescribeAdapter(std::array<std::byte, sizeof(VxAdapterInfo)> &record);
    Status ListAdapters(std::array<std::byte, sizeof(VxAdapter)> &first, Bytes others);

    static Status SetPersistentIp(Station &station, Bytes data);
    static Status SetCameraId(Station &station, Bytes data);
    static Status SetStarterFirmware(Station &, Bytes) { return devicedriver::status::success; }
    template <bool write> static Status Configure(Station &station, Bytes block);
    static Status AccessLogic(Station &station, Bytes bytes, bool write);
    static Status SetMulticast(Camera &camera, Bytes data);
    static Status RunIpCommand(Station &station, uint32_t command, Bytes data);
    Status ConfigureIp(devicedriver::IpHeader &header, Bytes rest);

    Status BootBoost(devicedriver::BootBoostHeader &header, Bytes data);
    bool IsBoosted() const;
    Status ExchangeMode(devicedriver::Word &word);
    Status SetDebugMask(devicedriver::DebugMask &mask);
    Status GetDebugMask(devicedriver::DebugMask &mask);

    std::mutex mutex; // of all below; held while a request of the table is answered
    VxAdapterInfo adapter{};
    std::vector<std::byte> raw;    // as it was written to the adapter
    std::vector<Station> stations; // one for each camera
    bool boostWanted = false, wasBoosted = false;
    oslib::Clock::time_point boostSwitched;
    uint32_t mode = devicedriver::networkmode::off;
    uint64_t debugMask = 0;
};

} // namespace simulation
