#include "devicedriver/simulation/driver.h"
#include <cstring>

using namespace devicedriver;

namespace simulation {

// clang-format off
const RequestRow Driver::requests[] = {
    Row<&Driver::Exchange>(Request::ExchangeFrames, sizeof(ExchangeHeader)),
    Row<&Driver::ReadMessages>(Request::ReadStatus, sizeof(StatusHeader)),
    Row<&Driver::GetStatus>(Request::DeviceStatus),
    Row<&Driver::GetInformation>(Request::DeviceInformation),
    Row<&Driver::Accept>(Request::Opened),
    Row<&Driver::ReadMemory>(Request::ReadMemory, sizeof(MemoryHeader)),
    Row<&Driver::WriteMemory>(Request::WriteMemory, sizeof(MemoryHeader)),
    Row<&Driver::Command>(Request::VendorCommand),
    Row<&Driver::Command>(Request::VendorRequest),
    Row<&Driver::ControlBlock>(Request::ControlBlock, sizeof(PacketRecord::packet)),
    Row<&Driver::SensorRegisters>(Request::SensorRegisters),
    Row<&Driver::BoardRegisters>(Request::BoardRegisters, sizeof(BoardRegisterHeader)),
    Row<&Driver::RegisterMessage>(Request::RegisterMessage, sizeof(RegisterMessageHeader)),
    Row<&Driver::Accept>(Request::Clock, sizeof(uint32_t)),
    Row<&Driver::PixelTypes>(Request::PixelTypes),
    Row<&Driver::WriteFeature>(Request::WriteFeature, sizeof(FeatureHeader)),
    Row<&Driver::ReadFeature>(Request::ReadFeature, sizeof(FeatureHeader)),
    Row<&Driver::Accept>(Request::TransferParameters, 28),
    Row<&Driver::Announce>(Request::AnnounceSlots, sizeof(SlotListHeader)),
    Row<&Driver::Withdraw>(Request::WithdrawSlots, sizeof(SlotListHeader)),
    Row<&Driver::Accept>(Request::StreamGeometry, sizeof(ImageGeometry)),
    Row<&Driver::Configure>(Request::Configure),
    Row<&Driver::SetTimeouts>(Request::Timeouts),
    Row<&Driver::SetFlash>(Request::FlashRecord),
    Row<&Driver::SetCapture>(Request::Capture),
    Row<&Driver::TriggerWait>(Request::TriggerWait),
};
// clang-format on

Status Driver::Open()
{
    if (open) return status::unsuccessful;
    const Status status = camera->Open(this);
    open = status == status::success;
    return status;
}

void Driver::Close()
{
    if (!open) return;
    capture.Stop();
    queue.Clear();
    open = false;
    camera->Close(this);
}

Status Driver::IoControl(uint32_t code, std::span<std::byte> buffer)
{
    if (!open) return status::accessDenied;
    // Also of a camera that was unplugged the library takes its memory back.
    const bool withdraws = code == static_cast<uint32_t>(Request::WithdrawSlots);
    if (!withdraws && !camera->IsOpenFor(this)) return status::noSuchDevice;
    if (camera->observer) camera->observer(static_cast<Request>(code), buffer);
    return Answer(*this, requests, code, buffer);
}

// ---- The camera

Status Driver::GetStatus(DeviceStatus &record)
{
    record = camera->GetStatus();
    return status::success;
}

Status Driver::GetInformation(DeviceInformation &record)
{
    record = camera->GetInformation(record.deviceIndex);
    return status::success;
}

Status Driver::ReadMemory(std::span<std::byte> buffer)
{
    MemoryHeader place;
    std::memcpy(&place, buffer.data(), sizeof place);
    const auto data = buffer.subspan(sizeof place);
    return place.size == data.size() ? camera->ReadMemory(place, data) : status::invalidParameter;
}

Status Driver::WriteMemory(std::span<std::byte> buffer)
{
    MemoryHeader place;
    std::memcpy(&place, buffer.data(), sizeof place);
    const auto data = buffer.subspan(sizeof place);
    return place.size == data.size() ? camera->WriteMemory(place, data) : status::invalidParameter;
}

Status Driver::Command(PacketRecord &record)
{
    constexpr uint8_t mark = 0x40, softwareTrigger = 0x0A;
    if (record.length > sizeof record.packet || record.packet[0] != mark) return status::invalidParameter;
    if (record.packet[1] == softwareTrigger) {
        capture.Trigger();
        record.packet[4] = 1;
    }
    camera->Command(record.packet);
    return status::success;
}

Status Driver::ControlBlock(std::span<std::byte> buffer)
{
    PacketRecord record{};
    std::memcpy(record.packet, buffer.data(), sizeof record.packet);
    const Status status = Command(record);
    std::memcpy(buffer.data(), record.packet, sizeof record.packet);
    return status;
}

Status Driver::SensorRegisters(RegisterBlock &block) { return camera->AccessRegisters(block); }

Status Driver::BoardRegisters(std::span<std::byte> buffer)
{
    BoardRegisterHeader header;
    std::memcpy(&header, buffer.data(), sizeof header);
    if ((buffer.size() - sizeof header) / sizeof(BoardRegister) < header.count)
        return status::invalidParameter;
    auto *accesses = reinterpret_cast<BoardRegister *>(buffer.data() + sizeof header);
    for (uint32_t i = 0; i < header.count; i++)
        camera->AccessBoardRegister(accesses[i], header.operation == 1);
    return status::success;
}

Status Driver::RegisterMessage(std::span<std::byte> buffer)
{
    RegisterMessageHeader header;
    std::memcpy(&header, buffer.data(), sizeof header);
    if ((buffer.size() - sizeof header) / sizeof(RegisterAccess) < header.count)
        return status::invalidParameter;
    auto *accesses = reinterpret_cast<devicedriver::RegisterAccess *>(buffer.data() + sizeof header);
    for (uint32_t i = 0; i < header.count; i++) camera->Access(header.bus, accesses[i]);
    return status::success;
}

Status Driver::PixelTypes(CapabilityBlock &block)
{
    block = {camera->PixelTypes(), 0};
    return status::success;
}

Status Driver::WriteFeature(std::span<std::byte> buffer)
{
    FeatureHeader header;
    std::memcpy(&header, buffer.data(), sizeof header);
    const auto payload = buffer.subspan(sizeof header);
    return header.length == payload.size() ? camera->WriteFeature(header.feature, payload)
                                           : status::invalidParameter;
}

Status Driver::ReadFeature(std::span<std::byte> buffer)
{
    FeatureHeader header;
    std::memcpy(&header, buffer.data(), sizeof header);
    const auto payload = buffer.subspan(sizeof header);
    if (header.length != payload.size()) return status::invalidParameter;
    const Status status = camera->ReadFeature(header.feature, payload);
    header.operation |= status == status::success; // the payload is valid
    std::memcpy(buffer.data(), &header, sizeof header);
    return status;
}

Status Driver::TriggerWait(uint32_t &milliseconds)
{
    if (milliseconds)
        triggerWait = milliseconds;
    else
        milliseconds = triggerWait;
    return status::success;
}

} // namespace simulation
