// The identities that a camera keeps: its own id, those of its sensor and its board, and its revision.
#include "devicedriver/talvo/identity.h"
#include "api/sensor.h"
#include "formats/sensors.h"
#include "oslib/time.h"

static_assert(sizeof(VxRevisionInfo) == memoryMap.revision.size);

namespace {

using namespace api;

// A record in the camera's memory.
template <class Type> struct Stored {
    MemoryPlace place;
    Type Read(CDevice &camera) const { return camera.driver.ReadMemory<Type>(place); }
    void Write(CDevice &camera, const Type &record) const
    {
        camera.driver.WriteMemory(place, BytesOf(record));
    }
};

struct BoardId {
    uint32_t maker, product;
};
constexpr uint32_t ownMaker = 0x000102C0, cameraBoard = 16, multiIoBoard = 18;
struct SensorId {
    uint8_t invalid, high, low;
};

constexpr Stored<BoardId> boardId{memoryMap.boardId};
constexpr Stored<SensorId> sensorId{memoryMap.sensorId};
constexpr Stored<uint8_t> cameraId{memoryMap.cameraId};
constexpr Stored<VxRevisionInfo> revision{memoryMap.revision};

void WriteBoardId(CDevice &camera, uint32_t product)
{
    camera.capture.StopCapture();
    boardId.Write(camera, {ownMaker, product});
    oslib::Sleep(160);
}

void CheckBoardId(CDevice &camera, uint32_t *readable)
{
    camera.capture.StopCapture();
    *readable = 0;
    boardId.Read(camera);
    *readable = 1;
}

void EraseBoardId(CDevice &camera)
{
    camera.capture.StopCapture();
    boardId.Write(camera, {UINT32_MAX, UINT32_MAX});
}

void SetMultiIoBoardId(CDevice &camera)
{
    Require(formats::multiIoBoard.Has(camera.GetStatus().sensorId), error::incompatibleDevice);
    WriteBoardId(camera, multiIoBoard);
}

constexpr Command boardIdCommands[] = {
    Row(VX_BOARD_ID_SET, [](CDevice &camera) { WriteBoardId(camera, cameraBoard); }),
    Row<CheckBoardId>(VX_BOARD_ID_CHECK),
    Row<EraseBoardId>(VX_BOARD_ID_ERASE),
    Row<SetMultiIoBoardId>(VX_BOARD_ID_SET_MULTI_IO),
};

enum Kind : uint32_t { Other = 1, OnlyNetwork = 2, NetworkBoard = 3 };

Kind KindOf(const CDevice &camera)
{
    using namespace devicedriver;
    const DeviceStatus status = camera.GetStatus();
    if (InterfaceOf(status.boardType) == interface::network) return NetworkBoard;
    return status.extension & status.onlyNetwork ? OnlyNetwork : Other;
}

} // namespace

int vx_GetRevisionInfo(uint32_t handle, VxRevisionInfo *info)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        CheckPointer(info);
        const auto features = camera.driver.GetFeatures();
        *info = features ? RevisionOf(*features) : revision.Read(camera);
    });
}

int vx_WriteRevisionInfo(uint32_t handle, const VxRevisionInfo *info)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        CheckPointer(info);
        revision.Write(camera, *info);
    });
}

int vx_SetCameraID(uint32_t handle, int32_t id)
{
    return Call(__func__, handle, [=](CDevice &camera) -> Answer {
        if (id != VX_QUERY) {
            Require(id >= 1 && id <= 254);
            AwakeSensor(camera);
            cameraId.Write(camera, static_cast<uint8_t>(id));
        }
        Attempt([&] { camera.ReadIdentity(); }); // of a camera that is unplugged: as it was
        return id == VX_QUERY ? Value(camera.GetStatus().cameraId) : Answer();
    });
}

int vx_SetSensorID(uint32_t handle, uint32_t command, uint32_t *id)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        CheckPointer(id, error::unspecified);
        Require(command == VX_SENSOR_ID_SET || command == VX_SENSOR_ID_GET);
        camera.capture.StopCapture();
        if (command == VX_SENSOR_ID_SET)
            return sensorId.Write(camera, {0, static_cast<uint8_t>(*id >> 8), static_cast<uint8_t>(*id)});
        const SensorId stored = sensorId.Read(camera);
        *id = stored.invalid ? 0U : stored.high * 256U + stored.low;
    });
}

int vx_SetUSBBoardID(uint32_t handle, uint32_t command, uint32_t *value)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        Require(KindOf(camera) == Other, error::notSupported);
        if (HasCommand(boardIdCommands, command))
            RunCommand(boardIdCommands, {.null = error::unspecified}, camera, command, value, sizeof *value);
    });
}

int vx_Func(uint32_t handle, uint32_t command, void *parameter, uint32_t size)
{
    return CallLibrary([=] {
        Require(parameter && size);
        Require(command != VX_FUNC_GET_NETWORK_TEXT && command != VX_FUNC_GET_USB_TEXT, error::unspecified);
        Require(command == VX_FUNC_GET_CAMERA_KIND);
        const auto camera = CLibrary::Instance().GetDevice(static_cast<int>(handle));
        Require(camera != nullptr, error::invalidHandle);
        Require(size >= sizeof(uint32_t));
        *static_cast<uint32_t *>(parameter) = KindOf(*camera);
    });
}
