// What a camera does for its sequencer: each quantity belongs to another part.
#include "device/device.h"
#include "devicedriver/message.h"

using sensor::Sequenced;
using sequencer::Content;
using sequencer::Quantity;
using sequencer::Value;

namespace {

// The quantities of the sensor, and where its registers for them stand. The flash is the board's.
constexpr std::pair<Quantity, Sequenced::Places Sequenced::*> ofSensor[] = {
    {VX_SEQUENCER_EXPOSURE, &Sequenced::exposure},
    {VX_SEQUENCER_GAIN, &Sequenced::gain},
    {VX_SEQUENCER_AOI_X, &Sequenced::x},
    {VX_SEQUENCER_AOI_Y, &Sequenced::y},
};

// Fails with driverNotLoaded while the device has no sensor, and with notSupported if the sensor
// names no registers for sequencing. The result is a copy, so callers may keep it while the sensor
// changes.
Sequenced RegistersOf(CDevice &camera)
{
    const auto registers = camera.Sensor().SequencedRegisters();
    Require(registers.has_value(), error::notSupported);
    return *registers;
}

void Append(auto &list, const auto &more) { list.insert(list.end(), more.begin(), more.end()); }

// Adds the request that would write a record of the board as it is now.
void Recall(CDriver &driver, Sequenced::Record record, Content &content)
{
    // The header announces an apply of record.bytes bytes, while the call below only reads: it
    // fills the data part with the board's present values. Header and data together are then kept
    // as one request, appended after those of earlier quantities.
    devicedriver::Message request(AbilityHeader{record.ability, AbilityHeader::apply, record.bytes},
                                  record.bytes);
    driver.ReadAbility(record.ability, request.Data());
    Append(content.quantities, request.All());
}

void SetGains(CSensorBase &sensor, const VxSequencerGains &gains)
{
    // All four gains are checked before the sensor is touched, on a monochrome chip too: a blue
    // gain of 101 is refused there although only the master gain would be used. The check also
    // comes before the conversion to int, so a huge unsigned value can't turn negative.
    const auto checked = [](uint32_t gain) {
        Require(gain <= 100);
        return static_cast<int>(gain);
    };
    const sensor::Gains all{checked(gains.master), checked(gains.red), checked(gains.green),
                            checked(gains.blue)};
    sensor.SetHardwareGain(sensor.Chip().IsColor() ? all : sensor::Gains{.master = all.master});
}

// Moves the area in one direction and keeps its present place in the other. With the area at (100,
// 50), a VX_SEQUENCER_AOI_X of 200 gives (200, 50). A direction other than that one is taken as
// vertical.
void Move(CSensorBase &sensor, Quantity direction, int32_t place)
{
    Require(place >= 0 && place <= UINT16_MAX);
    const Rect &area = sensor.GetPicture().area;
    const bool across = direction == VX_SEQUENCER_AOI_X;
    sensor.MoveAoi(across ? place : area.left, across ? area.top : place);
}

void SetFlash(CDevice &camera, const VxSequencerFlash &flash)
{
    // Starts from the present settings, so that whatever a set doesn't carry stays as it is. The
    // offset comes from the chip's present global flash.
    FlashOutput::Settings next = camera.capture.flash.GetSettings();
    next.mode = flash.mode;
    next.times = {flash.delay, flash.duration};
    next.offset = camera.Sensor().Chip().GlobalFlash().offset;
    camera.capture.flash.Apply(next);
}

// The settings on which the writes of a set depend, besides its own values.
struct Basis {
    explicit Basis(const CDevice &camera);
    // Compares every member, so a field added to the setup counts as a dependency until the
    // constructor clears it.
    bool operator==(const Basis &) const = default;

    sensor::Setup setup;
    uint32_t colorMode, converter, trigger;
};

Basis::Basis(const CDevice &camera)
    : setup(camera.Sensor().Chip().Current()), colorMode(camera.capture.GetColorMode()),
      converter(camera.capture.GetConverter()), trigger(camera.capture.GetTriggerMode())
{
    // What a set writes by itself is cleared, or its own values would make it look outdated. Of
    // the area only the size counts: 640 x 480 at (100, 50) becomes 640 x 480 at (0, 0), so a move
    // doesn't matter but a new size does.
    setup.exposure = 0;
    setup.gains = {};
    setup.area = RectOf(0, 0, setup.area.Width(), setup.area.Height());
    setup.placeAtAoi = {};
    setup.measuring = {};
}

class SequencerOwner final : public sequencer::Camera {
public:
    // Must do no more than keep the reference: it runs while the device's members are being
    // initialized, and the sensor is declared after the sequencer, so it doesn't exist yet.
    explicit SequencerOwner(CDevice &camera) : camera(camera) {}

    uint32_t BoardAbilities() const override { return camera.capture.Facts().abilities; }
    uint32_t SequencedQuantities() const override;
    bool IsReady() const override;
    bool IsLive() const override { return camera.capture.IsLiveRequested(); }

    Value Get(Quantity quantity) override;
    void Set(Quantity quantity, const Value &value) override;
    Content Record(uint32_t quantities) override;
    bool IsCurrent(const Content &content) const override;
    void WithTemporarySettings(const std::function<void()> &action) override;
    // Goes through the device, so that a change that fails halfway brings back the settings of all
    // parts and not just the sensor's.
    void Change(const std::function<void()> &change) override { camera.Change(change); }
    void OnRun(double milliseconds) override
    {
        camera.capture.SetSequencedTime(milliseconds);
        camera.UpdateConditions();
    }

private:
    CDevice &camera;
};

uint32_t SequencerOwner::SequencedQuantities() const
{
    // Called only for its failure, which tells the caller that this sensor can't be sequenced. The
    // flash needs no row in the table, so it is added by hand.
    RegistersOf(camera);
    uint32_t quantities = VX_SEQUENCER_FLASH;
    for (const auto &row : ofSensor) quantities |= row.first;
    return quantities;
}

bool SequencerOwner::IsReady() const
{
    const sensor::Setup &now = camera.Sensor().Chip().Current();
    // A trigger must be set and the chosen one must have a mode, too. Partial readout, active
    // areas, the scaler and alternating each rule the sequencer out.
    return camera.capture.IsTriggerModeSet() && camera.capture.GetChosenTrigger().mode && !now.partial &&
           !now.areas.active && !now.scaler && !now.alternating;
}

Value SequencerOwner::Get(Quantity quantity)
{
    CSensorBase &sensor = camera.Sensor();
    switch (quantity) {
    case VX_SEQUENCER_EXPOSURE:
        return sensor.GetExposure();
    case VX_SEQUENCER_GAIN: {
        const auto [master, red, green, blue] = sensor.GetHardwareGains();
        return VxSequencerGains{uint32_t(master), uint32_t(red), uint32_t(green), uint32_t(blue)};
    }
    case VX_SEQUENCER_AOI_X:
        return sensor.GetPicture().area.left;
    case VX_SEQUENCER_AOI_Y:
        return sensor.GetPicture().area.top;
    default:
        const FlashOutput::Settings flash = camera.capture.flash.GetSettings();
        return VxSequencerFlash{flash.mode, flash.times.duration, flash.times.delay};
    }
}

void SequencerOwner::Set(Quantity quantity, const Value &value)
{
    switch (quantity) {
    case VX_SEQUENCER_EXPOSURE:
        camera.Sensor().SetExposure(std::get<double>(value));
        return;
    case VX_SEQUENCER_GAIN:
        return SetGains(camera.Sensor(), std::get<VxSequencerGains>(value));
    case VX_SEQUENCER_FLASH:
        return SetFlash(camera, std::get<VxSequencerFlash>(value));
    default:
        // Both directions of the area come here. A value that holds another type than the quantity
        // calls for makes std::get throw before anything is set.
        return Move(camera.Sensor(), quantity, std::get<int32_t>(value));
    }
}

// Saves the present state as the writes that would bring it about, for the chosen quantities only.
// The values must therefore already be set when this is called.
Content SequencerOwner::Record(uint32_t quantities)
{
    const Sequenced registers = RegistersOf(camera);
    Require(!camera.Sensor().IsStandby(), error::standby); // in standby the chip's registers hold no settings
    Content content;
    content.bus = registers.bus;
    for (const auto &[quantity, member] : ofSensor) {
        if (!(quantities & quantity)) continue;
        const Sequenced::Places &places = registers.*member;
        Append(content.accesses, registers.chip.Recall(registers.bus, places.registers, places.timers));
        // A quantity may also have a record in the board, which is saved only if the board has
        // that ability.
        if (BoardAbilities() & places.record.ability) Recall(camera.driver, places.record, content);
    }
    if (quantities & VX_SEQUENCER_FLASH) {
        const devicedriver::IoRecord flash = camera.capture.flash.GetRecord();
        Append(content.flash, BytesOf(flash));
    }
    // In milliseconds, whichever is longer: 25 frames per second give 40, but an exposure of 60
    // gives 60.
    content.frameTime = std::max(camera.Sensor().GetExposure(), 1000 / camera.Sensor().GetFrameRate());
    Basis basis(camera);
    // An exposure below its limit wasn't cut short, so the frame rate is left out of the basis.
    // The 0 makes IsCurrent ignore it, as the smaller of any rate and 0 is 0.
    if (camera.Sensor().GetExposure() < camera.Sensor().Chip().Exposures().max) basis.setup.frameRate = 0;
    content.basis = std::move(basis);
    return content;
}

// Another frame rate changes the writes only if it makes room for an exposure that had been cut short.
bool SequencerOwner::IsCurrent(const Content &content) const
{
    // The content must come from Record, which stores a Basis in it.
    const Basis &then = *std::any_cast<Basis>(&content.basis);
    Basis now(camera);
    // With 30 stored, a present rate of 50 is lowered to 30 and matches, while 20 stays 20 and
    // makes the content outdated.
    now.setup.frameRate = std::min(now.setup.frameRate, then.setup.frameRate);
    return now == then;
}

void SequencerOwner::WithTemporarySettings(const std::function<void()> &action)
{
    // The sensor's own call covers only the sensor, so the flash is remembered here and given back
    // on both ways out: as the undo step after a failure, and by the last line after success.
    const FlashOutput::Settings flash = camera.capture.flash.GetSettings();
    const auto giveBack = [&] { camera.capture.flash.Apply(flash); };
    ChangeOrUndo([&] { camera.Sensor().WithTemporarySettings(action); }, giveBack);
    giveBack();
}

} // namespace

std::unique_ptr<sequencer::Camera> CDevice::MakeSequencerOwner()
{
    return std::make_unique<SequencerOwner>(*this);
}
