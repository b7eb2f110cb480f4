// What every sensor reports of itself. A Sensor lives as long as its camera is open. The functions that have
// a body here answer for sensors that lack the ability in question. How a sensor is changed stands in
// programmed.h.
#pragma once
#include "core/geometry.h"
#include "device/sensor/board.h"
#include "device/sensor/sequenced.h"
#include "device/sensor/settings.h"
#include "formats/lineorder.h"
#include <array>
#include <optional>
#include <span>
#include <utility>
#include <vector>

namespace sensor {

struct Range {
    double min = 0, max = 0, step = 0;
};

struct Clocks {
    uint32_t min = 0, max = 0, standard = 0; // MHz
    uint32_t step = 1;                       // 0: only the values of the list
    std::vector<uint32_t> list = {};
    uint32_t unlocked = 0; // clocks above `max`, up to this one, are accepted but not offered; 0: none

    // From an ascending list; the standard clock becomes the nearest one in it.
    static Clocks Of(std::vector<uint32_t> list, uint32_t standard);
    std::vector<uint32_t> List() const; // all clocks on offer; with a step, the last may lie above the range
    uint32_t Nearest(uint32_t mhz) const; // clock on offer
};

// The modes that the sensor applies itself, and their kinds: keepsColors, losesColors or 0.
struct Reductions {
    uint32_t binning = 0, binningKind = 0;
    uint32_t subsampling = 0, subsamplingKind = 0;
    bool onlyByFormats = false; // applications can't choose them otherwise
};

// By how much the samples are amplified, in percent, by the master gain and by those of the colours.
struct Amplification {
    uint32_t master = 100, red = 100, green = red, blue = red;
};
constexpr uint32_t Percent(double factor) { return static_cast<uint32_t>(100 * factor + 0.5); }

// The times of a flash that lights up while all lines are exposed, in µs.
struct Flash {
    int32_t delay = 0;
    uint32_t duration = 0;
    uint32_t offset = 0; // from the trigger to the exposure; the board adds it to the delay of every flash
    KEM_RETURN_CODE refusal = error::none; // what asking for delay and duration returns
    bool operator==(const Flash &) const = default;
};

struct FlashRanges {
    Flash min, max;
};

// What the board has to know of a chip whose frames it starts, in µs; 0: nothing.
struct TriggerTimes {
    uint32_t lead = 0;    // from the trigger until the exposure begins
    uint32_t readout = 0; // how long the readout of a frame takes, if the exposure is at least as long
    bool operator==(const TriggerTimes &) const = default;
};

// What becomes of frames while a setting changes.
enum class Frames {
    KeepRunning,
    Move,        // frames go on, and come from another place on the sensor
    Stop,        // the chip stands still meanwhile
    RestartLive, // the chip stands still, and the live picture starts again
};

struct PropRange {
    double min = 0, max = 1, step = 1; // step 0: any value between
    double standard = 0;
    Frames frames = Frames::KeepRunning;
};
// For a prop that a sensor has only in some cases.
inline std::optional<PropRange> RangeIf(bool has, const PropRange &range = {})
{
    return has ? std::optional(range) : std::nullopt;
}

// The chip's part in making the picture; the camera's board does the rest.
struct ChipGeometry {
    ModeWord binning, subsampling;
    Rect area; // in pixels of the image that the sensor sends, binned and subsampled

    Size Factors() const { return FactorsOf(binning, subsampling); }
    Rect SensorArea() const { return Unreduced(area, Factors()); }
};

// The exports of the header that take a command's number and its record, like vx_Focus.
enum class Group : uint8_t {
    Feature,
    Focus,
    Zoom,
    Sharpness,
    Saturation,
    ScenePreset,
    FaceDetection,
    ImageStabilization,
    MultiIo,
};

class TimingGenerator;
class NoiseCalibration;

class Sensor {
public:
    Sensor(const Model &model, uint16_t id, Board &board) : model(model), id(id), board(board) {}
    virtual ~Sensor() = default;
    Sensor(const Sensor &) = delete;

    const Model &GetModel() const { return model; }
    uint16_t Id() const { return id; }
    formats::ColorKind Colors() const { return model.type.ColorOf(id); }
    bool IsColor() const { return Colors() != formats::ColorKind::Mono; }

    // What is set. All answers below follow from it.
    virtual const Setup &Current() const = 0;
    uint32_t PixelClock() const { return Current().clockMHz; }
    bool Is(Prop prop) const { return Current()[prop] != 0; }

    // Areas and modes.
    virtual AoiLimits Limits() const;           // in the present modes
    virtual Rect Align(const Rect &area) const; // moves an area to where the chip can read it, or refuses
    virtual std::vector<ImageFormat> Formats() const { return {}; }
    virtual Reductions SupportedReductions() const { return {}; }
    // The binning that an application gets for the one that it asks for.
    virtual ModeWord BinningFor(ModeWord requested) const
    {
        return requested.bits && model.binsBothWays ? ModeWord::Of(2, 2) : requested;
    }
    virtual std::optional<ScalerRules> GetScalerRules() const { return {}; } // nothing: it has no scaler
    virtual uint32_t Mirrors() const { return 0; }         // VX_MIRROR_... that the chip does itself
    uint32_t MirroredByConversion() const;                 // what it leaves of the mirroring that is set
    virtual AreaRules GetAreaRules() const { return {}; }  // for several areas in one frame
    virtual bool AlternatesAreas() const { return false; } // several areas, one frame after the other
    std::optional<PartialReadoutRules> GetPartialReadoutRules() const; // nothing: the camera has none
    bool IsPartialReadout() const { return bool(Current().partial); }
    // Whether a partial readout is possible with what triggers the frames: VX_TRIGGER_...
    bool TakesPartialReadout(const PartialReadout &readout, uint32_t trigger) const
    {
        return !(readout.ModeBit() & ~PartialReadoutModes(trigger));
    }

    // What its frames hold.
    virtual formats::LinePadding Padding() const { return {}; } // in addition to FrameTraits::extraColumns
    virtual bool SendsOtherPicture() const { return false; }    // another computer has changed the format
    // Takes away the converters that the sensor can't serve in a colour mode.
    virtual uint32_t Converters(uint32_t /*colorMode*/, uint32_t mask) const { return mask; }
    virtual PixelShifts HotPixelShifts() const; // from the row, unless they follow from the settings
    // The sensor's column where the window really begins. Some chips can't reduce from every column.
    virtual int FirstColumn() const { return onChip.SensorArea().left; }
    virtual bool HasNoiseTable() { return false; } // in the camera's memory, for the noise of the columns

    // The part of the picture in which automatics measure, as it lies in the frames, counted from their
    // corner.
    Rect MeasuredInFrame(Measuring kind) const;

    // Time. FrameRate and Exposure ask the chip while it regulates them itself.
    virtual Clocks PixelClocks() const = 0;
    virtual Range FrameTimes() const = 0; // s
    virtual double DefaultFrameRate() const = 0;
    virtual double FrameRate() { return Current().frameRate; }
    virtual Range Exposures() const = 0;                              // ms
    virtual std::optional<Range> LongExposures() const { return {}; } // ms
    virtual std::optional<Range> FineExposures() const { return {}; } // ms, in steps of less than a line
    virtual double Exposure() { return Current().exposure; }
    virtual bool IsShutterGlobal() const { return model.globalShutter; } // at present

    // Triggers and flash.
    virtual TriggerTimes TriggerTiming() const { return {}; }
    virtual bool TakesTriggerDelay() const { return true; }
    bool TakesLineTriggers() const // in a partial readout: a trigger for each of the short readouts
    {
        return PartialReadoutModes(VX_TRIGGER_SOFTWARE | VX_TRIGGER_LIVE) & PartialReadoutRules::lineModes;
    }
    virtual Flash GlobalFlash() const { return {}; }
    // Whether a new exposure sets the flash to GlobalFlash.
    virtual bool FlashFollowsExposure() const { return false; }
    virtual std::optional<FlashRanges> OwnFlashRanges() const { return {}; } // nothing: the board times it

    // Gains, black level and test images.
    bool HasColorGains() const
    {
        return Colors() == formats::ColorKind::Bayer && std::ranges::count(model.masterOnly, id) == 0;
    }
    virtual bool HasMasterGain() const { return model.colorHasMaster || !HasColorGains(); } // at present
    virtual bool HasGainBoost() const { return Has(Prop::GainBoost); }                      // at present
    Gains StandardGains() const
    {
        return IsColor() ? model.standardGains : Gains{.master = model.standardGains.master};
    }
    // The factor that the camera applies for a colour gain; nothing where the chip does it itself.
    virtual std::optional<double> ColorGainByBoard(int /*gain*/) const { return {}; }
    virtual Amplification AmplificationAt(int /*gain*/) const { return {}; }
    // In percent: master, red, green, blue. For the colours a mono sensor has 100.
    std::array<uint32_t, 4> GainFactors(int gain) const;
    // The gain whose factor (in percent) comes nearest to the given one; nothing for a factor out of reach.
    std::optional<int> FindGain(int channel, uint32_t factor) const;
    virtual BlackLevelKinds BlackLevels() const { return model.blackLevelKinds; } // at present
    virtual uint8_t StandardBlackLevel() const { return model.blackLevel; }       // in the present modes
    virtual uint32_t TestImages() const { return model.testImages; }              // at present
    virtual std::pair<uint32_t, uint32_t> TestImageRange(uint32_t /*image*/) const { return {}; }
    // A test image of the sensor that the board has to make; its value is the line with which it begins.
    virtual TestImage TestImageByBoard() const { return {}; }

    // Switches, numbers and commands that only some sensors have.
    virtual std::optional<PropRange> RangeOf(Prop) const { return {}; } // nothing: it lacks the prop now
    bool Has(Prop prop) const { return RangeOf(prop).has_value(); }
    virtual uint32_t Features() const { return 0; } // VX_FEATURE_SUPPORTS_..., besides those of its props
    virtual void Command(Group group, uint32_t number, std::span<std::byte> record);

    // Registers that applications may reach: extended ones by numbers of the family, others by their
    // addresses.
    virtual uint16_t GetExtendedRegister(uint32_t /*number*/) { Fail(error::unspecified); }
    virtual void SetExtendedRegister(uint32_t /*number*/, uint16_t /*value*/) { Fail(error::unspecified); }
    virtual uint32_t ReadChipRegister(uint32_t /*address*/) { Fail(error::notSupported); }
    virtual void WriteChipRegister(uint32_t /*address*/, uint32_t /*value*/) { Fail(error::notSupported); }

    // Parts that a sensor may have. Null: it lacks the part.
    virtual TimingGenerator *GetTimingGenerator() { return nullptr; }
    virtual Hdr *GetHdr() { return nullptr; }
    virtual NoiseCalibration *GetNoiseCalibration() { return nullptr; }
    virtual Automatics *GetAutomatics() { return nullptr; }
    virtual Module *GetModule() { return nullptr; }
    virtual std::optional<Sequenced> SequencedRegisters() { return {}; } // nothing: it can't be sequenced

protected:
    // Answered by families that have a partial readout on some board.
    virtual PartialReadoutRules OwnReadoutRules() const { return {}; }
    uint32_t PartialReadoutModes(uint32_t trigger) const
    {
        return sensor::PartialReadoutModes(board.Facts().type, id, trigger);
    }

    uint32_t UsualKind() const { return IsColor() ? keepsColors : losesColors; } // of binning and subsampling

    // What the chip does itself of the mirroring and the test image that are set.
    uint32_t OwnMirror() const { return Current().mirror & Mirrors(); }
    TestImage OwnTestImage() const
    {
        return Current().test.image & model.testImages ? Current().test : TestImage();
    }

    const Model &model;
    const uint16_t id;
    Board &board;
    ChipGeometry onChip;
};

} // namespace sensor
