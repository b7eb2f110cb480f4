#include "device/hotpixels/places.h"
#include <algorithm>

namespace hotpixels {
namespace {

using sensor::Origin;

enum class Counted { InFrame, OnSensor };

int SizeOf(const Origin::Axis &axis)
{
    int size = 0;
    for (const auto &strip : axis.strips) size += strip.second;
    return size;
}

// Where a pixel lies in what is read out. Pixels outside a single area have places, too, as a shift may still
// bring them into the frame. A board that repeats lines would take such a place for one of another line.
std::optional<int> InStrips(int place, const Origin::Axis &axis, Counted counted)
{
    const bool single = axis.strips.size() == 1 && (!axis.repeats || counted == Counted::InFrame);
    for (int before = 0; const auto &[first, size] : axis.strips) {
        if (single || (place >= first && place < first + size)) return before + place - first;
        before += size;
    }
    return {};
}

int Binned(int place, int factor, bool keepsColors)
{
    const int joined = (place < 0 ? place - factor + 1 : place) / factor;
    return keepsColors ? (joined & ~1) | (place & 1) : joined;
}

// The place of a pixel in the frame, or as the board counts; empty for a pixel that isn't sent.
std::optional<int> PlaceOf(int onSensor, const Origin::Axis &axis, const Origin &origin, Counted counted)
{
    const std::optional<int> read = InStrips(onSensor, axis, counted);
    if (!read || axis.scale != 1) return {}; // a scaler spreads a pixel over its neighbours
    const sensor::PixelShift &shift = axis.shift;
    int place = axis.mirrored ? SizeOf(axis) - *read + shift.mirrored : *read;
    if (counted == Counted::OnSensor) place += axis.strips.begin()->first;
    if (axis.binning > 1)
        place = Binned(place + shift.pre, axis.binning, origin.binningKeepsColors) - shift.pre +
                (axis.mirrored ? shift.mirroredAdd : shift.add);
    place = Binned(place, axis.boardBinning, origin.bayer);

    const int cell = origin.bayer || axis.skipsPairs ? 2 : 1; // subsampling keeps or skips whole cells
    if (place < 0 || place > UINT16_MAX || place % (axis.subsampling * cell) >= cell) return {};
    return (place + axis.subsampling - 1) / axis.subsampling;
}

Pixel PixelAt(int x, int y) { return {static_cast<uint16_t>(x), static_cast<uint16_t>(y)}; }

// The places of all listed pixels, sorted, each only once.
List Places(const List &list, const Origin &origin, Counted counted)
{
    List places;
    for (const Pixel &pixel : list) {
        const auto x = PlaceOf(pixel.x, origin.x, origin, counted);
        const auto y = PlaceOf(pixel.y, origin.y, origin, counted);
        if (x && y) places.push_back(PixelAt(*x, *y));
    }
    std::ranges::sort(places);
    places.erase(std::ranges::unique(places).begin(), places.end());
    return places;
}

} // namespace

std::vector<Repair> RepairsOf(const List &list, const Origin &origin)
{
    const auto [width, height] = origin.size;
    const int near = origin.bayer ? 2 : 1, far = 2 * near; // distances to pixels of the same colour
    const int period = origin.y.repeats ? std::max(SizeOf(origin.y), 1) : height;
    if (width < 2 * far + 1) return {};

    List places = Places(list, origin, Counted::InFrame);
    std::erase_if(places, [&](Pixel place) { return place.x >= origin.size.width || place.y >= period; });
    std::vector<Repair> repairs;
    for (const Pixel place : places) {
        const int x = place.x, y = place.y;
        // How far it is to the next pixel that isn't listed itself; 0 without one.
        const auto sound = [&](int step) {
            constexpr int reach = 32;
            for (int to = step; std::abs(to) <= reach && x + to >= 0 && x + to < origin.size.width;
                 to += step)
                if (!std::ranges::binary_search(places, PixelAt(x + to, y))) return to;
            return 0;
        };
        int left = sound(-near), right = sound(near);
        if (!left || (right && x < far)) left = right;
        if (!right || x > width - far) right = left;
        for (int row = y; row < height; row += period)
            repairs.push_back({PixelAt(x, row), static_cast<int8_t>(left), static_cast<int8_t>(right)});
    }
    return repairs;
}

List ListForBoard(const List &list, const Origin &origin)
{
    List places = Places(list, origin, Counted::OnSensor);
    places.resize(std::min(places.size(), origin.boardRepairs));
    return places;
}

} // namespace hotpixels
