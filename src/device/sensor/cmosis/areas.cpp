// What a CMOSIS sensor reads out for an image: one stripe of whole lines, up to eight, or a partial readout.
#include "device/sensor/cmosis/cmosis.h"
#include <ranges>

namespace sensor {

using namespace cmosis;

// Turns the chosen area, the strips or the partial readout into the lines that the chip reads.
// Limits, Align and the two sets of rules say what may be chosen. Windows makes one list of
// stripes from it, which CheckWindows tests and AppendWindows puts into a register batch. The
// window registers select lines only; the columns are left to the board, which Write tells to crop
// them.
Reductions CmosisSensor::SupportedReductions() const
{
    return {.subsampling = VX_VERTICAL_2 | VX_VERTICAL_4 | VX_VERTICAL_6 | VX_VERTICAL_8 | VX_VERTICAL_16,
            .subsamplingKind = UsualKind()};
}

AoiLimits CmosisSensor::Limits() const
{
    const int step = HasDualExposure() ? 4 : 2;
    // A partial readout joins several short readouts into one image, which may therefore be higher
    // than the sensor. The limit is then divided by the subsampling and rounded down: 4000 lines
    // with factor 6 and step 4 give 666, then 664.
    const int height = !state.partial ? model.size.height : IsOnOlderNetwork() ? 4000 : 8000;
    const bool makesColors = IsColor() && !board.WantsRaw();
    return {.min = {16, makesColors ? 4 : step},
            .max = {model.size.width, RoundDown(height / onChip.subsampling.FactorY(), step)},
            .positionStep = {4, step},
            .sizeStep = {4, step}};
}

Rect CmosisSensor::Align(const Rect &area) const
{
    // The image must consist of whole parts: with 8 lines a part, 96 lines pass and 100 fail.
    Require(!state.partial || area.Height() % state.partial.lines == 0);
    const Size step = Limits().positionStep;
    // In a partial readout the top is 0, since Windows takes the place from state.partial and not
    // from the area.
    return RectOf(RoundDown(area.left, step.width), state.partial ? 0 : RoundDown(area.top, step.height),
                  area.Width(), area.Height());
}

AreaRules CmosisSensor::GetAreaRules() const
{
    const AoiLimits limits = Limits();
    // A strip spans the whole width, because the chip can only choose lines.
    return {.capacity = windows,
            .sensor = model.size,
            .strips = {1, windows},
            .minArea = {model.size.width, limits.sizeStep.height},
            .step = limits.sizeStep,
            .minImage = limits.min,
            .placeStep = {1, IsColor() ? 2 : 1}};
}

PartialReadoutRules CmosisSensor::OwnReadoutRules() const
{
    const int step = IsColor() ? 2 : 1;
    // A part has at most one line fewer than the image, but never less than one step: a colour
    // image of 2 lines gives 1, which the clamp raises to 2.
    return {.sensorHeight = model.size.height,
            .imageHeight = onChip.area.Height(),
            .minLines = step,
            .step = step,
            .color = IsColor(),
            .secondPlace = true,
            .maxLines = std::clamp(onChip.area.Height() - 1, step, model.size.height),
            .endsWithDefaults = true,
            .startsWithLongestExposure = true};
}

// The stripes that the chip reads. It counts from the bottom of the sensor, so the last one comes first.
std::vector<std::pair<int, int>> CmosisSensor::Windows() const
{
    const int factor = onChip.subsampling.FactorY();
    AreaGrid::Strips stripes{{onChip.area.top, onChip.area.Height()}};
    if (state.areas.active) {
        stripes.clear();
        for (const auto &[top, lines] : AreaGrid(state.areas.entries).rows)
            stripes[top / factor] = lines / factor;
    } else if (const PartialReadout &partial = state.partial) {
        stripes = {{partial.first, partial.LinesAtEachPlace()}};
        // A second place of 0 means that there is none.
        if (partial.second) stripes[partial.second] = partial.LinesAtEachPlace();
    }
    // The lower edge of a stripe becomes its first line. On a sensor of 1000 lines with factor 2,
    // the stripe at 100 with 50 lines ends at 300 and so starts at 700; its length stays 50.
    std::vector<std::pair<int, int>> list;
    for (const auto &[top, lines] : std::views::reverse(stripes))
        list.emplace_back(model.size.height - (top + lines) * factor, lines);
    return list;
}

// Fails unless the stripes keep the pattern of the colours and fill the image.
void CmosisSensor::CheckWindows() const
{
    // Both places get the same number of lines, so an odd number can't be shared out.
    Require(!state.partial || !state.partial.second || state.partial.lines % 2 == 0);
    int sum = 0;
    for (const auto &[first, lines] : Windows()) {
        // The OR tests both numbers at once: 10 | 3 is 11, so the odd length fails.
        Require(!IsColor() || (first | lines) % 2 == 0);
        sum += lines;
    }
    // The parts of a partial readout repeat to fill the image, so their sum is not compared with
    // its height.
    Require(state.partial || sum == onChip.area.Height());
}

void CmosisSensor::AppendWindows(RegisterBatch &batch) const
{
    auto list = Windows();
    const bool several = state.areas.active || list.size() > 1;
    // Fills the list up with zeros, so that windows left over from an earlier setting are
    // overwritten.
    list.resize(windows);
    batch.Write(lineCount, static_cast<uint32_t>(state.partial ? state.partial.lines : onChip.area.Height()),
                2);
    // A single stripe gets the size 0, as lineCount already holds its length.
    for (uint32_t i = 0; i < list.size(); i++) {
        batch.Write(windowStarts + 2 * i, static_cast<uint32_t>(list[i].first), 2);
        batch.Write(windowSizes + 2 * i, several ? static_cast<uint32_t>(list[i].second) : 0, 2);
    }
    const auto skipped = static_cast<uint32_t>(onChip.subsampling.FactorY() - 1);
    // Lines that belong together in pairs are read as neighbours, with the whole gap after them.
    // With factor 4, single lines skip 3 and 3, pairs 0 and 6; either way a quarter of the lines
    // is read.
    const bool pairs = IsColor() || HasDualExposure();
    batch.Write(firstSkip, pairs ? 0 : skipped, 2);
    batch.Write(secondSkip, pairs ? 2 * skipped : skipped, 2);
}

} // namespace sensor
