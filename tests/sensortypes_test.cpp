// The table of sensors against the families of the library and of the simulation.
#include "formats/sensors.h"
#include "simulatedcameras.h"
#include "vexo.h"

namespace {

using SensorTypes = SimulatedCameras;

// Opens a simulated camera for each id and each row of formats::sensorTypes and checks through the
// vx_ calls that it behaves as its row says. Both tests write the settings for all cameras first,
// connect once, and then open, check and close the cameras one after another. Camera ids count up
// from 1 in step with the list of sensors, so the order of the settings must stay the order of the
// loop.
TEST_F(SensorTypes, EachIdHasOneRowOpensAsItSaysAndTakesBackItsParameters)
{
    std::vector<std::pair<uint16_t, const formats::SensorType *>> sensors;
    std::string settings;
    for (uint16_t id = 0; id < 1000; id++)
        for (const formats::SensorType &type : formats::sensorTypes) {
            if (!type.Has(id)) continue;
            // Ids are visited in ascending order, so a second row with the same id would find it
            // at the back of the list.
            ASSERT_TRUE(sensors.empty() || sensors.back().first != id) << id;
            sensors.emplace_back(id, &type);
            settings += "[Camera" + std::to_string(id) + "]\nSensor=" + std::to_string(id) + "\n";
        }
    Connect(settings);

    for (uint32_t cameraId = 1; const auto &[id, type] : sensors) {
        SCOPED_TRACE(id);
        // Goes in as the camera's id and serves as its handle after vx_InitCamera.
        uint32_t handle = cameraId++;
        ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
        VxSensorInfo info;
        // For 514 and 591 the call must fail and the name must not end as the row says, yet id and
        // size are still filled in.
        const bool named = id != 514 && id != 591;
        EXPECT_EQ(vx_GetSensorInfo(handle, &info) == 0, named);
        EXPECT_EQ(info.sensor_id, id);
        EXPECT_EQ(int(info.max_width), type->width);
        EXPECT_EQ(
            std::string_view(info.name).ends_with(type->VariantOf(id) + std::string(type->EndingOf(id))),
            named)
            << info.name;
        if (type->name == "MT9D131") { EXPECT_EQ(std::string_view(info.name).ends_with(" S"), id >= 70); }

        // The camera starts with the defaults that it reports.
        uint32_t standard = 0, offset = 0;
        EXPECT_EQ(vx_Blacklevel(handle, VX_BLACK_LEVEL_GET_OFFSET_DEFAULT, &standard, sizeof standard), 0);
        EXPECT_EQ(vx_Blacklevel(handle, VX_BLACK_LEVEL_GET_OFFSET, &offset, sizeof offset), 0);
        EXPECT_EQ(standard, offset);
        EXPECT_EQ(vx_SetBlCompensation(handle, VX_BLACK_LEVEL_QUERY_OFFSET_DEFAULT, 0, 0), int(offset));
        if (type->name.starts_with("IMX")) { EXPECT_EQ(offset, type->name == "IMX290" ? 2u : 4u); }

        const std::string file = folder + "/set.ini";
        // The parameters must come back both from a file and from the path /cam/set1.
        for (const char *set : {file.c_str(), "/cam/set1"}) {
            ASSERT_EQ(vx_SaveParameters(handle, set), 0);
            EXPECT_EQ(vx_LoadParameters(handle, set), 0);
        }
        EXPECT_EQ(vx_ExitCamera(handle), 0);
    }
}

TEST_F(SensorTypes, ReportTheGreatestSizeThatIsTakenWhereTheAreaLies)
{
    std::string settings;
    for (const formats::SensorType &type : formats::sensorTypes)
        settings += "[Camera" + std::string(type.name) + "]\nSensor=" +
                    std::to_string(std::max({type.mono[0], type.bayer[0], type.processed[0]})) + "\n";
    Connect(settings);
    int byPlace = 0;
    for (uint32_t cameraId = 1; const formats::SensorType &type : formats::sensorTypes) {
        SCOPED_TRACE(type.name);
        uint32_t handle = cameraId++;
        ASSERT_EQ(vx_InitCamera(&handle, nullptr), 0);
        // std::pair takes its arguments by reference, so value is copied only after vx_AOI has
        // written to it.
        const auto area = [&](uint32_t command, VxSize value = {}) {
            return std::pair(vx_AOI(handle, command, &value, sizeof value), value);
        };
        const VxSize min = area(VX_AOI_GET_SIZE_MIN).second, step = area(VX_AOI_GET_SIZE_STEP).second;
        // A small area leaves room to move, but it may not fall below the sensor's minimum.
        area(VX_AOI_SET_SIZE, {std::max(min.width, 320), std::max(min.height, 240)});
        vx_SetImagePos(handle, 112, 54);
        VxPoint position{};
        vx_AOI(handle, VX_AOI_GET_POSITION, &position, sizeof position);
        // Sensors that don't take this place exactly are passed over.
        if (position.x == 112) {
            const VxSize max = area(VX_AOI_GET_SIZE_MAX).second;
            // Here the maximum counts from the area's place: it must be accepted, and one step
            // more in either direction refused.
            if (max.width < type.width && max.height < type.height) {
                byPlace++;
                EXPECT_EQ(area(VX_AOI_SET_SIZE, max).first, 0);
                EXPECT_NE(area(VX_AOI_SET_SIZE, {max.width + step.width, max.height}).first, 0);
                EXPECT_NE(area(VX_AOI_SET_SIZE, {max.width, max.height + step.height}).first, 0);
            } else {
                EXPECT_TRUE(type.name.starts_with("IMX") || type.name.starts_with("PYTHON") ||
                            type.name.starts_with("CMV"));
                EXPECT_EQ(std::pair(max.width, max.height), std::pair(int(type.width), int(type.height)));
            }
        }
        EXPECT_EQ(vx_ExitCamera(handle), 0);
    }
    // Without this the test could pass with the first branch hardly ever reached.
    EXPECT_GT(byPlace, 15);
}

} // namespace
