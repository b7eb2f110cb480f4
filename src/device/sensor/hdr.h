// High dynamic range by knee points: within an exposure the sensor cuts bright pixels off at given levels.
#pragma once
#include <vector>

namespace sensor {

struct KneePoint {
    double x = 0, y = 0; // percent of the exposure, percent of the full signal
    bool operator==(const KneePoint &) const = default;
};

struct HdrSettings {
    bool on = false;
    std::vector<KneePoint> points;
    bool operator==(const HdrSettings &) const = default;
};

struct KneeLimits {
    int most = 0; // points
    KneePoint min, max;
    std::vector<KneePoint> standard;
};

class Hdr {
public:
    virtual ~Hdr() = default;
    virtual void Enable(bool on) = 0;
    virtual KneeLimits Knees() = 0;
    virtual std::vector<KneePoint> Points() const = 0;
    virtual void SetPoints(std::vector<KneePoint> points) = 0; // moves them into the limits
};

} // namespace sensor
