// Whatever an application passes, a camera of each family survives it, and a failure changes no setting.
#include "anyarguments.h"
#include "formats/sensors.h"
#include "simulatedcameras.h"

namespace {

using AnyCamera = SimulatedCameras;

// Connects a list of simulated cameras and lets AnyArguments loose on them in turn, once opened
// normally and once without the sensor. Floating-point traps are on by then, so a division by zero
// or an invalid conversion ends the process instead of passing unseen.
TEST_F(AnyCamera, SurvivesAnyArguments)
{
    // Others can be named by hand, like "Sensor=582\nBoard=0xE1".
    std::vector<std::string> cameras = {"Sensor=582\nBoard=0xE1"};
    for (int id : {19, 97, 63, 2, 75, 129, 105, 119, 523, 76, 540, 385, 539, 543, 81, 547})
        cameras.push_back("Sensor=" + std::to_string(id));
    // Replaces the whole list, to look into one camera alone.
    if (const char *other = std::getenv("VEXO_TEST_CAMERA")) cameras = {other};

    std::string all;
    // Sections count from 1, as do the handles below: cameras[0] becomes Camera1 and is opened as
    // 1.
    for (size_t i = 0; i < cameras.size(); i++)
        all += "[Camera" + std::to_string(i + 1) + "]\nPicture=flat:90\n" + cameras[i] + "\n";
    Connect(all);
    uint32_t on = 1;
    ASSERT_EQ(vx_Configuration(VX_CONFIGURATION_SET_TALVO_ONCE, &on, sizeof on), 0);
    ::feenableexcept(FE_DIVBYZERO | FE_INVALID | FE_OVERFLOW); // as each Pascal program does
    for (uint32_t i = 0; i < cameras.size(); i++) {
        for (const uint32_t opening : {0u, uint32_t{VX_WITHOUT_SENSOR}}) {
            SCOPED_TRACE(cameras[i] + (opening ? ", which isn't started" : ""));
            uint32_t handle = (i + 1) | opening;
            ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
            AnyArguments(handle, folder).Run();
            EXPECT_EQ(vx_ExitCamera(handle), 0);
        }
    }
}

// Opens one camera for the first mono, bayer and processed number of each sensor type, without its
// sensor, and asks for flash times. The answer isn't checked, only that the call returns and the
// camera still closes.
TEST_F(AnyCamera, ReportsTimesThoughItsSensorIsNotStarted)
{
    std::string all;
    int cameras = 0;
    const auto add = [&](uint32_t id, const char *more = "") {
        all += "[Camera" + std::to_string(++cameras) + "]\nSensor=" + std::to_string(id) + "\n" + more;
    };
    for (const formats::SensorType &type : formats::sensorTypes)
        for (const auto *ids : {&type.mono, &type.bayer, &type.processed})
            if ((*ids)[0]) add((*ids)[0]);
    add(384, "Calibration=none\n");
    Connect(all);
    for (int camera = 1; camera <= cameras; camera++) {
        SCOPED_TRACE(camera);
        uint32_t handle = VX_WITHOUT_SENSOR | camera, delay = 0, duration = 0;
        ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
        vx_GetGlobalFlashDelays(handle, &delay, &duration);
        EXPECT_EQ(vx_ExitCamera(handle), 0);
    }
}

} // namespace
