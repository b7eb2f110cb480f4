// The modules MCB1172 and FCB-MA130: commands, states and reports, which are nearly the same for both. One
// gets them as records that the firmware relays, the other as packets on the bus.
#include "devicedriver/simulation/chip.h"
#include "devicedriver/simulation/scene.h"
#include <algorithm>
#include <cmath>
#include <deque>
#include <map>
#include <optional>
#include <utility>

namespace simulation {
namespace {

constexpr uint8_t busAddress = 31;
constexpr int sharpPlace = 80;

// clang-format off
enum Command : uint8_t {
    ExposureMode = 0x02, Compensation = 0x06, Backlight = 0x07, Output = 0x0A, Lamp = 0x11, Balance = 0x13,
    TakeStill = 0x31, LeaveStill = 0x33, Monitor = 0x34, SendStill = 0x36, Movie = 0x37, MoveLens = 0x43,
    Focus = 0x44, SceneOrLimit = 0x51, Mirror = 0x52, BlackLevel = 0x54, Gain = 0x55, Sharpness = 0x56,
    Saturation = 0x58, Halt = 0x5C, Zoom = 0x61, Settle = 0x71, Fetch = 0x72, Faces = 0x81,
};
enum State { monitor = 16, movie = 18, still = 32, sending = 48, halted = 128 };
enum : uint8_t { stateReport = 0xEA };

constexpr double shutters[] = { // ms
    0.2, 0.25, 1 / 3., 0.4, 0.5, 2 / 3., 0.8, 1, 1.25, 5 / 3., 2, 2.5, 10 / 3., 4, 5, 20 / 3., 25 / 3., 10, 12.5,
    50 / 3., 20, 25, 100 / 3., 40, 50, 200 / 3., 250 / 3., 100, 125, 500 / 3., 200, 250, 1000 / 3., 400, 500,
    650, 800, 1000};
// clang-format on

double ShutterOf(int code) { return shutters[std::clamp<int>(code, 1, std::size(shutters)) - 1] / 1000; }

class StillModule : public Chip {
public:
    void SetLight(const std::array<double, 3> &next) override { light = next; }
    bool HasSentStill() override { return std::exchange(sentStill, false); }

    Readout Look() const override
    {
        Readout now;
        const Picture picture = Shown();
        now.awake = picture.width > 0 && picture.height > 0 && picture.rate > 0;
        if (!now.awake) return now;
        const double scale = Scale(picture);
        now.frameTime = 1 / picture.rate;
        now.exposure = Exposure();
        now.gain = RegulatesGain() ? regulatedGain : 1 + Parameter(Gain) / 8.0;
        now.blackLevel = Parameter(BlackLevel) / 64.0;
        now.leftRight = Mirrored() & 1;
        now.upDown = Mirrored() & 2;
        const auto window = [&](int whole, int size, bool mirrored) {
            Readout::Windows part;
            part.strips[0] = {int(whole - size * scale) / 2 & ~1, size};
            part.shift = mirrored; // the colours keep their order
            part.scale = scale;
            return part;
        };
        now.columns = window(type.width, picture.width, now.leftRight);
        now.rows = window(type.height, picture.height, now.upDown);
        now.blur = 0.25 * std::abs(lens - sharpPlace);
        now.metered = RegulatesExposure() || RegulatesGain();
        now.finish = {.red = BalanceOf(0),
                      .blue = BalanceOf(1),
                      .saturation = 1 + int8_t(Parameter(Saturation)) / 32.0,
                      .sharpening = int8_t(Parameter(Sharpness)) / 10.0};
        return now;
    }

    // The exposure goes first, the gain does the rest.
    void Regulate(double brightness) override
    {
        const double steps = int8_t(Parameter(Compensation)) / 3.0 + Parameter(Backlight);
        const double wanted = std::min(0.8 * std::exp2(steps / 2), 0.98);
        const auto change = StepTowards(wanted, brightness);
        if (!change) return;
        const double total = Exposure() * (RegulatesGain() ? regulatedGain : 1) * *change;
        if (RegulatesExposure()) regulatedExposure = std::max(total, ShutterOf(1));
        if (RegulatesGain()) regulatedGain = std::clamp(total / Exposure(), 1.0, 8.0);
    }

protected:
    struct Places { // of registers
        uint16_t shutter, balance;
        int unmirrored;
    };
    StillModule(const Model &model, Places places) : type(model.type), places(places) {}

    struct Picture {
        int width = 0, height = 0;
        double rate = 0;
    };
    static constexpr double stillRate = 15;
    virtual Picture Shown() const = 0;
    virtual double Slowness() const { return 1; }
    virtual double ExposureLimit() const { return 1; }

    void Reset() override
    {
        registers.assign(0x10000, 0);
        parameters = {{Mirror, places.unmirrored}, {Zoom, 64}};
        reports.clear();
        state = monitor;
        lens = 120;
        regulatedExposure = 0.02;
        regulatedGain = 1;
    }

    int Parameter(uint8_t code) const { return parameters.contains(code) ? parameters.at(code) : 0; }
    void Report(uint8_t code, int detail = 0) { reports.push_back({code, uint8_t(detail)}); }
    void Enter(int next) { Report(stateReport, state = next); }

    // The commands that are the same for both.
    void Obey(uint8_t code, uint8_t parameter)
    {
        parameters[code] = parameter;
        if (code == Monitor || code == Monitor + 1) Enter(monitor + code - Monitor);
        if (code == Movie || code == Movie + 1) Enter(movie + code - Movie);
        if (code == Focus && parameter == 0) lens = sharpPlace;
        for (const auto &[command, report] :
             {std::pair(Mirror, 0xE6), {MoveLens, 0xE7}, {Settle, 0xE5}, {Fetch, 0xEF}})
            if (code == command) Report(uint8_t(report));
    }

    double Exposure() const
    {
        if (!RegulatesExposure()) return ShutterOf(registers[places.shutter]) * Slowness();
        return std::min({regulatedExposure, ExposureLimit(), 1 / std::max(Shown().rate, 1.0)});
    }
    void PutExposure(uint16_t address)
    {
        PutWord(address, int(std::lround(Exposure() / Slowness() * 10'000)));
    }
    int Word(uint16_t address) const { return registers[address] | registers[address + 1] << 8; }
    void PutWord(uint16_t address, int value)
    {
        registers[address] = uint8_t(value), registers[address + 1] = uint8_t(value >> 8);
    }

    // It takes the brightest patch of the scene for one. In a picture of 320 x 240, from its middle.
    struct Face {
        int x, y, size;
    };
    std::optional<Face> FindFace() const
    {
        const Picture picture = Shown();
        if (!(Parameter(Faces) & 0x80) || !picture.width || !picture.height) return {};
        const auto [x, y, radius] = Scene::whitePatch;
        const double unit = type.height / Scale(picture), across = unit * 320 / picture.width,
                     down = unit * 240 / picture.height;
        const Face face{int(x * across) * (Mirrored() & 1 ? -1 : 1),
                        int((y - 0.5) * down) * (Mirrored() & 2 ? -1 : 1), int(2 * radius * down)};
        return std::abs(face.x) < 160 && std::abs(face.y) < 120 ? std::optional(face) : std::nullopt;
    }

    std::vector<uint8_t> registers;
    std::map<uint8_t, int> parameters; // the last of each command
    std::deque<std::pair<uint8_t, uint8_t>> reports;
    int state = 0, lens = 0;
    bool sentStill = false;

private:
    bool RegulatesExposure() const { return Parameter(ExposureMode) == 0 || Parameter(ExposureMode) == 4; }
    bool RegulatesGain() const { return Parameter(ExposureMode) == 0 || Parameter(ExposureMode) == 3; }
    int Mirrored() const { return Parameter(Mirror) ^ places.unmirrored; }

    double Scale(const Picture &picture) const
    {
        const double zoom = std::exp2((64 - std::clamp(Parameter(Zoom), 4, 64)) / 15.0);
        return std::min(double(type.width) / picture.width, double(type.height) / picture.height) / zoom;
    }

    // Of red or blue. Its presets are for ever warmer lamps.
    double BalanceOf(int color) const
    {
        const int lamp = Parameter(Lamp),
                  offset = Parameter(Balance) ? int8_t(registers[places.balance + color]) : 0;
        const double preset = std::pow(1.05, color ? lamp - 1 : 1 - lamp);
        return (lamp ? preset : light[1] / std::max(light[2 * color], 0.01)) * std::exp2(-offset / 256.0);
    }

    const formats::SensorType &type;
    const Places places;
    std::array<double, 3> light{1, 1, 1};
    double regulatedExposure = 0, regulatedGain = 1;
};

class Mcb1172 final : public StillModule {
public:
    explicit Mcb1172(const Model &model) : StillModule(model, {0x60, 0x65, 31}) { Reset(); }

    void Reset() override
    {
        StillModule::Reset();
        Report(0xE1);
        Report(0xEC);
    }
    void SetClock(uint16_t mhz) override { clock = mhz; }

    bool Read(uint8_t bus, uint16_t address, std::span<uint8_t> data) override
    {
        registers[0x33] = uint8_t(state);
        if (const auto face = FindFace(); (registers[0xE6] = face.has_value()))
            for (uint16_t at = 0xE7;
                 const int byte : {int(face->x < 0), std::abs(face->x), face->y, face->size})
                registers[at++] = uint8_t(byte);
        for (address--; uint8_t & byte : data) byte = registers[address++]; // the first is a spare one
        return bus == busAddress;
    }

    bool Relay(const devicedriver::RelayEntry &entry) override
    {
        using Entry = devicedriver::RelayEntry;
        switch (entry.kind) {
        case Entry::write:
            registers[entry.first] = entry.second;
            return true;
        case Entry::command:
            return Run(entry.second, entry.first);
        case Entry::state:
        case Entry::roundState:
            std::erase_if(reports, [](const auto &report) { return report.first == stateReport; });
            return entry.first == 0 || entry.second == state;
        default:
            return std::erase_if(reports, [&](const auto &report) { return report.first == entry.first; }) !=
                   0;
        }
    }

private:
    bool Run(uint8_t code, uint8_t parameter)
    {
        if (state == halted && code != Halt) return false;
        if (code == TakeStill && state >= still) return false;
        Obey(code, parameter);
        if (code == Halt) Enter(parameter ? halted : monitor), Report(parameter ? 0xED : 0xEC);
        if (code == TakeStill) Enter(still), Report(0xE9), sentStill = true;
        if (code == LeaveStill) Enter(monitor);
        if (code == SceneOrLimit) Report(0xEB);
        if (code == MoveLens) lens = 129 - parameter;
        if (code == Fetch) PutExposure(0xB2), registers[0xB5] = lens < 40 ? 1 : lens < 100 ? 2 : 3;
        return true;
    }

    double Slowness() const override { return 24.0 / std::max(clock, 1); }

    Picture Shown() const override
    {
        static const std::map<int, std::pair<int, int>> sizes = {
            {1, {3264, 2448}}, {2, {3264, 2176}}, {3, {3264, 1836}},  {5, {2592, 1944}}, {6, {2048, 1536}},
            {8, {1920, 1080}}, {9, {1632, 1224}}, {33, {1600, 1200}}, {10, {1280, 960}}, {11, {1280, 720}},
            {12, {960, 480}},  {14, {800, 480}},  {15, {640, 480}},   {16, {640, 360}},  {18, {400, 240}},
            {19, {352, 288}},  {20, {288, 352}},  {21, {320, 240}}};
        const auto size = sizes.find(registers[state >= still ? 0x26 : state >= movie ? 0x23 : 0x20]);
        if (state == halted || size == sizes.end()) return {};
        const double rate = registers[state >= movie ? 0x24 : 0x22] / 2.0 / Slowness();
        return {size->second.first, size->second.second, state >= still ? stillRate : rate};
    }

    int clock = 12;
};

class FcbMa130 final : public StillModule {
public:
    explicit FcbMa130(const Model &model) : StillModule(model, {0x030E, 0x020A, 0}) { Reset(); }

    void Reset() override
    {
        StillModule::Reset();
        for (const int code : {0xE1, 0xEA, 0xEC, 0xE8})
            Report(uint8_t(code), code == stateReport ? state : 0);
    }

    bool Write(uint8_t bus, uint16_t, std::span<const uint8_t> packet) override
    {
        enum { read = 1, write = 2, motor = 3, readSetting = 5, writeSetting = 6, unlock = 0x55 };
        if (bus != busAddress || packet.size() < 3 || packet[0] != packet.size()) return false;
        const bool wasUnlocked = std::exchange(unlocked, packet[1] == unlock);
        if (unlocked) return true;
        if (packet.size() < 5 || (packet[1] > write && !wasUnlocked)) return false;
        auto address = uint16_t(packet[2] << 8 | packet[3]);
        answer = {0};
        if (packet[1] == motor) answer.push_back(uint8_t(121 - lens));
        if (packet[1] == readSetting) answer.push_back(settings[address]);
        if (packet[1] == writeSetting) settings[address] = packet[4];
        if (packet[1] == read) {
            Refresh(address);
            for (int i = 0; i < packet[4]; i++) answer.push_back(registers[address++]);
        }
        if (packet[1] != write) return true;
        if (address == 0x0001 && packet.size() == 6) return Run(packet[5], packet[4]), true;
        if (address == 0x0006 && packet[4] == 3 && !reports.empty()) reports.pop_front();
        for (const uint8_t byte : packet.subspan(4)) registers[address++] = byte;
        return true;
    }

    bool Read(uint8_t bus, uint16_t, std::span<uint8_t> data) override
    {
        answer.resize(data.size(), 0xFF);
        std::ranges::copy(answer, data.begin());
        return bus == busAddress;
    }

private:
    static constexpr uint16_t status = 0x0003;

    // A search gets on whenever somebody looks.
    void Refresh(uint16_t address)
    {
        if (address == status && reports.empty() && Parameter(Focus) == 1) {
            lens += std::clamp(sharpPlace - lens, -8, 8);
            Report(0xF6, lens == sharpPlace ? 2 : 1);
            if (lens == sharpPlace) parameters.erase(Focus);
        }
        PutWord(status + 1, reports.empty() ? 0 : reports[0].first << 8 | reports[0].second);
        registers[0x040A] = uint8_t(state);
        if (const auto face = FindFace(); (registers[0x0F10] = face.has_value()))
            PutWord(0x0F20, 160 + face->x), PutWord(0x0F22, 120 + face->y), PutWord(0x0F24, face->size);
    }

    void Run(uint8_t code, uint8_t parameter)
    {
        const int steadied = state % 2;
        Obey(code, parameter);
        if (code == TakeStill && state - steadied == monitor) Enter(still + steadied), Report(0xE9);
        if (code == SendStill && state - steadied == still) Enter(sending + steadied), sentStill = true;
        if (code == LeaveStill) Enter(monitor + steadied);
        if (code == Zoom) Report(0xE2);
        if (code == Output) Report(0xF0);
        if (code == MoveLens)
            lens = std::clamp(lens + (parameter & 0x80 ? -1 : 1) * (parameter & 63), 1, 120);
        if (code == Fetch) PutExposure(0x040D);
    }

    double ExposureLimit() const override { return registers[0x090A] ? ShutterOf(registers[0x090A]) : 1; }

    Picture Shown() const override
    {
        if (state >= still) return {Word(0x0A0A), Word(0x0A0C), stillRate};
        if (state >= movie) return {Word(0x0C0E), Word(0x0C10), registers[0x0C14] / 2.0};
        return {};
    }

    // They last without power: how it boots, and a time.
    std::map<uint16_t, uint8_t> settings = {{0xC320, 0x40}, {0xB302, 0x36}, {0xB402, 0x21},
                                            {0xB602, 0x14}, {0xB702, 0x05}, {0xB802, 0x09}};
    std::vector<uint8_t> answer;
    bool unlocked = false;
};

template <class Module> constexpr Model RowOf(std::string_view name, uint8_t board, bool firstByteMissing)
{
    return {.type = formats::SensorNamed(name),
            .red = 1,
            .blue = 1,
            .make = [](const Model &model, bool) -> std::unique_ptr<Chip> {
                return std::make_unique<Module>(model);
            },
            .abilities = 0,
            .boards = {board, 0x81},
            .firstByteMissing = firstByteMissing,
            .stills = true};
}

constexpr Model models[] = {RowOf<Mcb1172>("MCB1172", 0x40, true), RowOf<FcbMa130>("FCB_MA130", 0x60, false)};

} // namespace

std::span<const Model> StillModuleModels() { return models; }

} // namespace simulation
