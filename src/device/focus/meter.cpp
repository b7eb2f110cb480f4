/*
 * Holds a measure and a list of areas within the image, and works out the sharpness of one of them
 * in a picture that the caller hands over. SetImageArea has to come first, because areas are
 * checked against it and a change of the image switches them off. Areas then come from SetArea or
 * ArrangeAreas, and Read picks one by its index.
 */
#include "device/focus/meter.h"
#include "formats/formats.h"
#include <cstring>

namespace focus {
namespace {

bool IsOff(const VxRect &area) { return area.width == 0 || area.height == 0; }

} // namespace

bool Meter::Settings::operator==(const Settings &other) const
{
    return measure == other.measure && std::memcmp(areas.data(), other.areas.data(), sizeof areas) == 0;
}

void Meter::SetImageArea(const Rect &next, const PlaceAtAoi &inMemory)
{
    // The old areas may lie outside the new image, so they all go back to zero size, which means
    // off. The measure stays.
    if (next != imageArea || inMemory != placeAtAoi) settings.areas = {};
    imageArea = next;
    placeAtAoi = inMemory;
}

bool Meter::Takes(const VxRect &area) const
{
    const auto within = [](int start, int size, int first, int last) {
        return start >= first && size > 0 && size <= last - start + 1;
    };
    return IsOff(area) || (within(area.x, area.width, imageArea.left, imageArea.right) &&
                           within(area.y, area.height, imageArea.top, imageArea.bottom));
}

void Meter::SetArea(uint32_t index, const VxRect &area)
{
    Require(index < settings.areas.size() && Takes(area));
    settings.areas[index] = area;
}

const VxRect &Meter::GetArea(uint32_t index) const
{
    Require(index < settings.areas.size());
    return settings.areas[index];
}

void Meter::ArrangeAreas()
{
    const int width = imageArea.Width() / 3, height = imageArea.Height() / 3;
    const int left = imageArea.left, right = imageArea.right + 1 - width;
    const int top = imageArea.top, bottom = imageArea.bottom + 1 - height;
    // In an image of 900 by 600 from 0, 0 the corner areas are 300 by 200. The middle one covers
    // 299 to 600 across and 199 to 400 down, so it shares one pixel with each corner area.
    const VxRect arranged[] = {
        {left + width - 1, top + height - 1, right - left - width + 2, bottom - top - height + 2},
        {left, top, width, height},
        {right, top, width, height},
        {left, bottom, width, height},
        {right, bottom, width, height}};
    for (size_t i = 0; i < settings.areas.size(); i++)
        if (Takes(arranged[i])) settings.areas[i] = arranged[i];
}

void Meter::SetMeasure(uint32_t number)
{
    Require(number == VX_SHARPNESS_SQUARED_GRADIENT || number == VX_SHARPNESS_DIAGONAL ||
            number == VX_SHARPNESS_VARIANCE || number == VX_SHARPNESS_EDGES);
    settings.measure = static_cast<Measure>(number);
}

double Meter::Read(uint32_t index, Image image, uint32_t colorMode, bool parallel) const
{
    const VxRect &area = GetArea(index);
    if (IsOff(area)) return 0;
    Require(HasSharpness(colorMode), error::notSupported);
    // Bits are rounded up to whole bytes: 12 bits take 2, and the colour mode's layout must have
    // as many.
    Require((image.bitsPerPixel + 7) / 8 == formats::LayoutOf(colorMode).Bytes());
    image.frame.colorMode = colorMode;
    image.frame.area = imageArea;
    image.frame.place = PlaceIn(image, colorMode, placeAtAoi.Of(imageArea));
    return Sharpness(image, RectOf(area.x, area.y, area.width, area.height),
                     {.measure = settings.measure, .parallel = parallel});
}

} // namespace focus
