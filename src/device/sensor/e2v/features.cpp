// The numbers of vx_DeviceFeature that only the e2v sensors know.
#include "core/commands.h"
#include "device/sensor/e2v/e2v.h"

// Answers the device-feature numbers that belong to these sensors alone. Command looks a number up
// in the table `features`, which ties it to a static function of E2vFeatures, and hands everything
// else to the base class. A handler first tests that the sensor and its present mode have the
// feature, then that the value fits, and touches the state last, so that a value refused here
// leaves the state as it was. The templates give the same checks to props that need no rules of
// their own.
static_assert(sizeof(VxExposureWindowLimits) == 128);

namespace sensor {

struct E2vFeatures {
    using Chip = E2vSensor &;
    using Table = E2vSensor::WindowTable;
    using Windows = std::array<VxExposureWindow, ExposureWindow::maxCount>;

    static void Needs(bool what) { Require(what, error::notSupported); }

    // ---- Props that are set as they come

    static PropRange RangeOf(Chip chip, Prop prop)
    {
        // This has to come first, as the optional range is dereferenced below without a test.
        Needs(chip.Has(prop));
        return *chip.RangeOf(prop);
    }
    static void CheckInForce(Chip chip, Prop prop)
    {
        Needs(chip.Has(prop));
        // The log value and gain count only in manual log mode. GetStandard and GetRange don't
        // come through here, so defaults and ranges can be asked for in any mode.
        if (prop == Prop::LogValue || prop == Prop::LogGain) Needs(chip.IsLogManual());
        if (prop == Prop::ScannedLine) Needs(chip.Is(Prop::LineScan));
    }

    template <Prop prop> static int32_t GetStandard(Chip chip)
    {
        return int32_t(RangeOf(chip, prop).standard);
    }
    template <Prop prop> static VxIntegerRange GetRange(Chip chip)
    {
        const PropRange range = RangeOf(chip, prop);
        // The minimum may be negative: -2 goes through int32_t and arrives as 0xFFFFFFFE, which
        // the caller can read back as signed.
        return {uint32_t(int32_t(range.min)), uint32_t(range.max), 1};
    }
    template <Prop prop> static int32_t Get(Chip chip)
    {
        CheckInForce(chip, prop);
        return int32_t(chip.state[prop]);
    }
    template <Prop prop> static void Set(Chip chip, int32_t value)
    {
        CheckInForce(chip, prop);
        const PropRange range = RangeOf(chip, prop);
        Require(value >= range.min && value <= range.max);
        // Setting the present value again is accepted but does nothing, so it costs no
        // reprogramming.
        if (value != chip.state[prop]) chip.SetProp(prop, value);
    }

    static int32_t GetLineScan(Chip chip) { return Get<Prop::LineScan>(chip) * VX_LINE_SCAN_ON; }
    static void SetLineScan(Chip chip, uint32_t mode)
    {
        // Binning on the chip and a partial readout exclude line scan. The test comes before the
        // mode is looked at, so it also refuses a call that would switch line scan off.
        Needs(chip.Has(Prop::LineScan) && !chip.onChip.binning.bits && !chip.state.partial);
        Require(mode == 0 || mode == VX_LINE_SCAN_ON);
        Set<Prop::LineScan>(chip, mode != 0);
    }
    // Only the lowest byte counts, so 0x105 sets 5; Set then checks that byte against the range.
    static void SetRepeatedStart(Chip chip, uint32_t value) { Set<Prop::RepeatedStart>(chip, value & 0xFF); }
    static void SetAnalogOption(Chip chip, uint32_t value)
    {
        Needs(chip.row->analogOption);
        // 1 means on, any other value off. Once called, the option is no longer empty, and there
        // is no way back to "not chosen" from here.
        chip.Change(chip.state.analogOption, value == 1);
    }

    // ---- Windows of the exposure

    static VxExposureWindowLimits GetLimits(Chip chip)
    {
        constexpr double min = Table::minTime;
        Needs(chip.Has(Prop::WindowMode));
        const uint32_t clock = chip.PixelClock();
        // The least sum of the first pause and length grows as the pixel clock falls. At 50 MHz
        // and 10 ms of exposure it is 0.2 ms, which leaves at most 9.7999 ms for a pause and asks
        // for a first pause of at least 0.1 ms. Below 20 MHz half the sum would be 0.25 ms, so the
        // cap of 0.2 ms applies.
        const double all = chip.state.exposure, sum = clock < 20 ? 0.5 : clock < 70 ? 0.2 : 0.1;
        return {.pause = {min, std::min(all - sum - min, 50.0), min},
                .length = {min, all - min, min},
                .sum = {Table::minSum, all, min},
                .min_first_sum = sum,
                .min_first_pause = std::min(sum / 2, 0.2),
                .modes = 3,
                .count = Windows().size(),
                .reserved = {}};
    }

    static Windows GetWindows(Chip chip)
    {
        Needs(chip.Has(Prop::WindowMode));
        Windows windows{};
        for (size_t i = 0; const ExposureWindow &window : chip.state.windows) {
            // Goes by way of ticks, so the caller sees the rounded times and not those it once
            // set. A pause of 100 ticks and an end at 300 give 0.005 ms and 0.01 ms; unused
            // entries stay zero.
            const auto [end, pause] = Table::TicksOf(window);
            windows[i++] = {pause * Table::tick, (end - pause) * Table::tick};
        }
        return windows;
    }

    static void SetWindows(Chip chip, const Windows &windows)
    {
        // The limits follow from the exposure and pixel clock of this moment; a later change of
        // these isn't checked here.
        const VxExposureWindowLimits limits = GetLimits(chip);
        Needs(chip.state.triggered);
        std::vector<ExposureWindow> table;
        for (double sum = 0; const auto &[pause, length] : windows) {
            // The first entry with a zero ends the list, and later ones are ignored. A zero in the
            // first entry therefore clears all windows.
            if (pause == 0 || length == 0) break;
            sum += pause + length;
            // The sum runs on over all windows. Its lower limit thus matters for the first one,
            // while the upper limit keeps the end of the last one within the exposure.
            Require(sum >= limits.min_first_sum && sum <= limits.sum.max);
            Require(!table.empty() || pause >= limits.min_first_pause);
            table.push_back({pause, length});
        }
        // The table replaces the old one only after every entry has passed, never in part.
        chip.Reprogram([&] { chip.state.windows = table; }, Frames::RestartLive);
    }

    static void SetWindowMode(Chip chip, uint32_t mode)
    {
        Needs(chip.state.triggered && mode <= 3);
        // Modes 2 and 3 need an input line each: mode - 1 is the mask, 1 for bit 0 and 2 for bit
        // 1. Modes 0 and 1 need none.
        Needs(mode < 2 || (chip.board.Facts().inputLines & (mode - 1)));
        Set<Prop::WindowMode>(chip, static_cast<int32_t>(mode));
    }

    // ---- Two sensors

    template <uint32_t E2vState::*word, uint32_t max> static void SetOfTwins(Chip chip, uint32_t value)
    {
        Needs(chip.IsTwin());
        Require(value <= max);
        // The word and its highest value are template arguments, so one function serves both
        // twinOutput, 0 to 4, and selectedTwin, 0 to 2.
        chip.Adjust(static_cast<E2vState &>(chip.state).*word, value);
    }
    static E2vSensor::TwinLevels GetTwinLevels(Chip chip)
    {
        Needs(chip.IsTwin());
        const auto levels = chip.ReadTwinLevels();
        // The levels are read at each call, and a failed read is reported as an error instead of
        // giving old values.
        Require(levels.has_value(), error::unspecified);
        return *levels;
    }
    static void SetTwinLevels(Chip chip, E2vSensor::TwinLevels levels)
    {
        Needs(chip.IsTwin());
        chip.StoreTwinLevels(levels);
    }
};

namespace {

using F = E2vFeatures;

// The type of each handler's parameter or result is that of the caller's record, so changing it
// changes the interface. A number without a row here falls through to Sensor::Command.
constexpr CommandOf<E2vSensor &> features[] = {
    Row<F::SetLineScan>(VX_FEATURE_SET_LINE_SCAN),
    Row<F::GetLineScan>(VX_FEATURE_GET_LINE_SCAN),
    Row<F::Set<Prop::ScannedLine>>(VX_FEATURE_SET_SCANNED_LINE),
    Row<F::Get<Prop::ScannedLine>>(VX_FEATURE_GET_SCANNED_LINE),

    Row<F::GetStandard<Prop::LogMode>>(VX_FEATURE_GET_LOG_MODE_DEFAULT),
    Row<F::Get<Prop::LogMode>>(VX_FEATURE_GET_LOG_MODE),
    Row<F::Set<Prop::LogMode>>(VX_FEATURE_SET_LOG_MODE),
    Row<F::GetStandard<Prop::LogValue>>(VX_FEATURE_GET_LOG_VALUE_DEFAULT),
    Row<F::GetRange<Prop::LogValue>>(VX_FEATURE_GET_LOG_VALUE_RANGE),
    Row<F::Get<Prop::LogValue>>(VX_FEATURE_GET_LOG_VALUE),
    Row<F::Set<Prop::LogValue>>(VX_FEATURE_SET_LOG_VALUE),
    Row<F::GetStandard<Prop::LogGain>>(VX_FEATURE_GET_LOG_GAIN_DEFAULT),
    Row<F::GetRange<Prop::LogGain>>(VX_FEATURE_GET_LOG_GAIN_RANGE),
    Row<F::Get<Prop::LogGain>>(VX_FEATURE_GET_LOG_GAIN),
    Row<F::Set<Prop::LogGain>>(VX_FEATURE_SET_LOG_GAIN),

    Row<F::GetLimits>(VX_FEATURE_GET_EXPOSURE_WINDOW_LIMITS),
    Row<F::GetWindows>(VX_FEATURE_GET_EXPOSURE_WINDOWS),
    Row<F::SetWindows>(VX_FEATURE_SET_EXPOSURE_WINDOWS),
    Row<F::GetStandard<Prop::WindowMode>>(VX_FEATURE_GET_EXPOSURE_WINDOW_MODE_DEFAULT),
    Row<F::Get<Prop::WindowMode>>(VX_FEATURE_GET_EXPOSURE_WINDOW_MODE),
    Row<F::SetWindowMode>(VX_FEATURE_SET_EXPOSURE_WINDOW_MODE),

    Row<F::SetOfTwins<&E2vState::twinOutput, 4>>(VX_FEATURE_SET_TWIN_OUTPUT),
    Row<F::SetOfTwins<&E2vState::selectedTwin, 2>>(VX_FEATURE_SELECT_TWIN),
    Row<F::GetTwinLevels>(VX_FEATURE_GET_TWIN_BLACK_LEVELS),
    Row<F::SetTwinLevels>(VX_FEATURE_SET_TWIN_BLACK_LEVELS),

    Row<F::SetRepeatedStart>(VX_FEATURE_SET_REPEATED_START),
    Row<F::Get<Prop::RepeatedStart>>(VX_FEATURE_GET_REPEATED_START),
    Row<F::GetStandard<Prop::RepeatedStart>>(VX_FEATURE_GET_REPEATED_START_DEFAULT),
    Row<F::SetAnalogOption>(VX_FEATURE_SET_ANALOG_OPTION),
};

} // namespace

uint32_t E2vSensor::Features() const
{
    return row->shutterModes | VX_FEATURE_SUPPORTS_LOG_MODE |
           (Has(Prop::LineScan) ? VX_FEATURE_SUPPORTS_LINE_SCAN | VX_FEATURE_SUPPORTS_SCANNED_LINE : 0) |
           (Has(Prop::WindowMode) ? VX_FEATURE_SUPPORTS_EXPOSURE_WINDOWS : 0) |
           (Has(Prop::RepeatedStart) ? VX_FEATURE_SUPPORTS_REPEATED_START : 0);
}

void E2vSensor::Command(Group group, uint32_t number, std::span<std::byte> record)
{
    // The test for the group comes first, since the numbers in the table have a meaning only
    // within Group::Feature.
    if (group != Group::Feature || !HasCommand(features, number))
        return Sensor::Command(group, number, record);
    RunCommand(features, {}, *this, number, record);
}

} // namespace sensor
