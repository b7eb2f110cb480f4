/*
 * Focuses a liquid lens in a loop of posted tasks: MoveTo plans and makes a move, AskForValue
 * leaves a request, OnPicture measures a picture for it, and TakeValue asks the search where to go
 * next. Each move has a number, and a posted step whose number is outdated does nothing; that is
 * how Stop and newer moves get rid of older steps. `request` is shared with the frame thread and
 * needs the mutex.
 */
#include "device/focus/lensboard.h"
#include "core/insidecall.h"
#include <bit>
#include <cmath>
#include <utility>

using namespace std::chrono_literals;

namespace focus {
namespace {

bool IsOneOf(uint32_t bit, uint32_t bits) { return std::has_single_bit(bit) && (bit & bits); }

// Divides the middle third of a side into five cells, and returns start and size of the middle one.
std::pair<int, int> MiddleOf(int start, int size)
{
    // With a side of 1200 from 0, a third is 400 and a cell 80, and the middle cell starts at 399
    // + 160 = 559. With 240 the cell is raised to 20, only four fit into the third, and a cell in
    // the centre of the side is taken, from 110.
    constexpr int cells = 5;
    const int third = size / 3, cell = std::max(third / cells, LensBoard::minSide);
    return {start + (third / cell < cells ? (size - cell) / 2 : third - 1 + cells / 2 * cell), cell};
}

} // namespace

LensBoard::LensBoard(CDriver &driver, std::unique_ptr<Camera> camera, uint8_t board, const Rect &imageArea)
    : drive(driver), camera(std::move(camera)), type(LensType::Find(board)), imageArea(imageArea)
{
    settings.min = static_cast<int>(drive.Range().min);
    settings.max = static_cast<int>(drive.Range().max);
}

// ---- Settings

void LensBoard::Apply(Settings next)
{
    const devicedriver::LensStatus &lens = drive.Range();
    if (next.min == -1) next.min = static_cast<int>(lens.min);
    if (next.max == -1) next.max = static_cast<int>(lens.max);
    Require(std::cmp_greater_equal(next.min, lens.min) && next.min < next.max &&
            std::cmp_less_equal(next.max, lens.max));
    Require(IsOneOf(next.measure, measures) && IsOneOf(next.search, searches));
    if (next.area != Area() && !Fits(next.area)) next.area = settings.area;
    if (next.area != Area()) next.weight = onlyWeight;
    settings = next;
}

bool LensBoard::Fits(const Area &area) const
{
    // The edges are inclusive: with a right edge of 639, a width of 20 fits at 620 but not at 621.
    // Comparing differences instead of sums keeps a huge width from overflowing.
    return area.width >= minSide && area.height >= minSide && area.x >= imageArea.left &&
           area.y >= imageArea.top && area.width - 1 <= imageArea.right - area.x &&
           area.height - 1 <= imageArea.bottom - area.y;
}

void LensBoard::SetArea(const VxFocusArea &record)
{
    const Area area{record.rect.x, record.rect.y, record.rect.width, record.rect.height};
    Require(record.number == 0 && record.weight == onlyWeight && (area == Area() || Fits(area)));
    settings.area = area;
    settings.weight = onlyWeight;
}

void LensBoard::SetMiddleArea()
{
    const auto [x, width] = MiddleOf(imageArea.left, imageArea.Width());
    const auto [y, height] = MiddleOf(imageArea.top, imageArea.Height());
    SetArea({0, {x, y, width, height}, onlyWeight});
}

void LensBoard::SetCallback(const VxFocusCallback &next)
{
    camera->BetweenFrames([&] { callback = next; });
}

// ---- Start and end of a run

void LensBoard::StartOnce()
{
    // The search setting is a single bit, as Apply ensures, and its position picks the strategy: 4
    // is bit 2 and gives Global. The order has to match the VX_SEARCH_ bits.
    constexpr Strategy byBit[] = {Strategy::GoldenRatio, Strategy::HillClimbing, Strategy::Global,
                                  Strategy::ScanUp};
    Start(byBit[std::countr_zero(settings.search)], {.measure = static_cast<Measure>(settings.measure)});
}

void LensBoard::StartContinuous()
{
    Start(Strategy::Continuous, {.measure = Measure::SquaredGradient, .step = 3});
}

void LensBoard::Start(Strategy strategy, const Method &method)
{
    const Area &area = settings.area;
    Require(!run, error::notSupported);
    Require(Fits(area), error::invalidFocusArea);
    Require(type && HasSharpness(camera->ColorMode()), error::notSupported);
    const uint32_t home = drive.Position();
    auto search = Search::Make(strategy, {home, static_cast<uint32_t>(settings.min),
                                          static_cast<uint32_t>(settings.max), settings.step});
    run = Run{.continuous = strategy == Strategy::Continuous,
              .search = std::move(search),
              .method = method,
              .area = RectOf(area.x - imageArea.left, area.y - imageArea.top, area.width, area.height),
              .home = home,
              .target = home};
    state = State::Begin;
    MoveTo(run->search->Start());
}

void LensBoard::Stop()
{
    if (!run) return;
    // Once no picture is being handled and the request is gone, OnPicture has nothing left to call
    // back for.
    camera->BetweenFrames([this] {
        const std::lock_guard lock(mutex);
        request.reset();
    });
    // A single search takes the lens back to where it began. Continuous focus sends it to its last
    // target, as the lens may still be held beyond that.
    drive.TrySet(run->continuous ? run->target : run->home);
    End(State::Cancelled);
}

// The new number drops the steps still waiting, so none of them meets the missing run. The end of
// a continuous run changes no state and isn't reported to the camera.
void LensBoard::End(State last)
{
    const bool single = !run->continuous;
    run.reset();
    moves++;
    if (!single) return;
    state = last;
    camera->OnSearchEnded();
}

void LensBoard::OnImageAreaChanged(const Rect &area, bool moves)
{
    const Rect before = std::exchange(imageArea, area);
    if (area == before) return;
    if (moves) {
        if (settings.area == Area()) return;
        // If the image's left edge goes from 100 to 140, a focus area at 200 goes to 240. A run
        // needs no change, as its own area counts from the image's corner.
        settings.area.x += area.left - before.left;
        settings.area.y += area.top - before.top;
        return;
    }
    const bool goesOn = IsContinuous();
    Stop();
    Attempt([&] { // the image may be too small
        SetMiddleArea();
        if (goesOn) StartContinuous();
    });
}

void LensBoard::Restore()
{
    drive.Restore();
    if (IsContinuous())
        MoveTo(run->target);
    else
        Stop();
}

// ---- The round

void LensBoard::Post(uint64_t move, TaskThread::Task step, milliseconds delay)
{
    // The number is compared when the task runs, not when it's posted. If it still matches, End
    // hasn't come in between, so the steps may use `run` without a check.
    const auto unlessReplaced = [this, move, step = std::move(step)] {
        if (move == moves) step();
    };
    camera->Post(unlessReplaced, delay);
}

// "last" is the state in which the run ends after the move; Searching: it goes on, even if a move is refused.
void LensBoard::MoveTo(uint32_t target, State last)
{
    run->target = target;
    Post(++moves, [=, this] {
        const Move move =
            type->Plan(drive.Range(), drive.Position(), target, run->continuous, camera->Celsius());
        // A response time of 60 adds 20 ms to the settling time; one of 10 takes off 30, and the
        // result is held at 0 or more.
        const milliseconds slower =
            milliseconds(settings.responseTime) - milliseconds(Settings().responseTime);
        const milliseconds settling = std::max(move.settling + slower, 0ms);
        const auto arrive = [=, this] {
            if (move.first != target) drive.TrySet(target);
            if (last == State::Searching) return AskForValue(settling);
            const auto end = [=, this] { End(last); };
            Post(moves, end, settling);
        };
        drive.TrySet(move.first);
        Post(moves, arrive, move.drive);
    });
}

// For a single search a picture counts only if its whole exposure lies after the wait.
void LensBoard::AskForValue(milliseconds wait)
{
    const bool single = !run->continuous;
    if (single) Attempt([&] { wait += milliseconds(static_cast<int64_t>(camera->Exposure())); });
    const std::lock_guard lock(mutex);
    request = Request{.move = moves,
                      .position = run->target,
                      .method = run->method,
                      .area = run->area,
                      .callsBack = single,
                      .settled = Later(wait)};
}

void LensBoard::OnPicture(const Image &picture) noexcept
{
    std::unique_lock lock(mutex);
    if (!request) return;
    // Measuring works on a copy, without the lock, so the task thread needn't wait for it. The
    // request may be replaced meanwhile, which is why it's cleared below only if its number is
    // still the same.
    const Request now = *request;
    lock.unlock();

    // The request stays, so the next picture gets its turn.
    if (!now.settled.Has(picture.frame)) return;
    Attempt([&] { // a picture that can't be measured doesn't count
        const Rect &whole = picture.frame.area;
        const double sharpness = Sharpness(picture, Shifted(now.area, whole.left, whole.top), now.method);
        const auto value = static_cast<int32_t>(std::lround(1000 * sharpness));
        lock.lock();
        if (request && request->move == now.move) request.reset();
        lock.unlock();
        if (now.callsBack && callback.function) {
            const InsideCallback inside;
            callback.function(now.position, value, callback.context);
        }
        Post(now.move, [=, this] { TakeValue(value); });
    });
}

// A state other than Begin and Searching ends the run, but only after a last move to the position
// that the search returned; for a single search, End then sets that state.
void LensBoard::TakeValue(int32_t value)
{
    const auto [came, position] = run->search->Update(value);
    const bool goesOn = came == State::Begin || came == State::Searching;
    if (goesOn && !run->continuous) state = came;
    MoveTo(position, goesOn ? State::Searching : came);
}

} // namespace focus
