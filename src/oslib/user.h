// Whose rights the process has.
#pragma once
#include <filesystem>

namespace oslib {

// True for a program that is setuid, or whose file has capabilities. It must not rely on what the user who
// started it decides, such as environment and current folder.
bool HasMoreRightsThanUser();

// The user's home. In a program with more rights than its user, the home of the user whose rights it has.
std::filesystem::path HomeFolder();

} // namespace oslib
