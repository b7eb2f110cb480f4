// How the settings are rounded to what the modules can do, and how they reach the module.
#include "device/sensor/stills/stillmodule.h"
#include "device/sensor/formats.h"
#include <cmath>

namespace sensor::stills {
namespace {

constexpr int64_t automaticModes[] = {0, 1, 2, 4};

// Rounds to the nearest step: a gain of 100 gives 8, and 6 gives 0.
int GainStep(int gain) { return static_cast<int>(gain * 0.08 + 0.5); }

} // namespace

// The comparison is made in 64 bits, so the entry -1 for an unused parameter matches no value, not
// even 0xFFFFFFFF. With repeated values the first one counts.
int CodeIn(Codes codes, uint32_t value)
{
    const auto found = std::ranges::find(codes, int64_t{value});
    Require(found != codes.end());
    return static_cast<int>(found - codes.begin());
}

StillModule::StillModule(const Traits &traits, uint16_t id, Board &board)
    : Programmed(traits.model, id, board), Module(traits.offers), traits(traits)
{
    state.automatics.running = autoExposure | autoGain;
    // This writes into the state itself, since `now` refers to state.module.
    now = offers.standard;
}

// ---- Formats

size_t StillModule::FormatIndex(const Rect &area) const
{
    // The index holds for the order of Formats only. A size that no format has fails here, so
    // callers may use the result without a check.
    const auto formats = Formats();
    const auto found =
        std::ranges::find(formats, Size{area.Width(), area.Height()},
                          [this](const auto &format) { return FindFormat(format.id, model.size).size; });
    Require(found != formats.end(), traits.unknownSize);
    return static_cast<size_t>(found - formats.begin());
}

// Each format shows the whole scene, so the place of an area is always the corner.
Rect StillModule::Align(const Rect &area) const
{
    Require(area.left == 0 && area.top == 0);
    Require(Formats()[FormatIndex(area)].captureModes & (state.triggered ? forStills : forLive),
            error::captureMode);
    return area;
}

// ---- Steps of time, gain and zoom

size_t StillModule::FirstNotBelow(std::span<const double> values, double value)
{
    // The last value is left out of the search, so the result is a valid index even if all are
    // below. The list must not be empty. A value up to 1e-5 above an entry still counts as that
    // entry.
    const auto found = std::lower_bound(values.begin(), values.end() - 1, value - rounding);
    return static_cast<size_t>(found - values.begin());
}

size_t StillModule::Nearest(std::span<const double> values, double value)
{
    const size_t above = FirstNotBelow(values, value);
    // Halfway between two entries the upper one wins. Values outside the list give its first or
    // last entry.
    return above && value - values[above - 1] < values[above] - value ? above - 1 : above;
}

std::span<const double> StillModule::ZoomFactors()
{
    static const auto factors = [] {
        std::array<double, 61> all;
        // Fifteen steps double the factor: step 0 is 1, step 15 is 2 and step 60 is 16.
        for (int step = 0; double &factor : all) factor = std::exp2(step++ / 15.0);
        return all;
    }();
    return factors;
}

Range StillModule::FrameTimes() const
{
    const double rate = HighestRate();
    // The step is the gap between the highest rate and half a frame less: at 30 frames a second
    // 1/29.5 - 1/30, about 0.00057 s.
    return {1 / rate, 1, 1 / (rate - 0.5) - 1 / rate};
}

Range StillModule::Exposures() const { return {shutters[0], LongestExposure(), 0.1}; }

// Zero, negative values and NaN all ask for the longest exposure. The division turns real time
// into the module's: 40 ms at slowness 2 looks for a shutter of 20 ms.
size_t StillModule::ShutterFor(double ms) const
{
    const double longest = LongestExposure();
    return Nearest(shutters, (ms > 0 ? std::min(ms, longest) : longest) / Slowness());
}

// Works from the rounded step, so it tells what the module really applies: gain 100 is step 8 and
// gives 200.
Amplification StillModule::AmplificationAt(int gain) const
{
    return {static_cast<uint32_t>(100.5 + 12.5 * GainStep(gain)), 1};
}

void StillModule::Derive()
{
    // The rate is settled first because the longest exposure below depends on it. With a rounding
    // of 0.25 the nearest half frame results: 14.8 becomes floor(30.1) / 2 = 15.
    state.frameRate =
        std::floor(2 * std::clamp(state.frameRate + traits.rateRounding, 1.0, HighestRate())) / 2;
    state.exposure = shutters[ShutterFor(state.exposure)] * Slowness();
    Require(!std::isnan(now.zoom));
    now.zoom = ZoomFactors()[ZoomStepFor(now.zoom)];

    // The check works on a copy, so the 0 for an unknown place stays in the settings and
    // UpdateFocus won't move the lens.
    ModuleSettings placed = now;
    if (!placed.lensPosition)
        placed.lensPosition = offers.lensPosition.min; // 0: nobody knows where the lens is
    offers.Check(placed);
    Require((state.automatics.running & ~(autoExposure | autoGain)) == 0, error::notSupported);
    Require(std::abs(now.compensation) <= ModuleSettings::maxCompensation);
    Require(!now.backlight || std::abs(now.compensation) <= 0.1, error::incompatibleSetting);
    Require(now.faces.max <= traits.maxFaces && now.faces.size <= 31);
    now.faces.size &= ~1U;
    // The result is dropped. Running it here refuses a bad value before anything is sent.
    Requests(); // fails for a value that has no code
}

// ---- The automatics

double StillModule::Exposure()
{
    // A reading of 0 means that the module couldn't tell, so the setting stands in.
    const double reached = Runs(autoExposure) && IsPowered() ? ReadExposure() : 0;
    return reached > 0 ? reached : state.exposure;
}

void StillModule::Switch(Function function, bool on)
{
    Require(function == autoExposure || function == autoGain, error::notSupported);
    const auto change = [&] {
        // Must come before the flag is cleared, because Exposure asks the module only while the
        // automatic runs. The picture thus keeps the exposure that was reached.
        if (function == autoExposure && !on) state.exposure = Exposure();
        uint32_t &running = state.automatics.running;
        running = on ? running | function : running & ~function;
    };
    Reprogram(change, Frames::KeepRunning);
}

// ---- The module

void StillModule::PowerUp()
{
    shown.reset();
    sent.clear();
    focus.reset();
    faces.reset();
    Boot();
}

int StillModule::FaceSearchCode() const
{
    constexpr int64_t angles[] = {0, 270, 90};
    // Adds 8 unless any posture will do: 90 degrees alone gives 2 | 8 = 10.
    return CodeIn(angles, now.faces.angle) | (now.faces.anyPosture ? 0 : 8);
}

std::vector<Request> StillModule::Requests() const
{
    // The bits are flipped in the unmirrored parameter: with 31, left-right gives 26 and both
    // directions give 16.
    const int mirror =
        (state.mirror & VX_MIRROR_LEFT_RIGHT ? 5 : 0) | (state.mirror & VX_MIRROR_UP_DOWN ? 10 : 0);
    const int red = int(now.balance[0]), blue = int(now.balance[1]);
    // Doubling and the change of sign can leave the range: -64 would give 128 and is cut to 127.
    const auto doubled = [](int offset) { return std::clamp(-2 * offset, -128, 127); }; // fits into a byte
    Request exposure{command::exposureMode, Runs(autoExposure) ? (Runs(autoGain) ? 0 : 4)
                                            : Runs(autoGain)   ? 3
                                                               : 2};
    // The register counts shutters from 1. It is left out while the exposure is automatic, so a
    // changed setting then causes no new command.
    if (!Runs(autoExposure))
        exposure.registers = {{traits.shutterRegister, 1 + int(ShutterFor(state.exposure))}};

    // Zoom counts down, from 64 for factor 1 to 4 for factor 16. With a manual balance, lamp value
    // 0 is looked up in place of the chosen lamp.
    std::vector<Request> requests = {
        {command::mirror, traits.unmirrored ^ mirror, report::mirrored},
        {command::gain, Runs(autoGain) ? 0 : GainStep(state.gains.master)},
        exposure,
        {command::automaticMode, CodeIn(automaticModes, now.automaticMode)},
        {command::metering, CodeIn(traits.meterings, now.lastMetering)},
        {command::backlight, now.backlight},
        {command::compensation, int(std::lround(3 * now.compensation))},
        {command::lamp, CodeIn(traits.lamps, now.balancesItself ? now.lamp : 0)},
        {command::balance,
         red || blue,
         0,
         {{traits.balanceRegister, doubled(red)}, {uint16_t(traits.balanceRegister + 1), doubled(blue)}}},
        {command::blackLevel, static_cast<int>(state.blackLevel * 7.5 / 255 + 0.5)},
        {command::sharpness, now.sharpness},
        {command::saturation, now.saturation},
        {command::zoom, 64 - int(ZoomStepFor(now.zoom)), traits.zoomReport},
    };
    std::ranges::move(OwnRequests(), std::back_inserter(requests));
    return requests;
}

void StillModule::Send(const Request &request)
{
    Request &held = sent[request.command];
    if (held == request) return;
    // Forgotten until all is sent: if a register or the command fails, the next Write tries again
    // instead of skipping it.
    held = {};
    for (const auto &[address, value] : request.registers) GetLink().Write(address, value);
    GetLink().Command(request.command, request.parameter, request.completion);
    held = request;
}

void StillModule::Write(Frames)
{
    // The rate is 0 for stills, so editing the frame rate then doesn't restart the stream.
    const Mode mode{{onChip.area.Width(), onChip.area.Height()},
                    state.triggered ? 0 : int(2 * state.frameRate),
                    state.triggered,
                    now.stabilizes,
                    OwnMode()};
    std::optional<Board::Pause> pause; // after it, a still that had to be left is taken again
    if (shown != mode) {
        pause.emplace(board);
        // Cleared before the module is touched, so a failure on the way makes the next Write show
        // the mode again.
        shown.reset();
        LeaveStill();
        Show(mode);
        shown = mode;
    }
    for (const Request &request : Requests()) Send(request);
    UpdateFocus();
    if (!now.faces.on) faces.reset();
}

void StillModule::UpdateFocus()
{
    // byItself is -1 and can't be taken for a position. Position 0 stops the search but moves
    // nothing.
    const int wanted = now.focusesItself ? byItself : now.lensPosition;
    if (focus != wanted) {
        focus.reset();
        GetLink().Command(command::focus, now.focusesItself ? continuous : noSearch);
        if (wanted > 0) MoveLens(wanted);
        focus = wanted;
    }
    lensPosition = now.lensPosition;
}

// Lets the module take a still only once focus and automatics are ready, where they are on.
int StillModule::StillParameter() const
{
    // Focus adds 4 and any running automatic adds 2, so both together give 6.
    return now.focusesItself << 2 | (state.automatics.running != 0) << 1;
}

} // namespace sensor::stills
