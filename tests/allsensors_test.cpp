// What must hold for every sensor: a walk through random settings, with restarts and failures on the way. A
// new line in the table of sensors joins by itself.
#include "devicedriver/ad9895records.h"
#include "devicedriver/simulation/driver.h"
#include "driverbetween.h"
#include "oslib/time.h"
#include "sensorcamera.h"
#include "vexo.h"
#include <gtest/gtest.h>
#include <random>

using namespace sensor;
using namespace devicedriver;

namespace {

using Registers = std::map<uint64_t, uint32_t>;
// The space goes into the upper half, so equal addresses reached by different ways stay apart in
// one map.
uint64_t Place(uint64_t space, uint32_t address) { return space << 32 | address; }

// Keeps what is written to the chip, however it travels.
class Spy final : public DriverBetween {
public:
    using DriverBetween::DriverBetween;
    Status IoControl(uint32_t code, std::span<std::byte> buffer) override
    {
        // The count goes on below 0 while requests are refused. A test that finds it at 0 or more
        // knows that none was refused. These requests reach neither the notes nor the simulated
        // camera.
        if (untilOutage-- <= 0) return status::ioError;
        auto &failAt = simulation::Driver::failAt;
        // Counts the entries of a noise table that follow each other; a request of another kind
        // starts again at 0.
        entries = NoiseOperation(static_cast<Request>(code), buffer) == NoiseCommand::add ? entries + 1 : 0;
        // A table of column noise takes thousands of equal requests. Only a few of them are made to fail.
        if (failAt && entries > 2 && entries % 1024) failAt++;
        if (beforeEachRequest) beforeEachRequest();
        // A request that is about to fail does not reach the chip, so it must not appear among the
        // written registers.
        if (failAt != 1) Note(static_cast<Request>(code), buffer);
        // Has to be read before the call, because the simulated driver counts failAt down and
        // fails the request that finds it at 1.
        const bool fails = failAt == 1;
        const Status status = DriverBetween::IoControl(code, buffer);
        // The library repeats some requests when they fail. All its tries have to fail.
        if (fails) repeats = repeats ? repeats - 1 : FurtherTries(static_cast<Request>(code), buffer);
        if (repeats) failAt = 1;
        return status;
    }
    Registers written;
    std::map<uint32_t, std::vector<std::byte>> records; // of the board, by ability
    std::function<void()> beforeEachRequest;
    static constexpr int never = 1 << 30;
    int untilOutage = never; // so many requests still pass, then none

private:
    // Reads what follows the header as an array of Item; a rest too short for one more Item is
    // dropped. The caller must have checked the kind of request, as nothing in the buffer is
    // verified here.
    template <class Item> static std::span<Item> Behind(size_t header, std::span<std::byte> buffer)
    {
        return {reinterpret_cast<Item *>(buffer.data() + header), (buffer.size() - header) / sizeof(Item)};
    }
    // Of a request for the correction of the columns' noise; else 0.
    static uint32_t NoiseOperation(Request request, std::span<std::byte> buffer)
    {
        const bool isOne = request == Request::WriteAbility &&
                           Behind<AbilityHeader>(0, buffer)[0].ability == NoiseCommand::ability;
        return isOne ? Behind<NoiseCommand>(sizeof(AbilityHeader), buffer)[0].operation : 0;
    }
    static int FurtherTries(Request request, std::span<std::byte> buffer)
    {
        if (request == Request::BoardRegisters) return 2;
        // The comparison gives 1 or 0: one further failure for the commands from begin on, none
        // for other requests.
        return NoiseOperation(request, buffer) >= NoiseCommand::begin; // the whole table is sent again
    }
    void Note(Request request, std::span<std::byte> buffer)
    {
        if (request == Request::RegisterMessage) {
            // The operation serves as the space, which lets the test of the sequencer tell timers
            // from registers.
            for (const RegisterAccess &at : Behind<RegisterAccess>(sizeof(RegisterMessageHeader), buffer))
                if (at.operation != operation::read) written[Place(at.operation, at.address)] = at.value;
        } else if (request == Request::SensorRegisters) {
            const RegisterBlock &at = Behind<RegisterBlock>(0, buffer)[0];
            if (at.operation != operation::write || at.flags & at.noAddress) return;
            // The width of a register is not in the request, so the shortest write so far stands
            // for it. Blocks noted before a shorter one came keep the places they were given then.
            registerBytes = std::min<int>(registerBytes, at.length);
            // Each byte gets a place of its own. With registers of two bytes, a block of four at
            // address 16 fills bytes 0 and 1 of register 16, then bytes 0 and 1 of register 17.
            for (int i = 0; i < at.length; i++)
                written[Place(at.bus << 8 | i % registerBytes, at.address + i / registerBytes)] = at.data[i];
        } else if (request == Request::BoardRegisters) {
            if (Behind<BoardRegisterHeader>(0, buffer)[0].operation != BoardRegisterHeader::write) return;
            for (const BoardRegister &at : Behind<BoardRegister>(sizeof(BoardRegisterHeader), buffer))
                written[Place(~0u, at.address)] = at.value;
        } else if (request == Request::WriteAbility) {
            const auto payload = buffer.subspan(sizeof(AbilityHeader));
            // Only the last record of each ability is kept.
            records[Behind<AbilityHeader>(0, buffer)[0].ability].assign(payload.begin(), payload.end());
        }
    }

    int entries = 0;                                // of the column noise, without another request between
    int registerBytes = sizeof RegisterBlock::data; // as the shortest write has shown
    int repeats = 0;                                // that are still to fail
};

// All that can be seen of a sensor from outside.
struct Snapshot {
    CSensorBase::Settings settings;
    simulation::Readout readout;
    PictureGeometry picture;
    // The colour gains are those of the simulated camera. The timing is the exposure, the frame
    // rate and the shortest frame time, in this order.
    std::array<double, 3> colorGains, timing;
    Registers registers;
};

// One simulated camera with the library's sensor on top of it, and a source of random steps. The
// order of the members matters: PlugIn() runs while driver is initialised and sets simulated and
// spy, which therefore stand before it, and camera reads the model from simulated. The seed is the
// sensor's id, so a failure can be repeated.
class Walk {
public:
    Walk(uint16_t id, uint8_t boardType)
        : description{.sensorId = id, .boardType = boardType}, driver(PlugIn()),
          camera(driver,
                 {.type = boardType,
                  .abilities = simulated->model.abilities,
                  .fullRateLink = simulated->model.fullRateLink && IsOnUsb(boardType) && !OnSecondLink(),
                  .secondLink = OnSecondLink(),
                  .extendedLogic = !OnSecondLink()}),
          base(camera, id), random(id)
    {
        base.SensorInitialize();
    }

    // A camera that has forgotten everything.
    std::unique_ptr<IDriver> PlugIn()
    {
        simulated = std::make_shared<simulation::Camera>(description);
        // The driver owns the spy, and the pointer kept here is good until the next PlugIn()
        // replaces it. The new spy starts with empty notes, so registers can afterwards be
        // compared only where both have a value.
        return std::unique_ptr<IDriver>(spy = new Spy(simulated->CreateDriver()));
    }

    // Collects the state from three sides: what the library has as its settings, what the
    // simulated chip would read out, and what the camera object was told. Without registers it
    // saves the copy of a large map.
    Snapshot TakeSnapshot(bool withRegisters = true)
    {
        return {base.GetSettings(),
                simulated->GetReadout(),
                camera.picture,
                simulated->ColorGains(),
                {camera.exposure, camera.frameRate, base.Chip().FrameTimes().min},
                withRegisters ? spy->written : Registers()};
    }

    // Compares the present state with an earlier one. After the automatics of a chip were used,
    // the values they may have moved are taken over from the earlier state, and the registers are
    // not compared while they run.
    void ExpectAs(const Snapshot &before)
    {
        Snapshot now = TakeSnapshot(false);
        // What a chip's automatics have reached is no setting, but where they start again.
        const bool regulates = switchedAutomatics && now.settings.automatics.running;
        using simulation::Readout;
        for (const auto reached : {&Readout::exposure, &Readout::gain, &Readout::frameTime})
            if (regulates) now.readout.*reached = before.readout.*reached;
        EXPECT_TRUE(static_cast<const Setup &>(now.settings) == before.settings);
        EXPECT_TRUE(now.settings.family == before.settings.family);
        EXPECT_TRUE(now.readout == before.readout);
        EXPECT_TRUE(now.picture == before.picture && now.picture == base.GetPicture());
        EXPECT_EQ(now.colorGains, before.colorGains);
        EXPECT_EQ(now.timing, before.timing);
        EXPECT_EQ(std::pair(camera.blocked, camera.suspended), std::pair(0, 0)); // frames go on
        const bool keepsReached = switchedAutomatics && base.GetModule(); // in registers, even when it is off
        if (regulates || keepsReached || spy->written == before.registers) return;
        // A register that only one side has proves nothing: it may have been written for the first
        // time, or not yet since the camera was plugged in again.
        for (const auto &[place, value] : spy->written)
            if (const auto old = before.registers.find(place); old != before.registers.end()) {
                EXPECT_EQ(value, old->second) << "register " << std::hex << place;
            }
    }

    // Each step does the same whenever it is called. The sensor may refuse it.
    struct Step {
        const char *name;
        std::function<void()> take;
    };
    std::vector<Step> Steps();

    // A change to each quantity of the sequencer, and the places that its sets have for it.
    std::vector<std::pair<std::function<void()>, Sequenced::Places>> SequencedChanges();

    // Kept so that each PlugIn() builds the same kind of camera again.
    const simulation::CameraSettings description;
    std::shared_ptr<simulation::Camera> simulated;
    Spy *spy = nullptr;
    CDriver driver;
    Camera camera;
    CSensorBase base;
    std::mt19937 random;
    // Stays set once a step has tried to switch an automatic, even when the chip refused it or it
    // was switched off later.
    bool switchedAutomatics = false;

private:
    bool OnSecondLink() const
    {
        return simulated->model.secondLink && KindOfBoard(description.boardType).smallLogic;
    }
    // From 0 to limit - 1. The limit must be above 0, since the remainder of a division by 0 is
    // undefined.
    int Below(int limit) { return static_cast<int>(random() % static_cast<uint32_t>(limit)); }
    // In steps of a thousandth of the range, with max itself left out: Within(0, 40) ends at
    // 39.96.
    double Within(double min, double max) { return min + (max - min) * Below(1000) / 1000; }
    uint32_t BitOf(uint32_t bits) // one of them, or 0
    {
        if (!bits || !Below(4)) return 0;
        // Each turn clears the lowest bit that is set, and the last line isolates the lowest that
        // is left. Of 0xC3 with two skipped, 0xC0 remains and the result is 0x40.
        for (int skipped = Below(std::popcount(bits)); skipped > 0; skipped--) bits &= bits - 1;
        return bits & -bits;
    }
    ModeWord ModeOf(uint32_t modes)
    {
        // The two directions are drawn separately, so that a mode may act on one, both or neither.
        return {BitOf(modes & ModeWord::vertical) | BitOf(modes & ModeWord::horizontal)};
    }
    // Draws the size first and then a position that leaves room for it, so the area ends within
    // the limits. All four numbers are rounded down to the steps of the sensor.
    Rect AnyArea()
    {
        const AoiLimits limits = base.GetAoiLimits();
        const auto min = limits.min, max = limits.max, place = limits.positionStep, size = limits.sizeStep;
        const int width = RoundDown(max.width - Below(max.width - min.width + 1), size.width);
        const int height = RoundDown(max.height - Below(max.height - min.height + 1), size.height);
        // Drawn in a statement of its own: the order in which a call evaluates its arguments is
        // unspecified, and two draws there could give another area for the same seed.
        const int left = RoundDown(Below(max.width - width + 1), place.width);
        return RectOf(left, RoundDown(Below(max.height - height + 1), place.height), width, height);
    }
    Step Feature(const char *name, uint32_t number, uint32_t value)
    {
        // The value is copied into the step, so the step can be taken again long after this call.
        return {name, [=, this]() mutable { base.Command(Group::Feature, number, BytesOf(value)); }};
    }
};

// Builds the steps for the sensor as it is now and draws their values here, not when they are
// taken. A failed step can thus be repeated exactly. The offer may be outdated when a step's turn
// comes, because earlier ones have changed the mode or the limits; a refusal is then a valid
// outcome.
std::vector<Walk::Step> Walk::Steps()
{
    const Sensor &chip = base.Chip();
    const Reductions modes = base.GetSupportedReductions();
    const Clocks clocks = chip.PixelClocks();
    const uint32_t clock = clocks.Nearest(static_cast<uint32_t>(Within(clocks.min, clocks.max)));
    const uint32_t image = BitOf(chip.GetModel().testImages);
    // Shared by the steps of this call, and true in two of three cases.
    const bool on = Below(3) != 0;
    std::vector<Step> steps = {
        {"area", [this, area = AnyArea()] { base.SetAoi(area); }},
        {"move",
         [this, area = AnyArea()] {
             Require(!base.Chip().GetModel().type.IsCcd()); // as its export does
             base.MoveAoi(area.left, area.top);
         }},
        {"binning", [this, mode = ModeOf(modes.binning)] { base.SetBinning(mode); }},
        {"subsampling", [this, mode = ModeOf(modes.subsampling)] { base.SetSubsampling(mode); }},
        {"mirror",
         [this, effects = BitOf(VX_MIRROR_UP_DOWN | VX_MIRROR_LEFT_RIGHT)] { base.SetMirror(effects); }},
        {"clock", [this, clock] { base.SetPixelClock(clock); }},
        {"rate", [this, fps = Within(1, 100)] { base.SetFrameRate(fps); }},
        {"exposure", [this, ms = Within(0, 40)] { base.SetExposure(ms); }},
        {"trigger", [this, on] { base.SetTrigger(on); }},
        {"gains",
         [this, gains = Gains{Below(101), Below(101), 0, Below(101)}] { base.SetHardwareGain(gains); }},
        {"black level",
         [this, on, level = static_cast<uint8_t>(Below(256))] { base.SetBlackLevel(on, level); }},
        {"test image",
         [this, image, value = chip.TestImageRange(image).second / 2] {
             base.SetSensorTestImage(image, value);
         }},
        Feature("depth", VX_FEATURE_SET_BIT_DEPTH, on ? 4 : 2),
        Feature("gain stage", VX_FEATURE_SET_GAIN_STAGE, on ? 10 : 0),
        Feature("more clocks", VX_FEATURE_SET_EXTENDED_CLOCKS, on),
        Feature("fixed frame", VX_FEATURE_SET_FRAME_LENGTH_FIXED, !on),
        Feature("partial readout", VX_FEATURE_SET_PARTIAL_READOUT, !on),
        {"several areas",
         [this, on] { on ? base.SetAoiList(base.Chip().GetAreaRules().Propose()) : base.ResetAoiList(); }},
        {"defaults", [this] { base.Apply(base.DefaultSettings()); }},
    };
    // Switches that the chip lacks are tried too, with the default range, because refusing them
    // must also leave everything as it was.
    for (size_t number = 0; number < static_cast<size_t>(Prop::Count); number++) {
        const auto prop = static_cast<Prop>(number);
        const PropRange range = chip.RangeOf(prop).value_or(PropRange());
        // At most the 101 lowest values are drawn. A range from 0 to 1 gives 2 values, one from 0
        // to 5000 gives only 0 to 100. The limit is applied before the conversion, so a huge range
        // cannot overflow the int.
        const int values = 1 + static_cast<int>(std::min(range.max - range.min, 100.0));
        steps.push_back(
            {"switch", [this, prop, value = range.min + Below(values)] { base.Set(prop, value); }});
    }
    if (const AreaRules rules = chip.GetAreaRules(); rules.capacity) {
        steps.push_back({"areas", [this, entries = rules.Propose()] { base.SetAoiList(entries); }});
        steps.push_back({"one area", [this] { base.ResetAoiList(); }});
    }
    // The factors run from 1 to 1 + 15 steps.
    if (const auto rules = chip.GetScalerRules())
        steps.push_back({"scaler", [this, on, factor = 1 + Below(16) * rules->step] {
                             Require(!base.GetAoiList().active); // as its export does
                             base.SetScaler({on, factor});
                         }});
    if (chip.AlternatesAreas()) {
        const AlternatingArea alternate{
            2 * Below(99), 2 * Below(99), 1 + Below(3), Within(0, 20), Below(101), on, true};
        steps.push_back(
            {"turns", [this, alternating = AlternatingAreas{on * 3u, {AlternatingArea(), alternate}}] {
                 base.SetAlternatingAreas(alternating);
             }});
        steps.push_back(Feature("shutter", VX_FEATURE_SET_SHUTTER, BitOf(0xC3)));
        steps.push_back(Feature("log mode", VX_FEATURE_SET_LOG_MODE, static_cast<uint32_t>(Below(4))));
    }
    if (Hdr *hdr = base.GetHdr()) {
        steps.push_back({"knees on", [hdr, on] { hdr->Enable(on); }});
        // As x lies from 60 to below 90, the second point is never below the first in either
        // coordinate.
        steps.push_back({"knees", [hdr, x = Within(60, 90)] { hdr->SetPoints({{x, 60}, {95, x}}); }});
    }
    if (const auto formats = base.GetImageFormats(); !formats.empty())
        steps.push_back({"format", [this, id = formats[random() % formats.size()].id] {
                             Require(!base.GetAoiList().active); // as its export does
                             base.SetImageFormat(id);
                         }});
    // The first stripe starts at 64 at the latest and so stays ahead of the one at 160.
    if (chip.GetAreaRules().AreStripes())
        steps.push_back({"stripes", [this, top = 8 * Below(9)] { base.SetStripes({{top, 32}, {160, 64}}); }});
    if (Automatics *own = base.GetAutomatics()) {
        for (const auto function : {own->autoExposure, own->autoGain, own->autoBoth, own->autoFrameRate})
            if (own->Supported() & function)
                steps.push_back({"automatic", [=, this, on = !Below(3)] {
                                     // Set before the call, so that it also holds when Switch()
                                     // throws halfway. ExpectAs() relies on it.
                                     switchedAutomatics = true;
                                     own->Switch(function, on);
                                 }});
        steps.push_back(
            {"reference", [own, to = Below(200)] { own->Set(Automatics::Value::Reference, to); }});
    }
    if (const Module *module = base.GetModule()) {
        // Both ends of the scale can be drawn, hence the + 1.
        const auto any = [this](Scale scale) { return scale.min + Below(scale.max - scale.min + 1); };
        const ModuleRow &offers = module->offers;
        // Each step changes a single member and leaves the others as they are when it is taken.
        const auto edit = [&](const char *name, auto member, auto value) {
            steps.push_back(
                {name, [=, this] { base.EditModule([=](auto &next) { next.*member = value; }); }});
        };
        edit("sharpness", &ModuleSettings::sharpness, any(offers.sharpness));
        edit("saturation", &ModuleSettings::saturation, any(offers.saturation));
        edit("effect", &ModuleSettings::effect, random() % (offers.lastEffect + 1));
        edit("preset", &ModuleSettings::preset, BitOf(offers.presets));
        edit("balances", &ModuleSettings::balancesItself, on);
    }
    // Another order in each round brings the steps together in new combinations, such as binning
    // before or after an area.
    std::ranges::shuffle(steps, random);
    return steps;
}

// SequencedRegisters() must not be null here; the test checks it first. Each change may touch one
// quantity only, since the registers of another would count as missing from its places.
std::vector<std::pair<std::function<void()>, Sequenced::Places>> Walk::SequencedChanges()
{
    const Sequenced places = *base.SequencedRegisters();
    const Rect area = base.GetPicture().area, next = AnyArea();
    Gains gains{.master = Below(101)};
    // Colour gains are drawn only for a colour sensor; otherwise they keep their defaults.
    if (base.Chip().IsColor()) gains.red = Below(101), gains.green = Below(101), gains.blue = Below(101);
    // The changes are meant to run in this order. The one of x keeps the old top, and the one of y
    // asks for the left edge only when it runs, because x has moved by then.
    return {{[this, ms = Within(1, 100)] { base.SetExposure(ms); }, places.exposure},
            {[this, gains] { base.SetHardwareGain(gains); }, places.gain},
            {[=, this] { base.MoveAoi(next.left, area.top); }, places.x},
            {[=, this] { base.MoveAoi(base.GetPicture().area.left, next.top); }, places.y}};
}

// Runs the test for each kind that the row lists, with a new Walk each time, so nothing carries
// over from one to the next. Pauses are scaled to nothing, which these many restarts need to be
// quick.
void ForBothKinds(size_t row, const std::function<void(Walk &)> &test)
{
    oslib::ScalePauses(0);
    for (const auto &[id, board] : KindsOfSensor(row)) {
        SCOPED_TRACE(id);
        Walk walk(id, board);
        test(walk);
    }
}

using EverySensor = testing::TestWithParam<size_t>;

// After each step the state is noted, the camera is disturbed in one of three ways, and the state
// must be back. A step that was refused must have changed nothing.
TEST_P(EverySensor, IsAsBeforeAfterStandbyUnpluggingAndApply)
{
    ForBothKinds(GetParam(), [](Walk &walk) {
        const Snapshot opened = walk.TakeSnapshot();
        for (int round = 0; round < 4; round++)
            for (const auto &[name, take] : walk.Steps()) {
                SCOPED_TRACE(name);
                const Snapshot before = walk.TakeSnapshot();
                if (!Attempt(take)) walk.ExpectAs(before);
                const Snapshot set = walk.TakeSnapshot();
                switch (walk.random() % 3) {
                case 0:
                    if (!walk.base.HasStandby()) break;
                    walk.base.SetCameraStandby(true);
                    walk.base.SetCameraStandby(false);
                    break;
                case 1:
                    // The new camera knows none of the settings, so SensorInitialize() has to
                    // write them all from what the library remembers.
                    walk.driver.Reconnect(walk.PlugIn());
                    walk.base.SensorInitialize();
                    break;
                default:
                    // This checks both directions: the defaults must lead back to the state after
                    // opening, whatever was set before, and the saved settings must lead from
                    // there to the state after the step.
                    walk.base.Apply(walk.base.DefaultSettings());
                    walk.ExpectAs(opened);
                    ASSERT_NO_THROW(walk.base.Apply(set.settings));
                }
                walk.ExpectAs(set);
                // Later steps would start from a wrong state and only repeat the failure.
                if (HasFailure()) return;
            }
    });
}

TEST_P(EverySensor, IsAsBeforeWhicheverRequestFails)
{
    ForBothKinds(GetParam(), [](Walk &walk) {
        auto steps = walk.Steps();
        // Standby comes last, because the loop ends with the step carried out and other steps
        // would then meet a sleeping camera.
        if (walk.base.HasStandby()) steps.push_back({"standby", [&] { walk.base.SetCameraStandby(true); }});
        int failures = 0;
        for (const auto &[name, take] : steps) {
            const Snapshot before = walk.TakeSnapshot();
            // Lets the first request fail, then the second, and so on, each time from the same
            // state. A step of five requests fails for at = 1 to 5; at 6 a count is left over, and
            // the step has run to its end.
            for (int at = 1; !HasFailure(); at++) {
                SCOPED_TRACE(testing::Message() << name << ", request " << at);
                simulation::Driver::failAt = at;
                const KEM_RETURN_CODE code = CodeOf(take);
                // Also clears the count, so that no later request fails by a leftover.
                if (std::exchange(simulation::Driver::failAt, 0)) break; // all requests of the step were made
                failures++;
                EXPECT_NE(code, error::none);
                walk.ExpectAs(before);
            }
        }
        // Without this the test would pass even if no failure had been brought about.
        EXPECT_GT(failures, 0);
    });
}

// An outage that is longer than a change and its undoing leaves the chip with a part of each.
TEST_P(EverySensor, IsAsBeforeOnceAnOutageIsOver)
{
    ForBothKinds(GetParam(), [](Walk &walk) {
        for (const auto &[name, take] : walk.Steps()) {
            const Snapshot before = walk.TakeSnapshot();
            // From this request on all fail, those that undo the step included. The loop ends once
            // the step needs no more requests than may pass.
            for (int from = 0; !HasFailure(); from++) {
                SCOPED_TRACE(testing::Message() << name << ", from request " << from);
                walk.spy->untilOutage = from;
                const KEM_RETURN_CODE code = CodeOf(take);
                if (std::exchange(walk.spy->untilOutage, Spy::never) >= 0) break; // the step was over before
                EXPECT_NE(code, error::none);
                // Two ways lead out of the outage and both must restore the state: the posted
                // task, taken for odd numbers if there is one, and the preparation of the next
                // capture. The task is removed in either case, so that none is left for the next
                // turn.
                if (const auto task = std::exchange(walk.camera.posted, {}); task && from % 2)
                    task();
                else
                    walk.base.PrepareCapture();
                walk.ExpectAs(before);
            }
        }
    });
}

// Whatever the chip shows between two requests may become a frame.
TEST_P(EverySensor, MovesItsAreaFromOneFrameToTheNext)
{
    ForBothKinds(GetParam(), [](Walk &walk) {
        using simulation::Readout;
        const AoiLimits limits = walk.base.GetAoiLimits();
        const Size step = limits.positionStep,
                   min{std::max(limits.min.width, 256), std::max(limits.min.height, 64)};
        // A sensor whose height is fixed has no room to move, and its area could not be made
        // smaller either.
        if (walk.base.Chip().GetModel().type.IsCcd() || limits.min.height == limits.max.height) return;
        if (walk.base.Chip().GetModel().onlyFormats) return;
        walk.base.SetAoi(RectOf(8 * step.width, 8 * step.height, min.width, min.height));
        // The window that the board keeps must lie within the lines or columns that the sensor
        // delivers, or the frame would have a part without picture.
        const auto isWhole = [](const Readout::Windows &windows) {
            return windows.kept.first + windows.kept.size <= windows.strips[0].size;
        };
        // From 8, 8 the area moves in both directions, then only right, only down, and back. Each
        // target differs from the last, which the check for a changed readout needs.
        for (const auto &[right, down] : {std::pair(3, 5), {9, 5}, {9, 8}, {2, 3}, {0, 0}}) {
            SCOPED_TRACE(testing::Message() << right << ", " << down);
            const Readout before = walk.simulated->GetReadout();
            std::vector<Readout> between;
            // Notes the readout before each request, thus after the one preceding it. The first
            // entry is the state before the move.
            walk.spy->beforeEachRequest = [&] {
                between.push_back(walk.simulated->GetReadout());
                EXPECT_EQ(std::pair(walk.camera.blocked, walk.camera.suspended), std::pair(0, 0));
            };
            walk.base.MoveAoi(right * step.width, down * step.height);
            // The hook refers to variables of this round, so it must be gone before they are.
            walk.spy->beforeEachRequest = nullptr;
            const Readout after = walk.simulated->GetReadout();
            EXPECT_TRUE(after != before);
            // Where the board cuts the area out of the sensor's lines and columns, that takes a request of
            // its own.
            const bool cuts =
                before.columns.kept != after.columns.kept || before.rows.kept != after.rows.kept;
            for (const Readout &now : between)
                EXPECT_TRUE(now == before || now == after ||
                            (cuts && now.awake && isWhole(now.columns) && isWhole(now.rows)));
        }
    });
}

// The camera's sequencer writes the places of a value for each frame. What they miss stays as another set had
// it. No set has the phase of a test image, nor what the gain does for exposures beyond 100 ms.
TEST_P(EverySensor, TellsTheSequencerAllThatFollowsFromAValue)
{
    const auto has = [](const Sequenced::Places &places, uint64_t place) {
        const auto address = static_cast<uint32_t>(place);
        // For registers only the address is compared; the bus and the number of the byte are in
        // the upper half and play no part.
        if (place >> 32 == operation::writeTimer) return std::ranges::count(places.timers, address) > 0;
        return std::ranges::any_of(places.registers, [=](const auto &range) { return range.Has(address); });
    };
    const auto visit = [&](Walk &walk) {
        walk.base.SetTrigger(true);
        walk.base.SetExposure(1);
        const auto &now = walk.base.Chip().Current();
        // These modes are passed over, so the test says nothing about sequences that are used
        // together with them.
        if (now.partial || now.areas.active || now.scaler || now.alternating || now.test.image) return;
        for (int quantity = 0; const auto &[change, places] : walk.SequencedChanges()) {
            SCOPED_TRACE(quantity++);
            // A copy that is not const, because the lookup below adds missing places with the
            // value 0. A register written for the first time thus counts as changed unless it gets
            // a 0.
            Registers before = walk.spy->written;
            auto records = walk.spy->records;
            change();
            for (const auto &[place, value] : walk.spy->written)
                EXPECT_TRUE(before[place] == value || has(places, place)) << std::hex << place;
            for (const auto &[ability, record] : walk.spy->records)
                EXPECT_TRUE(records[ability] == record || places.record.ability == ability) << ability;
        }
    };
    ForBothKinds(GetParam(), [&](Walk &walk) {
        if (!walk.base.SequencedRegisters()) return;
        for (int round = 0; round < 20; round++)
            for (const auto &[name, take] : walk.Steps()) {
                SCOPED_TRACE(name);
                Attempt(take);
                Attempt([&] { visit(walk); }); // the sensor may refuse a value
                if (HasFailure()) return;
            }
    });
}

// All sensors in one test: what it asks of one takes less time than the start of a process.
TEST(AllSensors, RefuseSettingsAsAWhole)
{
    const auto test = [](Walk &walk) {
        using Settings = CSensorBase::Settings;
        // Each spoils one thing in otherwise valid settings. The NaN matters because comparisons
        // with it are false, so a check for too small or too large lets it through.
        void (*const faults[])(Settings &) = {
            [](Settings &next) { next.area.right += 8192; },
            [](Settings &next) { next.area.left = -8; },
            [](Settings &next) {
                next.binning = ModeWord::Of(16, 16), next.subsampling = ModeWord::Of(2, 2);
            },
            [](Settings &next) { next.gains.blue = 101; },
            [](Settings &next) { next.frameRate = std::nan(""); },
            [](Settings &next) { next.test.image = 3; },
            [](Settings &next) { next[Prop::GainBoost] = 0.5; },
            [](Settings &next) { next.family = {}; },
        };
        const Snapshot before = walk.TakeSnapshot();
        Settings next = before.settings;
        // Area, rate and exposure all differ from the present ones, so that even a part of refused
        // settings would show in ExpectAs().
        next.area = RectOf(0, 0, next.area.Width(), walk.base.GetAoiLimits().min.height);
        if (walk.base.Chip().GetModel().onlyFormats) next.area = RectOf(0, 0, 640, 480);
        next.automatics.running = 0;
        // The frame becomes 1.9 times as long and the exposure only 1.5 times, so an exposure that
        // fitted into its frame still does.
        next.frameRate = next.frameRate / 1.9, next.exposure = next.exposure * 1.5;
        for (const auto &spoil : faults) {
            SCOPED_TRACE(&spoil - faults);
            Settings spoiled = next;
            spoil(spoiled);
            EXPECT_NE(CodeOf([&] { walk.base.Apply(spoiled); }), error::none);
            walk.ExpectAs(before);
        }
        // Accepting the same settings without a fault proves that each refusal was due to the
        // fault alone.
        walk.base.Apply(next);
        EXPECT_EQ(walk.camera.picture.area, next.area);
        const Sensor &chip = walk.base.Chip(); // the frames of so few lines may not last long enough
        // If 5 frames a second are asked for but a frame lasts 0.1 s at most, 10 are expected. The
        // product is then 1, and the tolerance is relative.
        EXPECT_NEAR(walk.camera.frameRate * std::min(1 / next.frameRate, chip.FrameTimes().max), 1,
                    chip.GetModel().onlyFormats ? 0.02 : 0.01); // some modules count in half frames a second
        EXPECT_NEAR(walk.camera.exposure, std::min(next.exposure, chip.Exposures().max), next.exposure / 100);
    };
    for (size_t row = 0; row < std::size(formats::sensorTypes); row++) ForBothKinds(row, test);
}

// The next change writes all again, even one that writes little by itself.
TEST(AllSensors, SettleWithTheNextMove)
{
    const auto test = [](Walk &walk) {
        const sensor::Model &model = walk.base.Chip().GetModel();
        const AoiLimits limits = walk.base.GetAoiLimits();
        if (model.type.IsCcd() || model.onlyFormats || limits.min.height == limits.max.height) return;
        walk.base.SetAoi(RectOf(0, 0, std::max(limits.min.width, 256), std::max(limits.min.height, 64)));
        walk.base.SetTrigger(true);
        for (int from = 0; from < 5; from++) {
            SCOPED_TRACE(from);
            walk.spy->untilOutage = from;
            // The value differs in each round, so there is something to write, and the outage may
            // cut it off at any of the first requests.
            Attempt([&] { walk.base.SetExposure(3 + from); });
            walk.spy->untilOutage = Spy::never;
            // Each round moves to another line, since a move to the same place might write
            // nothing.
            walk.base.MoveAoi(0, (8 + from) * limits.positionStep.height);
            const simulation::Readout moved = walk.simulated->GetReadout();
            // Writes all settings once more. If the readout stays the same, the move had already
            // repaired what the outage left behind.
            walk.base.SensorInitialize();
            EXPECT_TRUE(walk.simulated->GetReadout() == moved);
        }
    };
    for (size_t row = 0; row < std::size(formats::sensorTypes); row++) ForBothKinds(row, test);
}

// The simulated chips work out the exposure from their registers, the library from its settings.
TEST(AllSensors, ExposeForAsLongAsTheySay)
{
    const auto test = [](Walk &walk) {
        for (int round = 0; round < 5; round++)
            for (const auto &[name, take] : walk.Steps()) {
                SCOPED_TRACE(name);
                // Whether the step was accepted does not matter: after a refusal the exposure must
                // still be as told.
                Attempt(take);
                const Sensor &chip = walk.base.Chip();
                const simulation::Readout frame = walk.simulated->GetReadout();
                const double told = walk.base.GetExposure();
                if (!told || !frame.awake) continue; // it has no exposure to set, or waits for a still
                // With a trigger the simulated board of a CCD may miss the exposure by a line.
                const bool rough = chip.GetModel().type.IsCcd() && chip.Current().triggered;
                // The chip counts in seconds, the library in milliseconds. For 20 ms the tolerance
                // is 0.0003 ms; in the rough case it is slightly more than one step of the
                // exposure.
                EXPECT_NEAR(frame.exposure * 1000, told,
                            rough ? 1.01 * chip.Exposures().step : 1e-4 + told / 1e5);
                if (HasFailure()) return;
            }
    };
    for (size_t row = 0; row < std::size(formats::sensorTypes); row++) ForBothKinds(row, test);
}

// One test for each row of the table, so they can run in separate processes. The names of the rows
// become part of the test names, for which GoogleTest accepts only letters, digits and
// underscores, and no name twice.
INSTANTIATE_TEST_SUITE_P(, EverySensor, testing::Range<size_t>(0, std::size(formats::sensorTypes)),
                         [](const auto &row) { return std::string(formats::sensorTypes[row.param].name); });

} // namespace
