// The modules MCB1172 and FCB-MA130: formats and times, stills, lenses and faces, and what they are sent.
#include "devicedriver/simulation/driver.h"
#include "modulecamera.h"
#include "sensorbench.h"
#include <random>

using namespace devicedriver;
using sensor::Group;

namespace {

constexpr int mcb = 76, fcb = 540;
constexpr int largest = 1, hd = 9, wide = 12, vga = 13, small = 18; // formats

// ---- The sensor alone, with an ear on its link

using Bytes = std::vector<uint8_t>;

struct Ear final : DriverBetween {
    using DriverBetween::DriverBetween;
    Status IoControl(uint32_t code, std::span<std::byte> buffer) override
    {
        const auto *bytes = reinterpret_cast<uint8_t *>(buffer.data());
        auto *block = Request(code) == Request::SensorRegisters
                          ? reinterpret_cast<RegisterBlock *>(buffer.data())
                          : nullptr;
        if (Request(code) == Request::Relay) heard.emplace_back(bytes, bytes + buffer.size());
        if (block && block->operation == operation::write)
            heard.emplace_back(block->data, block->data + block->length);
        const Status status = DriverBetween::IoControl(code, buffer);
        if (block && block->operation == operation::read && spoil)
            for (uint8_t &byte : std::span(block->data, block->length)) spoil(byte);
        return status;
    }
    std::vector<Bytes> heard;
    std::function<void(uint8_t &)> spoil;
};

// A camera whose tasks run when the test says so.
struct PatientCamera final : Camera {
    using Camera::Camera;
    FlashSetting GetFlash() const override { return flash; }
    void SetMinTimeout(uint32_t ms) override { minTimeout = ms; }
    void OnFocusEnded() override { searchesEnded++; }
    void Post(uint32_t, std::function<void()> task) override { next = std::move(task); }
    bool RunTask() { return next && (std::exchange(next, {})(), true); }

    FlashSetting flash;
    uint32_t minTimeout = 0;
    int searchesEnded = 0;
    std::function<void()> next;
};

struct Bench : SensorBench<PatientCamera, Ear> {
    explicit Bench(uint16_t id) : SensorBench(id, {.type = 0x40}) {}
    template <class Record = int> int Call(Group group, uint32_t number, Record record = {})
    {
        between.heard.clear();
        return CodeOf([&] { base.Command(group, number, BytesOf(record)); });
    }
    int Get(Group group, uint32_t number)
    {
        int value = -1;
        base.Command(group, number, BytesOf(value));
        return value;
    }
    void Search()
    {
        ASSERT_EQ(Call(Group::Focus, VX_FOCUS_SET_POSITION, 72), 0); // a step from the sharp place
        base.Command(Group::Focus, VX_FOCUS_START_ONCE, {});
        between.heard.clear();
    }
    bool Heard(const Bytes &bytes) const { return std::ranges::count(between.heard, bytes) == 1; }

    CSensorBase &base = Open();
};

TEST(StillModules, SpeakAsTheirLinksWant)
{
    Bench first(mcb), second(fcb);
    EXPECT_TRUE(first.Heard({26, 0, 1, 0, 0x23, 11,   1, 0,    0x24, 60, 1, 0, 0x25,
                             60, 2, 0, 0, 0x37, 0x23, 0, 0xEA, 18,   0,  0, 0, 0}));
    EXPECT_EQ(first.Call(Group::Zoom, VX_ZOOM_SET, 20.0), 0);
    EXPECT_EQ(first.between.heard, (std::vector<Bytes>{{10, 0, 2, 0, 4, 0x61, 0, 0, 0, 0}}));
    EXPECT_EQ(first.Call(Group::Focus, VX_FOCUS_SET_POSITION, 130), error::invalidParameter);
    EXPECT_TRUE(first.between.heard.empty());
    EXPECT_EQ(first.Call(Group::Focus, VX_FOCUS_SET_POSITION, 1), 0);
    EXPECT_TRUE(first.Heard({10, 0, 2, 0, 128, 0x43, 0, 0, 0, 0}));

    EXPECT_EQ(second.Call(Group::Zoom, VX_ZOOM_SET, 16.1), error::invalidParameter);
    EXPECT_EQ(second.Call(Group::Zoom, VX_ZOOM_SET, 1.46), 0);
    EXPECT_TRUE(second.Heard({6, 2, 0, 1, 55, 0x61}));
    EXPECT_EQ(second.Call(Group::Focus, VX_FOCUS_SET_POSITION, 60), 0);
    for (const int move : {0x40 | 63, 0x40 | 56, 0xC0 | 60})
        EXPECT_TRUE(second.Heard({6, 2, 0, 1, uint8_t(move), 0x43}));
    EXPECT_EQ(second.Call(Group::FaceDetection, VX_FACE_SET_SIZE, 31), 0);
    EXPECT_TRUE(second.Heard({5, 2, 0x0F, 0xB8, 0xFF}));
    EXPECT_EQ(second.Call(Group::FaceDetection, VX_FACE_SET_SIZE, 32), error::invalidParameter);

    EXPECT_EQ(second.Call(Group::Focus, VX_FOCUS_GET_WINDOW_POSITION_MAX, VxPoint{}),
              error::notSupportedByCamera);
    EXPECT_EQ(second.Call(Group::Focus, VX_FOCUS_GET_WINDOW_SIZE_MAX, VxSize{}), 0);
    EXPECT_EQ(second.Call(Group::Focus, VX_FOCUS_SET_WINDOW_PRESET, 4), 0);
    EXPECT_TRUE(second.between.heard.empty()); // a window of this module counts for stills alone
    second.base.SetTrigger(true);
    EXPECT_TRUE(second.Heard({5, 2, 0x01, 0x15, 192 - 115}));
}

TEST(StillModules, TheFcbMa130HasOneKindOfFlash)
{
    Bench bench(fcb);
    const Bytes on{5, 2, 0x0D, 0x0B, 1};
    bench.camera.flash.function = VX_FLASH_TRIGGERED_LOW;
    EXPECT_EQ(CodeOf([&] { bench.base.OnFlash(); }), error::invalidParameter);
    bench.camera.flash.function = VX_FLASH_TRIGGERED_HIGH;
    bench.base.OnFlash();
    EXPECT_TRUE(bench.Heard(on));
    bench.between.heard.clear();
    bench.base.SensorInitialize();
    EXPECT_TRUE(bench.Heard(on));
}

TEST(StillModules, AnFcbMa130WithAnotherConfigurationBootsTwice)
{
    Bench bench(fcb);
    const Bytes question{5, 5, 0xC3, 0x20, 1}, mend{5, 6, 0xC3, 0x20, 0x40};
    EXPECT_FALSE(bench.Heard(mend));
    bench.between.spoil = [&](uint8_t &byte) { byte ^= bench.between.heard.back() == question; };
    bench.base.SensorInitialize();
    EXPECT_TRUE(bench.Heard(mend));
    EXPECT_TRUE(bench.simulated->GetReadout().awake);
}

TEST(StillModules, ASearchWithoutReportsTimesOut)
{
    Bench bench(fcb);
    bench.Search();
    bench.between.spoil = [](uint8_t &byte) { byte = 0; };
    while (bench.camera.RunTask()) {}
    EXPECT_EQ(bench.camera.searchesEnded, 1);
    EXPECT_EQ(bench.Get(Group::Focus, VX_FOCUS_GET_STATE), VX_FOCUS_TIMED_OUT);
    EXPECT_EQ(bench.Get(Group::Focus, VX_FOCUS_GET_CONTINUOUS), 0);
}

TEST(StillModules, AFailedSearchLeavesTheLensToTheNextChange)
{
    const Bytes towardsTheFarEnd{6, 2, 0, 1, 0x40 | 63, 0x43};
    Bench bench(fcb);
    for (int at = 1; !HasFailure(); at++) {
        SCOPED_TRACE(at);
        bench.Search();
        simulation::Driver::failAt = at;
        while (bench.camera.RunTask()) {}
        EXPECT_EQ(bench.camera.searchesEnded, at);
        EXPECT_FALSE(bench.Heard(towardsTheFarEnd)); // a task would have to wait for that
        if (std::exchange(simulation::Driver::failAt, 0)) break;
        EXPECT_EQ(bench.Get(Group::Focus, VX_FOCUS_GET_STATE), VX_FOCUS_GIVEN_UP);
        EXPECT_EQ(bench.Call(Group::Sharpness, VX_LEVEL_SET, at % 2), 0);
        EXPECT_EQ(bench.Get(Group::Focus, VX_FOCUS_GET_POSITION), 72);
        EXPECT_EQ(bench.simulated->GetReadout().blur, 2);
    }
    EXPECT_EQ(bench.Get(Group::Focus, VX_FOCUS_GET_POSITION), 80);
}

TEST(StillModules, TheMcb1172RenewsItsFacesUnlessTheyAreHeld)
{
    Bench bench(mcb);
    const auto countAfterTask = [&] {
        EXPECT_TRUE(bench.camera.RunTask());
        return bench.Get(Group::FaceDetection, VX_FACE_GET_COUNT);
    };
    ASSERT_EQ(bench.Call(Group::FaceDetection, VX_FACE_ENABLE), 0);
    EXPECT_EQ(countAfterTask(), 1);
    ASSERT_EQ(bench.Call(Group::FaceDetection, VX_FACE_HOLD), 0);
    ASSERT_EQ(bench.Call(Group::Zoom, VX_ZOOM_SET, 4.0), 0);
    EXPECT_EQ(countAfterTask(), 1);
    ASSERT_EQ(bench.Call(Group::FaceDetection, VX_FACE_RELEASE), 0);
    EXPECT_EQ(countAfterTask(), 0);
    ASSERT_EQ(bench.Call(Group::FaceDetection, VX_FACE_DISABLE), 0);
    bench.camera.RunTask();
    EXPECT_FALSE(bench.camera.RunTask());
}

TEST(StillModules, TimesAreWhatTheModuleDoes)
{
    const struct {
        uint16_t id;
        uint32_t format, clock;
        double requestedRate, rate, requestedExposure, exposure;
    } cases[] = {
        {mcb, vga, 32, 14.8, 15, 0, 200 / 3.}, {mcb, vga, 32, 40, 30, 0.3, 1 / 3.},
        {mcb, vga, 16, 40, 15, 0.2, 0.4},      {mcb, hd, 32, 0.2, 1, 0, 500},
        {mcb, small, 8, 1, 1, 0, 1000},        {fcb, vga, 81, 45, 30, 2.25, 2.5},
        {fcb, hd, 81, 7.3, 7, 0, 500 / 3.},    {fcb, hd, 81, 1, 1, 660, 650},
    };
    for (const auto &row : cases) {
        SCOPED_TRACE(&row - cases);
        Bench bench(row.id);
        CSensorBase &base = bench.base;
        base.GetAutomatics()->Switch(sensor::Automatics::autoExposure, false);
        base.SetImageFormat(row.format);
        base.SetPixelClock(row.clock);
        EXPECT_EQ(base.SetFrameRate(row.requestedRate), row.rate);
        EXPECT_DOUBLE_EQ(base.SetExposure(row.requestedExposure), row.exposure);
        EXPECT_DOUBLE_EQ(bench.simulated->GetReadout().frameTime, 1 / row.rate);
        EXPECT_DOUBLE_EQ(bench.simulated->GetReadout().exposure, row.exposure / 1000);
        EXPECT_EQ(bench.camera.minTimeout, row.id == fcb ? 0U : row.rate == 1 ? 15'000U : 7000U);
    }
}

TEST(StillModules, ANewFormatKeepsTheSlowOrTheFastClock)
{
    Bench bench(mcb);
    const auto clocksOf = [&](uint32_t format) {
        bench.base.SetImageFormat(format);
        return std::pair(int(bench.base.Chip().PixelClock()), bench.between.boardClock);
    };
    EXPECT_EQ(clocksOf(small), std::pair(8, 24));
    EXPECT_EQ(clocksOf(vga), std::pair(16, 12));
    bench.base.SetPixelClock(32);
    EXPECT_EQ(clocksOf(hd), std::pair(32, 12));
    EXPECT_EQ(clocksOf(14), std::pair(16, 24));
}

TEST(StillModules, NoAnswerLeadsOutsideOrWaitsForEver)
{
    std::mt19937 random(1);
    for (const uint16_t id : {uint16_t{mcb}, uint16_t{fcb}}) {
        Bench bench(id);
        ASSERT_EQ(bench.Call(Group::FaceDetection, VX_FACE_ENABLE), 0);
        bench.between.spoil = [](uint8_t &byte) { byte = 0xFF; };
        struct {
            VxFaceList list{
                .record_size = sizeof(VxFace), .count = 0, .capacity = 1000, .reserved = {}, .faces = {}};
            VxFace after{};
        } room;
        bench.base.Command(Group::FaceDetection, VX_FACE_GET_LIST, BytesOf(room.list));
        EXPECT_EQ(room.list.count, id == mcb ? 4U : 8U);
        EXPECT_EQ(room.after.height, 0);
        EXPECT_EQ(CodeOf([&] { bench.base.SensorInitialize(); }),
                  id == mcb ? error::unspecified : error::timeout);

        bench.between.spoil = {};
        bench.base.SensorInitialize();
        bench.between.spoil = [&](uint8_t &byte) { byte = uint8_t(random()); };
        const std::function<void()> calls[] = {
            [&] { bench.Call(Group::Feature, VX_FEATURE_GET_MODULE_TIME, std::array<char, 16>()); },
            [&] { bench.Call(Group::Focus, VX_FOCUS_GET_DISTANCE); },
            [&] { bench.Call(Group::Focus, VX_FOCUS_STOP); },
            [&] { bench.base.GetAutomatics()->Switch(sensor::Automatics::autoExposure, false); },
            [&] { bench.base.SensorInitialize(); },
        };
        for (const auto &call : calls) EXPECT_NE(CodeOf(call), error::unhandledException);
        EXPECT_LE(bench.base.Chip().Current().exposure, bench.base.Chip().Exposures().max);
        bench.between.spoil = {};
        bench.base.SensorInitialize();
        EXPECT_TRUE(bench.simulated->GetReadout().awake);

        // The camera is unplugged while its answer is awaited.
        bench.between.spoil = [&](uint8_t &byte) { byte = 0, bench.simulated->Unplug(); };
        EXPECT_EQ(CodeOf([&] { bench.base.SensorInitialize(); }), error::noCamera);
    }
}

// ---- As applications see them

struct OpenModule : ModuleCamera {
    using ModuleCamera::ModuleCamera;
    void OpenSmall(const std::string &more = "Picture=white\nPace=free\n")
    {
        Open(more);
        ASSERT_EQ(Set(vx_ImageFormat, VX_IMAGE_FORMAT_SET, vga), 0);
        ASSERT_EQ(vx_AllocImageMem(handle, width, height, 24, &pixels, &image), 0);
        ASSERT_EQ(vx_SetActiveImageMem(handle, pixels, image), 0);
    }
    int Do(Function function, uint32_t command) const { return function(handle, command, nullptr, 0); }
    double Ask(int code) const
    {
        double value = -1;
        EXPECT_EQ(vx_SetAutoParameter(handle, code, &value, nullptr), 0) << code;
        return value;
    }
    double Exposure() const { return Get<double>(vx_Exposure, VX_EXPOSURE_GET); }
};

struct BothModules : OpenModule, testing::WithParamInterface<int> {
    BothModules() : OpenModule(GetParam()) {}
    int Either(int ofMcb, int ofFcb) const { return sensorId == mcb ? ofMcb : ofFcb; }
};
INSTANTIATE_TEST_SUITE_P(, BothModules, testing::Values(mcb, fcb), testing::PrintToStringParamName());

TEST_P(BothModules, FormatsGoWithTheCaptureMode)
{
    OpenSmall();
    const int wrongMode = CodeFor(error::captureMode);
    EXPECT_EQ(Get(vx_ImageFormat, VX_IMAGE_FORMAT_GET_COUNT), Either(18, 11));
    VxImageFormatList list{};
    list.record_size = sizeof(VxImageFormat), list.count = 1;
    ASSERT_EQ(vx_ImageFormat(handle, VX_IMAGE_FORMAT_GET_LIST, &list, sizeof list), 0);
    EXPECT_EQ(int(list.formats[0].width), Either(288, 4192));
    EXPECT_EQ(int(list.formats[0].capture_modes), Either(0x13, 0x10));
    EXPECT_EQ(Get<VxSize>(vx_AOI, VX_AOI_GET_SIZE_STEP).width, 0);
    EXPECT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_QUERY_SUPPORTED), VX_TRIGGER_SOFTWARE);

    EXPECT_EQ(Set(vx_ImageFormat, VX_IMAGE_FORMAT_SET, largest), wrongMode);
    ASSERT_EQ(Set(vx_ImageFormat, VX_IMAGE_FORMAT_SET, wide), 0);
    EXPECT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_SOFTWARE), Either(0, wrongMode));
    ASSERT_EQ(Set(vx_ImageFormat, VX_IMAGE_FORMAT_SET, vga), 0);
    ASSERT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_SOFTWARE | VX_TRIGGER_LIVE), 0);
    EXPECT_EQ(vx_CaptureVideo(handle, VX_DONT_WAIT), CodeFor(error::triggerActive));
    ASSERT_EQ(Set(vx_ImageFormat, VX_IMAGE_FORMAT_SET, largest), 0);
    EXPECT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_OFF), wrongMode);
    EXPECT_EQ(vx_CameraStatus(handle, VX_STATUS_STANDBY, 1), // which would end the trigger
              Either(wrongMode, CodeFor(error::notSupportedByCamera)));
    EXPECT_EQ(vx_SetExternalTrigger(handle, VX_QUERY), VX_TRIGGER_SOFTWARE);
    EXPECT_EQ(vx_ResetToDefault(handle), 0);
}

TEST_P(BothModules, ANewFormatFitsTheRunningCaptureAndTheNext)
{
    OpenSmall();
    const int wrongMode = CodeFor(error::captureMode);
    ASSERT_EQ(vx_CaptureVideo(handle, VX_DONT_WAIT), 0);
    ASSERT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_SOFTWARE), 0);
    EXPECT_EQ(Set(vx_ImageFormat, VX_IMAGE_FORMAT_SET, largest), wrongMode);
    EXPECT_EQ(Set(vx_ImageFormat, VX_IMAGE_FORMAT_SET, wide), Either(0, wrongMode));
    ASSERT_EQ(Set(vx_ImageFormat, VX_IMAGE_FORMAT_SET, vga), 0);
    ASSERT_EQ(vx_StopLiveVideo(handle, VX_DONT_WAIT), 0);

    // This capture waits for a still that nobody takes.
    CLibrary::Instance().GetDevice(static_cast<int>(handle))->capture.FreezeVideo(VX_DONT_WAIT);
    ASSERT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_OFF), 0);
    EXPECT_EQ(Set(vx_ImageFormat, VX_IMAGE_FORMAT_SET, largest), wrongMode);
    ASSERT_EQ(vx_StopLiveVideo(handle, VX_DONT_WAIT), 0);
    Take();
}

TEST_P(BothModules, HaveTheirCurvesInTheConversion)
{
    OpenSmall("Picture=flat:90\n");
    Take();
    const double before = MeanOf(1);
    VxCurvePreset negative{};
    negative.number = VX_CURVE_NEGATIVE;
    ASSERT_EQ(vx_LUT(handle, VX_LUT_GET_PRESET, &negative, sizeof negative), 0);
    ASSERT_EQ(Set(vx_LUT, VX_LUT_SET_CURVE, negative), 0);
    ASSERT_EQ(Set(vx_LUT, VX_LUT_SET_ENABLED, 1), 0);
    EXPECT_EQ(Get<VxLutState>(vx_LUT, VX_LUT_GET_STATE).flags, VX_LUT_IN_CONVERSION | VX_LUT_WITH_CURVE);
    Take();
    EXPECT_NEAR(MeanOf(1), 255 - before, 1);
}

TEST_P(BothModules, TakeStillsAndGoOnAfterAnyFailure)
{
    OpenSmall("Picture=flat:90\nPace=free\n");
    ASSERT_EQ(Do(vx_ImageStabilization, VX_STABILIZATION_ENABLE), 0);
    ASSERT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_SOFTWARE), 0);
    Take();
    EXPECT_GT(MeanOf(1), 20);
    for (int at = 1; !HasFailure(); at++) {
        SCOPED_TRACE(at);
        simulation::Driver::failAt = at;
        const int code = vx_FreezeVideo(handle, 20);
        if (std::exchange(simulation::Driver::failAt, 0) && code == 0) break;
        ASSERT_EQ(vx_StopLiveVideo(handle, VX_FORCE_STOP), 0);
        Take();
    }
    ASSERT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_OFF), 0);
    Take();
}

TEST_P(BothModules, NoTriggerBringsAFrameWithoutAStill)
{
    OpenSmall();
    ASSERT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_SOFTWARE), 0);
    Watch(handle, VX_EVENT_IMAGE_READY);
    Take();
    ASSERT_EQ(Await(handle, VX_EVENT_IMAGE_READY), 0);
    CLibrary::Instance().GetDevice(static_cast<int>(handle))->capture.FreezeVideo(VX_DONT_WAIT);
    ASSERT_EQ(vx_ForceTrigger(handle), 0);
    EXPECT_EQ(Await(handle, VX_EVENT_IMAGE_READY, 300), VX_TIMED_OUT);
}

TEST_P(BothModules, AutomaticsFindAnExposureAndLeaveIt)
{
    OpenSmall();
    Take(8);
    const double found = Exposure();
    EXPECT_NEAR(found, 5, 1.5);
    EXPECT_EQ(Set(vx_Exposure, VX_EXPOSURE_SET, 1.0), Either(0, -1));
    ASSERT_EQ(Auto(VX_AUTO_SET_EXPOSURE_COMPENSATION, -2), 0);
    EXPECT_EQ(Auto(VX_AUTO_SET_BACKLIGHT_COMPENSATION, 1), CodeFor(error::incompatibleSetting));
    Take(2);
    ASSERT_EQ(Auto(VX_AUTO_SET_SENSOR_EXPOSURE, 0), 0);
    EXPECT_NEAR(Exposure(), found / 2, found / 8);

    EXPECT_EQ(Do(vx_ImageStabilization, VX_STABILIZATION_ENABLE), Either(0, CodeFor(error::accessDenied)));
    EXPECT_EQ(Auto(VX_AUTO_SET_FACE_METERING, 1),
              CodeFor(Either(error::incompatibleSetting, error::notSupportedByCamera)));
    EXPECT_EQ(Auto(VX_AUTO_SET_GAIN_METERING, 16), Either(VX_INVALID_PARAMETER, 0));
    EXPECT_EQ(Auto(VX_AUTO_SET_WHITE_BALANCE_OFFSETS, 128, 0), VX_INVALID_PARAMETER);
    ASSERT_EQ(Auto(VX_AUTO_SET_WHITE_BALANCE_OFFSETS, 100, -100), 0);
    Take();
    EXPECT_GT(MeanOf(2), 1.5 * MeanOf(0));
}

TEST_P(BothModules, TheFaceLiesWhereThePictureIsWhite)
{
    OpenSmall("Pace=free\n");
    VxFaceList list{};
    list.record_size = sizeof(VxFace), list.capacity = 1;
    const auto ask = [&] {
        Do(vx_FaceDetection,
           VX_FACE_DISABLE); // without this the last list would be returned for half a second
        Do(vx_FaceDetection, VX_FACE_ENABLE);
        EXPECT_EQ(vx_FaceDetection(handle, VX_FACE_GET_LIST, &list, sizeof list), 0);
        return list.count;
    };
    EXPECT_EQ(vx_FaceDetection(handle, VX_FACE_GET_LIST, &list, sizeof list), -1);
    ASSERT_EQ(vx_SetRopEffect(handle, VX_MIRROR_LEFT_RIGHT), 0);
    ASSERT_EQ(Set(vx_Zoom, VX_ZOOM_SET, 1.2), 0);
    ASSERT_EQ(ask(), 1U);
    const VxFace &face = list.faces[0];
    EXPECT_GT(face.x, 280);
    EXPECT_GE(face.time.year, 2020);
    Take();
    for (const int color : At(2 * face.x, 2 * face.y))
        EXPECT_GT(color, At(2 * (face.x - face.height), 2 * face.y)[1] * 1.1); // the grey beside the face

    ASSERT_EQ(Set(vx_Zoom, VX_ZOOM_SET, 2.0), 0);
    EXPECT_EQ(ask(), 0U);
}

TEST_P(BothModules, ParameterSetsKeepAll)
{
    OpenSmall();
    const auto camera = CLibrary::Instance().GetDevice(static_cast<int>(handle));
    for (const auto &[code, value] : {std::pair<int, double>(VX_AUTO_SET_EXPOSURE_COMPENSATION, 0.4),
                                      {VX_AUTO_SET_SENSOR_WHITE_BALANCE, 16},
                                      {VX_AUTO_SET_EXPOSURE_METERING, 2},
                                      {VX_AUTO_SET_SENSOR_MODE, 4},
                                      {VX_AUTO_SET_SENSOR_GAIN, 0}}) {
        ASSERT_EQ(Auto(code, value), 0);
    }
    EXPECT_EQ(Ask(VX_AUTO_GET_SENSOR_WHITE_BALANCE), 16);
    ASSERT_EQ(Set(vx_Zoom, VX_ZOOM_SET, 1.7), 0);
    ASSERT_EQ(Set(vx_Focus, VX_FOCUS_SET_POSITION, 33), 0);
    ASSERT_EQ(Set(vx_FaceDetection, VX_FACE_SET_ANGLE, 270), 0);
    ASSERT_EQ(Do(vx_FaceDetection, VX_FACE_ENABLE), 0);
    ASSERT_EQ(sensorId == mcb ? Set(vx_ScenePreset, VX_SCENE_SET, 64)
                              : Set(vx_DeviceFeature, VX_FEATURE_SET_NOISE_REDUCTION, 1),
              0);
    ASSERT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_SOFTWARE), 0);
    ASSERT_EQ(Set(vx_ImageFormat, VX_IMAGE_FORMAT_SET, largest), 0);
    EXPECT_EQ(Set(vx_IO, VX_IO_SET_FLASH_MODE, VX_FLASH_TRIGGERED_LOW), Either(0, VX_INVALID_PARAMETER));
    ASSERT_EQ(Set(vx_IO, VX_IO_SET_FLASH_MODE, VX_FLASH_TRIGGERED_HIGH), 0);
    const sensor::Setup set = camera->Sensor().Chip().Current();
    const std::u16string file = std::filesystem::path(folder + "/set.ini").u16string();
    auto *const name = const_cast<char16_t *>(file.c_str());
    ASSERT_EQ(vx_ParameterSet(handle, VX_PARAMETERS_SAVE_FILE, name, 0), 0);
    ASSERT_EQ(vx_ResetToDefault(handle), 0);
    ASSERT_EQ(vx_ParameterSet(handle, VX_PARAMETERS_LOAD_FILE, name, 0), 0);
    EXPECT_TRUE(camera->Sensor().Chip().Current() == set);
}

struct ThreadsFcbMa130 : OpenModule {
    ThreadsFcbMa130() : OpenModule(fcb) {}
};

TEST_F(ThreadsFcbMa130, ASearchEndsAtTheSharpPlaceWhateverComesBetween)
{
    Open();
    Watch(handle, VX_EVENT_FOCUS_ENDED);
    ASSERT_EQ(Set(vx_Focus, VX_FOCUS_SET_POSITION, 1), 0);
    ASSERT_EQ(Do(vx_Focus, VX_FOCUS_START_ONCE), 0);
    for (const double zoom : {2, 3, 1}) EXPECT_EQ(Set(vx_Zoom, VX_ZOOM_SET, zoom), 0);
    ASSERT_EQ(Await(handle, VX_EVENT_FOCUS_ENDED), 0);
    EXPECT_EQ(Get(vx_Focus, VX_FOCUS_GET_STATE), VX_FOCUS_FOUND);
    EXPECT_EQ(Get(vx_Focus, VX_FOCUS_GET_CONTINUOUS), 0);
    EXPECT_EQ(Get(vx_Focus, VX_FOCUS_GET_POSITION), 80);
    ASSERT_EQ(Set(vx_Focus, VX_FOCUS_MOVE, 63), 0);
    EXPECT_EQ(Get(vx_Focus, VX_FOCUS_GET_POSITION), 120);
    EXPECT_STREQ((Get<std::array<char, 16>>(vx_DeviceFeature, VX_FEATURE_GET_MODULE_TIME).data()),
                 "20130621-140509");

    ASSERT_EQ(Do(vx_Focus, VX_FOCUS_START_ONCE), 0);
    ASSERT_EQ(Do(vx_Focus, VX_FOCUS_STOP), 0);
    EXPECT_EQ(Await(handle, VX_EVENT_FOCUS_ENDED), 0);
}

struct ThreadsModules : BothModules {};
INSTANTIATE_TEST_SUITE_P(, ThreadsModules, testing::Values(mcb, fcb), testing::PrintToStringParamName());

TEST_P(ThreadsModules, SearchFacesAndLivePictureSurviveUnplugging)
{
    OpenSmall("Picture=flat:90\nUnplug=2\n");
    Watch(handle, VX_EVENT_UNPLUGGED);
    ASSERT_EQ(Do(vx_FaceDetection, VX_FACE_ENABLE), 0);
    ASSERT_EQ(Set(vx_Focus, VX_FOCUS_SET_POSITION, 1), 0);
    ASSERT_EQ(Do(vx_Focus, Either(VX_FOCUS_START_CONTINUOUS, VX_FOCUS_START_ONCE)), 0);
    ASSERT_EQ(vx_CaptureVideo(handle, VX_DONT_WAIT), 0);
    Set(vx_FaceDetection, VX_FACE_GET_COUNT, 0);
    ASSERT_EQ(Await(handle, VX_EVENT_UNPLUGGED), 0);
    const int result = Set(vx_Zoom, VX_ZOOM_SET, 2.0);
    EXPECT_TRUE(result == VX_NO_CAMERA || result == 0)
        << result; // it may be back; nothing waits for a report
    EXPECT_EQ(vx_ExitCamera(handle), 0);
}

} // namespace
