// The part of the sensor layer that tells where the pixels of its picture come from.
#include "device/sensor/announcer.h"
#include "device/sensor/timinggenerator.h"
#include <utility>

using namespace sensor;

// Works out how each pixel of a picture maps back to columns and lines of the sensor. GetOrigin
// first derives one strip per axis from the rectangle that the chip sends, then replaces the
// strips when areas or a partial readout are active. BoardRepairs supplies the number of hot
// pixels that the board may repair. Both only read the settings, so an Origin holds for the moment
// of the call.
size_t Announcer::BoardRepairs() const
{
    using Chunk = devicedriver::HotPixelChunk;
    const BoardFacts &facts = owner.Facts();
    if (!facts.Has(Chunk::ability) || facts.Kind().newerNetwork) return 0;
    const bool raw = !owner.ConvertsInCamera();
    if (raw && (facts.fullRateLink || !chip.Kind().hotPixels.boardRepairsRaw)) return 0;
    return facts.fullRateLink ? Chunk::mostWithTrailer : Chunk::mostPixels;
}

Origin Announcer::GetOrigin() const
{
    const PixelShifts shifts = chip.HotPixelShifts();
    const uint32_t mirror = (wanted.mirror & chip.Mirrors()) | Turned();
    const auto axis = [&](int (ModeWord::*factor)() const, int first, int size, uint32_t mirrorBit,
                          const PixelShift &shift) {
        const auto of = [=](ModeWord mode) { return (mode.*factor)(); };
        // The board's share is divided out, so that binning is the chip's alone. With 4 wanted and
        // 2 done by the board, the chip bins by 2, and without subsampling 640 sent columns cover
        // 1280 of the sensor.
        const int binning = of(wanted.binning) / of(picture.boardBinning);
        const int byChip = binning * of(wanted.subsampling) / of(picture.boardSubsampling);
        return Origin::Axis{.strips = {{first * byChip, size * byChip}},
                            .mirrored = (mirror & mirrorBit) != 0,
                            .binning = binning,
                            .boardBinning = of(picture.boardBinning),
                            .subsampling = of(wanted.subsampling),
                            .shift = shift,
                            .scale = wanted.scaler.factor};
    };
    const Rect &sent = picture.sent;
    Origin origin{.x = axis(&ModeWord::FactorX, sent.left, sent.Width(), VX_MIRROR_LEFT_RIGHT, shifts.x),
                  .y = axis(&ModeWord::FactorY, sent.top, sent.Height(), VX_MIRROR_UP_DOWN, shifts.y),
                  .size = {picture.area.Width(), picture.area.Height()},
                  .bayer = chip.Colors() == formats::ColorKind::Bayer,
                  .binningKeepsColors = wanted.binning.bits && chip.IsColor() &&
                                        chip.SupportedReductions().binningKind == keepsColors,
                  .boardRepairs = BoardRepairs()};
    origin.factory = FactoryRulesOf(chip.GetTimingGenerator());
    origin.y.skipsPairs = picture.order.group && !wanted.partial; // one line of each exposure
    if (wanted.areas.active) {
        const AreaGrid grid(wanted.areas.entries);
        origin.x.strips = grid.columns;
        origin.y.strips = grid.rows;
        // The exchange empties the strips before new ones go in, so none is scaled twice. With
        // binning 2, a strip of 50 at 100 becomes one of 100 at 200.
        if (wanted.areas.brief) // it counts pixels of the image
            for (Origin::Axis *one : {&origin.x, &origin.y})
                for (const auto &[first, size] : std::exchange(one->strips, {}))
                    one->strips[first * one->binning] = size * one->binning;
    } else if (const PartialReadout &partial = wanted.partial) {
        origin.y.repeats = true;
        // A second place of 0 means that there is none, and then a single strip is repeated.
        origin.y.strips = {{partial.first, partial.LinesAtEachPlace()}};
        if (partial.second) origin.y.strips[partial.second] = partial.LinesAtEachPlace();
    }
    return origin;
}
