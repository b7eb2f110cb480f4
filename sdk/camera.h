// One camera behind the stand-in: what its features do to each other, and when its frames are due.
#pragma once
#include "nodes.h"
#include "sensor.h"

namespace standin {

class Camera : public Features {
    const simulation::Model model; // with filters that leave grey grey

public:
    Camera(const simulation::CameraSettings &settings, const formats::SensorType &type, size_t number);

    Sensor sensor;
    const simulation::CameraSettings &settings = sensor.settings;
    bool IsOnNetwork() const;
    bool IsReachable(); // its address fits the interface

    // The camera goes, and is back a second later. What was opened or found before stays dead: it belongs
    // to an earlier life.
    void Unplug();
    bool IsPlugged() const { return Now() >= backAt; }
    uint32_t life = 0;
    bool controlled = false; // somebody has it open for writing
    void Release();

    struct Frame {
        uint64_t number; // from 0 at each start
        double time;
        bool lost;
        std::shared_ptr<const Shot> shot;
    };
    double NextFrameAt(); // infinite when none will come as things stand
    // Whether a frame waits until there is a buffer for it; else it is lost.
    bool WaitsForBuffers() { return settings.freePace || GetPlan().single; }
    std::optional<Frame> TakeFrame(); // the one that is due; nothing: the camera went instead
    bool DropsFrame();                // whether that one gets lost on its way

    Range RangeOf(const Feature &feature) override;
    void Load(const std::string &lines) override;

private:
    bool IsLocked() override { return acquiring || NumberOf("TLParamsLocked"); }
    void Refresh(const std::string &name) override;
    void Follow(const std::string &name) override;

    struct Axis;
    static const Axis axes[2];
    int Reduction(const Axis &axis);
    void Fit(const Axis &axis, int before);
    bool LevelOf(const std::string &line);
    void OperateFile();
    void OperateI2c();

    // What the features say about frames; worked out again after each change.
    struct Plan {
        std::shared_ptr<const Shot> shot;
        double frameTime, exposure, delay; // s
        bool single, triggered;
        double period, phase; // s of the edges that trigger; period 0: there are none
        uint32_t framesOfTrigger;
    };
    const Plan &GetPlan();
    Shot MakeShot();
    double NextEdge(); // the number of the next edge that triggers
    std::optional<Plan> plan;

    double backAt = 0;
    bool acquiring = false;
    double readyAt = 0;                  // for the next frame
    double firstAt = 0;                  // the first one comes no earlier
    std::optional<double> lastEdge;      // the number of the last one that triggered
    uint32_t framesLeft = 0;             // that this trigger still starts
    uint64_t frames = 0, sent = 0;       // since the start; since it was plugged in
    std::array<int, 2> reductions{1, 1}; // of the axes, when the area was last fitted to them

    std::map<std::string, std::string> userSets, files;
    size_t placeInFile = 0;
    std::array<uint8_t, 256> i2cRegisters{};
};

} // namespace standin
