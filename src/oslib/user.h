// Whose rights the process has.
#pragma once
#include <filesystem>

namespace oslib {

// More than those of the user who started it: it is setuid, or its file has capabilities. What he decides,
// such as environment and current folder, is then nothing to rely on.
bool HasMoreRightsThanUser();

// In such a program it is that of the user whose rights it has.
std::filesystem::path HomeFolder();

} // namespace oslib
