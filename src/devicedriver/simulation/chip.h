// The image sensors of the simulated cameras: register files that behave like the chip.
#pragma once
#include "devicedriver/boards.h"
#include "devicedriver/memorymap.h"
#include "devicedriver/registerrecords.h"
#include "formats/sensors.h"
#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

namespace devicedriver {
class Packet;
}

namespace simulation {

namespace ability = devicedriver::ability;

struct CameraSettings;

// What a chip makes of one frame, as its registers say when the frame begins. Levels are parts of the full
// signal.
struct Readout {
    // Time and light.
    bool awake = true;                  // else no frame comes
    int area = 0;                       // its number, of those that take turns
    double frameTime = 0, exposure = 0; // s
    double triggeredTime = 0;           // of a frame that a trigger starts; 0: as of other frames
    double secondExposure = 0; // of every other row that is sent, or pair of rows with colours; 0: none
    double sensitivity = 1;    // of the pixels
    double blur = 0;           // pixels to each side, by a lens that is out of focus

    // The windows lie in a grid: a frame has each strip of columns in each strip of rows, one after the
    // other.
    struct Strip {
        int first = 0, size = 0; // on the sensor; in samples that are sent, 0: unused
        bool operator==(const Strip &) const = default;
    };
    struct Windows {
        std::array<Strip, 8> strips; // none: what the board is configured for
        Strip kept;                  // by the board, of the samples that are sent; unused: all
        int shift = 0;               // pixels by which the chip misses its windows when it mirrors or bins
        int oddShift = 0;            // pixels by which it misses the odd ones more than the even
        int early = 0;               // samples that are sent before the first window
        int fromEnd = 0;             // the size of a sensor that counts backwards from its end
        double scale = 1;            // pixels from one sample to the next, by a scaler
        bool operator==(const Windows &) const = default;
    } columns, rows;
    int frames = 1;         // that the board puts together to one picture
    double readoutTime = 0; // s, of each such frame, if the board can ask for them faster than others
    int readoutMargin = 0;  // rows by which the window of such a frame begins before the picture

    // From pixels to samples.
    bool leftRight = false, upDown = false; // mirrored
    int factorX = 1, factorY = 1;           // pixels that become one
    bool average = false;                   // the sample is their mean; else the first one counts
    bool mixesColors = false;               // direct neighbours are joined, whatever their filters
    bool skipsPairs = false;                // rows are left out in pairs, also without colours

    // The signal.
    double gain = 1, blackLevel = 0;
    int defectShift = 0; // columns by which its hot pixels show to the left of their places
    std::array<double, 3> colorGains{1, 1, 1}; // of the chip: red, green, blue
    bool gamma = false;
    int noisePeriod = 0; // columns after which their noise repeats; 0: they have none
    // Until a part of the exposure has passed, the signal is held below a level.
    struct Knee {
        double part, level;
        bool operator==(const Knee &) const = default;
    } knees[2] = {{1, 1}, {1, 1}};

    enum class Test { None, Level, Columns, Rows, Diagonal, Bars, FadingBars } test = Test::None;
    uint32_t testShift = 0; // columns by which it has moved to the left
    double testLevel = 0;
    std::array<double, 3> testColor{1, 1, 1}; // red, green, blue, as parts of the test level

    // What a chip that makes the colours itself does to them.
    struct Finish {
        double red = 1, blue = 1, saturation = 1;
        double sharpening = 0;           // below 0 it softens
        std::array<double, 2> tint = {}; // added to blue and red
        bool negative = false;
        int quality = 75; // of JPEG frames
        bool operator==(const Finish &) const = default;
    } finish = {};

    bool metered = false; // the chip's own automatics want to know how bright the picture is
    bool operator==(const Readout &) const = default;
};

// The factor by which a chip's automatics change the light in one step; none: they rest. A full signal
// doesn't show how much too bright it is.
std::optional<double> StepTowards(double wanted, double brightness);

// Each chip has Reset and GetReadout; of the rest it takes what it needs.
class Chip {
public:
    virtual ~Chip() = default;
    virtual void Reset() = 0;

    // What is around it.
    virtual void SetBoard(uint8_t /*type*/) {}
    virtual void SetLight(const std::array<double, 3> &) {} // for one that balances white itself
    virtual void SetClock(uint16_t /*mhz*/) {}
    virtual void SetTimer(uint8_t /*number*/, uint32_t /*value*/) {} // of the board, which times some chips
    virtual void SetDepth(int /*bits*/) {}                           // of the samples on the link

    // Consecutive registers from an address on; false: nobody answers there.
    virtual bool Write(uint8_t /*bus*/, uint16_t /*address*/, std::span<const uint8_t>) { return false; }
    virtual bool Read(uint8_t /*bus*/, uint16_t /*address*/, std::span<uint8_t>) { return false; }
    // For chips whose registers are the board's. Those keep what is written, unless the chip answers for one.
    virtual void WriteThroughBoard(uint16_t /*address*/, uint32_t /*value*/) {}
    virtual uint32_t ReadThroughBoard(uint16_t /*address*/, uint32_t written) { return written; }

    // For chips that the board's firmware talks to.
    virtual void Operate(uint8_t /*operation*/, std::span<uint8_t> /*data*/) {} // the multi-I/O board
    virtual void TakePacket(const devicedriver::Packet &) {}                    // an AD9895
    virtual bool Relay(const devicedriver::RelayEntry &) { return false; }      // a module; false: it failed
    virtual bool HasSentStill() { return false; }                               // since the last question

    // Its frames.
    virtual Readout GetReadout() const = 0;
    virtual std::vector<uint16_t> Curve() const { return {}; } // a table like the board's, while it acts
    virtual void Regulate(double /*brightness*/) {} // by the level that few samples of the picture exceed
    virtual void EndFrame() {}
};

// A camera model: what is known of it without asking it.
struct Model {
    const formats::SensorType &type;
    double red, blue; // gains that make grey grey
    std::unique_ptr<Chip> (*make)(const Model &, bool color);

    // Its boards.
    uint32_t abilities = ability::colorGains;
    bool fullRateLink = false; // on USB; images then have a trailer
    // The type that it gets when simulation.ini names none, and a very different one for tests.
    std::array<uint8_t, 2> boards = {0x60, 0x84};
    bool secondLink = false;          // boards with small logic have it in place of the full rate
    bool eightOrTwelveBits = false;   // the samples have no other depths
    bool synchronousTriggers = false; // the exposure can also follow the edges of a trigger synchronously
    bool firstByteMissing = true;     // of each line, when the sensor is a module
    bool stills = false;              // with a trigger the board passes on only the stills of a module

    // What the factory has put into its memory.
    bool factoryNoise = false; // a table for its noise, whose entries go by the sensor's columns
    // How many hot pixels the factory's list has room for, and from which column of the sensor it counts.
    uint32_t factoryPixels = devicedriver::PixelsIn(devicedriver::memoryMap.hotPixels);
    int factoryColumn = 0;
    void (*calibrate)(std::span<std::byte> memory, const CameraSettings &) = nullptr; // the sensor's area

    double sensitivity = 1;  // compared with its family, so that the first picture isn't burnt out
    bool pureColors = false; // of the scene: the library has no colour correction for this sensor
};
const Model *FindModel(uint16_t sensorId); // null: there is no simulation of it

} // namespace simulation
