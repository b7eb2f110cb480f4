// The board with the rest of the camera behind it: all that a sensor sees of its camera.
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

// What a camera behind the SDK reports of its signals.
struct Signals {
    uint32_t flashFunction = 0;  // at opening: VX_FLASH_...
    uint32_t flashFunctions = 0; // on offer, one bit each
    uint32_t flashLines = 0;     // I/O lines that can carry the flash, one bit each
    bool framesPerTrigger = false, debounce = false, triggerDelay = false;
    std::optional<std::array<VxPwm, 3>> pwm = {}; // least, most, step; nothing: no generator
};

// Facts about a camera's board. They are constant while the camera is open, except for those of its link:
// when these change, the sensor is started again.
struct BoardFacts {
    uint8_t type = 0;
    uint16_t subType = 0;
    // 1 falling edge, 2 rising edge, 4 software, 8 the exposure can follow the input.
    uint8_t triggerInputs = 0;
    uint8_t inputLines = 0, outputLines = 0; // I/O lines that can be inputs, or outputs; one bit each
    uint32_t abilities = 0;                  // bits of ability::
    bool fullRateLink = false;               // the link record names the mode 1 or 3
    bool secondLink = false;                 // the link record names the mode 2
    bool persistentMemory = false;
    bool extendedLogic = false; // as the board reports; a sensor's family says what follows
    uint32_t longestFlash = 0;  // µs
    std::optional<Signals> signals = {};

    devicedriver::BoardKind Kind() const { return devicedriver::KindOfBoard(type); }
    uint8_t Interface() const { return devicedriver::InterfaceOf(type); }
    bool IsUsb3() const { return Interface() == devicedriver::interface::usb3; }
    bool IsUsb() const { return Interface() == devicedriver::interface::usb2 || IsUsb3(); }
    bool IsNetwork() const { return Interface() == devicedriver::interface::network; }
    bool IsOlderNetwork() const { return IsNetwork() && !Kind().newerNetwork; }
    bool HasNewerLogic() const { return IsUsb3() || Kind().newerNetwork; }
    bool StartsFast() const { return extendedLogic && Kind().startsFast; }
    // Whether sensors that could take any pixel clock offer only a list, whose steps grow.
    bool ListsClocks() const { return Kind().newerNetwork || (fullRateLink && extendedLogic); }
    static uint32_t ClockStep(uint32_t mhz) { return mhz < 50 ? 1 : mhz < 100 ? 2 : 4; }
    bool TakesSynchronousTriggers() const { return triggerInputs & 8; }
    uint32_t TriggerModes() const; // VX_TRIGGER_...
    bool Has(uint32_t ability) const { return (abilities & ability) != 0; }
};

class Board {
public:
    Board(CDriver &driver, const BoardFacts &facts) : driver(driver), facts(facts) {}
    virtual ~Board() = default;

    const BoardFacts &Facts() const { return facts; }
    void SetFacts(const BoardFacts &next) { facts = next; } // then the sensor has to be started again
    CDriver &Driver() const { return driver; }

    // What is set in the rest of the camera.
    virtual uint32_t ColorMode() const = 0;
    virtual uint32_t Converter() const = 0; // VX_CONVERTER_..., as selected for the colour mode
    virtual formats::PixelType PixelType() const { return {}; } // that the camera sends for the colour mode
    bool WantsRaw() const { return formats::LayoutOf(ColorMode()).raw; }
    bool ConvertsInCamera() const { return Converter() == VX_CONVERTER_HARDWARE && !WantsRaw(); }

    virtual uint32_t TriggerMode() const = 0; // as applications set it: with VX_TRIGGER_LIVE
    virtual bool IsCapturing() const = 0;
    struct FlashSetting {
        uint32_t function = 0, duration = 0; // VX_FLASH_..., µs
    };
    virtual FlashSetting GetFlash() const { return {}; } // for a chip that drives the flash
    // For a chip that finds hot pixels by thresholds; nothing: it is to correct none.
    virtual std::optional<uint32_t> HotPixelThresholds() const { return {}; }

    // The capture configuration.
    virtual void SetSensorFlags(uint32_t mask, bool on) = 0;
    virtual void ResendConfiguration() = 0; // the board forgets it when its link to the sensor changes

    // The registers of a network board's logic.
    virtual uint32_t ReadLogic(uint32_t /*area*/, uint32_t /*address*/) { Fail(error::notSupported); }
    virtual void WriteLogic(uint32_t /*area*/, uint32_t /*address*/, uint32_t) { Fail(error::notSupported); }

    // The factors by which the board can reduce an image, as the bits of a mode. The two abilities are those
    // for lines and for columns, either of binning or of subsampling.
    uint32_t ReadReductions(uint32_t vertical, uint32_t horizontal) const;
    // Lets the board keep only `count` columns or lines of each frame; 0: all. Does nothing without the
    // ability.
    void Crop(uint32_t ability, int first, int count) const;

    // Colour gains of a chip that has none, as factors: the board applies them, or else the conversion.
    void SetColorGains(double red, double green, double blue);

    // Test images that the board makes in place of the sensor's picture: VX_TEST_IMAGE_..., 0 is off.
    uint32_t TestImages() const;
    void SetTestImage(uint32_t image, uint32_t value, uint32_t phase);

    // For a sensor with a lens. Calls `take` under the handle's lock with the sharpness, times 1000, of the
    // first picture after the wait (ms). A new question replaces one that is still open.
    virtual void AskSharpness(const Rect & /*part*/, uint32_t /*wait*/, std::function<void(int32_t)> /*take*/)
    {
    }
    virtual void OnFocusEnded() {}
    // A short task that runs after the wait (ms), under the handle's lock; never once the camera is closed.
    virtual void Post(uint32_t /*wait*/, std::function<void()> /*task*/) {}

    // While a Pause lives no frame is transferred, so that the sensor can be reprogrammed. Pauses nest.
    class Pause {
    public:
        explicit Pause(Board &board) : board(board) { board.SuspendCapture(); }
        ~Pause() { board.ResumeCapture(); }
        Pause(const Pause &) = delete;

    private:
        Board &board;
    };

    // While a CaptureBlocker lives no capture runs, so that the size of frames can change. After it, the
    // pictures that were asked for go on, live ones and single ones. These nest, too.
    class CaptureBlocker {
    public:
        explicit CaptureBlocker(Board &board) : board(board) { board.BlockCapture(); }
        ~CaptureBlocker() { board.UnblockCapture(); }
        CaptureBlocker(const CaptureBlocker &) = delete;

    private:
        Board &board;
    };

    // Both end in a destructor, which can't report a failure. So a change calls this function as its last
    // step: it lets frames go on, unless an outer CaptureBlocker holds them, and fails if that isn't
    // possible.
    virtual void ResumeOrThrow(bool /*blockedByCaller*/) {}

protected:
    virtual void BlockCapture() = 0;
    virtual void UnblockCapture() noexcept = 0;
    virtual void SuspendCapture() = 0;
    virtual void ResumeCapture() noexcept = 0;
    virtual void SetSoftwareColorGains(double red, double green, double blue) = 0;

private:
    CDriver &driver;
    BoardFacts facts;
};

} // namespace sensor
