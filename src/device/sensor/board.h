// All that a sensor sees of its camera.
#pragma once
#include "core/geometry.h"
#include "devicedriver/boards.h"
#include "devicedriver/cdriver.h"
#include "formats/formats.h"
#include "vexo.h"
#include <cstdint>
#include <functional>
#include <optional>

namespace sensor {

namespace ability = devicedriver::ability;

// What a camera behind the SDK tells of its signals.
struct Signals {
    uint32_t flashFunction = 0, flashFunctions = 0; // when it was opened; on offer, one bit each
    uint32_t flashLines = 0;
    bool framesPerTrigger = false, debounce = false, triggerDelay = false;
    std::optional<std::array<VxPwm, 3>> pwm = {}; // least, most, step
};

// Constant while the camera is open, but for those of its link, with which it is set up anew.
struct BoardFacts {
    uint8_t type = 0;
    uint16_t subType = 0;
    uint8_t triggerInputs = 0; // 1 falling, 2 rising edge, 4 software, 8 the edges synchronously too
    uint8_t inputLines = 0, outputLines = 0; // that can be so, one bit each
    uint32_t abilities = 0;                  // one bit for each camera ability that exists
    bool fullRateLink = false;               // its link record names the mode 1 or 3
    bool secondLink = false;                 // that record names the mode 2
    bool persistentMemory = false;
    bool anyClock = false;     // pixel clocks without rounding: bit 0x04 at the end of the device status
    uint32_t longestFlash = 0; // µs
    std::optional<Signals> signals = {};

    devicedriver::BoardKind Kind() const { return devicedriver::KindOfBoard(type); }
    uint8_t Interface() const { return devicedriver::InterfaceOf(type); }
    bool IsUsb3() const { return Interface() == devicedriver::interface::usb3; }
    bool IsUsb() const { return Interface() == devicedriver::interface::usb2 || IsUsb3(); }
    bool IsNetwork() const { return Interface() == devicedriver::interface::network; }
    bool IsOlderNetwork() const { return IsNetwork() && !Kind().newerNetwork; }
    bool HasNewerLogic() const { return IsUsb3() || Kind().newerNetwork; }
    bool StartsFast() const { return anyClock && Kind().startsFast; }
    // It makes only some pixel clocks, which lie ever further apart.
    bool ListsClocks() const { return Kind().newerNetwork || (fullRateLink && anyClock); }
    static uint32_t NextListedClock(uint32_t mhz) { return mhz + (mhz < 50 ? 1 : mhz < 100 ? 2 : 4); }
    bool TakesSynchronousTriggers() const { return triggerInputs & 8; }
    uint32_t TriggerModes() const; // VX_TRIGGER_...
    bool Has(uint32_t ability) const { return (abilities & ability) != 0; }
};

class Board {
public:
    Board(CDriver &driver, const BoardFacts &facts) : driver(driver), facts(facts) {}
    virtual ~Board() = default;

    const BoardFacts &Facts() const { return facts; }
    void SetFacts(const BoardFacts &next) { facts = next; } // the sensor has to be started again
    CDriver &Driver() const { return driver; }

    // What is set in the rest of the camera.
    virtual uint32_t ColorMode() const = 0;
    virtual uint32_t Converter() const = 0; // selected for the colour mode; 8: the camera sends 8 bits
    virtual formats::PixelType PixelType() const { return {}; } // that the camera is to send for them
    bool WantsRaw() const { return formats::LayoutOf(ColorMode()).raw; }
    bool ConvertsInCamera() const { return Converter() == VX_CONVERTER_HARDWARE && !WantsRaw(); }

    virtual uint32_t TriggerMode() const = 0; // as applications set it: with VX_TRIGGER_LIVE
    virtual bool IsCapturing() const = 0;
    struct Strobe {
        uint32_t function = 0, duration = 0; // VX_FLASH_..., µs
    };
    virtual Strobe GetStrobe() const { return {}; } // for a chip that drives the flash
    // For a chip that finds hot pixels by them; nothing: it is not to.
    virtual std::optional<uint32_t> HotPixelThresholds() const { return {}; }

    // The capture configuration.
    virtual void SetSensorFlags(uint32_t mask, bool on) = 0;
    virtual void ResendConfiguration() = 0; // the board forgets it when its link to the sensor changes

    // The registers of a network board's logic.
    virtual uint32_t ReadLogic(uint32_t /*area*/, uint32_t /*address*/) { Fail(error::notSupported); }
    virtual void WriteLogic(uint32_t /*area*/, uint32_t /*address*/, uint32_t) { Fail(error::notSupported); }

    // The factors that it can reduce an image by with these two abilities, as the bits of a mode.
    uint32_t ReadReductions(uint32_t verticalFeature, uint32_t horizontalFeature) const;
    // It keeps only so many columns or lines of each frame, if it has that ability; none: all.
    void Crop(uint32_t ability, int first, int count) const;

    // Colour gains of a chip that has none, as factors: the board applies them, or else the conversion.
    void SetColorGains(double red, double green, double blue);

    // Test images that the board makes in place of the sensor's picture: one bit each, 0 is off.
    uint32_t TestImages() const;
    void SetTestImage(uint32_t image, uint32_t value, uint32_t phase);

    // For a sensor with a lens. The sharpness of the first picture after the wait (ms), times 1000, is taken
    // under the handle's lock. A new question replaces one that is still open.
    virtual void AskSharpness(const Rect & /*part*/, uint32_t /*wait*/, std::function<void(int32_t)> /*take*/)
    {
    }
    virtual void TellFocusEnded() {}
    // A short task that runs after the wait (ms), under the handle's lock; never once the camera is closed.
    virtual void Post(uint32_t /*wait*/, std::function<void()> /*task*/) {}

    // While one lives no frame is transferred, so that the sensor can be reprogrammed. They nest.
    class Pause {
    public:
        explicit Pause(Board &board) : board(board) { board.SuspendCapture(); }
        ~Pause() { board.ResumeCapture(); }
        Pause(const Pause &) = delete;

    private:
        Board &board;
    };

    // Stops the live picture, so that its size can change, and starts it again at the end. They nest.
    class LivePause {
    public:
        explicit LivePause(Board &board) : board(board) { board.StopLive(); }
        ~LivePause() { board.RestartLive(); }
        LivePause(const LivePause &) = delete;

    private:
        Board &board;
    };

    // The end of a pause can't tell of a failure. So this is the last step of a change: a live picture goes
    // on now, unless an outer LivePause holds it, or else the change fails.
    virtual void LetFramesGoOn(bool /*inLivePause*/) {}

protected:
    virtual void StopLive() = 0;
    virtual void RestartLive() noexcept = 0;
    virtual void SuspendCapture() = 0;
    virtual void ResumeCapture() noexcept = 0;
    virtual void SetSoftwareColorGains(double red, double green, double blue) = 0;

private:
    CDriver &driver;
    BoardFacts facts;
};

} // namespace sensor
