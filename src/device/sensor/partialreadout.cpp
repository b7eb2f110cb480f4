#include "device/sensor/partialreadout.h"
#include "device/sensor/board.h"
#include <array>
#include <utility>

namespace sensor {
namespace {

struct Ids {
    uint16_t first, last;
};

// clang-format off
// Which modes some sensors have on some boards.
struct Offer {
    std::array<uint8_t, 3> boards;
    uint8_t free, triggered; // without a trigger; with one that live pictures follow
    std::array<Ids, 10> sensors;
};
constexpr Offer offers[] = {
    {{0x60}, 1, 7, {{{104, 107}, {530, 530}, {532, 532}, {542, 543}, {554, 559}, {564, 565}, {568, 571},
                     {584, 587}}}},
    {{0x60}, 3, 7, {{{80, 81}, {98, 98}, {108, 110}, {538, 539}, {550, 551}, {560, 563}, {566, 567},
                     {574, 583}, {592, 593}}}},
    {{0x62, 0x65}, 3, 7, {{{80, 81}, {98, 98}, {108, 110}}}},
    {{0x64}, 1, 7, {{{104, 107}, {530, 530}, {532, 532}, {542, 543}, {554, 559}, {564, 571}, {584, 587}}}},
    {{0x64}, 3, 7, {{{80, 81}, {98, 98}, {108, 110}, {538, 539}, {550, 551}, {560, 563}, {574, 583},
                     {592, 593}}}},
    {{0x81}, 1, 1, {{{80, 81}, {98, 98}, {108, 110}}}},
    {{0x84}, 1, 1, {{{80, 81}, {98, 98}, {108, 110}, {550, 551}}}},
    {{0x84}, 1, 3, {{{104, 107}, {530, 530}, {532, 532}}}},
    {{0x8A, 0x8B, 0x8C}, 1, 7, {{{104, 107}, {530, 530}, {532, 532}, {542, 543}, {554, 559}, {564, 569},
                                 {584, 587}}}},
    {{0x8A, 0x8B, 0x8C}, 3, 7, {{{80, 81}, {98, 98}, {108, 110}, {550, 551}, {562, 563}, {574, 575},
                                 {580, 583}, {592, 593}}}},
};
// clang-format on

VxIntegerRange RangeOf(int min, int max, int step)
{
    return {static_cast<uint32_t>(min), static_cast<uint32_t>(max), static_cast<uint32_t>(step)};
}

// A readout of two lines may take one from each place, but only without colours.
bool IsPairOfLines(const PartialReadout &readout, const PartialReadoutRules &rules)
{
    return !rules.color && readout.lines == 2;
}

// Whether the lines may come from two places.
bool HasHalves(const PartialReadout &readout, const PartialReadoutRules &rules)
{
    return readout.lines % (2 * rules.minLines) == 0 || IsPairOfLines(readout, rules);
}

// With few lines from two places the chip reads more than is wanted. The board then cuts one piece out of
// both windows: the end of the first and the start of the second.
bool IsCut(const PartialReadout &readout, const PartialReadoutRules &rules)
{
    return readout.second && readout.lines <= rules.minLines;
}

// Moves the places onto the sensor, and the second one below the first.
PartialReadout Placed(PartialReadout readout, const PartialReadoutRules &rules)
{
    const int half = readout.lines / 2, min = rules.minLines, height = rules.sensorHeight;
    const bool cut = IsCut(readout, rules);
    const int first = std::min(readout.first, height - (cut ? 2 * min : readout.lines));
    readout.first = cut ? first / min * min + min - 1 : first / rules.step * rules.step;
    if (readout.second) readout.second = std::clamp(readout.second, readout.first + half, height - half);
    return readout;
}

} // namespace

bool PartialReadoutRules::Fits(const PartialReadout &readout) const
{
    const auto &[mode, lines, first, second] = readout;
    const int last = sensorHeight - readout.LinesAtEachPlace();
    return mode <= PartialReadout::lastMode && !(readout.ModeBit() & ~modes) &&
           readout.LinesAtEachPlace() > 0 && first >= 0 && first <= last &&
           (!second || (secondPlace && HasHalves(readout, *this) && second > first && second <= last));
}

PartialReadout PartialReadoutRules::SetMode(PartialReadout readout, uint32_t mode) const
{
    Require(mode <= PartialReadout::lastMode);
    const bool isNew = mode != std::exchange(readout.mode, mode);
    Require(!isNew || !(readout.ModeBit() & ~modes), error::notSupported);
    return readout;
}

// The numbers of lines that fit into the image without a remainder.
std::vector<uint32_t> PartialReadoutRules::LineCounts(const PartialReadout &readout) const
{
    std::vector<uint32_t> counts;
    if (!color && minLines > 1) counts.push_back(1);
    if (minLines > 2) counts.push_back(2);
    for (int lines = minLines; lines <= maxLines; lines += step)
        if (imageHeight % lines == 0 && (!readout.second || lines > minLines || lines <= 2))
            counts.push_back(static_cast<uint32_t>(lines));
    return counts;
}

PartialReadout PartialReadoutRules::SetLines(PartialReadout readout, int lines) const
{
    Require(readout.mode, error::notSupported);
    if (lines == readout.lines) return readout;
    Require(std::ranges::count(LineCounts(readout), static_cast<uint32_t>(lines)));
    readout.lines = lines;
    if (lines % (2 * minLines)) readout.second = 0;
    return Placed(readout, *this);
}

VxIntegerRange PartialReadoutRules::FirstRange(const PartialReadout &readout) const
{
    const int lines = readout.lines;
    if (!color && IsCut(readout, *this))
        return RangeOf(minLines - lines / 2, sensorHeight - 3 * lines / 2, step);
    return RangeOf(0, sensorHeight - lines, step);
}

PartialReadout PartialReadoutRules::SetFirst(PartialReadout readout, int line) const
{
    Require(readout.mode || placedBefore, error::notSupported);
    if (line == readout.first) return readout;
    Require(line >= 0 && line <= sensorHeight - readout.lines);
    Require(line % step == 0 || (IsPairOfLines(readout, *this) && readout.second));
    readout.first = line;
    return Placed(readout, *this);
}

VxIntegerRange PartialReadoutRules::SecondRange(const PartialReadout &readout) const
{
    const auto &[mode, lines, first, second] = readout;
    const int min = lines <= minLines ? (first / minLines + 1) * minLines : first + lines / 2;
    const int max = sensorHeight - std::max(minLines, lines / 2);
    const bool offered = secondPlace && HasHalves(readout, *this) && min <= max;
    return offered ? RangeOf(min, max, step) : VxIntegerRange();
}

PartialReadout PartialReadoutRules::SetSecond(PartialReadout readout, int line) const
{
    if (!secondPlace && line == 0) return readout;
    Require(secondPlace && readout.mode && HasHalves(readout, *this), error::notSupported);
    if (line == readout.second) return readout;
    const int half = readout.lines / 2;
    Require(line % step == 0 && (!line || (line >= readout.first + half && line <= sensorHeight - half)));
    readout.second = line;
    readout.first = readout.first / minLines * minLines + (IsCut(readout, *this) ? minLines - 1 : 0);
    return readout;
}

uint32_t PartialReadoutModes(uint8_t boardType, uint16_t sensorId, uint32_t trigger)
{
    const auto offer = std::ranges::find_if(offers, [=](const Offer &one) {
        return std::ranges::count(one.boards, boardType) && std::ranges::any_of(one.sensors, [=](Ids ids) {
                   return sensorId >= ids.first && sensorId <= ids.last;
               });
    });
    if (offer == std::end(offers)) return 0;
    switch (trigger & VX_TRIGGER_KIND_MASK) {
    case VX_TRIGGER_OFF:
        return offer->free;
    case VX_TRIGGER_FALLING:
    case VX_TRIGGER_RISING:
    case VX_TRIGGER_SOFTWARE:
        return trigger & VX_TRIGGER_LIVE ? offer->triggered : 0;
    }
    return 0;
}

void WritePartialReadout(const Board &board, const PartialReadout &readout, int imageHeight)
{
    if (!board.Facts().Has(ability::partialReadout)) return Require(!readout, error::notSupported);
    const uint32_t line = readout.IoLine();
    const struct {
        uint32_t readouts, triggered;
        uint32_t input, otherEdge; // I/O lines count from 2
    } record{readout ? static_cast<uint32_t>(readout.Readouts(imageHeight)) : 0, readout.IsTriggered(),
             line ? line + 1 : 0, line && readout.mode % 2 == 0};
    board.Driver().WriteAbility(ability::partialReadout, record);
}

} // namespace sensor
