#include "devicedriver/multicast/settings.h"
#include "core/errors.h"
#include "core/settings.h"
#include "oslib/udp.h"
#include <algorithm>
#include <sstream>

namespace multicast {
namespace {

constexpr const char *section = "Parameters", *allowedKey = "PmcEnabled", *countKey = "PmcNumVirtualDevices";

std::string NameOf(size_t number) { return "PmcVirtualDevice" + std::to_string(number); }

// Camera id, address, group, mode.
VxMulticastCamera Parse(const std::string &text)
{
    Require(std::ranges::count(text, ',') == 3);
    std::istringstream fields(text);
    std::string id, address, group, mode;
    for (std::string *field : {&id, &address, &group, &mode}) std::getline(fields, *field, ',');
    const auto number = [](const std::string &field) {
        return static_cast<uint32_t>(
            std::clamp<long>(std::strtol(field.c_str(), nullptr, 10), INT32_MIN, INT32_MAX));
    };
    const VxMulticastCamera key{oslib::ParseAddress(address), oslib::ParseAddress(group), number(id),
                                number(mode)};
    Require(IsSound(key) && key.camera_id != UINT32_MAX);
    return key;
}

std::string TextOf(const VxMulticastCamera &key)
{
    return std::to_string(static_cast<int32_t>(key.camera_id)) + "," + oslib::AddressText(key.address) + "," +
           oslib::AddressText(key.group) + "," + std::to_string(key.mode);
}

void Write(const settings::Changes &changes)
{
    Require(Attempt([&] { settings::Write(changes); }), error::accessDenied);
}

} // namespace

bool IsSound(const VxMulticastCamera &key)
{
    return key.address != oslib::noAddress && key.group != oslib::noAddress && key.mode >= VX_DAMAGED_DROP &&
           key.mode <= VX_DAMAGED_SHOW_OLDER;
}

bool IsAllowed() { return settings::ReadDword(allowedKey).value_or(0) != 0; }

void Allow(bool on) { Write({{allowedKey, on ? "1" : "0"}}); }

std::vector<VxMulticastCamera> LoadKeys()
{
    const settings::Ini ini(settings::File::Library);
    const auto count = ini.GetDword(section, countKey);
    Require(count.has_value(), error::accessDenied);
    std::vector<VxMulticastCamera> keys;
    while (keys.size() < *count) {
        const auto text = ini.Get(section, NameOf(keys.size()).c_str());
        Require(text.has_value(), error::accessDenied);
        keys.push_back(Parse(*text));
    }
    return keys;
}

void SaveKeys(const std::vector<VxMulticastCamera> &keys)
{
    settings::Changes changes{{countKey, std::to_string(keys.size())}};
    size_t number = 0;
    for (const VxMulticastCamera &key : keys) changes.emplace_back(NameOf(number++), TextOf(key));
    const settings::Ini old(settings::File::Library);
    while (old.Get(section, NameOf(number).c_str())) changes.emplace_back(NameOf(number++), std::nullopt);
    Write(changes);
}

} // namespace multicast
