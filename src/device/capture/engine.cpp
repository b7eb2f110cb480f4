#include "device/capture/engine.h"
#include "core/insidecall.h"
#include "core/settings.h"
#include "device/capture/geometry.h"
#include <algorithm>
#include <chrono>
#include <tuple>
#include <utility>

using namespace CapEng;
using devicedriver::CaptureConfiguration;

namespace {

// The flags of a trailer that can be believed. Raw samples always need the library's correction of hot
// pixels, and the sums of colour and brightness fit only a picture that the camera makes itself.
uint32_t TrustedFlags(formats::PixelType type, bool fromCamera)
{
    using namespace renderer::conversionflags;
    return ~((formats::LayoutOf(type).raw ? noHotPixels : 0) |
             (fromCamera ? 0 : cameraColorStatistics | cameraBrightness));
}

CCaptureEngine::Room ReadRoom(const CCaptureEngine::Room &standard)
{
    const auto setting = [](const char *key, uint32_t otherwise) {
        return std::max(settings::ReadDword(key).value_or(otherwise), 1U);
    };
    return {setting("MinNumImageMem", standard.images), setting("TargetMemUsage_MB", standard.targetMiB)};
}

} // namespace

void CCaptureEngine::InitCapture(const CaptureFacts &newFacts)
{
    ExitCapture();
    facts = newFacts;
    uint32_t columnOffset = 0;
    if (facts.IsNetwork() || facts.fullRateLink) { // such boards cut off what the sensor adds
        columnOffset = facts.frames.extraColumns;
        facts.frames.extraColumns = facts.frames.extraLines = 0;
    }
    control.Configure([&](CaptureConfiguration &next) {
        next.bufferParameter = facts.frames.bufferParameter;
        next.io.SetGlobalShutter(facts.globalShutter);
        next.trailerWords = facts.TrailerBytes() / 4;
        next.geometry.fullWidth = static_cast<uint32_t>(facts.width) + columnOffset;
        next.geometry.fullHeight = static_cast<uint32_t>(facts.height);
        next.geometry.fullPixels = next.geometry.fullWidth * next.geometry.fullHeight;
        next.geometry.columnOffset = columnOffset;
        next.geometry.color = facts.color == formats::ColorKind::Bayer;
    });
    if (!room) room = ReadRoom(GetStandardRoom());
    rules.factor = facts.frames.timeoutFactor;
    answersTriggers = facts.fullRateLink;
    ChangeOrUndo([this] { Connect(); }, [this] { ExitCapture(); });
}

void CCaptureEngine::Connect()
{
    control.Init(facts.IsNetwork());
    initialized = true;
    picture.pixelType = TransferType(picture.colorMode, picture.converter, facts);
    const Rect whole = RectOf(0, 0, facts.width, facts.height);
    if (picture.area == Rect())
        SetPicture({.area = whole, .sent = whole});
    else
        LayOut();
    cameraImages.Connect();
    transfer.Connect();
    frames.Start();
}

void CCaptureEngine::ExitCapture() noexcept
{
    frames.Stop();
    control.Exit();
    pool.Withdraw();
    initialized = false;
}

void CCaptureEngine::Interrupt() noexcept
{
    control.Interrupt();
    frames.Interrupt(true);
}

// ---- Requests

bool CCaptureEngine::IsWanted() const
{
    return asked.capture == RequestedCapture::Live ||
           (asked.capture == RequestedCapture::Single &&
            !(control.IsIdle() && frames.HasFrameSince(asked.request)));
}

void CCaptureEngine::Check(RequestedCapture next, uint32_t wait) const
{
    Require(wait <= longestWait);
    Require(!control.IsInterrupted(), error::noCamera);
    Require(initialized, error::unspecified);
    Require(wait == noWait || !frames.IsThisThread(), error::accessDenied); // it would wait for itself
    // A single picture ends a running capture that has brought a frame. Any capture ends what a picture left
    // over that couldn't be stopped. Nor is a caller refused that asks again after a change.
    const bool single = next == RequestedCapture::Single,
               again = asked.capture == RequestedCapture::Single && asked.restarted,
               leftOver = asked.capture == RequestedCapture::Nothing;
    Require(!control.IsRunning() || again || leftOver || (single && frames.HasFrameSince(asked.request)),
            error::captureRunning);
    Require(single || CanBeLive(GetChosenTrigger()), error::triggerActive);
    CheckImage();
}

void CCaptureEngine::FreezeVideo(uint32_t wait, const Step &before, const Step &after)
{
    Check(RequestedCapture::Single, wait);
    const auto code = StartNew({.capture = RequestedCapture::Single, .steps = {before, after}}, wait);
    if (code == error::timeout) {
        Attempt([this] { StopCapture(); });
        asked = {}; // the next capture ends what couldn't be stopped
    }
    Require(code == error::none, code);
}

void CCaptureEngine::CaptureVideo(uint32_t wait)
{
    Check(RequestedCapture::Live, wait);
    const auto code = StartNew({.capture = RequestedCapture::Live}, wait);
    Require(code != error::timeout, code);
}

// Ends what was asked for before, and begins this. After a wait it returns how the first frame has ended.
KEM_RETURN_CODE CCaptureEngine::StartNew(const Asked &next, uint32_t wait)
{
    frames.AwaitRest();
    DropRequest();
    UsePendingTrigger();
    if (next.capture == RequestedCapture::Live && !exclusive) images.Rewind();
    if (cameraImages.AreKept()) wait = noWait;
    asked = next;
    const devicedriver::IoRecord flashBefore = flash.GetRecord(); // a live capture fits it to its trigger
    ChangeOrUndo([&] { asked.request = StartFrames(wait); },
                 [&] {
                     Attempt([&] { control.SetIo(flashBefore); });
                     StopCapture();
                 });
    return wait == noWait ? error::none : Await(asked.request, wait);
}

// Returns the number of the request.
uint32_t CCaptureEngine::StartFrames(uint32_t wait)
{
    Require(!control.IsInterrupted(), error::noCamera);
    Require(initialized, error::unspecified);
    const TriggerBlocker meanwhile(*this);
    if (const Step &before = asked.steps.first) before();
    const bool single = asked.capture == RequestedCapture::Single;
    if (!single) flash.FitTrigger();
    if (control.Stop()) frames.Discard();
    if (!laidOut) LayOut(); // memory was short for a change, and for its undoing
    pool.Use();
    frames.BeginRequest();
    frames.reportsErrors = wait <= waitForever;
    UpdateTimeouts(wait);
    const uint32_t request = control.Start(single);
    ChangeOrUndo([this] { RepeatLostStart(); }, [this] { control.Stop(); });
    return request;
}

// A camera that stands still loses what starts its frame. So the photograph of a module is taken again, and a
// software trigger is repeated if it was cut off.
void CCaptureEngine::RepeatLostStart()
{
    if (const Step &after = asked.steps.second) after();
    if (frames.TakeCutOff()) TryTwice([this] { SendTrigger(); }); // fails where frames come by themselves
}

// The caller's wait is in steps of 10 ms. We measure it in steps of 100 ms, and wait one step longer.
KEM_RETURN_CODE CCaptureEngine::Await(uint32_t request, uint32_t wait)
{
    if (wait == waitForever) return frames.WaitFor(request, {});
    return frames.WaitFor(request, std::chrono::milliseconds(100) * ((uint64_t(wait) + 1) / 10 + 1));
}

void CCaptureEngine::Steal(uint32_t colorMode, bool wait)
{
    Require(!wait || !frames.IsThisThread(), error::accessDenied); // it would wait for itself
    const uint32_t request = frames.AskToSteal(colorMode);
    if (!wait) return;
    const auto code =
        frames.WaitForStolen(request, std::chrono::milliseconds(control.Configuration().frameTimeout));
    Require(code == error::none, code);
}

// If chip or driver refuse a trigger that has waited for this stop, the next capture reports it.
void CCaptureEngine::StopCapture()
{
    frames.AwaitRest();
    const KEM_RETURN_CODE code = CodeOf([this] { DropRequest(); });
    if (code == error::timeout) asked = {}; // the driver has taken the stop, and may still confirm it
    Require(code == error::none, code);
    Attempt([this] { UsePendingTrigger(); });
}

void CCaptureEngine::EndSinglePicture()
{
    if (asked.capture == RequestedCapture::Single) StopCapture();
}

// Nobody can steal a frame of the last capture any more, nor does it owe one for a trigger. If the driver
// doesn't stop, the frames go on, and so does the request.
void CCaptureEngine::DropRequest()
{
    const TriggerBlocker meanwhile(*this);
    const Asked last = std::exchange(asked, {});
    frames.ForgetExpected();
    ChangeOrUndo([this] { StopFrames(); },
                 [&] {
                     if (control.IsRunning()) asked = last;
                 });
}

void CCaptureEngine::UsePendingTrigger()
{
    if (pendingTrigger && !control.IsInterrupted()) SwitchTrigger(*pendingTrigger);
}

void CCaptureEngine::StopFrames()
{
    Require(initialized || control.IsInterrupted(), error::unspecified);
    control.Stop();
    frames.Discard();
    events.AwaitDisplay();
}

// ---- Blocked captures

void CCaptureEngine::BlockCapture()
{
    blockers++;
    BlockTriggers(1);
    ChangeOrUndo(
        [this] {
            if (!control.IsRunning()) return;
            frames.AwaitRest();
            StopFrames();
        },
        [this] { UnblockCapture(); });
}

void CCaptureEngine::UnblockCapture() noexcept
{
    const CannotBeCancelled whole;
    blockers--;
    RestartOrRemind();
    BlockTriggers(-1);
}

// What can't go on now, as memory is short or the camera isn't ready, is tried again. A camera that went is
// set up first when it is back.
void CCaptureEngine::RestartOrRemind() noexcept
{
    if (!Attempt([this] { RestartIfWanted(false); }) && !control.IsInterrupted()) control.RemindLater();
}

void CCaptureEngine::OnReminder()
{
    const auto task = [this] {
        // A start that has failed may have begun late.
        if (asked.capture == RequestedCapture::Nothing) Attempt([this] { control.Stop(); });
        RestartOrRemind();
    };
    ChangeOrUndo([&] { events.Post(task); }, [this] { control.RemindLater(); });
}

void CCaptureEngine::RestartIfWanted(bool blockedByCaller)
{
    if (blockers > blockedByCaller || !control.IsIdle() || !IsWanted()) return;
    if (asked.capture == RequestedCapture::Single && (frames.HasUndelivered() || !IsWanted()))
        return; // it has come while frames were suspended
    StartFrames(noWait);
    asked.restarted = true;
}

void CCaptureEngine::SuspendCapture()
{
    const TriggerBlocker meanwhile(*this);
    if (IsTriggerModeSet()) frames.AwaitRest();
    control.Suspend();
    ChangeOrUndo([this] { frames.CutOffTriggered(); }, [this] { ResumeCapture(); });
}

void CCaptureEngine::ResumeCapture() noexcept
{
    const CannotBeCancelled whole;
    const TriggerBlocker meanwhile(*this);
    const auto resume = [this] {
        if (control.Resume()) ChangeOrUndo([this] { RepeatLostStart(); }, [this] { control.Stop(); });
    };
    if (!Attempt(resume) && !control.IsInterrupted()) control.RemindLater();
}

void CCaptureEngine::CheckImage() const
{
    const auto image = images.Find(0);
    Require(image.has_value(), error::noActiveImage);
    const uint32_t colorMode = TargetColorMode();
    const Place place = PlaceIn(*image, colorMode, picture.place);
    const int width = place.x + picture.area.Width(), height = place.y + picture.area.Height();
    Require(width <= image->width && height <= image->height &&
                image->pitch >= size_t(width) * formats::LayoutOf(colorMode).Bytes(),
            error::invalidBufferSize);
}

void CCaptureEngine::RestartLive()
{
    restarting = false;
    if (IsLiveRequested()) CaptureBlocker{*this};
}

void CCaptureEngine::RunExclusively(const std::function<void()> &operation)
{
    const Trigger inForce = trigger;
    const FrameThread::Account account = frames.Exchange({});
    const auto own =
        std::tuple(std::exchange(asked, {}), std::exchange(pendingTrigger, {}), std::exchange(blockers, 0));
    const auto end = [&] {
        const CannotBeCancelled whole;
        Attempt([this] { StopFrames(); });
        PutInForce(inForce);
        std::tie(asked, pendingTrigger, blockers) = own;
        frames.Exchange(account);
        exclusive = false;
        Attempt([this] { LayOut(); });
    };
    exclusive = true;
    ChangeOrUndo(
        [&] {
            LayOut();
            operation();
        },
        end);
    end();
}

void CCaptureEngine::ThrowIfInterrupted() const
{
    Require(!control.IsInterrupted(), error::noCamera);
    Require(!frames.HasWaitBan(), error::aborted);
}

void CCaptureEngine::OnStatus(devicedriver::entry::Name name)
{
    using namespace devicedriver;
    static constexpr struct {
        entry::Name name;
        CaptureEvent event;
    } notifications[] = {{entry::statusChanged, CaptureEvent::StatusChanged},
                         {entry::notice, CaptureEvent::Notice},
                         {entry::pictureChanged, CaptureEvent::PictureChanged},
                         {entry::message17, CaptureEvent::Driver17},
                         {entry::message18, CaptureEvent::Driver18}};
    for (const auto &row : notifications)
        if (name == row.name) events.OnCapture(row.event, 0);

    // The restart needs the handle's lock, for which this thread must not wait.
    if (name != entry::restartLive || restarting.exchange(true)) return;
    frames.EndWait(); // a call that waits for the first live frame holds the lock
    ChangeOrUndo([this] { events.Post([this] { RestartLive(); }); }, [this] { restarting = false; });
}

// ---- The picture

void CCaptureEngine::SetPicture(const formats::PictureGeometry &next)
{
    const devicedriver::ImageGeometry before = control.Configuration().geometry;
    control.Configure([&](CaptureConfiguration &configuration) {
        auto &geometry = configuration.geometry;
        geometry.left = static_cast<uint32_t>(next.sent.left);
        geometry.top = static_cast<uint32_t>(next.sent.top);
        geometry.right = static_cast<uint32_t>(next.sent.right) + geometry.columnOffset;
        geometry.bottom = static_cast<uint32_t>(next.sent.bottom) + next.padding.linesBelow;
        geometry.partial = next.sent.left || next.sent.top || geometry.right + 1 != geometry.fullWidth ||
                           geometry.bottom + 1 != geometry.fullHeight;
        geometry.binningY = WithCode(BinningWord(next.boardBinning.FactorY()));
        geometry.binningX = WithCode(BinningWord(next.boardBinning.FactorX()));
        geometry.subsamplingY = WithCode(SubsamplingWord(next.boardSubsampling.FactorY()));
        geometry.subsamplingX = WithCode(SubsamplingWord(next.boardSubsampling.FactorX()));
        geometry.allBinningY = BinningWord(next.binning.FactorY());
        geometry.allBinningX = BinningWord(next.binning.FactorX());
        geometry.sensorBinningY = BinningWord(next.sensorBinning.FactorY());
        geometry.sensorSubsamplingX = BinningWord(next.sensorSubsampling.FactorX());
        geometry.mirror = next.mirror & VX_MIRROR_LEFT_RIGHT ? next.mirror : 0;
    });
    Picture changed = picture;
    static_cast<formats::PictureGeometry &>(changed) = next;
    ChangeOrUndo([&] { Change(picture, changed); },
                 [&] { control.Configure([&](CaptureConfiguration &last) { last.geometry = before; }); });
}

void CCaptureEngine::SetMirror(uint32_t effects)
{
    const FrameThread::Rest rest(frames);
    frames.delivery.conversion.flip = effects & VX_MIRROR_UP_DOWN;
    frames.delivery.conversion.mirror = effects & VX_MIRROR_LEFT_RIGHT;
}

void CCaptureEngine::SetColorMode(uint32_t colorMode, uint32_t converter)
{
    Picture next = picture;
    next.colorMode = colorMode;
    next.converter = converter;
    if (initialized) next.pixelType = TransferType(colorMode, converter, facts);
    Change(picture, next);
}

void CCaptureEngine::SetScreen(std::optional<uint32_t> colorMode)
{
    if (colorMode == picture.screen) return;
    Require(initialized || !colorMode, error::driverNotLoaded);
    Picture next = picture;
    next.screen = colorMode;
    Change(picture, next);
}

// The colour mode in which pictures are made. For the display we can choose it only if the camera sends raw
// samples: otherwise the display takes what the camera's own format can become.
uint32_t CCaptureEngine::TargetColorMode() const
{
    using formats::PixelLayout;
    if (exclusive || !picture.screen) return picture.colorMode;
    const PixelLayout &sent = formats::LayoutOf(picture.pixelType);
    if (sent.raw || picture.screen == picture.colorMode) return *picture.screen;
    const bool decoded = sent.family == PixelLayout::YCbCr || sent.family == PixelLayout::Jpeg;
    return decoded ? uint32_t{VX_CM_BGRA8_PACKED} : picture.colorMode;
}

void CCaptureEngine::FitOwnImage()
{
    if (!exclusive && !picture.screen) return images.RemoveOwn();
    images.SetOwn(picture.area.Width(), picture.area.Height(),
                  8 * formats::LayoutOf(TargetColorMode()).Bytes());
}

template <class Setting> void CCaptureEngine::Change(Setting &setting, const Setting &next)
{
    const Setting before = std::exchange(setting, next);
    if (!initialized) return;
    ChangeOrUndo([&] { LayOut(); },
                 [&] {
                     setting = before;
                     LayOut();
                 });
}

CImgMemPool::Plan CCaptureEngine::PlanMemory() const
{
    const uint32_t moreColumns = facts.frames.extraColumns + picture.padding.before + picture.padding.after;
    const uint32_t moreLines = facts.frames.extraLines + picture.padding.linesBelow;
    // Where three samples of 16 bits are asked for, cameras behind the SDK may send a fourth, too. All
    // other substitutes take no more room than the plain type.
    const bool filled = facts.IsBehindSdk() && formats::Find(picture.pixelType)->bitsPerPixel == 48;
    const formats::PixelType type = filled ? formats::PixelType::RGBa12 : picture.pixelType;
    const auto layout = [&](int width, int height) {
        return CImgMemPool::Layout{type, static_cast<uint32_t>(width) + moreColumns,
                                   static_cast<uint32_t>(height) + moreLines, facts.AddedBytes()};
    };
    const Room space = GetRoom();
    return {layout(picture.area.Width(), picture.area.Height()), layout(facts.width, facts.height),
            space.images, space.targetMiB};
}

void CCaptureEngine::DescribeFrames(FrameThread::Delivery &delivery) const
{
    delivery.offset = facts.frames.extraLines * pool.Pitch() +
                      picture.padding.before * formats::Find(picture.pixelType)->groupBytes;
    delivery.imageBytes = pool.ImageBytes() - facts.AddedBytes();
    delivery.linesBelow = picture.padding.linesBelow;
    delivery.toOwnImage = exclusive || picture.screen;
    delivery.exclusive = exclusive;
    delivery.namesPixelType = facts.IsBehindSdk();
    delivery.trailer = facts.HasTrailer();
    delivery.sequencerTrailer = delivery.trailer && facts.sequencerTrailer;
    delivery.trustedFlags =
        TrustedFlags(picture.pixelType, facts.sequencerTrailer && picture.converter == VX_CONVERTER_HARDWARE);
    auto &conversion = delivery.conversion;
    conversion.sourcePitch = pool.Pitch();
    conversion.pixelType = picture.pixelType;
    conversion.sensorColor = facts.color;
    conversion.area = picture.area;
    conversion.place = picture.place;
    conversion.order = picture.order;
    conversion.colorMode = TargetColorMode();
    conversion.firstByteMissing = facts.frames.firstByteMissing;
    conversion.processedOutside = facts.frames.processedOutside;
    const bool byCamera = picture.converter == VX_CONVERTER_HARDWARE;
    conversion.isCorrected = byCamera && facts.abilities & devicedriver::ability::colorMatrix;
    conversion.parallel = !byCamera; // a picture that is only copied is done before helpers have woken up
}

// Cuts the memory for raw frames to the picture and tells driver and frame thread.
void CCaptureEngine::LayOut()
{
    const CImgMemPool::Plan plan = PlanMemory();
    const FrameThread::Rest rest(frames);
    const bool hasSlots = pool.Has(plan);
    Require(hasSlots || !control.IsRunning(), error::captureRunning);
    laidOut = false;
    if (!hasSlots) {
        cameraImages.Clear(); // images in the camera were taken for the old slots
        pool.LayOut(plan);
    }
    FitOwnImage();
    DescribeFrames(frames.delivery);
    control.Configure([&](CaptureConfiguration &next) {
        auto &geometry = next.geometry;
        geometry.pixelType = static_cast<uint32_t>(picture.pixelType);
        geometry.pixelTypeBit = formats::Find(picture.pixelType)->Mask();
        geometry.width = plan.slot.width;
        geometry.height = plan.slot.height;
        geometry.imageBytes = static_cast<uint32_t>(pool.ImageBytes());
        geometry.pitch = static_cast<uint32_t>(pool.Pitch());
    });
    laidOut = true;
    if (!facts.IsNetwork()) return;
    auto record = control.Configuration().geometry;
    record.marker = record.sentAlone;
    Attempt([&] { driver.Control(devicedriver::Request::StreamGeometry, record); }); // drivers may refuse it
}

// ---- Settings

CCaptureEngine::Settings CCaptureEngine::GetSettings() const
{
    return {.triggerMode = GetChosenTrigger().mode,
            .triggerDelay = GetTriggerDelay(),
            .framesPerTrigger = GetChosenTrigger().frames,
            .userTimeout = rules.user,
            .backlogLimit = frames.backlogLimit,
            .room = GetRoom()};
}

void CCaptureEngine::Apply(const Settings &next)
{
    const Settings before = GetSettings();
    ChangeOrUndo([&] { Write(next); }, [&] { Write(before); });
}

// What needs the driver comes last, so that old settings can be restored even without the camera.
void CCaptureEngine::Write(const Settings &next)
{
    frames.backlogLimit = next.backlogLimit;
    rules.user = next.userTimeout;
    WriteTrigger(next);
    if (next.room != GetRoom()) SetRoom(next.room);
    UpdateTimeouts(noWait);
}

void CCaptureEngine::SetSensorFlags(uint32_t mask, bool on)
{
    control.Configure([=](CaptureConfiguration &next) {
        next.sensorFlags = on ? next.sensorFlags | mask : next.sensorFlags & ~mask;
    });
}

CCaptureEngine::Room CCaptureEngine::GetStandardRoom() const
{
    return facts.Interface() == devicedriver::interface::usb2 ? Room{8, 16} : Room{10, 32};
}

void CCaptureEngine::SetRoom(const Room &wanted)
{
    Require(!control.IsRunning(), error::captureRunning);
    Change(room,
           std::optional(Room{std::clamp(wanted.images, GetStandardRoom().images, 256U), wanted.targetMiB}));
}

void CCaptureEngine::BetweenFrames(const std::function<void()> &change)
{
    frames.AwaitRest();
    const FrameThread::Rest rest(frames, true);
    change();
}

void CCaptureEngine::RegisterImageCallback(const ImageCallback &callback)
{
    Require(callback.function != nullptr);
    const FrameThread::Rest rest(frames);
    Require(!frames.delivery.callback.function, error::accessDenied);
    frames.delivery.callback = callback;
}

void CCaptureEngine::UnregisterImageCallback()
{
    BetweenFrames([this] { // a callback may end itself
        Require(frames.delivery.callback.function != nullptr, error::noCamera);
        frames.delivery.callback = {};
    });
}
