#include "core/settings.h"
#include "core/errors.h"
#include "oslib/files.h"
#include "oslib/perprocess.h"
#include "oslib/user.h"
#include <algorithm>
#include <charconv>
#include <cstdlib>
#include <fstream>
#include <iterator>
#include <mutex>
#define SI_IMPLEMENTATION // the template bodies, in this file only
#define SI_NO_CONVERSION  // narrow text is UTF-8 throughout
#include <SimpleIni.h>

namespace settings {
namespace {

std::filesystem::path Path(File file)
{
    constexpr const char *names[] = {"settings.ini", "user.ini", "simulation.ini"};
    return Folder() / names[static_cast<int>(file)];
}

std::optional<std::string> ValueOf(const CSimpleIniA &ini, const char *section, const char *key)
{
    const char *value = ini.GetValue(section, key);
    if (!value) return {};
    if (*value == ';') return ""; // only a remark
    std::string text = value;
    const auto beginsRemark = [](char before, char sign) {
        return (before == ' ' || before == '\t') && sign == ';';
    };
    text.erase(std::ranges::adjacent_find(text, beginsRemark), text.end());
    text.erase(text.find_last_not_of(" \t") + 1);
    return text;
}

std::optional<uint32_t> NumberOf(const std::optional<std::string> &text)
{
    if (!text) return {};
    const bool hexadecimal = text->starts_with("0x") || text->starts_with("0X");
    const char *begin = text->data() + (hexadecimal ? 2 : 0), *end = text->data() + text->size();
    uint32_t value;
    const auto [rest, failure] = std::from_chars(begin, end, value, hexadecimal ? 16 : 10);
    return failure == std::errc() && rest == end ? std::optional(value) : std::nullopt;
}

std::vector<std::string> InOrder(CSimpleIniA::TNamesDepend &entries)
{
    entries.sort(CSimpleIniA::Entry::LoadOrder());
    std::vector<std::string> texts;
    for (const auto &entry : entries) texts.emplace_back(entry.pItem);
    return texts;
}

} // namespace

std::filesystem::path Folder()
{
    if (const char *folder = ::secure_getenv("VEXO_CONFIG_DIR"); folder && *folder) return folder;
    if (const char *folder = ::secure_getenv("XDG_CONFIG_HOME"); folder && *folder)
        return std::filesystem::path(folder) / "vexo";
    return oslib::HomeFolder() / ".config/vexo";
}

std::optional<std::string> ReadString(const char *key, const char *section, File file)
{
    return Ini(file).Get(section, key);
}

std::optional<uint32_t> ReadDword(const char *key) { return NumberOf(ReadString(key)); }

void Write(const Changes &changes, const char *section, File file)
{
    const std::filesystem::path path = Path(file);
    // One thread of this process writes at a time. The lock file, which keeps other processes away, can't be
    // had in every folder.
    std::lock_guard lock(oslib::PerProcess([] { return new std::mutex; }));
    std::filesystem::create_directories(Folder());
    // A file of its own: a lock on the settings' file would be lost when that is replaced.
    const oslib::FileLock others(Folder() / "lock");
    CSimpleIniA ini(true);
    std::error_code unknown;
    Require(ini.LoadFile(path.c_str()) >= 0 || !exists(path, unknown), error::cannotOpenFile);
    for (const auto &[key, value] : changes) {
        if (value)
            ini.SetValue(section, key.c_str(), value->c_str());
        else
            ini.Delete(section, key.c_str());
    }
    std::string text;
    Require(ini.Save(text) >= 0 && oslib::ReplaceFile(path, text), error::cannotOpenFile);
}

void WriteString(const char *key, const std::string &value, const char *section, File file)
{
    Write({{key, value}}, section, file);
}

void WriteDword(const char *key, uint32_t value) { WriteString(key, std::to_string(value)); }

struct Ini::Content : CSimpleIniA {};

Ini::Ini() : content(std::make_unique<Content>()) { content->SetSpaces(false); }

Ini::Ini(File file) : Ini()
{
    content->SetUnicode();
    content->LoadFile(Path(file).c_str());
}

Ini::Ini(const std::filesystem::path &path, Repeated keys) : Ini()
{
    constexpr uintmax_t longest = 1 << 20;
    std::error_code unknown; // only a regular file has a size
    Require(file_size(path, unknown) <= longest, error::cannotOpenFile);
    content->SetUnicode();
    content->SetMultiKey(keys == Repeated::All);
    std::ifstream file(path, std::ios::binary);
    Require(file.is_open(), error::cannotOpenFile);
    const std::string text(std::istreambuf_iterator<char>(file), {});
    // Zeros stand where a block of the file was lost. A single one may end the text.
    Require(text.find('\0') >= text.size() - 1);
    Require(content->LoadData(text) >= 0, error::cannotOpenFile);
}

Ini::~Ini() = default;

std::vector<std::string> Ini::Sections() const
{
    CSimpleIniA::TNamesDepend sections;
    content->GetAllSections(sections);
    return InOrder(sections);
}

std::vector<std::string> Ini::Keys(const char *section) const
{
    CSimpleIniA::TNamesDepend keys;
    content->GetAllKeys(section, keys);
    return InOrder(keys);
}

std::optional<std::string> Ini::Get(const char *section, const char *key) const
{
    return ValueOf(*content, section, key);
}

std::optional<uint32_t> Ini::GetDword(const char *section, const char *key) const
{
    return NumberOf(Get(section, key));
}

std::vector<std::string> Ini::GetAll(const char *section, const char *key) const
{
    CSimpleIniA::TNamesDepend found;
    content->GetAllValues(section, key, found);
    return InOrder(found);
}

void Ini::Set(const char *section, const char *key, const std::string &value)
{
    content->SetValue(section, key, value.c_str());
}

std::string Ini::Text() const
{
    std::string text;
    Require(content->Save(text) >= 0, error::unspecified);
    return text;
}

} // namespace settings
