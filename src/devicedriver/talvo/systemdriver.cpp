/*
 * Answers the requests that concern the system of cameras rather than an opened one, all from the
 * one Scan. Open starts that scan, and until it runs IoControl refuses each request. IoControl
 * picks a handler from its table by the request code; the handlers for one camera look it up in
 * the scan anew each time, so a camera that is no longer found gives noSuchDevice. Failures go
 * back as a Status.
 */
#include "devicedriver/talvo/systemdriver.h"
#include "devicedriver/emulateddriver.h"
#include "devicedriver/networkrecords.h"
#include "devicedriver/talvo/driver.h"
#include "devicedriver/talvo/information.h"
#include "devicedriver/talvo/scan.h"
#include <algorithm>

using namespace devicedriver;

namespace talvo {
namespace {

class SystemDriver : public ISystemDriver {
public:
    Status Open() override { return scan.Start() ? status::success : status::noSuchDevice; }
    void Close() override { scan.Stop(); }
    bool IsOpen() const override { return scan.IsRunning(); }

    Status IoControl(uint32_t code, std::span<std::byte> buffer) override
    {
        static constexpr RequestRow requests[] = {
            Row<&SystemDriver::List>(Request::CameraList),
            Row<&SystemDriver::GetInformation>(Request::DeviceInformation),
            Row<&SystemDriver::ReadMemory>(Request::ReadMemory),
            Row<&SystemDriver::Configure>(Request::IpConfiguration),
        };
        return IsOpen() ? Answer(*this, requests, code, buffer) : status::noSuchDevice;
    }

    std::shared_ptr<oslib::CEvent> CreateRemoteEvent(RemoteEvent kind) override
    {
        // Other kinds of event have no source here and give null.
        return kind == RemoteEvent::DevicesChanged ? scan.changed : nullptr;
    }

    std::unique_ptr<IDriver> CreateDeviceDriver(uint32_t deviceIndex) override
    {
        const auto camera = Find(deviceIndex);
        // The driver is handed the shared pointer, not an index to look up again.
        return camera ? MakeDriver(camera) : nullptr;
    }

private:
    std::shared_ptr<Camera> Find(uint32_t index) const
    {
        return scan.Find([=](const Camera &camera) { return camera.DeviceIndex() == index; });
    }

    Status List(CameraListHeader &header, std::span<CameraRecord> room)
    {
        // Keeps the copy below within the caller's room.
        if (header.count > room.size()) return status::invalidParameter;
        const auto records = scan.Records();
        std::copy_n(records.begin(), std::min<size_t>(header.count, records.size()), room.begin());
        // The count comes in as the records wanted and goes out as the cameras found. With 2
        // wanted and 5 found, two records are copied and the count becomes 5, so the caller can
        // tell that some are left out.
        header.count = static_cast<uint32_t>(records.size());
        return status::success;
    }

    Status GetInformation(DeviceInformation &record)
    {
        const auto camera = Find(record.deviceIndex);
        if (!camera) return status::noSuchDevice;
        // What InformationOf throws ends here and becomes a status.
        return Attempt([&] { record.answer = InformationOf(*camera); }) ? status::success
                                                                        : status::unsuccessful;
    }

    Status ReadMemory(MemoryHeader &place, std::span<std::byte> data)
    {
        const auto camera = Find(place.deviceIndex);
        return camera ? camera->ReadMemory(place, data) : status::noSuchDevice;
    }

    Status Configure(IpHeader &header, std::span<std::byte> data)
    {
        // Must come before data.first, which is undefined for a length beyond the span.
        if (header.length > data.size()) return status::invalidParameter;
        const KEM_RETURN_CODE code = CodeOf([&] {
            // The index indexOfMac is no place in the list: it says that the camera is named by
            // its MAC address.
            const auto camera = header.index == indexOfMac ? FindByMac(header.mac) : Find(header.index);
            Require(camera != nullptr, error::noCamera);
            ConfigureIp(camera, header.command, data.first(header.length));
        });
        // The result goes into the header as well as to the caller. Codes without a status of
        // their own become unsuccessful.
        header.status = code == error::none               ? status::success
                        : code == error::invalidParameter ? status::invalidParameter
                        : code == error::noCamera         ? status::noSuchDevice
                                                          : status::unsuccessful;
        return header.status;
    }

    // Whether the driver is open is known only to the scan; this class keeps no flag of its own.
    Scan &scan = Scan::Instance();
};

} // namespace

std::unique_ptr<ISystemDriver> MakeSystemDriver() { return std::make_unique<SystemDriver>(); }

} // namespace talvo
