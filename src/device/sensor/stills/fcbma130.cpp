// The FCB-MA130: 13 megapixels, with a single pixel clock. Its lens moves in steps. Besides continuous focus
// it has single searches.
#include "device/sensor/stills/stillmodule.h"
#include <cstdio>

namespace sensor {
namespace stills {
namespace {

namespace at = chips::stills::fcbMa130;

// The flags of each table add up to a mask in row: 1 + 2 + 16 is the 19 of its meterings, and the
// lamps make 255.
constexpr int64_t meterings[] = {1, 2, 16}, lamps[] = {1, 0, 2, 4, 128, 16, 32, unused, unused, 8, 64};

// 63 is the largest count that fits below the direction bits 0x40 and 0xC0 of the lens command in
// StepLens.
constexpr int windowSide = 27, longestStep = 63;
constexpr VxPoint lastWindow{202, 120};
constexpr FocusWindow middle{101, 62, windowSide, windowSide};
// ChooseWindow looks for a key as a whole: 0 is the middle, and a sum of two keys, such as 3,
// finds nothing and is refused.
constexpr struct {
    uint32_t key;
    VxPoint place;
} windows[] = {{0, {middle.x, middle.y}}, {1, {10, 10}},        {2, {10, 110}},        {4, {192, 10}},
               {8, {192, 110}},           {16, {middle.x, 10}}, {32, {middle.x, 110}}, {64, {10, middle.y}},
               {128, {192, middle.y}}};

constexpr Traits row{
    .model = {.type = formats::SensorNamed("FCB_MA130"),
              .areas = {.min = {640, 480}},
              .globalShutter = false,
              .supplies = {.hasStandby = false},
              .i2cAddresses = {busAddress},
              .automatics = 0,
              .softwareGamma = false,
              .byBoard = {.testRanges = true},
              .firstArea = {1280, 720},
              .onlyFormats = true,
              .logic = {.triggerModes = VX_TRIGGER_SOFTWARE, .triggeredLive = false},
              .quirks = {.reportsSteps = false}},
    .offers = {.sharpness = {-8, 8},
               .saturation = {-32, 32},
               .jpegQuality = {},
               .lensPosition = {1, 120},
               .balance = {{{-128, 127}, {-128, 127}}},
               .zoomStep = 0,
               .focusFunctions =
                   VX_FOCUS_SUPPORTS_CONTINUOUS | VX_FOCUS_SUPPORTS_MANUAL | VX_FOCUS_SUPPORTS_WINDOW,
               .lastEffect = 0,
               .presets = 0,
               .standard = {.lensPosition = 120,
                            .window = middle,
                            .metering = {1, 0},
                            .lastMetering = 1,
                            .automaticMode = 1,
                            .faces = {.max = 8, .size = 2}},
               .keepsZoom = true,
               .takesMetering = true,
               .meterings = {19, 0},
               .automaticModes = 7,
               .lamps = 255},
    .frameRate = 30,
    .rateRounding = 0,
    .automatics = VX_AUTO_SENSOR_SUPPORTS_EXPOSURE | VX_AUTO_SENSOR_SUPPORTS_GAIN |
                  VX_AUTO_SENSOR_SUPPORTS_WHITE_BALANCE | VX_AUTO_SENSOR_SUPPORTS_EXPOSURE_COMPENSATION |
                  VX_AUTO_SENSOR_SUPPORTS_BACKLIGHT_COMPENSATION,
    .unknownSize = error::invalidImageSize,
    .nullRecord = error::nullPointer,
    .shutterRegister = at::shutter,
    .balanceRegister = at::redBalance,
    .unmirrored = 0,
    .zoomReport = report::zoomed,
    .meterings = meterings,
    .lamps = lamps,
    .maxFaces = 8,
    .faceAge = 500,
};

// Two members tell what the lens is doing. search is set while a single search runs, and focus
// holds the position that the lens is known to have. HaltLens and Step empty focus before they
// speak to the module and fill it once they have succeeded. So a failure leaves it empty, and an
// empty focus equals no wanted position.
class FcbMa130 final : public StillModule {
public:
    FcbMa130(uint16_t id, Board &board) : StillModule(row, id, board) {}

    std::vector<ImageFormat> Formats() const override
    {
        constexpr uint32_t both = forLive | forStills;
        constexpr std::pair<uint32_t, uint32_t> modes[] = {
            {33, forStills}, {34, forStills}, {1, forStills}, {4, forStills}, {6, both}, {20, forLive},
            {8, both},       {9, both},       {27, forLive},  {12, forLive},  {13, both}};
        std::vector<ImageFormat> all;
        for (const auto &[format, captureModes] : modes) all.push_back({format, 0, 0, 0, 0, captureModes});
        return all;
    }

    Clocks PixelClocks() const override { return {81, 81, 81}; }
    uint32_t MinTimeout() const override { return state.triggered ? 10'000 : 0; }
    uint32_t Features() const override
    {
        return VX_FEATURE_SUPPORTS_NOISE_REDUCTION | VX_FEATURE_SUPPORTS_OUTPUT_SWITCH;
    }
    void Command(Group group, uint32_t number, std::span<std::byte> record) override;

    void OnFlash() override
    {
        // The module can only make the flash high during stills. When the trigger is switched off, capture
        // turns VX_FLASH_TRIGGERED_HIGH into VX_FLASH_FREE_RUN_HIGH, so both are taken.
        const uint32_t function = board.GetFlash().function;
        Require(function == VX_FLASH_OFF || function == VX_FLASH_TRIGGERED_HIGH ||
                function == VX_FLASH_FREE_RUN_HIGH);
        if (IsRunning()) UpdateFlash();
    }

    void LeaveStill() override
    {
        // A stabilized state is one above its plain one, so the remainder picks the state to wait
        // for: an odd still state leads back to phase::monitor + 1. Below phase::still no command
        // goes out.
        if (const int present = link.Read(at::state); present >= phase::still)
            link.Enter(command::leaveStill, 0, phase::monitor + present % 2, 8000);
    }

    void TakeStill() override
    {
        constexpr uint32_t longest = 2000;
        if (state.automatics.running) AwaitAutomatics();
        // Await drops reports that don't match, so the waits follow the order of the module's
        // reports: first the new state, then the taken still. Only after both is the module told
        // to send. Each wait has its own 2000 ms.
        link.Enter(command::takeStill, StillParameter(), phase::still + now.stabilizes, longest);
        link.Await(report::stillTaken, longest);
        link.Enter(command::sendStill, 0, phase::sending + now.stabilizes, longest);
    }

private:
    struct Own;
    static constexpr uint32_t stateWait = 5000, lensWait = 2000; // ms

    Link &GetLink() override { return link; }

    // ---- Settings

    double LongestExposure() const override
    {
        // The frame period decides: at 30 frames per second it is about 33 ms, and the entry of
        // shutters chosen for it is the limit.
        return shutters[FirstNotBelow(shutters, 1000 / state.frameRate)];
    }
    int OwnMode() const override { return now.noiseReduction; }

    size_t ZoomStepFor(double factor) const override
    {
        Require(factor <= ZoomFactors().back() + rounding);
        return FirstNotBelow(ZoomFactors(), factor);
    }

    void OnSettingsEdited(const Setup &before) override
    {
        Require(!Runs(autoExposure) || state.exposure == before.exposure, error::accessDenied);
    }

    void Derive() override
    {
        Require(!now.stabilizes || Runs(autoExposure | autoGain), error::accessDenied);
        Require(now.lastMetering != 0, error::notSupported);
        Require(now.window.x <= lastWindow.x && now.window.y <= lastWindow.y && now.lensPosition != 0);
        // The sides given by the caller don't count. ChooseWindow relies on this, as it leaves
        // them at zero, and so does WindowRequest when it compares the whole window with middle.
        now.window.width = now.window.height = windowSide;
        StillModule::Derive();
    }

    double Get(Value value) override
    {
        Require(value == Value::LongestExposure, error::notSupported);
        const double limit = state.automatics.longestExposure;
        // A stored limit of 0 means that none is set; the last entry of shutters is the answer
        // then.
        return limit > 0 ? limit : *std::rbegin(shutters);
    }

    void Set(Value value, double to) override
    {
        Require(value == Value::LongestExposure, error::notSupported);
        Adjust(state.automatics.longestExposure,
               to > 0 ? std::min(to, LongestExposure()) : LongestExposure());
    }

    // Tells the module where to focus. For live pictures that is always the middle.
    Request WindowRequest() const
    {
        // The module counts from another origin: x from 0 to 202 becomes -115 to 87, and y from 0
        // to 120 becomes -74 to 46. Mirroring swaps the two ends, so a mirrored x of 10 gives 77,
        // the same as 192 without mirroring.
        const int x = now.window.x, y = now.window.y;
        if (!state.triggered || now.window == middle) return {command::focusWindow, 4, 0, {{0x010C, 1}}};
        return {command::focusWindow,
                4,
                0,
                {{0x010C, 0},
                 {0x0115, state.mirror & VX_MIRROR_LEFT_RIGHT ? 87 - x : x - 115},
                 {0x0116, state.mirror & VX_MIRROR_UP_DOWN ? 46 - y : y - 74}}};
    }

    std::vector<Request> OwnRequests() const override
    {
        const double limit = state.automatics.longestExposure;
        // The exposure limit is sent as a place in shutters counted from 1, because 0 stands for
        // no limit. The face size goes into both halves of a byte: 2 gives 0x11, and 4 gives 0x22.
        return {{command::exposureLimit,
                 0,
                 0,
                 {{at::longestShutter, limit > 0 ? 1 + int(FirstNotBelow(shutters, limit)) : 0}}},
                {command::outputSwitch, now.outputSwitch, report::outputSwitched},
                {command::faceSetup,
                 0,
                 0,
                 {{0x0F0A, int(now.faces.max)}, {0x0FB8, int(now.faces.size / 2 * 0x11)}}},
                {command::faces, now.faces.on << 7, 0, {{0x0F0B, FaceSearchCode()}}},
                WindowRequest()};
    }

    void UpdateFlash()
    {
        SendIfChanged(flashes, board.GetFlash().function != VX_FLASH_OFF,
                      [this](bool on) { link.Write(0x0D0B, on); });
    }

    void Write(Frames frames) override
    {
        // A running search survives changes to other settings. It ends when continuous focus is
        // switched on or another lens position is wanted. That comes before the base writes,
        // because DropSearch empties focus and so marks the lens's position as unknown.
        if (search && (now.focusesItself || focus != now.lensPosition)) DropSearch(VX_FOCUS_STOPPED);
        StillModule::Write(frames);
        UpdateFlash();
    }

    // ---- States

    void Boot() override
    {
        constexpr uint8_t ours = 0x40;
        DropSearch(VX_FOCUS_STOPPED);
        flashes = false;
        link.AwaitBoot();
        // The module has to boot again after this setting was written, so the enable command is
        // switched over for 20 ms and back. If the setting is right already, the second boot is
        // spared.
        if (link.ReadSetting(at::bootMode) != ours) {
            link.WriteSetting(at::bootMode, ours);
            board.Driver().SendEnableCommand(true);
            oslib::Sleep(20);
            board.Driver().SendEnableCommand(false);
            link.AwaitBoot();
        }
        // The order matters: Await throws away what doesn't match, so a report that came before
        // the one awaited would be lost, and its own wait would end in a timeout.
        for (const uint8_t code : {report::state, report::started, report::booted})
            link.Await(code, stateWait);
        for (const auto &[address, value] : {std::pair(0x0C17, 60),
                                             {0x0C18, 1},
                                             {0x0B0A, 5},
                                             {0x0FA0, 0xFF},
                                             {0x0FA1, 0xFF},
                                             {0x0FA2, 0xFF}})
            link.Write(uint16_t(address), value);
    }

    void WriteSize(uint16_t address, Size size)
    {
        link.WriteWord(address, size.width);
        link.WriteWord(uint16_t(address + 2), size.height);
    }

    void Show(const Mode &mode) override
    {
        link.Write(0x120A, now.noiseReduction);
        // The branches differ in their order: the sizes of stills are written once the module is
        // in a monitor state, those of movies before the command that starts the movie.
        if (mode.stills) {
            // The stabilized state can only be reached from here.
            link.Enter(command::monitor, 0, phase::monitor, stateWait);
            if (mode.stabilized) link.Enter(command::monitor + 1, 0, phase::monitor + 1, stateWait);
            WriteSize(at::stillSize, mode.size);
            WriteSize(0x0A0E, mode.size);
        } else {
            WriteSize(at::movieSize, mode.size);
            link.Write(at::movieRate, mode.rate);
            link.Write(0x0C15, mode.rate);
            link.Enter(command::movie + mode.stabilized, 0, phase::movie + mode.stabilized, stateWait);
        }
    }

    // Waits until the automatics have come to rest. If they don't, the still is taken all the same.
    void AwaitAutomatics()
    {
        constexpr uint8_t moving = 0x83;
        const oslib::CCounter time;
        // A round sleeps for 1 ms, so the count bounds the loop as well as the clock does. Running
        // out of time here is no error. But a settle report that doesn't come at all makes Await
        // fail with a timeout, and then no still is taken.
        for (uint32_t asked = 0; std::max<uint64_t>(asked, time.ElapsedMs()) < stateWait; asked++) {
            link.Command(command::settle, 1);
            if (!(link.Await(report::settled, stateWait) & moving)) return;
            oslib::Sleep(1);
        }
    }

    double ReadExposure() override
    {
        // The register is read only after the module has reported the fetch as done. It counts in
        // tenths: 333 becomes 33.3.
        link.Command(command::fetch, 0, report::fetched);
        return link.ReadWord(at::exposure) / 10.0;
    }

    // ---- The lens

    void StepLens(int steps)
    {
        // Long ways are split: 119 steps go out as 63 and 56, coded 0x7F and 0x78, and -100 as -63
        // and -37, coded 0xFF and 0xE5. With 0 steps one command is still sent.
        do {
            const int part = std::clamp(steps, -longestStep, longestStep);
            {
                // Moves are relative, so a command repeated after it had arrived would move the
                // lens twice. The guard covers the sending, not the wait for the report.
                const SentOnce once;
                link.Command(command::moveLens, (part < 0 ? 0xC0 : 0x40) | std::abs(part));
            }
            link.Await(report::lensMoved, lensWait);
            steps -= part;
        } while (steps);
    }

    // The lens is driven to its far end first, and from there by steps to its position.
    void MoveLens(int position) override
    {
        const auto [near, far] = offers.lensPosition;
        // The first move is the whole range of 119 steps, enough to reach the far end from any
        // position. So both moves can be repeated after a failure halfway. Position 100 then takes
        // 100 - 120 = -20 steps.
        WithSecondTry([&] {
            StepLens(far - near);
            StepLens(position - far);
        });
    }

    // Ends any search of the module, and asks for the position that the lens has now.
    int HaltLens()
    {
        const auto [near, far] = offers.lensPosition;
        focus.reset();
        link.Command(command::focus, noSearch);
        // The motor counts the other way: a reading of 21 is position 120 + 1 - 21 = 100. Readings
        // outside 1 to 120 are moved to the nearer end.
        focus = std::clamp(far + 1 - link.ReadMotor(), near, far);
        return *focus;
    }

    void SearchOnce() override
    {
        Require(!search, error::unspecified);
        AwakeLink();
        if (now.focusesItself) { // continuous focus only starts again
            focus.reset();
            link.Command(command::focus, noSearch);
            return Reprogram([] {}, Frames::KeepRunning);
        }
        link.SearchReport(); // drops the report of an earlier search
        link.Command(command::focus, once);
        // The object is made after the command has gone out, so a failure above leaves no search
        // behind. Its value isn't read; its lifetime is the signal.
        search = std::make_shared<bool>();
        focusState = VX_FOCUS_SEARCHING;
        LookAtSearch(1000);
    }

    // A task must not wait for the module to move the lens. So it only notes where the lens is. After a
    // failure the next change takes the lens to its position.
    void LookAtSearch(int looksLeft)
    {
        // The weak pointer ties the task to one search. Once that search is dropped the pointer
        // expires, and a new search doesn't revive it, so a late task ends without touching the
        // module.
        board.Post(20, [this, looksLeft, wanted = std::weak_ptr(search)] {
            enum : uint8_t { searching = 1, found = 2 };
            if (wanted.expired()) return;
            const KEM_RETURN_CODE code = CodeOf([&] {
                const uint8_t reported = link.SearchReport().value_or(searching);
                // No report counts as still searching. A search gets 1000 looks; at the last one,
                // with looksLeft at 1, it is halted and ends as VX_FOCUS_TIMED_OUT.
                if (reported == searching && looksLeft > 1) return LookAtSearch(looksLeft - 1);
                // Halting comes before search is emptied: if it fails, search is still set and
                // DropSearch below can end it as given up. Afterwards now.lensPosition equals
                // focus, so the next Write sees no new position.
                lensPosition = now.lensPosition = HaltLens();
                search.reset();
                focusState = reported == searching ? VX_FOCUS_TIMED_OUT
                             : reported == found   ? VX_FOCUS_FOUND
                                                   : VX_FOCUS_GIVEN_UP;
            });
            if (code != error::none) return DropSearch(VX_FOCUS_GIVEN_UP);
            if (!search) board.OnFocusEnded();
        });
    }

    void DropSearch(uint32_t end)
    {
        // Without a search this does nothing, so callers needn't ask first. As search is emptied
        // before OnFocusEnded, the end isn't reported twice.
        if (!std::exchange(search, {})) return;
        focusState = end;
        focus.reset();
        board.OnFocusEnded();
    }

    int EndSearch() override
    {
        if (!IsPowered() || (!search && !now.focusesItself)) return now.lensPosition;
        DropSearch(VX_FOCUS_STOPPED);
        // HaltLens fills focus, which the return below depends on. now.focusesItself is left as it
        // is, so a caller that wants continuous focus to stay off has to clear it, as Step does.
        ChangeOrUndo([this] { HaltLens(); }, [this] { Write(Frames::KeepRunning); });
        return *focus;
    }

    uint32_t FocusState() const override { return focusState; }

    std::vector<VxFace> ReadFaces(size_t max) override
    {
        // The two top bits of byte 6 are the index here, and bits 2 to 5 hold the posture. A byte
        // of 0x84 gives entry 2, an angle of 270, and posture 1.
        constexpr int angles[] = {0, VX_FACE_ANGLE_UNKNOWN, 270, 90};
        constexpr uint16_t recordSize = 16;
        std::vector<VxFace> found(std::min<size_t>(link.Read(at::faceCount), max));
        for (uint16_t address = at::faces; VxFace & face : found) {
            const auto bytes = link.Read(std::exchange(address, uint16_t(address + recordSize)), recordSize);
            const auto word = [&](size_t at) { return bytes[at] | bytes[at + 1] << 8; };
            face.x = word(0), face.y = word(2);
            face.width = face.height = word(4);
            face.angle = angles[bytes[6] >> 6];
            face.posture = bytes[6] >> 2 & 15;
        }
        return found;
    }

    PacketLink link{board.Driver()};
    std::optional<bool> flashes;
    // Lives as long as a single search. The tasks that look at the search hold it weakly.
    std::shared_ptr<void> search;
    uint32_t focusState = VX_FOCUS_BEGINNING;
};

// Being nested, the handlers reach the private members of FcbMa130. They are static and get the
// sensor as an argument, so Of can list them in constant tables.
struct FcbMa130::Own {
    using Self = FcbMa130;

    template <auto value> static auto Constant(Self &) { return value; }
    template <auto member> static uint32_t Get(Self &self) { return self.now.*member; }
    template <auto member> static void Switch(Self &self, uint32_t on)
    {
        Require(on <= 1);
        self.Adjust(self.now.*member, on);
    }

    static void Step(Self &self, int steps)
    {
        Require(steps >= -longestStep && steps <= longestStep);
        self.AwakeLink();
        // EndSearch halts the focusing and gives the position to count from. The noted position
        // stays within 1 to 120: from 110, 20 steps lead to 120.
        const int position =
            std::clamp(self.EndSearch() + steps, row.offers.lensPosition.min, row.offers.lensPosition.max);
        const auto step = [&] {
            self.focus.reset();
            self.StepLens(steps);
            self.focus = position;
        };
        ChangeOrUndo(step, [&] { self.Write(Frames::KeepRunning); });
        // The settings follow only after the lens has moved, when focus already equals the new
        // position. Continuous focus is noted as off because EndSearch has halted it.
        self.EditModule(
            [=](ModuleSettings &next) { next.focusesItself = false, next.lensPosition = position; });
    }

    static void ChooseWindow(Self &self, uint32_t key)
    {
        const auto found = std::ranges::find(windows, key, [](const auto &window) { return window.key; });
        Require(found != std::end(windows));
        self.EditModule([&](ModuleSettings &next) {
            next.windowPreset = key;
            next.window = {found->place.x, found->place.y};
        });
    }

    static void GetTime(Self &self, std::span<char> text)
    {
        constexpr size_t length = sizeof "20100101-000000";
        Require(text.size() >= length);
        self.AwakeLink();
        const auto read = [&](uint16_t place) -> unsigned { return self.link.ReadSetting(place); };
        // Two decimal digits share a byte: 0x59 is 89, and 89 / 16 * 10 + 89 % 16 gives 59.
        const auto decimal = [&](uint16_t place) {
            const unsigned digits = read(place);
            return digits / 16 * 10 + digits % 16;
        };
        // Year and month share a byte: 0x5C is 5 years after 2010 and month 12. The four bits of
        // the year end at 2025.
        const unsigned both = read(at::yearAndMonth), year = 2010 + both / 16, month = both % 16,
                       day = decimal(at::day), hour = decimal(at::hour), minute = decimal(at::minute),
                       second = decimal(at::second);
        const auto date = std::chrono::year(int(year)) / int(month) / int(day);
        // The calendar check refuses a month of 0 or a 30 February. Together the checks keep the
        // fields to two digits after the year, so the text fits into length.
        Require(date.ok() && hour < 24 && minute < 60 && second < 60, error::unspecified);
        std::snprintf(text.data(), text.size(), "%u%02u%02u-%02u%02u%02u", year, month, day, hour, minute,
                      second);
    }

    // A group without a table here gives an empty span, and Command then hands the number to the
    // base. The tables are static because the span outlives the call.
    static std::span<const CommandOf<Self &>> Of(Group group)
    {
        using S = ModuleSettings;
        // The smallest and the largest size are the same and the step is zero, so a window can be
        // moved but not resized.
        constexpr VxSize sides{windowSide, windowSide};
        // clang-format off
        static constexpr CommandOf<Self &> focus[] = {
            Row(VX_FOCUS_GET_CONTINUOUS,   [](Self &self) -> uint32_t { return self.now.focusesItself || self.search; }),
            Row(VX_FOCUS_SET_FREE_WINDOW,  [](Self &self, uint32_t on) { self.Adjust(self.now.freeWindow, on == 1); }),
            Row<Get<&S::freeWindow>>       (VX_FOCUS_HAS_SINGLE_SEARCH),
            Row<Constant<lastWindow>>      (VX_FOCUS_GET_WINDOW_POSITION_MAX),
            Row<Constant<sides>>           (VX_FOCUS_GET_WINDOW_SIZE_MIN),
            Row<Constant<sides>>           (VX_FOCUS_GET_WINDOW_SIZE_MAX),
            Row<Constant<VxSize{0, 0}>>    (VX_FOCUS_GET_WINDOW_SIZE_STEP),
            Row<ChooseWindow>              (VX_FOCUS_SET_WINDOW_PRESET),
            Row<Get<&S::windowPreset>>     (VX_FOCUS_GET_WINDOW_PRESET),
            Row<Constant<0>>               (VX_FOCUS_GET_WINDOW_PRESET_DEFAULT),
            Row<Step>                      (VX_FOCUS_MOVE),
        };
        static constexpr CommandOf<Self &> features[] = {
            Row<Switch<&S::noiseReduction>> (VX_FEATURE_SET_NOISE_REDUCTION),
            Row<Get<&S::noiseReduction>>    (VX_FEATURE_GET_NOISE_REDUCTION),
            Row<Constant<0>>                (VX_FEATURE_GET_NOISE_REDUCTION_DEFAULT),
            Row<Switch<&S::outputSwitch>>   (VX_FEATURE_SET_OUTPUT_SWITCH),
            Row<Get<&S::outputSwitch>>      (VX_FEATURE_GET_OUTPUT_SWITCH),
            Row<Constant<0>>                (VX_FEATURE_GET_OUTPUT_SWITCH_DEFAULT),
            Row<GetTime>                    (VX_FEATURE_GET_MODULE_TIME),
            Row<Constant<1>>                (VX_FEATURE_HAS_MODULE_TIME),
        };
        static constexpr CommandOf<Self &> zoom[] = {Row(VX_ZOOM_GET_DEFAULT, [](Self &) { return 1.0; })};
        static constexpr CommandOf<Self &> faces[] = {Row<Constant<0x3FF3>>(VX_FACE_GET_SUPPORTED)};
        // clang-format on
        if (group == Group::Focus) return focus;
        if (group == Group::Feature) return features;
        if (group == Group::Zoom) return zoom;
        if (group == Group::FaceDetection) return faces;
        return {};
    }
};

void FcbMa130::Command(Group group, uint32_t number, std::span<std::byte> record)
{
    // The ranges rely on the order of the command numbers: whatever lies between first and last is
    // covered, also a number added there later.
    const auto is = [&](Group which, uint32_t first, uint32_t last) {
        return group == which && number >= first && number <= last;
    };
    if (is(Group::Focus, VX_FOCUS_SET_WINDOW, VX_FOCUS_GET_WINDOW_POSITION_MAX))
        Require(now.freeWindow || number == VX_FOCUS_GET_WINDOW_DEFAULT, error::notSupportedByCamera);
    Require(!is(Group::Feature, VX_FEATURE_SET_MOVIE_PIPELINE, VX_FEATURE_GET_MOVIE_PIPELINE_DEFAULT),
            error::notSupportedByCamera);
    Require(!is(Group::FaceDetection, VX_FACE_GET_LIST, VX_FACE_GET_COUNT) || !state.triggered,
            error::unspecified);
    // A row of Own goes before the base's handling of the same number; the base gets what Run
    // doesn't take.
    if (!Run(Own::Of(group), number, record)) StillModule::Command(group, number, record);
}

} // namespace
} // namespace stills

std::unique_ptr<ProgrammedSensor> MakeFcbMa130(uint16_t id, Board &board)
{
    // An id of another model gives null, not an error.
    return stills::row.model.type.Has(id) ? std::make_unique<stills::FcbMa130>(id, board) : nullptr;
}

} // namespace sensor
