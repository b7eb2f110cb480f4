/*
 * Runs the thread that takes finished frames from the pool, converts them into images and tells
 * the application. Run fetches completions and passes one at a time to Handle, which takes a frame
 * through Deliver, Convert and Announce and ends with Publish, the call that wakes WaitFor. A
 * mutex guards the account of arrived requests, expected triggered frames and errors, which other
 * threads read and change too. Work on the pool from another thread needs the frame thread at
 * rest; the lock on reclaiming is taken before the thread is held.
 */
#include "device/capture/frames.h"
#include "core/crc32.h"
#include "core/insidecall.h"
#include "core/library.h"
#include "core/longwait.h"
#include "formats/sdkformats.h"
#include "oslib/thread.h"
#include "oslib/time.h"
#include <algorithm>
#include <bit>
#include <cstring>
#include <utility>

namespace CapEng {
namespace {

using namespace devicedriver;

// Classes of errors, as the capture status counts them.
constexpr uint8_t requestRefused = 180;
constexpr uint8_t counted[] = {VX_LOST_NO_IMAGE, VX_LOST_NOT_CONVERTED, VX_LOST_CHECKSUM, VX_LOST_INCOMPLETE,
                               VX_LOST_TIMEOUT, VX_LOST_OTHER_FORMAT, VX_LOST_DROPPED, VX_LOST_TRANSFER,
                               // Classes that only drivers report.
                               requestRefused, 160, 165, 176, 177, 178, 192, 208, 217, 226, 227, 230};

// A status without the error bit counts as a transfer loss; with it, the low byte is the class.
constexpr uint8_t ClassOf(uint32_t status)
{
    return status & framestatus::error ? status & 0xFF : uint8_t{VX_LOST_TRANSFER};
}

// Converts ticks into units of 100 ns, as file times have them.
uint64_t FileTime(uint64_t ticks, uint64_t frequency)
{
    // Three ticks at 1 MHz give 3 * 10 = 30 units. Computing in double keeps a large product from
    // overflowing 64 bits on the way, and a frequency of 0 gives 0.
    return frequency
               ? static_cast<uint64_t>(static_cast<double>(ticks) * (1e7 / static_cast<double>(frequency)))
               : 0;
}

// Clears the facts first, so whatever doesn't come from the driver's information, such as area,
// place and colour mode, has to be set after this call.
void Describe(const ImageInformation &information, FrameFacts &frame)
{
    frame = {};
    if (information.timestampFrequency) {
        frame.deviceTime = FileTime(information.timestamp, information.timestampFrequency);
        frame.systemTime = information.systemTimeAtZero + frame.deviceTime +
                           FileTime(information.furtherTicks, information.furtherFrequency);
    }
    frame.frameNumber = information.frameNumber;
    frame.ioState = information.ioState;
    frame.buffersUsed = information.buffersUsed;
    frame.buffers = information.buffers;
    frame.keptWord = information.keptWord;
    frame.interfaceWord = information.interfaceWord;
    frame.filterCode = information.filterCode;
    frame.formatCode = information.formatCode;
}

renderer::CameraStatistics StatisticsOf(const ImageInformation &information)
{
    return std::bit_cast<renderer::CameraStatistics>(information.statistics);
}

} // namespace

// How far a trailer's counter of 24 bits has come since the last frame. The bit above them shows a reset.
uint32_t FrameThread::Counter::Advance(uint32_t value)
{
    constexpr uint32_t reset = 1 << 24, mask = reset - 1;
    if (value == 0) return 0;
    // The mask carries the difference across the wrap: from 0xFFFFFE to 1 makes 3. A value of 0
    // has returned earlier and left the last one standing, so the next difference still covers it.
    const uint32_t before = std::exchange(last, value & reset ? 0 : value);
    return value & reset ? 0 : (value - before) & mask;
}

void FrameThread::Start()
{
    stopping = false;
    Interrupt(false);
    thread = oslib::StartThread([this] { Run(); });
}

void FrameThread::Stop() noexcept
{
    if (!thread.joinable()) return;
    stopping = true;
    // stopping is set before the event, so that the thread sees it when it wakes from its wait.
    control.BufferEvent().Set();
    const std::lock_guard lock(reclaiming); // the driver must not hold the thread again
    Resume();
    thread.join();
}

void FrameThread::AwaitRest()
{
    const auto limit = InsideCallback::WaitLimit();
    Require(!limit || IsThisThread() || parking.WaitUntilResting(*limit), error::accessDenied);
}

FrameThread::Rest::Rest(FrameThread &frames, bool awaited) : frames(frames)
{
    // With awaited set, the frame thread itself may come here, from a callback. It then holds
    // nothing, because waiting for its own rest would never end.
    Require(awaited || !frames.IsThisThread(), error::accessDenied);
    if (frames.IsThisThread()) return;
    if (!awaited) frames.AwaitRest();
    reclaiming = std::unique_lock(frames.reclaiming);
    const MayBeCancelled mayBeCancelled;
    ChangeOrUndo([&] { frames.parking.Hold(); }, [&] { frames.parking.Release(); });
}

void FrameThread::ReclaimSlots()
{
    std::lock_guard lock(reclaiming);
    // The thread must rest before its completions are dropped. However often the driver reclaims,
    // one hold remains for it, which Resume releases once.
    parking.Hold();
    if (reclaimed.exchange(true)) parking.Release(); // it was held for the driver already
    if (const size_t lost = pool.DropCompletions())
        RecordCaptureError(VX_LOST_TRANSFER, static_cast<uint32_t>(lost));
}

void FrameThread::Resume()
{
    // Releases only if a hold for the driver stands, so Stop can call it in any case.
    if (reclaimed.exchange(false)) parking.Release();
}

void FrameThread::Run()
{
    threadId = std::this_thread::get_id();
    // Leaves the thread marked as gone and resting: Discard stops waiting for its frames, and
    // nobody waits for a rest that can't come.
    const struct Ending { // its destructor also runs when a callback ends the thread
        FrameThread &frames;
        ~Ending()
        {
            {
                std::lock_guard lock(frames.mutex);
                frames.threadId = std::thread::id();
            }
            frames.published.notify_all();
            frames.parking.Enter();
        }
    } ending{*this};
    parking.Leave();
    while (!stopping) {
        // Frames already in the pool are handled without waiting, but the thread still passes
        // through Rest between them, where others can hold it.
        const bool wait = !pool.HasCompleted();
        parking.Rest([&] {
            if (wait) control.BufferEvent().Wait();
        });
        if (stopping) break;
        if (wait) WakeAfterFailure(control.BufferEvent(), CodeOf([this] { pool.Fetch(); }));
        if (const auto completion = pool.Take()) {
            Attempt([&] { Handle(*completion); });
            if (pool.OwesSlots()) control.BufferEvent().Set(); // perhaps all: then no frame would wake us
        }
    }
}

// Settles one completion, with or without a frame. Conversion, giving back and announcing are
// enclosed one by one, so a failure in one of them still lets Publish wake the waiting threads.
void FrameThread::Handle(const CImgMemPool::Completion &completion)
{
    const CompletionRecord &record = completion.record;
    const bool last = record.status & framestatus::requestComplete;
    bool kept = false;
    Attempt([&] { kept = cameraImages.OnRecord(record); });
    if (!completion.slot) {
        if (last) control.OnRequestComplete(record.request);
        return kept ? OnImageKept(record) : OnFailure(record);
    }
    // With a limit of 3, a frame is skipped unconverted while 4 or more wait; a limit of 0 turns
    // this off. The last frame of a request isn't skipped, since the end of the request is told
    // along with it.
    if (!last && backlogLimit && pool.WaitingFrames() > backlogLimit) {
        const uint32_t missed = MissedBefore(*completion.slot);
        Arrive(record.request, 1 + missed);
        if (missed) Attempt([&] { OnFrameLost(VX_LOST_TRANSFER, missed); });
        Attempt([&] { pool.GiveBack(completion); });
        RaiseEvent(CaptureEvent::BacklogLimit);
        return;
    }
    Outcome outcome;
    if (const auto code = CodeOf([&] { outcome = Deliver(completion); }))
        outcome = {.code = code, .errorClass = VX_LOST_NOT_CONVERTED};
    // The slot goes back before the events of Announce, so the driver can fill it again while
    // their callbacks run.
    Attempt([&] { pool.GiveBack(completion); });
    if (last) {
        events.AwaitDisplay();
        control.OnRequestComplete(record.request);
    }
    Attempt([&] { Announce(outcome); });
    if (outcome.stolen) EndSteal(*outcome.stolen);
    Publish(record.request, outcome.code); // comes last, so that those who waited find everything done
}

void FrameThread::OnImageKept(const CompletionRecord &record)
{
    Arrive(record.request);
    Publish(record.request, error::none);
    if (record.notice.completes) events.OnCapture(CaptureEvent::ImagesKept, 0);
}

// A record without a frame that isn't the notice of a kept image: a frame was lost, or the request failed.
void FrameThread::OnFailure(const CompletionRecord &record)
{
    const bool failed = record.status & framestatus::error;
    const uint8_t errorClass = ClassOf(record.status);
    const uint32_t lost = record.Lost();
    // A refused request is reported once, and not at all after the capture was stopped.
    const bool news = errorClass != requestRefused ||
                      (control.IsRunning() && std::exchange(lastRefused, record.request) != record.request);
    // A record that merely reports losses publishes nothing, so waits go on. A request that
    // completes without a frame publishes a transfer error even when no error bit is set.
    const bool ends = failed || record.status & framestatus::requestComplete;
    if (ends || lost) Arrive(record.request, record.Frames());
    if (news && (failed || lost)) Attempt([&] { OnFrameLost(errorClass, lost); });
    if (ends) Publish(record.request, errorClass == VX_LOST_TIMEOUT ? error::timeout : error::transfer);
}

FrameThread::Outcome FrameThread::Deliver(const CImgMemPool::Completion &completion)
{
    const CImgMemPool::Slot &slot = *completion.slot;
    // Works on a copy: the trailer and the area replace facts in it, while the slot keeps what the
    // driver wrote. The trailer is read first, as ReadArea may take the area's number from its
    // filterCode.
    ImageInformation information = *slot.information;
    if (delivery.trailer) ReadTrailer(slot, information);
    if (control.Configuration().Alternates()) ReadArea(slot, information);
    {
        std::lock_guard lock(mutex);
        // The last two frames are kept for GetFramesPerSecond. Frames missed before this one also
        // count against the triggered frames still expected.
        previous = current;
        current = {information.frameNumber, FileTime(information.timestamp, information.timestampFrequency),
                   information.startUs, information.endUs};
        account.Add(completion.record.request, 1 + information.missedFrames);
    }
    // If this fails because the camera has just gone, the frame is still delivered.
    Attempt([this] { control.ApplyPendingTimeouts(); });
    if (information.missedFrames) OnFrameLost(VX_LOST_TRANSFER, information.missedFrames);
    if (information.status & framestatus::error) return {error::transfer, ClassOf(information.status)};
    if (control.TriggerCode()) RaiseEvent(CaptureEvent::Triggered);
    RaiseEvent(CaptureEvent::FrameArrived);
    return Convert(slot, information);
}

FrameThread::Outcome FrameThread::Convert(const CImgMemPool::Slot &slot, const ImageInformation &information)
{
    const oslib::CCounter time;
    auto target = images.NextFree();
    if (!target) return {error::allImagesInUse, VX_LOST_NO_IMAGE};
    Image &image = **target;
    // Checked before the application's callback and the repairer, which both get at the raw bytes
    // and could alter them.
    const bool damaged = IsDamaged(slot);
    if (delivery.callback.function && !delivery.exclusive) CallApplication(slot, information, image);
    if (repairer && !(information.conversionFlags & renderer::conversionflags::noHotPixels))
        repairer->Repair(slot.image + delivery.offset, ConversionOf(slot, information, image));
    ChangeOrUndo([&] { Fill(slot, information, image, delivery.conversion.colorMode); },
                 [&] { images.Skip(std::move(*target)); });
    image.frame.conversionUs = time.ElapsedUs();
    // A camera whose lines come out of order has measured others than those of the area.
    using namespace renderer::conversionflags;
    const uint32_t mistaken = delivery.conversion.order.group ? cameraBrightness | cameraColorStatistics : 0;
    if (!delivery.exclusive)
        events.OnPicture(image, information.conversionFlags & ~mistaken, StatisticsOf(information));

    // With id 0 Announce queues nothing, since the frame went to the library's own image.
    Outcome outcome{.image = delivery.toOwnImage ? 0 : image.id};
    outcome.ringComplete = images.Deliver(std::move(*target));
    if (delivery.toOwnImage && !delivery.exclusive) outcome.stolen = Steal(slot, information);
    // A failed steal sets the class but not the code, so Announce reports both the frame and the
    // error.
    if (const auto code = outcome.stolen.value_or(error::none))
        outcome.errorClass = code == error::allImagesInUse ? VX_LOST_NO_IMAGE : VX_LOST_NOT_CONVERTED;
    if (damaged) {
        outcome.code = error::checksum;
        outcome.errorClass = VX_LOST_CHECKSUM;
        // A damaged image is delivered all the same; the sign marks it, so image 7 goes into the
        // queue as -7.
        outcome.image = -outcome.image;
    }
    return outcome;
}

// After a failure the image keeps the facts of its last frame.
void FrameThread::Fill(const CImgMemPool::Slot &slot, const ImageInformation &information, Image &image,
                       uint32_t colorMode)
{
    renderer::ImageDescriptor conversion = ConversionOf(slot, information, image);
    conversion.colorMode = colorMode;
    conversion.place = PlaceIn(image, colorMode, conversion.place);
    // A frame of another size than planned is refused only where it names its own pixel type.
    const bool asPlanned = std::cmp_equal(information.width, conversion.area.Width()) &&
                           std::cmp_equal(information.lines, conversion.area.Height());
    Require(asPlanned || !delivery.namesPixelType, error::invalidBufferSize);
    engine.ConvertImage(conversion, information.conversionFlags);
    Describe(information, image.frame);
    image.frame.area = conversion.area;
    image.frame.place = conversion.place;
    image.frame.colorMode = colorMode;
    const auto isOdd = [](int number) { return number % 2 != 0; };
    const auto [redBelow, redRight] = formats::StartOf(conversion.pixelType);
    // Both are parities: each shift of the colour pattern by one pixel turns the answer round, and
    // two cancel. Mirroring shifts the pattern only at even widths: of 640 columns the last is
    // number 639, an odd one, while of 641 it is 640.
    image.frame.flipped = (conversion.flip != redBelow) != isOdd(conversion.place.y);
    image.frame.mirrored =
        ((conversion.mirror && !isOdd(conversion.area.Width())) != redRight) != isOdd(conversion.place.x);
    image.frame.lensPosition = events.LensPosition();
}

renderer::ImageDescriptor FrameThread::ConversionOf(const CImgMemPool::Slot &slot,
                                                    const ImageInformation &information,
                                                    const Image &target) const
{
    renderer::ImageDescriptor conversion = delivery.conversion;
    conversion.source = slot.image + delivery.offset;
    conversion.sourceBytes = delivery.imageBytes - delivery.offset;
    if (delivery.namesPixelType) {
        conversion.pixelType = static_cast<formats::PixelType>(information.pixelType);
        conversion.sourcePitch = information.bytesPerLine;
    }
    // For JPEG the length comes from interfaceWord; the minimum keeps a larger value from leading
    // past the end of the image bytes.
    if (conversion.pixelType == formats::PixelType::JPEG)
        conversion.sourceBytes = std::min<size_t>(conversion.sourceBytes, information.interfaceWord);
    conversion.target = target.pixels;
    conversion.targetBytes = target.bytes;
    conversion.targetWidth = target.width;
    conversion.targetHeight = target.height;
    conversion.targetBitsPerPixel = target.bitsPerPixel;
    conversion.targetPitch = target.pitch;
    conversion.parallel &= CLibrary::Instance().parallel;
    return conversion;
}

bool FrameThread::IsDamaged(const CImgMemPool::Slot &slot) const
{
    if (!delivery.trailer || !CLibrary::Instance().checkImageCrc) return false;
    const auto *trailer = reinterpret_cast<const ImageTrailer *>(slot.image + delivery.imageBytes);
    // The trailer stands right behind the image bytes, and its checksum is compared with one over
    // just these.
    return Crc32({slot.image, delivery.imageBytes}) != trailer->crc;
}

// The camera's trailer replaces the driver's facts about the frame.
void FrameThread::ReadTrailer(const CImgMemPool::Slot &slot, ImageInformation &information)
{
    ImageTrailer trailer;
    // Copied, because the trailer need not lie at an aligned address.
    std::memcpy(&trailer, slot.image + delivery.imageBytes, sizeof trailer);
    information.trailerTime = trailer.time;
    information.timestamp = trailer.time;
    information.timestampFrequency = 10'000'000;
    information.ioState = trailer.ioState;
    information.filterCode = trailer.filterCode;
    information.formatCode = trailer.formatCode;
    const uint32_t *sums = trailer.statistics;
    // Brings the words into the order that StatisticsOf takes over bit by bit: the trailer's word
    // 1 comes first, its word 0 fifth.
    for (int i = 0; const uint32_t word : {sums[1], sums[3], sums[4], sums[5], sums[0], sums[2]})
        information.statistics[i++] = word;
    information.conversionFlags = trailer.conversionFlags & delivery.trustedFlags;
    if (!delivery.sequencerTrailer) return;
    information.buffersUsed = trailer.buffersUsed;
    information.buffers = trailer.lastBuffer + 1U;
    // The trailer's count runs on from frame to frame, so Advance turns it into the loss since the
    // last one.
    information.missedFrames = missed.Advance(trailer.missedFrames);
    information.secondCounter = seconds.Advance(trailer.secondCounter);
}

// While areas take turns, a frame names its own by a number. Where the board adds lines, the frame begins
// with a header instead, and the picture is moved to where it lies in other frames. If what stands there
// can't be a header, the frame is taken as it came.
void FrameThread::ReadArea(const CImgMemPool::Slot &slot, ImageInformation &information) const
{
    uint32_t number = information.filterCode;
    if (delivery.linesBelow) {
        AreaHeader header;
        std::memcpy(&header, slot.image, sizeof header);
        const auto valueOf = [](const auto &word) -> uint32_t { return word[0] << 8 | word[1]; };
        const uint32_t bytes = valueOf(header.bytes);
        // Unsigned, so too small a line count wraps to a huge number and fails the test below.
        // With a height of 1000 and 8 lines below, a count of 1014 leaves 6, which names area 3.
        const uint32_t more = valueOf(header.lines) - delivery.conversion.area.Height() - delivery.linesBelow;
        const bool valid = more <= 6 && bytes <= delivery.linesBelow * delivery.conversion.sourcePitch;
        if (valid) std::memmove(slot.image, slot.image + bytes, delivery.imageBytes - bytes);
        information.formatCode = valid ? header.formatCode : 0;
        number = valid && more % 2 == 0 ? more / 2 : 0;
    }
    constexpr uint16_t codes[] = {0, 1, 2, 4}; // as applications know the areas
    information.filterCode = number < std::size(codes) ? codes[number] : 0;
}

// The frames that a frame reports as lost, though it is itself left out. The trailer's counter runs on, so
// there the next frame reports them.
uint32_t FrameThread::MissedBefore(const CImgMemPool::Slot &slot) const
{
    return delivery.sequencerTrailer ? 0 : slot.information->missedFrames;
}

void FrameThread::CallApplication(const CImgMemPool::Slot &slot, const ImageInformation &information,
                                  const Image &target) const
{
    const uint64_t bytes = uint64_t(information.lines) * information.bytesPerLine;
    // The claimed size is cut to the image bytes in the slot, so the application isn't told of
    // more than there are.
    VxRawFrame frame{slot.image, std::min<uint64_t>(bytes, delivery.imageBytes), target.pixels,
                     static_cast<uint32_t>(target.bytes)};
    uint32_t feedback = 0;
    const InsideCallback inside;
    const std::function<bool()> isClosing = [this] { return HasWaitBan(); };
    const CallbackOfCamera callback(isClosing);
    delivery.callback.function(delivery.callback.context, &frame, &feedback);
}

void FrameThread::Announce(const Outcome &outcome)
{
    // Queued before the event, so that an application that reacts to it finds the image.
    if (outcome.image) queue.Push(outcome.image);
    if (outcome.code == error::none) RaiseEvent(CaptureEvent::Frame);
    if (outcome.code != error::none || outcome.errorClass) {
        // While reportsErrors is off, the error is only counted, without events. WaitFor turns it
        // on when it ends, and Publish does so with the first result of a request.
        if (reportsErrors)
            OnFrameLost(outcome.errorClass, 0, true);
        else
            RecordCaptureError(outcome.errorClass, 0);
    }
    if (outcome.ringComplete) events.OnCapture(CaptureEvent::SequenceComplete, 0);
}

// An event comes when what it reports can be seen.
void FrameThread::OnFrameLost(uint32_t errorClass, uint32_t detail, bool here)
{
    RecordCaptureError(errorClass, detail);
    // A 0 in the queue stands for a lost frame. A damaged image is queued by Announce under its
    // negative id instead.
    if (errorClass != VX_LOST_CHECKSUM && !delivery.exclusive) queue.Push(0);
    if (here) RaiseEvent(CaptureEvent::CaptureError, errorClass);
    RaiseEvent(CaptureEvent::FrameError);
}

void FrameThread::RaiseEvent(CaptureEvent event, uint32_t detail)
{
    if (!delivery.exclusive) events.OnCapture(event, detail);
}

void FrameThread::Publish(uint32_t ofRequest, KEM_RETURN_CODE code)
{
    {
        std::lock_guard lock(mutex);
        // The first result of a request stands: if its first frame succeeds and the second is
        // lost, WaitFor still returns success.
        if (request != ofRequest) {
            request = ofRequest;
            result = code;
            reportsErrors = true; // nobody waits for the frames that follow
        }
    }
    published.notify_all();
}

void FrameThread::Account::Add(uint32_t request, uint32_t frames)
{
    if (request) arrived = request;
    // Stops at 0, as more frames can arrive than are expected: 2 less 3 makes 0.
    triggered = std::max(triggered - static_cast<int>(frames), 0);
}

void FrameThread::Arrive(uint32_t ofRequest, uint32_t frames)
{
    std::lock_guard lock(mutex);
    account.Add(ofRequest, frames);
    published.notify_all();
}

bool FrameThread::HasUndelivered()
{
    // Waiting is done here and Rest gets true, so that a callback on the frame thread may ask too.
    AwaitRest();
    const Rest rest(*this, true);
    FetchAll();
    return pool.HasCompleted();
}

// While the frame thread rests. What stayed in the driver would be delivered later, so a disturbance is
// waited out.
KEM_RETURN_CODE FrameThread::FetchAll()
{
    KEM_RETURN_CODE code = CodeOf([this] { pool.Fetch(); });
    // Up to 100 tries 10 ms apart, about a second, and just for this code; others return at once.
    for (int tries = 100; code == error::ioRequestFailed && tries; tries--) {
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
        code = CodeOf([this] { pool.Fetch(); });
    }
    return code;
}

void FrameThread::Discard()
{
    // Expected frames that haven't come are written off first, so the wait below is for those that
    // the pool holds.
    CutOffTriggered();
    {
        std::unique_lock lock(mutex);
        if (account.triggered && IsThisThread()) return; // they follow when the callback has returned
        published.wait_for(lock, std::chrono::seconds(10), [this] {
            return !account.triggered || waitBans > 0 || threadId == std::thread::id();
        });
    }
    const Rest rest(*this, true);
    KEM_RETURN_CODE code;
    // Fetching can bring further completions, so both steps are repeated until the pool has none.
    do {
        while (const auto completion = pool.Take()) Attempt([&] { Drop(*completion); });
        code = FetchAll();
    } while (pool.HasCompleted());
    // No stop has reached a camera that went. Without slots its driver can't finish another frame.
    if (code == error::noCamera) pool.TakeBack();
}

// Kept images and lost frames still count.
void FrameThread::Drop(const CImgMemPool::Completion &completion)
{
    const CompletionRecord &record = completion.record;
    cameraImages.OnRecord(record);
    if (completion.slot) {
        RecordCaptureError(VX_LOST_TRANSFER, MissedBefore(*completion.slot));
        pool.GiveBack(completion);
    } else if (ClassOf(record.status) != requestRefused) {
        RecordCaptureError(ClassOf(record.status), record.Lost());
    }
}

void FrameThread::BeginRequest()
{
    std::lock_guard lock(mutex);
    waitEnded = false;
    // 0 marks that the next frame has none before it: Deliver moves this into previous, where
    // GetFramesPerSecond looks for it.
    current.frameNumber = 0;
    missed = seconds = {};
}

KEM_RETURN_CODE FrameThread::WaitFor(uint32_t wanted, std::optional<std::chrono::milliseconds> limit)
{
    const struct Ending { // its destructor also runs when the application ends this thread
        std::atomic<bool> &reportsErrors;
        ~Ending() { reportsErrors = true; }
    } ending{reportsErrors};
    std::unique_lock lock(mutex);
    LongWait(published, lock, limit,
             [&] { return request == wanted || waitEnded || interrupted || waitBans > 0; });
    // The result of the wanted request comes before all else. EndWait counts as success; an
    // interruption, a ban or the limit gives a timeout.
    return request == wanted ? result : waitEnded ? error::none : error::timeout;
}

uint32_t FrameThread::AskToSteal(uint32_t colorMode)
{
    std::lock_guard lock(mutex);
    // A newer request replaces one not served yet. The number returned lets WaitForStolen tell the
    // end of its own request from another's.
    account.stealing = colorMode;
    return ++lastSteal;
}

// The application may ask for the next frame as soon as it sees this one, so its request is taken out first.
std::optional<KEM_RETURN_CODE> FrameThread::Steal(const CImgMemPool::Slot &slot,
                                                  const ImageInformation &information)
{
    std::unique_lock lock(mutex);
    const auto colorMode = std::exchange(account.stealing, std::nullopt);
    servedSteal = lastSteal;
    lock.unlock();
    if (!colorMode) return {};
    // A failure becomes a code here, so that the frame already delivered keeps its own outcome.
    return CodeOf([&] {
        auto target = images.FirstFree();
        Require(target.has_value(), error::allImagesInUse);
        Fill(slot, information, **target, *colorMode);
    });
}

void FrameThread::EndSteal(KEM_RETURN_CODE code)
{
    {
        std::lock_guard lock(mutex);
        endedSteal = servedSteal;
        stolen = code;
    }
    published.notify_all();
    if (code == error::none) Attempt([this] { events.OnCapture(CaptureEvent::Stolen, 0); });
}

KEM_RETURN_CODE FrameThread::WaitForStolen(uint32_t request, std::chrono::milliseconds limit)
{
    std::unique_lock lock(mutex);
    published.wait_for(lock, limit, [&] { return endedSteal == request || interrupted || waitBans > 0; });
    if (endedSteal == request) return stolen;
    // Withdrawn, so that no later frame is converted for a caller that no longer waits.
    account.stealing.reset();
    return error::timeout;
}

void FrameThread::ExpectTriggered(int more)
{
    using namespace std::chrono;
    const milliseconds timeout(control.Configuration().frameTimeout);
    std::lock_guard lock(mutex);
    // A negative number takes expectations back, down to 0.
    account.triggered = std::max(account.triggered + more, 0);
    // Three frames at a timeout of 500 ms are late after 1.5 s; at 200 ms they are late after 1 s,
    // the least allowed.
    if (more > 0) account.late = oslib::Clock::now() + std::max<milliseconds>(more * timeout, 1s);
}

// Boards that don't answer may have ignored a trigger. Its frame counts as cut off only until it is late.
void FrameThread::CutOffTriggered()
{
    // The lock ends with this statement. Held any longer, it could keep the frame thread from
    // coming to rest.
    if (const std::lock_guard lock(mutex); !account.triggered) return;
    const Rest rest(*this, true);
    FetchAll();
    std::lock_guard lock(mutex);
    const int come = static_cast<int>(pool.CompletedFrames());
    if (account.triggered <= come) return;
    // Of 5 expected with 2 in the pool, 2 remain expected and 3 are written off.
    account.triggered = come;
    account.cutOff = interrupted || oslib::Clock::now() < account.late;
}

bool FrameThread::TakeCutOff()
{
    std::lock_guard lock(mutex);
    return std::exchange(account.cutOff, false);
}

FrameThread::Account FrameThread::Exchange(const Account &next)
{
    std::lock_guard lock(mutex);
    return std::exchange(account, next);
}

void FrameThread::ForgetExpected()
{
    std::lock_guard lock(mutex);
    account.stealing.reset();
    account.triggered = 0;
    account.cutOff = false;
}

void FrameThread::EndWait()
{
    {
        std::lock_guard lock(mutex);
        waitEnded = true;
    }
    published.notify_all();
}

void FrameThread::Interrupt(bool on)
{
    {
        std::lock_guard lock(mutex);
        interrupted = on;
    }
    published.notify_all();
}

void FrameThread::AddWaitBan(int count)
{
    {
        std::lock_guard lock(mutex);
        // Bans are counted, so several callers can set and lift them independently; a negative
        // count lifts.
        waitBans += count;
    }
    published.notify_all();
}

bool FrameThread::HasWaitBan() const
{
    std::lock_guard lock(mutex);
    return waitBans > 0;
}

// After a pause, frames carry the number of the resuming request, which is higher than the start's.
bool FrameThread::HasFrameSince(uint32_t start) const
{
    std::lock_guard lock(mutex);
    // The signed difference holds across the wrap: from start 0xFFFFFFFE to 1 it is 3.
    return static_cast<int32_t>(account.arrived - start) >= 0;
}

double FrameThread::GetFramesPerSecond() const
{
    std::lock_guard lock(mutex);
    // The first frame of a request has none before it to compare with: there the time of its transfer counts.
    const bool measured = previous.frameNumber != 0;
    // Device times are in units of 100 ns, those of the transfer in µs, hence the two factors
    // below: 400000 units between frames give 25 a second.
    const uint64_t time =
        measured ? current.deviceTime - previous.deviceTime : current.endUs - current.startUs;
    return time ? (measured ? 1e7 : 1e6) / static_cast<double>(time) : 0;
}

VxCaptureErrors FrameThread::GetErrors() const
{
    std::lock_guard lock(mutex);
    return account.errors;
}

void FrameThread::ResetErrors()
{
    std::lock_guard lock(mutex);
    account.errors = {};
}

void FrameThread::RecordCaptureError(uint32_t errorClass, uint32_t detail)
{
    if (std::ranges::find(counted, errorClass) == std::end(counted)) return;
    std::lock_guard lock(mutex);
    // A timeout with detail 2 adds 1 to its class, 2 to the transfer losses and 3 to the total. A
    // transfer loss counts through its detail alone.
    const uint32_t itself = errorClass != VX_LOST_TRANSFER;
    account.errors.by_class[errorClass] += itself;
    account.errors.by_class[VX_LOST_TRANSFER] += detail;
    account.errors.total += itself + detail;
}

} // namespace CapEng
