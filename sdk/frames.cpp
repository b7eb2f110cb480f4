// What a camera's features make of its frames, and of their times.
#include "camera.h"
#include <algorithm>
#include <cmath>

namespace standin {
namespace {

// The unpacked samples that a format is made of.
const PixelFormat *SamplesFor(const PixelFormat &sent, bool color)
{
    // A mosaic keeps its own order. Other formats are drawn as RGGB by a colour sensor and as Y by
    // a monochrome one, with the same number of bits.
    const std::string_view order = sent.IsMosaic() ? sent.order : color ? "RGGB" : "Y";
    return std::ranges::find_if(pixelFormats, [&](const PixelFormat &format) {
        return format.order == order && format.bits == sent.bits && format.packing == Packing::None;
    });
}

// As a due time it is later than any clock, and std::max in NextFrameAt leaves it so.
constexpr double never = INFINITY;

} // namespace

Shot Camera::MakeShot()
{
    // Replaces a missing feature and clamps to at most 32768, so an offset times a decimation is
    // at most 2^30 and fits an int.
    const auto whole = [this](const char *name, int min, int missing) {
        return int(std::clamp<Number>(NumberOf(name, missing), min, 0x8000));
    };
    const PixelFormat *sent = FindFormat(Get("PixelFormat").text, &PixelFormat::name);
    const int depth = sent ? sent->bits : 8;
    const int width = whole("Width", 1, model.type.width), height = whole("Height", 1, model.type.height);
    const int acrossBy = whole("DecimationHorizontal", 1, 1), downBy = whole("DecimationVertical", 1, 1);
    Shot shot{};
    // Offsets are scaled by the decimation: OffsetX 100 at decimation 2 begins at 200. A row of
    // 640 samples takes 640 bytes at 8 bits and 1280 above.
    shot.format = {width,
                   height,
                   whole("OffsetX", 0, 0) * acrossBy,
                   whole("OffsetY", 0, 0) * downBy,
                   size_t(width) * (depth > 8 ? 2 : 1),
                   depth,
                   acrossBy,
                   downBy};
    shot.sent = sent;
    shot.drawn = sent ? SamplesFor(*sent, sensor.IsColor()) : nullptr;

    // Cameras call the gain of a channel "AnalogRed", "DigitalRed" or the like.
    const auto gain = [this](const std::string &channel) {
        // Gains of one channel multiply: AnalogRed 2 and DigitalRed 1.5 give 3. Without a matching
        // entry the factor stays 1.
        double factor = 1;
        if (const Feature *selector = Find("GainSelector"); selector && Find("Gain"))
            for (const std::string &entry : selector->entries)
                if (entry.ends_with(channel)) factor *= double(Get("Gain", entry).number);
        return factor;
    };
    shot.gains = {gain("Red"), gain("Green"), gain("Blue")};

    simulation::Readout &chip = shot.chip;
    chip.sensitivity = 3; // the scene is well lit by the first exposure
    chip.exposure = double(NumberOf("ExposureTime", 10000)) / 1e6;
    chip.gain = gain("All");
    chip.blackLevel = double(NumberOf("BlackLevel")) / 255;
    chip.factorX = whole("BinningHorizontal", 1, 1);
    chip.factorY = whole("BinningVertical", 1, 1);
    chip.average = chip.factorY <= 4; // the simulation joins no more rows
    chip.leftRight = NumberOf("ReverseX");
    chip.upDown = NumberOf("ReverseY");
    // A mirrored picture still begins with the same colour.
    chip.columns.shift = chip.leftRight && sensor.IsColor();
    chip.rows.shift = chip.upDown && sensor.IsColor();
    if (sent && sent->IsMosaic()) {
        // The order is a 2 by 2 cell read row by row, so the index of R splits into column and
        // row: GRBG has it at 1, column 1 and row 0; GBRG at 2, column 0 and row 1.
        const int red = int(sent->order.find('R'));
        chip.columns.early = red % 2;
        chip.rows.early = red / 2;
    }

    if (!Is("TestPattern", "Off")) shot.test = Get("TestPattern").text;
    if (const Feature *index = Find("LUTIndex"); index && index->range.max >= 1 && NumberOf("LUTEnable"))
        for (int i = 0; i <= std::min<Number>(index->range.max, 4095); i++)
            shot.table.push_back(uint16_t(Get("LUTValue", std::to_string(i)).number));
    return shot;
}

const Camera::Plan &Camera::GetPlan()
{
    // Kept until `plan` is emptied, so a change to a feature read below counts only after that.
    if (plan) return *plan;
    Plan &next = plan.emplace();
    next.shot = std::make_shared<Shot>(MakeShot());
    next.exposure = next.shot->chip.exposure;
    // The exposure bounds the rate: at 25 frames a second 0.01 s of exposure gives 0.04 s, but 0.1
    // s gives 0.1 s.
    next.frameTime = std::max(1 / double(NumberOf("AcquisitionFrameRate", 25)), next.exposure);
    next.single = Is("AcquisitionMode", "SingleFrame");
    next.triggered = Is("TriggerMode", "On");
    next.delay = double(NumberOf("TriggerDelay")) / 1e6;

    // An edge may also start the first counter, which triggers while it counts frames.
    const bool counted = Is("TriggerSource", "Counter0Active");
    const std::string &line = (counted ? Get("CounterTriggerSource", "Counter0") : Get("TriggerSource")).text,
                      &edge =
                          (counted ? Get("CounterTriggerActivation", "Counter0") : Get("TriggerActivation"))
                              .text;
    next.framesOfTrigger =
        counted ? uint32_t(std::max<Number>(Get("CounterDuration", "Counter0").number, 1)) : 1;
    if (settings.signal && line.starts_with("Line") && Get("LineMode", line).text != "Output") {
        // With a signal of 10 and a divider of 2 the period is 0.2 s, and a falling edge comes
        // 0.05 s after the rising one.
        next.period = double(std::max<Number>(NumberOf("TriggerDivider"), 1)) / settings.signal;
        next.phase = edge == "FallingEdge" || edge == "LevelLow" ? 0.5 / settings.signal : 0;
    }
    return next;
}

// The number of the first edge strictly after readyAt: with period 0.2 and phase 0, 0.5 gives 3,
// the edge at 0.6. It needs a plan with a period.
double Camera::NextEdge() { return std::floor((readyAt - plan->phase) / plan->period) + 1; }

double Camera::NextFrameAt()
{
    const Plan &now = GetPlan();
    if (!acquiring) return never;
    const double due = !now.triggered || framesLeft ? settings.freePace ? 0 : readyAt + now.frameTime
                       : now.period ? NextEdge() * now.period + now.phase + now.delay + now.exposure
                                    : never;
    // Only the first frame also waits for firstAt.
    return frames ? due : std::max(due, firstAt);
}

std::optional<Camera::Frame> Camera::TakeFrame()
{
    if (settings.unplug && sent == settings.unplug) return Unplug(), std::nullopt;
    // NextFrameAt also fills `plan`, which the lines below use directly.
    const double due = NextFrameAt(), now = Now();
    if (framesLeft) {
        framesLeft--;
    } else if (plan->triggered) {
        // Taken before readyAt moves on. If the last edge was 3 and this is 6, two triggers were
        // missed.
        const double edge = NextEdge();
        if (lastEdge && Get("CounterEventSource", "Counter1").text == "ExposureTriggerMissed")
            Set("CounterValue", "Counter1",
                {Get("CounterValue", "Counter1").number + std::max(edge - *lastEdge - 1, 0.0)});
        lastEdge = edge;
        framesLeft = plan->framesOfTrigger - 1;
    }
    readyAt = now - due > plan->frameTime ? now : due; // late callers don't get all at once
    if (plan->single) acquiring = false;
    sent++;
    return Frame{frames++, plan->triggered && due ? due : readyAt, settings.lose && sent % settings.lose == 0,
                 plan->shot};
}

bool Camera::DropsFrame()
{
    // Counts down: Drop = 3 lets two calls pass, drops at the third and ends at 0, which drops
    // nothing.
    const Number next = NumberOf("Drop");
    if (next) Set("Drop", {next - 1});
    return next == 1;
}

} // namespace standin
