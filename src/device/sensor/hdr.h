// High dynamic range by knee points: until a part of the exposure has passed, no pixel gets above a given
// level.
#pragma once
#include <vector>

namespace sensor {

struct KneePoint {
    double x = 0, y = 0; // until x percent of the exposure no pixel gets above y percent of the full signal
    bool operator==(const KneePoint &) const = default;
};

struct HdrSettings {
    bool on = false;
    std::vector<KneePoint> points;
    bool operator==(const HdrSettings &) const = default;
};

struct KneeLimits {
    int maxCount = 0; // how many points there can be
    KneePoint min, max;
    std::vector<KneePoint> standard;
};

class Hdr {
public:
    virtual ~Hdr() = default;
    virtual void Enable(bool on) = 0;
    virtual KneeLimits Knees() const = 0;
    virtual std::vector<KneePoint> Points() const = 0; // that are in force
    // Points outside the limits count as the nearest inside, for as long as those limits hold.
    virtual void SetPoints(std::vector<KneePoint> points) = 0;
};

} // namespace sensor
