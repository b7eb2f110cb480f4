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

    // The camera's image area, and where its pictures lie. A change switches all areas off.
    void Follow(const Rect &imageArea, const PlaceAtAoi &inMemory);

    // An area lies within the image area, or has no width or height and is off.
    void SetArea(uint32_t index, const VxRect &area);
    const VxRect &GetArea(uint32_t index) const;
    void ArrangeAreas(); // the middle and the four corners
    void SetMeasure(uint32_t number);

    // Also of an image that no frame has filled: it is taken for a picture of the present area.
    double Read(uint32_t index, Image image, uint32_t colorMode, bool parallel) const;

private:
    bool Takes(const VxRect &area) const;

    Rect picture;
    PlaceAtAoi placeAtAoi;
    Settings settings;
};

} // namespace focus
