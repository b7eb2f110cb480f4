// The sensor layer alone, on a simulated camera.
#pragma once
#include "devicedriver/simulation/camera.h"
#include "driverbetween.h"
#include "oslib/time.h"
#include "sensorcamera.h"

// Around is the camera that the sensor layer sees, Between a driver that watches or changes its requests.
// Tests derive a bench of their own, and mostly open the sensor at once: CSensorBase &base = Open();
template <class Around = Camera, class Between = DriverBetween> struct SensorBench {
    SensorBench(uint16_t id, const sensor::BoardFacts &facts, const std::string &calibration = "")
        : simulated(std::make_shared<simulation::Camera>(simulation::CameraSettings{
              .sensorId = id, .boardType = facts.type, .calibration = calibration})),
          camera(driver, facts)
    {
        oslib::ScalePauses(0);
    }
    CSensorBase &Open()
    {
        opened.emplace(camera, simulated->settings.sensorId).SensorInitialize();
        return *opened;
    }

    const std::shared_ptr<simulation::Camera> simulated;
    Between &between = *new Between(simulated->CreateDriver());
    CDriver driver{std::unique_ptr<devicedriver::IDriver>(&between)};
    Around camera;
    std::optional<CSensorBase> opened;
};
