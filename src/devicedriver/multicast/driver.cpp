#include "devicedriver/multicast/driver.h"
#include "devicedriver/abilityrecords.h"
#include "devicedriver/boards.h"
#include "devicedriver/emulateddriver.h"
#include "devicedriver/multicast/capture.h"

using namespace devicedriver;

namespace multicast {
namespace {

template <class Record> Status Give(std::span<std::byte> data, const Record &record)
{
    if (data.size() != sizeof record) return status::invalidParameter;
    std::memcpy(data.data(), &record, sizeof record);
    return status::success;
}

class Driver final : public EmulatedDriver {
public:
    Driver(SystemDriver &system, std::shared_ptr<Camera> camera) : system(system), camera(std::move(camera))
    {
    }
    ~Driver() override { Close(); }

    Status Open() override;
    void Close() override;
    Status IoControl(uint32_t code, std::span<std::byte> buffer) override;

private:
    Status Configure(CaptureConfiguration &record) { return capture.Configure(record); }
    Status SetCapture(CaptureRequest &request) { return capture.Answer(request); }
    Status GetStatus(DeviceStatus &record);
    Status GetReceived(Received &record);
    Status PixelTypes(CapabilityBlock &block);
    Status ReadMemory(MemoryHeader &place, std::span<std::byte> data);
    Status ReadAbility(AbilityHeader &header, std::span<std::byte> payload);
    BoardRecord GetBoard() const;

    SystemDriver &system;
    const std::shared_ptr<Camera> camera;
    Capture capture{camera->key, queue};
};

Status Driver::IoControl(uint32_t code, std::span<std::byte> buffer)
{
    static constexpr RequestRow requests[] = {
        Row<&Driver::Exchange>(Request::ExchangeFrames),
        Row<&Driver::ReadMessages>(Request::ReadStatus),
        Row<&Driver::GetStatus>(Request::DeviceStatus),
        Row<&Driver::GetReceived>(Request::Received),
        Row<&Driver::ReadMemory>(Request::ReadMemory),
        Row<&Driver::PixelTypes>(Request::PixelTypes),
        Row<&Driver::ReadAbility>(Request::ReadAbility),
        Row<&Driver::Announce>(Request::AnnounceSlots),
        Row<&Driver::Withdraw>(Request::WithdrawSlots),
        Row<&Driver::Configure>(Request::Configure),
        Row<&Driver::SetCapture>(Request::Capture),
        Accepted(Request::Opened),
        Accepted(Request::VendorCommand),
        Accepted(Request::Clock),
        Accepted(Request::WriteAbility),
        Accepted(Request::TransferParameters),
        Accepted(Request::Timeouts),
        Accepted(Request::FlashRecord),
    };
    return open ? Answer(*this, requests, code, buffer) : status::unsuccessful;
}

Status Driver::Open()
{
    if (open) return status::unsuccessful;
    const Status answer = system.OpenCamera(*camera);
    open = answer == status::success;
    return answer;
}

void Driver::Close()
{
    if (!open.exchange(false)) return;
    capture.Stop();
    queue.Clear();
    system.CloseCamera(*camera);
}

BoardRecord Driver::GetBoard() const
{
    BoardRecord record{};
    std::copy_n(camera->Describe().serial, sizeof record.serial, record.serial);
    record.cameraId = static_cast<uint8_t>(camera->key.camera_id);
    record.boardType = Camera::boardType;
    return record;
}

Status Driver::GetStatus(DeviceStatus &record)
{
    const BoardRecord board = GetBoard();
    record = {};
    record.flags = record.always | record.color;
    record.cameraId = board.cameraId;
    record.boardType = board.boardType;
    record.sensorId = Camera::sensorId;
    std::ranges::copy(board.serial, record.serial);
    record.triggerEdges = record.falling | record.rising | record.synchronous;
    return status::success;
}

Status Driver::GetReceived(Received &record)
{
    const auto received = camera->GetReceived();
    if (received) record = *received;
    return received ? status::success : status::unsuccessful;
}

Status Driver::PixelTypes(CapabilityBlock &block)
{
    Received received{};
    const Status answer = GetReceived(received);
    block = {received.leader.pixelTypeBit, received.leader.pixelTypeBit};
    return answer;
}

// Of the camera's memory only those places exist that the library reads of every camera.
Status Driver::ReadMemory(MemoryHeader &place, std::span<std::byte> data)
{
    switch (place.area) {
    case MemoryPlace::Board:
        return place.offset == memoryMap.board.offset ? Give(data, GetBoard()) : status::invalidParameter;
    case MemoryPlace::Sensor:
        return place.offset == memoryMap.boardSubType.offset ? Give(data, uint16_t{}) : status::notSupported;
    case MemoryPlace::Id:
        return place.offset == memoryMap.cameraId.offset ? Give(data, GetBoard().cameraId)
                                                         : status::invalidParameter;
    case MemoryPlace::Eeprom:
        return place.offset == memoryMap.revision.offset ? Give(data, VxRevisionInfo{})
                                                         : status::notSupported;
    default:
        return status::notSupported;
    }
}

// The camera's board reports colour gains and binning, but then offers no factor to bin by.
Status Driver::ReadAbility(AbilityHeader &header, std::span<std::byte> payload)
{
    constexpr std::array<uint32_t, 3> abilities{ability::colorGains | ability::columnBinning |
                                                ability::lineBinning};
    const bool asksForAll = payload.size() == sizeof abilities;
    header = {0, asksForAll, 0};
    return asksForAll ? Give(payload, abilities) : Give(payload, std::array<uint32_t, 2>());
}

} // namespace

std::unique_ptr<IDriver> MakeDriver(SystemDriver &system, std::shared_ptr<Camera> camera)
{
    return std::make_unique<Driver>(system, std::move(camera));
}

} // namespace multicast
