// The pixel clocks of a PYTHON sensor: which are on offer, and what each asks of the link.
#include "device/sensor/python/python.h"
#include "formats/formats.h"
#include <algorithm>

namespace sensor {

using namespace python;

namespace {

constexpr uint32_t usualOfSmall = 288, usualOfLarge = 400; // the highest of their usual clocks

} // namespace

python::Clock PythonSensor::ClockOf(uint32_t mhz) const
{
    python::Clock clock{.mhz = mhz,
                        .channels = std::min(mhz < 40    ? 1u
                                             : mhz < 80  ? 2u
                                             : mhz < 240 ? 4u
                                                         : 8u,
                                             series.channels)};
    uint32_t linked = mhz; // the clock whose link it has
    if (series.kind == Series::large) {
        clock.eightBits = Opts(eightBitLink) && mhz > usualOfLarge;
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
    if (found == row.throttles.end() || !offersMoreClocks) return {};
    if (!overclocks) return *found;
    return found->mhz == 316 ? python::Throttle{316, 12032, 0} : python::Throttle();
}

uint8_t PythonSensor::LinkClass() const
{
    const uint32_t slow = board.Facts().Kind().newerNetwork ? 131 : 200;
    return state.clockMHz > usualOfLarge ? 4 : state.clockMHz > slow ? 2 : 1;
}

// A piece of the series' clocks. A calibration goes through all that the link to the computer can carry.
std::vector<uint32_t> PythonSensor::ClockList(bool calibrating) const
{
    const BoardFacts &facts = board.Facts();
    const uint32_t mode = board.ColorMode();
    const bool network = facts.IsNetwork(), plain = formats::IsPlain(mode);
    const bool more = calibrating || Is(Prop::MoreClocks), low = calibrating || Opts(lowClocks);
    const bool limited =
        !calibrating && board.Converter() == VX_CONVERTER_HARDWARE && !formats::LayoutOf(mode).raw;
    const bool binned = state.binning.bits != 0;

    std::vector<uint32_t> all(series.clocks.begin(), series.clocks.end());
    int first = 0, count = 0;
    if (series.kind == Series::tiny) {
        count = more ? 26 : network || (facts.IsUsb3() && facts.persistentMemory) ? 21 : 1;
    } else if (series.kind == Series::small) {
        first = more && (network || low) ? 0 : 7;
        count = !more ? (!network ? 22
                         : plain  ? 5
                                  : 3)
                      : (network ? 10 : 34 - first) - (binned || state.hdr.on ? 2 : 0);
        if (limited) count = std::min(count, more ? 18 : 11);
        if (calibrating && !network) all.erase(all.end() - 2), count--; // 316 MHz takes the table of 320
    } else {
        const bool extended = calibrating || (more && plain);
        int end = extended   ? (network     ? 7
                                : IsColor() ? 23
                                : binned    ? 24
                                            : 25)
                  : !network ? 20
                  : plain    ? 8
                             : 7;
        if (limited) end = std::min(end, 9);
        first = extended && low ? 0 : 6;
        count = end - first;
        if (Opts(eightBitLink)) {
            std::ranges::copy(std::array{420u, 440u, 460u, 480u}, all.begin() + 20);
            count = std::max(count - 1, 1);
        }
    }
    return {all.begin() + first, all.begin() + first + count};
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
    if (!raw && IsColor() && (Window().Height() == 2 || state.hdr.on)) return 0;
    const uint32_t mostOnNetwork = series.kind == Series::large ? 120 : 136;
    const bool tooFast =
        board.Facts().IsNetwork() ? state.clockMHz > mostOnNetwork : !raw && LinkClass() == 4;
    if (tooFast && !formats::IsPlain(colorMode)) return 0;
    return !raw && LinkClass() > 1 ? mask & ~uint32_t{VX_CONVERTER_HARDWARE} : mask;
}

} // namespace sensor
