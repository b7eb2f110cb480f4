// The part of the sensor layer that decides what picture comes: area, binning, subsampling, mirroring.
#include "device/sensor/base.h"
#include "device/sensor/formats.h"
#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

using namespace sensor;

namespace {

struct Shares {
    ModeWord sensor, board;
};

// The sensor reduces as much as it can, the board does the rest. Fails with notSupportedByCamera when both
// together can't reach a factor.
Shares ShareOut(ModeWord mode, uint32_t sensorModes, uint32_t boardModes)
{
    const auto share = [&](int factor, auto modeOf) {
        for (int board = 1; board <= factor; board++) {
            if (factor % board) continue;
            const uint32_t sensorBit = modeOf(factor / board), boardBit = modeOf(board);
            if ((sensorBit & ~sensorModes) == 0 && (boardBit & ~boardModes) == 0)
                return Shares{{sensorBit}, {boardBit}};
        }
        Fail(error::notSupportedByCamera);
    };
    const Shares x = share(mode.FactorX(), [](int factor) { return ModeWord::Of(factor, 1).bits; });
    const Shares y = share(mode.FactorY(), [](int factor) { return ModeWord::Of(1, factor).bits; });
    return {{x.sensor.bits | y.sensor.bits}, {x.board.bits | y.board.bits}};
}

// A partial readout from two places sends their lines in turns, and so does a sensor with two exposures. The
// picture shows the lines of one place, or of one exposure, in its upper half, the others below.
formats::LineOrder OrderOf(const Setup &settings, const Sensor &chip)
{
    if (const PartialReadout &partial = settings.partial) {
        const bool halves = partial.second != 0, reversed = chip.GetModel().quirks.bottomUp;
        return {.group = halves || reversed ? partial.lines : 0, .halves = halves, .reversed = reversed};
    }
    if (!chip.Has(Prop::DualRatio) || settings[Prop::DualRatio] == 100) return {};
    return {.group = chip.IsColor() ? 4 : 2, .halves = true, .swapped = chip.IsColor()};
}

// How many pixels of the sensor make one of the image, in both directions.
std::pair<double, double> ScaleOf(ModeWord binning, ModeWord subsampling, const Scaling &scaler)
{
    const auto [x, y] = FactorsOf(binning, subsampling);
    return {x * scaler.factor, y * scaler.factor};
}

View ViewOf(const Rect &area, std::pair<double, double> scale)
{
    const auto [x, y] = scale;
    return {area.left * x, area.top * y, area.Width() * x, area.Height() * y, x, y, area};
}

// The part of the sensor that the picture shows, as it was chosen.
View ViewOf(const Setup &settings)
{
    if (settings.requested.view.image == settings.area) return settings.requested.view;
    return ViewOf(settings.area, ScaleOf(settings.binning, settings.subsampling, settings.scaler));
}

View Choose(const Setup &settings, const Rect &area, AreaPart part)
{
    View before = ViewOf(settings);
    View view = ViewOf(area, ScaleOf(settings.binning, settings.subsampling, settings.scaler));
    if (part == AreaPart::place) view.width = before.width, view.height = before.height;
    if (part != AreaPart::size) return view;
    before.width = view.width, before.height = view.height, before.image = area;
    return before;
}

// Takes the area to another place, and with it the parts in which automatics measure.
void MoveTo(Setup &settings, const Rect &area)
{
    const Rect before = std::exchange(settings.area, area);
    for (auto &part : settings.measuring)
        if (part) part = Shifted(*part, area.left - before.left, area.top - before.top);
}

void PutAreas(Setup &settings, AoiList list, Size image)
{
    settings.areas = std::move(list);
    settings.area = RectOf(0, 0, image.width, image.height);
    settings.requested.view = {};
    settings.placeAtAoi = {};
    settings.measuring = {};
}

} // namespace

Reductions CSensorBase::ReadBoardModes() const
{
    const auto &may = chip->GetModel().byBoard;
    return {.binning = owner.ReadReductions(ability::lineBinning, ability::columnBinning) & may.binning,
            .subsampling =
                owner.ReadReductions(ability::lineSubsampling, ability::columnSubsampling) & may.subsampling};
}

Reductions CSensorBase::GetSupportedReductions() const
{
    Reductions modes = chip->SupportedReductions();
    modes.binning |= boardModes.binning;
    modes.subsampling |= boardModes.subsampling;
    return modes;
}

Size CSensorBase::BoardFactors() const { return FactorsOf(picture.boardBinning, picture.boardSubsampling); }

AoiLimits CSensorBase::GetAoiLimits() const
{
    constexpr Size minStep{4, 2};
    constexpr int minWidth = 16;
    const auto [x, y] = BoardFactors();
    AoiLimits limits = chip->Limits();
    const int step = limits.sizeStep.width; // for the width that the sensor sends
    limits.sizeStep.width = std::max(step / std::gcd(step, x), std::min(step, minStep.width));
    limits.min.width = std::max(RoundDown(limits.min.width / x, limits.sizeStep.width), minWidth);
    limits.max = {RoundDown(limits.max.width / x, limits.sizeStep.width),
                  RoundDown(limits.max.height / y, limits.sizeStep.height)};
    return limits;
}

void CSensorBase::CheckAoi(const Rect &area) const
{
    const AoiLimits limits = GetAoiLimits();
    const auto fits = [](int size, int min, int step) { return size >= min && size % step == 0; };
    const auto [x, y] = limits.first;
    Require(area.left >= x && area.top >= y);
    Require(fits(area.Width(), limits.min.width, limits.sizeStep.width) &&
                fits(area.Height(), limits.min.height, limits.sizeStep.height),
            error::invalidImageSize);
    Require(area.right < x + limits.max.width && area.bottom < y + limits.max.height);
}

// The area nearest to this one that the present modes allow.
Rect CSensorBase::Fit(const Rect &area) const
{
    const AoiLimits limits = GetAoiLimits();
    const auto fit = [](int size, int min, int max, int step) {
        return std::min(std::max(RoundDown(size, step), min), max);
    };
    const int width = fit(area.Width(), limits.min.width, limits.max.width, limits.sizeStep.width);
    const int height = fit(area.Height(), limits.min.height, limits.max.height, limits.sizeStep.height);
    const auto [x, y] = limits.first;
    return RectOf(std::clamp(area.left, x, x + limits.max.width - width),
                  std::clamp(area.top, y, y + limits.max.height - height), width, height);
}

void CSensorBase::Divide(Setup &settings, ChipGeometry &onChip)
{
    const Reductions modes = chip->SupportedReductions();
    const Shares binning = ShareOut(settings.binning, modes.binning, boardModes.binning);
    const Shares subsampling = ShareOut(settings.subsampling, modes.subsampling, boardModes.subsampling);
    onChip.binning = picture.sensorBinning = binning.sensor;
    onChip.subsampling = picture.sensorSubsampling = subsampling.sensor;
    picture.binning = settings.binning;
    picture.boardBinning = binning.board;
    picture.boardSubsampling = subsampling.board;
    picture.order = OrderOf(settings, *chip);

    // The sensor may move the area to its own steps. In pixels of the image that place is rounded up, so that
    // the same place comes of it when it is set again.
    const auto [x, y] = BoardFactors();
    const bool chosen = settings.requested.view.image == settings.area;
    const Rect area = Fit(settings.area);
    const Rect sent = chip->Align(Unreduced(area, {x, y}));
    picture.sent = onChip.area = sent;
    picture.area =
        RectOf((sent.left + x - 1) / x, (sent.top + y - 1) / y, sent.Width() / x, sent.Height() / y);
    MoveTo(settings, picture.area);
    if (chosen) settings.requested.view.image = settings.area;
    for (auto &part : settings.measuring)
        if (part && !LiesInside(*part, picture.area)) part.reset();

    // The largest value of a test image may follow from the area.
    if (TestImage &test = settings.test; test.image & chip->GetModel().testImages)
        if (const uint32_t max = chip->TestImageRange(test.image).second)
            test.value = std::min(test.value, max);
}

void CSensorBase::ChangePicture(ModeWord binning, ModeWord subsampling, const Scaling &scaler,
                                const View &view, std::optional<PlaceAtAoi> placeAtAoi)
{
    Require(!(binning.bits | subsampling.bits) || !chip->IsPartialReadout(), error::notSupported);
    const auto change = [&](Setup &next) {
        next.binning = binning;
        next.subsampling = subsampling;
        next.scaler = scaler;
        next.requested.view = view;
        next.area = view.image;
        next.placeAtAoi = placeAtAoi.value_or(next.placeAtAoi);
        if (next.areas.brief) next.areas = {};
        next.measuring = {};
        if (GetModule() && !GetModule()->offers.keepsZoom) next.module.zoom = 1;
    };
    // The next capture must be able to show the picture, too.
    const bool triggered = owner.ChosenTriggerMode() != VX_TRIGGER_OFF;
    if (triggered != wanted.triggered)
        chip->CheckEdit([&](Setup &next) {
            change(next);
            next.triggered = triggered;
        });
    chip->Edit(change, Frames::Stop);
}

// The same part of the sensor in other modes, placed in whole steps, unless it was chosen at this scale.
View CSensorBase::Rescaled(ModeWord binning, ModeWord subsampling, const Scaling &scaler) const
{
    const auto scale = ScaleOf(binning, subsampling, scaler);
    const auto [x, y] = scale;
    View view = ViewOf(wanted);
    Size step{2, 2};
    if (scaler) step.width = std::max(GetAoiLimits().positionStep.width, 4);
    if (scale == std::pair(view.scaleX, view.scaleY)) step = {1, 1};
    const auto whole = [](double pixels, double factor) { return static_cast<int>(pixels / factor); };
    view.image =
        RectOf(RoundDown(whole(view.left, x), step.width), RoundDown(whole(view.top, y), step.height),
               whole(view.width, x), whole(view.height, y));
    return view;
}

// The picture still shows the same part of the scene.
void CSensorBase::ChangeModes(ModeWord binning, ModeWord subsampling)
{
    if (wanted.areas.active && chip->GetAreaRules().AreStripes())
        return ChangeStripes(binning, subsampling, wanted.areas.entries);
    Require(!wanted.areas.active, error::notSupported);
    const Scaling &scaler = wanted.scaler;
    const View view = chip->GetModel().onlyFormats
                          ? ViewOf(wanted.area, ScaleOf(binning, subsampling, scaler))
                          : Rescaled(binning, subsampling, scaler);
    ChangePicture(binning, subsampling, scaler, view);
}

void CSensorBase::SetAoi(const Rect &area, AreaPart part, std::optional<PlaceAtAoi> placeAtAoi)
{
    CheckAoi(area);
    const View view = Choose(wanted, area, part);
    if (area != wanted.area || (placeAtAoi && placeAtAoi != wanted.placeAtAoi) || wanted.areas.brief)
        ChangePicture(wanted.binning, wanted.subsampling, wanted.scaler, view, placeAtAoi);
    else if (view != wanted.requested.view)
        chip->Edit([&](Setup &next) { next.requested.view = view; }, Frames::KeepRunning);
}

// The least size may follow from the colour mode.
void CSensorBase::FitArea()
{
    View view = Rescaled(wanted.binning, wanted.subsampling, wanted.scaler);
    view.image = Fit(view.image);
    if (view.image.Width() != wanted.area.Width() || view.image.Height() != wanted.area.Height())
        ChangePicture(wanted.binning, wanted.subsampling, wanted.scaler, view);
}

// Several areas, or a second place of a partial readout, may have too few lines for another colour mode.
void CSensorBase::DropWhatNoLongerFits()
{
    if (wanted.areas.active && Fit(wanted.area) != wanted.area) ResetAoiList();
    if (wanted.partial.second && !chip->GetPartialReadoutRules()->Fits(wanted.partial))
        chip->Edit([](Setup &next) { next.partial.second = 0; }, Frames::RestartLive);
}

void CSensorBase::MoveAoi(int left, int top)
{
    const Rect area = RectOf(left, top, wanted.area.Width(), wanted.area.Height());
    if (wanted.areas.brief) return SetAoi(area); // one area replaces those of the older form
    CheckAoi(area);
    if (area == wanted.area) return;
    const auto change = [&](Setup &next) {
        next.requested.view = Choose(next, area, AreaPart::place);
        MoveTo(next, area);
    };
    chip->Edit(change, Frames::Move);
}

void CSensorBase::CheckScaler(const Scaling &scaler) const
{
    if (!scaler) return Require(scaler.factor == 1);
    const auto rules = chip->GetScalerRules();
    Require(rules && (scaler.mode & VX_SCALER_ON) && scaler.factor >= 1 && scaler.factor <= rules->max);
    Require(std::fmod(scaler.factor, rules->step) == 0);
    Require((scaler.mode & ~rules->modes) == 0, error::notSupported);
}

void CSensorBase::SetScaler(Scaling scaler)
{
    if (!scaler) scaler = {};
    CheckScaler(scaler);
    Require(chip->GetScalerRules() && !wanted.areas.active, error::notSupported);
    const View view = Rescaled(wanted.binning, wanted.subsampling, scaler);
    const Size min = AoiLimits().min;
    Require(view.image.Width() >= min.width && view.image.Height() >= min.height);
    if (scaler != wanted.scaler) ChangePicture(wanted.binning, wanted.subsampling, scaler, view);
}

void CSensorBase::CheckAlternatingAreas(const AlternatingAreas &alternating) const
{
    Require(alternating.inUse <= AlternatingAreas::all && std::has_single_bit(alternating.inUse + 1));
    Require(!alternating || chip->AlternatesAreas(), error::notSupported);
    for (const AlternatingArea &alternate : alternating.areas)
        Require(alternate.x >= 0 && alternate.y >= 0 && alternate.frames >= 1 &&
                alternate.frames <= AlternatingArea::maxFrames && alternate.exposure >= 0 &&
                alternate.gain >= 0 && alternate.gain <= 100);
}

void CSensorBase::SetAlternatingAreas(const AlternatingAreas &alternating)
{
    CheckAlternatingAreas(alternating);
    Require(chip->AlternatesAreas() && !wanted.binning.bits && !wanted.scaler, error::notSupported);
    chip->Edit([&](Setup &next) { next.alternating = alternating; },
               alternating.inUse == wanted.alternating.inUse ? Frames::KeepRunning : Frames::RestartLive);
}

std::optional<Size> CSensorBase::CheckAoiList(std::span<AoiEntry> entries) const
{
    const AreaRules rules = chip->GetAreaRules();
    Require(rules.capacity && !wanted.binning.bits && !wanted.subsampling.bits, error::notSupported);
    Require(!wanted.mirror && !wanted.partial, error::notSupported);
    Require(entries.size() == rules.capacity);
    const std::optional<Size> size = rules.Check(entries);
    if (!size) return {};
    if (!Attempt([&] { CheckAoi(RectOf(0, 0, size->width, size->height)); })) {
        for (AoiEntry &entry : entries) // each could be right, but no picture can have their joined size
            if (entry.status & VX_AOI_IN_USE) entry.status = VX_AOI_IN_USE | VX_AOI_MISPLACED;
        return {};
    }
    // Other settings may exclude a list.
    chip->CheckEdit([&](Setup &next) { PutAreas(next, {true, {entries.begin(), entries.end()}}, *size); });
    return size;
}

void CSensorBase::SetAoiList(std::vector<AoiEntry> entries)
{
    const std::optional<Size> size = CheckAoiList(entries);
    Require(size.has_value());
    chip->Edit([&](Setup &next) { PutAreas(next, {true, entries}, *size); }, Frames::Stop);
}

void CSensorBase::SetBriefAoiList(std::vector<AoiEntry> entries)
{
    Require(!wanted.mirror && !wanted.partial && !wanted.alternating, error::notSupported);
    const std::optional<Size> size = chip->GetAreaRules().Check(entries);
    Require(size.has_value());
    chip->Edit([&](Setup &next) { PutAreas(next, {true, entries, true}, *size); }, Frames::Stop);
}

// Each stripe is cut to whole steps of the reduced image.
void CSensorBase::ChangeStripes(ModeWord binning, ModeWord subsampling, std::vector<AoiEntry> entries)
{
    const AreaRules rules = chip->GetAreaRules();
    const Size factors = FactorsOf(binning, subsampling);
    const int step = rules.step.height * factors.height;
    for (AoiEntry &entry : entries) {
        Require(entry.height == 0 || entry.height >= step);
        entry.y = RoundDown(entry.y, step);
        entry.height = RoundDown(entry.height, step);
    }
    const std::optional<Size> size = rules.Check(entries);
    Require(size.has_value());
    const auto change = [&](Setup &next) {
        next.binning = binning;
        next.subsampling = subsampling;
        PutAreas(next, {true, entries}, {size->width / factors.width, size->height / factors.height});
    };
    chip->Edit(change, Frames::Stop);
}

void CSensorBase::SetStripes(const AreaGrid::Strips &stripes)
{
    Require(!wanted.partial, error::notSupported);
    const AreaRules rules = chip->GetAreaRules();
    const int factor = FactorsOf(wanted.binning, wanted.subsampling).height, max = GetAoiLimits().max.height;
    std::vector<AoiEntry> entries;
    for (const auto &[top, lines] : stripes) {
        Require(top >= 0 && lines >= rules.minImage.height && lines <= max - top);
        entries.push_back({0, top * factor, rules.sensor.width, lines * factor, VX_AOI_IN_USE});
    }
    Require(entries.size() <= rules.capacity);
    entries.resize(rules.capacity);
    ChangeStripes(wanted.binning, wanted.subsampling, std::move(entries));
}

AreaGrid::Strips CSensorBase::GetStripes() const
{
    if (!wanted.areas.active) return {};
    const int factor = FactorsOf(wanted.binning, wanted.subsampling).height;
    AreaGrid::Strips stripes;
    for (const auto &[top, lines] : AreaGrid(wanted.areas.entries).rows)
        stripes[top / factor] = lines / factor;
    return stripes;
}

void CSensorBase::ResetAoiList()
{
    Require(wanted.areas.active, error::notSupported);
    const Size whole = GetAoiLimits().max;
    chip->Edit([&](Setup &next) { PutAreas(next, {false, next.areas.entries}, whole); }, Frames::Stop);
}

// For settings that were applied as a whole: fails unless their several areas and their partial readout are
// such as the setters could have made.
void CSensorBase::CheckReadout() const
{
    if (wanted.partial) {
        const auto rules = chip->GetPartialReadoutRules();
        Require(rules && !wanted.areas.active && !(wanted.binning.bits | wanted.subsampling.bits),
                error::notSupported);
        Require(rules->Fits(wanted.partial));
    }
    if (!wanted.areas.active) return;
    const AreaRules rules = chip->GetAreaRules();
    std::vector<AoiEntry> entries = wanted.areas.entries;
    Require(entries.size() == rules.capacity && rules.Check(entries) && entries == wanted.areas.entries);
}

void CSensorBase::SetBinning(ModeWord mode)
{
    Require((mode.bits & ~GetSupportedReductions().binning) == 0, error::notSupportedByCamera);
    Require(mode.HasOneFactorEach());
    mode = chip->BinningFor(mode);
    if (mode != wanted.binning) ChangeModes(mode, mode.bits ? ModeWord{} : wanted.subsampling);
}

void CSensorBase::SetSubsampling(ModeWord mode)
{
    Require((mode.bits & ~GetSupportedReductions().subsampling) == 0, error::notSupportedByCamera);
    Require(mode.HasOneFactorEach());
    if (mode != wanted.subsampling) ChangeModes(mode.bits ? ModeWord{} : wanted.binning, mode);
}

// The sensor's formats whose binning, subsampling and scaling the camera can do.
std::vector<ImageFormat> CSensorBase::GetImageFormats() const
{
    const Reductions modes = GetSupportedReductions();
    auto formats = chip->Formats();
    std::erase_if(formats, [&](const ImageFormat &format) {
        return (format.binning & ~modes.binning) || (format.subsampling & ~modes.subsampling) ||
               (format.scale > 1 && !chip->GetScalerRules());
    });
    return formats;
}

void CSensorBase::SetImageFormat(uint32_t id)
{
    const auto formats = GetImageFormats();
    const auto format = std::ranges::find(formats, id, &ImageFormat::id);
    Require(format != formats.end());
    const Size size = FindFormat(id, chip->GetModel().size).size;
    const Scaling scaler = format->scale > 1 ? Scaling{VX_SCALER_ON, format->scale} : Scaling();
    const auto scale = ScaleOf({format->binning}, {format->subsampling}, scaler);
    ChangePicture({format->binning}, {format->subsampling}, scaler,
                  ViewOf(RectOf(format->x, format->y, size.width, size.height), scale), PlaceAtAoi());
}

Rect CSensorBase::GetMeasuringArea(Measuring kind) const
{
    return wanted.measuring[static_cast<size_t>(kind)].value_or(wanted.area);
}

void CSensorBase::SetMeasuringArea(Measuring kind, std::optional<Rect> area)
{
    Require(!area || LiesInside(*area, wanted.area));
    chip->Edit([&](Setup &next) { next.measuring[static_cast<size_t>(kind)] = area; }, Frames::KeepRunning);
}

void CSensorBase::SetMirror(uint32_t effects)
{
    Require((effects & ~(VX_MIRROR_UP_DOWN | VX_MIRROR_LEFT_RIGHT)) == 0);
    if (effects == wanted.mirror) return;
    Require(!wanted.areas.brief, error::notSupported);
    const bool mirrorIsFixed = (wanted.partial && !chip->GetPartialReadoutRules()->takesMirror) ||
                               (wanted.areas.active && chip->Mirrors());
    Require(!effects || !mirrorIsFixed, error::unspecified);
    chip->Edit([&](Setup &next) { next.mirror = effects; },
               chip->Mirrors() ? Frames::Stop : Frames::KeepRunning);
}
