// The focus of a camera with a liquid lens. A run is one search, or continuous focus. It repeats three steps:
// the task thread moves the lens, the frame thread measures the first picture that the settled lens has made,
// and the search derives the next position from its sharpness. Only the measuring happens without the
// handle's lock, and no step waits.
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
    // Runs the action while the frame thread handles no picture.
    virtual void BetweenFrames(const std::function<void()> &action) = 0;
    // Runs the task after the delay, under the handle's lock.
    virtual void Post(std::function<void()> task, milliseconds delay) = 0;
    virtual void OnSearchEnded() = 0;
};

class LensBoard {
public:
    LensBoard(CDriver &driver, std::unique_ptr<Camera> camera, uint8_t board, const Rect &imageArea);

    static constexpr int minSide = 20;
    static constexpr uint32_t onlyWeight = 66;
    static constexpr uint32_t measures =
        VX_SHARPNESS_SQUARED_GRADIENT | VX_SHARPNESS_DIAGONAL | VX_SHARPNESS_VARIANCE;
    static constexpr uint32_t searches =
        VX_SEARCH_GOLDEN_RATIO | VX_SEARCH_HILL_CLIMBING | VX_SEARCH_GLOBAL | VX_SEARCH_SCAN;

    struct Area { // in pixels of the sensor's image; all zero: no area
        int x = 0, y = 0, width = 0, height = 0;
        bool operator==(const Area &) const = default;
    };
    // A change holds from the next run on; only the response time holds at once.
    struct Settings {
        uint32_t measure = VX_SHARPNESS_SQUARED_GRADIENT, search = VX_SEARCH_GOLDEN_RATIO;
        int min = -1, max = -1;     // limits of the positions that a run tries; -1: the limit of the lens
        uint32_t responseTime = 40; // ms; settling times change by the difference from this default
        uint8_t step = 8;
        Area area;
        uint32_t weight = 0; // of the area; 0 until there is an area for the first time
        bool operator==(const Settings &) const = default;
    };
    const Settings &GetSettings() const { return settings; }
    // An area that doesn't fit the image was meant for another one: the old area stays.
    void Apply(Settings next);
    void SetArea(const VxFocusArea &area);
    void SetMiddleArea();
    void SetCallback(const VxFocusCallback &next);

    void StartOnce();
    void StartContinuous();
    void Stop(); // afterwards no callback comes any more
    bool IsContinuous() const { return run && run->continuous; }
    State GetState() const { return state; } // of the last single search

    // If the image area only moves, the focus area moves along, and a run goes on.
    void OnImageAreaChanged(const Rect &area, bool moves);
    void Restore();                                // after the camera was without power
    void OnPicture(const Image &picture) noexcept; // on the frame thread

    LensDrive drive;

private:
    struct Run {
        bool continuous;
        std::unique_ptr<Search> search;
        Method method;
        Rect area; // from the corner of the picture, so that it holds while the image area moves
        uint32_t home, target;
    };
    // What the frame thread is to measure, once.
    struct Request {
        uint64_t move;
        uint32_t position;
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
    uint64_t moves = 0;         // numbers the moves: tasks of an earlier move are dropped
    VxFocusCallback callback{}; // is called on the frame thread, so it changes only between frames

    std::mutex mutex; // guards `request`
    std::optional<Request> request;
};

} // namespace focus
