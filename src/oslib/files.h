// Files that are never lost halfway.
#pragma once
#include <filesystem>
#include <string_view>

namespace oslib {

// Puts new content in a file's place: written beside it and then renamed, so that the old content is never
// lost halfway. False when that can't be done; the old file then stands as it was.
[[nodiscard]] bool ReplaceFile(const std::filesystem::path &path, std::string_view content);

} // namespace oslib
