#include "devicedriver/simulation/places.h"
#include <algorithm>

namespace simulation {
namespace {

// One direction of a picture.
struct Axis {
    const Readout::Windows &windows;
    int chipFactor, boardFactor;
    bool mirrored, repeats; // repeats: the picture is made of several frames
    int first, count;       // as the board was configured
};

// Reduced pictures keep whole cells of the colour filter.
int Unreduced(int place, int factor, int cell) { return (place - place % cell) * factor + place % cell; }

std::vector<int> PlacesOf(const Axis &axis, int cell)
{
    std::vector<Readout::Strip> strips;
    for (const Readout::Strip &strip : axis.windows.strips)
        if (strip.size > 0) strips.push_back(strip);
    if (strips.empty()) strips = {{axis.first * axis.chipFactor, axis.count * axis.boardFactor}};
    int sent = 0;
    for (const Readout::Strip &strip : strips) sent += strip.size;
    const Readout::Strip kept = axis.windows.kept.size > 0 ? axis.windows.kept : Readout::Strip{0, sent};

    std::vector<int> places(axis.count);
    for (int i = 0; i < axis.count; i++) {
        const int taken = Unreduced(i, axis.boardFactor, cell);
        int place = kept.first + (axis.repeats ? taken % kept.size : taken);
        if (axis.mirrored) { // colours still alternate as on the sensor
            place = std::max(sent - 1 - place, 0);
            place += i % cell - place % cell;
        }
        auto strip = strips.begin();
        for (; place >= strip->size && strip + 1 != strips.end(); ++strip) place -= strip->size;
        places[i] = strip->first + Unreduced(place, axis.chipFactor, cell);
    }
    return places;
}

} // namespace

Places::Places(const Readout &chip, const Format &format, bool color)
{
    const int cell = color ? 2 : 1;
    columns = PlacesOf(
        {chip.columns, chip.factorX, format.factorX, chip.leftRight, false, format.left, format.width}, cell);
    rows = PlacesOf(
        {chip.rows, chip.factorY, format.factorY, chip.upDown, chip.frames > 1, format.top, format.height},
        cell);
    straight = std::ranges::adjacent_find(columns, [](int a, int b) { return b != a + 1; }) == columns.end();
}

} // namespace simulation
