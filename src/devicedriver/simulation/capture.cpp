/*
 * Produces the frames of a simulated camera at the pace of its sensor. After Begin has prepared a
 * picture, Run loops: WaitForFrame waits for a trigger or the end of the exposure, then Send draws
 * into a slot of the queue, or Keep puts the image into the camera's memory. Both use Take, which
 * draws, measures and describes a frame. Trigger comes in from outside and meets the loop through
 * the counter of triggers, the busy flag and the wake event.
 */
#include "devicedriver/simulation/capture.h"
#include "core/crc32.h"
#include "devicedriver/simulation/camera.h"
#include <algorithm>
#include <cstring>

using namespace devicedriver;
using namespace std::chrono;

namespace simulation {
namespace {

constexpr uint64_t ticksPerSecond = 10'000'000; // of the device clock, which starts with the process
const oslib::Clock::time_point clockStart = oslib::Clock::now();
constexpr milliseconds betweenLooks = 100ms; // for what wakes nobody: the camera goes, a message is due

uint64_t Ticks(oslib::Clock::time_point time)
{
    // A tick is 100 ns, so one second gives 10,000,000.
    return static_cast<uint64_t>(duration_cast<nanoseconds>(time - clockStart).count()) / 100;
}

} // namespace

// ---- Requests

Status Capture::Apply(const CaptureConfiguration &next, Request request)
{
    if (request == Request::Configure && (next.geometry.marker != ImageGeometry::changed || !FormatOf(next)))
        return status::invalidParameter;
    triggerDelay = next.triggerDelay;
    // At least 1, because WaitForFrame counts this number down right after a trigger and would
    // wrap around from 0.
    framesPerTrigger = std::max(next.framesPerTrigger, 1u);
    return status::success;
}

Status Capture::Begin(bool resumed)
{
    // The picture is only made again for a new geometry. The raised number tells Take that what
    // the slots hold is outdated. If no picture can be made, the old configuration stays.
    if (!picture || wanted.geometry != configuration.geometry) {
        const auto format = FormatOf(wanted);
        picture = format ? MakePicture(camera, *format) : nullptr;
        if (!picture) return status::unsuccessful;
        pictures++;
    }
    configuration = wanted;
    if (!resumed) frames = 0;
    framesOfTrigger = triggers = 0; // a sensor that stops forgets its trigger
    busy = false;
    // WaitForFrame starts a frame where the last one ended, so without this the first would begin
    // in the past.
    end = oslib::Clock::now();
    memory.BreakOff();
    camera.stream.Begin();
    return status::success;
}

void Capture::End() noexcept { camera.stream.End(); }

uint32_t Capture::Bandwidth()
{
    std::lock_guard lock(control);
    const double frameTime = camera.GetReadout().frameTime;
    if (!IsLive() || frameTime <= 0) return 0;
    // In MiB per second: 4 MiB every 50 ms give 80.
    return static_cast<uint32_t>(configuration.geometry.imageBytes / frameTime / (1 << 20));
}

// A sensor ignores a trigger while it exposes a frame or sends it.
bool Capture::Trigger()
{
    std::lock_guard lock(control); // a capture that is just starting takes the trigger, too
    if (!ExpectsFrames() || !configuration.TriggerCode()) return false;
    // At most one trigger waits, and none is taken while frames of an earlier one are still due.
    if (busy || triggers) return false;
    triggers++;
    wake.Set();
    return true;
}

// ---- Frames

Capture::Ending Capture::Run()
{
    const CameraSettings &settings = camera.settings;
    for (;;) {
        const Event event = WaitForFrame();
        if (event == Event::Stopped) return Ending::Unreported;
        // Counting starts anew, so the camera goes again after as many frames once it is back. The
        // check below then notices at once that it is unplugged.
        if (settings.unplug && sent == settings.unplug) {
            sent = 0;
            camera.Unplug();
        }
        if (event == Event::Unplugged || !camera.IsPlugged()) {
            queue.completed->Set(); // a thread that waits for a frame learns that the camera went
            return Ending::Unreported;
        }
        // A time-out goes to Send even if images are kept in memory, since there is no image to
        // keep. Only a single request ends the loop when it is complete.
        const bool ended = event == Event::Frame && memory.IsOn() ? Keep() : Send(event);
        if (ended && asked.single) return Ending::Complete;
    }
}

Capture::Event Capture::WaitForFrame()
{
    // Starting at the planned end, not at the present time, keeps small delays from adding up.
    begin = end;
    const bool triggered = configuration.TriggerCode() != 0;
    if (triggered && !framesOfTrigger) {
        if (const Event event = Wait(Time::max()); event != Event::Frame) return event;
        // Set before the trigger is taken off the counter. In the other order Trigger could find
        // neither and accept a second one in between.
        busy = true;
        triggers--;
        camera.triggers++;
        framesOfTrigger = framesPerTrigger;
        begin = end = oslib::Clock::now() + microseconds(triggerDelay);
    }
    if (triggered) framesOfTrigger--;
    oslib::Clock::duration frameTime{};
    if (!camera.settings.freePace) {
        const Readout chip = camera.GetReadout();
        const duration<double> time(
            (triggered && chip.triggeredTime > 0 ? chip.triggeredTime : chip.frameTime) * chip.frames);
        // A chip that isn't awake gets a frame time of an hour, so in practice the wait ends by
        // stopping, unplugging or a time-out.
        frameTime = chip.awake ? duration_cast<oslib::Clock::duration>(time) : hours(1);
    }
    end += frameTime;
    const Event event = Wait(end);
    // Small delays are caught up, larger ones forgotten: with frames of 10 ms, being 4 ms late
    // keeps the schedule, while 25 ms late starts it again from now. Otherwise a burst of overdue
    // frames would follow.
    if (const Time now = oslib::Clock::now(); now - end > frameTime) end = now; // the drawing takes too long
    return event;
}

// Waits until a time, or for a trigger if that is Time::max().
Capture::Event Capture::Wait(Time until)
{
    const Time start = oslib::Clock::now();
    const uint32_t trigger = configuration.TriggerCode();
    const bool forTrigger = until == Time::max();
    const bool external = trigger && trigger != configuration.softwareTrigger;
    for (;;) {
        if (stopping) return Event::Stopped;
        if (!camera.IsPlugged()) return Event::Unplugged;
        // Reached at least about every 100 ms, as the sleep below is no longer than betweenLooks.
        camera.stream.Beat();
        const Time now = oslib::Clock::now();
        if (forTrigger ? triggers > 0 : now >= until) return Event::Frame;
        // The time-out is for an external trigger; without one it is for the frame.
        const auto timeout = forTrigger == external ? Timeout() : std::nullopt;
        const Time limit = start + timeout.value_or(hours(1));
        if (timeout && now >= limit) return Event::Timeout;
        // Sleeps until whichever comes first. The extra microsecond makes up for the cast, which
        // rounds down and could wake the thread just too early, over and over.
        const Time next = std::min({until, limit, now + betweenLooks});
        wake.WaitFor(duration_cast<microseconds>(next - now) + microseconds(1));
    }
}

bool Capture::Send(Event event)
{
    // A sensor doesn't wait: without a free slot its frame is lost.
    FrameQueue::Slot *slot = queue.Take(camera.settings.freePace || asked.single || event == Event::Timeout);
    // Still set while more frames of the trigger are to come; after the last one the next trigger
    // is accepted, even during the drawing.
    busy = framesOfTrigger > 0 || asked.single; // which takes no second trigger while its frame is drawn
    // A lost frame still counts and ends, so the frame numbers show a gap and the sequencer is
    // told of it as of any other.
    if (!slot) {
        if (stopping) return false;
        frames++;
        camera.EndFrame();
        queue.Lose(asked.number);
        return false;
    }
    // A time-out is no frame: it raises no counter and ends none. If delivering fails, the slot
    // goes back to the queue, which would otherwise have one less.
    if (event == Event::Timeout)
        Finish(*slot, framestatus::timedOut);
    else
        ChangeOrUndo([&] { Deliver(*slot); }, [&] { queue.Return(*slot); });
    return true;
}

bool Capture::Keep()
{
    sent++;
    frames++;
    first = false;
    busy = framesOfTrigger > 0;
    // True after the last frame of a trigger, and for any frame of a capture without triggers,
    // where the count stays 0.
    const bool completes = framesOfTrigger == 0;
    const ImageNotice notice =
        memory.Keep(configuration.geometry.imageBytes, completes, [this](auto &slot) { Take(slot); });
    camera.EndFrame();
    const uint32_t last = completes && asked.single ? framestatus::requestComplete : 0;
    queue.Notify({framestatus::transferFailure | last, asked.number, notice});
    return completes;
}

void Capture::Deliver(FrameQueue::Slot &slot)
{
    sent++;
    frames++;
    const uint32_t above = camera.settings.loseAbove;
    // Frames are lost at any clock if no limit is set, otherwise only above it. With lose at 10,
    // every tenth frame sent is lost.
    const uint32_t lose = !above || camera.clockMHz > above ? camera.settings.lose : 0;
    const bool fits = slot.image.size() >= configuration.geometry.imageBytes;
    const bool lost = !fits || (lose && sent % lose == 0), toGroup = fits && camera.stream.on;
    // A slot that is too small must not be drawn into. A frame that is lost on purpose is still
    // drawn if a group receives it, as the group gets it marked as damaged.
    if (!lost || toGroup) Take(slot);
    if (toGroup) SendToGroup(slot, lost);
    // Comes after Take, which still reads the settings of this frame from the camera.
    camera.EndFrame();
    Finish(slot, lost ? framestatus::oneLost : 0);
}

void Capture::Take(FrameQueue::Slot &slot)
{
    // A still picture that this slot already holds is not drawn again. Drawing gets the frame's
    // index from 0, because the callers have already counted the frame.
    const bool draw = !picture->IsStill() || slot.content != pictures;
    if (draw) picture->Draw(slot.image.data(), frames - 1);
    slot.content = pictures;
    if (configuration.trailerWords) AddTrailer(slot.image.first(configuration.geometry.imageBytes), draw);
    Describe(*slot.information);
    // Follows Describe, which clears the information, and precedes AddHeader, which moves the
    // picture.
    Measure(camera, *FormatOf(configuration), slot.image.data(), *slot.information);
    if (configuration.Alternates() && KindOfBoard(camera.settings.boardType).padsAlternating) AddHeader(slot);
}

uint8_t Capture::AreaInTurn()
{
    return configuration.Alternates() ? static_cast<uint8_t>(camera.GetReadout().area) : 0;
}

// It takes a line, and the picture moves down.
void Capture::AddHeader(FrameQueue::Slot &slot)
{
    const ImageGeometry &geometry = configuration.geometry;
    uint8_t *const image = slot.image.data();
    // The regions overlap, hence memmove. The last line drops out, so that the image keeps its
    // size.
    std::memmove(image + geometry.pitch, image, size_t{geometry.pitch} * (geometry.height - 1));
    // The slot no longer holds the picture as drawn. Numbers of pictures start at 1, so 0 makes
    // Take draw it again.
    slot.content = 0;
    // The high byte comes first: 1280 becomes 05, 00.
    const auto word = [](uint32_t value) { return std::array{uint8_t(value >> 8), uint8_t(value)}; };
    // The area is coded into the number of lines: 1024 lines give 1024 for area 0 and 1026 for
    // area 1.
    const AreaHeader header{.bytes = word(geometry.pitch), .lines = word(geometry.height + 2 * AreaInTurn())};
    std::memcpy(image, &header, sizeof header);
}

void Capture::SendToGroup(const FrameQueue::Slot &slot, bool damaged)
{
    const ImageGeometry &geometry = configuration.geometry;
    // Relies on the information that Take has filled in. The pixels are sent without the trailer,
    // as pitch times height leaves it out.
    FrameInformation frame = slot.information->SecondHalf();
    frame.width = geometry.width;
    frame.pixelTypeBit = geometry.pixelTypeBit;
    frame.counter = slot.information->timestamp;
    camera.stream.Send(slot.image.first(size_t{geometry.pitch} * geometry.height), frame, end - begin,
                       damaged);
}

// The trailer ends the image bytes. Its checksum is only worked out again when the picture has changed.
void Capture::AddTrailer(std::span<uint8_t> image, bool changed)
{
    // The size is in words of 4 bytes: with 4 words, an image of 1000 bytes has 984 of pixels.
    const auto pixels = image.first(image.size() - 4 * configuration.trailerWords);
    const auto place = image.subspan(pixels.size());
    ImageTrailer trailer{};
    // Fetches the checksum that the slot kept from its last use, which still holds if the picture
    // wasn't drawn again.
    std::memcpy(&trailer, place.data(), std::min(place.size(), sizeof trailer.crc));
    if (changed) trailer.crc = Crc32(pixels);
    trailer.time = Ticks(end);
    trailer.ioState = camera.IoState();
    trailer.filterCode = AreaInTurn();
    std::memcpy(place.data(), &trailer, std::min(place.size(), sizeof trailer));
}

void Capture::Describe(ImageInformation &information)
{
    const ImageGeometry &geometry = configuration.geometry;
    // The system's clock may have been set since the last frame. A time that is only a little earlier means
    // that this thread was interrupted between the two clocks: it would mix up the order of frames.
    const uint64_t now = oslib::FileTime(system_clock::now()), atZero = now - Ticks(oslib::Clock::now());
    // A later zero is always adopted, an earlier one only if it differs by more than 0.1 s. So 3
    // ms less is taken for an interruption, half a second less for a changed clock.
    if (atZero > systemTimeAtZero || systemTimeAtZero - atZero > ticksPerSecond / 10)
        systemTimeAtZero = atZero;
    information = {};
    information.size = sizeof information;
    information.startUs = Ticks(begin) / 10;
    information.endUs = Ticks(end) / 10;
    information.systemTimeAtZero = systemTimeAtZero;
    information.timestamp = Ticks(end);
    information.timestampFrequency = ticksPerSecond;
    information.frameNumber = frames;
    information.ioState = camera.IoState();
    information.request = asked.number;
    information.lines = geometry.height;
    information.bytesPerLine = geometry.pitch;
    information.pixelType = geometry.pixelType;
    information.interfaceWord = static_cast<uint32_t>(picture->CompressedBytes());
    information.filterCode = AreaInTurn();
    // Of 16 buffers 8 are reported as used when the pixel clock is above this limit, otherwise 1.
    if (const uint32_t above = camera.settings.fillAbove) {
        constexpr uint32_t buffers = 16;
        information.buffers = buffers;
        information.buffersUsed = camera.clockMHz > above ? buffers / 2 : 1;
    }
}

} // namespace simulation
