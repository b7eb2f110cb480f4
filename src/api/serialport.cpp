// A camera's serial port. It is reached through the system driver, so the camera need not be open.
#include "api/call.h"
#include "device/unopened/settingsblock.h"
#include "devicedriver/networkrecords.h"
#include <cstring>
#include <utility>

namespace {

using namespace api;
using namespace devicedriver;

Technology::Code TechnologyOfPort(uint32_t deviceId)
{
    if (deviceId <= TechnologyOf(Technology::Usb).lastId) return Technology::Usb;
    Require(TechnologyOf(Technology::Network).Has(deviceId), error::notSupported);
    return Technology::Network;
}

template <class Record> Record RecordFor(const uint8_t *identifier, uint16_t port)
{
    Record record;
    std::memcpy(record.header.identifier, identifier, sizeof record.header.identifier);
    record.header.port = port;
    return record;
}

// Stores the number of the camera's serial port, and returns the one that it had.
uint16_t StoreNumber(uint32_t deviceId, uint16_t number)
{
    ChangeSettingsBlock(deviceId,
                        [&](SettingsBlock &block) { number = std::exchange(block.serialPort, number); });
    return number;
}

} // namespace

int vx_GetComportNumber(uint32_t handle, uint32_t *number)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        const uint8_t kind = InterfaceOf(camera.GetBoardType());
        Require(kind == interface::usb3 || kind == interface::network, error::notSupported);
        CheckPointer(number);
        VxDeviceInfo info;
        const int code =
            vx_DeviceInfo(camera.GetDeviceId() | VX_BY_DEVICE_ID, VX_DEVICE_INFO_GET, &info, sizeof info);
        Require(code == VX_SUCCESS, error::unspecified);
        *number = static_cast<uint32_t>(info.serial_port + 100);
    });
}

int vx_SetComportConfig(uint32_t device_id, const uint8_t *identifier, uint16_t port,
                        const VxComportConfig *config, int32_t size, uint32_t *status)
{
    return CallLibrary([=] {
        Require(identifier && config && size == sizeof *config);
        const Technology::Code technology = TechnologyOfPort(device_id);
        auto record = RecordFor<SerialPortSetup>(identifier, port);
        record.config = *config;
        const auto send = [&] {
            CCameraList::Instance().Control(technology, Request::SetUpSerialPort, record);
        };
        if (technology == Technology::Usb && config->flags & VX_COMPORT_NUMBER) {
            const uint16_t before = StoreNumber(device_id, config->number);
            ChangeOrUndo(send, [&] { StoreNumber(device_id, before); });
        } else {
            send();
        }
        if (status) *status = record.header.status;
    });
}

int vx_ComportWrite(int32_t device_id, const uint8_t *identifier, uint16_t port, const void *data,
                    uint32_t size, uint32_t *status)
{
    if (!identifier || !data || !size) return VX_INVALID_PARAMETER;
    SerialPortWrite record;
    const int code = CallLibrary([&] {
        const SentOnce once;
        const Technology::Code technology = TechnologyOfPort(static_cast<uint32_t>(device_id));
        for (std::span rest(static_cast<const std::byte *>(data), size); !rest.empty();) {
            const auto piece = rest.first(std::min(rest.size(), sizeof record.data));
            rest = rest.subspan(piece.size());
            record = RecordFor<SerialPortWrite>(identifier, port);
            record.size = static_cast<uint32_t>(piece.size());
            std::ranges::copy(piece, record.data);
            CCameraList::Instance().Control(technology, Request::WriteSerialPort, record);
        }
    });
    if (status) *status = record.header.status;
    return code;
}
