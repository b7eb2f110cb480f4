// The pixel clocks of a PYTHON sensor: which are on offer, and what each asks of the link.
#include "device/sensor/python/python.h"
#include "formats/formats.h"
#include <algorithm>

namespace sensor {

using namespace python;

namespace {

// The usual pixel clocks, MHz: the highest one of the small and of the large series, and the lowest one.
constexpr uint32_t usualOfSmall = 288, usualOfLarge = 400;
constexpr uint32_t minUsual = 120;

} // namespace

python::Clock PythonSensor::ClockOf(uint32_t mhz) const
{
    const uint32_t needed = mhz < 40 ? 1 : mhz < 80 ? 2 : mhz < 240 ? 4 : 8;
    python::Clock clock{.mhz = mhz, .channels = std::min(needed, series.channels)};
    uint32_t linked = mhz; // the pixel clock for which the link is set up
    if (series.kind == Series::large) {
        clock.eightBits = HasOption(eightBitLink) && mhz > usualOfLarge;
        clock.shortRows = mhz == series.clocks.back();
    } else if (mhz > usualOfSmall) {
        clock.shortRows = !overclocks || mhz >= 316;
        linked = !overclocks ? usualOfSmall : clock.shortRows ? 320 : mhz;
    }
    clock.link = linked * (clock.eightBits ? 4 : 5) / clock.channels;
    return clock;
}

python::Throttle PythonSensor::Throttle() const
{
    const auto found = std::ranges::find(row.throttles, state.clockMHz, &python::Throttle::mhz);
    if (found == row.throttles.end() || !offersExtendedClocks) return {};
    if (!overclocks) return *found;
    return found->mhz == 316 ? python::Throttle{316, 12032, 0} : python::Throttle();
}

uint8_t PythonSensor::LinkClass() const
{
    const uint32_t slow = board.Facts().Kind().newerNetwork ? 131 : 200;
    return state.clockMHz > usualOfLarge ? 4 : state.clockMHz > slow ? 2 : 1;
}

// The clocks on offer: a range out of those of the series. For the calibration of the column noise it has all
// that the link to the computer can carry.
std::vector<uint32_t> PythonSensor::ClockList(bool calibrating) const
{
    const BoardFacts &facts = board.Facts();
    const uint32_t mode = board.ColorMode();
    const bool network = facts.IsNetwork(), plain = formats::IsPlain(mode);
    const bool longRows = state.binning.bits || state.hdr.on;
    const bool more = calibrating || (Is(Prop::ExtendedClocks) && (plain || series.kind != Series::large));
    const bool low =
        more && (calibrating || HasOption(lowClocks) || (network && series.kind == Series::small));
    const bool boardConverts = !calibrating && board.ConvertsInCamera();

    uint32_t max = 0; // MHz
    if (series.kind == Series::tiny) {
        max = more ? 80 : network || (facts.IsUsb3() && facts.persistentMemory) ? 70 : 30;
    } else if (series.kind == Series::small) {
        if (!more)
            max = !network ? usualOfSmall : plain ? 152 : 136;
        else
            max = !network ? 320 : longRows ? 120 : 136;
        if (boardConverts) max = std::min(max, more && !low ? 256u : 200u);
    } else {
        if (network)
            max = plain && !more ? 160 : 120;
        else
            max = !more ? usualOfLarge : IsColor() ? 448 : 480;
        if (boardConverts) max = std::min(max, 200u);
    }

    const uint32_t min = low || series.kind == Series::tiny ? 0 : minUsual;
    std::vector<uint32_t> list(std::ranges::lower_bound(series.clocks, min),
                               std::ranges::upper_bound(series.clocks, max));
    if (calibrating) std::erase(list, 316); // it uses the table of 320 MHz
    // With 8 bits on the link there is one clock less, and the fastest ones lie further apart.
    if (series.kind == Series::large && HasOption(eightBitLink)) {
        if (list.size() > 1) list.pop_back();
        for (uint32_t &mhz : list)
            if (mhz > usualOfLarge) mhz += (mhz - usualOfLarge) / 4;
    }
    if (longRows && !calibrating)
        std::erase_if(list, [this](uint32_t mhz) { return ClockOf(mhz).shortRows; });
    return list;
}

Clocks PythonSensor::PixelClocks() const
{
    const BoardFacts &facts = board.Facts();
    const auto &[slow, network, fast] = series.standardClock;
    const std::vector<uint32_t> list = ClockList(state.pass.has_value());
    const uint32_t standard = facts.fullRateLink && facts.persistentMemory ? fast
                              : facts.IsNetwork()                          ? network
                                                                           : slow;
    return {list.front(), list.back(), standard, 0, list};
}

void PythonSensor::OnColorMode()
{
    if (PixelClocks().Nearest(state.clockMHz) != state.clockMHz) Reprogram([] {});
}

uint32_t PythonSensor::Converters(uint32_t colorMode, uint32_t mask) const
{
    const bool raw = formats::LayoutOf(colorMode).raw;
    if (!raw && IsColor() && (onChip.SensorArea().Height() == 2 || state.hdr.on)) return 0;
    const uint32_t maxOnNetwork = series.kind == Series::large ? 120 : 136;
    const bool tooFast = board.Facts().IsNetwork() ? state.clockMHz > maxOnNetwork : !raw && LinkClass() == 4;
    if (tooFast && !formats::IsPlain(colorMode)) return 0;
    return !raw && LinkClass() > 1 ? mask & ~uint32_t{VX_CONVERTER_HARDWARE} : mask;
}

} // namespace sensor
