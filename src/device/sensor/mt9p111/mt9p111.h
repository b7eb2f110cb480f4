// The MT9P111: a camera module with a processor of its own, which regulates brightness and colours and finds
// the focus. Its only areas are its formats. Addresses from 0x8000 on are variables of that processor; most
// take effect with the next command to it.
#pragma once
#include "chips/mt9p111.h"
#include "device/sensor/await.h"
#include "device/sensor/linetiming.h"
#include "device/sensor/mt9p111/tables.h"
#include "device/sensor/programmed.h"
#include "device/sensor/registers.h"
#include <atomic>
#include <deque>
#include <variant>

namespace sensor {

std::unique_ptr<ProgrammedSensor> MakeMt9p111(uint16_t id, Board &board); // null for another id

namespace mt9p111 {

using namespace chips::mt9p111;

inline constexpr uint32_t pollMs = 30;

using Places = std::initializer_list<uint32_t>; // of registers and variables

// A list of writes. Put writes a byte, Word two bytes; Bytes and Words write several values to consecutive
// places.
struct List : RegisterBatch {
    void Bytes(uint32_t address, std::initializer_list<int> values)
    {
        for (const int value : values) Put(address++, value);
    }
    void Word(uint32_t address, int value, uint32_t mask = wholeRegister)
    {
        Write(address, static_cast<uint32_t>(value), 2, mask);
    }
    void Words(uint32_t address, std::initializer_list<int> values)
    {
        for (const int value : values) Word(std::exchange(address, address + 2), value);
    }
    operator std::span<const Register>() const { return registers; }
};

// The motor's register counts the positions of the lens from the other end.
inline constexpr int otherEnd = 256;
constexpr uint32_t MotorCode(int position)
{
    return static_cast<uint32_t>(otherEnd - position) << positionShift;
}

// The thermometer beside the chip.
class Thermometer {
public:
    void Start(CDriver &driver);
    double Read(CDriver &driver); // °C: the mean of the last readings; it takes one a second

private:
    std::deque<double> readings;
    oslib::Clock::time_point lastRead;
};

class Mt9p111 final : public Programmed<std::monostate>, private Automatics, private Module {
public:
    Mt9p111(uint16_t id, Board &board);

    Reductions SupportedReductions() const override;
    Rect Align(const Rect &area) const override;
    uint32_t Mirrors() const override { return VX_MIRROR_UP_DOWN | VX_MIRROR_LEFT_RIGHT; }
    std::vector<ImageFormat> Formats() const override;

    Clocks PixelClocks() const override { return Clocks::Of({std::begin(clocks), std::end(clocks)}, 30); }
    Range FrameTimes() const override { return Timing().FrameTimes(); }
    double DefaultFrameRate() const override;
    Range Exposures() const override { return Timing().Exposures(); }
    double Exposure() override;
    Flash GlobalFlash() const override { return {.refusal = error::notSupportedByCamera}; }
    Amplification AmplificationAt(int gain) const override;

    std::optional<PropRange> RangeOf(Prop prop) const override;
    uint32_t Features() const override
    {
        return VX_FEATURE_SUPPORTS_TEMPERATURE | VX_FEATURE_SUPPORTS_JPEG_QUALITY |
               VX_FEATURE_SUPPORTS_NOISE_REDUCTION | VX_FEATURE_SUPPORTS_EFFECT;
    }
    void Command(Group group, uint32_t number, std::span<std::byte> record) override;
    Automatics *GetAutomatics() override { return this; }
    Module *GetModule() override { return this; }

private:
    struct Commands; // commands.cpp

    enum class Job { Start = 1, TakeModes = 5, Refresh = 6 }; // of the processor

    // mt9p111.cpp
    void OnColorMode() override;
    void Derive() override;
    void Write(Frames frames) override;
    void Reconfigure(const List &clock, const List &picture, const List &modes, const List &limits);
    void Run(Job job);
    void RestartOutput();
    uint32_t ReadUncached(uint16_t address, uint8_t bytes = 2)
    {
        return wiring.Read(board.Driver(), address, bytes);
    }
    void WriteUncached(uint16_t address, int value, uint8_t bytes = 2);

    // startup.cpp
    void PowerUp() override;
    void PowerDown() override;

    // picture.cpp
    struct Output;
    bool SendsJpeg() const { return board.Converter() == VX_CONVERTER_JPEG; }
    bool SendsSamples() const; // grey or raw
    const Output &OutputNow() const;
    const Format &FormatNow() const;
    const Pace &PaceNow() const;
    LineTiming Timing() const;
    double MaxZoom() const override { return maxZoom; }
    List PictureList() const;
    List ClockList() const;
    List FrameList() const;
    List OutputList() const;
    void WriteClock(const List &clock);

    // light.cpp
    bool Regulates() const { return state.automatics.running & autoBoth; }
    uint32_t Supported() const override;
    void Switch(Function function, bool on) override;
    double Get(Value value) override;
    void Set(Value value, double to) override;
    int ReachedGain() override;
    int Brightness() override { Fail(error::notSupported); }
    ModuleSettings::Balance ReachedBalance() override;
    void LoadRegisters(std::span<const Register> list) override;
    void DropLoadedRegisters() override { shading = 0; }
    void WriteShading(const List &list);
    void ApplyPreset();
    void NoteRegulatedExposure();
    void CarryRegulatedExposure();
    List ModeList() const;
    List LimitList() const;
    List ToneList() const;
    List StageList() const;
    List EffectList() const;
    List ManualList() const;

    // focus.cpp
    int LensPosition() const override { return lensPosition; }
    void SearchOnce() override;
    int EndSearch() override;
    uint32_t FocusState() const override { return focusState; }
    int AskLensPosition();
    void LookAtSearch(int looksLeft);
    void DropSearch(uint32_t last);
    List ZoneList() const;
    static List FocusModeList(bool continuous);
    void SetFocusMode(bool continuous);
    void SearchAndWait();
    void UpdateFocus();
    void MoveLens();

    static const Wiring wiring;
    RegisterCache registers{board.Driver(), wiring};
    // Registers that the processor overwrites after each command.
    RegisterCache passing{board.Driver(), wiring};
    bool halfWritten = false; // the last change has failed on its way
    uint32_t shading = 0;     // the preset that the chip has; 0: unknown
    double maxZoom = 4;

    // The exposure that the chip's automatics have reached: in time, and in lines of the chip.
    struct {
        double exposure = 30, line = 0; // ms
        int lines = 0;
    } regulated;

    // Lives as long as a single search. The tasks that look at the search hold it weakly.
    std::shared_ptr<void> search;
    uint32_t focusState = VX_FOCUS_BEGINNING;
    std::atomic<int> lensPosition;
    bool lensRests = false; // at lensPosition, without continuous focus
    Thermometer thermometer;
};

} // namespace mt9p111
} // namespace sensor
