// What a PYTHON sensor reads out for an image: one window, one for each of several areas, or the few lines of
// a partial readout.
#include "device/sensor/python/python.h"
#include <algorithm>

namespace sensor {

using namespace python;

namespace {

constexpr int partialHeight = 8000; // of the image of a partial readout, at most

} // namespace

Reductions PythonSensor::SupportedReductions() const
{
    const bool bins = !IsColor() && series.kind != Series::tiny;
    return {.binning = bins && !Clock().shortRows && !state.hdr.on ? byTwo : 0,
            .binningKind = bins ? losesColors : 0,
            .subsampling = byTwo,
            .subsamplingKind = UsualKind()};
}

int PythonSensor::MinHeight() const { return IsColor() && !board.WantsRaw() ? 4 : 2; }

AoiLimits PythonSensor::Limits() const
{
    AoiLimits limits = Sensor::Limits();
    limits.min.height = MinHeight();
    if (state.partial) limits.max.height = partialHeight;
    return limits;
}

Rect PythonSensor::Align(const Rect &area) const
{
    const Size step = model.areas.positionStep;
    return RectOf(RoundDown(area.left, step.width), RoundDown(area.top, step.height), area.Width(),
                  area.Height());
}

// For their small formats the PYTHON 500 and 1300 bin where they can, and subsample otherwise.
std::vector<ImageFormat> PythonSensor::Formats() const
{
    std::vector<ImageFormat> formats(row.formats.begin(), row.formats.end());
    if (series.kind == Series::small && SupportedReductions().binning)
        for (ImageFormat &format : formats) std::swap(format.binning, format.subsampling);
    return formats;
}

AreaRules PythonSensor::GetAreaRules() const
{
    const int unit = series.kind == Series::tiny ? series.windowUnit : 1; // rows by which windows move
    const Size step{model.areas.sizeStep.width, std::max(unit, 2)};
    return {.capacity = series.windows,
            .sensor = model.size,
            .strips = {4, 4},
            .minArea = step,
            .step = step,
            .minImage = Limits().min,
            .placeStep = {series.windowUnit, std::max(unit, IsColor() ? 2 : 1)}};
}

PartialReadoutRules PythonSensor::OwnReadoutRules() const
{
    const bool excluded = state.hdr.on || Is(Prop::CaptureOption);
    return {.modes = excluded ? 0u : PartialReadoutRules::allModes,
            .sensorHeight = model.size.height,
            .imageHeight = onChip.area.Height(),
            .minLines = MinHeight(),
            .color = IsColor(),
            .secondPlace = true,
            .startHeight = partialHeight};
}

PythonSensor::LineCrop PythonSensor::AppendWindows(RegisterBatch &batch) const
{
    const Rect area = onChip.SensorArea();
    const int unit = series.windowUnit;
    std::vector<Rect> windows;
    LineCrop kept;
    if (state.areas.active) {
        for (const AoiEntry &entry : state.areas.entries)
            if (!(entry.status & VX_AOI_EMPTY))
                windows.push_back(RectOf(entry.x, entry.y, entry.width, entry.height));
    } else if (const PartialReadout &partial = state.partial) {
        const int lines = partial.LinesAtEachPlace();
        const auto add = [&](int top, int height) {
            windows.push_back(RectOf(area.left, top, area.Width(), height));
        };
        // The chip reads at least two lines. For a single line at each of two places the board takes the end
        // of the first window and the start of the second.
        const int above = lines == 1 && partial.second && partial.first;
        add(partial.first - above, partial.second ? lines + above : std::max(lines, 2));
        if (partial.second) add(partial.second, std::max(lines, 2));
        if (lines == 1) kept = {above, partial.lines};
    } else {
        windows.push_back(area);
        if (series.kind == Series::tiny && (area.top % unit || area.Height() % unit))
            kept = {area.top % unit, area.Height()};
    }

    const auto ends = [=](int first, int last) { return last / unit << 8 | first / unit; };
    for (uint32_t i = 0, address = firstWindow; i < series.windows; i++) {
        const Rect window = i < windows.size() ? windows[i] : RectOf(0, 0, 1, 1);
        batch.Put(address++, ends(window.left, window.right));
        batch.Put(address++, series.kind == Series::tiny ? ends(window.top, window.bottom) : window.top);
        if (series.kind != Series::tiny) batch.Put(address++, window.bottom);
    }
    batch.Put(windowEnables, (1 << windows.size()) - 1);
    Require(!kept.count || !state.partial || board.Facts().Has(ability::lineCrop), error::unspecified);
    return kept;
}

void PythonSensor::CropLines(const LineCrop &crop)
{
    SendIfChanged(cropped, crop,
                  [this](const LineCrop &next) { board.Crop(ability::lineCrop, next.first, next.count); });
}

} // namespace sensor
