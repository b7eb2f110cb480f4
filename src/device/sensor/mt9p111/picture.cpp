// Formats, kinds of frames and timing of the MT9P111.
#include "device/sensor/mt9p111/mt9p111.h"
#include <cmath>

namespace sensor::mt9p111 {

// Turns area, mirrors, colour mode, pixel clock and frame rate into lists of registers and into
// the limits of the timing. FormatNow finds the row of the format, OutputNow the kind of frame,
// and PaceNow combines both with the pixel clock to a row of paces. Only WriteClock touches the
// chip; the list functions just read the state, so Write can compare their results with the cache
// first. Timing and ClockList have to use the same pace, or the calculated times would not be
// those of the chip.
Reductions Mt9p111::SupportedReductions() const { return {.binning = byTwo, .onlyByFormats = true}; }

Rect Mt9p111::Align(const Rect &area) const
{
    // The row found is not needed; the call is there for areas that have none. Nothing is rounded,
    // as the formats are the only areas.
    FormatOf(imageFormats, area, onChip.binning);
    return area;
}

std::vector<ImageFormat> Mt9p111::Formats() const { return ListFormats(imageFormats, &Format::binned); }

// The size alone is not enough: 800 x 480 and 640 x 480 are each listed twice, with and without
// binning.
const Format &Mt9p111::FormatNow() const { return FormatOf(imageFormats, onChip.area, onChip.binning); }

// ---- Kinds of frames

struct Mt9p111::Output {
    uint32_t colorMode;
    int format, order, pipeline; // as their registers hold them
    bool samples = false;
};

// The converter goes before the colour mode: with JPEG the mode doesn't matter. A mode that is
// missing in others gets YCbCr frames. All rows are static, so the reference stays valid.
const Mt9p111::Output &Mt9p111::OutputNow() const
{
    static constexpr Output jpeg{VX_CM_JPEG, 0x01, 0, 0}, yCbCr{VX_CM_UYVY_PACKED, 0, 0, 0};
    static constexpr Output others[] = {
        {VX_CM_BGR565_PACKED, 0x04, 2, 0x0022},      {VX_CM_BGR5_PACKED, 0x08, 2, 0x00A2},
        {VX_CM_MONO8, 0x20, 0, 0x0044, true},        {VX_CM_SENSOR_RAW8, 0x20, 0, 0x0240, true},
        {VX_CM_SENSOR_RAW10, 0x40, 2, 0x0040, true},
    };
    const auto found = std::ranges::find(others, board.ColorMode(), &Output::colorMode);
    return SendsJpeg() ? jpeg : found != std::end(others) ? *found : yCbCr;
}

bool Mt9p111::SendsSamples() const { return OutputNow().samples; }

List Mt9p111::PictureList() const
{
    const Format &format = FormatNow();
    const bool binned = format.binned, upDown = state.mirror & VX_MIRROR_UP_DOWN,
               leftRight = state.mirror & VX_MIRROR_LEFT_RIGHT;
    // The edges belong to the window: 28 to 2627 are the 2600 columns that format.read names
    // without binning.
    const auto [left, top, right, bottom] = format.window;
    const int step = binned ? 0x0103 : 0x0101;
    List list;
    list.Words(0xC86C, {format.read.width, format.read.height, SendsJpeg() ? 0x1F : 0x14});
    list.Words(windowEdges,
               {top, left, bottom, right, 1, step, step, step, step, binned ? 0xF6 : 0xF2, binned});
    list.Word(0x3040, binned << 12, 0x1000);
    list.Words(0xC852, {binned ? 0x019C : 0x009C, binned ? 0x0732 : 0x034A, 0x02A6, binned ? 0 : 2});
    list.Words(outputSize, {format.size.width, format.size.height, OutputNow().format, OutputNow().order});
    for (const uint32_t address : {0xC8B8U, 0xC8CEU}) list.Word(address, SendsJpeg() ? 0x15 : 0x04);
    // Bit 0 mirrors left and right, bit 1 up and down, so both together give 3. The two sets of
    // variables get the same value.
    for (const uint32_t address : Places{mirrors, mirrors + toSecond})
        list.Put(address, leftRight | upDown << 1, 3);
    // The middle of the window.
    list.Words(0x31E8, {(top + bottom) / 2 - upDown, (left + right) / 2 - leftRight});
    return list;
}

List Mt9p111::OutputList() const
{
    constexpr int levels[] = {0xFFFF, 0x8000, 0x6000, 0x5000, 0x4000, 0x3000, 0x2000, 0x1000, 0x0800};
    List list;
    list.Word(0x332E, OutputNow().pipeline);
    if (SendsJpeg()) {
        list.Word(0x3C02, 0x0100, 0x0100);
        list.Word(0x3C08, static_cast<int>(model.frames.bufferParameter));
    }
    // One level for each quality from 1 to 9, with 1 as the finest entry of the table's order:
    // quality 2 takes the second, 0x8000. A wider range in RowWith needs more levels here.
    for (const uint32_t address : Places{quantizer, 0xC8BA, 0xC8D0})
        list.Word(address, levels[state.module.jpegQuality - offers.jpegQuality.min]);
    return list;
}

// ---- Time

// Without a pixel clock the camera is just being opened. It starts with JPEG frames.
double Mt9p111::DefaultFrameRate() const { return SendsJpeg() || !state.clockMHz ? 15 : 13.56; }

const Pace &Mt9p111::PaceNow() const
{
    // The position in clocks is also the column in the format's rows. At 30 MHz it is 2, so 1280 x
    // 720 takes pace 29 with JPEG and pace 9 without.
    const auto column = std::ranges::find(clocks, PixelClocks().Nearest(state.clockMHz)) - clocks;
    return paces[(SendsJpeg() ? FormatNow().jpeg : FormatNow().plain)[column]];
}

// The height is left at 0, so that all lines of a frame count as its blanking.
LineTiming Mt9p111::Timing() const
{
    constexpr double reference = 48'000, longestFrame = 1170; // kHz, ms
    const Pace &pace = PaceNow();
    // Pace 29 as an example: 0x0323 and 0x836 give 2 * 48,000 * 35 / 4 / 7 = 120,000 kHz. Its 3940
    // clocks make a line of 0.0328 ms, and 2031 such lines a frame of 66.7 ms.
    const double rate =
        2 * reference * (pace.pll & 0xFF) / ((pace.pll >> 8) + 1) / ((pace.dividers & 15) + 1);
    LineTiming timing{.line = pace.lineClocks / rate,
                      .minBlank = FormatNow().binned ? 1059 : 2031,
                      .minShutter = 4,
                      .blankRounding = LineTiming::nearest,
                      .shutterRounding = LineTiming::nearest};
    // With long lines the longest frame would have fewer lines than the shortest: pace 0 gives
    // 2027, which is raised to 2031. The upper end is what a register of two bytes holds.
    timing.maxBlank = std::clamp(static_cast<int>(longestFrame / timing.line), timing.minBlank, 0xFFFF);
    // The shutter can be open for as many lines as the frame has, so the longest exposure depends
    // on the frame rate.
    timing.maxShutter = timing.BlankFor(state.frameRate);
    return timing;
}

List Mt9p111::ClockList() const
{
    const Pace &pace = PaceNow();
    List list;
    list.Word(pll, pace.pll);
    list.Word(outputDividers, pace.outputDividers, 0x00FF);
    // The register and the variables of both sets get the same value, as the processor works from
    // its variables at the next command.
    for (const uint32_t address : Places{dividers, nextDividers, nextDividers + toSecond})
        list.Word(address, pace.dividers, 0x0FFF);
    for (const uint32_t address : Places{lineClocks, 0xC862, 0xC864, nextLineClocks})
        list.Word(address, pace.lineClocks);
    list.Word(encoderDivider, pace.encoderDivider);
    return list;
}

void Mt9p111::WriteClock(const List &clock)
{
    // Leaves a running clock alone, since the steps below interrupt the PLL.
    if (registers.Holds(clock)) return;
    // The chip runs past the PLL while its values change, and the PLL has to lock again before
    // anything else is written.
    registers.WriteWord(pllControl, bypassesPll, bypassesPll);
    registers.Write(clock);
    registers.WriteWord(pllControl, 0, bypassesPll);
    oslib::Sleep(30);
    Require(Await([this] { return (ReadUncached(pllControl) & pllLocked) != 0; }, pollMs, 3000),
            error::unspecified);
}

// Write does not compare this list when it decides on commands or a pause, so a new frame rate or
// zoom alone reaches the chip while frames run.
List Mt9p111::FrameList() const
{
    const int lines = Timing().BlankFor(state.frameRate);
    List list;
    for (const uint32_t address : Places{frameLines, nextFrameLines, 0xC85C, 0xC868})
        list.Word(address, lines);
    // Rounded, because a product such as 1.15 * 100 lies just below 115 and would be cut to 114.
    list.Word(zoom, static_cast<int>(std::lround(state.module.zoom * 100)));
    return list;
}

} // namespace sensor::mt9p111
