/*
 * Takes the camera's requests to the sensor, checks them and hands them to the chip object as
 * edits of its settings. Setters such as those for exposure and frame rate return the value from
 * the wanted settings after the edit, as the chip may have adjusted it. Single setters check just
 * their own value, while Apply checks a whole set. Changes to the picture come back through
 * Announce, which passes them on to the rest of the camera, or only to the board while settings
 * are temporary.
 */
#include "device/sensor/base.h"
#include "devicedriver/cameraname.h"
#include <algorithm>
#include <bit>
#include <cmath>

using namespace sensor;

CSensorBase::CSensorBase(Owner &owner, uint16_t sensorId)
    : owner(owner), chip(MakeSensor(sensorId, owner)), boardModes(ReadBoardModes())
{
    // The chip gets this object only here, when all members exist. The settings collected next are
    // kept as the standard ones.
    chip->Attach(*this);
    standard = chip->Collect();
}

std::string CSensorBase::Name() const
{
    const BoardFacts &facts = owner.Facts();
    return CameraName(chip->GetModel().type, chip->Id(), facts.type, facts.subType);
}

bool CSensorBase::IsOwnI2cAddress(int address) const
{
    constexpr int ofSensors[] = {16, 72, 93}, ofBoards[] = {60, 80, 82, 85, 92, 105}, ofUsb3Boards = 73;
    const BoardFacts &facts = owner.Facts();
    const int memory = facts.secondLink ? 33 : facts.persistentMemory ? 32 : 0;
    // The test for a nonzero address matters because memory is 0 on boards without such a memory;
    // address 0 would match otherwise.
    return std::ranges::count(ofSensors, address) || std::ranges::count(ofBoards, address) ||
           (address == ofUsb3Boards && facts.IsUsb3()) ||
           (address && (address == memory || std::ranges::count(chip->GetModel().i2cAddresses, address)));
}

// ---- Life

void CSensorBase::SensorInitialize()
{
    untouched = false;
    chip->Restart();
    // Cleared only after the restart has succeeded. If it throws, a sensor in standby still counts
    // as asleep.
    standby = false;
}

void CSensorBase::SetCameraStandby(bool on)
{
    if (on == standby) return;
    Require(HasStandby(), error::notSupportedByCamera);
    // Waking up is a full start of the sensor, not just the reverse of switching it off.
    if (!on) return SensorInitialize();
    // Stays so if the sensor can neither sleep nor start again: the next capture then tries to wake it.
    standby = true;
    untouched = false;
    // If switching off fails, the sensor is started again, and that clears the standby flag set
    // above.
    ChangeOrUndo([this] { chip->SwitchOff(); }, [this] { SensorInitialize(); });
}

void CSensorBase::PrepareCapture()
{
    // Wakes the sensor before its outstanding changes are settled.
    SetCameraStandby(false);
    chip->Settle();
}

void CSensorBase::CheckValues(const Settings &next)
{
    // These checks look at the values alone or ask whether a function exists. Those that need the
    // chip's ranges are in the callback of Apply.
    Require(next.frameRate > 0 && next.exposure >= 0 && next.partial.lines > 0);
    Require(next.binning.HasOneFactorEach() && next.subsampling.HasOneFactorEach());
    // Binning and subsampling exclude each other.
    Require(!next.binning.bits || !next.subsampling.bits);
    Require((next.mirror & ~(VX_MIRROR_UP_DOWN | VX_MIRROR_LEFT_RIGHT)) == 0);
    for (const int gain : {next.gains.master, next.gains.red, next.gains.green, next.gains.blue})
        Require(gain >= 0 && gain <= 100);
    Require((!next.hdr.on || GetHdr()) && (!next.automatics.running || GetAutomatics()), error::notSupported);
    CheckScaler(next.scaler);
    CheckAlternatingAreas(next.alternating);
}

void CSensorBase::EvaluateWith(const Settings &settings, const std::function<void()> &action)
{
    CheckValues(settings);
    chip->EvaluateWith(settings, action);
}

void CSensorBase::Apply(const Settings &next)
{
    CheckValues(next);
    // The callback leaves it to the chip when to run these checks, as they ask it for ranges that
    // can depend on other settings.
    chip->Apply(next, [&] {
        CheckAoi(next.area);
        CheckTestImage(next.test);
        CheckReadout();
        for (size_t prop = 0; prop < next.props.size(); prop++)
            CheckProp(static_cast<Prop>(prop), next.props[prop]);
    });
}

void CSensorBase::WithTemporarySettings(const std::function<void()> &action)
{
    chip->Settle(); // first, as the rest of the camera has to hear of it
    // Lasts to the end of the method, so it also covers the way back to the old settings.
    const Board::Pause pause(owner);
    const Settings before = chip->Collect();
    temporary = true;
    // Both steps turn exceptions into codes, so the old settings return even if the action fails.
    // The flag stays on until then, which keeps the way back from being announced to the whole
    // camera.
    const KEM_RETURN_CODE code = CodeOf(action), end = CodeOf([&] { chip->MoveBack(before); });
    temporary = false;
    // If both steps failed, the caller gets the error of the action.
    Require(code == error::none, code);
    Require(end == error::none, end);
}

void CSensorBase::Announce(Frames frames, bool restarted)
{
    // The picture is brought up to date before anyone hears of the change, also for temporary
    // settings.
    picture.place = wanted.placeAtAoi.Of(picture.area);
    picture.padding = chip->Padding();
    picture.mirror = wanted.mirror;
    if (temporary) return announcer.AnnounceToBoard(restarted);
    announcer.Announce(frames, restarted);
}

void CSensorBase::OnColorMode()
{
    DropWhatNoLongerFits();
    chip->OnColorMode();
    FitArea(); // the least height is larger in colour than for raw samples
    announcer.OnColorModeChanged();
}

// ---- Time

void CSensorBase::SetPixelClock(uint32_t mhz)
{
    const BoardFacts &facts = owner.Facts();
    // Rounds down to a clock that the board can take: with a step of 5, 143 becomes 140. As this
    // comes first, a request that rounds to the present clock changes nothing.
    if (facts.fullRateLink && !facts.extendedLogic) mhz -= mhz % facts.ClockStep(mhz);
    if (mhz == wanted.clockMHz) return;
    const Clocks clocks = chip->PixelClocks();
    // A step of 0 means a list of single clocks, which must contain the value. Otherwise there is
    // a range, whose upper end the unlocked clock can raise.
    Require(clocks.step ? mhz >= clocks.min && mhz <= std::max(clocks.max, clocks.unlocked)
                        : std::ranges::count(clocks.list, mhz) != 0);
    // A value inside the range but between two steps gets an error of its own. With a minimum of 7
    // and a step of 2, 10 is refused and 11 taken.
    Require(!clocks.step || (mhz - clocks.min) % clocks.step == 0, error::notSupported);
    chip->Edit([&](Setup &next) { next.clockMHz = mhz; }, Frames::Stop);
}

double CSensorBase::SetFrameRate(double framesPerSecond)
{
    Require(framesPerSecond > 0);
    chip->SetFrameRate(framesPerSecond);
    return wanted.frameRate;
}

double CSensorBase::SetExposure(double milliseconds)
{
    Require(milliseconds >= 0);
    chip->Edit([&](Setup &next) { next.exposure = milliseconds; }, Frames::KeepRunning);
    // After the edit, so that the flash is worked out from the exposure really reached.
    if (chip->FlashFollowsExposure()) owner.SetFlash(chip->GlobalFlash());
    return wanted.exposure;
}

// Derives the timing even if only the kind of trigger has changed, as it may depend on that.
void CSensorBase::SetTrigger(bool on)
{
    chip->Edit([&](Setup &next) { next.triggered = on; },
               on == wanted.triggered ? Frames::KeepRunning : Frames::Stop);
}

void CSensorBase::CheckTrigger(uint32_t mode) const
{
    Require(chip->TakesPartialReadout(wanted.partial, mode), error::notSupported);
    const bool on = mode & VX_TRIGGER_KIND_MASK;
    // A mode that leaves the trigger as it is needs no trial edit.
    if (on != wanted.triggered) chip->CheckEdit([=](Setup &next) { next.triggered = on; });
}

// ---- Signal

Gains CSensorBase::GetHardwareGains()
{
    Gains gains = wanted.gains;
    // While the sensor regulates the gain, the master setting is outdated, so the reached one
    // replaces it in the copy. The colour gains stay as set.
    if (wanted.automatics.running & (Automatics::autoGain | Automatics::autoBoth))
        gains.master = GetAutomatics()->ReachedGain();
    return gains;
}

void CSensorBase::SetHardwareGain(const Gains &gains)
{
    chip->Edit([&](Setup &next) { next.ChangeGains(gains); }, Frames::KeepRunning);
}

void CSensorBase::SetBlackLevel(bool automatic, uint8_t offset)
{
    chip->Edit([&](Setup &next) { next.automaticBlackLevel = automatic, next.blackLevel = offset; },
               chip->GetModel().blackLevelKinds.restartsLive ? Frames::RestartLive : Frames::KeepRunning);
}

uint32_t CSensorBase::GetSupportedTestImages() const { return chip->TestImages() | owner.TestImages(); }

static std::pair<uint32_t, uint32_t> TestImageRangeOfBoard(uint32_t image)
{
    return {0, image == VX_TEST_IMAGE_CHESSBOARD ? 7 : 0};
}

std::pair<uint32_t, uint32_t> CSensorBase::GetTestImageValueRange(uint32_t image) const
{
    const Model &row = chip->GetModel();
    // Images of the sensor come first, also if the board has the same one. An upper end of 0 means
    // that the image takes no value, which some models report as an error.
    if (image & row.testImages) {
        const auto range = chip->TestImageRange(image);
        Require(range.second || row.withoutTestValue == error::none, row.withoutTestValue);
        return range;
    }
    Require(row.byBoard.testRanges || (image && owner.Facts().HasNewerLogic()), error::notSupportedByCamera);
    Require((image & owner.TestImages()) != 0);
    // Of the board's images only the chessboard takes a value, from 0 to 7.
    Require(image == VX_TEST_IMAGE_CHESSBOARD, error::notSupported);
    return TestImageRangeOfBoard(image);
}

void CSensorBase::CheckTestImage(const TestImage &test) const
{
    if (test.image == 0) return;
    const bool bySensor = test.image & chip->GetModel().testImages;
    // Exactly one image may be chosen, so combined bits are refused even if each is supported.
    Require(std::has_single_bit(test.image) && (bySensor || (test.image & owner.TestImages())),
            error::notSupportedByCamera);
    const auto [min, max] = bySensor ? chip->TestImageRange(test.image) : TestImageRangeOfBoard(test.image);
    // An image without a range ignores its value, so any value passes.
    Require(min == max || (test.value >= min && test.value <= max));
}

void CSensorBase::SetSensorTestImage(uint32_t image, uint32_t value)
{
    constexpr uint32_t picturesWithGains = VX_TEST_IMAGE_BOARD_2 | VX_TEST_IMAGE_BOARD_3;
    // False for image 0 and for the two board images, so choosing one of these brings the saved
    // gains back.
    const bool plain = chip->GetModel().quirks.plainTestImages && (image & ~picturesWithGains);
    CheckTestImage({image, value});
    if (wanted.test == TestImage{image, value}) return;
    const auto change = [&](Setup &next) {
        next.test = {image, value};
        // Saves the gains only once, so that going from one plain image to another doesn't replace
        // them with the reduced ones. Master 50 and red 20 become master 50 and red 0, and return
        // with the first image that isn't plain.
        if (plain && !next.gainsBeforeTestImage)
            next.gainsBeforeTestImage = std::exchange(next.gains, {.master = next.gains.master});
        else if (!plain && next.gainsBeforeTestImage)
            next.gains = *std::exchange(next.gainsBeforeTestImage, {});
    };
    chip->Edit(change, Frames::Stop);
}

void CSensorBase::CheckProp(Prop prop, double value) const
{
    const auto range = chip->RangeOf(prop);
    // Apply goes through all properties, so one that the sensor lacks must pass as long as it is
    // 0.
    if (!range) return Require(value == 0, error::notSupportedByCamera);
    Require(value >= range->min && value <= range->max);
    // Steps count from the minimum: with a minimum of 1 and a step of 2, 3 passes and 4 doesn't. A
    // step of 0 allows any value in the range.
    Require(range->step == 0 || std::fmod(value - range->min, range->step) == 0);
}

void CSensorBase::Set(Prop prop, double value)
{
    CheckProp(prop, value);
    // The check above also runs for an unchanged value, but the chip hears only of real changes.
    if (value != wanted[prop]) chip->SetProp(prop, value);
}

void CSensorBase::Command(Group group, uint32_t number, std::span<std::byte> record)
{
    // Features are handled by this class, all other groups by the chip.
    if (group == Group::Feature) return DeviceFeature(number, record);
    chip->Command(group, number, record);
}
