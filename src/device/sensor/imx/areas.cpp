// What an IMX sensor reads out for an image: one area, several that lie in a grid, or a partial readout.
#include "device/sensor/imx/imx.h"

namespace sensor {

using namespace imx;

AreaRules ImxSensor::GetAreaRules() const
{
    if (!row.areas || board.Facts().secondLink) return {};
    const AoiLimits limits = Limits();
    return {.capacity = row.areas,
            .sensor = model.size,
            .strips = {map.window.count, map.window.count},
            .minArea = row.minArea,
            .step = limits.positionStep,
            .minImage = limits.min};
}

PartialReadoutRules ImxSensor::OwnReadoutRules() const
{
    const bool excluded = Is(Prop::ShutterOption) || Is(Prop::LevelTrigger);
    return {.modes = excluded ? 0u : PartialReadoutRules::allModes,
            .sensorHeight = model.size.height,
            .imageHeight = onChip.area.Height(),
            .minLines = MinHeight(),
            .color = IsColor(),
            .secondPlace = row.secondPlace,
            .takesMirror = !MirrorsWholePictures()};
}

int ImxSensor::PartialImageHeight() const
{
    const BoardFacts &facts = board.Facts();
    return facts.IsUsb3() ? 8000 : facts.Kind().newerNetwork ? row.partialHeight : 4000;
}

// ---- Windows of the chip

ImxSensor::Window ImxSensor::AppendWindows(RegisterBatch &batch) const
{
    const WindowRegisters &at = map.window;
    std::vector<Window> windows(at.count);
    Window crop;
    if (state.areas.active) {
        const AreaGrid grid(state.areas.entries);
        size_t column = 0, row = 0;
        for (const auto &[x, width] : grid.columns)
            windows[column].x = x + at.left, windows[column++].width = width;
        for (const auto &[y, height] : grid.rows) windows[row].y = y + at.top, windows[row++].height = height;
    } else if (const PartialReadout &partial = state.partial) {
        const int min = MinHeight();
        int lines = partial.LinesAtEachPlace();
        if (lines < min) {
            crop = partial.second ? Window{0, min - 1, onChip.area.Width(), 2 * lines}
                                  : Window{0, 0, onChip.area.Width(), lines};
            lines = min;
        }
        windows[0] = {onChip.area.left + at.left, partial.first + at.top, onChip.area.Width(), lines};
        if (partial.second) windows[1] = {0, partial.second + at.top, 0, lines};
    } else if (generation.cropsOnBoard && !board.Facts().secondLink) {
        // The chip sends a margin around the area. Out of that the board cuts a mirrored picture so that it
        // begins with the same colour as a plain one.
        const bool oneLineDown = IsColor() && (OwnMirror() & VX_MIRROR_UP_DOWN);
        windows[0] = {onChip.area.left, onChip.area.top, onChip.area.Width() + 8, onChip.area.Height() + 2};
        crop = {at.left, oneLineDown, onChip.area.Width(), onChip.area.Height()};
    } else {
        windows[0] = {onChip.area.left, onChip.area.top, onChip.area.Width(), onChip.area.Height()};
    }
    for (int i = 0; i < at.count; i++) AppendWindow(batch, i, windows[i]);
    return crop;
}

void ImxSensor::CropOnBoard(const Window &crop)
{
    board.Crop(ability::columnCrop, crop.x, crop.width);
    board.Crop(ability::lineCrop, crop.y, crop.height);
    WritePartialReadout(board, state.partial, onChip.area.Height());
}

void ImxSensor::AppendWindow(RegisterBatch &batch, int index, Window window) const
{
    const WindowRegisters &at = map.window;
    const auto word = [&](int address, int value) {
        batch.Write(static_cast<uint32_t>(address), static_cast<uint32_t>(value), 2);
    };
    const bool used = window.width || window.height;
    if (at.enable) {
        const int shift = 2 * (index % at.enablesPerRegister);
        const int enables = (window.width ? 1 : 0) | (window.height ? 2 : 0);
        batch.Put(at.enable + index / at.enablesPerRegister * at.enableStride, enables << shift, 3u << shift);
    }
    if (!used) return;
    if (row.outputWidth != OutputWidth::none) {
        const bool doubled = row.outputWidth == OutputWidth::twice || onChip.binning.FactorX() > 1 ||
                             (row.outputWidth == OutputWidth::unreduced && onChip.subsampling.FactorX() == 2);
        word(0x474, doubled ? 2 * window.width : window.width);
    }
    if (OwnMirror() & VX_MIRROR_LEFT_RIGHT) window.x += at.mirroredX;
    if (OwnMirror() & VX_MIRROR_UP_DOWN) window.y += at.mirroredY + (at.fromEnd ? window.height : 0);
    const int words[] = {window.x, window.y, window.width, window.height + at.extraLines};
    for (size_t i = 0; i < std::size(words); i++) word(at.at[i] + index * at.stride, words[i]);
}

} // namespace sensor
