// The table of sensors against the families of the library and of the simulation.
#include "formats/sensors.h"
#include "simulatedcameras.h"
#include "vexo.h"

namespace {

using SensorTypes = SimulatedCameras;

TEST_F(SensorTypes, EachIdHasOneRowOpensAsItSaysAndTakesBackItsParameters)
{
    std::vector<std::pair<uint16_t, const formats::SensorType *>> sensors;
    std::string settings;
    for (uint16_t id = 0; id < 1000; id++)
        for (const formats::SensorType &type : formats::sensorTypes) {
            if (!type.Has(id)) continue;
            ASSERT_TRUE(sensors.empty() || sensors.back().first != id) << id;
            sensors.emplace_back(id, &type);
            settings += "[Camera" + std::to_string(id) + "]\nSensor=" + std::to_string(id) + "\n";
        }
    Connect(settings);

    for (uint32_t cameraId = 1; const auto &[id, type] : sensors) {
        SCOPED_TRACE(id);
        uint32_t handle = cameraId++;
        ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
        VxSensorInfo info;
        const bool named = id != 514 && id != 591;
        EXPECT_EQ(vx_GetSensorInfo(handle, &info) == 0, named);
        EXPECT_EQ(info.sensor_id, id);
        EXPECT_EQ(int(info.max_width), type->width);
        EXPECT_EQ(
            std::string_view(info.name).ends_with(type->VariantOf(id) + std::string(type->EndingOf(id))),
            named)
            << info.name;
        if (type->name == "MT9D131") { EXPECT_EQ(std::string_view(info.name).ends_with(" S"), id >= 70); }

        // The defaults that are told are those that it starts with.
        uint32_t standard = 0, offset = 0;
        EXPECT_EQ(vx_Blacklevel(handle, 5, &standard, sizeof standard), 0);
        EXPECT_EQ(vx_Blacklevel(handle, 7, &offset, sizeof offset), 0);
        EXPECT_EQ(standard, offset);
        EXPECT_EQ(vx_SetBlCompensation(handle, 0x8003, 0, 0), int(offset));
        if (type->name.starts_with("IMX")) { EXPECT_EQ(offset, type->name == "IMX290" ? 2u : 4u); }

        const std::string file = folder + "/set.ini";
        for (const char *set : {file.c_str(), "/cam/set1"}) {
            ASSERT_EQ(vx_SaveParameters(handle, set), 0);
            EXPECT_EQ(vx_LoadParameters(handle, set), 0);
        }
        EXPECT_EQ(vx_ExitCamera(handle), 0);
    }
}

} // namespace
