// Hot pixels: how they are corrected, and their lists.
#include "api/call.h"
#include "device/facts.h"
#include "device/hotpixels/listfile.h"
#include "device/sensor/timinggenerator.h"

namespace {

using namespace api;
using namespace hotpixels;
using Settings = HotPixels::Settings;
using Bytes = std::span<std::byte>;

// ---- Settings

constexpr auto bySensor = sensor::Prop::HotPixelCorrection;

// The mode that was chosen. Many sensors correct by themselves before anybody asks: that doesn't count here.
uint32_t GetChosenMode(CDevice &camera)
{
    // The sensor's bit is removed only if the chip has a correction of its own that is off now.
    // That happens when SwitchSensorCorrection ended it after SetMode had stored the bit. Where
    // the chip has no such property, the stored bit stands.
    const sensor::Sensor &chip = camera.Sensor().Chip();
    const bool off = chip.Has(bySensor) && !chip.Is(bySensor);
    return camera.hotPixels.GetSettings().mode & ~(off ? uint32_t{VX_HOTPIXEL_BY_SENSOR} : 0U);
}

// If the mode names a list that isn't there, the call fails, but the rest of the mode is in force. A sensor
// that corrects by itself does so from the opening on, and no mode ends that.
void SetMode(CDevice &camera, uint32_t mode, uint32_t threshold)
{
    const sensor::Sensor &chip = camera.Sensor().Chip();
    const bool corrects = mode & VX_HOTPIXEL_BY_SENSOR;
    // A sensor without a correction to switch still accepts the bit if its model corrects by
    // thresholds. Such a model isn't switched below, but is told of the mode by OnHotPixelMode.
    Require(!corrects || chip.Has(bySensor) || chip.GetModel().hotPixels.byThresholds);
    Settings next = camera.hotPixels.GetSettings();
    next.mode = mode;
    // The largest number keeps the present threshold. The rows made by modeRow pass 0, so choosing
    // a mode through vx_HotPixel resets the threshold to 0.
    if (threshold != UINT32_MAX) next.threshold = threshold;
    camera.Change([&] {
        // The settings come first, so that they are in force when the sensor is told of the new
        // mode.
        camera.hotPixels.Apply(next);
        camera.Sensor().OnHotPixelMode();
        if (corrects && chip.Has(bySensor)) camera.Sensor().Set(bySensor, true);
    });
    // The mode in force is compared after the change is complete, so this failure undoes nothing.
    Require(camera.hotPixels.GetSettings().mode == mode, error::unspecified);
}

// The mode is a template argument, so the lambda needs no capture, and one number serves as both
// the command and the mode.
template <uint32_t mode>
constexpr Command modeRow = Row(mode, [](CDevice &camera) { SetMode(camera, mode, 0); });

// This switches only the sensor and leaves the stored mode alone; GetChosenMode makes up for the
// difference.
template <bool on> void SwitchSensorCorrection(CDevice &camera)
{
    Require(camera.Sensor().Chip().Has(bySensor), error::notSupported);
    camera.Sensor().Set(bySensor, on);
}

// Here the sensor's bit tells whether the chip corrects at present, even if no application asked
// for it. vx_SetBadPixelCorrection answers with GetChosenMode alone, so the two can differ.
uint32_t GetMode(CDevice &camera)
{
    return GetChosenMode(camera) | (camera.Sensor().Chip().Is(bySensor) ? VX_HOTPIXEL_BY_SENSOR : 0);
}

// The user's list needs nothing from the camera and is always offered, while the other two depend
// on the board and the chip.
uint32_t GetSupportedModes(CDevice &camera)
{
    const sensor::BoardFacts &board = camera.GetBoardFacts();
    return VX_HOTPIXEL_BY_USER_LIST | (board.IsUsb() || board.IsNetwork() ? VX_HOTPIXEL_BY_CAMERA_LIST : 0) |
           (camera.Sensor().Chip().Has(bySensor) ? VX_HOTPIXEL_BY_SENSOR : 0);
}

template <uint32_t Settings::*member> uint32_t Get(CDevice &camera)
{
    return camera.hotPixels.GetSettings().*member;
}
// The default is read from newly made settings, so it can't drift from the value that a camera
// starts with in Settings.
template <uint32_t Settings::*member> uint32_t GetDefault(CDevice &) { return Settings().*member; }
// The other settings are copied along and stay as they are.
template <uint32_t Settings::*member> void Set(CDevice &camera, uint32_t value)
{
    Settings next = camera.hotPixels.GetSettings();
    next.*member = value;
    camera.hotPixels.Apply(next);
}

// ---- Lists as applications have them: a count, then the pixels

uint16_t CountAt(const void *record)
{
    // Every reading of a list from an application passes through here, so this one check covers a
    // null pointer for all of them.
    CheckPointer(record);
    return *static_cast<const uint16_t *>(record);
}

// An empty list still has its count and takes two bytes.
size_t SizeOfList(size_t count) { return sizeof(uint16_t) + count * sizeof(Pixel); }

// The pixels begin right behind the count, two bytes into the record, and are copied into a list
// of its own. The record must hold as many pixels as its count says; ListIn verifies that where a
// size is known.
List ListAt(const void *record)
{
    const uint16_t count = CountAt(record);
    const auto *pixels = reinterpret_cast<const Pixel *>(static_cast<const uint16_t *>(record) + 1);
    return {pixels, pixels + count};
}

// At most one pixel in 200 may be listed.
List LimitedListAt(CDevice &camera, const void *record)
{
    const sensor::Size size = camera.Sensor().Chip().GetModel().size;
    // The division is by whole numbers: a sensor of 1920 x 1080 may have 2073600 / 200 = 10368
    // pixels listed.
    Require(CountAt(record) <= size.width * size.height / 200);
    return ListAt(record);
}

// The first test makes sure that the count itself lies within the record before it is read. After
// that the size must fit the count exactly, so a record with spare room fails, too.
List ListIn(CDevice &camera, Bytes record)
{
    Require(record.size() >= SizeOfList(0) && record.size() == SizeOfList(CountAt(record.data())));
    return LimitedListAt(camera, record.data());
}

// Turns a missing list into an error. An empty list counts as present and passes.
List Existing(std::optional<List> list)
{
    Require(list.has_value(), error::unspecified);
    return std::move(*list);
}

// The record must have room for the count and all pixels. GetList compares the size beforehand;
// ReadTable gets no size and relies on its caller.
void CopyOut(const List &list, uint16_t *record)
{
    *record = static_cast<uint16_t>(list.size());
    std::ranges::copy(list, reinterpret_cast<Pixel *>(record + 1));
}

sensor::FactoryRules GetFactoryRules(CDevice &camera)
{
    return FactoryRulesOf(camera.Sensor().GetTimingGenerator());
}

using Source = std::optional<List> (*)(CDevice &);
std::optional<List> UserList(CDevice &camera) { return camera.hotPixels.UserList(); }
std::optional<List> CameraList(CDevice &camera) { return camera.hotPixels.CameraList(); }
// The user's list replaces the camera's and isn't merged with it.
std::optional<List> CurrentList(CDevice &camera)
{
    std::optional<List> list = UserList(camera);
    return list ? list : CameraList(camera);
}
// A failure in reading is caught by Attempt and leaves the list empty of a value, so callers can't
// tell a list that can't be read from one that isn't there.
template <Stored which> std::optional<List> StoredList(CDevice &camera)
{
    std::optional<List> list;
    Attempt([&] { list = ReadStored(camera.driver, which, GetFactoryRules(camera)); });
    return list;
}
constexpr Source FactoryList = StoredList<Stored::ByFactory>, AddedList = StoredList<Stored::ByApplication>;

// The list itself is dropped; what counts is whether Existing throws.
template <Source source> void CheckList(CDevice &camera) { Existing(source(camera)); }

template <Source source> void GetCount(CDevice &camera, uint32_t &count)
{
    count = 0; // stays if there is no list
    count = static_cast<uint32_t>(Existing(source(camera)).size());
}

// The size must match exactly, so an application first asks for the count. If the list has changed
// in between, the call fails and writes nothing.
template <Source source> void GetList(CDevice &camera, std::span<uint16_t> record)
{
    const List list = Existing(source(camera));
    Require(record.size_bytes() == SizeOfList(list.size()));
    CopyOut(list, record.data());
}

// An empty list removes the user's list, after which CurrentList falls back to the camera's.
void SetUserList(CDevice &camera, List list)
{
    camera.hotPixels.SetUserList(list.empty() ? std::nullopt : std::optional(std::move(list)));
}

void StoreFactoryList(CDevice &camera, const List &list)
{
    const sensor::FactoryRules rules = GetFactoryRules(camera);
    const auto write = [&] { WriteStored(camera.driver, Stored::ByFactory, list, rules); };
    // Where the list isn't locked, writing is all there is to do. Otherwise the enable command has
    // to precede the write.
    if (!camera.Sensor().Chip().GetModel().hotPixels.listIsLocked) return write();
    camera.driver.SendEnableCommand(true);
    // The sensor is initialized again on both ways out: here if writing fails, and in the next
    // line if it succeeds. A failed write thus doesn't leave the sensor as the enable command put
    // it.
    ChangeOrUndo(write, [&] { camera.Sensor().SensorInitialize(); });
    camera.Sensor().SensorInitialize();
}

// The list that applications store counts only together with the factory's. A camera without a factory's list
// gets an empty one.
void StoreList(CDevice &camera, Bytes record)
{
    // ListIn checks the record before anything is written, so a bad one leaves the stored list
    // intact.
    WriteStored(camera.driver, Stored::ByApplication, ListIn(camera, record));
    if (!ReadStored(camera.driver, Stored::ByFactory)) StoreFactoryList(camera, {});
    // The stored lists are read again, so that the correction works with what the camera now
    // holds.
    camera.hotPixels.LoadCameraList();
}

void EraseStoredList(CDevice &camera)
{
    // The factory's list isn't touched; loading again makes the camera's list follow what is left.
    EraseStored(camera.driver, Stored::ByApplication);
    camera.hotPixels.LoadCameraList();
}

void GetRoom(CDevice &camera, uint32_t &room)
{
    // The caller finds 0 if the question fails, besides getting the error.
    room = 0;
    const auto ask = [&] { room = static_cast<uint32_t>(RoomFor(camera.driver, Stored::ByApplication)); };
    Require(Attempt(ask), error::unspecified);
}

// All but the setting of a list, for vx_SetBadPixelCorrectionTable and vx_SetBadPixelEEPROMList.
template <Source source> Answer ReadTable(CDevice &camera, uint32_t mode, uint16_t *record)
{
    // A null record is fine for the count but not for the list.
    Require(mode == VX_BAD_PIXELS_QUERY_COUNT || (mode == VX_BAD_PIXELS_GET && record));
    const std::optional<List> list = source(camera);
    // A missing list gives -1, which sets it apart from an empty one with 0.
    if (mode == VX_BAD_PIXELS_QUERY_COUNT) return Value(list ? static_cast<int>(list->size()) : -1);
    CopyOut(Existing(list), record);
    return {};
}

// ---- Files. There is no dialog to ask for a missing name, so it fails like a name that leads nowhere

using Path = std::filesystem::path;

// A null name gives an empty path, which the actions then treat as a failure. A name that is too
// long, or that can't be turned into a path, fails as an invalid argument.
template <class Char> Path PathOf(const Char *name)
{
    // The limit counts characters and not bytes, and is higher for the wider type.
    constexpr size_t longest = sizeof(Char) == 1 ? 260 : 516;
    Path path;
    if (!name) return path;
    Require(std::char_traits<Char>::length(name) <= longest && Attempt([&] { path = name; }));
    return path;
}

// If loading fails, the user's list is gone, too.
void Load(CDevice &camera, const Path &path)
{
    const uint16_t sensorId = camera.Sensor().Chip().Id();
    // The list is loaded for this sensor's id, and replaces the present one only after the file
    // has been read.
    ChangeOrUndo([&] { camera.hotPixels.SetUserList(LoadHotpixelList(path, sensorId)); },
                 [&] { camera.hotPixels.SetUserList({}); });
}

// Both a missing name and a missing user's list give the same error.
void Save(CDevice &camera, const Path &path)
{
    Require(!path.empty(), error::unspecified);
    SaveHotpixelList(path, SensorInfoOf(camera.Sensor()), Existing(UserList(camera)));
}

// The action and the type of character are template arguments, so the lambda captures nothing. The
// parameter isn't required, which lets a null name reach PathOf, and its size is ignored, as the
// name ends with a zero.
template <auto action, class Char> constexpr Command ByName(uint32_t number)
{
    return {number, {.needed = false}, [](CDevice &camera, void *name, uint32_t) {
                action(camera, PathOf(static_cast<const Char *>(name)));
            }};
}

// ---- What the adaptive correction has found

template <auto spots> void CountSpots(CDevice &camera, uint32_t *count)
{
    *count = static_cast<uint32_t>((camera.hotPixels.*spots)().size());
}

template <auto spots> void GetSpots(CDevice &camera, std::span<uint32_t> record)
{
    // The spots are fetched once, so that the size check, the count and the pairs agree.
    const HotPixels::Spots all = (camera.hotPixels.*spots)();
    // The record holds the count and two numbers for each spot: three spots need exactly 7
    // numbers. With no spots a record of one number passes this check and fails at the next,
    // unwritten.
    Require(record.size() == 1 + 2 * all.size());
    Require(!all.empty(), error::unspecified);
    auto out = record.begin();
    *out++ = static_cast<uint32_t>(all.size());
    for (const Spot &spot : all) {
        *out++ = static_cast<uint32_t>(spot.x);
        *out++ = static_cast<uint32_t>(spot.y);
    }
}

constexpr Command commands[] = {
    modeRow<VX_HOTPIXEL_OFF>,
    modeRow<VX_HOTPIXEL_BY_CAMERA_LIST>,
    modeRow<VX_HOTPIXEL_BY_USER_LIST>,
    Row<SwitchSensorCorrection<true>>(VX_HOTPIXEL_BY_SENSOR),
    Row<SwitchSensorCorrection<false>>(VX_HOTPIXEL_NOT_BY_SENSOR),
    Row<GetMode>(VX_HOTPIXEL_GET_MODE),
    Row<GetSupportedModes>(VX_HOTPIXEL_GET_MODE_SUPPORTED),

    Row<CheckList<UserList>>(VX_HOTPIXEL_CHECK_USER_LIST),
    Row<GetCount<UserList>>(VX_HOTPIXEL_GET_USER_COUNT),
    Row<GetList<UserList>>(VX_HOTPIXEL_GET_USER_LIST),
    Row(VX_HOTPIXEL_SET_USER_LIST,
        [](CDevice &camera, Bytes list) { SetUserList(camera, ListIn(camera, list)); }),
    ByName<Save, char>(VX_HOTPIXEL_SAVE_USER_LIST),
    ByName<Load, char>(VX_HOTPIXEL_LOAD_USER_LIST),
    ByName<Save, char16_t>(VX_HOTPIXEL_SAVE_USER_LIST_UTF16_NAME),
    ByName<Load, char16_t>(VX_HOTPIXEL_LOAD_USER_LIST_UTF16_NAME),

    Row<CheckList<FactoryList>>(VX_HOTPIXEL_CHECK_FACTORY_LIST),
    Row<GetCount<FactoryList>>(VX_HOTPIXEL_GET_FACTORY_COUNT),
    Row<GetList<FactoryList>>(VX_HOTPIXEL_GET_FACTORY_LIST),
    Row<CheckList<AddedList>>(VX_HOTPIXEL_CHECK_STORED_LIST),
    Row<GetCount<AddedList>>(VX_HOTPIXEL_GET_STORED_COUNT),
    Row<GetList<AddedList>>(VX_HOTPIXEL_GET_STORED_LIST),
    Row<StoreList>(VX_HOTPIXEL_SET_STORED_LIST),
    Row<GetRoom>(VX_HOTPIXEL_GET_STORED_COUNT_MAX),
    Row<EraseStoredList>(VX_HOTPIXEL_ERASE_STORED_LIST),
    Row<GetCount<CameraList>>(VX_HOTPIXEL_GET_CAMERA_COUNT),
    Row<GetList<CameraList>>(VX_HOTPIXEL_GET_CAMERA_LIST),

    Row<Get<&Settings::adaptive>>(VX_HOTPIXEL_GET_ADAPTIVE),
    Row<GetDefault<&Settings::adaptive>>(VX_HOTPIXEL_GET_ADAPTIVE_DEFAULT),
    Row<Set<&Settings::adaptive>>(VX_HOTPIXEL_SET_ADAPTIVE),
    Row<Get<&Settings::adaptiveMode>>(VX_HOTPIXEL_GET_ADAPTIVE_MODE),
    Row<GetDefault<&Settings::adaptiveMode>>(VX_HOTPIXEL_GET_ADAPTIVE_MODE_DEFAULT),
    Row<Set<&Settings::adaptiveMode>>(VX_HOTPIXEL_SET_ADAPTIVE_MODE),
    Row<Get<&Settings::sensitivity>>(VX_HOTPIXEL_GET_SENSITIVITY),
    Row<GetDefault<&Settings::sensitivity>>(VX_HOTPIXEL_GET_SENSITIVITY_DEFAULT),
    Row(VX_HOTPIXEL_GET_SENSITIVITY_MIN, [](CDevice &) { return Adaptive::minSensitivity; }),
    Row(VX_HOTPIXEL_GET_SENSITIVITY_MAX, [](CDevice &) { return Adaptive::maxSensitivity; }),
    Row<Set<&Settings::sensitivity>>(VX_HOTPIXEL_SET_SENSITIVITY),
    Row(VX_HOTPIXEL_FIND_AGAIN, [](CDevice &camera) { camera.hotPixels.FindAgain(false); }),
    Row(VX_HOTPIXEL_FIND_CLUSTERS_AGAIN, [](CDevice &camera) { camera.hotPixels.FindAgain(true); }),
    Row<CountSpots<&HotPixels::Found>>(VX_HOTPIXEL_GET_FOUND_COUNT),
    Row<CountSpots<&HotPixels::Clusters>>(VX_HOTPIXEL_GET_CLUSTER_COUNT),
    Row<GetSpots<&HotPixels::Found>>(VX_HOTPIXEL_GET_FOUND_LIST),
    Row<GetSpots<&HotPixels::Clusters>>(VX_HOTPIXEL_GET_CLUSTER_LIST),
};

// A camera module repairs its pixels itself.
void RefuseModule(CDevice &camera) { Require(!camera.Sensor().GetModule(), error::notSupportedByCamera); }

} // namespace

int vx_HotPixel(uint32_t handle, uint32_t command, void *parameter, uint32_t size)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        // The mode can be asked of a module as well; every other command is refused before it is
        // looked up.
        if (command != VX_HOTPIXEL_GET_MODE) RefuseModule(camera);
        RunCommand(commands, {.unknown = error::invalidParameter}, camera, command, parameter, size);
    });
}

int vx_SetBadPixelCorrection(uint32_t handle, uint32_t mode, uint32_t threshold)
{
    return Call(__func__, handle, [=](CDevice &camera) -> Answer {
        const Settings &now = camera.hotPixels.GetSettings();
        // The queries come before the refusal, so a module answers them and refuses only the
        // setting.
        if (mode == VX_QUERY) return Value(static_cast<int>(GetChosenMode(camera)));
        if (mode == VX_BAD_PIXELS_QUERY_THRESHOLD) return Value(static_cast<int>(now.threshold));
        if (mode == VX_BAD_PIXELS_QUERY_RESERVED) return Value(0);
        RefuseModule(camera);
        SetMode(camera, mode, threshold);
        return {};
    });
}

int vx_SetBadPixelCorrectionTable(uint32_t handle, uint32_t mode, uint16_t *list)
{
    return Call(__func__, handle, [=](CDevice &camera) -> Answer {
        // Here even the queries are refused for a module, unlike in vx_SetBadPixelCorrection.
        RefuseModule(camera);
        if (mode != VX_BAD_PIXELS_SET) return ReadTable<CurrentList>(camera, mode, list);
        // No size comes with the list, so its own count is what there is to go by. LimitedListAt
        // holds that count to the limit for the sensor.
        SetUserList(camera, LimitedListAt(camera, list));
        return {};
    });
}

int vx_SetBadPixelEEPROMList(uint32_t handle, uint32_t mode, uint16_t *list)
{
    return Call(__func__, handle, [=](CDevice &camera) -> Answer {
        RefuseModule(camera);
        if (mode != VX_BAD_PIXELS_SET) return ReadTable<FactoryList>(camera, mode, list);
        // The bound is the room that the factory's rules give, not the share of the sensor's
        // pixels that limits other lists.
        Require(CountAt(list) <= GetFactoryRules(camera).room);
        StoreFactoryList(camera, ListAt(list));
        // This is reached only if storing succeeded. The camera's list is then set straight from
        // the caller's record, without reading the stored lists back.
        camera.hotPixels.SetCameraList(ListAt(list));
        return {};
    });
}

int vx_LoadBadPixelCorrectionTable(uint32_t handle, const char *name)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        RefuseModule(camera);
        // A null name becomes an empty path, and the attempt to load it costs the user's list like
        // any other failed one.
        Load(camera, PathOf(name));
    });
}

int vx_SaveBadPixelCorrectionTable(uint32_t handle, const char *name)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        RefuseModule(camera);
        // Only the user's list is saved, even while the camera's list is the one in use.
        Save(camera, PathOf(name));
    });
}
