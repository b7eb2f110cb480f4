// The switches of the whole library, and those of its drivers.
#include "api/call.h"
#include "core/settings.h"
#include "device/parameterchoices.h"
#include "devicedriver/networkrecords.h"
#include <algorithm>

namespace {

using namespace api;
using namespace devicedriver;

// Whether the driver took the request.
bool TryDriver(Technology::Code technology, Request request, Word &word)
{
    return Attempt([&] { CCameraList::Instance().Control(technology, request, word); });
}

// The record is a copy that the driver may fill in, and the copy is returned; for requests that
// only set something the result is ignored. A failure is not caught here, in contrast to
// TryDriver.
template <class Type> Type AskNetworkDriver(Request request, Type record)
{
    CCameraList::Instance().Control(Technology::Network, request, record);
    return record;
}

// One request both sets and asks. With networkmode::ask the word carries the question in and the
// mode out; the setter sends on or off and ignores what comes back.
uint32_t ExchangeNetworkMode(uint32_t mode)
{
    Word word{mode};
    Require(TryDriver(Technology::Network, Request::NetworkMode, word), error::unspecified);
    return word.value;
}

void SetNetworkWords(CLibrary &, const std::array<uint32_t, 2> &words)
{
    // The second word is raised to at least 100, the first is passed on unchanged: 5 and 20 are
    // sent as 5 and 100.
    AskNetworkDriver(Request::NetworkWords, std::array{words[0], std::max(words[1], 100U)});
}

void UpdateAdapters(CLibrary &)
{
    CCameraList::Instance().Control(Technology::Network, Request::UpdateAdapters, {});
}

void SetParallel(CLibrary &library, uint32_t on)
{
    Require(on <= 1, error::notSupported);
    // Changes the running library only and writes no setting. Conversions read this switch each
    // time they build their description for the engine.
    library.parallel = on == 1;
}

void SetIpo(CLibrary &, uint32_t on)
{
    Require(on <= 1);
    // The setting is stored the other way round: switching on writes 0, switching off writes 1.
    // The matching query therefore compares with 0, and a missing setting counts as on.
    Require(Attempt([=] { settings::WriteDword("NoIPO", !on); }), error::unspecified);
}

void SetTalvo(CLibrary &library, uint32_t mode)
{
    // The setting is written before the running value changes, so a write that fails leaves the
    // library as it was. VX_CONFIGURATION_SET_TALVO_ONCE changes the running value alone.
    settings::WriteDword("TalvoCompatibilityModeEnabled", mode);
    library.talvoCompatibility = mode;
}

// What the commands below can switch, one bit each; bit 1 stands for parallel conversions.
constexpr uint32_t supported = 0x101F;

// A processor's idle states belong to the administrator of the system.
void RefuseIdleStates(CLibrary &, uint32_t) { Fail(error::notOnThisSystem); }
// Together with Zero this gives the old command numbers a fixed answer, where a number missing
// from the table would be reported as an invalid parameter.
void Refuse(CLibrary &, uint32_t *) { Fail(error::notSupported); }
uint32_t Zero(CLibrary &) { return 0; }

// A setting that was never written isn't an error: it reads as the given fallback, or as 0 without
// one.
uint32_t Setting(const char *key, uint32_t otherwise = 0)
{
    return settings::ReadDword(key).value_or(otherwise);
}

// Named once because the set row and the get row must use the same key.
constexpr const char *memoryCompatibility = "ImageMemoryCompatibilityMode";

// clang-format off
constexpr CommandOf<CLibrary &> commands[] = {
    Row(VX_CONFIGURATION_GET_SUPPORTED, [](CLibrary &, uint32_t *bits) { *bits = supported; }),
    Row<RefuseIdleStates>(VX_CONFIGURATION_GET_IDLE_STATES),
    Row<RefuseIdleStates>(VX_CONFIGURATION_SET_IDLE_DISABLED),
    Row<RefuseIdleStates>(VX_CONFIGURATION_GET_IDLE_DISABLED),
    Row(VX_CONFIGURATION_GET_PARALLEL, [](CLibrary &library) -> uint32_t { return library.parallel; }),
    Row<SetParallel>(VX_CONFIGURATION_SET_PARALLEL),
    Row(VX_CONFIGURATION_GET_PARALLEL_DEFAULT,
        [](CLibrary &) -> uint32_t { return Setting("OpenMPDefault", 1) != 0; }),
    Row(VX_CONFIGURATION_SET_INITIAL_SET, [](CLibrary &, uint32_t set) { parameters::ChooseInitialSet(set); }),
    Row(VX_CONFIGURATION_GET_INITIAL_SET, [](CLibrary &) { return parameters::InitialSet(); }),
    Row(VX_CONFIGURATION_GET_IPO, [](CLibrary &) -> uint32_t { return Setting("NoIPO") == 0; }),
    Row<SetIpo>(VX_CONFIGURATION_SET_IPO),
    Row(VX_CONFIGURATION_SET_NETWORK_MODE,
        [](CLibrary &, uint32_t on) { ExchangeNetworkMode(on == 1 ? networkmode::on : networkmode::off); }),
    Row(VX_CONFIGURATION_GET_NETWORK_MODE,
        [](CLibrary &) -> uint32_t { return ExchangeNetworkMode(networkmode::ask) == networkmode::on; }),
    Row<SetNetworkWords>(VX_CONFIGURATION_SET_NETWORK_WORDS),
    Row(VX_CONFIGURATION_SET_MEMORY_COMPATIBILITY,
        [](CLibrary &, uint32_t on) { settings::WriteDword(memoryCompatibility, on != 0); }),
    Row(VX_CONFIGURATION_GET_MEMORY_COMPATIBILITY, [](CLibrary &) { return Setting(memoryCompatibility); }),
    Row<UpdateAdapters>(VX_CONFIGURATION_UPDATE_ADAPTERS),
    Row(VX_CONFIGURATION_SET_IMAGE_CHECK, [](CLibrary &library, uint32_t on) { library.checkImageCrc = on; }),
    Row(VX_CONFIGURATION_GET_IMAGE_CHECK,
        [](CLibrary &library) -> uint32_t { return library.checkImageCrc; }),
    Row(VX_CONFIGURATION_GET_TALVO, [](CLibrary &library) -> uint32_t { return library.talvoCompatibility; }),
    Row<SetTalvo>(VX_CONFIGURATION_SET_TALVO),
    Row(VX_CONFIGURATION_SET_TALVO_ONCE,
        [](CLibrary &library, uint32_t mode) { library.talvoCompatibility = mode; }),
    // Numbers that only old applications know.
    Row<Refuse>(11), Row<Refuse>(12), Row<Zero>(17), Row<Zero>(21),
};
// clang-format on

} // namespace

int vx_Configuration(uint32_t command, uint32_t *value, uint32_t size)
{
    // There is no handle here: these commands act on the one CLibrary object, so a change holds
    // for every camera of the process.
    return CallLibrary([=] {
        RunCommand(commands, {.unknown = error::invalidParameter}, CLibrary::Instance(), command, value,
                   size);
    });
}

int vx_FetchRegistryValues()
{
    return CallLibrary([] {
        Word word{};
        // Both drivers are asked before the results are combined. Writing the two calls straight
        // into the condition would skip the network driver whenever the USB driver accepts. One
        // success is enough.
        const bool usb = TryDriver(Technology::Usb, Request::RereadSettings, word);
        const bool network = TryDriver(Technology::Network, Request::RereadSettings, word);
        Require(usb || network, error::unspecified);
    });
}

int vx_SetDebugOutMask(uint64_t mask)
{
    return CallLibrary([=] { AskNetworkDriver(Request::SetDebugMask, DebugMask{mask}); });
}

int vx_GetDebugOutMask(uint64_t *mask)
{
    return CallLibrary([=] {
        // The pointer is tested before the driver is asked, so a null pointer causes no request.
        CheckPointer(mask);
        *mask = AskNetworkDriver(Request::GetDebugMask, DebugMask{}).bits;
    });
}
