// Formats, zoom and timing of the OV5640.
#include "device/sensor/ov5640/ov5640.h"
#include <cmath>

namespace sensor::ov5640 {
namespace {

constexpr Size allPixels{2624, 1956}; // with the border around the picture

// The clock that the PLL makes of 24 MHz, in Hz.
double SensorClock(uint32_t pll)
{
    constexpr double before[] = {1, 1, 2, 3, 4, 1.5, 6, 2.5, 8};
    const uint32_t bits = pll >> 24 & 15, system = pll >> 20 & 15, factor = pll >> 8 & 0xFF,
                   root = pll & 0x10 ? 2 : 1;
    const uint32_t divided = static_cast<uint32_t>(24e6 / before[pll & 15] * factor) / system / root;
    return std::trunc(divided / (bits / 4.0) / 2);
}

} // namespace

Reductions Ov5640::SupportedReductions() const { return {.binning = byTwo}; }

Rect Ov5640::Align(const Rect &area) const
{
    FormatOf(imageFormats, area, onChip.binning);
    return area;
}

std::vector<ImageFormat> Ov5640::Formats() const
{
    return ListFormats(imageFormats, [](const Format &format) { return format.binning > 1; });
}

const Format &Ov5640::FormatNow() const { return FormatOf(imageFormats, onChip.area, onChip.binning); }

double Ov5640::MaxZoom() const
{
    const Format &format = FormatNow();
    return SendsJpeg() ? double(model.size.width) / format.binning / format.size.width : 1;
}

void Ov5640::AppendWindow(RegisterBatch &batch) const
{
    const Format &format = FormatNow();
    const Output &output = OutputNow();
    const bool binned = format.binning > 1;
    const auto add = [&](uint16_t address, std::initializer_list<int> words) {
        for (const int word : words)
            batch.Write(std::exchange(address, uint16_t(address + 2)), uint32_t(word), 2);
    };
    for (size_t i = 0; i < std::size(analogRegisters); i++) batch.Put(analogRegisters[i], format.analog[i]);
    const auto [left, top, right, bottom] = output.window;
    add(pictureWindow, {left, top, right, bottom, format.size.width, format.size.height});
    add(measuredWindow, {left, top, right, bottom});
    batch.Write(increments, binned ? 0x3131 : 0x1111, 2);
    batch.Put(scaling, format.size == model.size ? 0 : 0x20, 0x20);

    // The more the picture is zoomed, the further it lies from the edges of the window.
    if (MaxZoom() > 1) {
        const double width = model.size.width / format.binning, zoom = state.module.zoom;
        const double height = width * format.size.height / format.size.width;
        const int around = !binned ? 8 : bottom - top + 1 == allPixels.height ? 6 : 0; // lines
        add(windowOffsets, {static_cast<int>((allPixels.width / format.binning - width / zoom) / 2),
                            static_cast<int>((height * (1 - 1 / zoom) + around) / 2)});
    } else {
        add(windowOffsets, {output.offsetX, output.offsetY});
    }

    constexpr int mirrored = 0x06; // the module sees left and right the wrong way round
    batch.Put(verticalMode, (binned ? 0x40 : 0) | (state.mirror & VX_MIRROR_UP_DOWN ? mirrored : 0), 0x46);
    batch.Put(horizontalMode, binned | (state.mirror & VX_MIRROR_LEFT_RIGHT ? 0 : mirrored), 0x07);
}

// ---- Time

Clocks Ov5640::PixelClocks() const { return Clocks::Of({std::begin(clocks), std::end(clocks)}, 30); }

const Pace &Ov5640::PaceNow() const
{
    const uint32_t mhz = PixelClocks().Nearest(state.clockMHz);
    return paces[OutputNow().paces[std::ranges::find(clocks, mhz) - clocks]];
}

// The height is left at 0, so that all lines of a frame count as its blanking.
LineTiming Ov5640::Timing() const
{
    const Pace &pace = PaceNow();
    LineTiming timing{.line = 1000 * pace.lineClocks / SensorClock(pace.pll),
                      .minBlank = pace.minLines,
                      .maxBlank = std::min(pace.maxLines, 0x7FFF),
                      .minShutter = 2,
                      .shutterRounding = LineTiming::nearest};
    timing.maxShutter = timing.BlankFor(state.frameRate) - 4;
    return timing;
}

void Ov5640::AppendTiming(RegisterBatch &batch) const
{
    const Pace &pace = PaceNow();
    const LineTiming timing = Timing();
    const int lines = timing.BlankFor(state.frameRate);
    batch.Write(pll, pace.pll, 4, 0x7FFFFF1F);
    batch.Put(clockDivider, pace.divider, 0x1F);
    batch.Write(lineClocks, uint32_t(pace.lineClocks), 2);
    for (const uint32_t address : {frameLines, regulatedLines1, regulatedLines2})
        batch.Write(address, uint32_t(lines), 2);

    // The output lags behind the readout by so many lines: those of 0.42 ms, and for the encoder as much of
    // the blanking as is there.
    int delay = static_cast<int>(std::ceil(0.42 / timing.line));
    if (SendsJpeg()) delay = std::max(delay, int(lines * 68508.0 / 5596992) + lines - pace.minLines - 4);
    batch.Put(outputDelay, std::clamp(delay, OutputNow().minDelay, 255));
}

} // namespace sensor::ov5640
