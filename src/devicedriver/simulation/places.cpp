/*
 * Works out from which sensor column and row each column and row of a picture comes. Each
 * direction is traced backwards: from the picture through the board's reduction to the samples
 * sent, then through the chip's windows and reduction to the sensor. Flipping from the end and the
 * scaler's spreading follow, in that order, on the finished sensor places.
 */
#include "devicedriver/simulation/places.h"
#include <algorithm>

namespace simulation {
namespace {

// One direction of a picture.
struct Axis {
    const Readout::Windows &windows;
    int chipFactor, boardFactor;
    bool average;
    bool mirrored, repeats; // repeats: the picture is made of several frames
    int first, count;       // as the board was configured
};

// Reduced pictures keep whole cells of the colour filter.
int Unreduced(int place, int factor, int cell) { return (place - place % cell) * factor + place % cell; }

// A strip starts at a sensor pixel, but its size counts samples sent after the chip's reduction.
// The two cells differ when the chip mixes colours or skips rows in pairs.
std::vector<int> PlacesOf(const Axis &axis, int cell, int chipCell)
{
    std::vector<Readout::Strip> strips;
    for (const Readout::Strip &strip : axis.windows.strips)
        if (strip.size > 0) strips.push_back(strip);
    // A chip without windows of its own sends just what the board was configured to take.
    if (strips.empty()) strips = {{axis.first * axis.chipFactor, axis.count * axis.boardFactor}};
    int sent = 0;
    for (const Readout::Strip &strip : strips) sent += strip.size;
    const Readout::Strip kept = axis.windows.kept.size > 0 ? axis.windows.kept : Readout::Strip{0, sent};

    std::vector<int> places(axis.count);
    for (int i = 0; i < axis.count; i++) {
        // With factor 2 and a cell of 2, the places 0, 1, 2, 3 become 0, 1, 4, 5, so the colours
        // keep alternating.
        const int taken = Unreduced(i - axis.windows.early, axis.boardFactor, cell);
        int place = kept.first + (axis.repeats ? taken % kept.size : taken);
        auto strip = strips.begin();
        // The last strip also takes the places behind its end, so a picture larger than the
        // windows runs on past them.
        for (; place >= strip->size && strip + 1 != strips.end(); ++strip) place -= strip->size;
        const int shift = axis.windows.shift + place % 2 * axis.windows.oddShift;
        if (axis.mirrored) { // pixel by pixel from the window's end
            // For a strip of 100 samples from pixel 0 and factor 2, the last pixel is 199, and
            // single pixels are read at 199, 197 and so on. Averaging steps back one more, to 198,
            // the lower pixel of the pair.
            const int last = strip->first + (strip->size - kept.first) * axis.chipFactor - 1;
            const int binned = axis.average ? (axis.chipFactor - 1) * chipCell : 0;
            places[i] = last - Unreduced(place - kept.first, axis.chipFactor, chipCell) - binned + shift;
        } else {
            places[i] = strip->first + Unreduced(place, axis.chipFactor, chipCell) + shift;
        }
    }
    return places;
}

// A scaler spreads the samples over its window. Each sample keeps its colour.
void Spread(std::vector<int> &places, const Readout::Windows &windows, int cell)
{
    const int first = windows.strips[0].first, inCell = cell - 1;
    // The distance is scaled in whole cells and the place within the cell added again: with scale
    // 2 and a cell of 2, place 3 becomes 6 + 1 = 7.
    for (int &place : places)
        place = first + (int((place - first) * windows.scale) & ~inCell) + ((place - first) & inCell);
}

} // namespace

Places::Places(const Readout &chip, const Format &format, bool color)
{
    const int cell = color ? 2 : 1;
    step = chip.mixesColors ? 1 : cell;
    columns = PlacesOf({chip.columns, chip.factorX, format.factorX, chip.average, chip.leftRight, false,
                        format.left, format.width},
                       cell, step);
    rows = PlacesOf({chip.rows, chip.factorY, format.factorY, chip.average, chip.upDown, chip.frames > 1,
                     format.top, format.height},
                    cell, chip.skipsPairs ? 2 : step);
    if (chip.rows.fromEnd)
        for (int &row : rows) row = chip.rows.fromEnd - 1 - row;
    Spread(columns, chip.columns, cell);
    Spread(rows, chip.rows, cell);
    // True when the columns rise by exactly one, so that a row can be copied in one piece.
    straight = std::ranges::adjacent_find(columns, [](int a, int b) { return b != a + 1; }) == columns.end();
}

} // namespace simulation
