// The camera modules MCB1172 and FCB-MA130. They show live pictures in their smaller formats; while a trigger
// mode is set they wait, and take a still for each single frame. Nearly all commands of the two are the same.
#pragma once
#include "core/commands.h"
#include "device/sensor/programmed.h"
#include "device/sensor/stills/link.h"
#include "oslib/time.h"
#include <atomic>

namespace sensor {

std::unique_ptr<ProgrammedSensor> MakeMcb1172(uint16_t id, Board &board);  // null for another id
std::unique_ptr<ProgrammedSensor> MakeFcbMa130(uint16_t id, Board &board); // null for another id

namespace stills {

// The parameters of a command, from 0 on: for each the value by which applications know it.
using Codes = std::span<const int64_t>;
inline constexpr int64_t unused = -1;
int CodeIn(Codes codes, uint32_t value); // the parameter for a value; fails with invalidParameter

struct Traits {
    Model model;
    ModuleRow offers;
    double frameRate;    // by default
    double rateRounding; // added to a frame rate before it is cut to half frames a second
    uint32_t automatics; // VX_AUTO_SENSOR_SUPPORTS_...
    KEM_RETURN_CODE unknownSize, nullRecord;
    uint16_t shutterRegister, balanceRegister; // the balance of red; that of blue follows
    int unmirrored;                            // parameter of command::mirror
    uint8_t zoomReport;
    Codes meterings, lamps;
    size_t maxFaces;
    uint32_t faceAge; // ms after which faces are read again when an application asks for them
};

// A command, with registers that are written before it and that it takes over.
struct Request {
    uint8_t command = 0;
    int parameter = 0;
    uint8_t completion = 0;
    std::vector<std::pair<uint16_t, int>> registers = {};
    bool operator==(const Request &) const = default;
};

// What can only change when the module goes into a state again.
struct Mode {
    Size size;
    int rate; // half frames a second; 0: stills have none
    bool stills, stabilized;
    int own; // a number that each module makes of its own settings
    bool operator==(const Mode &) const = default;
};

struct StillsState {
    bool slowClock = true; // for formats with two pixel clocks
    bool operator==(const StillsState &) const = default;
};

class StillModule : public Programmed<StillsState>, protected Automatics, protected Module {
public:
    Rect Align(const Rect &area) const override;
    uint32_t Mirrors() const override { return VX_MIRROR_UP_DOWN | VX_MIRROR_LEFT_RIGHT; }

    Range FrameTimes() const override;
    double DefaultFrameRate() const override { return traits.frameRate; }
    Range Exposures() const override;
    double Exposure() override;
    Amplification AmplificationAt(int gain) const override;

    void Command(Group group, uint32_t number, std::span<std::byte> record) override;
    Automatics *GetAutomatics() override { return this; }
    Module *GetModule() override { return this; }

protected:
    StillModule(const Traits &traits, uint16_t id, Board &board);

    // How far times and factors may be off after they were worked out or stored.
    static constexpr double rounding = 1e-5;
    enum FocusMode { continuous = 0, once = 1, noSearch = 0x80 };

    // What differs between the modules.
    virtual Link &GetLink() = 0;
    virtual double HighestRate() const { return 30; }
    virtual int Slowness() const { return 1; } // the factor by which a slow clock stretches all times
    virtual double LongestExposure() const = 0;
    virtual size_t ZoomStepFor(double factor) const = 0;
    virtual int OwnMode() const = 0;
    virtual void Boot() = 0;
    virtual void Show(const Mode &mode) = 0;
    virtual std::vector<Request> OwnRequests() const = 0;
    virtual double ReadExposure() = 0; // ms
    virtual void MoveLens(int position) = 0;
    virtual std::vector<VxFace> ReadFaces(size_t max) = 0;

    // stillmodule.cpp
    void Derive() override;
    void Write(Frames frames) override;
    size_t FormatIndex(const Rect &area) const;                                // among Formats
    static size_t FirstNotBelow(std::span<const double> values, double value); // if all are below: the last
    static size_t Nearest(std::span<const double> values, double value);
    static std::span<const double> ZoomFactors();
    bool Runs(uint32_t functions) const { return (state.automatics.running & functions) == functions; }
    int StillParameter() const;
    int FaceSearchCode() const;
    void Switch(Function function, bool on) override;
    double Get(Value) override { Fail(error::notSupported); }
    void Set(Value, double) override { Fail(error::notSupported); }

    // commands.cpp
    template <class Self>
    bool Run(std::span<const CommandOf<Self &>> table, uint32_t number, std::span<std::byte> record)
    {
        if (!HasCommand(table, number)) return false;
        RunCommand(table, {.null = traits.nullRecord}, static_cast<Self &>(*this), number, record);
        return true;
    }
    void RefreshFaces();
    Link &AwakeLink();

    const Traits &traits;
    ModuleSettings &now = state.module;

    // What the module was told, or has reported; nothing: it has to be told or asked again.
    static constexpr int byItself = -1;
    std::optional<int> focus; // the position of the lens, or byItself
    std::atomic<int> lensPosition = 0;
    struct Faces {
        std::vector<VxFace> found;
        oslib::Clock::time_point time;
    };
    std::optional<Faces> faces;

private:
    struct Commands;

    void PowerUp() override;
    size_t ShutterFor(double ms) const;
    std::vector<Request> Requests() const;
    void Send(const Request &request);
    void UpdateFocus();
    const std::vector<VxFace> &FoundFaces();

    uint32_t Supported() const override { return traits.automatics; }
    int ReachedGain() override { return state.gains.master; } // the modules don't report it
    int Brightness() override { Fail(error::notSupported); }
    double MaxZoom() const override { return ZoomFactors().back(); }
    ModuleSettings::Balance ReachedBalance() override { return now.balance; }
    void LoadRegisters(std::span<const Register>) override { Fail(error::notSupported); }
    int LensPosition() const override { return lensPosition; }

    std::optional<Mode> shown;
    std::map<uint8_t, Request> sent; // by command
};

} // namespace stills
} // namespace sensor
