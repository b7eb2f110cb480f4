// Which cameras have a partial readout, and what it keeps from changing meanwhile.
#include "simulatedcameras.h"
#include "vexo.h"

namespace {

// Or-ed with a trigger source. The same source without this flag allows no partial readout mode,
// as the two bare triggers in the first test show.
constexpr uint32_t live = VX_TRIGGER_LIVE;

// Holds one open camera at a time: Open puts the handle where the tests' calls expect it, and the
// destructor gives the camera back even when an ASSERT ends a test early.
class PartialReadouts : public SimulatedCameras {
protected:
    // The handle goes in as the number of the wanted camera and comes back as the handle to use.
    // An ASSERT here leaves only this helper, so the loops wrap the call in
    // ASSERT_NO_FATAL_FAILURE to stop the test as well.
    void Open(uint32_t camera = 1)
    {
        handle = camera;
        ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
    }
    // The result is ignored because the looping tests have already closed their last camera by
    // then.
    ~PartialReadouts() override { vx_ExitCamera(handle); }
};

TEST_F(PartialReadouts, AreOfferedAsFarAsSensorAndBoardHaveThem)
{
    const struct {
        int sensor, board;
        // Bit 0 stands for mode 1, bit 1 for mode 2 and bit 2 for modes 3 to 6 together, so 3
        // offers the first two modes and 7 offers all six.
        uint32_t free, triggered; // modes without a trigger, and with one that live pictures follow
    } cases[] = {
        {560, 0x60, 3, 7}, {570, 0x60, 1, 7}, {566, 0x60, 3, 7}, {566, 0x64, 1, 7}, {593, 0x64, 3, 7},
        {560, 0x62, 0, 0}, {560, 0x84, 0, 0}, {538, 0x8A, 0, 0}, {571, 0x8B, 0, 0}, {565, 0x8C, 1, 7},
        {551, 0x84, 1, 1}, {80, 0x62, 3, 7},  {98, 0x65, 3, 7},  {109, 0x81, 1, 1}, {84, 0x60, 0, 0},
        {80, 0x40, 0, 0},  {105, 0x84, 1, 3}, {530, 0x8A, 1, 7}, {104, 0x62, 0, 0}, {543, 0x60, 1, 7},
        {542, 0x84, 0, 0}, {544, 0x60, 0, 0}, {572, 0x60, 0, 0},
    };
    std::string cameras;
    // Sections are numbered from 1 in the order of the rows, because the loop below opens camera n
    // for row n.
    for (const auto &one : cases)
        cameras += "[Camera" + std::to_string(&one - cases + 1) + "]\nSensor=" + std::to_string(one.sensor) +
                   "\nBoard=" + std::to_string(one.board) + "\n";
    Connect(cameras);
    for (uint32_t number = 1; const auto &[sensor, board, free, triggered] : cases) {
        // std::hex comes after the sensor, so the sensor is shown in decimal and the board in
        // hexadecimal, as in the table.
        SCOPED_TRACE(testing::Message() << sensor << " on " << std::hex << board);
        ASSERT_NO_FATAL_FAILURE(Open(number++));
        EXPECT_EQ(!!(Get(vx_DeviceFeature, VX_FEATURE_GET_SUPPORTED) & VX_FEATURE_SUPPORTS_PARTIAL_READOUT),
                  free != 0);
        // Left unset, since only the returned code matters here.
        uint32_t value;
        EXPECT_EQ(vx_DeviceFeature(handle, VX_FEATURE_GET_PARTIAL_LINES, &value, sizeof value),
                  free ? 0 : VX_NOT_SUPPORTED);
        // The last two triggers lack the live flag and must offer nothing, whatever the row says.
        for (const auto &[trigger, modes] : {std::pair(uint32_t{VX_TRIGGER_OFF}, free),
                                             {live | VX_TRIGGER_SOFTWARE, triggered},
                                             {live | VX_TRIGGER_RISING, triggered},
                                             {VX_TRIGGER_RISING, 0},
                                             {VX_TRIGGER_SOFTWARE, 0}}) {
            ASSERT_EQ(vx_SetExternalTrigger(handle, static_cast<int32_t>(trigger)), 0);
            EXPECT_EQ(Get(vx_DeviceFeature, VX_FEATURE_GET_PARTIAL_READOUT_SUPPORTED), modes) << trigger;
            for (uint32_t mode = 1; mode <= 6; mode++) {
                // The shift binds tighter than the &. With modes = 3, mode 2 tests bit 1 and is
                // offered, while modes 3 to 6 test bit 2 and are refused.
                const bool offered = modes >> std::min(mode - 1, 2u) & 1;
                EXPECT_EQ(Set(vx_DeviceFeature, VX_FEATURE_SET_PARTIAL_READOUT, mode),
                          offered ? 0 : VX_NOT_SUPPORTED)
                    << mode;
                // Switched off again at once, because an active mode can make the camera refuse
                // the next trigger of the loop.
                if (offered) { EXPECT_EQ(Set(vx_DeviceFeature, VX_FEATURE_SET_PARTIAL_READOUT, 0), 0); }
            }
        }
        // The next Open overwrites the handle, so the camera has to be closed before that.
        EXPECT_EQ(vx_ExitCamera(handle), 0);
    }
}

// A sensor reads more lines at least for colours than for raw samples.
TEST_F(PartialReadouts, AndListsEndWhereAColorModeNeedsMoreLines)
{
    Connect("[Camera1]\nSensor=561\n[Camera2]\nSensor=543\n");
    const std::string set = folder + "/set.ini";
    for (const uint32_t camera : {1, 2}) {
        SCOPED_TRACE(camera);
        ASSERT_NO_FATAL_FAILURE(Open(camera));
        // Sets the number of lines first and then the second position, and returns only the code
        // of the position. A refusal therefore comes from the position, while the number of lines
        // itself was accepted.
        const auto second = [&](uint32_t lines) {
            EXPECT_EQ(Set(vx_DeviceFeature, VX_FEATURE_SET_PARTIAL_LINES, lines), 0);
            return Set(vx_DeviceFeature, VX_FEATURE_SET_PARTIAL_SECOND_POSITION, 200);
        };
        ASSERT_EQ(vx_SetColorMode(handle, VX_CM_SENSOR_RAW8), 0);
        ASSERT_EQ(Set(vx_DeviceFeature, VX_FEATURE_SET_PARTIAL_READOUT, 1), 0);
        ASSERT_EQ(vx_SetImageAOI(handle, 0, 0, 256, 64), 0);
        ASSERT_EQ(second(4), 0);
        // Saved in the raw mode with 4 lines and a second position of 200, a combination that the
        // colour mode refuses.
        ASSERT_EQ(vx_SaveParameters(handle, set.c_str()), 0);
        ASSERT_EQ(vx_SetColorMode(handle, VX_CM_BGR8_PACKED), 0);
        // Changing to the colour mode does not fail; it drops the second position, which 4 lines
        // can no longer serve. With 8 lines it can be set again.
        EXPECT_EQ(Get(vx_DeviceFeature, VX_FEATURE_GET_PARTIAL_SECOND_POSITION), 0);
        EXPECT_EQ(second(4), VX_NOT_SUPPORTED);
        EXPECT_EQ(second(8), 0);
        // The camera is in the colour mode with 8 lines now, so the position can return only if
        // the set brings the raw mode and its 4 lines back too.
        ASSERT_EQ(vx_LoadParameters(handle, set.c_str()), 0);
        EXPECT_EQ(Get(vx_DeviceFeature, VX_FEATURE_GET_PARTIAL_SECOND_POSITION), 200);

        ASSERT_EQ(Set(vx_DeviceFeature, VX_FEATURE_SET_PARTIAL_READOUT, 0), 0);
        // The list is as long as the camera asks for; the entries after the first stay zero and so
        // are not in use.
        std::vector<VxAoiEntry> entries(Get(vx_AOI, VX_AOI_GET_LIST_COUNT));
        entries[0] = {256, 100, 512, 2, VX_AOI_IN_USE};
        ASSERT_EQ(Set(vx_AOI, VX_AOI_SET_LIST, VxAoiList{uint32_t(entries.size()), 0, entries.data()}), 0);
        // The load above left the raw mode active, so this is a real change of mode, and it ends
        // the list.
        ASSERT_EQ(vx_SetColorMode(handle, VX_CM_BGR8_PACKED), 0);
        EXPECT_EQ(Get(vx_AOI, VX_AOI_GET_LIST_ACTIVE), 0);
        // A set saved after the list has ended must still load without an error.
        ASSERT_EQ(vx_SaveParameters(handle, set.c_str()), 0);
        EXPECT_EQ(vx_LoadParameters(handle, set.c_str()), 0);
        EXPECT_EQ(vx_ExitCamera(handle), 0);
    }
}

// Both partial readouts of the first camera and exposure windows of the second follow the second I/O line.
TEST_F(PartialReadouts, AndExposureWindowsKeepTheirTriggerAndTheirLine)
{
    Connect("[Camera1]\nSensor=560\n[Camera2]\nSensor=108\n");
    for (const auto &[camera, feature, mode] : {std::tuple(1u, uint32_t{VX_FEATURE_SET_PARTIAL_READOUT}, 5u),
                                                {2u, uint32_t{VX_FEATURE_SET_EXPOSURE_WINDOW_MODE}, 3u}}) {
        SCOPED_TRACE(camera);
        ASSERT_NO_FATAL_FAILURE(Open(camera));
        ASSERT_EQ(vx_SetExternalTrigger(handle, live | VX_TRIGGER_SOFTWARE), 0);
        // Tries to take the second line for other uses. The argument is the code expected for
        // that: an error while the mode holds the line, 0 once it is free.
        const auto uses = [&](int code) {
            for (const uint32_t use : {VX_LINE_OUTPUT, VX_LINE_FLASH, VX_LINE_PWM}) {
                // The same record is used to write and then to read back, so after a refusal its
                // use must have turned from the wanted one into input.
                VxLine line{2, 0, use, 0, {}};
                EXPECT_EQ(vx_IO(handle, VX_IO_SET_LINE, &line, sizeof line), code) << use;
                EXPECT_EQ(vx_IO(handle, VX_IO_GET_LINE, &line, sizeof line), 0);
                EXPECT_EQ(line.use, code ? uint32_t{VX_LINE_INPUT} : use);
            }
            // The outputs are a mask of lines: 3 includes the second line and is refused as a
            // whole, while 1 names only the first and always passes.
            for (const auto &[command, lines] : {std::pair(uint32_t{VX_IO_SET_OUTPUTS}, 3u),
                                                 {VX_IO_SET_FLASH_MODE, 0x20u},
                                                 {VX_IO_SET_PWM_LINES, 2u}})
                EXPECT_EQ(Set(vx_IO, command, lines), code) << command;
            EXPECT_EQ(Set(vx_IO, VX_IO_SET_OUTPUTS, 1), 0); // the first line is free
        };
        ASSERT_EQ(Set(vx_DeviceFeature, feature, mode), 0);
        uses(VX_NOT_SUPPORTED);
        char *pixels = nullptr;
        int32_t id = 0;
        ASSERT_EQ(vx_AllocImageMem(handle, 2456, 2054, 32, &pixels, &id), 0);
        ASSERT_EQ(vx_SetActiveImageMem(handle, pixels, id), 0);
        // The refusals must be the same before the capture starts and while it runs.
        for (const int running : {0, 1}) {
            if (running) { ASSERT_EQ(vx_CaptureVideo(handle, VX_DONT_WAIT), 0); }
            EXPECT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_OFF), VX_NOT_SUPPORTED);
            EXPECT_EQ(vx_CameraStatus(handle, VX_STATUS_STANDBY, 1),
                      VX_NOT_SUPPORTED); // it would end the trigger
            // Neither refused call may have started or stopped the live capture.
            EXPECT_EQ(vx_CaptureVideo(handle, VX_QUERY), running);
        }
        ASSERT_EQ(vx_StopLiveVideo(handle, VX_WAIT), 0);
        // Another trigger source is fine as long as live pictures still follow it.
        EXPECT_EQ(vx_SetExternalTrigger(handle, live | VX_TRIGGER_RISING), 0);
        ASSERT_EQ(Set(vx_DeviceFeature, feature, 0), 0);
        // With the mode off, the same requests succeed, and after them the trigger may be switched
        // off too.
        uses(0);
        EXPECT_EQ(vx_SetExternalTrigger(handle, VX_TRIGGER_OFF), 0);
        EXPECT_EQ(vx_ExitCamera(handle), 0);
    }
}

TEST_F(PartialReadouts, AreJudgedWithTheTriggerThatASetBrings)
{
    Connect("[Camera1]\nSensor=560\n");
    Open();
    const std::string file = folder + "/set.ini";
    // The temporary stream closes the file at the end of its statement, so the text is complete on
    // disk before the library reads it. Opening it again replaces the previous text.
    const auto load = [&](const std::string &text) {
        std::ofstream(file) << "[Ini File Settings]\nSettings replacement method=1\n" << text;
        return vx_LoadParameters(handle, file.c_str());
    };
    // 4104 is 4096 + 8: the trigger of the first set with one more bit, which lets mode 3 pass.
    const std::string software = "[Trigger and Flash]\nTrigger mode=8\n",
                      softwareLive = "[Trigger and Flash]\nTrigger mode=4104\n",
                      third = "[Vertical AOI Merge Mode]\nMode=3\n",
                      off = "[Vertical AOI Merge Mode]\nMode=0\n";
    // The camera has no trigger yet, so mode 3 is refused by itself but accepted from a set that
    // also brings the live trigger.
    EXPECT_EQ(load(third), VX_NOT_SUPPORTED);
    EXPECT_EQ(load(softwareLive + third), 0);
    // This set does not mention the readout, so the active mode 3 is judged with the new trigger,
    // which does not allow it.
    EXPECT_EQ(load(software), VX_NOT_SUPPORTED);
    // The refused set has changed nothing: mode 3 is still active, and 7 is the answer for the
    // live trigger.
    EXPECT_EQ(Get(vx_DeviceFeature, VX_FEATURE_GET_PARTIAL_READOUT), 3u);
    EXPECT_EQ(Get(vx_DeviceFeature, VX_FEATURE_GET_PARTIAL_READOUT_SUPPORTED), 7u);
    // The same trigger is accepted when the set switches the readout off as well, so both sections
    // are judged together.
    EXPECT_EQ(load(software + off), 0);
    EXPECT_EQ(Get(vx_DeviceFeature, VX_FEATURE_GET_PARTIAL_READOUT), 0u);
}

} // namespace
