// The one library object: the handle table, and the switches of the whole process.
#pragma once
#include "core/fairmutex.h"
#include <array>
#include <atomic>
#include <memory>
#include <mutex>

class CDevice;

class CLibrary {
public:
    static constexpr int maxHandle = 127;

    // Built on first use, which also opens the logs. It starts no thread, and is never destroyed: threads of
    // the application may still call while the process ends.
    static CLibrary &Instance();

    // The camera of a handle, without the handle's lock; null when this process has opened none.
    std::shared_ptr<CDevice> GetDevice(int handle);
    // Puts a camera into the lowest free slot; the slot's number is the camera's handle. 0: none is free.
    int Add(std::shared_ptr<CDevice> device);
    std::shared_ptr<CDevice> Remove(int handle);
    // For the end of a process whose threads may hold locks for good: its calls find no cameras any more.
    void Abandon();

    std::atomic<bool> reportErrors = false;       // vx_SetErrorReport
    std::atomic<bool> checkImageCrc = false;      // compare each image with the checksum behind it
    std::atomic<bool> parallel = true;            // conversions use the helper threads
    std::atomic<uint32_t> talvoCompatibility = 0; // not 0: cameras behind the Talvo SDK are wanted
    std::atomic<bool> unlockedI2c = false;        // transfers of the application don't take the handle's lock

    // Closes all cameras of this process; null until one was opened. An outside SDK can't be closed
    // while one of its cameras is open, so its driver calls this when the process ends.
    std::atomic<void (*)()> closeCameras = nullptr;

private:
    struct Slot {
        // Which process opened the camera. A forked child inherits the cameras of its parent without
        // their threads, and perhaps with locks that nobody will release: for the child they don't exist.
        std::atomic<int> generation = 0;
        std::shared_ptr<CDevice> device;
    };

    CLibrary();

    std::array<Slot, maxHandle + 1> slots;
};

// Holds a handle's lock: for one call of the application, or while the camera itself comes or goes.
class CameraApiLock {
public:
    explicit CameraApiLock(int handle);
    ~CameraApiLock() { calls.Release(); }
    CameraApiLock(const CameraApiLock &) = delete;

    explicit operator bool() const { return device != nullptr; }
    CDevice &operator*() const { return *device; }
    CDevice *operator->() const { return device.get(); }

private:
    FairMutex &calls;
    std::shared_ptr<CDevice> device;
};
