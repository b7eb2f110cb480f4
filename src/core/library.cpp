#include "core/library.h"
#include "core/errors.h"
#include "core/insidecall.h"
#include "core/log.h"
#include "core/settings.h"
#include "oslib/perprocess.h"
#include <pthread.h>
#include <utility>

namespace {

// How many forks lie between the program's first process and this one. Each call compares it: asking the
// system for the process's id would take longer than most calls.
std::atomic<int> generation = 0;
[[maybe_unused]] const int isCounting = ::pthread_atfork(nullptr, nullptr, [] { generation++; });

// A forked child inherits the slots, but not these: threads of its parent may have held them.
struct Locks {
    std::mutex table;                                     // guards the device of every slot
    std::array<FairMutex, CLibrary::maxHandle + 1> calls; // held by an application's call from start to end
};

Locks &TheLocks()
{
    return oslib::PerProcess([] { return new Locks; });
}

} // namespace

CLibrary &CLibrary::Instance()
{
    return oslib::Once([] { return new CLibrary; });
}

CLibrary::CLibrary()
{
    const auto on = [](const char *key, bool otherwise) {
        return settings::ReadDword(key).value_or(otherwise) != 0;
    };
    if (on("LogAPI", false)) apiLog.Open();
    if (on("LogError", false)) errorLog.Open();
    if (on("LogBoardIO", false)) boardIoLog.Open();
    if (on("LogDirectX", false)) displayLog.Open();
    unlockedI2c = on("DisableI2CLock", false);
    parallel = on("OpenMPDefault", true);
    talvoCompatibility = settings::ReadDword("TalvoCompatibilityModeEnabled").value_or(0);
}

std::shared_ptr<CDevice> CLibrary::GetDevice(int handle)
{
    if (handle < 1 || handle > maxHandle || slots[handle].generation != generation) return {};
    std::lock_guard lock(TheLocks().table);
    return slots[handle].device;
}

int CLibrary::Add(std::shared_ptr<CDevice> device)
{
    std::lock_guard lock(TheLocks().table);
    for (int handle = 1; handle <= maxHandle; handle++)
        if (!slots[handle].device) {
            slots[handle].device = std::move(device);
            slots[handle].generation = generation.load();
            return handle;
        }
    return 0;
}

std::shared_ptr<CDevice> CLibrary::Remove(int handle)
{
    std::lock_guard lock(TheLocks().table);
    return std::exchange(slots[handle].device, nullptr);
}

void CLibrary::Abandon() { generation++; }

CameraApiLock::CameraApiLock(int handle) : calls(TheLocks().calls[handle])
{
    {
        const MayBeCancelled mayBeCancelled;
        Require(calls.Take(InsideCallback::WaitLimit()), error::accessDenied);
    }
    device = CLibrary::Instance().GetDevice(handle);
}
