// The lens and its searches. In a search the lens moves, the camera measures how sharp a picture is, and a
// task works out the next position from that; then the lens moves again.
#include "device/sensor/ov5640/ov5640.h"
#include "oslib/time.h"
#include <cmath>

using focus::State;

namespace sensor::ov5640 {
namespace {

// How long to wait until a picture counts, in ms. A picture that is taken while the lens still travels is as
// sharp as the one before. Continuous focus, which turns after two drops in a row, would then never turn.
constexpr uint32_t firstWait = 150, afterJump = 120, afterStep = 25;

// The motor pulls the lens from the highest position down.
int MotorCode(int position) { return static_cast<int>((240 - position) * 727 / 128.0 + 0.5); }

void Drive(RegisterCache &registers, int code, int pace)
{
    registers.WriteWord(motor, static_cast<uint32_t>((code & 15) << 12 | pace << 8 | code >> 4), 0xFF3F);
}

} // namespace

void Ov5640::MoveLens(int position)
{
    Drive(registers, MotorCode(position), 0xC);
    lensPosition = position;
}

// Moves the lens slowly to where it lies without power, or from there back to its position.
void Ov5640::GlideLens(bool park)
{
    constexpr int parked = 270, stepsPerMs = 5, pace = 3;
    const int code = MotorCode(lensPosition);
    Drive(registers, park ? parked : code, pace);
    oslib::Sleep(static_cast<uint32_t>(std::abs(code - parked) / stepsPerMs));
}

Rect Ov5640::FocusArea() const
{
    const auto at = [](int part, int pixels) {
        return int(std::lround(double(part) * pixels / FocusWindow::whole));
    };
    const auto [x, y, width, height] = state.module.window;
    return {at(x, onChip.area.Width()), at(y, onChip.area.Height()), at(x + width, onChip.area.Width()) - 1,
            at(y + height, onChip.area.Height()) - 1};
}

// Brings lens and search into line with the settings.
void Ov5640::UpdateFocus()
{
    const bool continuous = state.module.focusesItself;
    if (run && (run->continuous != continuous || run->area != FocusArea())) DropSearch(State::Cancelled);
    MoveLens(run || continuous ? lensPosition.load() : state.module.lensPosition);
    if (continuous && !run) StartSearch(true);
}

void Ov5640::SearchOnce()
{
    Require(IsPowered(), error::standby);
    if (run && run->continuous) return run->search->Trigger();
    EndSearch();
    StartSearch(false);
}

void Ov5640::StartSearch(bool continuous)
{
    const auto [min, max] = offers.lensPosition;
    auto search = focus::Search::Make(continuous ? focus::Strategy::Triggered : focus::Strategy::GoldenRatio,
                                      {uint32_t(lensPosition), uint32_t(min), uint32_t(max)});
    MoveLens(static_cast<int>(search->Start()));
    run = Run{continuous, FocusArea(), std::move(search)};
    focusState = State::Begin;
    AskForValue(firstWait);
}

void Ov5640::AskForValue(uint32_t wait)
{
    board.AskSharpness(run->area, wait, [this, search = std::weak_ptr(run->search)](int32_t sharpness) {
        if (!search.expired()) TakeValue(sharpness);
    });
}

void Ov5640::TakeValue(int32_t sharpness)
{
    const focus::Search::Answer answer = run->search->Update(sharpness);
    const auto position = static_cast<int>(answer.position);
    focusState = answer.state;
    Attempt([&] { MoveLens(position); }); // a move that the camera refuses doesn't hold the search up
    if (run->continuous) return AskForValue(afterStep);
    if (focusState == State::Begin || focusState == State::Searching) return AskForValue(afterJump);
    state.module.lensPosition = position;
    DropSearch(focusState);
}

int Ov5640::EndSearch()
{
    if (run) DropSearch(State::Cancelled);
    return state.module.focusesItself ? lensPosition.load() : state.module.lensPosition;
}

void Ov5640::DropSearch(State last)
{
    focusState = last;
    if (!std::exchange(run, {})->continuous) board.OnFocusEnded();
}

} // namespace sensor::ov5640
