// The window of the Aptina 1590, and the columns that come with it.
#include "device/sensor/aptina/aptina.h"
#include "device/sensor/formats.h"
#include "device/sensor/mipi.h"

namespace sensor {

using namespace aptina;

namespace {

// On the MIPI link samples travel in groups, and a binned or subsampled line has some spare ones.
constexpr int group = 12, reducedSpare = 4;

} // namespace

// The formats lie in the middle of the sensor.
std::vector<ImageFormat> AptinaSensor::Formats() const
{
    constexpr struct {
        uint32_t id;
        int binning;
    } rows[] = {{36, 1}, {39, 1}, {37, 1}, {21, 1}, {38, 1}, {4, 1},  {35, 2}, {6, 2},
                {20, 2}, {30, 2}, {25, 2}, {8, 2},  {9, 2},  {27, 4}, {13, 4}};
    std::vector<ImageFormat> formats;
    for (const auto &row : rows) {
        const int factor = mipi ? std::min(row.binning, 2) : row.binning;
        const Size size = FindFormat(row.id, model.size).size, step = model.areas.positionStep;
        formats.push_back({row.id, RoundDown((model.size.width / factor - size.width) / 2, step.width),
                           RoundDown((model.size.height / factor - size.height) / 2, step.height),
                           ModeWord::Of(factor, factor).bits});
    }
    return formats;
}

// Columns that the sensor reads right of the area, as the MIPI link wants whole groups of samples.
int AptinaSensor::SpareColumns() const
{
    const int factor = onChip.Factors().width;
    return !mipi ? 0 : factor > 1 ? 2 * factor + 2 : group - onChip.area.Width() % group;
}

// A line that isn't mirrored begins with one sample too many. Boards with the LVDS link drop that themselves.
formats::LinePadding AptinaSensor::Padding() const
{
    if (!mipi) return {};
    int sent = onChip.area.Width() + SpareColumns();
    if (onChip.Factors().width > 1) {
        const Clock &clock = state.clock;
        sent = onChip.area.Width() + reducedSpare;
        if (MipiLink(clock.mhz, clock.Link(), clock.bits).IsWide()) sent = RoundDown(sent + group - 1, group);
    }
    const uint32_t before = !OwnMirror();
    return {before, static_cast<uint32_t>(sent - onChip.area.Width()) - before};
}

// A mirrored line begins with the spare columns.
PixelShifts AptinaSensor::HotPixelShifts() const
{
    return {.x = {.mirrored = static_cast<int8_t>(SpareColumns() - 2), .pre = !OwnMirror()}};
}

void AptinaSensor::AppendPicture(RegisterBatch &batch) const
{
    constexpr int mirroredBorder = 6; // pixels
    const auto [x, y] = onChip.Factors();
    const bool mirrored = OwnMirror(), bins = onChip.binning.bits;
    const int trailing = mipi ? 0 : 16; // columns at the end of the readout, which the board cuts off
    const int first = onChip.area.left * x + (mirrored ? mirroredBorder : border);
    const int left = mirrored ? std::max(first - trailing, 0) : first;
    const int right = first + onChip.area.Width() * x - 1 + (mirrored ? 0 : trailing) + SpareColumns();
    const int top = onChip.area.top * y + border;

    batch.Put(at::skipping, onChip.subsampling.FactorY() > 1, 1);
    batch.Put(at::readMode, mirrored << mirrors | (bins && y > 1) << joinsRows |
                                (bins && x > 1) << joinsColumns | (2 * x - 1) << columnStep |
                                (2 * y - 1) << rowStep);
    batch.Put(at::top, top);
    batch.Put(at::left, left);
    batch.Put(at::bottom, top + onChip.area.Height() * y);
    batch.Put(at::right, right);
    batch.Put(at::width, mipi && x > 1 ? onChip.area.Width() + reducedSpare
                                       : right - left + 1 + int(model.frames.extraColumns));
    batch.Put(at::height, onChip.area.Height());

    const bool corrects = Is(Prop::HotPixelCorrection);
    batch.Put(at::defectMode, corrects ? 0x0741 : 0x0081);
    batch.Put(at::defectLimit, corrects ? 0x1000 : 0x13FC);
}

void AptinaSensor::TellBoardOfLines(bool mirrored)
{
    constexpr uint32_t dropsFirstSample = 8;
    if (mipi) return;
    Require(board.Facts().Has(ability::columnCrop), error::unspecified);
    board.Crop(ability::columnCrop, 0, onChip.area.Width());
    board.SetSensorFlags(dropsFirstSample, !mirrored);
}

} // namespace sensor
