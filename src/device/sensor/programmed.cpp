/*
 * A change is made to the settings first, then worked out by arithmetic in Resolve, and only after
 * that written to the chip by CarryOut. Most changes pass through the private Reprogram, which
 * loads the earlier settings after a failure and takes the same path back. The flags powered and
 * running decide whether a change is written between frames, with a stop and a new start, or
 * merely kept until Restart. If a disturbance outlasts the undoing too, unsettled remembers it,
 * and delayed tasks try again. Attach has to come first, as Resolve and CarryOut use the layer it
 * stores.
 */
#include "device/sensor/programmed.h"
#include "oslib/time.h"
#include <cmath>

using devicedriver::Packet;

namespace sensor {
namespace {

constexpr uint32_t pauseMs = 20; // between two steps of a power-up
constexpr uint16_t idleMHz = 20;

// Whether the board's clock for the sensor stands still in standby.
bool HaltsClock(const BoardFacts &facts)
{
    return facts.fullRateLink || facts.secondLink || facts.Kind().newerNetwork;
}

} // namespace

void ProgrammedSensor::Attach(Layer &to)
{
    layer = &to;
    Setup &state = Editable();
    state.area = onChip.area = RectOf(0, 0, model.firstArea.width, model.firstArea.height);
    state.frameRate = DefaultFrameRate();
    state.gains = StandardGains();
    state.automaticBlackLevel = model.automaticBlackLevel;
    state.blackLevel = model.blackLevel;
    for (size_t prop = 0; prop < state.props.size(); prop++)
        state.props[prop] = RangeOf(static_cast<Prop>(prop)).value_or(PropRange()).standard;
    // Comes last, so that a chip with settings of its own can replace the defaults set above.
    ReadBack();
}

// ---- Life

void ProgrammedSensor::SwitchOn()
{
    const PowerUpSteps &steps = model.start;
    CDriver &driver = board.Driver();
    const auto reset = [&](bool held) {
        driver.SendEnableCommand(held);
        oslib::Sleep(pauseMs);
    };
    // A chip with its own power gets no supply or clock commands here, but it still goes through
    // the reset below.
    if (!model.ownPower) {
        const auto clock = static_cast<uint16_t>(PixelClock());
        if (steps.reset == PowerUpSteps::beforeSupplies) {
            driver.SendSwitchCommand(false, model.supplies.on, clock);
            reset(true);
        }
        // A supplyClock of 0 stands for the current pixel clock, as does a firstClock of 0 below.
        driver.SendSwitchCommand(true, model.supplies.on, steps.supplyClock ? steps.supplyClock : clock);
        oslib::Sleep(pauseMs);
        if (steps.boardClock && !steps.HasFixedClock(id))
            driver.SetPixelClock(steps.firstClock ? steps.firstClock : clock);
        if (steps.haltsClock) driver.SetPixelClock(idleMHz, Packet::HaltClock);
        oslib::Sleep(pauseMs);
    }
    if (steps.reset == PowerUpSteps::afterSupplies) reset(true);
    reset(false);
}

void ProgrammedSensor::Restart()
{
    const Board::CaptureBlocker blocker(board);
    const Board::Pause pause(board);
    // Both flags stay false until the last step has succeeded. If the restart fails halfway, later
    // changes are therefore only kept and don't touch a half-started chip.
    powered = running = false;
    Resolve(Frames::Stop);
    SwitchOn();
    PowerUp();
    Write(Frames::Stop);
    Start();
    // A clock that was halted during power-up may only run again once the chip has been written
    // and started.
    if (!model.ownPower && HaltsClock(board.Facts())) {
        oslib::Sleep(pauseMs);
        board.Driver().SetPixelClock(static_cast<uint16_t>(PixelClock()), Packet::ResumeClock);
    }
    powered = running = true;
    // Everything has just been written, so a settling task that is still waiting finds nothing to
    // do.
    unsettled.reset();
    layer->Announce(Frames::RestartLive, true);
}

void ProgrammedSensor::SwitchOff()
{
    const Board::Pause pause(board);
    const BoardFacts &facts = board.Facts();
    CDriver &driver = board.Driver();
    const uint8_t supplies = facts.fullRateLink ? model.supplies.fullRateStandby : model.supplies.standby;
    powered = running = false;
    if (!supplies) driver.SendSwitchCommand(false, 0);
    if (HaltsClock(facts)) driver.SetPixelClock(idleMHz, Packet::HaltClock);
    PowerDown();
    if (model.ownPower || !supplies) return;
    constexpr uint8_t first = 1, clocked = 4; // the clocked supply is told the slowest clock
    constexpr uint32_t msBetween = 11;
    if (supplies & first) driver.SendSwitchCommand(false, first);
    oslib::Sleep(msBetween);
    // Supplies of 7 are switched off as 1, then as 6 with the lowest pixel clock, since 6 contains
    // 4. Supplies of 3 go as 1, then as 2 with a clock of 0.
    if (const uint8_t others = supplies & ~first)
        driver.SendSwitchCommand(false, others,
                                 static_cast<uint16_t>(others & clocked ? PixelClocks().min : 0));
}

// ---- Changes

void ProgrammedSensor::DeriveClock() { Editable().clockMHz = PixelClocks().Nearest(PixelClock()); }

void ProgrammedSensor::ChooseFrameRate(double fps) { Editable().frameRate = fps; }

void ProgrammedSensor::RestoreRequested()
{
    Setup &state = Editable();
    auto &[view, frameRate, exposure, triggered, untriggered] = state.requested;
    const auto begin = [](double &now, Requested::Value &value) {
        // A value that still equals the last outcome was not edited, so the original request is
        // tried again. If 30 was asked and 29.97 came out, an untouched 29.97 turns back into 30,
        // while an edit to 25 becomes the new request. Without this, roundings would add up from
        // change to change.
        value.kept = now == value.got;
        value.asked = now = value.kept ? value.asked : now;
    };
    begin(state.frameRate, frameRate);
    begin(state.exposure, exposure);
    // Leaving trigger mode brings back the exposure that this mode had cut, unless the exposure
    // was edited in between.
    if (exposure.kept && untriggered && !state.triggered) exposure.asked = state.exposure = untriggered;
    if (!exposure.kept || !state.triggered) untriggered = 0;
}

void ProgrammedSensor::RecordOutcome()
{
    Setup &state = Editable();
    auto &[view, frameRate, exposure, triggered, untriggered] = state.requested;
    const auto isJudged = [](const Requested::Value &value, double now) {
        // A request also stands if it was kept and has led to the same outcome as last time.
        return value.asked == now || (value.kept && value.got == now);
    };
    const auto rounds = [](double asked, double now, const Range &range) {
        return asked >= range.min && asked <= range.max && std::abs(asked - now) < range.step;
    };
    // Compared as frame times, because the step of FrameTimes applies to these and not to rates. A
    // request that is in range and missed by less than one step stays; otherwise the outcome takes
    // its place.
    if (!isJudged(frameRate, state.frameRate) &&
        !rounds(1 / frameRate.asked, 1 / state.frameRate, FrameTimes()))
        frameRate.asked = state.frameRate;
    if (!isJudged(exposure, state.exposure) && !rounds(exposure.asked, state.exposure, Exposures())) {
        // Suppose 50 was asked and switching to trigger mode allows only 30. Then 50 is remembered
        // here and 30 becomes the request; RestoreRequested returns to 50 when the trigger is
        // switched off. This needs the old value of triggered, which is why it is updated last.
        untriggered = state.triggered && !triggered ? exposure.asked : 0;
        exposure.asked = state.exposure;
    }
    frameRate.got = state.frameRate;
    exposure.got = state.exposure;
    triggered = state.triggered;
}

void ProgrammedSensor::Resolve(Frames frames)
{
    Setup &state = Editable();
    RestoreRequested();
    const bool fresh = state.clockMHz == 0; // these are the defaults, and nothing was worked out yet
    if (fresh) state.clockMHz = PixelClocks().standard;
    // While frames go on, the division of the picture and the pixel clock stay as they are.
    if (fresh || frames != Frames::KeepRunning) {
        layer->Divide(state, onChip);
        DeriveClock();
    }
    if (fresh) ChooseFrameRate(state.frameRate);
    Derive();
    RecordOutcome();
}

void ProgrammedSensor::Rewrite()
{
    const Board::Pause pause(board);
    // If a step below fails, this stays false, so the next change stops and starts the chip even
    // if it could have been written between frames.
    running = false;
    Stop();
    Write(Frames::Stop);
    Start();
    running = true;
}

void ProgrammedSensor::CarryOut(Frames frames)
{
    // If the chip is neither running nor powered, nothing is written and the change waits for the
    // next restart.
    if (running && frames < Frames::Stop)
        Write(frames);
    else if (powered)
        Rewrite();
    layer->Announce(frames, false);
}

// An area that only moves on the sensor needs no new start of the live picture.
bool ProgrammedSensor::ShowsOtherImage(const Setup &before) const
{
    const Setup &now = Current();
    return now.area.Width() != before.area.Width() || now.area.Height() != before.area.Height() ||
           now.binning != before.binning || now.subsampling != before.subsampling ||
           now.scaler != before.scaler || now.test != before.test ||
           ((now.mirror ^ before.mirror) & Mirrors());
}

void ProgrammedSensor::Reprogram(const std::function<void()> &change, Frames frames)
{
    Reprogram(Collect(), change, frames);
}

void ProgrammedSensor::Reprogram(const Settings &before, const std::function<void()> &change, Frames frames)
{
    // A leftover disturbance raises even a small change to the level that is needed to write
    // everything again.
    frames = std::max(frames, unsettled.value_or(frames));
    const formats::LinePadding padding = Padding();
    // Declared outside the change, so that it still holds while a failed change is undone.
    std::optional<Board::CaptureBlocker> blocker;
    bool touched = false; // a refusal leaves chip and live picture alone
    ChangeOrUndo(
        [&] {
            change();
            Resolve(frames);
            if (frames == Frames::RestartLive || ShowsOtherImage(before) || Padding() != padding)
                blocker.emplace(board);
            touched = true;
            unsettled.reset(); // first, as the sequencer may record its sets anew, and settles before that
            CarryOut(frames);
            board.ResumeOrThrow(blocker.has_value());
        },
        [&] {
            Load(before);
            Resolve(frames);
            // The arithmetic has refused the change before anything was written, so restoring the
            // settings is enough.
            if (!touched) return;
            const KEM_RETURN_CODE code = CodeOf([&] { CarryOut(frames); });
            if (code != error::ioRequestFailed) return; // what is refused stays so, but a disturbance ends
            // The sequencer may have left something unsettled, too.
            unsettled = std::max(blocker ? Frames::RestartLive : frames, unsettled.value_or(frames));
            SettleLater(500);
        });
}

void ProgrammedSensor::Settle()
{
    // The empty change is enough, as Reprogram raises KeepRunning to the level in unsettled.
    if (unsettled) Reprogram([] {}, Frames::KeepRunning);
}

// Live pictures may stand still until then. If it can't be done, it is tried ever more rarely, as each try
// interrupts them. Of several tasks only the last one does something.
void ProgrammedSensor::SettleLater(uint32_t wait)
{
    board.Post(wait, [=, this, own = ++lastTask] {
        // In ms. From 500 the wait doubles up to 2,048,000 and then stays at this limit. If a
        // failed Settle has posted its own task of 500 ms, the one posted here is newer and
        // outdates it, so the longer wait holds.
        constexpr uint32_t longest = 3'600'000;
        if (own == lastTask && !Attempt([this] { Settle(); })) SettleLater(std::min(2 * wait, longest));
    });
}

void ProgrammedSensor::Edit(const std::function<void(Setup &)> &change, Frames frames)
{
    // Taken before the edit, as it serves both OnSettingsEdited for comparison and Reprogram for
    // undoing.
    const Settings before = Collect();
    const auto edit = [&] {
        change(Editable());
        OnSettingsEdited(before);
    };
    Reprogram(before, std::cref(edit), frames);
}

void ProgrammedSensor::EditModule(const std::function<void(ModuleSettings &)> &change)
{
    Edit([&](Setup &next) { change(next.module); }, Frames::KeepRunning);
}

void ProgrammedSensor::Try(const std::function<void()> &change, const std::function<void()> &look)
{
    const Settings before = Collect();
    const KEM_RETURN_CODE code = CodeOf([&] {
        change();
        Resolve(Frames::Stop);
        look();
    });
    Load(before);
    // Load doesn't bring back onChip, which belongs to the layer's division, so it has to be
    // worked out again. Only then is an error from the trial passed on.
    Resolve(Frames::Stop);
    Require(code == error::none, code);
}

void ProgrammedSensor::CheckEdit(const std::function<void(Setup &)> &change)
{
    const Setup before = Current();
    Try([&] {
        change(Editable());
        OnSettingsEdited(before);
    });
}

void ProgrammedSensor::EvaluateWith(const Settings &settings, const std::function<void()> &look)
{
    Try([&] { Load(settings); }, look);
}

void ProgrammedSensor::SetProp(Prop prop, double value)
{
    const auto change = [&] {
        Editable()[prop] = value;
        OnPropSet(prop);
    };
    Reprogram(change, RangeOf(prop).value_or(PropRange()).frames);
}

void ProgrammedSensor::MoveBack(const Settings &before)
{
    // The earlier settings are both the goal and what a failure returns to, so they are in force
    // either way.
    Reprogram(
        before, [&] { Load(before); }, Frames::Move);
}

void ProgrammedSensor::AdoptCameraSettings()
{
    Reprogram([this] { ReadBack(); }, Frames::RestartLive);
}

void ProgrammedSensor::RequestFrameRate(double fps)
{
    // Set here as well, because a family's ChooseFrameRate may keep the rate in another measure.
    Editable().frameRate = fps;
    ChooseFrameRate(fps);
}

void ProgrammedSensor::SetFrameRate(double fps)
{
    Reprogram([&] { RequestFrameRate(fps); }, Frames::KeepRunning);
}

void ProgrammedSensor::Apply(const Settings &next, const std::function<void()> &check)
{
    const Settings before = Collect();
    if (next == before) return Load(next); // with what was requested
    Reprogram(
        before,
        [&] {
            Load(next);
            // Needed before the check, which asks for limits that follow from the new settings. If
            // the check fails, Reprogram has not yet touched the chip.
            Resolve(Frames::RestartLive);
            // The old clock may have kept the new one from a faster link.
            if (next.clockMHz && std::exchange(Editable().clockMHz, next.clockMHz) != next.clockMHz)
                Resolve(Frames::RestartLive);
            check();
            if (Current().frameRate != next.frameRate) RequestFrameRate(next.frameRate);
            // Resolve has fitted exposure and knee points into the old frame, or has scaled them with the
            // pixel clock.
            Editable().exposure = next.exposure;
            // Replaces what the runs of Resolve above have recorded, so that the run in Reprogram
            // starts from the requests that belong to these settings.
            Editable().requested = next.requested;
            Editable().hdr = next.hdr;
        },
        Frames::RestartLive);
}

} // namespace sensor
