// Settings: INI files in $VEXO_CONFIG_DIR, else $XDG_CONFIG_HOME/vexo, else ~/.config/vexo.
#pragma once
#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace settings {

enum class File { Library, User, Simulation }; // settings.ini, user.ini, simulation.ini

std::filesystem::path Folder();

// Numbers are those of the section "Parameters" in settings.ini. Without a value: the key is missing, or it
// is no number (decimal or 0x...). A remark may follow a value.
std::optional<uint32_t> ReadDword(const char *key);
std::optional<std::string> ReadString(const char *key, const char *section = "Parameters",
                                      File file = File::Library);

// Each throws when the file can't be written; the old file then stands as it was.
void WriteDword(const char *key, uint32_t value);
void WriteString(const char *key, const std::string &value, const char *section = "Parameters",
                 File file = File::Library);
// By key; without a value the key is deleted.
using Changes = std::vector<std::pair<std::string, std::optional<std::string>>>;
void Write(const Changes &changes, const char *section = "Parameters", File file = File::Library);

// A whole INI file, read once. Numbers and remarks are as for ReadDword. Sections and keys match without
// regard to case.
class Ini {
public:
    Ini();
    explicit Ini(File file);           // a file that can't be read looks like an empty one
    enum class Repeated { Last, All }; // which values of a repeated key are kept
    // Fails with cannotOpenFile, or with invalidParameter if a block of the file was lost.
    explicit Ini(const std::filesystem::path &path, Repeated keys = Repeated::Last);
    ~Ini();

    std::vector<std::string> Sections() const;                // in the file's order
    std::vector<std::string> Keys(const char *section) const; // in the file's order
    std::optional<std::string> Get(const char *section, const char *key) const;
    std::optional<uint32_t> GetDword(const char *section, const char *key) const;
    std::vector<std::string> GetAll(const char *section, const char *key) const; // of a repeated key
    void Set(const char *section, const char *key, const std::string &value);
    std::string Text() const;

private:
    struct Content;
    std::unique_ptr<Content> content;
};

} // namespace settings
