// The focus of a camera with a liquid lens. A run goes round: the task thread moves the lens, the frame
// thread measures the first picture that the settled lens has made, and the search makes the next place of
// that. All but the measuring happens under the handle's lock, and nothing waits.
#pragma once
#include "core/taskthread.h"
#include "device/focus/lensdrive.h"
#include "device/focus/probe.h"
#include "device/focus/search.h"
#include "device/focus/sharpness.h"
#include "vexo.h"

namespace focus {

// All that a lens board sees of its camera.
class Camera {
public:
    virtual ~Camera() = default;
    virtual uint32_t ColorMode() const = 0;
    virtual double Exposure() const = 0; // ms
    virtual double Celsius() const = 0;
    virtual void BetweenFrames(const std::function<void()> &action) = 0;   // while no picture comes
    virtual void Post(std::function<void()> task, milliseconds delay) = 0; // it runs under the handle's lock
    virtual void TellSearchEnded() = 0;
};

class LensBoard {
public:
    LensBoard(CDriver &driver, std::unique_ptr<Camera> camera, uint8_t board, const Rect &imageArea);

    static constexpr int leastSide = 20;
    static constexpr uint32_t onlyWeight = 66;
    static constexpr uint32_t measures =
        VX_SHARPNESS_SQUARED_GRADIENT | VX_SHARPNESS_DIAGONAL | VX_SHARPNESS_VARIANCE;
    static constexpr uint32_t searches =
        VX_SEARCH_GOLDEN_RATIO | VX_SEARCH_HILL_CLIMBING | VX_SEARCH_GLOBAL | VX_SEARCH_SCAN;

    struct Area { // on the sensor's image; all zero: none
        int x = 0, y = 0, width = 0, height = 0;
        bool operator==(const Area &) const = default;
    };
    // A run keeps those that it began with, but for the response time.
    struct Settings {
        uint32_t measure = VX_SHARPNESS_SQUARED_GRADIENT, search = VX_SEARCH_GOLDEN_RATIO;
        int least = -1, most = -1;  // of the places that a run tries; -1: that of the lens
        uint32_t responseTime = 40; // ms; the settling times are those of a lens with the default
        uint8_t step = 8;
        Area area;
        uint32_t weight = 0; // of the area, once there was one
        bool operator==(const Settings &) const = default;
    };
    const Settings &GetSettings() const { return settings; }
    void Apply(Settings next); // an area that doesn't fit the image is left out: it was meant for another
    void SetArea(const VxFocusArea &area);
    void SetMiddleArea();
    void SetCallback(const VxFocusCallback &next);

    void StartOnce();
    void StartContinuous();
    void Stop(); // afterwards no callback comes any more
    bool IsContinuous() const { return run && run->continuous; }
    State GetState() const { return state; } // of the last single search

    void FollowImageArea(const Rect &area);
    void Restore();                                // the camera was without power
    void OnPicture(const Image &picture) noexcept; // on the frame thread

    LensDrive drive;

private:
    struct Run {
        bool continuous;
        std::unique_ptr<Search> search;
        Method method;
        Rect area;
        uint32_t home, target;
    };
    // What the frame thread is to measure, once.
    struct Order {
        uint64_t move;
        uint32_t place;
        Method method;
        Rect area;
        bool callsBack;
        Later settled;
    };

    bool Fits(const Area &area) const;
    void Start(Strategy strategy, const Method &method);
    void MoveTo(uint32_t target, State last = State::Searching);
    void Post(uint64_t move, TaskThread::Task step, milliseconds delay = {});
    void AskForValue(milliseconds wait);
    void TakeValue(int32_t value);
    void End(State last);

    const std::unique_ptr<Camera> camera;
    const LensType *const type;
    Rect imageArea;
    Settings settings;
    std::optional<Run> run;
    State state = State::Begin;
    uint64_t moves = 0;         // what was posted for an earlier one is dropped
    VxFocusCallback callback{}; // changes between frames only

    std::mutex mutex; // guards the order
    std::optional<Order> order;
};

} // namespace focus
