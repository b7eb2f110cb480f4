/*
 * Keeps a list of cameras in step with what the SDK reports. Start loads the SDK, makes the first
 * scan and leaves a thread that calls Update each second, or sooner when woken. The SDK's
 * callbacks only fill an inbox or wake that thread; Update asks the sources and then turns the
 * reports into interfaces and cameras. Each handle keeps the one it came from open, from camera to
 * interface, system, producer and SDK. Stop gives way to anybody who holds a camera, while End
 * closes everything when the process ends.
 */
#include "devicedriver/talvo/scan.h"
#include "core/insidecall.h"
#include "core/library.h"
#include "oslib/perprocess.h"
#include "oslib/thread.h"
#include <algorithm>
#include <cstring>
#include <future>

using namespace std::chrono_literals;

namespace talvo {
namespace {

constexpr uint64_t answerTime = 100; // ms
// The SDK reports everything once. What fails then is tried again with the next scans.
constexpr int maxTries = 3;

bool IsOurs(const auto &vendorOf, Handle descriptor)
{
    return Text(vendorOf, descriptor).starts_with("ORVO");
}

// Has to be the text that the lost callback reports, since Remove finds its target by comparing
// the two.
std::string IdOf(const auto &toModule, Handle descriptor)
{
    return Text(api.ModuleDescriptor_GetID, Get<Handle>(toModule, descriptor));
}

// The same handle. Until it is given back, the callback gets its reports. The SDK gives callbacks any number,
// also 0.
Owned Listen(Owned object, const auto &enter, const auto &leave, auto callback, uintptr_t context)
{
    const Handle handle = object.get();
    Handle entered = nullptr;
    Call(enter, handle, callback, reinterpret_cast<void *>(context), &entered);
    // Ends the reports before the object itself is let go, so the callback is taken back while the
    // handle is still open. `leave` is kept by reference and has to outlive the handle, so it
    // can't be a temporary.
    return {handle, [&leave, entered, object](Handle dying) mutable {
                CallQuietly(leave, dying, entered);
                object.reset();
            }};
}

// Static objects are destroyed in the reverse order of their making. Several of these are made at
// different moments; the latest does the work in End, and the others find it done.
struct EndOfSdk {
    ~EndOfSdk() { Scan::Instance().End(); }
};

} // namespace

void CloseBeforeSdkEnds() { static const EndOfSdk afterFirstCapture; }

Scan &Scan::Instance()
{
    return oslib::PerProcess([] { return new Scan; });
}

// ---- Start and end

bool Scan::Start()
{
    std::lock_guard lock(starting);
    if (running || ended) return running;
    const oslib::NoSignals noSignals; // the SDK starts threads of its own
    const auto start = [this] {
        {
            std::lock_guard scan(scanning);
            sdk = Initialize();
            if (!sdk) return;
            producerTries = maxTries;
        }
        static const EndOfSdk afterLoading;
        Update();
        static const EndOfSdk afterFirstScan;
        // Set before the thread starts, since its loop ends as soon as it finds this false.
        running = true;
        thread = oslib::StartThread([this] {
            for (wake.WaitFor(1s); running; wake.WaitFor(1s)) Update();
        });
        changed->Set();
    };
    if (!Attempt(start)) Close();
    return running;
}

void Scan::Stop()
{
    std::lock_guard lock(starting);
    {
        // Cameras() looks at `running` under the same lock, so nobody can get a camera between the
        // test and the change. The lock is let go before Close, because Remove takes it again.
        std::lock_guard list(listing);
        if (!running || IsAnyHeld()) return;
        running = false; // nobody gets a camera any more
    }
    Close();
}

// Called with `listing` held. The list itself has one reference to each camera, so a second one
// means a holder. A lost camera has left the list and is held for as long as its weak pointer
// lives.
bool Scan::IsAnyHeld() const
{
    return std::ranges::any_of(cameras, [](const Listed &row) { return row.camera.use_count() > 1; }) ||
           std::ranges::any_of(gone, [](const Gone &row) { return !row.camera.expired(); });
}

void Scan::Close()
{
    running = false;
    wake.Set();
    // The thread takes `scanning` in Update, so waiting for it with that lock held could last
    // forever. It was woken so that it doesn't sleep out its second.
    if (thread.joinable()) thread.join();
    std::lock_guard lock(scanning);
    while (!interfaces.empty()) Remove(Origin(interfaces.begin()->second.origin));
    // Interfaces and their cameras have gone before; systems and the SDK follow, from the inside
    // out. The paths in `producers` are forgotten too, or the next Start would take these
    // producers for open ones.
    systems.clear();
    producers.clear();
    sdk.reset();
}

// Other threads of the application may be opening cameras, so these are closed until none is held.
void Scan::End()
{
    // The thread is tested before the exchange, so a call that is turned away leaves `ended` false
    // and a later one can still do the work.
    if (InsideCall::IsThisThread() || ended.exchange(true)) return;
    {
        // Waits for a Start that passed its test before `ended` was set. Those that come later see
        // it and do nothing.
        std::lock_guard lock(starting);
    }
    for (const auto limit = std::chrono::steady_clock::now() + 2s; running;) {
        if (const auto closeCameras = CLibrary::Instance().closeCameras.load()) closeCameras();
        Stop();
        if (std::chrono::steady_clock::now() > limit) break;
        if (running) std::this_thread::sleep_for(1ms);
    }
    std::lock_guard lock(starting);
    Close();
}

// ---- The SDK's reports. It may hold locks of its own.

void Scan::OnFound(Handle descriptor, void *source) noexcept
{
    // The id is read later, in the scan, so that the callback makes no calls back into the SDK. A
    // null descriptor must not get into the inbox, where it would mean a loss.
    if (descriptor) Instance().Post(source, "", descriptor);
}

void Scan::OnLost(const char *id, size_t size, void *source) noexcept
{
    if (id && size)
        Instance().Post(source, {id, ::strnlen(id, std::min(size - 1, outside::longestText))}, {});
}

// What has changed doesn't matter, as the next scan refreshes all cameras.
void Scan::OnChanged(const int32_t *, size_t, void *) noexcept { Instance().wake.Set(); }

void Scan::Post(void *source, std::string_view id, Handle found) noexcept
{
    Attempt([&] {
        std::lock_guard lock(reporting);
        inbox.push_back({{reinterpret_cast<Key>(source), std::string(id)}, found});
    });
}

// ---- One scan

void Scan::Update()
{
    std::lock_guard lock(scanning);
    if (!sdk) return;
    const oslib::NoSignals noSignals; // for the SDK's threads and those of Ask
    // Success sets this to 0 and each failure takes one off, so producers are looked for in at
    // most three scans after a start.
    if (producerTries > 0) producerTries = Attempt([this] { OpenProducers(); }) ? 0 : producerTries - 1;
    Attempt([this] {
        // Systems come first, so that an interface they report is opened and asked for its cameras
        // in the same scan.
        for (const auto *sources : {&systems, &interfaces}) {
            Ask(*sources);
            ReadReports(*sources);
        }
    });
    for (const Listed &row : cameras)
        Attempt([&] {
            if (row.camera->Refresh()) changed->Set();
        });
}

// Opens one producer of the SDK's maker for each transport. A file that fails doesn't keep the others out.
void Scan::OpenProducers()
{
    bool whole = true;
    std::map<std::string, std::pair<std::string, Owned>> byName;
    Call(api.EnvironmentInspector_UpdateCTIPaths);
    const auto count = Get<uint64_t>(api.EnvironmentInspector_GetNumCTIPaths);
    for (uint64_t index = 0; index < count; index++) {
        const std::string path = Text(api.EnvironmentInspector_GetCTIPath, index);
        if (std::ranges::count(producers, path, [](const auto &row) { return row.second; })) continue;
        whole &= Attempt([&] {
            const auto made = Get<Handle>(api.ProducerLibrary_Construct, path.c_str(), path.size() + 1);
            const Owned producer = Own(made, api.ProducerLibrary_Destruct, sdk);
            const auto system = Get<Handle>(api.ProducerLibrary_GetSystem, made);
            if (!IsOurs(api.SystemDescriptor_GetVendorName, system)) return;
            std::string name = Text(api.SystemDescriptor_GetCTIFileName, system);
            for (char &letter : name) letter = static_cast<char>(std::tolower(uint8_t(letter)));
            byName[name] = {path, producer};
        });
    }
    for (const std::string transport : {"gev", "u3v"})
        for (const char *ending : {"gentl.cti", "gentlk.cti"}) {
            // The file ending in gentl.cti comes first. The other one is used only if the first is
            // absent or couldn't be opened, so a transport never gets two systems.
            const auto file = byName.find("orvo_" + transport + ending);
            if (file == byName.end() || producers.contains(transport)) continue;
            whole &= Attempt([&] {
                OpenSystem(file->second.second);
                producers[transport] = file->second.first;
            });
        }
    Require(whole, error::unspecified);
}

void Scan::OpenSystem(const Owned &producer)
{
    // Callbacks get this number and not a pointer, so a late report can't lead to an object that
    // is gone. Numbers start at 1, which leaves 0 for "none" in Remove.
    const Key key = ++lastKey;
    const auto descriptor = Get<Handle>(api.ProducerLibrary_GetSystem, producer.get());
    Owned system =
        Own(Get<Handle>(api.SystemDescriptor_OpenSystem, descriptor), api.System_Destruct, producer);
    system = Listen(system, api.System_RegisterInterfaceFoundCallback,
                    api.System_UnregisterInterfaceFoundCallback, &OnFound, key);
    system = Listen(system, api.System_RegisterInterfaceLostCallback,
                    api.System_UnregisterInterfaceLostCallback, &OnLost, key);
    systems[key] = {system};
}

// Asks all sources at once, since each waits for answers. At the end the futures wait for their threads, and
// drop what these have thrown.
void Scan::Ask(const Sources &sources)
{
    const auto ask = [](const Source &source) {
        if (!source.features) return Call(api.System_UpdateInterfaces, source.handle.get(), answerTime);
        const auto hold = source.features->Hold();
        Call(api.Interface_UpdateDevices, source.handle.get(), answerTime);
    };
    std::vector<std::future<void>> questions;
    // The threads get references into the map. It doesn't change meanwhile, since reports wait in
    // the inbox.
    for (const auto &row : sources)
        questions.push_back(std::async(std::launch::async, ask, std::cref(row.second)));
}

void Scan::ReadReports(const Sources &sources)
{
    {
        std::lock_guard lock(reporting);
        reports.splice(reports.end(), inbox);
    }
    // Cameras get the same numbers each time, whichever interface has answered first.
    reports.sort(
        [](const Report &one, const Report &other) { return one.origin.source < other.origin.source; });
    for (auto report = reports.begin(); report != reports.end();) {
        const Key source = report->origin.source;
        // Keys aren't used twice, so a report from a closed source finds no match and is dropped.
        // One from a source of the other kind stays for the pass over that kind.
        bool done = !systems.contains(source) && !interfaces.contains(source);
        if (sources.contains(source)) {
            if (!report->found) {
                Remove(report->origin);
                const auto isOutdated = [&](const Report &old) { return old.origin == report->origin; };
                // Drops earlier finds of the same thing that are still waiting for another try, or
                // later scans would try to open what is gone. They can be matched because the
                // first try has filled in their id, and the stable sort has kept the reports of
                // one source in order.
                reports.erase(std::remove_if(reports.begin(), report, isOutdated), report);
            }
            const auto add = &sources == &systems ? &Scan::AddInterface : &Scan::AddCamera;
            // A loss is dealt with at once. A find that fails stays in the list for the next scan,
            // until its third failure.
            done = !report->found || Attempt([&] { (this->*add)(*report); }) || ++report->tries == maxTries;
        }
        report = done ? reports.erase(report) : std::next(report);
    }
}

void Scan::AddInterface(Report &report)
{
    report.origin.id = IdOf(api.InterfaceDescriptor_ToModuleDescriptor, report.found);
    if (std::ranges::count(interfaces, report.origin, [](const auto &row) { return row.second.origin; }))
        return;
    const Key key = ++lastKey;
    const auto opened = Get<Handle>(api.InterfaceDescriptor_OpenInterface, report.found);
    Owned interface = Own(opened, api.Interface_Destruct, systems.at(report.origin.source).handle);
    interface = Listen(interface, api.Interface_RegisterDeviceFoundCallback,
                       api.Interface_UnregisterDeviceFoundCallback, &OnFound, key);
    interface = Listen(interface, api.Interface_RegisterDeviceLostCallback,
                       api.Interface_UnregisterDeviceLostCallback, &OnLost, key);
    const auto features = std::make_shared<Features>(Get<Handle>(api.Interface_ToModule, opened), interface);
    interfaces[key] = {interface, report.origin, features};
}

void Scan::AddCamera(Report &report)
{
    report.origin.id = IdOf(api.DeviceDescriptor_ToModuleDescriptor, report.found);
    if (std::ranges::count(cameras, report.origin, &Listed::origin)) return;
    if (!IsOurs(api.DeviceDescriptor_GetVendorName, report.found)) return;
    const Source &interface = interfaces.at(report.origin.source);
    // The descriptor isn't owned by itself: it shares the ownership of the interface, which thus
    // stays open as long as the camera needs it.
    const Owned descriptor =
        Listen(Owned(interface.handle, report.found), api.DeviceDescriptor_RegisterInformationChangedCallback,
               api.DeviceDescriptor_UnregisterInformationChangedCallback, &OnChanged, report.origin.source);
    auto camera = std::make_shared<Camera>(descriptor, interface.features);
    std::lock_guard lock(listing);
    camera->deviceIndex = DeviceIndexFor(camera->serial);
    const auto place = std::ranges::upper_bound(cameras, camera->deviceIndex, {}, &Listed::DeviceIndex);
    cameras.insert(place, {report.origin, std::move(camera)});
    changed->Set();
}

// Removes a camera, or an interface with all its cameras.
void Scan::Remove(const Origin &origin)
{
    const auto interface =
        std::ranges::find(interfaces, origin, [](const auto &row) { return row.second.origin; });
    // If the origin is that of a camera, this is 0, which matches no camera's source, so only that
    // one camera goes.
    const Key whole = interface == interfaces.end() ? 0 : interface->first;
    std::vector<std::shared_ptr<Camera>> lost; // their end calls the SDK: not under the lock
    {
        std::lock_guard lock(listing);
        for (const auto &[from, camera] : cameras) {
            if (from != origin && from.source != whole) continue;
            lost.push_back(camera);
            gone.push_back({camera, camera->serial, camera->deviceIndex});
            camera->lost = true;
        }
        std::erase_if(cameras, [](const Listed &row) { return row.camera->IsLost(); });
    }
    if (!lost.empty()) changed->Set();
    if (whole) interfaces.erase(interface);
}

// The index of a camera that was just found: the one it had before, if a driver still holds that camera;
// else the lowest that is free.
uint32_t Scan::DeviceIndexFor(const std::string &serial)
{
    std::erase_if(gone, [](const Gone &row) { return row.camera.expired(); });
    const auto isListed = [this](uint32_t index) {
        return std::ranges::count(cameras, index, &Listed::DeviceIndex);
    };
    for (const Gone &row : gone)
        if (row.serial == serial && !isListed(row.deviceIndex)) return row.deviceIndex;
    // Numbers of lost cameras that are still held are skipped as well. With 1 and 3 listed and 2
    // lost but held, a new camera gets 4; once 2 is given back, it would get 2.
    uint32_t index = 1;
    while (isListed(index) || std::ranges::count(gone, index, &Gone::deviceIndex)) index++;
    return index;
}

// ---- What it has found

std::vector<devicedriver::CameraRecord> Scan::Records() const
{
    std::vector<devicedriver::CameraRecord> records;
    std::lock_guard lock(listing);
    for (const Listed &row : cameras) records.push_back(row.camera->Describe());
    return records;
}

std::vector<std::shared_ptr<Camera>> Scan::Cameras() const
{
    std::vector<std::shared_ptr<Camera>> all;
    std::lock_guard lock(listing);
    // Empty unless the scan is running, so also during the first scan. The copies count as holding
    // the cameras, and Stop does nothing while one of them lives.
    if (running) std::ranges::transform(cameras, std::back_inserter(all), &Listed::camera);
    return all;
}

std::shared_ptr<Camera> Scan::Find(const std::function<bool(const Camera &)> &wanted) const
{
    // Goes through a copy of the list, so `wanted` runs without the lock and may take its time.
    for (const auto &camera : Cameras())
        if (wanted(*camera)) return camera;
    return nullptr;
}

} // namespace talvo
