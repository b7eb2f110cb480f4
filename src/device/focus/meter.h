// The areas in which an application has the sharpness of its images measured, and the measure for them.
#pragma once
#include "device/focus/sharpness.h"
#include "vexo.h"
#include <array>

namespace focus {

class Meter {
public:
    struct Settings {
        Measure measure = Measure::Edges;
        std::array<VxRect, VX_MEASURE_AREAS> areas = {};
        bool operator==(const Settings &other) const;
    };
    const Settings &GetSettings() const { return settings; }
    void Apply(const Settings &next) { settings = next; }

    // Takes the image area, and where pictures lie in their images. A change removes all measuring areas.
    void SetImageArea(const Rect &next, const PlaceAtAoi &inMemory);

    // An area has to lie within the image area. Without width or height it is off.
    void SetArea(uint32_t index, const VxRect &area);
    const VxRect &GetArea(uint32_t index) const;
    void ArrangeAreas(); // into the middle and the four corners of the image area
    void SetMeasure(uint32_t number);

    // The sharpness of an image in one of the areas. An image that no frame has filled is taken for a picture
    // of the present image area.
    double Read(uint32_t index, Image image, uint32_t colorMode, bool parallel) const;

private:
    bool Takes(const VxRect &area) const;

    Rect imageArea;
    PlaceAtAoi placeAtAoi;
    Settings settings;
};

} // namespace focus
