// The MCB1172: 8 megapixels. Its pixel clock follows from the image format and from the clock of the module,
// 12 or 24 MHz, which can only change while the module is halted.
#include "device/sensor/stills/stillmodule.h"

namespace sensor {
namespace stills {
namespace {

namespace at = chips::stills::mcb1172;

using Pair = std::array<uint32_t, 2>; // pixel clocks, MHz: with the module's slow clock and with its fast one

// Each Pair holds the slow clock at index 0 and the fast one at index 1, so a format with one
// clock repeats it. An empty live pair marks a format for stills only; Formats and ClocksNow both
// test its first number.
struct Format {
    uint32_t id;
    int code;
    const char *name;
    Pair still, live = {};
    Pair monitor = still; // for stills on the monitor path; 0: they always take the movie path
};

// clang-format off
constexpr Format formats[] = {
    { 1,  1, "3264x2448 (8M)",         {16, 32}},
    { 2,  2, "3264x2176 (8M 3:2)",     {16, 32}},
    { 3,  3, "3264x1836 (8M 16:9)",    {16, 32}},
    { 4,  5, "2592x1944 (5M)",         {16, 32}},
    { 5,  6, "2048x1536 (3M)",         { 8, 16}},
    { 6,  8, "1920x1080 (HD 16:9)",    { 8,  8}},
    { 7,  9, "1632x1224 (2M)",         {16, 32}},
    {20, 33, "1600x1200 (UXGA)",       {16, 32}},
    { 8, 10, "1280x960 (1.2M 4:3)",    {16, 32}},
    { 9, 11, "1280x720 (HD 16:9)",     { 8, 16}, {32, 32}},
    {11, 12, "960x480 (WVGA 2:1)",     {16, 32}, {16, 32}, {8, 8}},
    {12, 14, "800x480 (WVGA)",         {16, 32}, {16, 32}, {8, 8}},
    {13, 15, "640x480 (VGA)",          {16, 32}, {16, 32}, {8, 8}},
    {14, 16, "640x360 (VGA 16:9)",     { 8, 16}, { 8, 16}, {}},
    {15, 18, "400x240 (WQVGA)",        { 8,  8}, { 8,  8}, {}},
    {16, 19, "352x288 (CIF)",          { 8,  8}, { 8,  8}, {}},
    {17, 20, "288x352 (CIF Portrait)", { 8,  8}, { 8,  8}, {}},
    {18, 21, "320x240 (QVGA)",         { 8,  8}, { 8,  8}, {}},
};
// clang-format on
constexpr int firstMovieCode = 9, largestLiveCode = 11, smallestCode = 21;
constexpr uint16_t slowMHz = 12;

// The index is the parameter that the module gets, the entry is the value that applications use,
// so the order must not change. Metering 8 becomes parameter 5, and lamp 0 becomes parameter 1.
constexpr int64_t meterings[] = {1, 2, unused, unused, 4, 8}, lamps[] = {1, 0, 2, 4, 8, 16, 32},
                  scenes[] = {1, 2, 4, 8, 16, 64, 128};

// StillModule keeps only a reference to these traits, and they in turn refer to the arrays above,
// so all of them need static storage.
constexpr Traits row{
    .model = {.type = ::formats::SensorNamed("MCB1172"),
              .withoutClockSearch = {76, 77},
              .areas = {.min = {240, 240}},
              .globalShutter = false,
              .frames = {.firstByteMissing = true},
              .start = {.firstClock = slowMHz},
              .i2cAddresses = {busAddress},
              .automatics = 0,
              .softwareTones = false,
              .firstArea = {1280, 720},
              .onlyFormats = true,
              .logic = {.triggerModes = VX_TRIGGER_SOFTWARE, .triggeredLive = false, .flashLines = false},
              .quirks = {.ownFormatList = true, .reportsSteps = false}},
    .offers = {.sharpness = {-8, 8},
               .saturation = {-32, 32},
               .jpegQuality = {},
               .lensPosition = {1, 129},
               .balance = {{{-128, 127}, {-128, 127}}},
               .zoomStep = 0,
               .focusFunctions = VX_FOCUS_SUPPORTS_CONTINUOUS | VX_FOCUS_SUPPORTS_MANUAL |
                                 VX_FOCUS_SUPPORTS_DISTANCE | VX_FOCUS_SUPPORTS_FACES,
               .lastEffect = 0,
               .presets = 0,
               .standard = {.metering = {1, 1},
                            .lastMetering = 1,
                            .automaticMode = 1,
                            .scene = 1,
                            .moviePipeline = true},
               .keepsZoom = true,
               .takesMetering = true,
               .meterings = {15, 15},
               .automaticModes = 7,
               .lamps = 63},
    .frameRate = 15,
    .rateRounding = 0.25,
    .automatics = VX_AUTO_SENSOR_SUPPORTS_EXPOSURE | VX_AUTO_SENSOR_SUPPORTS_GAIN |
                  VX_AUTO_SENSOR_SUPPORTS_WHITE_BALANCE | VX_AUTO_SENSOR_SUPPORTS_EXPOSURE_COMPENSATION |
                  VX_AUTO_SENSOR_SUPPORTS_FACE_METERING | VX_AUTO_SENSOR_SUPPORTS_BACKLIGHT_COMPENSATION,
    .unknownSize = error::invalidParameter,
    .nullRecord = error::invalidParameter,
    .shutterRegister = at::shutter,
    .balanceRegister = at::redBalance,
    .unmirrored = 31,
    .zoomReport = 0,
    .meterings = meterings,
    .lamps = lamps,
    .maxFaces = 4,
    .faceAge = 1000,
};

// What the settings ask for is worked out from the table of formats by FormatNow, ClocksNow,
// TakesMoviePath and Slowness. StillModule::Write then calls Show when size, rate, path or
// slowness differ from what the module shows, and sends the remaining settings as requests.
class Mcb1172 final : public StillModule {
public:
    Mcb1172(uint16_t id, Board &board) : StillModule(row, id, board) {}

    // The list must keep the order and length of the table, because FormatNow uses an index into
    // this list as an index into the table.
    std::vector<ImageFormat> Formats() const override
    {
        std::vector<ImageFormat> all;
        for (const Format &format : formats)
            all.push_back({.id = format.id,
                           .x = 0,
                           .y = 0,
                           .captureModes = forStills | (format.live[0] ? forLive : 0),
                           .name = format.name});
        return all;
    }

    // For a format with {16, 32} the difference passed on is 16; for {8, 8} it is 0. Fails like
    // ClocksNow if the format can't be shown live and no trigger is set.
    Clocks PixelClocks() const override
    {
        const auto [slow, fast] = ClocksNow();
        return {slow, fast, slow, fast - slow, {slow, fast}};
    }

    // Fifteen frame times, but at least 7000: at 2 frames a second 7500, while at 15 the lower
    // limit counts.
    uint32_t MinTimeout() const override { return std::max(7000U, uint32_t(15'000 / state.frameRate)); }
    uint32_t Features() const override { return VX_FEATURE_SUPPORTS_MOVIE_PIPELINE; }
    void Command(Group group, uint32_t number, std::span<std::byte> record) override;

    // StillModule::Write calls this before each new mode and PowerDown before halting, whatever
    // the module is doing. Outside the states of a still it sends nothing.
    void LeaveStill() override
    {
        constexpr int lastOfStills = 80;
        if (const int present = ReadState(); present >= phase::still && present <= lastOfStills)
            link.Send({{Entry::state, 0, 0, 0}, L::Give(command::leaveStill, 0), L::Reach(phase::monitor)});
    }

    void TakeStill() override
    {
        // Only running automatics are waited for here. Focus enters through StillParameter
        // instead.
        if (state.automatics.running) // if they can't be held, the still is taken all the same
            Attempt([this] { link.Send({L::Give(command::settle, 1), L::Await(report::settled)}); });
        link.Send({L::Give(command::takeStill, StillParameter()), L::Reach(phase::still),
                   L::Await(report::stillTaken)});
    }

private:
    using L = RecordLink;
    using Entry = L::Entry;
    struct Own;

    Link &GetLink() override { return link; }

    // ---- Clocks and times

    const Format &FormatNow() const { return formats[FormatIndex(state.area)]; }
    // Formats below code 9 never take the movie path. 640x480 takes it only with the movie
    // pipeline on, 640x360 even without, because its monitor clocks are 0.
    bool TakesMoviePath() const
    {
        const Format &format = FormatNow();
        return format.code >= firstMovieCode && (now.moviePipeline || !format.monitor[0]);
    }
    // For stills the path decides: 640x480 gives {16, 32} on the movie path and {8, 8} on the
    // monitor path. Live pictures have one pair for both paths.
    Pair ClocksNow() const
    {
        const Format &format = FormatNow();
        if (state.triggered) return TakesMoviePath() ? format.still : format.monitor;
        Require(format.live[0] != 0, error::captureMode);
        return format.live;
    }

    // With a new format the slow pixel clock stays the slow one, and the fast one the fast one.
    void OnSettingsEdited(const Setup &before) override
    {
        // Only a clock that the edit left alone is carried over; one that was set in the same edit
        // stays as it is. Going live from 640x480 at 32 MHz to 640x360 gives 16, and 16 gives 8.
        // The index is 0 while slowClock is true.
        if (state.clockMHz && state.clockMHz == before.clockMHz)
            state.clockMHz = ClocksNow()[!state.slowClock];
        // While the module chooses the exposure itself, an edited value is dropped. The setting is
        // written again by Switch when the automatic ends.
        if (Runs(autoExposure)) state.exposure = before.exposure;
        const auto &search = now.faces, &earlier = before.module.faces;
        // Faces can begin to lead the exposure only while exposure and gain are both automatic. If
        // they led before, the edit passes, so an automatic can still be switched off later.
        Require(!search.leadsExposure || earlier.leadsExposure || Runs(autoExposure | autoGain),
                error::incompatibleSetting);
        // With a trigger set, a search for faces may be ended or kept exactly as it was, but not
        // started or altered.
        if (state.triggered)
            Require(state.mirror == before.mirror && (!search.on || search == earlier), error::captureMode);
    }

    void DeriveClock() override
    {
        StillModule::DeriveClock();
        // Where both clocks are equal the old choice is kept. So 640x480 at 16 MHz, changed to
        // 1280x720 with {32, 32} and back, returns to 16 and not to 32.
        if (const auto [slow, fast] = ClocksNow(); slow != fast) state.slowClock = state.clockMHz == slow;
    }

    // By how much the module's clock is slower than its fastest: 1 or 2. It is slow for formats that the link
    // couldn't carry otherwise.
    int Slowness() const override
    {
        constexpr uint32_t muchMHz = 10;
        const bool usb2 = board.Facts().Interface() == devicedriver::interface::usb2;
        // Live pictures on any interface but USB 2 follow the choice of the clock alone, even
        // where both pixel clocks are equal.
        if (!state.triggered && !usb2) return 1 + state.slowClock;
        // On USB 2, live 1280x720 runs with the slow clock whatever was chosen.
        if (!state.triggered && FormatNow().code == largestLiveCode) return 2;
        // For the rest the slow choice counts only if the fast pixel clock reaches 10 MHz: {8, 16}
        // gives 2, but {8, 8} stays at 1.
        return 1 + (state.slowClock && ClocksNow()[1] >= muchMHz);
    }

    double HighestRate() const override
    {
        return Slowness() > 1 || FormatNow().code == largestLiveCode ? 15 : 30;
    }

    // The shutter table is in the module's own time, which a slow clock stretches, so the limit is
    // divided by the slowness and the result multiplied again. At 15 frames a second and slowness
    // 2, the entry is at most 33.3 ms and the exposure at most 66.7 ms. The frame rate must be
    // settled before.
    double LongestExposure() const override
    {
        const int slowness = Slowness();
        const double max = std::min(1000 / state.frameRate, 1000.0 / slowness) / slowness;
        // The small allowance keeps a shutter that equals the limit from being lost to rounding.
        // The table must begin at or below the limit, since the entry before the bound is taken.
        return *std::prev(std::ranges::upper_bound(shutters, max + rounding)) * slowness;
    }

    size_t ZoomStepFor(double factor) const override { return Nearest(ZoomFactors(), factor); }
    // Each pair of slowness and path has its own number, from 2 for a fast clock on the monitor
    // path to 5 for a slow one on the movie path. A change of either makes StillModule::Write show
    // the mode again.
    int OwnMode() const override { return 2 * Slowness() + TakesMoviePath(); }

    // These corrections come before the base class, whose checks would otherwise refuse an unknown
    // lamp or a size above 31.
    void Derive() override
    {
        if (std::ranges::count(lamps, now.lamp) == 0) now.lamp = 1; // an unknown lamp means the automatic
        if (now.focusesItself) now.lensPosition = 0;
        // Half the size has to fit into the four upper bits of a register in OwnRequests, and 30 /
        // 2 is 15.
        now.faces.size = std::min(now.faces.size, 30U);
        StillModule::Derive();
    }

    // ---- States

    int ReadState()
    {
        // The upper four bits name the state, the lower four a variant of it. Variants up to 4 are
        // accepted from the monitor to the sending state; elsewhere the lower bits must be 0. Any
        // other value fails, and so do the callers.
        const int value = link.Read(at::state), group = value & 0xF0;
        const int variants = group >= phase::monitor && group <= phase::sending ? 4 : 0;
        Require(group <= 144 && value - group <= variants, error::unspecified);
        return value;
    }

    // StillModule::PowerUp has forgotten everything sent by now, so the next Write sends all
    // settings again. Dropping the watch lets that Write start a new one for faces.
    void Boot() override
    {
        watch.reset();
        clock = slowMHz;
        link.Send({{Entry::firstCompletion, 0, report::ready, 0}});
        link.Send({L::Await(report::started)});
        link.Command(command::focus, noSearch);
        for (const auto &[address, value] : {std::pair(0x64, 0), {0x6A, 1}, {0x67, 60}, {0x68, 1}})
            link.Write(uint16_t(address), value);
    }

    // After standby the module's automatics need a moment.
    void Start() override
    {
        // The flag is cleared even if no automatic runs, so one standby causes at most one wait.
        if (std::exchange(slept, false) &&
            (state.automatics.running || now.balancesItself || now.focusesItself))
            oslib::Sleep(1010);
    }

    void PowerDown() override
    {
        // Face tasks that are still waiting find their watch expired and end without reading from
        // the halted module.
        watch.reset();
        slept = true;
        LeaveStill();
        Halt();
    }

    // The rate is in half frames a second of the module's own time, so callers multiply by the
    // slowness. Adding the flag for stabilization picks the next higher command and the next
    // higher state, which must therefore stay neighbours.
    void Stream(int code, int rate, bool movie, bool stabilized)
    {
        using Places = std::array<uint8_t, 3>;
        const auto [size, first, second] = movie ? Places{at::movieSize, at::movieRate, 0x25}
                                                 : Places{at::monitorSize, at::monitorRate, 0x21};
        link.Send({L::Put(size, code), L::Put(first, rate), L::Put(second, rate),
                   L::Give((movie ? command::movie : command::monitor) + stabilized, 0),
                   L::Reach((movie ? phase::movie : phase::monitor) + stabilized)});
    }

    void Halt()
    {
        if (ReadState() == phase::halted) return;
        // The module is first brought to plain monitor pictures. With the slow clock 60 stands for
        // 15 real frames a second, as 30 does with the fast one.
        Stream(FormatNow().code, clock == slowMHz ? 60 : 30, false, false);
        // Forgotten before the command goes out: if halting fails, the next SetClock doesn't take
        // the old clock for granted but runs through all steps.
        clock = 0;
        link.Send({L::Give(command::halt, 1), L::Reach(phase::halted), L::Await(report::halted)});
    }

    // If this fails, the old settings are written the same way. So the module doesn't stay halted.
    void SetClock(uint16_t mhz)
    {
        if (clock == mhz) return;
        // Makes UpdateFocus send mode and position of the lens again after the restart.
        focus.reset();
        Halt();
        board.Driver().SetPixelClock(mhz);
        link.Send({L::Give(command::halt, 0), L::Reach(phase::monitor), L::Await(report::started)});
        // Noted only once the module has started again. After a failure the clock stays 0, which
        // matches no request, so the next call repeats the change.
        clock = mhz;
    }

    void Show(const Mode &mode) override
    {
        const int code = FormatNow().code, slowness = Slowness();
        // Slowness 1 gives 24 MHz and slowness 2 gives 12. The clock comes first because changing
        // it halts the module and ends its stream.
        SetClock(uint16_t(2 * slowMHz / slowness));
        if (!mode.stills) return Stream(code, mode.rate * slowness, TakesMoviePath(), mode.stabilized);
        // Before a still the module streams its smallest format, and the size of the still is set
        // apart from it below. Stabilization is dropped for formats that can't take the movie
        // path.
        Stream(smallestCode, 60, TakesMoviePath(), mode.stabilized && code >= firstMovieCode);
        link.Write(at::stillSize, code);
        link.Write(0x27, code);
    }

    std::vector<Request> OwnRequests() const override
    {
        const auto &search = now.faces;
        // Without a search all bits are 0, whatever else is set. A search that leads only the
        // focus gives 0x81.
        const int control =
            search.on ? 0x80 | search.held << 3 | search.leadsExposure << 1 | search.leadsFocus : 0;
        // StillModule::Send compares registers too, so a new size alone sends the face command
        // again. Size 30 and 4 faces make 15 << 4 | 4, which is 244.
        return {{command::scene, CodeIn(scenes, now.scene), report::sceneSet},
                {command::faces,
                 control,
                 0,
                 {{0xE1, FaceSearchCode()}, {0xE0, int(search.size / 2 << 4 | search.max)}}}};
    }

    void Write(Frames frames) override
    {
        // The base class goes first, so the search is switched on in the module before the first
        // task looks for faces. An existing watch is kept, or there would be two chains of tasks.
        StillModule::Write(frames);
        if (!now.faces.on)
            watch.reset();
        else if (!watch)
            WatchFaces(watch = std::make_shared<bool>(), 0);
    }

    // Asks the module to refresh a value in its registers. False: it can't while it sends a still.
    bool Fetch(uint8_t address)
    {
        if (ReadState() >= phase::sending) return false;
        link.Command(command::fetch, address, report::fetched);
        return true;
    }

    // The register counts tenths of a millisecond in the module's time: 100 at slowness 2 means 20
    // ms. Without a fresh value the result is 0, and StillModule::Exposure falls back on the
    // setting.
    double ReadExposure() override { return Fetch(0) ? link.ReadWord(at::exposure) / 10.0 * Slowness() : 0; }

    // ---- Lens and faces

    void MoveLens(int position) override
    {
        // The module counts the other way round: position 1 is sent as 128 and 129 as 0.
        link.Command(command::moveLens, offers.lensPosition.max - position, report::lensMoved);
    }
    void SearchOnce() override { Fail(error::notSupported); }
    int EndSearch() override { return now.lensPosition; }
    uint32_t FocusState() const override { Fail(error::notSupported); }

    std::vector<VxFace> ReadFaces(size_t max) override
    {
        constexpr int angles[] = {0, 270, 90, VX_FACE_ANGLE_UNKNOWN};
        std::vector<VxFace> found(std::min<size_t>(link.Read(at::faceCount), max));
        // Each face takes four registers in a row, so all four must be read, in this order, for
        // the next face to be found.
        for (uint16_t address = at::faces; VxFace & face : found) {
            const uint8_t flags = link.Read(address++), across = link.Read(address++);
            // Offsets count from the middle of a 320x240 picture. Across, the sign is the lowest
            // flag: 20 gives 140 with it and 180 without. Down, the byte has its own sign, so 0xF6
            // gives 110.
            face.x = 160 + (flags & 1 ? -across : across);
            face.y = 120 + int8_t(link.Read(address++));
            face.height = link.Read(address++);
            // The two highest bits choose the angle, so the index can't pass 3: flags of 0x81 mean
            // 90 degrees.
            face.angle = angles[flags >> 6];
            face.posture = flags >> 2 & 15;
        }
        return found;
    }

    void WatchFaces(std::weak_ptr<void> wanted, uint32_t wait)
    {
        board.Post(wait, [this, wanted] {
            // The watch is a member, so it also expires with the sensor. Nothing of the sensor may
            // be touched before this test.
            if (wanted.expired()) return;
            // The next round is posted before the faces are read, so a failed reading doesn't end
            // the chain. While faces are held the chain goes on without reading.
            WatchFaces(wanted, 500);
            if (!now.faces.held) RefreshFaces();
        });
    }

    RecordLink link{board.Driver()};
    uint16_t clock = 0; // MHz; 0: it may be halted
    bool slept = false;
    std::shared_ptr<void> watch; // lives as long as faces are looked for; the tasks that do it hold it weakly
};

// The commands that this module adds to those of StillModule or answers differently. Being nested,
// it reaches the private members.
struct Mcb1172::Own {
    using Self = Mcb1172;
    using Search = ModuleSettings::FaceSearch;

    // Gives 0 if a still is being sent, and -1 for code 0 or a code above 3. Code 2 gives 500.
    static int32_t GetDistance(Self &self)
    {
        constexpr int32_t distances[] = {-1, 100, 500, 20000};
        self.AwakeLink();
        if (!self.Fetch(at::distance)) return 0;
        const uint8_t code = self.link.Read(at::distance);
        return code < std::size(distances) ? distances[code] : -1;
    }

    template <bool on> static void FocusOnFaces(Self &self)
    {
        self.EditModule([](ModuleSettings &next) { next.faces.leadsFocus = on; });
    }

    static void SetMoviePipeline(Self &self, uint32_t on)
    {
        // Any number but 1 switches it off.
        self.Edit([=](Setup &next) { next.module.moviePipeline = on == 1; }, Frames::Stop);
    }

    // An empty table for other groups makes Run return false, and the command goes on to
    // StillModule.
    static std::span<const CommandOf<Self &>> Of(Group group)
    {
        // clang-format off
        static constexpr CommandOf<Self &> focus[] = {
            Row<GetDistance>(VX_FOCUS_GET_DISTANCE),
            Row<FocusOnFaces<true>>(VX_FOCUS_ENABLE_FACES),
            Row<FocusOnFaces<false>>(VX_FOCUS_DISABLE_FACES),
            Row(VX_FOCUS_GET_FACES, [](Self &self) -> uint32_t { return self.now.faces.leadsFocus; }),
        };
        static constexpr CommandOf<Self &> faces[] = {
            Row(VX_FACE_GET_SUPPORTED, [](Self &) { return 0x3FB3U; }),
            Row(VX_FACE_HOLD,          [](Self &self) { self.Adjust(self.now.faces.held, true); }),
            Row(VX_FACE_RELEASE,       [](Self &self) { self.Adjust(self.now.faces.held, false); }),
            Row(VX_FACE_GET_HELD,      [](Self &self) -> uint32_t { return self.now.faces.held; }),
            Row(VX_FACE_GET_SIZE,      [](Self &self) { return std::max(self.now.faces.size, 2U); }),
        };
        static constexpr CommandOf<Self &> scene[] = {
            Row(VX_SCENE_GET_SUPPORTED, [](Self &) { return 223U; }), // all of `scenes`
            Row(VX_SCENE_SET,           [](Self &self, uint32_t next) { self.Adjust(self.now.scene, next); }),
            Row(VX_SCENE_GET,           [](Self &self) { return self.now.scene; }),
            Row(VX_SCENE_GET_DEFAULT,   [](Self &) { return row.offers.standard.scene; }),
        };
        static constexpr CommandOf<Self &> features[] = {
            Row<SetMoviePipeline>(VX_FEATURE_SET_MOVIE_PIPELINE),
            Row(VX_FEATURE_GET_MOVIE_PIPELINE,         [](Self &self) -> uint32_t { return self.now.moviePipeline; }),
            Row(VX_FEATURE_GET_MOVIE_PIPELINE_DEFAULT, [](Self &) -> uint32_t { return row.offers.standard.moviePipeline; }),
        };
        // clang-format on
        if (group == Group::Focus) return focus;
        if (group == Group::FaceDetection) return faces;
        if (group == Group::ScenePreset) return scene;
        if (group == Group::Feature) return features;
        return {};
    }
};

// The rules check number, length and trigger first, then the module's own table is tried, then the
// base class. The checks thus also cover commands that StillModule carries out.
void Mcb1172::Command(Group group, uint32_t number, std::span<std::byte> record)
{
    static constexpr auto bits = [](auto... commands) { return (0U | ... | (1U << commands)); };
    // A mask with the bits from first to last, both included: 2 and 4 give 32 - 4 = 28. It also
    // holds for last = 31, where the shifted 2 becomes 0 and the subtraction wraps.
    static constexpr auto span = [](int first, int last) { return (2U << last) - (1U << first); };
    // clang-format off
    static constexpr struct {
        Group group;
        uint32_t last;
        KEM_RETURN_CODE beyond;
        uint32_t withNumber = 0; // commands whose record is one number, but may be longer
        uint32_t onlyLive = 0;   // commands that are refused while a trigger is set
    } rules[] = {
        {Group::Focus, VX_FOCUS_GET_FACES, error::notSupported,
         bits(VX_FOCUS_GET_SUPPORTED, VX_FOCUS_GET_CONTINUOUS) | span(VX_FOCUS_GET_DISTANCE, VX_FOCUS_GET_POSITION_STEP),
         bits(VX_FOCUS_GET_DISTANCE, VX_FOCUS_SET_POSITION)},
        {Group::FaceDetection, VX_FACE_GET_HEIGHT, error::invalidParameter,
         bits(VX_FACE_GET_SUPPORTED, VX_FACE_SET_ANGLE, VX_FACE_GET_ANGLE, VX_FACE_GET_ANY_POSTURE, VX_FACE_GET_COUNT) |
             span(VX_FACE_GET_COUNT_LIMIT_MAX, VX_FACE_GET_HEIGHT),
         bits(VX_FACE_DISABLE, VX_FACE_ENABLE)},
        {Group::ImageStabilization, VX_STABILIZATION_GET, error::notSupported,
         bits(VX_STABILIZATION_GET_SUPPORTED, VX_STABILIZATION_GET),
         bits(VX_STABILIZATION_DISABLE, VX_STABILIZATION_ENABLE)},
        {Group::ScenePreset, VX_SCENE_GET_DEFAULT, error::invalidParameter,
         span(VX_SCENE_GET_SUPPORTED, VX_SCENE_GET_DEFAULT)},
        {Group::Sharpness, VX_LEVEL_SET, error::notSupportedByCamera},
        {Group::Saturation, VX_LEVEL_SET, error::notSupportedByCamera},
    };
    // clang-format on
    for (const auto &rule : rules) {
        if (rule.group != group) continue;
        // This must precede the shifts below, which are defined only for numbers under 32.
        Require(number <= rule.last, rule.beyond);
        if (rule.withNumber >> number & 1) {
            Require(record.size() >= sizeof(uint32_t));
            // A longer record is cut to its first number; a shorter one has failed already.
            record = record.first(sizeof(uint32_t));
        }
        Require(!state.triggered || !(rule.onlyLive >> number & 1), error::captureMode);
    }
    if (Run(Own::Of(group), number, record)) return;
    // Scene commands that the table lacks end here and don't reach the base class.
    Require(group != Group::ScenePreset);
    StillModule::Command(group, number, record);
}

} // namespace
} // namespace stills

std::unique_ptr<ProgrammedSensor> MakeMcb1172(uint16_t id, Board &board)
{
    return stills::row.model.type.Has(id) ? std::make_unique<stills::Mcb1172>(id, board) : nullptr;
}

} // namespace sensor
