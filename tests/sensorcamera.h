// The camera around a sensor in tests: it keeps what the sensor layer tells it.
#pragma once
#include "device/sensor/base.h"
#include "devicedriver/simulation/chip.h"

struct Camera : sensor::Owner {
    using Owner::Owner;
    uint32_t ColorMode() const override { return colorMode; }
    uint32_t Converter() const override { return 1; }
    uint32_t TriggerMode() const override { return 0; }
    bool TakesPlainTriggers() const override { return true; }
    bool IsCapturing() const override { return false; }
    void SetSensorFlags(uint32_t, bool) override {}
    void ResendConfiguration() override {}
    void SetPicture(const sensor::PictureGeometry &next) override { picture = next; }
    void SetMirror(uint32_t effects) override { mirror = effects; }
    void SetTiming(double ms, double fps) override { exposure = ms, frameRate = fps; }
    void SetGlobalShutterFlag(bool) override {}
    void SuspendCapture() override { suspended++; }
    void ResumeCapture() noexcept override { suspended--; }
    void SetSoftwareColorGains(double red, double, double) override { redGain = red; }
    void BlockCapture() override { blocked++; }
    void UnblockCapture() noexcept override { blocked--; }
    void Post(uint32_t, std::function<void()> task) override { posted = std::move(task); }

    uint32_t colorMode = 0, mirror = 0;
    sensor::PictureGeometry picture;
    double exposure = 0, frameRate = 0, redGain = 0;
    int suspended = 0, blocked = 0;
    std::function<void()> posted; // the last task
};

// The ids and boards by which a row of the table of sensors is tested: a colour sensor on its usual board,
// and a mono sensor on the other.
inline std::vector<std::pair<uint16_t, uint8_t>> KindsOfSensor(size_t row)
{
    const formats::SensorType &type = formats::sensorTypes[row];
    const uint16_t color = std::max(type.bayer[0], type.processed[0]),
                   mono = std::max(type.mono[0], type.infrared[0]);
    const auto on = [](uint16_t id, size_t board) {
        return std::pair(id, simulation::FindModel(id)->boards[board]);
    };
    return {on(color ? color : mono, 0), on(mono ? mono : color, 1)};
}
