#include "devicedriver/talvo/stream.h"
#include "devicedriver/talvo/scan.h"
#include "devicedriver/talvo/signals.h"
#include "formats/sdkformats.h"
#include "oslib/thread.h"
#include "oslib/time.h"
#include <algorithm>
#include <utility>

using namespace devicedriver;
using namespace std::chrono;

namespace talvo {
namespace {

constexpr int32_t usualWay = 0, discardAll = 4; // modes: to start and stop a stream, and to flush it
constexpr milliseconds longestWait = 1s;        // of one call: the end is seen also if KillWait fails

formats::PixelType PixelTypeOf(Handle buffer, uint32_t code)
{
    constexpr int32_t ofFireWire = 2, ofItsOwn = 1000; // in these name spaces the codes mean other things
    const auto space = Get<int32_t>(api.Buffer_GetPixelFormatNamespace, buffer);
    return space == ofFireWire || space == ofItsOwn ? formats::PixelType::Invalid
                                                    : formats::PixelTypeFromPixelFormat(code);
}

} // namespace

// ---- The data stream and its buffers

void Stream::Open(std::shared_ptr<Features> opened)
{
    features = std::move(opened);
    gauges = {.chunkTime = features->GaugeOf("ChunkTimestamp"),
              .chunkLeft = features->GaugeOf("ChunkUsableOffsetX"),
              .chunkTop = features->GaugeOf("ChunkUsableOffsetY"),
              .left = features->GaugeOf("UsableOffsetX"),
              .top = features->GaugeOf("UsableOffsetY"),
              .blocks = features->GaugeOf("TransferQueueCurrentBlockCount"),
              .maxBlocks = features->GaugeOf("TransferQueueMaxBlockCount")};
    ChangeOrUndo([this] { OpenDataStream(); }, [this] { Close(); });
    features->PauseBy([this] { return std::make_shared<Pause>(*this); });
}

void Stream::Close() noexcept
{
    features->PauseBy(nullptr);
    Revoke();
    std::lock_guard lock(feeding);
    DestroyDataStream();
    features.reset();
}

// A camera without a data stream opens all the same, but no capture starts.
void Stream::OpenDataStream()
{
    std::lock_guard lock(feeding);
    if (stream || Get<uint64_t>(api.Device_GetNumDataStreams, features->Owner()) == 0) return;
    const auto descriptor = Get<Handle>(api.Device_GetDataStream, features->Owner(), uint64_t(0));
    stream = Own(Get<Handle>(api.DataStreamDescriptor_OpenDataStream, descriptor), api.DataStream_Destruct,
                 features);
    atStart = {};
    Attempt([this] {
        const Features own(Get<Handle>(api.DataStream_ToModule, stream.get()), stream);
        dropped = own.GaugeOf("StreamDroppedFrameCount");
    });
}

// This is also the last resort against a stream that doesn't let go of the slots. The next start of a capture
// opens a new one.
void Stream::DestroyDataStream() noexcept
{
    dropped = {};
    if (stream) CallQuietly(api.DataStream_Flush, stream.get(), discardAll);
    for (const Handle buffer : announced) CallQuietly(api.DataStream_RevokeBuffer, stream.get(), buffer);
    stream.reset();
    for (const auto &[handle, buffer] : buffers) {
        buffer.slot->content = 0;
        if (buffer.queued) queue.Return(*buffer.slot);
    }
    buffers.clear();
    announced.clear();
}

void Stream::Revoke() noexcept
{
    Stop();
    std::lock_guard lock(feeding);
    const auto revoke = [this](Handle buffer) {
        return CallQuietly(api.DataStream_RevokeBuffer, stream.get(), buffer);
    };
    if (!std::ranges::all_of(announced, revoke)) return DestroyDataStream();
    for (const auto &[handle, buffer] : buffers) buffer.slot->content = 0;
    buffers.clear();
    announced.clear();
}

bool Stream::Feed() noexcept
{
    std::lock_guard lock(feeding);
    if (std::ranges::none_of(buffers, [](const auto &entry) { return entry.second.queued; }))
        fed = oslib::Clock::now();
    while (Slot *slot = hungry ? queue.Take(false) : nullptr) {
        if (Attempt([&] { Queue(*slot); })) continue;
        queue.Return(*slot);
        return false;
    }
    return true;
}

void Stream::Queue(Slot &slot)
{
    if (!slot.content) {
        const RevokedCallback nothingToFree = [](void *, void *, void *) noexcept {};
        const auto buffer = Get<Handle>(api.DataStream_AnnounceBuffer, stream.get(), slot.image.data(),
                                        slot.image.size(), nullptr, nothingToFree, this);
        announced.push_back(buffer);
        buffers[buffer] = {&slot};
        slot.content = static_cast<uint32_t>(announced.size());
    }
    const Handle buffer = announced[slot.content - 1];
    Call(api.DataStream_QueueBuffer, stream.get(), buffer);
    buffers.at(buffer).queued = true;
}

bool Stream::IsAnyQueued()
{
    std::lock_guard lock(feeding);
    return std::ranges::any_of(buffers, [](const auto &entry) { return entry.second.queued; });
}

// ---- Start and stop

Status Stream::Apply(const CaptureConfiguration &next, Request request)
{
    if (request == Request::FlashRecord) return SetUpFlash(*features, next.io);
    if (request == Request::Timeouts) { // they come with every new exposure
        const bool same =
            next.triggerDelay == wanted.triggerDelay && next.framesPerTrigger == wanted.framesPerTrigger;
        return same ? status::success : SetUpTrigger(*features, next);
    }
    const Pause paused(*this); // just after a picture features may still be locked
    if (const Status failure = SetUpFlash(*features, next.io)) return failure;
    if (const Status failure = SetUpTrigger(*features, next)) return failure;
    return SetupMissedTriggerCounter(*features);
}

Status Stream::Begin(bool)
{
    const oslib::NoSignals noSignals; // the SDK may start threads for it
    Status answer = status::ioError;
    Attempt([&] {
        OpenDataStream();
        if (!stream) return;
        const bool hasRoom = HasRoomForFrames();
        if (hasRoom) StartCamera();
        answer = hasRoom ? status::success : status::noMemory;
    });
    if (answer != status::success) End();
    return answer;
}

bool Stream::HasRoomForFrames()
{
    const auto min = Get<uint64_t>(api.DataStream_GetNumBuffersAnnouncedMinRequired, stream.get());
    const auto payload = static_cast<uint64_t>(features->Find<int64_t>("PayloadSize").value_or(0));
    std::unique_lock lock(feeding);
    hungry = true;
    lock.unlock();
    if (!Feed() && !IsAnyQueued()) return false; // a stream may take fewer than there are
    lock.lock();
    return buffers.size() >= std::max<uint64_t>(min, 1) &&
           buffers.begin()->second.slot->image.size() >= payload;
}

void Stream::StartCamera()
{
    Call(api.DataStream_StartAcquisition, stream.get(), usualWay, asked.single ? 1 : UINT64_MAX);
    grabbing = true;
    atStart = CountLosses(); // not before: an SDK may count anew in each capture
    reported = 0;
    stopsItself =
        features->Try("AcquisitionMode", asked.single ? "SingleFrame" : "Continuous") && asked.single;
    features->Try("TLParamsLocked", 1);
    armed = true;
    starting = !(wanted.trigger & byHardware);
    features->Run("AcquisitionStart");
    CloseBeforeSdkEnds();
}

void Stream::Wake() noexcept
{
    std::lock_guard lock(feeding);
    if (hungry) CallQuietly(api.DataStream_KillWait, stream.get());
}

void Stream::End() noexcept
{
    // However live frames ended, even with their camera. What became of a single one is reported already.
    if (grabbing && !asked.single) Attempt([this] { ReportLosses(); });
    if (std::exchange(armed, false))
        TryTwice([this] {
            if (features->Has("AcquisitionStop")) features->Run("AcquisitionStop");
        });
    std::unique_lock lock(feeding); // nothing is queued after the flush
    if (!std::exchange(hungry, false)) return;
    const auto stop = [this] { return CallQuietly(api.DataStream_StopAcquisition, stream.get(), usualWay); };
    if (std::exchange(grabbing, false) && !stop()) stop(); // one that has ended with its last frame refuses
    if (!CallQuietly(api.DataStream_Flush, stream.get(), discardAll)) DestroyDataStream();
    for (const Handle handle : announced)
        if (Buffer &buffer = buffers.at(handle); std::exchange(buffer.queued, false))
            queue.Return(*buffer.slot);
    lock.unlock();
    // A camera that stays locked takes no new settings.
    TryTwice([this] { features->Try("TLParamsLocked", 0); });
}

bool Stream::HasGone() noexcept
{
    Attempt([this] { camera.ScanForLoss(); });
    return camera.IsLost();
}

// ---- Frames

Stream::Ending Stream::Run()
{
    do {
        const auto buffer = WaitForBuffer();
        starting = false;
        if (buffer)
            Deliver(*buffer);
        else if (!stopping && !camera.IsLost())
            FinishWithoutSlot(framestatus::timedOut);
        else
            return stopping ? Ending::Unreported : Ending::Broken;
    } while (!asked.single);
    return Ending::Complete;
}

// The library's time-out is long enough for a frame, but not for the start of the camera before the first.
std::optional<milliseconds> Stream::BufferTimeout() const
{
    const auto timeout = Timeout();
    const bool longer = starting && timeout < 1s && !IsLimitedByCaller();
    return timeout && longer ? 2 * *timeout : timeout;
}

// Nothing: the time is up, or the thread shall end.
std::optional<Handle> Stream::WaitForBuffer()
{
    const auto start = oslib::Clock::now();
    for (milliseconds waited{}; !stopping && !camera.IsLost();
         waited = duration_cast<milliseconds>(oslib::Clock::now() - std::max(start, fed.load()))) {
        const milliseconds left = BufferTimeout().value_or(milliseconds::max()) - waited;
        if (left <= 0ms) {
            // While the library holds all slots, it is not the camera that is late.
            if (IsAnyQueued() || !Feed()) break;
            continue;
        }
        const auto piece = static_cast<uint64_t>(std::min(left, longestWait).count());
        Handle buffer = nullptr;
        if (!CallQuietly(api.DataStream_WaitForFinishedBuffer, stream.get(), piece, &buffer)) {
            const Code code = LastCode();
            if (code == Code::timeout || code == Code::aborted) continue; // no failure for the log
            ThrowLastError();
        }
        Require(buffer != nullptr, error::unspecified);
        return buffer;
    }
    return {};
}

void Stream::Deliver(Handle buffer)
{
    const bool whole = !Get<int8_t>(api.Buffer_GetIsIncomplete, buffer);
    const ImageInformation information = whole ? Describe(buffer) : ImageInformation{};

    std::unique_lock lock(feeding);
    Buffer &known = buffers.at(buffer);
    Require(std::exchange(known.queued, false), error::unspecified);
    Slot &slot = *known.slot;
    lock.unlock();

    if (stopsItself) armed = false;
    delivered++;
    *slot.information = information;
    Finish(slot, whole ? 0 : framestatus::incomplete);
    ReportLosses();
}

ImageInformation Stream::Describe(Handle buffer) const
{
    ImageInformation information{};
    information.size = sizeof information;
    information.framesBefore = delivered;
    information.request = asked.number;
    information.frameNumber = Get<uint64_t>(api.Buffer_GetFrameID, buffer);
    information.width = static_cast<uint32_t>(Get<uint64_t>(api.Buffer_GetWidth, buffer));
    information.lines = static_cast<uint32_t>(Get<uint64_t>(api.Buffer_GetHeight, buffer));
    information.interfaceWord = static_cast<uint32_t>(Get<uint64_t>(api.Buffer_GetPixelFormat, buffer));
    const formats::PixelType type = PixelTypeOf(buffer, information.interfaceWord);
    const formats::PixelTypeInfo *known = formats::Find(type);
    information.pixelType = static_cast<uint32_t>(type);
    information.bytesPerLine =
        information.width * (known && known->groupPixels == 1 ? known->groupBytes : 1U);

    uint64_t nanoseconds = 0;
    Attempt([&] {
        const bool chunks = Get<int8_t>(api.Buffer_GetHasChunks, buffer);
        if (chunks) Call(api.NodeMap_UpdateChunkNodes, features->NodeMap(), buffer);
        nanoseconds = chunks ? static_cast<uint64_t>(gauges.chunkTime.Read())
                             : Get<uint64_t>(api.Buffer_GetTimestamp_ticks, buffer);
        information.filterCode = static_cast<uint16_t>((chunks ? gauges.chunkLeft : gauges.left).Read());
        information.formatCode = static_cast<uint16_t>((chunks ? gauges.chunkTop : gauges.top).Read());
    });
    information.buffersUsed = static_cast<uint32_t>(gauges.blocks.Read());
    information.buffers = static_cast<uint32_t>(gauges.maxBlocks.Read());

    // The system time of a frame is that of its arrival, whatever the camera's clock does.
    const uint64_t now = oslib::FileTime(system_clock::now());
    information.timestamp = nanoseconds ? nanoseconds : now * 100;
    information.timestampFrequency = information.furtherFrequency = 1'000'000'000;
    information.systemTimeAtZero = now - information.timestamp / 100;
    return information;
}

// A count that can't be read is that of the start.
Stream::Losses Stream::CountLosses() const
{
    uint64_t underruns = 0;
    const bool known = CallQuietly(api.DataStream_GetNumUnderruns, stream.get(), &underruns);
    return {dropped.Read(atStart.dropped), known ? static_cast<int64_t>(underruns) : atStart.underruns};
}

// Before the first frame they would end a call that waits for it. A frame that found no slot may count as
// dropped, too, so the larger count holds. What the queue doesn't keep is reported after the next frame.
void Stream::ReportLosses()
{
    if (first) return;
    const Losses now = CountLosses();
    // A count below that of the start has begun anew since.
    const auto since = [](int64_t &start, int64_t count) {
        if (count < start) start = 0;
        return count - start;
    };
    const int64_t droppedFrames = since(atStart.dropped, now.dropped),
                  underruns = since(atStart.underruns, now.underruns);
    const int64_t lost = std::max(droppedFrames, underruns) - reported;
    if (lost <= 0) return;
    const auto further = static_cast<uint32_t>(std::min<int64_t>(lost - 1, framestatus::mostLost));
    const uint32_t error = droppedFrames > reported ? framestatus::droppedInTransit : framestatus::noFreeSlot;
    if (queue.Fail(error | further << 8, asked.number)) reported += 1 + further;
}

} // namespace talvo
