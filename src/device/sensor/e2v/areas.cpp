// What an e2v sensor reads out: up to two strips of columns and two of rows. In a mirrored picture the chip
// counts places from the other side.
#include "device/sensor/e2v/e2v.h"

namespace sensor {

using namespace e2v;

namespace {

int Even(double value) { return static_cast<int>(value) & ~1; }

} // namespace

AoiLimits E2vSensor::Limits() const
{
    AoiLimits limits = Sensor::Limits();
    if (state.partial)
        limits.max.height = board.Facts().HasNewerLogic() && (IsColor() || !row->longExposure) ? 8000 : 4000;
    if (IsTwin()) limits.min.width = limits.max.width, limits.sizeStep.width = 8;
    return limits;
}

Rect E2vSensor::Align(const Rect &area) const
{
    return RectOf(Sensor::Align(area).left, state.partial ? 0 : area.top, area.Width(), area.Height());
}

formats::LinePadding E2vSensor::Padding() const
{
    return {.linesBelow = state.alternating && board.Facts().Kind().padsAlternating ? 2u : 0u};
}

// A mirrored partial readout begins earlier than other mirrored pictures: see PlaceOnChip.
PixelShifts E2vSensor::HotPixelShifts() const
{
    PixelShifts shifts = Sensor::HotPixelShifts();
    if (state.partial)
        shifts.y.mirrored = static_cast<int8_t>(shifts.y.mirrored + Margin(rows) + row->mirroredPartialShift);
    return shifts;
}

AreaRules E2vSensor::GetAreaRules() const
{
    if (IsTwin()) return {};
    return {.capacity = 4,
            .sensor = Sensor::Limits().max,
            .strips = {2, 2},
            .minArea = {4, 2},
            .step = {4, 2},
            .minImage = model.areas.min};
}

PartialReadoutRules E2vSensor::OwnReadoutRules() const
{
    const int step = IsColor() ? 2 : 1;
    return {.modes = Is(Prop::LineScan) || state.scaler ? 0u : PartialReadoutRules::allModes,
            .sensorHeight = model.size.height,
            .imageHeight = onChip.area.Height(),
            .minLines = step,
            .step = step,
            .color = IsColor(),
            .maxLines = std::clamp(onChip.area.Height() - 1, step, model.size.height),
            .placedBefore = !Is(Prop::LineScan),
            .reportsHeight = true};
}

std::optional<ScalerRules> E2vSensor::GetScalerRules() const
{
    if (IsTwin()) return {};
    return ScalerRules{row->maxScale, 0.125};
}

// How many more columns or rows the chip reads than the image has: for the board, and to correct hot pixels.
int E2vSensor::Margin(Axis axis) const
{
    const int forBoard = axis == rows || IsTwin() ? 0 : onChip.binning.bits ? 4 : 2;
    return forBoard + (Is(Prop::HotPixelCorrection) ? 4 : 0);
}

// The register value for the start of a strip. The pixel counts from the side at which the readout begins.
int E2vSensor::FirstOf(Axis axis, int pixel) const
{
    const double scale = state.scaler.factor;
    const bool mirrored = state.mirror & (axis == rows ? VX_MIRROR_UP_DOWN : VX_MIRROR_LEFT_RIGHT);
    int first = 6 + pixel - 2 * static_cast<int>(scale - 1);
    if (!Is(Prop::HotPixelCorrection)) first += Even(2 * scale);
    if (axis == columns && onChip.binning.bits) first -= 2 * static_cast<int>(scale - 1) + 6;
    if (IsColor() && mirrored == (axis == columns)) first++; // so that the picture begins with red
    return std::max(first, first & 1);
}

// How many columns or rows the scaler needs for the image with its margin.
int E2vSensor::CountOf(int size, int margin) const
{
    const double scale = state.scaler.factor;
    const int samples = size * onChip.binning.FactorX() + margin;
    const auto count = static_cast<int>(samples * scale);
    return count < samples * scale ? count + 1 : count;
}

// Where the main area begins on the chip.
int E2vSensor::PlaceOnChip(Axis axis) const
{
    const auto chipPixels = [this](int pixels) {
        return Even(pixels * onChip.binning.FactorX() * state.scaler.factor + 0.5);
    };
    if (axis == columns)
        return state.mirror & VX_MIRROR_LEFT_RIGHT
                   ? model.size.width - chipPixels(onChip.area.left) - chipPixels(onChip.area.Width())
                   : chipPixels(onChip.area.left);
    if (!(state.mirror & VX_MIRROR_UP_DOWN))
        return state.partial ? state.partial.first : chipPixels(onChip.area.top);
    if (!state.partial)
        return model.size.height - chipPixels(onChip.area.top) - chipPixels(onChip.area.Height());
    return model.size.height - state.partial.first - state.partial.lines - Margin(rows) -
           row->mirroredPartialShift;
}

std::array<E2vSensor::Strip, 2> E2vSensor::Strips(Axis axis) const
{
    if (!state.areas.active) {
        const int height = state.partial ? state.partial.lines
                                         : onChip.area.Height() + static_cast<int>(Padding().linesBelow);
        const int size = axis == rows ? height : onChip.area.Width() / (IsTwin() ? 2 : 1);
        return {{{FirstOf(axis, PlaceOnChip(axis)), CountOf(size, Margin(axis))}}};
    }
    const AreaGrid grid(state.areas.entries);
    const AreaGrid::Strips &wanted = axis == rows ? grid.rows : grid.columns;
    Require(!wanted.empty() && wanted.size() <= 2);
    std::array<Strip, 2> strips;
    for (size_t i = 0; const auto &[place, size] : wanted) {
        const int pixel = Even(place * onChip.binning.FactorX() * state.scaler.factor + 0.5);
        strips[i] = {FirstOf(axis, pixel), CountOf(size, i + 1 == wanted.size() ? Margin(axis) : 0)};
        i++;
    }
    return strips;
}

int E2vSensor::LinesRead() const
{
    const auto [first, second] = Strips(rows);
    return RoundDown(static_cast<int>((first.count + second.count) / state.scaler.factor),
                     onChip.binning.bits ? 4 : 2);
}

void E2vSensor::DeriveAlternatingAreas()
{
    for (AlternatingArea &alternate : state.alternating.areas) {
        if (state.alternating && !alternate.placed) {
            alternate.x = PlaceOnChip(columns), alternate.y = PlaceOnChip(rows);
            if (!alternate.detached) alternate.exposure = state.exposure;
        }
        if (!state.alternating && (!alternate.placed || onChip.binning.bits || state.scaler || state.partial))
            continue;
        alternate.x = Even(std::clamp(alternate.x, 0, model.size.width - onChip.area.Width()));
        alternate.y = Even(std::clamp(alternate.y, 0, model.size.height - onChip.area.Height()));
        alternate.exposure = NearestExposure(alternate.exposure);
    }
}

void E2vSensor::AppendAreas(RegisterBatch &batch) const
{
    const auto window = [&](uint32_t address, Strip down, Strip across) {
        for (const int value : {down.first, down.count, across.first, across.count})
            batch.Put(address++, value);
    };
    const auto across = Strips(columns), down = Strips(rows);
    const uint32_t main = areaAddresses[0];
    AppendExposure(batch, main, state.exposure, 1);
    batch.Write(main + gainCode, GainCode(state.gains.master));
    window(main + firstRow, down[0], across[0]);
    window(secondWindow, down[1], across[1]);

    // The areas that take turns. Each has to read two rows more than the area before it. The registers of
    // areas that aren't in use are cleared.
    for (int i = 1; const AlternatingArea &alternate : state.alternating.areas) {
        const uint32_t area = areaAddresses[i];
        if (i <= state.alternating.Count()) {
            AppendExposure(batch, area, alternate.exposure, alternate.frames);
            batch.Write(area + gainCode, GainCode(alternate.gain));
            window(area + firstRow, {FirstOf(rows, alternate.y), down[0].count + 2 * i},
                   {FirstOf(columns, alternate.x), across[0].count});
        } else {
            for (const uint32_t place : {exposureLines, exposureSteps, gainCode})
                batch.Write(area + place, 0);
            window(area + firstRow, {}, {});
        }
        i++;
    }
}

} // namespace sensor
