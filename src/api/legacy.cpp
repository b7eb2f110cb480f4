// Exports of former hardware: they check the handle and write the log as all do, and give a fixed answer.
#include "api/call.h"

namespace {

using namespace api;

// The refusal is raised inside the function given to Call, so it takes the same way back to the
// caller as the failure of a working command. Exports that name no code answer with
// invalidParameter.
int Refuse(const char *name, uint32_t handle, KEM_RETURN_CODE code = error::invalidParameter)
{
    return Call(name, handle, [=](CDevice &) { Fail(code); });
}

// Shares the path of Refuse and changes only the code, so that an application can tell an absent
// memory board from a bad argument.
int WithoutBoard(const char *name, uint32_t handle) { return Refuse(name, handle, error::noMemoryBoard); }

// Answers a query with a constant and refuses every other value.
int OnlyQuery(const char *name, uint32_t handle, bool query, int value)
{
    // The export has already compared its argument, and only the outcome arrives here. Require has
    // to stay ahead of Value: otherwise an attempt to set something would get the constant back as
    // if it had been accepted.
    return Call(name, handle, [=](CDevice &) {
        Require(query);
        return Value(value);
    });
}

} // namespace

// clang-format off
int vx_GetCurrentField(uint32_t handle)        { return Refuse(__func__, handle); }
int vx_GetIRQ(uint32_t handle)                 { return Refuse(__func__, handle); }
int vx_GetPciSlot(uint32_t handle)             { return Refuse(__func__, handle); }
int vx_OvlSurfaceOffWhileMove(uint32_t handle) { return Refuse(__func__, handle); }
int vx_ScaleDDOverlay(uint32_t handle)         { return Refuse(__func__, handle); }
int vx_SetDecimationMode(uint32_t handle)      { return Refuse(__func__, handle); }
int vx_SetHorFilter(uint32_t handle)           { return Refuse(__func__, handle); }
int vx_SetKeyOffset(uint32_t handle)           { return Refuse(__func__, handle); }
int vx_SetParentHwnd(uint32_t handle)          { return Refuse(__func__, handle); }
int vx_SetPassthrough(uint32_t handle)         { return Refuse(__func__, handle); }
int vx_SetSync(uint32_t handle)                { return Refuse(__func__, handle); }
int vx_SetToggleMode(uint32_t handle)          { return Refuse(__func__, handle); }
int vx_SetUpdateMode(uint32_t handle)          { return Refuse(__func__, handle); }
int vx_SetVertFilter(uint32_t handle)          { return Refuse(__func__, handle); }
int vx_SetVideoSize(uint32_t handle)           { return Refuse(__func__, handle); }
int vx_Watchdog(uint32_t handle)               { return Refuse(__func__, handle); }
int vx_WatchdogTime(uint32_t handle)           { return Refuse(__func__, handle); }
// This export and the next depart from the default code and report notCompleted.
int vx_SPIExchangeBuffer(uint32_t handle)      { return Refuse(__func__, handle, error::notCompleted); }
int vx_WriteDACRegister(uint32_t handle)       { return Refuse(__func__, handle, error::notCompleted); }
// The empty function makes this a success without effect, unlike its neighbours, which refuse.
int vx_SetDisplaySize(uint32_t handle)         { return Call(__func__, handle, [](CDevice &) {}); }

int vx_SetHue(uint32_t handle, uint32_t value)       { return OnlyQuery(__func__, handle, value == VX_QUERY, 0); }
int vx_SetSyncLevel(uint32_t handle, uint32_t value) { return OnlyQuery(__func__, handle, value == VX_QUERY, 0); }
int vx_ShowColorBars(uint32_t handle, uint32_t value){ return OnlyQuery(__func__, handle, value == VX_QUERY, 0); }
// The constant is 3 here, while the other queries of this group answer 0.
int vx_SetVideoMode(uint32_t handle, uint32_t value) { return OnlyQuery(__func__, handle, value == VX_QUERY, 3); }
// This is a bit test, not a comparison: VX_QUERY combined with further bits still counts as a
// query, whereas the exports above accept the exact value alone.
int vx_SetVideoCrossbar(uint32_t handle, uint32_t value) { return OnlyQuery(__func__, handle, value & VX_QUERY, 0); }
int vx_SetVideoInput(uint32_t handle, uint32_t value)
{
    // Zero passes along with the query, so selecting input 0 succeeds and returns 0, while
    // selecting input 1 is refused.
    return OnlyQuery(__func__, handle, value == VX_QUERY || value == 0, 0);
}
int vx_SetScaler(uint32_t handle, float factor)
{
    // Both factors are compared exactly, which is dependable because a float holds 0 and 1000
    // without rounding. A factor of 999.5 is refused.
    return OnlyQuery(__func__, handle, factor == 0.0F || factor == 1000.0F, 0);
}

int vx_DSPCheckMemory(uint32_t handle)          { return WithoutBoard(__func__, handle); }
int vx_DownloadDSPFirmware(uint32_t handle)     { return WithoutBoard(__func__, handle); }
int vx_GetLastMemorySequence(uint32_t handle)   { return WithoutBoard(__func__, handle); }
int vx_GetMemorySequenceWindow(uint32_t handle) { return WithoutBoard(__func__, handle); }
int vx_GetMemoryStatus(uint32_t handle)         { return WithoutBoard(__func__, handle); }
int vx_GetNumberOfMemoryImages(uint32_t handle) { return WithoutBoard(__func__, handle); }
int vx_MemoryFreezeVideo(uint32_t handle)       { return WithoutBoard(__func__, handle); }
int vx_ResetMemory(uint32_t handle)             { return WithoutBoard(__func__, handle); }
int vx_TestMemory(uint32_t handle)              { return WithoutBoard(__func__, handle); }
int vx_TransferImage(uint32_t handle)           { return WithoutBoard(__func__, handle); }
int vx_TransferMemorySequence(uint32_t handle)  { return WithoutBoard(__func__, handle); }
// clang-format on

int vx_IsMemoryBoardConnected(uint32_t handle, uint32_t *connected)
{
    return Call(__func__, handle, [=](CDevice &) {
        // A null pointer is tolerated: the call then succeeds and stores nothing. Otherwise the
        // answer is 0, for no board.
        if (connected) *connected = 0;
    });
}

int vx_SetMemoryMode(uint32_t handle, int32_t mode)
{
    // Mode 0 succeeds and changes nothing. Clearing bit 0 before the comparison lets both VX_QUERY
    // and VX_QUERY + 1 through. Mode 1 becomes 0 by the same masking, matches neither case and
    // fails with noMemoryBoard.
    return Call(__func__, handle,
                [=](CDevice &) { Require(mode == 0 || (mode & ~1) == VX_QUERY, error::noMemoryBoard); });
}
