/*
 * Compares the sensor's present settings with what was told last, kept in reported, and passes the
 * differences on to the owner and, through its driver, to the board. Announce is the full path:
 * the picture and its origin come first, then mirror and shutter, the board and the times, and
 * OnSensorChanged closes it. OnColorModeChanged is a short path that renews the origin alone.
 */
#include "device/sensor/announcer.h"
#include "device/sensor/programmed.h"
#include "device/sensor/timinggenerator.h"
#include "devicedriver/abilityrecords.h"
#include <utility>

namespace sensor {

void Announcer::Announce(Frames frames, bool restarted)
{
    // Empties all records but two: AnnounceToBoard decides itself about the test image, and it
    // needs the old abilities to know which ones to overwrite with zeros.
    if (restarted) reported = {.test = reported.test, .abilities = reported.abilities};
    // Has to be worked out before the picture is sent, as sending brings reported.picture up to
    // date and the difference would be gone.
    const bool moved = frames != Frames::KeepRunning || reported.picture != picture || !reported.origin;
    SendIfChanged(reported.picture, picture, [this](const PictureGeometry &next) { owner.SetPicture(next); });
    if (moved) AnnounceOrigin(frames == Frames::Move);
    owner.SetGainFactor(chip.GainFactors(wanted.gains.master)[0]);
    SendIfChanged(reported.mirror, chip.MirroredByConversion(),
                  [this](uint32_t rest) { owner.SetMirror(rest); });
    if (chip.Has(Prop::ShutterMode))
        SendIfChanged(reported.globalShutter, chip.IsShutterGlobal(),
                      [this](bool on) { owner.SetFlashForGlobalShutter(on); });
    if (chip.Has(Prop::GlobalShutter))
        SendIfChanged(reported.globalShutter, chip.Is(Prop::GlobalShutter), [this](bool on) {
            owner.SetGlobalShutterFlag(on);
            // With a global shutter some chips can't delay the trigger, so a delay set earlier
            // ends here.
            if (!chip.TakesTriggerDelay()) owner.EndTriggerDelay();
        });
    AnnounceToBoard(restarted);
    owner.SetTriggerTimes(chip.TriggerTiming());
    owner.SetMinTimeout(chip.GetModule() ? chip.GetModule()->MinTimeout() : 0);
    owner.SetTiming(wanted.automatics.running ? chip.Exposures().max : wanted.exposure, wanted.frameRate);
    owner.OnSensorChanged(frames, restarted);
}

void Announcer::OnColorModeChanged()
{
    // Does nothing before the first origin has been told, or if the number of repairable pixels
    // stays the same.
    if (reported.origin && reported.origin->boardRepairs != BoardRepairs()) AnnounceOrigin();
}

void Announcer::AnnounceOrigin(bool moves)
{
    Origin origin = GetOrigin();
    // While frames go on, the board only knows the place at which the area lay when capture began.
    if (moves) origin.boardRepairs = 0;
    // A 0 set above is kept in reported too, so the next announcement without a move finds a
    // difference and sends the real number again.
    SendIfChanged(reported.origin, origin, [this](const Origin &next) { owner.SetOrigin(next); });
}

size_t Announcer::BoardRepairs() const
{
    using Chunk = devicedriver::HotPixelChunk;
    const BoardFacts &facts = owner.Facts();
    if (!facts.Has(Chunk::ability) || facts.Kind().newerNetwork) return 0;
    const bool raw = !owner.ConvertsInCamera();
    // Raw images are repaired only off the full-rate link and on models that allow it; converted
    // ones always are, up to the limit of the link.
    if (raw && (facts.fullRateLink || !chip.GetModel().hotPixels.boardRepairsRaw)) return 0;
    return facts.fullRateLink ? Chunk::maxWithTrailer : Chunk::maxPixels;
}

Origin Announcer::GetOrigin() const
{
    const PixelShifts shifts = chip.HotPixelShifts();
    // Two mirrorings on the same axis cancel each other, hence the exclusive or.
    const uint32_t mirror = wanted.mirror ^ chip.MirroredByConversion();
    const auto axis = [&](int (ModeWord::*factor)() const, int first, int size, uint32_t mirrorBit,
                          const PixelShift &shift) {
        const auto of = [=](ModeWord mode) { return (mode.*factor)(); };
        // Divides out what the board does, to get from the picture that is sent to pixels of the
        // chip. With binning 4, of which the board does 2, and subsampling 2 by the chip, binning
        // is 2 and byChip 4: a picture of 320 columns from 100 on covers 1280 columns from 400 on.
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
                  .testImage = wanted.test.image != 0,
                  .bayer = chip.Colors() == formats::ColorKind::Bayer,
                  .binningKeepsColors = wanted.binning.bits && chip.IsColor() &&
                                        chip.SupportedReductions().binningKind == keepsColors,
                  .boardRepairs = BoardRepairs()};
    origin.x.strips = {{chip.FirstColumn(), origin.x.strips.begin()->second}};
    origin.factory = FactoryRulesOf(chip.GetTimingGenerator());
    origin.y.skipsPairs = picture.order.group && !wanted.partial; // a pair has a line of each exposure
    if (wanted.areas.active) {
        // Several areas replace the single strip on both axes. In the brief form with binning 2, a
        // strip of 50 pixels at 100 becomes one of 100 at 200.
        const AreaGrid grid(wanted.areas.entries);
        origin.x.strips = grid.columns;
        origin.y.strips = grid.rows;
        if (wanted.areas.brief) // the older form counts pixels of the image
            for (Origin::Axis *one : {&origin.x, &origin.y})
                for (const auto &[first, size] : std::exchange(one->strips, {}))
                    one->strips[first * one->binning] = size * one->binning;
    } else if (const PartialReadout &partial = wanted.partial) {
        origin.y.repeats = true;
        origin.y.strips = {{partial.first, partial.LinesAtEachPlace()}};
        if (partial.second) origin.y.strips[partial.second] = partial.LinesAtEachPlace();
    }
    return origin;
}

// Here restarted only concerns the test image and the abilities; the other records are compared as
// they stand, and Announce has emptied them before.
void Announcer::AnnounceToBoard(bool restarted)
{
    CDriver &driver = owner.Driver();
    SendIfChanged(reported.clockMHz, wanted.clockMHz,
                  [&](uint32_t mhz) { driver.Control(devicedriver::Request::Clock, mhz); });
    const auto factor = [this](int gain) { return chip.ColorGainByBoard(gain).value_or(1); };
    // Once the chip has taken the gains over, the board has to be told that its own are 1.
    if (chip.IsColor() && (chip.ColorGainByBoard(0) || reported.colorGains))
        SendIfChanged(
            reported.colorGains,
            {factor(wanted.gains.red), factor(wanted.gains.green), factor(wanted.gains.blue)},
            [this](const auto &factors) { owner.SetColorGains(factors[0], factors[1], factors[2]); });

    // Cameras that measure brightness and colours themselves count the area for it from the frame's corner.
    const auto tellArea = [&](Measuring kind, uint32_t ability) {
        SendIfChanged(
            reported.measuring[static_cast<size_t>(kind)], chip.MeasuredInFrame(kind), [&](const Rect &area) {
                if (owner.Facts().Has(ability))
                    driver.WriteAbility(ability, std::array{1, area.left, area.right, area.top, area.bottom});
            });
    };
    tellArea(Measuring::Brightness, ability::brightnessArea);
    tellArea(Measuring::WhiteBalance, ability::balanceArea);

    // An image that the chip can't make itself is passed on as wanted; otherwise the chip says
    // what the board has to add.
    const TestImage test =
        wanted.test.image & ~chip.GetModel().testImages ? wanted.test : chip.TestImageByBoard();
    if (restarted && owner.TestImages())
        reported.test.reset(); // the last application may have left a test image on
    SendIfChanged(reported.test, test, [this](const TestImage &next) {
        const bool ofSensor = next.image & chip.GetModel().testImages;
        owner.SetTestImage(next.image, ofSensor ? 0 : next.value, ofSensor ? next.value : 0);
    });

    auto abilities = wanted.boardAbilities;
    // An ability told earlier but no longer wanted gets zeros of the same length, while wanted
    // ones keep their payload. The zeros are recorded as well, so they are written once and then
    // again only after a restart.
    for (const auto &[ability, payload] : reported.abilities)
        abilities.try_emplace(ability, payload.size()); // zeros
    for (const auto &[ability, payload] : abilities) {
        if (!restarted && reported.abilities.contains(ability) && reported.abilities[ability] == payload)
            continue;
        driver.WriteAbility(ability, payload);
        reported.abilities[ability] = payload;
    }
}

} // namespace sensor
