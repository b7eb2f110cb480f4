// Pixel clocks of a CMOSIS sensor, and the timing of its frames.
#include "device/sensor/cmosis/cmosis.h"
#include "device/sensor/linetiming.h"
#include "formats/formats.h"

namespace sensor {

using namespace cmosis;

namespace {

constexpr double exposedOverhead = 0.43; // the part of a frame's overhead that still gathers light
constexpr double longestFrame = 0.5;     // s

} // namespace

// ---- Depth and pixel clock

uint8_t CmosisSensor::DepthFor(uint32_t mode) const
{
    // More than 8 bits in the first channel need 12 bits from the chip, and so does a sensor that
    // has slow clocks only.
    return HasSlowClocksOnly() || formats::LayoutOf(mode).bits[0] > 8 ? VX_BIT_DEPTH_12 : VX_BIT_DEPTH_10;
}

uint8_t CmosisSensor::Depth() const
{
    // A BitDepth of 0 means that the depth follows the colour mode.
    return Is(Prop::BitDepth) ? static_cast<uint8_t>(state[Prop::BitDepth]) : DepthFor(board.ColorMode());
}

std::vector<uint32_t> CmosisSensor::AllClocks(uint8_t depth) const
{
    // The list is built in ascending order. PixelClocks relies on this when it takes the front as
    // the slowest clock, and Converters when it takes the back as the fastest.
    const bool newerNetwork = board.Facts().Kind().newerNetwork;
    if (newerNetwork && row->fewClocksOnNewerNetwork)
        return depth == VX_BIT_DEPTH_10 ? std::vector<uint32_t>{38, 60, 88, 120}
                                        : std::vector<uint32_t>{33, 60};
    std::vector<uint32_t> list{depth == VX_BIT_DEPTH_10 ? 38u : 33u};
    // It goes on to the next multiple of the step, so an odd start falls into line: 33 with step 5
    // is followed by 35, 40 and so on up to 80.
    const auto upTo = [&](uint32_t last, uint32_t step) {
        while (list.back() < last) list.push_back((list.back() / step + 1) * step);
    };
    if (depth == VX_BIT_DEPTH_10) {
        upTo(newerNetwork ? 60 : 72, 2);
        upTo(144, 4);
        upTo(344, 8);
        std::erase(list, 312u);
    } else {
        upTo(80, 5);
        upTo(compatible ? 160 : 150, 10);
    }
    return list;
}

Clocks CmosisSensor::PixelClocks() const
{
    const bool newerNetwork = board.Facts().Kind().newerNetwork, tenBits = Depth() == VX_BIT_DEPTH_10;
    const formats::PixelLayout &layout = formats::LayoutOf(board.ColorMode());
    const bool convertsInCamera = board.ConvertsInCamera() && (IsColor() || layout.family != layout.Grey);
    const bool scans = state.partial.mode == PartialReadout::freeRunning;
    // The first limit that applies wins, so a sensor with slow clocks stays at 35 MHz even while
    // it scans.
    const uint32_t max = HasSlowClocksOnly()  ? 35
                         : scans              ? newerNetwork ? 120 : 80
                         : IsOnOlderNetwork() ? 84
                                              : UINT32_MAX;
    std::vector<uint32_t> offered = AllClocks(Depth());
    std::erase_if(offered,
                  [&](uint32_t mhz) { return mhz > max || (convertsInCamera && NeedsFastLink(mhz)); });
    // The limits can rule out everything. The slowest clock then remains, so that the list is
    // never empty.
    if (offered.empty()) offered = {AllClocks(Depth()).front()};
    const uint32_t standard = HasSlowClocksOnly()  ? 33
                              : IsOnOlderNetwork() ? 80
                              : newerNetwork       ? tenBits ? 120 : 60
                                                   : 160;
    return Clocks::Of(std::move(offered), standard);
}

// If a new depth doesn't have the present clock, it begins with the standard one.
void CmosisSensor::DeriveClock()
{
    const Clocks clocks = PixelClocks();
    // The exchange stores the new depth and also tells whether it differs from the old one.
    // Divider reads state.depth, so the depth has to be stored even when the clock stays.
    const bool otherDepth = std::exchange(state.depth, Depth()) != Depth();
    if (!std::ranges::count(clocks.list, state.clockMHz))
        state.clockMHz = otherDepth ? clocks.standard : clocks.Nearest(state.clockMHz);
}

uint8_t CmosisSensor::Divider() const
{
    const bool newerNetwork = board.Facts().Kind().newerNetwork;
    const uint32_t maxOnTwoLanes = state.depth == VX_BIT_DEPTH_10 ? newerNetwork ? 60 : 80
                                   : newerNetwork                 ? 50
                                   : compatible                   ? 80
                                                                  : 75;
    // Up to 160 MHz the divider is 4, above that 8. With 10 bits on a USB camera, 80 MHz is
    // divided by 2 and 160 MHz by 4, so the sensor runs at 40 MHz both times.
    return state.clockMHz <= maxOnTwoLanes ? 2 : state.clockMHz <= 160 ? 4 : 8;
}

double CmosisSensor::SensorClock() const
{
    // The clock listed as 33 is really 32.5 MHz, so the sensor gets 16.25 MHz.
    return (state.clockMHz == 33 ? 32.5 : state.clockMHz) / Divider();
}

// A new colour mode also chooses the depth.
void CmosisSensor::OnColorMode()
{
    const uint32_t mode = board.ColorMode();
    // Only a mode that differs from the last one chooses the depth anew. Otherwise a depth that
    // was set stays.
    const uint8_t depth = std::exchange(colorMode, mode) != mode ? DepthFor(mode) : Depth();
    // The clock is checked even if the depth stays, because conversion in the camera can rule out
    // clocks that need a fast link.
    if (depth == state.depth && std::ranges::count(PixelClocks().list, state.clockMHz)) return;
    Reprogram([&] {
        // A BitDepth of 0 isn't replaced, or the depth would stop following the colour mode.
        if (Is(Prop::BitDepth)) state[Prop::BitDepth] = depth;
    });
}

uint32_t CmosisSensor::Converters(uint32_t mode, uint32_t mask) const
{
    const formats::PixelLayout &layout = formats::LayoutOf(mode);
    // A result of 0 leaves no converter for the mode. The later steps only take the hardware
    // converter out of the mask.
    if (!layout.raw && IsColor() && onChip.area.Height() == 2 && !state.partial) return 0;
    const uint32_t format = formats::FormatOf(mode);
    const bool deep = layout.bits[0] > 8, slow = HasSlowClocksOnly();
    if (board.Facts().extendedLogic && format >= VX_CM_BGR10_PACKED && format <= VX_CM_BGRA12_UNPACKED &&
        state.clockMHz > AllClocks(VX_BIT_DEPTH_12).back())
        return 0;
    if (slow && deep && layout.family == layout.Grey) return 0;
    // In these states the camera's hardware passes pixels on without converting them. Raw modes
    // need no more than that, and without the extended logic YCbCr modes keep the hardware as
    // well.
    const bool passesOnly = NeedsFastLink(state.clockMHz) || state.partial || slow;
    const bool keeps = layout.raw || (!board.Facts().extendedLogic && layout.family == layout.YCbCr);
    return passesOnly && !keeps ? mask & ~uint32_t{VX_CONVERTER_HARDWARE} : mask;
}

// ---- Frame and exposure

// The longest exposure that fits into a time, in units. The chip takes them in steps.
int CmosisSensor::ToUnits(double ms) const
{
    // This undoes ToMs. The tiny addition keeps a time that came from ToMs from falling to the
    // step below through rounding errors. The clamp makes negative results 0 and keeps the number
    // within 24 bits.
    const double units = ms / UnitMs() - exposedOverhead * row->overhead + 1e-7;
    return RoundDown(static_cast<int>(std::clamp<double>(units, 0, 0xFFFFFF)), UnitStep());
}

double CmosisSensor::ToMs(int units) const { return (units + exposedOverhead * row->overhead) * UnitMs(); }

Range CmosisSensor::FrameTimes() const
{
    const int lines = state.partial ? state.partial.lines : onChip.area.Height();
    // The divider is 2, 4 or 8, so the division has no remainder and a line takes 8, 4 or 2 units.
    // With divider 4, 1000 lines take 4000 units plus the overhead.
    const double readout = (16 / Divider() * lines + OverheadUnits()) * UnitMs();
    // A frame has a shortest time however few lines it has: 1 ms on a network camera, otherwise
    // 1/3.25 ms, about 0.31 ms.
    const double ms = board.Facts().IsNetwork() ? std::max(readout + 0.31, 1.0) : std::max(readout, 1 / 3.25);
    const double min = Readouts() * ms / 1000;
    // A partial readout has a single possible frame time, so both ends of the range are the same.
    return {min, state.partial ? min : longestFrame, 1e-6};
}

Range CmosisSensor::Exposures() const
{
    const int step = UnitStep();
    const int min = state.partial ? 8 : step;
    int max = 16 * state.partial.lines;
    if (!state.partial) {
        const double free = 1000 / state.frameRate - OverheadUnits() * UnitMs();
        // ToUnits takes off the part of the overhead that gathers light, so ToMs(0) is added first
        // and the free time turns into units in full. Two or three steps stay unused at the end.
        max = ToUnits(free + ToMs(0)) - (onChip.subsampling.FactorY() == 16 ? 3 : 2) * step;
    } else if (state.depth == VX_BIT_DEPTH_12 && state.clockMHz == 80 && !compatible) {
        max = ToUnits(ToMs(max) / 2);
    }
    // At a high frame rate the maximum can fall below the minimum. Raising it keeps the range
    // valid for the clamp in Derive.
    return {ToMs(min), ToMs(std::max(max, min)), step * UnitMs()};
}

// Noting the present shortest frame keeps the next Derive from taking it for a change and
// replacing this rate with the old fraction.
void CmosisSensor::ChooseFrameRate(double fps)
{
    state.frameRate = fps;
    state.derived.shortestFrame = FrameTimes().min;
}

// The frame rate is settled before the exposure, because Exposures() takes its maximum from
// state.frameRate.
void CmosisSensor::Derive()
{
    CheckWindows();
    Require(board.Facts().Has(ability::colorGains) || state.gains == StandardGains(), error::notSupported);
    CmosisState::Timing &derived = state.derived;
    const Range times = FrameTimes();
    const double fastest = 1 / times.min;
    const auto possible = [&](double fps) { return std::clamp(fps, 1 / times.max, fastest); };
    // When the shortest frame changes, the rate keeps its share of the fastest one: a fraction of
    // 0.5 turns 50 of 100 fps into 30 of 60.
    if (times.min != derived.shortestFrame)
        state.frameRate = state.requested.frameRate.asked = derived.rateFraction * fastest;
    state.frameRate = possible(state.frameRate);
    KeepFraction(derived.rateFraction, state.frameRate, {1 / times.max, fastest}, possible);

    const Range exposures = Exposures();
    // An exposure of 0 or less asks for the longest one. The way through units and back gives a
    // time that the chip can really keep.
    const auto whole = [&](double ms) {
        return ToMs(ToUnits(std::clamp(ms > 0 ? ms : exposures.max, exposures.min, exposures.max)));
    };
    // With a new clock, an exposure marked as kept holds its share of the longest exposure instead
    // of its time.
    if (state.requested.exposure.kept && state.clockMHz != derived.clockMHz)
        state.exposure = state.requested.exposure.asked = derived.exposureFraction * exposures.max;
    KeepFraction(derived.exposureFraction, state.exposure, exposures, whole);
    state.exposure = whole(state.exposure);
    // The comparisons above need the old clock and frame time, so both are noted only at the end.
    derived.clockMHz = state.clockMHz;
    derived.shortestFrame = times.min;
}

// What the board counts from the end of a frame's overhead to the next exposure.
uint32_t CmosisSensor::PauseCount() const
{
    if (state.partial) return static_cast<uint32_t>(state.partial.lines);
    // The time left over in a frame period after overhead and exposure, in microseconds, so that
    // multiplying by MHz gives clocks.
    const double us = 1e6 / state.frameRate - (OverheadUnits() + ToUnits(state.exposure)) * UnitMs() * 1000;
    const double clocks = us * SensorClock();
    // With a divider of 4, a rest of 2500 us at 40 MHz is 100000 clocks, and (400000 - 500) / 2064
    // gives 193.
    const double count = (Divider() == 2 ? 2 * clocks - 1000 : 4 * clocks - 500) / 2064 + 1e-7;
    // The rest can come out negative. The lower bound has to apply before the cast, as a negative
    // number has no unsigned value.
    return static_cast<uint32_t>(std::max(count, board.Facts().extendedLogic ? 1.0 : 0.0));
}

void CmosisSensor::AppendTiming(RegisterBatch &batch) const
{
    // DualRatio is a percentage of the first exposure: 50 makes 5 ms of 10 ms. The second one is
    // never shorter than the chip's minimum.
    const double second = std::max(Exposures().min, state.exposure * state[Prop::DualRatio] / 100);
    batch.WriteTimer(pauseTimer, PauseCount());
    batch.Write(exposureMode, HasDualExposure() ? timedByChip | twoExposures : uint32_t{timedByChip});
    batch.Write(exposureUnits, static_cast<uint32_t>(ToUnits(state.exposure)), 3);
    batch.Write(secondExposureUnits, static_cast<uint32_t>(ToUnits(second)), 3);
}

} // namespace sensor
