// The camera's sequencer takes another set of settings for each frame. The camera gets a set as register
// writes. These depend on the pixel clock and the picture's size, so they are made again when the settings
// change. All that was sent to the camera is kept here, to be sent again when it comes back.
#pragma once
#include "devicedriver/abilityrecords.h"
#include "devicedriver/cdriver.h"
#include "devicedriver/registerrecords.h"
#include "vexo.h"
#include <any>
#include <array>
#include <functional>
#include <map>
#include <memory>
#include <variant>
#include <vector>

namespace sequencer {

inline constexpr uint32_t setCount = devicedriver::SequencerCommand::sets,
                          pathCount = devicedriver::SequencerCommand::paths;

using Quantity = uint32_t; // one of VX_SEQUENCER_EXPOSURE, ...
using Value = std::variant<int32_t, double, VxSequencerGains, VxSequencerFlash>;
using Values = std::map<Quantity, Value>;

struct Path {
    uint32_t next = 0, source = 0, activation = 0;
    bool operator==(const Path &) const = default;
};
using Paths = std::array<Path, pathCount>;

// What the camera has to write for a set.
struct Content {
    devicedriver::RegisterBus bus{};
    std::vector<devicedriver::RegisterAccess> accesses;
    std::vector<std::byte> quantities; // requests that write board records, one after the other
    std::vector<std::byte> flash;      // an IoRecord
    double frameTime = 0;              // ms that a frame takes with this set
    std::any basis;                    // the settings on which the writes depend; only the Camera reads it
};

// All that the sequencer sees of its camera.
class Camera {
public:
    virtual ~Camera() = default;
    virtual uint32_t BoardAbilities() const = 0;
    virtual uint32_t SequencedQuantities() const = 0; // fails with notSupported if the sensor has none
    virtual bool IsReady() const = 0;                 // each frame is triggered, and shows one whole area
    virtual bool IsLive() const = 0;

    virtual Value Get(Quantity quantity) = 0;
    virtual void Set(Quantity quantity, const Value &value) = 0;
    virtual Content Record(uint32_t quantities) = 0; // the writes that bring the present settings about
    // Whether the same values would give the same writes if they were recorded now.
    virtual bool IsCurrent(const Content &content) const = 0;
    // Afterwards the settings are as before.
    virtual void WithTemporarySettings(const std::function<void()> &action) = 0;
    virtual void Change(const std::function<void()> &change) = 0; // if it fails, all settings are as before
    // Called when other sets run, or none. The time is that of the slowest set; 0: none runs.
    virtual void OnRun(double milliseconds) = 0;
};

class Sequencer {
public:
    enum class Mode { Off, Configuring, Running };

    Sequencer(CDriver &driver, std::unique_ptr<Camera> camera) : driver(driver), camera(std::move(camera)) {}

    // Only these may be called for any camera, the others only if IsSupported().
    bool IsSupported() const { return camera->BoardAbilities() & devicedriver::SequencerCommand::ability; }
    bool IsInUse() const { return state.mode != Mode::Off; }
    void SwitchOff();       // the sets stay
    void Restore();         // sends everything to a camera that came back
    void OnSensorChanged(); // the sensor's settings have changed
    // Makes a change of several settings, and hears of it once.
    void BatchChanges(const std::function<void()> &change);
    uint32_t RunningQuantities() const; // which frames take from the sets; 0: it doesn't run

    void Reset();
    void Switch(Mode mode, bool on); // Configuring and Running exclude each other
    bool Is(Mode mode) const { return state.mode == mode; }

    void SelectSet(uint32_t index);
    uint32_t SelectedSet() const { return state.selected; }
    void StoreSet(); // the enabled quantities, as the camera has them now
    void SetStartSet(uint32_t index);
    uint32_t StartSet() const { return state.start; }
    void SetPath(uint32_t index, const Path &path);
    Path GetPath(uint32_t index) const;

    uint32_t SupportedQuantities() const { return camera->SequencedQuantities(); }
    void SelectQuantity(uint64_t quantity);
    Quantity SelectedQuantity() const { return state.quantity; }
    void EnableQuantity(bool on);
    bool IsQuantityEnabled() const { return state.enabled & state.quantity; }
    Value GetValue() const; // of the selected quantity in the selected set

    void Load(const char *file); // whole or not at all
    void Save(const char *file, const std::string &model) const;

    // What the firmware reports and takes; the library only passes it on.
    uint32_t Capabilities() const;
    uint32_t FirmwareStatus() const;
    void SendSetCommand() const;

private:
    struct Set {
        bool stored = false;
        Values values;
        Content content;
        Paths paths;
    };
    struct State {
        Mode mode = Mode::Off;
        std::array<Set, setCount> sets;
        uint32_t start = 0, selected = 0;
        uint32_t enabled = 0;  // quantities
        Quantity quantity = 0; // the selected one
    };

    void Record(Set &set, uint32_t quantities);
    uint32_t Take(const Values &values); // sets them in the camera; returns their quantities
    void Renew();
    void CheckConfiguring() const { Require(Is(Mode::Configuring), error::notSupported); }
    void UpdateFrameTime();

    void SendCommand(uint32_t command, uint32_t value = 0) const;
    uint32_t Ask(uint32_t command) const;
    void SendMode(Mode mode, bool on) const;
    void SendQuantity(Quantity quantity, bool on) const;
    void SendPath(uint32_t index, const Path &path) const;
    void SendContent(const Content &content) const;
    void SendAll(const State &all) const;

    CDriver &driver;
    const std::unique_ptr<Camera> camera;
    State state;
    int changes = 0; // calls of BatchChanges that still run: they nest
};

} // namespace sequencer
