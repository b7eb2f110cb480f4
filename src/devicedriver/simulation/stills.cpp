// The modules MCB1172 and FCB-MA130. Both have nearly the same commands, states and reports. The MCB1172 gets
// them as records that the firmware relays, the FCB-MA130 as packets on the bus.
#include "chips/stills.h"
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

using namespace chips::stills;

constexpr int sharpPosition = 80;

// Codes count from 1; code 0, as the registers hold after a reset, gives the first entry. The
// result is in seconds.
double ShutterOf(int code) { return shutters[std::clamp<int>(code, 1, std::size(shutters)) - 1] / 1000; }

// What both modules share: registers, the last parameter of each command, a queue of reports and a
// state. The derived classes take in commands by their own route, pass them to Obey for the common
// part and then add what differs. GetReadout works out the picture afresh from all this, with
// Shown telling size and rate, so that a command needs to change nothing but the stored values.
class StillModule : public Chip {
public:
    void SetLight(const std::array<double, 3> &next) override { light = next; }
    // Asking clears the flag, so that a still is told once.
    bool HasSentStill() override { return std::exchange(sentStill, false); }

    Readout GetReadout() const override
    {
        Readout now;
        const Picture picture = Shown();
        now.awake = picture.width > 0 && picture.height > 0 && picture.rate > 0;
        if (!now.awake) return now;
        // Scale divides by the picture's size, so the test for an empty picture must come first.
        const double scale = Scale(picture);
        now.frameTime = 1 / picture.rate;
        now.exposure = Exposure();
        now.gain = RegulatesGain() ? regulatedGain : 1 + Parameter(command::gain) / 8.0;
        now.blackLevel = Parameter(command::blackLevel) / 64.0;
        now.leftRight = Mirrored() & 1;
        now.upDown = Mirrored() & 2;
        const auto window = [&](int whole, int size, bool mirrored) {
            Readout::Windows part;
            // On a sensor of 3264 x 2448 a picture of 1920 x 1080 has a scale of 1.7; its rows
            // cover 1836 and begin at 306. The start is made even because the colour filters
            // repeat after two pixels.
            part.strips[0] = {int(whole - size * scale) / 2 & ~1, size};
            part.shift = mirrored; // the colours keep their order
            part.scale = scale;
            return part;
        };
        now.columns = window(type.width, picture.width, now.leftRight);
        now.rows = window(type.height, picture.height, now.upDown);
        // Sharp at 80. A reset leaves the lens at 120, 40 steps off, which makes a blur of 10.
        now.blur = 0.25 * std::abs(lens - sharpPosition);
        now.metered = RegulatesExposure() || RegulatesGain();
        // These parameters are signed bytes: a saturation of 32 doubles it, and 224, which is -32,
        // brings it to 0.
        now.finish = {.red = BalanceOf(0),
                      .blue = BalanceOf(1),
                      .saturation = 1 + int8_t(Parameter(command::saturation)) / 32.0,
                      .sharpening = int8_t(Parameter(command::sharpness)) / 10.0};
        return now;
    }

    // The exposure goes first, the gain does the rest.
    void Regulate(double brightness) override
    {
        const double steps = int8_t(Parameter(command::compensation)) / 3.0 + Parameter(command::backlight);
        // Two steps down halve the target: a compensation of -6 gives 0.4 instead of 0.8. Upwards
        // it soon meets the cap.
        const double wanted = std::min(0.8 * std::exp2(steps / 2), 0.98);
        const auto change = StepTowards(wanted, brightness);
        if (!change) return;
        // A gain that isn't regulated counts as 1, because it can't take part in the change.
        const double total = Exposure() * (RegulatesGain() ? regulatedGain : 1) * *change;
        if (RegulatesExposure()) regulatedExposure = std::max(total, ShutterOf(1));
        // Exposure() already gives the new time here, cut to its limits, so this must follow the
        // line above. At 30 frames a second a total of 0.1 s leaves 1/30 s for the exposure and a
        // gain of 3.
        if (RegulatesGain()) regulatedGain = std::clamp(total / Exposure(), 1.0, 8.0);
    }

protected:
    // The last member holds the bits of the mirror parameter that stand for an unmirrored picture.
    struct Places { // of registers
        uint16_t shutter, balance;
        int unmirrored;
    };
    // Reset isn't called here, since a base constructor would run the base's version and miss the
    // first reports. The registers are empty until the derived constructor calls it.
    StillModule(const Model &model, Places places) : type(model.type), places(places) {}

    struct Picture {
        int width = 0, height = 0;
        double rate = 0;
    };
    static constexpr double stillRate = 15;
    virtual Picture Shown() const = 0;
    // The factor by which a slow clock lengthens the exposure. The limit below is in seconds.
    virtual double Slowness() const { return 1; }
    virtual double ExposureLimit() const { return 1; }

    void Reset() override
    {
        // One byte for each 16-bit address, so that an address that is counted up and wraps still
        // finds a register.
        registers.assign(0x10000, 0);
        // These two can't start at 0 like the others: the picture would be mirrored in one module,
        // and zoomed in by 16 in both.
        parameters = {{command::mirror, places.unmirrored}, {command::zoom, 64}};
        reports.clear();
        state = phase::monitor;
        lens = 120;
        regulatedExposure = 0.02;
        regulatedGain = 1;
    }

    int Parameter(uint8_t code) const { return parameters.contains(code) ? parameters.at(code) : 0; }
    void Report(uint8_t code, int detail = 0) { reports.push_back({code, uint8_t(detail)}); }
    // Reported even when the state stays the same.
    void Enter(int next) { Report(report::state, state = next); }

    // The commands that are the same for both.
    void Obey(uint8_t code, uint8_t parameter)
    {
        parameters[code] = parameter;
        // Commands and states come in pairs: the second command of a pair leads to the state one
        // above the first's.
        if (code == command::monitor || code == command::monitor + 1)
            Enter(phase::monitor + code - command::monitor);
        if (code == command::movie || code == command::movie + 1) Enter(phase::movie + code - command::movie);
        // Parameter 0 focuses at once. Parameter 1 is merely remembered here, and
        // FcbMa130::Refresh works it off in steps.
        if (code == command::focus && parameter == 0) lens = sharpPosition;
        for (const auto &[given, answer] : {std::pair(command::mirror, report::mirrored),
                                            {command::moveLens, report::lensMoved},
                                            {command::settle, report::settled},
                                            {command::fetch, report::fetched}})
            if (code == given) Report(answer);
    }

    double Exposure() const
    {
        // A chosen shutter time grows with a slow clock, while the regulated one is a real time
        // and is cut to that of a frame. Without a picture the rate is 0, and the 1 avoids a
        // division by it.
        if (!RegulatesExposure()) return ShutterOf(registers[places.shutter]) * Slowness();
        return std::min({regulatedExposure, ExposureLimit(), 1 / std::max(Shown().rate, 1.0)});
    }
    void PutExposure(uint16_t address)
    {
        // In tenths of a millisecond, with the effect of the clock taken out again: 0.02 s at a
        // slowness of 2 is written as 100.
        PutWord(address, int(std::lround(Exposure() / Slowness() * 10'000)));
    }
    int Word(uint16_t address) const { return registers[address] | registers[address + 1] << 8; }
    void PutWord(uint16_t address, int value)
    {
        // The low byte comes first, as Word expects it.
        registers[address] = uint8_t(value), registers[address + 1] = uint8_t(value >> 8);
    }

    // The module takes the brightest patch of the scene for a face. It reports the place as in a picture of
    // 320 x 240, counted from the middle.
    struct Face {
        int x, y, size;
    };
    std::optional<Face> FindFace() const
    {
        const Picture picture = Shown();
        if (!(Parameter(command::faces) & 0x80) || !picture.width || !picture.height) return {};
        const auto [x, y, radius] = Scene::whitePatch;
        // The unit is the scene's height in pixels of the picture. If a picture of 640 x 480 shows
        // the whole of a 4:3 sensor, both factors are 240, and the patch lies at -121, -20 with a
        // size of 19.
        const double unit = type.height / Scale(picture), across = unit * 320 / picture.width,
                     down = unit * 240 / picture.height;
        const Face face{int(x * across) * (Mirrored() & 1 ? -1 : 1),
                        int((y - 0.5) * down) * (Mirrored() & 2 ? -1 : 1), int(2 * radius * down)};
        // Zooming in can push the patch out of the picture: at twice the size its x is -242, and
        // no face is found.
        return std::abs(face.x) < 160 && std::abs(face.y) < 120 ? std::optional(face) : std::nullopt;
    }

    std::vector<uint8_t> registers;
    std::map<uint8_t, int> parameters; // the last of each command
    std::deque<std::pair<uint8_t, uint8_t>> reports;
    int state = 0, lens = 0;
    bool sentStill = false;

private:
    bool RegulatesExposure() const
    {
        // Mode 0 regulates both exposure and gain, 4 the exposure alone, 3 the gain alone; with
        // other modes both are as the host sets them.
        return Parameter(command::exposureMode) == 0 || Parameter(command::exposureMode) == 4;
    }
    bool RegulatesGain() const
    {
        return Parameter(command::exposureMode) == 0 || Parameter(command::exposureMode) == 3;
    }
    // The exclusive or makes a set bit mean mirrored for both modules. With 31 as unmirrored, a
    // parameter of 30 gives bit 0, left and right exchanged.
    int Mirrored() const { return Parameter(command::mirror) ^ places.unmirrored; }

    double Scale(const Picture &picture) const
    {
        // Sensor pixels for one pixel of the picture. The zoom doubles with every 15 below 64: 49
        // gives 2, and 4 gives 16. The smaller ratio is taken so that the window fits the sensor
        // both ways.
        const double zoom = std::exp2((64 - std::clamp(Parameter(command::zoom), 4, 64)) / 15.0);
        return std::min(double(type.width) / picture.width, double(type.height) / picture.height) / zoom;
    }

    // The gain of red or of blue. The presets are for lamps, each warmer than the one before.
    double BalanceOf(int color) const
    {
        // Colour 0 is red and 1 is blue. Lamp 3 gives red 1.05 to the power of -2, about 0.91, and
        // blue about 1.10.
        const int lamp = Parameter(command::lamp),
                  offset = Parameter(command::balance) ? int8_t(registers[places.balance + color]) : 0;
        const double preset = std::pow(1.05, color ? lamp - 1 : 1 - lamp);
        // Lamp 0 balances by itself: the gain undoes the colour of the light against green. The
        // 0.01 avoids a division by 0 where a colour is missing. A positive offset lowers the
        // gain, 64 to 0.84 of it.
        return (lamp ? preset : light[1] / std::max(light[2 * color], 0.01)) * std::exp2(-offset / 256.0);
    }

    const formats::SensorType &type;
    const Places places;
    std::array<double, 3> light{1, 1, 1};
    double regulatedExposure = 0, regulatedGain = 1;
};

// Commands come through Relay, which also answers whether a state or a report has been reached;
// Read shows the registers. The clock matters here: below 24 MHz exposures grow longer and frames
// fewer.
class Mcb1172 final : public StillModule {
public:
    explicit Mcb1172(const Model &model) : StillModule(model, {mcb1172::shutter, mcb1172::redBalance, 31})
    {
        Reset();
    }

    void Reset() override
    {
        StillModule::Reset();
        Report(report::ready);
        Report(report::started);
    }
    void SetClock(uint16_t mhz) override { clock = mhz; }

    bool Read(uint8_t bus, uint16_t address, std::span<uint8_t> data) override
    {
        registers[mcb1172::state] = uint8_t(state);
        // Brought up to date at each reading. The sign of x has a byte of its own, while y is cut
        // to a signed byte: -121, -20 and 19 become 1, 121, 236, 19. Without a face the count is 0
        // and the old place stays.
        if (const auto face = FindFace(); (registers[mcb1172::faceCount] = face.has_value()))
            for (uint16_t at = mcb1172::faces;
                 const int byte : {int(face->x < 0), std::abs(face->x), face->y, face->size})
                registers[at++] = uint8_t(byte);
        // Stepping back by one puts the register before the wanted one into the spare byte.
        // Address 0 wraps to the last register, which exists.
        for (address--; uint8_t & byte : data)
            byte = registers[address++]; // the answer begins with a spare byte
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
            // Reports of the state are used up here, whether or not it is the one asked for. A
            // first byte of 0 asks for no particular state.
            std::erase_if(reports, [](const auto &one) { return one.first == report::state; });
            return entry.first == 0 || entry.second == state;
        default:
            // True once such a report is waiting. All of its kind are removed, so that the next
            // wait needs a new one.
            return std::erase_if(reports, [&](const auto &one) { return one.first == entry.first; }) != 0;
        }
    }

private:
    bool Run(uint8_t code, uint8_t parameter)
    {
        // A refused command must leave no trace, so both tests come before Obey, which stores the
        // parameter.
        if (state == phase::halted && code != command::halt) return false;
        if (code == command::takeStill && state >= phase::still) return false;
        Obey(code, parameter);
        if (code == command::halt)
            Enter(parameter ? phase::halted : phase::monitor),
                Report(parameter ? report::halted : report::started);
        // Here the still is sent as soon as it is taken; the FCB-MA130 waits for a second command.
        if (code == command::takeStill) Enter(phase::still), Report(report::stillTaken), sentStill = true;
        if (code == command::leaveStill) Enter(phase::monitor);
        if (code == command::scene) Report(report::sceneSet);
        // The parameter counts the other way round: 49 puts the lens at 80, where it is sharp.
        if (code == command::moveLens) lens = 129 - parameter;
        if (code == command::fetch)
            PutExposure(mcb1172::exposure), registers[mcb1172::distance] = lens < 40 ? 1 : lens < 100 ? 2 : 3;
        return true;
    }

    // At the initial 12 MHz everything takes twice as long.
    double Slowness() const override { return 24.0 / std::max(clock, 1); }

    Picture Shown() const override
    {
        static constexpr struct { // of the formats, by their codes
            int code, width, height;
        } sizes[] = {{1, 3264, 2448}, {2, 3264, 2176}, {3, 3264, 1836},  {5, 2592, 1944}, {6, 2048, 1536},
                     {8, 1920, 1080}, {9, 1632, 1224}, {33, 1600, 1200}, {10, 1280, 960}, {11, 1280, 720},
                     {12, 960, 480},  {14, 800, 480},  {15, 640, 480},   {16, 640, 360},  {18, 400, 240},
                     {19, 352, 288},  {20, 288, 352},  {21, 320, 240}};
        const int code = registers[state >= phase::still   ? mcb1172::stillSize
                                   : state >= phase::movie ? mcb1172::movieSize
                                                           : mcb1172::monitorSize];
        const auto size = std::ranges::find(sizes, code, [](const auto &row) { return row.code; });
        // After a reset the size registers hold 0, which is no code in the table, so there is no
        // picture until the host writes one.
        if (state == phase::halted || size == std::end(sizes)) return {};
        // The register counts half frames a second: 60 means 30, and at 12 MHz 15. Stills keep
        // their own rate, whatever the clock.
        const double rate =
            registers[state >= phase::movie ? mcb1172::movieRate : mcb1172::monitorRate] / 2.0 / Slowness();
        return {size->width, size->height, state >= phase::still ? stillRate : rate};
    }

    int clock = 12;
};

// A packet holds its own length, an operation, an address with the high byte first, and data.
// Write carries it out and prepares the answer, which the following Read fetches. The oldest
// report stays in the status registers until the host acknowledges it.
class FcbMa130 final : public StillModule {
public:
    explicit FcbMa130(const Model &model) : StillModule(model, {fcbMa130::shutter, fcbMa130::redBalance, 0})
    {
        Reset();
    }

    void Reset() override
    {
        StillModule::Reset();
        for (const uint8_t code : {report::ready, report::state, report::started, report::booted})
            Report(code, code == report::state ? state : 0);
    }

    bool Write(uint8_t bus, uint16_t, std::span<const uint8_t> packet) override
    {
        if (bus != busAddress || packet.size() < 3 || packet[0] != packet.size()) return false;
        // Unlocking holds for just the next packet that gets this far, whatever it is; the
        // exchange ends it again.
        const bool wasUnlocked = std::exchange(unlocked, packet[1] == fcbMa130::unlock);
        if (unlocked) return true;
        if (packet.size() < 5 || (packet[1] > fcbMa130::write && !wasUnlocked)) return false;
        auto address = uint16_t(packet[2] << 8 | packet[3]);
        // The data follow a leading zero, so a reading of 4 registers makes an answer of 5 bytes.
        answer = {0};
        if (packet[1] == fcbMa130::readMotor) answer.push_back(uint8_t(121 - lens));
        if (packet[1] == fcbMa130::readSetting) answer.push_back(settings[address]);
        if (packet[1] == fcbMa130::writeSetting) settings[address] = packet[4];
        if (packet[1] == fcbMa130::read) {
            // State, report and face are put into the registers just before they are read, as
            // nothing else keeps them current.
            Refresh(address);
            for (int i = 0; i < packet[4]; i++) answer.push_back(registers[address++]);
        }
        if (packet[1] != fcbMa130::write) return true;
        // The parameter comes before the code of the command.
        if (address == fcbMa130::commandRegister && packet.size() == 6)
            return Run(packet[5], packet[4]), true;
        // Removes the oldest report, so that the next reading shows the one after it.
        if (address == fcbMa130::acknowledge && packet[4] == 3 && !reports.empty()) reports.pop_front();
        for (const uint8_t byte : packet.subspan(4)) registers[address++] = byte;
        return true;
    }

    bool Read(uint8_t bus, uint16_t, std::span<uint8_t> data) override
    {
        // Padded or cut to what is asked for. The answer is kept, so a second reading gets it
        // again.
        answer.resize(data.size(), 0xFF);
        std::ranges::copy(answer, data.begin());
        return bus == busAddress;
    }

private:
    // The search for the focus gets one step further whenever somebody reads the status.
    void Refresh(uint16_t address)
    {
        // A step waits until the reports are acknowledged, so that none is left behind. From 120
        // the lens needs five steps of 8 to reach 80; the fifth reports 2 and ends the search by
        // removing the command.
        if (address == fcbMa130::status && reports.empty() && Parameter(command::focus) == 1) {
            lens += std::clamp(sharpPosition - lens, -8, 8);
            Report(report::search, lens == sharpPosition ? 2 : 1);
            if (lens == sharpPosition) parameters.erase(command::focus);
        }
        // The detail lands in the lower register and the code in the one above. Both are 0 when
        // nothing is waiting.
        PutWord(fcbMa130::status + 1, reports.empty() ? 0 : reports[0].first << 8 | reports[0].second);
        registers[fcbMa130::state] = uint8_t(state);
        // Counted from the corner here, so that nothing is negative: -121, -20 becomes 39, 100.
        if (const auto face = FindFace(); (registers[fcbMa130::faceCount] = face.has_value()))
            PutWord(fcbMa130::faces, 160 + face->x), PutWord(fcbMa130::faces + 2, 120 + face->y),
                PutWord(fcbMa130::faces + 4, face->size);
    }

    void Run(uint8_t code, uint8_t parameter)
    {
        // The lowest bit of the state tells which of a pair is in force. It is read before Obey
        // can change the state, and carried over into still, sending and back to monitor.
        const int steadied = state % 2;
        Obey(code, parameter);
        if (code == command::takeStill && state - steadied == phase::monitor)
            Enter(phase::still + steadied), Report(report::stillTaken);
        if (code == command::sendStill && state - steadied == phase::still)
            Enter(phase::sending + steadied), sentStill = true;
        if (code == command::leaveStill) Enter(phase::monitor + steadied);
        if (code == command::zoom) Report(report::zoomed);
        if (code == command::outputSwitch) Report(report::outputSwitched);
        // The top bit gives the direction and the lower six the steps: 0x88 moves from 120 to 112.
        if (code == command::moveLens)
            lens = std::clamp(lens + (parameter & 0x80 ? -1 : 1) * (parameter & 63), 1, 120);
        if (code == command::fetch) PutExposure(fcbMa130::exposure);
    }

    double ExposureLimit() const override
    {
        // A register of 0 sets no limit of its own, and 1 s remains.
        return registers[fcbMa130::longestShutter] ? ShutterOf(registers[fcbMa130::longestShutter]) : 1;
    }

    Picture Shown() const override
    {
        if (state >= phase::still)
            return {Word(fcbMa130::stillSize), Word(fcbMa130::stillSize + 2), stillRate};
        if (state >= phase::movie)
            return {Word(fcbMa130::movieSize), Word(fcbMa130::movieSize + 2),
                    registers[fcbMa130::movieRate] / 2.0};
        // Unlike the MCB1172, this module shows nothing in its monitor states.
        return {};
    }

    // These last without power: how the module boots, and the time.
    std::map<uint16_t, uint8_t> settings = {{fcbMa130::bootMode, 0x40}, {fcbMa130::yearAndMonth, 0x36},
                                            {fcbMa130::day, 0x21},      {fcbMa130::hour, 0x14},
                                            {fcbMa130::minute, 0x05},   {fcbMa130::second, 0x09}};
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
