/*
 * Answers the requests of a kernel driver from the features of one camera. IoControl looks each
 * request up in one of two tables: those of the frame queue go straight to the queue and the
 * stream, while the others run one at a time under the features' Hold. Open publishes the features
 * after the stream has taken them, and sets the open flag last. Close clears that flag under the
 * Hold, then ends the stream before it clears the queue. Handlers use the features without
 * checking for null, which is sound only because IoControl checks the flag again once it has the
 * Hold.
 */
#include "devicedriver/talvo/driver.h"
#include "core/bytes.h"
#include "devicedriver/emulateddriver.h"
#include "devicedriver/talvo/featureblocks.h"
#include "devicedriver/talvo/packets.h"
#include "devicedriver/talvo/stream.h"
#include "devicedriver/talvo/userdata.h"
#include "formats/sdkformats.h"
#include "oslib/thread.h"

using namespace devicedriver;

namespace talvo {
namespace {

class Driver final : public EmulatedDriver {
public:
    explicit Driver(std::shared_ptr<Camera> camera) : camera(std::move(camera)) {}
    // Runs while the members still exist, so the stream can be closed in order. After an earlier
    // Close there are no features left and it does nothing.
    ~Driver() override { Close(); }

    Status Open() override;
    void Close() override;
    Status IoControl(uint32_t code, std::span<std::byte> buffer) override;
    std::shared_ptr<Features> GetFeatures() const override;

private:
    // Two tables, because they are answered under different locking. Which one applies is decided
    // in IoControl, so a row that moves from one to the other needs a change there too.
    static const RequestRow ofQueue[], requests[];

    Status Exchange(ExchangeHeader &header, std::span<CompletionRecord> records);
    Status Withdraw(SlotListHeader &header, std::span<SlotEntry> entries);
    Status Configure(CaptureConfiguration &record) { return stream.Configure(record); }
    Status SetTimeouts(TransferTimeouts &record) { return stream.SetTimeouts(record); }
    Status SetFlash(IoRecord &record) { return stream.SetFlash(record); }
    Status SetCapture(CaptureRequest &request) { return stream.Answer(request); }

    Status GetStatus(DeviceStatus &record);
    Status PixelTypes(CapabilityBlock &block);
    Status Reset(Word &mode);
    Status ReadMemory(MemoryHeader &place, std::span<std::byte> data);
    Status WriteMemory(MemoryHeader &place, std::span<std::byte> data);
    uint32_t SizeOfArea(uint32_t area) override;

    Status Command(PacketRecord &record)
    {
        // Reached from the table and also as the first step of Question; in both cases the Hold is
        // already taken.
        return HandleIoLineCommand(*features, stream.delivered, record.packet);
    }
    Status Question(PacketRecord &record);
    // Static, as its row in the table is written by hand with a plain function that gets the
    // driver as an argument.
    static Status ControlBlock(IDriver &driver, std::span<std::byte> block);
    Status I2c(RegisterBlock &block) { return HandleI2CRequest(*features, block); }
    // Turns a free function that works on features into a member, so that it can stand in the
    // table like the rest. The function is fixed at compile time.
    template <auto answer> Status Feature(AbilityHeader &header, std::span<std::byte> payload)
    {
        return answer(*features, header, payload);
    }

    const std::shared_ptr<Camera> camera;
    // Guards the pointer. While the driver is open, the features' Hold is enough to use it.
    mutable std::mutex mutex;
    // Null while the driver is closed. Handlers read it without the mutex, because Close needs the
    // Hold before it may reset it.
    std::shared_ptr<Features> features;
    // Made from *camera and the queue, so camera must stay declared above it: members are built in
    // the order of their declaration.
    Stream stream{*camera, queue};
};

// clang-format off
// The requests of the frame queue never wait for the Hold, so that frames go on while settings change.
const RequestRow Driver::ofQueue[] = {
    Row<&Driver::Exchange>(Request::ExchangeFrames),
    Row<&Driver::ReadMessages>(Request::ReadStatus),
};
// Handlers in this table may count on features not being null and on having the Hold. The row of
// ControlBlock is written out because its block has no fixed length; it is copied into a single
// Packet and so mustn't be longer than one.
const RequestRow Driver::requests[] = {
    Row<&Driver::GetStatus>(Request::DeviceStatus),
    Accepted<Word>(Request::Opened),
    Row<&Driver::Reset>(Request::ReenumerateOwn),
    Row<&Driver::ReadMemory>(Request::ReadMemory),
    Row<&Driver::WriteMemory>(Request::WriteMemory),
    Row<&Driver::DescribeMemory>(Request::DescribeMemory),
    Row<&Driver::MemorySize>(Request::MemorySize),
    Row<&Driver::Command>(Request::VendorCommand),
    Row<&Driver::Question>(Request::VendorRequest),
    {Request::ControlBlock, 6, sizeof(Packet), ControlBlock},
    Row<&Driver::I2c>(Request::SensorRegisters),
    Accepted<Word>(Request::Clock),
    Row<&Driver::PixelTypes>(Request::PixelTypes),
    Row<&Driver::Feature<WriteAbility>>(Request::WriteAbility),
    Row<&Driver::Feature<ReadAbility>>(Request::ReadAbility),
    Accepted<TransferParameters>(Request::TransferParameters),
    Row<&Driver::Announce>(Request::AnnounceSlots),
    Row<&Driver::Withdraw>(Request::WithdrawSlots),
    Accepted<ImageGeometry>(Request::StreamGeometry),
    Row<&Driver::Configure>(Request::Configure),
    Row<&Driver::SetTimeouts>(Request::Timeouts),
    Row<&Driver::SetFlash>(Request::FlashRecord),
    Row<&Driver::SetCapture>(Request::Capture),
    Row<&Driver::TriggerWait>(Request::TriggerWait),
};
// clang-format on

Status Driver::Open()
{
    // A second Open is refused and leaves the first as it is.
    if (open) return status::unsuccessful;
    const oslib::NoSignals noSignals; // the SDK may start threads for it
    // Failures inside the lambda come out as a code, so nothing is thrown at the caller. The
    // features are published as the last step: if the stream can't be opened, the member stays
    // null and Close has nothing to do.
    const KEM_RETURN_CODE code = CodeOf([this] {
        auto opened = camera->Open();
        stream.Open(opened);
        std::lock_guard lock(mutex);
        features = std::move(opened);
    });
    // IoControl refuses requests until this is set, which is after the stream and the features are
    // in place.
    open = code == error::none;
    // Only accessDenied, for a camera that is in use, keeps its meaning. The rest, such as the
    // refusal of a service model or of a lost camera, becomes unsuccessful.
    return open ? status::success : code == error::accessDenied ? status::accessDenied : status::unsuccessful;
}

void Driver::Close()
{
    // This copy keeps the features alive to the end of the function. It is declared before the
    // hold, so the Hold is released before the features can go.
    const auto last = GetFeatures();
    if (!last) return;
    // Waits for a request that is running under the Hold, so no handler loses its features
    // halfway.
    const auto hold = last->Hold();
    // Two threads can both get this far with the same features; the exchange lets one of them do
    // the work.
    if (!open.exchange(false)) return;
    // The stream works with the queue, so it has to end before the queue is cleared.
    stream.Close();
    queue.Clear();
    std::lock_guard lock(mutex);
    features.reset();
}

std::shared_ptr<Features> Driver::GetFeatures() const
{
    // The caller gets a share of its own, so the features it received outlive a Close on another
    // thread. They may then belong to a driver that is closed already.
    std::lock_guard lock(mutex);
    return features;
}

Status Driver::IoControl(uint32_t code, std::span<std::byte> buffer)
{
    // A first check, without waiting. It isn't enough for the handlers that use the features; see
    // the second one below.
    if (!open) return status::accessDenied;
    const auto request = static_cast<Request>(code);
    // From the scan that found the loss onwards, requests fail here, before they would wait for
    // the Hold. Those that OutlastsCamera lets through carry on.
    if (camera->IsLost() && !OutlastsCamera(request)) return status::noSuchDevice;
    // These two return before the Hold is asked for, so a long change of settings can't stop the
    // frames.
    if (request == Request::ExchangeFrames || request == Request::ReadStatus)
        return Answer(*this, ofQueue, code, buffer);

    // Taken as a local, since the member may be reset while this thread waits for the Hold.
    const auto opened = GetFeatures();
    if (!opened) return status::accessDenied;
    const auto hold = opened->Hold();
    // Close may have run during the wait. The local would still be valid, but the member that the
    // handlers use would be null.
    if (!open) return status::accessDenied;
    Status answer = status::unsuccessful; // for failures that have no status of their own
    // The handler can run a second time on the same buffer, so it must bear being repeated:
    // GetStatus, for instance, clears its record first.
    TryTwice([&] { answer = Answer(*this, requests, code, buffer); });
    return answer;
}

// ---- Slots

Status Driver::Exchange(ExchangeHeader &header, std::span<CompletionRecord> records)
{
    const Status answer = queue.Exchange(header, records);
    // Comes after the exchange, so that slots handed in by this very request can already be used.
    // It is done even if the exchange failed, but not for a lost camera.
    if (!camera->IsLost()) stream.Feed();
    return answer;
}

Status Driver::Withdraw(SlotListHeader &header, std::span<SlotEntry>)
{
    // The stream must let go before the queue gives slots back. The entries are ignored; the count
    // alone says how many are withdrawn.
    stream.Revoke();
    return queue.Withdraw(header.count);
}

// ---- The camera

void FindAbilities(Features &features, DeviceStatus &record)
{
    // The feature is looked for first, as a camera without it has no entries to examine.
    if (features.Has("PixelFormat") && formats::HasMosaic(features.Entries("PixelFormat")))
        record.flags |= record.color;
    if (FrameTrigger(features)) {
        // The trigger features below speak of the trigger that is selected, so the selection has
        // to come first. It isn't put back afterwards.
        SelectFrameTrigger(features);
        const std::string input = LineName(0);
        // An edge is reported only if the trigger can be switched on, the line exists and the line
        // can be its source. One missing piece leaves both edges out.
        const bool starts = features.CanBe("TriggerMode", "On") && features.Offers("LineSelector", input) &&
                            features.CanBe("TriggerSource", input);
        if (starts && features.CanBe("TriggerActivation", "FallingEdge"))
            record.triggerEdges |= record.falling;
        if (starts && features.CanBe("TriggerActivation", "RisingEdge")) record.triggerEdges |= record.rising;
    }
    for (const int line : {2, 3}) {
        // LineMode belongs to the selected line. Without this skip, a line that the camera lacks
        // would be given the abilities of the one selected before.
        if (!features.Try("LineSelector", LineName(line))) continue;
        const auto bit = static_cast<uint8_t>(1 << (line - 2));
        // The two questions are independent: a line that can be switched either way has its bit in
        // both masks. The selector is left on the last line that could be selected.
        if (features.CanBe("LineMode", "Input")) record.inputLines |= bit;
        if (features.CanBe("LineMode", "Output")) record.outputLines |= bit;
    }
}

Status Driver::GetStatus(DeviceStatus &record)
{
    // Clears what came in with the buffer and what an earlier attempt left. The flags are added
    // with |= later on and need a clean start.
    record = {};
    record.flags = record.always;
    record.cameraId = camera->CameraId();
    record.boardType = camera->boardType;
    record.sensorId = sensorId;
    // string::copy writes no ending zero. A shorter serial number is followed by the zeros from
    // above; one that fills the field has none, so readers must go by the field's size.
    camera->serial.copy(record.serial, sizeof record.serial);
    // Bits are only added, so a second run after one that broke off halfway gives the same result
    // as a single full run.
    TryTwice([&] { FindAbilities(*features, record); });
    return status::success;
}

Status Driver::PixelTypes(CapabilityBlock &block)
{
    // A camera without PixelFormat reports an empty mask and still answers with success.
    block = {features->Has("PixelFormat") ? formats::GetPixelTypeMask(features->Entries("PixelFormat")) : 0,
             0};
    return status::success;
}

Status Driver::Reset(Word &)
{
    // The mode in the request has no influence. Success says that the command was started, not
    // that the camera is back.
    features->Start("DeviceReset");
    return status::success;
}

Status Driver::ReadMemory(MemoryHeader &place, std::span<std::byte> data)
{
    // The header and the buffer both carry a size, and they must agree before either is used.
    if (place.size != data.size()) return status::invalidParameter;
    // The user area alone needs the open features; what the camera object knows by itself is
    // answered there, the same as for a closed camera.
    if (place.area != MemoryPlace::User) return camera->ReadMemory(place, data);
    ReadUserData(*features, place.offset, data);
    return status::success;
}

Status Driver::WriteMemory(MemoryHeader &place, std::span<std::byte> data)
{
    // The second condition protects data[0] below: a header of size 0 with an empty buffer would
    // pass the first one.
    if (place.size != data.size() || (place.area == MemoryPlace::Id && data.empty()))
        return status::invalidParameter;
    // The first byte is the new id; further bytes and the offset are ignored. Going through the
    // camera keeps its cached id in step with the device.
    if (place.area == MemoryPlace::Id)
        camera->SetCameraId(*features, static_cast<uint8_t>(data[0]));
    else if (place.area == MemoryPlace::User)
        return WriteUserData(*features, place.offset, data) ? status::success : status::unsuccessful;
    else
        return status::notSupported;
    return status::success;
}

uint32_t Driver::SizeOfArea(uint32_t area)
{
    // 0 stands for an area without a size of its own, and also for a user area on a camera that
    // lacks FileSize, which is therefore checked before the size is asked for.
    return area == MemoryPlace::User && features->Has("FileSize")
               ? static_cast<uint32_t>(UserDataSize(*features))
               : 0;
}

// ---- Packets

// A question for what the camera lacks is left without a reply, as firmware leaves one that it doesn't know.
Status Driver::Question(PacketRecord &record)
{
    // The packet is carried out as a command before its reply is fetched. A status other than 0 is
    // a failure and ends it here, unchanged.
    if (const Status failure = Command(record)) return failure;
    const Status answer = HandleIoLineRequest(*features, stream.delivered, record.packet);
    return answer == status::requestNotSupported ? status::success : answer;
}

Status Driver::ControlBlock(IDriver &driver, std::span<std::byte> block)
{
    // The cast holds because this function is listed in Driver's private table alone, and
    // IoControl passes *this with that table.
    Driver &self = static_cast<Driver &>(driver);
    // A block may be shorter than a packet. The bytes that it doesn't cover keep the values from
    // Packet::Command(): a block of 6 bytes replaces the first 6.
    Packet packet{Packet::Command()};
    // A view into the packet, not a copy. first() has no defined result for a length beyond the
    // packet, so the limit in the table's row has to hold.
    const auto bytes = BytesOf(packet).first(block.size());
    std::ranges::copy(block, bytes.begin());
    // The length is passed along because the packet itself no longer shows how much of it the
    // caller sent.
    const Status answer = HandleIoLineRequest(*self.features, self.stream.delivered, packet, block.size());
    // The view now shows the reply. As much goes back as came in, whatever the status is.
    std::ranges::copy(bytes, block.begin());
    return answer;
}

} // namespace

// The driver comes back closed and shares ownership of the camera. Making it doesn't claim the
// camera; that happens in its Open.
std::unique_ptr<IDriver> MakeDriver(std::shared_ptr<Camera> camera)
{
    return std::make_unique<Driver>(std::move(camera));
}

} // namespace talvo
