#include "device/display/painter.h"
#include "core/log.h"
#include "device/display/paint.h"
#include "oslib/screen.h"
#include "oslib/thread.h"
#include "vexo.h"
#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <optional>
#include <utility>

namespace display {
namespace {

// A server that isn't held answers within this time. Frames that come meanwhile find room in their slots.
constexpr std::chrono::milliseconds moment{50};

using Clock = std::chrono::steady_clock;

// Of several choices in a render mode, the one that stands first in the list counts.
template <class Value, size_t count>
Value Choose(const std::pair<uint32_t, Value> (&choices)[count], uint32_t renderMode)
{
    for (const auto &[bit, value] : choices)
        if (renderMode & bit) return value;
    return {};
}

constexpr std::pair<uint32_t, Rotation> rotations[] = {{VX_RENDER_ROTATE_90, Rotation::Quarter},
                                                       {VX_RENDER_ROTATE_180, Rotation::Half},
                                                       {VX_RENDER_ROTATE_270, Rotation::ThreeQuarters}};
constexpr std::pair<uint32_t, View> views[] = {
    {VX_RENDER_RED, View::Red},
    {VX_RENDER_GREEN, View::Green},
    {VX_RENDER_BLUE, View::Blue},
    {VX_RENDER_RED_AS_GRAY, View::RedAsGrey},
    {VX_RENDER_GREEN_AS_GRAY, View::GreenAsGrey},
    {VX_RENDER_BLUE_AS_GRAY, View::BlueAsGrey},
};

// Whether a render mode paints anything. It needs a size. It must not ask for the drawable that an image
// keeps, as no image has one; with VX_RENDER_DRAWABLE the caller brings one.
bool Draws(uint32_t renderMode)
{
    constexpr uint32_t sizes = 0xF, keptDrawable = 0x4000;
    return renderMode & sizes && (renderMode & (keptDrawable | VX_RENDER_DRAWABLE)) != keptDrawable;
}

// room: what the window has to the right of and below the picture's position.
Placement PlacementOf(const Image &image, uint32_t renderMode, oslib::Extent room)
{
    Placement placement = AsIs(image, Choose(rotations, renderMode));
    placement.upsideDown = renderMode & VX_RENDER_MIRROR_UP_DOWN;
    placement.view = Choose(views, renderMode);
    if (renderMode & VX_RENDER_FIT) {
        placement.width = room.width;
        placement.height = room.height;
    } else if (renderMode & VX_RENDER_HALF) {
        placement.width /= 2;
        placement.height /= 2;
    }
    return placement;
}

// Paints a picture into the screen's memory, and returns where it is seen in the window; none: nowhere.
std::optional<Rect> Paint(oslib::Screen &screen, const Image &image, const Painter::Job &job,
                          oslib::Extent window)
{
    // Positions in X11 have 16 bits.
    const int x = std::clamp(job.x, INT16_MIN, INT16_MAX), y = std::clamp(job.y, INT16_MIN, INT16_MAX);
    const oslib::Extent room{window.width - x, window.height - y};
    Placement placement = PlacementOf(image, job.renderMode, room);
    Require(placement.rotation == Rotation::None || (!placement.upsideDown && x == 0 && y == 0),
            error::notSupported);

    placement.cutLeft = std::max(-x, 0);
    placement.cutTop = std::max(-y, 0);
    const int width = std::min(placement.width, room.width) - placement.cutLeft,
              height = std::min(placement.height, room.height) - placement.cutTop;
    if (width <= 0 || height <= 0) return {};
    display::Paint({screen.Prepare({width, height}), width, height}, image, placement);
    return RectOf(std::max(x, 0), std::max(y, 0), width, height);
}

void Log(uint32_t window, const std::string &line)
{
    WriteTrace(displayLog, "Window 0x%X: %s", window, line.c_str());
}

} // namespace

struct Painter::Easel {
    void Run();
    void PaintNext(const Job &job);
    void Await(std::unique_lock<std::mutex> &lock);

    std::mutex drawing; // guards the screen, even while that waits for the server
    oslib::Screen screen{Log};

    std::mutex mutex; // guards what follows
    std::condition_variable changed;
    std::optional<Image> next;   // the newest live picture, until it is painted
    Job job;                     // for that picture
    std::vector<uint8_t> copy;   // its pixels, if the frame thread has gone on
    std::vector<uint8_t> inWork; // such a copy while it is painted; for the painting thread alone
    int64_t painted = 0;         // pixels of the last painting
    Clock::duration answered{};  // how long the server took to answer before it
    bool started = false, busy = false, ending = false;
    bool painting = false; // busy without the server
    bool held = false;     // busy, but the server hasn't answered for a moment
};

Painter::Painter() : easel(std::make_shared<Easel>()) {}

Painter::~Painter()
{
    const std::lock_guard lock(easel->mutex);
    easel->ending = true;
    easel->changed.notify_all();
}

void Painter::Render(const Image &image, const Job &job)
{
    if (!job.drawable || !Draws(job.renderMode)) return;
    const std::lock_guard alone(easel->drawing);
    oslib::Screen &screen = easel->screen;
    const auto window = screen.Select(job.drawable);
    const auto seen = window ? Paint(screen, image, job, *window) : std::nullopt;
    if (!seen) return;
    screen.Put(seen->left, seen->top);
    screen.Select(job.drawable); // the server answers when the picture is there
}

void Painter::Show(const Image &image, const Job &job, bool more)
{
    if (!job.drawable || !Draws(job.renderMode)) return;
    Easel &e = *easel;
    std::unique_lock lock(e.mutex);
    // Going on takes a copy of the picture, and painting a pixel takes at least as long as copying four.
    const bool large = 4 * e.painted > int64_t{image.width} * image.height;
    const bool slow = e.answered > std::chrono::nanoseconds(image.bytes / 4); // the copy takes less
    const bool late = (more && (large || slow)) || e.next || e.busy;
    if (!e.started) oslib::StartThread([kept = easel] { kept->Run(); }).detach();
    e.started = true;
    e.next = image;
    e.job = job;
    e.changed.notify_all();
    if (!late) e.Await(lock);
    if (!e.next) return;
    e.next.reset(); // unless there is memory for a copy
    e.copy.assign(image.pixels, image.pixels + image.bytes);
    e.next = image;
    e.next->pixels = e.copy.data();
}

void Painter::Await()
{
    std::unique_lock lock(easel->mutex);
    easel->Await(lock);
}

// While a picture is painted straight from its image memory, this doesn't return.
void Painter::Easel::Await(std::unique_lock<std::mutex> &lock)
{
    const auto done = [this] { return !next && !busy; };
    while (!done() && !held) held = !changed.wait_for(lock, moment, done) && !painting;
}

void Painter::Easel::Run()
{
    KEM_RETURN_CODE last = error::none;
    for (std::unique_lock lock(mutex);;) {
        changed.wait(lock, [this] { return next || ending; });
        if (ending) return;
        busy = true;
        const Job now = job;
        lock.unlock();
        const KEM_RETURN_CODE code = CodeOf([&] { PaintNext(now); });
        if (std::exchange(last, code) != code && code != error::none)
            WriteTrace(displayLog, "Window 0x%X: painting failed: %s", now.drawable, ErrorText(code));
        lock.lock();
        if (code != error::none && !painting) next.reset(); // one that came during another's painting stays
        busy = painting = held = false;
        changed.notify_all();
    }
}

// The picture is needed only between the two steps that wait for the server.
void Painter::Easel::PaintNext(const Job &now)
{
    const std::lock_guard alone(drawing);
    const auto asked = Clock::now();
    const auto window = screen.Select(now.drawable);
    std::unique_lock lock(mutex);
    answered = Clock::now() - asked;
    if (ending || job != now) return;
    const auto image = std::exchange(next, std::nullopt);
    std::swap(copy, inWork); // the image's pixels stay where they are
    painting = true;
    lock.unlock();
    const auto seen = window && image ? Paint(screen, *image, now, *window) : std::nullopt;
    lock.lock();
    painting = false;
    if (seen) painted = int64_t{seen->Width()} * seen->Height();
    lock.unlock();
    if (seen) screen.Put(seen->left, seen->top);
}

} // namespace display
