/*
 * Keeps the features of one simulated camera consistent with each other. Follow carries out what a
 * written feature sets off, such as refitting the area, starting acquisition or running a file
 * operation, then drops the cached plan and wakes those waiting on world.changed. Refresh works
 * out values that depend on the moment or the plan, and RangeOf narrows limits that depend on
 * other features. Unplug and UserSetLoad both go through Load, which fits the area again.
 */
#include "camera.h"
#include "core/errors.h"
#include "table.h"
#include <algorithm>
#include <chrono>
#include <cmath>

namespace standin {

double Now()
{
    return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

struct Camera::Axis {
    const char *offset, *size, *binning, *decimation;
};
// The position in this array is also the index into reductions, found by subtracting pointers, so
// Fit needs one of these elements and not a copy.
const Camera::Axis Camera::axes[] = {{"OffsetX", "Width", "BinningHorizontal", "DecimationHorizontal"},
                                     {"OffsetY", "Height", "BinningVertical", "DecimationVertical"}};

Camera::Camera(const simulation::CameraSettings &settings, const formats::SensorType &type, size_t number)
    : model{type, 1, 1, nullptr}, sensor(settings, model)
{
    AddCameraFeatures(*this, sensor, number);
    // Fit needs the features to exist, and Store comes last so that the Default set holds the
    // fitted area.
    for (const Axis &axis : axes) Fit(axis, 1);
    userSets["Default"] = Store();
}

bool Camera::IsOnNetwork() const { return settings.boardType == networkBoard; }

bool Camera::IsReachable()
{
    // XOR leaves the bits in which the two addresses differ, and the mask keeps those of the
    // network part: any left over means another subnet.
    return !((uint32_t(NumberOf("GevDeviceIPAddress", hostAddress)) ^ hostAddress) & hostMask);
}

void Camera::Release()
{
    controlled = acquiring = false;
    Set("TLParamsLocked", {0});
}

void Camera::Unplug()
{
    life++;
    backAt = Now() + 1;
    sent = 0;
    Release();
    Forget(Life::Passing);
    Load(userSets["Default"]);
    if (NumberOf("GevCurrentIPConfigurationPersistentIP")) {
        Set("GevDeviceIPAddress", Get("GevPersistentIPAddress"));
        Set("GevDeviceSubnetMask", Get("GevPersistentSubnetMask"));
    }
    world.changed.notify_all();
}

// ---- The area

namespace {
// Clamps to the range, then rounds down to a step counted from min: with min 16 and step 8, 45
// becomes 40. A step below 1 counts as 1.
Number OnStep(Number value, const Range &range)
{
    const Number step = std::max<Number>(range.step, 1);
    return range.min + std::floor(std::max<Number>(std::min(value, range.max) - range.min, 0) / step) * step;
}
} // namespace

int Camera::Reduction(const Axis &axis)
{
    return std::max(1, int(NumberOf(axis.binning, 1) * NumberOf(axis.decimation, 1)));
}

Range Camera::RangeOf(const Feature &feature)
{
    Range range = feature.range;
    for (const Axis &axis : axes)
        if (const Feature *size = Find(axis.size);
            size && (&feature == size || feature.name == axis.offset)) {
            // Offset and size share the reduced sensor, so the maximum of one is what the other
            // leaves: 1000 at reduction 2 with OffsetX 100 leaves 400 for Width.
            const Number taken = NumberOf(&feature == size ? axis.offset : axis.size);
            range.max = OnStep(std::floor(size->range.max / Reduction(axis)) - taken, range);
        }
    if (feature.name == "Gain" && !feature.isConfigured && !Get("GainSelector").text.ends_with("All"))
        range.max = 4;
    if (feature.name == "AcquisitionFrameRate" && NumberOf("CoupledTimes")) {
        const double fastest = 1e6 / NumberOf("ExposureTime", 1); // as precise as the limit is reported
        range.max = std::clamp<Number>(fastest, range.min, range.max);
    }
    return range;
}

// When binning or decimation have changed, the area keeps showing the same part of the sensor, as far as it
// can. An area that was as large as possible stays so.
void Camera::Fit(const Axis &axis, int before)
{
    const int now = reductions[&axis - axes] = Reduction(axis);
    const Feature *size = Find(axis.size), *offset = Find(axis.offset);
    if (!size || !offset) return;
    const bool whole = NumberOf(axis.size) >= OnStep(size->range.max / before, size->range);
    // Read before the offset is cleared below. Going from reduction 1 to 2, offset 200 becomes 100
    // and a width of 400 becomes 200.
    const Number first = NumberOf(axis.offset) * before / now;
    // The offset goes to its minimum first, since RangeOf would otherwise cut the new size by the
    // old offset. It is set last, within what the new size leaves.
    Set(axis.offset, {offset->range.min});
    Set(axis.size, {OnStep(whole ? size->range.max : NumberOf(axis.size) * before / now, RangeOf(*size))});
    Set(axis.offset, {OnStep(first, RangeOf(*offset))});
}

void Camera::Load(const std::string &lines)
{
    // Cuts the text at its last line break and loads the rest, which may cut again: three lines
    // become two, then one.
    const auto loadPart = [&] {
        const size_t end = lines.rfind('\n');
        if (NumberOf("LoadsInPart") && end != lines.npos) Load(lines.substr(0, end));
    };
    ChangeOrUndo([&] { Features::Load(lines); }, loadPart);
    // The loaded area is already in reduced pixels, so nothing is scaled. Fit still records the
    // reductions, or the next Follow would take them for a change and scale the area.
    for (const Axis &axis : axes) Fit(axis, Reduction(axis));
    plan.reset();
}

// ---- What follows from reading and writing

bool Camera::LevelOf(const std::string &line)
{
    // A line that isn't an output carries a square wave, high in the first half of each period:
    // with a signal of 2, high for 0.25 s, then low for 0.25 s.
    const bool level = Get("LineMode", line).text == "Output"
                           ? Get("UserOutputValue", Get("LineSource", line).text).number != 0
                           : settings.signal && std::fmod(Now() * settings.signal, 1) < 0.5;
    return level != (Get("LineInverter", line).number != 0);
}

void Camera::Refresh(const std::string &name)
{
    if (name == "LineStatus") Set(name, {Number(LevelOf(Get("LineSelector").text))});
    if (name == "LineStatusAll")
        Set(name, {Number(LevelOf("Line0") | LevelOf("Line1") << 1 | LevelOf("Line2") << 2 |
                          LevelOf("Line3") << 3)});
    if (name == "PayloadSize") Set(name, {Number(GetPlan().shot->Bytes() + NumberOf("AddedBytes"))});
    if (name == "DeviceLinkCalculatedThroughput" && !Find(name)->isConfigured)
        Set(name, {std::floor(GetPlan().shot->Bytes() / GetPlan().frameTime)});
}

void Camera::Follow(const std::string &name)
{
    const std::string &set = Get("UserSetSelector").text;
    if (name.starts_with("Binning") && NumberOf("CoupledBinning"))
        for (const Axis &axis : axes) Set(axis.binning, Get(name));
    for (const Axis &axis : axes)
        if (Reduction(axis) != reductions[&axis - axes]) Fit(axis, reductions[&axis - axes]);
    // A longer exposure can push the rate down, but a shorter one doesn't raise it again.
    if (const Feature *rate = name == "ExposureTime" ? Find("AcquisitionFrameRate") : nullptr)
        Set(rate->name, {std::min(NumberOf(rate->name), RangeOf(*rate).max)});
    if (name == "AcquisitionStart") {
        acquiring = true;
        readyAt = Now();
        // StartDelay counts in milliseconds: 250 puts the first frame no earlier than 0.25 s from
        // now.
        firstAt = NumberOf("StartDelay") ? readyAt + double(NumberOf("StartDelay")) / 1000 : 0;
        lastEdge.reset();
        frames = framesLeft = 0;
    }
    if (name == "AcquisitionStop") acquiring = false;
    if (name == "CounterReset") Set("CounterValue", {0});
    if (name == "UserSetLoad") Load(userSets[userSets.contains(set) ? set : "Default"]);
    if (name == "UserSetSave") {
        Require(set != "Default", Code::badAccess, "The default set can't be written");
        userSets[set] = Store();
    }
    if (name == "FileOperationExecute") OperateFile();
    if (name == "I2COperationExecute") OperateI2c();
    if (name == "FileSelector" || name == "FileOperationExecute")
        Set("FileSize", {Number(files[Get("FileSelector").text].size())});
    if (name == "DeviceReset") Unplug();
    plan.reset();
    world.changed.notify_all();
}

void Camera::OperateFile()
{
    std::string &file = files[Get("FileSelector").text];
    const std::string operation = Get("FileOperationSelector").text, &buffer = Get("FileAccessBuffer").text;
    const size_t length = size_t(NumberOf("FileAccessLength"));
    const Feature *size = Find("FileSize");
    bool done = true;
    if (operation == "Open") {
        Set("FileOpenStatus", Get("FileOpenMode"));
        if (Is("FileOpenMode", "Write")) file.clear();
        placeInFile = 0;
    } else if (operation == "Close") {
        Set("FileOpenStatus", {0, "Close"});
    } else if (!Is("FileOpenStatus", operation)) {
        // FileOpenStatus holds the mode since Open, so a file opened to be read can't be written,
        // nor the other way round.
        done = false;
    } else if (operation == "Read") {
        // The min keeps substr from throwing past the end. With 10 bytes and length 8, reads give
        // 8, 2 and then no bytes, all with Success.
        Set("FileAccessBuffer", {0, file.substr(std::min(placeInFile, file.size()), length)});
        placeInFile += length;
    } else {
        done = size && buffer.size() <= length && file.size() + buffer.size() <= size->range.max;
        if (done) file += buffer;
    }
    Set("FileOperationStatus", {0, done ? "Success" : "Failure"});
}

// One chip is on the bus. A read always gives eight bytes, however many are wanted.
void Camera::OperateI2c()
{
    constexpr int chip = 56; // as on the bus of other simulated cameras
    const bool answers = NumberOf("I2CAddress") == chip, write = Is("I2COperationSelector", "Write");
    Set("I2COperationStatus", {0, answers ? "Ready" : "Timeout"});
    if (!answers) return;
    const uint64_t data = int64_t(NumberOf("I2CData"));
    uint64_t read = 0;
    for (int i = 0; i < 8; i++) {
        // The cast wraps the address, so 255 is followed by 0. The lowest byte of I2CData belongs
        // to the first register.
        uint8_t &value = i2cRegisters[uint8_t(int64_t(NumberOf("I2CRegisterAddress")) + i)];
        if (write && i < NumberOf("I2CDataLength")) value = uint8_t(data >> 8 * i);
        read |= uint64_t(value) << 8 * i;
    }
    if (!write) Set("I2CData", {Number(int64_t(read))});
}

} // namespace standin
