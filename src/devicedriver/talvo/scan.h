// Finds the cameras behind the SDK. Each producer of the SDK has a system, a system has interfaces, and these
// have the cameras. A thread asks systems and interfaces each second. What the SDK reports meanwhile waits in
// an inbox for the end of the question.
#pragma once
#include "devicedriver/camerarecords.h"
#include "devicedriver/talvo/camera.h"
#include "devicedriver/talvo/sdk.h"
#include <list>
#include <map>
#include <thread>

namespace talvo {

// When the process ends, cameras and SDK must be closed before the SDK's own objects are destroyed. It builds
// some of these only with its first capture, so this is called after each start of a capture.
void CloseBeforeSdkEnds();

class Scan {
public:
    static Scan &Instance(); // never destroyed: the SDK's threads may report at any time

    bool Start(); // with the first scan; false: there is no SDK to be had
    void Stop();  // unless somebody holds a camera
    void End();   // of the process: cameras are closed, and it never starts again
    bool IsRunning() const { return running; }
    void Update(); // one scan, now

    // These don't wait for a scan.
    std::vector<devicedriver::CameraRecord> Records() const;
    std::vector<std::shared_ptr<Camera>> Cameras() const;
    std::shared_ptr<Camera> Find(const std::function<bool(const Camera &)> &wanted) const; // or null

    const std::shared_ptr<oslib::CEvent> changed = std::make_shared<oslib::CEvent>();

private:
    // A system or an interface is told from the others by a number, which its callbacks get as their context.
    using Key = uintptr_t;
    struct Origin {
        Key source;     // the system or the interface that has found it
        std::string id; // by which the source reports its loss
        bool operator==(const Origin &) const = default;
    };
    struct Report {
        Origin origin;
        Handle found; // null: it is lost
        int tries = 0;
    };
    struct Source {
        Owned handle;
        Origin origin = {};
        std::shared_ptr<Features> features = nullptr; // of an interface
    };
    using Sources = std::map<Key, Source>;
    struct Listed {
        Origin origin;
        std::shared_ptr<Camera> camera;
        uint32_t DeviceIndex() const { return camera->DeviceIndex(); }
    };
    struct Gone {
        std::weak_ptr<Camera> camera;
        std::string serial;
        uint32_t deviceIndex;
    };

    static void OnFound(Handle descriptor, void *source) noexcept;
    static void OnLost(const char *id, size_t size, void *source) noexcept;
    static void OnChanged(const int32_t *, size_t, void *) noexcept;
    void Post(void *source, std::string_view id, Handle found) noexcept;

    void Close();
    bool IsAnyHeld() const;
    void OpenProducers();
    void OpenSystem(const Owned &producer);
    static void Ask(const Sources &sources);
    void ReadReports(const Sources &sources);
    void AddInterface(Report &report);
    void AddCamera(Report &report);
    void Remove(const Origin &origin);
    uint32_t DeviceIndexFor(const std::string &serial);

    std::mutex starting; // and stopping. The locks are taken in the order in which they stand here
    std::atomic<bool> running = false;
    std::atomic<bool> ended = false;
    std::thread thread;
    oslib::CEvent wake;

    std::mutex scanning;
    Owned sdk;
    std::map<std::string, std::string> producers; // their paths, by transport
    int producerTries = 0;
    Key lastKey = 0;
    Sources systems, interfaces;
    std::list<Report> reports; // out of the inbox, and not yet dealt with

    mutable std::mutex listing; // code that changes what follows holds `scanning`, too
    std::vector<Listed> cameras;
    std::vector<Gone> gone;

    std::mutex reporting;
    std::list<Report> inbox;
};

} // namespace talvo
