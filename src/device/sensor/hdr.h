// High dynamic range by knee points: within an exposure the sensor cuts off bright pixels at given levels.
#pragma once
#include <vector>

namespace sensor {

struct KneePoint {
    double x = 0, y = 0; // percent of the exposure, percent of the full signal
};

struct KneeLimits {
    int most = 0, used = 0;
    KneePoint min, max;
    std::vector<KneePoint> standard;
};

class Hdr {
public:
    virtual ~Hdr() = default;
    virtual void Enable(bool on) = 0;
    virtual KneeLimits Limits() = 0;
    virtual std::vector<KneePoint> Points() = 0;
    virtual void SetPoints(std::vector<KneePoint> points) = 0; // moved into the limits
};

} // namespace sensor
