// Parameter sets in files and in the camera, and the way back to the defaults.
#include "api/call.h"
#include "device/parameters/parameterrows.h"
#include "simulatedcameras.h"
#include <random>

using parameters::ParameterSet;
using Member = decltype(parameters::Row::member);

namespace {

// The tests compare with what the C functions return, and TranslateErrorCode turns an internal
// code into that.
const int invalid = TranslateErrorCode(error::invalidParameter);

// Start has to come first in a test: it connects the cameras, names the file that Load writes, and
// opens the camera. After that the tests work from two sides, through the handle as an application
// does and through the device itself, whose settings they compare as a whole.
class Parameters : public SimulatedCameras {
protected:
    // The description comes last in the text, so it can open sections for further cameras.
    void Start(const std::string &description = "Sensor=561\nBoard=0x60\n")
    {
        Connect("[Camera1]\nPicture=flat:9\n" + description);
        file = folder + "/set.ini";
        Open();
    }
    void Open()
    {
        // The device pointer is empty at the first call, when there is nothing to close yet. Later
        // calls close the camera and open it again, which drops the settings that were not saved.
        if (camera) vx_ExitCamera(handle);
        handle = 0;
        ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
        camera = CLibrary::Instance().GetDevice(static_cast<int>(handle));
    }
    ~Parameters() override { vx_ExitCamera(handle); }
    int Run(uint32_t command) { return vx_ParameterSet(handle, command, nullptr, 0); }
    int Load(const std::string &text)
    {
        // The stream is a temporary and closes at the end of this statement, so the text is
        // complete in the file before it is loaded. Earlier contents are replaced.
        std::ofstream(file) << text;
        return vx_LoadParameters(handle, file.c_str());
    }
    int Gain() { return vx_SetHardwareGain(handle, VX_GAIN_QUERY, 0, 0, 0); }
    void SetGain(int gain) { ASSERT_EQ(vx_SetHardwareGain(handle, gain, VX_KEEP, VX_KEEP, VX_KEEP), 0); }

    // Without what a sensor's family works out for itself.
    CDevice::Settings Settings() const
    {
        CDevice::Settings settings = camera->GetSettings();
        settings.sensor.family = {};
        return settings;
    }

    // Gives each setting in turn another value that the camera takes. Two settings exclude many others, and
    // have a test of their own.
    void ChangeAllRows()
    {
        // The rows read and write the members of this one set, so reading the camera again into
        // the same object lets them show what the camera made of a value.
        size_t changed = 0;
        ParameterSet set = parameters::ReadParameters(*camera);
        for (const parameters::Row &row : RowsOf(set, *camera)) {
            if (!row.offer.bits || row.place > 500 || row.member == Member(&set.sensor.partial.mode) ||
                row.key == "Long exposure")
                continue;
            const double was = row.Get();
            // The candidates are tried in turn until the camera reports something other than
            // before. From 100 they are 36, 75, 101, 102, 104, 108, 200 and 1. A value may be
            // refused, or rounded back to the old one, and then the next has its turn.
            for (const double value :
                 {was - 64, was * 0.75, was + 1, was + 2, was + 4, was + 8, was + 100, 1.0}) {
                Attempt([&] {
                    row.Set(value);
                    parameters::ApplyParameters(*camera, set);
                });
                // Also removes a refused value from the set, which would otherwise be applied
                // again with the next row.
                set = parameters::ReadParameters(*camera);
                if (row.Get() != was) break;
            }
            changed += row.Get() != was;
        }
        // Keeps the tests that use this from passing with hardly a setting changed.
        EXPECT_GT(changed, 40u);
    }

    std::shared_ptr<CDevice> camera;
    std::string file;
};

class ParametersOf : public Parameters, public testing::WithParamInterface<const char *> {};

TEST_P(ParametersOf, ComeBackThroughFileAndCameraAndAtTheNextOpening)
{
    Start(GetParam());
    const auto standard = Settings();
    ASSERT_EQ(vx_SetImageAOI(handle, 0, 0, 640, 400), 0);
    // The number needs more than 16 bits and a sign, so a place that is too small for it would
    // show.
    ASSERT_EQ(vx_SetDisplayPos(handle, -70'000, 12), 0);
    ChangeAllRows();
    camera->Sensor().SetMeasuringArea(sensor::Measuring::WhiteBalance, camera->Sensor().GetPicture().area);
    const auto much = Settings();
    // The reset comes first and is checked, since otherwise a load that does nothing would seem to
    // succeed. It is called for each place in which a set can lie.
    const auto comesBack = [&](auto load) {
        EXPECT_EQ(vx_ResetToDefault(handle), 0);
        EXPECT_TRUE(Settings() == standard);
        EXPECT_EQ(load(), 0);
        return Settings() == much;
    };
    // Both spellings, with slashes and with backslashes, mean sets in the camera and not files.
    for (const char *name : {file.c_str(), "/cam/set1", "\\cam\\set2"}) {
        ASSERT_EQ(vx_SaveParameters(handle, name), 0);
        EXPECT_TRUE(comesBack([&] { return vx_LoadParameters(handle, name); })) << name;
    }
    ASSERT_EQ(Run(VX_PARAMETERS_SAVE_TO_CAMERA), 0);
    EXPECT_TRUE(comesBack([&] { return Run(VX_PARAMETERS_LOAD_FROM_CAMERA); }));

    // From now on set 1 is applied when the camera is opened, so opening alone has to bring
    // everything back. The reset in the check after it still has to lead to the standard settings
    // and not to this set.
    uint32_t first = 1;
    ASSERT_EQ(vx_Configuration(VX_CONFIGURATION_SET_INITIAL_SET, &first, sizeof first), 0);
    Open();
    EXPECT_TRUE(Settings() == much);
    EXPECT_TRUE(comesBack([&] { return Run(VX_PARAMETERS_LOAD_FROM_CAMERA); }));
}
INSTANTIATE_TEST_SUITE_P(, ParametersOf,
                         testing::Values("Sensor=19\n", "Sensor=12\n", "Sensor=63\nBoard=0x86\n",
                                         "Sensor=561\nBoard=0x62\n", "Sensor=566\nBoard=0x8A\n",
                                         "Sensor=543\n"));

TEST_F(Parameters, HaveEachAPlaceOfTheirOwnThatHoldsTheirRange)
{
    Start();
    // One counter for each byte of the set in the camera. A place used twice finds its counter no
    // longer 0, and at() throws for a place beyond the end.
    std::array<int, 1008> users{};
    const auto use = [&](int from, int size) {
        for (int place = from; place < from + size; place++) EXPECT_EQ(users.at(place)++, 0) << place;
    };
    use(0, 36), use(495, 6), use(728, 10), use(1004, 4); // where sizes, name and checksums lie
    // A color mode whose settingsByte is 0 has no place of its own.
    for (const formats::ColorMode &mode : formats::ColorModes())
        if (mode.settingsByte) use(mode.settingsByte, 1);
    ParameterSet set;
    for (const parameters::Row &row : RowsOf(set, *camera)) {
        use(row.place, row.size);
        if (row.size == row.real) continue;
        // A range that starts above 0 is counted from 0. One byte allows a span of up to 254,
        // because the comparison is with 255: from -100 to 100 is 200 and fits.
        EXPECT_LT(row.max - std::min(row.min, 0.0), (1ULL << 8 * row.size) - 1) << row.key;
    }
}

// The three ways of reading the sensor exclude one another. Each is set up from the defaults and
// saved, and later loaded while another one is in force, so that loading has to leave the old way
// before it enters the new one.
TEST_F(Parameters, SwitchBetweenLongExposurePartialReadoutAndSeveralAreas)
{
    Start();
    uint32_t on = 1, stage = 7;
    double exposure = 3000;
    ASSERT_EQ(vx_Exposure(handle, VX_EXPOSURE_SET_LONG_MODE, &on, sizeof on), 0);
    ASSERT_EQ(vx_Exposure(handle, VX_EXPOSURE_SET, &exposure, sizeof exposure), 0);
    ASSERT_EQ(vx_DeviceFeature(handle, VX_FEATURE_SET_GAIN_STAGE, &stage, sizeof stage), 0);
    ASSERT_EQ(vx_SetColorConverter(handle, VX_CM_MONO8, VX_CONVERTER_BEST), 0);
    const auto slow = Settings();
    ASSERT_EQ(vx_SaveParameters(handle, "/cam/set1"), 0);

    ASSERT_EQ(vx_ResetToDefault(handle), 0);
    ASSERT_EQ(vx_DeviceFeature(handle, VX_FEATURE_SET_PARTIAL_READOUT, &on, sizeof on), 0);
    ASSERT_EQ(vx_SetImageAOI(handle, 0, 0, 640, 4000), 0);
    const auto tall = Settings();
    ASSERT_EQ(vx_SaveParameters(handle, "/cam/set2"), 0);

    ASSERT_EQ(vx_ResetToDefault(handle), 0);
    CSensorBase &sensor = camera->Sensor();
    sensor.SetAoiList(sensor.Chip().GetAreaRules().Propose());
    // Compares the grid and the picture's area in place of the whole settings.
    const auto cells = [&] {
        const sensor::AreaGrid grid(sensor.GetAoiList().entries);
        return std::tuple(sensor.GetAoiList().active, grid.columns, grid.rows, sensor.GetPicture().area);
    };
    const auto several = cells();
    ASSERT_EQ(vx_SaveParameters(handle, file.c_str()), 0);

    // Long exposure is loaded over several areas, the areas over long exposure, and partial
    // readout over the areas.
    EXPECT_EQ(vx_LoadParameters(handle, "/cam/set1"), 0);
    EXPECT_TRUE(Settings() == slow);
    EXPECT_EQ(vx_LoadParameters(handle, file.c_str()), 0);
    EXPECT_EQ(cells(), several);
    EXPECT_EQ(vx_LoadParameters(handle, "/cam/set2"), 0);
    EXPECT_TRUE(Settings() == tall);
}

// With another clock a PYTHON sensor scales its exposure, and fits the knee points into that.
TEST_F(Parameters, BringTheirOwnTimesWithTheirClock)
{
    Start("Sensor=542\n");
    CSensorBase &sensor = camera->Sensor();
    for (uint32_t partial : {0, 1}) {
        // The clock comes before the exposure, because a later change of clock would scale the
        // exposure again.
        ASSERT_EQ(vx_SetPixelClock(handle, 200), 0);
        ASSERT_EQ(vx_DeviceFeature(handle, VX_FEATURE_SET_PARTIAL_READOUT, &partial, sizeof partial), 0);
        sensor.SetExposure(partial ? 0.15 : 2);
        sensor.GetHdr()->SetPoints({{60, 50}});
        // The knee points are in use only in the round without partial readout, but are expected
        // back in both.
        sensor.GetHdr()->Enable(!partial);
        const auto saved = Settings();
        ASSERT_EQ(vx_SaveParameters(handle, file.c_str()), 0);
        ASSERT_EQ(vx_ResetToDefault(handle), 0);
        EXPECT_EQ(vx_LoadParameters(handle, file.c_str()), 0);
        // The loaded set changes the clock as well. The exposure has to be exactly the saved one
        // and the knee point still at 60, not what scaling made of them.
        EXPECT_EQ(sensor.GetExposure(), saved.sensor.exposure) << partial;
        EXPECT_EQ(sensor.GetHdr()->Points()[0].x, 60) << partial;
        ASSERT_EQ(vx_ResetToDefault(handle), 0);
    }
}

// What a set brings follows from the set alone.
TEST_F(Parameters, AreReadInTheSameWayWhateverTheCameraDoes)
{
    Start("Sensor=561\n[Camera2]\nSensor=569\n[Camera3]\nSensor=81\n[Camera4]\nSensor=105\n"
          "[Camera5]\nSensor=542\n");
    const auto skip = [&] { return vx_SetSubSampling(handle, VX_VERTICAL_2 | VX_HORIZONTAL_2); };
    const auto bin = [&] { return vx_SetBinning(handle, VX_VERTICAL_2 | VX_HORIZONTAL_2); };
    const auto shrink = [&] { return vx_SetSensorScaler(handle, VX_SCALER_ON, 4); };
    const auto readPartly = [&] {
        uint32_t on = 1;
        return vx_DeviceFeature(handle, VX_FEATURE_SET_PARTIAL_READOUT, &on, sizeof on);
    };
    const auto bend = [&] { return vx_EnableHdr(handle, 1); };
    const auto takeLogarithms = [&] {
        uint32_t manual = VX_LOG_RESPONSE_MANUAL;
        return vx_DeviceFeature(handle, VX_FEATURE_SET_LOG_MODE, &manual, sizeof manual);
    };
    // The single strip begins at 800, 800, yet the expected area begins at 0, 0 with the strip's
    // size.
    const std::string half = "[Image size]\nSubsampling=3\n",
                      far = "[Grid of areas]\nStrips 1 X=800\nStrips 1 Y=800\nStrips 1 width=80\n"
                            "Strips 1 height=40\n";
    // Each case names a camera, a set, something done to the camera before the second loading, and
    // the area that the set has to give. The preparation gets in the way of the set: in the last
    // case HDR is on when a set with binning is loaded.
    const struct {
        uint32_t camera;
        std::string set;
        std::function<int()> before;
        Rect area;
    } cases[] = {
        {1, half, skip, RectOf(0, 0, 1228, 1026)},
        {2, half, skip, RectOf(0, 0, 1028, 770)},
        {3, far, bin, RectOf(0, 0, 80, 40)},
        {3, far, shrink, RectOf(0, 0, 80, 40)},
        {3, "[Auto features]\nBrightness gain control=1\n", takeLogarithms, RectOf(0, 0, 1280, 1024)},
        {4, "[Timing]\nLong exposure=1\n", readPartly, RectOf(0, 0, 2048, 1088)},
        {5, "[Image size]\nBinning=3\n", bend, RectOf(0, 0, 640, 512)},
    };
    for (const auto &[number, set, before, area] : cases) {
        SCOPED_TRACE(std::to_string(number) + set);
        vx_ExitCamera(handle);
        // The number placed in the handle chooses the camera. Open can't be used here because it
        // asks for camera 0.
        ASSERT_EQ(vx_InitCamera(&(handle = number), nullptr), 0);
        camera = CLibrary::Instance().GetDevice(static_cast<int>(handle));
        ASSERT_EQ(Load(set), 0);
        // The first loading, right after the camera was opened, is the measure for the second.
        const auto first = Settings();
        EXPECT_EQ(first.sensor.area, area);
        ASSERT_EQ(vx_ResetToDefault(handle), 0);
        ASSERT_EQ(before(), 0);
        EXPECT_EQ(Load(set), 0);
        EXPECT_TRUE(Settings() == first);
    }
}

TEST_F(Parameters, BringBackWhatTheSensorRegulatesAsOne)
{
    Start("Sensor=19\n");
    double on = 1;
    ASSERT_EQ(vx_SetAutoParameter(handle, VX_AUTO_SET_SENSOR_EXPOSURE_AND_GAIN, &on, nullptr), 0);
    ASSERT_EQ(vx_SaveParameters(handle, file.c_str()), 0);
    ASSERT_EQ(vx_ResetToDefault(handle), 0);
    EXPECT_EQ(vx_LoadParameters(handle, file.c_str()), 0);
    // The combined control has to return as such, and not as two separate ones.
    EXPECT_EQ(camera->automatics.RunningInSensor(), VX_AUTO_SENSOR_SUPPORTS_EXPOSURE_AND_GAIN);
}

TEST_F(Parameters, MayHoldAnyTransferModeOfOlderApplications)
{
    Start("Sensor=566\nBoard=0x8A\n");
    // The number is accepted and becomes a mode that the camera knows.
    EXPECT_EQ(Load("[Transfer]\nMode=258\n"), 0);
    EXPECT_EQ(Settings().cameraImages.mode, VX_TRANSFER_KEEP_IN_CAMERA);
}

TEST_F(Parameters, ReplaceTheDefaultsOrThePresentSettings)
{
    Start();
    // The section and key are in lower case here, with spaces around the equals sign and a remark
    // behind the value; all of that has to be understood.
    const std::string delay = "[trigger and flash]\ntrigger delay = 100 ; µs\n",
                      onTop = "[Ini File Settings]\nSettings replacement method=1\n";
    // The gain shows whether a set replaced everything: 30 remains when the set is laid on top of
    // the present settings, and 0 is the default that comes back when it is not.
    SetGain(30);
    EXPECT_EQ(Load(delay + onTop), 0);
    EXPECT_EQ(std::pair(Gain(), vx_SetTriggerDelay(handle, VX_QUERY)), std::pair(30, 100));
    // The set in the camera now holds a gain of 30 and the wish to be laid on top, and both return
    // when it is loaded below.
    EXPECT_EQ(Run(VX_PARAMETERS_SAVE_TO_CAMERA), 0);
    EXPECT_EQ(Load(delay), 0);
    EXPECT_EQ(std::pair(Gain(), camera->GetSettings().replacement.merges), std::pair(0, false));
    EXPECT_EQ(Run(VX_PARAMETERS_LOAD_FROM_CAMERA), 0);
    EXPECT_EQ(std::pair(Gain(), camera->GetSettings().replacement.merges), std::pair(30, true));
    // This set asks to be laid on top too, but the merge mode leaves the gain at its default of 0
    // and not at 30.
    EXPECT_EQ(Load(onTop + "[Vertical AOI Merge Mode]\nMode=1\n"), 0);
    EXPECT_EQ(Gain(), 0);

    // The extension of an earlier set doesn't count for a later one.
    EXPECT_EQ(vx_SaveParameters(handle, "/cam/set1"), 0);
    EXPECT_EQ(Run(VX_PARAMETERS_LOAD_FROM_CAMERA), 0);
    EXPECT_TRUE(camera->Sensor().Chip().IsPartialReadout());
}

TEST_F(Parameters, SkipWhatTheCameraLacksAndCompleteWhatTheyDontName)
{
    Start("Sensor=18\n");
    // Only the master gain and the binning take effect. The red gain, the stage, long exposure and
    // the unknown subsampling are passed over without an error. The set names no width or height,
    // so the area is completed to the whole picture, halved by binning to 376 by 240.
    EXPECT_EQ(Load("[Sensor]\nSensor=#\n[Gain]\nMaster=5\nRed=9\nStage=3\n[Timing]\nLong exposure=1\n"
                   "[Image size]\nBinning=3\nSubsampling=4096\n[Selected Converter]\nVX_SET_CM_RGB24=256\n"),
              0);
    EXPECT_EQ(camera->Sensor().GetHardwareGains(), sensor::Gains{.master = 5});
    EXPECT_EQ(camera->Sensor().GetPicture().area, RectOf(0, 0, 376, 240));
}

TEST_F(Parameters, TakeANameWithoutItsEnding)
{
    Start("Sensor=121\n");
    const std::string name = camera->Sensor().Name();
    ASSERT_TRUE(name.ends_with("-C S")) << name;
    // Without its last two characters the name ends in -C and is still accepted. Without three it
    // ends in a hyphen and counts as another camera.
    for (const auto &[without, code] :
         {std::pair(0, 0), {2, 0}, {3, TranslateErrorCode(error::invalidCameraType)}})
        EXPECT_EQ(Load("[Sensor]\nSensor=" + name.substr(0, name.size() - without) + "\n"), code) << without;
}

// A set is taken as a whole or not at all. The last case shows this best: its color mode is valid
// and its width is not, so the color mode must not stay behind.
TEST_F(Parameters, ChangeNothingWhenTheyAreRefused)
{
    Start();
    SetGain(30);
    const auto before = camera->GetSettings();
    // Zero bytes in the text make the set invalid, whether more text follows them or not.
    const std::string lost(512, '\0');
    const std::pair<std::string, KEM_RETURN_CODE> cases[] = {
        {"[Sensor]\nSensor=another\n", error::invalidCameraType},
        {"no set at all", error::invalidParameter},
        {"[Gain]\nMaster=101\n", error::invalidParameter},
        {"[Gain]\nMaster=1.5\n", error::invalidParameter},
        {"[Gain]\nMaster=5x\n", error::invalidParameter},
        {"[Gain]\nMaster=5\n" + lost + "Red=5\n", error::invalidParameter},
        {"[Gain]\nMaster=5\n" + lost, error::invalidParameter},
        {"[Timing]\nExposure=nan\n", error::invalidParameter},
        {"[Parameters]\nColormode=5\n", error::invalidColorFormat},
        {"[Parameters]\nColormode=6\n[Image size]\nWidth=641\n", error::invalidImageSize},
    };
    for (const auto &[text, code] : cases) {
        EXPECT_EQ(Load(text), TranslateErrorCode(code)) << text;
        EXPECT_TRUE(camera->GetSettings() == before) << text;
    }
    // /dev/zero can be opened but has no end, so reading must stop by itself; the last name is a
    // directory.
    for (const char *name : {"/no/such/file", "/dev/zero", "/"})
        EXPECT_EQ(vx_LoadParameters(handle, name), TranslateErrorCode(error::cannotOpenFile));
    EXPECT_EQ(vx_LoadParameters(handle, "/cam/set2"), VX_FAILURE);
    EXPECT_EQ(vx_LoadParameters(handle, nullptr), VX_FAILURE);
    EXPECT_EQ(vx_SaveParameters(handle, nullptr), VX_FAILURE);
    EXPECT_EQ(vx_SaveParameters(handle, "/no/such/file"), VX_FAILURE);

    // Saving again in each round repairs the byte spoiled in the round before, so exactly one is
    // wrong at a time. The places are spread over the set.
    for (const uint32_t place : {3u, 103u, 501u, 600u, 900u}) {
        ASSERT_EQ(Run(VX_PARAMETERS_SAVE_TO_CAMERA), 0);
        constexpr uint32_t area = memoryMap.parameterSet.area;
        // Inverting all bits makes the byte differ from the saved one, whatever it was.
        camera->driver.WriteMemory(area, place,
                                   std::array{~camera->driver.ReadMemory<std::byte>(area, place)});
        EXPECT_EQ(Run(VX_PARAMETERS_LOAD_FROM_CAMERA), TranslateErrorCode(error::checksum)) << place;
    }
    EXPECT_TRUE(camera->GetSettings() == before);
}

TEST_F(Parameters, SurviveMutatedFiles)
{
    Start("Sensor=19\n");
    ASSERT_EQ(vx_SaveParameters(handle, file.c_str()), 0);
    std::string sound;
    // The text has no zero byte, so with that as the delimiter the whole file is read at once.
    std::getline(std::ifstream(file), sound, '\0');
    // The fixed seed gives the same random numbers in each run, so that a failure can be repeated.
    std::mt19937 random(1);
    for (int round = 0; round < 150; round++) {
        std::string text = sound;
        // Starts looking somewhere before the last equals sign, so one is found in any case, and
        // puts one of 13 characters right behind it. Digits, a minus and an e bend the number; a
        // bracket or a line break disturbs the structure.
        for (int i = 0; i < 4; i++)
            text.insert(text.find('=', random() % text.rfind('=')) + 1, 1, "-123456789e[\n"[random() % 13]);
        const auto before = camera->GetSettings();
        // A changed text may still be valid. What counts is that a refused one leaves the settings
        // as they were.
        EXPECT_TRUE(Load(text) == 0 || camera->GetSettings() == before) << text;
    }
}

TEST_F(Parameters, AnswerTheirCommands)
{
    Start();
    const auto ask = [&](uint32_t command) {
        // Starts with a value that is none of the expected answers, so a command that writes
        // nothing is noticed.
        uint32_t value = 9;
        EXPECT_EQ(vx_ParameterSet(handle, command, &value, sizeof value), 0);
        return value;
    };
    EXPECT_EQ(ask(VX_PARAMETERS_GET_COUNT), 1u);
    EXPECT_EQ(ask(VX_PARAMETERS_HAS_CAMERA_SET), 0u);
    EXPECT_EQ(Run(VX_PARAMETERS_SAVE_TO_CAMERA), 0);
    EXPECT_EQ(ask(VX_PARAMETERS_HAS_CAMERA_SET), 1u);
    EXPECT_EQ(Run(VX_PARAMETERS_ERASE_CAMERA_SET), 0);
    EXPECT_EQ(ask(VX_PARAMETERS_HAS_CAMERA_SET), 0u);
    // Without a size the missing place for the answer is an invalid parameter; with a size of 4 it
    // is a null pointer.
    EXPECT_EQ(Run(VX_PARAMETERS_HAS_CAMERA_SET), invalid);
    EXPECT_EQ(vx_ParameterSet(handle, VX_PARAMETERS_GET_COUNT, nullptr, 4),
              TranslateErrorCode(error::nullPointer));
    EXPECT_EQ(Run(8), invalid);

    // The name is passed as UTF-16 with a size of 0, so it ends at its terminating zero. Loading
    // the same file by its narrow name shows that the letters beyond ASCII were converted
    // correctly.
    std::u16string wide = std::filesystem::path(folder + "/größe.ini").u16string();
    EXPECT_EQ(vx_ParameterSet(handle, VX_PARAMETERS_SAVE_FILE, wide.data(), 0), 0);
    EXPECT_EQ(vx_LoadParameters(handle, (folder + "/größe.ini").c_str()), 0);
    EXPECT_EQ(vx_ParameterSet(handle, VX_PARAMETERS_LOAD_FILE, wide.data(), 0), 0);

    uint32_t number = 3;
    EXPECT_EQ(vx_Configuration(VX_CONFIGURATION_SET_INITIAL_SET, &number, sizeof number), invalid);
    EXPECT_EQ(vx_Configuration(VX_CONFIGURATION_SET_INITIAL_SET, &(number = 2), sizeof number), 0);
    // The number is set to 0 first, so the 2 has to come from the query.
    EXPECT_EQ(vx_Configuration(VX_CONFIGURATION_GET_INITIAL_SET, &(number = 0), sizeof number), 0);
    EXPECT_EQ(number, 2u);
    Open(); // though there is no such set
}

TEST_F(Parameters, LetTheLivePictureGoOn)
{
    Start("Sensor=19\n");
    // The live capture needs an image to fill, and this one has room for the default color mode of
    // 24 bits as well as for MONO8.
    camera->images.AddToSequence(camera->images.Allocate(752, 480, 24).id);
    ASSERT_EQ(vx_CaptureVideo(handle, VX_DONT_WAIT), 0);
    EXPECT_EQ(Load("[Parameters]\nColormode=6\n"), 0);
    EXPECT_EQ(vx_SetColorMode(handle, VX_QUERY), VX_CM_MONO8);
    EXPECT_TRUE(camera->capture.IsLiveRequested());
    // A refused set must not end the live capture either.
    EXPECT_NE(Load("[Image size]\nWidth=9000\n"), 0);
    EXPECT_TRUE(camera->capture.IsLiveRequested());
    EXPECT_EQ(vx_ResetToDefault(handle), 0);
    EXPECT_EQ(vx_SetColorMode(handle, VX_QUERY), VX_CM_BGR8_PACKED);
    EXPECT_TRUE(camera->capture.IsLiveRequested());
}

TEST_F(Parameters, GiveTheLivePictureTheirTriggerIfItCanBeLive)
{
    Start("Sensor=19\n");
    camera->images.AddToSequence(camera->images.Allocate(752, 480, 24).id);
    ASSERT_EQ(vx_CaptureVideo(handle, VX_DONT_WAIT), 0);
    // Whether the set is taken, the trigger in force, and the one for the next capture.
    const auto load = [this](uint32_t mode, const std::string &rest = "") {
        const int code = Load("[Trigger and Flash]\nTrigger mode=" + std::to_string(mode) + "\n" + rest);
        return std::tuple(code == 0, camera->capture.GetTriggerMode(),
                          camera->capture.GetChosenTrigger().mode);
    };
    constexpr uint32_t off = VX_TRIGGER_OFF, plain = VX_TRIGGER_SOFTWARE, live = plain | VX_TRIGGER_LIVE;
    const std::string refused = "[Parameters]\nColormode=6\n[Image size]\nWidth=641\n";
    EXPECT_EQ(load(live), std::tuple(true, live, live));
    // A plain software trigger can't drive a live capture, so the one in force stays and the new
    // one waits for the next capture. A refused set after that changes neither of the two.
    EXPECT_EQ(load(plain), std::tuple(true, live, plain));
    EXPECT_EQ(load(off, refused), std::tuple(false, live, plain));
    EXPECT_EQ(load(off), std::tuple(true, off, off));
    ASSERT_EQ(vx_SetExternalTrigger(handle, live), 0);
    // The call before chose a trigger without touching the running capture. The refused set has to
    // leave that difference between the two as it is.
    EXPECT_EQ(load(plain, refused), std::tuple(false, off, live));
    EXPECT_EQ(load(live), std::tuple(true, live, live));
    EXPECT_EQ(vx_ResetToDefault(handle), 0);
    EXPECT_EQ(camera->capture.GetTriggerMode(), off);
}

} // namespace
