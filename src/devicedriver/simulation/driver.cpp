/*
 * Answers the library's requests to a simulated camera in place of a real device driver. IoControl
 * checks that the driver is open and the camera still there, then passes the buffer on with the
 * table that ties request codes to methods. The methods check sizes and counts before they hand
 * the data to the camera, and pass triggers and image memory commands to the capture. Open must
 * succeed first, and Close undoes it.
 */
#include "devicedriver/simulation/driver.h"

using namespace devicedriver;

namespace simulation {

// clang-format off
const RequestRow Driver::requests[] = {
    Row<&Driver::Exchange>(Request::ExchangeFrames),
    Row<&Driver::ReadMessages>(Request::ReadStatus),
    Row<&Driver::GetStatus>(Request::DeviceStatus),
    Accepted<Word>(Request::Opened),
    Row<&Driver::Reenumerate>(Request::ReenumerateOwn),
    Row<&Driver::AccessMemory<false>>(Request::ReadMemory),
    Row<&Driver::AccessMemory<true>>(Request::WriteMemory),
    Row<&Driver::DescribeMemory>(Request::DescribeMemory),
    Row<&Driver::MemorySize>(Request::MemorySize),
    Row<&Driver::Command>(Request::VendorCommand),
    Row<&Driver::Command>(Request::VendorRequest),
    Row<&Driver::SensorRegisters>(Request::SensorRegisters),
    Row<&Driver::Relay>(Request::Relay),
    Row<&Driver::BoardRegisters>(Request::BoardRegisters),
    Row<&Driver::RegisterMessage>(Request::RegisterMessage),
    Row<&Driver::SetClock>(Request::Clock),
    Accepted<TwinWord>(Request::TwinOutput),
    Accepted<TwinWord>(Request::SelectTwin),
    Row<&Driver::PixelTypes>(Request::PixelTypes),
    Row<&Driver::WriteAbility>(Request::WriteAbility),
    Row<&Driver::ReadAbility>(Request::ReadAbility),
    Accepted<TransferParameters>(Request::TransferParameters),
    Row<&Driver::Announce>(Request::AnnounceSlots),
    Row<&Driver::Withdraw>(Request::WithdrawSlots),
    Accepted<ImageGeometry>(Request::StreamGeometry),
    Row<&Driver::Configure>(Request::Configure),
    Row<&Driver::SetTimeouts>(Request::Timeouts),
    Row<&Driver::SetFlash>(Request::FlashRecord),
    Row<&Driver::SetCapture>(Request::Capture),
    Row<&Driver::TriggerWait>(Request::TriggerWait),
    Accepted<NoticeSwitch>(Request::SwitchNotice),
};
// clang-format on

Status Driver::Open()
{
    if (open) return status::unsuccessful;
    const Status status = camera->Open(this);
    // After a failure the driver counts as closed, so Open can be tried again.
    open = status == status::success;
    return status;
}

void Driver::Close()
{
    if (!open) return;
    // The capture puts frames into slots, so it stops before the queue is cleared; the camera is
    // let go last. A second Close does nothing.
    capture.Stop();
    queue.Clear();
    open = false;
    camera->Close(this);
}

Status Driver::IoControl(uint32_t code, std::span<std::byte> buffer)
{
    if (!open) return status::accessDenied;
    // A countdown to one failure: with 3, the third request fails, and at 0 the count is off
    // again. Requests to a closed driver don't count.
    if (failAt && --failAt == 0) return status::unsuccessful; // after an ioError the library tries again
    // After the camera is unplugged or taken from this driver, only requests that outlast it go
    // on.
    if (!camera->IsOpenFor(this) && !OutlastsCamera(static_cast<Request>(code))) return status::noSuchDevice;
    return Answer(*this, requests, code, buffer);
}

// ---- The camera

Status Driver::GetStatus(DeviceStatus &record)
{
    record = camera->GetStatus();
    return status::success;
}

Status Driver::Reenumerate(Word &)
{
    camera->Unplug();
    return status::success;
}

Status Driver::SetClock(Word &mhz)
{
    camera->clockMHz = mhz.value;
    return status::success;
}

template <bool write> Status Driver::AccessMemory(MemoryHeader &place, std::span<std::byte> data)
{
    if (place.size != data.size()) return status::invalidParameter;
    if (!write) return camera->AccessMemory(place, data, false);
    // A write can change what the status reports, so it is compared before and after. The message
    // goes out whenever it differs, whatever the write returned.
    const DeviceStatus before = camera->GetStatus(); // it has the camera's id, which lies in the memory
    const Status status = camera->AccessMemory(place, data, true);
    if (camera->GetStatus() != before) queue.Post(entry::statusChanged);
    return status;
}

Status Driver::Command(PacketRecord &record)
{
    Packet &packet = record.packet;
    if (record.length > sizeof packet || packet.Get(0) != Packet::mark) return status::invalidParameter;
    if (packet.GetCommand() == Packet::ForceTrigger) {
        // For a camera that takes stills the trigger counts as taken, and the capture isn't
        // triggered here; that happens once the module has sent a still.
        const bool taken = camera->TakesStills() || capture.Trigger();
        packet.Put(4, taken);
        if (!taken && !record.replyLength) return status::unsuccessful; // else the reply says so
    }
    constexpr uint32_t longest = 16'000'000; // ns
    // The packet counts ticks. With a tick of 8 ns the limit is 2'000'000 of them; dividing the
    // limit avoids the overflow that multiplying a large count could bring.
    if (packet.GetCommand() == Packet::SetDebounce && packet.Get<uint32_t>(7) > longest / camera->Tick())
        return status::invalidParameter;
    if (packet.GetCommand() == Packet::SwitchMulticast) {
        if (!CanMulticast(camera->settings.boardType)) return status::notSupported;
        camera->stream.on = packet.Get(3) != 0;
    }
    // The capture knows the bandwidth, so the value must be in the packet before the camera gets
    // it.
    if (packet.GetCommand() == Packet::GetBandwidth) packet.Put(6, capture.Bandwidth());
    camera->Command(packet);
    return status::success;
}

Status Driver::SensorRegisters(RegisterBlock &block)
{
    const Status status = camera->AccessRegisters(block);
    // A register write can make a module send a still, which then starts a frame. The question
    // clears its own answer, so it must be asked just once per access.
    if (camera->HasSentStill()) capture.Trigger();
    return status;
}

Status Driver::Relay(RelayHeader &header, std::span<RelayEntry> entries)
{
    // The length includes the header and must match the entries exactly; the caller's maximum
    // limits it as well.
    if (header.length != sizeof header + entries.size_bytes() || header.length > header.max)
        return status::invalidParameter;
    const Status status = camera->Relay(entries);
    if (camera->HasSentStill()) capture.Trigger();
    return status;
}

Status Driver::BoardRegisters(BoardRegisterHeader &header, std::span<BoardRegister> accesses)
{
    // The count may be smaller than the buffer, and entries beyond it stay untouched.
    if (header.count > accesses.size()) return status::invalidParameter;
    camera->AccessBoardRegisters(accesses.first(header.count),
                                 header.operation == BoardRegisterHeader::write);
    return status::success;
}

Status Driver::RegisterMessage(RegisterMessageHeader &header, std::span<std::byte> data)
{
    // With this flag the message is stored in a set instead of carried out, so it leaves before
    // its bytes are taken for register accesses.
    if (header.completion & header.intoSet) return camera->KeepInSet(header, data);
    // The division drops a tail too short for a whole access, and the count is then checked
    // against the whole ones.
    const std::span accesses(reinterpret_cast<RegisterAccess *>(data.data()),
                             data.size() / sizeof(RegisterAccess));
    if (header.count > accesses.size()) return status::invalidParameter;
    camera->Access(header.bus, accesses.first(header.count));
    return status::success;
}

Status Driver::PixelTypes(CapabilityBlock &block)
{
    block = {camera->PixelTypes(), 0};
    return status::success;
}

Status Driver::WriteAbility(AbilityHeader &header, std::span<std::byte> payload)
{
    if (header.length != payload.size()) return status::invalidParameter;
    // Image memory belongs to the capture, which holds the frames; the size must be exact, because
    // the bytes are read as the command itself. A camera without such memory gets the request like
    // any other ability.
    if (header.ability == ImageMemoryCommand::ability && camera->KeepsImages())
        return payload.size() == sizeof(ImageMemoryCommand)
                   ? capture.Answer(*reinterpret_cast<const ImageMemoryCommand *>(payload.data()))
                   : status::ioError;
    return camera->WriteAbility(header.ability, payload, header.operation);
}

Status Driver::ReadAbility(AbilityHeader &header, std::span<std::byte> payload)
{
    if (header.length != payload.size()) return status::invalidParameter;
    const Status status = camera->ReadAbility(header.ability, payload);
    // Success sets the lowest bit and keeps the others; a failure leaves the field as it came.
    header.operation |= status == status::success; // the payload is valid
    return status;
}

} // namespace simulation
